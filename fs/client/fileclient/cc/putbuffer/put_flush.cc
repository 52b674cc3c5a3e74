// The way of one sealed buffer: its rows are sorted and encoded once, sent until every one is
// stored wherever its tablet has gone, and its puts completed with one status.

#include <deque>
#include <typeinfo>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/client/fileclient/cc/table/error_text.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/common/memory/arena.h"
#include "fs/common/memory/iov.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

using Row = DbClntPutBuffer::Row;

// A thread keeps the request of its last buffer: making a message for each row costs more than all
// else that a small row needs.
thread_local std::unique_ptr<PutRequest> t_spareRequest;
constexpr int kMostSpareRows = 8192;

// Links each run of callback puts of one class, and calls its first.
void CallBack(std::span<ApiCommonPut* const> puts, int err) {
  for (size_t first = 0, i = 0; i < puts.size(); ++i) {
    ApiCommonPut& put = *puts[i];
    ApiCommonPut* next = i + 1 < puts.size() ? puts[i + 1] : nullptr;
    if (next && typeid(*next) != typeid(put)) next = nullptr;
    put.setNext(next);
    if (!next) puts[std::exchange(first, i + 1)]->callBack(err);
  }
}

class PutFlush {
 public:
  explicit PutFlush(PutBufferRef buffer)
      : buffer_(std::move(buffer)), table_(*buffer_->table), reroute_(table_) {}

  // On a thread of the write queue. The buffer is sent from there, or else, after a pause as well,
  // by an operation that holds no thread, and comes back to have its puts completed.
  static void Run(std::unique_ptr<PutFlush> flush);
  static void Enqueue(std::unique_ptr<PutFlush> flush);

 private:
  // Rows that go to one tablet, in their order: all from one to another, or only these.
  struct BatchedPutOp {
    int startRow;
    int endRow;
    TabletRef tablet;  // null: that which holds the first
    std::vector<int> rows = {};
    bool wasRefusedWhole = false;

    int count() const { return rows.empty() ? endRow - startRow : static_cast<int>(rows.size()); }
    int operator[](int i) const { return rows.empty() ? startRow + i : rows[i]; }
    BatchedPutOp Part(int from, int to, TabletRef holder) const;
  };

  int PreparePutRequest();
  Task<int> SendBatches(Op& op);
  Task<int> FindTablet(Op& op);
  Task<int> Send(Op& op);
  Task<int> TakeReply(Op& op);
  int CheckRow(const BatchedPutOp& batch, int row, int status);
  Task<int> Split(Op& op);
  Task<int> FollowTablet(Op& op, int err);
  void Complete(int err);
  void CompletePuts(int err);

  uint64_t OffsetOf(int row);
  std::string KeyOf(int row);
  std::string ErrorText(int err) const { return ErrorString(table_, *request_, reply_, err); }

  const PutBufferRef buffer_;
  Inode& table_;
  const SlowTimer timer_;

  std::unique_ptr<PutRequest> request_;  // of all rows
  IovBuffer data_;
  std::vector<uint64_t> offsets_;  // of the rows in it, made when one is first needed
  PutResponse reply_;
  std::vector<BraskPutResponse> versionIds_;  // by row, if a reply had any

  // In the order of their keys, which is also that of a feed's messages.
  std::deque<BatchedPutOp> batches_;
  Reroute reroute_;  // of the first
  std::chrono::milliseconds pause_{0};
  std::unique_ptr<Op> away_;
  int result_ = 0;  // that it came back with
  bool updateSchema_ = false;
};

class FlushJob final : public WriteBuffer {
 public:
  explicit FlushJob(std::unique_ptr<PutFlush> flush) : flush_(std::move(flush)) {}
  int FlushWrite() override {
    PutFlush::Run(std::move(flush_));
    return 0;
  }

 private:
  std::unique_ptr<PutFlush> flush_;
};

void PutFlush::Enqueue(std::unique_ptr<PutFlush> flush) {
  g_WriteQueue.Enq(std::make_unique<FlushJob>(std::move(flush)));
}

