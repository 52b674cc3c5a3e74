// The C interface: settings, partitions and the producer, and what libdb.h adds to that.
#include "fs/client/skarel/cc/producer/producer.h"

#include "fs/client/skarel/cc/api/checks.h"
#include "fs/common/build_version.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/standard_error.h"
#include "include/kivo/libdb.h"

using namespace kivo::fs;               // NOLINT: the entry points are outside
using namespace kivo::fs::streams_api;  // NOLINT

namespace {

// These are for calls that use an existing producer or record. Creating and destroying a producer
// have a text of their own for null.
constexpr char kNoProducer[] = "producer handle is NULL";
constexpr char kBadProducer[] = "Invalid streams_producer_t";
constexpr char kNoRecord[] = "producer record is NULL";

// Its callback has the type of C.
class Record final : public ProducerRecordC {
 public:
  using ProducerRecordC::ProducerRecordC;

  // Once it is marked as in use.
  int32_t SendWith(SkarelProducer& producer, streams_producer_cb callback, void* ctx, bool block) {
    // Both fields must be set before Send, because Answer reads them and the record may be
    // answered before Send has returned.
    callback_ = callback;
    ctx_ = ctx;
    // Send asks for a callback of the C++ type, but Answer is overridden below and calls the C one
    // instead. This one does nothing and only fills the place.
    const auto unused = [](int32_t, ProducerRecordCommon*, int, int64_t, void*) {};
    return producer.Send(this, unused, nullptr, block);
  }

  // The order is essential. The callback may destroy this record or send it again, so the mark is
  // cleared before the call: otherwise both would be refused. A new send overwrites callback_ and
  // ctx_, hence the copies taken first. Nothing may touch a member after CallBack, as the record
  // may no longer exist.
  void Answer(int32_t err, int partition, int64_t offset) override {
    const streams_producer_cb callback = callback_;
    void* const ctx = ctx_;
    ResetInUse();
    CallBack(callback, err, HandleOf(this), partition, offset, ctx);
  }

 private:
  // They belong to one send at a time: SendWith stores them, Answer reads them, and the mark of
  // being in use keeps a second send from replacing them in between.
  streams_producer_cb callback_ = nullptr;
  void* ctx_ = nullptr;
};

SkarelConfig* Config(Checks& check, streams_config_t config) {
  check.Given(config, "Streams config is NULL");
  return check.As<SkarelConfig>(config, SKAREL_CONFIG_MAGIC, "Invalid streams_config_t");
}

// Has no null test with a text of its own, so callers do that first, in their own words. The text
// can be replaced, which the send call does to be told apart.
SkarelProducer* Producer(Checks& check, streams_producer_t producer,
                         const char* text = kBadProducer) {
  return check.As<SkarelProducer>(producer, SKAREL_PRODUCER_MAGIC, text);
}

// The cast to Record, and not just to its base, holds because streams_producer_record_create_v10
// creates this very class.
Record* RecordOf(Checks& check, streams_producer_record_t record) {
  return check.As<Record>(record, SKAREL_PRODUCER_RECORD_MAGIC,
                          "Invalid streams_producer_record_t");
}

int32_t CreateProducer(streams_config_t config, bool isChangelog, streams_producer_t* producer) {
  Checks check;
  check.Given(producer, "Producer is NULL");
  // A null config is allowed and is passed on as null settings; only a given one is checked.
  const SkarelConfig* settings = config ? Config(check, config) : nullptr;
  return check.Run([&] {
    *producer = nullptr;
    *producer = HandleOf(SkarelProducer::GetProducer(settings, {.isChangelog = isChangelog}));
    // No producer was made: the reason is printed as well as returned, and the caller's handle is
    // already null.
    if (*producer) return 0;
    PrintError("SkarelProducer::GetProducer returned NULL");
    return EINVAL;
  });
}

SkarelClient* Client(Checks& check, streams_client_t client) {
  // A client handle may be a consumer or a producer. It is first read as SkarelMagic, the base
  // that can tell which, and only then cast down to SkarelClient.
  auto* object = static_cast<SkarelMagic*>(client);
  // The order keeps the handle from being read if an earlier check has failed or if it is null.
  const bool isClient = check.ok() && object && (object->isConsumer() || object->isProducer());
  if (!check.That(isClient, "Invalid streams_client_t")) return nullptr;
  return static_cast<SkarelClient*>(object);
}

int32_t GetBytes(streams_producer_record_t pr, StringRef (Record::*part)() const,
                 const void** bytes, const char* noBytes, uint32_t* size, const char* noSize) {
  Checks check;
  check.Given(pr, kNoRecord);
  check.Given(bytes, noBytes);
  check.Given(size, noSize);
  const Record* record = RecordOf(check, pr);
  return check.Run([&] {
    // Nothing is copied: the caller gets a pointer to the bytes the record refers to, and must not
    // free it or use it once the record is destroyed.
    const StringRef found = (record->*part)();
    *bytes = found.data();
    *size = found.size();
  });
}

}  // namespace

