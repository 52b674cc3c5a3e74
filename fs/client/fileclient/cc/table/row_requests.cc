// Requests that read and change rows.

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/error_text.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/row_data.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/common/memory/arena.h"
#include "fs/common/memory/iov.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

constexpr TableProc WithRows(uint16_t procedure, const char* name, TableProc::Where where,
                             const char* failedAs, const char* slowAs) {
  return {DBServerProgramId, procedure, name, where, false, failedAs, slowAs};
}
constexpr TableProc OfOneRow(uint16_t procedure, const char* name) {
  return {DBServerProgramId, procedure, name, TableProc::kMasterOrAnyCopy, true};
}

constexpr auto kGet = WithRows(GetProc, "DBGetRPC", TableProc::kMasterOrAnyCopy, "Get", "GetRPC");
constexpr auto kScan =
    WithRows(ScanProc, "DBScanRPC", TableProc::kMasterOrAnyCopy, "Scan", "ScanRPC");
constexpr auto kPut = WithRows(PutProc, "DBPutRPC", TableProc::kMaster, "DBPutRPC", "PutRPC");
constexpr auto kUpdateAndGet = WithRows(UpdateAndGetProc, "DBUpdateAndGetRPC", TableProc::kMaster,
                                        "DBUpdateAndGetRPC", "DBUpdateAndGetRPC");
constexpr auto kJsonUpdateAndGet = WithRows(JsonUpdateAndGetProc, "DBJsonUpdateAndGetRPC",
                                            TableProc::kMaster, "DBJsonUpdateAndGetRPC", nullptr);
constexpr auto kIncrement = OfOneRow(IncrementProc, "DBIncrementRPC");
constexpr auto kCheckAndPut = OfOneRow(CheckAndPutProc, "DBCheckAndPutRPC");
constexpr auto kAppend = OfOneRow(AppendProc, "DBAppendRPC");
// Says nothing of where to send it, as the caller brings the binding.
constexpr TableProc kMultiTabletGet{DBServerProgramId, MultiTabletGetProc, "DBMultiTabletGetRPC"};

// Acquire makes what was written before the pointer was published visible here. It is loaded anew
// for each use and not kept.
ClientStats& Counters() { return clientStats.load(std::memory_order_acquire)->client; }

// Puts the values of a get into the caller's arena, so they outlive this object and the call.
class GetRows final : public RowsIn {
 public:
  GetRows(Inode& table, const GetResponse& reply, Arena& arena)
      : RowsIn(&table), reply_(reply), arena_(arena) {}

 private:
  Described Describe() override {
    // A key in the reply is the sign that its bytes are encrypted.
    return {PlainLength(reply_), reply_.has_getkey() ? &reply_.getkey() : nullptr};
  }
  byte_t* Allocate(size_t length) override { return arena_.Allocate(length); }

  const GetResponse& reply_;
  Arena& arena_;
};

// Receives the bytes of several gets as one block, under one key if they are encrypted. It has no
// table, since the call goes to a given server and the tablets may differ.
class MultiGetRows final : public RowsIn {
 public:
  MultiGetRows(int numRequests, const MultiTabletGetResponse& reply, Arena& arena)
      : RowsIn(nullptr), numRequests_(numRequests), reply_(reply), arena_(arena) {}

 private:
  Described Describe() override {
    // With more responses than requests, a caller could not tell whose they are. Returning no
    // length makes the call fail with EPROTO.
    if (reply_.responses_size() > numRequests_) return {};
    uint64_t length = 0;
    for (const GetResponse& response : reply_.responses()) {
      const std::optional<uint64_t> part = PlainLength(response);
      // One response that contradicts itself spoils the whole block, as the place of those behind
      // it depends on its length.
      if (!part) return {};
      length += *part;
    }
    return {length, reply_.has_multitabletgetkey() ? &reply_.multitabletgetkey() : nullptr};
  }
  byte_t* Allocate(size_t length) override { return arena_.Allocate(length); }

  const int numRequests_;
  const MultiTabletGetResponse& reply_;
  Arena& arena_;
};

// Receives a scan's rows into a buffer that the caller keeps between scans. If the buffer has an
// index, the reply's bytes are parsed into it, and its length takes the place of the one summed
// from the message.
class ScanRows final : public RowsIn {
 public:
  ScanRows(Inode& table, ScanResponse& reply, ScanBuffer& buffer)
      : RowsIn(&table), reply_(reply), buffer_(buffer) {}

