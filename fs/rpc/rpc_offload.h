// Large messages that are serialized, sealed or parsed on compression threads. While its job is
// away, the record of a call is on no list and no timer, so nothing else can end it.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "fs/rpc/compression_service.h"
#include "fs/rpc/socket_buffer.h"

namespace kivo::fs {

class RpcWorkArea;

// The message of a reply, made ready for its frame. Belongs to the context of the call.
struct OffloadedReply {
  std::span<const uint8_t> plain() const { return {bytes.get(), size}; }
  std::span<const uint8_t> sealed() const { return {bytes.get() + size, size + 32}; }

  RpcWorkArea* wa = nullptr;
  size_t size = 0;
  Block bytes;
  uint8_t checkByte = 0;  // of the plain message
  std::string key;        // that it was sealed with; empty when it was not
  CompressionWA job;
};

}  // namespace kivo::fs
