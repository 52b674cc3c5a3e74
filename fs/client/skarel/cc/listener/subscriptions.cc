// The table of subscribed topics.

#include "fs/client/skarel/cc/listener/subscriptions.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Copies the references, so the list stays usable after the lock is given up and the table
// changes.
template <class Map>
std::vector<TopicRef> ValuesOf(const Map& topics) {
  std::vector<TopicRef> values;
  for (const auto& [name, topic] : topics) values.push_back(topic);
  return values;
}

}  // namespace

// ---- Steps

int Subscriptions::Enter(const char* verb, std::unique_lock<CallbackMutex>* lock) {
  if (IsInCallback()) return EDEADLK;
  // Looks at closing() first so as not to wait for the lock in vain, and again afterwards because
  // closing may begin during the wait. A null verb keeps the failure out of the log.
  if (!listener_.closing()) *lock = std::unique_lock(subscriptionMtx_);
  if (!listener_.closing()) return 0;
  if (verb) KTRACE(StreamsListener, Err, "%s failed as ListenerImpl is marked for close", verb);
  return EINVAL;
}

ListenerTopicEntry& Subscriptions::AddTopic(StringRef stream, StringRef topic) {
  // Derived from kind_, so callers set that first. An entry that exists keeps the type it was made
  // with.
  const TopicSubscriptionType type = kind_ == kFeeds   ? EXPLICIT_FEED_SUBSCRIPTION
                                     : IsGroupMember() ? LG_TOPIC_SUBSCRIPTION
                                                       : NONE_LG_TOPIC_SUBSCRIPTION;
  // Changes to the table are made under both subscriptionMtx_ and tableMtx_, so a reader needs
  // just one of them: RefreshAll holds the first, GetSubscriptionList the second.
  std::lock_guard lock(tableMtx_);
  TopicRef& entry = topicSubscriptions_[std::string(stream)][std::string(topic)];
  if (!entry) {
    const Asked asked{static_cast<int64_t>(WallMillis())};
    entry.reset(new ListenerTopicEntry{std::string(stream), std::string(topic), type, asked});
  }
  return *entry;
}

void Subscriptions::AddMatchingTopics() {
  std::unique_lock<CallbackMutex> lock;
  if (Enter(nullptr, &lock) != 0) return;
  const auto regex = regex_;
  if (!regex) return;
  // The topics are fetched without the lock, so other calls need not wait for that. The copied
  // pointer keeps the regex alive meanwhile.
  lock.unlock();
  std::vector<std::string> topics;
  // The log has a failure, and the next refresh finds the rest.
  (void)FetchTopicsForRegex(listener_, *regex, /*withDeleted=*/true, &topics);
  // SubscribeRegex makes a new object each time, so comparing pointers also notices a new
  // subscription with the same text, and the outdated result is thrown away.
  if (Enter(nullptr, &lock) != 0 || regex_ != regex) return;
  for (const std::string& topic : topics) {
    if (CheckTopicNameIsValid(topic)) AddTopic(regex->streamName, topic);
  }
}

void Subscriptions::SetCallback(Callback callback) {
  std::lock_guard lock(tableMtx_);
  if (listener_.closed()) return;
  // The former callback leaves with the parameter, and is so destroyed after tableMtx_ is
  // released.
  rebalanceCallback_.swap(callback);
}

void Subscriptions::Begin(Callback callback, std::unique_lock<CallbackMutex>& lock) {
  SetCallback(std::move(callback));
  listener_.partitions().ExpectFirstPoll();
  // RefreshAll takes this lock again through Enter, so it must be free by then. The callback is
  // already in place for whatever the lookup brings.
  lock.unlock();
  LookUp(RefreshAll(/*isFullDiscovery=*/false));
}

void Subscriptions::DropAll() {
  TellArrivals(Deadline());
  regex_.reset();
  std::unique_lock lock(tableMtx_);
  // Takes the whole table out in one step, so GetSubscriptionList sees it full or empty but never
  // half dropped, and the work below runs without tableMtx_.
  const auto dropped = std::exchange(topicSubscriptions_, {});
  lock.unlock();
  for (const auto& [stream, topics] : dropped) {
    for (const auto& [name, topic] : topics) {
      Reassign(*topic, {}, IsGroupMember() ? Cause::kServer : Cause::kDrop);
      topic->isDropped = true;
    }
    if (!IsGroupMember()) continue;
    // One work item for each stream, with references that keep the topics alive after the table
    // has let them go.
    listener_.group().EnqueueSubscriptionWorkItem(UNSUBSCRIBE_TOPICS, stream, ValuesOf(topics));
  }
  TellArrivals(Deadline());
}

