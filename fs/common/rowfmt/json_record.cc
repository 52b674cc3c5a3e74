/*
 * Ties records to the documents that hold their fields. Setting a record as a field puts its
 * document into the outer one and leaves a link back in it, by which GetJsonRecordfromValue later
 * finds the same record again. Arrays are handed out as pointers to the document's own values, in
 * a list from the record's arena.
 */
#include "fs/common/rowfmt/json_record.h"

#include "fs/common/rowfmt/arena_new.h"

namespace kivo::fs {

JsonRecord::JsonRecord(StringRef key, Arena* arena, bool isRoot, bool isArray, bool init)
    : rowkey_(key), jsonDoc_(init ? Document::Alloc(arena, isRoot, isArray) : nullptr) {
  userArena_ = arena;
}

JsonRecord* JsonRecord::GetJsonRecordfromValue(JsonValue* value, Arena* arena) {
  if (!value || value->GetType() != FIELD_TYPE_DOCUMENT) return nullptr;
  auto* doc = static_cast<Document*>(value->GetDocument());
  if (doc->getJsonCtx() || !arena) return static_cast<JsonRecord*>(doc->getJsonCtx());
  auto* record = ArenaNew<JsonRecord>(arena, StringRef(), arena, false, false, /*init=*/false);
  // The document gets no link to this record, so a second call makes another record over the same
  // document.
  record->setDocument(doc);
  return record;
}

int JsonRecord::set(StringRef field, JsonRecordBase* value) {
  auto* inner = static_cast<JsonRecord*>(value);
  if (!inner) return EINVAL;
  if (int err = Set(field, inner->jsonDoc_)) return err;
  // Linked only after Set has succeeded, so that a refused path leaves the inner document as it
  // was.
  inner->jsonDoc_->setJsonCtx(inner);
  return 0;
}

JsonValue** JsonRecord::getArray(StringRef field) {
  int size;
  return getArrayAndSize(field, size);
}

JsonValue** JsonRecord::getArrayAndSize(StringRef field, int& size) {
  const Document* array = field.empty() ? nullptr : jsonDoc_->getArrayDoc(field);
  if (!array) return nullptr;
  size = static_cast<int>(array->NumChild());
  auto* values = ArenaArray<JsonValue*>(userArena_, size);
  for (int i = 0; i < size; ++i) {
    if (const DocKeyValue* element = array->GetChildAt(i)) values[i] = element->GetValue();
  }
  return values;
}

int JsonRecord::deleteField(StringRef field) {
  if (field.data()) return jsonDoc_->deleteField(field);
  jsonDoc_->SetDeleteTimeValid(kRefTime);
  return 0;
}

}  // namespace kivo::fs
