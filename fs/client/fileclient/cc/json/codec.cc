#include "fs/client/fileclient/cc/json/codec.h"

#include <algorithm>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Splitting takes the families' roots out of a document. This puts them back.
class FamilyRoots {
 public:
  FamilyRoots(Document* doc, const IdToJsonPath& paths) {
    for (const auto& [id, path] : paths) {
      JsonFieldNameParser parser(path);
      Document* parent = doc;
      for (PathSegment segment; parent && parser.HasMoreFields() && parser.Next(&segment) == 0;) {
        DocKeyValue* field =
            parent->IsArray() ? nullptr : parent->GetChildAt(parent->FindElement(segment));
        if (field && segment.isLast()) roots_.emplace_back(parent, field);
        parent = field ? field->Container() : nullptr;
      }
    }
  }
  FamilyRoots(const FamilyRoots&) = delete;

  ~FamilyRoots() {
    for (const auto& [parent, field] : roots_) {
      if (parent->FindElement(field->GetKey(), field->GetKeyLen()) < 0) {
        parent->AppendElement(field, false);
      }
    }
  }

 private:
  std::vector<std::pair<Document*, DocKeyValue*>> roots_;
};

TimeAndUniq UpdateTimeOf(const DocKeyValue& field) {
  return *field.timeDescriptor().GetUpdateTime();
}

bool IsDeleted(const DocKeyValue& field) {
  const TimeDescriptor& times = field.timeDescriptor();
  return *times.GetUpdateTime() == *times.GetDeleteTime() &&
         *times.GetUpdateTime() > *times.GetCreateTime();
}

// What puts a field behind all others, also in the order in which they were added.
uint32_t NextOrder(const Document& doc) {
  uint32_t order = 0;
  for (const DocKeyValue* other : doc.children()) {
    if (other) order = std::max(order, other->getOrderOfField() + 1);
  }
  return order;
}

DocKeyValue* AppendField(Arena* arena, Document* doc, StringRef name, DocValue* value,
                         const TimeDescriptor& times) {
  DocKeyValue* field = DocKeyValue::Alloc(arena, doc->IsArray());
  field->SetKeyValue(name.data(), name.size(), value);
  field->timeDescriptor() = times;
  field->setOrderOfField(NextOrder(*doc));
  doc->AppendElement(field, false);
  return field;
}

// The field that the path's next segment names, with its update time raised along the rest.
std::optional<TimeAndUniq> UpdateTimeAlong(Document* doc, JsonFieldNameParser* path) {
  PathSegment segment;
  if (!doc || !path->HasMoreFields() || path->Next(&segment) != 0) return std::nullopt;
  DocKeyValue* field = doc->GetChildAt(doc->FindElement(segment));
  return field ? std::optional(JsonCoDec::fixUpdateTime(field, path)) : std::nullopt;
}

void FixRootTimes(Document* doc, StringRef familyPath, bool hasDefaultPart) {
  if (!doc->GetKeyValueAtPath(familyPath.data(), familyPath.size())) return;
  JsonFieldNameParser path(familyPath);
  TimeDescriptor& times = doc->timeDescriptor();
  const TimeAndUniq updated =
      std::max(*times.GetUpdateTime(), UpdateTimeAlong(doc, &path).value_or(TimeAndUniq()));
  times.SetUpdateTime(updated);
  if (hasDefaultPart) return;
  if (*times.GetCreateTime() == updated) times.ResetCreateTime();
  if (*times.GetDeleteTime() == updated) times.ResetDeleteTime();
}

