// Reading a stored Document.
#include <utility>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/document_compression.h"
#include "fs/common/rowfmt/size_descriptor.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A type byte holds the kind, and above that the operation.
constexpr int kKindBits = 5;
// The byte 39 is kind 7, a 64-bit integer, with operation 1: 39 % 32 is 7, and 39 >> 5 is 1.
FIELDTYPE KindOf(uint8_t typeByte) { return static_cast<FIELDTYPE>(typeByte % (1 << kKindBits)); }

std::span<JsonParserCallbacks* const> Callbacks(const DocumentSerializeContext& ctx) {
  return {ctx.parserCbList, ctx.numParserCbs};
}

}  // namespace

// Reads fields recursively: Body guards the depth and calls Fields, which calls Field for each
// type byte; Field reads the sizes, times and key in Head and the contents in Value, which calls
// Body again for a map or an array. All levels share one reader and one context, so whatever a
// level changes in the context it must put back. Keys and byte values point into the reader's
// bytes, which must therefore outlive the document.
class DocumentParser {
 public:
  DocumentParser(Arena* arena, ByteReader* reader, DocumentSerializeContext* ctx)
      : arena_(arena), r_(reader), ctx_(ctx) {}

  // Appends fields up to the end marker.
  int Body(Document* doc) {
    // Bounds the recursion, whose depth is otherwise up to the input. The root's body counts as
    // one level.
    if (ctx_->depth >= kMaxNesting) return r_->Fail(EINVAL);
    const bool wasEmpty = doc->NumChild() == 0;
    ctx_->depth++;
    const int err = Fields(doc);
    ctx_->depth--;
    // Stored order counts as sorted only if nothing was there before these fields were appended.
    doc->sorted_ = wasEmpty;
    return err;
  }

  // The rest of a field, into the room that ValueRoom asks for.
  [[gnu::always_inline]] int Field(uint8_t typeByte, DocKeyValue* kv, byte_t* room) {
    // The type byte has been taken already, so the field began one byte back.
    const uint32_t offset = r_->curLoc() - 1;
    DocValue* value = kv->value_ = new (room) DocValue;
    const FIELDTYPE type = KindOf(typeByte);
    // Must come before Head and Value, which look up sizes by type.
    if (type == FIELD_TYPE_EOD || type >= kFieldTypes) return InvalidType(type);
    if (int err = Head(type, kv)) return err;

    // The callbacks, and whoever gets the document after a failure, find a value that is whole.
    value->type = type;
    value->opType = static_cast<OPTYPE>(typeByte >> kKindBits);
    if (value->IsBytes()) {
      // Sits right behind the DocValue, in the extra room that ValueRoom adds for these two kinds.
      // The two places must agree on which kinds those are.
      value->value.v_binary = new (value + 1) BinaryValue{};
    } else if (value->IsDocument()) {
      value->value.v_doc = ArenaNew<Document>(arena_, arena_, false, value->IsArray());
    } else if (value->IsDecimal()) {
      value->value.v_decimal = DocValue::AllocDecimalValue(arena_);
    }
    // Runs once the key and times are known but before the contents are read. An error from a
    // callback ends the parse.
    if (int err = ctx_->numParserCbs ? StartNode(kv, offset) : 0) return err;
    if (int err = Value(kv, value)) return err;
    return ctx_->numParserCbs ? EndNode(kv) : 0;
  }

  static size_t ValueRoom(uint8_t typeByte) {
    const bool isBytes =
        KindOf(typeByte) == FIELD_TYPE_UTF8 || KindOf(typeByte) == FIELD_TYPE_BINARY;
    return sizeof(DocValue) + (isBytes ? sizeof(BinaryValue) : 0);
  }

 private:
  int Fields(Document* doc) {
    const bool isArray = doc->IsArray();
    // A zero byte is the end marker, but the loop also ends when the reader runs out, so the error
    // is checked after it.
    while (const uint8_t typeByte = r_->TakeByte()) {
      // The field, its value and the header of a byte value share one allocation.
      byte_t* room = arena_->AllocateAligned(sizeof(DocKeyValue) + ValueRoom(typeByte));
      auto* kv = new (room) DocKeyValue(arena_, isArray);
      if (int err = Field(typeByte, kv, room + sizeof(DocKeyValue))) {
        // A map or an array has its whole children to show, and its failure is traced already.
        if (kv->Container() || !r_->error()) {
          // Keeps what was read, so that a caller with only the start of a document can still look
          // at it.
          doc->AppendElement(kv, false);
        } else if (!ctx_->targetKey) {
          // With a targetKey, running out of bytes is not traced.
          KTRACE(DB, Err, "Failed to parse the child type %d", typeByte);
        }
        return err;
      }
      doc->AppendElement(kv, false);
    }
    if (r_->error() && !ctx_->targetKey) {
      KTRACE(DB, Err, "Failed to parse the doc as %s failed", doc->NumChild() ? "peek" : "read");
    }
    return r_->error();
  }

