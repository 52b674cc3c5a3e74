// The one loop in which requests go to file servers. It finds the server, sends, judges the answer,
// waits and tries again, until the request is done or must fail.
//
//   SetattrRequest request;
//   SetattrResponse response;
//   ...
//   int err = CallFileServer(*this, {SetattrSUProc, "SetattrSUProc", fid, /*isUpdate=*/true},
//                            &request, &response);
//
// It blocks the calling thread. Errors are those of the file server, of the RPC layer and of the
// container location cache.
#pragma once

#include <cerrno>
#include <cstdint>
#include <functional>
#include <string>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class CredentialsMsg;
class KivClient;
class RpcBinding;

struct FsCall {
  // A number of FSProg. One of the newer procedures goes out as its older twin where the servers
  // lack it.
  uint16_t procedure;
  const char* name;             // for log lines
  Fid fid;                      // whom it is about: the container's servers are asked
  bool isUpdate = false;        // changes something: only the container's master may do it
  bool forceSoftMount = false;  // gives up after three tries also on a hard mount
  bool needsNewer = false;      // the older twin cannot do it
  int* timesSent = nullptr;     // counts how often it goes out
};

// ---- For requests that differ from try to try, as reads and writes of data do

// One try, about to be sent.
struct FsTry {
  RpcBinding* binding;
  uint16_t procedure;  // that counts for this try
  int numTries;        // that went wrong before
};

struct FsReply {
  int err = 0;            // of the transport
  int status = 0;         // of the reply
  bool last = false;      // judge it, but send nothing more: the loop ends with this very error
  bool isTooBig = false;  // no server can take it, and none is to blame
};

// Whether the server may be at work on a try that the transport says has failed. Only one that is
// not there at all never got it.
constexpr bool MayHaveArrived(int err) { return err != 0 && err != ECONNREFUSED; }

// Sends one try and waits for its end.
using FsSend = std::function<FsReply(const FsTry&)>;
// Tells what the request is, for log lines. Called only when one is written.
using FsDescribe = std::function<std::string()>;

[[nodiscard]] int RunFsCall(KivClient& client, const FsCall& call, const FsSend& send,
                            const FsDescribe& describe);

// ---- For all others

// "SyncFileProc fid 2049.32.5"
std::string DescribeFsCall(const FsCall& call);
[[nodiscard]] int AddCallersCredentials(KivClient& client, CredentialsMsg* creds);
// Whether the RPC layer refuses a request of that size.
bool IsTooBig(const google::protobuf::MessageLite& request);

// Credentials that the request has already are kept; else those of the calling thread go into it.
// The response is that of the last try, also when it failed with a status; empty if none was made.
template <class Request, class Response, class Describe>
[[nodiscard]] int CallFileServer(KivClient& client, const FsCall& call, Request* request,
                                 Response* response, const Describe& describe) {
  if (!request->has_creds()) {
    if (int err = AddCallersCredentials(client, request->mutable_creds())) return err;
  }
  constexpr uint16_t kFileServer = 28;
  response->Clear();
  const auto send = [&](const FsTry& attempt) {
    response->Clear();
    if (call.timesSent) ++*call.timesSent;
    const int err =
        RpcThr::SendRequest(attempt.binding, kFileServer, attempt.procedure, request, response);
    if (err == E2BIG && IsTooBig(*request)) return FsReply{.err = err, .isTooBig = true};
    return FsReply{err, err ? 0 : static_cast<int>(response->status())};
  };
  return RunFsCall(client, call, std::ref(send), std::ref(describe));
}

template <class Request, class Response>
[[nodiscard]] int CallFileServer(KivClient& client, const FsCall& call, Request* request,
                                 Response* response) {
  return CallFileServer(client, call, request, response, [&] { return DescribeFsCall(call); });
}

}  // namespace kivo::fs
