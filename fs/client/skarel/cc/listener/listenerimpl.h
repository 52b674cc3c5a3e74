// A consumer of streams, also called a listener. docs/consumer.md is the guide.
//
//   const auto consumer = ListenerImpl::GetListener(&config);
//   int err = consumer->SubscribeTopics(names, nullptr);
//   ListenerResultSet set(consumer->config());
//   err = consumer->Poll(&set, 1000);
//   consumer->Close(INT64_MAX);
//
// Any thread may call anything. Handles are normalised and copied, never kept. What a closed
// consumer refuses gives EINVAL. In a forked child, which lacks the consumer's threads, Close does
// nothing and a poll gives ENOTCONN.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/skarel/cc/client.h"
#include "fs/client/skarel/cc/listener/assign_info.h"
#include "fs/client/skarel/cc/listener/callbacks.h"
#include "fs/common/periodic_thread.h"

namespace kivo::fs {

class Committer;
class GroupMember;
class ListenerResultSet;
class Partitions;
class Subscriptions;
class TopicRefresher;

class ListenerImpl final : public SkarelClient, public std::enable_shared_from_this<ListenerImpl> {
 public:
  // ==== Life

  // Null on any failure. The consumer holds itself until Close, so a plain pointer will do as a
  // handle. `autoCommitCb` hears of the automatic commits and of the final one.
  static std::shared_ptr<ListenerImpl> GetListener(
      const SkarelConfig* config, SavedIdentity user = {},
      std::shared_ptr<ListenerCommitCallback> autoCommitCb = nullptr);

  // Ends every poll, makes the final commit if commits are automatic, revokes all partitions and
  // leaves the group. What the servers have not answered in time goes on in the background.
  void Close(int64_t timeoutMs);

  // Between two heartbeats of the consumers that are made from then on.
  static inline std::atomic<std::chrono::milliseconds> heartbeatPeriod{std::chrono::seconds(1)};

  // ==== What to read
  //
  // The three ways exclude each other until Unsubscribe: EINVAL. Each replaces its own kind. A
  // consumer with a group id shares topics and patterns with its group, and gets its partitions in
  // a later poll, or on the write queue if the client has asynchronous callbacks. All others have
  // theirs when the call returns. EDEADLK inside a rebalance callback.

  // Full names. Invalid ones are logged and skipped.
  [[nodiscard]] int SubscribeTopics(std::span<const StringRef> topics,
                                    std::shared_ptr<ListenerRebalanceCallback> callback);
  // "/stream:pattern" each; the second may be null. EINVAL, and no change, for a bad one.
  [[nodiscard]] int SubscribeRegex(const char* regex, const char* blacklist,
                                   std::shared_ptr<ListenerRebalanceCallback> callback);
  enum AssignMode { REPLACE, INCREMENTAL };
  [[nodiscard]] int SubscribeFeeds(FeedList feeds, AssignMode mode);
  [[nodiscard]] int Unsubscribe();
  [[nodiscard]] int UnsubscribeFeeds(FeedList feeds);

  // Full names. EINVAL unless HasOnlyTopicSubscriptions.
  [[nodiscard]] int GetSubscriptionList(std::vector<std::string>* topics) const;
  bool HasOnlyTopicSubscriptions() const;  // by names or by a pattern
  [[nodiscard]] int GetAssignmentList(std::vector<FeedName>* feeds) const;

  // What the consumer's threads do every so often: look at all subscribed topics again, and at
  // those that did not exist.
  void RefreshTopicSubscriptions();
  void ScanUnknownTopics();

  // ==== Reading

  // Fills an empty set, and waits for that until the time is over. A partition's failure is told by
  // its entry, and it is tried again. EINTR, with an empty set, after Wakeup.
  [[nodiscard]] int Poll(ListenerResultSet* resultSet, uint64_t timeoutMs);
  // Ends the poll that waits, or else the next one.
  void Wakeup();
  // Has later polls give again what this set has, for a caller that could not hand it on.
  void TakeBack(ListenerResultSet& resultSet);

  // These pass over partitions that the consumer does not have.
  [[nodiscard]] int Pause(FeedList feeds);
  [[nodiscard]] int Resume(FeedList feeds);
  [[nodiscard]] int Paused(std::vector<FeedName>* feeds) const;

  // ==== Positions. ENOENT for a partition that the consumer does not have.

  static constexpr int64_t kBeginning = -1;
  static constexpr int64_t kEnd = INT64_MAX;
  // kEnd is replaced by the offset that it stands for. A partition whose end can't be found stays
  // where it is, and the first such error is the result. It ends a pause.
  [[nodiscard]] int Seek(FeedList feeds, std::span<int64_t> offsets);
  // The offset of the next message that a poll will give. ENOENT also when there is no commit, and
  // "auto.offset.reset" is "none".
  [[nodiscard]] int QueryPosition(const SkarelTopicFeed& feed, int64_t* offset);
  // ENOMSG without a commit. With a group id it also answers for the partitions of others; EINVAL
  // for one that the topic lacks.
  [[nodiscard]] int QueryCommitted(const SkarelTopicFeed& feed, int64_t* offset,
                                   std::string* metadata = nullptr);
  // The highest offset that a partition has given out.
  [[nodiscard]] int FindLastSeqNum(const SkarelTopicFeed& feed, int topicUniq, int64_t* lastSeq);

