// One request to a server for the rows of all its tablets. It is one try: whatever is not answered
// well, for whatever reason, is left to the tablets' own requests, which know how to go on.

#include <algorithm>
#include <map>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"

namespace kivo::fs {
namespace {

// The vectors run in step with the request: tablets[i] and getIdxs[i] belong to
// request.requests(i), and the server's i-th response is read against them. The object has to
// outlive the use of the rows' answers, since these point into `reply`.
struct MultiTabletGetOp {
  RpcBinding* binding = nullptr;
  int serverId = 0;
  MultiTabletGetRequest request;
  MultiTabletGetResponse reply;
  std::vector<Fid> tablets;               // of each of the request's parts,
  std::vector<std::vector<int>> getIdxs;  // and its rows
  int totalRows = 0;
};

// Works in two steps. Add() sorts the rows into requests, then FanOut() runs MultiTabletGetCB()
// for each request, which fills in the rows that were answered well. A row that fails at any point
// just keeps a null answer.
class MultiTabletGet {
 public:
  explicit MultiTabletGet(GetCall& call) : call_(call), table_(call.table) {}

  void Run() {
    const SlowTimer timer;
    for (size_t row = 0; row < call_.rows.size(); ++row) Add(static_cast<int>(row));
    if (const long millis = timer.Slow()) {
      KTRACE(ApiCommon, Err, "MultiTabletGet() batching for table %s with fid %s took %ld ms",
             table_.name().c_str(), table_.primaryFid_.Text().c_str(), millis);
    }
    call_.FanOut(ops_.size(), [this](Op& op, size_t i) { return MultiTabletGetCB(op, *ops_[i]); });
  }

 private:
  bool FindServer(StringRef key) {
    // Neighbouring rows of one tablet share one lookup. A tablet whose server was not found is
    // remembered as well: its next rows are refused at once, without asking the cache again.
    if (tablet_ && tablet_->Holds(key)) return !server_.empty();
    // Cleared before the lookup, or a failure would leave the previous tablet's server in place
    // for this key.
    server_ = {};
    if (table_.GetTabletEntry(key, &tablet_) != 0) {
      KTRACE(ApiCommon, Err, "Error fetching tablet entry");
      // Forgets the previous tablet too. With the server list now empty, a later row of that
      // tablet would otherwise be refused without a lookup.
      tablet_.reset();
    } else if (table_.client().cidCache_->GetAllBindings(tablet_->fid.cid, true, &server_,
                                                         &serverId_) != 0) {
      KTRACE(ApiCommon, Err, "Error from GetAllBindings error: cid %u", tablet_->fid.cid);
    }
    return !server_.empty();
  }

  // A request has one selection and one filter for all its rows.
  MultiTabletGetOp& RequestFor(const GetRequest::Row& asked) {
    const std::optional<std::string> filter =
        asked.has_filter() ? std::optional(asked.filter().SerializePartialAsString())
                           : std::nullopt;
    // A reference to the map's slot, so a new request replaces a full one there. The full one
    // stays in ops_ and is still sent.
    MultiTabletGetOp*& op = open_[{server_.data(), asked.constraint().SerializeAsString(), filter}];
    if (op && op->totalRows < GetCall::kMostRows) return *op;

    static std::atomic<uint32_t> turn = 0;
    op = ops_.emplace_back(std::make_unique<MultiTabletGetOp>()).get();
    // The counter is shared by all calls of the process, which spreads requests over the server's
    // bindings: with three bindings, turn 7 takes index 7 % 3 = 1.
    op->binding = server_[turn++ % server_.size()];
    op->serverId = serverId_;
    *op->request.mutable_constraint() = asked.constraint();
    if (filter) *op->request.mutable_filter() = asked.filter();
    op->request.set_schemaversion(table_.schemaVersion());
    return *op;
  }

  void Add(int row) {
    const GetRequest::Row& asked = call_.rows[row].asked;
    if (!FindServer(asked.key())) return;
    MultiTabletGetOp& op = RequestFor(asked);
    // If rows 0, 1, 2 of one request lie in tablets A, B, A, its parts become {0, 2} and {1}. Keys
    // and indexes are appended together, so the n-th key of a part is the row getIdxs[part][n].
    const size_t part = std::ranges::find(op.tablets, tablet_->fid) - op.tablets.begin();
    if (part == op.tablets.size()) {
      op.tablets.push_back(tablet_->fid);
      op.getIdxs.emplace_back();
      tablet_->fid.Put(op.request.add_requests()->mutable_tablet());
    }
    op.request.mutable_requests(part)->add_keys()->set_key(asked.key());
    op.getIdxs[part].push_back(row);
    ++op.totalRows;
  }

