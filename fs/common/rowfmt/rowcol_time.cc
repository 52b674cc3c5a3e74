/*
 * Packs a cell's entry time, cell time and uniquifier into a descriptor byte and at most twenty
 * bytes more, with near times kept as distances before a base that writer and reader must share.
 * Encode picks a kind for each time and writes entry, cell and uniquifier in that order;
 * DecodeFrom walks the same order from a descriptor that its caller has already split off. The
 * merge sequence is not in the bytes, so the reader supplies it.
 */
#include "fs/common/rowfmt/rowcol_time.h"

#include <utility>

#include "fs/common/rowfmt/bytes.h"

namespace kivo::fs {
namespace {

// The descriptor byte holds an entry kind, a cell kind and the uniquifier's width, two bits each.
enum EntryTSType { ENTRY_TS_UNKNOWN, ENTRY_TS_BASE, ENTRY_TS_DIFFBASE_4B, ENTRY_TS_8B };
enum CellTSType { CELL_TS_ENTRY, CELL_TS_DIFFBASE_2B, CELL_TS_DIFFBASE_4B, CELL_TS_8B };
constexpr uint32_t EntryTSSz[] = {0, 0, 4, 8};
constexpr uint32_t CellTSSz[] = {0, 2, 4, 8};

// Goes through unsigned numbers, where overflow wraps instead of being undefined. Taking the
// wrapped distance from the base again gives back the exact time.
int64_t WrappingMinus(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}

// Eight bytes hold the time itself, fewer its distance before the base.
uint8_t* PutTime(uint8_t* out, int64_t time, int64_t base, uint32_t size) {
  const int64_t stored = size == 8 ? time : WrappingMinus(base, time);
  memcpy(out, &stored, size);
  return out + size;
}

int64_t LoadTime(const uint8_t* in, int64_t base, uint32_t size) {
  if (size == 8) return LoadNumber<int64_t>(in);
  if (size == 0) return base;
  // The narrow numbers are signed, so a time after the base works too: base 1000 and time 1005
  // store -5, and 1000 - -5 is 1005.
  return WrappingMinus(base, size == 4 ? LoadNumber<int32_t>(in) : LoadNumber<int16_t>(in));
}

}  // namespace

int RowColTime::Encode(int64_t baseTS, void* buf) const {
  const int64_t entryDiff = WrappingMinus(baseTS, entryTS_);
  const EntryTSType entry = entryTS_ == 0                       ? ENTRY_TS_UNKNOWN
                            : entryDiff == 0                    ? ENTRY_TS_BASE
                            : std::in_range<int32_t>(entryDiff) ? ENTRY_TS_DIFFBASE_4B
                                                                : ENTRY_TS_8B;
  const int64_t cellDiff = WrappingMinus(baseTS, cellTS_);
  // Equality with the entry time is tested first, as it costs no bytes. With base 1000, both times
  // 990 and no uniquifier, the descriptor is 20 and 0A 00 00 00 follows.
  const CellTSType cell = cellTS_ == entryTS_                ? CELL_TS_ENTRY
                          : std::in_range<int16_t>(cellDiff) ? CELL_TS_DIFFBASE_2B
                          : std::in_range<int32_t>(cellDiff) ? CELL_TS_DIFFBASE_4B
                                                             : CELL_TS_8B;
  const uint32_t uniqSize = msUniq_ ? DocRowColHelper::GetUint32Size(msUniq_) : 0;

  auto* start = static_cast<uint8_t*>(buf);
  *start = entry << 4 | cell << 2 | WidthCode(uniqSize);
  uint8_t* out = PutTime(start + 1, entryTS_, baseTS, EntryTSSz[entry]);
  out = PutTime(out, cellTS_, baseTS, CellTSSz[cell]);
  memcpy(out, &msUniq_, uniqSize);
  return static_cast<int>(out + uniqSize - start);
}

void RowColTime::DecodeFrom(int64_t baseTS, uint8_t timeDesc, const void* tmBuf, int32_t mergeSeq) {
  const auto* in = static_cast<const uint8_t*>(tmBuf);
  const int entry = timeDesc >> 4 & 3, cell = timeDesc >> 2 & 3;
  const int64_t entryTS = entry == ENTRY_TS_UNKNOWN ? 0 : LoadTime(in, baseTS, EntryTSSz[entry]);
  in += EntryTSSz[entry];
  const int64_t cellTS = cell == CELL_TS_ENTRY ? entryTS : LoadTime(in, baseTS, CellTSSz[cell]);
  // Starts from zero because a narrow uniquifier fills just the low bytes.
  uint32_t uniq = 0;
  std::copy_n(in + CellTSSz[cell], WidthOfCode(timeDesc & 3), reinterpret_cast<uint8_t*>(&uniq));
  Init(entryTS, cellTS, uniq, mergeSeq);
}

uint32_t RowColTime::ByteSize(uint8_t timeDesc) {
  return EntryTSSz[timeDesc >> 4 & 3] + CellTSSz[timeDesc >> 2 & 3] + WidthOfCode(timeDesc & 3);
}

uint8_t* RowColTime::Put(uint8_t* out, bool compress, int64_t baseTS) const {
  // The bare form drops the entry time and the uniquifier.
  return compress ? out + Encode(baseTS, out) : PutNumber(out, cellTS_, 8);
}

}  // namespace kivo::fs
