// The delete markers of a binary row or of one column, gathered from all its versions.
#pragma once

#include <span>
#include <vector>

#include "fs/common/rowfmt/rowcol_time.h"

namespace kivo::fs {

// Two lists of times, each newest first: by cell time, then by when they were entered.
class RowColDeleteList {
 public:
  enum DeleteType { DeleteTypeAll, DeleteTypeExact, DeleteTypeMax };

  // Add keeps the order and takes no time twice; Append leaves both to the caller.
  void Add(const RowColTime& time, DeleteType type);
  void Append(const RowColTime& time, DeleteType type) { delLists_[type].push_back(time); }
  void Clear();

  bool IsEmpty(DeleteType type) const { return delLists_[type].empty(); }
  int NumDeletes(DeleteType type) const { return static_cast<int>(delLists_[type].size()); }
  std::span<const RowColTime> DelList(DeleteType type) const { return delLists_[type]; }

  // Whether a marker that was entered later hides the value of this time.
  bool Matches(const RowColTime& time) const;

  // Whether one more marker would change nothing.
  bool SubsumesDelete(const RowColTime& time, DeleteType type) const;

  // The markers that still matter: above both bounds (a minEntryTS of 0 is none), and not subsumed
  // by `excludeList`, which may be null, or by each other. Without `supportsMultiDelAll` only one
  // of the first kind.
  void Fold(const RowColDeleteList* excludeList, int64_t minCellTS, int64_t minEntryTS,
            bool supportsMultiDelAll, RowColDeleteList* foldedList) const;

  bool Equals(const RowColDeleteList& other) const;

  // Whether the lists are in order; and also no exact marker is subsumed by one for all versions.
  [[nodiscard]] bool ValidateList() const;
  [[nodiscard]] bool ValidateFoldedList() const;

 private:
  // The markers of a kind that are about the version of this time.
  std::span<const RowColTime> Covering(const RowColTime& time, DeleteType type) const;

  std::vector<RowColTime> delLists_[DeleteTypeMax];
};

}  // namespace kivo::fs
