// Changing a Document by path.
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Changes a document through a path. The setters build a DocValue and end up in Put, which takes a
// Walk that says how to search and what to stamp. Put first has Begin check the path and decode
// the document, then follows the containers that fit and creates the rest, so a bad path leaves
// the document as it was. DeleteElement starts with Begin too, but walks by itself and stamps
// nothing. New nodes come from the document's own arena.
enum : uint8_t { kCreate = 1, kUpdate = 2, kDelete = 4, kBoth = kCreate | kUpdate };

// How an operation walks its path, and which times it sets to kRefTime in each kind of node.
struct Walk {
  bool findsNames, findsElements;  // else it appends, even beside a child of the same key
  // The document itself if it is a root, the field of the last segment, an existing field passed
  // through, a field that gets a new container, and that container.
  uint8_t root, leaf, foundOnTheWay, newOnTheWay, newContainer;
  const char* badPath;
};

constexpr const char* kBadPath = "Failed to parse the fieldname";
// With kDelete for the root, one set leaves the root with all three times at kRefTime.
constexpr Walk kSet = {true, true, kBoth | kDelete, kBoth, kBoth, kBoth, kBoth, kBadPath};
constexpr Walk kAppend = {true, true, kBoth, kBoth, kBoth, kBoth, kBoth, kBadPath};
// Elements are not searched for, so marking "a[1]" appends another element. Containers that exist
// on the way keep their times.
constexpr Walk kMarkDeleted = {true, false, kUpdate, kUpdate | kDelete, 0, kUpdate, 0, kBadPath};
// With both searches off, each segment makes a new field: adding "added.x" twice gives two fields
// named "added".
constexpr Walk kAdd = {false, false, kBoth, kBoth | kDelete,
                       0,     kBoth, 0,     "Failed to parse the fieldname 2"};

// Times whose bit is missing stay as they are. That is how a field set earlier keeps its create
// time when it is marked deleted.
void Stamp(TimeDescriptor& times, uint8_t which) {
  if (which & kCreate) times.SetCreateTime(kRefTime);
  if (which & kUpdate) times.SetUpdateTime(kRefTime);
  if (which & kDelete) times.SetDeleteTime(kRefTime);
}

// Everything that can fail, before anything is changed. Takes the first segment.
int Begin(Document* doc, JsonFieldNameParser* path, PathSegment* first, const char* badPath) {
  // The path alone can't tell that the document it starts from is an array, so the first segment
  // is checked here to be an index.
  if (path->CheckRest(false) || path->Next(first) ||
      (doc->IsArray() && !ParseArrayIndex(first->text))) {
    KTRACE(DB, Err, "%s", badPath);
    return EINVAL;
  }
  // Comes last, so a bad path is refused without decoding. A document that failed to decode once
  // returns that error here again.
  return doc->EnsureFullyDecoded();
}

// The map or array in the field, if it is what the segment says comes next.
Document* WayOn(const DocKeyValue* kv, const PathSegment& segment) {
  // A missing field, a plain value and a container of the other kind all give null. For "a[0]",
  // the segment "a" says array, so a map in "a" is no way on: Put replaces it, and DeleteElement
  // finds nothing to delete.
  Document* inner = kv ? kv->Container() : nullptr;
  return inner && inner->IsArray() == (segment.type == JsonFieldTypeArray) ? inner : nullptr;
}

int Put(Document* doc, JsonFieldNameParser* path, DocValue* value, const Walk& walk) {
  if (!value || (value->IsDocument() && !value->Container())) return EINVAL;
  // A value that holds an undecoded document is decoded before the target is touched, so its
  // failure changes nothing either.
  if (int err = value->IsDocument() ? value->Container()->EnsureFullyDecoded() : 0) return err;
  PathSegment segment;
  if (int err = Begin(doc, path, &segment, walk.badPath)) return err;
  // A nested document doesn't know its parents, so a change made straight through one stamps no
  // root.
  if (doc->IsRoot()) Stamp(doc->timeDescriptor(), walk.root);

  for (;; (void)path->Next(&segment)) {  // Begin has seen every segment
    const bool finds = doc->IsArray() ? walk.findsElements : walk.findsNames;
    DocKeyValue* kv = finds ? doc->GetChildAt(doc->FindElement(segment)) : nullptr;
    // A field found here but not followed is used again below with a new value, so it keeps its
    // place among its siblings.
    if (Document* inner = segment.isLast() ? nullptr : WayOn(kv, segment)) {
      Stamp(kv->timeDescriptor(), walk.foundOnTheWay);
      doc = inner;
      continue;
    }
    const bool holdsArray = segment.type == JsonFieldTypeArray;
    if (!kv) {
      kv = DocKeyValue::Alloc(doc->GetArena(), doc->IsArray());
      // A field that is to hold an array gets no order number. In "gone.y[0]", y stays at order 0
      // even as the second field of "gone".
      doc->AppendElement(kv, !holdsArray);
    }
    // On the way, this gives the field its key; the value is then replaced by the new container in
    // SetDocument below.
    kv->SetKeyValue(segment.text.data(), segment.text.size(), value);
    Stamp(kv->timeDescriptor(), segment.isLast() ? walk.leaf : walk.newOnTheWay);
    if (segment.isLast()) return 0;
    // The new container is empty, so from here on each remaining segment is appended.
    doc = Document::Alloc(doc->GetArena(), false, holdsArray);
    Stamp(doc->timeDescriptor(), walk.newContainer);
    kv->SetDocument(doc);
  }
}

