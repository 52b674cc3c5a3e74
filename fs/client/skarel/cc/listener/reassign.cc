// How a topic's partitions come and go: stop, revoke, drop; create, assign, fetch.

#include <future>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A refresh waits so long for the starts of all new partitions.
constexpr std::chrono::seconds kLongestSilence(5);

// The pointers are borrowed from the feeds and are good only while those are held.
std::vector<const SkarelTopicFeed*> NamesOf(std::span<const FeedRef> feeds) {
  std::vector<const SkarelTopicFeed*> names;
  for (const FeedRef& feed : feeds) names.push_back(feed->name.get());
  return names;
}

// Two missing streams are not the same topic, so an empty Assignment makes Reassign drop all that
// is held. A stream made anew under the same path differs by its fid, and a topic by its number.
bool IsSameTopic(const ListenerTopicEntry& topic, const StreamRef& stream, int topicUniq) {
  return topic.stream && stream && topic.stream->fid() == stream->fid() &&
         topic.topicUniq == topicUniq;
}

// For a consumer with "latest" and without a group's server. It reads what was sent since it asked
// for a partition, whenever that is found.
void ChooseLatest(const ListenerTopicEntry& topic, FeedBuffer* feed) {
  const int id = feed->name->topicFeedID();
  const bool isExplicit = topic.type == EXPLICIT_FEED_SUBSCRIPTION;
  // Partitions named one by one have their own time of asking. `at` throws for an id that was not
  // asked for; ApplyRow lets none of those through.
  const Asked& asked = isExplicit ? topic.explicitFeeds.at(id) : topic.asked;
  // If the topic was last seen at 5000 and asked for at 3000, messages count from 5000.
  feed->since = std::max(topic.seen.at, asked.at);
  // No lookup has been made since the user asked, so `latest` keeps the value it was built with.
  if (asked.isFresh) return;
  const bool isSameStream = topic.seen.stream == topic.stream->fid();
  const bool isSameTopic = isSameStream && topic.seen.uniq == topic.topicUniq;
  // What did not exist at the last look is read from its first message. If ids 0 and 1 were seen,
  // a new id 2 gets kZero, while a returning id 1 gets kSince.
  const bool isYounger = topic.isAwaited || (isSameStream && topic.seen.uniq < topic.topicUniq) ||
                         (isSameTopic && !topic.seen.ids.contains(id));
  feed->latest = isYounger ? FeedBuffer::Latest::kZero : FeedBuffer::Latest::kSince;
  // Offsets of another topic, even one of the same name, say nothing about this one, so no lost
  // position is taken over.
  if (!isSameTopic) return;
  if (const auto lost = topic.lost.find(id); lost != topic.lost.end())
    feed->GoOnFrom(*lost->second);
}

}  // namespace

// The callback is handed out by value, so user code runs without this lock.
Subscriptions::Callback Subscriptions::callback() const {
  std::lock_guard lock(tableMtx_);
  return rebalanceCallback_;
}

// They keep the number of their last assignment, so a commit for them can't undo a successor's.
void Subscriptions::Revoke(ListenerTopicEntry& topic, std::span<const FeedRef> feeds, bool tells) {
  // Three steps whose order matters: the partitions are marked as leaving, the user is told, and
  // then they are removed. During the callback they are still held, so the user can commit what
  // was read.
  Partitions& partitions = listener_.partitions();
  {
    // This Change must end before the callback, which may call back into the listener.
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
    // `feeds` must not be a view of `topic.feeds`, from which this erases. Reassign passes a list
    // of its own, which also keeps the buffers alive.
    topic.feeds.erase(feed->name->topicFeedID());
  }
}

