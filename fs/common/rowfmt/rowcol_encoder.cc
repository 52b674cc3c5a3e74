/*
 * Turns calls into tokens and uses a small state machine to refuse those that come out of order.
 * PutColumn opens a column, PutValue only remembers a time and the last flag, and PutToken writes
 * both with the payload. A token flagged last closes the column, and only then is another
 * PutColumn accepted.
 */
#include "fs/common/rowfmt/rowcol_encoder.h"

namespace kivo::fs {

void RowColEncoder::Init(PrinterCB printCB, void* printCBArg, int64_t baseTS, bool compressTime,
                         bool isJson, bool storeFullTs, Arena* arena) {
  Reset();
  out_ = {printCB, printCBArg};
  baseTS_ = baseTS;
  compressTime_ = compressTime;
  storeFullTs_ = storeFullTs;
  if (isJson) arena_ = arena;
}

void RowColEncoder::Init(PrinterCB printCB, void* printCBArg, bool isJson, Document* doc) {
  Init(printCB, printCBArg);
  // Set after the other Init, whose Reset drops any document.
  if (isJson) jsonDoc_ = doc;
}

void RowColEncoder::Reset() {
  state_ = kInit;
  baseTS_ = 0;
  compressTime_ = storeFullTs_ = isLastValue_ = false;
  SetArenaAndCreateJsonDoc(nullptr);
}

int RowColEncoder::BuildRowDelete(int64_t version) {
  if (state_ != kInit) return -1;
  out_.WriteSmall([&](uint8_t* out) {
    *out++ = kRowColDeleteAll | kRowColLastFlag;
    return PutNumber(out, version, 8);
  });
  // No column may follow a row delete, and PutColumn refuses this state.
  state_ = kWritingValues;
  return Written();
}

int RowColEncoder::PutColumn(const char* name, size_t len) {
  if (state_ == kWritingValues) return -1;
  // The decoder expects values until one is flagged last, so a row without deletes needs this
  // token before its first column.
  if (state_ == kInit) out_.WriteUint16Bytes(kRowColMap | kRowColLastFlag, 1);
  // Changed before the length check because the map token is out by now; a retry after too long a
  // name must not write it again.
  state_ = kWritingFields;
  if (len > UINT16_MAX) return -1;
  out_.WriteUint16Bytes(len, 2);
  out_.WriteBytes(name, len);
  state_ = kWritingValues;
  return Written();
}

int RowColEncoder::PutValue(int64_t version, bool isLast) {
  return PutValue(RowColTime(0, version, 0, 0), isLast);
}

int RowColEncoder::PutValue(const RowColTime& ts, bool isLast) {
  if (state_ != kWritingValues) return -1;
  rctime_ = ts;
  isLastValue_ = isLast;
  return 0;
}

int RowColEncoder::PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq) {
  const uint32_t fid[] = {cid, cinum, uniq};
  return PutToken(kRowColExternalFile, 0, fid, sizeof fid);
}

int RowColEncoder::PutBinary(const void* buf, size_t len) {
  if (len > UINT32_MAX) return -1;
  const uint32_t lengthSize = DocRowColHelper::GetUint32Size(len);
  // Length sizes 1, 2 and 4 halve to 0, 1 and 2, the steps from kRowColBinary8 to the wider types.
  return PutToken(static_cast<RowColValType>(kRowColBinary8 + lengthSize / 2), lengthSize, buf,
                  len);
}

// Leaves the state alone, so after a copied base-time token the first PutColumn still writes its
// map token.
int RowColEncoder::CopyEncodedBuffer(const void* encBuf, uint32_t encBufLen) {
  out_.WriteBytes(encBuf, encBufLen);
  return Written();
}

int RowColEncoder::PutToken(RowColValType type, uint32_t lengthSize, const void* payload,
                            uint32_t length) {
  if (state_ != kWritingValues) return -1;
  out_.WriteSmall([&](uint8_t* out) {
    *out++ = type | (isLastValue_ ? kRowColLastFlag : 0);
    // Deletes and external files have a lengthSize of 0, which leaves no length between time and
    // payload.
    return PutNumber(rctime_.Put(out, compressTime_, baseTS_), length, lengthSize);
  });
  out_.WriteBytes(payload, length);
  if (isLastValue_) state_ = kWritingFields;
  return Written();
}

}  // namespace kivo::fs
