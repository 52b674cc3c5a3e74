/*
 * Treats scattered buffers as one run of bytes. Init or AllocInit sets the range, and the copies
 * and Map then go through ForEachPiece, which cuts their part of it at the borders of the vectors.
 * The cursor moves even when bytes are only read, so two threads must not use one handler at once.
 */
#include "fs/common/memory/iov.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstring>

namespace kivo::fs {

void IOVHandler::Init(std::span<const iovec> vecs, size_t byteCount) {
  iov_ = vecs;
  totalLen_ = byteCount;
  curOff_ = curIdx_ = curoffInIov_ = 0;
}

void IOVHandler::AllocInit(size_t byteCount) {
  ownBytes_ = std::make_unique_for_overwrite<byte_t[]>(byteCount);
  ownVecs_.clear();
  // One allocation serves all vectors: 20000 bytes become pieces of 8192, 8192 and 3616.
  for (size_t off = 0; off < byteCount; off += BlockSize) {
    ownVecs_.push_back({ownBytes_.get() + off, std::min(BlockSize, byteCount - off)});
  }
  Init(ownVecs_, byteCount);
}

void IOVHandler::ReleaseMem() {
  // Without bytes of its own the handler goes on covering the caller's vectors.
  if (!ownBytes_) return;
  ownBytes_.reset();
  ownVecs_.clear();
  Init({}, 0);
}

void IOVHandler::SeekToOffset(size_t offset) {
  assert(offset <= totalLen_);
  curOff_ = offset;
  curoffInIov_ = offset;
  // The >= steps over empty vectors and off the end of a full one. With lengths 10 and 20, offset
  // 10 leads to index 1 at 0, and offset 25 to index 1 at 15.
  for (curIdx_ = 0; curIdx_ < iov_.size() && curoffInIov_ >= iov_[curIdx_].iov_len; curIdx_++) {
    curoffInIov_ -= iov_[curIdx_].iov_len;
  }
}

void IOVHandler::CopyIn(const void* src, size_t byteCount, size_t offset) {
  auto from = static_cast<const byte_t*>(src);
  ForEachPiece(offset, byteCount, [&](byte_t* piece, size_t n) {
    memcpy(piece, from, n);
    from += n;
    return true;
  });
}

void IOVHandler::CopyOut(void* dst, size_t byteCount, size_t offset) {
  auto to = static_cast<byte_t*>(dst);
  ForEachPiece(offset, byteCount, [&](const byte_t* piece, size_t n) {
    memcpy(to, piece, n);
    to += n;
    return true;
  });
}

size_t IOVHandler::CopyOutIovec(std::span<const iovec> dst, size_t offset, size_t byteCount) {
  size_t copied = 0;
  for (const iovec& vec : dst) {
    // Once `byteCount` is reached, the remaining vectors get 0 bytes.
    size_t n = std::min(vec.iov_len, byteCount - copied);
    CopyOut(vec.iov_base, n, offset + copied);
    copied += n;
  }
  return copied;
}

int IOVHandler::Map(size_t offset, size_t byteCount, std::span<iovec> out, int* used) {
  *used = 0;
  bool all = ForEachPiece(offset, byteCount, [&](byte_t* piece, size_t n) {
    // On E2BIG the entries filled so far stay valid, and the cursor rests before the piece that
    // found no room.
    if (static_cast<size_t>(*used) == out.size()) return false;
    out[(*used)++] = {piece, n};
    return true;
  });
  return all ? 0 : E2BIG;
}

}  // namespace kivo::fs
