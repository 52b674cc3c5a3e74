/*
 * Codes times against the time of what encloses them, so that equal or near ones take few bytes.
 * The root header holds its time whole, and parsing it sets the base in the context, so it must
 * come before the fields. FullSize and PutFull must agree on every byte: both take a time's state
 * from StateOf and its widths from TimeCode, and ParseExternal reverses them. A TimeCode is a
 * three-bit time code below a uniquifier code, chosen by TimeDiffSize and UniqSize.
 */
#include "fs/common/rowfmt/time_descriptor.h"

namespace kivo::fs {
namespace {

// Time codes: 0 is the base itself, 1 to 3 a distance after it, 4 the time itself, 5 to 7 a
// distance before the base.
constexpr uint32_t kAbsolute = 4;
// Mirrored around the absolute code, so a distance takes the same width in either direction.
constexpr uint32_t kTimeBytes[] = {0, 1, 2, 4, 6, 4, 2, 1};

uint32_t UniqBytes(uint32_t uniq) { return uniq ? DocRowColHelper::GetUint32Size(uniq) : 0; }

TimeStampState StateOf(const TimeAndUniq& time, const TimeAndUniq& parent) {
  // Tested first, because under a parent without a time a missing time would also equal the parent
  // and pass for one that is there.
  if (!time.IsValid()) return NotValid;
  return time == parent || time.IsValidWithRefTime() ? ValidWithRefTime : ValidWithExternalTime;
}

}  // namespace

uint32_t RootTimeDescriptor::GetRowColSerializedSize(DocumentSerializeContext*) const {
  return 1 + (timeStamp_.time_ ? kTimeBytes[kAbsolute] : 0) + UniqBytes(timeStamp_.uniq_);
}

void RootTimeDescriptor::RowColSerialize(ByteWriter* w, DocumentSerializeContext*) const {
  w->WriteSmall([&](uint8_t* out) {
    const uint32_t uniqBytes = UniqBytes(timeStamp_.uniq_);
    *out++ = (timeStamp_.time_ ? TimeStampMask : 0) | WidthCode(uniqBytes) << UniqSizeShift |
             (hasDeletes_ ? HasDeletesMask : 0) | (hasCompression_ ? HasCompressionMask : 0) |
             (version_ << VersionShift & VersionMask);
    if (timeStamp_.time_) out = PutNumber(out, timeStamp_.time_, kTimeBytes[kAbsolute]);
    return PutNumber(out, timeStamp_.uniq_, uniqBytes);
  });
}

int RootTimeDescriptor::ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx) {
  const uint8_t flags = r->TakeByte();
  hasDeletes_ = ctx->hasDeletesInHeader_ = flags & HasDeletesMask;
  hasCompression_ = flags & HasCompressionMask;
  version_ = flags >> VersionShift;
  // A stored time comes with its own uniquifier, even if that is 0 and takes no bytes.
  if (flags & TimeStampMask) timeStamp_ = {r->Take(kTimeBytes[kAbsolute]), 0};
  // A uniquifier may come without a time: in 04 2C 01 the code is 2, so two bytes give 300. With
  // neither, timeStamp_ keeps what it held before the parse, and that becomes the row's time.
  if (uint32_t code = (flags & UniqSizeMask) >> UniqSizeShift) {
    timeStamp_.uniq_ = r->Take(WidthOfCode(code));
  }
  ctx->rowTs = timeStamp_;
  ctx->parentTs = &ctx->rowTs;
  return r->error();
}

uint32_t TimeDescriptor::FullSize(DocumentSerializeContext* ctx) const {
  const TimeAndUniq& parent = *ctx->parentTs;
  uint32_t size = 0;
  bool anyExternal = false;
  for (const TimeAndUniq& time : times_) {
    if (StateOf(time, parent) != ValidWithExternalTime) continue;
    anyExternal = true;
    size += TimeCode(time, parent).size();
  }
  if (!anyExternal) return 1;
  // A parent that is still kRefTime will be some other time to the reader.
  if (!parent.IsValid() || parent.IsValidWithRefTime()) ctx->error = EINVAL;
  // One byte of states and two of width codes precede the external times.
  return 3 + size;
}

uint8_t* TimeDescriptor::PutFull(uint8_t* out, const TimeAndUniq& parent) const {
  uint8_t states = 0;
  uint16_t sizeWord = 0;
  uint8_t* end = nullptr;  // of the external times, behind the states and the size word
  for (int i = 0; i < TimeStampTypeMax; i++) {
    const TimeStampState state = StateOf(times_[i], parent);
    states |= state << 2 * i;
    if (state != ValidWithExternalTime) continue;
    const TimeCode code(times_[i], parent);
    sizeWord |= code.bits() << i * TimeCode::kBits;
    // The first external time goes behind three bytes left free, as the states and widths are
    // complete only after the loop.
    end = code.Put(end ? end : out + 3, times_[i], parent);
  }
  *out = states;
  if (!end) return out + 1;
  memcpy(out + 1, &sizeWord, 2);
  return end;
}

