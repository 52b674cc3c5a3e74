#include "fs/client/fileclient/cc/openfile/page_cache.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/memory/iov.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

constexpr uint64_t kFreshMillis = 3000;

static std::atomic<uint64_t> g_cachedPages = 0;

Task<int> ReadLatest(Op& op, Inode& inode, uint64_t position, std::span<const iovec> into,
                     uint64_t* version, ReadOptions options) {
  (void)co_await inode.CheckIfReadOverlapsWrite(op, position, position + SizeOf(into) - 1, version);
  // What is pending now may have arrived by the time of the answer, but too late for it.
  const bool hadPending = inode.HasPendingBuffers();
  bool eof;
  const int got = co_await ops::FileRead(op, inode, position, into, &eof, options);
  if (got < 0 || !eof || position + got >= inode.fileSize()) co_return got;
  if (!hadPending && !inode.HasPendingBuffers()) co_return got;
  // Bytes that go behind the range are on their way: the server does not know of the hole before
  // them yet.
  (void)co_await inode.SendBuffers(op);
  if (int err = inode.wbufErr()) co_return -std::abs(err);
  co_return co_await ops::FileRead(op, inode, position, into, &eof, options);
}

static int PagesFor(uint64_t start, size_t size) {
  return (start % BlockSize + size + BlockSize - 1) / BlockSize;
}

PageRun::PageRun(uint64_t start, size_t size)
    : start(start), size(size), pages(PageSet::ToKeep(PagesFor(start, size))) {}

Task<int> PageRun::Fill(Op& op, Inode& inode) {
  bool lost = false;
  ReadOptions options{.buffersLost = &lost};
  while (true) {
    std::vector<iovec> cut;
    if (start % BlockSize != 0 || size % BlockSize != 0) {
      cut.assign(pages.vecs().begin(), pages.vecs().end());
      cut.front().iov_len -= start % BlockSize;
      cut.back().iov_len -= SizeOf(cut) - size;
    }
    const std::span<const iovec> into = cut.empty() ? pages.vecs() : cut;
    const int got = co_await ReadLatest(op, inode, start, into, &version, options);
    if (!std::exchange(lost, false) || op.IsStopped()) {
      if (got < 0 && !op.IsStopped())
        KTRACE(Client, Err, "StartOff %lu readSize %zu error %d", start, size, got);
      valid = std::max(0, got);
      fetchedAt = NowMillis();
      co_return got;
    }
    pages = PageSet::ToKeep(PagesFor(start, size));
    options.forceRemote = true;
  }
}

PageCache::PageCache(KivClient& client, Inode& inode, size_t capacity, SavedIdentity reader)
    : client_(client), inode_(inode), capacity_(capacity), reader_(std::move(reader)) {}

PageCache::~PageCache() {
  Stop();
  Driver thread;
  (void)thread.Wait(WaitForReadAhead(thread));
  g_cachedPages -= held_ / BlockSize;
}

uint64_t PageCache::CachedPages() { return g_cachedPages; }

void PageCache::Stop(bool othersReadAhead) {
  stopped_ = true;
  std::unique_lock lock(mutex_);
  const bool readsAhead = numActiveRA_ != 0;
  lock.unlock();
  if (readsAhead || othersReadAhead) WakeSleepers();
}

Task<int> PageCache::WaitForReadAhead(Driver& op) {
  std::unique_lock lock(mutex_);
  while (numActiveRA_ != 0) (void)co_await readAheadDone_.Wait(op, lock);
  co_return 0;
}

PageCache::RunPtr PageCache::Find(uint64_t position) {
  auto entry = index_.upper_bound(position);
  if (entry == index_.begin()) return nullptr;
  const RunPtr& run = *(--entry)->second;
  if (!run->Covers(position)) return nullptr;
  if (run->filling || IsFresh(*run)) return run;
  Drop(entry);
  return nullptr;
}

PageCache::Index::iterator PageCache::Drop(Index::iterator entry) {
  const size_t size = (*entry->second)->size;
  held_ -= size;
  g_cachedPages -= size / BlockSize;
  runs_.erase(entry->second);
  return index_.erase(entry);
}

// Counts so many more bytes as held, after dropping runs if need be. False when that is not enough.
bool PageCache::MakeRoom(size_t size) {
  const uint64_t pages = size / BlockSize;
  for (auto at = runs_.begin();;) {
    if (held_ + size <= capacity_) {
      if ((g_cachedPages += pages) <= MaxCachedPages()) break;
      g_cachedPages -= pages;
    }
    while (at != runs_.end() && (*at)->filling) ++at;
    if (at == runs_.end()) return false;
    Drop(index_.find((*at++)->start));
  }
  held_ += size;
  return true;
}

bool PageCache::IsFresh(const PageRun& run) const {
  uint64_t changedFrom;
  const uint64_t version = inode_.version(&changedFrom);
  if (version != run.version && run.start + run.size > changedFrom) return false;
  if (run.valid < run.size && run.start + run.valid < inode_.fileSize()) return false;
  return NowMillis() <= run.fetchedAt + kFreshMillis;
}

