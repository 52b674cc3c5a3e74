// Java starts the RPC layer and calls servers. A binding travels as its address, 0 for none.

#include "fs/common/errors.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs::java {
namespace {

using jni::Array;
using jni::Chars;
using jni::Env;

// The defaults stand for what the shorter init functions do not pass: module 0, no process name,
// no programs and no memory for statistics.
struct Start {
  jstring processName = nullptr;
  jint serverIdx = 0;
  jint port;
  jstring clusterName;
  jintArray programIds = nullptr;
  std::span<uint8_t> ipStatsMem = {};
};

// The port of the module, or a negative error. One that runs already stays as it is, and the answer
// is the port that was asked for.
jint RpcJniInit(JNIEnv* jniEnv, const Start& start) {
  // Checked first, because the index goes straight into g_Server.
  if (start.serverIdx < 0 || start.serverIdx >= MAX_RPC_THREADS_PER_INSTANCE) return -EINVAL;
  if (g_Server[0][start.serverIdx]) return start.port;
  Env env(jniEnv);
  jni::InitGlobalJVM(jniEnv);
  // Declared before the options, so the characters are still held while InitializeModule reads
  // them.
  const Chars processName(env, start.processName), clusterName(env, start.clusterName);
  RpcStartOptions options{.processName = processName.orNull(),
                          .clusterName = clusterName.orNull(),
                          .port = static_cast<uint16_t>(start.port),
                          .programs = jni::FromJava(env, start.programIds),
                          .ipStatsMem = start.ipStatsMem};
  // The reserved id is dropped without an error, and the other programs are still exported.
  std::erase(options.programs, ReservedProgramId);
  return RpcThr::InitializeModule(options, start.serverIdx);
}

// The functions below fill this by position. Four of the fields are jints in a row or nearly so,
// and a changed order would still compile, with flags, module and source port exchanged.
struct Wanted {
  jint port;
  jstring clusterName;
  jint keyType;
  jint flags = 0;
  jint serverIdx = 0;
  jint srcPort = 0;
};

// Answers 0 for a key type that the enum does not have or a module index out of range, before
// anything is requested. All addresses go into one request, as those of a single peer.
jlong BindingTo(Env& env, std::span<const IpAddr> ips, const Wanted& wanted) {
  if (!ServerKeyType_IsValid(wanted.keyType) || wanted.serverIdx < 0 ||
      wanted.serverIdx >= MAX_RPC_THREADS_PER_INSTANCE) {
    return 0;
  }
  RpcBindingRequest request;
  for (const IpAddr& ip : ips) ip.toIPAddress(request.add_ip());
  request.set_port(wanted.port);
  request.set_clustername(Chars(env, wanted.clusterName));
  request.set_keytype(static_cast<ServerKeyType>(wanted.keyType));
  request.set_flags(wanted.flags);
  request.set_serverid(wanted.serverIdx);
  request.set_srcport(wanted.srcPort);
  return reinterpret_cast<jlong>(RpcBinding::GetBindingTo(request));
}

jlong createBindingFor(JNIEnv* jniEnv, jbyteArray ipaddr, const Wanted& wanted) {
  Env env(jniEnv);
  const IpAddr ip = jni::AddressFromJava(env, ipaddr);
  return BindingTo(env, {&ip, 1}, wanted);
}

// An element that is null refuses the list, and one without bytes unless `mayBeEmpty`.
jlong createBindingForIps(JNIEnv* jniEnv, Array<jbyteArray> ipaddrs, const Wanted& wanted,
                          bool mayBeEmpty = false) {
  Env env(jniEnv);
  std::vector<IpAddr> ips;
  for (jsize i = 0; i < jni::LengthOf(env, ipaddrs); ++i) {
    const jni::Local<jbyteArray> address = jni::ElementOf(env, ipaddrs, i);
    // One bad element ends the whole list before any binding is requested. With `mayBeEmpty`, an
    // element without bytes is still converted and keeps its place in the list.
    if (!address || (!mayBeEmpty && jni::LengthOf(env, address) == 0)) return 0;
    ips.push_back(jni::AddressFromJava(env, address));
  }
  return BindingTo(env, ips, wanted);
}

// Sets a switch of a binding, which belongs to its module's thread.
void TurnOn(jlong handle, bool RpcPeer::* which) {
  // Goes through RpcBinding, because that is the type whose address Java was given; a direct cast
  // of the number to RpcPeer would skip any adjustment between the two. Handle 0 gives null and
  // nothing happens.
  auto* const peer = static_cast<RpcPeer*>(reinterpret_cast<RpcBinding*>(handle));
  if (peer) RpcThr::RunOnModule(peer->moduleIdx(), [&] { return peer->*which = true; });
}

// Throws for these two errors and is silent for others, which Java sees as a null reply. The
// exception is pending once this returns, so the caller should make no further JNI calls that need
// a clear state.
void ThrowIfAboutTicket(Env& env, const RpcBinding& binding, int err) {
  constexpr char kAdvice[] = ". Retry after obtaining a new ticket using kivologin";
  if (err == kErrInvalidTicket) {
    env.Throw("com/kivo/security/KivoSecurityAuthException",
              "Unable to communicate with " + binding.GetPeerSockAddr() + kAdvice);
  } else if (err == kErrNoTicket) {
    env.Throw(
        "com/kivo/security/KivoSecurityException",
        "You do not have a ticket to communicate with " + binding.GetPeerSockAddr() + kAdvice);
  }
}

}  // namespace

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_init, jclass, jint port, jstring clusterName) {
  return RpcJniInit(jniEnv, {.port = port, .clusterName = clusterName});
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_initServer, jclass, jint serverIdx, jint port,
            jstring clusterName) {
  return RpcJniInit(jniEnv, {.serverIdx = serverIdx, .port = port, .clusterName = clusterName});
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_initAndExport, jclass, jint port,
            jstring clusterName, jintArray programIds) {
  return RpcJniInit(jniEnv, {.port = port, .clusterName = clusterName, .programIds = programIds});
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_initAndExportServer, jclass, jstring processName,
            jint serverIdx, jint port, jstring clusterName, jintArray programIds, jlong ipStatsAddr,
            jint ipStatsMemSize) {
  // An address of 0 or a negative size gives an empty span, so a size of -1 does not turn into a
  // huge length.
  const std::span memory(reinterpret_cast<uint8_t*>(ipStatsAddr),
                         ipStatsAddr ? std::max(ipStatsMemSize, 0) : 0);
  return RpcJniInit(jniEnv, {processName, serverIdx, port, clusterName, programIds, memory});
}

