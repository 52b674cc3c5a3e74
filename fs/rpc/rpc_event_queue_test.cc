/*
 * Runs an event queue against a scripted peer that is set up to serve only the echo procedure, so
 * calls of procedure 77 are expected to end in ENOSYS. One test sends events without a callback
 * through their retries and collects them with GetEvents; the other checks on which queue a
 * callback runs. The fixture's Judge gives up after three failed tries.
 */
#include "fs/rpc/rpc_event_queue.h"

#include <gtest/gtest.h>

#include <future>

#include "fs/rpc/rpc_call.h"
#include "fs/rpc/test_module.h"
#include "testing/scripted_peer.h"

namespace kivo::fs {
namespace {

// Events that are tried up to three times.
struct EventQueue : testing::Test {
  struct Event : RpcEvent {
    AuthenticationReq question, answer;

    Event(RpcBinding* server, uint16_t procedure) {
      binding = server;
      rpcProgId = EchoProgram::kId;
      rpcProcId = procedure;
      request = &question;
      response = &answer;
    }
  };

  static void Judge(RpcEvent* event) {
    // Only failures count: the first and second send the event again and the third ends it, while
    // a success after two leaves numTries at 2.
    if (event->err && ++event->numTries < 3) return event->eventQueue->SendRequest(event);
    event->eventQueue->EventDone(event);
  }

  EventQueue() {
    peer.Serve(EchoProgram::kId, EchoProgram::kEcho,
               [](standin::Call& call) { call.reply.message = call.request.message; });
  }

  const uint16_t client = StartModule(0);
  standin::ScriptedPeer peer;
  // Needs peer.port(), so it has to be declared after peer.
  RpcBinding* server = BindingTo(peer.port());
  RpcEventQueue queue{Judge};
};

TEST_F(EventQueue, CollectsEventsOnceTheyAreDone) {
  Event good(server, EchoProgram::kEcho), again(server, EchoProgram::kEcho), bad(server, 77);
  good.question.set_challenge(5);
  peer.Inject(EchoProgram::kId, EchoProgram::kEcho, standin::Fault::Reject(2), 2);
  queue.SendRequest(&again);
  queue.SendRequest(&bad);
  std::array<RpcEvent*, 3> done;
  // Asking for none returns at once, before any event is judged.
  EXPECT_EQ(queue.GetEvents(0, done), 0);
  EXPECT_EQ(queue.GetEvents(2, done), 2);
  EXPECT_EQ(again.err, 0);
  EXPECT_EQ(again.numTries, 2);
  EXPECT_EQ(bad.err, ENOSYS);
  EXPECT_EQ(bad.numTries, 3);
  queue.SendRequest(&good);
  EXPECT_EQ(queue.GetEvents(1, done), 1);
  EXPECT_EQ(done[0], &good);
  EXPECT_EQ(good.answer.challenge(), 5u);
  // Three tries of again and one of good; bad went to another procedure.
  EXPECT_EQ(peer.calls(EchoProgram::kId, EchoProgram::kEcho), 4u);
}

TEST_F(EventQueue, TellsTheOwnerOfACallback) {
  std::thread([] {
    GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS);
    GlobalDispatch::Dispatch(true);
  }).detach();
  for (uint32_t judgedOn : {0, static_cast<int>(GlobalDispatch::CpuQ_FS)}) {
    Event event(server, 77);
    std::promise<std::pair<int, uint32_t>> done;
    event.cbQid = judgedOn;
    event.cb = [](void* arg, int err) {
      static_cast<decltype(done)*>(arg)->set_value({err, GlobalDispatch::GetMyQid()});
    };
    event.cbarg = &done;
    queue.SendRequest(&event);
    // Blocks until the callback has delivered its result, since event and done live only for this
    // round.
    auto [err, queueId] = done.get_future().get();
    EXPECT_EQ(err, ENOSYS);
    EXPECT_EQ(queueId, judgedOn ? judgedOn : uint32_t{GlobalDispatch::CpuQ_Rpc});
  }
}

}  // namespace
}  // namespace kivo::fs
