// A JSON document in memory: a map of fields or an array of elements. docs/rows.md is the guide.
#pragma once

#include <span>

#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/dockeyvalue.h"
#include "fs/common/rowfmt/field_path.h"
#include "fs/common/rowfmt/json_record_base.h"

namespace kivo::fs {

class RowIndexHeader;

// Lives in an arena with all it holds, and borrows names, values and the bytes it was parsed from.
// Its children stand in slots, of which deleting leaves some empty. Nothing locks: many threads may
// read a document that none changes, but sizing and writing do change it.
class Document final : public JsonRecordBase {
 public:
  // SET also stamps a root as deleted, so that it replaces the stored row; APPEND merges into it.
  enum SetOrAppend : uint32_t { SET, APPEND };

  Document(Arena* arena, bool isRoot, bool isArray) : arena_(arena), isRoot_(isRoot) {
    asDocValue_.value.v_doc = this;
    SetIsArray(isArray);
  }
  Document& operator=(const Document&) = delete;
  static Document* Alloc(Arena* arena, bool isRoot = true, bool isArray = false);

  // A copy that shares nothing; a new root with only the header of `doc`.
  Document* CopyToArena(Arena* arena) const;
  static Document* ParseDocumentHeader(Arena* arena, const Document* doc);

  Arena* GetArena() const { return arena_; }
  DocValue* AsDocValue() { return &asDocValue_; }
  bool IsArray() const { return asDocValue_.IsArray(); }
  void SetIsArray(bool is) { asDocValue_.type = is ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT; }
  bool IsRoot() const { return isRoot_; }
  void SetIsRoot(bool is) { isRoot_ = is; }
  void* getJsonCtx() const { return jsonCtx_; }  // the record that wraps it, if any
  void setJsonCtx(void* record) { jsonCtx_ = record; }
  bool IsParsedFromRowIndexHeader() const { return isParsedFromRowIndexHeader_; }
  void SetIsParsedFromRowIndexHeader(bool is) { isParsedFromRowIndexHeader_ = is; }
  bool CreatedWithJsonProjectionWithArray() const { return createdWithJsonProjectionWithArray_; }
  void SetCreatedWithJsonProjectionWithArray(bool is) { createdWithJsonProjectionWithArray_ = is; }

  // ---- Times. Only a root's are stored: a nested document has those of its field.

  TimeDescriptor& timeDescriptor() { return timeDescriptor_; }
  const TimeDescriptor& timeDescriptor() const { return timeDescriptor_; }
  RootTimeDescriptor& rootTimeDescriptor() { return rootTimeDescriptor_; }
  const RootTimeDescriptor& rootTimeDescriptor() const { return rootTimeDescriptor_; }
  const TimeAndUniq& GetRowTs() const { return *rootTimeDescriptor_.GetTimestamp(); }
  void SetRowTs(const TimeAndUniq& time) { rootTimeDescriptor_.SetTimestamp(time); }
  void SetCreateTimeValid(const TimeAndUniq& time) { timeDescriptor_.SetCreateTime(time); }
  void SetUpdateTimeValid(const TimeAndUniq& time) { timeDescriptor_.SetUpdateTime(time); }
  void SetDeleteTimeValid(const TimeAndUniq& time) { timeDescriptor_.SetDeleteTime(time); }
  bool HasDeletes() const { return rootTimeDescriptor_.HasDeletes(); }

  // ---- Children. A root that was parsed lazily shows none before EnsureFullyDecoded.

  std::span<DocKeyValue* const> children() const { return {child_, numChild_}; }  // with nulls
  uint32_t NumChild() const { return numChild_; }
  uint32_t NumNonNullChild() const;
  DocKeyValue* GetKeyValueAtIndex(uint32_t slot) const {  // null beyond the end, so also for -1
    return slot < numChild_ ? child_[slot] : nullptr;
  }
  DocKeyValue* GetChildAt(uint32_t slot) const { return GetKeyValueAtIndex(slot); }
  DocKeyValue* GetChild(uint32_t slot) const { return GetKeyValueAtIndex(slot); }
  DocKeyValue* GetKeyValueAtOrderIndex(uint32_t order) const;  // a scan: quadratic in a loop

  void AppendElement(DocKeyValue* kv, bool setOrderOfField) {
    if (numChild_ == numAllocChild_) Grow();
    if (setOrderOfField) kv->setOrderOfField(numChild_);
    child_[numChild_++] = kv;
    sorted_ = false;
  }
  void RemoveChildAt(uint32_t slot) { child_[slot] = nullptr; }

