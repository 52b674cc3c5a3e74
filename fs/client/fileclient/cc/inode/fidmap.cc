/*
 * Finds the fid that holds a byte of a file and remembers the server's answers in groups of 64
 * chunks. A lookup tries Locate, then the caller's hint, then the group's entry, and only when
 * these don't settle it does Ask go to the server. The request runs without the mutex: `filling`
 * reserves the entry meanwhile, and others who need the group wait for `filled`. The map and the
 * list of use must change together, since each entry holds its place in the list.
 */
#include "fs/client/fileclient/cc/inode/fidmap.h"

#include <array>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

struct Fidmap::Place {
  uint64_t chunkIdx;
  Key key;
  size_t idx;  // in the entry
  // The shift is defined because `idx` is a remainder of MaxFids, hence below 64, the width of
  // `valid`.
  uint64_t bit() const { return uint64_t{1} << idx; }
};

struct Fidmap::FidEntry {
  // What is a hole for readers, a writer has yet to make; and another client may have, once the
  // file has changed.
  bool Knows(const Inode& inode, const Place& place, bool isUpdate) {
    // Age drops the whole group at once. The fids stay in the array, but without their bits nobody
    // goes by them.
    if (entryCTime + FidEntryTimeout <= NowSecs()) valid = 0;
    if (!(valid & place.bit())) return false;
    if (fids[place.idx].cid != 0) return true;
    // A remembered hole serves a read only while the file's mtime is the one noted before the
    // fetch. Another mtime means that somebody may have filled it.
    return !isUpdate && inode.fattr(&KivClntFileAttr::mtime) == mtime;
  }
  void Tell(const Place& place, Fid* fid, SecondaryFid* sfid) const {
    *fid = fids[place.idx];
    // A hint never grows old, so it must be true for good.
    if (sfid && fid->cid != 0) *sfid = {place.chunkIdx, *fid};
  }

  std::array<Fid, MaxFids> fids;
  uint64_t valid = 0;       // a bit for each that is known
  uint32_t entryCTime = 0;  // since when, in seconds
  uint64_t mtime = 0;       // of the file, as known before the server told of the holes

  bool filling = false;  // somebody asks the server; all others wait
  Condition filled;

  // Stays good when the key moves within the list, so a use costs no search.
  std::list<Key>::iterator lru;
};

bool Fidmap::Locate(const Inode& inode, uint64_t offset, Place* place) {
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  if (inode.fattr(&KivClntFileAttr::fileType) == FTFilelet) return false;
  // The first cluster lies in the file's own fid: byte 65535 is found there, byte 65536 under the
  // fid of chunk 0. With a chunk size of 0 that holds for every offset.
  if (inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && (chunkSize == 0 || offset < ClusterSize)) {
    return false;
  }
  const Fid& file = inode.primaryFid_;
  // With chunks of 131072 bytes, offset 9000000 is in chunk 68, which is group 1, index 4.
  place->chunkIdx = chunkSize == 0 ? 0 : offset / chunkSize;
  place->key = {file.cid, file.cinum, file.uniq, place->chunkIdx / MaxFids};
  place->idx = place->chunkIdx % MaxFids;
  return true;
}

Task<int> Fidmap::GetFidForOffset(Op& op, const Inode& inode, uint64_t offset, bool isUpdate,
                                  Fid* fid, SecondaryFid* sfid, bool* eof) {
  KTRACE(Fidmap, Debug, "GetFidForOffset: File %s, Looking for fid at offset %lu",
         inode.name().c_str(), offset);
  if (eof) *eof = false;
  // Chunks end where pages do. By a size that can't be, the bytes would go astray.
  if (inode.fattr(&KivClntFileAttr::chunkSize) % BlockSize != 0) return Task<int>::Ready(EIO);
  Place place;
  if (!Locate(inode, offset, &place)) {
    *fid = inode.primaryFid_;
  } else if (sfid && sfid->fid.cid != 0 && sfid->chunkIdx == place.chunkIdx) {
    *fid = sfid->fid;
  } else {
    std::lock_guard lock(mtx_);
    const std::shared_ptr<FidEntry> entry = FindOrMake(place.key);
    // `filling` has to be looked at first: the fids are then being written without the mutex.
    if (entry->filling || !entry->Knows(inode, place, isUpdate)) {
      // The op and the inode are captured by reference and the results by pointer, so all of them
      // must outlast the task.
      return op.ForAll(
          [=, this, &op, &inode] { return Ask(op, inode, place, isUpdate, fid, sfid, eof); });
    }
    entry->Tell(place, fid, sfid);
  }
  return Task<int>::Ready(0);
}

