// Storing a Document: one pass sizes every value, the next writes.
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/family_split.h"
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/size_descriptor.h"
#include "fs/common/trace/trace.h"

// Marks the steps for one field, since a call costs as much as they do. Not in unoptimized code,
// where their frames would add up, for each of kMaxNesting levels.
#ifdef __OPTIMIZE__
#define IN_LOOP __attribute__((always_inline))
#else
#define IN_LOOP
#endif

namespace kivo::fs {
namespace {

// Sizes are summed in 64 bits and tested against this before they are narrowed, so that one too
// large is refused and does not wrap.
constexpr uint64_t kMaxSize = INT32_MAX;

// Most walks store no full times, make no row index and leave no family out. Their steps are
// compiled a second time, as `kPlain`, without the tests for these.
bool IsPlain(const DocumentSerializeContext& ctx) {
  return !ctx.storeFullTs_ && !ctx.rowIndexInfo && !ctx.multiCFSerInfo;
}

// Gathers the small pieces of a walk for a ByteWriter. The end of what it holds, `out`, travels as
// an argument and a result: in a member it would be reloaded after every byte that is stored.
class Stage {
 public:
  explicit Stage(ByteWriter* w) : w_(w) {}

  uint8_t* begin() { return bytes_; }
  ByteWriter* writer() const { return w_; }
  uint32_t Offset(const uint8_t* out) const { return w_->getWriterOffset() + (out - bytes_); }

  [[gnu::noinline]] uint8_t* Flush(uint8_t* out) {
    w_->WriteBytes(bytes_, out - bytes_);
    return bytes_;
  }

  // For one field: its descriptors and two calls of Put.
  uint8_t* MakeRoom(uint8_t* out) { return out > bytes_ + kFull ? Flush(out) : out; }

  // Short copies are two moves that overlap, which is quicker than a call.
  IN_LOOP uint8_t* Put(uint8_t* out, const void* data, uint32_t n) {
    const auto* from = static_cast<const uint8_t*>(data);
    if (n < 8) {
      if (n >= 4) return PutEnds<4>(out, from, n);
      if (n >= 2) return PutEnds<2>(out, from, n);
      return n ? PutEnds<1>(out, from, n) : out;
    }
    if (n <= 16) return PutEnds<8>(out, from, n);
    if (n <= 32) return PutEnds<16>(out, from, n);
    if (n <= 64) return PutEnds<32>(out, from, n);
    if (n <= kLongest) return static_cast<uint8_t*>(mempcpy(out, from, n));
    // A long piece goes straight to the writer. What is already staged has to go first, or the
    // bytes would come out in the wrong order.
    out = Flush(out);
    w_->WriteBytes(from, n);
    return out;
  }

 private:
  static constexpr uint32_t kFull = 2048, kLongest = 256;

  // Copies n bytes as their first and their last kEnd, so n must lie between kEnd and 2 * kEnd:
  // with less, the moves would leave the data, and with more, they would miss its middle. For n =
  // 6 and kEnd = 4 they cover bytes 0 to 3 and 2 to 5.
  template <uint32_t kEnd>
  static uint8_t* PutEnds(uint8_t* out, const uint8_t* from, uint32_t n) {
    memcpy(out, from, kEnd);
    memcpy(out + n - kEnd, from + n - kEnd, kEnd);
    return out + n;
  }

