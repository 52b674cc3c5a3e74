/*
 * Carries records from their callers to the send buffers of partitions, and runs the producer's
 * life from GetProducer to Close. Send checks a record, claims its bytes from the shared pool,
 * finds its topic by ever costlier means and hands it to a buffer; the answer comes later by
 * callback. Topics that no cache knows are read or made on the server, and their rows enter the
 * map through topics_.Apply. Close depends on its order: shut the gate `calls_`, wake and drain
 * the senders, flush what was accepted, stop the helpers, and free the object last.
 */
#include "fs/client/skarel/cc/producer/producer.h"

#include <cstring>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/producer/send_buffer.h"
#include "fs/common/errors.h"
#include "fs/common/guid.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/thread_local_store.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Nothing for a record with a header that has no key.
std::optional<uint64_t> BytesOf(const ProducerRecordCommon& record) {
  uint64_t bytes = record.key().size() + record.value().size();
  // Runs from the last header to the first, and not at all for none: with 2 headers i is 1, then
  // 0.
  for (int i = record.numHeaders(); i-- > 0;) {
    if (record.headerKey(i).empty()) return {};
    bytes += record.headerKey(i).size() + record.headerVal(i).size();
  }
  // An empty record still counts as one byte, the same claim that ExpireAllProducerIDs makes. Key
  // "k", value "v" and a header "h" with "xy" give 1 + 1 + 1 + 2 = 5.
  return std::max<uint64_t>(bytes, 1);
}

// An explicit partition wins over the key, and the key over taking turns. The flag is true for an
// index that must exist as it stands: a bad one gives null, which Send turns into EINVAL. A hash
// passes false, as it is far larger than the number of partitions and has to be reduced first.
SkarelSendBuffer* ChoosePartition(const ProducerRecordCommon& record, ProducerTopicEntry& topic) {
  if (const int id = record.topicFeedID(); id != SkarelTopicFeed::kAnyPartition) {
    return topic.GetSendBufferAtIndex(id, true);
  }
  const StringRef key = record.key();
  if (key.empty()) return topic.GetSendBufferForStickyRR();
  return topic.GetSendBufferAtIndex(SkarelProducer::CalculateTopicFeedHashFromKey(key), false);
}

// A row that is marked deleted counts as no topic, so the caller sees ENOENT and does not apply
// the row.
int ReadTopic(const StreamUse& stream, StringRef topic, const char* name,
              SkarelTopicMetaEntry* row) {
  if (int err = stream.client().LookupTopicMetaEntry(stream, topic, row)) {
    KTRACE(StreamsClient, Err,
           "FetchTopicMetadatAndPossiblyCreateTopic: fetch topic (%s) failed %d", name, err);
    return err;
  }
  if (!row->isdeleted()) return 0;
  KTRACE(StreamsClient, Err, "fetch topic %s failed, it is deleted", name);
  return ENOENT;
}

int MatchOrCreateTopic(const StreamUse& stream, StringRef topic, const char* name,
                       const ChangelogSource& source, SkarelTopicMetaEntry* row) {
  const int err = stream.client().MatchOrCreateTopicInternal(stream->streamName(), topic, 0,
                                                             NoTimestampType, true, source, row);
  // Without an upstream the topic only has to exist, so EEXIST is as good as having made it, and
  // the caller applies `row` either way. With an upstream, EEXIST means that the existing topic
  // could not be reused for this source.
  if (err == 0 || (err == EEXIST && !source.upstream)) return 0;
  if (err == EEXIST) {
    KTRACE(StreamsClient, Err,
           "Adding a topic (%s) that already exists, and failed to reuse it. useExistingTopic flag "
           "(%s)",
           name, source.useExistingTopic ? "true" : "false");
    return err;
  }
  if (err == EPERM) {
    KTRACE(StreamsClient, Err,
           "Cannot send to a topic (%s) that doesn't exist. Can't create topic, autoCreateTopics "
           "disabled.",
           name);
  } else {
    KTRACE(StreamsClient, Err, "Unexpected error while creating topic %s, err %s (%d)", name,
           STRERROR(err), err);
  }
  KTRACE(StreamsClient, Err, "FetchTopicMetadatAndPossiblyCreateTopic: create topic failed %d",
         err);
  return err;
}

