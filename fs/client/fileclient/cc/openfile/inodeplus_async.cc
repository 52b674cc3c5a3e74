// The entries of an open file that call back.
#include <cerrno>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/inodeplus.h"
#include "fs/common/memory/iov.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Smaller than the pieces of the blocking pread: 300 KiB go as 128, 128 and 44 KiB.
constexpr size_t kPreadPiece = 128 << 10;

// The page of the run with the byte at `position`.
Page* NewPage(std::shared_ptr<const PageRun> run, uint64_t position, int error = 0) {
  // An example with blocks of 100 bytes: a run from 250 with 300 valid bytes ends at 550. Position
  // 430 gives index 4 - 2 = 2 and a length of 500 - 400 = 100; position 250 gives index 0 and a
  // length of 300 - 250 = 50.
  const int index = position / BlockSize - run->start / BlockSize;
  const uint64_t from = std::max(run->start, position / BlockSize * BlockSize);
  const uint64_t end = std::min(run->start + run->valid, (position / BlockSize + 1) * BlockSize);
  // Taken before `run` is moved into the Page below.
  auto* base = reinterpret_cast<uint8_t*>(run->pages[index]);
  // The page's share in the run keeps the run alive until the page is dropped. The max holds the
  // unsigned length at 0 when the valid bytes end before this page.
  return new Page{std::move(run), base, static_cast<uint32_t>(std::max(from, end) - from), error};
}

}  // namespace

// ---- Writes

// All that a write holds from its entry on. The file stays until `use`, the last to go, has gone.
struct InodePlus::AsyncWrite {
  // Declared first because members are destroyed in reverse: `pending` and `place` are made from
  // parts of the file, which a close may give up once the use ends.
  Use use;
  Inode::PendingWrite pending;
  uint64_t position;
  std::vector<iovec> data;
  tSize* bytesWritten;
  // Empty for a write at a position of the caller's.
  std::optional<Turns::Place> place = {};
};

Task<int> InodePlus::RunWrite(Op& op, std::unique_ptr<AsyncWrite> write) {
  // An empty write skips this step, but one at the file's position still waits for its turn in
  // Write.
  if (SizeOf(write->data) != 0) (void)co_await GoHome(op);
  Turns::Place* place = write->place ? &*write->place : nullptr;
  const int taken = co_await Write(op, place, write->position, write->data);
  *write->bytesWritten = taken < 0 ? -1 : *write->bytesWritten + taken;
  // The callback gets a positive error: -EIO becomes EIO, while 4096 bytes taken become max(0,
  // -4096) = 0.
  co_return std::max(0, -taken);
}

void InodePlus::WriteVAsync(bool pwrite, std::span<const iovec> data, uint64_t position,
                            tSize* bytesWritten, const CredentialsMsg* creds, CallbackFunc cb,
                            void* cbArg, WriteAsyncWA* wa) {
  // Without a work area there is no Op to run on, so no use is begun and the answer comes inside
  // the call.
  Use use = wa ? BeginUse() : nullptr;
  if (!use) {
    *bytesWritten = -1;
    return cb(cbArg, wa ? EBADF : EINVAL);
  }
  // The use is claimed in the call itself and not in the coroutine, so a close that begins after
  // this call waits for the write.
  std::unique_ptr<AsyncWrite> write(new AsyncWrite{std::move(use),
                                                   Inode::PendingWrite(*inode_),
                                                   position,
                                                   {data.begin(), data.end()},
                                                   bytesWritten});
  // Lining up here, before the coroutine starts, makes the order of the calls the order of the
  // writes.
  if (!pwrite) write->place.emplace(stream_);
  wa->Enter(*client_, creds);
  wa->Start(QueueOf(primaryFid_), RunWrite(*wa, std::move(write)), cb, cbArg);
}

