#include "fs/client/skarel/cc/listener/commit.h"

#include <ranges>
#include <unordered_map>

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/listener/cursors.h"
#include "fs/common/futex.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// ---- Choosing rows, under the lock

void Committer::AddRow(Commit* commit, FeedBuffer* feed, CommitEntry entry) {
  if (feed) {
    commit->rows.push_back({feed->shared_from_this(), commit->entries.size(), feed->lastReadOffTS,
                            feed->assignSeqNum, feed->committed});
  }
  commit->entries.push_back(std::move(entry));
}

Committer::CommitRef Committer::ChooseAll() const {
  const bool toServer = listener_.IsPartOfListenerGrp();
  auto commit = std::make_shared<Commit>();
  listener_.partitions().ForEach([&](FeedBuffer& feed) {
    const std::optional<int64_t> position = feed.position();
    if (!position || *position < 0 || (toServer ? feed.isSnapshot : !feed.lastRead)) return;
    if (position == feed.committed && feed.commitsOnTheirWay == 0) return;
    AddRow(commit.get(), &feed, {feed.name, *position});
  });
  return commit;
}

int Committer::CommitFeeds(FeedList feeds, std::span<const int64_t> offsets,
                           std::span<const StringRef> metadatas, bool sync, Callback callback) {
  if (offsets.size() != feeds.size()) return EINVAL;
  if (!metadatas.empty() && metadatas.size() != feeds.size()) return EINVAL;
  const auto commit = std::make_shared<Commit>();
  Lock lock = MainLock();
  for (size_t i = 0; i < feeds.size(); ++i) {
    FeedBuffer* feed = listener_.partitions().Find(*feeds[i]);
    CommitEntry entry;
    entry.feed = feed ? feed->name : std::make_shared<SkarelTopicFeed>(*feeds[i]);
    entry.offset = offsets[i];
    if (!metadatas.empty()) entry.metadata.emplace(metadatas[i]);
    if (feed && feed->isSnapshot && listener_.IsPartOfListenerGrp()) feed = nullptr;
    AddRow(commit.get(), feed, std::move(entry));
  }
  return Run(lock, commit, sync, std::move(callback));
}

int Committer::CommitAll(bool sync, Callback callback) {
  Lock lock = MainLock();
  return Run(lock, ChooseAll(), sync, std::move(callback));
}

void Committer::AutoCommit() {
  Lock lock = MainLock();
  if (listener_.closing()) return;
  autoCommitting_ = std::this_thread::get_id();
  // A failure is told to the callback and the log, and the next pass commits the same again.
  (void)Run(lock, ChooseAll(), /*sync=*/true, autoCommitCb_);
  lock.lock();
  autoCommitting_ = {};
  commitCV_.notify_all();
}

// ---- Their turns

// Returns without the lock.
int Committer::Run(Lock& lock, const CommitRef& commit, bool sync, Callback callback) {
  if (listener_.closed()) {
    lock.unlock();
    KTRACE(StreamsListener, Debug, "Commit failed as ListenerImpl is marked for close");
    if (callback && callback->comesAfterClose()) {
      callback->OnCommitCompletion(commit->entries, EINVAL);
    }
    return EINVAL;
  }
  commit->callback = std::move(callback);
  commit->isAsync = !sync && listener_.IsPartOfListenerGrp();
  Accept(commit);
  if (commit->isAsync) {
    ++callbacksDue_;
    ScheduleStoring();
    lock.unlock();
    return 0;
  }
  HelpUntilDone(lock, *commit);
  lock.unlock();
  Complete(*commit);
  return commit->err;
}

void Committer::Accept(const CommitRef& commit) {
  if (listener_.IsPartOfListenerGrp()) {
    for (const Row& row : commit->rows) ++row.feed->commitsOnTheirWay;
    return accepted_.push_back(commit);
  }
  for (const Row& row : commit->rows) Apply(*commit, row);
  commit->isDone = true;
}

void Committer::Apply(const Commit& commit, const Row& row) {
  const CommitEntry& entry = commit.entries[row.entry];
  row.feed->committed = entry.offset;
  row.feed->commitMetadata = entry.metadata.value_or("");
}

// Who waits stores those before him, for all threads of the write queue may be waiting too.
void Committer::HelpUntilDone(Lock& lock, const Commit& commit) {
  while (!commit.isDone) {
    if (storing_.empty()) {
      StoreAccepted(lock);
    } else {
      MayWaitHere();
      commitCV_.wait(lock);
    }
  }
}

void Committer::WaitForAccepted() {
  Lock lock = MainLock();
  const auto& last = accepted_.empty() ? storing_ : accepted_;
  if (last.empty()) return;
  const CommitRef commit = last.back();
  HelpUntilDone(lock, *commit);
}

void Committer::WaitForThoseOfReturned() {
  const auto isOfReturned = [&](const Row& row) {
    const FeedBuffer* now = listener_.partitions().Find(*row.feed->name);
    return now && now != row.feed.get() && !now->start;
  };
  Lock lock = MainLock();
  for (const auto* commits : {&accepted_, &storing_}) {
    const auto last = std::ranges::find_if(
        commits->rbegin(), commits->rend(),
        [&](const auto& one) { return std::ranges::any_of(one->rows, isOfReturned); });
    if (last == commits->rend()) continue;
    const CommitRef commit = *last;
    return HelpUntilDone(lock, *commit);
  }
}

void Committer::ScheduleStoring() {
  if (!storing_.empty() || accepted_.empty()) return;
  g_WriteQueue.ScheduleAsyncRequest([this, held = listener_.shared_from_this()] {
    Lock lock = MainLock();
    if (storing_.empty() && !accepted_.empty()) StoreAccepted(lock);
  });
}

