/*
 * Brings runs of batches to the server and calls their records back. Enqueue packs runs into jobs,
 * and Work makes one attempt, which ends in Complete or in GoAway. GoAway runs a pause, an id
 * request or a put on away_. Its callback stores the result and queues a Job, whose attempt begins
 * with TakeAnswer. The object belongs to one job or to its away_ at a time, so its fields need no
 * lock. The rows still open fill the same places in open_, putReq_ and iovs_, which must be kept
 * in step.
 */
#include "fs/client/skarel/cc/producer/flush_buffer.h"

#include <numeric>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/skarel/cc/producer/message_row.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// What a record is told of its row's status.
int FinalStatus(int status) {
  // EAGAIN and ERANGE do not come here, since TakeReply keeps such rows for another try.
  switch (status) {
    case 0:
    case ENOENT:
    case EACCES:
    case EEXIST:
    case EKEYEXPIRED:
      return status;
    default:
      return EINVAL;
  }
}

iovec Vector(StringRef bytes) { return {const_cast<char*>(bytes.data()), bytes.size()}; }

}  // namespace

// Flush buffers are large, so they are made by the thread that works on them, not by the sender.
// Their puts leave together: to wake the RPC thread takes longer than to make a small one.
class SkarelFlushBuffer::FirstJob final : public WriteBuffer {
 public:
  explicit FirstJob(std::vector<ReadyRun> runs) : runs_(std::move(runs)) {}
  int FlushWrite() override {
    std::vector<std::unique_ptr<SkarelFlushBuffer>> leaving;
    for (ReadyRun& run : runs_) {
      auto flush = std::make_unique<SkarelFlushBuffer>(std::move(run));
      if (!flush->Work()) leaving.push_back(std::move(flush));
    }
    // Ownership is given up before GoAway, because the callback hands the object to a new Job,
    // which may finish and delete it on another thread at once. Nothing here may touch it
    // afterwards.
    for (auto& flush : leaving) flush.release()->GoAway();
    return 0;
  }

 private:
  std::vector<ReadyRun> runs_;
};

class SkarelFlushBuffer::Job final : public WriteBuffer {
 public:
  explicit Job(SkarelFlushBuffer* flush) : flush_(flush) {}
  int FlushWrite() override {
    if (!flush_->Work()) flush_.release()->GoAway();
    return 0;
  }

 private:
  std::unique_ptr<SkarelFlushBuffer> flush_;
};

SkarelFlushBuffer::SkarelFlushBuffer(ReadyRun ready)
    : keepsProducer_(std::move(ready.keepsProducer)),
      sendBuffer_(std::move(ready.sendBuffer)),
      producer_(sendBuffer_->producer()),
      address_(sendBuffer_->address()),
      run_(std::move(ready.run)),
      open_(run_.batches.size()) {
  std::iota(open_.begin(), open_.end(), 0);
  results_.reserve(open_.size());
  // The results point into run_.batches, so that vector must keep its elements in place until the
  // callbacks have run.
  for (const ProducerRecordBatch& batch : run_.batches) results_.push_back({&batch});
}

bool SkarelFlushBuffer::Enqueue(std::vector<ReadyRun> runs) {
  constexpr size_t kTogether = 8;
  // Not those of two streams: one may take long to open.
  const auto goTogether = [](const ReadyRun& a, const ReadyRun& b) {
    return a.run.isSmall() && b.run.isSmall() &&
           a.sendBuffer->address().streamFid == b.sendBuffer->address().streamFid;
  };
  bool isQueueFull = false;
  std::vector<ReadyRun> job;
  for (auto run = runs.begin(); run != runs.end();) {
    job.push_back(std::move(*run++));
    // Ten small runs in a row for one stream become a job of eight and a job of two. A run that is
    // not small gets a job to itself.
    if (run != runs.end() && job.size() < kTogether && goTogether(job.back(), *run)) continue;
    isQueueFull |=
        g_WriteQueue.Enq(std::make_unique<FirstJob>(std::exchange(job, {})), /*isOneOfMany=*/true);
  }
  return isQueueFull;
}

bool SkarelFlushBuffer::Work() {
  const int err = Attempt();
  // Success with rows left means that next_ or pause_ says what to do without a thread. An error
  // ends the flush, and goes to the rows that are still open.
  if (err == 0 && !open_.empty()) return false;
  Complete(err);
  return true;
}

