/*
 * Takes a commit through three steps: its rows are chosen and accepted under the consumer's main
 * lock, stored without it, and answered once the last of them is done. Without a group nothing is
 * stored, and accepting a row sets the partition's committed offset at once. Counters tie the
 * steps together: `rowsLeft` for a commit, `numAccepted` for a stream, `commitsOnTheirWay` for a
 * partition and `callbacksDue_` for the consumer; `commitCV_` wakes those who wait for them.
 */
#include "fs/client/skarel/cc/listener/commit.h"

#include <ranges>
#include <unordered_map>

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/listener/cursors.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// An automatic commit waits so long for the servers, and the final one at least so long.
constexpr std::chrono::seconds kLongestPass(5);

}  // namespace

// ---- Choosing rows, under the lock

void Committer::AddRow(Commit* commit, FeedBuffer* feed, CommitEntry entry) {
  // The row refers to its entry by index, so it has to go in first. It keeps the timestamp,
  // sequence number and committed offset of this moment, which may change before it is stored.
  // Without a feed there is only the entry, which the callback sees but nobody stores.
  if (feed) {
    commit->rows.push_back({feed->shared_from_this(), commit->entries.size(), feed->lastReadOffTS,
                            feed->assignSeqNum, feed->committed});
  }
  commit->entries.push_back(std::move(entry));
}

