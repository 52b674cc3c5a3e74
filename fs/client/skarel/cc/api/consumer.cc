// The C interface: the consumer.
#include "fs/client/skarel/cc/api/checks.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/common/thread.h"

using namespace kivo::fs;               // NOLINT: the entry points are outside
using namespace kivo::fs::streams_api;  // NOLINT

namespace {

// Assign and unassign report a bad id with the first text. Pause, resume, the commits and the seek
// of one partition use the second, and the other calls here pass kBadPartitionId.
constexpr char kBadAssignedId[] = "Invalid topic partition id";
constexpr char kNegativeId[] = "Partition id is negative";

// Callbacks get arrays of their own, which C lets them write to.
class ListenerRebalanceCallbackC final : public ListenerRebalanceCallback {
 public:
  ListenerRebalanceCallbackC(streams_rebalance_cb assign, streams_rebalance_cb revoke, void* ctx)
      : assign_(assign), revoke_(revoke), ctx_(ctx) {}

  void DoPartitionAssignCallback(FeedList feeds) override { Tell(assign_, feeds); }
  void DoPartitionRevokeCallback(FeedList feeds) override { Tell(revoke_, feeds); }

 private:
  // Builds a fresh array of handles for each call, in the order of feeds: three feeds give three
  // handles and a count of 3. The array ends when this returns, so a callback that wants the list
  // later has to copy it. The handles point at feeds this object does not own.
  void Tell(streams_rebalance_cb callback, FeedList feeds) const {
    std::vector<streams_topic_partition_t> tps;
    for (const SkarelTopicFeed* feed : feeds) tps.push_back(HandleOf(feed));
    CallBack(callback, tps.data(), tps.size(), ctx_);
  }

  // Fixed at construction, so a callback is always paired with the context it was registered with.
  const streams_rebalance_cb assign_;
  const streams_rebalance_cb revoke_;
  void* const ctx_;
};

// For commits whose partitions the consumer chooses.
class ListenerCommitCallbackC final : public ListenerCommitCallback {
 public:
  // A null callback gives a null pointer, not an object that would call null. Callers pass the
  // result on as it is, so to GetListener and CommitAll a null pointer means that nobody wants to
  // hear of the commit.
  static std::shared_ptr<ListenerCommitCallbackC> Of(streams_commit_cb callback, void* ctx) {
    return callback ? std::make_shared<ListenerCommitCallbackC>(callback, ctx) : nullptr;
  }
  // Public because std::make_shared has to reach it. Go through Of instead, which is where a null
  // callback is sorted out.
  ListenerCommitCallbackC(streams_commit_cb callback, void* ctx) : callback_(callback), ctx_(ctx) {}

  // Splits the entries into two parallel arrays, as the C callback wants them. Two entries with
  // offsets 5 and 9 give two handles, the offsets {5, 9} and a count of 2. Both arrays end with
  // the call, and the handles are borrowed from the entries.
  void OnCommitCompletion(std::span<const CommitEntry> entries, int32_t error) override {
    std::vector<streams_topic_partition_t> tps;
    std::vector<int64_t> offsets;
    for (const CommitEntry& entry : entries) {
      tps.push_back(HandleOf(entry.feed.get()));
      offsets.push_back(entry.offset);
    }
    CallBack(callback_, tps.data(), offsets.data(), tps.size(), error, ctx_);
  }

 private:
  const streams_commit_cb callback_;
  void* const ctx_;
};

// For a commit that takes over the caller's arrays and handles, and shows them to its callback.
class TakenCommit final : public ListenerCommitCallback {
 public:
  // Sizes taken_ with null pointers up front. The count must match the length of the list later
  // given to Take, which writes by index and does not grow the vector.
  TakenCommit(streams_commit_cb callback, void* ctx, size_t count)
      : callback_(callback), ctx_(ctx), taken_(count) {}

  // Moves ownership from the caller to this object. A slot stays null if its feed could not be
  // taken: with A owned by the caller and B lent by the consumer, the list {A, A, B} gives {A,
  // null, null}, so A has one owner and is deleted once. The const_casts are there because the C
  // signature promises const arrays, although they change hands here.
  void Take(FeedList feeds, const streams_topic_partition_t* tps, const int64_t* cursors) {
    for (size_t i = 0; i < feeds.size(); ++i) taken_[i].reset(OwnedFeed::Take(feeds[i]));
    tps_.reset(const_cast<streams_topic_partition_t*>(tps));
    cursors_.reset(const_cast<int64_t*>(cursors));
  }

