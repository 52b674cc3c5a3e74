// The get of the C interface and of JSON tables. It borrows its key and all names.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/filter/filter_parser.h"
#include "fs/client/fileclient/cc/tablerows/result.h"

namespace kivo::fs {

// Replaces *filtSer by the filter of that text, which may go afterwards. EINVAL, and no filter, for
// null and for what is no expression.
[[nodiscard]] int ParseFilterText(const char* text, uint32_t length,
                                  std::unique_ptr<FilterSerializer>* filtSer);

class KivoCGet final : public ApiCommonGet {
 public:
  explicit KivoCGet(StringRef row = {}) : rowKey(row) { rc.setNumVersions(1); }

  void setRow(StringRef row) { rowKey = row; }
  void addColumn(StringRef family, StringRef qualifier = {}) { rc.addColumn(family, qualifier); }
  [[nodiscard]] int setFilter(const char* text, uint32_t length) {
    return ParseFilterText(text, length, &filtSer);
  }
  KivoCResult* getResult() const { return result.get(); }

  StringRef getKey() override { return rowKey; }
  KivoCRowConstraint* getRowConstraint() override { return &rc; }
  const FilterMsg* getFilterMsg() override { return filtSer ? filtSer->getFilterMsg() : nullptr; }
  // Makes a new result: a JSON one only for a caller who has given an arena.
  int setResult(const iovec* iov, const GetResponse_Row& grow, bool isJson, uint64_t schemaVn,
                Arena* userArena) override;
  void setAllocator(Arena* allocator) override { arena = allocator; }
  Arena* getAllocator() override { return arena; }

  StringRef rowKey;
  StringRef tableName;
  StringRef nsName;
  KivoCRowConstraint rc;
  std::unique_ptr<FilterSerializer> filtSer;

  // Both for the owner to take. The cells of all results of a call point into the arenas of its
  // first get, which it never frees:  result->Hold(ShareArenas(std::exchange(first.arena,
  // nullptr)))
  std::unique_ptr<KivoCResult> result;
  Arena* arena = nullptr;
};

}  // namespace kivo::fs
