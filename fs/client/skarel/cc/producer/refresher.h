// Keeps what a producer knows of its topics fresh, and forgets those that it no longer sends to.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <set>
#include <span>
#include <string>

#include "fs/client/skarel/cc/producer/topic_entry.h"
#include "fs/common/periodic_thread.h"

namespace kivo::fs {

class StreamUse;

struct TopicCount {
  StringRef topicFullName;
  int numPartitions;  // as known before its row was read again; 0 for a topic that was pruned
};

// Hears of such topics on the refresher's thread, which holds no lock then.
using TopicListener = std::function<void(std::span<const TopicCount>)>;

class TopicMetadataRefresher {
 public:
  TopicMetadataRefresher(SkarelProducer& producer, TopicListener listener)
      : producer_(producer), listener_(std::move(listener)) {}

  [[nodiscard]] int Start();
  // Waits for no answer that the refresher may still want.
  void Stop();
  // Whether the calling thread is that of some producer's refresher.
  static bool IsOnRefresher();

  // Has the topic's row read soon. Any thread may ask.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);

 private:
  void Step();
  void PruneIdleTopics();
  void RefreshTopics(bool refreshAll);
  [[nodiscard]] int RefreshBatch(const StreamUse& stream, std::span<const ProducerTopicRef> topics,
                                 std::vector<TopicCount>* refreshed);
  void Tell(std::span<const TopicCount> topics) const;

  SkarelProducer& producer_;
  const TopicListener listener_;
  uint64_t lastPrunedAt_ = 0;  // both the thread's
  uint64_t lastRefreshedAt_ = 0;

  std::mutex mutex_;  // guards the names
  std::set<std::string> requested_;

  std::atomic<bool> stops_ = false;
  PeriodicThread thread_;
};

}  // namespace kivo::fs
