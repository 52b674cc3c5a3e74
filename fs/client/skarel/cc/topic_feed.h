// The name of one partition ("feed") of a topic.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "fs/client/skarel/cc/magic.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ProducerTopicEntry;

// Owns its names. Threads and clients may share it, and it may outlive them; only the setters are
// for its maker alone.
class SkarelTopicFeed : public SkarelMagic {
 public:
  static constexpr int32_t kAnyPartition = -1;  // for a producer to choose

  // The names are taken as they are: fs/common/skarel/topic_name.h splits and checks them.
  SkarelTopicFeed(StringRef stream, StringRef topic, int32_t feedId,
                  int64_t maxSeqNumAtCreate = -1);
  SkarelTopicFeed(const SkarelTopicFeed& other);

  // Takes the default cluster's prefix off the names, once there is a streams client. It comes
  // before hash and equals.
  void Normalize() const;

  StringRef topicFullName() const { return StringRef(fullName_).substr(stripped()); }  // terminated
  StringRef streamName() const { return StringRef(fullName_.data(), colon_).substr(stripped()); }
  StringRef topicName() const { return StringRef(fullName_).substr(colon_ + 1); }

  int32_t topicFeedID() const { return topicFeedID_; }
  int32_t topicFeedIndex() const { return topicFeedIndex_; }
  void SetTopicFeedID(int32_t id) { topicFeedID_ = id; }
  void SetTopicFeedIndex(int32_t index) { topicFeedIndex_ = index; }
  // Where a consumer begins that is to begin at the end; -1 if not known.
  int64_t maxSeqNumAtCreate() const { return maxSeqNumAtCreate_; }
  void SetMaxSeqNumAtCreate(int64_t seq) { maxSeqNumAtCreate_ = seq; }

  uint64_t hash() const;
  bool equals(const SkarelTopicFeed& other) const;

  // What the producer of that number last knew of the topic, if that is still there. It spares the
  // producer the search for the name.
  std::shared_ptr<ProducerTopicEntry> GetCachedTopic(uint64_t producer) const;
  void SetCachedTopic(uint64_t producer, const std::shared_ptr<ProducerTopicEntry>& topic) const;

 private:
  size_t stripped() const { return stripped_.load(std::memory_order_relaxed); }

  const std::string fullName_;
  const size_t colon_;
  mutable std::atomic<size_t> stripped_ = 0;
  int32_t topicFeedID_;
  int32_t topicFeedIndex_;
  int64_t maxSeqNumAtCreate_;

  mutable std::mutex cacheMtx_;  // guards what follows
  mutable uint64_t cachedBy_ = 0;
  mutable std::weak_ptr<ProducerTopicEntry> cachedTopic_;
};

}  // namespace kivo::fs
