// Reading and writing the rows that describe topics.

#include "fs/client/skarel/cc/topic_rows.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/json/jsonops.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/errors.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/topic_document.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// Reads one family of some rows, and calls take(i, err, row) for each unless the read fails as a
// whole. A row that is not there is null.
template <class Take>
int ReadRows(const StreamUse& stream, std::span<const std::string> keys, StringRef family,
             const Take& take) {
  // With no keys there is nothing to ask, and take() is not called.
  if (keys.empty()) return 0;
  // The records live no longer than this arena, so take() must copy what it wants to keep.
  Arena arena;
  const std::vector<StringRef> ids(keys.begin(), keys.end());
  std::vector<JsonRecord*> records(keys.size());
  int* errors = nullptr;
  // An error here need not concern all rows. With row errors 0, 0 and 5 and the result 5, only one
  // of three matches, so each row is passed on with its own error. With 5, 5 and 5 the read failed
  // as a whole, as it did when there is no list of errors.
  const int err = jsonGet(&arena, stream->inode(), ids, {&family, 1}, &errors, records.data(),
                          stream.client().isChangelog());
  // The result may be just that of the last row.
  if (err != 0 && (!errors || std::count(errors, errors + ids.size(), err) == std::ssize(ids))) {
    KTRACE(StreamsClient, Err, "GET operation on stream %s failed with err %s (%d)",
           stream->inode().name().c_str(), STRERROR(err), err);
    return err;
  }
  for (size_t i = 0; i < keys.size(); ++i) {
    if (errors[i] != 0) {
      KTRACE(StreamsClient, Err, "GET operation for topic %s failed with err %s (%d)",
             PrintableName(keys[i]).c_str(), STRERROR(errors[i]), errors[i]);
    }
    // A failed row is null like a missing one, so take() has to look at the error to tell them
    // apart.
    take(i, errors[i], errors[i] == 0 ? records[i] : nullptr);
  }
  return 0;
}

// The last offset before a partition's first message.
int64_t BeforeFirst(const KivClient& cluster) {
  // With V6 support a partition's first offset is 0, so the one before it is -1; otherwise the
  // first is 1.
  return cluster.dbStreamsV6SupportEnabled_ ? -1 : 0;
}

// Sets the result only on success. The keys span one partition under one topicuniq, so messages of
// a deleted topic of the same name do not count. A partition without messages gives BeforeFirst().
Task<int> AskLastSeq(Op& op, Inode& table, StringRef topic, int feedId, int topicUniq,
                     int64_t* lastSeq) {
  using Keys = SkarelKeyFormat;
  TopicFeedStatRequest request;
  request.set_startkey(Keys::EncodeMsgKey(topic, feedId, topicUniq, Keys::kInfinity - 1, false));
  request.set_endkey(Keys::EncodeMsgKey(topic, feedId, topicUniq));
  request.set_ispriviligedop(false);
  TopicFeedStatInfo stat;
  if (int err = co_await ops::SkarelTopicFeedStat(op, table, &request, &stat)) {
    co_return PositiveCode(err);
  }
  // A number at or above the upper bound asked for cannot be a message's, and is refused instead
  // of passed on as an offset.
  if (stat.maxseq() >= Keys::kInfinity - 1) co_return EPROTO;
  *lastSeq = stat.has_maxseq() ? stat.maxseq() : BeforeFirst(op.client());
  co_return 0;
}

