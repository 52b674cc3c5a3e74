// Starting RPC modules, and the threads that serve calls outside of them.
#include <future>
#include <mutex>

#include "fs/common/blocking_queue.h"
#include "fs/common/security/security.h"
#include "fs/common/thread.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {
namespace {

// Starts each module on a thread of its own and carries calls and finished replies between that
// thread and those that may block. InitializeModule waits until the new thread reports a port or
// an error, then adds the dispatch threads. A call for an exported program goes to the host's
// upcall if there is one, else into the module's queue, from which FetchNewCall takes it.
// SendReply answers through the binding, and its callback travels through a second queue to a
// reply thread that the first reply starts.
struct SentReply {
  CallbackFunc replySent;
  void* arg;
  int err;
};

// One per module index, whether or not the module runs. The mutex lets one caller at a time start
// it, and the flag keeps the reply thread to one attempt.
struct Module {
  std::mutex starting;
  BlockingQueue<std::pair<RpcBinding*, RpcCallContext*>> newCalls;
  BlockingQueue<SentReply> replies;
  std::once_flag replyThread;
};

// Never destroyed: their threads run until the process is gone.
Module& GetModule(int serverIdx) {
  static auto* modules = new std::array<Module, MAX_RPC_THREADS_PER_INSTANCE>;
  return modules->at(serverIdx);
}

// "appRpcThr0" for module 0, "app2RpcThr0" for module 2.
std::string ThreadName(int serverIdx, const char* type, int index) {
  return RpcServer::GetProcessName() + (serverIdx ? std::to_string(serverIdx) : "") + type +
         std::to_string(index);
}

// Body of a module's thread, which has until `started` to read the options. Comes back only when
// the module could not start.
void ServerThread(const RpcStartOptions& options, int serverIdx, std::promise<int>* started) {
  auto server = std::make_unique<RpcServer>(0, serverIdx);
  server->ipStats_.Init(options.ipStatsMem);
  rpctrace::SetStream(serverIdx, options.traceFp);
  server->SetOffloading(options.minLenForDeserialization, options.compressionThreads);
  if (options.forceDisableVmSplice) server->DisableVmSpliceForced();
  if (options.whiteList) server->InitWhiteList(options.whiteList);
  // An error E from the init becomes -E and ends the start below. Zero means success so far, and
  // ListenOn then puts the port or its own error here.
  int port =
      -server->RpcServerInit(options.clusterName, options.populateHostNames, options.myHostId);
  if (port == 0) port = server->ListenOn(options.port, serverIdx == 0 ? options.rdmaPort : 0);
  if (port <= 0) {
    // Destroyed before the result is out, so the starter does not go on while the failed server
    // still exists.
    server.reset();
    return started->set_value(port);
  }
  for (uint32_t program : options.programs) {
    RpcThr::ExportProgram(new RpcProgram(program), serverIdx);
  }
  if (options.isClient) server->BindToEphemeralPort();
  // From here on the starter may return and its options may be gone. The programs are exported
  // before, so they are there when the port becomes known.
  started->set_value(port);
  server->Run();
}

[[noreturn]] void DispatchThread(int serverIdx) {
  for (;;) {
    auto [r, ctx] = RpcThr::FetchNewCall(serverIdx);
    ctx->program()->RequestArrived(r, ctx);
  }
}

[[noreturn]] void ReplyThread(int serverIdx) {
  for (;;) {
    SentReply reply = GetModule(serverIdx).replies.Dequeue();
    reply.replySent(reply.arg, reply.err);
  }
}

}  // namespace

// Returns the port or error of module 0, or 0 if no threads are asked for. A later module that
// fails ends the loop but does not show in the result.
int RpcThr::Initialize(const RpcStartOptions& options, int numRpcThreads) {
  int first = 0;
  for (int i = 0; i < std::min(numRpcThreads, MAX_RPC_THREADS_PER_INSTANCE); i++) {
    int port = InitializeModule(options, i);
    if (i == 0) first = port;
    if (port <= 0) break;
  }
  return first;
}