  int BeforeTry(RpcCallOptions* options) override {
    if (buffer_.index) {
      // Runs when the reply's message is there and before its rows are described, because Describe
      // relies on `indexed_`. What is not about rows still ends up in `reply_`.
      options->replyBytes = [](int length, const uint8_t* bytes, void* arg) {
        auto& self = *static_cast<ScanRows*>(arg);
        self.indexed_ = self.buffer_.index->Parse({bytes, bytes + length}, &self.reply_);
      };
      options->replyBytesArg = this;
    }
    return RowsIn::BeforeTry(options);
  }
  // With an index protobuf does not see the whole reply, so it is the index that has to report
  // bytes that are no message.
  bool IsReplyUnreadable() const override { return buffer_.index && !indexed_; }

 private:
  Described Describe() override {
    return {buffer_.index ? indexed_ : PlainLength(reply_),
            reply_.has_scankey() ? &reply_.scankey() : nullptr};
  }
  byte_t* Allocate(size_t length) override {
    // The memory grows and never shrinks. Replacing it frees the old block, so spans into an
    // earlier reply end here.
    if (buffer_.capacity < length) {
      // A reply of 65,536 bytes reserves 69,632, and one that is slightly longer next time needs
      // no new memory.
      buffer_.capacity = length + length / 16;  // the next reply is about as long
      // Not cleared first, since the bytes that arrive overwrite it.
      buffer_.memory = std::make_unique_for_overwrite<byte_t[]>(buffer_.capacity);
    }
    return buffer_.memory.get();
  }

  ScanResponse& reply_;
  ScanBuffer& buffer_;
  std::optional<uint64_t> indexed_;  // the length of the rows in the buffer's index
};

// The two requests keep the key under different names. These overloads let one template serve
// both.
Key* KeyOf(PutRequest& request) { return request.mutable_putkey(); }
Key* KeyOf(UpdateAndGetRequest& request) { return request.mutable_putencryptkey(); }

template <class Request>
class RowsOf final : public RowsOut {
 public:
  RowsOf(Inode& table, Request& request, std::span<const iovec> rows)
      : RowsOut(table, rows), request_(request) {}

 private:
  // Called when a try finds that the rows must be sealed. Length and key go into the request
  // itself, so later tries carry them too.
  Key* MarkSealed(uint32_t encryptedLength) override {
    request_.set_encryptedlength(encryptedLength);
    return KeyOf(request_);
  }

  Request& request_;
};

// `colon` is what follows the word "error" in its log line.
template <class Request, class Reply>
Task<int> ChangeOneRow(Op& op, const TableProc& proc, const char* colon, Inode& table, Fid tablet,
                       Request* request, Reply* reply) {
  tablet.Put(request->mutable_tablet());
  // Credentials that the caller left in the request are not sent.
  request->clear_creds();
  const int err = co_await CallTableServer(op, proc, tablet, request, reply);
  // A tablet that has split or moved is no failure yet: the caller follows it with Reroute and
  // asks again, so it is not logged.
  if (err != 0 && !Reroute::Moved(err)) {
    KTRACE(Client, Err, "%s failed for table %s, error%s %s, pfid %s", proc.name,
           table.name().c_str(), colon, ErrorString(table, *request, *reply, err).c_str(),
           tablet.Text().c_str());
  }
  co_return err;
}

// The common part of the two conditional updates. `proc` is a copy, so that `wasOpen` can be set
// for this call without touching the shared constant.
int UpdateAndGet(TableProc proc, Inode& table, const Fid& tablet, UpdateAndGetRequest* request,
                 UpdateAndGetResponse* reply, std::span<const iovec> rows,
                 bool* wasOpen = nullptr) {
  // The counter below reads the first row, so there must be one.
  if (request->rows().empty()) return EINVAL;
  tablet.Put(request->mutable_tablet());
  request->clear_creds();
  // A request that was sealed in an earlier call still holds that call's key and length. If the
  // rows now go out plain, these would describe bytes that are not there.
  request->clear_putencryptkey();
  request->clear_encryptedlength();
  // Counts the changes to the first row, not those of further ones.
  Counters().putnumrows += request->rows(0).mutations_size();
  RowsOf data(table, *request, rows);
  proc.wasOpen = wasOpen;
  return CallTableServer(table.client(), proc, tablet, request, reply, &data);
}

}  // namespace

// The blocking form: the Op lives on this stack and Wait does not return before the task is done,
// so the task may use the caller's arguments by reference. The other blocking calls here work the
// same way.
int TableClient::DBGetRPC(Inode& table, const Fid& tablet, GetRequest* req, GetResponse* resp,
                          iovec* iov, Arena* allocator) {
  Op op(client());
  return op.Wait(ops::DBGetRPC(op, table, tablet, req, resp, iov, allocator));
}

