// How requests go to table servers and stream servers. Each kind of request is one TableProc:
//
//   constexpr TableProc kSplit{DBServerProgramId, TabletSplitProc, "TabletSplit"};
//   int err = CallTableServer(client, kSplit, tablet, &request, &response);
//
// The loop is that of the file servers (call/fscall.h). The result is 0, the reply's status, an
// error of the transport, or the negated error of finding no server for the container. The caller
// logs the failure in his own words.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/base/exchange.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

class CredentialsMsg;
class RowData;  // row_data.h

struct TableProc {
  // Which of the container's servers may answer. A snapshot or a mirror can be without a master.
  enum Where : uint8_t { kMaster, kMasterOrAnyCopy, kAnyCopy };

  uint16_t program;
  uint16_t procedure;
  const char* name;  // for log lines
  Where where = kMasterOrAnyCopy;
  bool movedIsFinal = false;  // ESTALE goes straight to the caller, without a look at the container

  // Of requests with rows: what the log calls one that finds no server, and a slow one.
  const char* failedAs = nullptr;
  const char* slowAs = nullptr;

  uint32_t timeoutSeconds = 0;  // of one try; 0: that of the process

  // Those of FsCall.
  const IsOurs* isOurs = nullptr;
  bool* wasOpen = nullptr;
};

Task<int> RunTableCall(Op& op, TableProc proc, Fid fid, Exchange exchange, RowData* data);

// Asks the servers of the fid's container. Credentials that the request has already are kept; else
// those of the operation go into it. The reply is that of the last try, empty if none was made.
template <class Request, class Reply>
Task<int> CallTableServer(Op& op, const TableProc& proc, const Fid& fid, Request* request,
                          Reply* reply, RowData* data = nullptr) {
  return RunTableCall(
      op, proc, fid,
      {request, reply, &StatusOf<Reply>, request->has_creds() ? nullptr : request->mutable_creds()},
      data);
}

// The same for a thread that waits, in its user's name or that of the request's credentials.
template <class Request, class Reply>
[[nodiscard]] int CallTableServer(KivClient& client, const TableProc& proc, const Fid& fid,
                                  Request* request, Reply* reply, RowData* data = nullptr) {
  Op op(client, request->has_creds() ? &request->creds() : nullptr);
  request->clear_creds();
  return op.Wait(CallTableServer(op, proc, fid, request, reply, data));
}

// One try at a given server. No cache is asked or changed.
Task<int> RunTableCallOn(Op& op, RpcBinding* binding, TableProc proc, Exchange exchange,
                         RowData* data);
template <class Request, class Reply>
Task<int> CallTableServerOn(Op& op, RpcBinding* binding, const TableProc& proc, Request* request,
                            Reply* reply, RowData* data = nullptr) {
  return RunTableCallOn(
      op, binding, proc,
      {request, reply, &StatusOf<Reply>, request->has_creds() ? nullptr : request->mutable_creds()},
      data);
}

// Times a step for the log of slow operations. Reads no clock while that is off.
class SlowTimer {
 public:
  SlowTimer();
  // The milliseconds since, if they are worth a line; else 0.
  long Slow() const;

 private:
  uint64_t start_;
};

}  // namespace kivo::fs