void PutFlush::Run(std::unique_ptr<PutFlush> flush) {
  if (flush->away_) return flush->Complete(flush->result_);
  KivClient& client = flush->table_.client();
  int err;
  {
    Op op(client, flush->buffer_->writer);
    const Op::OnThread asWriter(op);
    err = flush->PreparePutRequest();
    if (err == 0 && Crew::MayWait()) err = op.Wait(flush->SendBatches(op));
  }
  if (err != 0 || flush->batches_.empty()) return flush->Complete(err);

  flush->away_ = std::make_unique<Op>(client, flush->buffer_->writer);
  PutFlush* away = flush.release();
  const auto comeBack = [](void* arg, int result) {
    std::unique_ptr<PutFlush> flush(static_cast<PutFlush*>(arg));
    flush->result_ = result;
    Enqueue(std::move(flush));
  };
  Op& op = *away->away_;
  op.Start(QueueOf(away->table_.primaryFid_), away->SendBatches(op), comeBack, away,
           {.asIfWaiting = true});
}

PutFlush::BatchedPutOp PutFlush::BatchedPutOp::Part(int from, int to, TabletRef holder) const {
  if (rows.empty()) return {startRow + from, startRow + to, std::move(holder)};
  return {0, 0, std::move(holder), {rows.begin() + from, rows.begin() + to}};
}

int PutFlush::PreparePutRequest() {
  request_ = t_spareRequest ? std::move(t_spareRequest) : std::make_unique<PutRequest>();
  std::vector<Row>& rows = buffer_->rows;
  if (!std::ranges::is_sorted(rows, {}, &Row::key)) std::ranges::stable_sort(rows, {}, &Row::key);

  const bool isJson = table_.json();
  Arena arena;
  RowColEncoder encoder;
  data_.Attach(&encoder, isJson, &arena);
  bool isReplOp = false;
  int err = 0;
  for (const auto& [put, key] : rows) {
    if (const ARow* encoded = put->getARow()) {
      isReplOp = true;
      if (err == 0) data_.AddEncodedRow(*encoded, request_->add_compressedrows());
      continue;
    }
    if (err == 0) {
      isReplOp |= put->isPrivilegedOp();
      CompressedRow* crow = request_->add_compressedrows();
      put->AddBraskActionToCompressedRow(crow, key);
      put->AddMinSnapIdToCompressedRow(crow, key);
      err = data_.EncodeRow(put, key, &encoder, isJson, crow);
    }
    if (put->isSyncRequest()) put->releaseInternalReference();
  }
  if (err != 0) {
    KTRACE(Client, Err, "Failed to prepare put request for table %s", table_.name().c_str());
    return err;
  }
  request_->set_isreplop(isReplOp);
  batches_.push_back({0, static_cast<int>(rows.size()), buffer_->tablet});
  return 0;
}

uint64_t PutFlush::OffsetOf(int row) {
  if (offsets_.empty()) {
    offsets_.push_back(0);
    for (const CompressedRow& crow : request_->compressedrows()) {
      offsets_.push_back(offsets_.back() + crow.payloadlength());
    }
  }
  return offsets_[row];
}

// From the encoded bytes: a put that is encoded need not keep its own.
std::string PutFlush::KeyOf(int row) {
  std::string key(request_->compressedrows(row).compressedkeylength(), 0);
  IOVHandler bytes;
  bytes.Init(data_.sendIov(), data_.bytesCopied());
  bytes.CopyOut(key.data(), key.size(), OffsetOf(row));
  return key;
}

// For a thread that waits, returns 0 with batches left when there is to be a pause.
Task<int> PutFlush::SendBatches(Op& op) {
  int err = 0;
  while (err == 0 && !batches_.empty()) {
    if (pause_.count() > 0) {
      if (op.waits()) co_return 0;
      (void)co_await Delay(op, std::exchange(pause_, {}));
    }
    if (!batches_.front().tablet) {
      err = co_await FindTablet(op);
      if (err != 0) break;
    }
    err = co_await Send(op);
    if (err == 0) {
      err = co_await TakeReply(op);
      continue;
    }
    const Fid asked = batches_.front().tablet->fid;
    if (Reroute::Moved(err)) {
      err = co_await FollowTablet(op, err);
      if (err == 0) continue;
    }
    if (err == EOPNOTSUPP) {
      KTRACE(Client, Err,
             "Cannot perform put operation since the bulkload attribute is set on the table");
    }
    KTRACE(Client, Err, "Error in PutRPC for table %s, error = %s, tablet %s, periodicFlush = 1",
           table_.name().c_str(), ErrorText(err).c_str(), asked.Text().c_str());
  }
  co_return err;
}

