/*
 * Lets a test work on the cluster's streams directly: make topics, store and drop messages, and
 * read back what clients have done. A partition is named by its topic, whose current uniq turns
 * that name into the prefix of its row keys. Writes enter the tablet through Stay and reach the
 * server's memory through Updated or AddRow, which clients' puts use too. Locks go in the order
 * cluster, tablet, stream server, so prefixes, which need the last one, are worked out before the
 * others are taken.
 */
#include "testing/cluster/streams/streams.h"

#include "testing/cluster/streams/server.h"
#include "testing/rows/cursor.h"

namespace kivo::fs::standin {
namespace {

constexpr size_t kMessagesInRow = 64;

// A test's stay at the tablet that holds a key.
Visit Stay(Tables& tables, const Fid& stream, std::string_view key) {
  // The tablet is found and locked while the cluster's mutex is held. The returned visit keeps it
  // locked, so a caller must let go of the visit before it stays there again.
  std::lock_guard lock(tables.cluster.mutex);
  Visit visit;
  visit.settings = std::make_shared<TableSettings>(tables.lockedSettings());
  visit.table = tables.At(stream).shared_from_this();
  visit.schema = visit.table->schema;
  visit.tablet = visit.table->tablets.at(tables.At(stream, key)->start);
  visit.lock = std::unique_lock(visit.tablet->mutex);
  visit.now = visit.settings->Now();
  return visit;
}

// Throws for an unknown stream or topic; a deleted topic still answers with its last uniq. The
// caller must not hold the mutex.
int UniqOf(StreamServer& s, const Partition& partition) {
  std::lock_guard lock(s.mutex);
  return s.streams.at(partition.stream).topics.at(partition.topic).entry.topicuniq();
}

std::string PrefixOf(StreamServer& s, const Partition& partition) {
  return standin::PrefixOf(partition.topic, UniqOf(s, partition), partition.id);
}

// Shows a partition's rows in their order. One whose block is left empty is dropped.
void ForEachRow(StreamServer& s, const Partition& partition,
                const std::function<void(const MessageKey&, std::string& block)>& function) {
  // A partition may be spread over several tablets, so each is searched from the prefix on. The
  // function runs with the cluster and the tablet locked: it may take the stream server's mutex
  // but must not call Stay.
  const std::string prefix = PrefixOf(s, partition);
  std::lock_guard lock(s.tables.cluster.mutex);
  for (const auto& [start, tablet] : s.tables.At(partition.stream).tablets) {
    std::lock_guard rowsLock(tablet->mutex);
    StoredRows& rows = tablet->rows;
    for (auto row = rows.lower_bound(prefix);
         row != rows.end() && row->first.starts_with(prefix);) {
      std::string& block = row->second.begin()->second.block;
      function(*ParseMessageKey(row->first), block);
      row = block.empty() ? rows.erase(row) : std::next(row);
    }
  }
}

}  // namespace

// Handlers and hooks keep the server's address, so it lives on the heap for as long as this
// object.
Streams::Streams(Tables* tables) : server_(std::make_unique<StreamServer>(tables)) {
  ServeMessages(server_.get());
  ServeFetches(server_.get());
  ServeGroups(server_.get());
}

Streams::~Streams() = default;

Fid Streams::AddStream(const std::string& path, const Options& options) {
  Tables::Options table{.families = {kMessageFamily}, .wireSecure = options.wireSecure};
  for (const std::string family : {kTopicFamily, kCursorFamily, kAssignmentFamily}) {
    table.families.push_back(family + '=' + family);
  }
  // The first split keeps topics, cursors and groups apart from the messages, even with 0
  // partitions. Four partitions give four splits and so five tablets.
  for (int i = 0; i < std::max(1, options.partitions); ++i) {
    table.splits.push_back(std::string(kMessageKeys) + Hex(i, 3));
  }
  table.attr.set_json(true);
  table.attr.set_isskareltable(true);
  SkarelTableAttr* attr = table.attr.mutable_skarelattr();
  attr->set_autocreatetopics(options.autoCreate);
  attr->set_defaulttimestamptype(options.timestampType);
  if (options.partitions > 0) attr->set_defaultnumfeedspertopic(options.partitions);
  if (options.compacted) attr->set_compactionconfig(CompactionEnable);
  return server_->tables.AddTable(path, table);
}

void Streams::Configure(const std::function<void(StreamSettings&)>& change) {
  std::lock_guard lock(server_->mutex);
  // Readers may still hold the old settings, so a changed copy takes their place. The change runs
  // with the mutex held and must not call back into what takes it.
  auto settings = std::make_shared<StreamSettings>(*server_->settings);
  change(*settings);
  server_->settings = std::move(settings);
}

void Streams::SetTopic(const Fid& stream, const std::string& topic, int partitions) {
  ChangeTopic(stream, topic, [&](SkarelTopicMetaEntry& entry) {
    // A new uniq means new key prefixes: a topic deleted at uniq 1 comes back with 2 and without
    // its old messages. A living topic keeps its uniq and only gets another list of partitions.
    if (entry.topicuniq() == 0 || entry.isdeleted()) entry.set_topicuniq(entry.topicuniq() + 1);
    entry.set_isdeleted(false);
    entry.clear_feedids();
    for (int id = 0; id < partitions; ++id) entry.add_feedids(id);
  });
}

void Streams::DeleteTopic(const Fid& stream, const std::string& topic) {
  ChangeTopic(stream, topic, [](SkarelTopicMetaEntry& entry) { entry.set_isdeleted(true); });
}

// The read, the change and the write happen under one tablet lock, so no other writer comes
// between. The change sees updateseq already raised.
void Streams::ChangeTopic(const Fid& stream, const std::string& topic,
                          const std::function<void(SkarelTopicMetaEntry&)>& change) {
  const std::string key = std::string(kTopicKeys) + topic;
  const Visit visit = Stay(server_->tables, stream, key);
  SkarelTopicMetaEntry entry;
  entry.set_timestamptype(visit.schema->attr.skarelattr().defaulttimestamptype());
  if (const auto stored = ReadFamily(visit, key, kTopicFamily)) entry = TopicEntry(*stored);
  entry.set_updateseq(entry.updateseq() + 1);
  change(entry);
  WriteFamily(visit, key, kTopicFamily, TopicDocument(entry));
  server_->Updated(visit, key);
}

std::optional<SkarelTopicMetaEntry> Streams::Topic(const Fid& stream, const std::string& topic) {
  std::lock_guard lock(server_->mutex);
  const auto& topics = server_->streams[stream].topics;
  return topics.contains(topic) ? std::optional(topics.at(topic).entry) : std::nullopt;
}

// 150 messages become rows of 64, 64 and 22. The locks are let go between rows, so another put may
// take offsets in between. Without messages it stores nothing and returns the next offset.
int64_t Streams::Append(const Partition& partition, const std::vector<StreamMessage>& messages) {
  const int64_t now = server_->tables.settings()->Now();
  std::optional<int64_t> first;
  for (std::span rest = messages; !rest.empty();) {
    const auto row = rest.first(std::min(rest.size(), kMessagesInRow));
    const int64_t offset = AppendRow(partition, MessageRow(row, now), row.size());
    first = first.value_or(offset);
    rest = rest.subspan(row.size());
  }
  return first ? *first : NextOffset(partition);
}

// The key with kInfinity leads to the tablet that takes the puts. The checks of TakeMessages do
// not apply: the block is stored as it is, without a receipt.
int64_t Streams::AppendRow(const Partition& partition, const std::string& block, int count) {
  const std::string prefix = PrefixOf(*server_, partition);
  const Visit visit = Stay(server_->tables, partition.stream, RowKey(prefix, kInfinity));
  std::lock_guard lock(server_->mutex);
  return server_->AddRow(visit, prefix, block, count);
}

std::string Streams::ChangeRecord(const RawChangeData& change, const std::string& row) {
  std::string value;
  rows::Put(&value, change.ByteSizeLong(), 4);
  rows::Put(&value, row.size(), 4);
  return value + change.SerializeAsString() + row;
}

void Streams::Expire(const Partition& partition, int64_t below) {
  ForEachRow(*server_, partition, [&](const MessageKey& key, std::string& block) {
    // A row at 10 with three messages goes when below is 13 but stays at 12, as message 12 is not
    // below it. The emptied block makes ForEachRow drop the row.
    if (*key.number + NumbersOf(key, block) <= below) block.clear();
  });
}

void Streams::Compact(const Partition& partition, const std::function<bool(int64_t)>& keep) {
  ForEachRow(*server_, partition, [&](const MessageKey& key, std::string& block) {
    rows::Doc doc;
    // AppendRow can store any bytes, so rows that do not decode are left as they are.
    if (!rows::DecodeDoc(block, &doc) || !doc.root.Find("m")) return;
    std::vector<rows::Field> kept;
    int64_t position = 0;
    for (const rows::Field& message : doc.root.Find("m")->children) {
      // "e" tells how many messages before this one are gone from the row, so position plus "e" is
      // the distance from the row's first offset. If 11 goes from a row of 10 to 13, then 12 and
      // 13 get 1. If 10 goes later, 12 has step 1 + 1 = 2 with none kept before it, and gets 2.
      const int64_t step = position++ + NumberAt(message, "e");
      if (!keep(*key.number + step)) continue;
      std::vector<rows::Field> fields = message.children;
      std::erase_if(fields, [](const rows::Field& field) { return field.name == "e"; });
      const int64_t gap = step - std::ssize(kept);
      if (gap > 0) fields.push_back(rows::Named("e", rows::Number(rows::kInt8, gap)));
      kept.push_back(rows::Map(std::move(fields)));
    }
    // "c" stays: in the old layout nothing else tells how many numbers the row took.
    for (rows::Field& field : doc.root.children) {
      if (field.name == "m") field.children = rows::Array(kept).children;
    }
    block = kept.empty() ? "" : BlockOf(doc.root, doc.stamp.ms);
  });
}

std::vector<StreamMessage> Streams::Messages(const Partition& partition) {
  const std::string prefix = PrefixOf(*server_, partition);
  std::vector<StreamMessage> messages;
  ForEachRow(*server_, partition, [&](const MessageKey& key, const std::string& block) {
    const size_t first = messages.size();
    ReadMessages(block, *key.number, &messages);
    std::lock_guard lock(server_->mutex);
    // Losses are noted under the first offset of a row, so one look serves all its messages. The
    // feed is there because AddRow makes it along with the row.
    const bool lost =
        server_->streams[partition.stream].feeds.at(prefix).lost.contains(*key.number);
    for (size_t i = first; i < messages.size(); ++i) messages[i].replyLost = lost;
  });
  return messages;
}

int64_t Streams::NextOffset(const Partition& partition) {
  const std::string prefix = PrefixOf(*server_, partition);
  const auto settings = server_->tables.settings();
  std::lock_guard lock(server_->mutex);
  return server_->streams[partition.stream].NextOffset(prefix, *settings);
}

std::string Streams::KeyOf(const Partition& partition, int64_t offset) {
  return RowKey(PrefixOf(*server_, partition), offset);
}

uint64_t Streams::lostPuts() {
  std::lock_guard lock(server_->mutex);
  return server_->lostPuts;
}

void Streams::ExpireProducerIds(const Fid& stream) {
  std::lock_guard lock(server_->mutex);
  // Puts with the old ids now fail with EKEYEXPIRED; lastProducerId stays, so new ids differ from
  // them.
  server_->streams[stream].producerIds.clear();
}

std::optional<StoredCursor> Streams::Cursor(const Partition& partition, const std::string& group) {
  // The uniq is part of the key, so cursors of an earlier topic of this name are not found.
  const std::string key =
      CursorKey(partition.topic, UniqOf(*server_, partition), partition.id, group);
  const auto stored = ReadFamily(Stay(server_->tables, partition.stream, key), key, kCursorFamily);
  if (!stored) return {};
  return StoredCursor{NumberAt(*stored, "c"), NumberAt(*stored, "aS"), TextAt(*stored, "md")};
}

void Streams::SetCursor(const Partition& partition, const std::string& group,
                        const StoredCursor& cursor) {
  SetDocument(partition.stream,
              CursorKey(partition.topic, UniqOf(*server_, partition), partition.id, group),
              kCursorFamily,
              rows::Map({Long("c", cursor.offset), Long("aS", cursor.assignment),
                         rows::Named("md", rows::Text(cursor.metadata))}));
}

std::map<int, std::string> Streams::Owners(const Fid& stream, const std::string& topic,
                                           const std::string& group) {
  std::lock_guard lock(server_->mutex);
  return server_->streams[stream].groups[group].deals[topic].owners;
}

size_t Streams::parked(const Fid& stream) {
  std::lock_guard lock(server_->mutex);
  size_t count = 0;
  for (const auto& [prefix, parking] : server_->streams[stream].parked) {
    count += parking.listeners.size();
  }
  return count;
}

void Streams::SetDocument(const Fid& stream, const std::string& key, const std::string& family,
                          const rows::Field& document) {
  const Visit visit = Stay(server_->tables, stream, key);
  WriteFamily(visit, key, family, document);
  // Updated passes over keys that are not topics, so this serves cursors too.
  server_->Updated(visit, key);
}

void Streams::ContainerMoved(uint32_t cid) {
  std::lock_guard lock(server_->mutex);
  for (const auto& [fid, stream] : server_->streams) {
    server_->WakeIf(fid, [&](const Stream::Parking& parking) { return parking.tablet.cid == cid; });
  }
}

}  // namespace kivo::fs::standin