void TimeDescriptor::ParseExternal(ByteReader* r, uint8_t states, const TimeAndUniq& parent) {
  // Failures are left in the reader and the loop goes on, so the caller must check there before
  // using times_.
  if (!parent.IsValid()) r->Fail(EINVAL);
  const auto sizeWord = static_cast<uint16_t>(r->Take(2));
  for (int i = 0; i < TimeStampTypeMax; i++) {
    const int state = states >> 2 * i & 3;
    if (state > ValidWithExternalTime) r->Fail(EINVAL);
    if (state != ValidWithExternalTime) continue;
    times_[i] = TimeCode::Of(static_cast<TimeStampType>(i), sizeWord).Read(r, parent);
  }
}

uint32_t TimeDescriptor::TimeDiffSize(const TimeAndUniq& time, const TimeAndUniq& base,
                                      uint32_t* code) {
  const bool later = time.time_ > base.time_;
  const uint64_t distance = later ? time.time_ - base.time_ : base.time_ - time.time_;
  if (distance == 0 || time.IsValidWithRefTime()) {
    *code = 0;
  } else if (distance > UINT32_MAX) {
    *code = kAbsolute;
  } else {
    // Widths 1, 2 and 4 have codes 1, 2 and 3, taken from 8 for an earlier time. Base 1000 and
    // time 700 give distance 300, width code 2 and so code 6, which again means two bytes.
    const uint32_t width = WidthCode(DocRowColHelper::GetUint32Size(distance));
    *code = later ? width : 8 - width;
  }
  return kTimeBytes[*code];
}

uint32_t TimeDescriptor::UniqSize(const TimeAndUniq& time, const TimeAndUniq& base) {
  // No bytes tells Read to take the base's uniquifier, which suits an equal one, and kRefTime,
  // which becomes the base as a whole.
  if (time.uniq_ == base.uniq_ || time.IsValidWithRefTime()) return 0;
  return DocRowColHelper::GetUint32Size(time.uniq_);
}

void TimeDescriptor::WriteTime(const TimeAndUniq& time, const TimeAndUniq& base, uint32_t code,
                               ByteWriter* w) {
  TimeCode(code).Write(w, time, base);
}

void TimeDescriptor::WriteUniq(const TimeAndUniq& time, uint32_t code, ByteWriter* w) {
  // With the low three bits zero no time bytes are written, so the empty base has no effect.
  TimeCode(code << 3).Write(w, time, {});
}

void TimeDescriptor::ReadTime(uint32_t timeCode, uint32_t uniqCode, ByteReader* r,
                              const TimeAndUniq& base, TimeAndUniq* time) {
  *time = TimeCode(timeCode | uniqCode << 3).Read(r, base);
}

TimeCode::TimeCode(const TimeAndUniq& time, const TimeAndUniq& base) {
  TimeDescriptor::TimeDiffSize(time, base, &bits_);
  bits_ |= WidthCode(TimeDescriptor::UniqSize(time, base)) << 3;
}

uint32_t TimeCode::size() const { return kTimeBytes[timeCode()] + WidthOfCode(uniqCode()); }

uint8_t* TimeCode::Put(uint8_t* out, const TimeAndUniq& time, const TimeAndUniq& base) const {
  // The code holds the direction, so the distance itself is never negative.
  const uint64_t stored = timeCode() < kAbsolute   ? time.time_ - base.time_
                          : timeCode() > kAbsolute ? base.time_ - time.time_
                                                   : time.time_;
  out = PutNumber(out, stored, kTimeBytes[timeCode()]);
  return PutNumber(out, time.uniq_, WidthOfCode(uniqCode()));
}

TimeAndUniq TimeCode::Read(ByteReader* r, const TimeAndUniq& base) const {
  // Nothing is taken from the reader here; a stored kRefTime comes back as the base this way.
  if (bits_ == 0) return base;
  const uint64_t stored = r->Take(kTimeBytes[timeCode()]);
  const uint64_t time = timeCode() < kAbsolute   ? base.time_ + stored
                        : timeCode() > kAbsolute ? base.time_ - stored
                                                 : stored;
  return {time, uniqCode() ? static_cast<uint32_t>(r->Take(WidthOfCode(uniqCode()))) : base.uniq_};
}

}  // namespace kivo::fs