// Rows that lie behind the tablet become a batch of their own.
Task<int> PutFlush::FindTablet(Op& op) {
  const BatchedPutOp batch = batches_.front();
  const std::string key = KeyOf(batch[0]);
  TabletRef tablet;
  if (int err = co_await ops::GetTabletEntry(op, table_, key, &tablet)) co_return err;
  int inside = 0;
  for (int outside = batch.count(); outside - inside > 1;) {
    const int middle = (inside + outside) / 2;
    (tablet->Holds(KeyOf(batch[middle])) ? inside : outside) = middle;
  }
  batches_.pop_front();
  if (inside + 1 < batch.count()) {
    batches_.push_front(batch.Part(inside + 1, batch.count(), nullptr));
  }
  BatchedPutOp held = batch.Part(0, inside + 1, std::move(tablet));
  held.wasRefusedWhole = batch.wasRefusedWhole;
  batches_.push_front(std::move(held));
  co_return 0;
}

Task<int> PutFlush::Send(Op& op) {
  const BatchedPutOp& batch = batches_.front();
  request_->set_schemaversion(table_.schemaVersion());
  PutRequest* request = request_.get();
  std::span<const iovec> bytes = data_.sendIov();

  PutRequest part;
  std::vector<iovec> bytesOfPart;
  if (const int count = batch.count(); count != request_->compressedrows_size()) {
    part.set_isreplop(request_->isreplop());
    part.set_schemaversion(request_->schemaversion());
    const auto rows = request_->compressedrows().begin();
    IOVHandler all;
    all.Init(bytes, data_.bytesCopied());
    for (int i = 0; i < count;) {
      const int first = batch[i];
      int end = first;
      while (i < count && batch[i] == end) ++i, ++end;
      part.mutable_compressedrows()->Add(rows + first, rows + end);
      const uint64_t start = OffsetOf(first);
      all.ForEachPiece(start, OffsetOf(end) - start, [&](byte_t* piece, size_t length) {
        bytesOfPart.push_back({piece, length});
        return true;
      });
    }
    request = &part;
    bytes = bytesOfPart;
  }
  request->clear_creds();
  const int err = co_await ops::DBPutRPC(op, table_, batch.tablet->fid, request, &reply_, bytes);
  updateSchema_ |= reply_.schemaversionold();
  co_return err;
}

// 0 for a row that is stored, or is to be sent again.
int PutFlush::CheckRow(const BatchedPutOp& batch, int row, int status) {
  if (status == 0 || status == EAGAIN || status == ERANGE) return 0;
  const std::string name = table_.name();
  const std::string tablet = batch.tablet->fid.Text();
  if (status == EINVAL) {
    KTRACE(Client, Err, "Invalid Put request for table %s,  tablet %s, Row = %d.", name.c_str(),
           tablet.c_str(), row);
  } else if (status == EACCES) {
    KTRACE(Client, Err, "Put Request failed for table %s, error = %s, tablet %s, Row # ",
           name.c_str(), ErrorText(status).c_str(), tablet.c_str());
  } else {
    KTRACE(Client, Err, "Table %s, tablet %s, unknown status %d received for row #%d", name.c_str(),
           tablet.c_str(), status, row);
  }
  const int err = status == EACCES ? EACCES : EINVAL;
  KTRACE(Client, Err, "FlushPut: FATAL error for table %s, tablet %s, error = %d", name.c_str(),
         tablet.c_str(), err);
  return err;
}

Task<int> PutFlush::TakeReply(Op& op) {
  BatchedPutOp& batch = batches_.front();
  const int rows = batch.count();
  if (reply_.row_status_size() != rows) {
    KTRACE(Client, Err, "Invalid put response for table %s, tablet %s, rows  = %d, acks = %d",
           table_.name().c_str(), batch.tablet->fid.Text().c_str(), rows, reply_.row_status_size());
    co_return -EINVAL;
  }
  int stored = 0;
  int busy = 0;
  for (int i = 0; i < rows; ++i) {
    const int status = reply_.row_status(i);
    if (int err = CheckRow(batch, batch[i], status)) co_return err;
    stored += status == 0;
    busy += status == EAGAIN;
    if (status == 0 && i < reply_.braskresponses_size()) {
      versionIds_.resize(buffer_->rows.size());
      versionIds_[batch[i]] = reply_.braskresponses(i);
    }
  }
  if (reply_.has_putts()) table_.setLastUpdateTime(reply_.putts());
  if (stored == rows) {
    batches_.pop_front();
    reroute_ = Reroute(table_);
    co_return 0;
  }
  if (stored > 0) co_return co_await Split(op);

  if (busy == rows) {
    const int err = reroute_.JudgeBusy();
    pause_ = reroute_.delay();
    co_return err;
  }
  // Busy rows before those that have moved get one more try at once, as they do beside stored ones.
  if (reply_.row_status(0) == EAGAIN && !std::exchange(batch.wasRefusedWhole, true)) co_return 0;
  co_return co_await FollowTablet(op, ERANGE);
}

