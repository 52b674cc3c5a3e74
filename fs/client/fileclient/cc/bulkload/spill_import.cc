#include "fs/client/fileclient/cc/bulkload/spill_import.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/bulkload/bulkload_spill.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The file lies in another container than the tablet, or has keys beyond its end.
constexpr int kErrWrongPlace = EBADFD;

constexpr std::chrono::seconds kBusyPause{20};
constexpr int kMaxBusyPauses = 6;
constexpr int kMaxRefusals = 20;  // of one spill

bool IsRefusal(int status) {
  return status == EBUSY || status == ERANGE || status == ESTALE || status == kErrWrongPlace;
}

template <class Request>
void InitImportReq(const BulkLoadSpill& first, const Inode& table, Request* request) {
  first.GetTabletFid().Put(request->mutable_tablet());
  request->set_schemaversion(table.schemaVersion());
}

template <class Reply>
std::optional<std::string> SplitKeyOf(const Reply& reply) {
  return reply.has_splitkey() ? std::optional(reply.splitkey()) : std::nullopt;
}

// Finds the tablet of a spill that was refused with `status`.
int Rebind(BulkLoadSpill& spill, int status) {
  const int err = status == ESTALE ? spill.CheckStale() : spill.RefreshTablet();
  if (err == 0) return 0;
  const std::string file = spill.spillFid().Text(), tablet = spill.GetTabletFid().Text();
  if (status == EBUSY) {
    KTRACE(BulkLoadClient, Err, "RefreshTablet ret error%d spill %s, tab %s", err, file.c_str(),
           tablet.c_str());
  } else if (status == kErrWrongPlace) {
    KTRACE(BulkLoadClient, Err, "RefreshTablet ret error%d spill%s, tab%s", err, file.c_str(),
           tablet.c_str());
  } else {
    KTRACE(BulkLoadClient, Err, "Refresh/Check tablet ret error%d spill%s, tab%sstatus%d", err,
           file.c_str(), tablet.c_str(), status);
  }
  return err;
}

}  // namespace

int SpillImport::ImportSpillsFromList(SpillList spills) {
  while (!spills.empty()) {
    if (int err = loader_.GetSavedError()) return err;
    SpillList sent;
    do {
      sent.push_back(std::move(spills.front()));
      spills.pop_front();
    } while (!loader_.isIncrBulkLoad() && !spills.empty() &&
             spills.front()->GetTabletFid() == sent.front()->GetTabletFid());

    std::vector<Verdict> verdicts;
    if (int err = SendImportRequest(sent, &verdicts)) return err;
    SpillList retry;
    for (size_t i = 0; i < sent.size(); ++i) {
      if (int err = Follow(verdicts[i], std::move(sent[i]), &retry)) return err;
    }

    int refusals = 0;
    for (; !retry.empty(); retry.pop_back()) {
      refusals = std::max(refusals, retry.back()->refusals);
      spills.push_front(std::move(retry.back()));
    }
    // The first refusal only tells that a tablet has changed; more, that it is still changing.
    if (refusals > 1) SleepFor(std::chrono::milliseconds(100 * (refusals - 1)), &loader_.failed_);
  }
  return 0;
}

int SpillImport::SendImportRequest(const SpillList& spills, std::vector<Verdict>* verdicts) {
  for (const auto& spill : spills) {
    KTRACE(BulkLoadClient, Debug, "Sending import req for spill tablet %s",
           spill->Describe().c_str());
    if (int err = spill->FlushFile()) {
      KTRACE(BulkLoadClient, Err,
             "Failed to flush spill file for table %s, with error %s(%d), spillfid, %s",
             loader_.table_->name().c_str(), STRERROR(err), err, spill->spillFid().Text().c_str());
      return err;
    }
    loader_.totalImportDataSize_ += spill->Size();
  }
  const uint64_t start = NowMillis();
  const int err = loader_.isIncrBulkLoad() ? SendBucket(*spills.front(), verdicts)
                                           : SendSegments(spills, verdicts);
  const uint64_t millis = NowMillis() - start;
  loader_.totalImportRpcTimeMillis_ += millis;
  ++loader_.numImportRpcs_;
  loader_.numImportSpills_ += spills.size();
  if (millis > 60'000) {
    KTRACE(BulkLoadClient, Debug,
           "Import segment/bucket req took longer time to complete, tablet %s,  took %lu (ms), "
           "numelem in req %zu, err %u",
           spills.front()->Describe().c_str(), millis, spills.size(), err);
  }
  return err;
}