std::vector<FeedRef> Subscriptions::Assign(ListenerTopicEntry& topic, std::span<const int> ids,
                                           bool isNewTopic) {
  using Latest = FeedBuffer::Latest;
  const bool hasCallback = callback() != nullptr;
  const bool wantsLatest = listener_.config().autoOffsetReset() == RESET_LATEST_OFFSET;
  std::vector<FeedRef> added;
  Partitions& partitions = listener_.partitions();
  Partitions::Change change(partitions);
  for (const int id : ids) {
    const auto name = std::make_shared<SkarelTopicFeed>(topic.streamName, topic.topicName, id);
    const auto feed = std::make_shared<FeedBuffer>(name, topic.stream, topic.topicUniq, topic.tag);
    KTRACE(StreamsListener, Info, "Subscribing %s to topic %s partition %d",
           listener_.group().listenerId().c_str(), name->topicFullName().data(), id);
    if (topic.type == LG_TOPIC_SUBSCRIPTION) {
      feed->since = static_cast<int64_t>(WallMillis());
      // A lost partition's place is taken over only if both stream and topic are still the same;
      // otherwise its offsets would mean other messages.
      const auto lost = topic.lost.find(id);
      if (lost != topic.lost.end() && lost->second->stream->fid() == feed->stream->fid() &&
          lost->second->topicUniq == feed->topicUniq) {
        feed->BeginLike(*lost->second);
      }
      // A group's topic that is new has no older messages to skip, so "latest" begins at 0.
      if (isNewTopic) feed->latest = Latest::kZero;
    } else {
      ChooseLatest(topic, feed.get());
    }
    feed->isExplicit = topic.type == EXPLICIT_FEED_SUBSCRIPTION;
    feed->assignSeqNum = topic.updateSeqNum;
    // Nothing is to be delivered before the user knows of the partition. TellAssigned lifts this
    // after the callback; without a callback nobody would, so it is not set.
    feed->heldForCallback = hasCallback;
    // Only a partition that is to begin at its end waits for SetListed. Any other has a start that
    // does not depend on when the user is told.
    feed->isListed = !wantsLatest || feed->latest != Latest::kEnd;
    added.push_back(topic.feeds[id] = feed);
    partitions.Add(feed);
  }
  return added;
}

// What is sent once the user knows of a partition must not lie before its "latest".
void Subscriptions::TellArrivals(Deadline patience) {
  if (arrivals_.empty()) return;
  // Emptied before any callback runs, so a nested call finds nothing left and tells no arrival
  // twice.
  const std::vector<Arrival> arrivals = std::exchange(arrivals_, {});
  arrivalsDueBy_ = Deadline::max();
  Partitions& partitions = listener_.partitions();
  // All starts are waited for first, then all are listed, and only then is the user told. The
  // deadline is shared, so many arrivals wait no longer than one.
  for (const Arrival& arrival : arrivals) partitions.WaitForStarts(arrival.added, patience);
  for (const Arrival& arrival : arrivals) partitions.SetListed(arrival.added);
  for (const Arrival& arrival : arrivals) {
    if (const Callback user = callback()) TellAssigned(arrival.told, *user);
  }
}

// Its deadline is long past, so this tells what has arrived without waiting for starts.
void Subscriptions::TellArrivals() {
  std::lock_guard lock(subscriptionMtx_);
  TellArrivals(Deadline());
}

void Subscriptions::TellAssigned(std::span<const FeedRef> feeds,
                                 ListenerRebalanceCallback& callback) {
  Partitions& partitions = listener_.partitions();
  // Also holds partitions that were being read already, since `told` may include kept ones: no
  // poll gets their messages while the callback runs. Each change restarts them.
  const auto hold = [&](bool held) {
    Partitions::Change change(partitions);
    for (const FeedRef& feed : feeds) {
      feed->heldForCallback = held;
      partitions.Restart(*feed);
    }
  };
  hold(true);
  callback.DoPartitionAssignCallback(NamesOf(feeds));
  hold(false);
}

