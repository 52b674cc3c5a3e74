// How a consumer tells its user of events. It holds each callback by a shared_ptr, lets go of it in
// Close at the latest, and never calls or destroys one under its main lock. Lists and the handles
// in them are lent for the time of the call.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "fs/client/skarel/cc/listener/feed_name.h"

namespace kivo::fs {

class JoinGroupInfo;

// Both may come with an empty list. The partitions are the consumer's during the call, and no poll
// reads them: the callback may seek, commit, list and close. Polls and changes of the subscription
// from that thread give EDEADLK.
class ListenerRebalanceCallback {
 public:
  virtual ~ListenerRebalanceCallback() = default;
  virtual void DoPartitionAssignCallback(FeedList feeds) = 0;
  virtual void DoPartitionRevokeCallback(FeedList feeds) = 0;
};

// What a commit says of one partition.
struct CommitEntry {
  FeedName feed;
  int64_t offset = 0;  // of the next message to read
  std::optional<std::string> metadata = {};
};

// Comes after the commit's turn, so it may commit again.
class ListenerCommitCallback {
 public:
  virtual ~ListenerCommitCallback() = default;
  virtual void OnCommitCompletion(std::span<const CommitEntry> entries, int32_t error) = 0;
  // Whether it comes once the consumer is closed, too: also for a commit that it then refuses.
  virtual bool comesAfterClose() const { return false; }
};

// One handle for each topic. For a list its partition id is the number of partitions, else 0.
class TopicRefresherCallback {
 public:
  virtual ~TopicRefresherCallback() = default;
  virtual void DoUpdateTopicsCallback(FeedList topics) = 0;
};
using TopicRefresherListCallback = TopicRefresherCallback;
using TopicRefresherRegexCallback = TopicRefresherCallback;

// One call at a time, on a thread of the write queue. Either may join again.
class JoinCallback {
 public:
  virtual ~JoinCallback() = default;
  virtual void OnJoin(const JoinGroupInfo& info) = 0;  // a leader was elected
  virtual void OnRejoin(const JoinGroupInfo& info) = 0;
};

// ---- For a plain function, which may be null. Those of the C interface are in api/consumer.cc.

using SkarelRefreshListCallback = void (*)(const SkarelTopicFeed* const* feeds, uint32_t numFeeds,
                                           void* ctx);
using SkarelRefreshRegexCallback = SkarelRefreshListCallback;

class TopicRefresherListCallbackC final : public TopicRefresherCallback {
 public:
  TopicRefresherListCallbackC(SkarelRefreshListCallback updateCb, void* ctx)
      : updateCb_(updateCb), ctx_(ctx) {}

  void DoUpdateTopicsCallback(FeedList topics) override {
    if (updateCb_) updateCb_(topics.data(), topics.size(), ctx_);
  }

 private:
  const SkarelRefreshListCallback updateCb_;
  void* const ctx_;
};
using TopicRefresherRegexCallbackC = TopicRefresherListCallbackC;

}  // namespace kivo::fs
