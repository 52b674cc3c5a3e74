// The DIVAs of one cluster in the order in which they are asked. A DIVA has an entry for each of
// its ports. When one fails, other DIVAs are asked first, since the host may be down; but the port
// alone may be closed to this client, so the DIVA's others come after them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

class RpcBinding;

// One port of a DIVA, as the DIVAs list themselves.
struct ListedDiva {
  std::vector<IpAddr> ips;
  uint16_t port;
  uint32_t divaIndex;  // which DIVA it is
  bool isValid;        // reachable
  RpcBinding* binding = nullptr;
};

// Plain data: its owner locks.
class DivaTable {
 public:
  static constexpr int DivaTabSz = 50;
  static constexpr uint64_t kInvalidMillis = 120'000;  // for so long nobody asks a DIVA that failed

  struct Entry {
    RpcBinding* binding;
    uint32_t divaIndex;
    uint64_t divaInvalidTime = 0;  // when the DIVA failed last, in milliseconds
    uint64_t portInvalidTime = 0;  // the same for this port

    bool IsInvalid(uint64_t now) const { return now - divaInvalidTime < kInvalidMillis; }
  };

  // What a failure tells of the DIVA's other ports.
  enum class Failure {
    kNone,     // the DIVA works, but cannot answer this request
    kRefused,  // nothing
    kSilent,   // the host may be down: one more is tried
    kAll,      // they won't do either
  };

  const std::vector<Entry>& entries() const { return entries_; }
  int size() const { return static_cast<int>(entries_.size()); }
  int curDiva() const { return curDiva_; }
  int masterDivaIdx() const { return masterDivaIdx_; }
  bool Contains(const RpcBinding* binding) const;

  // The one to ask next; null in an empty table. While no master is known, it is tried for one.
  RpcBinding* Current(bool needsMaster);

  // The current one or, if that DIVA is among the `asked`, the next of the others. Those that
  // failed of late come last. Null when all were asked.
  RpcBinding* CurrentBut(std::span<const RpcBinding* const> asked, uint64_t now) const;
  // This one has answered: it is the current one from now on.
  void StayWith(const RpcBinding* diva);

  // Makes the next usable one current, or the master, unless another thread has done so since
  // `failed` was asked. False when none is usable: then each has its turn, since one may be back.
  // After a round of all usable ones it gives the other ports of those that failed, too. What has
  // failed after `begin`, when the request began, is not usable for it, however long ago that was:
  // a few silent DIVAs take longer to time out than kInvalidMillis.
  bool MoveOn(const RpcBinding* failed, bool moveMaster, Failure failure, uint64_t now,
              bool hasBeenToAll = false, uint64_t begin = UINT64_MAX);

  // ---- Changes. The first entry is the current one afterwards, and no master is known.

  // Adds one DIVA with its bindings. False when there is no room for all of them.
  bool AddDiva(std::span<RpcBinding* const> bindings);
  // Moves these to the end.
  void PutLast(std::span<RpcBinding* const> unreachable);
  void Shuffle();
  // Takes over what a DIVA listed: at most DivaTabSz entries, the reachable ones first. Brings the
  // list into the order of the new table: those that failed here since the last list come after the
  // other reachable ones, and count as unreachable from now on.
  void Replace(std::vector<ListedDiva>* divas, bool shuffle);

 private:
  int& Position(bool master);
  void StartOver();

  std::vector<Entry> entries_;
  int curDiva_ = 0;
  int masterDivaIdx_ = -1;  // -1: not known
};

}  // namespace kivo::fs
