// Pools of work areas, the records that hold an asynchronous operation while it runs.
//
//   Slab      one thread's pool
//   ISlab     one Slab for each dispatcher instance
//   CWASlab   any thread's pool, which also knows the operations in flight
//
// A pool owns the idle records only; between Allocate and Free the operation owns its record. A
// record that is used again comes as it was freed, so its owner sets every member it reads.
#pragma once

#include <array>
#include <atomic>
#include <cassert>
#include <cstdint>
#include <memory>
#include <mutex>
#include <source_location>
#include <string>
#include <vector>

#include "fs/common/cpu_queue.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// The debug record that heads every work area: the step that its operation last reached. Written
// by the operation, read by reports on any thread.
class WADebugInfo {
 public:
  void Record(std::source_location here = std::source_location::current()) {
    position_.store(here, std::memory_order_release);
  }
  void Clear() { position_.store({}, std::memory_order_relaxed); }

  // The recorded position; its line is 0 when there is none.
  std::source_location position() const { return position_.load(std::memory_order_acquire); }

 private:
  std::atomic<std::source_location> position_;
  static_assert(std::atomic<std::source_location>::is_always_lock_free);
};

// One operation in flight, for the client debug service.
struct InFlightWork {
  StringRef pool;
  const void* workArea;
  const void* cbarg;  // the argument of the caller's callback
  std::source_location position;
};

class BaseSlab {
 public:
  BaseSlab(std::string name, size_t objSize) : objName_(std::move(name)), objSize_(objSize) {}
  BaseSlab(const BaseSlab&) = delete;
  BaseSlab& operator=(const BaseSlab&) = delete;
  virtual ~BaseSlab() = default;

  // Destroys the idle records.
  virtual void Shrink() = 0;

  // Appends the operations in flight that have recorded a position, the oldest first.
  virtual void FillThreadInfos(std::vector<InFlightWork>*) {}

  const std::string& objName() const { return objName_; }
  size_t objSize() const { return objSize_; }

 private:
  const std::string objName_;
  const size_t objSize_;
};

template <class Obj>
class Slab : public BaseSlab {
 public:
  explicit Slab(std::string name) : BaseSlab(std::move(name), sizeof(Obj)) {}

  Obj* Allocate() {
    activeCount_++;
    if (idle_.empty()) return new Obj();
    Obj* obj = idle_.back().release();
    idle_.pop_back();
    return obj;
  }

  void Free(Obj* a) {
    assert(activeCount_ > 0);
    activeCount_--;
    std::unique_ptr<Obj> obj(a);
    if (idle_.size() < maxFreeCount_) idle_.push_back(std::move(obj));
  }

  void Shrink() override { idle_.clear(); }

  // How many idle records to keep. At first none.
  void set_maxFreeCount(size_t count) { maxFreeCount_ = count; }

  size_t activeCount() const { return activeCount_; }
  size_t availCount() const { return idle_.size(); }

 private:
  std::vector<std::unique_ptr<Obj>> idle_;  // the last one freed is the next one used
  size_t maxFreeCount_ = 0;
  size_t activeCount_ = 0;
};

// Each instance's threads use their own slab, so nothing locks. An object goes back to the
// instance that it came from.
template <class Obj>
class ISlab {
 public:
  explicit ISlab(std::string name) : objName_(std::move(name)) {}

  // Before an instance's first Allocate.
  void InitInstance(int iid = MyCpuQueue().instance) {
    if (!islabs_.at(iid)) {
      islabs_[iid] = std::make_unique<Slab<Obj>>(objName_ + "." + std::to_string(iid));
    }
  }

  Obj* Allocate(int iid = MyCpuQueue().instance) { return islabs_[iid]->Allocate(); }
  void Free(Obj* a, int iid = MyCpuQueue().instance) { islabs_[iid]->Free(a); }

 private:
  const std::string objName_;
  std::array<std::unique_ptr<Slab<Obj>>, kMaxInstances> islabs_;
};

// A work area has the members `dbgInfo` (WADebugInfo), `cbarg` (void*, set before the operation
// records its first position), and for the pool's own use `anext` and `aprev` (WA*).
template <class WA>
class CWASlab : public BaseSlab {
 public:
  explicit CWASlab(std::string name) : BaseSlab(std::move(name), sizeof(WA)) {}

  void SetMaxFreeCount(uint16_t count) {
    std::lock_guard lock(lock_);
    maxFreeCount_ = count;
  }

  WA* Allocate() {
    std::unique_ptr<WA> wa = TakeIdle();
    if (wa) {
      wa->dbgInfo.Clear();
    } else {
      wa = std::make_unique<WA>();
    }
    std::lock_guard lock(lock_);
    activeCount_++;
    totalAllocCnt_++;
    wa->aprev = activeTail_;
    wa->anext = nullptr;
    (activeTail_ ? activeTail_->anext : activeHead_) = wa.get();
    return activeTail_ = wa.release();
  }

  void Free(WA* a) {
    std::unique_ptr<WA> wa(a);  // destroyed after the lock is released, unless kept
    std::lock_guard lock(lock_);
    (wa->anext ? wa->anext->aprev : activeTail_) = wa->aprev;
    (wa->aprev ? wa->aprev->anext : activeHead_) = wa->anext;
    activeCount_--;
    if (idle_.size() < maxFreeCount_) idle_.push_back(std::move(wa));
  }

  void Shrink() override {
    std::vector<std::unique_ptr<WA>> idle;
    std::lock_guard lock(lock_);
    idle.swap(idle_);
  }

  void FillThreadInfos(std::vector<InFlightWork>* threads) override {
    std::lock_guard lock(lock_);
    for (WA* wa = activeHead_; wa; wa = wa->anext) {
      std::source_location position = wa->dbgInfo.position();
      if (position.line() > 0) threads->push_back({objName(), wa, wa->cbarg, position});
    }
  }

  size_t activeCount() const {
    std::lock_guard lock(lock_);
    return activeCount_;
  }
  size_t availCount() const {
    std::lock_guard lock(lock_);
    return idle_.size();
  }
  uint64_t totalAllocCnt() const {
    std::lock_guard lock(lock_);
    return totalAllocCnt_;
  }

 private:
  std::unique_ptr<WA> TakeIdle() {
    std::lock_guard lock(lock_);
    if (idle_.empty()) return nullptr;
    std::unique_ptr<WA> wa = std::move(idle_.back());
    idle_.pop_back();
    return wa;
  }

  // Guards the rest, and the links of the work areas in flight. Work areas are built and
  // destroyed outside it.
  mutable std::mutex lock_;
  std::vector<std::unique_ptr<WA>> idle_;  // the last one freed is the next one used
  size_t maxFreeCount_ = 0;
  WA* activeHead_ = nullptr;  // the oldest in flight
  WA* activeTail_ = nullptr;  // the newest
  size_t activeCount_ = 0;
  uint64_t totalAllocCnt_ = 0;
};

}  // namespace kivo::fs
