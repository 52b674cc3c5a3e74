/*
 * Keeps one entry for each refused writer and decides who hears of it. Add records a refusal, Tell
 * reports it to flushes, BeginWrite narrows the audience once another user writes, and Forget
 * removes it. The list changes under the mutex; `hasAny_` lets the common case without refusals
 * skip the lock.
 */
#include "fs/client/fileclient/cc/inode/refusals.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

void Refusals::Add(uint32_t writer, int err) {
  std::lock_guard lock(mutex_);
  const auto known = std::ranges::find(refusals_, writer, &Refusal::writer);
  // A repeated refusal keeps the first error but clears both flags, so everybody can be told
  // again.
  if (known == refusals_.end()) {
    refusals_.push_back({writer, err});
  } else {
    *known = {writer, known->err};
  }
  hasAny_ = true;
}

int Refusals::Tell(const Op& op) {
  if (!hasAny_) return 0;  // nobody need be looked up
  const uint32_t user = op.uid();
  int first = 0;
  std::lock_guard lock(mutex_);
  for (Refusal& refusal : refusals_) {
    if (refusal.isWritersAlone && refusal.writer != user) continue;
    // Every entry this user may hear is marked, though only the first error is returned.
    refusal.isTold = true;
    if (first == 0) first = refusal.err;
  }
  return first;
}

int Refusals::First() const {
  std::lock_guard lock(mutex_);
  return refusals_.empty() ? 0 : refusals_.front().err;
}

int Refusals::BeginWrite(uint32_t writer) {
  if (!hasAny_) return 0;
  std::lock_guard lock(mutex_);
  int own = 0;
  for (Refusal& refusal : refusals_) {
    if (refusal.writer == writer) {
      own = refusal.err;
    } else {
      // What no flush has told yet stays open to all, so it is not lost.
      refusal.isWritersAlone = refusal.isTold;
    }
  }
  return own;
}

int Refusals::Of(uint32_t writer) const {
  if (!hasAny_) return 0;
  std::lock_guard lock(mutex_);
  const auto own = std::ranges::find(refusals_, writer, &Refusal::writer);
  return own == refusals_.end() ? 0 : own->err;
}

void Refusals::Forget(uint32_t writer, bool ifTold) {
  if (!hasAny_) return;
  std::lock_guard lock(mutex_);
  std::erase_if(refusals_, [&](const Refusal& refusal) {
    return refusal.writer == writer && (refusal.isTold || !ifTold);
  });
  hasAny_ = !refusals_.empty();
}

}  // namespace kivo::fs
