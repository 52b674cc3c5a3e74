/*
 * Makes, copies, searches, sorts and compares documents in memory, and reads them by path. A path
 * read goes through Descend, which follows the parser segment by segment to the document that
 * holds the last one; the caller then looks that one up with FindElement. Searches yield a slot or
 * -1, and -1 may go straight into GetChildAt, where it becomes the largest uint32_t and gives
 * null. How names are searched hangs on sorted_, which SortChildren sets and an append clears. A
 * lazily parsed root shows these reads no children, so it has to be decoded first.
 */
#include "fs/common/rowfmt/document.h"

#include <algorithm>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The slot of the first child that `matches`, or -1.
template <class Matches>
int FirstSlot(const Document& doc, Matches matches) {
  for (uint32_t slot = 0; slot < doc.NumChild(); slot++) {
    if (const DocKeyValue* kv = doc.GetChildAt(slot); kv && matches(*kv)) return slot;
  }
  return -1;
}

// Follows a path down to its last segment, and returns the document that this names a child of.
// Only values of the kind that the path announces lead on.
const Document* Descend(const Document* doc, JsonFieldNameParser* path, PathSegment* last) {
  while (doc) {
    if (path->Next(last)) {
      KTRACE(DB, Err, "Failed to parse the fieldname.");
      break;
    }
    // Handed back without a lookup, since the last segment may name a child that is missing or
    // stand for the whole array.
    if (last->isLast()) return doc;
    if (last->isEntireArray()) {
      KTRACE(DB, Err, "Array IN() was used followed by subfield.");
      break;
    }
    // A name that isn't found, an empty slot and a value that is no container all leave `doc`
    // null, which ends the loop.
    const DocKeyValue* kv = doc->GetChildAt(doc->FindElement(*last));
    doc = kv ? kv->Container() : nullptr;
    // Refuses an array where the path announces a map and the other way round, so the next segment
    // is looked up in the kind of document it was written for.
    if (doc && doc->IsArray() != (last->type == JsonFieldTypeArray)) break;
  }
  return nullptr;
}

// Null stands both for a missing field and for one of another type. Nothing is converted: an int8
// field read through getLong gives EINVAL, though its value would fit.
DocValue* ValueOfKind(Document* doc, StringRef field, FIELDTYPE kind) {
  DocValue* value = doc->getValue(field);
  return value && value->type == kind ? value : nullptr;
}

// `member` picks the part of the storage that belongs to `kind`, so the two must be passed as a
// matching pair; nothing here compares them. On EINVAL `*out` keeps what it held.
template <class T>
int GetScalar(Document* doc, StringRef field, FIELDTYPE kind, T DocValue::Storage::* member,
              T* out) {
  const DocValue* value = ValueOfKind(doc, field, kind);
  if (!value) return EINVAL;
  *out = value->value.*member;
  return 0;
}

}  // namespace

// The arena goes in twice: once for ArenaNew to allocate from, and once for the constructor, which
// keeps it for later growth.
Document* Document::Alloc(Arena* arena, bool isRoot, bool isArray) {
  return ArenaNew<Document>(arena, arena, isRoot, isArray);
}

// Children and undecoded bytes stay behind. The sorted flag comes along, but lasts only until the
// first AppendElement.
Document* Document::ParseDocumentHeader(Arena* arena, const Document* doc) {
  Document* copy = Alloc(arena);
  copy->SetRowTs(doc->GetRowTs());
  copy->rootTimeDescriptor_.SetHasDeletes(doc->HasDeletes());
  copy->timeDescriptor_ = doc->timeDescriptor_;
  copy->sorted_ = doc->sorted_;
  return copy;
}

Document* Document::CopyToArena(Arena* arena) const {
  // This takes over pointers as they are, so until the lines below have run, the copy still leads
  // into the old document.
  auto* copy = new (arena->AllocateAligned(sizeof(Document))) Document(*this);
  copy->arena_ = arena;
  // A document's own DocValue points back at it. Without this, AsDocValue() of the copy would lead
  // to the original.
  copy->asDocValue_.value.v_doc = copy;
  copy->undecoded_ = {ArenaCopy(arena, undecoded_.data(), undecoded_.size()), undecoded_.size()};
  // Sized to the slots in use, so the next append has to grow. Empty slots are skipped below but
  // keep their place, which counts on ArenaArray handing out null pointers.
  copy->child_ = ArenaArray<DocKeyValue*>(arena, numChild_);
  copy->numAllocChild_ = numChild_;
  for (uint32_t slot = 0; slot < numChild_; slot++) {
    if (child_[slot]) copy->child_[slot] = child_[slot]->CopyToArena(arena);
  }
  return copy;
}

