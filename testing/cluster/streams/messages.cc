// How messages come in: their numbers and times, producer ids, and the statistics of partitions.
#include "testing/cluster/streams/server.h"
#include "testing/cluster/tables/store.h"
#include "testing/rows/cursor.h"

namespace kivo::fs::standin {
namespace {

constexpr std::string_view kPlaceholder("\0\0", 2);

// Unlike rows::Stamped it also writes the time 0.
std::string WithTime(std::string_view block, int64_t time) {
  // The low bit of the first byte says that six bytes of time follow it, so a block of 10 bytes
  // becomes 16. The block must not be empty.
  std::string stamped(1, static_cast<char>(block[0] | 1));
  stamped.reserve(block.size() + 6);
  rows::Put(&stamped, time, 6);
  return stamped.append(block.substr(1));
}

// The first row of a put that is stored has its loss counted.
void WatchReply(StreamServer& s, Call* call, Feed* feed, int64_t offset) {
  // Each row wraps the handler of the row before it. If the reply to three rows is lost, only the
  // innermost has no earlier one, so lostPuts grows by 1 while three offsets go to lost. The
  // earlier handler runs before the lock because it takes the same mutex.
  call->ifLost = [=, &s, earlier = std::move(call->ifLost)] {
    if (earlier) earlier();
    std::lock_guard lock(s.mutex);
    s.lostPuts += !earlier;
    feed->lost.insert(offset);
  };
}

int TakeMessages(StreamServer& s, const Visit& visit, const PutRequest& request,
                 const Mutation& mutation, PutResponse& reply, Feed::Receipt* receipt) {
  const CompressedRow& row = *mutation.row;
  const auto key = ParseMessageKey(mutation.key);
  rows::Doc doc;
  // A put names its partition with the number kInfinity, as the real offset is given out only
  // here. The low bit of the block must be clear, since WithTime adds the time.
  if (!key || key->number != kInfinity || !(key->rest.empty() || key->rest == kPlaceholder) ||
      row.isdelete() || row.families_size() != 1 ||
      row.families(0).id() != visit.schema->FamilyId(kMessageFamily) ||
      !rows::DecodeTop(mutation.blocks, &doc) || (mutation.blocks[0] & 1) || !doc.root.Find("m")) {
    return EINVAL;
  }
  const int64_t count = NumberAt(doc.root, "c");
  if (count < 1 || count > 64) return EINVAL;
  const int64_t time = row.has_timestamp() ? row.timestamp() : visit.now;
  std::string block = visit.settings->discardPuts ? "" : WithTime(mutation.blocks, time);

  std::unique_lock lock(s.mutex);
  // The hook runs without the mutex, so it may call what takes it, and the copied pointer keeps
  // these settings alive if Configure swaps them meanwhile. The stream is looked up after the lock
  // is back.
  if (const auto settings = s.settings; settings->rowStatus) {
    lock.unlock();
    const Partition partition{visit.table->fid, key->topic, key->partition};
    if (const int status = settings->rowStatus(partition, reply.row_status_size())) return status;
    lock.lock();
  }
  Stream& stream = s.streams[visit.table->fid];
  const SkarelTopicMetaEntry* entry = stream.LivingTopic(key->topic);
  // A topic that was deleted and made again has a new uniq, so a producer that still uses the old
  // one is refused and told.
  if (!entry || entry->topicuniq() != key->uniq ||
      std::ranges::find(entry->feedids(), key->partition) == entry->feedids().end()) {
    reply.set_topicmetaold(true);
    return ENOENT;
  }
  TopicState& topic = stream.topics[key->topic];
  // The row is still taken. Each producer hears of a change once; Updated empties the set at the
  // next change.
  if (topic.changed && topic.told.insert(request.producerid()).second) reply.set_topicmetaold(true);

  const bool idempotent = doc.root.Find("i");
  const std::pair id(NumberAt(doc.root, "i"), NumberAt(doc.root, "s"));
  if (idempotent && !stream.producerIds.contains(id.first)) return EKEYEXPIRED;
  // This ends the producer id and stores nothing; the reply carries -1 for offset and time.
  if (NumberAt(doc.root, "expireIdProd")) {
    stream.producerIds.erase(id.first);
    return 0;
  }
  // operator[] on an unknown prefix would make a Feed with next 0, while the old layout starts at
  // 1, hence the check. A row sent again, say producer 7 and number 3 first stored at 10, gets 10
  // again and takes no new numbers.
  if (idempotent && stream.feeds.contains(key->prefix)) {
    const auto& receipts = stream.feeds[key->prefix].receipts;
    if (const auto known = receipts.find(id); known != receipts.end()) {
      *receipt = known->second;
      return 0;
    }
  }
  *receipt = {s.AddRow(visit, key->prefix, std::move(block), count), time};
  if (visit.settings->discardPuts) return 0;
  Feed& feed = stream.feeds[key->prefix];
  if (idempotent) feed.receipts[id] = *receipt;
  WatchReply(s, visit.call, &feed, receipt->offset);
  return 0;
}

// Each row adds one offset and one time to the reply, -1 if it failed or holds no messages, which
// keeps both lists in step with the rows.
int PutRow(StreamServer& s, Visit& visit, const PutRequest& request, const Mutation& mutation,
           PutResponse& reply) {
  Feed::Receipt receipt{-1, -1};
  int status = mutation.status;
  if (status == 0 && mutation.key.starts_with(kMessageKeys)) {
    status = TakeMessages(s, visit, request, mutation, reply, &receipt);
  } else if (status == 0) {
    status = Store(visit, mutation);
    s.Updated(visit, mutation.key);
  }
  reply.add_skarelseqnum(receipt.offset);
  reply.add_skareltimestamp(receipt.time);
  return status;
}

// All but messages stays in the first tablet, and the tablet that takes a partition's puts holds
// all the keys that it will give them.
bool MaySplit(StreamServer& s, const Table& table, std::string_view at) {
  if (at < kMessageKeys) return false;
  const auto key = ParseMessageKey(at);
  if (!key) return true;
  std::lock_guard lock(s.mutex);
  const int64_t next = s.streams[table.fid].NextOffset(key->prefix, s.tables.lockedSettings());
  // Puts go to the key with kInfinity, so the row of the next offset must lie on the same side of
  // the split. With next at 10, a split at 10 puts both on the right; one at 11 would leave row 10
  // on the left.
  return at <= RowKey(key->prefix, next) ||
         at > RowKey(key->prefix, kInfinity).append(kPlaceholder);
}

int InitProducerId(StreamServer& s, const InitPIDRequest& request, InitPIDResponse& reply,
                   Call& call) {
  Visit visit;
  if (const int err = s.EnterFirst(call, request.tabletfid(), request.creds(), &visit)) return err;
  std::lock_guard lock(s.mutex);
  Stream& stream = s.streams[visit.table->fid];
  // The counter is raised first and does not fall when ids expire, so ids start at 1 and are not
  // given out twice.
  stream.producerIds.insert(++stream.lastProducerId);
  reply.set_producerid(stream.lastProducerId);
  reply.set_windowsize(s.settings->window);
  return 0;
}

// Rows must come in key order: the first sets minseq and the last leaves maxseq. A row at 10 with
// three messages ends at 12.
void CountRow(const MessageKey& key, const std::string& block, TopicFeedStatInfo* info) {
  const int64_t time = rows::StampOf(block).ms;
  TimeRange* times = info->mutable_timerange();
  times->set_mints(times->has_mints() ? std::min(times->mints(), time) : time);
  times->set_maxts(std::max(times->maxts(), time));
  if (!info->has_minseq()) info->set_minseq(*key.number);
  info->set_maxseq(*key.number + NumbersOf(key, block) - 1);
  info->set_logicalsize(info->logicalsize() + block.size());
  info->set_physicalsize(info->logicalsize());
}

// The partitions that a request is about, whether they have rows or not.
std::vector<std::string> AskedFor(const Stream& stream, const TopicFeedStatRequest& request) {
  if (const auto key = ParseMessageKey(request.startkey())) return {key->prefix};
  std::vector<std::string> prefixes;
  for (const auto& [name, topic] : stream.topics) {
    if (topic.entry.isdeleted()) continue;
    for (const int id : topic.entry.feedids()) {
      prefixes.push_back(PrefixOf(name, topic.entry.topicuniq(), id));
    }
  }
  return prefixes;
}

int Stat(StreamServer& s, const TopicFeedStatRequest& request, TopicFeedStatResponse& reply,
         Call& call) {
  Visit visit;
  if (const int err = s.tables.Enter(call, request.tabletfid(), request.creds(), kReads, &visit)) {
    return err;
  }
  const Tablet& tablet = *visit.tablet;
  const bool all = !request.has_startkey();
  if (!visit.schema->attr.isskareltable() || !(all || ParseMessageKey(request.startkey()))) {
    return EINVAL;
  }
  if (!all && !tablet.Holds(request.startkey())) return ERANGE;
  std::map<std::string, TopicFeedStatInfo> infos;
  for (auto row = tablet.rows.lower_bound(request.startkey());
       row != tablet.rows.end() && (all || row->first < request.endkey()); ++row) {
    const auto key = ParseMessageKey(row->first);
    if (key) CountRow(*key, row->second.begin()->second.block, &infos[key->prefix]);
  }
  std::lock_guard lock(s.mutex);
  const Stream& stream = s.streams[visit.table->fid];
  for (const std::string& prefix : AskedFor(stream, request)) {
    if (!tablet.Holds(RowKey(prefix, kInfinity))) continue;
    TopicFeedStatInfo& info = infos[prefix];
    // The next offset decides, not the last row, as rows may have expired. With next at 10 and no
    // rows here, maxseq is 9 and minseq 10, an empty range.
    info.set_maxseq(stream.NextOffset(prefix, *visit.settings) - 1);
    if (!info.has_minseq()) info.set_minseq(info.maxseq() + 1);
  }
  for (auto& [prefix, info] : infos) {
    info.set_seqprefix(prefix);
    info.set_feedid(ParseMessageKey(prefix)->partition);
    *reply.add_feedinfos() = std::move(info);
  }
  if (!tablet.end.empty() && tablet.end < request.endkey()) reply.set_nextkey(tablet.end);
  return 0;
}

// Nothing comes of it but the request in the cluster's log.
int NoteCompaction(StreamServer& s, const LogCompactionEventRequest& request,
                   LogCompactionEventResponse&, Call& call) {
  std::lock_guard lock(s.tables.cluster.mutex);
  Table* table;
  return s.tables.Reach(call, request.streamfid(), request.creds(), kChanges, &table);
}

}  // namespace

// The pointer leads into topics and dies when Updated replaces the entry, so it is good only while
// the mutex is held.
const SkarelTopicMetaEntry* Stream::LivingTopic(const std::string& name) const {
  const auto topic = topics.find(name);
  return topic == topics.end() || topic->second.entry.isdeleted() ? nullptr : &topic->second.entry;
}

int64_t Stream::NextOffset(const std::string& prefix, const TableSettings& settings) const {
  const auto feed = feeds.find(prefix);
  return feed != feeds.end() ? feed->second.next : settings.newStreamLayout ? 0 : 1;
}

void StreamServer::Updated(const Visit& visit, std::string_view key) {
  if (!visit.schema->attr.isskareltable() || !key.starts_with(kTopicKeys)) return;
  const std::string name(key.substr(kTopicKeys.size()));
  const auto document = ReadFamily(visit, key, kTopicFamily);
  std::lock_guard lock(mutex);
  auto& topics = streams[visit.table->fid].topics;
  // erase returns 1 for a topic that was known, even a deleted one, so only a name that was not in
  // the map starts unchanged.
  const bool changed = topics.erase(name);
  if (document) topics[name] = {TopicEntry(*document), changed, {}};
}

// Takes its numbers even if the block is empty and no row is stored: with next at 10 and a count
// of 3 it returns 10 and leaves 13. The visit must be at the tablet that takes the partition's
// puts.
int64_t StreamServer::AddRow(const Visit& visit, const std::string& prefix, std::string block,
                             int count) {
  Stream& stream = streams[visit.table->fid];
  const int64_t offset = stream.NextOffset(prefix, *visit.settings);
  stream.feeds[prefix].next = offset + count;
  if (block.empty()) return offset;
  std::string key = RowKey(prefix, offset);
  if (visit.settings->newStreamLayout) key += CountCharacters(count);
  // The sizes are added before the block is moved away, and Wake follows the insertion so that a
  // woken consumer finds the row.
  visit.tablet->written += key.size() + block.size();
  visit.tablet->rows[key][visit.schema->FamilyId(kMessageFamily)].block = std::move(block);
  Wake(visit.table->fid, prefix);
  return offset;
}

// Streams get their own put and split rules; other tables keep the hooks set before, or the plain
// behaviour if there were none. The hooks hold a bare pointer, so the server must outlive their
// use.
void ServeMessages(StreamServer* s) {
  Tables::Hooks& hooks = s->tables.hooks;
  hooks.putRow = [s, other = hooks.putRow](Visit& visit, const PutRequest& request,
                                           const Mutation& mutation, PutResponse& reply) {
    if (visit.schema->attr.isskareltable()) return PutRow(*s, visit, request, mutation, reply);
    if (other) return other(visit, request, mutation, reply);
    return mutation.status ? mutation.status : Store(visit, mutation);
  };
  hooks.updated = [s](const Visit& visit, std::string_view key) { s->Updated(visit, key); };
  hooks.maySplit = [s, other = hooks.maySplit](const Table& table, std::string_view key) {
    if (table.schema->attr.isskareltable()) return MaySplit(*s, table, key);
    return !other || other(table, key);
  };
  s->on(InitPIDProc, InitProducerId);
  s->on(TopicFeedStatProc, Stat);
  s->on(LogCompactionEventProc, NoteCompaction);
}

}  // namespace kivo::fs::standin
