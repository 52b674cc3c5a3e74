/*
 * Splits a document into the parts that are stored for its column families. Resolve walks a
 * family's path to a parent document and a slot, Detach takes the field out of that slot, and
 * PartOf builds what is serialized for the family. The batch function runs these as three passes
 * over all families, because slots must be found while the document is whole and the default part
 * is what remains once the other roots are gone. The Place records carry the result of the first
 * pass to the second.
 */
#include "fs/common/rowfmt/family_split.h"

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Where a family's root stands.
struct Place {
  Document* parent = nullptr;
  int slot = -1;
};

// Walks the path one container at a time, with *place at the last segment looked up. For a.b in
// {a:{b:5}} it first names the slot of a in the root, then the slot of b in a's container. Nothing
// is taken out here.
int Resolve(SerFamInfo* family, StringRef path, Document* doc, Place* place) {
  if (!doc) return EINVAL;
  if (int err = doc->EnsureFullyDecoded()) return err;
  family->action = SerAction::NoAction;
  JsonFieldNameParser parser(path);
  // The whole path is checked before the walk, so a malformed tail is an error even where the
  // document lacks the first segment.
  if (int err = parser.CheckRest(true)) {
    KTRACE(DB, Err, "Parse failed for path=%s with err=%d", std::string(path).c_str(), err);
    return err;
  }
  // Only the pointer is kept. In getPerFamilySerBuffers it points into a string of cfIdToPath, so
  // that map must outlive the records.
  family->jsonPath = path.data();
  family->jsonPathSz = path.size();
  family->cfRootKeyValue = nullptr;
  for (PathSegment segment; parser.HasMoreFields() && parser.Next(&segment) == 0;) {
    // The value before this segment has no fields, as with a.b in {a:1}. Clearing the place makes
    // Detach leave a where it is.
    if (!doc) {
      *place = {};
      family->action = SerAction::DeleteCF;
      return 0;
    }
    *place = {doc, doc->FindElement(segment.text.data(), segment.text.size())};
    if (place->slot < 0) return 0;
    doc = doc->GetChildAt(place->slot)->Container();
  }
  // The slot is still -1 here only for the empty path, so the default family gets SetBuffer
  // without a root.
  const DocKeyValue* root = place->slot < 0 ? nullptr : place->parent->GetChildAt(place->slot);
  family->action = root && root->IsDeleteMarker() ? SerAction::DeleteCF : SerAction::SetBuffer;
  return 0;
}

void Detach(SerFamInfo* family, const Place& place) {
  if (place.slot < 0) return;
  // The pointer must be read before the slot is emptied.
  family->cfRootKeyValue = place.parent->GetChildAt(place.slot);
  place.parent->RemoveChildAt(place.slot);
  // Of two families with one path, the first has it.
  if (!family->cfRootKeyValue) family->action = SerAction::NoAction;
}

// What is stored for a family, if anything.
Document* PartOf(const SerFamInfo& family, Document* doc, Arena* arena) {
  if (family.action == SerAction::NoAction) return nullptr;
  // This counts on Detach having run for the other families: {a:{b:5,c:6}} with a family at a.b
  // leaves {a:{c:6}} here, and {v:5} goes to that family.
  if (isDefaultPath(family.jsonPath, family.jsonPathSz))
    return doc->NumNonNullChild() ? doc : nullptr;

  TimeDescriptor times;
  times.SetUpdateTime(kRefTime);
  DocValue* value;
  if (family.action == SerAction::SetBuffer) {
    // DeleteCF sets no create time, and its field v holds null in place of the old value.
    times.SetCreateTime(kRefTime);
    value = family.cfRootKeyValue->GetValue();
  } else {
    value = DocValue::Alloc(arena);
    value->SetNull();
  }
  DocKeyValue* content = DocKeyValue::Alloc(arena);
  content->SetKeyValue(kdummyKeyName, sizeof kdummyKeyName - 1, value);
  content->timeDescriptor() = times;

  Document* part = Document::Alloc(arena);
  part->timeDescriptor() = times;
  part->SetDeleteTimeValid(kRefTime);
  part->AppendElement(content, true);
  return part;
}

}  // namespace

int setUpFamilyInfo(SerFamInfo* si, StringRef path, Document* doc) {
  Place place;
  if (int err = Resolve(si, path, doc, &place)) return err;
  // The root is taken at once, so the order of calls matters: after a is gone, a.b no longer leads
  // through it.
  Detach(si, place);
  return 0;
}

SerFamInfo** getPerFamilySerBuffers(Arena* arena, Document* doc, const IdToJsonPath* cfIdToPath,
                                    const std::vector<uint32_t>* cfIds,
                                    const std::vector<uint32_t>* clientCompressionTypes) {
  const size_t count = cfIds->size();
  // Surplus types are ignored, but too few would leave a family without one.
  if (clientCompressionTypes && clientCompressionTypes->size() < count) return nullptr;
  auto* families = ArenaArray<SerFamInfo*>(arena, count + 1);  // not null even for none
  auto* places = ArenaArray<Place>(arena, count);

  // All roots are found before one is taken, for a path may lead through another family's root.
  for (size_t i = 0; i < count; i++) {
    families[i] = ArenaNew<SerFamInfo>(arena, (*cfIds)[i]);
    if (clientCompressionTypes) families[i]->clientCompressionType = (*clientCompressionTypes)[i];
    const auto path = cfIdToPath->find(families[i]->famId);
    // Up to here no field has been taken out, so this failure leaves the document's content in
    // place. A failed serialization below does not.
    if (path == cfIdToPath->end() || Resolve(families[i], path->second, doc, &places[i])) {
      return nullptr;
    }
  }
  for (size_t i = 0; i < count; i++) Detach(families[i], places[i]);

  for (SerFamInfo* family : std::span(families, count)) {
    Document* part = PartOf(*family, doc, arena);
    StringRef stored;
    if (part && part->SerializeToArena(arena, false, &stored)) return nullptr;
    family->serBuf = stored.data();
    family->serBufSize = stored.size();
  }
  return families;
}

bool isFamilyRoot(SerFamInfo* const* serInfo, uint32_t numSer, const DocKeyValue* kv,
                  uint32_t& startHint) {
  for (uint32_t tried = 0; tried < numSer; tried++) {
    // With a hint of 2 and three families the order is 2, 0, 1. Callers that visit roots in family
    // order thus hit on an early try; a miss leaves the hint alone.
    const uint32_t family = (startHint + tried) % numSer;
    if (serInfo[family]->cfRootKeyValue != kv) continue;
    startHint = family;
    return true;
  }
  return false;
}

}  // namespace kivo::fs