// Takes the content out of the part of a family that is not the default one.
int PlaceFamily(Arena* arena, Document* part, StringRef path, uint64_t rowTs, Document* doc) {
  TimeAndUniq written = part->GetRowTs();
  if (written.Time() == 0) written.SetTime(rowTs);
  TimeDescriptor times = part->timeDescriptor();
  if (written.Time() > 1) times.Resolve(written);

  DocKeyValue* content = part->GetChildAt(part->FindElement(kdummyKeyName, 1));
  const bool isDelete = !content;
  if (isDelete) {
    content = DocKeyValue::Alloc(arena);
    content->SetValue(DocValue::Alloc(arena));
    content->GetValue()->SetNull();
    times.ResetCreateTime();
  }
  content->timeDescriptor() = times;
  JsonFieldNameParser parser(path);
  return JsonCoDec::appendCFKV(arena, isDelete || content->IsDeleteMarker(), doc, &parser, content);
}

}  // namespace

int JsonCoDec::encode(Arena* arena, Inode& table, JsonRecord* rec, std::span<PerCFRowCol>* parts) {
  *parts = {};
  Document* doc = rec ? rec->getDocument() : nullptr;
  if (!doc) {
    KTRACE(DB, Err, "ERROR: Caller needs to provide a valid json record to encode.\n");
    return EINVAL;
  }
  if (int err = doc->EnsureFullyDecoded()) return err;
  const SchemaRef schema = table.schema();
  const std::vector<uint32_t>& ids = schema->sortedCFIds;
  if (ids.empty()) {
    KTRACE(DB, Err, "ERROR: Failed to get CF map, err %d\n", EINVAL);
    return EINVAL;
  }
  const std::vector<uint32_t>& compression = schema->clientCompressionTypes;
  const FamilyRoots putBack(doc, schema->cfIdToJsonPath);
  SerFamInfo** families = getPerFamilySerBuffers(arena, doc, &schema->cfIdToJsonPath, &ids,
                                                 compression.empty() ? nullptr : &compression);
  if (!families) return EINVAL;

  auto* made = ArenaArray<PerCFRowCol>(arena, ids.size());
  size_t count = 0;
  for (const SerFamInfo* family : std::span(families, ids.size())) {
    if (!family->serBuf) continue;
    StringRef bytes(family->serBuf, family->serBufSize);
    if (family->clientCompressionType != CompressionType::OFF) {
      bytes = Document::CompressSerializedDoc(bytes, false, family->clientCompressionType, arena);
    }
    made[count++] = {static_cast<int>(family->famId), bytes};
  }
  *parts = {made, count};
  return 0;
}

int JsonCoDec::decode(Arena* arena, const CfIdPathMap* cfIdMap, std::span<const PerCFRowCol> parts,
                      JsonRecord* retJsonRec, uint64_t rowTs) {
  if (!retJsonRec) {
    KTRACE(DB, Err,
           "ERROR: Caller needs to provide a rowcol to decode and non-null empty record.\n");
    return EINVAL;
  }
  if (retJsonRec->getDocument()) {
    KTRACE(DB, Err, "ERROR: Caller should provide a record without a document set.");
    return EINVAL;
  }
  struct Family {
    StringRef path;  // in the arena, since it names fields
    size_t index;
  };
  const std::span families(ArenaArray<Family>(arena, parts.size()), parts.size());
  for (size_t i = 0; i < parts.size(); ++i) {
    if (parts[i].cfRowCol.empty()) {
      KTRACE(DB, Err, "ERROR: Caller needs to provide a valid rowcol (%p/0) to decode @ idx %zu.\n",
             static_cast<const void*>(parts[i].cfRowCol.data()), i);
      return EINVAL;
    }
    const std::string* path = cfIdMap->Lookup(parts[i].cfid);
    if (!path) return EAGAIN;
    families[i] = {{ArenaCopy(arena, path->data(), path->size()), path->size()}, i};
  }
  // Each comes after those within which it lies.
  std::ranges::sort(families, {},
                    [](const Family& f) { return std::pair(f.path.size(), f.index); });

  Document* doc = Document::Alloc(arena);
  for (const auto& [path, index] : families) {
    Document* part = Document::Alloc(arena);
    ByteReader bytes(parts[index].cfRowCol.data(), parts[index].cfRowCol.size());
    if (int err = part->ParseFromRowCol(&bytes)) {
      KTRACE(DB, Err, "cf %zu doc parse failed for id=%d with %d.\n", index, parts[index].cfid,
             err);
      return err;
    }
    if (path.empty()) {
      doc = part;
    } else if (int err = PlaceFamily(arena, part, path, rowTs, doc)) {
      return err;
    }
  }
  fixReferenceTime(doc, {rowTs, 0});
  for (const Family& family : families) {
    if (!family.path.empty()) FixRootTimes(doc, family.path, families[0].path.empty());
  }
  retJsonRec->setDocument(doc);
  return 0;
}

