/*
 * Gathers facts about this machine from the kernel's text files and interface list, converts
 * addresses to and from bytes, and rolls log files over. GetOneMacAddress joins the network parts:
 * it walks the interfaces, lets HasOwnAddress and IsConnected turn some away, and parses the text
 * that GetMacAddress reads. Device facts all pass through ReadDeviceFact, which gives 0 or an
 * error number. IpAddr holds IPv4 in host order, so the helpers swap it where they deal in network
 * order.
 */
#include "fs/common/net/nodeutil.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>

#include "fs/common/net/ipaddr.h"
#include "fs/common/trace/rotating_file.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

// Reads the first line of one of the files in which the kernel describes a network interface.
int ReadDeviceFact(const std::string& device, const char* fact, std::string* line) {
  // A stream need not set errno when it fails, as with an empty file, so a stale value must not be
  // taken for the cause. ENODATA then stands in, and a failure never returns 0.
  errno = 0;
  std::ifstream file("/sys/class/net/" + device + "/" + fact);
  if (file && std::getline(file, *line)) return 0;
  return errno != 0 ? errno : ENODATA;
}

struct FreeInterfaces {
  void operator()(ifaddrs* interfaces) const { freeifaddrs(interfaces); }
};

// Whether the interface has an address by which other nodes know this one.
bool HasOwnAddress(const ifaddrs& interface) {
  if (interface.ifa_addr == nullptr || (interface.ifa_flags & IFF_SLAVE) != 0) return false;
  IpAddr ipaddr;
  // The list also has entries of other families, such as link-layer ones; they leave ipaddr empty
  // and drop out at has_address.
  ipaddr.CopyFrom(interface.ifa_addr);
  return ipaddr.has_address() && !ipaddr.isLoopBack() && !ipaddr.isLinkLocal();
}

}  // namespace

int GetVMInfo(VMInfo* info) {
  *info = {};
  const char* path = "/proc/self/status";
  std::ifstream file(path);
  if (!file) {
    const int err = errno;
    PrintError("Unable to open %s. %s, %d.", path, strerror(err), err);
    return err;
  }
  for (std::string line; std::getline(file, line);) {
    // A pattern stores its number only on the line that begins with its name; a value that no line
    // gives stays 0.
    sscanf(line.c_str(), "VmData: %lu", &info->vmData);
    sscanf(line.c_str(), "VmRSS: %lu", &info->vmRSS);
  }
  return 0;
}

int GetIpv4AddrByName(const std::string& name, std::span<uint32_t> addresses, unsigned* count) {
  *count = 0;
  const HostAnswers answers = ResolveHost(name, IPV4);
  if (answers == nullptr) return -1;
  for (const addrinfo* answer = answers.get(); answer != nullptr && *count < addresses.size();
       answer = answer->ai_next) {
    IpAddr ipaddr;
    ipaddr.CopyFrom(answer->ai_addr);
    addresses[(*count)++] = htonl(ipaddr.ipv4());
  }
  return 0;
}

bool BytesToIpAddr(const uint8_t* bytes, uint32_t length, IpAddr* ipaddr) {
  if (bytes == nullptr || ipaddr == nullptr || (length != 4 && length != 16)) return false;
  const uint8_t flags = ipaddr->get_flags();
  if (length == 4) {
    uint32_t address;
    memcpy(&address, bytes, sizeof address);
    ipaddr->CopyFrom(ntohl(address));
  } else {
    ipaddr->CopyFrom(bytes, length);
  }
  ipaddr->set_flags(flags);
  return true;
}

bool IpAddrToBytes(const IpAddr& ipaddr, uint8_t* bytes, uint32_t length) {
  if (bytes == nullptr) return false;
  if (ipaddr.has_ipv4() && length >= 4) {
    const uint32_t address = htonl(ipaddr.ipv4());
    memcpy(bytes, &address, sizeof address);
    return true;
  }
  if (ipaddr.has_ipv6() && length >= 16) {
    ipaddr.ipv6(bytes, 16);
    return true;
  }
  return false;
}

int GetMacAddress(const std::string& device, std::string* mac) {
  return ReadDeviceFact(device, "address", mac);
}

bool IsConnected(const std::string& device) {
  std::string carrier;
  // An interface that is down refuses the read, which counts as no carrier.
  return ReadDeviceFact(device, "carrier", &carrier) == 0 && !carrier.starts_with('0');
}

bool IsOperational(const std::string& device) {
  std::string state;
  return ReadDeviceFact(device, "operstate", &state) == 0 && SameWord(state, "up");
}

int GetOneMacAddress(std::array<uint8_t, 6>* mac) {
  ifaddrs* list = nullptr;
  if (const int err = getifaddrs(&list)) {
    PrintError("Devices not found: %d\n", err);
    return err;
  }
  const std::unique_ptr<ifaddrs, FreeInterfaces> interfaces(list);
  for (const ifaddrs* next = list; next != nullptr; next = next->ifa_next) {
    if (!HasOwnAddress(*next) || !IsConnected(next->ifa_name)) continue;
    std::string text;
    if (const int err = GetMacAddress(next->ifa_name, &text)) {
      PrintError("Device %s MAC address not found, err %d, skipped\n", next->ifa_name, err);
      continue;
    }
    uint8_t* byte = mac->data();
    // Bytes are stored as they are matched, so text that fails partway leaves mac partly written
    // when the search goes on.
    if (sscanf(text.c_str(), "%02hhx:%02hhx:%02hhx:%02hhx:%02hhx:%02hhx", byte, byte + 1, byte + 2,
               byte + 3, byte + 4, byte + 5) == 6) {
      return 0;
    }
  }
  return -1;
}

int CheckLogFileRollOver(const char* name, int64_t sizeInMb, int files, FILE* primary,
                         FILE* second) {
  if (name == nullptr) return 0;
  struct stat status;
  if (stat(name, &status) != 0) return errno;
  // A file of exactly the limit is shifted. With fewer than two files no older one may be kept, so
  // the log just grows.
  if (status.st_size < sizeInMb * 1024 * 1024 || files < 2) return 0;

  (void)ShiftLogFiles(name, files);  // if it can't, the file goes on
  // An open stream follows the renamed file, so each has to be opened again by name to reach the
  // new one.
  for (FILE* stream : {primary, second}) {
    if (stream != nullptr && freopen(name, "a+", stream) == nullptr) return errno;
  }
  return 0;
}

uint64_t safe_itoa(int64_t value, char* buffer, uint64_t length) {
  if (length == 0) return 0;
  // Just enough for the longest value, -9223372036854775808: a sign and 19 digits, without a
  // terminator.
  char text[20];
  const char* end = std::to_chars(text, std::end(text), value).ptr;
  // For -12345 and length 4, min(6, 3) = 3 characters are copied from the end: 345.
  const uint64_t written = std::min<uint64_t>(end - text, length - 1);
  memcpy(buffer, end - written, written);
  buffer[written] = 0;
  return written;
}

}  // namespace kivo::fs
