// Which partitions there are, and how they go from state to state.

#include "fs/client/skarel/cc/listener/partitions.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/skarel/cc/listener/message_fetcher.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

Partitions::Partitions(ListenerImpl& listener)
    : listener_(listener), budget_(listener.config().bufferMaxSize()) {}

// Defined here because the header knows MessageFetcher by name alone, and destroying the fetchers
// needs the whole type.
Partitions::~Partitions() = default;

// ---- The table

FeedBuffer* Partitions::Find(const SkarelTopicFeed& name) const {
  name.Normalize();
  const auto found = feeds_.find(&name);
  return found == feeds_.end() ? nullptr : found->second.get();
}

// Takes the lock itself, so it must not be called inside a Change. The reference keeps the buffer
// alive even if the partition is removed right after.
FeedRef Partitions::Hold(const SkarelTopicFeed& name) const {
  std::lock_guard lock(listenerMtx_);
  FeedBuffer* feed = Find(name);
  return feed ? feed->shared_from_this() : nullptr;
}

std::vector<FeedBuffer*> Partitions::FindNamed(const KivClient& client, const Fid& stream,
                                               StringRef seqPrefix) const {
  std::vector<FeedBuffer*> feeds;
  for (auto [at, end] = bySeqPrefix_.equal_range(seqPrefix); at != end; ++at) {
    // Partitions of different streams can share a prefix, so stream and client are compared too.
    const SkarelStreamInfo& its = *at->second->stream;
    if (its.fid() == stream && &its.kivClient() == &client) feeds.push_back(at->second);
  }
  return feeds;
}

void Partitions::Add(const FeedRef& feed) {
  if (FeedBuffer* old = Find(*feed->name)) Remove(*old);
  const SkarelStreamInfo& stream = *feed->stream;
  // Runs before the new partition is entered, so this finds just its namesakes under other names
  // of the stream.
  for (FeedBuffer* other : FindNamed(stream.kivClient(), stream.fid(), feed->seqPrefix)) {
    Activate(*other);  // it may not stay parked
  }
  // Both keys point into the buffer itself, so its name and prefix must not change while it is in
  // the tables.
  feeds_.emplace(feed->name.get(), feed);
  bySeqPrefix_.emplace(feed->seqPrefix, feed.get());
  Restart(*feed);
}

void Partitions::Remove(FeedBuffer& feed) {
  // Compares the buffer, not just the name: one whose place was taken by a newer buffer is left
  // alone.
  if (Find(*feed.name) != &feed) return;
  // Must precede Restart, which then files the partition as stopped instead of asking for a start
  // or a server.
  feed.leaving = true;
  Restart(feed);
  // Walks the entries with an equal prefix up to this very buffer. There is no check for the end,
  // as the test at the top has shown that it is in the tables.
  auto named = bySeqPrefix_.lower_bound(feed.seqPrefix);
  while (named->second != &feed) ++named;
  bySeqPrefix_.erase(named);
  // A reference is kept before the erase, which could otherwise free the buffer while its own name
  // serves as the key. It is let go after the unlock.
  deferred().garbage.push_back(feed.shared_from_this());
  feeds_.erase(feed.name.get());
}

void Partitions::RemoveAll() {
  Change change(*this);
  while (!feeds_.empty()) Remove(*feeds_.begin()->second);
}

void Partitions::RestartAll() {
  Change change(*this);
  ForEach([&](FeedBuffer& feed) { Restart(feed); });
  WakePolls();
}

void Partitions::SetPaused(FeedList feeds, bool paused) {
  Change change(*this);
  for (const SkarelTopicFeed* name : feeds) {
    FeedBuffer* feed = Find(*name);
    // A partition that is already as asked is skipped, so its fetched rows are not dropped for
    // nothing.
    if (!feed || std::exchange(feed->paused, paused) == paused) continue;
    KTRACE(StreamsListener, Info, "StreamName:[%s] TopicName:[%s] TopicFeedId %d %s polling",
           PrintableName(name->streamName()).c_str(), PrintableName(name->topicName()).c_str(),
           name->topicFeedID(), paused ? "disabled" : "enable");
    Restart(*feed);
  }
}

int64_t Partitions::memoryInUse() const {
  std::lock_guard lock(listenerMtx_);
  return budget_.held();
}

