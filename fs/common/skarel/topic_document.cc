/*
 * Turns a topic's metadata entry into a document and back, and reads compaction progress from
 * another field of a row. Writing goes top down: a nested map is hung into its parent first and
 * filled afterwards, and column families are spread over parallel arrays. Reading relies on AsMap,
 * AsNumber, AsText and Elements, which accept null, so a lookup's result can go straight in. How
 * far damage reaches depends on its place: a bad scalar of the topic itself is left unset, a
 * malformed tag is dropped, and a bad partition id refuses the whole topic.
 */
#include "fs/common/skarel/topic_document.h"

#include <algorithm>
#include <vector>

#include "fs/common/rowfmt/document.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The names are the default values of this message's fields, so changing a default there changes
// what is written and what is found in stored rows.
const SkarelInternalDefaults& Tags() { return skarelInternalDefaults(); }

// ---- Writing

Document* NewMap(Document* parent, StringRef field) {
  // Taken from the parent's arena so that both live equally long. Callers fill the map after it
  // has been attached, so `set` has to keep this very object.
  Document* map = Document::Alloc(parent->GetArena(), false);
  parent->set(field, map);
  return map;
}

void Fill(DocValue* value, Arena*, int64_t number) { value->SetInt64(number); }
void Fill(DocValue* value, Arena* arena, const std::string& text) { value->SetUtf8(arena, text); }
// Declared ahead because SetArray must know this overload, while its body calls SetArray for the
// qualifiers.
void Fill(DocValue* value, Arena* arena, const Qualifier& included);

// `part` picks what is stored of each element, by default the element itself. With
// &ColumnFamily::id the families (1, default) and (2, f) give [1, 2], with &ColumnFamily::name
// they give [default, f].
template <class List, class Part = std::identity>
void SetArray(Document* doc, StringRef field, const List& list, Part part = {}) {
  std::vector<DocValue*> values;
  for (const auto& element : list) {
    values.push_back(DocValue::Alloc(doc->GetArena()));
    Fill(values.back(), doc->GetArena(), std::invoke(part, element));
  }
  doc->setArray(field, values.data(), values.size());
}

void Fill(DocValue* value, Arena* arena, const Qualifier& included) {
  Document* doc = Document::Alloc(arena, false);
  doc->setInt64(Tags().ftopictagcdcinfoincludefieldsfamily(), included.family());
  // Without qualifiers the array is left out, which the reader takes as an empty list.
  if (!included.qualifiers().empty()) {
    SetArray(doc, Tags().ftopictagcdcinfoincludefieldsqualifers(), included.qualifiers());
  }
  value->SetDocument(doc);
}

// Writes only what is set, so that a field's absence survives the round trip. An empty text does
// not: the reader treats it as unset.
void WriteUpstream(const TableUpstreamDesc& desc, Document* doc) {
  const SkarelInternalDefaults& n = Tags();
  if (desc.has_clustername()) doc->set(n.ftopictagupstreamdescclustername(), desc.clustername());
  if (desc.has_tablepath()) doc->set(n.ftopictagupstreamdesctablepath(), desc.tablepath());
  if (desc.has_tableuuid()) doc->set(n.ftopictagupstreamdesctableuuid(), desc.tableuuid());
  if (desc.has_ispaused()) doc->set(n.ftopictagupstreamdescispaused(), desc.ispaused());
  // Goes through 64 bits, so that an idx of UINT32_MAX does not turn negative.
  if (desc.has_idx()) doc->setInt64(n.ftopictagupstreamdescidx(), desc.idx());
  if (desc.has_replicaidxinupstream()) {
    doc->setInt64(n.ftopictagupstreamdescreplicaidxinupstream(), desc.replicaidxinupstream());
  }
  if (desc.has_multiversion()) doc->set(n.ftopictagupstreamdescmultiversion(), desc.multiversion());
}