void SkarelFlushBuffer::GoAway() {
  const auto goOn = [](void* away, int result) {
    auto* back = static_cast<SkarelFlushBuffer*>(away);
    // Stored before the Job is queued, since another thread may run that Job right away.
    back->awayErr_ = result;
    g_WriteQueue.Enq(std::make_unique<Job>(back), /*isOneOfMany=*/true);
  };
  away_.Enter(stream_->kivClient(), writer_);
  Task<int> step = next_ == Away::kPut       ? Put(away_)
                   : next_ == Away::kInitPID ? InitPID(away_)
                                             : Delay(away_, pause_);
  away_.Start(QueueOf(address_.streamFid), std::move(step), goOn, this, {.asIfWaiting = true});
}

Task<int> SkarelFlushBuffer::InitPID(Op& op) {
  return SkarelClient::InitProducerID(op, stream_->inode(), &producerId_, &windowSize_);
}

Task<int> SkarelFlushBuffer::Put(Op& op) {
  Inode& table = stream_->inode();
  // A lookup that fails leaves putTo_ empty, and from this TakeAnswer knows that the error is not
  // the put's own.
  if (!putTo_) {
    if (int err = co_await ops::GetTabletEntry(op, table, rowKey_, &putTo_)) co_return err;
  }
  co_return co_await ops::DBPutRPC(op, table, putTo_->fid, &putReq_, &putResp_, iovs_);
}

int SkarelFlushBuffer::Attempt() {
  // Rows that have their answer keep it, whatever has become of the stream since.
  int err = TakeAnswer();
  if (err == 0 && (open_.empty() || pause_.count() > 0)) return 0;
  if (run_.err != 0) return run_.err;
  // Asked only until the rows are encoded, so a later try does not give up here.
  if (iovs_.empty() && sendBuffer_->topicDeleted()) return -ENOENT;
  StreamUse stream;
  if (int failed = stream.Open(producer_, address_.streamName)) {
    KTRACE(StreamsClient, Err, "OpenStream in SkarelFlushBuffer constructor failed: %d", failed);
    // An error that TakeAnswer brought is reported rather than the failure to open.
    return err != 0 ? err : -PositiveCode(failed);
  }
  if (stream->fid() != address_.streamFid) {  // another stream has taken the path
    sendBuffer_->NeedMetadataRefresh();
    return ESTALE;
  }
  // Happens on the first attempt, where TakeAnswer had nothing to take and err is still 0. GoAway
  // relies on stream_ being set, and it is reached only after this.
  if (!stream_) err = Init(stream.info());
  // The id has to be there before SendRows, because EncodeRow writes it into the rows and they are
  // encoded just once. The attempt returns 0 here, the request runs in GoAway, and the next
  // attempt finds the id in run_.
  if (err == 0 && producer_.isIdempotent() && !run_.producerId) {
    next_ = Away::kInitPID;
  } else if (err == 0) {
    err = SendRows();
  }
  if (PositiveCode(stream.Done(err)) == ESTALE) sendBuffer_->NeedMetadataRefresh();
  return err;
}

// Of what it did without a thread, if it did anything.
int SkarelFlushBuffer::TakeAnswer() {
  pause_ = {};
  // Back to kPause, which has no result to take, so an old answer is not taken twice.
  const Away was = std::exchange(next_, Away::kPause);
  if (was == Away::kInitPID) return TakeProducerId(awayErr_);
  if (was == Away::kPause) return 0;
  const TabletRef tablet = std::move(putTo_);
  return tablet ? PutEnded(awayErr_, *tablet) : NoTablet(awayErr_);
}

int SkarelFlushBuffer::TakeProducerId(int err) {
  constexpr int kRepeats = 10;
  if (err == 0) {
    run_.producerId = producerId_;
    sendBuffer_->SetProducerId(producerId_, windowSize_);
    return 0;
  }
  KTRACE(StreamsClient, Err, "InitProducerID failed, error = %d", err);
  // The first ten failures are followed by pauses of 100, 200 and so on up to 1000 ms, 5.5 seconds
  // in all. The eleventh gives up, and the three codes named here do so at once.
  if (err == EACCES || err == ENOSYS || err == ESTALE || ++idRequests_ > kRepeats) {
    sendBuffer_->NoProducerId(err);
    return err;
  }
  pause_ = std::chrono::milliseconds(100) * idRequests_;
  return 0;
}

int SkarelFlushBuffer::Init(const StreamRef& stream) {
  stream_ = stream;
  reroute_.emplace(stream->inode());
  const int err = stream->kivClient().NameCaller(&writer_);
  if (err != 0) {
    KTRACE(StreamsClient, Err, "Failed to get credentials for SkarelFlushBuffer: %d", err);
  }
  return err;
}