// Returns the topics that the caller has to look up itself. A group member gets an empty list, as
// its topics go to the group as work items, and so does a listener that is closing.
Subscriptions::TopicsByStream Subscriptions::RefreshAll(bool isFullDiscovery) {
  AddMatchingTopics();
  TopicsByStream toLookUp;
  std::unique_lock<CallbackMutex> lock;
  if (Enter(nullptr, &lock) != 0) return toLookUp;
  for (const auto& [stream, topics] : topicSubscriptions_) {
    if (!IsGroupMember()) {
      toLookUp.push_back(ValuesOf(topics));
      continue;
    }
    listener_.group().EnqueueSubscriptionWorkItem(
        isFullDiscovery ? FULL_DISCOVERY : SUBSCRIBE_TOPICS, stream, ValuesOf(topics));
  }
  return toLookUp;
}

// ---- The user's calls

int Subscriptions::SubscribeTopics(std::span<const StringRef> topics, Callback callback) {
  std::unique_lock<CallbackMutex> lock;
  if (int err = Enter("Subscribe", &lock)) return err;
  // A change of kind needs Unsubscribe in between, which sets kNone. Another call of the same kind
  // replaces the list.
  if (kind_ == kFeeds || kind_ == kRegex) {
    KTRACE(StreamsListener, Err,
           "Can not subscribe to topics after subscribing to partitions (%d) or regex (%d/%d)",
           kind_ == kFeeds, kind_ == kRegex, 0);
    return EINVAL;
  }
  DropAll();
  // Set after DropAll, which still works on the old subscription, and before AddTopic, which reads
  // it.
  kind_ = kTopics;
  for (const StringRef name : topics) {
    StringRef stream, topic;
    // A name that does not split is passed over, and the call still returns 0.
    if (SplitTopicName(name, &stream, &topic)) AddTopic(stream, topic);
  }
  Begin(std::move(callback), lock);
  return 0;
}

int Subscriptions::SubscribeRegex(const char* regex, const char* blacklist, Callback callback) {
  std::unique_lock<CallbackMutex> lock;
  if (int err = Enter("subscribe", &lock)) return err;
  if (kind_ == kTopics || kind_ == kFeeds) {
    KTRACE(StreamsListener, Err,
           "Can not subscribe to regex after subscribing to topics (%d) or partitions (%d)",
           kind_ == kTopics, kind_ == kFeeds);
    return EINVAL;
  }
  RegexSubscription parsed;
  // Parsed before DropAll, so a bad regex leaves the former subscription as it was.
  if (int err = parsed.ParseAndValidate(regex ? regex : "", blacklist)) return err;
  DropAll();
  kind_ = kRegex;
  regex_ = std::make_shared<const RegexSubscription>(std::move(parsed));
  // No topic is in the table yet; RefreshAll, called from here, adds those that match.
  Begin(std::move(callback), lock);
  return 0;
}

int Subscriptions::SubscribeFeeds(FeedList feeds, ListenerImpl::AssignMode mode) {
  std::unique_lock<CallbackMutex> lock;
  if (int err = Enter("subscribe", &lock)) return err;
  if (HasOnlyTopicSubscriptions()) {
    KTRACE(StreamsListener, Err,
           "Can not subscribe to partitions after subscribing to topics (%d) or regex (%d)",
           kind_ == kTopics, kind_ == kRegex);
    return EINVAL;
  }
  // In other modes the new partitions join those already subscribed.
  if (mode == ListenerImpl::REPLACE) DropAll();
  kind_ = kFeeds;
  for (const SkarelTopicFeed* feed : feeds) {
    feed->Normalize();
    // try_emplace keeps the earlier time of a partition that was already asked for.
    AddTopic(feed->streamName(), feed->topicName())
        .explicitFeeds.try_emplace(feed->topicFeedID(), static_cast<int64_t>(WallMillis()));
  }
  Begin(nullptr, lock);
  return 0;
}

