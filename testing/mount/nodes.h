// The files that the kernel knows by a number, and those that it has open. Any thread may use it.
#pragma once

#include <map>
#include <mutex>
#include <tuple>
#include <vector>

#include "include/kivo/kivo_daemon.h"

namespace kivo::mount {

struct Node {
  FuseFid fid;
  FuseFid directory;  // of a special file, which is made of its attributes

  bool IsSpecial() const { return fid.uniq == 0xC0FFEE && fid.cid < 2048; }
};

class Nodes {
 public:
  // Counts one look-up and gives the file's number. The first one is 1, the root's.
  uint64_t Remember(const Node& node) {
    std::lock_guard lock(mutex_);
    const auto [at, isNew] = numbers_.try_emplace(KeyOf(node.fid), last_ + 1);
    if (isNew) entries_[++last_].node = node;
    ++entries_[at->second].lookups;
    return at->second;
  }
  void Forget(uint64_t number, uint64_t lookups) {
    std::lock_guard lock(mutex_);
    Entry& entry = entries_.at(number);
    if (number == 1 || (entry.lookups -= lookups) != 0) return;
    numbers_.erase(KeyOf(entry.node.fid));
    entries_.erase(number);
  }
  Node Find(uint64_t number) const {
    std::lock_guard lock(mutex_);
    return entries_.at(number).node;
  }

  void Opened(const FuseFid& fid, hdfsFile file) {
    std::lock_guard lock(mutex_);
    open_.emplace(KeyOf(fid), file);
    states_[file] = {};
  }
  // An open file has one user, the kernel, and those it is lent to. The last is to close it.
  void Lend(hdfsFile file) {
    std::lock_guard lock(mutex_);
    ++states_.at(file).users;
  }
  bool GiveBack(hdfsFile file) {
    std::lock_guard lock(mutex_);
    return --states_.at(file).users == 0;
  }
  // Takes note of a read in a MiB of the file. Gives how many in a row were begun before it, and
  // whether it is the first read there.
  std::pair<uint64_t, bool> Reads(hdfsFile file, uint64_t megabyte) {
    std::lock_guard lock(mutex_);
    OpenState& state = states_.at(file);
    if (megabyte == state.megabyte || megabyte + 1 == state.megabyte) return {state.streak, false};
    state.streak = megabyte == state.megabyte + 1 ? state.streak + 1 : 0;
    state.megabyte = megabyte;
    return {state.streak, true};
  }
  void Closing(const FuseFid& fid, hdfsFile file) {
    std::lock_guard lock(mutex_);
    auto at = open_.lower_bound(KeyOf(fid));
    while (at->second != file) ++at;
    open_.erase(at);
    states_.erase(file);
  }
  std::vector<hdfsFile> StillOpen() const {
    std::lock_guard lock(mutex_);
    std::vector<hdfsFile> files;
    for (const auto& [key, file] : open_) files.push_back(file);
    return files;
  }

 private:
  using Key = std::tuple<uint32_t, uint32_t, uint32_t>;
  struct Entry {
    Node node = {};
    uint64_t lookups = 0;
  };
  struct OpenState {
    int users = 1;
    uint64_t megabyte = 0;  // in which it is being read
    uint64_t streak = 0;
  };
  static Key KeyOf(const FuseFid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

  mutable std::mutex mutex_;  // guards all
  std::map<Key, uint64_t> numbers_;
  std::map<uint64_t, Entry> entries_;
  std::multimap<Key, hdfsFile> open_;
  std::map<hdfsFile, OpenState> states_;
  uint64_t last_ = 0;
};

}  // namespace kivo::mount