// The reader needs the version and both data types; an info that lacks one costs the topic its
// whole tag when read.
void WriteCdcInfo(const CDCInfo& info, Document* doc) {
  const SkarelInternalDefaults& n = Tags();
  if (info.has_version()) doc->setInt64(n.ftopictagcdcinfoversion(), info.version());
  if (info.has_prevdatatype()) doc->setInt64(n.ftopictagcdcinfoprevdatatype(), info.prevdatatype());
  if (info.has_newdatatype()) doc->setInt64(n.ftopictagcdcinfonewdatatype(), info.newdatatype());
  if (!info.includefields().empty()) {
    SetArray(doc, n.ftopictagcdcinfoincludefields(), info.includefields());
  }
}

void WriteTag(const SkarelTopicMetaEntryTag& tag, Document* doc) {
  const SkarelInternalDefaults& n = Tags();
  // Entry i of each array belongs to family i, so the arrays must be written from the same list in
  // the same order.
  if (const auto& families = tag.srccolumnfamilymap(); !families.empty()) {
    SetArray(doc, n.ftopictagcolumnfamilyids(), families, &ColumnFamily::id);
    SetArray(doc, n.ftopictagcolumnfamilynames(), families, &ColumnFamily::name);
    // One path is enough to write the array for all families, since positions must match. Those
    // without a path get an empty text and have it set when read back.
    if (std::any_of(families.begin(), families.end(), std::mem_fn(&ColumnFamily::has_jsonpath))) {
      SetArray(doc, n.ftopictagcolumnfamilyjsonpaths(), families, &ColumnFamily::jsonpath);
    }
  }
  if (tag.has_upstreamdesc()) {
    WriteUpstream(tag.upstreamdesc(), NewMap(doc, n.ftopictagupstreamdesc()));
  }
  if (tag.has_cdcinfo()) WriteCdcInfo(tag.cdcinfo(), NewMap(doc, n.ftopictagcdcinfo()));
}

// ---- Reading. All of these take null for a value.

Document* AsMap(const DocValue* value) {
  // An array is excluded explicitly, so one found in place of a map counts as malformed.
  return value && !value->IsArray() ? value->Container() : nullptr;
}

bool AsNumber(const DocValue* value, int64_t* number) {
  if (!value || !value->IsInteger()) return false;
  *number = value->INT64Value();
  return true;
}

// Copies the text, so the message that is read does not depend on the row's memory. The output is
// left alone on failure.
bool AsText(const DocValue* value, std::string* text) {
  if (!value || value->GetType() != FIELD_TYPE_UTF8) return false;
  *text = value->value.v_utf8->view();
  return true;
}

// None for null.
std::vector<const DocValue*> Elements(const Document* array) {
  std::vector<const DocValue*> values;
  if (!array) return values;
  for (const DocKeyValue* element : array->children()) {
    // A null child keeps its place, so sizes and positions still match between parallel arrays;
    // AsNumber, AsText and AsMap then turn it down.
    values.push_back(element ? element->GetValue() : nullptr);
  }
  return values;
}

// Cannot fail: a field that is missing or of another type stays unset. The document's getters
// return 0 on success.
void ReadUpstream(Document* doc, SkarelTopicMetaEntryTag* tag) {
  const SkarelInternalDefaults& n = Tags();
  TableUpstreamDesc desc;
  std::string text;
  int64_t number;
  bool flag;
  const auto hasText = [&](StringRef field) {
    return AsText(doc->getValue(field), &text) && !text.empty();
  };
  if (hasText(n.ftopictagupstreamdescclustername())) desc.set_clustername(text);
  if (hasText(n.ftopictagupstreamdesctablepath())) desc.set_tablepath(text);
  if (hasText(n.ftopictagupstreamdesctableuuid())) desc.set_tableuuid(text);
  if (doc->getBoolean(n.ftopictagupstreamdescispaused(), flag) == 0) desc.set_ispaused(flag);
  if (doc->getLong(n.ftopictagupstreamdescidx(), number) == 0) desc.set_idx(number);
  if (doc->getLong(n.ftopictagupstreamdescreplicaidxinupstream(), number) == 0) {
    desc.set_replicaidxinupstream(number);
  }
  if (doc->getBoolean(n.ftopictagupstreamdescmultiversion(), flag) == 0) {
    desc.set_multiversion(flag);
  }
  // With no field recognised the tag gets no description at all, rather than an empty one that
  // would count as present.
  if (desc.ByteSizeLong() > 0) *tag->mutable_upstreamdesc() = std::move(desc);
}

