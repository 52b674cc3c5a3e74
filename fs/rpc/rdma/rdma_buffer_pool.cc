/*
 * Cuts shared mappings into message buffers and lends whole pools to connections. A buffer returns
 * to its pool, and a pool to its server's free list, when the owning pointer is reset. Mappings
 * are kept for the next connection until the server's pools are destroyed.
 */
#include "fs/rpc/rdma/rdma_buffer_pool.h"

#include <sys/mman.h>

#include <cassert>

#include "fs/rpc/rdma/verbs.h"

namespace kivo::fs {

RdmaBufferPool::RdmaBufferPool(void* poolData) : poolData_(static_cast<uint8_t*>(poolData)) {
  free_.reserve(kBuffers);
  // Filled from the end, so that the buffer at the lowest address is handed out first.
  for (size_t i = kBuffers; i-- > 0;) free_.push_back(poolData_ + i * kMaxRdmaMessage);
}

RdmaBufferPool::~RdmaBufferPool() { munmap(poolData_, getPoolSize()); }

RdmaBuffer RdmaBufferPool::getRdmaBuffer() {
  if (free_.empty()) return nullptr;
  RdmaBuffer buffer(free_.back(), {this});
  free_.pop_back();
  return buffer;
}

RdmaBufferPools::Lease RdmaBufferPools::GetRdmaBufferPool() {
  // If allocation fails the lease is null, and a null unique_ptr does not call its deleter.
  if (free_.empty()) return {AllocateRdmaBufferPool(), {this}};
  Lease pool(free_.back(), {this});
  free_.pop_back();
  return pool;
}

RdmaBufferPool* RdmaBufferPools::AllocateRdmaBufferPool() {
  // Shared, so that a fork of the host leaves us the pages that the device writes to.
  void* data = all_.size() == kMaxPools
                   ? MAP_FAILED
                   : mmap(nullptr, RdmaBufferPool::getPoolSize(), PROT_READ | PROT_WRITE,
                          MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (data == MAP_FAILED) {
    RDMA_TRACE(Err, "Failed to AllocateRdmaBufferPool");
    return nullptr;
  }
  return all_.emplace_back(std::make_unique<RdmaBufferPool>(data)).get();
}

void RdmaBufferPools::PutRdmaBufferPool(RdmaBufferPool* pool) {
  assert(pool->isAllRdmaBuffersFreed());
  free_.push_back(pool);
}

}  // namespace kivo::fs
