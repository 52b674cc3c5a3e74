// The times of a document and of its fields, and how they are stored.
//
// Like the other descriptors these keep no sizes. Put writes into a piece of
// ByteWriter::WriteSmall; a parse leaves its failure in the reader and returns it; a time that
// can't be stored leaves EINVAL in the context when it is sized.
#pragma once

#include <array>

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/serialize_context.h"
#include "fs/common/rowfmt/time_and_uniq.h"

namespace kivo::fs {

enum TimeStampType {
  TimeStampTypeCreateTime,
  TimeStampTypeUpdateTime,
  TimeStampTypeDeleteTime,
  TimeStampTypeMax,
};

enum TimeStampState { NotValid, ValidWithRefTime, ValidWithExternalTime };

inline constexpr uint32_t JsonRowColVersion0 = 0;

// The first bytes of a stored document: its flags and the row's time.
class RootTimeDescriptor {
 public:
  static constexpr uint8_t TimeStampMask = 0x01, UniqSizeMask = 0x06, HasDeletesMask = 0x08,
                           HasCompressionMask = 0x10, VersionMask = 0xE0;
  static constexpr int UniqSizeShift = 1, VersionShift = 5;

  static bool HasValidTimeDescriptor(uint8_t flags) { return flags & TimeStampMask; }
  static bool HasDeletesInDescriptor(uint8_t flags) { return flags & HasDeletesMask; }

  void Reset() { *this = {}; }

  const TimeAndUniq* GetTimestamp() const { return &timeStamp_; }
  uint32_t GetVersion() const { return version_; }
  bool HasDeletes() const { return hasDeletes_; }
  bool HasSkarelDeletes() const { return hasSkarelDeletes_; }
  bool HasCompression() const { return hasCompression_; }
  void SetTimestamp(const TimeAndUniq& time) { timeStamp_ = time; }
  void SetVersion(uint32_t version) { version_ = version & 0x0F; }
  void SetHasDeletes(bool has) { hasDeletes_ = has; }
  void SetHasSkarelDeletes(bool has) { hasSkarelDeletes_ = has; }
  void SetHasCompression(bool has) { hasCompression_ = has; }

  uint32_t GetRowColSerializedSize(DocumentSerializeContext* ctx) const;
  void RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const;
  // Keeps its time if the bytes hold none. That becomes the context's row time.
  [[nodiscard]] int ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx);

 private:
  TimeAndUniq timeStamp_;
  uint8_t version_ = JsonRowColVersion0;
  bool hasDeletes_ = false;
  bool hasSkarelDeletes_ = false;  // never stored
  bool hasCompression_ = false;
};

// When a field or a document was created, last updated and deleted.
class TimeDescriptor {
 public:
  void Reset() { *this = {}; }

  // Never null; a time that is absent is not IsValid.
  const TimeAndUniq* GetCreateTime() const { return &times_[TimeStampTypeCreateTime]; }
  const TimeAndUniq* GetUpdateTime() const { return &times_[TimeStampTypeUpdateTime]; }
  const TimeAndUniq* GetDeleteTime() const { return &times_[TimeStampTypeDeleteTime]; }
  void SetCreateTime(const TimeAndUniq& time) { times_[TimeStampTypeCreateTime] = time; }
  void SetUpdateTime(const TimeAndUniq& time) { times_[TimeStampTypeUpdateTime] = time; }
  void SetDeleteTime(const TimeAndUniq& time) { times_[TimeStampTypeDeleteTime] = time; }
  void ResetCreateTime() { SetCreateTime({}); }
  void ResetUpdateTime() { SetUpdateTime({}); }
  void ResetDeleteTime() { SetDeleteTime({}); }

  // Replaces each kRefTime by `parent`, if that is a time.
  void Resolve(const TimeAndUniq& parent) {
    for (TimeAndUniq& time : times_) time = ResolveTime(time, parent);
  }

  bool operator==(const TimeDescriptor&) const = default;

