/*
 * Maps topic names to entries, each with the row last read and a send buffer for each partition.
 * Apply does not alter the row of an entry: it builds a new one, carries over what should last,
 * puts it in the map and marks the old one closed, so that a thread still holding that can tell.
 * Buffers are also remembered weakly, apart from the entries, so that a new entry goes on with the
 * same buffers and the records in them. PruneIdleTopics, called at intervals, drops entries
 * without recent use.
 */
#include "fs/client/skarel/cc/producer/topic_entry.h"

#include <chrono>

#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/client/skarel/cc/producer/send_buffer.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Short-lived producers must not all begin with the same partition.
uint64_t AnyTurn() {
  const int64_t now = std::chrono::steady_clock::now().time_since_epoch().count();
  // The shift keeps the first turn below 2^63.
  return MurmurHash64A(&now, sizeof now, 0) >> 1;
}

}  // namespace

ProducerTopicEntry::ProducerTopicEntry(const SkarelProducer& producer, StringRef fullName,
                                       const Fid& streamFid, SkarelTopicMetaEntry row)
    : producer_(producer),
      fullName_(fullName),
      streamFid_(streamFid),
      row_(std::move(row)),
      msgCntrForStickyRR_(AnyTurn()) {
  GetTopicAndStreamNameFromFullPath(fullName_, &streamName_, &topicName_);
}

SkarelSendBuffer* ProducerTopicEntry::GetSendBufferAtIndex(int index, bool check) const {
  if (index < 0) {
    KTRACE(StreamsProducer, Err, "Partition id cannot be negative, %d", index);
    return nullptr;
  }
  // Unchecked, index 7 of 3 partitions becomes 1; checked, it is refused. Without partitions the
  // remainder is skipped, as it would divide by zero, and the result is null.
  if (!check && numFeeds() > 0) index %= numFeeds();
  if (index < numFeeds()) return sendBuffers_[index].get();
  KTRACE(StreamsProducer, Err, "Partition id is out of bounds, got %d, numPartitions %d", index,
         numFeeds());
  return nullptr;
}

SkarelSendBuffer* ProducerTopicEntry::GetSendBufferForStickyRR() {
  if (sendBuffers_.empty()) return nullptr;
  // The division keeps a run of messages on one partition. If a batch were 100 messages and there
  // were 3 partitions, counts 200 to 299 would go to buffer 2 and 300 to 399 to buffer 0.
  return sendBuffers_[++msgCntrForStickyRR_ / kSkarelBatchSizeMessages % sendBuffers_.size()].get();
}

// Threads that remember an entry do not keep its buffers.
TopicMap::~TopicMap() {
  for (const auto& [name, topic] : topics_) {
    topic->closed_ = true;
    topic->sendBuffers_.clear();
  }
}

ProducerTopicRef TopicMap::Find(StringRef fullName) const {
  std::lock_guard lock(topicHashMapMtx_);
  const auto found = topics_.find(fullName);
  return found == topics_.end() ? nullptr : found->second;
}

std::vector<ProducerTopicRef> TopicMap::All() const {
  std::vector<ProducerTopicRef> all;
  std::lock_guard lock(topicHashMapMtx_);
  for (const auto& [name, topic] : topics_) all.push_back(topic);
  return all;
}