// Needs a slot for each partition already in the entry, which JsonRecToTopicMeta() provides. Each
// task writes its own slot through the pointer, so they need no lock, but the list must not be
// resized while they run.
int AskMaxSeqNums(Inode& table, StringRef topic, SkarelTopicMetaEntry* entry) {
  constexpr size_t kSideBySide = 16;
  int64_t* maxSeqs = entry->mutable_perfeedmaxseqnum()->mutable_data();
  const auto askOne = [&](Op& op, size_t i) {
    return AskLastSeq(op, table, topic, entry->feedids(i), entry->topicuniq(), &maxSeqs[i]);
  };
  Op op;
  op.Enter(table.client());
  const size_t count = entry->feedids_size();
  // One partition or none is asked for right here; only more are worth starting on the table's
  // queue.
  if (count <= 1) return op.Wait(Parallel(op, count, 1, askOne));
  return op.StartAndWait(QueueOf(table.primaryFid_), Parallel(op, count, kSideBySide, askOne));
}

}  // namespace

// The blocking form for a single partition; on failure `lastSeq` keeps its value.
int FindLastSeq(Inode& table, StringRef topic, int feedId, int topicUniq, int64_t* lastSeq) {
  Op op(table.client());
  return op.Wait(AskLastSeq(op, table, topic, feedId, topicUniq, lastSeq));
}

// The row belongs to the arena and must not be used after it.
JsonRecord* SkarelClient::TopicMetaEntryToJsonRec(StringRef topicKey,
                                                  const SkarelTopicMetaEntry& entry, Arena* arena) {
  auto* row = ArenaNew<JsonRecord>(arena, topicKey, arena);
  WriteTopicMeta(entry, row->getDocument());
  return row;
}

int SkarelClient::JsonRecToTopicMeta(const StreamUse& stream, StringRef topic, JsonRecord* row,
                                     SkarelTopicMetaEntry* entry, bool populateMaxSeqNum) {
  // This is where a missing row becomes ENOENT; ReadRows() reports it without an error.
  if (!row) return ENOENT;
  if (!ReadTopicMeta(row->getDocument(), entry)) {
    KTRACE(StreamsClient, Err, "GET operation for topic %s returned an invalid record",
           PrintableName(row->getKey()).c_str());
    return EIO;
  }
  // Makes one slot per partition whether or not the numbers are asked for. New slots say that
  // there are no messages: three partitions get -1, -1, -1 with V6 support.
  entry->mutable_perfeedmaxseqnum()->Resize(entry->feedids_size(),
                                            BeforeFirst(stream->kivClient()));
  // If asking fails, the topic counts as failed although its row was read.
  return populateMaxSeqNum ? AskMaxSeqNums(stream->inode(), topic, entry) : 0;
}

bool SkarelClient::JsonRecToLcStats(JsonRecord* row, LogCompactionProgress* progress) {
  return ReadLcStats(row->getDocument(), progress);
}

// Gives one result per topic, in the order of the topics. The return value tells only of a read
// that failed as a whole, and then each result has that error too; otherwise the caller must look
// at the error of each, ENOENT for a missing topic among them.
int SkarelClient::LookupTopicMetaEntries(const StreamUse& stream, std::span<const StringRef> topics,
                                         bool populateMaxSeqNum,
                                         std::vector<TopicRow>* rows) const {
  std::vector<std::string> keys;
  for (const StringRef topic : topics) keys.push_back(SkarelKeyFormat::EncodeTopicMetaKey(topic));
  // Sized before the read, because take() stores by index.
  rows->assign(topics.size(), {});
  const auto take = [&](size_t i, int failed, JsonRecord* row) {
    auto& [err, entry] = (*rows)[i];
    err = failed != 0 ? failed
                      : JsonRecToTopicMeta(stream, topics[i], row, &entry, populateMaxSeqNum);
  };
  const int err = ReadRows(stream, keys, skarelInternalDefaults().cftopicmeta(), take);
  if (err != 0) rows->assign(topics.size(), {err, {}});
  return err;
}

int SkarelClient::GetTopicMetaEntries(const StreamUse& stream, std::span<const StringRef> topics,
                                      bool populateMaxSeqNum, std::vector<TopicRow>* rows) const {
  const int err = LookupTopicMetaEntries(stream, topics, populateMaxSeqNum, rows);
  if (err != 0) {
    KTRACE(StreamsClient, Err, "GetTopicMetaEntries for stream %s hit error %d",
           PrintableName(stream->streamName()).c_str(), err);
  }
  return err;
}