// A run to be filled with the pages of `fetch` bytes, up to the first that are there already. If
// there is no room it stays outside the cache, for `length` bytes, or for none there is no run.
PageCache::RunPtr PageCache::NewRun(uint64_t position, size_t length, size_t fetch) {
  const uint64_t fileSize = inode_.fileSize();
  if (!client_.isFuseClient_) fetch = std::min(fetch, fileSize - std::min(fileSize, position));
  const uint64_t start = position / BlockSize * BlockSize;
  size_t size = PagesFor(position, std::max<size_t>(fetch, 1)) * BlockSize;
  for (auto next = index_.upper_bound(start); next != index_.end() && next->first - start < size;) {
    const PageRun& other = **next->second;
    if (other.filling || IsFresh(other)) {
      size = next->first - start;
    } else {
      next = Drop(next);
    }
  }
  const bool hasRoom = MakeRoom(size);
  if (!hasRoom && length == 0) return nullptr;
  if (!hasRoom) size = std::min<size_t>(size, PagesFor(position, length) * BlockSize);
  RunPtr run = std::make_shared<PageRun>(start, size);
  if (hasRoom) index_.emplace(start, runs_.insert(runs_.end(), run));
  return run;
}

Task<int> PageCache::Fill(Op& op, RunPtr run, bool ahead) {
  const int got = co_await run->Fill(op, inode_);
  std::lock_guard lock(mutex_);
  if (got < 0) run->fetchedAt = 0;  // the next reader tries again
  run->filling = false;
  run->filled.NotifyAll();
  // The cache may be gone as soon as the lock is left.
  if (ahead && --numActiveRA_ == 0) readAheadDone_.NotifyAll();
  co_return std::min(0, got);
}

Task<int> PageCache::Pin(Op& op, uint64_t position, size_t length, size_t fetch, RunPtr* run) {
  std::lock_guard lock(mutex_);
  *run = Find(position);
  if (*run && !(*run)->filling) return Task<int>::Ready(0);
  return Fetch(op, position, length, fetch, run);
}

Task<int> PageCache::Fetch(Op& op, uint64_t position, size_t length, size_t fetch, RunPtr* run) {
  std::unique_lock lock(mutex_);
  // What came for another may be older than a write since then.
  for (*run = Find(position); *run; *run = Find(position)) {
    if (!(*run)->filling) co_return 0;
    if (int err = co_await WaitUnlessStopped(op, (*run)->filled, lock)) co_return -err;
  }
  *run = NewRun(position, length, fetch);
  lock.unlock();
  Task<int> fill = Fill(op, *run, /*ahead=*/false);
  co_return co_await std::move(fill);
}

int PageCache::Read(uint64_t position, uint8_t* into, size_t length, size_t fetch) {
  Op op(client_);
  RunPtr run;
  if (Task<int> pin = Pin(op, position, length, fetch, &run); !pin.await_ready()) {
    std::optional<ScopedIdentity> asReader;
    if (reader_) asReader.emplace(reader_);
    if (int err = SyncWrapper::Count(op, inode_.primaryFid_, std::move(pin))) return err;
  }
  const size_t offset = position - run->start;
  const size_t count = std::min(length, run->valid - std::min(run->valid, offset));
  IOVHandler bytes;
  bytes.Init(run->pages.vecs(), run->size);
  bytes.CopyOut(into, count, offset);
  if (offset + count == run->valid) {  // read to its end, it goes first
    std::lock_guard lock(mutex_);
    const auto entry = index_.find(run->start);
    if (entry != index_.end()) runs_.splice(runs_.begin(), runs_, entry->second);
  }
  return static_cast<int>(count);
}

void PageCache::ReadAhead(uint64_t position, size_t length, const Asker* asker) {
  std::unique_lock lock(mutex_);
  if (Find(position)) return;
  RunPtr run = NewRun(position, 0, length);
  if (!run) return;
  ++numActiveRA_;
  lock.unlock();

  Op* op = AllocateWA(g_asyncWASlabs.readPagesWASlab_);
  const CallbackFunc done = [](void* wa, int) {
    FreeWA(g_asyncWASlabs.readPagesWASlab_, static_cast<Op*>(wa));
  };
  if (asker) {
    op->Enter(client_, *asker);
  } else if (reader_) {
    op->Enter(client_, Asker{reader_, nullptr});
  } else {
    op->Enter(client_);
  }
  // A failure is not told: the read that wants the bytes asks for them again, and meets it. A
  // thread that waits sends the request itself, which is quicker than to wake another for it.
  const bool onQueue = g_useAsyncDataProcs && !asker;
  op->Start(QueueOf(inode_.primaryFid_), Fill(*op, run, /*ahead=*/true), done, op,
            {.postFirst = onQueue,
             .asIfWaiting = !onQueue && !asker,
             .readsAhead = !onQueue,
             .stop = &stopped_});
}

}  // namespace kivo::fs