// Ends with the lock. Nobody else touches `storing_` meanwhile.
void Committer::StoreAccepted(Lock& lock) {
  storing_.swap(accepted_);
  lock.unlock();
  std::unordered_map<const FeedBuffer*, int> results;
  std::vector<std::pair<const Commit*, const Row*>> last;
  for (const CommitRef& commit : std::views::reverse(storing_)) {
    for (const Row& row : std::views::reverse(commit->rows)) {
      if (results.try_emplace(row.feed.get()).second) last.emplace_back(commit.get(), &row);
    }
  }
  for (const auto& [commit, row] : std::views::reverse(last)) {
    const int err = results[row->feed.get()] = StoreRow(*commit, *row);
    lock.lock();
    if (err == 0) Apply(*commit, *row);
    lock.unlock();
  }
  for (const CommitRef& commit : storing_) {
    for (const Row& row : commit->rows) {
      if (commit->err == 0) commit->err = results[row.feed.get()];
    }
  }

  lock.lock();
  for (const CommitRef& commit : storing_) {
    for (const Row& row : commit->rows) --row.feed->commitsOnTheirWay;
    commit->isDone = true;
    if (commit->isAsync && !commit->callback) --callbacksDue_;
    if (!commit->isAsync || !commit->callback) continue;
    g_WriteQueue.ScheduleAsyncRequest(
        [this, held = listener_.shared_from_this(), commit] { Complete(*commit); });
  }
  storing_.clear();
  commitCV_.notify_all();
  ScheduleStoring();
}

int Committer::StoreRow(const Commit& commit, const Row& row) const {
  const FeedBuffer& feed = *row.feed;
  const CommitEntry& entry = commit.entries[row.entry];
  const CursorRow cursor{.key = CursorKey(*feed.name, feed.topicUniq, listener_.config().groupId()),
                         .offset = entry.offset,
                         .timestamp = row.timestamp,
                         .assignSeqNum = row.assignSeqNum,
                         .metadata = entry.metadata ? &*entry.metadata : nullptr,
                         .isFenced = !feed.isExplicit,
                         .mayBeFirst = !row.previous};
  KTRACE(StreamsListener, Info, "Committing offset for %s as %ld lastReadOff %ld commitOff %ld",
         PrintableKey(cursor.key).c_str(), row.assignSeqNum, entry.offset - 1, entry.offset);
  std::optional<ScopedIdentity> identity;
  int err = listener_.ActAsUser(feed.stream->kivClient(), &identity);
  if (err == 0) err = StoreCursor(feed.stream->inode(), cursor);
  if (err == ECANCELED) {
    KTRACE(StreamsListener, Err,
           "Cursor updates failed due to checkAndPut condition for key %s on fid %s assignSeq %ld "
           "prevCommitOffset %ld curCommitOff %ld",
           PrintableKey(cursor.key).c_str(), feed.stream->fid().Text().c_str(), row.assignSeqNum,
           row.previous.value_or(-1), entry.offset);
  } else if (err != 0) {
    KTRACE(StreamsListener, Err, "Cursor updates failed with err %d", err);
  }
  return err;
}

void Committer::Complete(Commit& commit) {
  if (const Callback callback = std::move(commit.callback);
      callback && (!listener_.closed() || callback->comesAfterClose())) {
    callback->OnCommitCompletion(commit.entries, commit.err);
  }
  if (!commit.isAsync) return;
  Lock lock = MainLock();
  --callbacksDue_;
  commitCV_.notify_all();
}

void Committer::StoreElsewhere() {
  (void)StartThread("ListenerClose",
                    [this, held = listener_.shared_from_this()] { WaitForAccepted(); });
}

// What a callback works on may be freed once Close has returned. None waits for itself.
void Committer::WaitForCallbacks(Deadline deadline) {
  const bool mayBeInCallback = WriteQueue::IsOnFlusher();
  if (mayBeInCallback) StoreElsewhere();
  Lock lock = MainLock();
  MayWaitHere();
  commitCV_.wait_until(lock, deadline, [&] {
    return accepted_.empty() && storing_.empty() && (callbacksDue_ == 0 || mayBeInCallback) &&
           (autoCommitting_ == std::thread::id() || autoCommitting_ == std::this_thread::get_id());
  });
}

// The caller stores nothing himself, for he may not be able to wait for a server. A program may end
// right after its Close, so the final commit has some time of its own.
void Committer::Finish(Deadline deadline) {
  constexpr std::chrono::seconds kForFinalCommit(5);
  Lock lock = MainLock();
  const Callback callback = std::move(autoCommitCb_);
  CommitRef final;
  if (listener_.config().autoCommitEnabled()) {
    final = ChooseAll();
    final->isDone = final->rows.empty();
    if (!final->isDone) Accept(final);
    ScheduleStoring();
  }
  lock.unlock();
  if (!final) return WaitForCallbacks(deadline);

  if (WriteQueue::IsOnFlusher()) StoreElsewhere();
  lock.lock();
  MayWaitHere();
  commitCV_.wait_until(lock, std::max(deadline, std::chrono::steady_clock::now() + kForFinalCommit),
                       [&] { return final->isDone; });
  const bool isLate = !final->isDone;
  if (isLate && callback && callback->comesAfterClose()) {
    final->callback = callback;
    final->isAsync = true;
    ++callbacksDue_;
  }
  lock.unlock();
  WaitForCallbacks(deadline);
  if (!isLate && callback) callback->OnCommitCompletion(final->entries, final->err);
}

}  // namespace kivo::fs