// Lets Java size the memory for initAndExportServer: 36 bytes an entry, and at least two entries,
// or IPStats does not use it.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_getIPStatSize, jclass) { return sizeof(IPStat); }

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingFor, jclass, jbyteArray ipaddr,
            jint port, jstring clusterName, jint keyType) {
  return createBindingFor(jniEnv, ipaddr, {port, clusterName, keyType});
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingOnServerFor, jclass,
            jbyteArray ipaddr, jint port, jstring clusterName, jint keyType, jint serverIdx) {
  // The 0 fills the place of the flags, so that the index lands in serverIdx.
  return createBindingFor(jniEnv, ipaddr, {port, clusterName, keyType, 0, serverIdx});
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingFor2, jclass, jbyteArray ipaddr,
            jint port, jstring clusterName, jint keyType, jint flags) {
  return createBindingFor(jniEnv, ipaddr, {port, clusterName, keyType, flags});
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingForIps, jclass,
            Array<jbyteArray> ipaddrs, jint port, jstring clusterName, jint keyType) {
  return createBindingForIps(jniEnv, ipaddrs, {port, clusterName, keyType});
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingForIps2, jclass,
            Array<jbyteArray> ipaddrs, jint port, jstring clusterName, jint keyType, jint flags) {
  return createBindingForIps(jniEnv, ipaddrs, {port, clusterName, keyType, flags});
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingForIpsWithSrcPort, jclass,
            Array<jbyteArray> ipaddrs, jint port, jint srcPort, jstring clusterName, jint keyType) {
  // The source port comes third from Java but last in Wanted. Unlike createBindingForIps, this
  // accepts elements without bytes.
  return createBindingForIps(jniEnv, ipaddrs, {port, clusterName, keyType, 0, 0, srcPort}, true);
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_createBindingForIpsWithSrcPort2, jclass,
            Array<jbyteArray> ipaddrs, jint port, jint srcPort, jstring clusterName, jint keyType,
            jint flags) {
  return createBindingForIps(jniEnv, ipaddrs, {port, clusterName, keyType, flags, 0, srcPort},
                             true);
}

// The lowest IPv4 address in the upper half, the port in the lower.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_RpcNative_getIpPortFromBinding, jclass, jlong handle) {
  // The address is widened before the shift, which a 32-bit value could not take. Address
  // 0x0A000001 and port 0x1C36 give 0x0A00000100001C36. From 0x80000000 on the result is negative,
  // so Java must shift it without sign to get the address back.
  const auto* binding = reinterpret_cast<RpcBinding*>(handle);
  return binding ? static_cast<jlong>(uint64_t{binding->LowestPeerIp()} << 32 | binding->port())
                 : 0;
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_doNotTimeout, jclass, jlong binding) {
  TurnOn(binding, &RpcPeer::doNotTimeout_);
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_setAllowImpersonation, jclass, jlong binding) {
  TurnOn(binding, &RpcPeer::allowImpersonation_);
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_RpcNative_closeBinding, jclass, jlong binding) {
  // Handle 0, the answer for a binding that could not be made, is ignored.
  if (binding) RpcThr::CloseBinding(reinterpret_cast<RpcBinding*>(binding));
}

// Null for a failure, and for a reply without bytes. The RPC thread only copies the reply: it is
// the caller's thread that makes the array.
KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_RpcNative_sendRequest, jclass, jlong handle,
            jint progId, jint procId, jbyteArray jrequest) {
  Env env(jniEnv);
  auto* const binding = reinterpret_cast<RpcBinding*>(handle);
  if (!binding || !jrequest) return nullptr;
  // The request is copied out of the Java array, so the call itself works on native memory alone.
  std::string request = jni::FromJava(env, jrequest), reply;
  const iovec bytes{request.data(), request.size()};
  // Captures nothing, so that it can be a plain function pointer; the string to fill arrives
  // through replyBytesArg. assign() copies the bytes, so the message is not needed after it
  // returns.
  const auto take = [](int length, const uint8_t* message, void* reply) {
    static_cast<std::string*>(reply)->assign(message, message + length);
  };
  // The request, its iovec and the reply live on this stack, and the reply is read right after.
  // This therefore depends on the form of SendRequest that returns when the call is over.
  const int err = RpcThr::SendRequest(
      binding, progId, procId, nullptr, nullptr,
      {.requestData = {&bytes, 1}, .replyBytes = take, .replyBytesArg = &reply});
  // Comes before the result is built. When it throws, err is not 0, so the next line returns null
  // without creating an array under a pending exception.
  ThrowIfAboutTicket(env, *binding, err);
  return err == 0 && !reply.empty() ? jni::BytesToJava(env, reply) : nullptr;
}

}  // namespace kivo::fs::java
