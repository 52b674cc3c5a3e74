// The words with which every ONC RPC call begins (RFC 5531), over TCP and over RDMA.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace kivo::fs {

class RpcProgram;
class RpcServer;

struct OncCall {
  static constexpr size_t kSize = 24;

  size_t length;  // of the whole call
  uint32_t type, rpcVersion, program, version, procedure;

  // False when the call is too short to be one.
  bool Decode(std::span<const uint8_t> start, size_t wholeLength);

  // Null, with a line in the log, when it is not served. ONC clients show no ticket, so they reach
  // only programs whose number is too high for a frame.
  RpcProgram* Program(const RpcServer& server) const;

  uint16_t procedureId() const { return std::min<uint32_t>(procedure, UINT16_MAX); }

  void Log(const char* fault) const;
};

}  // namespace kivo::fs