  // Returns 0 on failure too, so one server's error does not become the result of the fan-out; the
  // rows concerned stay unanswered.
  Task<int> MultiTabletGetCB(Op& op, MultiTabletGetOp& asked) {
    IovArray data;
    const int err = co_await ops::DBMultiTabletGetRPC(
        op, table_, &asked.request, &asked.reply, &data, call_.getNewArena(&ClientStats::mtgaalloc),
        asked.binding);
    if (asked.reply.schemaversionold()) call_.updateSchema = true;
    if (err == 0) {
      TakeReply(asked, data);
    } else if (err != ENOSYS) {  // that is an older server
      KTRACE(ApiCommon, Err, "Error in DBMultiTabletGetRPC for table %s error: %s (%d)",
             table_.name().c_str(), STRERROR(err), err);
    }
    // Or each tablet's own request would wait for the silent server as long again.
    if (err == ETIMEDOUT) {
      (void)co_await op.client().cidCache_->ReportNodeFailure(
          op, asked.tablets[0].cid, asked.binding, asked.serverId, /*waits=*/false);
    }
    co_return 0;
  }

  void TakeReply(const MultiTabletGetOp& op, IovArray& data) {
    const SlowTimer timer;
    int rowsRead = 0;
    // Parts are matched by position. With three tablets and two responses the third tablet's rows
    // stay unanswered; surplus responses are ignored.
    for (int part = 0; part < std::min<int>(op.reply.responses_size(), op.tablets.size()); ++part) {
      rowsRead += TakePart(op.getIdxs[part], op.reply.responses(part), data.iov(part));
    }
    clientStats.load(std::memory_order_acquire)->client.multitabletgetnumrows += rowsRead;
    if (const long millis = timer.Slow()) {
      KTRACE(ApiCommon, Err,
             "MultiTabletGet() decoding for table %s with fid %s , numRows %d, took %ld ms",
             table_.name().c_str(), table_.primaryFid_.Text().c_str(), rowsRead, millis);
    }
  }

  int TakePart(std::span<const int> rows, const GetResponse& response, const iovec& data) {
    // Rows are told apart by position only, so with a wrong count no answer could be assigned and
    // the whole part is dropped.
    if (response.status() != 0 || static_cast<size_t>(response.rows_size()) != rows.size()) {
      KTRACE(ApiCommon, Err,
             "Response size from server for table %s. Req %zu rows, Rcvd %d responses status %d",
             table_.name().c_str(), rows.size(), response.rows_size(), response.status());
      return 0;
    }
    for (size_t i = 0; i < rows.size(); ++i) {
      GetCall::Row& row = call_.rows[rows[i]];
      const int status = response.rows(i).row_status();
      if (status == 0) {
        // Points into the request's reply, without a copy. All rows of the part share one block of
        // data.
        row.answer = &response.rows(i);
        row.data = data;
      } else if (status != EFBIG && status != ERANGE) {
        KTRACE(
            ApiCommon, Err,
            "multiget op failed for table %s with error on key %s in row = %d, status = %d err = "
            "%ld",
            table_.name().c_str(), PrintableKey(row.asked.key()).c_str(), rows[i], status,
            -int64_t{status});
      }
    }
    // Counts the rows received, those with an error status included.
    return response.rows_size();
  }

  GetCall& call_;
  Inode& table_;
  // Held by pointer because open_ and the running calls keep addresses of the objects, which
  // growth of the vector would otherwise move.
  std::vector<std::unique_ptr<MultiTabletGetOp>> ops_;
  // The last request for each server, selection and filter. A server is known by its list of ways.
  std::map<std::tuple<const void*, std::string, std::optional<std::string>>, MultiTabletGetOp*>
      open_;
  TabletRef tablet_;                     // of the last row,
  std::span<RpcBinding* const> server_;  // and its server: none if it was not found
  int serverId_ = 0;
};

}  // namespace

int apiCommonMultiTabletGet(std::span<ApiCommonGet* const> kivoGets, Inode& table,
                            const GetOptions& options) {
  if (table.skarel()) return -EOPNOTSUPP;
  // Only a tablet's own request can say that it is the replication's.
  if (options.isChangelog) return apiCommonGet(kivoGets, table, options);
  GetCall call(kivoGets, table, options);
  // Must live until Finish() is done, as the answers point into its replies. Its constructor only
  // keeps references, so it may come before Prepare().
  MultiTabletGet fromServers(call);
  call.Prepare();
  fromServers.Run();
  std::vector<int> unanswered;
  for (size_t row = 0; row < call.rows.size(); ++row) {
    if (!call.rows[row].answer) unanswered.push_back(static_cast<int>(row));
  }
  const int err = call.Finish(call.GetFromTablets(unanswered));
  if (err != 0) {
    KTRACE(ApiCommon, Err, "-- API MultiTablet Get -- table %s, error = %d", table.name().c_str(),
           err);
  }
  return err;
}

}  // namespace kivo::fs