  // Undoes Take when the commit was refused. It has to run before the last reference to this
  // object goes, as the destructor would otherwise delete the feeds and free the arrays that the
  // caller still holds. Hence release and not reset. Null slots were not taken, so there is
  // nothing to return for them.
  void GiveBack() {
    for (auto& feed : taken_) {
      if (feed) feed.release()->GiveBack();
    }
    (void)tps_.release();
    (void)cursors_.release();
  }

  // Relies on entries having the order and length of the committed list, since slot i is matched
  // with entry i. The callback sees the caller's own array of handles, with the slots that were
  // not taken refreshed from the entries, and the caller's own cursors rather than the offsets in
  // the entries. Everything stays owned by this object after the callback returns, and goes when
  // the object does.
  void OnCommitCompletion(std::span<const CommitEntry> entries, int32_t error) override {
    for (size_t i = 0; i < taken_.size(); ++i) {
      if (!taken_[i]) tps_[i] = HandleOf(entries[i].feed.get());  // a lent one may be gone by now
    }
    CallBack(callback_, tps_.get(), cursors_.get(), taken_.size(), error, ctx_);
  }

 private:
  const streams_commit_cb callback_;
  void* const ctx_;
  std::vector<std::unique_ptr<const OwnedFeed>> taken_;  // null where lent, or listed before
  // Both are null until Take, and are let go with this object unless GiveBack has released them
  // first.
  Malloced<streams_topic_partition_t> tps_;
  Malloced<int64_t> cursors_;
};

// The common way from a C handle to the listener. Callers use the result only inside check.Run,
// and do not test it for null there: they count on a failed check keeping the work from running.
// Many also test the handle before their other arguments, so that a null consumer is noticed ahead
// of, say, a null array.
ListenerImpl* Consumer(Checks& check, streams_consumer_t consumer) {
  check.Given(consumer, kNoConsumer);
  check.HasThreads();
  return check.As<ListenerImpl>(consumer, SKAREL_CONSUMER_MAGIC, kBadConsumer);
}

// The whole of a call that takes a list of partitions.
template <class Work>
int32_t WithPartitions(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                       uint32_t count, const char* negativeId, Work work) {
  // The checks go from cheap to deep: the bare pointers first, then the consumer, then each
  // partition, and only then the work. A new call on a list of partitions should keep that order
  // by coming through here.
  Checks check;
  check.Given(consumer, kNoConsumer);
  // A null array is accepted for an empty list: (null, 0) passes and (null, 3) fails.
  check.That(tps || count == 0, kNoPartitionArray);
  ListenerImpl* listener = Consumer(check, consumer);
  const auto feeds = check.Partitions(tps, count, negativeId);
  // std::invoke lets work be either a lambda or a pointer to a member of ListenerImpl. That is why
  // unassign, pause and resume can name the method itself.
  return check.Run([&] { return std::invoke(work, *listener, feeds); });
}

// Serves both assign calls, which differ only in the mode they hand to SubscribeFeeds.
int32_t Assign(streams_consumer_t consumer, const streams_topic_partition_t* tps, uint32_t count,
               ListenerImpl::AssignMode mode) {
  return WithPartitions(
      consumer, tps, count, kBadAssignedId,
      [&](ListenerImpl& listener, FeedList feeds) { return listener.SubscribeFeeds(feeds, mode); });
}

int32_t SeekAll(streams_consumer_t consumer, const streams_topic_partition_t* tps, uint32_t count,
                int64_t offset) {
  return WithPartitions(consumer, tps, count, kBadPartitionId,
                        [&](ListenerImpl& listener, FeedList feeds) {
                          // Seek wants one offset beside each feed, so the single position is
                          // repeated: three partitions give three copies of it. The position is
                          // one of the listener's constants, kBeginning or kEnd, not a number from
                          // the caller.
                          std::vector<int64_t> offsets(count, offset);
                          return listener.Seek(feeds, offsets);
                        });
}

// The same for one that asks for an offset of one partition.
template <class Query>
int32_t Ask(streams_consumer_t consumer, streams_topic_partition_t tp, const int64_t* offset,
            Query query) {
  // Here offset is only tested for null. The query writes the answer through the same pointer,
  // which it has captured itself, so the caller of Ask must pass the pointer its lambda uses.
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.Given(tp, "topic partition is NULL");
  check.Given(offset, "offset is NULL");
  ListenerImpl* listener = Consumer(check, consumer);
  const SkarelTopicFeed* feed = check.Partition(tp, kBadPartitionId);
  return check.Run([&] { return query(*listener, *feed); });
}

// The checks that the sync and the async commit share, done in the constructor. It cannot report
// failure by itself: the outcome stays in the Checks it was given, so the members may be used only
// in a Run of that same object.
struct Commit {
  Commit(Checks& check, streams_consumer_t consumer, const streams_topic_partition_t* tps,
         const int64_t* cursors, uint32_t count) {
    check.Given(consumer, kNoConsumer);
    check.That(tps || count == 0, kNoPartitionArray);
    check.That(cursors || count == 0, "cursor array is NULL");
    listener = Consumer(check, consumer);
    // The cursors go along with the partitions, so that both lists are examined in one pass over
    // the same indexes.
    feeds = check.Partitions(tps, count, kNegativeId, cursors);
  }

