/*
 * Grows a tree of wanted paths and walks it. Insert takes a path segment by segment and carries
 * along the set of nodes reached so far, which empty brackets widen, since the path then goes on
 * in two places. After a path with brackets, what is wanted of every element is copied to the
 * numbered ones. Get follows a single branch and moves the element cursors in the nodes. Nodes
 * come from one arena, whose size is checked as the tree grows.
 */
#include "fs/common/rowfmt/merge/fptree.h"

#include <algorithm>
#include <cerrno>
#include <tuple>
#include <vector>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/field_path.h"

namespace kivo::fs {
namespace {

bool IsFull(const Arena* arena) { return arena->MemoryUsage() > FPTreeV2::kMaxMemory; }

// Names keep index 0 and indexes have an empty key, so one order serves both kinds of list.
auto OrderOf(const FPTreeNodeV2& node) { return std::tuple(node.getKey(), node.getArrayIdx()); }

}  // namespace

FPTreeNodeV2::ChildIterator::ChildIterator(FPTreeNodeV2* node) : node_(node), kind_(FULL_ITERATOR) {
  if (!node) return;
  curChild_ = node->entireArrayChild_        ? node->entireArrayChild_
              : node->numberedArrayChildren_ ? node->numberedArrayChildren_
                                             : node->mapChildren_;
}

FPTreeNodeV2::ChildIterator::ChildIterator(FPTreeNodeV2* node, bool isArray)
    : node_(node), kind_(isArray ? ARRAY_ITERATOR : MAP_ITERATOR) {
  if (!node) return;
  curChild_ = node->mapChildren_;
  nextNumbered_ = node->numberedArrayChildren_;
  if (isArray) moveArrayIterator();
}

// A numbered child wins at its own index and the child for every element fills the rest: with []
// and [2] the results are [] as 0, [] as 1, [2], [] as 3. Without [] the cursor jumps straight to
// the next number.
void FPTreeNodeV2::ChildIterator::moveArrayIterator() {
  curChild_ = node_->entireArrayChild_;
  if (!nextNumbered_ || (curChild_ && nextNumbered_->arrayIdx_ != curArrayIdx_)) return;
  curChild_ = nextNumbered_;
  curArrayIdx_ = curChild_->arrayIdx_;
  nextNumbered_ = curChild_->next_;
}

FPTreeNodeV2* FPTreeNodeV2::ChildIterator::Next() {
  FPTreeNodeV2* child = curChild_;
  if (!child) return nullptr;
  if (kind_ == ARRAY_ITERATOR) {
    // One node can stand for many elements, so the index it shows holds until the next step.
    child->arrayIdx_ = curArrayIdx_++;
    moveArrayIterator();
    return child;
  }
  // The lists are chained: the child for every element, the indexes, the names. If there are no
  // indexes, the next line goes straight on to the names.
  curChild_ = child->isEntireArrayChild() ? node_->numberedArrayChildren_ : child->next_;
  if (!curChild_ && child->isArray()) curChild_ = node_->mapChildren_;
  return child;
}

// Returns the link and not the node, so that inserting at the head needs no special case.
FPTreeNodeV2** FPTreeNodeV2::PlaceOf(FPTreeNodeV2** list, const FPTreeNodeV2& like) {
  while (*list && OrderOf(**list) < OrderOf(like)) list = &(*list)->next_;
  return list;
}

bool FPTreeNodeV2::IsLike(const FPTreeNodeV2* other) const {
  return other && OrderOf(*other) == OrderOf(*this);
}

FPTreeNodeV2* FPTreeNodeV2::findInList(FPTreeNodeV2* list) const {
  FPTreeNodeV2* found = *PlaceOf(&list, *this);
  return IsLike(found) ? found : nullptr;
}

FPTreeNodeV2* FPTreeNodeV2::sortedListInsert(FPTreeNodeV2*& list, FPTreeNodeV2* toInsert) {
  FPTreeNodeV2** place = PlaceOf(&list, *toInsert);
  if (toInsert->IsLike(*place)) return *place;
  toInsert->next_ = *place;
  return *place = toInsert;
}

FPTreeNodeV2* FPTreeNodeV2::ChildLike(FPTreeNodeV2** list, const FPTreeNodeV2& like) {
  // The index of the child for every element is only a cursor.
  if (FPTreeNodeV2* child = list == &entireArrayChild_ ? *list : like.findInList(*list))
    return child;
  auto* child = ArenaNew<FPTreeNodeV2>(arena_, arena_, like.key_, this, like.isLeafNode_);
  child->arrayIdx_ = like.arrayIdx_;
  numChildren_++;
  return sortedListInsert(*list, child);
}

uint32_t FPTreeNodeV2::addChild(StringRef key, bool isArrayElement, FPTreeNodeV2** child1,
                                FPTreeNodeV2** child2) {
  if (!isArrayElement) {
    *child1 = ChildLike(&mapChildren_, {arena_, key, this});
  } else if (!key.empty()) {
    *child1 = ChildLike(&numberedArrayChildren_, {arena_, ParseArrayIndex(key).value_or(0), this});
  } else {
    *child1 = ChildLike(&entireArrayChild_, {arena_, key, this});
    *child2 = this;
    // For a[].b this puts b below a as well as below its child for every element.
    return 2;
  }
  return 1;
}

FPTreeNodeV2* FPTreeNodeV2::findChild(StringRef key, bool isArrayElement) {
  if (!isArrayElement) return FPTreeNodeV2(arena_, key, this).findInList(mapChildren_);
  FPTreeNodeV2* child =
      FPTreeNodeV2(arena_, nextArrayIdx_, this).findInList(numberedArrayChildren_);
  if (!child) child = entireArrayChild_;
  if (child) child->arrayIdx_ = nextArrayIdx_++;
  return child;
}

// An index that everyElement has too is passed over, as after a[][2], which adds [2] both to a and
// to its child for every element.
void FPTreeNodeV2::SpreadOverNumbered(const FPTreeNodeV2* everyElement) {
  for (FPTreeNodeV2* child = numberedArrayChildren_; child; child = child->next_) {
    if (!child->findInList(everyElement->numberedArrayChildren_)) {
      child->duplicateSubTreeFrom(everyElement);
    }
  }
}

void FPTreeNodeV2::duplicateSubTreeFrom(const FPTreeNodeV2* that) {
  // Copies can multiply from level to level, so a full arena ends the recursion. The tree is then
  // incomplete, and Insert returns EINVAL.
  if (IsFull(arena_)) return;
  if (const FPTreeNodeV2* everyElement = that->entireArrayChild_) {
    ChildLike(&entireArrayChild_, *everyElement)->duplicateSubTreeFrom(everyElement);
    SpreadOverNumbered(everyElement);
  }
  for (auto list : {&FPTreeNodeV2::numberedArrayChildren_, &FPTreeNodeV2::mapChildren_}) {
    for (const FPTreeNodeV2* theirs = that->*list; theirs; theirs = theirs->next_) {
      ChildLike(&(this->*list), *theirs)->duplicateSubTreeFrom(theirs);
    }
  }
}

void FPTreeNodeV2::checkAndDuplicateSubTrees() {
  if (entireArrayChild_ && numberedArrayChildren_) return SpreadOverNumbered(entireArrayChild_);
  for (ChildIterator children(this); children.IsValid();)
    children.Next()->checkAndDuplicateSubTrees();
}

void FPTreeV2::Init() {
  // Pointers to nodes handed out earlier are dead from here on.
  arena_.FreeMem();
  root_ = ArenaNew<FPTreeNodeV2>(&arena_, &arena_, StringRef(), nullptr);
}

int FPTreeV2::Insert(StringRef qual, bool fieldForSI, TraverseCB cb, void* ctx,
                     FPTreeNodeV2*** retChildren, uint32_t* retNumChildren) {
  JsonFieldNameParser parser(qual);
  // Returning before a node is made leaves the tree as it was.
  if (int err = parser.CheckRest(true)) return err;
  std::vector<FPTreeNodeV2*> level = {root_}, below;
  if (cb) cb(ctx, root_);
  bool hasIndex = false;
  for (PathSegment segment; parser.HasMoreFields() && parser.Next(&segment) == 0;) {
    hasIndex |= segment.inBrackets;
    below.clear();
    for (FPTreeNodeV2* node : level) {
      FPTreeNodeV2* children[2] = {};
      node->addChild(segment.text, segment.inBrackets, &children[0], &children[1]);
      for (FPTreeNodeV2* child : children) {
        // Two nodes can lead to the same child: for a[][] the level {a[], a} yields a[][], a[],
        // a[], a, and the second a[] is skipped.
        if (!child || child->reached_) continue;
        child->reached_ = true;
        below.push_back(child);
        if (cb) cb(ctx, child);
      }
    }
    level.swap(below);
    // A node can be in the next level as well, so its mark has to go first.
    for (FPTreeNodeV2* node : level) node->reached_ = false;
    if (IsFull(&arena_)) return EINVAL;
  }
  for (FPTreeNodeV2* node : level) {
    node->set_isLeafNode(true);
    node->set_fieldForSI(fieldForSI);
  }
  if (retChildren) {
    *retChildren = ArenaArray<FPTreeNodeV2*>(&arena_, level.size());
    std::ranges::copy(level, *retChildren);
    *retNumChildren = level.size();
  }
  if (hasIndex) root_->checkAndDuplicateSubTrees();
  // Copying may have filled the arena since the last check.
  return IsFull(&arena_) ? EINVAL : 0;
}

// Cursors stay moved between calls: with a[0] and a[] inserted, a first lookup of a[] returns the
// node for 0 and a second one the child for every element, unless the index is reset.
FPTreeNodeV2* FPTreeV2::Get(StringRef qual, TraverseCB cb, void* ctx) {
  JsonFieldNameParser parser(qual);
  PathSegment segment;
  for (FPTreeNodeV2* node = root_; node; node = node->findChild(segment.text, segment.inBrackets)) {
    if (cb) cb(ctx, node);
    if (!parser.HasMoreFields()) return node;
    if (parser.Next(&segment)) break;
  }
  return nullptr;
}

}  // namespace kivo::fs
