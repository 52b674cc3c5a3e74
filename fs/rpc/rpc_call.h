// Remote procedure calls, from any thread.
//
//   RpcBinding* server = RpcBinding::GetBindingTo(address);
//   GetattrResponse reply;
//   int err = RpcThr::SendRequest(server, FileServerProgramId, GetattrProc, &request, &reply);
//
// A call is sent once and ends exactly once, at the latest when its time is over. It ends with 0
// when the reply has been parsed and its bulk data stands in the caller's buffers, else with
//   ETIMEDOUT                no reply in time
//   ENOSYS                   the server does not serve the program or the procedure
//   EPROTO                   the reply does not parse, or brought more data than there is room for
//   kErrNoTicket             no ticket for this secure cluster
//   EKEYEXPIRED              the ticket has expired and no renewed one is there
//   kErrInvalidTicket        the server refused the ticket
//   kErrAuthenticateAgain    the server wants to see the ticket again: simply repeat the call
//   EDEADLK                  a waiting call on the thread that would have to serve it
//   ECANCELED                RpcCallOptions::stop is set
//   ECONNREFUSED, ECONNRESET and other errno values of a connection that failed
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/callback.h"
#include "fs/queues/intrusive_list.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class IpAddr;
class RpcBinding;
class RpcCallContext;
class RpcProgram;
class RpcWorkArea;
struct DIVARpcStats;
struct externalPorts_t;

// Added to a procedure number: the call waits for its reply without end. One that lends memory
// (RpcCallOptions::loan) only tells the server so.
inline constexpr uint16_t kRpcNeverTimesOut = 0x8000;

// Supplies the buffers for a reply's bulk data, once the reply message has been parsed and the
// length of the data is known. It runs on the RPC thread and must not block.
using RpcIovSetupCallback = std::span<const iovec> (*)(void* arg, uint32_t dataLength,
                                                       bool rdmaPayload);

// Takes the bytes of a reply that its caller does not want parsed. Same thread, same rule.
using JavaEnvAllocCallback = void (*)(int length, const uint8_t* bytes, void* arg);

// Memory that a request has named, and that a server on this host reads or writes by itself. After
// a call without an answer it may do so still: a frozen one comes to the request when it wakes up.
struct RpcLoan {
  using Clock = std::chrono::steady_clock;  // stands still while the host sleeps, like the server
  bool IsOver() const { return Clock::now() >= end.load(); }

  std::atomic<Clock::time_point> end = Clock::time_point::max();  // as long as nobody knows
};

// What a call may have besides its two messages. The buffers and the vectors that list them stay
// the caller's, and stay as they are until the call has ended.
struct RpcCallOptions {
  // Bulk data that follows the request. Without a request message, a single vector is the
  // serialized request itself.
  std::span<const iovec> requestData = {};

  // Where the reply's bulk data goes. With iovSetup, the buffers come from there instead.
  std::span<const iovec> replyData = {};
  RpcIovSetupCallback iovSetup = nullptr;
  void* iovSetupArg = nullptr;

  // Gets the reply when the call names no reply message.
  JavaEnvAllocCallback replyBytes = nullptr;
  void* replyBytesArg = nullptr;

  // Whether to encrypt the messages when the server is secure. Bulk data travels as it is given.
  bool encryptProtobuf = true;
  // The request's data travels by RDMA, not in the frame: requestData is not sent.
  bool hasRdmaPayload = false;

  // 0: RpcBinding::timeoutSeconds_, or connectTimeoutMillis_ while there is no connection yet.
  uint32_t timeoutSeconds = 0;

  // Set before the call ends if its request has not left, or not whole: no server acts on it.
  bool* neverSent = nullptr;

  // For a request that lends memory: set before the call ends, if the server may use that still.
  std::shared_ptr<const RpcLoan>* loan = nullptr;

  // Once it is set, the call ends within a tenth of a second or so, also one that would wait
  // without end. Only one whose memory the peer may still use, without a loan, goes on. The flag
  // stays until the call has ended.
  const std::atomic<bool>* stop = nullptr;
};

// Gets the calls of programs that a host process serves: the module, the two pointers by which the
// call is answered, its program and procedure, its request. Runs on the RPC thread.
using RpcThrUpCallFunc = void (*)(uint32_t module, uint64_t binding, uint64_t context,
                                  int programId, int procedureId, uint8_t* msg, int msgLen);

// How the RPC layer starts.
struct RpcStartOptions {
  const char* processName = nullptr;  // names the threads; null: what the calling thread is named
  const char* clusterName = nullptr;  // the process's own cluster, null when it has none
  uint16_t port = 0;                  // to listen on, 0 for any
  uint16_t rdmaPort = 0;              // module 0 accepts RDMA connections there, 0 for none
  bool isClient = false;              // connections leave from a port that the module keeps
  bool forceDisableVmSplice = false;  // bulk data is always copied into sockets
  bool populateHostNames = false;     // look up the names of the host's addresses
  uint64_t myHostId = 0;              // names the process to its peers, 0 lets one be made