int SkarelClient::LookupTopicMetaEntry(const StreamUse& stream, StringRef topic,
                                       SkarelTopicMetaEntry* entry, bool populateMaxSeqNum) const {
  std::vector<TopicRow> rows;
  if (int err = LookupTopicMetaEntries(stream, {&topic, 1}, populateMaxSeqNum, &rows)) return err;
  // On failure the caller's entry is left alone; ChangeTopic() relies on that for a topic without
  // a row.
  if (rows[0].err == 0) *entry = std::move(rows[0].entry);
  return rows[0].err;
}

// The entry must already have its partitions and topicuniq, which make up the list and the key.
// Each partition gets a status before the read, so with ids 0 and 1 there are two even if no row
// is found.
int SkarelClient::LookupLcStats(const StreamUse& stream, StringRef topic,
                                SkarelTopicMetaEntry* entry) const {
  LogCompactionProgress* progress = entry->mutable_lcprogress();
  progress->Clear();
  progress->set_numfeeds(entry->feedids_size());
  for (const int id : entry->feedids()) progress->add_topicfeedlcstatus()->set_feedid(id);

  const std::string key = SkarelKeyFormat::EncodeTopicLcKey(topic, entry->topicuniq());
  int ofRow = 0;
  const auto take = [&](size_t, int err, JsonRecord* row) {
    ofRow = err;
    // A missing row, or one without usable stats, is no error; a failed read was noted above and
    // is returned.
    if (!row || JsonRecToLcStats(row, progress)) return;
    KTRACE(StreamsClient, Debug,
           "GET operation for topic %s returned a recordwith none/invalid logcompaction stats",
           PrintableName(key).c_str());
  };
  const int err = ReadRows(stream, {&key, 1}, skarelInternalDefaults().cffeedassigns(), take);
  return err != 0 ? err : ofRow;
}

namespace {

// Reads the row and serialises the result, so that two rows are compared by what they say of the
// topic and not by how their documents are laid out.
std::string DescribeTopic(JsonRecord* row) {
  SkarelTopicMetaEntry entry;
  return row && ReadTopicMeta(row->getDocument(), &entry) ? entry.SerializeAsString() : "";
}

// Whether the row is there, and says the same.
bool IsStored(Inode& table, JsonRecord* row, bool isChangelog) {
  Arena arena;
  const StringRef key = row->getKey(), family = skarelInternalDefaults().cftopicmeta();
  JsonRecord* stored = nullptr;
  int* errors = nullptr;
  return jsonGet(&arena, table, {&key, 1}, {&family, 1}, &errors, &stored, isChangelog) == 0 &&
         stored && DescribeTopic(stored) == DescribeTopic(row);
}

}  // namespace

// Zero does not mean that the row was written: if the guard did not fit, the result is 0 with
// `putExecuted` false. Callers have to look at both.
int PutTopicRow(Inode& table, StringRef topic, const SkarelTopicMetaEntry& entry,
                const FilterMsg& guard, bool isChangelog, bool* putExecuted) {
  Arena arena;
  const std::string key = SkarelKeyFormat::EncodeTopicMetaKey(topic);
  const FilterMsg* const filters[] = {&guard};
  JsonRecord* const records[] = {SkarelClient::TopicMetaEntryToJsonRec(key, entry, &arena)};
  int* errors;
  bool* executed;
  // Say the guard wants update number 7, and a first try writes 8 but its answer is lost. The next
  // try finds 8 and is refused, though the change is made. So a refusal with this flag set is
  // checked against the stored row.
  bool wasOpen = false;
  int err =
      jsonCheckAndPut(&arena, table, filters, records, &errors, &executed, isChangelog, &wasOpen);
  // The lists are looked at only after the call itself succeeded; before that their pointers are
  // not set.
  if (err == 0) err = errors[0];
  // A try whose answer was lost has changed what the guard looks at.
  *putExecuted = err == 0 && (executed[0] || (wasOpen && IsStored(table, records[0], isChangelog)));
  if (err != 0) {
    KTRACE(StreamsClient, Err, "jsonCheckAndPut for stream %s failed with err %s (%d)",
           table.name().c_str(), STRERROR(err), err);
  }
  return err;
}