  // feeds[i] belongs to cursors[i] of the call. The pointers come from the caller's handles and
  // are not owned here.
  ListenerImpl* listener;
  std::vector<const SkarelTopicFeed*> feeds;
};

// An array of what make(item) owns. All of it changes hands, or nothing.
template <class Element, class Items, class Make>
Element* HandOver(const Items& items, Make make) {
  // Works in two stages. First each element is made and held by an owner of its own, so that if a
  // later one fails, those already made are freed with the vector. The items[0] inside decltype is
  // never evaluated, so an empty list is fine.
  std::vector<decltype(make(items[0]))> made;
  for (const auto& item : items) made.push_back(make(item));
  // The last step that can fail. From here on there are only releases, which do not throw, so the
  // caller gets a complete array or none.
  Malloced<Element> array = Allocate<Element>(made.size());
  for (size_t i = 0; i < made.size(); ++i) array[i] = made[i].release();
  return array.release();
}

}  // namespace

// ---- Life

KIVO_EXPORT int32_t streams_consumer_create_v10(streams_config_t config,
                                                streams_commit_cb commit_cb, void* cb_ctx,
                                                streams_consumer_t* consumer) {
  Checks check;
  check.Given(consumer, "consumer is NULL");
  // A null config is allowed and reaches GetListener as null settings. Only a handle that was
  // really given is checked for being a config.
  const SkarelConfig* settings =
      config ? check.As<SkarelConfig>(config, SKAREL_CONFIG_MAGIC, "Invalid streams_config_t")
             : nullptr;
  // It has a name so that it lasts until the function returns, covering the whole creation. An
  // unnamed temporary would end at its own semicolon.
  const NotCancelled untilMade;
  // The output is cleared before anything can fail, so an unsuccessful creation leaves the caller
  // with a null handle and not with an old value. If GetListener yields nothing, the result is
  // EINVAL.
  return check.Run([&] {
    *consumer = nullptr;
    // The handle is the bare pointer inside made and holds no reference of its own.
    const auto made =
        ListenerImpl::GetListener(settings, {}, ListenerCommitCallbackC::Of(commit_cb, cb_ctx));
    *consumer = HandleOf(made.get());
    return made ? 0 : EINVAL;
  });
}

KIVO_EXPORT int32_t streams_consumer_create(streams_config_t config, streams_consumer_t* consumer) {
  // The null callback becomes a null listener callback in ListenerCommitCallbackC::Of.
  return streams_consumer_create_v10(config, nullptr, nullptr, consumer);
}

KIVO_EXPORT int32_t streams_consumer_destroy(streams_consumer_t consumer) {
  // Casts the handle directly and does not go through Consumer, whose HasThreads test is meant for
  // calls that need the client's threads.
  Checks check;
  check.Given(consumer, "consumer is NULL");
  // A forked child may call this too, as destructors do: there is nothing to end.
  auto* listener = check.As<ListenerImpl>(consumer, SKAREL_CONSUMER_MAGIC, kBadConsumer);
  return check.Run([&] { listener->Close(INT64_MAX); });
}

// ---- What to read

KIVO_EXPORT int32_t streams_consumer_assign_partitions(streams_consumer_t consumer,
                                                       const streams_topic_partition_t* tps,
                                                       uint32_t tps_size) {
  return Assign(consumer, tps, tps_size, ListenerImpl::REPLACE);
}

KIVO_EXPORT int32_t streams_consumer_assign_more_partitions(streams_consumer_t consumer,
                                                            const streams_topic_partition_t* tps,
                                                            uint32_t tps_size) {
  return Assign(consumer, tps, tps_size, ListenerImpl::INCREMENTAL);
}

