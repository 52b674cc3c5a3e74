/*
 * Assembles the map entry of a spill from its stored records and compares its time ranges with the
 * windows of a read. The main record has to come before the extension, which is merged into it and
 * must carry the same fid. Both checks go through ForEachShared, which leaves out families that
 * the read or the spill lacks. The overlap check also widens the windows it is given, so the
 * spills checked before can change the answer for a later one.
 */
#include "fs/server/db/spill_map_entry.h"

#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/db/familyinfobuilder.h"
#include "fs/server/db/spill.h"

namespace kivo::fs {
namespace {

// Index 5 has its main record under key 5 and its extension under 2147483653.
constexpr uint32_t kExtension = uint32_t{1} << 31;

bool Invalid(const char* why) {
  KTRACE(DB, Err, "Invalid SpillMapEntry: %s", why);
  return false;
}

bool TakeMainRecord(const std::string& value, SpillMapEntry* e) {
  if (!e->ParseFromString(value)) return Invalid("parse failed");
  if (!e->has_fid()) return Invalid("no fid");
  for (int i = 0; i < e->families_size(); ++i) {
    if (e->families(i).has_id()) continue;
    KTRACE(DB, Err, "Invalid SpillMapEntry: no familyId, for %d FamilyEntry", i);
    return false;
  }
  // This follows the parse, which clears the message first. TakeExtension refuses an entry that is
  // still marked empty.
  e->set_isspillempty(false);
  return true;
}

bool TakeExtension(const std::string& value, uint32_t index, SpillMapEntry* e) {
  if (e->isspillempty()) return Invalid("empty spillmap entry has extension");
  if (!e->has_fid()) return Invalid("no fid");
  SpillMapEntry more;
  if (!more.ParseFromString(value)) return Invalid("parse failed for extn entry");
  if (!more.has_fid()) return Invalid("no fid in extn entry");
  // The fids are compared before the merge, which would put the extension's over the one it is
  // compared with.
  const FidMsg &theirs = more.fid(), &ours = e->fid();
  if (theirs.cid() != ours.cid() || theirs.cinum() != ours.cinum() ||
      theirs.uniq() != ours.uniq()) {
    KTRACE(DB, Err,
           "Invalid SpillMapEntries: fids mismatch smefid %u.%u.%u fid in spill entry %u.%u.%u",
           theirs.cid(), theirs.cinum(), theirs.uniq(), ours.cid(), ours.cinum(), ours.uniq());
    return false;
  }
  if (!more.has_bloom()) return Invalid("no bloom in extn entry");
  e->MergeFrom(more);
  KTRACE(DB, Debug, "merging spillMapEntry %d spillFid %u.%u.%u", index, ours.cid(), ours.cinum(),
         ours.uniq());
  return true;
}

// Calls visit(window, the spill's range) for each window whose family the read and the spill have.
template <class Windows, class Visit>
void ForEachShared(const ReadConstraint& constraint, const SpillMapEntry& sme, Windows& windows,
                   Visit visit) {
  // Each list has its own hint, because a position in one means nothing in the other.
  int spillHint = 0, readHint = 0;
  for (auto& window : windows) {
    const auto* family = Spill::FindFamilyEntry(sme, window.familyId, &spillHint);
    if (!family || !constraint.FindFamily(window.familyId, &readHint)) continue;
    DBTimeRange range;
    range.PopulateFrom(*family);
    visit(window, range);
  }
}

}  // namespace

bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e) {
  // A record with any other key gives false and no log line.
  const uint32_t key = kv.key().intkey();
  if (key == index) return TakeMainRecord(kv.value(), e);
  return key == (index | kExtension) && TakeExtension(kv.value(), index, e);
}

const FamilyConstraint* ReadConstraint::FindFamily(int id, int* hint) const {
  return FindFamilyFrom(families, id, hint, [](const auto& family) { return family.familyId; });
}

const SpillMapEntry_FamilyEntry* Spill::FindFamilyEntry(const SpillMapEntry& sme, int famId,
                                                        int* lastUsedIndex) {
  return FindFamilyFrom(sme.families(), famId, lastUsedIndex,
                        [](const auto& family) { return family.id(); });
}

bool Spill::CheckOverlapAndUpdateTimeConstraint(const ReadConstraint& constraint,
                                                const SpillMapEntry& sme,
                                                TimeConstraint* timeConstraint) {
  bool overlaps = false;
  ForEachShared(constraint, sme, timeConstraint->families_, [&](auto& window, DBTimeRange range) {
    // A window from 10 to 20 meets a spill from 15 to 30 and loses its upper end, so a spill from
    // 40 to 50 overlaps it afterwards. The walk does not stop at the first overlap, since each
    // window has to be updated.
    if (!window.timeRange.Overlaps(range)) return;
    window.timeRange.Add(INT64_MAX);
    window.overlaps = overlaps = true;
  });
  return overlaps;
}

bool Spill::CheckExpired(const ReadConstraint& constraint, const SpillMapEntry& sme,
                         const TimeConstraint& timeConstraint) {
  // If the read and the spill share no family, nothing is visited and the answer stays true. One
  // range that is not before its window makes it false for good.
  bool expired = true;
  ForEachShared(constraint, sme, timeConstraint.families_, [&](auto& window, DBTimeRange range) {
    expired &= range.Before(window.timeRange);
  });
  return expired;
}

void Spill::ComputeTimeRangeForSpillEntries(std::span<const SpillMapEntry> spillEntries,
                                            DBTimeRange* trange) {
  trange->Init();
  for (const SpillMapEntry& entry : spillEntries) {
    if (entry.isspillempty()) continue;
    for (const auto& family : entry.families()) {
      // An unset range would read as its default values and take part in the union. Ranges from 10
      // to 20 and from 15 to 40 give 10 to 40; if no family has one, the result stays as Init left
      // it.
      if (!family.has_timerange()) continue;
      trange->Union({family.timerange().mints(), family.timerange().maxts()});
    }
  }
}

}  // namespace kivo::fs
