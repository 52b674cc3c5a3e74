// Java serves calls: its threads fetch them, and answer each once.
#include <cstdio>
#include <mutex>
#include <unordered_map>

#include "fs/jni/arrays.h"
#include "fs/jni/native.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_stats.h"

namespace kivo::fs::java {
namespace {

using jni::Env;
using RequestHolder = jni::Obj<"com/kivo/fs/jni/RequestHolder">;

struct HolderFields : jni::Handles<HolderFields, RequestHolder> {
  using Handles::Handles;
  Field<jlong> binding{this, "binding"}, context{this, "context"}, seqNum{this, "seqNum"};
  Field<jbyteArray> peerIp{this, "peerIp"}, credsArray{this, "credsArray"};
  Field<jint> peerPort{this, "peerPort"}, programId{this, "programId"},
      procedureId{this, "procedureId"}, bindingEpoch{this, "bindingEpoch"},
      serverIdx{this, "serverIdx"};
  Field<jboolean> allowsImpersonation{this, "allowsImpersonation"},
      isCrossClusterCall{this, "isCrossClusterCall"}, isLocal{this, "isLocal"};
};

struct OpenCall {
  RpcBinding* binding = nullptr;
  RpcCallContext* context = nullptr;
};

// The calls that Java has fetched and not answered. It knows each by a number that never comes
// again: by the context's address, a second answer could go to another caller.
class OpenCalls {
 public:
  static OpenCalls& Get() {
    static auto* calls = new OpenCalls;  // Java's threads run while the process ends
    return *calls;
  }

  jlong Add(OpenCall call) {
    std::lock_guard lock(mutex_);
    calls_[++last_] = call;
    return last_;
  }

  // Empty when that binding has no such call.
  OpenCall Take(jlong binding, jlong number) {
    std::lock_guard lock(mutex_);
    const auto found = calls_.find(number);
    if (found == calls_.end() || reinterpret_cast<jlong>(found->second.binding) != binding)
      return {};
    return calls_.extract(found).mapped();
  }

 private:
  std::mutex mutex_;  // guards what follows
  std::unordered_map<jlong, OpenCall> calls_;
  jlong last_ = 0;
};

// A reply that nobody waits for, until it has left.
struct JniReplyWA {
  explicit JniReplyWA(std::string bytes) : bytes(std::move(bytes)) { ++allocCount_; }
  ~JniReplyWA() { --allocCount_; }

  const std::string bytes;
  static inline std::atomic<uint64_t> allocCount_ = 0;
};

void JNIReplySent(void* reply, int) { delete static_cast<JniReplyWA*>(reply); }

bool Runs(jint serverIdx) {
  return serverIdx >= 0 && serverIdx < MAX_RPC_THREADS_PER_INSTANCE && g_Server[0][serverIdx];
}

void Describe(Env& env, const HolderFields& fields, RequestHolder holder, const OpenCall& call) {
  const RpcCallContext& context = *call.context;
  IpAddr ip = context.ClientIp();
  if (uint16_t port; !ip.has_address()) call.binding->GetPeer(&ip, &port);
  const CredentialsMsg* creds = context.GetCredentials();
  fields.binding.Set(env, holder, reinterpret_cast<jlong>(call.binding));
  fields.programId.Set(env, holder, context.program()->programId());
  fields.procedureId.Set(env, holder, context.getProcedureId());
  fields.bindingEpoch.Set(env, holder, context.bindingEpoch());
  fields.allowsImpersonation.Set(env, holder, context.AllowImpersonation());
  fields.isCrossClusterCall.Set(env, holder, context.GetKeyType() == ClusterKey);
  fields.isLocal.Set(env, holder, context.IsLocal());
  fields.seqNum.Set(env, holder, context.sequenceNo());
  fields.serverIdx.Set(env, holder, call.binding->moduleIdx());
  fields.peerIp.Set(env, holder, jni::ToJava(env, ip));
  fields.peerPort.Set(env, holder, call.binding->port());
  fields.credsArray.Set(env, holder, creds ? jni::MessageToJava(env, *creds) : nullptr);
}

// Runs send(call, bytes), if the call is still open. Without a reply it is rejected.
template <class Send>
void Answer(JNIEnv* jniEnv, jlong binding, jlong context, jbyteArray reply, Send send) {
  Env env(jniEnv);
  const OpenCall call = OpenCalls::Get().Take(binding, context);
  if (call.context && reply) send(call, jni::FromJava(env, reply));
  if (call.context && !reply) RpcThr::RejectCall(call.binding, call.context);
}

}  // namespace

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_registerProgramId, jclass, jint programId,
            jint serverIdx) {
  if (!Runs(serverIdx) || programId == ReservedProgramId) return;
  RpcThr::ExportProgram(new RpcProgram(programId), serverIdx);  // lives as long as the process
}