// ---- Settings

KIVO_EXPORT int32_t streams_config_create(streams_config_t* config) {
  Checks check;
  check.Given(config, "Config is NULL");
  return check.Run([&] { *config = HandleOf(new SkarelConfig); });
}

KIVO_EXPORT int32_t streams_config_set(streams_config_t config, const char* param_name,
                                       const char* value) {
  Checks check;
  // Config tests this too, but doing it here puts a null config ahead of a null name or value.
  check.Given(config, "Streams config is NULL");
  check.Given(param_name, "Param name is NULL");
  check.Given(value, "Param value is NULL");
  SkarelConfig* settings = Config(check, config);
  return check.Run([&] { return settings->SetConfigParam(param_name, value); });
}

KIVO_EXPORT int32_t streams_config_print(streams_config_t config) {
  Checks check;
  const SkarelConfig* settings = Config(check, config);
  return check.Run([&] { settings->Print(); });
}

KIVO_EXPORT int32_t streams_config_destroy(streams_config_t config) {
  Checks check;
  const SkarelConfig* settings = Config(check, config);
  return check.Run([&] { delete settings; });
}

KIVO_EXPORT int32_t streams_kivo_build_version_get(char** version) {
  Checks check;
  check.Given(version, "Version is NULL");
  // The copy belongs to the caller, who gives it back through streams_kivo_build_version_destroy.
  return check.Run([&] { *version = CopyOf(getKivoBuildVersion()).release(); });
}

// A null version is fine, since free ignores it.
KIVO_EXPORT void streams_kivo_build_version_destroy(char* version) { free(version); }

// ---- Partitions

KIVO_EXPORT bool streams_is_full_path_valid(const char* fullPath, bool* isRegex) {
  // The flag is optional. It is cleared first so that a null path, which never gets to the check,
  // still leaves a definite false.
  if (isRegex) *isRegex = false;
  return fullPath && CheckFullPathIsValid(fullPath, isRegex);
}

KIVO_EXPORT int32_t streams_topic_partition_create(const char* topic_name, int partition_id,
                                                   streams_topic_partition_t* tp) {
  Checks check;
  // The first character may be read only once the name is known not to be null.
  if (check.Given(topic_name, "Topic name is NULL")) {
    check.That(*topic_name != '\0', "Topic name has length zero");
  }
  // kAnyPartition itself is accepted, so it is the lowest id a partition can be created with.
  check.That(partition_id >= SkarelTopicFeed::kAnyPartition, "Partition id can not be negative");
  check.Given(tp, "Partition is NULL");
  StringRef stream, topic;
  // The name is split only if all checks so far have passed, which keeps a null one away from the
  // parser. It fills stream and topic, which the work below needs.
  check.That(check.ok() && GetTopicAndStreamNameFromFullPath(topic_name, &stream, &topic),
             "Topic name is not valid");
  // The caller owns the new partition, until it destroys it or hands it to an async commit.
  return check.Run([&] { *tp = HandleOf(new OwnedFeed(stream, topic, partition_id)); });
}

