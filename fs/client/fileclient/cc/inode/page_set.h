// Pages of 8 KiB, borrowed together and given back by themselves: from shared memory if it has
// enough, else from the process's own.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/data/page_pool.h"
#include "fs/client/fileclient/cc/inode/shmem.h"

namespace kivo::fs {

class PageSet {
 public:
  PageSet() = default;
  explicit PageSet(int count) : pages_(count) {
    fromShmem_ = shmem.AllocIov(pages_);
    if (!fromShmem_) AllocRegIov(pages_);
  }
  PageSet(PageSet&& other) noexcept { *this = std::move(other); }
  PageSet& operator=(PageSet&& other) noexcept {
    std::swap(pages_, other.pages_);
    std::swap(fromShmem_, other.fromShmem_);
    return *this;
  }
  ~PageSet() { Trim(0); }

  bool isShared() const { return fromShmem_; }
  int size() const { return static_cast<int>(pages_.size()); }
  std::span<const iovec> vecs() const { return pages_; }
  std::byte* operator[](int i) const { return static_cast<std::byte*>(pages_[i].iov_base); }

  // Gives all but the first pages back.
  void Trim(int keep) {
    if (keep >= size()) return;
    const std::span<iovec> surplus = std::span(pages_).subspan(keep);
    fromShmem_ ? shmem.FreeIov(surplus) : FreeRegIov(surplus);
    pages_.resize(keep);
  }

  // Gives up pages in shared memory: somebody else may use them still.
  void Abandon() {
    if (fromShmem_) pages_.clear();
  }

 private:
  std::vector<iovec> pages_;
  bool fromShmem_ = false;
};

}  // namespace kivo::fs