// Waits for a call, fills the holder and returns the request.
KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_RpcNative_waitForRequest, jclass, RequestHolder holder,
            jint serverIdx) {
  Env env(jniEnv);
  const HolderFields* fields = HolderFields::GetInfo(env, holder);
  if (!fields || serverIdx < 0 || serverIdx >= MAX_RPC_THREADS_PER_INSTANCE) return nullptr;
  const auto [binding, context] = RpcThr::FetchNewCall(serverIdx);
  RpcThr::CountFetchedCall(binding, context);
  Describe(env, *fields, holder, {binding, context});
  const jbyteArray request = jni::BytesToJava(env, context->message());
  if (request) {
    fields->context.Set(env, holder, OpenCalls::Get().Add({binding, context}));
  } else {
    RpcThr::RejectCall(binding, context);
  }
  return request;
}

// Java is not told when a reply cannot be sent: its caller has gone then.
KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_sendReply, jclass, jlong binding, jlong context,
            jbyteArray reply) {
  Answer(jniEnv, binding, context, reply, [](const OpenCall& call, std::string bytes) {
    const iovec vector{bytes.data(), bytes.size()};
    (void)RpcThr::SendReply(call.binding, call.context, nullptr, {&vector, 1});
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_sendReplyAsync, jclass, jlong binding,
            jlong context, jbyteArray reply, jboolean replyWithEBusy) {
  Answer(jniEnv, binding, context, reply, [&](const OpenCall& call, std::string bytes) {
    RpcThr::CountReply(call.binding, call.context, replyWithEBusy);
    auto* const wa = new JniReplyWA(std::move(bytes));
    const std::span held(reinterpret_cast<const uint8_t*>(wa->bytes.data()), wa->bytes.size());
    RpcThr::SendReply(call.binding, call.context, held, JNIReplySent, wa);
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_rejectCall, jclass, jlong binding, jlong context) {
  Answer(jniEnv, binding, context, nullptr, [](const OpenCall&, const std::string&) {});
}

// The ticket that the peer of a binding has shown.
KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_RpcNative_getTicketFromContext, jclass,
            jlong binding) {
  Env env(jniEnv);
  const auto* peer = static_cast<RpcPeer*>(reinterpret_cast<RpcBinding*>(binding));
  std::shared_ptr<const Ticket> ticket;
  if (peer)
    RpcThr::RunOnModule(peer->moduleIdx(), [&] { return !(ticket = peer->ticketObtained_); });
  return ticket ? jni::MessageToJava(env, *ticket) : nullptr;
}

// ---- Statistics, in a segment of Java's

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_initializeRpcQelt, jclass, jlong shmAddr) {
  if (shmAddr != 0) RpcThr::InitDIVARpcStats(shmAddr);
  return 0;
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_copyRpcSlabInfo, jclass) {
  DIVARpcStats* const stats = RpcThr::divaRpcStats_;
  if (!stats) return;
  RpcThr::CopyRpcSlabInfo();
  stats->jniReplyWASlab.activeCount = JniReplyWA::allocCount_.load();
  stats->jniReplyWASlab.availCount = 0;
  stats->jniReplyWASlab.unitSize = sizeof(JniReplyWA);
}

// No reply's memory is kept for the next.
KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_shrinkSlabs, jclass) {
  RpcCallContext::ShrinkSlab();
  printf("JniReplyWA Shrink: Released memory 0 avail\n");
}

}  // namespace kivo::fs::java
