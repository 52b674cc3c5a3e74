/*
 * Keeps delete markers sorted and tells which values they hide and which markers are redundant. A
 * binary search by cell time finds the markers of one version, a slice of the list gives those
 * that reach it, and entry times then decide. Fold uses the same test to copy the markers that
 * still matter into another list. The searches rely on descending order, which Append does not
 * check.
 */
#include "fs/common/rowfmt/merge/delete_list.h"

#include <algorithm>
#include <functional>

namespace kivo::fs {
namespace {

constexpr RowColDeleteList::DeleteType kTypes[] = {RowColDeleteList::DeleteTypeAll,
                                                   RowColDeleteList::DeleteTypeExact};

auto WithCellTime(const std::vector<RowColTime>& list, const RowColTime& time) {
  return std::ranges::equal_range(list, time.CellTS(), std::greater(), &RowColTime::CellTS);
}

}  // namespace

// In a run of equal cell times with entry times 70 and 50, a new 60 goes before the 50, while a
// second 50 is dropped.
void RowColDeleteList::Add(const RowColTime& time, DeleteType type) {
  const auto same = WithCellTime(delLists_[type], time);
  const auto place = std::ranges::find_if(same, [&](auto& it) { return time.CmpEntryTS(it) >= 0; });
  if (place == same.end() || time.CmpEntryTS(*place) > 0) delLists_[type].insert(place, time);
}

void RowColDeleteList::Clear() {
  for (auto& list : delLists_) list.clear();
}

// A marker for all versions reaches its own cell time and those below, so in a list of 200, 100,
// 90 the time 100 gets 200 and 100. An exact marker reaches just its own.
std::span<const RowColTime> RowColDeleteList::Covering(const RowColTime& time,
                                                       DeleteType type) const {
  const auto same = WithCellTime(delLists_[type], time);
  return {type == DeleteTypeAll ? delLists_[type].begin() : same.begin(), same.end()};
}

bool RowColDeleteList::Matches(const RowColTime& time) const {
  auto isNewer = [&](const RowColTime& marker) { return marker.CmpEntryTS(time) > 0; };
  return std::ranges::any_of(Covering(time, DeleteTypeAll), isNewer) ||
         std::ranges::any_of(Covering(time, DeleteTypeExact), isNewer);
}

bool RowColDeleteList::SubsumesDelete(const RowColTime& time, DeleteType type) const {
  auto subsumes = [&](const RowColTime& marker) {
    // A tie counts here, unlike in Matches: an equal marker makes this one redundant, but it
    // doesn't hide a value entered at the same time.
    return !time.HasEntryTS() || !marker.HasEntryTS() || marker.CmpEntryTS(time) >= 0;
  };
  return std::ranges::any_of(Covering(time, DeleteTypeAll), subsumes) ||
         (type == DeleteTypeExact && std::ranges::any_of(Covering(time, type), subsumes));
}

void RowColDeleteList::Fold(const RowColDeleteList* excludeList, int64_t minCellTS,
                            int64_t minEntryTS, bool supportsMultiDelAll,
                            RowColDeleteList* foldedList) const {
  // Clearing first means that foldedList must be neither this list nor excludeList.
  foldedList->Clear();
  // Markers for all versions go first, so that exact ones can be checked against those already
  // folded.
  for (DeleteType type : kTypes) {
    for (const RowColTime& marker : delLists_[type]) {
      // Cell times descend, so the rest of the list is out of bounds too.
      if (marker.CellTS() <= minCellTS) break;
      if (minEntryTS && (!marker.HasEntryTS() || marker.EntryTS() <= minEntryTS)) continue;
      if (excludeList && excludeList->SubsumesDelete(marker, type)) continue;
      if (foldedList->SubsumesDelete(marker, type)) continue;
      foldedList->Append(marker, type);
      if (type == DeleteTypeAll && !supportsMultiDelAll) break;
    }
  }
}

bool RowColDeleteList::Equals(const RowColDeleteList& other) const {
  return std::ranges::all_of(kTypes, [&](DeleteType type) {
    return std::ranges::equal(delLists_[type], other.delLists_[type], &RowColTime::Equals);
  });
}

bool RowColDeleteList::ValidateList() const {
  auto outOfOrder = [](const RowColTime& previous, const RowColTime& current) {
    const int order = current.CmpCellTS(previous);
    return order > 0 || (order == 0 && current.CmpEntryTS(previous) >= 0);
  };
  return std::ranges::all_of(delLists_, [&](auto& list) {
    return std::ranges::adjacent_find(list, outOfOrder) == list.end();
  });
}

bool RowColDeleteList::ValidateFoldedList() const {
  // Asking with DeleteTypeAll leaves out the exact list, where a marker would find itself.
  return ValidateList() && std::ranges::none_of(delLists_[DeleteTypeExact], [&](auto& exact) {
           return SubsumesDelete(exact, DeleteTypeAll);
         });
}

}  // namespace kivo::fs