void Document::Grow() {
  // A lazy root has no slots, so its first append comes here. A failure is told when it is written.
  (void)EnsureFullyDecoded();
  // Decoding may have made room already. AppendElement reads numChild_ after this returns, so the
  // new child lands, and is numbered, behind the decoded ones.
  if (numChild_ < numAllocChild_) return;
  // From 0 this gives 8, then 16 and 32; a copy that came with 3 slots goes to 8, one with 5 to
  // 10. The old array is left to the arena.
  numAllocChild_ = std::max(8u, 2 * numAllocChild_);
  auto* slots = reinterpret_cast<DocKeyValue**>(
      arena_->AllocateAligned(numAllocChild_ * sizeof(DocKeyValue*)));
  std::copy_n(child_, numChild_, slots);
  child_ = slots;
}

uint32_t Document::NumNonNullChild() const {
  return numChild_ - std::ranges::count(children(), nullptr);
}

DocKeyValue* Document::GetKeyValueAtOrderIndex(uint32_t order) const {
  return GetChildAt(FirstSlot(*this, [&](auto& kv) { return kv.getOrderOfField() == order; }));
}

// In a sorted map this halves the range from low up to, but without, high. With a, c, e and a
// wanted d, middle 1 is c, so low becomes 2; middle 2 is e, so high becomes 2, and the empty range
// means -1. Whoever calls SetIsSorted(true) vouches for the order of key().compare, or names that
// are present get missed. Of several equal names the halving returns the one it meets first, the
// scan the one in the lowest slot.
int Document::FindElement(const char* name, uint32_t len) const {
  if (IsArray()) return -1;
  const StringRef wanted(name, len);
  for (uint32_t low = 0, high = numChild_; sorted_;) {
    if (low == high) return -1;
    const uint32_t middle = (low + high) / 2;
    if (!child_[middle]) break;  // an empty slot tells nothing about its neighbours
    const int order = child_[middle]->key().compare(wanted);
    if (order == 0) return middle;
    if (order > 0) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  return FirstSlot(*this, [&](auto& kv) { return kv.key() == wanted; });
}

// Each element answers by its own form, since setting one element of an associative array gives
// just that one an absolute index.
int Document::FindElement(uint32_t index) const {
  if (!IsArray()) return -1;
  const DocKeyValue* kv = GetChildAt(index);
  const ArrayIndexDescriptor* there = kv ? kv->GetArrayIndexDescriptor() : nullptr;
  // With absolute indexes 5 and 7 in slots 0 and 1, index 5 lies beyond the slots and the scan
  // finds slot 0, while index 1 meets the element numbered 7 and the scan ends in -1.
  if (there && (!there->HasPosition() || there->GetAbsIndex() == index)) return index;
  return FindElementInArray(index);
}

int Document::FindElement(const PathSegment& segment) const {
  if (!IsArray()) return FindElement(segment.text.data(), segment.text.size());
  // Text that is no index finds nothing in an array, while in a map the same text is an ordinary
  // name.
  const std::optional<uint32_t> index = ParseArrayIndex(segment.text);
  return index ? FindElement(*index) : -1;
}

int Document::FindElementInArray(uint32_t index) const {
  return FirstSlot(*this, [&](auto& kv) {
    const ArrayIndexDescriptor* its = kv.GetArrayIndexDescriptor();
    return its && its->HasPosition() && its->GetAbsIndex() == index;
  });
}

int Document::FindElementInArray(const ArrayIndexDescriptor* index) const {
  return FirstSlot(*this, [&](auto& kv) {
    return kv.GetArrayIndexDescriptor() && kv.GetArrayIndexDescriptor()->Equals(index);
  });
}

// An associative element is matched by its descriptor, since its slot can differ between versions.
// Any other goes by absolute index, which may also hit an associative element in that slot:
// absolute 2 finds one in slot 2. An array element passed in must carry an index descriptor, as
// that is read without a test.
DocKeyValue* Document::GetKeyValueAt(const DocKeyValue* kv, bool* badPath) const {
  *badPath = kv->IsArrayElement() != IsArray();
  if (*badPath) return nullptr;
  if (!IsArray()) return GetChildAt(FindElement(kv->GetKey(), kv->GetKeyLen()));
  const ArrayIndexDescriptor* index = kv->GetArrayIndexDescriptor();
  return GetChildAt(index->GetIndexType() == ArrayIndexTypeAssociative
                        ? FindElementInArray(index)
                        : FindElement(index->GetAbsIndex()));
}

void Document::SortChildren() {
  // Sorting moves pointers between slots, so slot numbers found earlier are void, while pointers
  // to children still hold. An array is marked sorted but left alone, because an element's slot
  // can be its index.
  if (!sorted_ && !IsArray()) {
    std::sort(child_, child_ + numChild_,
              [](auto* a, auto* b) { return DocKeyValue::Comparator(a, b); });
  }
  sorted_ = true;
}

void Document::SortRecursive() {
  SortChildren();
  // Arrays keep their order but are still entered, so that maps inside them get sorted.
  for (const DocKeyValue* kv : children()) {
    if (kv && kv->Container()) kv->Container()->SortRecursive();
  }
}

bool Document::SameChildren(const Document* other, bool strongly) const {
  if (!other || numChild_ != other->numChild_ || IsArray() != other->IsArray()) return false;
  if (undecoded_ != other->undecoded_) return false;  // lazy roots show no children to differ in
  for (uint32_t slot = 0; slot < numChild_; slot++) {
    const DocKeyValue *mine = child_[slot], *theirs = other->child_[slot];
    // A field without a value makes the answer false, so a document that has one doesn't even
    // equal itself.
    if (!mine || !theirs || mine->key() != theirs->key() || !mine->GetValue()) return false;
    if (strongly && mine->GetType() != theirs->GetType()) return false;
    if (!mine->GetValue()->Equals(theirs->GetValue())) return false;
  }
  return true;
}

const DocKeyValue* Document::GetKeyValueAtPath(JsonFieldNameParser* path) const {
  PathSegment last;
  const Document* doc = Descend(this, path, &last);
  return doc ? doc->GetChildAt(doc->FindElement(last)) : nullptr;
}

const DocKeyValue* Document::GetKeyValueAtPath(const char* path, uint32_t len) const {
  JsonFieldNameParser parser({path, len});
  return GetKeyValueAtPath(&parser);
}

// The cast only takes off the const that the return type added: the slots hold pointers to mutable
// children, and the document isn't const here.
DocKeyValue* Document::GetMutableKeyValueAtPath(JsonFieldNameParser* path) {
  return const_cast<DocKeyValue*>(GetKeyValueAtPath(path));
}

DocKeyValue* Document::GetMutableKeyValueAtPath(const char* path, uint32_t len) {
  return const_cast<DocKeyValue*>(GetKeyValueAtPath(path, len));
}

DocValue* Document::GetValueAtPath(JsonFieldNameParser* path) const {
  PathSegment last;
  const Document* doc = Descend(this, path, &last);
  if (!doc) return nullptr;
  // The array answers with the DocValue inside itself, so the result is good for as long as that
  // document is.
  if (last.isEntireArray()) return const_cast<Document*>(doc)->AsDocValue();
  const DocKeyValue* kv = doc->GetChildAt(doc->FindElement(last));
  return kv ? kv->GetValue() : nullptr;
}

DocValue* Document::GetValueAtPath(const char* path, uint32_t len) const {
  JsonFieldNameParser parser({path, len});
  return GetValueAtPath(&parser);
}

DocValue* Document::getValue(StringRef field) { return GetValueAtPath(field.data(), field.size()); }

BinaryValue* Document::getBytes(StringRef field) {
  const DocValue* value = ValueOfKind(this, field, FIELD_TYPE_BINARY);
  return value ? value->value.v_binary : nullptr;
}

StringValue* Document::getString(StringRef field) {
  const DocValue* value = ValueOfKind(this, field, FIELD_TYPE_UTF8);
  return value ? value->value.v_utf8 : nullptr;
}

Document* Document::getArrayDoc(StringRef field) {
  const DocValue* value = ValueOfKind(this, field, FIELD_TYPE_ARRAY);
  return value ? value->value.v_doc : nullptr;
}

int Document::getLong(StringRef field, int64_t& value) {
  return GetScalar(this, field, FIELD_TYPE_INT64, &DocValue::Storage::v_int64, &value);
}

int Document::getInt8(StringRef field, int8_t& retInt8) {
  return GetScalar(this, field, FIELD_TYPE_INT8, &DocValue::Storage::v_int8, &retInt8);
}

int Document::getBoolean(StringRef field, bool& value) {
  return GetScalar(this, field, FIELD_TYPE_BOOL, &DocValue::Storage::v_bool, &value);
}

int Document::getArraySize(StringRef field, int& size) {
  const Document* array = getArrayDoc(field);
  if (!array) return EINVAL;
  // Counts slots, so an element taken out by RemoveChildAt is still included: three elements less
  // one give 3.
  size = static_cast<int>(array->NumChild());
  return 0;
}

int Document::ValidateNoAbsIndex() const {
  for (const DocKeyValue* kv : children()) {
    if (!kv) continue;
    const ArrayIndexDescriptor* index = kv->GetArrayIndexDescriptor();
    // Fields of a map aren't held to this, but the walk goes on through them to arrays further
    // down.
    if (IsArray() && (!index || index->GetIndexType() != ArrayIndexTypeAssociative)) return EINVAL;
    if (kv->Container() && kv->Container()->ValidateNoAbsIndex()) return EINVAL;
  }
  return 0;
}

}  // namespace kivo::fs
