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

// When the user asked for something, by the wall clock in milliseconds.
struct Asked {
  int64_t at;
  bool isFresh = true;  // no look-up has ended since, so the user's call still waits for it
};

// What is not constant is guarded by the subscriptions' mutex.
struct ListenerTopicEntry {
  const std::string streamName;  // normalised
  const std::string topicName;
  const TopicSubscriptionType type;

  Asked asked;
  std::map<int, Asked> explicitFeeds = {};
  // Partitions that the user has given back, until the topic is made again.
  std::set<int> unassigned = {};
  bool isDropped = false;  // no longer subscribed
  bool isAwaited = false;  // looked for in vain: once it is there, it starts with its first message
  uint64_t lookedUpAt = 0;  // the number of the last look-up that was applied

  // The topic as a look-up last found it, and its partitions as they were when it was lost.
  struct {
    Fid stream = {};
    int uniq = 0;
    int64_t at = 0;  // as Asked has it
    std::set<int> ids = {};
  } seen = {};
  std::map<int, FeedRef> lost = {};

  // Of the topic that has this name now. Without a stream none is known.
  StreamRef stream = {};
  int topicUniq = 0;
  int64_t updateSeqNum = 0;  // of its row, or in a group of the assignment
  std::shared_ptr<ChangelogTag> tag = {};
  std::map<int, FeedRef> feeds = {};
};

using TopicRef = std::shared_ptr<ListenerTopicEntry>;

}  // namespace kivo::fs
