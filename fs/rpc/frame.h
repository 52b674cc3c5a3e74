// The fixed part in front of every frame on a connection, for its writer and its reader.
//
//   plain    total | header size, message size, check bytes | header | message | bulk data
//   secure   total | encrypted, ticket size | header size, ... | ticket | header | message | data
//
// Nothing in a frame says which of the two it is: both ends know whether they are secure.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace kivo::fs {

struct FramePrefix {
  // What a peer accepts.
  static constexpr uint32_t kMinTotal = 12;
  static constexpr uint32_t kMaxTotal = 2181103623;
  static constexpr uint32_t kMinHeader = 10;
  static constexpr uint32_t kMaxHeader = 512;
  static constexpr uint32_t kMaxTicket = 0xFFFF;
  static constexpr uint32_t kMaxMessage = 0xFFFFFE;
  static constexpr uint32_t kMaxData = 0x7FFFFFFF;

  uint32_t total = 0;      // the frame's bytes behind this field; 0: no frame, only a wake-up
  bool encrypted = false;  // secure frames only, like the ticket
  uint32_t ticketSize = 0;
  uint32_t headerSize = 0;
  uint32_t messageSize = 0;
  uint8_t headerXor = 0;  // check bytes; 0 when the part is encrypted
  uint8_t messageXor = 0;

  static constexpr size_t Size(bool secure) { return secure ? 15 : 11; }

  // Ticket, header and message.
  size_t bodySize() const { return size_t{ticketSize} + headerSize + messageSize; }
  size_t dataSize(bool secure) const { return total + 4 - Size(secure) - bodySize(); }

  void Encode(bool secure, uint8_t* out) const;
  // E2BIG when a size is out of its limits. `in` has Size bytes.
  [[nodiscard]] int Decode(bool secure, const uint8_t* in);
};

// The XOR of all bytes.
uint8_t ComputeXor(std::span<const uint8_t> bytes);

}  // namespace kivo::fs