// Another try may do better after a stream was replaced, or the reply to a guarded put was lost.
bool IsFinal(int err) {
  // Codes not listed here, such as ESTALE, make FetchTopicMetadataAndPossiblyCreateTopic open the
  // stream again and retry.
  return err == 0 || err == EPERM || err == ENOENT || err == EIO || err == EACCES ||
         err == EEXIST || err == EINVAL;
}

// Where the thread's last record went: most go there again, and need not look for it. A host may
// send its last records as late as at its exit.
using LastTopic = ThreadLocalStore<ProducerTopicRef>;

// The expiry record belongs to its callback once a buffer has accepted it, so it is deleted
// whatever the answer was.
void ExpirationDone(int32_t, ProducerRecordCommon* record, int, int64_t, void*) { delete record; }

}  // namespace

// Only the user is moved out of `options` for the base, so the later initializers can still read
// the rest. The pool comes before the schedule that borrows it. The flusher and the refresher are
// started in SkarelProducerInit, which can return an error where a constructor cannot.
SkarelProducer::SkarelProducer(const SkarelConfig* config, ProducerOptions options)
    : SkarelClient(config, SKAREL_PRODUCER_MAGIC, std::move(options.user)),
      number_(UniqueNumber()),
      isChangelog_(options.isChangelog),
      bufferPool_(config_.bufferMaxSize()),
      schedule_(bufferPool_),
      topics_(*this),
      refresher_(*this, std::move(options.listener)) {}

SkarelProducer* SkarelProducer::GetProducer(const SkarelConfig* config, ProducerOptions options,
                                            int* err) {
  auto* producer = new SkarelProducer(config, std::move(options));
  const int failed = producer->SkarelProducerInit();
  if (err) *err = failed;
  if (failed == 0) return producer;
  KTRACE(StreamsClient, Err, "SkarelProducer ctor returned %d", failed);
  if (!GetDefaultKivClient()) {
    KTRACE(StreamsClient, Err, "producer->GetDefaultKivClient(env) returned NULL");
  }
  // The flusher may be running already if it was the refresher that failed to start. This is also
  // reached when the flusher never started, so stopping it must work then too.
  producer->schedule_.StopTimeBasedFlusher();
  delete producer;
  return nullptr;
}

int SkarelProducer::SkarelProducerInit() {
  if (int err = OpenClient()) return err;
  if (config_.clientId().empty()) {
    // The user name of the producer's own identity becomes the client id. The identity ends with
    // this block, so the calling thread is itself again before the helpers start. Missing
    // credentials are only logged, and leave the id empty.
    std::optional<ScopedIdentity> identity;
    if (int err = ActAsUser(*GetDefaultKivClient(), &identity)) return err;
    if (CredentialsMsg creds; GetDefaultKivClient()->AddCredentials(&creds) == 0) {
      config_.SetClientId(apiCommonGetUserName(creds.uid()));
    } else {
      KTRACE(StreamsClient, Err, "SkarelProducer: get creds failed.");
    }
  }
  if (int err = schedule_.StartTimeBasedFlusher(config_.bufferMaxMillis())) return err;
  if (int err = refresher_.Start()) return err;
  KTRACE(StreamsClient, Info, "SkarelProducer (client id %s) %lu created",
         PrintableName(config_.clientId()).c_str(), reinterpret_cast<uintptr_t>(this));
  return 0;
}

int SkarelProducer::Close() {
  // A fork copies only the calling thread, so a child has no flusher or refresher to wait for.
  if (IsForkedChild()) return ENOTCONN;
  // Either thread would wait here for itself. The check comes before the gate is shut, so that the
  // producer stays usable after EDEADLK.
  if (WriteQueue::IsOnFlusher() || TopicMetadataRefresher::IsOnRefresher()) return EDEADLK;
  if (!calls_.Close()) return 0;
  InvalidateMagic();
  // Senders that wait for room hold a pass of `calls_`. The pool must close and they must wake
  // before Drain, which would otherwise wait for them while they wait for room.
  bufferPool_.Close();
  schedule_.WakeSenders();
  calls_.Drain();

  // Nobody can add a record after the drain, so this flush covers all that were accepted. The ids
  // are expired only afterwards, behind the last real records, and their own records need the
  // second flush.
  schedule_.Flush();
  if (isIdempotent()) {
    ExpireAllProducerIDs();
    schedule_.Flush();
  }
  schedule_.StopTimeBasedFlusher();
  refresher_.Stop();
  flushBuffers_.Close();
  // The send buffers use the producer's parts, so the last of them must be gone before the object
  // is.
  flushBuffers_.Drain();
  delete this;
  return 0;
}

