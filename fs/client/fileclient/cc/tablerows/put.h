// The mutations of the C interface and of JSON tables. They borrow all the bytes they are given,
// and may be filled further and sent again once they have ended.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/tablerows/cells.h"
#include "fs/client/fileclient/cc/tablerows/result.h"
#include "fs/common/rowfmt/time_and_uniq.h"

namespace kivo::fs {

class BraskPutInfo;  // index_put.h

class KivoCMutation {
 public:
  KivoCMutation(char typeCode, StringRef row) : key(row), type(typeCode) {}
  virtual ~KivoCMutation() = default;

  virtual void setRow(StringRef row) { key = row; }
  // These mean nothing to an increment.
  virtual void setGenerateVersionId(bool /*generate*/) {}
  virtual void setMinSnapId(uint64_t /*snapId*/) {}
  virtual void setNeedResult(bool /*need*/) {}

  StringRef tableName;
  StringRef nsName;
  StringRef key;
  char type;
  KivoCRowConstraint rc;  // its cells
  // Of an append, an increment, or a put for which the server made a version id. For the owner to
  // take: each reply makes a new one.
  std::unique_ptr<KivoCResult> result;

 protected:
  KivoCResult& NewResult(uint64_t schemaVn = 0);
};

// A put, a delete or an append. A row that is encoded already is an EncodedPut.
class KivoCPut : public KivoCMutation, public ApiCommonPut {
 public:
  using putOrDeleteCB = void (*)(int status, void* cbParam);

  KivoCPut(char typeCode, StringRef row, bool json = false, bool isPrivilegedOp = false,
           bool skarelCompactionOp = false, TimeAndUniq userTs = {});
  ~KivoCPut() override;

  // ---- Filling

  // Makes it a mutation of the object store's index, before any cell is added.
  void MakeBraskRequest();

  // EINVAL, and nothing is added, for a value that the index's column can't have.
  [[nodiscard]] int addCell(StringRef family, StringRef qualifier, StringRef value, int64_t ts,
                            bool deleteColumn = false);
  [[nodiscard]] int addCell(const KivoCCell& cell) {
    return addCell(cell.family, cell.qualifier, cell.value, cell.ts);
  }
  // A family's encoded part of a document.
  void addFamily(int id, StringRef encoded);

  void setRow(StringRef row) override;
  void setGenerateVersionId(bool generate) override;  // ignored but by the index's mutations
  void setMinSnapId(uint64_t snapId) override { minSnapId = snapId; }
  void setNeedResult(bool need) override { needResult = need; }
  void setCallBackMethod(putOrDeleteCB cb) { pelqCb = cb; }
  void setCallBackParam(void* param) { cbParam = param; }

  // False for what would fail in the encoder, and with it all puts of its buffer: a qualifier above
  // 65,535 bytes, or the delete of a family beside another cell of it. To be asked before a send.
  bool CanBeEncoded() const;

  // ---- As an ApiCommonPut

  StringRef getKey() override { return key; }
  char getType() override { return type; }
  int getNumCells() override;
  int getNumFamilies() override { return static_cast<int>(rc.columnFamilies.size()); }
  int getRowSize() override;
  int64_t getTimeStamp() override { return timestamp; }
  void setTimeStamp(int64_t ts) override { timestamp = ts; }

  int encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* rowEncoder, uint64_t start,
                uint64_t* counter, bool isJson) override;
  int encodeRow(RowColEncoder* rowEncoder, TempBuf* tempBuf, CheckAndPutRequest* cnpReq,
                bool isJson) override;

  void setNext(ApiCommonPut* put) override { next = static_cast<KivoCPut*>(put); }
  void callBack(int status) override;  // calls `pelqCb` of each in the chain, which may destroy it
  void setSchemaVn(uint64_t version) override { schemaVn = version; }
  bool shouldBeFreedDuringFlush() override { return false; }

  int readKeyValues(RowConstraint* constraint, AppendRequest* appendReq, bool isJson) override;
  void processResponse(AppendResponse* appendResp) override;
  ApiCommonKeyValue* getKeyValue(int index) override;
  void setStatus(int status) override { putExecuted = status != 0; }
  bool getStatus() override { return putExecuted; }

  void AddBraskActionToCompressedRow(CompressedRow* crow, StringRef rowKey) override;
  void AddMinSnapIdToCompressedRow(CompressedRow* crow, StringRef rowKey) override;
  bool IsBraskRequest() override { return braskPutInfo != nullptr; }
  bool IsBraskPut() override;
  bool IsBraskGenerateVersionId() override;
  void PopulateBraskCheckRowParams() override;
  void ProcessBraskPutResponse(const BraskPutResponse& resp, uint64_t version) override;

  int64_t timestamp = KivoCKeyValue::kLatest;  // up to which the delete of the row goes
  KivoCPut* next = nullptr;                    // in a chain that ends together
  putOrDeleteCB pelqCb = nullptr;
  void* cbParam = nullptr;
  bool putExecuted = false;
  const bool isJson;
  const TimeAndUniq userTimestamp;  // of a document, if it is not to be the server's
  std::unique_ptr<BraskPutInfo> braskPutInfo;
  uint64_t minSnapId = 0;
  uint64_t schemaVn = 0;  // the table's, when it was last completed

 private:
  template <class Note>
  int EncodeFamilies(RowColEncoder* encoder, uint64_t start, const uint64_t* counter, Note note);
};

class KivoCIncrement final : public KivoCMutation, public ApiCommonIncrement {
 public:
  explicit KivoCIncrement(StringRef row) : KivoCMutation(TYPE_PUT_ROW, row) {}

  void addCell(const KivoCCell& cell, int64_t amount);

  StringRef getKey() override { return key; }
  int getNumColumns() override { return static_cast<int>(rc.getCellCount()); }
  void encodeRowConstraintMsg(RowConstraint* rowConstraint, bool isJson, bool isSkarel) override;
  void encodeIncDeltas(IncrementRequest* req) override;
  // A counter that failed gives both its error and a result.
  int processResponse(IncrementResponse* incrResp) override;
};

// The outcome of the conditional update of a document.
class KivoCUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  int processResponse(UpdateAndGetResponse* uagResp, int inErr) override;
  void setConditionSuccess(bool held) override { condStatus_ = held ? 0 : EINVAL; }
  void setStatus(int status) override { updateStatus_ = status; }
  void setUpdateStatus(int status) override { updateStatus_ = status; }
  void setConditionStatus(int status) override { condStatus_ = status; }

  int getUpdateStatus() const { return updateStatus_; }
  int getConditionStatus() const { return condStatus_; }  // 0: it held

 private:
  int updateStatus_ = 0;
  int condStatus_ = 0;
};

}  // namespace kivo::fs