  [[gnu::always_inline]] int Head(FIELDTYPE type, DocKeyValue* kv) {
    KeyValueSizeDescriptor sizes;
    // Elements have no key, so their sizes are laid out differently from those of named fields.
    sizes.Init(type, kv->isArrayElement_ ? sizes.kBitsForElement : sizes.kBitsByType);
    // Not checked here: the reader keeps its error, and the return at the end of Head reports it.
    sizes.Deserialize(&kv->keySize_, &kv->valueSize_, r_);
    kv->timeDescriptor_.ParseFromRowCol(r_, ctx_);
    if (kv->isArrayElement_) {
      kv->arrayIndexDescriptor_ = ArenaNew<ArrayIndexDescriptor>(arena_);
      return kv->arrayIndexDescriptor_->ParseFromRowCol(r_, ctx_);
    }
    DeserializeOrderOfField(r_, &kv->orderOfField_);
    const StringRef key = r_->TakeBytes(kv->keySize_);
    kv->key_ = key.data();
    // If the bytes ran out, the key is shorter than announced. The size must follow, or it would
    // reach past the buffer.
    kv->keySize_ = key.size();
    return r_->error();
  }

  [[gnu::always_inline]] int Value(DocKeyValue* kv, DocValue* value) {
    switch (value->type) {
      case FIELD_TYPE_NULL:
        // Only noted here; ParseDocBody passes it on to the root once all levels are read.
        if (kv->IsDeleteMarker()) ctx_->hasDeletes_ = true;
        break;
      case FIELD_TYPE_BOOL:
        // A bool has no bytes of its own: its value is stored as the value size, which is then
        // cleared.
        value->value.v_bool = kv->valueSize_ != 0;
        kv->valueSize_ = 0;
        break;
      case FIELD_TYPE_UTF8:
      case FIELD_TYPE_BINARY: {
        const StringRef bytes = r_->TakeBytes(kv->valueSize_, EINVAL);  // even if partial
        *value->value.v_binary = {reinterpret_cast<const uint8_t*>(bytes.data()),
                                  static_cast<uint32_t>(bytes.size())};
        break;
      }
      case FIELD_TYPE_DECIMAL:
        return DecimalSizeDescriptor::Deserialize(r_, value->value.v_decimal, arena_);
      case FIELD_TYPE_DATE ... FIELD_TYPE_INTERVAL:
        // The value has to fit into 64 bits.
        if (kv->valueSize_ > 8) return r_->Fail(EINVAL);
        value->value.v_timestamp = static_cast<int64_t>(r_->Take(kv->valueSize_));
        break;
      case FIELD_TYPE_DOCUMENT:
      case FIELD_TYPE_ARRAY: {
        // The children's times are read with this field's update time as parentTs. The outer one
        // is put back even after a failure, because the next sibling needs it.
        const TimeAndUniq* outer =
            std::exchange(ctx_->parentTs, kv->timeDescriptor_.GetUpdateTime());
        const int err = Body(value->value.v_doc);
        ctx_->parentTs = outer;
        return err;
      }
      default:  // a narrower number is the low bytes of the widest
        value->value.v_int64 =
            static_cast<int64_t>(r_->Take(kFieldLayouts[value->type].fixedWidth));
    }
    return r_->error();
  }

  int InvalidType(FIELDTYPE type) {
    KTRACE(DB, Err, "Invalid type (%u) in the json document", type);
    return r_->Fail(EINVAL);
  }

  // A callback's error is returned but not set in the reader. By that, Fields tells a refused
  // field, which is whole, from one that was cut off. Sets may leave a callback null.
  int StartNode(DocKeyValue* kv, int offset) {
    for (const JsonParserCallbacks* set : Callbacks(*ctx_)) {
      if (int err = set->KvStartNode ? set->KvStartNode(set->ctx, kv, offset) : 0) {
        KTRACE(DB, Err, "Json parser startnode callback failed with error %u", err);
        return err;
      }
    }
    return 0;
  }

  int EndNode(DocKeyValue* kv) {
    for (const JsonParserCallbacks* set : Callbacks(*ctx_)) {
      if (int err = set->KvEndNode ? set->KvEndNode(set->ctx, kv) : 0) {
        KTRACE(DB, Err, "Json parser endnode callback failed with error %u", err);
        return err;
      }
    }
    return 0;
  }

  Arena* arena_;
  ByteReader* r_;
  DocumentSerializeContext* ctx_;
};

