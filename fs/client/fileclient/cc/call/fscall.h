// The one loop in which requests go to file servers. It finds the server, sends, judges the answer,
// waits and tries again, until the request is done or must fail.
//
//   SetattrRequest request;
//   SetattrResponse response;
//   ...
//   const FsCall call{SetattrSUProc, "SetattrSUProc", fid, /*isUpdate=*/true};
//   int err = co_await CallFileServer(op, call, &request, &response);
//
// Errors are those of the file server, of the RPC layer and of the
// container location cache.
#pragma once

#include <cerrno>
#include <cstdint>
#include <functional>
#include <string>

#include "fs/client/fileclient/cc/base/exchange.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class CredentialsMsg;
class KivClient;
class RpcBinding;

struct FsCall {
  // A number of FSProg. One of the newer procedures goes out as its older twin where the servers
  // lack it.
  uint16_t procedure;
  const char* name;                // for log lines
  Fid fid;                         // whom it is about: the container's servers are asked
  bool isUpdate = false;           // changes something: only the container's master may do it
  bool forceSoftMount = false;     // gives up after three tries also on a hard mount
  bool needsNewer = false;         // the older twin cannot do it
  int* timesSent = nullptr;        // counts how often it goes out
  const IsOurs* isOurs = nullptr;  // asked after a try without an answer (kRepeats in fscall.cc)
  // Set when a try has no answer. Who asks for that judges refusals himself, and is sent again.
  bool* wasOpen = nullptr;
  uint16_t program = 28;           // FileServerProgramId, or another that file servers serve
  bool forceHardMount = false;     // goes on until the client closes, whatever the mount
  bool anyCopyIfReadOnly = false;  // of a snapshot or a mirror, when its master fails an update
  bool* foundNoServer = nullptr;   // set when that is why it fails; the caller then logs it
  // What ends a started operation with `forceSoftMount` at once when its server is down, if not 0.
  int errIfDown = 0;
  bool addsCreds = true;         // in CallFileServer; else the request goes out as it stands
  bool triesDownServer = false;  // such an operation tries it once, as a thread that waits does
  bool readsFromMaster = false;  // no update, and not judged as one, but no other copy will do
  int serverIndex = -1;          // else the place, among the container's, of the only server to ask
};

// ---- For requests that differ from try to try, as reads and writes of data do

// One try, about to be sent.
struct FsTry {
  RpcBinding* binding;
  uint16_t procedure;  // that counts for this try
  int numTries;        // that went wrong before
};

struct FsReply {
  int err = 0;               // of the transport
  int status = 0;            // of the reply
  bool last = false;         // judge it, but send nothing more: the loop ends with this very error
  bool isTooBig = false;     // no server can take it, and none is to blame
  bool isRepeated = false;   // don't judge it: send the next try at once
  bool isUncounted = false;  // a first try that, if it has failed, leaves all tries to come
  bool neverSent = false;    // it has not left this host, see RpcCallOptions
};

// Whether the server may have done what was asked, though the transport says that the try has
// failed.
bool MayHaveBeenCarriedOut(int err);

// Sends one try.
using FsSend = std::function<Task<FsReply>(Op&, const FsTry&)>;
// Tells what the request is, for log lines. Called only when one is written.
using FsDescribe = std::function<std::string()>;

// From a coroutine, use the second form, with the addresses of named lambdas.
Task<int> RunFsCall(Op& op, FsCall call, FsSend send, FsDescribe describe);
template <class Sender, class Describe>
Task<int> RunFsCall(Op& op, const FsCall& call, const Sender* send, const Describe* describe) {
  return RunFsCall(op, call, FsSend(std::cref(*send)), FsDescribe(std::cref(*describe)));
}

// ---- For all others

// "SyncFileProc fid 2049.32.5"
std::string DescribeFsCall(const FsCall& call);
// Whether the RPC layer refuses a request of that size.
bool IsTooBig(const google::protobuf::MessageLite& request);

// The same request in every try, but for its credentials. `describe` may be empty.
Task<int> RunFsExchange(Op& op, FsCall call, Exchange exchange, FsDescribe describe);

// The request's credentials are the operation's, which may have filled them in already. The
// response is that of the last try, also when it failed with a status; empty if none was made.
template <class Request, class Response, class... Describe>
Task<int> CallFileServer(Op& op, const FsCall& call, Request* request, Response* response,
                         const Describe&... describe) {
  Exchange exchange{request, response, &StatusOf<Response>};
  if constexpr (requires { request->mutable_creds(); }) {
    if (call.addsCreds) exchange.creds = request->mutable_creds();
  }
  return RunFsExchange(op, call, exchange, FsDescribe(std::cref(describe)...));
}

// The same for a thread that waits, in its user's name or that of the request's credentials.
template <class Request, class Response, class... Describe>
[[nodiscard]] int CallFileServer(KivClient& client, const FsCall& call, Request* request,
                                 Response* response, const Describe&... describe) {
  const CredentialsMsg* creds = nullptr;
  if constexpr (requires { request->has_creds(); }) {
    if (call.addsCreds && request->has_creds()) creds = &request->creds();
  }
  Op op(client, creds);
  return op.Wait(CallFileServer(op, call, request, response, describe...));
}

}  // namespace kivo::fs
