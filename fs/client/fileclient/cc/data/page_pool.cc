#include "fs/client/fileclient/cc/data/page_pool.h"

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

namespace kivo::fs {
namespace {

constexpr size_t kPageSize = 8192;
constexpr size_t kMaxFreePages = 8192;

using Page = std::unique_ptr<std::byte[]>;

// Never destroyed: threads use it to the end.
struct Pool {
  std::mutex mutex;  // guards the pages; the last one freed goes first
  std::vector<Page> free;
};
Pool& pool = *new Pool;

}  // namespace

void AllocRegIov(std::span<iovec> iov) {
  size_t taken = 0;
  {
    std::lock_guard lock(pool.mutex);
    for (; taken < iov.size() && !pool.free.empty(); ++taken) {
      iov[taken] = {pool.free.back().release(), kPageSize};
      pool.free.pop_back();
    }
  }
  for (; taken < iov.size(); ++taken) {
    iov[taken] = {std::make_unique_for_overwrite<std::byte[]>(kPageSize).release(), kPageSize};
  }
}

void FreeRegIov(std::span<iovec> iov) {
  std::vector<Page> surplus;  // freed without the lock
  std::lock_guard lock(pool.mutex);
  for (iovec& entry : iov) {
    Page page(static_cast<std::byte*>(entry.iov_base));
    entry = {};
    if (page) (pool.free.size() < kMaxFreePages ? pool.free : surplus).push_back(std::move(page));
  }
}

}  // namespace kivo::fs
