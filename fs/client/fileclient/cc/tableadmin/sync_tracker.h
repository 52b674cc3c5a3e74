// Waiting for a table's indexes to catch up with its puts, one tablet's range of keys at a time.
//
//   auto tracker = std::make_shared<TabletSyncStateTracker>(table, parent, range, tablet, putTime);
//   client.EnqueueTabletSyncStateTracker(tracker, /*waitIfQueueFull=*/true);
//   ... tracker->IsDone() ... tracker->Abort();
//
// The tablet's server is asked after pauses that double from 300 ms to 5 s, and no thread waits for
// its answer. Any thread may use a tracker. It holds the table open: let go of it before the
// client.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"

namespace kivo::fs {

class TabletBucketReplTimeResponse;
class TabletSyncStateTracker;

// The parent of several trackers, which waits for all of them.
class ApiCommonIndexSyncStateTracker {
 public:
  // The tracker's tablet has split or moved, and is no longer cached: its range wants new trackers,
  // which are to be queued without waiting. Comes on a thread that may block. The tracker counts as
  // aborted only afterwards, so its range is never without one. No other tracker may be aborted in
  // here.
  virtual void reenqueueKeyRange(TabletSyncStateTracker* range) = 0;

 protected:
  ~ApiCommonIndexSyncStateTracker() = default;
};

class TabletSyncStateTracker : public std::enable_shared_from_this<TabletSyncStateTracker> {
 public:
  static constexpr size_t MAX_ENQUEUED_TRACKERS = 1000;  // of a client, before their makers wait
  static constexpr std::chrono::seconds MAX_PERIODIC_TRACKER_WAIT_INTERVAL{5};

  // Asks in the name of `asker`, or else of the calling thread's user. The parent stays until the
  // tracker is done or aborted.
  TabletSyncStateTracker(Inode& table, ApiCommonIndexSyncStateTracker* parent, KeyRange range,
                         TabletRef tablet, int64_t maxPutTs, const Asker* asker = nullptr);

  const KeyRange range;
  const TabletRef tabletEntry;
  const int64_t maxPutTs;
  const Asker& asker() const { return asker_; }

  // A tracker ends as one of the two.
  bool IsDone() const { return state_ == State::kDone; }
  bool IsAborted() const { return state_ == State::kAborted; }
  // Why it was aborted: 0 when that was asked for, ESTALE or ERANGE when the parent has replaced
  // it, ECANCELED when the client closed, else the error of a check.
  int err() const { return err_; }

  int64_t EstimatedWaitMs() const;

  // Ends it at once. The parent hears nothing of it afterwards: a call that is running is waited
  // for, so the caller must hold no lock that the parent takes.
  void Abort();

 private:
  friend class SyncTrackerQueue;
  enum class State { kWaiting, kDone, kAborted };

  // Asks the tablet's server once.
  Task<int> Ask(Op& op, TabletBucketReplTimeResponse* response);
  // Returns the pause until the next check; nothing when it has ended. May block.
  std::optional<std::chrono::milliseconds> TakeAnswer(int err,
                                                      const TabletBucketReplTimeResponse& response);
  std::optional<std::chrono::milliseconds> Touch(int64_t replicatedTs, bool caughtUp);
  void End(int err);

  const InodeRef table_;
  ApiCommonIndexSyncStateTracker* const parent_;
  Asker asker_;
  std::atomic<int> err_ = 0;
  std::atomic<State> state_ = State::kWaiting;

  std::recursive_mutex ending_;  // held while the state changes, and the parent is told why

  mutable std::mutex mtx_;  // guards what follows
  int64_t minReplTs_ = 0;
  bool replicaCaughtUp_ = false;
  std::chrono::microseconds waitInterval_{300'000};
};

}  // namespace kivo::fs
