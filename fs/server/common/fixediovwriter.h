// Bytes that are only appended to, in chunks of one size that never move. The chunks are the
// vectors of a gathered write as they stand.
#pragma once

#include <sys/uio.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FixedIOVWriter {
 public:
  explicit FixedIOVWriter(size_t allocSz = 8192) : allocSz_(allocSz) {}
  void Init(size_t allocSz) { *this = FixedIOVWriter(allocSz); }
  void ReleaseMem() { Init(allocSz_); }

  void CopyIn(StringRef bytes) { CopyIn(bytes.data(), bytes.size()); }
  void CopyIn(const void* source, size_t length) {
    for (auto from = static_cast<const char*>(source); length > 0;) {
      if (vecs_.empty() || vecs_.back().iov_len == allocSz_) AddChunk();
      iovec& last = vecs_.back();
      const size_t n = std::min(length, allocSz_ - last.iov_len);
      memcpy(static_cast<char*>(last.iov_base) + last.iov_len, from, n);
      last.iov_len += n;
      length_ += n;
      from += n;
      length -= n;
    }
  }

  // The bytes from `offset` on, `length` of them at most. Returns how many there were.
  size_t CopyOut(char* destination, size_t length, size_t offset = 0) const {
    length = offset < length_ ? std::min(length, length_ - offset) : 0;
    for (size_t done = 0, n; done < length; done += n) {
      const size_t within = (offset + done) % allocSz_;
      n = std::min(length - done, allocSz_ - within);
      memcpy(destination + done, chunks_[(offset + done) / allocSz_].get() + within, n);
    }
    return length;
  }

  size_t CurrentOffset() const { return length_; }
  std::span<const iovec> vecs() const { return vecs_; }  // until the next change
  int NVecsUsed() const { return static_cast<int>(vecs_.size()); }

 private:
  void AddChunk() {
    chunks_.push_back(std::make_unique_for_overwrite<char[]>(allocSz_));
    vecs_.push_back({chunks_.back().get(), 0});
  }

  size_t allocSz_;
  size_t length_ = 0;
  std::vector<std::unique_ptr<char[]>> chunks_;
  std::vector<iovec> vecs_;  // all but the last are full, and none is empty
};

}  // namespace kivo::fs