// Asks the server, unless somebody else has meanwhile.
Task<int> Fidmap::Ask(Op& op, const Inode& inode, Place place, bool isUpdate, Fid* fid,
                      SecondaryFid* sfid, bool* eof) {
  std::unique_lock lock(mtx_);
  std::shared_ptr<FidEntry> entry = FindOrMake(place.key);
  while (entry->filling) {
    if (int err = co_await WaitUnlessStopped(op, entry->filled, lock)) co_return err;
    // The entry may have been removed during the wait, and what it was filled with may be
    // outdated. So the key is looked up afresh.
    entry = FindOrMake(place.key);
  }
  if (!entry->Knows(inode, place, isUpdate)) {
    // Nobody else looks at the fids of an entry that is being filled.
    entry->filling = true;
    lock.unlock();
    // Read before the request, so that a change during it makes the holes doubtful instead of
    // passing for known.
    const uint64_t mtime = inode.fattr(&KivClntFileAttr::mtime);
    uint64_t fetched = 0;
    int err;
    if (isUpdate) {
      err = co_await ops::AllocateFid(op, inode, place.chunkIdx, &entry->fids[place.idx]);
    } else {
      // Starts at the group's first chunk: for chunk 68 with index 4 that is 64.
      err = co_await ops::FetchFidsForChunks(op, &inode, inode.primaryFid_,
                                             place.chunkIdx - place.idx, entry->fids, &fetched);
    }
    lock.lock();
    entry->filling = false;
    // Failures wake the others as well. They find the bits unchanged, and the next one asks for
    // itself.
    entry->filled.NotifyAll();
    if (err != 0) co_return err;
    // One new fid must not make the older ones of its group look fresh. Fetched at second 100 and
    // added to at 150, the group still expires at 160.
    if (!isUpdate || entry->valid == 0) entry->entryCTime = NowSecs();
    if (!isUpdate) entry->mtime = mtime;
    entry->valid = isUpdate ? entry->valid | place.bit() : fetched;
  }
  // Even if the entry was removed meanwhile, this caller gets its answer from it. A bit that is
  // missing after a fetch means the end of the file.
  if (entry->valid & place.bit()) {
    entry->Tell(place, fid, sfid);
  } else if (eof) {
    *eof = true;
  }
  co_return 0;
}

int Fidmap::GetFidForOffset(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                            SecondaryFid* sfid, bool* eof) {
  Op op(client_);
  return SyncWrapper::Run(op, inode.primaryFid_,
                          GetFidForOffset(op, inode, offset, isUpdate, fid, sfid, eof));
}

int Fidmap::GetFidForOffsetSyncWrapper(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                                       SecondaryFid* sfid, bool* eof) {
  Op op(client_);
  return SyncWrapper::Run(op, inode.primaryFid_,
                          GetFidForOffset(op, inode, offset, isUpdate, fid, sfid, eof),
                          /*onQueue=*/true);
}

void Fidmap::GetFidForOffset(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                             SecondaryFid* sfid, bool* eof, const CredentialsMsg* creds,
                             CallbackFunc cb, void* cbArg, Op* wa) {
  if (!Enter(wa, client_, creds, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_),
            GetFidForOffset(*wa, inode, offset, isUpdate, fid, sfid, eof), cb, cbArg);
}

// With the mutex held.
std::shared_ptr<Fidmap::FidEntry> Fidmap::FindOrMake(const Key& key) {
  // A new key comes with a null pointer, which tells it from an entry that exists.
  std::shared_ptr<FidEntry>& entry = entries_[key];
  if (entry) {
    lru_.splice(lru_.end(), lru_, entry->lru);
    return entry;
  }
  entry = std::make_shared<FidEntry>();
  entry->lru = lru_.insert(lru_.end(), key);
  const auto made = entry;
  // Each call adds one entry at most, so one removal keeps the limit. The new key is at the back
  // and can't be the one that goes.
  if (entries_.size() > FidLruSz) Remove(entries_.find(lru_.front()));
  return made;
}

void Fidmap::Remove(Entries::iterator entry) {
  // Must come first, as the list position is read from the entry that the next line may destroy.
  lru_.erase(entry->second->lru);
  entries_.erase(entry);
}

void Fidmap::ClearEntryForOffset(const Inode& inode, uint64_t offset) {
  Place place;
  if (!Locate(inode, offset, &place)) return;
  std::lock_guard lock(mtx_);
  const auto found = entries_.find(place.key);
  if (found == entries_.end()) return;
  // An answer that is on its way may be as old.
  if (found->second->filling) {
    // The asker still fills its detached entry, while later callers make a new one and ask again.
    Remove(found);
  } else {
    found->second->valid &= ~place.bit();
  }
}

void Fidmap::ClearAllEntriesForFid(const Fid& fid) {
  std::lock_guard lock(mtx_);
  // Keys sort by file and then by group, so the groups of one file are neighbours.
  auto entry = entries_.lower_bound({fid.cid, fid.cinum, fid.uniq, 0});
  while (entry != entries_.end() && entry->first <= Key{fid.cid, fid.cinum, fid.uniq, ~0ull}) {
    // Steps on before the erasure makes the old iterator invalid.
    Remove(entry++);
  }
}

}  // namespace kivo::fs
