// What a consumer has asked to read, and the one way in which its partitions come and go.
#pragma once

#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/listener/callback_mutex.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/topic_entry.h"
#include "fs/client/skarel/cc/listener/topic_scan.h"

namespace kivo::fs {

// What a group's server says of a topic.
struct TopicUpdate {
  TopicRef topic;
  TopicSubscription said;
  std::optional<int64_t> inForce = {};  // the number to acknowledge, unless the topic was dropped
};

class Subscriptions {
 public:
  using Callback = std::shared_ptr<ListenerRebalanceCallback>;

  explicit Subscriptions(ListenerImpl& listener) : listener_(listener) {}

  // ==== As ListenerImpl describes them (subscriptions.cc)

  [[nodiscard]] int SubscribeTopics(std::span<const StringRef> topics, Callback callback);
  [[nodiscard]] int SubscribeRegex(const char* regex, const char* blacklist, Callback callback);
  [[nodiscard]] int SubscribeFeeds(FeedList feeds, ListenerImpl::AssignMode mode);
  [[nodiscard]] int Unsubscribe();
  [[nodiscard]] int UnsubscribeFeeds(FeedList feeds);
  [[nodiscard]] int GetSubscriptionList(std::vector<std::string>* topics) const;
  bool HasOnlyTopicSubscriptions() const { return kind_ == kTopics || kind_ == kRegex; }
  void RefreshTopicSubscriptions();
  void ScanUnknownTopics();

  bool IsInCallback() const { return subscriptionMtx_.IsMine(); }
  // Revokes all, unless another thread is busy with them until the deadline. No callback begins
  // after that.
  void Close(Deadline deadline);

  // ==== For a group's member (reassign.cc)

  // Returns whether partitions were revoked. The new ones are told by TellArrivals.
  bool ApplyUpdates(const StreamRef& stream, std::span<TopicUpdate> updates);
  // Calls back for the partitions that have come, once they have their starts or the servers have
  // been silent for too long.
  void TellArrivals();
  // The time from which on they don't wait for their starts any more; the end of time without any.
  Deadline arrivalsDueBy() const { return arrivalsDueBy_; }

 private:
  enum Kind { kNone, kTopics, kRegex, kFeeds };
  using TopicsByName = std::map<std::string, TopicRef, std::less<>>;

  // What a topic's entry is to become. Without a stream there is no such topic.
  struct Assignment {
    StreamRef stream = {};
    int topicUniq = 0;
    int64_t seqNum = 0;
    std::set<int> wanted = {};
    const SkarelTopicMetaEntryTag* tag = nullptr;
    bool isNewTopic = false;  // in a group
  };
  struct Arrival {
    std::vector<FeedRef> added;
    std::vector<FeedRef> told;
  };
  // It decides which callbacks come, and with which lists.
  enum class Cause {
    kServer,   // after any change both, with what has changed
    kRefresh,  // all are revoked if the topic is another or none; all are assigned if it has more
    kFound,    // all are assigned
    kDrop,     // those that go are revoked, be it none
  };

  // ---- Without the mutex, for they ask servers

  using TopicsByStream = std::vector<std::vector<TopicRef>>;

  void AddMatchingTopics();
  // Returns the topics whose rows tell the rest.
  TopicsByStream RefreshAll(bool isFullDiscovery);
  // For the user's call, which makes the callbacks.
  void LookUp(const TopicsByStream& topics);
  // For the threads: a job for each stream, so that a silent server hides no change of the others.
  void LookUpSideBySide(TopicsByStream topics, Cause cause);
  void RefreshMetadataFromServer(std::span<const TopicRef> topics, Cause cause, Deadline patience);
  bool HasStreamGone(const SkarelStreamInfo& stream) const;

  // ---- subscriptions.cc. All but the first with the mutex held.

  [[nodiscard]] int Enter(const char* verb, std::unique_lock<CallbackMutex>* lock);
  ListenerTopicEntry& AddTopic(StringRef stream, StringRef topic);
  void SetCallback(Callback callback);
  void Begin(Callback callback, std::unique_lock<CallbackMutex>& lock);  // returns without it
  void DropAll();
  bool IsGroupMember() const { return listener_.IsPartOfListenerGrp() && kind_ != kFeeds; }

  // ---- reassign.cc, with the mutex held

  void ApplyRow(ListenerTopicEntry& topic, const StreamRef& stream, const SkarelTopicMetaEntry& row,
                int64_t askedAt, Cause cause);
  bool Reassign(ListenerTopicEntry& topic, const Assignment& to, Cause cause);
  void Revoke(ListenerTopicEntry& topic, std::span<const FeedRef> feeds, bool tells);
  std::vector<FeedRef> Assign(ListenerTopicEntry& topic, std::span<const int> ids, bool isNewTopic);
  void TellArrivals(Deadline patience);
  void TellAssigned(std::span<const FeedRef> feeds, ListenerRebalanceCallback& callback);
  Callback callback() const;

  ListenerImpl& listener_;
  // These wait for callbacks, which may wait for other jobs.
  JobLanes lookUps_{"ListenerLookUp", listener_.user()};

  // Guards what follows, and the topics' entries. It is held over callbacks, never over requests.
  CallbackMutex subscriptionMtx_;
  std::atomic<Kind> kind_ = kNone;
  std::shared_ptr<const RegexSubscription> regex_;
  uint64_t numLookUps_ = 0;                           // that were applied
  std::set<std::pair<Cause, std::string>> lookedUp_;  // the streams that have such a job
  std::vector<Arrival> arrivals_;
  std::atomic<Deadline> arrivalsDueBy_ = Deadline::max();

  // A change takes this one too, a look either of the two. It is a leaf, for threads that can't
  // wait for the other.
  mutable std::mutex tableMtx_;
  std::map<std::string, TopicsByName, std::less<>> topicSubscriptions_;  // by stream
  Callback rebalanceCallback_;  // only this mutex guards it
};

}  // namespace kivo::fs
