// Storing a Document: one pass sizes every value, the next writes.
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/family_split.h"
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/size_descriptor.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kMaxSize = INT32_MAX;

// Names up to this length travel in the piece with the field's descriptors, and leave room there
// for a number.
constexpr uint32_t kShortName = 32;

// The context while a walk is inside a map or an array.
class Inside {
 public:
  // `holder` is null for the document that the walk starts at.
  Inside(DocumentSerializeContext* ctx, const DocKeyValue* holder, const Document& doc)
      : ctx_(ctx),
        outerTs_(ctx->parentTs),
        outerElements_(ctx->numElementsInArray),
        outerInArray_(ctx->isArrayInDocPath_) {
    ctx->depth++;
    if (holder && ctx->storeFullTs_) {
      parentTs_ = ResolveTime(*holder->timeDescriptor().GetUpdateTime(), *outerTs_);
      ctx->parentTs = &parentTs_;
    }
    if (doc.IsArray()) {
      ctx->numElementsInArray = doc.NumChild();
      ctx->isArrayInDocPath_ = true;
    }
  }
  Inside(const Inside&) = delete;
  Inside& operator=(const Inside&) = delete;
  ~Inside() {
    ctx_->depth--;
    ctx_->parentTs = outerTs_;
    ctx_->numElementsInArray = outerElements_;
    ctx_->isArrayInDocPath_ = outerInArray_;
  }

 private:
  DocumentSerializeContext* ctx_;
  TimeAndUniq parentTs_;
  const TimeAndUniq* outerTs_;
  uint32_t outerElements_;
  bool outerInArray_;
};

bool IsWritten(const DocKeyValue* kv, DocumentSerializeContext* ctx) {
  return kv && !(ctx->multiCFSerInfo && isFamilyRoot(ctx->multiCFSerInfo, ctx->numMultiCFSerInfo,
                                                     kv, ctx->multiCFSearchHint));
}

// A size of 0, for a document that can't be written.
uint32_t Refuse(DocumentSerializeContext* ctx, int err = EINVAL) {
  if (!ctx->error) ctx->error = err;
  return 0;
}

}  // namespace

class DocumentWriter {
 public:
  static uint32_t Size(Document& doc, DocumentSerializeContext* ctx) {
    if (!ctx->isRoot_) return BodySize(doc, nullptr, ctx);
    const bool keepsBody = !doc.IsFullyDecoded() && !ctx->rowIndexInfo && !ctx->multiCFSerInfo;
    if (keepsBody && KeepsHeader(doc)) return doc.undecoded_.size();
    const uint64_t body =
        keepsBody ? doc.undecoded_.size() - doc.bufOffset_ : BodySize(doc, nullptr, ctx);
    if (!keepsBody) doc.rootTimeDescriptor_.SetVersion(JsonRowColVersion0);
    if (ctx->hasDeletes_) doc.rootTimeDescriptor_.SetHasDeletes(true);
    const uint64_t size = doc.rootTimeDescriptor_.GetRowColSerializedSize(ctx) +
                          doc.timeDescriptor_.GetRowColSerializedSize(ctx) + body;
    return ctx->error || size > kMaxSize ? Refuse(ctx) : size;
  }

  // Follows Size.
  static int Write(Document& doc, ByteWriter* w, DocumentSerializeContext* ctx) {
    const bool keepsBody = !doc.IsFullyDecoded();
    const bool keepsHeader = keepsBody && KeepsHeader(doc);
    if (ctx->isRoot_ && !keepsHeader) {
      RootTimeDescriptor header = doc.rootTimeDescriptor_;
      if (!keepsBody) header.SetHasCompression(false);
      header.RowColSerialize(w, ctx);
      doc.timeDescriptor_.RowColSerialize(w, ctx);
      if (ctx->rowIndexInfo) FillRowIndexHeader(doc, &ctx->rowIndexInfo->rowIdxHeader);
    }
    if (keepsBody) {
      const StringRef kept = doc.undecoded_.substr(keepsHeader ? 0 : doc.bufOffset_);
      w->WriteBytes(kept.data(), kept.size());
    } else if (int err = WriteBody(doc, nullptr, w, ctx)) {
      return err;
    }
    return w->overflowed() ? EINVAL : 0;
  }

