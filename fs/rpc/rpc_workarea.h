// The record of one call, or of one reply, while it is under way.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>

#include "fs/queues/dispatch.h"
#include "fs/queues/intrusive_list.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class RpcConnection;
class RpcPeer;

// The code that starts a call on a dispatcher queue brings the record, usually inside a work area
// of its own. From then on the record is the engine's, until its callback starts; the callback may
// use it for the next call, or free it. So starting a call allocates nothing.
//
// Code outside the RPC engine only stores it. In the engine it belongs to the module's thread.
class RpcWorkArea : public ListNode<struct InRpcQueue>,
                    public ListNode<struct OnRpcTimer>,
                    public ListNode<struct RpcStoppable> {
 public:
  enum State : uint8_t {
    Invalid,
    WaitingToXmit,    // on the queue of its binding or connection
    Xmitting,         // its frame is not sent to the last byte
    WaitingForReply,  // the binding's call table has it
    InDataRead,       // bulk data arrives in its buffers
    AtCompression,    // a compression thread has its message
    InDispatch,       // over; its owner is about to be told
  };

  void LeaveQueue() { ListNode<InRpcQueue>::Unlink(); }
  void LeaveTimer() { ListNode<OnRpcTimer>::Unlink(); }
  void LeaveStoppable() { ListNode<RpcStoppable>::Unlink(); }

  // What its owner asked for.
  RpcPeer* callBinding;
  uint16_t programId;
  uint16_t procedureId;
  bool isReply_ = false;
  bool isRaw_ = false;                           // a reply that is its requestData and nothing else
  const google::protobuf::MessageLite* message;  // the request, or the reply that is sent
  google::protobuf::MessageLite* replyMsg;       // what the reply to a request is parsed into
  RpcCallOptions options;
  std::span<const uint8_t> serializedMsg;  // a reply that came serialized
  RpcCallContext* context;                 // the call that is answered, or whose data is read

  // How the owner learns of the end. Without a callback a thread waits for it.
  CallbackFunc doneCB_;
  void* cbarg_;
  uint16_t srcCpuQid_;  // where the callback runs
  int err;
  std::atomic<uint32_t> over_ = 0;
  std::array<std::atomic<uint32_t>*, 2> wakes_ = {};  // of the threads that this one wakes

  // On its way.
  GlobalDispatchWA globalWA;  // posts the record to a queue
  State state_ = Invalid;
  bool isAuthRequest_ = false;
  bool doNotTimeout_;
  bool encryptMsg_;        // the frame is sealed: only on secure bindings
  bool responseReceived_;  // the reply overtook the end of its request: err is the result
  uint32_t callId = 0;     // on its binding; 0 for what is no request
  uint32_t connId;         // of its connection, while the frame was written
  uint64_t seqNo;          // of the frame on its connection
  uint64_t sentAt_;        // where the frame ends in the connection's stream
  uint64_t rememberedAt_;  // the tick of the call timer when the call's time began,
  uint64_t timeoutEra_;    // and the one that ends it
  RpcConnection* conn;     // carries it
  RpcWorkArea* callNext_;  // in the call table
};

// Parses the reply's message for the record's owner and tells where the bulk data belongs. False
// when the owner takes none; wa->err then tells whether the message failed to parse.
bool TakeReply(RpcWorkArea* wa, std::span<const uint8_t> message, size_t dataLength,
               bool rdmaPayload, std::span<const iovec>* buffers);

}  // namespace kivo::fs
