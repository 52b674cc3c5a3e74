#include "fs/client/fileclient/cc/openfile/page_cache.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/openfile/read_ahead.h"
#include "fs/common/memory/iov.h"

namespace kivo::fs {

constexpr uint64_t kFreshMillis = 3000;

int ReadLatest(KivClient& client, Inode& inode, uint64_t position, std::span<const iovec> into,
               uint64_t* version, const ReadOptions& options) {
  inode.CheckIfReadOverlapsWrite(position, position + SizeOf(into) - 1, version);
  bool eof;
  const int got = client.ReadRPC(inode, position, into, &eof, options);
  if (got < 0 || !eof || position + got >= inode.fileSize() || !inode.HasPendingBuffers()) {
    return got;
  }
  // Bytes that go behind the range are on their way: the server does not know of the hole before
  // them yet.
  if (int err = inode.FlushBuffers()) return -std::abs(err);
  return client.ReadRPC(inode, position, into, &eof, options);
}

PageCache::PageCache(KivClient& client, Inode& inode, size_t capacity,
                     std::optional<currentUserInfo> reader)
    : client_(client), inode_(inode), capacity_(capacity), reader_(std::move(reader)) {}

PageCache::~PageCache() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return numActiveRA_ == 0; });
}

PageCache::Runs::iterator PageCache::Find(uint64_t position) {
  for (auto run = runs_.begin(); run != runs_.end();) {
    if (!run->filling && run->users == 0 && !IsFresh(*run)) {
      run = Drop(run);
    } else if (run->Covers(position) && (run->filling || IsFresh(*run))) {
      return run;
    } else {
      ++run;
    }
  }
  return runs_.end();
}

bool PageCache::IsFresh(const Run& run) const {
  uint64_t changedFrom;
  const uint64_t version = inode_.version(&changedFrom);
  if (version != run.version && run.start + run.size > changedFrom) return false;
  return NowMillis() <= run.fetchedAt + kFreshMillis;
}

PageCache::Runs::iterator PageCache::Drop(Runs::iterator run) {
  held_ -= run->size;
  return runs_.erase(run);
}

// A run to be filled with the pages of a range. Room is made for it by dropping others. The end: no
// room.
PageCache::Runs::iterator PageCache::Add(uint64_t position, size_t length) {
  const uint64_t start = position / BlockSize * BlockSize;
  const size_t pages = (position + length - start + BlockSize - 1) / BlockSize;
  const size_t size = pages * BlockSize;
  for (auto run = runs_.begin(); run != runs_.end() && held_ + size > capacity_;) {
    run = run->filling || run->users > 0 ? std::next(run) : Drop(run);
  }
  if (held_ + size > capacity_) return runs_.end();
  held_ += size;
  runs_.push_back({.start = start,
                   .size = size,
                   .valid = 0,
                   .err = 0,
                   .filling = true,
                   .users = 0,
                   .version = 0,
                   .fetchedAt = 0,
                   .pages = PageSet(pages)});
  return std::prev(runs_.end());
}

void PageCache::Fill(Run* run, bool ahead) {
  int got;
  uint64_t version;
  {
    std::optional<ScopedIdentity> asReader;
    if (reader_) asReader.emplace(*reader_);
    bool lost = false;
    got = ReadLatest(client_, inode_, run->start, run->pages.vecs(), &version,
                     {.buffersLost = &lost});
    if (lost) {
      run->pages.Abandon();
      run->pages = PageSet(run->size / BlockSize);
      got = ReadLatest(client_, inode_, run->start, run->pages.vecs(), &version,
                       {.forceRemote = true});
    }
  }
  std::lock_guard lock(mutex_);
  run->valid = std::max(0, got);
  run->err = std::min(0, got);
  run->version = version;
  run->fetchedAt = NowMillis();
  run->filling = false;
  if (ahead) --numActiveRA_;
  changed_.notify_all();  // the cache may be gone as soon as the lock is left
}

int PageCache::Read(uint64_t position, uint8_t* into, size_t length, size_t fetch) {
  std::unique_lock lock(mutex_);
  auto run = Find(position);
  while (run != runs_.end() && run->filling) {
    ++run->users;
    changed_.wait(lock, [&] { return !run->filling; });
    --run->users;
    run = Find(position);  // what came may be older than a write since then
  }
  if (run == runs_.end()) {
    run = Add(position, fetch);
    if (run == runs_.end()) {  // all room is in use: the bytes go straight to the caller
      lock.unlock();
      uint64_t version;
      const iovec bytes{into, length};
      return ReadLatest(client_, inode_, position, {&bytes, 1}, &version);
    }
    ++run->users;
    lock.unlock();
    Fill(&*run, false);
    lock.lock();
  } else {
    ++run->users;
  }
  const int err = run->err;
  const size_t offset = position - run->start;
  const size_t count = std::min(length, run->valid - std::min(run->valid, offset));
  if (count > 0) {
    lock.unlock();
    IOVHandler bytes;
    bytes.Init(run->pages.vecs(), run->size);
    bytes.CopyOut(into, count, offset);
    lock.lock();
  }
  --run->users;
  if (err != 0) {
    run->fetchedAt = 0;  // the next reader tries again
    return err;
  }
  // Read to its end, it goes first when room is needed.
  if (offset + count == run->valid) runs_.splice(runs_.begin(), runs_, run);
  return static_cast<int>(count);
}

void PageCache::ReadAhead(uint64_t position, size_t length) {
  std::unique_lock lock(mutex_);
  if (Find(position) != runs_.end()) return;
  const auto run = Add(position, length);
  if (run == runs_.end()) return;
  ++numActiveRA_;
  lock.unlock();
  const auto work = [this, run] { Fill(&*run, true); };
  if (!kivo::fs::ReadAhead(work)) work();
}

}  // namespace kivo::fs
