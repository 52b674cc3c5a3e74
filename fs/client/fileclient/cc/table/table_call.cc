#include "fs/client/fileclient/cc/table/table_call.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/namespace/ops.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/row_data.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/common/errors.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

constexpr int kErrPlainRows = EILSEQ;  // the table takes rows only encrypted

void LogNoServer(const TableProc& proc, const Fid& fid, const RowData* data) {
  if (proc.failedAs) {
    KTRACE(Client, Err, "%s failed on table %s, no server found for cid %u fid %s", proc.failedAs,
           data->table()->name().c_str(), fid.cid, fid.Text().c_str());
  } else {
    KTRACE(Client, Err, "Rpc failed, %d.%d, no server found for cid %u fid %s", proc.program,
           proc.procedure, fid.cid, fid.Text().c_str());
  }
}

void LogSlow(const TableProc& proc, const Fid& fid, const RowData* data, const RpcBinding& server,
             long millis) {
  const std::string peer = server.GetPeerSockAddr();
  if (proc.slowAs) {
    KTRACE(Client, Err, "%s for table %s, server %s tablet %s, took %ld ms", proc.slowAs,
           data->table()->name().c_str(), peer.c_str(), fid.Text().c_str(), millis);
  } else {
    KTRACE(Client, Err, "req to server %s rpc %d.%d tablet %s took %ld ms", peer.c_str(),
           proc.program, proc.procedure, fid.Text().c_str(), millis);
  }
}

// A table's attributes never expire, so only a refusal tells that it has become wire-secure: by an
// attribute of the file, or by a policy, whose change gives the schema no new version.
Task<int> LearnWireSecurity(Op& op, Inode& table) {
  KTRACE(Client, Debug,
         "Possibly rejecting plainText request when wireSecurity is enabled for table %s",
         table.name().c_str());
  KivClntFileAttr attr;
  const GetAttrOptions anew{.skipCacheRead = true};
  if (int err = co_await ops::GetAttr(op, table.primaryFid_, &attr, anew)) co_return err;
  if (table.IsWireSecurityEnabled()) co_return 0;
  GetTableSchemaResponse told;
  if (int err = co_await ops::GetTableAttr(op, table.primaryFid_, false, false, &told)) {
    co_return err;
  }
  if (told.has_attr()) table.setTableAttr(told.attr());
  co_return 0;
}

}  // namespace

SlowTimer::SlowTimer() : start_(slowOpsTraceThreshold > 0 ? NowMillis() : 0) {}

long SlowTimer::Slow() const {
  if (start_ == 0) return 0;
  const auto millis = static_cast<long>(NowMillis() - start_);
  return millis >= slowOpsTraceThreshold ? millis : 0;
}

Task<int> RunTableCall(Op& op, TableProc proc, Fid fid, Exchange exchange, RowData* data) {
  KTRACE(Client, Debug, "-- Enter %s -- %s", proc.name, fid.Text().c_str());
  if (int err = BeginExchange(op, exchange)) co_return err;
  int unjudged = 0;  // ends the call, and says nothing about the server
  const auto send = [&](Op& sender, const FsTry& attempt) -> Task<FsReply> {
    FsReply reply;
    RpcCallOptions options;
    options.timeoutSeconds = proc.timeoutSeconds;
    options.neverSent = &reply.neverSent;
    if (data) unjudged = data->BeforeTry(&options);
    if (unjudged != 0) co_return reply;
    (void)co_await sender.RenewCredentials(exchange.creds);
    const SlowTimer timer;
    reply.err =
        co_await Send(sender, attempt.binding, proc.program, proc.procedure, exchange.request,
                      options.replyBytes ? nullptr : exchange.response, options);
    if (reply.err == 0 && data && data->IsReplyUnreadable()) reply.err = EPROTO;
    if (const long millis = timer.Slow()) LogSlow(proc, fid, data, *attempt.binding, millis);
    if (reply.err != 0) {
      exchange.response->Clear();
      reply.isTooBig = reply.err == E2BIG && IsTooBig(*exchange.request);
      co_return reply;
    }
    reply.status = PositiveCode(exchange.getStatus(exchange.response));
    if (proc.movedIsFinal && Reroute::Moved(reply.status)) std::swap(unjudged, reply.status);
    co_return reply;
  };
  const auto describe = [&] { return std::string(proc.name) + " fid " + fid.Text(); };
  bool noServer = false;
  const FsCall call{.procedure = proc.procedure,
                    .name = proc.name,
                    .fid = fid,
                    .isUpdate = proc.where != TableProc::kAnyCopy,
                    .isOurs = proc.isOurs,
                    .wasOpen = proc.wasOpen,
                    .program = proc.program,
                    .anyCopyIfReadOnly = proc.where == TableProc::kMasterOrAnyCopy,
                    .foundNoServer = &noServer};
  int err;
  for (int tries = 1;; ++tries) {
    err = co_await RunFsCall(op, call, &send, &describe);
    if (err != kErrPlainRows || !data || tries == MaxTries(false)) break;
    const int failed = co_await LearnWireSecurity(op, *data->table());
    if (failed != 0) break;
  }
  if (noServer) {
    LogNoServer(proc, fid, data);
    err = -PositiveCode(err);
  }
  if (err == 0) err = unjudged;
  if (err == 0 && data && data->IsReplySealed()) (void)co_await GoAside(op);
  if (err == 0 && data) err = data->AfterReply(proc.name);
  KTRACE(Client, Debug, "-- Exit %s -- %s, error = %s(%d)", proc.name, fid.Text().c_str(),
         STRERROR(err), err);
  co_return err;
}

Task<int> RunTableCallOn(Op& op, RpcBinding* binding, TableProc proc, Exchange exchange,
                         RowData* data) {
  if (int err = BeginExchange(op, exchange)) co_return err;
  int err;
  for (bool hasNewLeave = false;;) {
    RpcCallOptions options{.timeoutSeconds = proc.timeoutSeconds};
    if (int refused = data ? data->BeforeTry(&options) : 0) co_return refused;
    (void)co_await op.RenewCredentials(exchange.creds);
    ClientStatsRpcStart(proc.program, proc.procedure);
    err = co_await Send(op, binding, proc.program, proc.procedure, exchange.request,
                        exchange.response, options);
    ClientStatsRpcEnd(proc.program, proc.procedure);
    if (err == 0) err = PositiveCode(exchange.getStatus(exchange.response));
    if (err != ETIME || std::exchange(hasNewLeave, true)) break;
    const bool isWorthATry = co_await op.RenewLeave();
    if (!isWorthATry) break;
  }
  if (err == 0 && data && data->IsReplySealed()) (void)co_await GoAside(op);
  if (err == 0 && data) err = data->AfterReply(proc.name);
  KTRACE(Client, Debug, "-- Exit %s to server %s -- error=%s(%d)", proc.name,
         binding->GetPeerSockAddr().c_str(), STRERROR(err), err);
  co_return err;
}

}  // namespace kivo::fs
