// The rule for a tablet that has split, moved or is busy, for all requests that bring or want rows.
//
//   Reroute reroute(table);
//   while (true) {
//     TabletRef tablet;
//     if (int err = table.GetTabletEntry(key, &tablet)) return err;
//     int err = client.DBIncrementRPC(table, tablet->fid, &request, &response);
//     if (!Reroute::Moved(err)) return err;
//     if ((err = reroute.Follow(err, *tablet, key)) != 0) return err;
//   }
#pragma once

#include <cerrno>
#include <chrono>

#include "fs/client/fileclient/cc/inode/table_inode.h"

namespace kivo::fs {

// Serves one request through all its tries. These have no bound until the client closes.
class Reroute {
 public:
  explicit Reroute(Inode& table) : table_(&table) {}

  static constexpr bool Moved(int err) { return err == ESTALE || err == ERANGE; }

  // The tablet that was asked for the key has answered `err`, and is dropped from the cache.
  // Returns 0 when the request is to be sent again after delay(), to the tablet that holds the key
  // then. Else the error with which it fails:
  //   ESTALE  the server still names the same tablet, so it is the table that is gone
  //   that of looking the key up
  //   `err` itself when it is not one of Moved, or the client closes
  Task<int> Judge(Op& op, int err, const TabletEntry& asked, StringRef key);
  // The same for rows that were answered EAGAIN: the tablet stays.
  [[nodiscard]] int JudgeBusy();

  // None after ESTALE. Else 100 ms, and each time 100 ms more, up to a second.
  std::chrono::milliseconds delay() const { return delay_; }

  // Judge for a thread that may wait: it returns after the delay.
  [[nodiscard]] int Follow(int err, const TabletEntry& asked, StringRef key);

 private:
  [[nodiscard]] int Pause(int err);

  Inode* table_;
  std::chrono::milliseconds delay_{0};
  int pauses_ = 0;
  int hops_ = 0;  // after ESTALE
  int triesWhileClosing_ = 0;
};

}  // namespace kivo::fs
