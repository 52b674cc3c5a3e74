// What a consumer has asked to read, and the one way in which his partitions come and go.
#pragma once

#include "fs/client/skarel/cc/listener/callback_mutex.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/topic_entry.h"
#include "fs/client/skarel/cc/listener/topic_scan.h"

namespace kivo::fs {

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

  // ==== For the work items of a group (reassign.cc)

  // Returns the number that is in force then; nothing for a topic that is no longer subscribed.
  std::optional<int64_t> ApplyUpdate(ListenerTopicEntry& topic, const StreamRef& stream,
                                     const TopicSubscription& update);
  // Revokes the partitions of a topic that is leaving.
  void FinishLeaving(const TopicRef& topic);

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
    bool isNewTopic = false;
  };
  // It decides which callbacks come, and with which lists.
  enum class Cause {
    kServer,   // after any change both, with what has changed
    kRefresh,  // all are revoked if the topic is another or none; all are assigned if it has more
    kFound,    // all are assigned
    kDrop,     // those that go are revoked, be it none
  };

  // ---- subscriptions.cc. All but the first with the mutex held.

  [[nodiscard]] int Enter(const char* verb, std::unique_lock<CallbackMutex>* lock);
  ListenerTopicEntry& AddTopic(StringRef stream, StringRef topic);
  void AddMatchingTopics();
  void SetCallback(Callback callback);
  void Begin(Callback callback);
  void DropAll();
  bool IsGroupMember() const { return listener_.IsPartOfListenerGrp() && kind_ != kFeeds; }
  void RefreshAll(bool isFullDiscovery);

  // ---- reassign.cc, with the mutex held

  void RefreshMetadataFromServer(std::span<const TopicRef> topics, Cause cause);
  bool HasStreamGone(const SkarelStreamInfo& stream) const;
  void Reassign(ListenerTopicEntry& topic, const Assignment& to, Cause cause);
  void Revoke(ListenerTopicEntry& topic, std::span<const FeedRef> feeds, bool tells);
  void Assign(ListenerTopicEntry& topic, std::span<const int> ids, bool isNewTopic,
              std::vector<FeedRef>* added);
  void TellAssigned(std::span<const FeedRef> feeds, ListenerRebalanceCallback& callback);
  Callback callback() const;

  ListenerImpl& listener_;

  // Guards what follows, and the topics' entries. It is held over requests and callbacks.
  CallbackMutex subscriptionMtx_;
  std::atomic<Kind> kind_ = kNone;
  std::optional<RegexSubscription> regex_;
  std::set<TopicRef> leaving_;

  // Changed with this one too, which is a leaf, for those who can't wait for the other.
  mutable std::mutex tableMtx_;
  std::map<std::string, TopicsByName, std::less<>> topicSubscriptions_;  // by stream
  Callback rebalanceCallback_;  // only this mutex guards it
};

}  // namespace kivo::fs
