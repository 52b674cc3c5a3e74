// One topic that a consumer has subscribed to.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "fs/client/skarel/cc/listener/feed_buffer.h"

namespace kivo::fs {

class SkarelTopicMetaEntryTag;
struct CDCFamilies;

// What a topic's tag has said of the table whose changes it carries. Any thread may use it.
class ChangelogTag {
 public:
  explicit ChangelogTag(bool wantsRawRecords) : wantsRawRecords_(wantsRawRecords) {}

  void Update(const SkarelTopicMetaEntryTag& tag);
  void Lose() { needCDCDecoder_ = false; }  // the topic has none any more

  // Null unless the messages are to become texts.
  std::shared_ptr<const CDCFamilies> familiesIfDecoded() const;

 private:
  const bool wantsRawRecords_;
  std::atomic<bool> needCDCDecoder_ = false;
  mutable std::mutex mutex_;  // guards what follows
  std::shared_ptr<const CDCFamilies> families_;
};

enum TopicSubscriptionType {
  EXPLICIT_FEED_SUBSCRIPTION = 0,
  LG_TOPIC_SUBSCRIPTION = 1,  // shared with a group
  NONE_LG_TOPIC_SUBSCRIPTION = 3,
};

// What is not constant is guarded by the subscriptions' mutex.
struct ListenerTopicEntry {
  const std::string streamName;  // normalised
  const std::string topicName;
  const TopicSubscriptionType type;

  std::set<int> explicitFeeds = {};
  bool isLeaving = false;  // no longer subscribed, but its partitions are yet to be revoked
  bool isAwaited = false;  // looked for in vain: once it is there, it starts with its first message

  // Of the topic that has this name now. Without a stream none is known.
  StreamRef stream = {};
  int topicUniq = 0;
  int64_t updateSeqNum = 0;  // of its row, or in a group of the assignment
  std::shared_ptr<ChangelogTag> tag = {};
  std::map<int, FeedRef> feeds = {};
};

using TopicRef = std::shared_ptr<ListenerTopicEntry>;

}  // namespace kivo::fs
