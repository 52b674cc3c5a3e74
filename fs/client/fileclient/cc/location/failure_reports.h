// Who tells the DIVA that a server has failed. Thousands of operations find that out at once, and
// the DIVA must not have to answer them all.
#pragma once

#include <cerrno>
#include <compare>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/old_entries.h"

namespace kivo::fs {

class FailureReports {
 public:
  struct Failure {
    uint32_t cid;
    int serverId;
    uint32_t uid;
    bool waits;  // who tells goes on until there is a DIVA
    auto operator<=>(const Failure&) const = default;
  };

  // True if the caller is to tell, and to call Told then. Of those who came together that is one in
  // a tenth of a second, for two seconds: whoever tells goes on until there is an outcome, so these
  // are enough. The others look again a little later, until there is an outcome of what was told
  // since they `came`: an older one may be outdated. Nobody waits for one particular answer, which
  // may never come.
  bool MayTell(const Failure& failure, uint64_t came, std::optional<int>* outcome) {
    std::lock_guard lock(mutex_);
    const uint64_t now = NowMillis();
    if (const auto known = reports_.find(failure); known != reports_.end()) {
      const Report& last = known->second;
      if (last.answeredTime >= came) {
        if (!CanGoOn(last.outcome)) return true;
        *outcome = last.outcome;
        return false;
      }
      const bool isToldEnough = last.time >= came + 2000;
      if (now - last.time < (isToldEnough ? kLongMillis : 100)) return false;
    }
    old_.Drop(reports_, [=](const Report& report) { return now - report.time >= kLongMillis; });
    reports_[failure].time = now;
    return true;
  }

  // `time` is when the caller began to tell.
  void Told(const Failure& failure, uint64_t time, int outcome) {
    std::lock_guard lock(mutex_);
    Report& last = reports_[failure];
    if (time < last.answeredTime) return;
    last.answeredTime = time;
    last.outcome = outcome;
  }

 private:
  static constexpr uint64_t kLongMillis = 120'000;  // after that all who told may have vanished

  struct Report {
    uint64_t time = 0;          // when somebody last began to tell
    uint64_t answeredTime = 0;  // when the newest began that was answered
    int outcome = 0;            // of that one
  };
  // What would end an operation, each has to hear for itself.
  static bool CanGoOn(int outcome) {
    return outcome == 0 || outcome == EAGAIN || outcome == ECONNRESET;
  }

  std::mutex mutex_;  // guards what follows
  std::map<Failure, Report> reports_;
  OldEntries old_;
};

}  // namespace kivo::fs