KIVO_EXPORT int32_t streams_topic_partition_get_topic_name(streams_topic_partition_t tp,
                                                           char** topic_name) {
  Checks check;
  check.Given(tp, "Topic partition is NULL");
  check.Given(topic_name, "Topic name is NULL");
  const SkarelTopicFeed* feed = check.Feed(tp);
  // Lends the feed's own text and copies nothing. It must not be freed or changed, and lasts no
  // longer than the partition. The const_cast only suits the C type.
  return check.Run([&] { *topic_name = const_cast<char*>(feed->topicFullName().data()); });
}

KIVO_EXPORT int32_t streams_topic_partition_get_partition_id(streams_topic_partition_t tp,
                                                             int* partition_id) {
  Checks check;
  check.Given(tp, "Topic partition is NULL");
  check.Given(partition_id, "Partition id is NULL");
  const SkarelTopicFeed* feed = check.Feed(tp);
  return check.Run([&] { *partition_id = feed->topicFeedID(); });
}

KIVO_EXPORT int32_t streams_topic_partition_destroy(streams_topic_partition_t tp) {
  Checks check;
  check.Given(tp, "Topic partition is NULL");
  // Take both asks and claims: it gives null for a feed lent by the consumer, and also for one
  // already taken, such as by an async commit still holding it. In either case the check below
  // fails and nothing is deleted.
  const OwnedFeed* feed = OwnedFeed::Take(check.Feed(tp));
  check.Given(feed, "Cannot destroy a topic partition that belongs to the consumer");
  return check.Run([&] { delete feed; });
}

KIVO_EXPORT int32_t streams_get_begin_offsets(streams_client_t client,
                                              const streams_topic_partition_t* tps,
                                              uint32_t tps_size, int64_t* out_offsets,
                                              int* out_errors, int timeout_ms) {
  Checks check;
  check.Given(tps, kNoPartitionArray);
  check.Given(out_offsets, "output offsets array is NULL");
  check.Given(out_errors, "output errors array is NULL");
  SkarelClient* asker = Client(check, client);
  const auto feeds = check.Partitions(tps, tps_size, kBadPartitionId);
  return check.Run([&] {
    // Errors are reported per partition, so each starts at 0 and not at whatever the caller's
    // array held.
    std::fill_n(out_errors, tps_size, 0);
    // The vector is filled with zeros: the beginning of a partition is found as its offset for
    // time 0. Three partitions ask with {0, 0, 0}. The null argument below says that the times
    // found are not wanted.
    const std::vector<int64_t> times(tps_size);
    return asker->OffsetsForTimes(feeds, timeout_ms, times.data(), out_offsets, nullptr,
                                  out_errors);
  });
}

KIVO_EXPORT int32_t streams_get_end_offsets(streams_client_t client,
                                            const streams_topic_partition_t* tps, uint32_t tps_size,
                                            int64_t* out_offsets, int timeout_ms) {
  Checks check;
  check.Given(tps, kNoPartitionArray);
  check.Given(out_offsets, "output offsets array is NULL");
  const SkarelClient* asker = Client(check, client);
  const auto feeds = check.Partitions(tps, tps_size, kBadPartitionId);
  // Unlike the begin offsets there is no array of errors, so one result stands for the whole list.
  return check.Run([&] { return asker->EndOffsetsSync(feeds, out_offsets, timeout_ms); });
}

// ---- The producer

KIVO_EXPORT int32_t streams_producer_create(streams_config_t config, streams_producer_t* producer) {
  return CreateProducer(config, false, producer);
}

int kivo::fs::CreateChangelogProducer(streams_config_t config, streams_producer_t* producer) {
  // Differs from streams_producer_create only in the isChangelog flag.
  return CreateProducer(config, true, producer);
}

KIVO_EXPORT int32_t streams_producer_destroy(streams_producer_t producer) {
  Checks check;
  check.Given(producer, "Producer is NULL");
  SkarelProducer* sender = Producer(check, producer);
  return check.Run([&] { return sender->Close(); });
}

