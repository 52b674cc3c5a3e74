/*
 * Checks again and again whether the indexes have caught up with one tablet's range, without
 * keeping a thread waiting for each tracker. Trackers wait in a queue ordered by due time; one
 * thread takes out the first when it is due and starts an asynchronous check. The answer either
 * ends the tracker or puts it back with a longer pause, and a moved tablet is handed to the
 * parent. Locks are taken in one order: a tracker's ending_ may be held when the queue's mutex_ is
 * taken, but not the other way round. Stopping waits for running checks and then aborts the
 * trackers that are left.
 */
#include "fs/client/fileclient/cc/tableadmin/sync_tracker.h"

#include <condition_variable>
#include <map>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"
#include "fs/client/fileclient/cc/tableadmin/replication_stats.h"
#include "fs/common/futex.h"
#include "fs/common/thread.h"

namespace kivo::fs {

using std::chrono::milliseconds;

// TakeAnswer has to see the error of a moved tablet itself, because only the parent can split the
// range among new trackers.
constexpr TableProc kSyncState = {.program = DBServerProgramId,
                                  .procedure = TabletBucketReplTimeRequestProc,
                                  .name = "DBCheckTabletSyncStateRPC",
                                  .movedIsFinal = true};

// A client's trackers between their checks, and the thread that sleeps until one is due.
class SyncTrackerQueue {
 public:
  using Tracker = std::shared_ptr<TabletSyncStateTracker>;

  // May be called any number of times: the thread is started once, on first need. After Stop it
  // refuses for good, since stopped_ is not reset.
  [[nodiscard]] int Start() {
    std::lock_guard lock(mutex_);
    if (stopped_) return ECANCELED;
    if (thread_.joinable()) return 0;
    const int err = StartThread("IndexSyncTrack", [this] { PeriodicTracker(); }, &thread_);
    if (err != 0) {
      KTRACE(Client, Err, "StartPeriodicIndexSyncStateTracker: Tracker start failed %s (%d)",
             STRERROR(err), err);
    }
    return err;
  }

  void Add(const Tracker& tracker, milliseconds pause, bool waitIfFull) {
    if (int err = Start()) return tracker->End(err);
    std::unique_lock lock(mutex_);
    // With 1000 trackers waiting one more still goes in; with 1001 the caller blocks until one is
    // taken out, or until Stop.
    changed_.wait(lock, [&] {
      return !waitIfFull || stopped_ || waiting_.size() <= tracker->MAX_ENQUEUED_TRACKERS;
    });
    if (stopped_) {
      // End locks the tracker's ending_, which TakeAnswer holds while the parent queues successors
      // through Add. Calling it under mutex_ could make the two threads wait for each other.
      lock.unlock();
      return tracker->End(ECANCELED);
    }
    // Abort sets the state first and then calls Remove, which needs this mutex. So either the
    // abort is seen here, or Remove comes later and finds the entry; an aborted tracker can't stay
    // behind in the queue.
    if (tracker->IsAborted()) return;
    const auto added = waiting_.emplace(NowMillis() + pause.count(), tracker);
    // The thread needs waking only when the new tracker is due before all others; otherwise its
    // present sleep ends early enough.
    if (added == waiting_.begin()) Wake();
  }

  // The caller holds the tracker, so it is not destroyed under the lock.
  void Remove(const TabletSyncStateTracker* tracker) {
    std::lock_guard lock(mutex_);
    std::erase_if(waiting_, [&](const auto& entry) { return entry.second.get() == tracker; });
    // Removal makes room, for which callers of Add may be waiting.
    changed_.notify_all();
  }

  void Stop() {
    std::unique_lock lock(mutex_);
    // Set before the wait below, so that checks which end now can't put their trackers back: Add
    // ends them with ECANCELED.
    stopped_ = true;
    Wake();
    MayWaitHere();
    // Running checks hold a pointer to this queue and finish in Ended, so Stop must not return
    // before the last of them.
    changed_.wait(lock, [&] { return checks_ == 0; });
    const auto left = std::exchange(waiting_, {});
    // The thread needs the mutex to notice stopped_, so joining it under the lock would hang. The
    // trackers are ended without the lock too, for the lock order's sake.
    lock.unlock();
    if (thread_.joinable()) thread_.join();
    for (const auto& [due, tracker] : left) tracker->End(ECANCELED);
  }

 private:
  // The caller holds mutex_. The thread can be in either of two waits, on changed_ while the queue
  // is empty or asleep until the first tracker is due, so both are ended.
  void Wake() {
    woken_ = true;
    changed_.notify_all();
    WakeSleepers();
  }