// Splits the held partitions into kept and dropped, revokes the latter, then takes on what is
// wanted and missing. The new ones are only queued in `arrivals_`; a caller or a later poll tells
// the user. Returns whether a partition is gone that does not begin again.
bool Subscriptions::Reassign(ListenerTopicEntry& topic, const Assignment& to, Cause cause) {
  const bool isSame = IsSameTopic(topic, to.stream, to.topicUniq);
  std::vector<FeedRef> dropped;
  std::set<int> kept;
  std::vector<int> ids;
  {
    std::lock_guard lock(listener_.partitions().mutex());
    for (const auto& [id, feed] : topic.feeds) {
      // A topic's row does not take away partitions of the same topic. A group's server does, both
      // those it no longer lists and those another member has overtaken.
      if (isSame && (cause != Cause::kServer || (to.wanted.contains(id) && !feed->isOvertaken))) {
        feed->assignSeqNum = to.seqNum;
        kept.insert(id);
      } else {
        dropped.push_back(feed);
      }
    }
  }
  // With 0, 1 and 2 held, 1, 2 and 3 wanted and 2 overtaken, 1 is kept, 0 and 2 are dropped, and 2
  // and 3 are assigned. So 2 begins again from the group's cursor.
  for (const int id : to.wanted) {
    if (!kept.contains(id)) ids.push_back(id);
  }
  // A change by the server calls both callbacks even if one list is empty, so the user sees whole
  // rounds of revoke and assign.
  const bool tellsBoth = cause == Cause::kServer && !(dropped.empty() && ids.empty());
  Revoke(topic, dropped,
         tellsBoth || cause == Cause::kDrop || (cause == Cause::kRefresh && !isSame));
  bool hasRevoked = false;  // others than those that begin again
  for (const FeedRef& feed : dropped) {
    const int id = feed->name->topicFeedID();
    hasRevoked |= !isSame || !to.wanted.contains(id);
    // Kept so that a new buffer of the same partition can take over its place in Assign.
    if (isSame || cause == Cause::kRefresh) topic.lost[id] = feed;
  }

  // Has to come after the revoke and before Assign, which gives the topic's stream, number and tag
  // to each new buffer.
  if (!isSame) {
    topic.stream = to.stream;
    topic.topicUniq = to.topicUniq;
    topic.tag =
        std::make_shared<ChangelogTag>(listener_.config().cdcOpenFormatType() == COFT_CDRECORD);
  }
  topic.updateSeqNum = to.seqNum;
  if (to.tag) topic.tag->Update(*to.tag);
  // A topic's row without a tag means that there is none now. A server's message without one
  // leaves the tag as it was.
  if (!to.tag && cause != Cause::kServer) topic.tag->Lose();
  // With nothing to add, only a server's change goes on, so that its assign callback follows the
  // revoke, if need be with an empty list.
  if (listener_.closing() || (ids.empty() && !tellsBoth)) return hasRevoked;

  Arrival arrival{Assign(topic, ids, to.isNewTopic), {}};
  if (cause == Cause::kServer) {
    arrival.told = arrival.added;
    topic.lost.clear();
  } else {
    // Outside a server's change the user is told the topic's whole present set, kept partitions
    // included.
    for (const auto& [id, feed] : topic.feeds) arrival.told.push_back(feed);
  }
  arrivals_.push_back(std::move(arrival));
  return hasRevoked;
}

// ---- From the topics' rows

// A path that can't be opened does not tell why.
bool Subscriptions::HasStreamGone(const SkarelStreamInfo& stream) const {
  // If the user's identity can't be taken on, the answer is false: not knowing must not drop
  // partitions.
  std::optional<ScopedIdentity> identity;
  return listener_.ActAsUser(stream.kivClient(), &identity) == 0 &&
         MeansNoTopic(PositiveCode(stream.inode().UpdateSchema()));
}

void Subscriptions::LookUp(const TopicsByStream& topics) {
  // A silent server costs this time once, whatever the number of its topics and streams.
  constexpr std::chrono::milliseconds kLeast(500);
  const Deadline patience = std::chrono::steady_clock::now() + kLongestSilence;
  for (const std::vector<TopicRef>& ofStream : topics) {
    // If the first stream takes 4.8 of the 5 seconds, the next still gets 500 ms instead of 200.
    RefreshMetadataFromServer(ofStream, Cause::kRefresh,
                              std::max(patience, std::chrono::steady_clock::now() + kLeast));
  }
}

