// Requests that the host has serialized itself, and the calls that it serves.
#include <bit>

#include "fs/client/fileclient/cc/async/divacomm.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/gateway/call.h"
#include "fs/client/fileclient/cc/gateway/entries.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs::gateway {
namespace {

IpAddr AddressOf(const GniIpAddr& given) {
  IpAddr ip;
  if (given.family == IPV4) ip.CopyFrom(given.address.ipv4);
  if (given.family == IPV6) ip.CopyFrom(given.address.ipv6, sizeof given.address.ipv6);
  ip.set_flags(given.flags);
  return ip;
}

void HandOver(const ListInterfaceInfo& list, CopyCallbackFunc copy, void* copyArg,
              Completion host) {
  std::string bytes = list.SerializePartialAsString();
  copy(static_cast<int>(bytes.size()), reinterpret_cast<uint8_t*>(bytes.data()), copyArg);
  host(0);
}

void ContainerAssign(uint64_t fs, uint32_t volId, bool fetchMetaContainers,
                     const GniIpAddr* clientIp, uint32_t port, uint8_t** reply, int* length,
                     CallbackFunc cb, void* arg) {
  const IpAddr ip = clientIp ? AddressOf(*clientIp) : IpAddr();
  auto* call = new Call(slabs.asyncContainerAssignWASlab_, {cb, arg});
  DivaCommManager::SendContainerAssignReq(ClientOf(fs), volId, fetchMetaContainers, &ip, port,
                                          reply, length, &Call::Done, call, call->op());
}

void SendRequestToDiva(uint64_t fs, int program, int procedure, const void* request, int length,
                       CopyCallbackFunc copy, void* copyArg, CallbackFunc cb, void* arg) {
  auto* call = new Call(slabs.sendDivaRequestWASlab_, {cb, arg});
  DivaCommManager::SendRequestToDiva(*ClientOf(fs).cidCache_, program, procedure, request, length,
                                     copy, copyArg, &Call::Done, call, call->op());
}

int InitRpcServer(const char* processName, uint32_t, uint32_t port, uint32_t numThreads,
                  const int* programs, uint32_t numPrograms, uint32_t moduleIdx, bool isClient,
                  RpcThrUpCallFunc serve) {
  const RpcStartOptions options{.processName = processName,
                                .clusterName = gni_ClusterName,
                                .port = static_cast<uint16_t>(port),
                                .isClient = isClient,
                                .numThreads = static_cast<int>(numThreads),
                                .programs = {programs, programs + numPrograms}};
  if (std::ranges::count(options.programs, ReservedProgramId) > 0) return EINVAL;
  RpcThr::upCall_ = serve;
  const int module = static_cast<int>(moduleIdx);
  const int listening = RpcThr::InitializeModule(options, module);
  if (listening <= 0) return -listening;
  for (const uint32_t program : options.programs) {  // a module that ran already lacks them
    if (!g_Server[0][module].load()->LookupProgram(program)) {
      RpcThr::ExportProgram(new RpcProgram(program), module);
    }
  }
  return options.port == 0 || options.port == listening ? 0 : EADDRINUSE;
}

uint64_t GetBinding(const char*, uint32_t, const GniIpAddr* ips, uint32_t numIps, uint32_t port,
                    uint32_t, bool isSecure, uint32_t, uint32_t flags, uint64_t peerId) {
  RpcBindingRequest request;
  const char* const cluster =
      gni_ClusterName || !isSecure ? gni_ClusterName : getDefaultClusterName();
  if (cluster) request.set_clustername(cluster);
  for (const GniIpAddr& given : std::span(ips, numIps)) {
    if (const IpAddr ip = AddressOf(given); ip.has_address()) ip.toIPAddress(request.add_ip());
  }
  request.set_port(port);
  request.set_peerid(peerId);
  request.set_issecure(isSecure);
  request.set_flags(flags);
  return HandleOf(RpcBinding::GetBindingTo(request));
}

// The host has one function for a reply, which either gets the message or says where the bulk data
// goes. Which of the two is known only after the message has come.
struct PeerCall {
  static void Keep(int length, const uint8_t* bytes, void* arg) {
    static_cast<PeerCall*>(arg)->message.emplace(bytes, bytes + length);
  }

  static std::span<const iovec> SetUp(void* arg, uint32_t length, bool isRdma) {
    auto& call = *static_cast<PeerCall*>(arg);
    call.message.reset();
    constexpr int kOfFileServers[] = {28, 35, 37, 38};
    call.isRefused = !call.copy || std::ranges::count(kOfFileServers, call.program) == 0;
    if (call.isRefused) return {};
    int count = 0;
    iovec* vectors = nullptr;
    std::bit_cast<GniVectorsFunc>(call.copy)(call.copyArg, static_cast<int>(length), isRdma, &count,
                                             &vectors);
    return {vectors, static_cast<size_t>(vectors ? std::max(count, 0) : 0)};
  }

