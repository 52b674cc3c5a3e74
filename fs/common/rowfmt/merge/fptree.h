// A projection: the paths that a read wants, as a tree.
#pragma once

#include "fs/common/memory/arena.h"

namespace kivo::fs {

// One segment of a path. Its children are names, indexes, and one that stands for every element.
// Names are borrowed from the paths. Even lookups move cursors in the nodes: one thread at a time.
class FPTreeNodeV2 {
 public:
  class ChildIterator {
   public:
    // Over all children: the one for every element, the indexes, the names.
    explicit ChildIterator(FPTreeNodeV2* node);
    // Over the names, or over the elements that are wanted, whose index getArrayIdx tells. With a
    // child for every element that has no end.
    ChildIterator(FPTreeNodeV2* node, bool isArray);

    bool IsValid() const { return curChild_; }
    FPTreeNodeV2* Next();

   private:
    enum Kind { FULL_ITERATOR, ARRAY_ITERATOR, MAP_ITERATOR };

    void moveArrayIterator();

    FPTreeNodeV2* node_;
    Kind kind_;
    FPTreeNodeV2* curChild_ = nullptr;
    FPTreeNodeV2* nextNumbered_ = nullptr;
    uint64_t curArrayIdx_ = 0;
  };

  // An empty key makes the root, or the child for every element.
  FPTreeNodeV2(Arena* arena, StringRef key, FPTreeNodeV2* parent, bool isLeaf = false)
      : arena_(arena), key_(key), parent_(parent), isLeafNode_(isLeaf) {}
  FPTreeNodeV2(Arena* arena, uint32_t index, FPTreeNodeV2* parent, bool isLeaf = false)
      : arena_(arena), parent_(parent), arrayIdx_(index), isLeafNode_(isLeaf) {}

  // Finds or adds the child for a name, or for the digits of an index. No digits stand for every
  // element: a path then goes on both in that child and in this node, and the result is 2, not 1.
  uint32_t addChild(StringRef key, bool isArrayElement, FPTreeNodeV2** child1,
                    FPTreeNodeV2** child2);

  // For an element the key does not count: each call asks for the next one, from 0.
  FPTreeNodeV2* findChild(StringRef key, bool isArrayElement);

  // Links a node into a list of names unless that has the name; returns the one that it has then.
  static FPTreeNodeV2* sortedListInsert(FPTreeNodeV2*& list, FPTreeNodeV2* toInsert);
  // The node of a list that has this one's key and index.
  FPTreeNodeV2* findInList(FPTreeNodeV2* list) const;

  // Adds every path below `that` below this node. Both stop early once the arena is full.
  void duplicateSubTreeFrom(const FPTreeNodeV2* that);
  // Gives single elements what is wanted of every element, from here down.
  void checkAndDuplicateSubTrees();

  StringRef getKey() const { return key_; }
  StringRef getQualifier() const { return qualifier_; }
  uint32_t getArrayIdx() const { return arrayIdx_; }
  FPTreeNodeV2* getParent() const { return parent_; }
  FPTreeNodeV2* getNext() const { return next_; }
  FPTreeNodeV2* getMapChildren() const { return mapChildren_; }
  uint32_t getNumChildren() const { return numChildren_; }
  bool hasChildren() const { return numChildren_; }
  bool isRoot() const { return !parent_; }
  bool isArray() const { return parent_ && key_.empty(); }  // stands for elements
  bool isArrayField() const { return key_.empty() || !parent_ || parent_->isArrayField(); }
  bool isEntireArrayChild() const { return parent_ && parent_->entireArrayChild_ == this; }
  bool isLeafNode() const { return isLeafNode_; }  // a path ends here: all below it is wanted
  bool fieldForSI() const { return fieldForSI_; }

  void setQualifier(StringRef qualifier) { qualifier_ = qualifier; }
  void setParent(FPTreeNodeV2* parent) { parent_ = parent; }
  void setNext(FPTreeNodeV2* next) { next_ = next; }
  void set_isLeafNode(bool is) { isLeafNode_ = is; }
  void set_fieldForSI(bool is) { fieldForSI_ = is; }
  void resetArrayIdx() { nextArrayIdx_ = 0; }

 private:
  friend class FPTreeV2;

  // Where `like` stands or belongs in a list.
  static FPTreeNodeV2** PlaceOf(FPTreeNodeV2** list, const FPTreeNodeV2& like);
  bool IsLike(const FPTreeNodeV2* other) const;
  // The child in one of the three lists that is like the given node, made if there is none.
  FPTreeNodeV2* ChildLike(FPTreeNodeV2** list, const FPTreeNodeV2& like);
  void SpreadOverNumbered(const FPTreeNodeV2* everyElement);

  Arena* arena_;
  StringRef key_;
  StringRef qualifier_;
  FPTreeNodeV2* parent_;
  FPTreeNodeV2* next_ = nullptr;  // the lists ascend
  FPTreeNodeV2* entireArrayChild_ = nullptr;
  FPTreeNodeV2* numberedArrayChildren_ = nullptr;
  FPTreeNodeV2* mapChildren_ = nullptr;
  uint32_t numChildren_ = 0;
  uint32_t arrayIdx_ = 0;
  uint32_t nextArrayIdx_ = 0;
  bool isLeafNode_;
  bool fieldForSI_ = false;
  bool reached_ = false;  // is in the level that Insert is gathering
};

using TraverseCB = void (*)(void* ctx, FPTreeNodeV2* node);

// Owns its nodes, so it can't lie in an arena itself.
class FPTreeV2 {
 public:
  // Each "[].name" in a path doubles the nodes that the rest of it adds.
  static constexpr size_t kMaxMemory = 16 << 20;

  FPTreeV2() { Init(); }
  void Init();  // empties it

  FPTreeNodeV2* getRoot() const { return root_; }
  bool isEmpty() const { return !root_->hasChildren() && !root_->isLeafNode(); }

  // Tells `cb` the root and every node that the path reaches, and `retChildren` those it ends at.
  // EINVAL for a malformed path, and for a tree beyond kMaxMemory, which is of no more use.
  [[nodiscard]] int Insert(StringRef qual, bool fieldForSI, TraverseCB cb = nullptr,
                           void* ctx = nullptr, FPTreeNodeV2*** retChildren = nullptr,
                           uint32_t* retNumChildren = nullptr);

  // The node at the end of the path, by findChild, or null. Tells `cb` each node on the way.
  FPTreeNodeV2* Get(StringRef qual, TraverseCB cb = nullptr, void* ctx = nullptr);

 private:
  Arena arena_{ArenaDbg::TagFPTree};
  FPTreeNodeV2* root_ = nullptr;
};

}  // namespace kivo::fs
