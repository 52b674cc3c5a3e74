// A consumer's life, and the way from its calls to its parts. A call that may wait holds a
// reference to the consumer, for another thread may close it meanwhile.

#include "fs/client/skarel/cc/listener/listenerimpl.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/commit.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/client/skarel/cc/listener/topic_refresher.h"
#include "fs/client/skarel/cc/topic_rows.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Traces the refusal and returns its code, so that a caller can do both in one return statement.
int Refuse(const char* what) {
  KTRACE(StreamsListener, Err, "%s failed as ListenerImpl is marked for close", what);
  return EINVAL;
}

}  // namespace

// ---- Life

ListenerImpl::ListenerImpl(const SkarelConfig* config, SavedIdentity user,
                           std::shared_ptr<ListenerCommitCallback> autoCommitCb)
    : SkarelClient(config, SKAREL_CONSUMER_MAGIC, std::move(user)),
      partitions_(std::make_unique<Partitions>(*this)),
      committer_(std::make_unique<Committer>(*this, std::move(autoCommitCb))),
      subscriptions_(std::make_unique<Subscriptions>(*this)),
      group_(std::make_unique<GroupMember>(*this)),
      topicRefresher_(std::make_unique<TopicRefresher>(*this)) {}

ListenerImpl::~ListenerImpl() {
  KTRACE(StreamsListener, Info, "Closed ListenerImpl %zu", reinterpret_cast<uintptr_t>(this));
}

// The last holder may be one of the consumer's own threads, or a queue that must not wait for them.
void ListenerImpl::DeleteOnOwnThread(ListenerImpl* listener) {
  const auto end = [listener] { delete listener; };
  // If no thread can be started, the queue deletes the consumer instead, so it is not leaked.
  if (StartThread("ListenerClose", end) != 0) g_WriteQueue.ScheduleAsyncRequest(end);
}

std::shared_ptr<ListenerImpl> ListenerImpl::GetListener(
    const SkarelConfig* config, SavedIdentity user,
    std::shared_ptr<ListenerCommitCallback> autoCommitCb) {
  // The pointer must exist before Open, because StartLoop calls weak_from_this. It is built from a
  // plain new so that it can carry its own deleter.
  std::shared_ptr<ListenerImpl> listener(
      new ListenerImpl(config, std::move(user), std::move(autoCommitCb)), &DeleteOnOwnThread);
  // self_ is not set yet, so after a failure this reference goes with the return, and the deleter
  // ends what Open had started.
  if (listener->Open() != 0) return nullptr;
  // The consumer holds itself until Close, even if the caller drops its pointer earlier.
  return listener->self_ = listener;
}

// Starts the client first, then settles the client ID, then starts the background loops and last
// the heartbeats. The first of these starts that fails skips those after it, and its error is
// returned.
int ListenerImpl::Open() {
  if (int err = OpenClient()) return err;
  KivClient& cluster = *GetDefaultKivClient();
  asyncSubscriptionCallbackEnabled_ = cluster.asyncSubscriptionCallbackEnabled_;
  // Without a configured client ID the name of the user stands in. Failing to find it is only
  // traced: the consumer still starts, with the ID left empty.
  if (config_.clientId().empty()) {
    // Declared outside the calls so that the identity lasts until the credentials have been read.
    std::optional<ScopedIdentity> identity;
    CredentialsMsg creds;
    int err = ActAsUser(cluster, &identity);
    if (err == 0) err = cluster.AddCredentials(&creds);
    if (err == 0) config_.SetClientId(apiCommonGetUserName(creds.uid()));
    if (err != 0) KTRACE(StreamsListener, Err, "get creds failed, err:%d", err);
  }

  // Hands the error through, so that each start can be traced and assigned in one expression.
  const auto check = [](const char* what, int err) {
    if (err != 0) KTRACE(StreamsListener, Err, "Could not start %s, err:%d", what, err);
    return err;
  };
  int err = check("metadata refresher thread",
                  StartLoop(&refreshMeta_, "MetaRefresher", config_.maxMetadataAgeMillis(), false,
                            [this] { RefreshTopicSubscriptions(); }));
  if (err == 0) {
    err = check("unknownTopicRefresher", StartLoop(&unknownTopicRefresher_, "UnknownTopics",
                                                   config_.unknownTopicsScanInterval(), false,
                                                   [this] { ScanUnknownTopics(); }));
  }
  if (err == 0 && config_.autoCommitEnabled()) {
    err = check("auto committer thread",
                StartLoop(&autoCommitter_, "AutoCommitter", config_.autoCommitIntervalMS(), false,
                          [this] { committer_->AutoCommit(); }));
  }
  // Only a consumer with a group sends heartbeats, and only once its loops run.
  return err == 0 && IsPartOfListenerGrp() ? group_->StartHeartbeats() : err;
}