  void PeriodicTracker() {
    constexpr uint64_t kLongestPause =
        milliseconds(TabletSyncStateTracker::MAX_PERIODIC_TRACKER_WAIT_INTERVAL).count();
    std::unique_lock lock(mutex_);
    while (true) {
      changed_.wait(lock, [&] { return stopped_ || !waiting_.empty(); });
      if (stopped_) return;
      const uint64_t now = NowMillis();
      // With due 10000 and now 2000, the gap of 8000 ms is more than the 5000 allowed, so the
      // clock was set back and the check runs now. Testing `due <= now` first keeps the unsigned
      // subtraction from wrapping.
      const uint64_t due = waiting_.begin()->first;
      Tracker tracker;
      // No pause is longer than that, unless the clock has gone back.
      if (due <= now || due - now > kLongestPause) {
        tracker = std::move(waiting_.extract(waiting_.begin()).mapped());
        // Counted under the same lock that takes the tracker out, so Stop finds it either waiting
        // or running, with no gap between.
        ++checks_;
        changed_.notify_all();
      }
      // Reset before the lock is let go. A Wake that comes between the unlock and the sleep then
      // sets it again and is not lost.
      woken_ = false;
      lock.unlock();
      if (tracker) {
        Begin(std::move(tracker));
      } else {
        SleepFor(milliseconds(due - now), &woken_);
      }
      lock.lock();
    }
  }

  // The state of one running check. It shares ownership of the tracker, which thus survives even
  // if its maker lets go of it meanwhile.
  struct Check : Op {
    SyncTrackerQueue* queue;
    Tracker tracker;
  };

  void Begin(Tracker tracker) {
    KivClient& client = tracker->table_->client();
    // Belongs to nobody until Ended, which gets it back as its argument and deletes it.
    auto* check = new Check;
    check->queue = this;
    check->tracker = std::move(tracker);
    check->Enter(client, check->tracker->asker());
    check->Start(QueueOf(check->tracker->tabletEntry->fid), Run(*check), &Ended, check,
                 {.asIfWaiting = true, .stop = &client.closeInProgress});
  }

  static Task<int> Run(Check& check) {
    TabletBucketReplTimeResponse response;
    const int err = co_await check.tracker->Ask(check, &response);
    const auto goOn = [&] {
      const Tracker tracker = std::move(check.tracker);  // whose table may have to be closed here
      if (const auto pause = tracker->TakeAnswer(err, response)) {
        // Goes back without waiting for room: a full queue must not hold up a check that Stop may
        // be waiting for.
        check.queue->Add(tracker, *pause, false);
      }
      return 0;
    };
    co_return co_await Blocking(check, goOn);
  }

  static void Ended(void* arg, int) {
    // The queue's reference is taken first; the check is deleted at the end of this statement,
    // before the lock.
    SyncTrackerQueue& queue = *std::unique_ptr<Check>(static_cast<Check*>(arg))->queue;
    std::lock_guard lock(queue.mutex_);
    --queue.checks_;
    // Notified while the lock is held: once Stop sees no checks it may return and the queue may be
    // destroyed, and it can't see that before the lock is released.
    queue.changed_.notify_all();
  }