// The caller has made sure that the array of ids exists. On false, the families read so far remain
// in the tag, which must then be dropped.
bool ReadFamilies(Document* doc, SkarelTopicMetaEntryTag* tag) {
  const Document* idArray = doc->getArrayDoc(Tags().ftopictagcolumnfamilyids());
  const Document* nameArray = doc->getArrayDoc(Tags().ftopictagcolumnfamilynames());
  const Document* pathArray = doc->getArrayDoc(Tags().ftopictagcolumnfamilyjsonpaths());
  const auto ids = Elements(idArray), names = Elements(nameArray), paths = Elements(pathArray);
  if (!nameArray) {
    KTRACE(StreamsClient, Err,
           "json record->src column family err(%d): has %d ids, but no cf names", EINVAL,
           static_cast<int>(ids.size()));
    return false;
  }
  // Paths are optional as a whole, but if the array is there it needs one entry per family.
  if (names.size() != ids.size() || (pathArray && paths.size() != ids.size())) return false;
  for (size_t i = 0; i < ids.size(); ++i) {
    ColumnFamily* family = tag->add_srccolumnfamilymap();
    int64_t id;
    // mutable_jsonpath marks the path as set, so it may be reached only when there is an array of
    // paths.
    if (!AsNumber(ids[i], &id) || !AsText(names[i], family->mutable_name()) ||
        (pathArray && !AsText(paths[i], family->mutable_jsonpath()))) {
      return false;
    }
    family->set_id(id);
  }
  return true;
}

// Made for use in || chains, which stop at the first failure: later fields are not read, and just
// that one error is traced.
bool Succeeded(int err, const char* what) {
  if (err != 0) KTRACE(StreamsClient, Err, "json record->src get %s falied, err(%d)", what, err);
  return err == 0;
}

// Compares in 64 bits ahead of the cast to the enum, so a large number cannot be cut down to a
// valid one.
bool IsDataType(int64_t number, const char* what) {
  if (number >= CDCDataType_MIN && number <= CDCDataType_MAX) return true;
  KTRACE(StreamsClient, Err, "json record->src no %s(%ld) not valid", what, number);
  return false;
}

bool ReadIncludedField(Document* doc, Qualifier* included) {
  int64_t family;
  if (!doc || !Succeeded(doc->getLong(Tags().ftopictagcdcinfoincludefieldsfamily(), family),
                         "cdcinfo includefamid")) {
    return false;
  }
  included->set_family(family);
  // A missing array passes as no qualifiers, but a single element that is not text fails the field
  // and with it the tag.
  return std::ranges::all_of(
      Elements(doc->getArrayDoc(Tags().ftopictagcdcinfoincludefieldsqualifers())),
      [&](const DocValue* name) { return AsText(name, included->add_qualifiers()); });
}

