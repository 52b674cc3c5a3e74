// A list whose entries are found by key: what caches are made of, which forget from the front.
// Nothing here locks.
#pragma once

#include <cstddef>
#include <list>
#include <unordered_map>
#include <utility>

namespace kivo::fs {

// `View` is what a search passes for a key, made from one without a copy.
template <class Key, class View, class Value>
class IndexedList {
 public:
  struct Entry {
    explicit Entry(const View& key) : key(key) {}
    const Key key;
    Value value{};
  };
  using Iterator = typename std::list<Entry>::iterator;

  size_t size() const { return index_.size(); }
  Iterator begin() { return list_.begin(); }
  Iterator end() { return list_.end(); }

  // Returns end() when there is no such entry.
  Iterator Find(const View& key) {
    const auto found = index_.find(key);
    return found == index_.end() ? list_.end() : found->second;
  }

  // Puts the entry with that key last, and makes it first if there is none.
  Iterator PutLast(const View& key) {
    const Iterator found = Find(key);
    if (found != list_.end()) {
      PutLast(found);
      return found;
    }
    const Iterator made = list_.emplace(list_.end(), key);
    index_.emplace(View(made->key), made);
    return made;
  }
  void PutLast(Iterator entry) { list_.splice(list_.end(), list_, entry); }

  // Returns the one after it.
  Iterator Erase(Iterator entry) {
    index_.erase(View(entry->key));
    return list_.erase(entry);
  }

  void Clear() {
    index_.clear();
    list_.clear();
  }

 private:
  std::list<Entry> list_;
  std::unordered_map<View, Iterator> index_;
};

}  // namespace kivo::fs