// The tablet is taken by value because a coroutine may be suspended longer than a caller's
// temporary lives. What is passed by pointer or reference has to stay until the task ends.
Task<int> ops::DBGetRPC(Op& op, Inode& table, Fid tablet, GetRequest* req, GetResponse* resp,
                        iovec* iov, Arena* allocator) {
  tablet.Put(req->mutable_tablet());
  GetRows data(table, *resp, *allocator);
  const int err = co_await CallTableServer(op, kGet, tablet, req, resp, &data);
  // Set on success alone, and pointing into `allocator`, so the bytes last as long as the arena
  // does.
  if (err == 0) *iov = {data.rows().data(), data.rows().size()};
  co_return err;
}

int TableClient::DBMultiTabletGetRPC(Inode& table, MultiTabletGetRequest* req,
                                     MultiTabletGetResponse* resp, IovArray* iovArray,
                                     Arena* allocator, RpcBinding* binding) {
  Op op(client());
  return op.Wait(ops::DBMultiTabletGetRPC(op, table, req, resp, iovArray, allocator, binding));
}

Task<int> ops::DBMultiTabletGetRPC(Op& op, Inode& table, MultiTabletGetRequest* req,
                                   MultiTabletGetResponse* resp, IovArray* iovArray,
                                   Arena* allocator, RpcBinding* binding) {
  // Parts are matched to responses by their index, which older entries would shift.
  if (iovArray->niovs() != 0) co_return EINVAL;
  if (!binding) {
    KTRACE(Client, Err, "DBMultiTabletGetRPC failed as null binding passed");
    // Negative, unlike the other errors here, so a caller has to check for both signs.
    co_return -ENOENT;
  }
  const SlowTimer timer;
  // Takes the number of requests now, as the limit for the responses.
  MultiGetRows data(req->requests_size(), *resp, *allocator);
  if (int err = co_await CallTableServerOn(op, binding, kMultiTabletGet, req, resp, &data)) {
    co_return err;
  }
  // Reached by calls that succeeded; a failed one has returned above, however long it took.
  if (const long millis = timer.Slow()) {
    KTRACE(Client, Err,
           "MultiTabletGetRPC to server %s for table %s with fid %s binding %p took %ld ms",
           binding->GetPeerSockAddr().c_str(), table.name().c_str(),
           table.primaryFid_.Text().c_str(), binding, millis);
  }
  // The responses' bytes follow one another without gaps, in the order of the responses. Lengths
  // of 15, 0 and 15 give parts at 0, nowhere and 15.
  byte_t* next = data.rows().data();
  for (const GetResponse& response : resp->responses()) {
    // Has a value here: the same sum was made for each response before the bytes were accepted.
    const size_t length = *PlainLength(response);
    // An empty response gets an entry too, or those behind it would move up. Its pointer is null,
    // so that it does not point at its neighbour's bytes.
    iovArray->AddIov(length != 0 ? next : nullptr, length);
    next += length;
  }
  co_return 0;
}

Task<int> ops::DBScanRPC(Op& op, Inode& table, Fid tablet, ScanRequest* req, ScanResponse* resp,
                         std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer) {
  tablet.Put(req->mutable_tablet());
  // Cleared first, so that a scan that fails does not leave the rows of the one before. The memory
  // itself is kept for reuse.
  buffer->rows = {};
  if (outBindings) *outBindings = {};
  ScanRows data(table, *resp, *buffer);
  // On failure the buffer has no rows and the bindings stay empty.
  if (int err = co_await CallTableServer(op, kScan, tablet, req, resp, &data)) co_return err;
  buffer->rows = data.rows();
  if (!outBindings) co_return 0;
  // Looking up the servers may wait, so it is handed to Blocking and does not hold up the thread
  // that runs the task. The lambda and what it captures live in the coroutine's frame until then.
  const auto find = [&] {
    return op.client().cidCache_->GetAllBindings(tablet.cid, /*isUpdate=*/true, outBindings);
  };
  (void)co_await Blocking(op, find);  // the rows are good without
  co_return 0;
}

int TableClient::DBScanRPC(Inode& table, const Fid& tablet, ScanRequest* req, ScanResponse* resp,
                           std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer) {
  Op op(client());
  return op.Wait(ops::DBScanRPC(op, table, tablet, req, resp, outBindings, buffer));
}

// Returns at once. `wa` is the Op of the task, and it, the request, the response and the buffer
// must all stay until the callback.
void TableClient::DBScanAsync(Inode& table, const Fid& tablet, ScanRequest* req, ScanResponse* resp,
                              std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer,
                              CallbackFunc cb, void* cbarg, ClientScanRpcWA* wa) {
  // If this refuses the call, no task is started.
  if (!Enter(wa, client(), req->has_creds() ? &req->creds() : nullptr, cb, cbarg)) return;
  wa->Start(MyQueueOr(QueueOf(tablet)),
            ops::DBScanRPC(*wa, table, tablet, req, resp, outBindings, buffer), cb, cbarg);
}

