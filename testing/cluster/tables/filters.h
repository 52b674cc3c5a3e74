// The filters that the stand-in can judge. All of them take or leave a row as a whole: prefix, row
// key, value of one column, field of a document, page, and lists of these. It refuses the others;
// it never ignores one.
#pragma once

#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {

class RowJudge {
 public:
  // 22 for a filter that is unknown or damaged. A message without an id lets everything pass.
  [[nodiscard]] int Parse(const Visit& visit, const FilterMsg& message);

  // `row` is null when there is none.
  bool Passes(std::string_view key, const StoredRow* row) const {
    return !test_ || test_(key, row);
  }

  // A page filter counts the rows that are returned, and has the client carry the count.
  void Count() { page_.set_rowsaccepted(page_.rowsaccepted() + 1); }
  bool full() const { return page_.has_pagesize() && page_.rowsaccepted() >= page_.pagesize(); }
  void TellState(ScanResponse* reply) const;

 private:
  std::function<bool(std::string_view key, const StoredRow* row)> test_;
  PageFilterProto page_;
};

}  // namespace kivo::fs::standin