  [[gnu::always_inline]] static uint32_t ValueSize(const DocKeyValue& kv,
                                                   DocumentSerializeContext* ctx) {
    const FIELDTYPE type = kv.GetType();
    switch (type) {
      case FIELD_TYPE_NULL:
        if (kv.IsDeleteMarker()) ctx->hasDeletes_ = true;
        return 0;
      case FIELD_TYPE_BOOL:
      case FIELD_TYPE_INT8 ... FIELD_TYPE_DOUBLE:
        return kFieldLayouts[type].fixedWidth;
      case FIELD_TYPE_UTF8:
      case FIELD_TYPE_BINARY:
        return kv.value_->value.v_binary->len;
      case FIELD_TYPE_DECIMAL:
        return DecimalSizeDescriptor::GetSerializedSize(kv.value_->value.v_decimal);
      case FIELD_TYPE_DATE ... FIELD_TYPE_INTERVAL:
        return DocRowColHelper::GetInt64Size(kv.value_->value.v_timestamp);
      case FIELD_TYPE_DOCUMENT:
      case FIELD_TYPE_ARRAY:
        return kv.Container() ? BodySize(*kv.Container(), &kv, ctx) : Refuse(ctx);
      default:
        KTRACE(DB, Err, "Invalid type (%u) in the json document", type);
        return Refuse(ctx);
    }
  }

  [[gnu::always_inline]] static uint64_t FieldSize(DocKeyValue& kv, DocumentSerializeContext* ctx) {
    kv.valueSize_ = ValueSize(kv, ctx);
    const uint64_t size = uint64_t{1} + SizesOf(kv).GetSerializedSize() +
                          kv.timeDescriptor_.GetRowColSerializedSize(ctx) + kv.valueSize_;
    if (!kv.isArrayElement_)
      return size + OrderOfFieldSerializedSize(kv.orderOfField_) + kv.keySize_;
    if (!kv.arrayIndexDescriptor_) return Refuse(ctx);
    return size + kv.arrayIndexDescriptor_->GetRowColSerializedSize(ctx);
  }

  [[gnu::always_inline]] static int WriteField(const DocKeyValue& kv, ByteWriter* w,
                                               DocumentSerializeContext* ctx) {
    const DocValue& value = *kv.value_;
    const bool isNumber = !value.IsBytes() && !value.IsDecimal() && !value.IsDocument();
    const bool shortName = kv.keySize_ <= kShortName;
    w->WriteSmall([&](uint8_t* out) {
      out = PutHead(out, kv, *ctx);
      if (!shortName) return out;
      if (kv.keySize_) out = static_cast<uint8_t*>(mempcpy(out, kv.key_, kv.keySize_));
      return isNumber ? PutNumber(out, value.value.v_int64, kv.valueSize_) : out;
    });
    if (!shortName) {
      w->WriteBytes(kv.key_, kv.keySize_);
      if (isNumber) w->WriteInt64Bytes(value.value.v_int64, kv.valueSize_);
    }
    if (value.IsBytes()) {
      w->WriteBytes(value.value.v_binary->data, kv.valueSize_);
    } else if (value.IsDecimal()) {
      DecimalSizeDescriptor::Serialize(value.value.v_decimal, w);
    } else if (value.IsDocument()) {
      const uint32_t start = w->getWriterOffset();
      if (int err = WriteBody(*value.value.v_doc, &kv, w, ctx)) return err;
      // A field that two parents share has one size, but their times may ask for two.
      if (w->getWriterOffset() - start != kv.valueSize_) return EINVAL;
    }
    return 0;
  }

 private:
  // A lazy root goes out as it came, unless it came without a row time.
  static bool KeepsHeader(const Document& doc) {
    return RootTimeDescriptor::HasValidTimeDescriptor(doc.undecoded_[0]);
  }

  static KeyValueSizeDescriptor SizesOf(const DocKeyValue& kv) {
    KeyValueSizeDescriptor sizes;
    sizes.Init(kv.GetType(), kv.keySize_, kv.valueSize_,
               kv.isArrayElement_ ? sizes.kBitsForElement : sizes.kBitsByType);
    return sizes;
  }

  // All that comes before the name.
  static uint8_t* PutHead(uint8_t* out, const DocKeyValue& kv,
                          const DocumentSerializeContext& ctx) {
    const DocValue& value = *kv.value_;
    *out++ = value.IsDocument() ? value.value.v_doc->asDocValue_.type : value.type;
    out = SizesOf(kv).Put(out, kv.keySize_,
                          value.type == FIELD_TYPE_BOOL ? value.value.v_bool : kv.valueSize_);
    out = kv.timeDescriptor_.Put(out, ctx);
    return kv.isArrayElement_
               ? kv.arrayIndexDescriptor_->Put(out, ctx)
               : OrderOfFieldDescriptor(kv.orderOfField_).Put(out, kv.orderOfField_, 0);
  }

