// How many calls came from each peer and how many went to it, in memory that the host reads.
#pragma once

#include <cstdint>
#include <span>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

struct IPStat {
  uint32_t in = 0;  // of a free entry: the index of the next one
  uint32_t out = 0;
  IpAddr ip;
  uint16_t port = 0;
  uint16_t hnext = 0;
};
static_assert(sizeof(IPStat) == 36 && offsetof(IPStat, port) == 32);

// The table of a module. Entries are taken and given back under its wkBindingMtx, and counted on
// its thread.
class IPStats {
 public:
  // Shared by the peers that have none of their own. Entry 0 is never used.
  static constexpr uint32_t AnyIpIndex = 1;

  IPStats() = default;
  IPStats(const IPStats&) = delete;
  IPStats& operator=(const IPStats&) = delete;

  // Before the module runs. Memory without room for those two is not used.
  void Init(std::span<uint8_t> memory);

  uint32_t Take(const IpAddr& ip, uint16_t port);
  void GiveBack(uint32_t index);
  IPStat& operator[](uint32_t index) { return entries_[index]; }

 private:
  IPStat ipStat_[2];
  std::span<IPStat> entries_ = ipStat_;
  uint32_t lruHead_ = 0;  // the first free entry, or 0
};

}  // namespace kivo::fs
