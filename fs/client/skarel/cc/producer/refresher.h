// Keeps what a producer knows of its topics fresh, and forgets those that it no longer sends to.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <set>
#include <span>
#include <string>

#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/producer/gate.h"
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

// Each stream's rows are read by a job, so that a silent server hides no change of the others.
class TopicMetadataRefresher {
 public:
  TopicMetadataRefresher(SkarelProducer& producer, TopicListener listener);

  [[nodiscard]] int Start();
  // Waits for no answer that the refresher may still want.
  void Stop();
  // Whether the calling thread is that of some producer's refresher.
  static bool IsOnRefresher();

  // Has the topic's row read soon. Any thread may ask.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);

 private:
  void Step();
  void Tell(std::span<const ProducerTopicRef> topics, bool isPruned) const;
  void RefreshTopics(bool refreshAll);
  void StartLookUp(std::vector<ProducerTopicRef> ofStream);
  void LookUp(std::span<const ProducerTopicRef> ofStream);
  [[nodiscard]] int RefreshBatch(const StreamUse& stream, std::span<const ProducerTopicRef> topics);

  SkarelProducer& producer_;
  const TopicListener listener_;
  uint64_t lastPrunedAt_ = 0;  // both the thread's
  uint64_t lastRefreshedAt_ = 0;

  std::mutex mutex_;  // guards what follows
  std::set<std::string> requested_;
  std::set<std::string> lookedUp_;           // the streams that have a job
  std::vector<ProducerTopicRef> refreshed_;  // of which the listener has yet to hear, as they were

  std::atomic<bool> stops_ = false;
  // The jobs keep both: one that still waits for a thread when the refresher stops does nothing.
  const std::shared_ptr<Gate> lookUps_ = std::make_shared<Gate>();  // that are under way
  const std::shared_ptr<JobLanes> jobs_;
  PeriodicThread thread_;
};

}  // namespace kivo::fs
