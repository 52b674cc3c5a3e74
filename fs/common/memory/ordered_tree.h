// An ordered map from byte strings to values.
#pragma once

#include <map>
#include <string>
#include <utility>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// Keys are copied; they order as unsigned bytes, the empty one first. An entry stays in its place
// until it is removed. The owner sees to it that one thread at a time uses the tree.
template <class T>
class RBTree {
  using Map = std::map<std::string, T, std::less<>>;

 public:
  class RBTreeIterator;

  // The value under exactly that key, or a null one.
  T Get(StringRef key) const {
    auto at = map_.find(key);
    return at == map_.end() ? T{} : at->second;
  }

  // The value under the smallest key from `key` on, or under the greatest up to it. Turns `key`
  // into the stored one. Null, and `key` as it was, when there is none.
  T NGet(StringRef* key) const { return Take(map_.lower_bound(*key), key); }
  T PGet(StringRef* key) const {
    auto after = map_.upper_bound(*key);
    return Take(after == map_.begin() ? map_.end() : std::prev(after), key);
  }

  // The place of the value under that key, which may be new and then holds null.
  T* GetOrInsert(StringRef key) {
    auto at = map_.lower_bound(key);
    if (at == map_.end() || at->first != key) {
      at = map_.emplace_hint(at, key, T{});
      keyBytes_ += key.size();
    }
    return &at->second;
  }

  void Put(StringRef key, T value) { *GetOrInsert(key) = std::move(value); }

  void Remove(StringRef key) {
    auto at = map_.find(key);
    if (at == map_.end()) return;
    keyBytes_ -= at->first.size();
    map_.erase(at);
  }

  size_t size() const { return map_.size(); }

  // The bytes of the keys and of the entries that hold them.
  size_t GetMemUsage() const { return keyBytes_ + size() * Nodesize(); }
  static constexpr size_t Nodesize() {
    return sizeof(typename Map::value_type) + 4 * sizeof(void*);
  }

 private:
  T Take(typename Map::const_iterator at, StringRef* key) const {
    if (at == map_.end()) return T{};
    *key = at->first;
    return at->second;
  }

  Map map_;
  size_t keyBytes_ = 0;
};

// Walks a tree in the order of its keys. Other entries than the one it stands on may come and go.
// Everything but the searches and IsValid asks for a valid iterator.
template <class T>
class RBTree<T>::RBTreeIterator {
 public:
  explicit RBTreeIterator(const RBTree& tree) : map_(tree.map_), at_(map_.end()) {}

  void Seek(StringRef key) { at_ = map_.find(key); }          // exactly that key
  void NSeek(StringRef key) { at_ = map_.lower_bound(key); }  // the smallest from there on
  void MinSeek() { at_ = map_.begin(); }
  void MaxSeek() { at_ = map_.empty() ? map_.end() : std::prev(map_.end()); }

  // Move on and give the value found there, null past the end.
  T Next() { return Move(std::next(at_)); }
  T Prev() { return Move(at_ == map_.begin() ? map_.end() : std::prev(at_)); }

  bool IsValid() const { return at_ != map_.end(); }
  StringRef Key() const { return at_->first; }
  T Value() const { return at_->second; }

 private:
  T Move(typename Map::const_iterator to) {
    at_ = to;
    return IsValid() ? at_->second : T{};
  }

  const Map& map_;
  typename Map::const_iterator at_;
};

}  // namespace kivo::fs
