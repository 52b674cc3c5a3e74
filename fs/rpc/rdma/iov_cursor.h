// Walks a list of buffers in pieces of the lengths that another list asks for.
#pragma once

#include <sys/uio.h>

#include <algorithm>
#include <span>

namespace kivo::fs {

class IovCursor {
 public:
  explicit IovCursor(std::span<const iovec> vectors) : rest_(vectors) { SkipUsed(); }

  bool done() const { return rest_.empty(); }

  // The next piece: never of two buffers, and empty only at the end or when `most` is 0.
  iovec Take(size_t most) {
    if (done()) return {};
    const iovec piece = {static_cast<char*>(rest_[0].iov_base) + offset_,
                         std::min(most, rest_[0].iov_len - offset_)};
    offset_ += piece.iov_len;
    SkipUsed();
    return piece;
  }

 private:
  void SkipUsed() {
    for (; !done() && offset_ == rest_[0].iov_len; offset_ = 0) rest_ = rest_.subspan(1);
  }

  std::span<const iovec> rest_;
  size_t offset_ = 0;  // in the first of them
};

}  // namespace kivo::fs
