// An ONC client over RDMA (RFC 5666) that sends whatever messages it is given. Used by one thread.
#pragma once

#include <rdma/rdma_cma.h>

#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs::standin {

struct Segment {
  uint32_t handle, length;
  uint64_t offset;
};
using Chunk = std::vector<Segment>;

struct Chunks {
  Chunk read = {}, write = {}, reply = {};
};

// The call behind its header.
std::string RdmaCall(std::string_view call, const Chunks& chunks = {});

struct RdmaReply {
  enum : uint32_t { kMessage = 0, kNoMessage = 1, kError = 4 };

  uint32_t xid, version, credits, type;
  Chunks chunks;
  std::string rest;  // the inline part, or the body of an error
};

// The bytes that these segments of this process's memory hold.
std::string Contents(const Chunk& chunk);

// Whatever waits gives up with ETIMEDOUT after half a minute.
class RdmaClient {
 public:
  struct Options {
    size_t receives = 4;       // with none, replies wait for ever
    size_t memory = 64 << 10;  // for chunks
    size_t sends = 4;          // under way at a time
  };

  explicit RdmaClient(Options options);
  RdmaClient() : RdmaClient(Options{}) {}
  RdmaClient(const RdmaClient&) = delete;
  ~RdmaClient();

  // To a port of the test's device. ECONNREFUSED when it is rejected.
  [[nodiscard]] int Connect(uint16_t port);
  uint16_t localPort() const;

  // Segments that the server may read and write, with gaps between them. They begin with
  // `contents`. Memory is used again once all of it has been given out.
  Chunk Lend(std::initializer_list<uint32_t> lengths, std::string_view contents = {});

  // These give ECONNRESET when the connection has ended.
  [[nodiscard]] int Send(std::string_view message);
  [[nodiscard]] int AwaitSends();
  [[nodiscard]] int Receive(RdmaReply* reply);  // EBADMSG for what is no reply
  [[nodiscard]] int Call(std::string_view message, RdmaReply* reply);

 private:
  static constexpr size_t kSlot = 4096;

  template <class Condition>
  int Await(Condition holds);
  int Poll();
  int Expect(rdma_cm_event_type type);
  int PostReceive(size_t slot);

  const Options options_;
  std::vector<char> memory_;  // receives, sends, chunks
  size_t lent_ = 0;
  rdma_event_channel* channel_ = nullptr;
  rdma_cm_id* id_ = nullptr;
  ibv_cq* cq_ = nullptr;
  ibv_mr* mr_ = nullptr;
  std::deque<rdma_cm_event_type> events_;
  std::deque<std::string> messages_;
  size_t sent_ = 0, completed_ = 0;
  bool connected_ = false, broken_ = false;
};

}  // namespace kivo::fs::standin
