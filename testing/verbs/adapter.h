// The inside of the simulated verbs library. A connection is a Unix socket; one thread plays the
// adapter, moving the bytes of work requests between registered memory and those sockets. One lock
// guards all of it: entry points and the thread take it, and nothing else here does.
#pragma once

#pragma GCC visibility push(default)  // what these declare is what the library exports
#include <infiniband/verbs.h>
#include <rdma/rdma_cma.h>
#pragma GCC visibility pop

#include <sys/eventfd.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "testing/verbs/controls.h"

namespace kivo::testing::verbs {

constexpr int kMaxWorkRequests = 16384, kMaxGather = 30, kMaxCompletions = 32767, kMaxInline = 256;
constexpr int kMaxReads = 128;

using Lock = std::unique_lock<std::mutex>;

// Events behind a descriptor that is readable while there are any.
template <class Event>
class EventQueue {
 public:
  ~EventQueue() { close(fd_); }
  int fd() const { return fd_; }

  void Push(Event event) {
    events_.push_back(event);
    eventfd_write(fd_, 1);
  }
  bool Pop(Event* event) {
    if (events_.empty()) return false;
    *event = events_.front();
    events_.pop_front();
    Settle();
    return true;
  }
  void RemoveIf(auto matches) {
    if (std::erase_if(events_, matches)) Settle();
  }

 private:
  void Settle() {
    eventfd_t count;
    if (events_.empty()) eventfd_read(fd_, &count);
  }

  const int fd_ = eventfd(0, EFD_CLOEXEC);
  std::deque<Event> events_;
};

// Waits, without the lock, for a descriptor to be readable. False with EAGAIN if it does not block.
bool AwaitReadable(Lock& lock, int fd);

// What travels on a connection's socket; `size` bytes follow it.
struct Packet {
  enum Kind : uint32_t { kRequest, kAccept, kReject, kReady, kBye, kSend, kWrite, kRead, kAnswer };
  Kind kind;
  uint32_t size = 0;
  uint64_t address = 0;
  uint32_t key = 0, length = 0;
  ibv_wc_status status = IBV_WC_SUCCESS;
  sockaddr_in from = {}, to = {};
  rdma_conn_param param = {};
};

struct Domain : ibv_pd {
  int users = 0;
};

struct Region : ibv_mr {
  int access = 0;
};

struct CompletionQueue : ibv_cq {
  struct Entry {
    ibv_wc wc;
    uint32_t slots;  // of the send queue, which are free once this has been polled
  };
  void Add(const Entry& entry);

  std::deque<Entry> entries;
  bool armed = false;
  int users = 0, unacknowledged = 0;
};

struct CompletionChannel : ibv_comp_channel {
  EventQueue<CompletionQueue*> events;
};

struct Id;

class QueuePair : public ibv_qp {
 public:
  explicit QueuePair(const ibv_qp_init_attr& attr)
      : ibv_qp(), cap_(attr.cap), signalAll_(attr.sq_sig_all) {}

  int PostSend(const ibv_send_wr& wr);
  int PostReceive(const ibv_recv_wr& wr);
  void Polled(uint32_t slots) { usedSlots_ -= slots; }

  void Transmit();  // what has been posted since
  void Arrived(const Packet& packet, std::string_view bytes);
  // Goes into the error state: the oldest work request ends with `status`, all others are flushed.
  void Fail(ibv_wc_status status = IBV_WC_WR_FLUSH_ERR);
  int unsent() const { return sends_.size() - sent_; }

  Id* id = nullptr;

 private:
  struct Work {
    ibv_send_wr wr;  // of a receive, only wr_id
    std::vector<ibv_sge> pieces;
    std::string inlined = {};
    ibv_wc_status fault = IBV_WC_SUCCESS;  // found here; told when its turn comes
  };

  ibv_wc_status Gather(const Work& work, std::string* bytes);
  ibv_wc_status Scatter(const Work& work, std::string_view bytes);
  void EndSend(ibv_wc_status status);
  void EndReceive(ibv_wc_status status, uint32_t size);
  bool Serve(const Packet& packet, std::string_view bytes);

  const ibv_qp_cap cap_;
  const bool signalAll_;
  std::deque<Work> sends_, receives_;
  size_t sent_ = 0;  // how many of sends_ wait for their answer
  uint32_t usedSlots_ = 0, unsignalled_ = 0;
  std::deque<std::pair<Packet, std::string>> stalled_;  // behind a send that waits for a receive
};

struct Id : rdma_cm_id {
  enum State {
    kIdle,
    kResolved,
    kRouted,
    kListening,
    kConnecting,
    kUnannounced,  // came in at a listener; the program has not seen it
    kRequested,
    kAccepted,
    kConnected,
    kOver
  };
  void Send(Packet packet, std::string_view bytes = {});
  void Cut();  // as if the socket had ended

  uint32_t handle = 0, listener = 0;
  State state = kIdle;
  int socket = -1;
  bool saidBye = false;
  int unacknowledged = 0;
  rdma_conn_param mine = {}, theirs = {};
  std::string in, out;
  size_t outDone = 0;
};

class Adapter final : public VerbsControls {
 public:
  Adapter();

  void FailCall(const char* name, int nth, int times) override;
  int FailedCalls() override;
  void HoldTransfers(bool hold) override;
  int HeldTransfers() override;
  void BreakConnections() override;
  VerbsCounts Live() override;

  bool Fails(std::string_view name);  // sets errno if so
  // The memory, if the key is of this domain, covers it and allows `access`.
  char* Reach(const ibv_pd* pd, uint32_t key, uint64_t address, uint64_t length, int access);
  void Wake() const { eventfd_write(wakeFd, 1); }

  std::mutex mutex;
  std::condition_variable acknowledged;
  const bool hasDevice;
  ibv_device device = {};
  ibv_context context = {};
  Domain defaultDomain = {};
  uint32_t lastHandle = 0x100;
  std::map<uint32_t, Id*> ids;
  std::map<uint32_t, QueuePair*> queuePairs;
  std::map<uint32_t, Region*> regions;  // by local key; the remote key is one more
  int completionQueues = 0, domains = 0, channels = 0;
  bool holding = false;
  int epollFd = -1, wakeFd = -1;  // from the first event channel on

 private:
  std::string failing_;
  int untilFailure_ = 0, failuresLeft_ = 0, failed_ = 0;
};

Adapter& TheAdapter();
[[noreturn]] void Misuse(const char* what);

// With the lock held.
QueuePair* CreateQueuePair(ibv_pd* pd, ibv_qp_init_attr* attr);
void DestroyQueuePair(ibv_qp* qp);

}  // namespace kivo::testing::verbs
