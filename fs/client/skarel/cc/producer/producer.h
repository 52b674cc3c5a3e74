// Sends records to topics, and tells where each was stored. docs/streams.md follows one.
//
//   SkarelProducer* producer = SkarelProducer::GetProducer(&config);
//   SkarelTopicFeed orders("/apps/s1", "orders", SkarelTopicFeed::kAnyPartition);
//   ProducerRecordC record(&orders, "key", "value");
//   if (int err = producer->Send(&record, OnStored, ctx)) ...
//   err = producer->Close();
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "fs/client/skarel/cc/client.h"
#include "fs/client/skarel/cc/producer/buffer_pool.h"
#include "fs/client/skarel/cc/producer/flush_schedule.h"
#include "fs/client/skarel/cc/producer/gate.h"
#include "fs/client/skarel/cc/producer/record.h"
#include "fs/client/skarel/cc/producer/refresher.h"
#include "fs/client/skarel/cc/producer/topic_entry.h"

namespace kivo::fs {

struct ProducerOptions {
  SavedIdentity user = {};   // null: the process's
  bool isChangelog = false;  // it writes the changes of tables
  TopicListener listener = nullptr;
};

// Any thread may call anything until Close has returned, but the base's questions about offsets
// must have ended before Close. In a forked child all gives ENOTCONN.
class SkarelProducer final : public SkarelClient {
 public:
  // Null after a failure, whose code `err` gets if given. The settings may be null.
  static SkarelProducer* GetProducer(const SkarelConfig* config, ProducerOptions options = {},
                                     int* err = nullptr);

  // Refuses waiting and further senders, has all accepted records answered, and frees the producer.
  // 0 also for the second of two calls side by side. EDEADLK in a callback or the listener, and
  // nothing happens.
  [[nodiscard]] int Close();

  // Accepts a record, whose callback comes later, or refuses it without one. Makes its topic if
  // need be. Waits while the partition has a mebibyte unanswered, and with `block` for room in the
  // pool; a callback's sends never wait for either.
  //   EINVAL       a bad name, partition or header; the producer closes
  //   E2BIG        the value of a C record is too long
  //   ENOMEM       the pool is full
  //   EPERM        there is no such topic, and the stream makes none
  //   EKEYEXPIRED  the server has forgotten the id of an idempotent producer
  [[nodiscard]] int Send(ProducerRecordCommon* record, ProducerCallback cb, void* ctx,
                         bool block = true);

  // Returns when all records accepted before are answered: 0 however well. EDEADLK in a callback.
  [[nodiscard]] int Flush();
  // How many partitions have unanswered records.
  int GetSendBuffersSize() const { return schedule_.NumBusy(); }

  // As far as the producer knows. This makes the topic, too.
  [[nodiscard]] int GetNumPartitions(StringRef topicFullName, int* numPartitions) {
    uint32_t uniq;
    return GetNumPartitionsTopicUniqAndTag(topicFullName, numPartitions, &uniq, nullptr, true,
                                           false);
  }
  // `tag` may be null. `readFromDB` asks the server even for a topic that is known.
  [[nodiscard]] int GetNumPartitionsTopicUniqAndTag(StringRef topicFullName, int* numPartitions,
                                                    uint32_t* topicUniq,
                                                    SkarelTopicMetaEntryTag* tag, bool createTopic,
                                                    bool readFromDB);
  // Finds or makes the topic for a table's changes, see MatchOrCreateTopicInternal.
  [[nodiscard]] int MatchAndPossiblyCreateTopic(StringRef topicFullName,
                                                const ChangelogSource& source, uint32_t* topicUniq);

  bool isChangelog() const override { return isChangelog_; }
  bool isIdempotent() const { return config_.isIdempotentProducer(); }

  // Modulo the number of partitions, the partition of a key. The same in all producers, for ever.
  static int32_t CalculateTopicFeedHashFromKey(StringRef key);

  // ---- Its parts, for each other

  bool shuttingDown() const { return calls_.closed(); }
  BufferPool& bufferPool() { return bufferPool_; }
  FlushSchedule& schedule() { return schedule_; }
  TopicMap& topics() { return topics_; }
  TopicMetadataRefresher& refresher() { return refresher_; }
  Gate& flushBuffers() { return flushBuffers_; }

 private:
  SkarelProducer(const SkarelConfig* config, ProducerOptions options);
  ~SkarelProducer() override = default;

  [[nodiscard]] int SkarelProducerInit();
  [[nodiscard]] int LookupOrPopulateTopic(const ProducerRecordCommon& record,
                                          ProducerTopicRef* topic);
  [[nodiscard]] int FetchTopicMetadataAndPossiblyCreateTopic(StringRef fullName, bool createTopic,
                                                             const ChangelogSource& source,
                                                             ProducerTopicRef* topic);
  void ExpireAllProducerIDs();

  const uint64_t number_;  // that no other producer of the process ever has
  const bool isChangelog_;
  Gate calls_;         // that are under way
  Gate flushBuffers_;  // that exist
  BufferPool bufferPool_;
  FlushSchedule schedule_;
  TopicMap topics_;
  TopicMetadataRefresher refresher_;
};

}  // namespace kivo::fs
