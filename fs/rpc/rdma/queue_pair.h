// One reliable connection, as the adapter knows it.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "fs/queues/dispatch.h"
#include "fs/queues/intrusive_list.h"
#include "fs/rpc/rdma/verbs.h"

namespace kivo::fs {

class RdmaConn;
class RdmaDevice;

// A chain of reads, writes and sends on its way. Its owner leaves it alone until `done` runs.
struct RdmaTransfer : ListNode<struct OnQueuePair> {
  // Not empty. Opcode, gather list and remote address are the owner's to fill; wr_id, next and
  // send_flags are set when it is posted.
  std::span<ibv_send_wr> chain;
  // Is posted to the RDMA queue, with 0 or the first error: the ibv_wc_status of a request that
  // failed, IBV_WC_WR_FLUSH_ERR when the connection went down, or the errno of a refused post.
  CallbackFunc done;
  void* arg;
  bool refused;  // it is the last of these

  size_t posted;
  uint64_t last;  // the number that the connection gave to its last posted request
  GlobalDispatchWA globalWA;
};

// Owns an id, its queue pair and a completion queue that has room for all that can be posted. A
// part of its RdmaConn, and like that for the RDMA thread only.
//
// Whatever fails on it calls the owner's RdmaDisconnect, also from inside Post.
class QueuePair : public ListNode<struct PolledByServer> {
 public:
  explicit QueuePair(RdmaConn* owner) : owner_(*owner) {}
  ~QueuePair() { Close(); }

  // Closes, and takes the id: its events go to the owner from now on.
  void Adopt(rdma_cm_id* id);
  // Makes the queues. Returns 0 or an errno value.
  [[nodiscard]] int Create(const RdmaDevice& dev);
  // Disconnects and destroys the queues. When it returns, neither adapter nor peer touches any
  // memory through this connection: buffers and registrations may go. Transfers under way fail;
  // posted receives are forgotten.
  void Close();

  rdma_cm_id* id() const { return id_; }
  bool isOpen() const { return cq_ != nullptr; }
  const ibv_qp_cap& cap() const { return cap_; }  // what the device has granted
  size_t waiters() const;                         // transfers that wait for room

  // Posts the chain behind all earlier ones, in parts as the send queue has room.
  void Post(RdmaTransfer* transfer);

  // The owner's Received gets the tag, which is not null, when a message has filled the buffer.
  // Returns 0 or an errno value, and leaves the connection as it is.
  [[nodiscard]] int PostRecv(void* tag, ibv_sge buffer);

  // ---- For the server

  // The completion queue has sent its event.
  static void Notified(ibv_cq* cq);
  // Takes the completions. False once it has been quiet for a while, and waits for an event.
  bool Poll();

 private:
  using Clock = std::chrono::steady_clock;
  using Transfers = List<RdmaTransfer, OnQueuePair>;

  void PostWaiting();
  bool TakeCompletions();  // false: there may be more
  void DispatchRdmaEvent(const ibv_wc& wc);
  void Count(uint64_t in, uint64_t out);
  void KeepPolling();
  void Break(int err);
  void FailAll(int err);

  RdmaConn& owner_;
  rdma_cm_id* id_ = nullptr;
  Verbs<ibv_cq> cq_;
  ibv_qp_cap cap_ = {};
  bool receives_ = false;  // something may complete without a transfer
  bool armed_ = false;     // the next completion sends an event
  Clock::time_point pollUntil_;

  Transfers waiting_;  // of which the first may be posted in part
  Transfers posted_;
  uint64_t sent_ = 0;       // requests posted so far
  uint64_t completed_ = 0;  // they complete in that order
};

}  // namespace kivo::fs
