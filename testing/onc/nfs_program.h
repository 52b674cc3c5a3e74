// NFS version 3 (RFC 1813) with one file in memory, which every handle names: NULL, READ and WRITE.
#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "fs/rpc/rpc_program.h"

namespace kivo::fs::standin {

// Serves clients over TCP and over RDMA alike, on the queue that it is exported on.
class NfsProgram final : public RpcProgram {
 public:
  static constexpr uint32_t kId = 100003, kVersion = 3;
  enum : uint32_t { kNull = 0, kRead = 6, kWrite = 7 };

  NfsProgram() : RpcProgram(kId), file_(1 << 20) {}

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override;

  std::span<char> file() { return file_; }  // bulk data goes straight in and out of it

  std::atomic<int> calls = 0;  // that have arrived
  std::atomic<int> ended = 0;

 private:
  struct Call;

  std::vector<char> file_;
};

}  // namespace kivo::fs::standin