  static void Done(void* arg, int err) {
    const std::unique_ptr<PeerCall> call(static_cast<PeerCall*>(arg));
    if (err == 0 && call->message && call->copy) {
      call->copy(static_cast<int>(call->message->size()), call->message->data(), call->copyArg);
    }
    call->host(call->isRefused ? EPROTO : err);
  }

  int program;
  iovec request;
  CopyCallbackFunc copy;
  void* copyArg;
  Completion host;
  std::optional<std::vector<uint8_t>> message = {};
  bool isRefused = false;
};

int SendRequest(uint64_t binding, int program, int procedure, bool encryptProtobuf,
                bool hasRdmaPayload, const iovec* request, CopyCallbackFunc copy, void* copyArg,
                CallbackFunc cb, void* arg) {
  if (binding == 0 || !request || request->iov_len > INT32_MAX || !cb) return EINVAL;
  auto* call = new PeerCall{program, *request, copy, copyArg, {cb, arg}};
  RpcThr::SendRequest(FromHandle<RpcBinding>(binding), program, procedure, nullptr, nullptr,
                      &PeerCall::Done, call,
                      {.requestData = {&call->request, 1},
                       .iovSetup = &PeerCall::SetUp,
                       .iovSetupArg = call,
                       .replyBytes = &PeerCall::Keep,
                       .replyBytesArg = call,
                       .encryptProtobuf = encryptProtobuf,
                       .hasRdmaPayload = hasRdmaPayload});
  return 0;
}

int SendReply(uint64_t binding, uint64_t context, const iovec* reply, CallbackFunc cb, void* arg) {
  if (binding == 0 || context == 0 || !reply || reply->iov_len > INT32_MAX || !cb) return EINVAL;
  RpcThr::SendReply(FromHandle<RpcBinding>(binding), FromHandle<RpcCallContext>(context),
                    {static_cast<const uint8_t*>(reply->iov_base), reply->iov_len}, cb, arg);
  return 0;
}

}  // namespace

void SendRequestToYorm(uint64_t fs, const GniFid* fid, int program, int procedure,
                       const void* request, int length, CopyCallbackFunc copy, void* copyArg,
                       CallbackFunc cb, void* arg) {
  if (!fid) return cb(arg, EINVAL);
  auto* call = new Call(slabs.sendRpcToYormWASlab_, {cb, arg});
  YormComms::SendRequestToYorm(ClientOf(fs), FidOf(*fid), program, procedure, request, length, copy,
                               copyArg, /*forceSoftMount=*/false, &Call::Done, call, call->op());
}

void SendRequestToLocalService(uint64_t fs, uint16_t port, int program, int procedure,
                               const void* request, int length, CopyCallbackFunc copy,
                               void* copyArg, CallbackFunc cb, void* arg) {
  auto* call = new Call(slabs.sendRpcToYormWASlab_, {cb, arg});
  YormComms::SendRequestToLocalService(ClientOf(fs), port, program, procedure, request, length,
                                       copy, copyArg, &Call::Done, call, call->op());
}

void GetInterfaces(uint64_t fs, CopyCallbackFunc copy, void* copyArg, CallbackFunc cb, void* arg) {
  ListInterfaceInfo list;
  ClientOf(fs).GetInterfaces(&list);
  HandOver(list, copy, copyArg, {cb, arg});
}

void GetVipInterfaces(uint64_t, CopyCallbackFunc copy, void* copyArg, CallbackFunc cb, void* arg) {
  ListInterfaceInfo list;
  KivClient::GetVipInterfaces(&list, /*s3Vip=*/true);
  HandOver(list, copy, copyArg, {cb, arg});
}

}  // namespace kivo::fs::gateway

using namespace kivo::fs::gateway;

static_assert(sizeof gniProxyCalls == 3 * sizeof(void*) && sizeof gniRpcCalls == 5 * sizeof(void*));
static_assert(sizeof(GniIpAddr) == 24 && offsetof(GniIpAddr, flags) == 20);

KIVO_EXPORT constinit GniProxyCalls gniProxyCalls = {
    .cgoCallback = nullptr,
    .containerAssign = ContainerAssign,
    .sendRequestToDiva = SendRequestToDiva,
};

KIVO_EXPORT constinit GniRpcCalls gniRpcCalls = {
    .initSecurity = InitSecurity,
    .initRpcServer = InitRpcServer,
    .getBinding = GetBinding,
    .sendRequest = SendRequest,
    .sendReply = SendReply,
};