// Sets a new value, which one of DocValue's setters fills.
template <class Setter, class... Args>
int SetNew(Document* doc, StringRef field, Setter setter, Args... args) {
  // If the path turns out to be bad, the value is simply left in the arena.
  DocValue* value = DocValue::Alloc(doc->GetArena());
  (value->*setter)(args...);
  return doc->set(field, value);
}

// Builds the whole array before the path is looked at, so a null among the values returns EINVAL
// with the document unchanged. A count of 0 puts an empty array.
template <class Value>
int PutArray(Document* doc, StringRef field, Value** values, int count, Document::SetOrAppend op) {
  Arena* arena = doc->GetArena();
  Document* array = Document::Alloc(arena, false, true);
  for (int i = 0; i < count; i++) {
    auto* value = static_cast<DocValue*>(values[i]);
    if (!value) return EINVAL;
    // As a root, it would have its own times stamped by later changes made straight through it.
    if (value->Container()) value->Container()->SetIsRoot(false);
    DocKeyValue* element = DocKeyValue::Alloc(arena, true);
    element->SetArrayKeyValue(ArrayIndexDescriptor::Alloc(arena), value);
    // The position becomes the index, so "[2]" finds the third value.
    element->GetArrayIndexDescriptor()->SetAssocIndexAsAbsIndex(i);
    Stamp(element->timeDescriptor(), kBoth);
    array->AppendElement(element, false);
  }
  JsonFieldNameParser path(field);
  return doc->createOrInsertElement(&path, array->AsDocValue(), op);
}

}  // namespace

int Document::createOrInsertElement(JsonFieldNameParser* parser, DocValue* jsonVal,
                                    SetOrAppend op) {
  // The two walk alike and put the value in the field they find. They differ only in that SET also
  // stamps the root's delete time.
  return Put(this, parser, jsonVal, op == SET ? kSet : kAppend);
}

int Document::set(StringRef field, DocValue* jsonValue) {
  JsonFieldNameParser path(field);
  return createOrInsertElement(&path, jsonValue, SET);
}

int Document::set(StringRef field, const byte_t* value, uint32_t value_len) {
  return SetNew(this, field, &DocValue::SetBinary, arena_, value, value_len);
}

int Document::set(StringRef field, int8_t value) {
  return SetNew(this, field, &DocValue::SetInt8, value);
}

int Document::set(StringRef field, int16_t value) {
  return SetNew(this, field, &DocValue::SetInt16, value);
}

int Document::set(StringRef field, int64_t value) {
  return SetNew(this, field, &DocValue::SetInt64, value);
}

int Document::set(StringRef field, bool value) {
  return SetNew(this, field, &DocValue::SetBool, value);
}

int Document::set(StringRef field, StringRef value) {
  return SetNew(this, field, &DocValue::SetUtf8, arena_, value);
}

int Document::set(StringRef field, JsonRecordBase* value) {
  // A record that is no Document becomes null in the cast, and the overload below answers EINVAL.
  return set(field, dynamic_cast<Document*>(value));
}

int Document::set(StringRef field, Document* subDoc) {
  return subDoc ? set(field, ArenaNew<DocValue>(arena_, subDoc->asDocValue_)) : EINVAL;
}

int Document::setOrAppendArray(StringRef field, DocValue** values, int numValues, SetOrAppend op) {
  return PutArray(this, field, values, numValues, op);
}

int Document::setArray(StringRef field, JsonValue** values, int numValues) {
  return PutArray(this, field, values, numValues, SET);
}

int Document::appendArray(StringRef field, JsonValue** values, int numValues) {
  return PutArray(this, field, values, numValues, APPEND);
}

int Document::setDelete(JsonFieldNameParser* parser, DocValue* jsonVal) {
  return Put(this, parser, jsonVal, kMarkDeleted);
}

// The field stays, or is created, as a null with its delete time set. deleteField takes it out
// instead.
int Document::setDelete(StringRef field) {
  DocValue* null = DocValue::Alloc(arena_);
  null->SetNull();
  JsonFieldNameParser path(field);
  return setDelete(&path, null);
}

int Document::AddElement(JsonFieldNameParser* parser, DocValue* docValue) {
  return Put(this, parser, docValue, kAdd);
}

// A path that leads nowhere is a success that changes nothing. Of several children with the same
// key, one is removed.
int Document::DeleteElement(JsonFieldNameParser* parser) {
  PathSegment segment;
  if (int err = Begin(this, parser, &segment, "Failed to parse the fieldname in delete"))
    return err;
  Document* doc = this;
  for (; !segment.isLast(); (void)parser->Next(&segment)) {  // Begin has seen every segment
    doc = WayOn(doc->GetChildAt(doc->FindElement(segment)), segment);
    if (!doc) return 0;
  }
  if (int slot = doc->FindElement(segment); slot >= 0) doc->RemoveChildAt(slot);
  return 0;
}

int Document::deleteField(StringRef field) {
  JsonFieldNameParser path(field);
  return DeleteElement(&path);
}

}  // namespace kivo::fs
