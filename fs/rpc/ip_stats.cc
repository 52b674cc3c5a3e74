/*
 * Keeps the free entries as a list linked through their `in` field, so taking one needs no search.
 */
#include "fs/rpc/ip_stats.h"

#include <cstring>

namespace kivo::fs {

void IPStats::Init(std::span<uint8_t> memory) {
  const size_t count = memory.size() / sizeof(IPStat);
  // Then the two built-in entries stay, and Take answers AnyIpIndex.
  if (count <= AnyIpIndex || reinterpret_cast<uintptr_t>(memory.data()) % alignof(IPStat)) return;
  memset(memory.data(), 0, count * sizeof(IPStat));
  entries_ = {reinterpret_cast<IPStat*>(memory.data()), count};
  // Counts down, so that the lowest free index is taken first.
  for (uint32_t index = count - 1; index > AnyIpIndex; --index) GiveBack(index);
}

uint32_t IPStats::Take(const IpAddr& ip, uint16_t port) {
  const uint32_t index = lruHead_;
  if (port == 0 || index <= AnyIpIndex || index >= entries_.size()) return AnyIpIndex;
  IPStat& entry = entries_[index];
  lruHead_ = entry.in;
  entry.in = entry.out = 0;
  entry.ip.CopyFrom(ip);
  entry.port = port;
  return index;
}

void IPStats::GiveBack(uint32_t index) {
  // The shared entry never becomes free.
  if (index <= AnyIpIndex) return;
  entries_[index] = IPStat();  // the host tells by the address whether there is a peer
  entries_[index].in = lruHead_;
  lruHead_ = index;
}

}  // namespace kivo::fs