int DocKeyValue::ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx) {
  const uint8_t typeByte = r->TakeByte();
  if (r->error()) {
    KTRACE(DB, Err, "ByteReader 0x%p ran out of bytes, error %u", static_cast<void*>(r),
           r->error());
    return r->error();
  }
  // The field exists already, so only the value's room is allocated.
  return DocumentParser(arena_, r, ctx)
      .Field(typeByte, this, arena_->AllocateAligned(DocumentParser::ValueRoom(typeByte)));
}

int Document::ParseDocHeader(ByteReader* b, DocumentSerializeContext* ctx) {
  if (int err = rootTimeDescriptor_.ParseFromRowCol(b, ctx)) return err;
  if (int err = timeDescriptor_.ParseFromRowCol(b, ctx)) return err;
  // From now on the same context leads ParseFromRowColWithCtx straight to a body.
  ctx->isRoot_ = false;
  isRoot_ = true;
  sorted_ = numChild_ == 0;
  uncompressedDocBodySize_ = 0;
  if (!rootTimeDescriptor_.HasCompression()) return 0;
  // Looks at the bytes without taking them, so the reader stays at the compressed body for
  // ParseDocBody.
  const int err = RowColCompressor::SizeAfterDecompression(b->rest(), &uncompressedDocBodySize_);
  return err ? b->Fail(err) : 0;
}

// For a compressed document ParseDocHeader must have run before, since it finds the expanded size
// that the buffer is made from.
int Document::ParseDocBody(ByteReader* breader, DocumentSerializeContext* ctx) {
  // A nested body lies within one that is expanded already.
  if (ctx->depth > 0) return DocumentParser(arena_, breader, ctx).Body(this);
  ByteReader expanded;
  if (rootTimeDescriptor_.HasCompression()) {
    const uint32_t room =
        RowColCompressor::ComputeBufSizeForDecompression(uncompressedDocBodySize_);
    // In the arena, because keys and values will point into it for as long as the document lives.
    auto* body = reinterpret_cast<char*>(arena_->Allocate(room));
    uint32_t size;
    if (int err = RowColCompressor::Decompress(breader, body, room, &size)) {
      KTRACE(DB, Err, "decompression of doc failed %d", err);
      return err;
    }
    expanded.Init(body, size, false);
    breader = &expanded;
  }
  ctx->hasDeletes_ = false;
  const int err = DocumentParser(arena_, breader, ctx).Body(this);
  // Also after a failure, for the fields that were read until then.
  if (ctx->hasDeletes_) rootTimeDescriptor_.SetHasDeletes(true);
  return err;
}

int Document::ParseFromRowColWithCtx(ByteReader* b, DocumentSerializeContext* ctx) {
  if (!ctx->isRoot_) return ParseDocBody(b, ctx);
  // Taken before the header is read, so that bufOffset_ can be counted from the start.
  const StringRef stored = b->rest();
  if (int err = ParseDocHeader(b, ctx)) return err;
  // Keeps the bytes for EnsureFullyDecoded, which needs them to be still there. If 100 bytes are
  // stored and 80 are left after the header, bufOffset_ is 20. No callback runs on this path.
  if (!ctx->fullDecode_ && numAllocChild_ == 0) {
    undecoded_ = stored;
    bufOffset_ = stored.size() - b->left();
    return 0;
  }
  for (const JsonParserCallbacks* set : Callbacks(*ctx)) {
    if (set->DocStartNode) set->DocStartNode(set->ctx, this);
  }
  // A failure doesn't return at once, so each DocStartNode is matched by its DocEndNode.
  const int err = ParseDocBody(b, ctx);
  for (const JsonParserCallbacks* set : Callbacks(*ctx)) {
    if (set->DocEndNode) set->DocEndNode(set->ctx, this);
  }
  return err;
}

int Document::ParseFromRowCol(ByteReader* b, JsonParserCallbacks* const* dcb, uint32_t numParserCbs,
                              bool fullDecode) {
  if (numParserCbs > kNumParserCbs) return EINVAL;
  DocumentSerializeContext ctx;
  InitContext(false, &ctx);
  // Set after InitContext, so that it can't overwrite them.
  ctx.parserCbList = dcb;
  ctx.numParserCbs = numParserCbs;
  ctx.fullDecode_ = fullDecode;
  return ParseFromRowColWithCtx(b, &ctx);
}

int Document::EnsureFullyDecoded() {
  if (IsFullyDecoded()) return decodeError_;
  // Emptied before parsing, so the bytes are decoded once at most. If that fails, decodeError_
  // answers later calls.
  const StringRef body = std::exchange(undecoded_, {}).substr(bufOffset_);
  ByteReader reader(body.data(), body.size());
  DocumentSerializeContext ctx;
  InitContext(false, &ctx);
  return decodeError_ = ParseDocBody(&reader, &ctx);
}

}  // namespace kivo::fs
