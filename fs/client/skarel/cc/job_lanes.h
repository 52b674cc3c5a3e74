// Jobs that wait for servers. Those of one lane run one after the other. The threads serve all
// lanes of the process that have the same name. A silent server holds up its own lanes and nothing
// else: others take the place of threads that are stuck, which the few of the write queue could not
// promise. Of many lanes that ask the same container only a few have a thread at a time, so that no
// server can take them all; they take turns, a job each.
#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/base/thread_identity.h"

namespace kivo::fs {

class KivClient;

// Whom a lane's jobs ask, and what for: lanes with different purposes are counted apart, so that no
// heartbeat waits for a request to the group, no commit for either, and no look-up that the cache
// can answer for a scan.
struct JobPlace {
  enum Purpose { kAny, kGroup, kHeartbeats, kScans };

  KivClient* client = nullptr;  // null while only a name is known, for which `cid` stands
  uint32_t cid = 0;
  Purpose purpose = kAny;
  // Who else may keep them waiting, and is counted apart: the consumer whose callbacks they need,
  // or else the user in whose name they ask, which JobLanes fills in.
  size_t who = 0;
  auto operator<=>(const JobPlace&) const = default;
};

class JobLanes {
 public:
  using Lane = std::pair<const void*, uint64_t>;

  // Jobs that wait for those of other lanes need a name of their own. All jobs act for the user.
  explicit JobLanes(const char* threadName, const SavedIdentity& user = {});

  // `owner`, which keeps this object alive, is held until the job has run. A lane's place is that
  // of its first job.
  void Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job,
           const JobPlace& place);

 private:
  struct Turn;
  class Threads;

  bool Drain(const Turn& turn);

  Threads& threads_;
  const size_t user_;  // a number; 0 for the process's own
  std::mutex mutex_;   // guards what follows
  std::map<Lane, std::deque<std::function<void()>>> lanes_;
};

}  // namespace kivo::fs