void Subscriptions::LookUpSideBySide(TopicsByStream topics, Cause cause) {
  const Deadline patience = std::chrono::steady_clock::now() + kLongestSilence;
  std::vector<std::future<void>> ends;
  for (std::vector<TopicRef>& ofStream : topics) {
    const ListenerTopicEntry* const first = ofStream.front().get();
    {
      std::lock_guard lock(subscriptionMtx_);
      // A lookup of this stream for the same cause is still running, perhaps from an earlier call
      // that stopped waiting. It is neither repeated nor waited for.
      if (!lookedUp_.emplace(cause, first->streamName).second) continue;
    }
    // The task can only be moved, so a shared pointer lets a copyable job carry it. `first` stays
    // valid after the move, since the task now holds the topic.
    const auto look = std::make_shared<std::packaged_task<void()>>(
        [this, cause, patience, its = std::move(ofStream)] {
          RefreshMetadataFromServer(its, cause, patience);
          std::lock_guard lock(subscriptionMtx_);
          lookedUp_.erase({cause, its.front()->streamName});
        });
    ends.push_back(look->get_future());
    JobPlace place = listener_.MetaServerPlace(first->streamName);
    place.who = reinterpret_cast<size_t>(&listener_);
    const JobLanes::Lane lane(first, static_cast<uint64_t>(cause));
    lookUps_.Run(listener_.shared_from_this(), lane, [look] { (*look)(); }, place);
  }
  // Stops waiting at the shared deadline, while the jobs go on and apply what they find later.
  for (const std::future<void>& end : ends) end.wait_until(patience);
}

// Turns a topic's row into the wanted set and applies it. `seen` must be replaced last, because
// ChooseLatest compares the new partitions with the previous look.
void Subscriptions::ApplyRow(ListenerTopicEntry& topic, const StreamRef& stream,
                             const SkarelTopicMetaEntry& row, int64_t askedAt, Cause cause) {
  Assignment to{stream, row.topicuniq(), row.updateseq()};
  const bool isExplicit = topic.type == EXPLICIT_FEED_SUBSCRIPTION;
  // Ids given up in an older topic mean nothing in a new one.
  if (topic.seen.stream != stream->fid() || topic.seen.uniq != row.topicuniq()) {
    topic.unassigned.clear();
  }
  for (const int id : row.feedids()) {
    // With 0 to 3 in the row and 2 unassigned, 0, 1 and 3 are wanted. Explicit ids that the row
    // lacks are left out.
    if (isExplicit ? topic.explicitFeeds.contains(id) : !topic.unassigned.contains(id)) {
      to.wanted.insert(id);
    }
  }
  to.tag = row.has_tag() ? &row.tag() : nullptr;
  Reassign(topic, to, cause);
  topic.lost.clear();
  // The time from before the request is noted, so a message sent while the lookup ran still counts
  // as new.
  topic.seen = {stream->fid(), row.topicuniq(), askedAt,
                std::set<int>(row.feedids().begin(), row.feedids().end())};
}

