// The cursors through which rows and documents are written and read. Numbers are little-endian, cut
// to their low bytes when written and filled with zeros when read.
#pragma once

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

static_assert(std::endian::native == std::endian::little);

// A read ran off the end of bytes that are known to be only the front of a document.
inline constexpr int kDocumentContinues = 999;

// Takes a writer's output, piece by piece and in order.
using PrinterCB = void (*)(void* arg, const char* data, size_t len);

// Writes the low `n` bytes of a number and returns their end. `out` must have room for 8.
inline uint8_t* PutNumber(uint8_t* out, uint64_t number, uint32_t n) {
  memcpy(out, &number, 8);
  return out + n;
}

template <class T>
T LoadNumber(const void* from) {
  T number;
  memcpy(&number, from, sizeof number);
  return number;
}

// How many bytes a number needs when its bits are taken as unsigned: 1, 2, 4 or 8.
struct DocRowColHelper {
  static uint32_t GetUint32Size(uint32_t n) { return n < 0x100 ? 1 : n < 0x10000 ? 2 : 4; }
  static uint32_t GetUint64Size(uint64_t n) { return n >> 32 ? 8 : GetUint32Size(n); }
  static uint32_t GetInt32Size(int32_t n) { return GetUint32Size(n); }
  static uint32_t GetInt64Size(int64_t n) { return GetUint64Size(n); }
};

// Widths of 0, 1, 2 and 4 bytes are stored in two bits.
inline uint32_t WidthCode(uint32_t width) { return std::min(width, 3u); }
inline uint32_t WidthOfCode(uint32_t code) { return (1u << code) >> 1; }

// A buffer of the caller's that takes output. A piece that does not fit is dropped with all that
// follow, and `overflow` tells so.
struct WriteContext {
  WriteContext() = default;
  WriteContext(void* buffer, uint32_t capacity) : buf(static_cast<char*>(buffer)), len(capacity) {}
  void Init(void* buffer, uint32_t capacity) { *this = {buffer, capacity}; }

  uint32_t currentPos() const { return i; }
  uint32_t room() const { return overflow ? 0 : len - i; }

  void Append(const void* data, size_t size) {
    if (size > room()) {
      overflow = true;
    } else if (size) {
      memcpy(buf + i, data, size);
      i += size;
    }
  }

  char* buf = nullptr;
  uint32_t len = 0;
  uint32_t i = 0;
  bool overflow = false;
};
using WriterContext = WriteContext;

// The printer whose argument is a WriteContext.
void WriteContextPrinter(void* arg, const char* data, size_t len);
inline constexpr PrinterCB AppendBytes = WriteContextPrinter;
inline constexpr PrinterCB CopyEncBytes = WriteContextPrinter;

// The printer whose argument is a std::string.
void StringPrinter(void* arg, const char* data, size_t len);

// Hands bytes to a printer and counts them. It writes into a WriteContext without a call.
class ByteWriter {
 public:
  // The most that WriteSmall's function may touch.
  static constexpr uint32_t kSmallPiece = 96;

  ByteWriter() = default;
  ByteWriter(PrinterCB printer, void* arg)
      : printerCB_(printer),
        arg_(arg),
        direct_(printer == WriteContextPrinter ? static_cast<WriteContext*>(arg) : nullptr) {}

  uint32_t getWriterOffset() const { return curOffset_; }
  void Restart() { curOffset_ = 0; }

  // Whether a WriteContext has dropped bytes. Other printers keep their failures to themselves.
  bool overflowed() const { return direct_ && direct_->overflow; }

  void WriteBytes(const void* data, uint32_t n) {
    if (direct_) {
      direct_->Append(data, n);
    } else if (n) {
      printerCB_(arg_, static_cast<const char*>(data), n);
    }
    curOffset_ += n;
  }

  // Writes what `fill` puts at the address it is given; `fill` returns the end of that.
  template <class Fill>
  void WriteSmall(Fill fill) {
    uint8_t scratch[kSmallPiece];
    const bool inPlace = direct_ && direct_->room() >= kSmallPiece;
    uint8_t* start = inPlace ? reinterpret_cast<uint8_t*>(direct_->buf + direct_->i) : scratch;
    const auto n = static_cast<uint32_t>(fill(start) - start);
    if (!inPlace) return WriteBytes(scratch, n);
    direct_->i += n;
    curOffset_ += n;
  }

  void WriteUint64Bytes(uint64_t v, uint8_t n) { WriteBytes(&v, std::min<uint8_t>(n, 8)); }
  void WriteUint32Bytes(uint32_t v, uint8_t n) { WriteUint64Bytes(v, n); }
  void WriteUint16Bytes(uint16_t v, uint8_t n) { WriteUint64Bytes(v, n); }
  void WriteInt64Bytes(int64_t v, uint8_t n) { WriteUint64Bytes(v, n); }
  void WriteInt32Bytes(int32_t v, uint8_t n) { WriteUint64Bytes(v, n); }

