// The RPC frame as a peer of the library sees it: written from the description of the frame
// alone, so that the RPC engine and its tests cannot share a mistake. Used by FrameClient,
// ScriptedPeer and the stand-in cluster.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs::standin {

// What a field's tag in a protocol-buffer message says of its value.
enum WireType { kVarint = 0, kFixed64 = 1, kBytes = 2, kFixed32 = 5 };

// The header of a frame. A field that is 0 or empty is not written, but for the first seven.
struct FrameHeader {
  uint32_t version = 1;
  uint32_t epoch = 0;
  uint16_t program = 0;
  uint16_t procedure = 0;
  uint64_t sequence = 0;
  uint32_t callId = 0;
  bool request = false;
  uint32_t connId = 0;

  uint16_t port = 0;
  std::vector<uint32_t> ipv4;     // a.b.c.d as a << 24 | b << 16 | c << 8 | d
  std::vector<std::string> ipv6;  // 16 bytes each
  bool doNotTimeout = false;
  std::string sessionKey;
  std::string nextSessionKey;  // written together with keyNum
  uint32_t keyNum = 0;
  uint64_t myId = 0;
  uint32_t flags = 0;
  uint32_t capabilities = 0;
  uint32_t rdmaPort = 0;
  std::string rdmaAccessInfo;
  bool hasRdmaPayload = false;
};

// Bit of FrameHeader::flags: the message is not encrypted though the header is.
inline constexpr uint32_t kPlainMessage = 0x40;

// Bulk data: pieces of shared memory that nobody changes any more. A server can send what it
// stores, and store what it received, without copying.
class Payload {
 public:
  struct Piece {
    std::shared_ptr<const char> bytes;
    size_t size;
  };

  Payload() = default;
  explicit Payload(std::string text);

  void Add(std::shared_ptr<const char> bytes, size_t size);
  void Add(std::string text);
  void Clear();

  size_t size() const { return size_; }
  const std::vector<Piece>& pieces() const { return pieces_; }
  std::string text() const;

 private:
  std::vector<Piece> pieces_;
  size_t size_ = 0;
};

struct Frame {
  FrameHeader header;
  std::string message;
  Payload data;

  // On a secure connection only: the key that encrypts header and message, none for a plain
  // frame, and the ticket that opens a connection.
  std::string key;
  std::string ticket;
};

// Whether a connection is one of a secure cluster. Nothing in a frame says so.
enum class Layout { kPlain, kSecure };

// The fixed part in front of a frame.
struct FramePrefix {
  uint32_t total = 0;  // bytes that follow this field; 0 marks a wake-up, which is no frame
  bool encrypted = false;
  uint32_t ticketSize = 0;
  uint32_t headerSize = 0;
  uint32_t messageSize = 0;
  uint8_t headerXor = 0;
  uint8_t messageXor = 0;
  uint32_t dataSize = 0;  // computed from the others

  static constexpr size_t Size(Layout layout) { return layout == Layout::kPlain ? 11 : 15; }
  size_t bodySize() const { return size_t{ticketSize} + headerSize + messageSize; }
};

// Gives the key that opens a frame: of its ticket, or of the connection when it has none. An
// empty key refuses the frame with EACCES.
using FrameKeys = std::function<std::string(std::string_view ticket)>;

// The frame up to its bulk data.
std::string EncodeFrame(const Frame& frame, Layout layout);

// Both return EMSGSIZE for lengths out of their limits. DecodeFrame fills `frame` but for its
// data from the prefix and the bodySize() bytes behind it; it returns EBADMSG for a wrong check
// byte, EPROTO for a header or seal that does not hold.
[[nodiscard]] int DecodePrefix(const char* bytes, Layout layout, FramePrefix* prefix);
[[nodiscard]] int DecodeFrame(const FramePrefix& prefix, const char* body, const FrameKeys& keys,
                              Frame* frame);

}  // namespace kivo::fs::standin