// Without a response the status is -1.
int TableClient::ScanRespStatus(const ScanResponse* resp) { return resp ? resp->status() : -1; }

int TableClient::DBPutRPC(Inode& table, const Fid& tablet, PutRequest* req, PutResponse* resp,
                          std::span<const iovec> rows) {
  Op op(client());
  return op.Wait(ops::DBPutRPC(op, table, tablet, req, resp, rows));
}

Task<int> ops::DBPutRPC(Op& op, Inode& table, Fid tablet, PutRequest* req, PutResponse* resp,
                        std::span<const iovec> rows) {
  tablet.Put(req->mutable_tablet());
  // The same request may come again after its tablet has moved. A key left from then would be
  // wrong for rows that now go out plain.
  req->clear_putkey();
  req->clear_encryptedlength();
  TableProc proc = kPut;
  // One such row is enough to send the whole request to the other program, along with the rows
  // that have no such information.
  if (std::ranges::any_of(req->compressedrows(), &CompressedRow::has_braskrowinfo)) {
    proc.program = BRASKServerProgramId;
  }
  // Counted on each call and before the outcome is known, so rows that are sent again to another
  // tablet count again.
  Counters().putnumrows += req->compressedrows_size();
  // Lives in the coroutine's frame through all tries, and with it the encrypted pages.
  RowsOf data(table, *req, rows);
  co_return co_await CallTableServer(op, proc, tablet, req, resp, &data);
}

Task<int> ops::DBIncrementRPC(Op& op, Inode& table, Fid tablet, IncrementRequest* req,
                              IncrementResponse* resp) {
  Counters().incrnumrows++;
  // Hands on the task without being a coroutine itself. The counter is thus raised as soon as this
  // is called, and the constant that is passed by reference outlives the task.
  return ChangeOneRow(op, kIncrement, " =", table, tablet, req, resp);
}

int TableClient::DBIncrementRPC(Inode& table, const Fid& tablet, IncrementRequest* req,
                                IncrementResponse* resp) {
  Op op(client());
  return op.Wait(ops::DBIncrementRPC(op, table, tablet, req, resp));
}

Task<int> ops::DBCheckAndPutRPC(Op& op, Inode& table, Fid tablet, CheckAndPutRequest* req,
                                CheckAndPutResponse* resp) {
  // Unlike increments and appends, these are not counted here.
  return ChangeOneRow(op, kCheckAndPut, ":", table, tablet, req, resp);
}

int TableClient::DBCheckAndPutRPC(Inode& table, const Fid& tablet, CheckAndPutRequest* req,
                                  CheckAndPutResponse* resp) {
  Op op(client());
  return op.Wait(ops::DBCheckAndPutRPC(op, table, tablet, req, resp));
}

Task<int> ops::DBAppendRPC(Op& op, Inode& table, Fid tablet, AppendRequest* req,
                           AppendResponse* resp) {
  // Raised once for each call, whether or not the append succeeds.
  Counters().appnumrows++;
  return ChangeOneRow(op, kAppend, " =", table, tablet, req, resp);
}

int TableClient::DBAppendRPC(Inode& table, const Fid& tablet, AppendRequest* req,
                             AppendResponse* resp) {
  Op op(client());
  return op.Wait(ops::DBAppendRPC(op, table, tablet, req, resp));
}

int TableClient::DBUpdateAndGetRPC(Inode& table, const Fid& tablet, UpdateAndGetRequest* req,
                                   UpdateAndGetResponse* resp, std::span<const iovec> rows) {
  const int err = UpdateAndGet(kUpdateAndGet, table, tablet, req, resp, rows);
  // Other errors go back without a line in this log; this one is noted along with the server that
  // does not know the procedure.
  if (err != ENOSYS) return err;
  // Stays null if the lookup fails, and "(nil)" is then logged in place of an address. The caller
  // gets the first error either way.
  RpcBinding* server = nullptr;
  (void)GetMasterServerId(tablet, &server);  // only for its name
  KTRACE(Client, Err, "DBUpdateAndGetRPC for table %s, server %s retry 0 failed with err %d",
         table.name().c_str(), server ? server->GetPeerSockAddr().c_str() : "(nil)", err);
  return err;
}

int TableClient::DBJsonUpdateAndGetRPC(Inode& table, const Fid& tablet, UpdateAndGetRequest* req,
                                       UpdateAndGetResponse* resp, std::span<const iovec> rows,
                                       bool* wasOpen) {
  // `wasOpen` is handed on to the call and may be null.
  return UpdateAndGet(kJsonUpdateAndGet, table, tablet, req, resp, rows, wasOpen);
}

}  // namespace kivo::fs