  ByteWriter* w_;
  // After MakeRoom at most kFull bytes are in use. The rest has room for the descriptors of one
  // field and for two pieces of up to kLongest, its key and its value. A field with a third Put
  // would need a larger buffer.
  uint8_t bytes_[kFull + ByteWriter::kSmallPiece + 2 * kLongest];
};

// The context while a walk is inside a map or an array.
template <bool kPlain>
class Inside {
 public:
  // `holder` is null for the document that the walk starts at.
  Inside(DocumentSerializeContext* ctx, const DocKeyValue* holder, const Document& doc)
      : ctx_(ctx),
        outerTs_(ctx->parentTs),
        outerElements_(ctx->numElementsInArray),
        outerInArray_(ctx->isArrayInDocPath_) {
    ctx->depth++;
    if (!kPlain && holder && ctx->storeFullTs_) {
      // The time is a member because the context points to it while the walk is below this field.
      // The document at the start has no holder and keeps the parent time that the context came
      // with.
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
  // Runs on a refusal too, so the context gets its former values back. The plain walk has not
  // changed parentTs and skips it.
  ~Inside() {
    ctx_->depth--;
    if (!kPlain) ctx_->parentTs = outerTs_;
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

// Both passes must skip the same fields. If only one did, the size stored before a map would not
// match its bytes, and PutField would fail.
bool IsLeftOut(const DocKeyValue* kv, DocumentSerializeContext* ctx) {
  return ctx->multiCFSerInfo &&
         isFamilyRoot(ctx->multiCFSerInfo, ctx->numMultiCFSerInfo, kv, ctx->multiCFSearchHint);
}

// A size of 0, for a document that can't be written.
uint32_t Refuse(DocumentSerializeContext* ctx, int err = EINVAL) {
  // The first error stays. A decoding error deep in the document is therefore not replaced by
  // EINVAL while the refusal passes up through the enclosing maps.
  if (!ctx->error) ctx->error = err;
  return 0;
}

}  // namespace

// The size of a value is stored before its bytes, so a map can't be written until its content is
// sized. To encode a body, Size goes down through BodySize, FieldSize and WithValueSize, which
// calls BodySize again for a nested map or array, and the results stay in valueSize_. Write goes
// down through PutBody and PutField and takes them from there. Neither the fields nor the
// context's options may change between the two.
class DocumentWriter {
 public:
  static uint32_t Size(Document& doc, DocumentSerializeContext* ctx) {
    if (!ctx->isRoot_) return RootBodySize(doc, ctx);
    const bool keepsBody = !doc.IsFullyDecoded() && !ctx->rowIndexInfo && !ctx->multiCFSerInfo;
    if (keepsBody && KeepsHeader(doc)) return doc.undecoded_.size();
    // The old header ends at bufOffset_ and is written anew, so only the rest counts: 500 bytes
    // with a bufOffset_ of 12 give a body of 488.
    const uint64_t body =
        keepsBody ? doc.undecoded_.size() - doc.bufOffset_ : RootBodySize(doc, ctx);
    if (!keepsBody) doc.rootTimeDescriptor_.SetVersion(JsonRowColVersion0);
    // The walk above sets hasDeletes_ when it meets a delete marker. So this has to follow the
    // walk, and come before the header is sized.
    if (ctx->hasDeletes_) doc.rootTimeDescriptor_.SetHasDeletes(true);
    const uint64_t size = doc.rootTimeDescriptor_.GetRowColSerializedSize(ctx) +
                          doc.timeDescriptor_.GetRowColSerializedSize(ctx) + body;
    // A refused body counts as 0, but with the header added the sum looks like a real size, so the
    // error is tested as well.
    return ctx->error || size > kMaxSize ? Refuse(ctx) : size;
  }

  // Follows Size.
  static int Write(Document& doc, ByteWriter* w, DocumentSerializeContext* ctx) {
    // If Size could not keep the body, it has decoded the document, so this test needs no look at
    // the row index or the families.
    const bool keepsBody = !doc.IsFullyDecoded();
    const bool keepsHeader = keepsBody && KeepsHeader(doc);
    if (ctx->isRoot_ && !keepsHeader) {
      // The flag is cleared in a copy, so the document's own descriptor stays as it is.
      RootTimeDescriptor header = doc.rootTimeDescriptor_;
      if (!keepsBody) header.SetHasCompression(false);
      header.RowColSerialize(w, ctx);
      doc.timeDescriptor_.RowColSerialize(w, ctx);
      if (ctx->rowIndexInfo) FillRowIndexHeader(doc, &ctx->rowIndexInfo->rowIdxHeader);
    }
    if (!keepsBody) {
      return Staged(w, [&](Stage* stage, uint8_t* out) {
        return IsPlain(*ctx) ? PutBody<true>(out, doc, nullptr, stage, ctx)
                             : PutBody<false>(out, doc, nullptr, stage, ctx);
      });
    }
    const StringRef kept = doc.undecoded_.substr(keepsHeader ? 0 : doc.bufOffset_);
    w->WriteBytes(kept.data(), kept.size());
    return w->overflowed() ? EINVAL : 0;
  }

  // `put` returns the end of what it has staged, or null if it fails.
  static int Staged(ByteWriter* w, auto put) {
    Stage stage(w);
    uint8_t* end = put(&stage, stage.begin());
    // On a failure the staged bytes are dropped, but earlier flushes have reached the writer,
    // whose output is then incomplete. Overflow is tested last because this flush can cause it,
    // too.
    if (end) stage.Flush(end);
    return !end || w->overflowed() ? EINVAL : 0;
  }

  // Gives `use` the size of the value and a type that is laid out like the value's. That is a
  // constant in each call, so that the arithmetic of the size byte folds away.
  template <bool kPlain>
  IN_LOOP static uint64_t WithValueSize(const DocKeyValue& kv, DocumentSerializeContext* ctx,
                                        auto use) {
    const FIELDTYPE type = kv.GetType();
    switch (type) {
      case FIELD_TYPE_NULL:
        if (kv.IsDeleteMarker()) ctx->hasDeletes_ = true;
        return use(FIELD_TYPE_NULL, 0);
      case FIELD_TYPE_BOOL:
        return use(FIELD_TYPE_BOOL, 0);
      case FIELD_TYPE_INT8 ... FIELD_TYPE_DOUBLE:
        return use(FIELD_TYPE_INT64, kFieldLayouts[type].fixedWidth);
      case FIELD_TYPE_UTF8:
      case FIELD_TYPE_BINARY:
        return use(FIELD_TYPE_BINARY, kv.value_->value.v_binary->len);
      case FIELD_TYPE_DECIMAL:
        return use(FIELD_TYPE_DECIMAL,
                   DecimalSizeDescriptor::GetSerializedSize(kv.value_->value.v_decimal));
      case FIELD_TYPE_DATE ... FIELD_TYPE_INTERVAL:
        return use(FIELD_TYPE_DATE, DocRowColHelper::GetInt64Size(kv.value_->value.v_timestamp));
      case FIELD_TYPE_DOCUMENT:
      case FIELD_TYPE_ARRAY:
        // `use` is not called here, so valueSize_ keeps its old content. Callers must look at
        // ctx->error, since 0 is also the size of a null or a bool.
        if (!kv.Container()) return Refuse(ctx);
        return use(FIELD_TYPE_DOCUMENT, BodySize<kPlain>(*kv.Container(), &kv, ctx));
      default:
        return RefuseType(type, ctx);
    }
  }

  template <bool kPlain>
  IN_LOOP static uint64_t FieldSize(DocKeyValue& kv, bool isElement,
                                    DocumentSerializeContext* ctx) {
    auto withHead = [&](FIELDTYPE like, uint32_t valueSize) IN_LOOP {
      kv.valueSize_ = valueSize;
      // The type, the value and the time, which takes one byte in a plain walk: a value of 4 bytes
      // gives 1 + 4 + 1 = 6 before the rest.
      const uint64_t size =
          uint64_t{1} + valueSize + (kPlain ? 1 : kv.timeDescriptor_.GetRowColSerializedSize(ctx));
      if (!isElement) {
        return size + Sizes(like, kv.keySize_, valueSize, false).GetSerializedSize() +
               OrderOfFieldSerializedSize(kv.orderOfField_) + kv.keySize_;
      }
      // An element has an index in place of order and key. One without it is refused, so PutHead
      // can use the pointer untested.
      return size + Sizes(like, 0, valueSize, true).GetSerializedSize() +
             (kv.arrayIndexDescriptor_ ? kv.arrayIndexDescriptor_->GetRowColSerializedSize(ctx)
                                       : Refuse(ctx));
    };
    return WithValueSize<kPlain>(kv, ctx, withHead);
  }

  template <bool kPlain>
  IN_LOOP static uint8_t* PutField(uint8_t* out, const DocKeyValue& kv, Stage* stage,
                                   DocumentSerializeContext* ctx) {
    const FIELDTYPE type = kv.value_->type;
    const DocValue::Storage value = kv.value_->value;
    const uint32_t size = kv.valueSize_;
    out = stage->MakeRoom(out);
    *out++ = type;
    switch (type) {
      case FIELD_TYPE_NULL:
        return PutHead(out, kv, FIELD_TYPE_NULL, 0, stage, *ctx);
      case FIELD_TYPE_BOOL:
        // A bool has no bytes after its head. Its value, 0 or 1, is passed where other types pass
        // their size.
        return PutHead(out, kv, FIELD_TYPE_BOOL, value.v_bool, stage, *ctx);
      case FIELD_TYPE_INT8 ... FIELD_TYPE_DOUBLE:
        out = PutHead(out, kv, FIELD_TYPE_INT64, size, stage, *ctx);
        return PutNumber(out, value.v_int64, size);
      case FIELD_TYPE_UTF8:
      case FIELD_TYPE_BINARY:
        out = PutHead(out, kv, FIELD_TYPE_BINARY, size, stage, *ctx);
        return stage->Put(out, value.v_binary->data, size);
      case FIELD_TYPE_DECIMAL:
        // A decimal goes to the writer directly, so its head must have left the buffer by then.
        out = stage->Flush(PutHead(out, kv, FIELD_TYPE_DECIMAL, size, stage, *ctx));
        DecimalSizeDescriptor::Serialize(value.v_decimal, stage->writer());
        return out;
      case FIELD_TYPE_DATE ... FIELD_TYPE_INTERVAL:
        out = PutHead(out, kv, FIELD_TYPE_DATE, size, stage, *ctx);
        return PutNumber(out, value.v_int64, size);
      case FIELD_TYPE_DOCUMENT:
      case FIELD_TYPE_ARRAY: {
        out[-1] = value.v_doc->asDocValue_.type;
        out = PutHead(out, kv, FIELD_TYPE_DOCUMENT, size, stage, *ctx);
        // An offset and not a pointer, because PutBody may flush and begin the buffer again. If
        // the head ends at 130 and the size is 40, the body has to end at 170.
        const uint32_t end = stage->Offset(out) + size;
        out = PutBody<kPlain>(out, *value.v_doc, &kv, stage, ctx);
        // A field that two parents share has one size, but their times may ask for two.
        return out && stage->Offset(out) == end ? out : nullptr;
      }
      default:
        return nullptr;
    }
  }

 private:
  // A lazy root goes out as it came, unless it came without a row time.
  static bool KeepsHeader(const Document& doc) {
    return RootTimeDescriptor::HasValidTimeDescriptor(doc.undecoded_[0]);
  }

  [[gnu::cold]] static uint32_t RefuseType(FIELDTYPE type, DocumentSerializeContext* ctx) {
    KTRACE(DB, Err, "Invalid type (%u) in the json document", type);
    return Refuse(ctx);
  }

  IN_LOOP static KeyValueSizeDescriptor Sizes(FIELDTYPE like, uint32_t keySize, uint32_t valueSize,
                                              bool isElement) {
    KeyValueSizeDescriptor sizes;
    sizes.Init(like, keySize, valueSize, isElement ? sizes.kBitsForElement : sizes.kBitsByType);
    return sizes;
  }

  // All between the type and the value.
  IN_LOOP static uint8_t* PutHead(uint8_t* out, const DocKeyValue& kv, FIELDTYPE like,
                                  uint32_t size, Stage* stage,
                                  const DocumentSerializeContext& ctx) {
    if (kv.isArrayElement_) {
      out = Sizes(like, 0, size, true).Put(out, 0, size);
      return kv.arrayIndexDescriptor_->Put(kv.timeDescriptor_.Put(out, ctx), ctx);
    }
    const uint32_t keySize = kv.keySize_, order = kv.orderOfField_;
    out = Sizes(like, keySize, size, false).Put(out, keySize, size);
    out = OrderOfFieldDescriptor(order).Put(kv.timeDescriptor_.Put(out, ctx), order, 0);
    return stage->Put(out, kv.key_, keySize);
  }

  // The nodes of a wide document do not fit the processor's cache, and each is found through the
  // one before. But an arena has put what belongs to a child between it and its neighbour.
  IN_LOOP static void FetchAhead(std::span<DocKeyValue* const> next) {
    if (next.size() < 32) return;
    const auto from = reinterpret_cast<uintptr_t>(next[2]),
               to = reinterpret_cast<uintptr_t>(next[3]);
    // The subtraction is unsigned: if the second node lies lower or is null, the distance wraps to
    // a huge number and nothing is fetched.
    if (to - from > 2 * Arena::kDefaultBlockSz) return;
    for (uintptr_t at = from; at < to; at += 64) __builtin_prefetch(reinterpret_cast<void*>(at));
  }

  static uint32_t RootBodySize(Document& doc, DocumentSerializeContext* ctx) {
    return IsPlain(*ctx) ? BodySize<true>(doc, nullptr, ctx) : BodySize<false>(doc, nullptr, ctx);
  }

  template <bool kPlain>
  [[gnu::flatten]] static uint32_t BodySize(Document& doc, const DocKeyValue* holder,
                                            DocumentSerializeContext* ctx) {
    // Inside counts the depth up after this test, so with a start at 0, kMaxNesting levels pass
    // and the next is refused. PutBody needs no such test, as it follows a walk that passed.
    if (ctx->depth == kMaxNesting) return Refuse(ctx);
    if (!doc.IsFullyDecoded() || doc.decodeError_) {
      if (int err = doc.EnsureFullyDecoded()) return Refuse(ctx, err);
    }
    const Inside<kPlain> inside(ctx, holder, doc);
    const bool isArray = doc.IsArray();
    uint64_t size = 1;  // the end marker
    for (auto next = doc.children(); !next.empty(); next = next.subspan(1)) {
      DocKeyValue* const kv = next[0];
      FetchAhead(next);
      if (!kv || (!kPlain && IsLeftOut(kv, ctx))) continue;
      // The size is worked out by the kind of container, but PutHead goes by the field's own flag.
      // If they differed, the bytes would not match the size.
      if (kv->isArrayElement_ != isArray) return Refuse(ctx);
      size += FieldSize<kPlain>(*kv, isArray, ctx);
      if (ctx->error || size > kMaxSize) return Refuse(ctx);
    }
    return size;
  }

  template <bool kPlain>
  [[gnu::flatten]] static uint8_t* PutBody(uint8_t* out, Document& doc, const DocKeyValue* holder,
                                           Stage* stage, DocumentSerializeContext* ctx) {
    // The order of the children does not change their total size, so the size pass can do without
    // sorting.
    if (!doc.sorted_) doc.SortChildren();
    const Inside<kPlain> inside(ctx, holder, doc);
    RowIndexInfo* index = kPlain || doc.IsArray() ? nullptr : ctx->rowIndexInfo;
    for (auto next = doc.children(); !next.empty(); next = next.subspan(1)) {
      DocKeyValue* const kv = next[0];
      FetchAhead(next);
      if (!kv || (!kPlain && IsLeftOut(kv, ctx))) continue;
      if (index) index->PushAndSave(kv, !holder, stage->Offset(out), ctx);
      out = PutField<kPlain>(out, *kv, stage, ctx);
      if (!out) return nullptr;
      if (index) index->Pop();
    }
    out = stage->MakeRoom(out);
    *out++ = FIELD_TYPE_EOD;
    return out;
  }
};

uint32_t DocKeyValue::GetValueSize(DocumentSerializeContext* ctx) {
  return DocumentWriter::WithValueSize<false>(*this, ctx,
                                              [](FIELDTYPE, uint32_t size) { return size; });
}

uint32_t DocKeyValue::GetRowColSerializedSize(DocumentSerializeContext* ctx) {
  const uint64_t size = DocumentWriter::FieldSize<false>(*this, isArrayElement_, ctx);
  return ctx->error || size > kMaxSize ? Refuse(ctx) : size;
}

// GetRowColSerializedSize must have run on this field with the same context, as valueSize_ is set
// there. If it was refused, its error is returned and nothing is written.
int DocKeyValue::RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const {
  if (ctx->error) return ctx->error;
  return DocumentWriter::Staged(w, [&](Stage* stage, uint8_t* out) {
    return DocumentWriter::PutField<false>(out, *this, stage, ctx);
  });
}

void Document::InitContext(bool storeFullTs, DocumentSerializeContext* ctx) const {
  ctx->isRoot_ = true;
  ctx->storeFullTs_ = storeFullTs;
  ctx->rowTs = GetRowTs();
  // The context now points into itself, so a copy of it would still refer to the rowTs of this
  // one.
  ctx->parentTs = &ctx->rowTs;
  // Starts from the document's own flag, because an undecoded body may be passed on without a walk
  // that would find its delete markers.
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
  // An encoded document has at least its end marker, so a size of 0 means a refusal.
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

// Sizes the document once and allocates exactly that much. `stored` points into the arena and must
// not outlive it; on an error it is left as it was.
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
