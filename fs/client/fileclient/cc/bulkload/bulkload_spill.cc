/*
 * Collects sorted rows for one tablet, and keeps the spill bound to the right tablet when tablets
 * move or split. The constructor fixes the key limit, rows are appended below it, and the tablet
 * is looked up again by the first key when it may have changed. A spill that spans a new boundary
 * is copied into two, each started through the loader.
 */
#include "fs/client/fileclient/cc/bulkload/bulkload_spill.h"

#include <algorithm>

#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// The first bound above the key wins, so the bounds must ascend. With bounds g and p and the end
// t, key c gives g, g itself gives p, and q gives t. The result points into the tablet's entry, so
// the constructor keeps a copy.
StringRef getPartnMax(const TabletEntry& tablet, StringRef key) {
  if (tablet.partitionStartKeys) {
    for (const std::string& bound : *tablet.partitionStartKeys) {
      if (key < bound) return bound;
    }
  }
  return tablet.endKey;
}

BulkLoadSpill::BulkLoadSpill(BulkLoader& loader, const TabletEntry& tablet, StringRef key)
    : bulkLoader_(loader),
      spill_(loader.schemaFamilyIds_, this, true, nullptr, loader.table_->json()),
      maxAllowedKey_(loader.isIncrBulkLoad() ? getPartnMax(tablet, key) : StringRef(tablet.endKey)),
      tabletFid_(tablet.fid) {
  familyInfoBuilder_.InitWithFamilyIds(loader.schemaFamilyIds_);
  KTRACE(BulkLoadClient, Debug, "maxKey=[%s] @ key=[%s] for tablet %s during spill init.",
         PrintableKey(maxAllowedKey_).c_str(), PrintableKey(key).c_str(),
         tabletFid_.Text().c_str());
}

// A file that is still open was never offered to a tablet, so nobody minds what became of it.
BulkLoadSpill::~BulkLoadSpill() { (void)FlushFile(); }

const SchemaFamily* BulkLoadSpill::FindFamily(int id) const {
  return bulkLoader_.schema_->FindFamily(id);
}

// Does not check the key against the limit; the caller asks IsKeyInSpill first.
int BulkLoadSpill::AppendRow(const BulkLoadRow& brow) {
  spill_.StartRow(brow.key);
  for (const BulkLoadRow::FamilyInfo& family : std::span(brow.famInfos, brow.nFam)) {
    if (family.data.empty()) continue;
    if (int err = spill_.AddData(family.id, family.data)) return err;
    // Cells without a time get theirs from the server: no read may pass them over.
    const bool hasTimes = family.timeRange.mints_ <= family.timeRange.maxts_;
    familyInfoBuilder_.Get(family.id)->timeRange.Union(
        hasTimes ? family.timeRange : DBTimeRange{INT64_MIN, INT64_MAX});
  }
  spill_.FinishRow({});
  return 0;
}

// Whatever is cached may be as old as the spill's own tablet, unless it is another.
int BulkLoadSpill::LookUpAnew(TabletRef* tablet) {
  Inode& table = *bulkLoader_.table_;
  int err = bulkLoader_.FindTablet(spill_.FirstKey(), tablet);
  if (err != 0) {
    KTRACE(BulkLoadClient, Err, "Got err %d for spillfid = %s table %s", err,
           spillFid_.Text().c_str(), table.name().c_str());
    return err;
  }
  // Another tablet than the spill's is already news, so the cached entry will do. If it is the
  // same one, the entry is dropped first, or the second lookup could return it again.
  if ((*tablet)->fid != tabletFid_) return 0;
  table.InvalidateTabletEntry(**tablet);
  err = bulkLoader_.FindTablet(spill_.FirstKey(), tablet);
  if (err != 0) {
    KTRACE(BulkLoadClient, Err,
           "Failed refresh tablet for spillfile with error %s(%d) for spillfid %s", STRERROR(err),
           err, spillFid_.Text().c_str());
  }
  return err;
}

// Changes the tablet only after a successful lookup. The key limit and a file already written stay
// as they are.
int BulkLoadSpill::RefreshTablet() {
  TabletRef tablet;
  if (int err = LookUpAnew(&tablet)) return err;
  tabletFid_ = tablet->fid;
  KTRACE(BulkLoadClient, Debug, "Refreshed the tablet for spillfile for spillfid %s, tabletfid %s",
         spillFid_.Text().c_str(), tabletFid_.Text().c_str());
  return 0;
}

int BulkLoadSpill::CheckStale() {
  // Noted before the refresh overwrites it. If A refused the spill, finding B gives 0, and finding
  // A again gives ESTALE.
  const Fid refused = tabletFid_;
  if (int err = RefreshTablet()) return err;
  return tabletFid_ == refused ? ESTALE : 0;
}

// Copies the rows, and leaves this spill as it is. After an error `halves` may already hold a
// spill.
int BulkLoadSpill::SplitSpill(StringRef splitKey, SpillList* halves) const {
  SpillDataIterator rows(&spill_);
  SpillKeyFamilyDataIterator values;
  BulkLoadSpill* half = nullptr;
  for (StringRef key; rows.GetNext(&key, &values);) {
    // True at the first row, and once more at the first key not below the split. With rows b, d,
    // k, m and split key k, b and k start spills, while m joins k. If all rows lie on one side,
    // there is one spill.
    if (!half || (key >= splitKey && half->spill_.FirstKey() < splitKey)) {
      std::unique_ptr<BulkLoadSpill> next;
      if (int err = bulkLoader_.StartSpill(key, &next)) {
        KTRACE(BulkLoadClient, Err, "Failed to get the tablet entry for table %s, err %u",
               bulkLoader_.table_->name().c_str(), err);
        return err;
      }
      // Only the spill with the lowest keys inherits the mark, so it is not set twice.
      next->isFirstSpill_ = isFirstSpill_ && !half;
      // The rows are copied without their times, so each half takes the time ranges of the whole.
      // They may be wider than its rows need, but not narrower.
      next->familyInfoBuilder_ = familyInfoBuilder_;
      half = halves->emplace_back(std::move(next)).get();
    }
    half->spill_.StartRow(key);
    uint32_t id;
    for (StringRef value; values.GetNext(&id, &value);) {
      if (int err = half->spill_.AddData(static_cast<int>(id), value)) return err;
    }
    half->spill_.FinishRow({});
  }
  return 0;
}

std::string BulkLoadSpill::Describe() const {
  return "startkey=[" + PrintableKey(spill_.FirstKey()) + "], endkey=[" +
         PrintableKey(spill_.LastKey()) + "]tablet " + tabletFid_.Text() + " spillfid " +
         spillFid_.Text();
}

}  // namespace kivo::fs