Committer::CommitRef Committer::ChooseAll(bool withThoseOnTheirWay) const {
  const bool toServer = listener_.IsPartOfListenerGrp();
  auto commit = std::make_shared<Commit>();
  listener_.partitions().ForEach([&](FeedBuffer& feed) {
    const std::optional<int64_t> position = feed.position();
    if (!position || *position < 0 || (toServer ? feed.isSnapshot : !feed.lastRead)) return;
    // With a commit on its way, `committed` is not the last word. If it equals the position, 3,
    // but a commit of 1 is still queued, CommitAll adds 3 again behind it, or 1 would remain. An
    // automatic pass leaves such a partition to a later one.
    if (feed.commitsOnTheirWay > 0 ? !withThoseOnTheirWay : position == feed.committed) return;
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
  return Run(lock, ChooseAll(/*withThoseOnTheirWay=*/true), sync, std::move(callback));
}

// A pass leaves a silent server behind, so that the next ones commit for the other streams.
void Committer::AutoCommit() {
  Callback callback;  // may end here, without the lock
  Lock lock = MainLock();
  if (listener_.closing()) return;
  // Makes WaitForCallbacks wait for the end of this pass, unless it is called on this very thread,
  // from the callback.
  autoCommitting_ = std::this_thread::get_id();
  callback = autoCommitCb_;
  const CommitRef commit = ChooseAll(/*withThoseOnTheirWay=*/false);
  // A failure is told to the callback and the log, and the next pass commits the same again.
  if (IsStoredBy(lock, commit, std::chrono::steady_clock::now() + kLongestPass, callback)) {
    commit->callback = callback;
    lock.unlock();
    Complete(*commit);
    lock.lock();
  }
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
  // Without a group Accept does all the work in memory, so even an asynchronous commit calls back
  // on this thread before Run returns.
  const bool isAsync = !sync && listener_.IsPartOfListenerGrp();
  commit->callback = std::move(callback);
  commit->isAsync = isAsync && commit->callback;
  callbacksDue_ += commit->isAsync;
  const std::vector<Queue*> queues = Accept(commit);
  // A thread that waits stores for one stream itself.
  for (size_t i = isAsync ? 0 : 1; i < queues.size(); ++i) ScheduleStoring(*queues[i]);
  if (isAsync) {
    // With no rows there is no last one whose storing would bring the callback.
    if (commit->isAsync && queues.empty()) CallBackLater(commit);
    lock.unlock();
    return 0;
  }
  // The number is taken now, so rows that others add later do not prolong the wait.
  if (!queues.empty()) HelpUntilStored(lock, *queues.front(), queues.front()->numAccepted);
  while (commit->rowsLeft > 0) {
    MayWaitHere();
    commitCV_.wait(lock);
  }
  lock.unlock();
  Complete(*commit);
  return commit->err;
}

Committer::Queue& Committer::QueueOf(StringRef stream) {
  const auto found = queues_.find(stream);
  return found == queues_.end() ? queues_[std::string(stream)] : found->second;
}

// Returns the queues that have to store it, without a group none.
std::vector<Committer::Queue*> Committer::Accept(const CommitRef& commit) {
  std::vector<Queue*> queues;
  // Emptying the commit also avoids a cycle, as each row holds a reference to its commit.
  for (Row& row : std::exchange(commit->rows, {})) {
    row.commit = commit;
    if (!listener_.IsPartOfListenerGrp()) {
      Apply(row);
      continue;
    }
    ++row.feed->commitsOnTheirWay;
    ++commit->rowsLeft;
    Queue& queue = QueueOf(row.feed->name->streamName());
    if (std::ranges::count(queues, &queue) == 0) queues.push_back(&queue);
    ++queue.numAccepted;
    queue.accepted.push_back(std::move(row));
  }
  return queues;
}

void Committer::Apply(const Row& row) {
  const CommitEntry& entry = row.commit->entries[row.entry];
  row.feed->committed = entry.offset;
  row.feed->commitMetadata = entry.metadata.value_or("");
}

void Committer::ScheduleStoring(Queue& queue) {
  // Whoever is storing calls this again at the end, so nothing accepted meanwhile is left behind.
  if (!queue.storing.empty() || queue.accepted.empty()) return;
  const auto store = [this, its = &queue] {
    Lock lock = MainLock();
    // A waiting thread may have taken the rows since the job was scheduled.
    if (its->storing.empty() && !its->accepted.empty()) StoreAccepted(lock, *its);
  };
  const SkarelStreamInfo* const stream = queue.accepted.front().feed->stream.get();
  listener_.partitions().RunJob({&queue, 0}, store, SkarelClient::MetaServerPlace({}, stream));
}

void Committer::HelpUntilStored(Lock& lock, Queue& queue, uint64_t number) {
  // Batches finish in the order they were accepted, so a count is enough: with 5 accepted ever, 2
  // still waiting and 1 being stored, numStored() is 2, and a caller with number 3 waits on.
  while (queue.numStored() < number) {
    if (queue.storing.empty()) {
      StoreAccepted(lock, queue);
    } else {
      MayWaitHere();
      commitCV_.wait(lock);
    }
  }
}

void Committer::WaitForAccepted(StringRef stream) {
  Lock lock = MainLock();
  Queue& queue = QueueOf(stream);
  HelpUntilStored(lock, queue, queue.numAccepted);
}

void Committer::WaitForThoseOfReturned(std::span<const FeedBuffer* const> feeds) {
  const auto isOfReturned = [&](const Row& row) {
    // Finds rows whose partition object has since been replaced by one of the same name that is in
    // `feeds` and has no `start`.
    const FeedBuffer* now = listener_.partitions().Find(*row.feed->name);
    return now && now != row.feed.get() && !now->start && std::ranges::count(feeds, now) > 0;
  };
  Lock lock = MainLock();
  Queue& queue = QueueOf(feeds.front()->name->streamName());
  // Waits no longer than needed: if only `storing` has such rows, later ones don't matter. With 5
  // accepted ever and 2 of them waiting, 3 are enough.
  if (std::ranges::any_of(queue.accepted, isOfReturned)) {
    HelpUntilStored(lock, queue, queue.numAccepted);
  } else if (std::ranges::any_of(queue.storing, isOfReturned)) {
    HelpUntilStored(lock, queue, queue.numAccepted - queue.accepted.size());
  }
}

// Ends with the lock. Nobody else touches `storing` meanwhile.
void Committer::StoreAccepted(Lock& lock, Queue& queue) {
  // `storing` must be empty here. Once filled, it marks the stream as taken while the lock is
  // open, and new rows gather in `accepted`.
  queue.storing.swap(queue.accepted);
  lock.unlock();
  std::unordered_map<const FeedBuffer*, int> results;
  std::vector<const Row*> last;
  // From the back, the first row seen of a partition is its last. Rows a1, b2, a3 leave a3, b2 in
  // `last`, and the second reversal stores b2 before a3.
  for (const Row& row : std::views::reverse(queue.storing)) {
    if (results.try_emplace(row.feed.get()).second) last.push_back(&row);
  }
  for (const Row* row : std::views::reverse(last)) {
    const int err = results[row->feed.get()] = StoreRow(*row);
    lock.lock();
    if (err == 0) Apply(*row);
    lock.unlock();
  }

  lock.lock();
  std::vector<Row> stored = std::exchange(queue.storing, {});
  // Skipped rows get the result of the one stored in their place. A commit keeps the first error
  // it meets, and its callback waits for the last row, perhaps in another stream's queue.
  for (const Row& row : stored) {
    --row.feed->commitsOnTheirWay;
    Commit& commit = *row.commit;
    if (commit.err == 0) commit.err = results[row.feed.get()];
    if (--commit.rowsLeft == 0 && commit.isAsync) CallBackLater(row.commit);
  }
  commitCV_.notify_all();
  ScheduleStoring(queue);
  lock.unlock();
  stored.clear();  // may be the last to hold a partition
  lock.lock();
}

int Committer::StoreRow(const Row& row) const {
  const FeedBuffer& feed = *row.feed;
  const CommitEntry& entry = row.commit->entries[row.entry];
  const CursorRow cursor{.key = CursorKey(*feed.name, feed.topicUniq, listener_.config().groupId()),
                         .offset = entry.offset,
                         .timestamp = row.timestamp,
                         .assignSeqNum = row.assignSeqNum,
                         .metadata = entry.metadata ? &*entry.metadata : nullptr,
                         .isFenced = !feed.isExplicit,
                         .mayBeFirst = !row.previous};
  KTRACE(StreamsListener, Info, "Committing offset for %s as %ld lastReadOff %ld commitOff %ld",
         PrintableKey(cursor.key).c_str(), row.assignSeqNum, entry.offset - 1, entry.offset);
  // Must last until StoreCursor has returned. If ActAsUser fails, nothing is stored and its error
  // becomes the row's.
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

void Committer::CallBackLater(const CommitRef& commit) {
  // The callers hold the main lock, under which no callback may run. `held` keeps the consumer
  // alive until then.
  g_WriteQueue.ScheduleAsyncRequest(
      [this, held = listener_.shared_from_this(), commit] { Complete(*commit); });
}

void Committer::Complete(Commit& commit) {
  // Held by the `if` alone, this reference ends before `callbacksDue_` falls, so whoever waits for
  // 0 finds the callback returned. A closed consumer may skip the call but still counts down.
  if (const Callback callback = std::move(commit.callback);
      callback && (!listener_.closed() || callback->comesAfterClose())) {
    callback->OnCommitCompletion(commit.entries, commit.err);
  }
  if (!commit.isAsync) return;
  Lock lock = MainLock();
  --callbacksDue_;
  commitCV_.notify_all();
}

// ---- Those that must not wait for ever

bool Committer::IsStoredBy(Lock& lock, const CommitRef& commit, Deadline deadline,
                           const Callback& late) {
  // Jobs do it all, since a thread that stores can't give up at a deadline.
  for (Queue* queue : Accept(commit)) ScheduleStoring(*queue);
  MayWaitHere();
  if (commitCV_.wait_until(lock, deadline, [&] { return commit->rowsLeft == 0; })) return true;
  // Still under the lock, so no row can finish between the timeout and this change; the last one
  // finds `isAsync` set and calls back.
  if (late) {
    commit->callback = late;
    commit->isAsync = true;
    ++callbacksDue_;
  }
  return false;
}

// What a callback works on may be freed once Close has returned. None waits for itself.
void Committer::WaitForCallbacks(Deadline deadline) {
  // A callback that closes its consumer runs on such a thread and is itself counted in
  // `callbacksDue_`, which can't reach 0 before it returns.
  const bool mayBeInCallback = WriteQueue::IsOnFlusher();
  const auto isStored = [](const auto& named) {
    return named.second.numStored() == named.second.numAccepted;
  };
  Lock lock = MainLock();
  MayWaitHere();
  commitCV_.wait_until(lock, deadline, [&] {
    return std::ranges::all_of(queues_, isStored) && (callbacksDue_ == 0 || mayBeInCallback) &&
           (autoCommitting_ == std::thread::id() || autoCommitting_ == std::this_thread::get_id());
  });
}

// A program may end right after its Close, so the final commit has some time of its own.
void Committer::Finish(Deadline deadline) {
  Lock lock = MainLock();
  const Callback callback = std::move(autoCommitCb_);
  CommitRef final;
  if (listener_.config().autoCommitEnabled()) {
    const CommitRef all = ChooseAll(/*withThoseOnTheirWay=*/true);
    const bool mayComeLate = callback && callback->comesAfterClose();
    // A deadline that is already past still leaves this commit 5 seconds; the wait for the other
    // callbacks keeps to the caller's.
    if (IsStoredBy(lock, all, std::max(deadline, std::chrono::steady_clock::now() + kLongestPass),
                   mayComeLate ? callback : nullptr)) {
      final = all;
    }
  }
  lock.unlock();
  WaitForCallbacks(deadline);
  if (final && callback) callback->OnCommitCompletion(final->entries, final->err);
}

}  // namespace kivo::fs
