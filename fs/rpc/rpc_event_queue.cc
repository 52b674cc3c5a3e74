/*
 * Sends asynchronous calls, has each ending judged, and collects the events that are done. An
 * event with a callback is passed on for judging as soon as its call ends, to the queue it names;
 * one without goes to ready_ and is handled by a thread inside GetEvents, so its retries advance
 * only while somebody waits there. EventDone then runs the callback or puts the event into
 * complete_, from which GetEvents takes it.
 */
#include "fs/rpc/rpc_event_queue.h"

#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

void RpcEventQueue::SendRequest(RpcEvent* event) {
  event->eventQueue = this;
  event->err = 0;
  RpcThr::SendRequest(event->binding, event->rpcProgId, event->rpcProcId, event->request,
                      event->response, &EventRpcCallback, event);
}

void RpcEventQueue::EventRpcCallback(void* arg, int err) {
  auto* event = static_cast<RpcEvent*>(arg);
  event->err = err;
  RpcEventQueue* queue = event->eventQueue;
  if (event->cb) {
    queue->EventHandler(event);
  } else {
    queue->Add(&queue->ready_, event);
  }
}

void RpcEventQueue::EventHandler(RpcEvent* event) {
  if (event->cbQid == 0 || event->cbQid == GlobalDispatch::GetMyQid()) return judge_(event);
  auto judge = [](void* arg, int) {
    auto* event = static_cast<RpcEvent*>(arg);
    event->eventQueue->judge_(event);
  };
  GlobalDispatch::ExecuteAt(event->cbQid, judge, event, 0, &event->gWA);
}

void RpcEventQueue::EventDone(RpcEvent* event) {
  KTRACE(RPC, Debug, "EventDone: %d.%d err %d numTries %d", event->rpcProgId, event->rpcProcId,
         event->err, event->numTries);
  // The owner may free the event in its callback, so nothing here touches it afterwards.
  if (event->cb) return event->cb(event->cbarg, event->err);
  Add(&complete_, event);
}

void RpcEventQueue::Add(Events* events, RpcEvent* event) {
  std::lock_guard lock(mtx_);
  events->push_back(event);
  cond_.notify_all();
}

int RpcEventQueue::GetEvents(int minEvents, std::span<RpcEvent*> rpcEvents) {
  int count = 0;
  int wanted = std::min<int>(minEvents, rpcEvents.size());
  while (count < wanted) {
    std::unique_lock lock(mtx_);
    MayWaitHere();
    cond_.wait(lock, [this] { return !complete_.empty() || !ready_.empty(); });
    if (RpcEvent* done = complete_.pop_front()) {
      rpcEvents[count++] = done;
    } else {
      RpcEvent* event = ready_.pop_front();
      // The judge may call EventDone, which takes mtx_ again through Add; with the lock still held
      // that would deadlock.
      lock.unlock();
      EventHandler(event);
    }
  }
  return count;
}

}  // namespace kivo::fs
