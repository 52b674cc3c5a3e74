/*
 * Searches a tree of three keys for keys that are stored, lie between them or lie outside them,
 * then walks it while a neighbour is removed. The iterator is made on the empty tree and used
 * throughout, so it also shows that inserts do not disturb it.
 */
#include "fs/common/memory/ordered_tree.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

TEST(RBTree, FindsTheNeighboursOfAKey) {
  int a, ab, high;
  RBTree<int*> tree;
  RBTree<int*>::RBTreeIterator it(tree);
  it.MinSeek();
  EXPECT_FALSE(it.IsValid());
  // As a signed char this byte would be negative and sort before "a"; the cases below need it
  // last.
  tree.Put("\xff", &high);
  tree.Put("ab", &ab);
  *tree.GetOrInsert("a") = &a;
  EXPECT_EQ(*tree.GetOrInsert("a"), &a);
  EXPECT_EQ(tree.size(), 3u);

  struct {
    StringRef key;
    int *at, *next, *previous;
  } cases[] = {{"", nullptr, &a, nullptr}, {"a", &a, &a, &a},
               {"aa", nullptr, &ab, &a},   {"ab", &ab, &ab, &ab},
               {"b", nullptr, &high, &ab}, {"\xff\xff", nullptr, nullptr, &high}};
  for (const auto& c : cases) {
    StringRef next = c.key, previous = c.key;
    EXPECT_EQ(tree.Get(c.key), c.at) << c.key;
    EXPECT_EQ(tree.NGet(&next), c.next) << c.key;
    EXPECT_EQ(tree.PGet(&previous), c.previous) << c.key;
    EXPECT_EQ(next, c.next == &a ? "a" : c.next == &ab ? "ab" : c.next ? "\xff" : c.key);
    EXPECT_EQ(previous, c.previous == &a    ? "a"
                        : c.previous == &ab ? "ab"
                        : c.previous        ? "\xff"
                                            : c.key);
  }

  it.NSeek("aa");
  EXPECT_EQ(it.Key(), "ab");
  tree.Remove("a");
  tree.Remove("a");
  EXPECT_EQ(it.Value(), &ab);
  EXPECT_EQ(it.Next(), &high);
  EXPECT_EQ(it.Prev(), &ab);
  // With "a" gone, "ab" is the first entry, so the step back ends the walk.
  EXPECT_EQ(it.Prev(), nullptr);
  EXPECT_FALSE(it.IsValid());
  it.MaxSeek();
  EXPECT_EQ(it.Value(), &high);
  EXPECT_EQ(it.Next(), nullptr);
  EXPECT_FALSE(it.IsValid());
}

}  // namespace
}  // namespace kivo::fs