// The busy rows become one batch, and each run of those that have moved one whose first row tells
// where it goes. A batch ends where the other kind begins, so that a feed's messages keep their
// order.
Task<int> PutFlush::Split(Op& op) {
  const BatchedPutOp batch = std::move(batches_.front());
  batches_.pop_front();
  bool hasMoved = false;
  std::vector<BatchedPutOp> refused;
  for (int i = 0; i < batch.count(); ++i) {
    const int status = reply_.row_status(i);
    if (status == 0) continue;
    const bool isBusy = status == EAGAIN;
    hasMoved |= !isBusy;
    BatchedPutOp* last = refused.empty() ? nullptr : &refused.back();
    if (!last || isBusy != (last->tablet != nullptr) ||
        (!isBusy && reply_.row_status(i - 1) == 0)) {
      refused.push_back({0, 0, isBusy ? batch.tablet : nullptr});
      last = &refused.back();
    }
    last->rows.push_back(batch[i]);
  }
  batches_.insert(batches_.begin(), std::make_move_iterator(refused.begin()),
                  std::make_move_iterator(refused.end()));
  Reroute ofBatch = std::exchange(reroute_, Reroute(table_));
  if (!hasMoved) co_return 0;
  const int err = co_await ofBatch.Judge(op, ERANGE, *batch.tablet, {});
  pause_ = ofBatch.delay();
  co_return err;
}

Task<int> PutFlush::FollowTablet(Op& op, int err) {
  BatchedPutOp& batch = batches_.front();
  const TabletRef asked = std::move(batch.tablet);
  const std::string key = KeyOf(batch[0]);
  err = co_await reroute_.Judge(op, err, *asked, key);
  pause_ = reroute_.delay();
  co_return err;
}

void PutFlush::CompletePuts(int err) {
  std::vector<ApiCommonPut*> chained;
  std::vector<ApiCommonPut*> owned;
  const std::vector<Row> rows = std::move(buffer_->rows);
  const uint64_t schemaVn = table_.schemaVersion();
  for (size_t i = 0; i < rows.size(); ++i) {
    ApiCommonPut* put = rows[i].put;
    const bool isOwned = put->shouldBeFreedDuringFlush();
    if (put->getARow()) {
      put->gatewayCallback(err);
      if (isOwned) delete put;
      continue;
    }
    if (isOwned) owned.push_back(put);
    if (put->isSyncRequest()) continue;
    chained.push_back(put);
    put->setSchemaVn(schemaVn);
    if (put->IsBraskGenerateVersionId()) {
      versionIds_.resize(rows.size());
      put->ProcessBraskPutResponse(versionIds_[i], schemaVn);
    }
  }
  CallBack(chained, err);
  for (ApiCommonPut* put : owned) {
    put->releaseAsyncBufferedInternalReference();
    delete put;
  }
}

void PutFlush::Complete(int err) {
  if (err == ESTALE && !table_.name().empty()) table_.client().DeletePathFromCache(table_.name());
  data_.Reset();
  CompletePuts(err);
  if (updateSchema_) {
    Op op(table_.client(), buffer_->writer);
    (void)op.Wait(ops::RefreshOldSchema(op, table_));
  }
  if (const long millis = err == 0 ? timer_.Slow() : 0) {
    KTRACE(Client, Err, "FlushPut for table %s with fid %s took %ld ms", table_.name().c_str(),
           table_.primaryFid_.Text().c_str(), millis);
  }
  TableWriter::Of(table_).MarkPutBufferClean(*buffer_, err);

  if (!t_spareRequest && request_->compressedrows_size() <= kMostSpareRows) {
    request_->Clear();
    t_spareRequest = std::move(request_);
  }
}

}  // namespace

void EnqueueFlush(PutBufferRef buffer) {
  PutFlush::Enqueue(std::make_unique<PutFlush>(std::move(buffer)));
}

}  // namespace kivo::fs