  // The slot of a child, or -1. Names are searched by halves if sorted, else one by one. An element
  // with an absolute index is found by that, an associative one by its slot.
  int FindElement(const char* name, uint32_t len) const;
  int FindElement(uint32_t index) const;
  int FindElement(const PathSegment& segment) const;  // as an index in an array, else as a name
  int FindElementInArray(uint32_t index) const;
  int FindElementInArray(const ArrayIndexDescriptor* index) const;
  // The child that stands where `kv` does in another version; *badPath if one is in an array and
  // the other not.
  DocKeyValue* GetKeyValueAt(const DocKeyValue* kv, bool* badPath) const;

  // Sorts by name, empty slots first. Elements stay as they are.
  void SortChildren();
  void SortRecursive();
  bool IsSorted() const { return sorted_; }
  void SetIsSorted(bool is) { sorted_ = is; }

  // Slot by slot, so sort first; an empty slot equals nothing. The strong form wants numbers of the
  // same kind, on this level only.
  bool Equals(const Document* other) const { return SameChildren(other, false); }
  bool StronglyEquals(const Document* other) const { return SameChildren(other, true); }

  // ---- Reading by path. Null for a malformed one. Only GetValueAtPath takes a final "[]".

  const DocKeyValue* GetKeyValueAtPath(JsonFieldNameParser* path) const;
  const DocKeyValue* GetKeyValueAtPath(const char* path, uint32_t len) const;
  DocKeyValue* GetMutableKeyValueAtPath(JsonFieldNameParser* path);
  DocKeyValue* GetMutableKeyValueAtPath(const char* path, uint32_t len);
  DocValue* GetValueAtPath(JsonFieldNameParser* path) const;
  DocValue* GetValueAtPath(const char* path, uint32_t len) const;

  DocValue* getValue(StringRef field) override;
  BinaryValue* getBytes(StringRef field) override;
  StringValue* getString(StringRef field) override;
  Document* getArrayDoc(StringRef field);
  [[nodiscard]] int getLong(StringRef field, int64_t& value) override;
  [[nodiscard]] int getInt8(StringRef field, int8_t& retInt8);
  [[nodiscard]] int getBoolean(StringRef field, bool& value) override;
  [[nodiscard]] int getArraySize(StringRef field, int& size) override;

  // These are for a wrapper to answer.
  int64_t getTimeStamp() override { return 0; }
  JsonValue** getArray(StringRef) override { return nullptr; }
  JsonValue** getArrayAndSize(StringRef, int&) override { return nullptr; }
  void destroy() override {}

  // ---- Changing by path, with the results of JsonRecordBase::set. What they make or pass through
  // is stamped with kRefTime. Each looks its names up, so building a wide map this way is
  // quadratic; AddElement and AppendElement are not.

  using JsonRecordBase::set;
  int set(StringRef field, const byte_t* value, uint32_t value_len) override;
  int set(StringRef field, int8_t value) override;
  int set(StringRef field, int16_t value) override;
  int set(StringRef field, int64_t value) override;
  int set(StringRef field, bool value) override;
  int set(StringRef field, StringRef value) override;
  int set(StringRef field, JsonRecordBase* value) override;
  int set(StringRef field, Document* subDoc);
  int set(StringRef field, DocValue* jsonValue);
  int setInt64(StringRef field, int64_t value) { return set(field, value); }
  int createOrInsertElement(JsonFieldNameParser* parser, DocValue* jsonVal, SetOrAppend op);

  int setArray(StringRef field, JsonValue** values, int numValues) override;
  int appendArray(StringRef field, JsonValue** values, int numValues);
  int setOrAppendArray(StringRef field, DocValue** values, int numValues, SetOrAppend op);
  int setArray(StringRef field, DocValue** values, int numValues) {
    return setOrAppendArray(field, values, numValues, SET);
  }
  int appendArray(StringRef field, DocValue** values, int numValues) {
    return setOrAppendArray(field, values, numValues, APPEND);
  }

  // Puts a marker that deletes the stored field.
  int setDelete(StringRef field);
  int setDelete(JsonFieldNameParser* parser, DocValue* jsonVal);
  // Adds a new field for every segment, even beside one of the same name.
  int AddElement(JsonFieldNameParser* parser, DocValue* docValue);
  // Empties the field's slot, and leaves no trace.
  int DeleteElement(JsonFieldNameParser* parser);
  int deleteField(StringRef field) override;

  // ---- Writing. The document that a call starts at is written as the root. Each call sizes anew.
  // EINVAL is for a field without a value, more than kMaxNesting levels, 2 GiB, a full time that
  // has nothing to be coded against, and a full WriteContext.

