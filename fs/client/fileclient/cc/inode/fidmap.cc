#include "fs/client/fileclient/cc/inode/fidmap.h"

#include <array>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

struct Fidmap::FidEntry {
  std::array<Fid, MaxFids> fids;
  uint64_t valid = 0;       // a bit for each that is known
  uint32_t entryCTime = 0;  // since when, in seconds

  bool filling = false;  // somebody asks the server; all others wait
  std::condition_variable filled;

  std::list<Key>::iterator lru;
};

struct Fidmap::Place {
  uint64_t chunkIdx;
  Key key;
  size_t idx;  // in the entry
  uint64_t bit() const { return uint64_t{1} << idx; }
};

bool Fidmap::Locate(const Inode& inode, uint64_t offset, Place* place) {
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  if (inode.fattr(&KivClntFileAttr::fileType) == FTFilelet) return false;
  if (inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && (chunkSize == 0 || offset < ClusterSize)) {
    return false;
  }
  const Fid& file = inode.primaryFid_;
  place->chunkIdx = chunkSize == 0 ? 0 : offset / chunkSize;
  place->key = {file.cid, file.cinum, file.uniq, place->chunkIdx / MaxFids};
  place->idx = place->chunkIdx % MaxFids;
  return true;
}

int Fidmap::GetFidForOffset(const Inode& inode, uint64_t offset, bool isUpdate, Fid* fid,
                            SecondaryFid* sfid, bool* eof) {
  if (eof) *eof = false;
  // Chunks end where pages do. By a size that can't be, the bytes would go astray.
  if (inode.fattr(&KivClntFileAttr::chunkSize) % BlockSize != 0) return EIO;
  Place place;
  if (!Locate(inode, offset, &place)) {
    *fid = inode.primaryFid_;
    return 0;
  }
  if (sfid && sfid->chunkIdx == place.chunkIdx) {
    *fid = sfid->fid;
    return 0;
  }

  std::unique_lock lock(mtx_);
  std::shared_ptr<FidEntry> entry = FindOrMake(place.key);
  while (entry->filling) {
    entry->filled.wait(lock, [&] { return !entry->filling; });
    entry = FindOrMake(place.key);
  }
  if (entry->entryCTime + FidEntryTimeout <= NowSecs()) entry->valid = 0;
  // What is a hole for readers, a writer has yet to make.
  if (!(entry->valid & place.bit()) || (isUpdate && entry->fids[place.idx].cid == 0)) {
    entry->filling = true;
    lock.unlock();
    uint64_t fetched = 0;
    std::array<Fid, MaxFids> fids;
    int err;
    if (isUpdate) {
      err = client_.AllocateFid(inode, place.chunkIdx, &fids[place.idx]);
    } else {
      err = client_.FetchFidsForChunks(inode, place.chunkIdx - place.idx, fids, &fetched);
    }
    lock.lock();
    entry->filling = false;
    entry->filled.notify_all();
    if (err != 0) return err;

    if (!isUpdate || entry->valid == 0) entry->entryCTime = NowSecs();
    if (isUpdate) {
      entry->fids[place.idx] = fids[place.idx];
      entry->valid |= place.bit();
    } else {
      entry->fids = fids;
      entry->valid = fetched;
    }
  }

  if (!(entry->valid & place.bit())) {
    if (eof) *eof = true;
    return 0;
  }
  *fid = entry->fids[place.idx];
  // A hint never grows old, so it must be true for good.
  if (sfid && fid->cid != 0) *sfid = {place.chunkIdx, *fid};
  KTRACE(Fidmap, Debug, "GetFidForOffset: File %s, offset %llu is in %s", inode.name().c_str(),
         static_cast<unsigned long long>(offset), fid->Text().c_str());
  return 0;
}

// With the mutex held.
std::shared_ptr<Fidmap::FidEntry> Fidmap::FindOrMake(const Key& key) {
  std::shared_ptr<FidEntry>& entry = entries_[key];
  if (entry) {
    lru_.splice(lru_.end(), lru_, entry->lru);
    return entry;
  }
  entry = std::make_shared<FidEntry>();
  entry->lru = lru_.insert(lru_.end(), key);
  const auto made = entry;
  if (entries_.size() > FidLruSz) Remove(entries_.find(lru_.front()));
  return made;
}

void Fidmap::Remove(Entries::iterator entry) {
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
    Remove(found);
  } else {
    found->second->valid &= ~place.bit();
  }
}

void Fidmap::ClearAllEntriesForFid(const Fid& fid) {
  std::lock_guard lock(mtx_);
  auto entry = entries_.lower_bound({fid.cid, fid.cinum, fid.uniq, 0});
  while (entry != entries_.end() && entry->first <= Key{fid.cid, fid.cinum, fid.uniq, ~0ull}) {
    Remove(entry++);
  }
}

}  // namespace kivo::fs