int SkarelClient::CheckAndPutTopicEntry(const StreamUse& stream, StringRef topic,
                                        int topicMetaFamilyId, const SkarelTopicMetaEntry* oldEntry,
                                        const SkarelTopicMetaEntry& newEntry,
                                        bool* putExecuted) const {
  // Compares the update number alone, not the whole row. That is enough as long as each change
  // raises it, as ChangeTopic() does. Without an old entry the row must not exist, so of two
  // creators only one gets through.
  FilterMsg guard;
  if (oldEntry) {
    BuildFilterForLongValueMatch(&guard, EQUAL, topicMetaFamilyId,
                                 skarelInternalDefaults().ftopicupdateseqwithv(),
                                 oldEntry->updateseq());
  } else {
    BuildFilterForDocExistence(&guard, false);
  }
  return PutTopicRow(stream->inode(), topic, newEntry, guard, isChangelog(), putExecuted);
}

// Reads the row, lets `decide` edit a copy, and writes that only if the row is still the one read;
// otherwise it starts over. `decide` can therefore run several times and must work from its
// arguments alone, with no leftovers of an earlier round.
int SkarelClient::ChangeTopic(const StreamUse& stream, StringRef topic, const Decide& decide,
                              SkarelTopicMetaEntry* result) const {
  int familyId;
  if (int err = stream->inode().GetFamilyId(skarelInternalDefaults().cftopicmeta(), &familyId)) {
    return err;
  }
  // Unset in the first round, so that a missing row, which serialises to an empty string, is not
  // taken for one seen before.
  std::optional<std::string> lostWith;
  for (SkarelTopicMetaEntry own, *next = result ? result : &own;;) {
    SkarelTopicMetaEntry read;
    const int err = LookupTopicMetaEntry(stream, topic, &read);
    if (err != 0 && err != ENOENT) return err;
    // A null tells `decide` that there is no row; `read` is then still empty.
    const SkarelTopicMetaEntry* stored = err == 0 ? &read : nullptr;
    // Whoever wins a race changes the row. One that no guard ever fits must not be tried for ever.
    if (std::string bytes = read.SerializeAsString(); std::exchange(lostWith, bytes) == bytes) {
      // The last put was refused, yet the row reads the same as before it: nobody else won, and
      // another round would end alike.
      KTRACE(StreamsClient, Err, "The row of topic %s does not match what is read of it",
             PrintableName(topic).c_str());
      return EIO;
    }
    *next = read;
    const Verdict verdict = decide(stored, next);
    if (!verdict.writes) return verdict.err;

    // Comes after the verdict to override the 1 of NewTopic(). A deleted row at 9 is made anew at
    // 10; going back to 1 could let a slow writer's guard fit a row it has never seen.
    next->set_updateseq(static_cast<uint64_t>(read.updateseq()) + 1);
    // Families are only read beside a table's description, be that empty.
    if (stored && !next->tag().srccolumnfamilymap().empty()) {
      // The call alone makes the description present, and leaves one that is there as it is.
      next->mutable_tag()->mutable_upstreamdesc();
    }
    bool executed;
    if (int failed = CheckAndPutTopicEntry(stream, topic, familyId, stored, *next, &executed)) {
      return failed;
    }
    if (executed) return 0;
    KTRACE(StreamsClient, Info, "checkAndPut hit a race, retrying op");
  }
}

}  // namespace kivo::fs