  void InitContext(bool storeFullTs, DocumentSerializeContext* ctx) const;

  // 0 if it can't be written.
  uint32_t GetRowColSerializedSize(bool storeFullTs);
  uint32_t GetRowColSerializedSizeWithCtx(DocumentSerializeContext* ctx);

  [[nodiscard]] int RowColSerialize(ByteWriter* b, bool storeFullTs,
                                    RowIndexInfo* rowIndexInfo = nullptr);
  [[nodiscard]] int RowColSerializeWithCtx(ByteWriter* b, DocumentSerializeContext* ctx);
  [[nodiscard]] int RowColSerializeWithMultiCF(ByteWriter* b, SerFamInfo* const* serCFInfo,
                                               uint32_t numCF);
  // The quickest way: sizes once, and writes into just that much of the arena.
  [[nodiscard]] int SerializeToArena(Arena* arena, bool storeFullTs, StringRef* stored);

  // ---- Parsing, into a new document. The result is 0, EINVAL, kDocumentContinues, a callback's or
  // the decompressor's; after a failure the document holds what was read whole. A row time that was
  // set before stays if the bytes hold none. Without `fullDecode` only the header is read, and the
  // rest is kept for EnsureFullyDecoded or to be written as it is.

  [[nodiscard]] int ParseFromRowCol(ByteReader* b, JsonParserCallbacks* const* dcb,
                                    uint32_t numParserCbs, bool fullDecode);
  [[nodiscard]] int ParseFromRowCol(ByteReader* b, bool fullDecode = true) {
    return ParseFromRowCol(b, nullptr, 0, fullDecode);
  }
  [[nodiscard]] int ParseFromRowColWithCtx(ByteReader* b, DocumentSerializeContext* ctx);
  [[nodiscard]] int ParseDocHeader(ByteReader* b, DocumentSerializeContext* ctx);
  [[nodiscard]] int ParseDocBody(ByteReader* breader, DocumentSerializeContext* ctx);

  bool IsFullyDecoded() const { return undecoded_.empty(); }
  // Tells a failure again each time, and such a document can't be changed or written.
  [[nodiscard]] int EnsureFullyDecoded();

  [[nodiscard]] static int ParseRowIndexHeaderFromRowCol(ByteReader* b,
                                                         RowIndexHeader* rowIdxHeader);
  void ParseFromRowIndexHeader(const RowIndexHeader& header);

  // ---- Compressing stored documents. The header stays as it is but for one bit.

  // What can't be compressed, or is too short or too long for it, comes back unchanged.
  static StringRef CompressSerializedDoc(StringRef stored, bool storeFullTs,
                                         uint32_t compressionType, Arena* arena);
  [[nodiscard]] static int ComputeSizePostUncompression(StringRef stored, bool* compressed,
                                                        uint32_t* size);
  // Wants 8192 bytes more room than that size. Copies a document that is not compressed.
  [[nodiscard]] static int DecompressSerializedDoc(StringRef stored, char* out, uint32_t capacity,
                                                   uint32_t* used);

  // ---- Debugging

  // Writes a terminated text at *offset and moves that on. It stops early when room gets scarce.
  void ToString(char* buf, uint32_t len, uint32_t* offset, bool detail) const;
  void print(bool detail) override;
  void printChildOrder() const;
  // 1 if two fields of some map in it have the same order number, else 0.
  static int ValidateOrderOfField(const Document* doc);
  // EINVAL if some array in it has an element that is not associative.
  [[nodiscard]] int ValidateNoAbsIndex() const;

 private:
  friend class DocumentParser;
  friend class DocumentText;
  friend class DocumentWriter;

  Document(const Document&) = default;

  void Grow();
  bool SameChildren(const Document* other, bool strongly) const;

  Arena* arena_;
  DocValue asDocValue_;
  DocKeyValue** child_ = nullptr;
  uint32_t numAllocChild_ = 0;
  uint32_t numChild_ = 0;
  StringRef undecoded_;     // after a lazy parse: the stored document, with its header
  uint32_t bufOffset_ = 0;  // where its body starts
  uint32_t uncompressedDocBodySize_ = 0;
  RootTimeDescriptor rootTimeDescriptor_;
  TimeDescriptor timeDescriptor_;
  void* jsonCtx_ = nullptr;
  int decodeError_ = 0;
  bool isRoot_;
  bool sorted_ = false;
  bool createdWithJsonProjectionWithArray_ = false;
  bool isParsedFromRowIndexHeader_ = false;
};

}  // namespace kivo::fs