KIVO_EXPORT int32_t streams_consumer_unassign_partitions(streams_consumer_t consumer,
                                                         const streams_topic_partition_t* tps,
                                                         uint32_t tps_size) {
  // Uses the same text for a bad id as the assign calls, so both sides of an assignment report
  // alike.
  return WithPartitions(consumer, tps, tps_size, kBadAssignedId, &ListenerImpl::UnsubscribeFeeds);
}

KIVO_EXPORT int32_t streams_consumer_subscribe_topics(streams_consumer_t consumer,
                                                      const char** topics, uint32_t topics_size,
                                                      streams_rebalance_cb assign_cb,
                                                      streams_rebalance_cb revoke_cb,
                                                      void* cb_ctx) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.That(topics || topics_size == 0, "topic array is NULL");
  ListenerImpl* listener = Consumer(check, consumer);
  // Testing check.ok() in the loop condition matters: with a null array and a size of 3 the check
  // above has failed, so topics[0] is never read. It also ends the loop at the first null name.
  for (uint32_t i = 0; i < topics_size && check.ok(); ++i) {
    check.Given(topics[i], "topic name is NULL");
  }
  return check.Run([&] {
    const std::vector<StringRef> names(topics, topics + topics_size);
    // The callbacks are wrapped in a shared object because rebalances come after this call has
    // returned, when its arguments are gone.
    return listener->SubscribeTopics(
        names, std::make_shared<ListenerRebalanceCallbackC>(assign_cb, revoke_cb, cb_ctx));
  });
}

KIVO_EXPORT int32_t streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                                     const char* topic_blacklist,
                                                     streams_rebalance_cb assign_cb,
                                                     streams_rebalance_cb revoke_cb, void* cb_ctx) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  // Only the regex is required. The blacklist is passed on as it came, null included.
  check.Given(regex, "topic regex is NULL");
  ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] {
    return listener->SubscribeRegex(
        regex, topic_blacklist,
        std::make_shared<ListenerRebalanceCallbackC>(assign_cb, revoke_cb, cb_ctx));
  });
}

KIVO_EXPORT int32_t streams_consumer_unsubscribe(streams_consumer_t consumer) {
  Checks check;
  ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] { return listener->Unsubscribe(); });
}

KIVO_EXPORT int32_t streams_consumer_pause(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tps,
                                           uint32_t tps_size) {
  return WithPartitions(consumer, tps, tps_size, kNegativeId, &ListenerImpl::Pause);
}

KIVO_EXPORT int32_t streams_consumer_resume(streams_consumer_t consumer,
                                            const streams_topic_partition_t* tps,
                                            uint32_t tps_size) {
  return WithPartitions(consumer, tps, tps_size, kNegativeId, &ListenerImpl::Resume);
}

KIVO_EXPORT int32_t streams_consumer_wakeup(streams_consumer_t consumer) {
  Checks check;
  ListenerImpl* listener = Consumer(check, consumer);
  // The work returns no value, so no result of Wakeup itself reaches the caller.
  return check.Run([&] { listener->Wakeup(); });
}

// ---- Questions

KIVO_EXPORT int32_t streams_consumer_get_assignment(streams_consumer_t consumer,
                                                    streams_topic_partition_t** tps,
                                                    uint32_t* tps_size) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.That(tps && tps_size, "NULL input variable");
  const ListenerImpl* listener = Consumer(check, consumer);
  // Both outputs are emptied first and the size is set last. If the query or the copying fails,
  // the caller finds a null array and a size of 0, never a size without an array.
  return check.Run([&] {
    *tps = nullptr;
    *tps_size = 0;
    std::vector<FeedName> feeds;
    if (int err = listener->GetAssignmentList(&feeds)) return err;
    *tps = HandOver<streams_topic_partition_t>(feeds, [](const FeedName& feed) {
      // Each handle is a new OwnedFeed, so the caller has to destroy it, and it does not depend on
      // the consumer's own feeds. The owner is typed as SkarelMagic because a handle must carry
      // the address of that base: the entry points turn it back through the same type.
      return std::unique_ptr<SkarelMagic>(std::make_unique<OwnedFeed>(*feed));
    });
    *tps_size = feeds.size();
    return 0;
  });
}