void SkarelProducer::ExpireAllProducerIDs() {
  for (const ProducerTopicRef& topic : topics_.All()) {
    for (int i = 0; i < topic->numFeeds(); ++i) {
      auto* record = new ProducerRecordC(nullptr, {}, {}, kSkarelNoTimestamp, true);
      NewRecord expiry{record->cbCtx(), {record, ExpirationDone}, kSkarelNoTimestamp, 1};
      // The pool is closed by now, and waiting for room would make no sense with the senders gone,
      // hence the overdraft. AddRecord is called directly because Send would be stopped by the
      // closed gate.
      if (bufferPool_.GetClaimForRecord(1, &expiry.claim, BufferPool::kOverdraw) != 0 ||
          topic->GetSendBufferAtIndex(i, true)->AddRecord(&expiry, false) != 0) {
        delete record;  // the id has expired by itself
      }
    }
  }
}

int SkarelProducer::Flush() {
  if (IsForkedChild()) return ENOTCONN;
  // A callback runs on the flusher, and would wait for the very batch that it is answering.
  if (WriteQueue::IsOnFlusher()) return EDEADLK;
  // The pass holds up Close at its drain, so the producer cannot be freed while the flush runs.
  const Gate::Pass call(calls_);
  if (!call) {
    KTRACE(StreamsClient, Err, "Flush:  shutting down producer, cannot flush anymore.");
    return EINVAL;
  }
  schedule_.Flush();
  return 0;
}

// Without the attribute, the prefetches would only be for reading.
[[gnu::target("prfchw")]] int SkarelProducer::Send(ProducerRecordCommon* record,
                                                   ProducerCallback cb, void* ctx, bool block) {
  if (IsForkedChild()) return ENOTCONN;
  if (record) {
    // The link is written last. Until then its one or two lines of cache can come from the
    // processor that has used the record before.
    __builtin_prefetch(&record->cbCtx()->record_, 1);
    __builtin_prefetch(&record->cbCtx()->previous_, 1);
  }
  const Gate::Pass call(calls_);
  const std::optional<uint64_t> bytes = record ? BytesOf(*record) : std::nullopt;
  // A C record needs a callback with the call, whereas other records may come without one.
  if (!call || !bytes || (!cb && record->isFromC())) {
    KTRACE(StreamsClient, Err,
           "Send:  invalid inputs record (%lu), cb (%lu), env (0), shuttingDown_ (%d)",
           reinterpret_cast<uintptr_t>(record), reinterpret_cast<uintptr_t>(cb), !call);
    return EINVAL;
  }
  // Only the value counts, and only for C records. With a limit of 10, a value of 10 bytes passes
  // under a key of any length, and one of 11 gives E2BIG.
  if (const int64_t size = record->value().size();
      size > config_.maxMessageSize() && record->isFromC()) {
    KTRACE(StreamsClient, Err, "Send:  message size too big (%ld), configued Max size (%d)", size,
           config_.maxMessageSize());
    return E2BIG;
  }

  // A callback that waited for room would wait for its own put to end.
  const bool mayWait = !WriteQueue::IsOnFlusher();
  // In a callback `block` is ignored: the record gets its bytes even from a full pool.
  const auto whenFull = !mayWait ? BufferPool::kOverdraw
                        : block  ? BufferPool::kWait
                                 : BufferPool::kRefuse;
  NewRecord added{record->cbCtx(), {record, cb, ctx}, record->timestamp(), *bytes};
  // The claim lives in `added`, so a later refusal gives the bytes back when that object goes.
  if (int err = bufferPool_.GetClaimForRecord(*bytes, &added.claim, whenFull)) {
    KTRACE(StreamsClient, Err,
           "Send failed: Error %d, Message too large: keySz %lu, valueSz %lu or            "
           "producer buffer is full. Buffer memory %lu",
           err, record->key().size(), record->value().size(), bufferPool_.MaxPoolSz());
    return err;
  }
  // One slot per thread serves all producers, so LookupOrPopulateTopic must check whose topic it
  // holds. It is updated in place, and its reference keeps `topic` alive to the end of the call.
  ProducerTopicRef& lastTopic = LastTopic::getOrCreateLocalStore();
  if (int err = LookupOrPopulateTopic(*record, &lastTopic)) return err;
  ProducerTopicEntry* topic = lastTopic.get();
  SkarelSendBuffer* buffer = ChoosePartition(*record, *topic);
  if (!buffer) {
    KTRACE(StreamsClient, Err, "Send: invalid partition id received.");
    return EINVAL;
  }
  // After success the callback may already have run and deleted the record, so nothing below may
  // touch `record`.
  if (int err = buffer->AddRecord(&added, mayWait)) {
    KTRACE(StreamsClient, Err, "AddRecord failed. %d", err);
    return err;
  }
  // Refused records don't count: an expired id is only forgotten with an idle topic.
  topic->MarkTopicActive();
  return 0;
}