KIVO_EXPORT int32_t streams_producer_send_v10(streams_producer_t producer,
                                              streams_producer_record_t record,
                                              streams_producer_cb cb, void* cb_ctx, bool block) {
  Checks check;
  check.Given(producer, kNoProducer);
  check.Given(record, "record handle is NULL");
  check.That(cb, "callback is NULL");
  SkarelProducer* sender = Producer(check, producer, "Invalid streams_producer_t send");
  Record* sent = RecordOf(check, record);
  // MarkAsInUse changes the record, so it comes last, after the arguments have been tested. It
  // fails while an earlier send is waiting for its answer, which keeps one record from being in
  // flight twice.
  check.That(sent && sent->MarkAsInUse(),
             "Cannot send the record again before callback is returned");
  const int32_t err = check.Run([&] { return sent->SendWith(*sender, cb, cb_ctx, block); });
  // If the send itself failed, the callback still hears of it, with -1 for both partition and
  // offset, and the mark is cleared. If a check failed there is no answer: the record may belong
  // to an earlier send, whose callback would then be called wrongly. The callback may destroy the
  // record, so only err is used afterwards.
  if (err != 0 && check.ok()) sent->Answer(err, -1, -1);
  return err;
}

KIVO_EXPORT int32_t streams_producer_send(streams_producer_t producer,
                                          streams_producer_record_t record, streams_producer_cb cb,
                                          void* cb_ctx) {
  // Sends with block set to true; the longer form leaves that choice to the caller.
  return streams_producer_send_v10(producer, record, cb, cb_ctx, true);
}

KIVO_EXPORT int32_t streams_producer_flush(streams_producer_t producer) {
  Checks check;
  check.Given(producer, kNoProducer);
  SkarelProducer* sender = Producer(check, producer);
  return check.Run([&] { return sender->Flush(); });
}

KIVO_EXPORT int32_t streams_producer_get_num_partitions(streams_producer_t producer,
                                                        const char* topic_name,
                                                        int* num_partitions) {
  Checks check;
  check.Given(producer, kNoProducer);
  check.Given(topic_name, "topic name is NULL");
  check.Given(num_partitions, "num_partitions is NULL");
  SkarelProducer* sender = Producer(check, producer);
  return check.Run([&] {
    *num_partitions = 0;
    // The error is passed on with its sign as it is, unlike FeedCount in the consumer's version of
    // this call, which returns count and error in one number.
    const int err = sender->GetNumPartitions(topic_name, num_partitions);
    if (err != 0) {
      KTRACE(StreamsProducer, Err, "fetching topic %s metadata failed (err %d)", topic_name, err);
    }
    return err;
  });
}

int kivo::fs::MatchAndPossiblyCreateTopic(streams_producer_t producer, const char* topicFullName,
                                          const ColumnFamily* families, int numFamilies,
                                          const TableUpstreamDesc* upstream, bool useExistingTopic,
                                          const CDCInfo* cdcInfo, uint32_t* topicUniq) {
  Checks check;
  check.Given(producer, kNoProducer);
  check.Given(topicFullName, "topic name is NULL");
  // No families is fine whatever the pointer; otherwise both a pointer and a positive number are
  // needed. So (null, 2) and a count of -1 both fail, and the span below never gets a negative
  // length.
  check.That(numFamilies == 0 || (families && numFamilies > 0), "Invalid column families");
  // The topic's tag could not be read without these, and its table would not find it again.
  check.That(!cdcInfo || (cdcInfo->has_version() && cdcInfo->has_prevdatatype() &&
                          cdcInfo->has_newdatatype()),
             "Invalid CDC info");
  SkarelProducer* sender = Producer(check, producer);
  return check.Run([&] {
    // Only a view of the caller's array, which therefore has to last through the call.
    const std::span table(families, numFamilies);
    return sender->MatchAndPossiblyCreateTopic(
        topicFullName, {table, upstream, useExistingTopic, cdcInfo}, topicUniq);
  });
}

