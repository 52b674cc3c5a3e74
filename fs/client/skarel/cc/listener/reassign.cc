// How a topic's partitions come and go: stop, revoke, drop; create, assign, fetch.

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

std::vector<const SkarelTopicFeed*> NamesOf(std::span<const FeedRef> feeds) {
  std::vector<const SkarelTopicFeed*> names;
  for (const FeedRef& feed : feeds) names.push_back(feed->name.get());
  return names;
}

bool IsSameTopic(const ListenerTopicEntry& topic, const StreamRef& stream, int topicUniq) {
  return topic.stream && stream && topic.stream->fid() == stream->fid() &&
         topic.topicUniq == topicUniq;
}

}  // namespace

Subscriptions::Callback Subscriptions::callback() const {
  std::lock_guard lock(tableMtx_);
  return rebalanceCallback_;
}

// They keep the number of their last assignment, so a commit for them can't undo a successor's.
void Subscriptions::Revoke(ListenerTopicEntry& topic, std::span<const FeedRef> feeds, bool tells) {
  Partitions& partitions = listener_.partitions();
  {
    Partitions::Change change(partitions);
    for (const FeedRef& feed : feeds) {
      feed->leaving = true;
      partitions.Restart(*feed);
    }
  }
  if (const Callback user = tells ? callback() : nullptr) {
    user->DoPartitionRevokeCallback(NamesOf(feeds));
  }
  Partitions::Change change(partitions);
  for (const FeedRef& feed : feeds) {
    KTRACE(StreamsListener, Info, "Unsubscribing %s from topic %s partition %d",
           listener_.group().listenerId().c_str(), feed->name->topicFullName().data(),
           feed->name->topicFeedID());
    partitions.Remove(*feed);
    topic.feeds.erase(feed->name->topicFeedID());
  }
}

void Subscriptions::Assign(ListenerTopicEntry& topic, std::span<const int> ids, bool isNewTopic,
                           std::vector<FeedRef>* added) {
  const bool hasCallback = callback() != nullptr;
  const bool beginsAtEnd =
      listener_.config().autoOffsetReset() == RESET_LATEST_OFFSET && !isNewTopic;
  for (const int id : ids) {
    const auto name = std::make_shared<SkarelTopicFeed>(topic.streamName, topic.topicName, id);
    const auto feed = std::make_shared<FeedBuffer>(name, topic.stream, topic.topicUniq, topic.tag);
    KTRACE(StreamsListener, Info, "Subscribing %s to topic %s partition %d",
           listener_.group().listenerId().c_str(), name->topicFullName().data(), id);
    feed->startsAtZero = isNewTopic;
    feed->isExplicit = topic.type == EXPLICIT_FEED_SUBSCRIPTION;
    feed->assignSeqNum = topic.updateSeqNum;
    feed->heldForCallback = hasCallback;
    feed->isListed = !beginsAtEnd;
    added->push_back(topic.feeds[id] = feed);
  }
  Partitions& partitions = listener_.partitions();
  {
    Partitions::Change change(partitions);
    for (const FeedRef& feed : *added) partitions.Add(feed);
  }
  // What is sent once the user knows of a partition must not lie before its "latest".
  if (!beginsAtEnd) return;
  partitions.WaitForStarts(*added);
  std::lock_guard lock(partitions.mutex());
  for (const FeedRef& feed : *added) feed->isListed = true;
}

void Subscriptions::TellAssigned(std::span<const FeedRef> feeds,
                                 ListenerRebalanceCallback& callback) {
  Partitions& partitions = listener_.partitions();
  const auto hold = [&](bool held) {
    Partitions::Change change(partitions);
    for (const FeedRef& feed : feeds) {
      feed->heldForCallback = held;
      feed->paused = false;
      partitions.Restart(*feed);
    }
  };
  hold(true);
  callback.DoPartitionAssignCallback(NamesOf(feeds));
  hold(false);
}

