// Pages of 8 KiB, borrowed together and given back by themselves: from shared memory if it has
// enough, else from the process's own.
#pragma once

#include <sys/uio.h>

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/page_pool.h"
#include "fs/client/fileclient/cc/base/shmem.h"

namespace kivo::fs {

class PageSet {
 public:
  PageSet() = default;
  explicit PageSet(int count) { Grow(count); }
  // For pages that may be kept for long: half of the shared memory is left to writes.
  static PageSet ToKeep(int count) {
    PageSet pages;
    pages.Grow(count, shmem.TotalPages() / 2);
    return pages;
  }
  PageSet(PageSet&& other) noexcept { *this = std::move(other); }
  PageSet& operator=(PageSet&& other) noexcept {
    std::swap(pages_, other.pages_);
    std::swap(numShared_, other.numShared_);
    return *this;
  }
  ~PageSet() { Trim(0); }

  bool isShared() const { return numShared_ == size(); }
  int size() const { return static_cast<int>(pages_.size()); }
  std::span<const iovec> vecs() const { return pages_; }
  std::byte* operator[](int i) const { return static_cast<std::byte*>(pages_[i].iov_base); }

  // Borrows more, up to that many in all.
  void Grow(int count, size_t spare = 0) {
    if (count <= size()) return;
    const int had = size();
    pages_.resize(count);
    const std::span<iovec> more = std::span(pages_).subspan(had);
    if (numShared_ == had && shmem.AllocIov(more, spare)) {
      numShared_ = count;
    } else {
      AllocRegIov(more);
    }
  }

  // Gives all but the first pages back.
  void Trim(int keep) {
    if (keep >= size()) return;
    const std::span<iovec> surplus = std::span(pages_).subspan(keep);
    const int shared = std::max(0, numShared_ - keep);
    if (shared > 0) shmem.FreeIov(surplus.first(shared));
    FreeRegIov(surplus.subspan(shared));
    pages_.resize(keep);
    numShared_ -= shared;
  }

 private:
  std::vector<iovec> pages_;  // the first ones are in shared memory
  int numShared_ = 0;
};

}  // namespace kivo::fs