int RpcThr::InitializeModule(const RpcStartOptions& options, int serverIdx) {
  if (serverIdx < 0 || serverIdx >= MAX_RPC_THREADS_PER_INSTANCE) return -EINVAL;
  // A second caller for the same module waits here and then gets the running module's port. Its
  // own options have no effect.
  std::lock_guard lock(GetModule(serverIdx).starting);
  if (RpcServer* running = g_Server[0][serverIdx]) return running->listenPort();

  RpcServer::SetProcessName(options.processName);
  // Shared with the new thread, which may still be inside set_value when this function has its
  // result and returns.
  auto started = std::make_shared<std::promise<int>>();
  auto run = [&options, serverIdx, started] { ServerThread(options, serverIdx, started.get()); };
  if (int err = StartThread(ThreadName(serverIdx, "RpcThr", 0).c_str(), run)) return -err;
  // Blocks until ServerThread reports, which is why `run` may hold the options by reference.
  int port = started->get_future().get();
  if (port <= 0) return port;
  numRpcThrServers_++;
  if (serverIdx == 0) {
    Security::SetRunOnRpcQueue(
        [](const std::function<int()>& step) { return RunOnModule(0, step); });
  }
  for (int i = 0; i < options.numThreads; i++) {
    auto dispatch = [serverIdx] { DispatchThread(serverIdx); };
    int err = StartThread(ThreadName(serverIdx, "RDisp", i).c_str(), dispatch);
    // A missing dispatch thread is just logged: the module already listens, and its port is
    // returned all the same.
    if (err) RPC_LOG("dispatch thread %d: error %d", i, err);
  }
  return port;
}

std::vector<IpAddr> RpcThr::GetLocalIpAddresses() {
  RpcServer* server = g_Server[0][0];
  return server ? server->addresses_.GetLocalIpAddresses() : std::vector<IpAddr>();
}

std::vector<std::string> RpcThr::GetLocalHostnames() {
  RpcServer* server = g_Server[0][0];
  return server ? server->addresses_.GetLocalHostnames() : std::vector<std::string>();
}

std::vector<IpAddr> RpcThr::GetExternalIPAddresses() {
  RpcServer* server = g_Server[0][0];
  return server ? server->addresses_.GetExternalIPAddresses() : std::vector<IpAddr>();
}

void RpcThr::GetExternalPorts(externalPorts_t* ports) {
  RpcServer* server = g_Server[0][0];
  *ports = server ? server->addresses_.GetExternalPorts() : externalPorts_t{};
}

// The module must be running. The upcall is looked up at each call, so it may be set after the
// export. It gets binding and context as integers to hand back to SendReply, and a pointer into
// the context's message, not a copy.
void RpcThr::ExportProgram(RpcProgram* prog, int serverIdx) {
  prog->SetDispatcher([](RpcBinding* r, RpcCallContext* ctx) {
    if (RpcThrUpCallFunc upCall = upCall_) {
      auto* message = reinterpret_cast<uint8_t*>(const_cast<char*>(ctx->message().data()));
      upCall(r->moduleIdx(), reinterpret_cast<uint64_t>(r), reinterpret_cast<uint64_t>(ctx),
             ctx->program()->programId(), ctx->getProcedureId(), message, ctx->message().size());
    } else {
      GetModule(r->moduleIdx()).newCalls.Enqueue({r, ctx});
    }
  });
  g_Server[0][serverIdx].load()->ExportProgram(prog, GlobalDispatch::GetRPCQid(serverIdx));
}

std::pair<RpcBinding*, RpcCallContext*> RpcThr::FetchNewCall(int serverIdx) {
  return GetModule(serverIdx).newCalls.Dequeue();
}

// Does not copy the reply's bytes: they must stay valid until `replySent` is called.
void RpcThr::SendReply(RpcBinding* binding, RpcCallContext* context, std::span<const uint8_t> reply,
                       CallbackFunc replySent, void* arg) {
  struct Sending {
    BlockingQueue<SentReply>* to;
    SentReply reply;
    iovec bytes;
    RpcWorkArea wa = {};
  };
  const int module = binding->moduleIdx();
  std::call_once(GetModule(module).replyThread, [module] {
    int err =
        StartThread(ThreadName(module, "RReply", 0).c_str(), [module] { ReplyThread(module); });
    if (err) RPC_LOG("reply thread: error %d", err);
  });
  auto* sending = new Sending{&GetModule(module).replies,
                              {replySent, arg, 0},
                              {const_cast<uint8_t*>(reply.data()), reply.size()}};
  // Frees the record and queues the outcome instead of calling the host here, so a callback that
  // blocks holds up the reply thread and not the sender.
  auto sent = [](void* arg, int err) {
    std::unique_ptr<Sending> sending(static_cast<Sending*>(arg));
    sending->reply.err = err;
    sending->to->Enqueue(sending->reply);
  };
  // Without a message the one vector is the reply, and is encrypted like one.
  binding->SendReply(context, nullptr, sent, sending, &sending->wa, {&sending->bytes, 1});
}

}  // namespace kivo::fs
