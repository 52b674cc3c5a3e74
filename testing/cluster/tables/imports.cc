// How tablets take the files of a bulk load over.
#include "testing/cluster/tables/spill_reader.h"
#include "testing/cluster/tables/store.h"
#include "testing/rows/binary_row.h"

namespace kivo::fs::standin {
namespace {

// What a request says of one file.
struct Offer {
  // The keys are references into the request, so an Offer must not outlive it.
  Fid file;
  const std::string& first;
  const std::string& last;
  int64_t blocks;
  const SpillMapEntry* entry;  // of a segment
};

bool TimesAreCovered(const SpillFile& spill) {
  for (const SpillFile::Row& row : spill.rows) {
    for (const SpillFile::Value& value : row.values) {
      const TimeRange& range =
          std::ranges::find(spill.entry.families(), value.family, &SpillMapEntry_FamilyEntry::id)
              ->timerange();
      rows::BinaryRow cells;
      if (!rows::DecodeRow(value.bytes, &cells)) return false;
      for (const rows::Column& column : cells.columns) {
        for (const rows::Token& token : column.tokens) {
          // Both ends belong to the range: with 10 to 20, cells at 10 and 20 pass and one at 21
          // fails.
          if (token.time.cell < range.mints() || token.time.cell > range.maxts()) return false;
        }
      }
    }
  }
  return true;
}

// Names the first disagreement between the file and the request, or returns an empty string when
// they agree. ReadSpill must come first, as it fills the `spill` that the later checks look at.
std::string FaultOf(const Offer& offer, std::string_view bytes, bool json, SpillFile* spill) {
  if (std::string fault = ReadSpill(bytes, offer.entry, spill); !fault.empty()) return fault;
  if (spill->rows.empty() || spill->rows.front().key != offer.first ||
      spill->rows.back().key != offer.last) {
    return "first or last key";
  }
  if (spill->blocks != offer.blocks) return "number of blocks";
  // The check decodes values as binary rows, so it is left out for documents.
  if (!json && !TimesAreCovered(*spill)) return "time range";
  if (!offer.entry) return spill->entry.fid().cid() == UINT32_MAX ? "" : "container of a bucket";
  // These three parts are cleared from a copy before the bytes are compared. The size and two of
  // the usage counts are then checked one by one against what the file holds; the bloom part is
  // not compared.
  SpillMapEntry stored = *offer.entry;
  stored.clear_usage();
  stored.clear_bloom();
  stored.clear_smesize();
  const bool agrees = stored.SerializeAsString() == spill->entry.SerializeAsString() &&
                      offer.entry->smesize() == spill->entrySize &&
                      offer.entry->usage().numrows() == std::ssize(spill->rows) &&
                      offer.entry->usage().numlogicalblocks() == offer.blocks;
  return agrees ? "" : "map entry of the request";
}

int StoreRows(Visit& visit, const SpillFile& spill) {
  for (const SpillFile::Row& row : spill.rows) {
    CompressedRow described;
    std::string blocks;
    for (const SpillFile::Value& value : row.values) {
      // The lengths are what divides `blocks` again, so both must be filled in the same order:
      // values of 5 and 7 bytes give the lengths 5 and 7 and 12 bytes of blocks.
      FamilyValueIndex* family = described.add_families();
      family->set_id(value.family);
      family->set_length(value.bytes.size());
      blocks += value.bytes;
    }
    // Rows stored before an error are not taken back here.
    if (int err = Store(visit, {row.key, &described, blocks})) return err;
  }
  return 0;
}

template <class Request, class Verdict>
int Import(Tables& tables, const Call& call, const Request& request, const Offer& offer,
           Verdict* verdict) {
  // The script may set a split key and still return 0; the request then goes on, but ends with
  // EBADFD at the check of the split key below.
  if (const auto refuse = tables.settings()->importStatus) {
    std::string splitKey;
    const int status = refuse(offer.first, offer.last, &splitKey);
    if (!splitKey.empty()) verdict->set_splitkey(splitKey);
    if (status != 0) return status;
  }
  std::string bytes;
  {
    std::lock_guard lock(tables.cluster.mutex);
    const Node* file = tables.cluster.tree.Find(offer.file);
    // A file that is gone but remembered as imported means a repeated request, which succeeds
    // without storing the rows again.
    if (!file) return tables.imported.contains(offer.file) ? 0 : ENOENT;
    if (file->attr->subtype() != (offer.entry ? FSTRegSpill : FSTRegSortedBucket)) return EINVAL;
    if (!tables.lockedSettings().discardPuts) bytes = ReadFile(*file, 0, file->attr->size());
  }
  {
    Visit visit;
    if (int err = tables.Enter(call, request.tablet(), request.creds(), kChanges, &visit))
      return err;
    if (offer.entry && !visit.schema->attr.bulkload()) return EOPNOTSUPP;
    if (!visit.tablet->Holds(offer.first)) return ERANGE;
    // If only the last key lies outside, the client is told where to split: for a tablet that ends
    // at "m" and a file from "c" to "t", the split key is "m" and the status EBADFD. A file in
    // another container than the tablet gets the same status.
    if (!visit.tablet->Holds(offer.last)) verdict->set_splitkey(visit.tablet->end);
    if (verdict->has_splitkey() || offer.file.cid != visit.tablet->fid.cid) return EBADFD;
    SpillFile spill;
    if (!visit.settings->discardPuts) {
      const std::string fault = FaultOf(offer, bytes, visit.schema->attr.json(), &spill);
      if (!fault.empty()) fprintf(stderr, "a spill file is wrong: %s\n", fault.c_str());
      if (int err = fault.empty() ? StoreRows(visit, spill) : EBADMSG) return err;
      tables.importedRows += spill.rows.size();
    }
  }
  // The file goes away only after its rows are stored, so a failed import leaves it for another
  // try. It is looked up again because the cluster's lock was released in between.
  std::lock_guard lock(tables.cluster.mutex);
  if (Node* file = tables.cluster.tree.Find(offer.file)) tables.cluster.tree.Remove(file);
  tables.imported.insert(offer.file);
  return 0;
}

// A repeated request waits for the first, and then finds its files imported.
int ImportSegments(Tables& tables, const ImportSegmentRequest& request,
                   ImportSegmentResponse& reply, Call& call) {
  std::lock_guard turn(tables.importMutex);
  if (request.segments_size() > 16) return E2BIG;
  // A bad tablet or bad credentials fail the request as a whole, before any segment is tried. The
  // Visit ends with this statement, before Import enters the same tablet for each segment.
  if (Visit visit;
      int err = tables.Enter(call, request.tablet(), request.creds(), kChanges, &visit))
    return err;
  for (const ImportSegment& segment : request.segments()) {
    const Offer offer{segment.smentry().fid(), segment.startkey(), segment.endkey(),
                      segment.numlogicalblocks(), &segment.smentry()};
    ImportSegmentStatus* verdict = reply.add_segments();
    // Each segment has its own status, and a failed one does not stop those after it.
    verdict->set_status(Import(tables, call, request, offer, verdict));
  }
  return 0;
}

int ImportBucket(Tables& tables, const ImportBucketRequest& request, ImportBucketResponse& reply,
                 Call& call) {
  std::lock_guard turn(tables.importMutex);
  // The null entry marks the offer as a bucket, and the reply itself takes the split key.
  const Offer offer{request.bucketfid(), request.startkey(), request.endkey(),
                    request.numlogicalblocks(), nullptr};
  return Import(tables, call, request, offer, &reply);
}

}  // namespace

void ServeImports(Tables* tables) {
  tables->on(kTableServers, ImportSegmentProc, ImportSegments);
  tables->on(kTableServers, ImportBucketProc, ImportBucket);
}

}  // namespace kivo::fs::standin
