/*
 * Checks that a document stored in an arena and parsed again equals the original.
 */
#include <gtest/gtest.h>

#include "fs/common/rowfmt/document.h"

namespace kivo::fs {
TEST(DocumentWriter, ReadsBack) {
  Arena arena;
  Document* doc = Document::Alloc(&arena);
  // Elements 0 and 1 of `c` are not set, so the array has a gap.
  doc->set("b.c[2].d", "text");
  doc->set("a", int64_t{5});
  StringRef stored;
  ASSERT_EQ(doc->SerializeToArena(&arena, false, &stored), 0);
  ByteReader reader(stored.data(), stored.size());
  Document* read = Document::Alloc(&arena);
  ASSERT_EQ(read->ParseFromRowCol(&reader), 0);
  EXPECT_TRUE(read->Equals(doc));
  EXPECT_EQ(read->getString("b.c[2].d")->view(), "text");
}
}  // namespace kivo::fs