// All are of one stream. A member only learns from this that it may ask for them again: its
// partitions are for the group's server to say, and for its polls to tell.
void Subscriptions::RefreshMetadataFromServer(std::span<const TopicRef> topics, Cause cause,
                                              Deadline patience) {
  const std::string& streamName = topics.front()->streamName;
  std::vector<StringRef> names;
  std::unique_lock<CallbackMutex> lock;
  if (Enter(nullptr, &lock) != 0) return;
  // Compared below with each topic's `lookedUpAt`, to tell whether another lookup was applied
  // while this one was with the server.
  const uint64_t begunAt = numLookUps_;
  StreamRef known;
  for (const TopicRef& topic : topics) {
    names.push_back(topic->topicName);
    if (topic->stream) known = topic->stream;
  }
  // Not held during the requests. The topics may be dropped or changed meanwhile, hence the checks
  // after entering again.
  lock.unlock();
  const auto askedAt = static_cast<int64_t>(WallMillis());
  const TopicRows found = LookUpTopics(listener_, streamName, names);
  const bool hasStreamGone = !found.stream && known && HasStreamGone(*known);

  if (Enter(nullptr, &lock) != 0) return;
  ++numLookUps_;
  std::vector<TopicRef> toAskFor;
  for (size_t i = 0; i < topics.size() && !listener_.closing(); ++i) {
    ListenerTopicEntry& topic = *topics[i];
    if (topic.isDropped) continue;
    const auto& [err, row] = found.rows[i];
    // That the known stream is gone counts only for topics that still refer to it, not for one
    // that has moved to another since.
    const bool isGone = IsGone(found.rows[i]) || (hasStreamGone && topic.stream == known);
    if (topic.type == LG_TOPIC_SUBSCRIPTION) {
      if (err == 0 && !isGone && !topic.stream) toAskFor.push_back(topics[i]);
      continue;
    }
    // Another thread may have applied what it has read after this one.
    if (topic.lookedUpAt > begunAt) continue;
    // Two lookups begin at count 4. The first to finish stamps the topic with 5, and the second
    // skips it because 5 is greater than 4. A plain failure leaves no stamp, so it can't shut out
    // another's result.
    if (err == 0 || isGone) topic.lookedUpAt = numLookUps_;
    if (err == EACCES && cause == Cause::kRefresh) {
      Partitions::Change change(listener_.partitions());
      listener_.partitions().AddToFeedWithErrorList(
          std::make_shared<SkarelTopicFeed>(streamName, topic.topicName, 0), err);
    }
    if (isGone) {
      // An empty Assignment is the same as no topic, so everything held is dropped.
      Reassign(topic, {}, cause);
    } else if (err == 0) {
      ApplyRow(topic, found.stream, row, askedAt, cause);
    }
    // One that just could not be looked up, or not by this user, may have had messages for long.
    const bool isAbsent = found.isStreamAbsent || (IsGone(found.rows[i]) && err != EACCES);
    // Stays set through later failures until the topic has a stream. ChooseLatest then begins at
    // its first message, for it came after the user asked.
    topic.isAwaited = !topic.stream && (topic.isAwaited || isAbsent);
    // Cleared even after a failure: from now on messages count from the time of asking, not from
    // the end found later.
    topic.asked.isFresh = false;
    for (auto& [id, asked] : topic.explicitFeeds) asked.isFresh = false;
  }
  if (!toAskFor.empty()) {
    listener_.group().EnqueueSubscriptionWorkItem(SUBSCRIBE_TOPICS, streamName,
                                                  std::move(toAskFor));
  }
  // A member's arrivals are told from ApplyUpdates or a poll instead.
  if (!IsGroupMember()) TellArrivals(patience);
}

// ---- From a group's server

bool Subscriptions::ApplyUpdates(const StreamRef& stream, std::span<TopicUpdate> updates) {
  std::lock_guard lock(subscriptionMtx_);
  // Tells earlier arrivals before anything is revoked, so the user does not lose a partition that
  // was not announced yet.
  TellArrivals(Deadline());
  bool hasRevoked = false;
  for (TopicUpdate& update : updates) {
    ListenerTopicEntry& topic = *update.topic;
    const TopicSubscription& said = update.said;
    if (topic.isDropped || listener_.closing()) continue;
    Assignment to;
    if (said.error() == 0) {
      // With 9 in force, a late message with 7 for the same topic is ignored and 9 is reported as
      // in force. Numbers of different topics are not compared.
      const bool isOld =
          IsSameTopic(topic, stream, said.topicuniq()) && said.assignseqnum() < topic.updateSeqNum;
      update.inForce = topic.updateSeqNum;
      if (isOld) continue;
      to = {stream, said.topicuniq(), said.assignseqnum()};
      for (const int id : said.feedids()) {
        if (id >= 0 && id <= kSkarelMaxTopicPartitions) to.wanted.insert(id);
      }
      to.tag = said.has_tag() ? &said.tag() : nullptr;
      to.isNewTopic = said.newtopic();
    }
    // After an error `to` is still empty, so the topic's partitions are all revoked.
    hasRevoked |= Reassign(topic, to, Cause::kServer);
    update.inForce = topic.updateSeqNum;
  }
  if (arrivals_.empty()) return hasRevoked;
  const Deadline dueBy = std::chrono::steady_clock::now() + kLongestSilence;
  if (listener_.asyncSubscriptionCallbackEnabled()) {
    // Waits for the starts in this thread, up to the deadline, with the subscription lock held.
    TellArrivals(dueBy);
  } else {
    arrivalsDueBy_ = dueBy;  // for the next poll that finds them ready
  }
  return hasRevoked;
}

}  // namespace kivo::fs