void InodePlus::WriteAsync(bool pwrite, const uint8_t* buf, uint64_t position, tSize length,
                           tSize* bytesWritten, const CredentialsMsg* creds, CallbackFunc cb,
                           void* cbArg, WriteAsyncWA* wa) {
  const iovec data{const_cast<uint8_t*>(buf), static_cast<size_t>(length)};  // too long if negative
  // `data` may live on the stack, since the list is copied before the call returns; the bytes at
  // `buf` are not copied with it.
  WriteVAsync(pwrite, {&data, 1}, position, bytesWritten, creds, cb, cbArg, wa);
}

// ---- Reads

Task<int> InodePlus::RunPread(Op& op, Use use, uint64_t position, uint8_t* into, tSize length) {
  int got = use ? 0 : -EBADF;
  if (use && length > 0) {
    (void)co_await GoHome(op);
    got = co_await ReadAt(op, position, into, length, kPreadPiece);
  }
  // Ended by hand before errno is set, so that waking a closer cannot overwrite it.
  use.reset();
  if (got < 0) errno = -got;
  co_return std::max(got, -1);
}

void InodePlus::pread(uint8_t* buf, uint64_t position, tSize length, const CredentialsMsg* creds,
                      CallbackFunc cb, void* cbArg, PReadWA* wa) {
  if (!wa) {
    errno = EINVAL;
    return cb(cbArg, -1);
  }
  wa->Enter(*client_, creds);
  // A closed file is not turned away here: the use is empty, and RunPread reports EBADF through
  // the callback.
  wa->Start(QueueOf(primaryFid_), RunPread(*wa, BeginUse(), position, buf, length), cb, cbArg);
}

Task<int> InodePlus::LendPages(Op& op, Use use, bool isPrivate, uint64_t position, tSize length,
                               iovec* iov, int* count, Page** pages) {
  *count = 0;
  // A file opened only for writing has no cache, but may still ask for private pages.
  if (!use || (!isPrivate && !pageCache_)) co_return -EBADF;
  if (length <= 0) co_return 0;
  const uint64_t end = position + length;

  PageCache::RunPtr run;
  if (isPrivate) {
    // One run for the whole range, neither cut by MaxFetch nor entered in the cache.
    run = std::make_shared<PageRun>(position, length);
    const int got = co_await run->Fill(op, *inode_);
    if (got < 0) {
      KTRACE(Client, Err, "Read failed for file %s, startOff %lu length %d, error %d",
             primaryFid_.Text().c_str(), position, length, got);
    }
    if (got <= 0) co_return got;
    for (uint64_t at = position; at < end; at += BlockSize - at % BlockSize) {
      Page* page = pages[*count] = NewPage(run, at);
      iov[(*count)++] = {page->base_, page->validLen_};
    }
    co_return got;
  }

  uint64_t at = position;
  while (at < end) {
    // A pinned run serves page after page; another is pinned only when `at` leaves it.
    if (!run || !run->Covers(at)) {
      const size_t fetch = std::min(end - at, MaxFetch());
      if (int err = co_await pageCache_->Pin(op, at, fetch, fetch, &run)) {
        KTRACE(Client, Err, "Read on file %s for page %lu failed with error %d",
               primaryFid_.Text().c_str(), at / BlockSize, -err);
        KTRACE(Client, Err, "Could not fetch page %lu of file %s", at / BlockSize,
               primaryFid_.Text().c_str());
        // The pages lent so far go back and the count becomes 0 in the same step, so the caller
        // has nothing to drop after an error.
        dropPages(std::span(pages, std::exchange(*count, 0)));
        co_return err;
      }
    }
    // Stops at the nearest of three ends: the range's, the valid bytes' and the block's. With
    // blocks of 100 bytes and a run from 200 to 600, 300 bytes from 250 on give entries of 50,
    // 100, 100 and 50.
    const uint64_t until =
        std::min({end, run->start + run->valid, at + BlockSize - at % BlockSize});
    // There is no valid byte at `at`, so the result is what was lent until now.
    if (until <= at) break;
    Page* page = pages[*count] = NewPage(run, at);
    // The entry begins inside the block, while the Page keeps the block's start.
    iov[(*count)++] = {page->base_ + at % BlockSize, until - at};
    at = until;
  }
  co_return static_cast<int>(at - position);
}