KIVO_EXPORT int32_t streams_consumer_get_subscription(streams_consumer_t consumer,
                                                      char*** topic_names, uint32_t* topic_size) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.That(topic_names && topic_size, "NULL input variable");
  const ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] {
    *topic_names = nullptr;
    *topic_size = 0;
    // A consumer that has anything other than plain topic subscriptions is no error here: the call
    // returns 0 with a null list and a size of 0.
    if (!listener->HasOnlyTopicSubscriptions()) return 0;
    std::vector<std::string> topics;
    if (int err = listener->GetSubscriptionList(&topics)) return err;
    *topic_names = HandOver<char*>(topics, CopyOf);
    *topic_size = topics.size();
    return 0;
  });
}

KIVO_EXPORT int32_t streams_consumer_list_topics(streams_consumer_t consumer,
                                                 const char* stream_name, char*** topic_names,
                                                 int32_t** num_partitions, uint32_t* num_topics) {
  Checks check;
  check.Given(topic_names, "topic_names is NULL");
  check.Given(num_partitions, "num_partitions is NULL");
  check.Given(num_topics, "num_topics is NULL");
  // Clears the count early, so a handle that turns out not to be a consumer still leaves 0 there.
  // With a null consumer the count is left as it was.
  if (check.Given(consumer, kNoConsumer)) *num_topics = 0;
  const ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] {
    *topic_names = nullptr;
    *num_partitions = nullptr;
    std::vector<ListenerImpl::TopicInfo> topics;
    if (int err = listener->GetTopicsFromStream(stream_name, &topics)) return err;
    // The counts stay with their owner until the names are complete. If copying a name fails, they
    // are freed on the way out, and the caller has received neither array.
    Malloced<int32_t> counts = Allocate<int32_t>(topics.size());
    // The two arrays are parallel: counts[i] is the number of partitions of the topic whose name
    // is at i.
    for (size_t i = 0; i < topics.size(); ++i) counts[i] = topics[i].numPartitions;
    *topic_names =
        HandOver<char*>(topics, [](const auto& topic) { return CopyOf(topic.fullName); });
    *num_partitions = counts.release();
    *num_topics = topics.size();
    return 0;
  });
}

KIVO_EXPORT int32_t streams_consumer_get_num_partitions(streams_consumer_t consumer,
                                                        const char* topic_name,
                                                        uint32_t* num_partitions) {
  Checks check;
  check.Given(topic_name, "topic name is NULL");
  check.Given(num_partitions, "num_partitions is NULL");
  if (check.Given(consumer, kNoConsumer)) *num_partitions = 0;
  const ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] {
    // FeedCount puts two answers in one number: zero or more is a count, below zero is an error
    // with its sign turned. A result of -22 is traced and returned as 22, and the output keeps the
    // 0 set above.
    const int count = listener->FeedCount(topic_name);
    if (count < 0) {
      KTRACE(StreamsListener, Err, "fetching topic %s metadata failed (err %d)", topic_name,
             -count);
      return -count;
    }
    *num_partitions = count;
    return 0;
  });
}

KIVO_EXPORT int32_t streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                                               bool* is_part_of_group) {
  Checks check;
  const ListenerImpl* listener = Consumer(check, consumer);
  check.Given(is_part_of_group, "is_part_of_group is NULL");
  return check.Run([&] { *is_part_of_group = listener->IsPartOfListenerGrp(); });
}

// ---- Commits

KIVO_EXPORT int32_t streams_consumer_commit_sync(streams_consumer_t consumer,
                                                 const streams_topic_partition_t* tps,
                                                 const int64_t* cursors, uint32_t tps_size) {
  Checks check;
  const Commit commit(check, consumer, tps, cursors, tps_size);
  // The call passes no callback, and the arrays and handles remain the caller's, unlike in the
  // async commit below.
  return check.Run([&] {
    return commit.listener->CommitFeeds(commit.feeds, {cursors, tps_size}, {}, /*sync=*/true);
  });
}

