// The DIVAs of one cluster with their addresses and ports.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

// Of fixed size, since the client also keeps it in a file, byte for byte. It points into itself: a
// copy has its `divaIpsIdx` set anew.
struct DivaIpPortInfo {
  static constexpr int kMaxIps = 100;
  static constexpr int kMaxDivas = 50;

  IpAddr divaIps[kMaxIps];             // those of one DIVA after the other
  IpAddr* divaIpsIdx[kMaxDivas] = {};  // the first address of each DIVA
  int32_t numIpsPerDiva[kMaxDivas] = {};
  uint32_t divaPort[kMaxDivas] = {};
  int32_t numDivas = 0;
  int32_t numAdditionalIpPorts = 0;  // how many more ports each DIVA has

  // Adds a DIVA with as many of its addresses as there is room for, and returns how many.
  int AddDiva(std::span<const IpAddr> ips, uint32_t port) {
    if (numDivas >= kMaxDivas) return 0;
    IpAddr* first = divaIps;
    if (numDivas > 0) first = divaIpsIdx[numDivas - 1] + numIpsPerDiva[numDivas - 1];
    const auto count = std::min<ptrdiff_t>(ips.size(), divaIps + kMaxIps - first);
    std::copy_n(ips.begin(), count, first);
    divaIpsIdx[numDivas] = first;
    numIpsPerDiva[numDivas] = static_cast<int32_t>(count);
    divaPort[numDivas++] = port;
    return static_cast<int>(count);
  }
};
static_assert(sizeof(DivaIpPortInfo) == 3208 && offsetof(DivaIpPortInfo, numDivas) == 3200);

}  // namespace kivo::fs
