// Writes the cells of one column family of a row, or a JSON document.
#pragma once

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/rowcol_time.h"

namespace kivo::fs {

class Arena;
class Document;
class RowIndexInfo;
struct SerFamInfo;

// A binary row is either BuildRowDelete alone, or for each column PutColumn and then for each of
// its versions PutValue and one of PutDelete, PutDeleteExact, PutExtFile and PutBinary. These
// return 0, or -1 when called out of order or with too long a name or value, and when a
// WriteContext is full. Nothing is allocated or kept: every token goes to the printer at once.
class RowColEncoder {
 public:
  // A row with compressed times needs a base-time token first; see CopyEncodedBuffer.
  void Init(PrinterCB printCB, void* printCBArg, int64_t baseTS = 0, bool compressTime = false,
            bool isJson = false, bool storeFullTs = false, Arena* arena = nullptr);
  void Init(PrinterCB printCB, void* printCBArg, bool isJson, Document* doc);

  // Starts the next row, for the same printer, with plain times and no document.
  void Reset();

  [[nodiscard]] int BuildRowDelete(int64_t version);
  [[nodiscard]] int PutColumn(const char* name, size_t len);

  // Names the time of the next token, and whether that ends the column.
  [[nodiscard]] int PutValue(int64_t version, bool isLast);
  [[nodiscard]] int PutValue(const RowColTime& ts, bool isLast);

  [[nodiscard]] int PutDelete() { return PutToken(kRowColDeleteAll); }
  [[nodiscard]] int PutDeleteExact() { return PutToken(kRowColDeleteExact); }
  [[nodiscard]] int PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq);
  [[nodiscard]] int PutBinary(const void* buf, size_t len);

  // Passes on bytes that are encoded already, in any state.
  [[nodiscard]] int CopyEncodedBuffer(const void* encBuf, uint32_t encBufLen);

  // JSON. The document stays the caller's. Sizes and results are those of
  // Document::GetRowColSerializedSize and RowColSerialize; without a document, 0 and EINVAL.
  void SetJsonDoc(Document* inDoc) { jsonDoc_ = inDoc; }
  void SetArenaAndCreateJsonDoc(Arena* arena) {
    arena_ = arena;
    jsonDoc_ = nullptr;
  }
  Arena* GetArena() const { return arena_; }
  Document* GetJsonDoc() const { return jsonDoc_; }
  int JsonDocGetSerializedSize();
  [[nodiscard]] int SerializeJsonDoc(RowIndexInfo* rowIdxInfo = nullptr);
  [[nodiscard]] int SerializeJsonDoc(SerFamInfo** serCFInfo, uint32_t numCF);

 private:
  enum State { kInit, kWritingFields, kWritingValues };

  int PutToken(RowColValType type, uint32_t lengthSize = 0, const void* payload = nullptr,
               uint32_t length = 0);
  int Written() const { return out_.overflowed() ? -1 : 0; }

  ByteWriter out_;
  Arena* arena_ = nullptr;
  Document* jsonDoc_ = nullptr;
  State state_ = kInit;
  RowColTime rctime_;
  int64_t baseTS_ = 0;
  bool compressTime_ = false;
  bool storeFullTs_ = false;
  bool isLastValue_ = false;
};

}  // namespace kivo::fs
