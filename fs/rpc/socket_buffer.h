// Bytes on their way between a socket and the RPC engine.
//
// Most connections have none in hand most of the time. So the memory is lent: a buffer takes a
// block from its module's pool when bytes arrive or wait to leave, and gives it back once they are
// gone. Everything here belongs to the module's thread.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs/rpc/splice_pipe.h"

namespace kivo::fs {

using Block = std::unique_ptr<uint8_t[]>;

class BlockPool {
 public:
  static constexpr size_t kBlockSize = 64 << 10;

  Block Take();
  void Give(Block block);

 private:
  std::vector<Block> idle_;
};

// What has been read of a stream and not yet used.
class ReceiveBuffer {
 public:
  explicit ReceiveBuffer(BlockPool* pool) : pool_(pool) {}
  ~ReceiveBuffer() { Release(); }

  std::span<uint8_t> bytes() const { return {block_.get() + begin_, end_ - begin_}; }
  void Consume(size_t count) { begin_ += count; }

  // The free space, for the next read. At least as much as it takes for `size` unread bytes.
  std::span<uint8_t> Room(size_t size);
  void Filled(size_t count) { end_ += count; }

  // Gives the block back unless bytes are left in it.
  void Rest() {
    if (begin_ == end_) Release();
  }

 private:
  void Release();

  BlockPool* const pool_;
  Block block_;  // larger than those of the pool while a large message arrives
  size_t size_ = 0;
  size_t begin_ = 0;
  size_t end_ = 0;
};

// Frames that wait for their socket: heads are gathered here, bulk data is sent from where its
// owner keeps it. However many frames there are, they leave with as few system calls as possible.
class SendBuffer {
 public:
  explicit SendBuffer(BlockPool* pool) : pool_(pool) {}
  ~SendBuffer() { Clear(); }

  bool empty() const { return next_ == pieces_.size(); }
  // Enough for one system call.
  bool full() const { return added_ - sent_ >= kBatchBytes || !large_.empty(); }

  // Room for the head of the next frame. It counts once it is committed.
  uint8_t* Reserve(size_t size);
  void Commit(size_t size);
  // The vectors are copied, the data is not.
  void Add(std::span<const iovec> data);
  // The same for data that stays as it is until the peer has answered: it may be spliced.
  void AddLent(std::span<const iovec> data);
  SplicePipe& pipe() { return pipe_; }
  const SplicePipe& pipe() const { return pipe_; }

  // The position in the stream behind everything added, and behind everything sent.
  uint64_t added() const { return added_; }
  uint64_t sent() const { return sent_; }

  // 0 when everything is sent, EAGAIN when the socket is full.
  [[nodiscard]] int Send(int socket);

 private:
  static constexpr size_t kBatchBytes = 1 << 20;

  // Pieces that are whole pages, enough of them to be spliced.
  struct Run {
    size_t begin, end;
  };

  void Consume(size_t count);
  void Clear();

  BlockPool* const pool_;
  Block block_;
  size_t used_ = 0;
  std::vector<Block> large_;  // heads that were larger than the rest of the block
  Block reserved_;            // the next of them
  std::vector<iovec> pieces_;
  size_t next_ = 0;        // the first piece not sent
  std::vector<Run> runs_;  // those not sent yet
  SplicePipe pipe_;
  uint64_t added_ = 0;
  uint64_t sent_ = 0;
};

}  // namespace kivo::fs
