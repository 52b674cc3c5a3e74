// What a producer knows of the topics that it sends to.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/common/memory/string_ref.h"
#include "fs/common/skarel/layout.h"

namespace kivo::fs {

class SkarelProducer;
class SkarelSendBuffer;

// A topic as of one reading of its row. Senders use it without a lock: when there is news, another
// entry takes its place, and has the same buffers for the partitions that stay.
class ProducerTopicEntry {
 public:
  ProducerTopicEntry(const SkarelProducer& producer, StringRef fullName, const Fid& streamFid,
                     SkarelTopicMetaEntry row);

  const std::string& streamTopicName() const { return fullName_; }  // normalised
  StringRef streamName() const { return streamName_; }
  StringRef topicName() const { return topicName_; }
  const Fid& streamFid() const { return streamFid_; }

  int32_t topicUniq() const { return row_.topicuniq(); }
  bool isDeleted() const { return row_.isdeleted(); }
  int numFeeds() const { return sendBuffers_.size(); }  // none if it is deleted
  const SkarelTopicMetaEntryTag& tag() const { return row_.tag(); }
  // The producer no longer goes by it.
  bool closed() const { return closed_.load(std::memory_order_relaxed); }
  // Whether that producer goes by it for the topic of that name.
  bool IsFor(const SkarelProducer& producer, StringRef fullName) const {
    return !closed() && &producer_ == &producer && !isDeleted() && fullName_ == fullName;
  }

  // Null when there is none. Without `check`, an index beyond the last wraps around.
  SkarelSendBuffer* GetSendBufferAtIndex(int index, bool check) const;
  // Each partition's turn lasts for one batch.
  SkarelSendBuffer* GetSendBufferForStickyRR();

  void MarkTopicActive() {
    if (!isActive_.load(std::memory_order_relaxed)) isActive_ = true;
  }

 private:
  friend class TopicMap;

  const SkarelProducer& producer_;  // gone once the entry is closed
  const std::string fullName_;
  StringRef streamName_;
  StringRef topicName_;
  const Fid streamFid_;
  SkarelTopicMetaEntry row_;
  std::vector<std::shared_ptr<SkarelSendBuffer>> sendBuffers_;

  std::atomic<uint64_t> msgCntrForStickyRR_;
  std::atomic<bool> closed_ = false;
  std::atomic<bool> isActive_ = false;  // since the last pruning
  int inactiveCounter_ = 0;             // under the map's mutex
};

using ProducerTopicRef = std::shared_ptr<ProducerTopicEntry>;

// Any thread may call it. Dropping a topic never waits: its buffers live on until they are empty.
class TopicMap {
 public:
  explicit TopicMap(SkarelProducer& producer) : producer_(producer) {}
  ~TopicMap();

  ProducerTopicRef Find(StringRef fullName) const;  // null when there is none
  std::vector<ProducerTopicRef> All() const;

  // Takes over a topic's row unless a later one is known, and returns the entry that counts then.
  // Without `mayAdd` that is null for a topic which the map does not have.
  ProducerTopicRef Apply(StringRef fullName, const Fid& streamFid, SkarelTopicMetaEntry row,
                         bool mayAdd);
  // This very entry, not one that took its place.
  void Remove(const ProducerTopicRef& topic);
  // Called at intervals: drops and returns those that nobody has sent to for many of them.
  std::vector<ProducerTopicRef> PruneIdleTopics();

 private:
  void AddSendBuffersToTopicEntry(ProducerTopicEntry* topic, bool isNew);

  SkarelProducer& producer_;

  mutable std::mutex topicHashMapMtx_;  // guards what follows
  std::map<std::string, ProducerTopicRef, std::less<>> topics_;
  // By address, also of dropped topics: a partition never has two, whose records could overtake
  // each other.
  std::unordered_map<std::string, std::weak_ptr<SkarelSendBuffer>> buffers_;
};

}  // namespace kivo::fs
