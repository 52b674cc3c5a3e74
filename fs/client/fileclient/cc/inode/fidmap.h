// Which fid holds which part of a file. Every chunk of a file lies under a fid of its own, which
// the file server tells, and which this map remembers for a minute.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

class Inode;
class KivClient;

// The last chunk that a reader used, which it keeps so that its next question costs nothing.
struct SecondaryFid {
  uint64_t chunkIdx = ~uint64_t{0};
  Fid fid;
};

class Fidmap {
 public:
  static constexpr uint64_t MaxFids = 64;          // chunks that are fetched at once
  static constexpr size_t FidLruSz = 16384;        // groups of them that are remembered
  static constexpr uint32_t FidEntryTimeout = 60;  // seconds
  static constexpr bool IsUpdate = true;

  explicit Fidmap(KivClient& client) : client_(client) {}

  // The fid that holds the byte. A write, `isUpdate`, has the server make it if need be. For a read
  // a fid without a container is a hole; past the end of the file `fid` stays as it was and `eof`
  // is set.
  [[nodiscard]] int GetFidForOffset(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                                    SecondaryFid* sfid = nullptr, bool* eof = nullptr);
  Task<int> GetFidForOffset(Op& op, const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                            SecondaryFid* sfid = nullptr, bool* eof = nullptr);
  // Calls back inside the call when the answer is known, else on the file's queue.
  void GetFidForOffset(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                       SecondaryFid* sfid, bool* eof, const CredentialsMsg* creds, CallbackFunc cb,
                       void* cbArg, Op* wa);
  // Waits for that, in any process.
  [[nodiscard]] int GetFidForOffsetSyncWrapper(const Inode& inode, uint64_t offset, bool isUpdate,
                                               Fid* fid, SecondaryFid* sfid, bool* eof);

  // Forgets the fid of one byte's chunk, or those of a whole file.
  void ClearEntryForOffset(const Inode& inode, uint64_t offset);
  void ClearAllEntriesForFid(const Fid& fid);

 private:
  // The chunks of a file whose numbers differ in the last 6 bits only.
  struct FidEntry;
  using Key = std::tuple<uint32_t, uint32_t, uint32_t, uint64_t>;  // the file and the group
  using Entries = std::map<Key, std::shared_ptr<FidEntry>>;
  // Where a byte's fid is to be found; false when it is the file's own.
  struct Place;
  static bool Locate(const Inode& inode, uint64_t offset, Place* place);

  Task<int> Ask(Op& op, const Inode& inode, Place place, bool isUpdate, Fid* fid,
                SecondaryFid* sfid, bool* eof);
  std::shared_ptr<FidEntry> FindOrMake(const Key& key);
  void Remove(Entries::iterator entry);

  KivClient& client_;

  std::mutex mtx_;  // guards the entries. One that was removed may be in use still, and be filled.
  Entries entries_;
  std::list<Key> lru_;  // the longest unused first
};

}  // namespace kivo::fs
