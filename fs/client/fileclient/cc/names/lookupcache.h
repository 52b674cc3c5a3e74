// The names that path walks went through lately: for a directory and a name in it, the file that
// has the name. Known names at the start of a path need no request.
//
// What this client removes itself counts at once. An answer that was already on its way by then
// would bring the name back; so code that asks a server takes Now() first, and gives that along
// with what the answer tells. Any thread may use it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/names/indexed_list.h"

namespace kivo::fs {

// A name in a directory.
struct NameView {
  Fid parent;
  std::string_view name;
  bool operator==(const NameView&) const = default;
};
struct NameKey {
  NameKey(const NameView& view) : parent(view.parent), name(view.name) {}  // NOLINT: the same thing
  operator NameView() const { return {parent, name}; }                     // NOLINT
  Fid parent;
  std::string name;
};

}  // namespace kivo::fs

template <>
struct std::hash<kivo::fs::NameView> {
  size_t operator()(const kivo::fs::NameView& key) const noexcept {
    return std::hash<std::string_view>()(key.name) ^ std::hash<kivo::fs::Fid>()(key.parent);
  }
};

namespace kivo::fs {

enum LinkType : int32_t {
  NO_LNK = 0,
  VOL_LNK = 1,  // leads to the root directory of a volume
  SYM_LNK = 2,  // has to be read to know where it leads
  S3BUCKET = 3,
};

class LookupCache {
 public:
  static constexpr uint64_t kLifetimeMillis = 5000;

  // A moment before a request was sent.
  struct Moment {
    uint64_t millis;
    uint64_t removals;
  };
  Moment Now() const;
  // How many names this client removed.
  uint64_t removals() const { return removals_; }

  // For caches of whole paths: whether one of their names was removed since there were so many
  // removals. A mark stands for a name in a directory. Some names share one, so that now and then
  // a path is given up without need.
  using Mark = uint16_t;
  static Mark MarkOf(const Fid& parent, std::string_view name);
  bool IsRemovedSince(uint64_t removals, std::span<const Mark> names) const;
  // The same for a path whose directories are not known: a name counts wherever it was removed.
  bool IsRemovedSince(uint64_t removals, std::string_view path) const;

  // `uid` is the user for whom the name was looked up. Others may not be allowed to.
  void Insert(const Fid& parent, std::string_view name, const Fid& child, LinkType link,
              uint32_t uid, const Moment& asked);
  void Remove(const Fid& parent, std::string_view name);
  // Forgets the names of a path, the last one included, as far as they are known.
  void RemovePath(Fid start, std::string_view path);

  // Follows a path from the last of the directories as far as it is known, without its symbolic
  // links, and not to a name before "..": that has to be a directory, which isn't known. Cuts the
  // names off the path and appends their files; counts the volume links, and notes when the oldest
  // of all was learnt, in milliseconds.
  void LookupPath(std::string_view* path, uint32_t uid, std::vector<Fid>* way, int* volumeLinks,
                  uint64_t* learnt);

  // Frees the memory of what is too old. The client does so every now and then.
  void ScanStaleEntries();

  // From now on nothing is remembered.
  void Disable() { enabled_ = false; }

 private:
  static constexpr size_t kMarks = 8192;

  struct Target {
    Fid child;  // no fid: the name was removed, and no older answer is to bring it back
    LinkType link = NO_LNK;
    uint32_t uid = 0;
    Moment asked = {};
  };
  using Entries = IndexedList<NameKey, NameView, Target>;

  void DropStale(size_t max);

  std::atomic<bool> enabled_ = true;
  std::atomic<uint64_t> removals_ = 0;
  std::array<std::atomic<uint64_t>, kMarks> lastRemoval_ = {};  // by mark
  std::shared_mutex mutex_;                                     // guards the entries
  Entries entries_;                                             // roughly the oldest first
};

// Cuts the next name off a path, with the slashes around it. Empty at the end.
std::string_view NextName(std::string_view* path);

}  // namespace kivo::fs
