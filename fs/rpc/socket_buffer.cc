/*
 * Buffers for the two directions of a socket, which draw their blocks from a shared pool.
 * ReceiveBuffer keeps unread bytes contiguous and moves or enlarges its storage to fit a frame.
 * SendBuffer queues pieces, either written in place through Reserve and then Commit, or lent by
 * the caller, and Send passes them on in order. When the socket takes no more, Send returns the
 * error and a later call resumes where it stopped.
 */
#include "fs/rpc/socket_buffer.h"

#include <limits.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "fs/common/memory/iov.h"

namespace kivo::fs {

Block BlockPool::Take() {
  if (idle_.empty()) return std::make_unique_for_overwrite<uint8_t[]>(kBlockSize);
  Block block = std::move(idle_.back());
  idle_.pop_back();
  return block;
}

void BlockPool::Give(Block block) {
  constexpr size_t kKeep = 16;
  if (idle_.size() < kKeep) idle_.push_back(std::move(block));
}

// The size counts from the first unread byte, so it includes what has already arrived. With 100
// bytes of storage, 60 to 90 unread and 50 asked for, 60 + 50 does not fit: the 30 bytes move to
// the front and 70 are free.
std::span<uint8_t> ReceiveBuffer::Room(size_t size) {
  if (!block_) {
    block_ = pool_->Take();
    size_ = BlockPool::kBlockSize;
  }
  size_t unread = end_ - begin_;
  if (size > size_) {
    Block larger = std::make_unique_for_overwrite<uint8_t[]>(size);
    // Copied before Release, which gives the old block away and sets both positions to 0.
    memcpy(larger.get(), block_.get() + begin_, unread);
    Release();
    block_ = std::move(larger);
    size_ = size;
    end_ = unread;
  } else if (begin_ + size > size_ || end_ == size_) {
    memmove(block_.get(), block_.get() + begin_, unread);
    begin_ = 0;
    end_ = unread;
  }
  return {block_.get() + end_, size_ - end_};
}

void ReceiveBuffer::Release() {
  // Take promises blocks of exactly kBlockSize, so larger ones are freed and never pooled.
  if (size_ == BlockPool::kBlockSize) pool_->Give(std::move(block_));
  block_.reset();
  size_ = begin_ = end_ = 0;
}

// The place is good for one frame until Commit, which alone advances used_. A frame that does not
// fit in the rest of the block gets memory of its own.
uint8_t* SendBuffer::Reserve(size_t size) {
  if (!block_) block_ = pool_->Take();
  reserved_.reset();  // of a frame that came to nothing
  if (size <= BlockPool::kBlockSize - used_) return block_.get() + used_;
  reserved_ = std::make_unique_for_overwrite<uint8_t[]>(size);
  return reserved_.get();
}

void SendBuffer::Commit(size_t size) {
  uint8_t* place = block_.get() + used_;
  if (reserved_) {
    place = reserved_.get();
    large_.push_back(std::move(reserved_));
  } else {
    used_ += size;
  }
  added_ += size;
  // Frames that lie back to back become one piece: 100 bytes followed by 50 go out as a single
  // iovec of 150.
  iovec* last = empty() ? nullptr : &pieces_.back();
  if (last && static_cast<uint8_t*>(last->iov_base) + last->iov_len == place) {
    last->iov_len += size;
  } else {
    pieces_.push_back({place, size});
  }
}

void SendBuffer::Add(std::span<const iovec> data) {
  for (const iovec& piece : data) {
    // Consume(0) steps over nothing, so an empty piece at the end would keep Send looping.
    if (piece.iov_len == 0) continue;
    pieces_.push_back(piece);
    added_ += piece.iov_len;
  }
}

// Queues memory that stays the caller's and must remain unchanged until it is sent. Stretches of
// whole pages that are long enough are noted in runs_ and go through the pipe.
void SendBuffer::AddLent(std::span<const iovec> data) {
  if (!pipe_.on() || SizeOf(data) < SplicePipe::kLeast) return Add(data);
  size_t begin = pieces_.size();
  for (const iovec& buffer : data) {
    iovec cuts[3];
    Add(std::span(cuts, SplitVec(buffer.iov_base, buffer.iov_len, cuts)));
  }
  const auto isPages = [](const iovec& piece) {
    // One test covers address and length, as a page size is a power of two: with pages of 4096,
    // address 8192 and length 4096 pass, length 100 does not.
    return (reinterpret_cast<uintptr_t>(piece.iov_base) | piece.iov_len) % SplicePipe::kPageSize ==
           0;
  };
  while (begin < pieces_.size()) {
    size_t end = begin, bytes = 0;
    while (end < pieces_.size() && isPages(pieces_[end])) bytes += pieces_[end++].iov_len;
    if (bytes >= SplicePipe::kLeast) runs_.push_back({begin, end});
    begin = end + 1;
  }
}

int SendBuffer::Send(int socket) {
  while (!empty()) {
    if (!runs_.empty() && next_ >= runs_.front().end) runs_.erase(runs_.begin());
    if (!runs_.empty() && next_ >= runs_.front().begin) {
      const size_t count =
          pipe_.ConnWriteViaSplice(socket, {&pieces_[next_], runs_.front().end - next_});
      // The pipe can switch itself off during the call. The runs are then forgotten and the rest
      // goes by sendmsg, but what it did send still has to be consumed.
      if (!pipe_.on()) {
        runs_.clear();
      } else if (count == 0) {
        return EAGAIN;
      }
      Consume(count);
      continue;
    }
    // Stops short of the next run, whose pages are left to the pipe.
    const size_t end = runs_.empty() ? pieces_.size() : runs_.front().begin;
    msghdr message = {};
    message.msg_iov = &pieces_[next_];
    message.msg_iovlen = std::min<size_t>(end - next_, IOV_MAX);
    ssize_t count = sendmsg(socket, &message, MSG_NOSIGNAL);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return errno;
    Consume(count);
  }
  Clear();
  return 0;
}

// Taking 120 bytes from pieces of 100 and 50 finishes the first and leaves the last 30 of the
// second.
void SendBuffer::Consume(size_t count) {
  sent_ += count;
  while (count > 0) {
    iovec& piece = pieces_[next_];
    size_t part = std::min(count, piece.iov_len);
    piece.iov_base = static_cast<uint8_t*>(piece.iov_base) + part;
    piece.iov_len -= part;
    count -= part;
    if (piece.iov_len == 0) next_++;
  }
}

// The totals added_ and sent_ are left alone, so they run on over the life of the stream.
void SendBuffer::Clear() {
  if (block_) pool_->Give(std::move(block_));
  used_ = 0;
  large_.clear();
  pieces_.clear();
  runs_.clear();
  next_ = 0;
}

}  // namespace kivo::fs
