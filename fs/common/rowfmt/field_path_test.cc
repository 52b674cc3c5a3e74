/*
 * Tests path parsing, the sort order and inclusion through tables of short paths. The parser's
 * results are written out as text, so one string shows the segments, their kinds and where a fault
 * was met.
 */
#include "fs/common/rowfmt/field_path.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

TEST(FieldPath, IsCutIntoSegmentsUpToAFault) {
  // A segment with what follows it; '#' before an index, '*' for every element, '!' for the fault.
  const std::pair<StringRef, StringRef> cases[] = {
      {"a.b[3].c", "a.b[#3.c$"},
      {"a[2][0]", "a[#2[#0$"},
      {"a[]", "a[*$"},
      {"a[].b", "a[*.b$"},
      {"a b\\.c", "a b\\.c$"},
      {"", "$"},
      {".a", "!"},
      {"a..b", "a.!"},
      {"a.", "a.!"},
      {"[0]", "!"},
      {"a]", "!"},
      {"a[", "a[!"},
      {"a[12", "a[!"},
      {"a[x]", "a[!"},
      {"a[-1]", "a[!"},
      {"a[ 1]", "a[!"},
      {"a[1]b", "a[!"},
      {"a.[0]", "a.!"},
  };
  for (const auto& [path, expected] : cases) {
    JsonFieldNameParser parser(path);
    std::string seen;
    do {
      // "[]" leaves the name untouched, so it needs a valid start value for the string built
      // below.
      const char* name = "";
      uint32_t len;
      JsonFieldNameParserFieldType type;
      // Peeking first checks that the same segment is still there for GetNextField.
      if (parser.PeekNextField(&name, &len, &type) == EINVAL) {
        seen += "!";
        break;
      }
      EXPECT_TRUE(parser.HasMoreFields());
      ASSERT_EQ(parser.GetNextField(&name, &len, &type), 0);
      seen += parser.isArrayIndex() ? "#" : parser.isEntireArray() ? "*" : "";
      // The type indexes "$.[", so 0 gives "$" for the end. For a[2][0] the pieces are "a[", "#2["
      // and "#0$".
      seen += std::string(name, len) + "$.["[type];
    } while (parser.HasMoreFields());
    EXPECT_EQ(seen, expected) << path;
  }
}

TEST(FieldPath, SortsBySegments) {
  // 4294967297 exceeds 32 bits and must still sort as a number. "a-b" follows all paths under a,
  // although "-" is less than "." as a byte, because whole names are compared.
  const StringRef ascending[] = {"a",     "a.b",           "a.c", "a[2]", "a[007]",
                                 "a[10]", "a[4294967297]", "a[]", "a-b",  "ab"};
  for (const StringRef& a : ascending) {
    for (const StringRef& b : ascending) {
      int order;
      ASSERT_EQ(JsonFieldNameComparator::Compare(a.data(), a.size(), b.data(), b.size(), &order),
                0);
      // Both references point into the one array, so their addresses give the expected order, for
      // both directions and for a path with itself.
      EXPECT_EQ(order <=> 0, &a <=> &b) << a << " " << b;
    }
  }
}

TEST(FieldPath, IncludesWhatItLeadsTo) {
  auto includes = [](StringRef field, StringRef outer) -> std::string {
    bool included;
    int order;
    if (JsonFieldNameComparator::CanIncludeField(field.data(), field.size(), outer.data(),
                                                 outer.size(), &included, &order)) {
      return "error";
    }
    // The order is written only when the field is not included, so it must not be read before that
    // test.
    return included ? "yes" : order < 0 ? "before" : "after";
  };
  EXPECT_EQ(includes("a.b.c", "a.b"), "yes");
  EXPECT_EQ(includes("a.b", "a.b"), "yes");
  EXPECT_EQ(includes("a", "a.b"), "before");
  EXPECT_EQ(includes("a.c", "a.b"), "after");
  // As text "007" is less than "7", while Compare would find the two equal.
  EXPECT_EQ(includes("a[007]", "a[7]"), "before");
  EXPECT_EQ(includes("a.b", "a."), "error");
}

}  // namespace
}  // namespace kivo::fs