KIVO_EXPORT int32_t streams_producer_send_buffer_get_size(streams_producer_t producer, int* count) {
  Checks check;
  check.Given(producer, kNoProducer);
  const SkarelProducer* sender = Producer(check, producer);
  check.Given(count, "count is NULL");
  // Among the producer's calls here, this is the one that tests HasThreads itself.
  check.HasThreads();
  return check.Run([&] { *count = sender->GetSendBuffersSize(); });
}

// ---- Its records

KIVO_EXPORT int32_t streams_producer_record_create_v10(streams_topic_partition_t tp,
                                                       const void* key, uint32_t key_size,
                                                       const void* value, uint32_t value_size,
                                                       int64_t timestamp,
                                                       streams_producer_record_t* pr) {
  Checks check;
  check.Given(tp, "topic partition is NULL");
  // For the value and likewise the key, pointer and size must agree: null with size 0 means
  // absent, while null with size 5, or a pointer with size 0, is refused. A record therefore
  // cannot have a value that is present but empty.
  check.That(!value || value_size > 0, "value is not NULL but value size is 0");
  check.That(value || value_size == 0, "value is NULL");
  check.That(!key || key_size > 0, "key is not NULL, but size is zero");
  check.That(key || key_size == 0, "key is NULL");
  check.Given(pr, kNoRecord);
  const SkarelTopicFeed* feed = check.Feed(tp);
  return check.Run([&] {
    *pr = HandleOf(new Record(feed, StringRef(static_cast<const char*>(key), key_size),
                              StringRef(static_cast<const char*>(value), value_size), timestamp));
  });
}

KIVO_EXPORT int32_t streams_producer_record_create(streams_topic_partition_t tp, const void* key,
                                                   uint32_t key_size, const void* value,
                                                   uint32_t value_size,
                                                   streams_producer_record_t* pr) {
  // Passes kSkarelNoTimestamp to show that the caller has set no time.
  return streams_producer_record_create_v10(tp, key, key_size, value, value_size,
                                            kSkarelNoTimestamp, pr);
}

KIVO_EXPORT int32_t streams_producer_record_get_key(streams_producer_record_t pr, const void** key,
                                                    uint32_t* key_size) {
  return GetBytes(pr, &Record::key, key, "key is NULL", key_size, "key size is NULL");
}

KIVO_EXPORT int32_t streams_producer_record_get_value(streams_producer_record_t pr,
                                                      const void** value, uint32_t* value_size) {
  return GetBytes(pr, &Record::value, value, "value is NULL", value_size, "value size is NULL");
}

KIVO_EXPORT int32_t streams_producer_record_get_topic_partition(streams_producer_record_t pr,
                                                                streams_topic_partition_t* tp) {
  Checks check;
  check.Given(pr, kNoRecord);
  check.Given(tp, "topic_partition_t is NULL");
  const Record* record = RecordOf(check, pr);
  // Gives the record's own feed and makes no new partition, so the caller receives nothing extra
  // to destroy.
  return check.Run([&] { *tp = HandleOf(record->topicFeed()); });
}

KIVO_EXPORT int32_t streams_producer_record_get_timestamp(streams_producer_record_t pr,
                                                          int64_t* timestamp) {
  Checks check;
  check.Given(pr, kNoRecord);
  check.Given(timestamp, "timestamp ptr is NULL");
  const Record* record = RecordOf(check, pr);
  return check.Run([&] { *timestamp = record->timestamp(); });
}

KIVO_EXPORT int32_t streams_producer_record_destroy(streams_producer_record_t pr) {
  Checks check;
  check.Given(pr, kNoRecord);
  const Record* record = RecordOf(check, pr);
  // A record is in use from MarkAsInUse in the send until Answer resets it. Since Answer does so
  // before it calls back, a callback may destroy its own record.
  check.That(record && !record->inUse(),
             "Cannot destroy the record before the callback is returned");
  return check.Run([&] { delete record; });
}
