// Lists of I/O vectors, and a cursor over one.
#pragma once

#include <sys/uio.h>

#include <algorithm>
#include <array>
#include <cassert>
#include <cstddef>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

inline size_t SizeOf(std::span<const iovec> vecs) {
  size_t size = 0;
  for (const iovec& vec : vecs) size += vec.iov_len;
  return size;
}

// A growable list of I/O vectors, the first eight without an allocation. It owns the buffers that
// it made itself and borrows the others.
class IovArray {
 public:
  static constexpr size_t kMinIovs = 8;

  IovArray() { iovs_.reserve(kMinIovs); }

  // Appends a buffer of the caller's, which must outlive the entry.
  void AddIov(void* base, size_t len) { iovs_.push_back({base, len}); }

  // Appends a new buffer of that length, freed by Clear.
  void AddIov(size_t len) {
    AddIov(owned_.emplace_back(std::make_unique_for_overwrite<byte_t[]>(len)).get(), len);
  }

  iovec& iov(size_t i) { return iovs_[i]; }
  std::span<iovec> iovs() { return iovs_; }
  std::span<const iovec> iovs() const { return iovs_; }
  int niovs() const { return static_cast<int>(iovs_.size()); }

  // Frees the buffers owned and drops every entry.
  void Clear() {
    iovs_.clear();
    owned_.clear();
  }

  // Empties one entry or all of them; their number stays, and so do the buffers owned.
  void ResetIov(size_t i) { iovs_[i] = {}; }
  void Reset() {
    for (iovec& entry : iovs_) entry = {};
  }

 private:
  alignas(iovec) std::array<std::byte, kMinIovs * sizeof(iovec)> inline_;
  std::pmr::monotonic_buffer_resource memory_{inline_.data(), inline_.size()};
  std::pmr::vector<iovec> iovs_{&memory_};
  std::vector<std::unique_ptr<byte_t[]>> owned_;
};

// Treats a list of I/O vectors as one range of bytes, copied in and out at any offset. Calls that
// go on where the last one stopped need no search. The range of a call must lie within the total:
// that is the caller's to know, and an assertion holds it to it.
class IOVHandler {
 public:
  static constexpr size_t BlockSize = 8192;

  // Covers `byteCount` bytes of the caller's vectors, which must outlive the handler's use.
  void Init(std::span<const iovec> vecs, size_t byteCount);

  // Covers that many new bytes, in vectors of 8 KiB, until ReleaseMem.
  void AllocInit(size_t byteCount);
  void ReleaseMem();

  const iovec* Vecs() const { return iov_.data(); }
  int NVecs() const { return static_cast<int>(iov_.size()); }

  void CopyIn(const void* src, size_t byteCount, size_t offset);
  void CopyOut(void* dst, size_t byteCount, size_t offset);

  // Copies up to `byteCount` bytes from `offset` into the vectors, as many as they hold. Returns
  // how many.
  size_t CopyOutIovec(std::span<const iovec> dst, size_t offset, size_t byteCount);

  // Fills `out` with vectors that point at the range, copying nothing, and sets how many it
  // used. Returns 0, or E2BIG when there is no room for all.
  [[nodiscard]] int Map(size_t offset, size_t byteCount, std::span<iovec> out, int* used);

  // Hands each contiguous piece of the range, as a pointer and a length, to `process` and moves the
  // cursor behind it, until the range ends or `process` returns false. True when it came to the
  // end.
  template <class Process>
  bool ForEachPiece(size_t offset, size_t byteCount, Process process);

 private:
  void SeekToOffset(size_t offset);

  std::span<const iovec> iov_;
  size_t totalLen_ = 0;

  // The cursor: its offset in the range, its vector, and its offset there. It never rests at the
  // end of a vector.
  size_t curOff_ = 0;
  size_t curIdx_ = 0;
  size_t curoffInIov_ = 0;

  // What AllocInit made.
  std::vector<iovec> ownVecs_;
  std::unique_ptr<byte_t[]> ownBytes_;
};

template <class Process>
bool IOVHandler::ForEachPiece(size_t offset, size_t byteCount, Process process) {
  assert(offset <= totalLen_ && byteCount <= totalLen_ - offset);
  if (offset != curOff_) SeekToOffset(offset);
  while (byteCount > 0) {
    assert(curIdx_ < iov_.size());
    const iovec& vec = iov_[curIdx_];
    size_t n = std::min(byteCount, vec.iov_len - curoffInIov_);
    if (n > 0 && !process(static_cast<byte_t*>(vec.iov_base) + curoffInIov_, n)) return false;
    byteCount -= n;
    curOff_ += n;
    curoffInIov_ += n;
    if (curoffInIov_ == vec.iov_len) {
      curIdx_++;
      curoffInIov_ = 0;
    }
  }
  return true;
}

}  // namespace kivo::fs