int SkarelFlushBuffer::PreparePut() {
  int familyId;
  if (int err = stream_->inode().GetFamilyId(skarelInternalDefaults().cfmessages(), &familyId)) {
    KTRACE(StreamsClient, Err, "GetFamilyId in SkarelFlushBuffer constructor failed %d", err);
    return err;
  }
  if (producer_.isChangelog()) putReq_.set_isreplop(true);
  putReq_.set_producerid(producer_.config().clientIdNum());
  rowKey_ = address_.rowKey;
  if (stream_->kivClient().dbStreamsV6SupportEnabled_) {
    rowKey_.append(skarelInternalDefaults().keywidthmsgcountmin(), '\0');
  }
  timestampType_ = sendBuffer_->timestampType();
  // From here on rowKey_ must not change: the checksum covers it, and iovs_ points into it for
  // each row. So a reply that turns on dbStreamsV6SupportEnabled_ affects later flushes, not the
  // key of this one.
  const uint32_t keyCrc = XorCrc32::Compute(rowKey_.data(), rowKey_.size());
  const int64_t now = WallMillis();
  iovs_.reserve(2 * run_.batches.size());
  for (size_t i = 0; i < run_.batches.size(); ++i) {
    StringRef value;
    if (int err = EncodeRow(i, &value)) return err;
    iovs_.push_back(Vector(rowKey_));
    iovs_.push_back(Vector(value));
    CompressedRow* row = putReq_.add_compressedrows();
    row->set_compressedkeylength(rowKey_.size());
    row->set_payloadlength(rowKey_.size() + value.size());
    // Joins the two checksums without joining the bytes; the last argument is the value's offset
    // behind the key. With a key of 20 bytes and a value of 300, the payload length is 320 and the
    // value counts from offset 20.
    row->set_crc(keyCrc ^ XorCrc32::Compute(value.data(), value.size(), rowKey_.size()));
    FamilyValueIndex* family = row->add_families();
    family->set_id(familyId);
    family->set_length(value.size());

    ProducerRecordBatch& batch = run_.batches[i];
    if (timestampType_ != CreateTime) {
      batch.LeaveTimeToServer();
      continue;
    }
    // Must come after EncodeRow. A batch without a time is encoded without time deltas, and its
    // messages then read as being of the row's time, which is set here.
    if (!batch.IsTimestampSet()) batch.SetRowTime(now);
    row->set_timestamp(batch.maxTimestamp());
  }
  return 0;
}

int SkarelFlushBuffer::EncodeRow(size_t index, StringRef* stored) {
  const ProducerRecordBatch& batch = run_.batches[index];
  if (batch.bytes() >= INT32_MAX) return E2BIG;
  std::optional<RowNumber> number;
  // Batches 0, 1 and 2 of a run that starts at 40 get 40, 41 and 42. The number is part of the
  // encoded row, so a repeated put carries the same one.
  if (run_.producerId) number = {*run_.producerId, static_cast<int32_t>(run_.firstSeqNum + index)};
  Arena scratch;  // a document is several times as big as its stored form
  JsonRecord record(rowKey_, &scratch);
  WriteMessageRow(batch, producer_.config().clientId(), timestampType_, number,
                  record.getDocument());
  std::span<PerCFRowCol> parts;
  const int err = JsonCoDec::encode(&encoded_, stream_->inode(), &record, &parts);
  if (err != 0 || parts.empty()) {
    KTRACE(StreamsClient, Err,
           "Error %d during encoding row %zu out of %zu, cfRowCosl %p, numCfRowCols %zu", err,
           index, run_.batches.size(), parts.data(), parts.size());
    return err != 0 ? err : EINVAL;
  }
  *stored = parts[0].cfRowCol;
  return 0;
}

int SkarelFlushBuffer::NoTablet(int err) {
  KTRACE(StreamsClient, Err, "GetTabletEntry in SkarelFlushBuffer constructor failed: %d", err);
  return err;
}

int SkarelFlushBuffer::SendRows() {
  // PreparePut fills iovs_, and TakeReply shrinks it only while rows are left, so it is empty just
  // before the first try.
  const bool isFirstTry = iovs_.empty();
  if (int err = isFirstTry ? PreparePut() : 0) {
    KTRACE(StreamsClient, Err, "FlushWrite: PreparePut() failed with err %d, doing callback", err);
    return err;
  }
  Inode& table = stream_->inode();
  // A put that has ended either closed rows, asked for a pause or found a new way to go. In the
  // last case the next round tries again at once on this thread.
  while (!open_.empty() && pause_.count() == 0) {
    putReq_.set_schemaversion(table.schemaVersion());
    putReq_.clear_creds();  // those of the last try may have grown old
    // Leaves with rows open and returns 0, so that Work hands over to GoAway, which runs Put. The
    // answer comes back through TakeAnswer to PutEnded, the same place to which the put below
    // goes.
    if (!Crew::MayWait() || (isFirstTry && run_.isSmall())) {
      next_ = Away::kPut;
      break;
    }
    TabletRef tablet;
    if (int err = table.GetTabletEntry(rowKey_, &tablet)) return NoTablet(err);
    const int result = table.client().DBPutRPC(table, tablet->fid, &putReq_, &putResp_, iovs_);
    if (int err = PutEnded(result, *tablet)) return err;
  }
  return 0;
}

