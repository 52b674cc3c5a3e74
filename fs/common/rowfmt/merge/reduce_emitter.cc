/*
 * Writes a row as base time, deletes of the whole row, map marker and columns, each part only when
 * something needs it. A value waits in curValue_ until the next value or a flush shows whether it
 * is the last, because that flag is in its first byte. Name the column before its first value, and
 * flush after its last one, before the next column.
 */
#include "fs/common/rowfmt/merge/reduce_emitter.h"

namespace kivo::fs {

void ReduceEmitterV2::Init(PrinterCB cb, void* cbarg, int64_t baseTS, bool compressTime,
                           DBTimeRange* cellTSRange, RowMeta* rowMeta) {
  *this = {};
  out_ = {cb, cbarg};
  baseTS_ = baseTS;
  compressTime_ = compressTime;
  cellTSRange_ = cellTSRange;
  rowMeta_ = rowMeta;
}

void ReduceEmitterV2::EmitterAddValue(RowColValType type, const RowColTime& time,
                                      StringRef payload) {
  // A held value means that the column's name is already out, so the header is written for the
  // first value only.
  if (curValue_) {
    EmitterWriteValue(*curValue_, false);
  } else {
    EmitColumnHeader();
  }
  curValue_ = {type, time, payload};
}

void ReduceEmitterV2::EmitterFlushValues() {
  if (curValue_) EmitterWriteValue(*curValue_, true);
  curValue_.reset();
}

void ReduceEmitterV2::EmitterFlushRowDel(bool isLast) {
  const auto deletes = rowDelFoldedList_.DelList(RowColDeleteList::DeleteTypeAll);
  for (const RowColTime& time : deletes) {
    EmitBaseTS();
    // Comparing addresses finds the last element by its place, even if two deletes have equal
    // times.
    EmitterWriteValue({kRowColDeleteAll, time, {}}, isLast && &time == &deletes.back());
  }
  rowDelFoldedList_.Clear();
}

void ReduceEmitterV2::EmitBaseTS() {
  if (!compressTime_ || emittedBaseTS_) return;
  out_.WriteUint16Bytes(kRowColBaseTS, 1);
  out_.WriteInt64Bytes(baseTS_, 8);
  emittedBaseTS_ = true;
}

void ReduceEmitterV2::EmitColumnHeader() {
  if (!emittedMap_) {
    EmitBaseTS();
    EmitterFlushRowDel(false);
    out_.WriteUint16Bytes(kRowColMap | kRowColLastFlag, 1);
    emittedMap_ = true;
  }
  out_.WriteUint16Bytes(curField_.size(), 2);
  out_.WriteBytes(curField_.data(), curField_.size());
}

void ReduceEmitterV2::EmitterWriteValue(const Token& token, bool isLast) {
  // The range and the meta take in a token when it is written, so a value still held back does not
  // count yet.
  if (cellTSRange_) cellTSRange_->Add(token.time.CellTS());
  if (rowMeta_ && (token.type == kRowColDeleteAll || token.type == kRowColDeleteExact)) {
    rowMeta_->SetIsDelete();
  }
  out_.WriteSmall([&](uint8_t* out) {
    *out++ = token.type | (isLast ? kRowColLastFlag : 0);
    return token.time.Put(out, compressTime_, baseTS_);
  });
  out_.WriteBytes(token.payload.data(), token.payload.size());
}

}  // namespace kivo::fs