// ---- States

void Partitions::File(FeedBuffer& feed, State state) {
  // Read before the state changes. Leaving the wait for any reason, a failure included, must wake
  // those who wait for starts.
  const bool awaitedStart = feed.AwaitsStart();
  feed.state = state;
  if (awaitedStart) {
    startFound_.notify_all();
    WakePolls();  // which may have to tell of it
  }
  // The turn moves on before the tickets below are made, so that they belong to this filing.
  ++feed.turn;
  // The node can be in one list at a time, so it leaves the active or parked list before it joins
  // another.
  feed.ListNode<ByState>::Unlink();
  switch (state) {
    case State::kNeedsStart:
      deferred().needStart.emplace_back(feed);
      break;
    case State::kNeedsServer:
      deferred().needServer.emplace_back(feed);
      break;
    case State::kActive:
      // Needs feed.fetcher, which Place sets before it files and DropRows clears.
      feed.fetcher->active.push_back(&feed);
      deferred().pumps = true;
      break;
    case State::kParked:
      feed.parkedAt = std::chrono::steady_clock::now();
      feed.fetcher->parked.push_back(&feed);
      deferred().pumps = true;
      break;
    case State::kResting:
      // The first empty reply costs no pause: a count of 1 gives 0 ms, 3 gives 200 ms, and 11 or
      // more a second.
      deferred().pauses.emplace_back(FeedTicket(feed), PauseAfter(feed.emptyReplies - 1));
      break;
    case State::kFailed:
      // Fail has counted already, so the first failure waits 100 ms.
      deferred().pauses.emplace_back(FeedTicket(feed), PauseAfter(feed.failures));
      break;
    // Nothing is started for these; they stay until other code files them.
    case State::kStopped:
    case State::kInCall:
    case State::kFull:
      break;
  }
}

// There may be new messages: no call that left before can park it.
void Partitions::Activate(FeedBuffer& feed) {
  // If the sequence was at 7, the partition gets 8, and a call filled at 7 no longer counts as
  // sent since the activation.
  feed.activatedAtSeq = ++activationSeq_;
  feed.reachedEnd = false;
  feed.emptyReplies = 0;
  // Other states are under way already and go on by themselves.
  if (feed.state == State::kParked || feed.state == State::kResting) File(feed, State::kActive);
}

void Partitions::Restart(FeedBuffer& feed) {
  DropRows(feed);
  feed.error = 0;
  feed.failures = 0;
  if (feed.leaving || listener_.closing()) return File(feed, State::kStopped);
  if (feed.start) return File(feed, feed.IsReadable() ? State::kNeedsServer : State::kStopped);
  // If the start is being looked for already, filing again would start a second search.
  if (feed.state != State::kNeedsStart) File(feed, State::kNeedsStart);
}

// ESTALE means that the stream is gone, or another one. That is for the subscriptions to find out.
// For 0 there is just the pause.
void Partitions::Fail(FeedBuffer& feed, int err) {
  err = PositiveCode(err);
  if (err == ESTALE) {
    deferred().refreshes = true;
  } else if (err != 0) {
    feed.error = err;
    AddFeedToHasDataList(feed);
  }
  // The cap keeps the count from overflowing; the pause stops growing at 10 anyway.
  feed.failures = std::min(feed.failures + 1, 1000);
  File(feed, State::kFailed);
}

void Partitions::StartPause(const FeedTicket& ticket, std::chrono::milliseconds time) {
  struct Pause {
    std::shared_ptr<ListenerImpl> listener;
    FeedTicket ticket;
    Op op = {};
  };
  const auto ended = [](void* arg, int) {
    // Frees the pause when the callback ends. Declared before the Change, so it is destroyed after
    // it: the consumer and its mutex outlive the lock.
    const std::unique_ptr<Pause> pause(static_cast<Pause*>(arg));
    Partitions& partitions = pause->listener->partitions();
    FeedBuffer& feed = *pause->ticket.feed;
    Change change(partitions);
    // The partition was filed anew during the pause, and that filing decides what happens next.
    if (!pause->ticket.IsValid()) return;
    // A resting partition still has its fetcher and goes straight back to it. A failed one looks
    // for its server again, or for its start if it has none.
    if (feed.state == State::kResting) return partitions.File(feed, State::kActive);
    partitions.File(feed, feed.start ? State::kNeedsServer : State::kNeedsStart);
  };
  auto* pause = new Pause{listener_.shared_from_this(), ticket};
  pause->op.Start(GetYormCpuQid(ticket.feed->name->topicFeedID()),
                  Delay(pause->op, time, &listener_.closing()), ended, pause, {.postFirst = true});
}