KIVO_EXPORT int32_t streams_consumer_commit_async(streams_consumer_t consumer,
                                                  const streams_topic_partition_t* tp,
                                                  const int64_t* cursors, uint32_t tp_size,
                                                  streams_commit_cb commit_cb, void* cb_ctx) {
  Checks check;
  const Commit commit(check, consumer, tp, cursors, tp_size);
  // Uses a Checks of its own, so the callback is tested even when the other arguments have already
  // failed. Without a callback nothing has been taken, and the caller keeps its arrays.
  if (!Checks().That(commit_cb, "consumer commit callback is NULL")) return EINVAL;
  // Declared outside the work so that it is still there afterwards, when a refused commit has to
  // be undone.
  std::shared_ptr<TakenCommit> taken;
  const int32_t err = check.Run([&] {
    taken = std::make_shared<TakenCommit>(commit_cb, cb_ctx, tp_size);
    // Must come before CommitFeeds, since the completion reads the arrays that Take stores.
    taken->Take(commit.feeds, tp, cursors);
    return commit.listener->CommitFeeds(commit.feeds, {cursors, tp_size}, {}, /*sync=*/false,
                                        taken);
  });
  // A result of 0 means the arrays and the owned handles now belong to the commit, and the caller
  // must not use or free them. On an error they go back. If the checks failed, taken is still null
  // and nothing had changed hands.
  if (err != 0 && taken) taken->GiveBack();
  return err;
}

KIVO_EXPORT int32_t streams_consumer_commit_all_sync(streams_consumer_t consumer) {
  Checks check;
  ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] { return listener->CommitAll(/*sync=*/true); });
}

KIVO_EXPORT int32_t streams_consumer_commit_all_async(streams_consumer_t consumer,
                                                      streams_commit_cb commit_cb, void* cb_ctx) {
  Checks check;
  ListenerImpl* listener = Consumer(check, consumer);
  return check.Run([&] {
    // A null callback is accepted here, in contrast to streams_consumer_commit_async: Of turns it
    // into no callback at all.
    return listener->CommitAll(/*sync=*/false, ListenerCommitCallbackC::Of(commit_cb, cb_ctx));
  });
}

// ---- Positions

KIVO_EXPORT int32_t streams_consumer_committed(streams_consumer_t consumer,
                                               streams_topic_partition_t tp, int64_t* offset) {
  return Ask(consumer, tp, offset, [&](ListenerImpl& listener, const SkarelTopicFeed& feed) {
    return listener.QueryCommitted(feed, offset);
  });
}

KIVO_EXPORT int32_t streams_consumer_position(streams_consumer_t consumer,
                                              streams_topic_partition_t tp, int64_t* offset) {
  return Ask(consumer, tp, offset, [&](ListenerImpl& listener, const SkarelTopicFeed& feed) {
    return listener.QueryPosition(feed, offset);
  });
}

KIVO_EXPORT int32_t streams_consumer_seek(streams_consumer_t consumer,
                                          streams_topic_partition_t partition, int64_t offset) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  check.Given(partition, "topic partition is NULL");
  // Tested here because this offset comes from the caller; zero is allowed. The seeks to the
  // beginning and the end pass the listener's constants through SeekAll and have no such test.
  check.That(offset >= 0, "offset is negative");
  ListenerImpl* listener = Consumer(check, consumer);
  const SkarelTopicFeed* feed = check.Partition(partition, kNegativeId);
  // One partition is a list of length one. Both spans point at locals of this function, so they
  // are good only during the call.
  return check.Run([&] { return listener->Seek({&feed, 1}, {&offset, 1}); });
}

KIVO_EXPORT int32_t streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                                       const streams_topic_partition_t* tp,
                                                       uint32_t tp_size) {
  return SeekAll(consumer, tp, tp_size, ListenerImpl::kBeginning);
}

KIVO_EXPORT int32_t streams_consumer_seek_to_end(streams_consumer_t consumer,
                                                 const streams_topic_partition_t* tp,
                                                 uint32_t tp_size) {
  return SeekAll(consumer, tp, tp_size, ListenerImpl::kEnd);
}

KIVO_EXPORT int32_t streams_consumer_get_offsets_for_times(streams_consumer_t consumer,
                                                           const streams_topic_partition_t* tps,
                                                           uint32_t tps_size, int timeout_ms,
                                                           int64_t* times, int64_t* out_offsets,
                                                           int64_t* out_times, int* out_errors) {
  Checks check;
  check.Given(consumer, kNoConsumer);
  // The array is required even when the size is 0, which is stricter than WithPartitions.
  check.Given(tps, kNoPartitionArray);
  check.Given(out_offsets, "output offsets array is NULL");
  check.Given(out_errors, "output errors array is NULL");
  check.Given(times, "times array is NULL");
  ListenerImpl* listener = Consumer(check, consumer);
  const auto feeds = check.Partitions(tps, tps_size, kBadPartitionId);
  return check.Run([&] {
    // The arrays run parallel to tps. out_times is the one output not tested above, and it is
    // passed on as given, null included.
    return listener->OffsetsForTimes(feeds, timeout_ms, times, out_offsets, out_times, out_errors);
  });
}
