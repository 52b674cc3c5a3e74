/*
 * Hands the serializing and sealing of replies, and the parsing of received ones, to the workers
 * of the server's compression service. Each direction pairs a function that a worker runs with one
 * that takes the call up again: a serialized reply is queued on its binding, a parsed one
 * completes its call. An error met by a worker completes the call in either case.
 */
#include "fs/rpc/rpc_offload.h"

#include <google/protobuf/message_lite.h>

#include <cerrno>

#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

void DoSerialize(void* arg, CompressorScratchMem*) {
  auto& reply = *static_cast<OffloadedReply*>(arg);
  // Both forms share one block, plain bytes first and sealed ones from size on, so the plain
  // message is still at hand if the key has changed when the frame leaves.
  const size_t sealedSize = reply.key.empty() ? 0 : DataEncryption::GetEncryptedSize(reply.size);
  reply.bytes = std::make_unique_for_overwrite<uint8_t[]>(reply.size + sealedSize);
  uint8_t* const plain = reply.bytes.get();
  // Uses the sizes cached in the message by an earlier ByteSizeLong and checks no bounds, so the
  // message must not change until the job is done.
  reply.wa->message->SerializeWithCachedSizesToArray(plain);
  reply.checkByte = ComputeXor(reply.plain());
  if (sealedSize == 0) return;
  reply.job.err = DataEncryption::Encrypt(AsKey(reply.key), plain, reply.size, plain + reply.size,
                                          sealedSize, nullptr);
}

struct OffloadedParse {
  RpcBindingInstance* module;
  RpcWorkArea* wa;
  std::vector<uint8_t> bytes;  // the connection's buffer moves on
  CompressionWA job = {};
};

void DoDeserialize(void* arg, CompressorScratchMem*) {
  auto& parse = *static_cast<OffloadedParse*>(arg);
  if (!parse.wa->replyMsg->ParseFromArray(parse.bytes.data(), parse.bytes.size()))
    parse.job.err = EPROTO;
}

}  // namespace

void RpcPeer::OffloadSerialize(RpcWorkArea* wa, size_t size) {
  RpcCallContext& call = *wa->context;
  call.offloaded_ = std::make_shared<OffloadedReply>();
  OffloadedReply& reply = *call.offloaded_;
  reply.wa = wa;
  reply.size = size;
  // As the frame would be sealed now. When it leaves, that is looked at again.
  FrameKey with;
  if (call.conn_ && call.conn_->SealsMessage(*wa) && ChooseReplyKey(call, &with) == 0) {
    reply.key.assign(with.key.begin(), with.key.end());
  }
  wa->state_ = RpcWorkArea::AtCompression;
  auto serialized = [](void* arg, int err) {
    auto* wa = static_cast<RpcWorkArea*>(arg);
    err ? wa->callBinding->module().Complete(wa, err) : wa->callBinding->QueueReply(wa);
  };
  module_.server().compression_.RunWorker(&reply, DoSerialize, serialized, wa, &reply.job);
}

void RpcBindingInstance::OffloadDeserialize(RpcWorkArea* wa, std::span<const uint8_t> message) {
  // Comes first, or a timeout could complete the call while a worker still parses into its
  // replyMsg.
  ForgetWA(wa);
  wa->state_ = RpcWorkArea::AtCompression;
  auto* parse = new OffloadedParse{this, wa, {message.begin(), message.end()}};
  auto parsed = [](void* arg, int err) {
    std::unique_ptr<OffloadedParse> parse(static_cast<OffloadedParse*>(arg));
    // Takes back what OffloadDeserialize allocated, so the copied bytes and the job go once
    // Complete has returned.
    parse->module->Complete(parse->wa, err);
  };
  server_.compression_.RunWorker(parse, DoDeserialize, parsed, parse, &parse->job);
}

}  // namespace kivo::fs
