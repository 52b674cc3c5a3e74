// One change of one row, as the write path sees it. Each front end has its own kind.
//
// The life of a put that Inode::PutRow has taken:
//   1. It waits in a buffer. Nobody changes it, and its key stays where it is until step 2.
//   2. A thread of the write queue encodes it (ParseRow) and sends it.
//   3. That thread completes it with the one status of all the buffer's puts: `callBack` for an
//      asynchronous or buffered put, `gatewayCallback` for a pre-encoded one. After an error the
//      row may or may not be stored.
//   4. The buffer deletes it if `shouldBeFreedDuringFlush`. Else it is its owner's again from the
//      start of its callback, and the buffer does not touch it any more.
#pragma once

#include <sys/uio.h>

#include <cerrno>
#include <cstdint>

#include "fs/common/callback.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ApiCommonKeyValue;
class AppendRequest;
class AppendResponse;
class BraskPutResponse;
class BulkLoadRow;
class CheckAndPutRequest;
class CompressedRow;
class RowColEncoder;
class RowConstraint;

// A row that its producer has encoded already. All that it points to stays the producer's, and
// stays as it is until the row is completed.
struct ARow {
  CompressedRow* crow = nullptr;  // a checksum of 0 is computed
  iovec* putVec = nullptr;        // the key, whole in the first vector, and the families' bytes
  int numPutVec = 0;
  uint64_t streamId = 0;      // by which it can be flushed
  CallbackFunc cb = nullptr;  // may be null
  void* cbarg = nullptr;
};

// Whether the lengths of the row agree with each other and with its vectors, and it is not empty.
bool IsWellFormed(const ARow& row);

// A buffer of fixed size that a row is encoded into.
struct TempBuf {
  char* buffer = nullptr;
  uint64_t len = 0;
  uint64_t off = 0;       // bytes written
  bool overflow = false;  // some did not fit, and were dropped
};

class ApiCommonPut {
 public:
  explicit ApiCommonPut(bool isPrivilegedOp = false, bool skarelCompactionOp = false)
      : isPrivilegedOp_(isPrivilegedOp), skarelCompactionOp_(skarelCompactionOp) {}
  virtual ~ApiCommonPut() = default;

  // ---- What it is

  virtual StringRef getKey() = 0;
  virtual StringRef getTableUuid() { return {}; }
  // Null for a put of cells.
  virtual ARow* getARow() { return nullptr; }

  // A code of the front end's, of which the following counts here.
  virtual char getType() = 0;
  bool isAsyncRequest() { return IsOfType(1 << 1 | 1 << 18 | 1 << 24 | 1 << 28); }
  bool isBufferedRequest() { return IsOfType(1 << 2 | 1 << 19 | 1 << 25 | 1 << 29); }
  bool isSyncRequest() { return !isAsyncRequest() && !isBufferedRequest(); }
  bool isRowDelete() { return IsOfType(1 << 17 | 1 << 18 | 1 << 19); }
  // A put without cells is worth sending only if it deletes something.
  bool hasNothingToSend() { return getNumCells() == 0 && !(getType() & 0x10); }

  virtual int getNumCells() = 0;
  virtual int getNumFamilies() = 0;
  virtual int getRowSize() = 0;  // bytes of key, families and cells

  virtual int64_t getTimeStamp() { return INT64_MAX; }  // counts for the delete of a whole row
  virtual void setTimeStamp(int64_t /*timestamp*/) {}

  bool isPrivilegedOp() const { return isPrivilegedOp_; }
  bool skarelCompactionOp() const { return skarelCompactionOp_; }
  void setNeedResult(bool need) { needResult = need; }

  bool needResult = false;  // an append is to bring the new values back
  bool isPrivilegedOp_;
  bool skarelCompactionOp_;  // need not wait for earlier rows of its feed

  // ---- Encoding

  // Writes the families through the encoder and describes them in `crow`, or for a bulk load in
  // `brow`. *counter grows with each byte that the encoder gives out; it stood at `start` before.
  [[nodiscard]] virtual int encodeRow(CompressedRow* crow, BulkLoadRow* brow,
                                      RowColEncoder* rowEncoder, uint64_t start, uint64_t* counter,
                                      bool isJson) = 0;
  // The same for a check-and-put.
  [[nodiscard]] virtual int encodeRow(RowColEncoder* /*rowEncoder*/, TempBuf* /*tempBuf*/,
                                      CheckAndPutRequest* /*cnpReq*/, bool /*isJson*/) {
    return EINVAL;
  }

