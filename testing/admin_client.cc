#include "testing/admin_client.h"

#include <cstdarg>

#include "fs/common/net/ipaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/frame_client.h"

namespace kivo::fs::standin {
namespace {

constexpr char kUsage[] =
    "rpctrace [LEVEL]          shows or sets the trace level of the RPC module\n"
    "bindings [IP]             lists the peers of the module\n"
    "drop IP                   closes the connections to a host\n"
    "calls                     lists the peers' calls that are not answered yet\n"
    "rdma                      shows the module's RDMA server and lists its connections\n"
    "shutdown PROCESS          ends the process\n"
    "tracer dump | reset | info | print [KIB] | mode NAME | size KIB | slow MS\n"
    "       | level MODULE LEVEL\n";

// One command: its words, a missing one being empty, and where its answer goes.
struct Command {
  FrameClient* client;
  std::vector<std::string> words;
  std::string* out;

  std::string word(size_t i) const { return i < words.size() ? words[i] : std::string(); }
  int number(size_t i) const { return atoi(word(i).c_str()); }

  template <class Request, class Reply>
  int Call(int program, int procedure, const Request& request, Reply* reply) const {
    int err = client->Call(program, procedure, request, reply);
    return err ? err : reply->status();
  }

  [[gnu::format(printf, 2, 3)]] void Line(const char* format, ...) const {
    char text[512];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    out->append(text).append("\n");
  }
};

template <class Request>
bool SetHost(const Command& command, Request* request) {
  IpAddr host;
  if (!host.parseString(command.word(1), true)) return false;
  host.toIpAddrMsg(request->mutable_hostipaddr());
  return true;
}

int RpcTrace(const Command& command) {
  RpcTraceRequest request;
  RpcTraceResponse reply;
  request.set_level(command.words.size() > 1 ? command.number(1) : -1);
  int err = command.Call(RpcAdminServerProgramId, TraceLevelProc, request, &reply);
  if (!err) command.Line("%d", reply.level());
  return err;
}

int Bindings(const Command& command) {
  QueryBindingsRequest request;
  request.set_verbose(true);
  if (command.words.size() > 1 && !SetHost(command, &request)) return EINVAL;
  for (;;) {
    QueryBindingsResponse reply;
    int err = command.Call(RpcAdminServerProgramId, QueryBindingProc, request, &reply);
    if (err) return err;
    for (const RpcConnectionInfo& info : reply.connections()) {
      IpAddr ip;
      ip.CopyFrom(info.hostipaddr());
      if (info.has_ip()) ip.CopyFrom(static_cast<uint32_t>(info.ip()));
      command.Line("%lx [%s]:%d socket %d state %d errors %d in %lu out %lu", info.binding(),
                   ip.toString().c_str(), info.port(), info.sock(), info.state(), info.errors(),
                   info.inbytes(), info.outbytes());
      if (!info.has_rdmaconnections()) continue;
      command.Line("  rdma port %d connections %d in %lu out %lu", info.rdmaport(),
                   info.rdmaconnections(), info.rdmainbytes(), info.rdmaoutbytes());
    }
    if (!reply.hasmore()) return 0;
    request.set_start(reply.start());
  }
}

int Rdma(const Command& command) {
  RdmaDumpServerInfoRequest request;
  RdmaDumpServerInfoResponse server;
  RdmaListEndPointResponse list;
  request.set_verbose(true);
  int err = command.Call(RpcAdminServerProgramId, RdmaDumpServerInfoProc, request, &server);
  if (!err) {
    err = command.Call(RpcAdminServerProgramId, RdmaListEndPointProc, RdmaListEndPointRequest(),
                       &list);
  }
  if (err) return err;
  auto text = [](uint32_t ipv4) {
    IpAddr ip;
    ip.CopyFrom(ipv4);
    return ip.toString();
  };
  command.Line("%s port %u memory %lu connects %lu disconnects %lu in %lu out %lu",
               server.isserver() ? "server" : "client", server.rdmaport(),
               server.memoryregionsize(), server.numconnects(), server.numdisconnects(),
               server.bytesrecd(), server.bytessent());
  for (const RdmaDevInfo& device : server.devinfos()) {
    command.Line("device %u [%s] %s", device.id(), text(device.ip()).c_str(),
                 device.has_lkey() ? "registered" : "no memory");
  }
  constexpr const char* kStates[] = {"disconnected",   "filling",   "connecting",
                                     "authenticating", "connected", "unusable"};
  for (const RdmaConnectionInfo& info : list.conninfos()) {
    command.Line("%lx [%s]:%u -> [%s]:%u %s session %u waiters %u", info.binding(),
                 text(info.srcip()).c_str(), info.srcport(), text(info.dstip()).c_str(),
                 info.dstport(), info.state() < std::size(kStates) ? kStates[info.state()] : "?",
                 info.sessionid(), info.waiters());
  }
  return 0;
}

int Drop(const Command& command) {
  RemoveBindingRequest request;
  RemoveBindingResponse reply;
  if (!SetHost(command, &request)) return EINVAL;
  return command.Call(RpcAdminServerProgramId, RemoveIpFromBindingProc, request, &reply);
}

int Calls(const Command& command) {
  QueryContextsRequest request;
  QueryContextsResponse reply;
  int err = command.Call(RpcAdminServerProgramId, QueryContextProc, request, &reply);
  for (const RpcContextInfo& info : reply.contexts()) {
    command.Line("%lx procedure %d state %d since %lu", info.context(), info.proc(), info.state(),
                 info.arrtime());
  }
  return err;
}

int Shutdown(const Command& command) {
  RpcShutdownRequest request;
  RpcShutdownResponse reply;
  request.set_servicename(command.word(1));
  return command.Call(RpcAdminServerProgramId, RpcShutdownProc, request, &reply);
}

int Tracer(const Command& command) {
  constexpr std::pair<const char*, GTraceRequestType> kTypes[] = {
      {"dump", dump},    {"reset", reset},  {"info", info},      {"print", print},
      {"mode", setMode}, {"size", setSize}, {"level", setLevel}, {"slow", setSlowOpsMillis}};
  GTraceRequest request;
  for (auto [name, type] : kTypes) {
    if (command.word(1) == name) request.set_reqtype(type);
  }
  if (!request.has_reqtype()) return EINVAL;
  // Each type reads its own fields.
  request.set_mode(command.word(2));
  request.set_module(command.word(2));
  request.set_level(command.word(3));
  request.set_size(command.words.size() > 2 ? command.number(2) : 64);
  request.set_slowopsmillis(command.number(2));

  GTraceResponse reply;
  int err = command.Call(GTraceProgramId, GTraceProc, request, &reply);
  if (reply.has_mode()) {
    command.Line("mode %s, %d bytes, slow operations from %ld ms", reply.mode().c_str(),
                 reply.size(), reply.slowopsmillis());
  }
  for (const ModuleDetail& module : reply.modules()) {
    command.Line("%-22s %s", module.name().c_str(), module.level().c_str());
  }
  command.out->append(reply.tracedata());
  return err;
}

}  // namespace

int RunAdminCommand(FrameClient* client, std::vector<std::string> words, std::string* out) {
  constexpr std::pair<const char*, int (*)(const Command&)> kCommands[] = {
      {"rpctrace", RpcTrace}, {"bindings", Bindings}, {"drop", Drop}, {"calls", Calls},
      {"shutdown", Shutdown}, {"tracer", Tracer},     {"rdma", Rdma}};
  Command command{client, std::move(words), out};
  for (auto [name, run] : kCommands) {
    if (command.word(0) == name) return run(command);
  }
  out->append(kUsage);
  return EINVAL;
}

}  // namespace kivo::fs::standin