// ---- Rows

void Partitions::Charge(FeedBuffer& feed, int64_t memory) {
  feed.memory += memory;
  budget_.Hold(memory);
  // Memory was given back, so a call that did not fit the budget may fit now.
  if (memory < 0) deferred().pumps = true;
}

// Leaves the partition in its fetcher's list although it clears the fetcher, so the caller has to
// file it afterwards, as Restart does.
void Partitions::DropRows(FeedBuffer& feed) {
  if (feed.scanner) deferred().garbage.push_back(std::move(feed.scanner));
  Charge(feed, -feed.memory);
  feed.ListNode<ByData>::Unlink();
  feed.tablet = nullptr;
  feed.fetcher = nullptr;
  feed.isDry = feed.needsDirectScan = false;
}

void Partitions::AddFeedToHasDataList(FeedBuffer& feed) {
  if (!feed.IsReadable()) return;
  // One that is linked already keeps its place in the queue.
  if (!feed.ListNode<ByData>::linked()) hasData_.push_back(&feed);
  WakePolls();
}

void Partitions::AddToFeedWithErrorList(FeedName name, int error) {
  constexpr size_t kMaxWaiting = 100;  // each refresh brings them again
  if (feedWithErrorList_.size() >= kMaxWaiting) return;
  feedWithErrorList_.emplace_back(std::move(name), error);
  WakePolls();
}

void Partitions::WakePolls() {
  // Counted even when no poll waits; the notification itself is left for the end of the Change.
  ++pollEvents_;
  if (waitingPolls_ > 0) deferred().wakesPolls = true;
}

// ---- The end of a Change

// The servers take turns, for the budget may not be enough for all.
void Partitions::Pump() {
  // Ends when as many fetchers in a row as there are have had nothing to send: with three, after
  // three nulls. Any call sets the count back to 0. nextFetcher_ is kept, so the next round starts
  // where this one stopped. Without fetchers the loop is not entered, which also avoids a modulo
  // by zero.
  for (size_t idle = 0; idle < fetchers_.size();) {
    FetcherWorkItem* call = fetchers_[nextFetcher_++ % fetchers_.size()]->NextCall();
    if (call) deferred_.calls.push_back(call);
    idle = call ? 0 : idle + 1;
  }
}

void Partitions::Finish(std::unique_lock<std::mutex>& lock) {
  // Must come before the exchange, as it adds calls to what is deferred.
  if (deferred_.pumps && !listener_.closing()) Pump();
  Deferred todo = std::exchange(deferred_, {});
  hasDeferred_ = false;
  lock.unlock();

  if (todo.wakesPolls) listenerFetchDataCv_.notify_all();
  for (FetcherWorkItem* call : todo.calls) call->fetcher.Send(call);
  RunForEachStream(std::move(todo.needStart), kCursors,
                   [this](const Tickets& its) { FetchStartOffsets(its); });
  // Before the tablet jobs start, or they could be given the old bindings from the cache again.
  for (const auto& [client, cid] : todo.containersToFind) client->cidCache_->RemoveEntryForCid(cid);
  RunForEachStream(std::move(todo.needServer), kTablets,
                   [this](const Tickets& its) { FindTablets(its); });
  for (const auto& [ticket, time] : todo.pauses) StartPause(ticket, time);
  if (todo.refreshes) listener_.AskForRefresh();
}

void Partitions::RunJob(JobLanes::Lane lane, std::function<void()> job, const JobPlace& place) {
  jobs_.Run(listener_.shared_from_this(), lane, std::move(job), place);
}

void Partitions::RunRead(JobLanes::Lane lane, std::function<void()> job, const JobPlace& place) {
  reads_.Run(listener_.shared_from_this(), lane, std::move(job), place);
}

}  // namespace kivo::fs