// Tries the thread's last topic, the handle's cached one, the map and at last the server, and
// leaves the result in `topic` for the thread's next record.
int SkarelProducer::LookupOrPopulateTopic(const ProducerRecordCommon& record,
                                          ProducerTopicRef* topic) {
  if (*topic && (*topic)->IsFor(*this, GetNormalizedStreamName(record.topicFullName()))) return 0;
  const SkarelTopicFeed* feed = record.topicFeed();
  // The handle caches by the producer's number and not its address, which a later producer could
  // get again. A closed entry is not used, and the map's answer replaces it.
  if (feed && (*topic = feed->GetCachedTopic(number_)) && !(*topic)->closed()) return 0;

  if (feed) feed->Normalize();
  const StringRef name = GetNormalizedStreamName(record.topicFullName());
  *topic = topics_.Find(name);
  // A deleted topic is treated like an unknown one, so the next send makes it anew.
  if (!*topic || (*topic)->isDeleted()) {
    if (!CheckFullPathIsValid(name)) {
      KTRACE(StreamsClient, Err, "Send: invalid topic %s, err %d", PrintableName(name).c_str(),
             EINVAL);
      return EINVAL;
    }
    if (int err = FetchTopicMetadataAndPossiblyCreateTopic(name, true, {}, topic)) {
      KTRACE(StreamsClient, Err, "Send: fetch topic metadata and create failed, err %d", err);
      return err;
    }
  }
  if (feed && !(*topic)->isDeleted()) feed->SetCachedTopic(number_, *topic);
  return 0;
}

int SkarelProducer::FetchTopicMetadataAndPossiblyCreateTopic(StringRef fullName, bool createTopic,
                                                             const ChangelogSource& source,
                                                             ProducerTopicRef* topic) {
  if (fullName.empty()) return EINVAL;
  const std::string name = PrintableName(fullName);
  StringRef path, topicName;
  if (!GetTopicAndStreamNameFromFullPath(fullName, &path, &topicName)) {
    KTRACE(StreamsClient, Err, "failed parsing stream/topic(%s) error(%d)", name.c_str(), EINVAL);
    return EINVAL;
  }
  // At most three tries, each with a freshly opened stream; a stream that fails to open ends the
  // call at once. The result of Done only decides whether to go on, and the caller gets the error
  // of the last try.
  for (int triesLeft = 3;;) {
    StreamUse stream;
    if (int err = stream.Open(*this, path)) {
      KTRACE(StreamsClient, Err,
             "FetchTopicMetadatAndPossiblyCreateTopic: error opening stream %s (%d)",
             PrintableName(path).c_str(), err);
      return err;
    }
    SkarelTopicMetaEntry row;
    const int err = createTopic ? MatchOrCreateTopic(stream, topicName, name.c_str(), source, &row)
                                : ReadTopic(stream, topicName, name.c_str(), &row);
    if (err == 0) *topic = topics_.Apply(fullName, stream->fid(), std::move(row), true);
    if (IsFinal(stream.Done(err)) || --triesLeft == 0) return err;
  }
}

