// The memory in which an ONC connection receives its calls and builds its replies. All of this
// lives on the RDMA queue; nothing locks.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/rpc/rdma/rdma_msg.h"

namespace kivo::fs {

class RdmaBufferPool {
 public:
  // Enough for 128 posted receives, and two for each call until its reply has left.
  static constexpr size_t kBuffers = 512;

  struct GiveBack {
    void operator()(uint8_t* buffer) const { pool->putRdmaBuffer(buffer); }
    RdmaBufferPool* pool;
  };
  // kMaxRdmaMessage bytes. The pool outlives it.
  using RdmaBuffer = std::unique_ptr<uint8_t, GiveBack>;

  // Takes over a mapping of getPoolSize() bytes.
  explicit RdmaBufferPool(void* poolData);
  RdmaBufferPool(const RdmaBufferPool&) = delete;
  RdmaBufferPool& operator=(const RdmaBufferPool&) = delete;
  ~RdmaBufferPool();

  RdmaBuffer getRdmaBuffer();  // null when none is free
  bool isAllRdmaBuffersFreed() const { return free_.size() == kBuffers; }

  uint8_t* getPoolBaseAddress() const { return poolData_; }
  static constexpr size_t getPoolSize() { return kBuffers * kMaxRdmaMessage; }

 private:
  void putRdmaBuffer(uint8_t* buffer) { free_.push_back(buffer); }

  uint8_t* const poolData_;
  std::vector<uint8_t*> free_;  // the last one given back is the next one used
};

using RdmaBuffer = RdmaBufferPool::RdmaBuffer;

// The pools of a server. One that a connection has given back serves the next.
class RdmaBufferPools {
 public:
  static constexpr size_t kMaxPools = 4096;

  struct GiveBack {
    void operator()(RdmaBufferPool* pool) const { pools->PutRdmaBufferPool(pool); }
    RdmaBufferPools* pools;
  };
  using Lease = std::unique_ptr<RdmaBufferPool, GiveBack>;

  Lease GetRdmaBufferPool();  // null when there is no more memory, or too many are in use

 private:
  RdmaBufferPool* AllocateRdmaBufferPool();
  void PutRdmaBufferPool(RdmaBufferPool* pool);

  std::vector<std::unique_ptr<RdmaBufferPool>> all_;
  std::vector<RdmaBufferPool*> free_;
};

}  // namespace kivo::fs