bool ReadCdcInfo(const DocValue* value, CDCInfo* info) {
  const SkarelInternalDefaults& n = Tags();
  Document* doc = AsMap(value);
  if (!doc) {
    // `value` must not be null here, as its type is read for the trace; the caller checks that.
    KTRACE(StreamsClient, Err, "json record->src cdcinfo is not a doc, its type is %d",
           static_cast<int>(value->GetType()));
    return false;
  }
  int64_t version, before, after;
  // The order matters: each data type is tested only after getLong has filled it in. Nothing is
  // stored in `info` until all three are good.
  if (!Succeeded(doc->getLong(n.ftopictagcdcinfoversion(), version), "cdcinfo version") ||
      !Succeeded(doc->getLong(n.ftopictagcdcinfoprevdatatype(), before), "cdcinfo prevDataType") ||
      !IsDataType(before, "prevdatatype") ||
      !Succeeded(doc->getLong(n.ftopictagcdcinfonewdatatype(), after), "cdcinfo newDataType") ||
      !IsDataType(after, "newdatatype")) {
    return false;
  }
  info->set_version(version);
  info->set_prevdatatype(static_cast<CDCDataType>(before));
  info->set_newdatatype(static_cast<CDCDataType>(after));
  return std::ranges::all_of(Elements(doc->getArrayDoc(n.ftopictagcdcinfoincludefields())),
                             [&](const DocValue* field) {
                               return ReadIncludedField(AsMap(field), info->add_includefields());
                             });
}

bool ReadLcPartition(Document* doc, LcPartitionStatus* partition) {
  const SkarelInternalDefaults& n = Tags();
  int64_t feedId, lastTime, compactedTime;
  int8_t status;
  // A null document, a failed read or an unknown status returns before the first setter, so a
  // partition is either updated in full or left as it was.
  if (!doc || !Succeeded(doc->getLong(n.fassignlcfeedid(), feedId), "lcfeedid") ||
      !Succeeded(doc->getLong(n.fassignlastlctime(), lastTime), "lastlctime") ||
      !Succeeded(doc->getLong(n.fassignlastlccompacttime(), compactedTime), "lastlccompacttime") ||
      !Succeeded(doc->getInt8(n.fassignlcstatus(), status), "lcstatus") ||
      !LogCompactionStatus_IsValid(status)) {
    return false;
  }
  partition->set_feedid(feedId);
  partition->set_lastlctimems(lastTime);
  partition->set_lastlccompactedtimems(compactedTime);
  partition->set_lcstatus(static_cast<LogCompactionStatus>(status));
  return true;
}

}  // namespace

// The fields of the topic itself are written even if unset in the entry, and then read back as set
// to their defaults. Only the tag keeps its absence.
void WriteTopicMeta(const SkarelTopicMetaEntry& entry, Document* row) {
  const SkarelInternalDefaults& n = Tags();
  Document* doc = NewMap(row, n.cftopicmeta());
  doc->setInt64(n.ftopicuniq(), entry.topicuniq());
  doc->setInt64(n.ftopicupdateseq(), entry.updateseq());
  doc->set(n.ftopicisdeleted(), entry.isdeleted());
  doc->setInt64(n.ftopictimestamptype(), entry.timestamptype());
  SetArray(doc, n.ftopicfeedids(), entry.feedids());
  if (entry.has_tag()) WriteTag(entry.tag(), NewMap(doc, n.ftopictag()));
}

bool ReadTopicMeta(Document* row, SkarelTopicMetaEntry* entry) {
  const SkarelInternalDefaults& n = Tags();
  Document* doc = AsMap(row->getValue(n.cftopicmeta()));
  if (!doc) return false;
  // Collected apart and moved out at the end, which is what leaves the caller's entry unchanged on
  // an early return.
  SkarelTopicMetaEntry read;
  int64_t number;
  bool flag;
  if (doc->getLong(n.ftopicuniq(), number) == 0) read.set_topicuniq(number);
  if (doc->getLong(n.ftopicupdateseq(), number) == 0) read.set_updateseq(number);
  if (doc->getBoolean(n.ftopicisdeleted(), flag) == 0) read.set_isdeleted(flag);
  // An unknown timestamp type is just left unset; it does not refuse the row.
  if (doc->getLong(n.ftopictimestamptype(), number) == 0 && number >= SkarelTimestampType_MIN &&
      number <= SkarelTimestampType_MAX) {
    read.set_timestamptype(static_cast<SkarelTimestampType>(number));
  }
  for (const DocValue* id : Elements(doc->getArrayDoc(n.ftopicfeedids()))) {
    // The constant 4095 is the highest id, so 4096 ids fit: the size is tested before adding, and
    // the 4097th finds 4096 and fails. Repeated ids are not refused.
    if (!AsNumber(id, &number) || number < 0 || number > kSkarelMaxTopicPartitions ||
        read.feedids_size() > kSkarelMaxTopicPartitions) {
      return false;
    }
    read.add_feedids(number);
  }
  // mutable_tag already marks the tag as present, so it has to be cleared for a topic without a
  // tag as well as for a malformed one.
  if (!SkarelMetaDecoder::ExtractSkarelTopicMetaEntryTag(doc, read.mutable_tag())) read.clear_tag();
  *entry = std::move(read);
  return true;
}

