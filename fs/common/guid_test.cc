/*
 * Checks that new identifiers differ, that their text has the expected form, and that comparison
 * and hash work.
 */
#include "fs/common/guid.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <string>

namespace kivo::fs {

TEST(Guid, IdentifiersDiffer) {
  std::set<uint64_t> ids;
  for (int i = 0; i < 100; i++) ids.insert(GenerateUid_64());
  EXPECT_EQ(ids.size(), 100u);

  char text[MaxGuidStringSize];
  GenerateGuidAsString(text);
  ASSERT_EQ(strlen(text), 36u);
  for (int i = 0; i < 36; i++) {
    bool dash = i == 8 || i == 13 || i == 18 || i == 23;
    // strchr would find a terminator too, but the length check above rules that out.
    EXPECT_NE(strchr(dash ? "-" : "0123456789ABCDEF", text[i]), nullptr) << text;
  }

  GUID a, b;
  GenerateGuid(&a);
  b = a;
  EXPECT_TRUE(GUIDEquals(&a, &b));
  // This byte lies in the second half, so comparing id64[0] alone would fail.
  b.id8[15]++;
  EXPECT_FALSE(GUIDEquals(&a, &b));
  EXPECT_LT(GUIDHashFunc(&a), 8192u);
}

}  // namespace kivo::fs