int SkarelFlushBuffer::PutEnded(int err, const TabletEntry& tablet) {
  if (err == 0) return TakeReply(tablet);
  // Follow returns 0 when the put is to be tried again, perhaps after a pause. Otherwise its own
  // error replaces the first one.
  if (Reroute::Moved(err) && (err = Follow(err, tablet)) == 0) return 0;

  // From the transport this code means a ticket that has expired.
  if (putResp_.status() == EKEYEXPIRED && run_.producerId) sendBuffer_->MarkProducerIdExpired();
  if (err == EOPNOTSUPP) {
    KTRACE(StreamsClient, Err,
           "FlushWrite: Cannot perform put operation since the bulkload attribute is set on the "
           "stream %s, tablet %s",
           PrintableName(address_.streamName).c_str(), tablet.fid.Text().c_str());
  }
  KTRACE(StreamsClient, Err, "FlushWrite: DBPutRPC failed with error %d: calling callbacks", err);
  return err;
}

int SkarelFlushBuffer::TakeReply(const TabletEntry& tablet) {
  const int rows = open_.size();
  // Checked before anything is stored: the answers are matched to rows by position alone, so with
  // a wrong count none can be used.
  if (putResp_.row_status_size() != rows || putResp_.skarelseqnum_size() != rows) {
    KTRACE(StreamsClient, Err,
           "FlushWrite: Invalid response: should have rows (%d) == acks (%d) == numseqnums (%d)",
           rows, putResp_.row_status_size(), putResp_.skarelseqnum_size());
    return EINVAL;
  }
  if (putResp_.topicmetaold()) sendBuffer_->NeedMetadataRefresh();
  if (putResp_.dbstreamsv6supportenabled()) stream_->kivClient().dbStreamsV6SupportEnabled_ = true;

  int kept = 0;
  bool hasMoved = false;
  for (int i = 0; i < rows; ++i) {
    const int status = putResp_.row_status(i);
    // Moves the rows to be sent again to the front. If rows 0 to 3 answer 0, EAGAIN, 0 and ERANGE,
    // then open_ becomes {1, 3}, and the request keeps those two rows in places 0 and 1.
    if (status == EAGAIN || status == ERANGE) {
      hasMoved |= status == ERANGE;
      putReq_.mutable_compressedrows()->SwapElements(kept, i);
      // The value is enough, since the rows share one key and the key entries are equal.
      iovs_[2 * kept + 1] = iovs_[2 * i + 1];
      open_[kept++] = open_[i];
      continue;
    }
    // Here i is a place in this request, not a batch. After the try above, place 1 stands for
    // batch 3.
    BatchResult& result = results_[open_[i]];
    result.err = FinalStatus(status);
    if (status == EKEYEXPIRED && run_.producerId) sendBuffer_->MarkProducerIdExpired();
    if (status != 0) continue;
    result.firstOffset = putResp_.skarelseqnum(i);
    if (i < putResp_.skareltimestamp_size()) result.serverTime = putResp_.skareltimestamp(i);
  }
  open_.resize(kept);
  if (kept == 0) return 0;

  iovs_.resize(2 * kept);
  putReq_.mutable_compressedrows()->DeleteSubrange(kept, rows - kept);
  if (kept < rows) reroute_.emplace(stream_->inode());  // it gets on, so the pauses start anew
  // One moved row is enough to send the whole remainder through Follow, the busy rows included.
  if (hasMoved) return Follow(ERANGE, tablet);
  const int err = reroute_->JudgeBusy();
  pause_ = reroute_->delay();
  return err;
}

int SkarelFlushBuffer::Follow(int err, const TabletEntry& tablet) {
  Op op(stream_->kivClient(), writer_);
  err = op.Wait(reroute_->Judge(op, err, tablet, rowKey_));
  pause_ = reroute_->delay();
  return err;
}

// `err` is for the rows that have no answer of their own.
void SkarelFlushBuffer::Complete(int err) {
  // Rows answered earlier keep their own results, so part of a run can succeed although the flush
  // ends with an error.
  for (const size_t row : open_) results_[row].err = err;
  encoded_.FreeMem();
  // The callbacks come before the batches are cleared, because results_ points to them. The send
  // buffer is told last, when the callbacks have been made.
  run_.batches.front().lastRecord()->DoCallbacks(results_, address_.feedIndex);
  run_.batches.clear();
  sendBuffer_->FlusherDone(run_);
}

}  // namespace kivo::fs
