/*
 * Sets, copies and compares fields and array elements. The name and the index share a union, so
 * isArrayElement_ decides which of them may be read, and the setters keep the two in step. They
 * borrow what they are given, while CopyToArena starts from a plain copy and replaces the borrowed
 * pointers.
 */
#include "fs/common/rowfmt/dockeyvalue.h"

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"

namespace kivo::fs {

DocKeyValue* DocKeyValue::Alloc(Arena* arena, bool isArrayElement) {
  return ArenaNew<DocKeyValue>(arena, arena, isArrayElement);
}

DocKeyValue* DocKeyValue::CopyToArena(Arena* arena) const {
  auto* copy = ArenaNew<DocKeyValue>(arena, *this);
  copy->arena_ = arena;
  if (!isArrayElement_) {
    copy->key_ = ArenaCopy(arena, key_, keySize_);
  } else if (arrayIndexDescriptor_) {
    copy->arrayIndexDescriptor_ = arrayIndexDescriptor_->CopyToArena(arena);
  }
  if (value_) copy->value_ = value_->CopyToArena(arena);
  return copy;
}

void DocKeyValue::SetKeyValue(const char* key, uint32_t keyLen, DocValue* value) {
  if (isArrayElement_) {
    return SetArrayAbsIndexAndValue(ParseArrayIndex({key, keyLen}).value_or(0), value);
  }
  key_ = key;
  keySize_ = keyLen;
  value_ = value;
}

void DocKeyValue::SetArrayAbsIndexAndValue(uint32_t index, DocValue* value) {
  // Takes a new descriptor, as the present one may belong to another field too, through
  // SetKeyValueLike.
  SetArrayKeyValue(ArrayIndexDescriptor::Alloc(arena_), value);
  arrayIndexDescriptor_->SetAbsIndex(index);
}

void DocKeyValue::SetArrayKeyValue(ArrayIndexDescriptor* index, DocValue* value) {
  isArrayElement_ = true;
  arrayIndexDescriptor_ = index;
  keySize_ = 0;
  value_ = value;
}

void DocKeyValue::SetKeyValueLike(const DocKeyValue& other, DocValue* value) {
  if (other.isArrayElement_) return SetArrayKeyValue(other.arrayIndexDescriptor_, value);
  // Cleared first, or SetKeyValue would parse the name as an index.
  isArrayElement_ = false;
  SetKeyValue(other.key_, other.keySize_, value);
}

void DocKeyValue::SetDocument(Document* doc) {
  value_ = ArenaNew<DocValue>(arena_, *doc->AsDocValue());
}

int DocKeyValue::CompareKey(const DocKeyValue* other) const {
  // Names come before indexes. Two elements are compared through their descriptors, so both must
  // be set by now.
  if (isArrayElement_ != other->isArrayElement_) return isArrayElement_ ? 1 : -1;
  return isArrayElement_ ? arrayIndexDescriptor_->Cmp(other->arrayIndexDescriptor_)
                         : key().compare(other->key());
}

}  // namespace kivo::fs
