/*
 * Keeps the DIVA ports of one cluster as a ring and decides which is asked next. One position
 * marks the current entry, a second one the master, set only when a master is first wanted.
 * Callers take a binding from Current or CurrentBut and report back to MoveOn or StayWith; both
 * compare binding pointers, so a late report about an entry that has gone marks nothing. Replace
 * discards both positions and all failure times, so no index may be kept across it.
 */
#include "fs/client/fileclient/cc/diva/diva_table.h"

#include <algorithm>
#include <random>

namespace kivo::fs {
namespace {

template <class Iterator>
void ShuffleRange(Iterator first, Iterator last) {
  // One generator per thread, seeded at its first use, so shuffling needs no lock of its own.
  static thread_local std::minstd_rand generator{std::random_device()()};
  std::shuffle(first, last, generator);
}

}  // namespace

// Returns a reference so that MoveOn can advance either position with the same code. The search
// for a master begins at the current DIVA.
int& DivaTable::Position(bool master) {
  if (!master) return curDiva_;
  if (masterDivaIdx_ < 0) masterDivaIdx_ = curDiva_;
  return masterDivaIdx_;
}

void DivaTable::StartOver() {
  curDiva_ = 0;
  masterDivaIdx_ = -1;
}

RpcBinding* DivaTable::Current(bool needsMaster) {
  return entries_.empty() ? nullptr : entries_[Position(needsMaster)].binding;
}

// A DIVA counts as asked if any of its ports was. The current entry is taken in the first round
// even if it failed lately. If it was asked, and B has 2 recent failures, C has 1 and D none, the
// result is D.
RpcBinding* DivaTable::CurrentBut(std::span<const RpcBinding* const> asked, uint64_t now) const {
  const auto wasAsked = [&](const Entry& entry) {
    return std::ranges::any_of(entries_, [&](const Entry& port) {
      return port.divaIndex == entry.divaIndex && std::ranges::count(asked, port.binding) != 0;
    });
  };
  for (const int failures : {0, 1, 2}) {  // none, that of another port, its own
    for (int step = 0; step < size(); ++step) {
      const Entry& entry = entries_[(curDiva_ + step) % size()];
      const int its = entry.IsInvalid(now) + (now - entry.portInvalidTime < kInvalidMillis);
      if ((step == 0 || its == failures) && !wasAsked(entry)) return entry.binding;
    }
  }
  return nullptr;
}

void DivaTable::StayWith(const RpcBinding* diva) {
  if (Current(false) == diva) return;
  const auto at = std::ranges::find(entries_, diva, &Entry::binding);
  if (at != entries_.end()) curDiva_ = static_cast<int>(at - entries_.begin());
}

bool DivaTable::MoveOn(const RpcBinding* failed, bool moveMaster, Failure failure, uint64_t now,
                       bool hasBeenToAll, uint64_t begin) {
  if (entries_.empty()) return false;
  int& position = Position(moveMaster);
  // Someone else has moved on already, so nothing is marked. After a full round that only helps if
  // some port hasn't failed since `begin`.
  if (entries_[position].binding != failed) {
    return !hasBeenToAll || std::ranges::any_of(entries_, [begin](const Entry& entry) {
      return entry.portInvalidTime <= begin;
    });
  }
  const auto isOut = [=](uint64_t failedAt) {
    return now - failedAt < kInvalidMillis || failedAt > begin;
  };

  if (failure != Failure::kNone) {
    const auto isSameDiva = [divaIndex = entries_[position].divaIndex](const Entry& entry) {
      return entry.divaIndex == divaIndex;
    };
    // Must be determined before the loop below sets new times. With ports p, q and r, silence on p
    // rules out p alone; if q is silent soon after, all three are out.
    const bool isSecond = std::ranges::any_of(entries_, [&](const Entry& entry) {
      return isSameDiva(entry) && isOut(entry.portInvalidTime);
    });
    const bool allFail = failure == Failure::kAll || (failure == Failure::kSilent && isSecond);
    for (Entry& entry : entries_) {
      if (!isSameDiva(entry)) continue;
      entry.divaInvalidTime = now;
      if (allFail) entry.portInvalidTime = now;
    }
    entries_[position].portInvalidTime = now;
  }
  // The first round passes over whole DIVAs that failed, the second only over failed ports. The
  // last step comes back to the starting entry, so a lone DIVA that failed with kNone is used
  // again.
  for (const bool onAnyPort : {hasBeenToAll, true}) {
    for (int step = 1; step <= size(); ++step) {
      const int next = (position + step) % size();
      const Entry& entry = entries_[next];
      if (isOut(onAnyPort ? entry.portInvalidTime : entry.divaInvalidTime)) continue;
      position = next;
      return true;
    }
  }
  position = (position + 1) % size();
  return false;
}

bool DivaTable::Contains(const RpcBinding* binding) const {
  return std::any_of(entries_.begin(), entries_.end(),
                     [binding](const Entry& entry) { return entry.binding == binding; });
}

bool DivaTable::AddDiva(std::span<RpcBinding* const> bindings) {
  uint32_t divaIndex = 0;
  // One above the highest in use, so indexes 0, 0, 2 give 3. Counting entries could hit a number
  // that is taken.
  for (const Entry& entry : entries_) divaIndex = std::max(divaIndex, entry.divaIndex + 1);
  for (RpcBinding* binding : bindings) {
    if (entries_.size() == DivaTabSz) return false;
    entries_.push_back({binding, divaIndex});
  }
  StartOver();
  return true;
}

// Mixes single ports, not whole DIVAs; divaIndex still tells which belong together.
void DivaTable::Shuffle() { ShuffleRange(entries_.begin(), entries_.end()); }

// Swaps from both ends, so the order within the groups may change. With A unreachable, A B C
// becomes C B A.
void DivaTable::PutLast(std::span<RpcBinding* const> unreachable) {
  for (int front = 0, back = size() - 1; front < back;) {
    if (std::find(unreachable.begin(), unreachable.end(), entries_[back].binding) !=
        unreachable.end()) {
      --back;
    } else {
      std::swap(entries_[front++], entries_[back]);
    }
  }
}

void DivaTable::Replace(std::vector<ListedDiva>* divas, bool shuffle) {
  const auto first = divas->begin();
  const auto unreachable =
      std::find_if(first, divas->end(), [](const ListedDiva& diva) { return !diva.isValid; });
  const auto find = [first](auto last, const RpcBinding* binding) {
    return std::find_if(first, last,
                        [binding](const ListedDiva& diva) { return diva.binding == binding; });
  };

  // Whatever stands before the current one has failed.
  auto failing = unreachable;
  // Each one found goes to the end of the reachable part, and the border moves down. With c
  // current in a b c and a new list a b c d, this gives d c b a, where b and a now count as
  // failed.
  for (int i = 0; i < curDiva_; ++i) {
    const auto diva = find(failing, entries_[i].binding);
    if (diva == failing) continue;
    diva->isValid = false;
    std::iter_swap(diva, --failing);
  }

  if (shuffle) {
    ShuffleRange(first, failing);
    ShuffleRange(unreachable, divas->end());
    // Needs the old entries, so it must precede the clear below. A current DIVA that is still
    // reachable goes to the front, so shuffling doesn't make the client switch.
    const auto current = find(unreachable, Current(false));
    if (current != unreachable) std::iter_swap(first, current);
  }

  entries_.clear();
  for (const ListedDiva& diva : *divas) entries_.push_back({diva.binding, diva.divaIndex});
  StartOver();
}

}  // namespace kivo::fs