  std::atomic<bool> woken_ = false;  // ends the thread's sleep

  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::multimap<uint64_t, Tracker> waiting_;  // by when they are due
  int checks_ = 0;                            // that are running
  bool stopped_ = false;
  std::thread thread_;
};

TabletSyncStateTracker::TabletSyncStateTracker(Inode& table, ApiCommonIndexSyncStateTracker* parent,
                                               KeyRange range, TabletRef tablet, int64_t maxPutTs,
                                               const Asker* asker)
    : range(std::move(range)),
      tabletEntry(std::move(tablet)),
      maxPutTs(maxPutTs),
      table_(InodeRef::Of(table)),
      parent_(parent) {
  // When the calling user can't be determined, the tracker starts out aborted with that error, and
  // Add then drops it.
  if (asker) {
    asker_ = *asker;
  } else if (int err = table.client().NameCaller(&asker_)) {
    End(err);
  }
}

int64_t TabletSyncStateTracker::EstimatedWaitMs() const {
  std::lock_guard lock(mtx_);
  if (replicaCaughtUp_) return 0;
  const int64_t lag = TimeBehind(minReplTs_, maxPutTs);
  return waitInterval_.count() < lag ? waitInterval_.count() / 2000 : lag;
}

void TabletSyncStateTracker::Abort() {
  // Ends the tracker before taking it out of the queue, on which Add relies. If a check is running
  // there is nothing to take out, and TakeAnswer ignores its result.
  End(0);
  table_->client().syncTrackers_->Remove(this);
}

void TabletSyncStateTracker::End(int err) {
  std::lock_guard lock(ending_);
  // The first end wins; a later one changes neither the state nor the error. The lock is recursive
  // because TakeAnswer already holds it when it calls this.
  if (state_ != State::kWaiting) return;
  // Stored before the state, so whoever sees the tracker aborted also reads the right error.
  err_ = err;
  state_ = State::kAborted;
}

Task<int> TabletSyncStateTracker::Ask(Op& op, TabletBucketReplTimeResponse* response) {
  // Spares the server a request for a tracker that ended while it was queued. TakeAnswer drops
  // this error, as the state is no longer kWaiting.
  if (state_ != State::kWaiting) co_return ECANCELED;
  TabletBucketReplTimeRequest request;
  tabletEntry->fid.Put(request.mutable_tabletfid());
  request.set_startkey(range.startKey);
  request.set_endkey(range.endKey);
  const int err = co_await CallTableServer(op, kSyncState, tabletEntry->fid, &request, response);
  // A moved tablet is an ordinary event that the parent deals with, so it is not logged.
  if (err != 0 && !Reroute::Moved(err)) {
    KTRACE(Client, Err, "DBCheckTabletSyncStateRPC failed for table %s, error = %s(%d), pfid %s",
           table_->name().c_str(), STRERROR(err), err, tabletEntry->fid.Text().c_str());
  }
  co_return err;
}

std::optional<milliseconds> TabletSyncStateTracker::TakeAnswer(
    int err, const TabletBucketReplTimeResponse& response) {
  // Comes before the parent is told, so that its lookup for new trackers does not find the old
  // tablet again. It is done even for an aborted tracker, since the entry is stale for others too.
  if (Reroute::Moved(err)) table_->InvalidateTabletEntry(*tabletEntry);
  std::lock_guard lock(ending_);
  if (state_ != State::kWaiting) return {};
  if (err == 0) return Touch(response.timestamp(), response.replicacaughtup());
  if (Reroute::Moved(err) && parent_) parent_->reenqueueKeyRange(this);
  // Any error ends the tracker; a failed check is not repeated here.
  End(err);
  return {};
}

std::optional<milliseconds> TabletSyncStateTracker::Touch(int64_t replicatedTs, bool caughtUp) {
  std::lock_guard lock(mtx_);
  minReplTs_ = replicatedTs;
  replicaCaughtUp_ = caughtUp;
  // The pause is read before the interval is doubled, so the pauses run 300, 600, 1200, 2400, 4800
  // and then 5000 ms.
  const auto pause = std::chrono::duration_cast<milliseconds>(waitInterval_);
  waitInterval_ =
      std::min<std::chrono::microseconds>(2 * waitInterval_, MAX_PERIODIC_TRACKER_WAIT_INTERVAL);
  // Either sign is enough: the server says that the replicas have caught up, or the replicated
  // time has reached maxPutTs, with equality counting as reached.
  if (!caughtUp && replicatedTs < maxPutTs) return pause;
  // May be set directly, as TakeAnswer holds ending_ and has just seen the state as kWaiting.
  state_ = State::kDone;
  return {};
}

TableAdmin::TableAdmin() : syncTrackers_(std::make_unique<SyncTrackerQueue>()) {}
// Defined here because the unique_ptr needs the complete SyncTrackerQueue to delete it, and that
// type is known only in this place.
TableAdmin::~TableAdmin() = default;

// A failure is logged, and the next tracker tries again.
void TableAdmin::StartPeriodicIndexSyncStateTracker() { (void)syncTrackers_->Start(); }

void TableAdmin::EnqueueTabletSyncStateTracker(std::shared_ptr<TabletSyncStateTracker> tracker,
                                               bool waitIfQueueFull) {
  // A successor does not wait for room. While a tablet splits, its server refuses the range that
  // the table's server still gives it: without a pause both would be asked in a circle.
  constexpr milliseconds kBeforeSuccessor{100};
  syncTrackers_->Add(tracker, waitIfQueueFull ? milliseconds() : kBeforeSuccessor, waitIfQueueFull);
}

void TableAdmin::StopSyncStateTrackers() { syncTrackers_->Stop(); }

}  // namespace kivo::fs