  // ==== Commits
  //
  // They go to the stream, in the order of the calls; without a group id they stay in memory and
  // are always `sync`. Partitions that the consumer does not have are skipped. The result, which
  // the callback gets too, is the first error: ECANCELED when a later holder has committed. Without
  // `sync` the call only tells whether the commit was accepted.

  // There is metadata for each partition or none at all.
  [[nodiscard]] int CommitFeeds(FeedList feeds, std::span<const int64_t> offsets,
                                std::span<const StringRef> metadatas, bool sync,
                                std::shared_ptr<ListenerCommitCallback> callback = nullptr);
  // All positions that have changed.
  [[nodiscard]] int CommitAll(bool sync,
                              std::shared_ptr<ListenerCommitCallback> callback = nullptr);

  // ==== Groups that deal out their work themselves

  // At the default stream. The reply's `joinstatus` tells all failures.
  JoinGroupResponse Join(const JoinGroupDesc& desc, std::shared_ptr<JoinCallback> callback);

  // ==== Questions about streams, whatever is subscribed (topic_scan.cc, group_list.cc)

  // The number of a topic's partitions; -1 for a bad name, else the negated error.
  int FeedCount(StringRef topicFullName) const;

  // A stream's path, or "/stream:pattern". Null means the default stream, and a name without a
  // slash a pattern there.
  struct TopicInfo {
    std::string fullName;
    int32_t numPartitions;
  };
  [[nodiscard]] int GetTopicsFromStream(const char* streamName,
                                        std::vector<TopicInfo>* topics) const;

  // Of one group, or for null of all. When the time is over, it returns those that it has; a
  // negative one is no limit.
  [[nodiscard]] int GetConsumerGroupListFromStream(const char* streamName, const char* groupName,
                                                   int timeoutMs, uint32_t* numGroups,
                                                   std::vector<AssignInfo>* assignments) const;
  // What follows the last colon that is not the first byte; else the whole name.
  static StringRef ExtractClientIdFromListener(StringRef listener);

  // Have a thread tell which topics a pattern or a list stands for: soon, and then after each
  // change. Nothing is subscribed. A null pattern clears it. EDEADLK inside such a callback.
  [[nodiscard]] int TopicRefresherRegex(const char* regex, const char* blacklist,
                                        std::shared_ptr<TopicRefresherRegexCallback> callback);
  [[nodiscard]] int TopicRefresherList(std::span<const StringRef> topics,
                                       std::shared_ptr<TopicRefresherListCallback> callback);

  // ==== For the parts of the consumer

  bool IsPartOfListenerGrp() const { return !config().groupId().empty(); }
  bool asyncSubscriptionCallbackEnabled() const { return asyncSubscriptionCallbackEnabled_; }
  // From the start of Close on: nothing is fetched, polled or subscribed.
  const std::atomic<bool>& closing() const { return closing_; }
  // From its end on: nothing is committed, listed or called back.
  bool closed() const { return closed_; }

  Partitions& partitions() const { return *partitions_; }
  Committer& committer() const { return *committer_; }
  Subscriptions& subscriptions() const { return *subscriptions_; }
  GroupMember& group() const { return *group_; }

  // Starts a thread whose steps hold the consumer, and cease when it is closed.
  [[nodiscard]] int StartLoop(PeriodicThread* thread, const char* name, int64_t periodMs,
                              bool stepsAtOnce, std::function<void()> step);
  // Has RefreshTopicSubscriptions run soon.
  void AskForRefresh() { refreshMeta_.Wake(); }

 private:
  ListenerImpl(const SkarelConfig* config, SavedIdentity user,
               std::shared_ptr<ListenerCommitCallback> autoCommitCb);
  ~ListenerImpl() override;
  static void DeleteOnOwnThread(ListenerImpl* listener);
  [[nodiscard]] int Open();
  std::optional<int64_t> LastSeqNumIfConsumed(const SkarelTopicFeed& feed) override;

  std::shared_ptr<ListenerImpl> self_;
  bool asyncSubscriptionCallbackEnabled_ = false;
  std::atomic<bool> closing_ = false;
  std::atomic<bool> closed_ = false;

  const std::unique_ptr<Partitions> partitions_;
  const std::unique_ptr<Committer> committer_;
  const std::unique_ptr<Subscriptions> subscriptions_;
  const std::unique_ptr<GroupMember> group_;
  const std::unique_ptr<TopicRefresher> topicRefresher_;

  PeriodicThread autoCommitter_;
  PeriodicThread refreshMeta_;
  PeriodicThread unknownTopicRefresher_;
};

}  // namespace kivo::fs
