/*
 * Serves 8 KiB pages from a process-wide stack of freed ones and goes to the heap only for what
 * the stack lacks. One mutex guards the stack and the count of live pages; new pages are allocated
 * outside it. CopyIovUpto touches no pool state.
 */
#include "fs/client/fileclient/cc/base/page_pool.h"

#include <algorithm>
#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

uint64_t maxCachedPages = 1 << 20;

namespace kivo::fs {
namespace {

constexpr size_t kPageSize = 8192;
constexpr size_t kMaxKept = 8192;  // as long as there are no more pages, none is freed

using Page = std::unique_ptr<unsigned char[]>;

// Never destroyed: threads use it to the end.
struct Pool {
  std::mutex mutex;        // guards what follows
  std::vector<Page> free;  // the last one freed goes first
  size_t live = 0;         // pages that there are, in use or free
};
Pool& pool = *new Pool;

}  // namespace

unsigned char* AllocOnePage() {
  iovec page;
  AllocRegIov({&page, 1});
  return static_cast<unsigned char*>(page.iov_base);
}

void FreeOnePage(unsigned char* page) {
  iovec vec{page, kPageSize};
  FreeRegIov({&vec, 1});
}

void AllocRegIov(std::span<iovec> iov) {
  size_t taken = 0;
  {
    std::lock_guard lock(pool.mutex);
    for (; taken < iov.size() && !pool.free.empty(); ++taken) {
      iov[taken] = {pool.free.back().release(), kPageSize};
      pool.free.pop_back();
    }
    // Counted before they exist, so CanAllocCachedPages allows for them once the lock is released.
    pool.live += iov.size() - taken;
  }
  for (; taken < iov.size(); ++taken) {
    iov[taken] = {std::make_unique_for_overwrite<unsigned char[]>(kPageSize).release(), kPageSize};
  }
}

void FreeRegIov(std::span<iovec> iov) {
  std::vector<Page> surplus;  // freed without the lock
  // Locked after surplus is declared: locals die in reverse order, so the mutex is released before
  // those pages are freed.
  std::lock_guard lock(pool.mutex);
  for (iovec& entry : iov) {
    Page page(static_cast<unsigned char*>(entry.iov_base));
    entry = {};
    if (!page) continue;
    // With 8193 live pages the first is freed, live drops to 8192, and the next is kept.
    const bool isKept = pool.live <= kMaxKept;
    if (!isKept) --pool.live;
    (isKept ? pool.free : surplus).push_back(std::move(page));
  }
}

void ResetRegIov(std::span<iovec> iov) {
  for (iovec& entry : iov) entry.iov_len = kPageSize;
}

bool CanAllocCachedPages(int numPages) {
  if (numPages < 0) return false;
  std::lock_guard lock(pool.mutex);
  const size_t free = pool.free.size();
  const size_t wanted = numPages;
  // Free pages are already part of live, so only the excess counts against the limit.
  return wanted <= free || pool.live + (wanted - free) <= MaxCachedPages();
}

int CopyIovUpto(size_t lenToCopy, size_t* actualLenCopied, std::span<iovec> to,
                std::span<const iovec> from, size_t lenToSkip) {
  *actualLenCopied = 0;
  size_t used = 0;
  for (const iovec& source : from) {
    // A skip of 8000 and a length of 400 give 192 bytes of a full first page, then 208 of the
    // second.
    const size_t skipped = std::min(lenToSkip, source.iov_len);
    lenToSkip -= skipped;
    const size_t length = std::min(source.iov_len - skipped, lenToCopy - *actualLenCopied);
    if (length == 0) continue;
    if (used == to.size()) break;
    to[used++] = {static_cast<unsigned char*>(source.iov_base) + skipped, length};
    *actualLenCopied += length;
  }
  return static_cast<int>(used);
}

}  // namespace kivo::fs