int ListenerImpl::StartLoop(PeriodicThread* thread, const char* name, int64_t periodMs,
                            bool stepsAtOnce, std::function<void()> step) {
  // The thread gets just a weak pointer, for a strong one would keep the consumer alive as long as
  // the loop runs. A period of zero or less becomes one millisecond.
  return thread->Start(
      name, BoundedMillis(std::max<int64_t>(periodMs, 1)),
      [weak = weak_from_this(), skips = !stepsAtOnce, step = std::move(step)]() mutable {
        // The first call does nothing unless stepsAtOnce is set. The exchange clears the flag, so
        // calls from the second on go through.
        if (std::exchange(skips, false)) return;
        // The lock holds the consumer for the whole step, so it cannot be deleted under it.
        if (const auto held = weak.lock(); held && !held->closed()) step();
      });
}

// Shuts the parts down in an order that lets commits out first: they are finished before the
// subscriptions close, and the group is left only after the commits made on revocation were waited
// for. One deadline is shared by the steps, so a slow one leaves less time for the rest.
void ListenerImpl::Close(int64_t timeoutMs) {
  // The fork test comes first, so a child returns without touching closing_. Of several callers
  // only the first gets past the exchange.
  if (IsForkedChild() || closing_.exchange(true)) return;
  // Ends the consumer's hold on itself, but keeps it alive until this function returns. If nobody
  // else has a reference then, the deleter runs.
  const std::shared_ptr<ListenerImpl> held = std::move(self_);
  WakeSleepers();  // the look-ups that end with `closing`
  const Deadline deadline =
      std::chrono::steady_clock::now() + BoundedMillis(std::max<int64_t>(timeoutMs, 0));
  partitions_->RestartAll();
  committer_->Finish(deadline);
  subscriptions_->Close(deadline);
  committer_->WaitForCallbacks(deadline);  // there may be commits from when partitions were revoked
  // A member that just falls silent is expelled as well, so a silent server is not worth a long
  // wait.
  constexpr std::chrono::seconds kLongestFarewell(3);
  // With 30 seconds left the member gets 3, with one second left it gets that one.
  group_->Leave(std::min(deadline, std::chrono::steady_clock::now() + kLongestFarewell));
  topicRefresher_->Close(deadline);
  committer_->WaitForCallbacks(deadline);
  // closing_ is set at the start and closed_ only here, so the steps above run while the consumer
  // is closing but not yet closed.
  closed_ = true;
  partitions_->RemoveAll();
  // A silent server may keep the consumer for long, but not its threads.
  for (PeriodicThread* thread : {&autoCommitter_, &refreshMeta_, &unknownTopicRefresher_}) {
    thread->LetGo();
  }
  group_->EndHeartbeats();
  InvalidateMagic();
}

// ---- What to read

int ListenerImpl::SubscribeTopics(std::span<const StringRef> topics,
                                  std::shared_ptr<ListenerRebalanceCallback> callback) {
  // The temporary reference lasts until the end of the statement, so it covers the whole call. The
  // other forwarding calls below rely on the same rule.
  return shared_from_this()->subscriptions_->SubscribeTopics(topics, std::move(callback));
}

int ListenerImpl::SubscribeRegex(const char* regex, const char* blacklist,
                                 std::shared_ptr<ListenerRebalanceCallback> callback) {
  return shared_from_this()->subscriptions_->SubscribeRegex(regex, blacklist, std::move(callback));
}

int ListenerImpl::SubscribeFeeds(FeedList feeds, AssignMode mode) {
  return shared_from_this()->subscriptions_->SubscribeFeeds(feeds, mode);
}

int ListenerImpl::Unsubscribe() { return shared_from_this()->subscriptions_->Unsubscribe(); }

int ListenerImpl::UnsubscribeFeeds(FeedList feeds) {
  return shared_from_this()->subscriptions_->UnsubscribeFeeds(feeds);
}

int ListenerImpl::GetSubscriptionList(std::vector<std::string>* topics) const {
  // Cleared before the test, so a refused call leaves an empty list and not an old one.
  topics->clear();
  return closed() ? Refuse("GetSubscriptionList") : subscriptions_->GetSubscriptionList(topics);
}

bool ListenerImpl::HasOnlyTopicSubscriptions() const {
  return subscriptions_->HasOnlyTopicSubscriptions();
}

int ListenerImpl::GetAssignmentList(std::vector<FeedName>* feeds) const {
  feeds->clear();
  if (closed()) return Refuse("GetAssignmentList");
  // The main lock guards both the set of partitions and isListed. The names are shared pointers,
  // so they stay valid after it is released.
  std::lock_guard lock(partitions_->mutex());
  partitions_->ForEach([&](const FeedBuffer& feed) {
    // Leaves out partitions that the user has not been told of yet.
    if (feed.isListed) feeds->push_back(feed.name);
  });
  return 0;
}

void ListenerImpl::RefreshTopicSubscriptions() {
  shared_from_this()->subscriptions_->RefreshTopicSubscriptions();
}

void ListenerImpl::ScanUnknownTopics() { shared_from_this()->subscriptions_->ScanUnknownTopics(); }