void InodePlus::preadvll(uint64_t position, tSize length, iovec* iov, int* outIovCount,
                         Page** bufList, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                         PReadVWA* wa) {
  if (!EnterCounting(wa, *client_, creds, cb, cbArg)) return;
  wa->Start(MyQueueOr(QueueOf(primaryFid_)),
            LendPages(*wa, BeginUse(), true, position, length, iov, outIovCount, bufList), cb,
            cbArg);
}

void InodePlus::readvll(uint64_t position, tSize length, iovec* iov, int* outIovCount,
                        Page** pageList, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                        ReadVWA* wa) {
  if (!EnterCounting(wa, *client_, creds, cb, cbArg)) return;
  wa->Start(MyQueueOr(QueueOf(primaryFid_)),
            LendPages(*wa, BeginUse(), false, position, length, iov, outIovCount, pageList), cb,
            cbArg);
}

Task<int> InodePlus::LendPage(Op& op, Use use, uint64_t position, size_t fetch, Page** page) {
  *page = nullptr;
  // For a file that is closed, or was opened only for writing, the null page is the whole answer.
  if (!use || !pageCache_) co_return 0;
  PageCache::RunPtr run;
  // One byte is needed, `fetch` only says how much to get if it is missing. An error goes into the
  // Page, not into the result.
  const int err = co_await pageCache_->Pin(op, position, /*length=*/1, fetch, &run);
  *page = NewPage(run, position, err);
  co_return 0;
}

void InodePlus::getDataIntoCache(Page** page, uint64_t position, int size,
                                 const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                 GetDataIntoCacheWA* wa) {
  if (!Enter(wa, *client_, creds, cb, cbArg)) return;
  // A size of 0 or less still fetches the byte at `position`.
  wa->Start(MyQueueOr(QueueOf(primaryFid_)),
            LendPage(*wa, BeginUse(), position, std::max(size, 1), page), cb, cbArg);
}

void InodePlus::refillPage(Page** page, uint64_t position, uint64_t endpos,
                           const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                           RefillPageWA* wa) {
  // `endpos` is the last byte wanted, not the one behind it: 1000 to 1999 makes 999 + 1 = 1000.
  // Capping at MaxFetch() - 1 before adding 1 keeps the largest endpos from overflowing, and the
  // result within an int.
  const int size = std::min(endpos - position, MaxFetch() - 1) + 1;
  getDataIntoCache(page, position, size, creds, cb, cbArg, wa);
}

void InodePlus::dropPages(std::span<Page*> pages) {
  // Each entry is null before its page is deleted, and deleting null does nothing, so a list may
  // be dropped twice.
  for (Page*& page : pages) delete std::exchange(page, nullptr);
}

Task<int> InodePlus::CheckOverlap(Op& op, Use use, uint64_t startPos, uint64_t endPos,
                                  uint64_t* version) {
  // Positive, unlike in the reads, as this result is an error and not a count.
  if (!use) co_return EBADF;
  co_return co_await inode_->CheckIfReadOverlapsWrite(op, startPos, endPos, version);
}

void InodePlus::CheckIfReadOverlapsWrite(uint64_t startPos, uint64_t endPos, uint64_t* version,
                                         CallbackFunc cb, void* cbArg, ReadOverlapsWA* wa) {
  if (!Enter(wa, *client_, nullptr, cb, cbArg)) return;
  wa->Start(QueueOf(primaryFid_), CheckOverlap(*wa, BeginUse(), startPos, endPos, version), cb,
            cbArg, {.endOnExecutor = true});
}

int InodePlus::closeFile(bool flush, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                         CloseFileWA* wa) {
  if (!Enter(wa, *client_, creds, cb, cbArg)) return 0;
  // No use is taken here: closeFile waits for all of them to end and would wait for its own for
  // ever.
  wa->Start(QueueOf(primaryFid_), closeFile(*wa, flush), cb, cbArg, {.endOnExecutor = true});
  return 0;
}

}  // namespace kivo::fs
