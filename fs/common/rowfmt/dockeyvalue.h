// A field of a document or an element of an array, with its times.
#pragma once

#include <vector>

#include "fs/common/rowfmt/array_index.h"
#include "fs/common/rowfmt/docvalue.h"
#include "fs/common/rowfmt/time_descriptor.h"

namespace kivo::fs {

enum SIndexInfo_CastType : int;

// Lives in an arena. It borrows its name, its index and its value.
class DocKeyValue {
 public:
  DocKeyValue(Arena* arena, bool isArrayElement) : arena_(arena), isArrayElement_(isArrayElement) {}
  static DocKeyValue* Alloc(Arena* arena, bool isArrayElement = false);

  // A copy that shares nothing.
  DocKeyValue* CopyToArena(Arena* arena) const;

  bool IsArrayElement() const { return isArrayElement_; }
  StringRef key() const { return {GetKey(), keySize_}; }  // empty for an element
  const char* GetKey() const { return isArrayElement_ ? nullptr : key_; }
  uint32_t GetKeyLen() const { return keySize_; }
  ArrayIndexDescriptor* GetArrayIndexDescriptor() const {
    return isArrayElement_ ? arrayIndexDescriptor_ : nullptr;
  }

  DocValue* GetValue() const { return value_; }
  FIELDTYPE GetType() const { return value_ ? value_->type : FIELD_TYPE_EOD; }
  Document* Container() const { return value_ ? value_->Container() : nullptr; }

  // An element takes the key as the digits of its absolute index, and other text as 0.
  void SetKeyValue(const char* key, uint32_t keyLen, DocValue* value);
  // Both make the field an element.
  void SetArrayAbsIndexAndValue(uint32_t index, DocValue* value);
  void SetArrayKeyValue(ArrayIndexDescriptor* index, DocValue* value);
  // Takes the other's name or index.
  void SetKeyValueLike(const DocKeyValue& other, DocValue* value);
  void SetValue(DocValue* value) { value_ = value; }
  void SetDocument(Document* doc);  // a map or an array

  TimeDescriptor& timeDescriptor() { return timeDescriptor_; }
  const TimeDescriptor& timeDescriptor() const { return timeDescriptor_; }

  // A null that was deleted and never created: it deletes what older versions hold here.
  bool IsDeleteMarker() const {
    return GetType() == FIELD_TYPE_NULL && timeDescriptor_.GetDeleteTime()->IsValid() &&
           !timeDescriptor_.GetCreateTime()->IsValid();
  }

  // Its place among its neighbours in the order in which they were added.
  uint32_t getOrderOfField() const { return orderOfField_; }
  void setOrderOfField(uint32_t order) { orderOfField_ = order; }

  bool IsDdmMaskSet() const { return isDdmMaskSet_; }
  void SetDdmMask(bool masked = true) { isDdmMaskSet_ = masked; }

  // By name or by index. The comparator puts null first.
  int CompareKey(const DocKeyValue* other) const;
  static bool Comparator(const DocKeyValue* a, const DocKeyValue* b) {
    return b && (!a || a->CompareKey(b) < 0);
  }

  // The value as a secondary index of that type holds it: itself, a new one in the arena, or null
  // if it does not convert. A text keeps castStringLength - 1 bytes at most.
  DocValue* CastTo(SIndexInfo_CastType castType, uint32_t castStringLength, Arena* gwArena) const;

  // One field of the stored form, as steps of Document's walks. Writing follows sizing.
  uint32_t GetValueSize(DocumentSerializeContext* ctx);
  uint32_t GetRowColSerializedSize(DocumentSerializeContext* ctx);
  [[nodiscard]] int RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const;
  [[nodiscard]] int ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx);

  // For debugging; see Document::ToString.
  void ToString(char* buf, uint32_t len, uint32_t* offset, bool detail) const;
  void printOrder() const;

 private:
  friend class DocumentParser;
  friend class DocumentText;
  friend class DocumentWriter;

  Arena* arena_;
  union {
    const char* key_ = nullptr;
    ArrayIndexDescriptor* arrayIndexDescriptor_;
  };
  DocValue* value_ = nullptr;
  uint32_t keySize_ = 0;
  uint32_t orderOfField_ = 0;
  uint32_t valueSize_ = 0;  // as last sized or parsed
  bool isArrayElement_;
  bool isDdmMaskSet_ = false;
  TimeDescriptor timeDescriptor_;
};

using DockvVector = std::vector<DocKeyValue*>;

}  // namespace kivo::fs