  static uint32_t BodySize(Document& doc, const DocKeyValue* holder,
                           DocumentSerializeContext* ctx) {
    if (ctx->depth == kMaxNesting) return Refuse(ctx);
    if (int err = doc.EnsureFullyDecoded()) return Refuse(ctx, err);
    const Inside inside(ctx, holder, doc);
    uint64_t size = 1;  // the end marker
    for (DocKeyValue* kv : doc.children()) {
      if (!IsWritten(kv, ctx)) continue;
      size += FieldSize(*kv, ctx);
      if (ctx->error || size > kMaxSize || kv->isArrayElement_ != doc.IsArray()) return Refuse(ctx);
    }
    return size;
  }

  static int WriteBody(Document& doc, const DocKeyValue* holder, ByteWriter* w,
                       DocumentSerializeContext* ctx) {
    doc.SortChildren();
    const Inside inside(ctx, holder, doc);
    RowIndexInfo* index = doc.IsArray() ? nullptr : ctx->rowIndexInfo;
    for (DocKeyValue* kv : doc.children()) {
      if (!IsWritten(kv, ctx)) continue;
      if (index) index->PushAndSave(kv, !holder, w->getWriterOffset(), ctx);
      if (int err = WriteField(*kv, w, ctx)) return err;
      if (index) index->Pop();
    }
    w->WriteUint16Bytes(FIELD_TYPE_EOD, 1);
    return 0;
  }
};

uint32_t DocKeyValue::GetValueSize(DocumentSerializeContext* ctx) {
  return DocumentWriter::ValueSize(*this, ctx);
}

uint32_t DocKeyValue::GetRowColSerializedSize(DocumentSerializeContext* ctx) {
  const uint64_t size = DocumentWriter::FieldSize(*this, ctx);
  return ctx->error || size > kMaxSize ? Refuse(ctx) : size;
}

int DocKeyValue::RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const {
  if (ctx->error) return ctx->error;
  if (int err = DocumentWriter::WriteField(*this, w, ctx)) return err;
  return w->overflowed() ? EINVAL : 0;
}

void Document::InitContext(bool storeFullTs, DocumentSerializeContext* ctx) const {
  ctx->isRoot_ = true;
  ctx->storeFullTs_ = storeFullTs;
  ctx->rowTs = GetRowTs();
  ctx->parentTs = &ctx->rowTs;
  ctx->hasDeletes_ = ctx->hasDeletesInHeader_ = HasDeletes();
}

uint32_t Document::GetRowColSerializedSizeWithCtx(DocumentSerializeContext* ctx) {
  return DocumentWriter::Size(*this, ctx);
}

uint32_t Document::GetRowColSerializedSize(bool storeFullTs) {
  DocumentSerializeContext ctx;
  InitContext(storeFullTs, &ctx);
  return GetRowColSerializedSizeWithCtx(&ctx);
}

int Document::RowColSerializeWithCtx(ByteWriter* b, DocumentSerializeContext* ctx) {
  return DocumentWriter::Size(*this, ctx) ? DocumentWriter::Write(*this, b, ctx) : ctx->error;
}

int Document::RowColSerialize(ByteWriter* b, bool storeFullTs, RowIndexInfo* rowIndexInfo) {
  DocumentSerializeContext ctx;
  InitContext(storeFullTs, &ctx);
  ctx.rowIndexInfo = rowIndexInfo;
  return RowColSerializeWithCtx(b, &ctx);
}

int Document::RowColSerializeWithMultiCF(ByteWriter* b, SerFamInfo* const* serCFInfo,
                                         uint32_t numCF) {
  DocumentSerializeContext ctx;
  InitContext(false, &ctx);
  ctx.multiCFSerInfo = serCFInfo;
  ctx.numMultiCFSerInfo = numCF;
  return RowColSerializeWithCtx(b, &ctx);
}

int Document::SerializeToArena(Arena* arena, bool storeFullTs, StringRef* stored) {
  DocumentSerializeContext ctx;
  InitContext(storeFullTs, &ctx);
  const uint32_t size = DocumentWriter::Size(*this, &ctx);
  if (size == 0) return ctx.error;
  WriteContext buffer(arena->Allocate(size), size);
  ByteWriter writer(WriteContextPrinter, &buffer);
  if (int err = DocumentWriter::Write(*this, &writer, &ctx)) return err;
  *stored = {buffer.buf, size};
  return 0;
}

}  // namespace kivo::fs
