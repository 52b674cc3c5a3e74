/*
 * Turns topic entries, cursors, assignments and batches of messages into the keys and blocks of
 * table rows, and back. Keys are built from fixed-width hex numbers, so that rows sort by number
 * and ParseMessageKey can cut them apart again. Documents are built as trees of fields, which
 * BlockOf stamps with one time and encodes; WriteFamily and ReadFamily keep them under the name v
 * in one family of a row. Each writer has a reader that must use the same field names, and the
 * readers mostly take an absent field as zero or empty. Nothing here locks, so the caller has to
 * guard the tablet's rows.
 */
#include "testing/cluster/streams/layout.h"

#include <charconv>

#include "testing/cluster/tables/store.h"

namespace kivo::fs::standin {
namespace {

using rows::Array;
using rows::Field;
using rows::Map;
using rows::Named;
using rows::Text;
using Fields = std::vector<Field>;

// Takes lower-case digits from the front of a text.
std::optional<uint64_t> TakeHex(std::string_view* text, size_t digits) {
  const std::string_view front = text->substr(0, digits);
  // A refusal leaves the text as it was, which ParseMessageKey relies on for keys without a
  // number. The check comes first because from_chars alone would also take capitals or stop early
  // at a bad character.
  if (front.size() < digits || front.find_first_not_of("0123456789abcdef") != front.npos) return {};
  uint64_t number = 0;
  std::from_chars(front.data(), front.data() + digits, number, 16);
  text->remove_prefix(digits);
  return number;
}

Field Flag(std::string name, bool value) {
  return Named(std::move(name), rows::Number(rows::kBool, value));
}
Field Bytes(std::string name, std::string bytes) {
  return Named(std::move(name), Text(std::move(bytes), rows::kBinary));
}

// Returns the map's own list without a copy, so it lives only as long as the map. A missing array
// reads as a shared empty list.
const Fields& ElementsAt(const Field& map, std::string_view name) {
  static const Fields& none = *new Fields;
  const Field* array = map.Find(name);
  return array ? array->children : none;
}

// Each field, at any depth, takes its times from its parent, so the stamp that BlockOf sets holds
// for the whole document.
void MarkAsNew(Field* field) {
  field->created = field->updated = rows::kParentTime;
  field->deleted = {};
  for (Field& child : field->children) MarkAsNew(&child);
}

Field TagDocument(const SkarelTopicMetaEntryTag& tag) {
  const TableUpstreamDesc& upstream = tag.upstreamdesc();
  Fields ids, names, paths, included;
  // The three lists run in parallel: entry i of each belongs to the same family, and ReadTag joins
  // them by that index.
  for (const ColumnFamily& family : tag.srccolumnfamilymap()) {
    ids.push_back(Long("", family.id()));
    names.push_back(Text(family.name()));
    paths.push_back(Text(family.jsonpath()));
  }
  Fields fields = {Named("columnFamilyIds", Array(ids)), Named("columnFamilyNames", Array(names)),
                   Named("columnFamilyJsonPaths", Array(paths)),
                   Named("upstreamDesc", Map({Named("clusterName", Text(upstream.clustername())),
                                              Named("tablePath", Text(upstream.tablepath())),
                                              Named("tableUuid", Text(upstream.tableuuid()))}))};
  if (!tag.has_cdcinfo()) return Map(fields);
  const CDCInfo& info = tag.cdcinfo();
  for (const Qualifier& family : info.includefields()) {
    Fields columns;
    for (const std::string& column : family.qualifiers()) columns.push_back(Text(column));
    included.push_back(Map({Long("family", family.family()), Named("qualifiers", Array(columns))}));
  }
  fields.push_back(Named(
      "cdcInfo",
      Map({Long("version", info.version()), Long("prevDataType", info.prevdatatype()),
           Long("newDataType", info.newdatatype()), Named("includeFields", Array(included))})));
  return Map(fields);
}

void ReadTag(const Field& document, SkarelTopicMetaEntryTag* tag) {
  if (const Field* upstream = document.Find("upstreamDesc")) {
    tag->mutable_upstreamdesc()->set_clustername(TextAt(*upstream, "clusterName"));
    tag->mutable_upstreamdesc()->set_tablepath(TextAt(*upstream, "tablePath"));
    tag->mutable_upstreamdesc()->set_tableuuid(TextAt(*upstream, "tableUuid"));
  }
  const Fields& ids = ElementsAt(document, "columnFamilyIds");
  const Fields& names = ElementsAt(document, "columnFamilyNames");
  const Fields& paths = ElementsAt(document, "columnFamilyJsonPaths");
  // Ids and names are needed, paths are not: 3 ids, 2 names and 1 path give two families, the
  // second without a path.
  for (size_t i = 0; i < std::min(ids.size(), names.size()); ++i) {
    ColumnFamily* family = tag->add_srccolumnfamilymap();
    family->set_id(ids[i].number);
    family->set_name(names[i].bytes);
    if (i < paths.size()) family->set_jsonpath(paths[i].bytes);
  }
  const Field* settings = document.Find("cdcInfo");
  // Returning before mutable_cdcinfo keeps an absent part absent, so has_cdcinfo stays false after
  // a round trip.
  if (!settings) return;
  CDCInfo* info = tag->mutable_cdcinfo();
  info->set_version(NumberAt(*settings, "version"));
  const int before = NumberAt(*settings, "prevDataType");
  const int after = NumberAt(*settings, "newDataType");
  // A number that the enum does not know leaves the field unset.
  if (CDCDataType_IsValid(before)) info->set_prevdatatype(static_cast<CDCDataType>(before));
  if (CDCDataType_IsValid(after)) info->set_newdatatype(static_cast<CDCDataType>(after));
  for (const Field& included : ElementsAt(*settings, "includeFields")) {
    Qualifier* family = info->add_includefields();
    family->set_family(NumberAt(included, "family"));
    for (const Field& name : ElementsAt(included, "qualifiers")) family->add_qualifiers(name.bytes);
  }
}

}  // namespace

// Fills from the right with the lowest digits: 26 in four digits is 001a. Digits that do not fit
// are dropped, so the caller picks a sufficient width.
std::string Hex(uint64_t number, int digits) {
  std::string text(digits, '0');
  for (; digits > 0; number >>= 4) text[--digits] = "0123456789abcdef"[number & 15];
  return text;
}

// Partition 5 of topic logs with uniq 26 gives 005tlogs:0000001a behind the leading bytes.
std::string PrefixOf(const std::string& topic, int uniq, int partition) {
  return std::string(kMessageKeys) + Hex(partition, 3) + 't' + topic + ':' + Hex(uniq, 8);
}

// Writes seven bits at a time, lowest first, with 128 added while more follow. Each byte becomes
// two characters, low half first, counted up from '0'. 300 is the bytes 172 and 2, written as <:
// and 20. NumbersOf reads this back.
std::string CountCharacters(uint32_t count) {
  std::string text;
  // The loop runs at least once, so zero is written as 00 and not as nothing.
  do {
    const int byte = (count & 127) | (count > 127 ? 128 : 0);
    text += {static_cast<char>('0' + byte % 16), static_cast<char>('0' + byte / 16)};
  } while (count >>= 7);
  return text;
}

std::optional<MessageKey> ParseMessageKey(std::string_view key) {
  if (!key.starts_with(kMessageKeys)) return {};
  std::string_view rest = key.substr(kMessageKeys.size());
  const auto partition = TakeHex(&rest, 3);
  const size_t colon = rest.find(':');
  // The topic ends at the first colon, and a colon right behind the t would mean an empty name.
  if (!partition || !rest.starts_with('t') || colon == rest.npos || colon < 2) return {};
  const std::string_view topic = rest.substr(1, colon - 1);
  rest.remove_prefix(colon + 1);
  const auto uniq = TakeHex(&rest, 8);
  if (!uniq) return {};
  // The prefix is whatever has been consumed so far.
  const std::string_view prefix = key.substr(0, key.size() - rest.size());
  // Fewer than 16 digits leave the number empty and stay in rest. Since rest points into the key,
  // the key must outlive the result.
  const std::optional<int64_t> number = TakeHex(&rest, 16);
  return MessageKey{std::string(prefix),
                    std::string(topic),
                    static_cast<int>(*uniq),
                    static_cast<int>(*partition),
                    number,
                    rest};
}

std::string CursorKey(const std::string& topic, int uniq, int partition, const std::string& group) {
  // The escape is octal because it ends after three digits; a hexadecimal one would swallow the c
  // as a further digit. The group comes last, so its name needs no end mark.
  return "\003ct" + topic + ':' + Hex(uniq, 8) + 'p' + Hex(partition, 3) + 'G' + group;
}

// Has no partition: one row holds the whole deal of a topic within a group.
std::string AssignmentKey(const std::string& topic, int uniq, const std::string& group) {
  return "\003at" + topic + ':' + Hex(uniq, 8) + 'G' + group;
}

int64_t NumberAt(const Field& map, std::string_view name, int64_t otherwise) {
  const Field* field = map.Find(name);
  return field ? field->number : otherwise;
}

std::string TextAt(const Field& map, std::string_view name) {
  const Field* field = map.Find(name);
  return field ? field->bytes : "";
}

// The tree is taken by value, since its times are overwritten before it is encoded.
std::string BlockOf(Field root, int64_t time) {
  MarkAsNew(&root);
  return rows::EncodeDoc({.stamp = {static_cast<uint64_t>(time)}, .root = std::move(root)},
                         {.fullTimes = false})
      .value();
}

std::optional<Field> ReadFamily(const Visit& visit, std::string_view key, const char* family) {
  const StoredRow* row = FindRow(visit, key);
  const int id = visit.schema->FamilyId(family);
  rows::Doc doc;
  // A missing row, a family never written and a damaged block all read as nothing, so Raise passes
  // over such cursors.
  if (!row || !row->contains(id) || !rows::DecodeDoc(row->at(id).block, &doc)) return {};
  const Field* document = doc.root.Find("v");
  return document ? std::optional(*document) : std::nullopt;
}

// Replaces the family's whole block and creates the row if needed; other families of the row stay
// as they are.
void WriteFamily(const Visit& visit, const std::string& key, const std::string& family,
                 Field document) {
  visit.tablet->rows[key][visit.schema->FamilyId(family)].block =
      BlockOf(Map({Named("v", std::move(document))}), visit.now);
}

Field TopicDocument(const SkarelTopicMetaEntry& entry) {
  Fields ids;
  for (const int id : entry.feedids()) ids.push_back(Long("", id));
  Fields fields = {Long("topicUniq", entry.topicuniq()), Long("updateSeq", entry.updateseq()),
                   Flag("isDeleted", entry.isdeleted()), Long("ttype", entry.timestamptype()),
                   Named("feedIds", Array(ids))};
  if (entry.has_tag()) fields.push_back(Named("tag", TagDocument(entry.tag())));
  return Map(fields);
}

SkarelTopicMetaEntry TopicEntry(const Field& document) {
  SkarelTopicMetaEntry entry;
  entry.set_topicuniq(NumberAt(document, "topicUniq"));
  entry.set_updateseq(NumberAt(document, "updateSeq"));
  entry.set_isdeleted(NumberAt(document, "isDeleted"));
  const int type = NumberAt(document, "ttype");
  if (SkarelTimestampType_IsValid(type)) {
    entry.set_timestamptype(static_cast<SkarelTimestampType>(type));
  }
  for (const Field& id : ElementsAt(document, "feedIds")) entry.add_feedids(id.number);
  // The tag is touched only when the document has one, so has_tag survives the round trip.
  if (const Field* tag = document.Find("tag")) ReadTag(*tag, entry.mutable_tag());
  return entry;
}

std::string MessageRow(std::span<const StreamMessage> messages, int64_t now) {
  // Stays below zero if no message has a time, and the row is then stamped with now.
  int64_t time = -1;
  for (const StreamMessage& message : messages) time = std::max(time, message.time);
  Fields list;
  for (const StreamMessage& message : messages) {
    Fields fields = {Bytes("v", message.value)};
    if (!message.key.empty()) fields.push_back(Bytes("k", message.key));
    // Times are kept as the distance back from the latest one. With 1000 and 900 the row is
    // stamped 1000 and the distances are 0 and 100, both in one byte; 200 would take two. A
    // message without a time gets no distance and reads back with the row's time.
    if (message.time >= 0) {
      const int64_t age = time - message.time;
      const auto kind = age < 128 ? rows::kInt8 : age < 32768 ? rows::kInt16 : rows::kInt64;
      fields.push_back(Named("d", rows::Number(kind, age)));
    }
    Fields headers;
    for (const auto& [key, value] : message.headers) {
      // An empty value is left out, and ReadMessages turns the gap back into an empty text.
      headers.push_back(value.empty() ? Map({Bytes("k", key)})
                                      : Map({Bytes("k", key), Bytes("v", value)}));
    }
    if (!headers.empty()) fields.push_back(Named("h", Array(std::move(headers))));
    list.push_back(Map(std::move(fields)));
  }
  // Takes the producer from the first message, so there must be at least one.
  Field root = Map({Named("c", rows::Number(rows::kInt8, list.size())), Named("m", Array({})),
                    Named("p", Text(messages.front().producer)),
                    Named("t", rows::Number(rows::kInt8, CreateTime))});
  // An initializer list copies its elements, so the messages are moved in afterwards. The index
  // has to stay the place of m in the list above.
  root.children[1].children = Array(std::move(list)).children;
  return BlockOf(std::move(root), time < 0 ? now : time);
}

void ReadMessages(const std::string& block, int64_t first, std::vector<StreamMessage>* messages) {
  rows::Doc doc;
  if (!rows::DecodeDoc(block, &doc)) return;
  // Without its own times, or without the field t, each message gets the row's stamp and its
  // distance is ignored.
  const bool ownTimes = NumberAt(doc.root, "t", LogAppendTime) != LogAppendTime;
  for (const Field& fields : ElementsAt(doc.root, "m")) {
    StreamMessage& message = messages->emplace_back();
    message.key = TextAt(fields, "k");
    message.value = TextAt(fields, "v");
    for (const Field& header : ElementsAt(fields, "h")) {
      message.headers.emplace_back(TextAt(header, "k"), TextAt(header, "v"));
    }
    message.time = doc.stamp.ms - (ownTimes ? NumberAt(fields, "d") : 0);
    message.producer = TextAt(doc.root, "p");
    // Here e is added to the message's place in the row, not to the offset before it. With first
    // at 40, a second message with an e of 3 gets 44. MessageRow writes no e, so its offsets are
    // consecutive.
    message.offset = first++ + NumberAt(fields, "e");
  }
}

int64_t NumbersOf(const MessageKey& key, const std::string& block) {
  rows::Doc doc;
  // A key that ends with its number leaves the count to the block, where a damaged one counts as
  // 1. Otherwise the key alone decides and the block is not opened.
  if (key.rest.empty()) return rows::DecodeTop(block, &doc) ? NumberAt(doc.root, "c") : 1;
  int64_t count = 0;
  for (size_t i = 0; i + 1 < key.rest.size(); i += 2) {
    // Undoes CountCharacters: <: gives 12 and 10, the mask 7 drops the mark for more, and 12 + 2 *
    // 16 is 44. Then 20 gives 2, moved up seven bits to 256, and the sum is 300.
    count |= int64_t{(key.rest[i] & 15) | (key.rest[i + 1] & 7) << 4} << i / 2 * 7;
  }
  return count;
}

}  // namespace kivo::fs::standin
