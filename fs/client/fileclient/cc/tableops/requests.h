// Reads and changes of rows, as the operations of this folder see them. Each front end implements
// them over its own objects; ApiCommonPut is in putbuffer/put.h, ApiCommonUserInfo in user.h.
//
// An operation borrows a request for the length of its call, and calls it only on the caller's
// thread. What a getter lends goes back to the matching `release` as soon as it is copied, null
// included.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <string>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/parsed_row.h"

namespace kivo::fs {

class Arena;
class CompressedRow;
class FilterMsg;
class GetResponse_Row;
class IncrementRequest;
class IncrementResponse;
class RowConstraint;
class UpdateAndGetResponse;
struct ScannedRow;

// Which families, columns, versions and times a read wants.
class ApiCommonRowConstraint {
 public:
  virtual ~ApiCommonRowConstraint() = default;
  virtual void encodeRowConstraintMsg(RowConstraint* rowConstraint, bool isJson, bool isSkarel) = 0;

  bool setMaxVersions = false;  // the number of versions is sent
};

// One cell of a put.
class ApiCommonKeyValue {
 public:
  virtual ~ApiCommonKeyValue() = default;
  virtual void updateValue(const std::string& newValue) = 0;
};

// What gets and scans have in common. Both getters may give null.
class ApiCommonRead {
 public:
  virtual ~ApiCommonRead() = default;

  virtual ApiCommonRowConstraint* getRowConstraint() = 0;
  virtual void releaseRowConstraint(ApiCommonRowConstraint* /*constraint*/) {}
  virtual const FilterMsg* getFilterMsg() = 0;
  virtual void releaseFilterMsg(const FilterMsg* /*filter*/) {}
};

class ApiCommonGet : public ApiCommonRead {
 public:
  virtual StringRef getKey() = 0;
  virtual void releaseKey() {}

  // The row's families lie in *iov from its `offset` on, which is checked. A row that does not
  // exist has none. `arena` is the caller's of the operation, or null.
  [[nodiscard]] virtual int setResult(const iovec* iov, const GetResponse_Row& grow, bool isJson,
                                      uint64_t schemaVn, Arena* arena) = 0;

  // The chain of arenas that holds the bytes of all rows of a call. The first get receives it.
  virtual void setAllocator(Arena* allocator) = 0;
  virtual Arena* getAllocator() = 0;
};

class ApiCommonScan : public ApiCommonRead {
 public:
  // An empty key is the table's start or end.
  virtual StringRef getStartKey() = 0;
  virtual StringRef getStopKey() = 0;
  virtual void releaseStartKey() {}
  virtual void releaseStopKey() {}

  virtual bool getShouldFlush() = 0;  // this client's buffered puts are stored first
  virtual bool getShouldDecompress() = 0;
};

// Takes one row.
class ApiCommonResult {
 public:
  ApiCommonResult() { decoder.Init(&RowColToParsedRow); }
  virtual ~ApiCommonResult() = default;

  // The row's bytes last until the scanner's next batch. `prow` is scratch.
  [[nodiscard]] virtual int parseScannedRow(const ScannedRow& srow, ParsedRow& prow,
                                            bool isJson) = 0;
  // From the key and the families that `crow` describes.
  [[nodiscard]] virtual int extractResult(const char* startRow, const CompressedRow* crow) = 0;

  RowColDecoder decoder;  // fills a ParsedRow
};

class ApiCommonIncrement {
 public:
  virtual ~ApiCommonIncrement() = default;

  virtual StringRef getKey() = 0;
  virtual void releaseKey() {}
  virtual int getNumColumns() = 0;
  // The counters, and in the same order their amounts.
  virtual void encodeRowConstraintMsg(RowConstraint* rowConstraint, bool isJson, bool isSkarel) = 0;
  virtual void encodeIncDeltas(IncrementRequest* req) = 0;
  // Only after a call that succeeded. The reply has one cell for each amount.
  [[nodiscard]] virtual int processResponse(IncrementResponse* incrResp) = 0;
};

// Learns how the conditional update of a document ended.
class ApiCommonUpdateAndGet {
 public:
  virtual ~ApiCommonUpdateAndGet() = default;

  // After each try, with that try's error. Its own error counts only where the try had none.
  [[nodiscard]] virtual int processResponse(UpdateAndGetResponse* uagResp, int inErr) = 0;
  // With false after the last try, if the condition did not hold.
  virtual void setConditionSuccess(bool condState) = 0;
  // Once, last, with the operation's result.
  virtual void setStatus(int status) = 0;

  virtual void setUpdateStatus(int status) = 0;
  virtual void setConditionStatus(int condState) = 0;
};

}  // namespace kivo::fs
