// Java waits for a table's indexes to catch up with its puts.
#include <algorithm>
#include <atomic>
#include <mutex>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/java/table/table_call.h"
#include "fs/client/fileclient/cc/tableadmin/sync_tracker.h"

namespace kivo::fs::java {
namespace {

constexpr TableRules kCreate{"CreateJNISyncStateTracker", 1, TraceLevel::Debug, 0};

// Keeps one tracker for each tablet that its ranges of keys meet, wherever the tablets go.
class KivoJniIndexSyncStateTracker final : public ApiCommonIndexSyncStateTracker {
 public:
  ~KivoJniIndexSyncStateTracker() { release(); }

  // Once. The servers are asked in the calling thread's name, also after a split.
  [[nodiscard]] int init(Inode& table, const std::vector<KeyRange>& ranges, int64_t maxPutTs) {
    table_ = &table;
    maxPutTs_ = maxPutTs;
    std::vector<Piece> pieces;
    for (const KeyRange& range : ranges) {
      if (int err = addNewKeyRange(range, &pieces)) return err;
    }
    Track(pieces, nullptr);
    return 0;
  }

  void reenqueueKeyRange(TabletSyncStateTracker* replaced) override {
    std::vector<Piece> pieces;
    const int err = LookUpAgain(replaced->range, &pieces);
    if (err == 0) return Track(pieces, replaced);
    std::lock_guard lock(mtx_);
    err_ = err;
  }

  // The estimate is the shortest of those that are not done.
  [[nodiscard]] int checkIndexState(bool* synced, int64_t* waitMs) {
    std::unique_lock lock(mtx_);
    if (err_ != 0) return err_;
    const Trackers trackers = trackers_;
    lock.unlock();
    *synced = true;
    *waitMs = INT64_MAX;
    for (const auto& tracker : trackers) {
      const int err = tracker->err();
      if (err != 0 && err != ESTALE && err != ERANGE) return err;
      if (tracker->IsDone()) continue;
      *synced = false;
      *waitMs = std::min(*waitMs, tracker->EstimatedWaitMs());
    }
    return 0;
  }

 private:
  using Trackers = std::vector<std::shared_ptr<TabletSyncStateTracker>>;
  struct Piece {
    KeyRange range;
    TabletRef tablet;
  };

  // An empty end key is the table's end. A piece in the tablet of the one before widens that one.
  int addNewKeyRange(KeyRange rest, std::vector<Piece>* pieces) const {
    while (true) {
      TabletRef tablet;
      if (int err = table_->GetTabletEntry(rest.startKey, &tablet)) return err;
      const std::string& border = tablet->endKey;
      const bool goesOn = !border.empty() && (rest.endKey.empty() || border < rest.endKey);
      const std::string& end = goesOn ? border : rest.endKey;
      if (!pieces->empty() && pieces->back().tablet->fid == tablet->fid) {
        KeyRange& last = pieces->back().range;
        last.startKey = std::min(last.startKey, rest.startKey);
        last.endKey = end.empty() || last.endKey.empty() ? "" : std::max(last.endKey, end);
      } else {
        pieces->push_back({{rest.startKey, end}, tablet});
      }
      if (!goesOn) return 0;
      rest.startKey = border;
    }
  }

  // A release waits for this, but not for a silent server.
  int LookUpAgain(const KeyRange& range, std::vector<Piece>* pieces) const {
    const StopsWith ends(&isReleased_);
    return addNewKeyRange(range, pieces);
  }

  void Track(const std::vector<Piece>& pieces, TabletSyncStateTracker* replaced) {
    KivClient& client = table_->client();
    Trackers made;
    for (const Piece& piece : pieces) {
      made.push_back(std::make_shared<TabletSyncStateTracker>(
          *table_, this, piece.range, piece.tablet, maxPutTs_,
          replaced ? &replaced->asker() : nullptr));
    }
    {
      std::lock_guard lock(mtx_);
      if (isReleased_) return;
      std::erase_if(trackers_, [&](const auto& tracker) { return tracker.get() == replaced; });
      trackers_.insert(trackers_.end(), made.begin(), made.end());
    }
    // A release no longer waits for the replaced tracker, so this object may be gone by now.
    for (const auto& tracker : made) {
      client.EnqueueTabletSyncStateTracker(tracker, /*waitIfQueueFull=*/!replaced);
    }
  }

  void release() {
    std::unique_lock lock(mtx_);
    isReleased_ = true;
    const Trackers trackers = std::move(trackers_);
    lock.unlock();
    WakeSleepers();
    for (const auto& tracker : trackers) tracker->Abort();
  }

  Inode* table_ = nullptr;
  int64_t maxPutTs_ = 0;
  std::atomic<bool> isReleased_ = false;  // changes with the mutex held

  std::mutex mtx_;  // a leaf; guards what follows
  Trackers trackers_;
  int err_ = 0;  // why a range has no tracker any more
};
using HeldTracker = OnTable<KivoJniIndexSyncStateTracker>;

}  // namespace

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_CreateJNISyncStateTracker, jclass,
            jlong clntPtr, jlong filePtr, IndexSyncStateTracker jTracker,
            Array<jbyteArray> jstartKeys, Array<jbyteArray> jendKeys, jlong maxTs) {
  TableCall call(jniEnv, kCreate, filePtr);
  return call.Run([&] {
    Env& env = call.env;
    const jsize count = LengthOf(env, jstartKeys);
    if (clntPtr == 0 || count != LengthOf(env, jendKeys)) return 1;
    const auto* fields = IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
    if (!fields || !jstartKeys || !jendKeys) return EINVAL;
    std::vector<KeyRange> ranges;
    for (jsize i = 0; i < count; ++i) {
      const jni::Local<jbyteArray> start = ElementOf(env, jstartKeys, i);
      const jni::Local<jbyteArray> end = ElementOf(env, jendKeys, i);
      if (!start.get() || !end.get()) return EINVAL;
      ranges.push_back({FromJava(env, start.get()), FromJava(env, end.get())});
    }
    auto tracker = std::make_shared<HeldTracker>(call.file());
    if (int err = tracker->thing.init(call.table(), ranges, maxTs)) return err;
    fields->jniPtr.Set(env, jTracker, HeldTracker::Hold(std::move(tracker)));
    return 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_CheckIndexSyncState, jclass,
            IndexSyncStateTracker jTracker, jlong jniP) {
  Env env(jniEnv);
  const HeldTracker::Ref tracker = HeldTracker::Find(jniP);
  const auto* fields = IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
  if (!tracker || !fields) return EINVAL;
  bool synced = false;
  int64_t waitMs = 0;
  if (int err = tracker->thing.checkIndexState(&synced, &waitMs)) return err;
  fields->haveIndexesSynced.Set(env, jTracker, synced);
  fields->estimatedWaitMs.Set(env, jTracker, waitMs);
  return 0;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_ReleaseJNISyncStateTracker, jclass,
            jlong jniP) {
  return HeldTracker::Take(jniP) ? 0 : EINVAL;
}

}  // namespace kivo::fs::java
