// The RDMA side of a test's server. Clients connect to it and tell the key to their memory in the
// headers of their calls; the server then reads and writes that memory. Any thread may use it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>

struct ibv_comp_channel;
struct ibv_cq;
struct ibv_mr;
struct rdma_cm_event;
struct rdma_cm_id;
struct rdma_event_channel;

namespace kivo::fs::standin {

struct Call;

// One connection that a client has opened.
class RdmaLink {
 public:
  struct Range {
    uint64_t address;
    uint32_t size;
  };

  RdmaLink(std::shared_ptr<rdma_event_channel> events, rdma_cm_id* id)
      : events_(std::move(events)), id_(id) {}
  ~RdmaLink();

  // Both wait for the transfer. EAGAIN when it has failed, which ends the connection. `bytes` are
  // as many as the ranges hold.
  [[nodiscard]] int Write(std::span<const Range> to, std::string_view bytes);
  [[nodiscard]] int Read(std::span<const Range> from, std::string* bytes);

 private:
  friend class RdmaListener;

  [[nodiscard]] bool Accept(const std::string& privateData);
  void Disconnect();
  [[nodiscard]] bool Reserve(size_t size);
  [[nodiscard]] int Transfer(int opcode, std::span<const Range> ranges);
  [[nodiscard]] bool AwaitSuccess();

  const std::shared_ptr<rdma_event_channel> events_;  // outlives the id
  rdma_cm_id* const id_;
  ibv_comp_channel* completions_ = nullptr;
  ibv_cq* cq_ = nullptr;
  uint32_t key_ = 0;  // set before any call gets the link

  std::mutex mutex_;  // one transfer at a time; guards what follows
  std::string buffer_;
  ibv_mr* registration_ = nullptr;
  bool failed_ = false;
};

class RdmaListener {
 public:
  // On a free port of that address, in host byte order.
  RdmaListener(uint32_t ip, uint64_t hostId);
  ~RdmaListener();

  uint16_t port() const { return port_; }

  // Takes in what the header of a request tells, puts the answer to that into the reply's, and
  // gives the call the caller's connection, if it was there already when the caller sent this.
  void Greet(Call* call);

  // Ends all connections. A client is refused until it has called again.
  void Disconnect();

 private:
  struct Client {
    std::shared_ptr<RdmaLink> link;
    uint32_t session = 0;  // the client's number for the link
    int keyedOn = -1;      // the TCP connection that brought its key, if one has
    int repliesToTell = 0;
  };

  void Run();
  // Returns the link that it has no more use for, to be dropped once the event is acknowledged.
  std::shared_ptr<RdmaLink> Handle(const rdma_cm_event& event);
  std::string MyInfo() const;

  const uint32_t ip_;
  const uint64_t hostId_;
  std::shared_ptr<rdma_event_channel> events_;
  rdma_cm_id* id_ = nullptr;
  uint16_t port_ = 0;
  const int stop_;  // a descriptor
  std::thread thread_;

  std::mutex mutex_;                                         // guards what follows
  std::map<std::pair<uint64_t, uint32_t>, Client> clients_;  // by host id and RDMA port
};

}  // namespace kivo::fs::standin
