// Many asynchronous calls in flight, retried as needed and collected as they end.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>

#include "fs/common/callback.h"
#include "fs/queues/dispatch.h"
#include "fs/queues/intrusive_list.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class RpcBinding;
class RpcEventQueue;

// One call, with all it takes to send it again. Its owner keeps it, and both messages, until it is
// done. The client derives from it to remember more.
struct RpcEvent : ListNode<struct InRpcEventQueue> {
  RpcBinding* binding = nullptr;
  uint16_t rpcProgId = 0;
  uint16_t rpcProcId = 0;
  const google::protobuf::MessageLite* request = nullptr;
  google::protobuf::MessageLite* response = nullptr;

  // How its owner learns that it is done: by cb(cbarg, err), or by GetEvents without a callback.
  CallbackFunc cb = nullptr;
  void* cbarg = nullptr;
  uint32_t cbQid = 0;  // where the result is judged; 0: on the thread that notices it

  int err = 0;       // of the last try, then of the whole
  int numTries = 0;  // counted by the Judge
  RpcEventQueue* eventQueue = nullptr;
  GlobalDispatchWA gWA;
};

// Used from any thread.
class RpcEventQueue {
 public:
  // Judges a call that has ended: either sends the event again or calls EventDone.
  using Judge = std::function<void(RpcEvent* event)>;
  explicit RpcEventQueue(Judge judge) : judge_(std::move(judge)) {}

  void SendRequest(RpcEvent* event);
  void EventDone(RpcEvent* event);

  // Waits for events without a callback until minEvents of them, or as many as fit, are done.
  // Returns their number.
  int GetEvents(int minEvents, std::span<RpcEvent*> rpcEvents);

 private:
  using Events = List<RpcEvent, InRpcEventQueue>;

  static void EventRpcCallback(void* event, int err);
  void EventHandler(RpcEvent* event);
  void Add(Events* events, RpcEvent* event);

  const Judge judge_;
  std::mutex mtx_;  // guards both lists
  std::condition_variable cond_;
  Events ready_;     // the call has ended, nobody has judged it
  Events complete_;  // done, not collected
};

}  // namespace kivo::fs