int JsonCoDec::decode(Arena* arena, Inode& table, std::span<const PerCFRowCol> parts,
                      JsonRecord* retJsonRec) {
  const auto bySchema = [&] {
    const SchemaRef schema = table.schema();
    const CfIdPathMap paths(&schema->cfIdToJsonPath);
    return decode(arena, &paths, parts, retJsonRec);
  };
  const int err = bySchema();
  return err == EAGAIN && table.UpdateSchema() == 0 ? bySchema() : err;
}

int JsonCoDec::appendCFKV(Arena* arena, bool isDelete, Document* doc, JsonFieldNameParser* parser,
                          DocKeyValue* docKV) {
  PathSegment segment;
  if (!doc || !parser || !docKV || parser->Next(&segment) != 0) return EINVAL;
  if (doc->IsArray() && !ParseArrayIndex(segment.text)) return 0;  // an array has taken its place
  const int slot = doc->FindElement(segment);
  DocKeyValue* found = doc->GetChildAt(slot);
  if (found && IsDeleted(*found)) return 0;

  if (segment.isLast()) {
    if (found && found->GetType() == FIELD_TYPE_DOCUMENT &&
        docKV->GetType() == FIELD_TYPE_DOCUMENT) {
      Document* const into = found->Container();
      uint32_t order = NextOrder(*into);
      for (DocKeyValue* field : docKV->Container()->children()) {
        if (!field) continue;
        field->setOrderOfField(order++);
        into->AppendElement(field, false);
      }
      return 0;
    }
    if (found) doc->RemoveChildAt(slot);
    AppendField(arena, doc, segment.text, docKV->GetValue(), docKV->timeDescriptor());
    return 0;
  }

  if (found && !found->Container()) {
    // A value without fields stands in the way. Its put has emptied the family by writing a null,
    // so it stays unless something else was written since.
    if (docKV->GetType() == FIELD_TYPE_NULL || UpdateTimeOf(*found) > UpdateTimeOf(*docKV)) {
      return 0;
    }
    doc->RemoveChildAt(slot);
    found = nullptr;
  }
  if (!found) {
    Document* inner = Document::Alloc(arena, false, segment.type == JsonFieldTypeArray);
    TimeDescriptor& times = inner->timeDescriptor() = doc->timeDescriptor();
    isDelete ? times.ResetCreateTime() : times.ResetDeleteTime();
    found = AppendField(arena, doc, segment.text, inner->AsDocValue(), times);
  }
  return appendCFKV(arena, isDelete, found->Container(), parser, docKV);
}

void JsonCoDec::fixReferenceTime(Document* doc, const TimeAndUniq& rowTs) {
  if (!doc || rowTs.Time() <= 1) return;
  doc->SetRowTs(ResolveTime(doc->GetRowTs(), rowTs));
  doc->timeDescriptor().Resolve(rowTs);
  for (DocKeyValue* field : doc->children()) {
    if (!field) continue;
    field->timeDescriptor().Resolve(rowTs);
    fixReferenceTime(field->Container(), rowTs);
  }
}

TimeAndUniq JsonCoDec::fixUpdateTime(DocKeyValue* docKV, JsonFieldNameParser* parser) {
  const std::optional<TimeAndUniq> within = UpdateTimeAlong(docKV->Container(), parser);
  if (within > UpdateTimeOf(*docKV)) docKV->timeDescriptor().SetUpdateTime(*within);
  return UpdateTimeOf(*docKV);
}

}  // namespace kivo::fs