  // Programs that this process serves on threads of its own, see ExportProgram.
  int numThreads = 0;                   // started to run them
  std::vector<uint32_t> programs = {};  // whose calls only FetchNewCall gives out

  std::span<uint8_t> ipStatsMem = {};  // takes the module's counts by peer, see ip_stats.h

  // "10.0.0.0/8,fd00::/16": when given, only these subnets and the host itself may connect.
  const char* whiteList = nullptr;
  FILE* traceFp = nullptr;  // takes the module's log lines; null: standard error

  // Replies from this size on are serialized, sealed and parsed on that many compression threads,
  // of those that Compression::Initialize has started before. With either at 0 none is.
  uint32_t minLenForDeserialization = 0;
  int compressionThreads = 0;
};

class RpcThr {
 public:
  // ---- Start-up. Modules run until the process ends.

  // Starts the modules 0 to numRpcThreads - 1, four at most; those that run already stay as they
  // are. Returns the port of module 0, or a negative error.
  static int Initialize(const RpcStartOptions& options, int numRpcThreads);
  // The same for one module.
  static int InitializeModule(const RpcStartOptions& options, int serverIdx);

  static inline std::atomic<int> numRpcThrServers_ = 0;  // modules that run

  // This host's usable addresses and their names, and how peers outside reach it. Empty before the
  // start.
  static std::vector<IpAddr> GetLocalIpAddresses();
  static std::vector<std::string> GetLocalHostnames();
  static std::vector<IpAddr> GetExternalIPAddresses();
  static void GetExternalPorts(externalPorts_t* ports);

  // ---- Calls

  // Waits for the end of the call and returns its result.
  [[nodiscard]] static int SendRequest(RpcBinding* binding, uint16_t programId,
                                       uint16_t procedureId,
                                       const google::protobuf::MessageLite* request,
                                       google::protobuf::MessageLite* response,
                                       const RpcCallOptions& options = {});

  // Returns at once. done(arg, result) runs on the RPC thread of the binding: it must not block,
  // but may start further calls.
  static void SendRequest(RpcBinding* binding, uint16_t programId, uint16_t procedureId,
                          const google::protobuf::MessageLite* request,
                          google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                          const RpcCallOptions& options = {});

  // ---- Serving on other threads than the RPC threads, which must not block

  // Serves the program on the module's dispatch threads.
  static void ExportProgram(RpcProgram* prog, int serverIdx = 0);
  // Waits for the next call of the programs that the module serves so.
  static std::pair<RpcBinding*, RpcCallContext*> FetchNewCall(int serverIdx);

  // When set, gets the calls instead of the threads and of FetchNewCall.
  static inline std::atomic<RpcThrUpCallFunc> upCall_ = nullptr;

  // What RpcBinding has under these names, waiting for the end. (RejectCall never waits.)
  [[nodiscard]] static int GetData(RpcBinding* binding, RpcCallContext* context,
                                   std::span<const iovec> buffers);
  [[nodiscard]] static int SendReply(RpcBinding* binding, RpcCallContext* context,
                                     const google::protobuf::MessageLite* reply,
                                     std::span<const iovec> data = {}, bool replyWithEBusy = false);
  static int RejectCall(RpcBinding* binding, RpcCallContext* context);
  static void CloseBinding(RpcBinding* binding);

  // Answers with a reply that is serialized already and does not wait: replySent(arg, err) runs on
  // the module's reply thread, where it may block.
  static void SendReply(RpcBinding* binding, RpcCallContext* context,
                        std::span<const uint8_t> reply, CallbackFunc replySent, void* arg);

  // Counts the calls that are served so in the segment at this address (rpc_stats.h), from now on.
  static void InitDIVARpcStats(int64_t addr);
  static inline std::atomic<DIVARpcStats*> divaRpcStats_ = nullptr;
  static void CopyRpcSlabInfo();  // brings its rows about memory up to date
  // For code that fetches calls for Java, or answers them without waiting. A reply that says "busy"
  // counts as a rejection.
  static void CountFetchedCall(RpcBinding* binding, RpcCallContext* context);
  static void CountReply(RpcBinding* binding, RpcCallContext* context, bool replyWithEBusy);

  // Runs a step on the RPC thread of a module and waits for its result. On that thread itself the
  // step runs at once.
  static int RunOnModule(int module, const std::function<int()>& step);

 private:
  friend class RpcBindingInstance;
  static void WakeCallers(List<RpcWorkArea, struct InRpcQueue>* callers);
};

}  // namespace kivo::fs