int SkarelProducer::GetNumPartitionsTopicUniqAndTag(StringRef topicFullName, int* numPartitions,
                                                    uint32_t* topicUniq,
                                                    SkarelTopicMetaEntryTag* tag, bool createTopic,
                                                    bool readFromDB) {
  *numPartitions = *topicUniq = 0;
  if (IsForkedChild()) return ENOTCONN;
  const Gate::Pass call(calls_);
  if (!call) return EINVAL;
  if (topicFullName.empty()) {
    KTRACE(StreamsClient, Err, "Cannot get number of partitions for empty topic name");
    return EINVAL;
  }
  const StringRef name = GetNormalizedStreamName(topicFullName);
  ProducerTopicRef topic = topics_.Find(name);
  if (!topic || readFromDB) {
    // The fetch may overwrite `topic`, so the known entry is kept aside. If the server cannot
    // confirm it, it leaves the map, and a later call has to ask again.
    const ProducerTopicRef stale = topic;
    if (int err = FetchTopicMetadataAndPossiblyCreateTopic(name, createTopic, {}, &topic)) {
      KTRACE(StreamsClient, Err, "Cannot get number of partitions, err %d", err);
      if (stale) topics_.Remove(stale);
      return err;
    }
  }
  // An entry that the map holds as deleted ends here; `readFromDB` is what makes the call ask the
  // server about it.
  if (topic->isDeleted()) return ENOENT;
  *numPartitions = topic->numFeeds();
  *topicUniq = topic->topicUniq();
  if (tag) *tag = topic->tag();
  return 0;
}

// Goes to the server even for a known topic, because the source has to be matched there.
// `topicUniq` may be null, and keeps its value after a failure.
int SkarelProducer::MatchAndPossiblyCreateTopic(StringRef topicFullName,
                                                const ChangelogSource& source,
                                                uint32_t* topicUniq) {
  const Gate::Pass call(calls_);
  if (!call) return EINVAL;
  ProducerTopicRef topic;
  const int err = FetchTopicMetadataAndPossiblyCreateTopic(GetNormalizedStreamName(topicFullName),
                                                           true, source, &topic);
  if (err == 0 && topicUniq) *topicUniq = topic->topicUniq();
  return err;
}

// MurmurHash2, but its shifts to the right keep the sign.
int32_t SkarelProducer::CalculateTopicFeedHashFromKey(StringRef key) {
  constexpr uint32_t kMultiplier = 0x5bd1e995;
  // The cast binds first, then the shift, then the xor. For 0x80000000 and 24 bits the signed
  // shift gives 0xffffff80 and the result is 0x7fffff80; an unsigned shift would give 0x80000080
  // and send keys to other partitions.
  const auto fold = [](uint32_t word, int bits) -> uint32_t {
    return word ^ static_cast<int32_t>(word) >> bits;
  };
  uint32_t hash = 0x9747b28c ^ key.size();
  // Takes four bytes at a time, copied because a key need not be aligned. "key-1" gives the word
  // "key-" and leaves "1".
  for (uint32_t word; key.size() >= sizeof word; key.remove_prefix(sizeof word)) {
    memcpy(&word, key.data(), sizeof word);
    hash = hash * kMultiplier ^ fold(word * kMultiplier, 24) * kMultiplier;
  }
  // One to three bytes are left, padded with zeros. The step is skipped for none, as in "abcd",
  // since the multiplication alone would change the hash.
  if (uint32_t rest = 0; !key.empty()) {
    memcpy(&rest, key.data(), key.size());
    hash = (hash ^ rest) * kMultiplier;
  }
  // Clearing the sign bit keeps the later modulo from giving a negative index: "abc" hashes to
  // 819168619, which is partition 1 of 3.
  return fold(fold(hash, 13) * kMultiplier, 15) & INT32_MAX;
}

}  // namespace kivo::fs