int SpillImport::SendSegments(const SpillList& spills, std::vector<Verdict>* verdicts) {
  ImportSegmentRequest request;
  ImportSegmentResponse reply;
  InitImportReq(*spills.front(), *loader_.table_, &request);
  for (const auto& spill : spills) spill->AddSpillImportInfo(request.add_segments());
  const Fid& tablet = spills.front()->GetTabletFid();
  int err = std::abs(loader_.client_->SendSegmentImportRequest(tablet, &request, &reply));
  if (err == ESTALE) {
    verdicts->assign(spills.size(), {ESTALE});
    return 0;
  }
  if (err == 0 && (!reply.has_status() || reply.segments_size() != request.segments_size()))
    err = EPROTO;
  if (err != 0) {
    KTRACE(BulkLoadClient, Err, "import segment req for table %s, failed error %s(%d) to tablet %s",
           loader_.table_->name().c_str(), STRERROR(err), err, tablet.Text().c_str());
    return err;
  }
  for (const auto& segment : reply.segments())
    verdicts->push_back({segment.status(), SplitKeyOf(segment)});
  return 0;
}

int SpillImport::SendBucket(const BulkLoadSpill& spill, std::vector<Verdict>* verdicts) {
  ImportBucketRequest request;
  ImportBucketResponse reply;
  InitImportReq(spill, *loader_.table_, &request);
  spill.AddBucketImportInfo(&request);
  int err =
      std::abs(loader_.client_->SendBucketImportRequest(spill.GetTabletFid(), &request, &reply));
  if (err == 0 && !reply.has_status()) err = EPROTO;
  if (err != 0 && !IsRefusal(err)) {
    KTRACE(BulkLoadClient, Err,
           "import bucket req for table %s, failed error %s(%d) to tablet %s spill %s",
           loader_.table_->name().c_str(), STRERROR(err), err, spill.GetTabletFid().Text().c_str(),
           spill.spillFid().Text().c_str());
    return err;
  }
  if (reply.status() != 0 && reply.status() != err) {
    KTRACE(BulkLoadClient, Err, "Mismatched error codes err=%d resp=%d %s", err, reply.status(),
           spill.spillFid().Text().c_str());
  }
  verdicts->push_back({err != 0 ? err : reply.status(), SplitKeyOf(reply)});
  return 0;
}

int SpillImport::Follow(const Verdict& verdict, std::unique_ptr<BulkLoadSpill> spill,
                        SpillList* retry) {
  const int status = verdict.status;
  if (status == 0) {
    KTRACE(BulkLoadClient, Debug,
           "Successfully completed import segment/bucket for spill tablet %s",
           spill->Describe().c_str());
    numSpillEbusyAttempts_ = 0;
    return 0;
  }
  if (status == EBUSY && numSpillEbusyAttempts_ < kMaxBusyPauses) {
    KTRACE(BulkLoadClient, Warn,
           "Received EBUSY err for table %s, spill %s, tab %s, Sleeping for %ld secs",
           loader_.table_->name().c_str(), spill->spillFid().Text().c_str(),
           spill->GetTabletFid().Text().c_str(), kBusyPause.count());
    ++numSpillEbusyAttempts_;
    SleepFor(kBusyPause, &loader_.failed_);
  } else if (!IsRefusal(status) || ++spill->refusals > kMaxRefusals) {
    KTRACE(BulkLoadClient, Err, "Import segment/bucket failed, %s, err %u",
           spill->Describe().c_str(), status);
    return status;
  } else {
    KTRACE(BulkLoadClient, Debug, "Retrying the spill after %s,tablet %s, status %u",
           status == EBUSY ? "rewriting bucket file" : "refreshing tablet",
           spill->Describe().c_str(), status);
    if (int err = Rebind(*spill, status)) return err;
    if (status == kErrWrongPlace && verdict.splitKey)
      return Split(*spill, *verdict.splitKey, retry);
    if (status == EBUSY || status == kErrWrongPlace) {
      if (int err = spill->ReWriteToFile()) return err;
    }
    if (status == EBUSY) numSpillEbusyAttempts_ = 0;
  }
  ++loader_.numRetries_;
  retry->push_back(std::move(spill));
  return 0;
}

int SpillImport::Split(const BulkLoadSpill& spill, StringRef key, SpillList* retry) {
  KTRACE(BulkLoadClient, Debug,
         "Retrying the spill after refreshing @ splitKey=[%s] tablet %s spillfid %s",
         PrintableKey(key).c_str(), spill.GetTabletFid().Text().c_str(),
         spill.spillFid().Text().c_str());
  SpillList halves;
  if (int err = spill.SplitSpill(key, &halves)) return err;
  for (auto& half : halves) {
    if (halves.size() == 1) half->refusals = spill.refusals;  // nothing was gained
    if (int err = half->WriteToFile()) {
      KTRACE(BulkLoadClient, Err, "Failed to write to fill for spill %s, tablet fid %s error %u",
             half->spillFid().Text().c_str(), half->GetTabletFid().Text().c_str(), err);
      return err;
    }
    retry->push_back(std::move(half));
  }
  return 0;
}

}  // namespace kivo::fs
