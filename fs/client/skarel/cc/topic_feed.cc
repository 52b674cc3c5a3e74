/*
 * Keeps a partition's stream and topic in one string, and hands out views of it on either side of
 * the colon. Normalising moves only the start of these views, so the string never changes under a
 * reader. Hash and equality go by the views. A producer's cached topic is held weakly, under a
 * lock.
 */
#include "fs/client/skarel/cc/topic_feed.h"

#include "fs/client/skarel/cc/client.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/skarel/topic_name.h"

namespace kivo::fs {

SkarelTopicFeed::SkarelTopicFeed(StringRef stream, StringRef topic, int32_t feedId,
                                 int64_t maxSeqNumAtCreate)
    : SkarelMagic(SKAREL_TOPIC_PARTITION_MAGIC),
      fullName_(GetFullPathFromTopicAndStreamName(stream, topic)),
      colon_(stream.size()),
      topicFeedID_(feedId),
      topicFeedIndex_(feedId),
      maxSeqNumAtCreate_(maxSeqNumAtCreate) {}

// Copies the names as they are seen now, without a stripped prefix; the cache starts empty.
SkarelTopicFeed::SkarelTopicFeed(const SkarelTopicFeed& other)
    : SkarelTopicFeed(other.streamName(), other.topicName(), other.topicFeedID_,
                      other.maxSeqNumAtCreate_) {
  topicFeedIndex_ = other.topicFeedIndex_;
}

void SkarelTopicFeed::Normalize() const {
  // Starts from the whole name, so repeating it is harmless: 20 characters that normalise to 8
  // give 12 each time.
  const StringRef stream(fullName_.data(), colon_);
  stripped_.store(colon_ - SkarelClient::GetNormalizedStreamName(stream).size(),
                  std::memory_order_relaxed);
}

uint64_t SkarelTopicFeed::hash() const {
  const StringRef stream = streamName(), topic = topicName();
  return MurmurHash64A(stream.data(), stream.size(), 0) +
         MurmurHash64A(topic.data(), topic.size(), int64_t{topicFeedID_});
}

bool SkarelTopicFeed::equals(const SkarelTopicFeed& other) const {
  return topicFeedID_ == other.topicFeedID_ && topicName() == other.topicName() &&
         streamName() == other.streamName();
}

std::shared_ptr<ProducerTopicEntry> SkarelTopicFeed::GetCachedTopic(uint64_t producer) const {
  std::lock_guard lock(cacheMtx_);
  return cachedBy_ == producer ? cachedTopic_.lock() : nullptr;
}

void SkarelTopicFeed::SetCachedTopic(uint64_t producer,
                                     const std::shared_ptr<ProducerTopicEntry>& topic) const {
  std::lock_guard lock(cacheMtx_);
  cachedBy_ = producer;
  cachedTopic_ = topic;
}

}  // namespace kivo::fs