int Subscriptions::Unsubscribe() {
  std::unique_lock<CallbackMutex> lock;
  if (int err = Enter("Unsubscribe", &lock)) return err;
  DropAll();
  kind_ = kNone;
  return 0;
}

// Works for topic and regex subscriptions too, where the topic stays in the table without the
// partition. Partitions of topics that are not in the table are skipped without an error.
int Subscriptions::UnsubscribeFeeds(FeedList feeds) {
  std::unique_lock<CallbackMutex> lock;
  if (int err = Enter("Unsubscribe", &lock)) return err;
  TellArrivals(Deadline());
  for (const SkarelTopicFeed* feed : feeds) {
    feed->Normalize();
    const auto stream = topicSubscriptions_.find(feed->streamName());
    if (stream == topicSubscriptions_.end()) continue;
    const auto named = stream->second.find(feed->topicName());
    if (named == stream->second.end()) continue;
    ListenerTopicEntry& topic = *named->second;
    topic.explicitFeeds.erase(feed->topicFeedID());
    if (const auto held = topic.feeds.find(feed->topicFeedID()); held != topic.feeds.end()) {
      // A reference of its own, which keeps the partition alive whatever happens to topic.feeds.
      const FeedRef leaving[] = {held->second};
      topic.unassigned.insert(feed->topicFeedID());
      Revoke(topic, leaving, /*tells=*/true);
    }
    // With partitions 0 and 1 subscribed, taking away 0 stops here, and taking away 1 as well
    // drops the topic.
    if (kind_ != kFeeds || !topic.explicitFeeds.empty()) continue;
    // Must precede the erase, which may destroy the topic.
    topic.isDropped = true;
    std::lock_guard tableLock(tableMtx_);
    stream->second.erase(named);
    // No stream stays without topics, or RefreshAll would hand on an empty list for it.
    if (stream->second.empty()) topicSubscriptions_.erase(stream);
  }
  return 0;
}

int Subscriptions::GetSubscriptionList(std::vector<std::string>* topics) const {
  if (!HasOnlyTopicSubscriptions()) {
    KTRACE(StreamsListener, Err,
           "GetSubscriptionList failed as Listener does not have topic or regex subscription");
    return EINVAL;
  }
  // Does without Enter, so being in a callback or closing does not make it fail. Names are
  // appended to what the caller's vector holds.
  std::lock_guard lock(tableMtx_);
  for (const auto& [stream, ofStream] : topicSubscriptions_) {
    for (const auto& [name, topic] : ofStream) {
      topics->push_back(GetFullPathFromTopicAndStreamName(stream, name));
    }
  }
  return 0;
}

void Subscriptions::Close(Deadline deadline) {
  // Enter would refuse here, as the listener is closing. If the lock is not had by the deadline,
  // the partitions are not reassigned, but SetCallback is still reached.
  if (const std::unique_lock lock(subscriptionMtx_, deadline); lock) {
    TellArrivals(Deadline());
    for (const auto& [stream, topics] : topicSubscriptions_) {
      for (const auto& [name, topic] : topics) Reassign(*topic, {}, Cause::kDrop);
    }
  }
  SetCallback(nullptr);
}

// ---- The threads' steps

void Subscriptions::RefreshTopicSubscriptions() {
  LookUpSideBySide(RefreshAll(/*isFullDiscovery=*/true), Cause::kRefresh);
}

void Subscriptions::ScanUnknownTopics() {
  std::unique_lock<CallbackMutex> lock;
  if (Enter(nullptr, &lock) != 0) return;
  TopicsByStream toLookUp;
  for (const auto& [stream, topics] : topicSubscriptions_) {
    std::vector<TopicRef> unknown = ValuesOf(topics);
    // A topic without a stream has not been found yet.
    std::erase_if(unknown, [](const TopicRef& topic) { return topic->stream != nullptr; });
    if (!unknown.empty()) toLookUp.push_back(std::move(unknown));
  }
  // The list holds references, so a topic dropped during the lookup stays alive until that ends.
  lock.unlock();
  LookUpSideBySide(std::move(toLookUp), Cause::kFound);
}

}  // namespace kivo::fs