  uint32_t GetRowColSerializedSize(DocumentSerializeContext* ctx) const {
    return ctx->storeFullTs_ ? FullSize(ctx) : 1;
  }
  uint8_t* Put(uint8_t* out, const DocumentSerializeContext& ctx) const {
    if (ctx.storeFullTs_) return PutFull(out, *ctx.parentTs);
    *out = times_[0].IsValid() | times_[1].IsValid() << 2 | times_[2].IsValid() << 4;
    return out + 1;
  }
  void RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const {
    w->WriteSmall([&](uint8_t* out) { return Put(out, *ctx); });
  }
  int ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx) {
    constexpr uint8_t kAnyExternal = 0x2A;
    const uint8_t states = r->TakeByte();
    const TimeAndUniq inherited = ResolveTime(kRefTime, *ctx->parentTs);
    times_[0] = states & 0x01 ? inherited : TimeAndUniq();
    times_[1] = states & 0x04 ? inherited : TimeAndUniq();
    times_[2] = states & 0x10 ? inherited : TimeAndUniq();
    if (states & kAnyExternal) ParseExternal(r, states, *ctx->parentTs);
    return r->error();
  }

  // A time against a base. Its milliseconds have a code of three bits, its uniquifier one of two.
  static uint32_t TimeDiffSize(const TimeAndUniq& time, const TimeAndUniq& base, uint32_t* code);
  static uint32_t UniqSize(const TimeAndUniq& time, const TimeAndUniq& base);
  static uint32_t EncodeUniqSize(uint32_t size) { return WidthCode(size); }
  static uint32_t DecodeUniqSize(uint32_t code) { return WidthOfCode(code); }
  static void WriteTime(const TimeAndUniq& time, const TimeAndUniq& base, uint32_t code,
                        ByteWriter* w);
  static void WriteUniq(const TimeAndUniq& time, uint32_t code, ByteWriter* w);
  static void ReadTime(uint32_t timeCode, uint32_t uniqCode, ByteReader* r, const TimeAndUniq& base,
                       TimeAndUniq* time);

 private:
  uint32_t FullSize(DocumentSerializeContext* ctx) const;
  uint8_t* PutFull(uint8_t* out, const TimeAndUniq& parent) const;
  void ParseExternal(ByteReader* r, uint8_t states, const TimeAndUniq& parent);

  std::array<TimeAndUniq, TimeStampTypeMax> times_;
};

// Both codes of a time against a base, the milliseconds' in the low bits.
class TimeCode {
 public:
  static constexpr int kBits = 5;

  explicit TimeCode(uint32_t bits) : bits_(bits & ((1 << kBits) - 1)) {}
  TimeCode(const TimeAndUniq& time, const TimeAndUniq& base);

  // The code of one of three times in their size word.
  static TimeCode Of(TimeStampType which, uint16_t sizeWord) {
    return TimeCode(sizeWord >> which * kBits);
  }

  uint32_t bits() const { return bits_; }
  uint32_t timeCode() const { return bits_ & 7; }
  uint32_t uniqCode() const { return bits_ >> 3; }
  uint32_t size() const;

  uint8_t* Put(uint8_t* out, const TimeAndUniq& time, const TimeAndUniq& base) const;
  void Write(ByteWriter* w, const TimeAndUniq& time, const TimeAndUniq& base) const {
    w->WriteSmall([&](uint8_t* out) { return Put(out, time, base); });
  }
  TimeAndUniq Read(ByteReader* r, const TimeAndUniq& base) const;

 private:
  uint32_t bits_;
};

// One of three times, by its codes in their size word.
template <TimeStampType kWhich>
void WriteExternalTime(const TimeAndUniq& time, const TimeAndUniq& base, uint16_t sizeWord,
                       ByteWriter* w) {
  TimeCode::Of(kWhich, sizeWord).Write(w, time, base);
}
template <TimeStampType kWhich>
void ReadExternalTime(ByteReader* r, uint16_t sizeWord, const TimeAndUniq& base,
                      TimeAndUniq* time) {
  *time = TimeCode::Of(kWhich, sizeWord).Read(r, base);
}
inline constexpr auto WriteExternalCreateTime = WriteExternalTime<TimeStampTypeCreateTime>;
inline constexpr auto WriteExternalUpdateTime = WriteExternalTime<TimeStampTypeUpdateTime>;
inline constexpr auto WriteExternalDeleteTime = WriteExternalTime<TimeStampTypeDeleteTime>;
inline constexpr auto ReadExternalCreateTime = ReadExternalTime<TimeStampTypeCreateTime>;
inline constexpr auto ReadExternalUpdateTime = ReadExternalTime<TimeStampTypeUpdateTime>;
inline constexpr auto ReadExternalDeleteTime = ReadExternalTime<TimeStampTypeDeleteTime>;

}  // namespace kivo::fs