ProducerTopicRef TopicMap::Apply(StringRef fullName, const Fid& streamFid, SkarelTopicMetaEntry row,
                                 bool mayAdd) {
  // Built before the lock is taken, so that other users of the map do not wait for it.
  const auto topic =
      std::make_shared<ProducerTopicEntry>(producer_, fullName, streamFid, std::move(row));
  std::lock_guard lock(topicHashMapMtx_);
  const auto found = topics_.find(fullName);
  const ProducerTopicRef old = found == topics_.end() ? nullptr : found->second;
  if (!old && !mayAdd) return nullptr;
  // For another stream nothing is carried over, and update numbers are not compared.
  if (old && old->streamFid_ == streamFid) {
    // Reads may end out of order. If 7 is known, a row with 6 is dropped, while another 7 replaces
    // it.
    if (topic->row_.updateseq() < old->row_.updateseq()) return old;
    if (!topic->row_.has_tag() && old->row_.has_tag()) *topic->row_.mutable_tag() = old->tag();
    // Another uniq means a topic made anew under the same name. The old buffers must be marked
    // before new ones are sought below, and the turn starts afresh.
    if (topic->isDeleted() || topic->topicUniq() != old->topicUniq()) {
      for (const SendBufferRef& buffer : old->sendBuffers_) buffer->MarkTopicDeleted();
    } else {
      topic->msgCntrForStickyRR_ = old->msgCntrForStickyRR_.load();
    }
    // Carried over, so that a refresh neither counts as use nor begins the idle count again.
    topic->isActive_ = old->isActive_.load();
    topic->inactiveCounter_ = old->inactiveCounter_;
  }
  // A deleted topic keeps an entry without buffers, so GetSendBufferForStickyRR returns null for
  // it.
  if (!topic->isDeleted()) AddSendBuffersToTopicEntry(topic.get(), !old);
  if (old) {
    old->closed_ = true;
  } else {
    KTRACE(StreamsClient, Info, "Creating sendbuffers for topic %s, topic entry %p",
           PrintableName(fullName).c_str(), topic.get());
  }
  return topics_[topic->fullName_] = topic;
}

// The buffers of a topic that was dropped may live on: some have records, and a thread remembers
// the last entry that it used.
void TopicMap::AddSendBuffersToTopicEntry(ProducerTopicEntry* topic, bool isNew) {
  const std::string stream = topic->streamFid_.Text() + std::string(topic->streamName_);
  for (const int feedId : topic->row_.feedids()) {
    const int index = topic->sendBuffers_.size();
    std::string key = SkarelKeyFormat::EncodeMsgKey(topic->topicName_, feedId, topic->topicUniq());
    // The index is part of the key because a buffer's address is constant: a partition that moves
    // to another index needs a new buffer.
    std::weak_ptr<SkarelSendBuffer>& known = buffers_[stream + key + std::to_string(index)];
    SendBufferRef buffer = known.lock();
    if (!buffer || buffer->topicDeleted()) {
      known = buffer = std::make_shared<SkarelSendBuffer>(
          producer_, FeedAddress{topic->fullName_, std::string(topic->streamName_),
                                 topic->streamFid_, std::move(key), index, feedId});
    }
    // Only for a topic that the map did not have; a buffer that still has records keeps its id.
    if (isNew) buffer->ForgetProducerId();
    buffer->SetTimestampType(topic->row_.timestamptype());
    topic->sendBuffers_.push_back(std::move(buffer));
  }
}

void TopicMap::Remove(const ProducerTopicRef& topic) {
  std::lock_guard lock(topicHashMapMtx_);
  // An entry that was replaced is closed already, so removing it leaves its successor in the map.
  if (!topic->closed_.exchange(true)) topics_.erase(topic->fullName_);
}

std::vector<ProducerTopicRef> TopicMap::PruneIdleTopics() {
  std::vector<ProducerTopicRef> idle;
  std::lock_guard lock(topicHashMapMtx_);
  // Forgets the buffers that nobody holds any more, or the map would grow with each topic ever
  // used.
  std::erase_if(buffers_, [](const auto& known) { return known.second.expired(); });
  // The refresher calls this every 5 seconds at most, so a topic goes after at least five minutes
  // without use, or ten seconds if there are more than 1000.
  const int maxInactiveCounter = topics_.size() <= 1000 ? 60 : 2;
  std::erase_if(topics_, [&](const auto& named) {
    ProducerTopicEntry& topic = *named.second;
    // Taking the flag starts a new round: a topic used since the last call is back at 0.
    topic.inactiveCounter_ = topic.isActive_.exchange(false) ? 0 : topic.inactiveCounter_ + 1;
    if (topic.inactiveCounter_ < maxInactiveCounter) return false;
    topic.closed_ = true;
    idle.push_back(named.second);
    return true;
  });
  return idle;
}

}  // namespace kivo::fs
