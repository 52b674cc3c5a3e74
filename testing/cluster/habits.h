// What servers may do, and those of a stand-in cluster do only when told to. Any thread may switch
// a habit at any time; 0 is off.
//
//   cluster.habits.terse = 1;
#pragma once

#include <atomic>
#include <map>
#include <string>

#include "fs/common/errors.h"

namespace kivo::fs::standin {

struct Habits {
  std::atomic<int> terse;  // replies lack the entry that was made, unless attributes are asked
  std::atomic<int> storedCounts;  // a write's reply counts the bytes as they are stored, compressed
  std::atomic<int> endAtHoles;    // a chunk's data ends behind what was last written to it
  std::atomic<int> pageEachBlock;  // by RDMA each plain block begins on a page of its own
  std::atomic<int> capacityMb;     // what all files may hold; what is more gets 28
  std::atomic<int> absentMillis;   // a file server that has restarted is not listed for so long
  std::atomic<int> retriedScans;   // each so many-th step of a scan gets 20028 or 20025 in turn
  std::atomic<int> repeatDeals;    // each heartbeat is answered with the group's assignment
  std::atomic<int> parkNotified;   // partitions are parked only after a notification call
  std::atomic<int> judgeData;      // each read and write needs its caller's right, as it is by then

  // What the next step of a scan is answered.
  int ScanStatus() {
    const int every = retriedScans;
    const int scan = every == 0 ? 1 : ++scans_;
    if (every == 0 || scan % every != 0) return 0;
    return scan / every % 2 != 0 ? kErrQuickRetry : kErrAuthenticateAgain;
  }

  // For programs.
  std::map<std::string, std::atomic<int>*> ByName() {
    return {{"terse", &terse},
            {"storedCounts", &storedCounts},
            {"endAtHoles", &endAtHoles},
            {"pageEachBlock", &pageEachBlock},
            {"capacityMb", &capacityMb},
            {"absentMillis", &absentMillis},
            {"retriedScans", &retriedScans},
            {"repeatDeals", &repeatDeals},
            {"parkNotified", &parkNotified},
            {"judgeData", &judgeData}};
  }

 private:
  std::atomic<int> scans_;
};

}  // namespace kivo::fs::standin