 private:
  PrinterCB printerCB_ = nullptr;
  void* arg_ = nullptr;
  WriteContext* direct_ = nullptr;
  uint32_t curOffset_ = 0;
};

// Walks bytes of the caller's. Running out of them is EINVAL, or kDocumentContinues if they are
// partial.
class ByteReader {
 public:
  ByteReader() = default;
  ByteReader(const void* buf, uint32_t size, bool isPartial = false)
      : buf_(static_cast<const char*>(buf)), end_(size), size_(size), isPartial_(isPartial) {}
  void Init(const void* buf, uint32_t size, bool isPartial) { *this = {buf, size, isPartial}; }

  const char* GetBuf() const { return buf_; }
  uint32_t totalSize() const { return size_; }
  uint32_t curLoc() const { return i_; }
  uint32_t CurrentOffset() const { return i_; }
  uint32_t left() const { return end_ - i_; }
  StringRef rest() const { return {buf_ + i_, left()}; }

  // Reads that remember their first failure, so that a parser tests once after several. From then
  // on they give zero or nothing, and do not move.
  uint8_t TakeByte() { return i_ < end_ ? buf_[i_++] : RunOut(); }
  uint64_t Take(uint32_t n) {  // at most 8
    if (left() < 8) return TakeNearEnd(n);
    const auto number = LoadNumber<uint64_t>(buf_ + i_);
    i_ += n;
    return n < 8 ? number & ((uint64_t{1} << 8 * n) - 1) : number;
  }
  StringRef TakeBytes(uint32_t n) { return TakeBytes(n, ShortRead()); }
  StringRef TakeBytes(uint32_t n, int ifShort) {
    if (n > left()) {
      RunOut(ifShort);
      return {};
    }
    i_ += n;
    return {buf_ + i_ - n, n};
  }

  // Records a failure, unless there is one already, and returns the first.
  int Fail(int code) {
    if (!error_) error_ = code;
    end_ = i_;
    return error_;
  }
  int error() const { return error_; }
  bool ranOut() const { return ranOut_; }  // the failure is the end of the bytes, not bad ones

  // Reads that tell their own failure, and leave the reader as it was.
  [[nodiscard]] int PeekBytes(void* to, uint32_t n) const {
    if (n > left()) return ShortRead();
    if (n) memcpy(to, buf_ + i_, n);
    return 0;
  }
  [[nodiscard]] int ReadBytes(void* to, uint32_t n) {
    const int err = PeekBytes(to, n);
    if (!err) i_ += n;
    return err;
  }
  [[nodiscard]] int ReadUint16Bytes(uint16_t* v, uint32_t n) { return ReadNumber(&(*v = 0), n); }
  [[nodiscard]] int ReadUint32Bytes(uint32_t* v, uint32_t n) { return ReadNumber(&(*v = 0), n); }
  [[nodiscard]] int ReadInt32Bytes(int32_t* v, uint32_t n) { return ReadNumber(&(*v = 0), n); }
  [[nodiscard]] int ReadUint64Bytes(uint64_t* v, uint32_t n) { return ReadNumber(v, n); }
  [[nodiscard]] int ReadInt64Bytes(int64_t* v, uint32_t n) { return ReadNumber(v, n); }
  const char* ReadGetDataPtrForSize(uint32_t n) {
    return n > left() ? nullptr : TakeBytes(n).data();
  }
  void SkipBytes(uint32_t n) { i_ += std::min(n, left()); }

 private:
  int ShortRead() const { return isPartial_ ? kDocumentContinues : EINVAL; }
  uint8_t RunOut() { return RunOut(ShortRead()); }
  [[gnu::cold]] uint8_t RunOut(int code);  // returns 0
  uint64_t TakeNearEnd(uint32_t n);

  template <class T>
  int ReadNumber(T* v, uint32_t n) {
    if (n > left()) return ShortRead();
    if (n > sizeof(T)) return EINVAL;
    *v = static_cast<T>(Take(n));
    return 0;
  }

  const char* buf_ = nullptr;
  uint32_t i_ = 0;
  uint32_t end_ = 0;  // size_, or i_ after a failure
  uint32_t size_ = 0;
  int error_ = 0;
  bool isPartial_ = false;
  bool ranOut_ = false;
};

// The order of names and keys: by unsigned bytes, a prefix before its extensions.
inline int fieldcmp(const char* a, size_t aLen, const char* b, size_t bLen) {
  return StringRef(a, aLen).compare({b, bLen});
}

}  // namespace kivo::fs
