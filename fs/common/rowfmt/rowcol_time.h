// The tokens of a binary row, and their times. docs/rows.md shows the layout.
#pragma once

#include <cstdint>

namespace kivo::fs {

enum RowColValType : uint8_t {
  kRowColDeleteAll = 1,     // every version up to this time
  kRowColMap = 4,           // columns follow
  kRowColExternalFile = 8,  // the id of the file that holds the value
  kRowColBinary8 = 16,      // a value, after a length of that many bits
  kRowColBinary16 = 17,
  kRowColBinary32 = 18,
  kRowColDeleteExact = 20,  // the version of this time
  kRowColBaseTS = 22,       // the times that follow are compressed against this one
};

// Set in the type byte of a column's last token, and of the last one before the columns.
inline constexpr uint8_t kRowColLastFlag = 0x80;

// The cell time that leaves the choice to the reader.
inline constexpr int64_t kRowColDefaultVersion = INT64_MAX;

// The version of a value or delete marker (cell time), and when it was entered.
class RowColTime {
 public:
  static constexpr int kMaxBufSz = 21;

  RowColTime() = default;
  RowColTime(int64_t entryTS, int64_t cellTS, uint32_t msUniq, int32_t mergeSeq)
      : entryTS_(entryTS),
        cellTS_(cellTS),
        msUniq_(msUniq),
        mergeSeq_(mergeSeq),
        isInitialized_(true) {}
  void Init(int64_t entryTS, int64_t cellTS, uint32_t msUniq, int32_t mergeSeq) {
    *this = {entryTS, cellTS, msUniq, mergeSeq};
  }
  void InitWithCellTS(int64_t cellTS) { Init(0, cellTS, 0, 0); }

  int64_t EntryTS() const { return entryTS_; }
  int64_t CellTS() const { return cellTS_; }
  uint32_t MsUniq() const { return msUniq_; }
  int32_t MergeSeq() const { return mergeSeq_; }
  bool IsInitialized() const { return isInitialized_; }
  bool HasEntryTS() const { return entryTS_ != 0; }

  // -1, 0 or 1. Where either has no entry time, CmpEntryTS goes by the merge sequence.
  int CmpCellTS(const RowColTime& other) const { return Order(cellTS_, other.cellTS_); }
  int CmpEntryTS(const RowColTime& other) const {
    if (!HasEntryTS() || !other.HasEntryTS()) return Order(mergeSeq_, other.mergeSeq_);
    if (entryTS_ != other.entryTS_) return Order(entryTS_, other.entryTS_);
    return Order(msUniq_, other.msUniq_);
  }
  bool Equals(const RowColTime& other) const {
    return cellTS_ == other.cellTS_ && entryTS_ == other.entryTS_ && msUniq_ == other.msUniq_;
  }

  // The compressed form: a descriptor byte, then ByteSize of it more. Encode needs room for
  // kMaxBufSz bytes, and returns how many it used.
  int Encode(int64_t baseTS, void* buf) const;
  void DecodeFrom(int64_t baseTS, uint8_t timeDesc, const void* tmBuf, int32_t mergeSeq);
  static uint32_t ByteSize(uint8_t timeDesc);

  // Writes a token's time, compressed or as the bare cell time, and returns its end.
  uint8_t* Put(uint8_t* out, bool compress, int64_t baseTS) const;

 private:
  static int Order(int64_t a, int64_t b) { return (a > b) - (a < b); }

  int64_t entryTS_ = 0;  // 0: unknown
  int64_t cellTS_ = 0;
  uint32_t msUniq_ = 0;   // orders entries of the same time
  int32_t mergeSeq_ = 0;  // of the input it was read from, higher for newer ones; never stored
  bool isInitialized_ = false;
};

}  // namespace kivo::fs