bool SkarelMetaDecoder::ExtractSkarelTopicMetaEntryTag(const DocValue* value,
                                                       SkarelTopicMetaEntryTag* tag) {
  Document* doc = AsMap(value);
  if (!doc) return false;
  tag->Clear();
  // Column families are looked at only beside an upstream description; without one, reading goes
  // straight on to the change info.
  if (const DocValue* upstream = doc->getValue(Tags().ftopictagupstreamdesc())) {
    if (!AsMap(upstream)) return false;
    ReadUpstream(AsMap(upstream), tag);
    // Returns with the upstream description alone, so a change info in the same tag is skipped
    // even if it is well formed.
    if (!doc->getArrayDoc(Tags().ftopictagcolumnfamilyids())) {
      KTRACE(StreamsClient, Err, "json record->src column family err(%d): no cfs", EINVAL);
      return true;  // there are no changes to decode then
    }
    if (!ReadFamilies(doc, tag)) return false;
  }
  const DocValue* cdcInfo = doc->getValue(Tags().ftopictagcdcinfo());
  // The change info is optional, and mutable_cdcinfo is reached only if it exists, so its absence
  // is kept.
  return !cdcInfo || ReadCdcInfo(cdcInfo, tag->mutable_cdcinfo());
}

bool SkarelMetaDecoder::ExtractSkarelTopicMetaEntryTag(Document* topicMeta,
                                                       SkarelTopicMetaEntryTag* tag) {
  // A topic without a tag gives null here, for which the other overload returns false.
  return ExtractSkarelTopicMetaEntryTag(topicMeta->getValue(Tags().ftopictag()), tag);
}

bool ReadLcStats(Document* row, LogCompactionProgress* progress) {
  Document* family = AsMap(row->getValue(Tags().cffeedassigns()));
  if (!family) return false;
  const DocValue* value = family->getValue(Tags().fassignlcstats());
  // No statistics yet is a success that leaves `progress` as it was, unlike a row without the
  // family.
  if (!value) return true;
  Document* stats = AsMap(value);
  int64_t count;
  if (!stats || !Succeeded(stats->getLong(Tags().fassignlcnumfeeds(), count), "numfeeds")) {
    return false;
  }
  progress->set_numfeeds(count);
  // Bounded by the stored count and by the caller's list: with a count of 2 and five listed
  // partitions, only the first two are looked up. A negative count reads none.
  for (int i = 0; i < count && i < progress->topicfeedlcstatus_size(); ++i) {
    LcPartitionStatus* partition = progress->mutable_topicfeedlcstatus(i);
    // The caller must have set the partition's id, since the field's name is built from it.
    const std::string name = SkarelKeyFormat::EncodeFeedId(partition->feedid());
    const DocKeyValue* field = stats->GetChildAt(stats->FindElement(name.data(), name.size()));
    // A partition without a field keeps its values, while a field that is not a map reaches
    // ReadLcPartition as null and fails the row.
    if (field && !ReadLcPartition(AsMap(field->GetValue()), partition)) return false;
  }
  return true;
}

}  // namespace kivo::fs