void Subscriptions::Reassign(ListenerTopicEntry& topic, const Assignment& to, Cause cause) {
  const bool isSame = IsSameTopic(topic, to.stream, to.topicUniq);
  std::vector<FeedRef> dropped, told;
  std::vector<int> ids;
  {
    std::lock_guard lock(listener_.partitions().mutex());
    for (const auto& [id, feed] : topic.feeds) {
      if (isSame && (cause != Cause::kServer || to.wanted.contains(id))) {
        feed->assignSeqNum = to.seqNum;
      } else {
        dropped.push_back(feed);
      }
    }
  }
  for (const int id : to.wanted) {
    if (!isSame || !topic.feeds.contains(id)) ids.push_back(id);
  }
  const bool tellsBoth = cause == Cause::kServer && !(dropped.empty() && ids.empty());
  Revoke(topic, dropped,
         tellsBoth || cause == Cause::kDrop || (cause == Cause::kRefresh && !isSame));

  if (!isSame) {
    topic.stream = to.stream;
    topic.topicUniq = to.topicUniq;
    topic.tag =
        std::make_shared<ChangelogTag>(listener_.config().cdcOpenFormatType() == COFT_CDRECORD);
  }
  topic.updateSeqNum = to.seqNum;
  if (to.tag) topic.tag->Update(*to.tag);
  if (!to.tag && cause != Cause::kServer) topic.tag->Lose();
  if (listener_.closing() || (ids.empty() && !tellsBoth)) return;

  Assign(topic, ids, to.isNewTopic, &told);
  if (cause != Cause::kServer) {
    told.clear();
    for (const auto& [id, feed] : topic.feeds) told.push_back(feed);
  }
  if (const Callback user = callback()) TellAssigned(told, *user);
}

// ---- From the topics' rows

// A path that can't be opened does not tell why.
bool Subscriptions::HasStreamGone(const SkarelStreamInfo& stream) const {
  std::optional<ScopedIdentity> identity;
  return listener_.ActAsUser(stream.kivClient(), &identity) == 0 &&
         MeansNoTopic(PositiveCode(stream.inode().UpdateSchema()));
}

// All are of one stream. A member only learns from this that he may ask for them again.
void Subscriptions::RefreshMetadataFromServer(std::span<const TopicRef> topics, Cause cause) {
  const std::string& streamName = topics.front()->streamName;
  std::vector<StringRef> names;
  for (const TopicRef& topic : topics) names.push_back(topic->topicName);
  const TopicRows found = LookUpTopics(listener_, streamName, names);

  std::vector<TopicRef> toAskFor;
  for (size_t i = 0; i < topics.size() && !listener_.closing(); ++i) {
    ListenerTopicEntry& topic = *topics[i];
    const auto& [err, row] = found.rows[i];
    if (err == EACCES && cause == Cause::kRefresh) {
      Partitions::Change change(listener_.partitions());
      listener_.partitions().AddToFeedWithErrorList(
          std::make_shared<SkarelTopicFeed>(streamName, topic.topicName, 0), err);
    }
    if (IsGone(found.rows[i]) || (!found.stream && topic.stream && HasStreamGone(*topic.stream))) {
      Reassign(topic, {}, cause);
    } else if (err == 0 && topic.type == LG_TOPIC_SUBSCRIPTION) {
      toAskFor.push_back(topics[i]);
    } else if (err == 0) {
      Assignment to{found.stream, row.topicuniq(), row.updateseq()};
      for (const int id : row.feedids()) {
        if (topic.type != EXPLICIT_FEED_SUBSCRIPTION || topic.explicitFeeds.contains(id)) {
          to.wanted.insert(id);
        }
      }
      to.tag = row.has_tag() ? &row.tag() : nullptr;
      to.isNewTopic = topic.isAwaited;
      Reassign(topic, to, cause);
    }
    // One that just could not be looked up may have had messages for long.
    topic.isAwaited =
        !topic.stream && (topic.isAwaited || found.isStreamAbsent || IsGone(found.rows[i]));
  }
  if (toAskFor.empty()) return;
  listener_.group().EnqueueSubscriptionWorkItem(SUBSCRIBE_TOPICS, streamName, std::move(toAskFor));
}

// ---- From a group's server

std::optional<int64_t> Subscriptions::ApplyUpdate(ListenerTopicEntry& topic,
                                                  const StreamRef& stream,
                                                  const TopicSubscription& update) {
  std::lock_guard lock(subscriptionMtx_);
  if (topic.isLeaving || listener_.closing()) return std::nullopt;
  Assignment to;
  if (update.error() == 0) {
    if (IsSameTopic(topic, stream, update.topicuniq()) &&
        update.assignseqnum() < topic.updateSeqNum) {
      return topic.updateSeqNum;
    }
    to = {stream, update.topicuniq(), update.assignseqnum()};
    for (const int id : update.feedids()) {
      if (id >= 0 && id <= kSkarelMaxTopicPartitions) to.wanted.insert(id);
    }
    to.tag = update.has_tag() ? &update.tag() : nullptr;
    to.isNewTopic = update.newtopic();
  }
  Reassign(topic, to, Cause::kServer);
  return topic.updateSeqNum;
}

void Subscriptions::FinishLeaving(const TopicRef& topic) {
  std::lock_guard lock(subscriptionMtx_);
  Reassign(*topic, {}, Cause::kServer);
  leaving_.erase(topic);
}

}  // namespace kivo::fs