// ---- Reading

int ListenerImpl::Poll(ListenerResultSet* resultSet, uint64_t timeoutMs) {
  // Tested before anything that could wait.
  if (IsForkedChild()) return ENOTCONN;
  // A poll from inside a rebalance callback could end up waiting for that same callback, so it is
  // refused.
  if (subscriptions_->IsInCallback()) return EDEADLK;
  return shared_from_this()->partitions_->Poll(resultSet, timeoutMs);
}

void ListenerImpl::Wakeup() {
  // Tests closing_, not closed(), so it is refused as soon as Close begins. The cast drops the
  // code, as there is no result to return.
  if (closing_) return (void)Refuse("Wakeup");
  shared_from_this()->partitions_->Wakeup();
}

void ListenerImpl::TakeBack(ListenerResultSet& resultSet) {
  shared_from_this()->partitions_->TakeBack(resultSet);
}

int ListenerImpl::Pause(FeedList feeds) {
  shared_from_this()->partitions_->SetPaused(feeds, true);
  return 0;
}

int ListenerImpl::Resume(FeedList feeds) {
  shared_from_this()->partitions_->SetPaused(feeds, false);
  return 0;
}

int ListenerImpl::Paused(std::vector<FeedName>* feeds) const {
  if (closed()) return Refuse("Paused");
  std::lock_guard lock(partitions_->mutex());
  partitions_->ForEach([&](const FeedBuffer& feed) {
    // Looks at the user's pause alone: a partition held back for a callback or about to leave is
    // not reported for that.
    if (feed.paused) feeds->push_back(feed.name);
  });
  return 0;
}

// ---- Positions and commits

int ListenerImpl::Seek(FeedList feeds, std::span<int64_t> offsets) {
  return shared_from_this()->partitions_->Seek(feeds, offsets);
}

int ListenerImpl::QueryPosition(const SkarelTopicFeed& feed, int64_t* offset) {
  return shared_from_this()->partitions_->QueryPosition(feed, offset);
}

int ListenerImpl::QueryCommitted(const SkarelTopicFeed& feed, int64_t* offset,
                                 std::string* metadata) {
  return shared_from_this()->partitions_->QueryCommitted(feed, offset, metadata);
}

int ListenerImpl::FindLastSeqNum(const SkarelTopicFeed& feed, int topicUniq, int64_t* lastSeq) {
  // The stream is used with this consumer as its client, so the reference has to last until Done.
  const auto held = shared_from_this();
  *lastSeq = 0;
  StreamUse stream;
  if (int err = stream.Open(*this, feed.streamName())) return err;
  // Tested after the opening, so a stream that cannot be opened reports its own error and not
  // ENOENT. In both cases *lastSeq is 0.
  if (topicUniq == 0) return ENOENT;
  return stream.Done(
      FindLastSeq(stream->inode(), feed.topicName(), feed.topicFeedID(), topicUniq, lastSeq));
}

std::optional<int64_t> ListenerImpl::LastSeqNumIfConsumed(const SkarelTopicFeed& feed) {
  // The reference keeps the buffer valid even if the partition is removed meanwhile, and topicUniq
  // is constant, so it is read without the main lock.
  const FeedRef consumed = partitions_->Hold(feed);
  int64_t lastSeq;
  // A partition that is not consumed and a look-up that failed give the same empty result. lastSeq
  // is read only after success.
  if (!consumed || FindLastSeqNum(feed, consumed->topicUniq, &lastSeq) != 0) return std::nullopt;
  return lastSeq;
}

int ListenerImpl::CommitFeeds(FeedList feeds, std::span<const int64_t> offsets,
                              std::span<const StringRef> metadatas, bool sync,
                              std::shared_ptr<ListenerCommitCallback> callback) {
  return shared_from_this()->committer_->CommitFeeds(feeds, offsets, metadatas, sync,
                                                     std::move(callback));
}

int ListenerImpl::CommitAll(bool sync, std::shared_ptr<ListenerCommitCallback> callback) {
  return shared_from_this()->committer_->CommitAll(sync, std::move(callback));
}

// ---- The rest

JoinGroupResponse ListenerImpl::Join(const JoinGroupDesc& desc,
                                     std::shared_ptr<JoinCallback> callback) {
  // The group member belongs to the consumer, so holding the consumer also keeps the member alive
  // while the join is under way.
  return shared_from_this()->group_->Join(desc, std::move(callback));
}

int ListenerImpl::TopicRefresherRegex(const char* regex, const char* blacklist,
                                      std::shared_ptr<TopicRefresherRegexCallback> callback) {
  return shared_from_this()->topicRefresher_->SetRegex(regex, blacklist, std::move(callback));
}

int ListenerImpl::TopicRefresherList(std::span<const StringRef> topics,
                                     std::shared_ptr<TopicRefresherListCallback> callback) {
  return shared_from_this()->topicRefresher_->SetList(topics, std::move(callback));
}

}  // namespace kivo::fs