  // ---- Completion

  // Neighbours of one class in a buffer are linked with setNext, the last with null; then the first
  // is called, and passes the status on to the others.
  virtual void setNext(ApiCommonPut* /*next*/) {}
  virtual void callBack(int /*status*/) {}
  virtual void gatewayCallback(int status);           // calls the ARow's, if it has one
  virtual void setSchemaVn(uint64_t /*schemaVn*/) {}  // the table's, before callBack
  virtual bool shouldBeFreedDuringFlush() = 0;

  // For a front end whose object must be kept from going away. It is acquired before the put is
  // handed over, and released when a synchronous put is encoded, or any other is completed.
  virtual void acquireGlobalReference() {}
  virtual void releaseInternalReference() {}
  virtual void releaseAsyncBufferedInternalReference() {
    if (!isSyncRequest()) releaseInternalReference();
  }

  // ---- Appends and conditional changes, which pass through no buffer

  // The cells to append to, and their bytes.
  [[nodiscard]] virtual int readKeyValues(RowConstraint* /*rc*/, AppendRequest* /*appendReq*/,
                                          bool /*isJson*/) {
    return EINVAL;
  }
  virtual void processResponse(AppendResponse* /*appendResp*/) {}
  virtual ApiCommonKeyValue* getKeyValue(int /*index*/) { return nullptr; }
  virtual void releaseKeyValue(ApiCommonKeyValue* /*kv*/) {}
  virtual void releaseAllKeyValues() {}
  // Whether the change was carried out.
  virtual void setStatus(int /*status*/) {}
  virtual bool getStatus() { return true; }

  // ---- Rows of the object store's index

  virtual void AddBraskActionToCompressedRow(CompressedRow* /*crow*/, StringRef /*key*/) {}
  virtual void AddMinSnapIdToCompressedRow(CompressedRow* /*crow*/, StringRef /*key*/) {}
  virtual bool IsBraskPut() { return false; }
  virtual bool IsBraskRequest() { return false; }
  virtual void PopulateBraskCheckRowParams() {}
  // Such a put is given the server's answer before its callBack, an empty one if there was none.
  virtual bool IsBraskGenerateVersionId() { return false; }
  virtual void ProcessBraskPutResponse(const BraskPutResponse& /*resp*/, uint64_t /*schemaVn*/) {}

 private:
  bool IsOfType(uint32_t codes) {
    const auto type = static_cast<uint8_t>(getType());
    return type < 32 && (codes >> type & 1);
  }
};

// What the put's row is taken to need in a request. It may turn out to need more.
inline int64_t RowSizeEstimate(ApiCommonPut& put) {
  return int64_t{7} * put.getNumCells() + put.getNumFamilies() + put.getRowSize();
}

// Encodes a put but for its key, as encodeRow does; the delete of a whole row has no bytes. The
// second then releases the reference of a synchronous put, whatever the result.
[[nodiscard]] int ParseRowNoReleaseRef(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* brow,
                                       RowColEncoder* rowEncoder, uint64_t start, uint64_t* counter,
                                       bool isJson);
[[nodiscard]] int ParseRow(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* brow,
                           RowColEncoder* rowEncoder, uint64_t start, uint64_t* counter,
                           bool isJson);

// The put of a row that is encoded already. The buffer that takes it deletes it.
class EncodedPut final : public ApiCommonPut {
 public:
  explicit EncodedPut(const ARow& row) : row_(row) {}

  StringRef getKey() override;  // of a row that IsWellFormed
  ARow* getARow() override { return &row_; }
  char getType() override { return 0; }
  int getNumCells() override { return 0; }
  int getNumFamilies() override { return 0; }
  int getRowSize() override;
  using ApiCommonPut::encodeRow;
  int encodeRow(CompressedRow*, BulkLoadRow*, RowColEncoder*, uint64_t, uint64_t*, bool) override {
    return EINVAL;
  }
  bool shouldBeFreedDuringFlush() override { return true; }

 private:
  ARow row_;
};

}  // namespace kivo::fs
