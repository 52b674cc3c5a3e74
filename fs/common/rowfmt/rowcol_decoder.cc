/*
 * Walks a binary row front to back and reports its tokens through callbacks. Column headers carry
 * no type byte, so RowColParseNext tells from its state what comes next: a header or the end after
 * a value flagged last, otherwise a value or the base time. All bytes are taken through Take, so a
 * length larger than the rest makes the row fail. The base time, once found, stays in the context
 * and decides how TakeTime reads the times after it. Decode runs the steps and hands each finished
 * token to the callbacks before the next step overwrites it.
 */
#include "fs/common/rowfmt/rowcol_decoder.h"

#include "fs/common/rowfmt/bytes.h"

namespace kivo::fs {
namespace {

constexpr size_t kFileIdSize = 12;

// Steps over `n` bytes and returns their start; null if there are fewer.
const char* Take(RowColParseCtx* ctx, size_t n) {
  // Compares sizes and not pointers, so that a stored 32-bit length cannot carry the pointer past
  // the end before the check.
  if (n > ctx->bufLeft) return nullptr;
  ctx->buf += n;
  ctx->bufLeft -= n;
  return ctx->buf - n;
}

template <class T>
bool TakeNumber(RowColParseCtx* ctx, T* number) {
  const char* bytes = Take(ctx, sizeof(T));
  if (bytes) *number = LoadNumber<T>(bytes);
  return bytes;
}

// Without a base time a time is eight plain bytes of cell time, and the rest comes from defaultTS.
// With one it is a descriptor byte and as many bytes as that calls for, possibly none.
bool TakeTime(RowColParseCtx* ctx) {
  const RowColTime& fallback = ctx->defaultTS;
  if (ctx->baseTS <= 0) {
    int64_t cellTS;
    if (!TakeNumber(ctx, &cellTS)) return false;
    if (cellTS == kRowColDefaultVersion) cellTS = fallback.CellTS();
    ctx->rctime.Init(fallback.EntryTS(), cellTS, fallback.MsUniq(), fallback.MergeSeq());
    return true;
  }
  uint8_t descriptor;
  if (!TakeNumber(ctx, &descriptor)) return false;
  const char* fields = Take(ctx, RowColTime::ByteSize(descriptor));
  if (fields) ctx->rctime.DecodeFrom(ctx->baseTS, descriptor, fields, fallback.MergeSeq());
  return fields;
}

// The length stays part of the payload: a 5-byte value behind a one-byte length gives dataLen 6
// and binOffset 1, and bytes() skips that one.
template <class Length>
bool TakeBinary(RowColParseCtx* ctx) {
  Length length;
  ctx->value.binOffset = sizeof length;
  return TakeNumber(ctx, &length) && Take(ctx, length);
}

bool TakePayload(RowColParseCtx* ctx, RowColValType type) {
  // The context is reused, so the offset of an earlier binary value must not cut into this
  // payload.
  ctx->value.binOffset = 0;
  switch (type) {
    case kRowColBinary8:
      return TakeBinary<uint8_t>(ctx);
    case kRowColBinary16:
      return TakeBinary<uint16_t>(ctx);
    case kRowColBinary32:
      return TakeBinary<uint32_t>(ctx);
    case kRowColExternalFile:
      return Take(ctx, kFileIdSize);
    case kRowColDeleteAll:
    case kRowColDeleteExact:
      return true;
    case kRowColMap:  // in a column it would end that without a last value
      return !ctx->field.name;
    default:
      return false;
  }
}

bool ParseValue(RowColParseCtx* ctx) {
  uint8_t byte;
  if (!TakeNumber(ctx, &byte)) return false;
  const auto type = static_cast<RowColValType>(byte & ~kRowColLastFlag);
  if (type == kRowColBaseTS) {
    ctx->state = RowColParseCtx::kFoundBaseTS;
    // Zero or less is refused because TakeTime takes such a base to mean plain times.
    return TakeNumber(ctx, &ctx->baseTS) && ctx->baseTS > 0;
  }
  // A map token is stored without a time.
  if (type == kRowColMap) {
    ctx->rctime = {};
  } else if (!TakeTime(ctx)) {
    return false;
  }
  const char* payload = ctx->buf;
  if (!TakePayload(ctx, type)) return false;
  ctx->state = RowColParseCtx::kFoundValue;
  ctx->value.isLast = byte & kRowColLastFlag;
  ctx->value.type = type;
  ctx->value.data = payload;
  ctx->value.dataLen = ctx->buf - payload;
  return true;
}

bool ParseColumnHeader(RowColParseCtx* ctx) {
  uint16_t length;
  if (!TakeNumber(ctx, &length)) return false;
  ctx->state = RowColParseCtx::kFoundField;
  ctx->field = {Take(ctx, length), length};
  // An empty name passes, since Take(ctx, 0) returns a position and not null.
  return ctx->field.name;
}

// Calls a callback; false if there is none.
template <class Callback, class... Args>
bool Tell(Callback callback, Args... args) {
  if (callback) callback(args...);
  return callback;
}

}  // namespace

int RowColParseNext(RowColParseCtx* ctx) {
  if (ctx->state == RowColParseCtx::kFinished) return -1;
  // isLast still holds the previous column's flag after a header, so the state is tested too. A
  // column therefore needs at least one value, and an empty row fails.
  if (ctx->state != RowColParseCtx::kFoundValue || !ctx->value.isLast) {
    return ParseValue(ctx) ? 0 : -1;
  }
  if (ctx->bufLeft) return ParseColumnHeader(ctx) ? 0 : -1;
  ctx->state = RowColParseCtx::kFinished;
  return 0;
}

bool RowColDecoder::TellValue(const RowColParseCtx& ctx, void* cbarg) const {
  // The map token only closes the part before the first column, so the callbacks hear nothing of
  // it.
  if (ctx.value.type == kRowColMap) return true;
  if (!Tell(cbs_->StartValue, cbarg, &ctx.rctime, ctx.value.isLast)) return false;
  const char* data = ctx.value.data;
  switch (ctx.value.type) {
    case kRowColDeleteAll:
      return Tell(cbs_->GetDelete, cbarg);
    case kRowColDeleteExact:
      return Tell(cbs_->GetDeleteExact, cbarg);
    case kRowColExternalFile:
      // TakePayload has made sure of the twelve bytes read here.
      return Tell(cbs_->GetExtFile, cbarg, LoadNumber<uint32_t>(data),
                  LoadNumber<uint32_t>(data + 4), LoadNumber<uint32_t>(data + 8));
    default:
      return Tell(cbs_->GetBinary, cbarg, ctx.bytes().data(), ctx.bytes().size());
  }
}

int RowColDecoder::Decode(const char* buf, size_t bufLen, void* cbarg) const {
  if (isJson_) return cbs_->GetJsonDoc ? cbs_->GetJsonDoc(cbarg, buf, bufLen) : -1;
  RowColParseCtx ctx;
  ctx.Init(buf, bufLen);
  while (RowColParseNext(&ctx) == 0) {
    if (ctx.state == RowColParseCtx::kFinished) return 0;
    if (ctx.state == RowColParseCtx::kFoundValue && !TellValue(ctx, cbarg)) break;
    if (ctx.state == RowColParseCtx::kFoundField &&
        !Tell(cbs_->StartColumn, cbarg, ctx.field.name, ctx.field.nameLen)) {
      break;
    }
  }
  return -1;
}

}  // namespace kivo::fs
