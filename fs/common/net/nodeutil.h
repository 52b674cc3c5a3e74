// Facts about this node, its network interfaces and this process, and small address helpers.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>

#include "fs/common/export.h"

namespace kivo::fs {

class IpAddr;

// Memory of this process in kilobytes: its data segment, and what of it lies in memory.
struct VMInfo {
  uint64_t vmData = 0;
  uint64_t vmRSS = 0;
};
[[nodiscard]] int GetVMInfo(VMInfo* info);

// Stores the IPv4 addresses of a host, in network order, as many as fit. -1 for an unknown name.
[[nodiscard]] int GetIpv4AddrByName(const std::string& name, std::span<uint32_t> addresses,
                                    unsigned* count);

// Between an address and its 4 or 16 bytes in network order. False for any other length, and when
// the buffer is too short. The address keeps its flags.
bool BytesToIpAddr(const uint8_t* bytes, uint32_t length, IpAddr* ipaddr);
bool IpAddrToBytes(const IpAddr& ipaddr, uint8_t* bytes, uint32_t length);

// The text of an interface's hardware address, "0a:1b:...".
[[nodiscard]] int GetMacAddress(const std::string& device, std::string* mac);
bool IsConnected(const std::string& device);    // has a carrier
bool IsOperational(const std::string& device);  // is up

// A hardware address that tells this node from others: that of the first connected interface with
// an address of its own. -1 when there is none.
[[nodiscard]] int GetOneMacAddress(std::array<uint8_t, 6>* mac);

// Renames a log file that has reached its size to NAME.1, NAME.1 to NAME.2 and so on, so that
// `files` files remain, and opens the streams anew. `second` may be null.
[[nodiscard]] KIVO_EXPORT int CheckLogFileRollOver(const char* name, int64_t sizeInMb, int files,
                                                   FILE* primary, FILE* second);

// Writes a decimal number without allocating, and returns its length. A buffer that is too short
// gets the last digits.
KIVO_EXPORT uint64_t safe_itoa(int64_t value, char* buffer, uint64_t length);

}  // namespace kivo::fs
