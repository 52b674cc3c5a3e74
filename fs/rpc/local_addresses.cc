/*
 * Gathers this host's usable addresses from the interface list and the environment, then answers
 * lookups on them. Load parses the subnets first because Fault tests each interface against them,
 * keeps the survivors in local_, and then takes the external addresses that are not local.
 * LoadWithoutNetlink builds the same kind of chain from ioctl results and hands it to Load. The
 * lookups only read, so a load has to be complete before other threads ask.
 */
#include "fs/rpc/local_addresses.h"

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "fs/common/net/nodeutil.h"
#include "fs/common/unique_fd.h"
#include "fs/common/words.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

std::string WithoutSpaces(std::string_view text) {
  std::string kept(text);
  // isspace is undefined for most negative values, so each char is taken as unsigned.
  std::erase_if(kept, [](unsigned char c) { return isspace(c); });
  return kept;
}

// An unset variable reads as empty text, since callers turn the result into a std::string_view,
// which cannot be built from null.
const char* Setting(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

std::string HostName(const sockaddr* address) {
  char name[NI_MAXHOST];
  socklen_t length = address->sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
  // NI_NAMEREQD makes a missing name an error; otherwise getnameinfo would return the numeric
  // address as the name.
  int err = getnameinfo(address, length, name, sizeof name, nullptr, 0, NI_NAMEREQD);
  return err ? "" : name;
}

}  // namespace

std::vector<Subnet> ExtractSubnets(std::string_view text) {
  std::vector<Subnet> subnets;
  // The views in left and piece point into this copy, so it has to outlive the loop.
  const std::string list = WithoutSpaces(text);
  std::string_view left = list, piece;
  while (!(piece = NextWord(&left, ',')).empty()) {
    Subnet subnet;
    if (!subnet.address.parseSubnet(piece, &subnet.prefixLength)) continue;
    subnets.push_back(subnet);
    if (subnets.size() == MaxSubnets) {
      RPC_LOG("RpcServer: reached max number of subnets:%zu", MaxSubnets);
      break;
    }
  }
  return subnets;
}

bool IpInGivenSubnets(const IpAddr& ip, std::span<const Subnet> subnets) {
  return subnets.empty() || std::ranges::any_of(subnets, [&](const Subnet& subnet) {
           return ip.inSubnetRange(subnet.address, subnet.prefixLength);
         });
}

// Appends to ips and ports, and may have added entries before it returns false. Load therefore
// passes temporaries and leaves its members alone on failure.
bool ExtractExternalIPs(std::string_view text, std::vector<IpAddr>* ips, externalPorts_t* ports) {
  const std::string setting = WithoutSpaces(text);
  std::string_view left = setting, piece;
  std::string_view addresses = NextWord(&left, ';'), groups = NextWord(&left, ';');
  while (!(piece = NextWord(&addresses, ',')).empty()) {
    IpAddr ip;
    if (!ip.parseString(std::string(piece), false)) {
      RPC_LOG("KIVO_EXTERNAL: Invalid IP Address %s", std::string(piece).c_str());
      return false;
    }
    if (ips->size() < LocalAddresses::kMax) ips->push_back(ip);
  }
  // The instances drive the loop: groups past the 32nd are not read, and an instance without a
  // group gets no ports. "5660,5661:5670" gives two ports to instance 0 and one to instance 1.
  for (instancePorts_t& own : ports->instances) {
    std::string_view group = NextWord(&groups, ':');
    while (!(piece = NextWord(&group, ',')).empty()) {
      const std::string number(piece);
      char* end;
      auto port = static_cast<uint16_t>(strtoul(number.c_str(), &end, 0));
      // strtoul leaves end at the start when it finds no number, which tells "abc" from a real 0.
      if (end == number.c_str()) {
        RPC_LOG("KIVO_EXTERNAL: Invalid Port Number %s", number.c_str());
        return false;
      }
      if (own.numPorts < static_cast<int>(own.ports.size())) own.ports[own.numPorts++] = port;
    }
  }
  return true;
}

// Why an address is not to be used; null when it is.
const char* LocalAddresses::Fault(const IpAddr& ip, const std::string& device) const {
  if (!ip.has_address()) return "unsupported family";
  if (device.find(":~k") != device.npos) return "virtual interface of the cluster software";
  if (ip.isLinkLocal()) return "link-local";
  if (IsLocalIP(ip)) return "already added";
  if (!ip.isLoopBack() && !IpInGivenSubnets(ip, subnets_)) return "subnet not allowed";
  return nullptr;
}

void LocalAddresses::Load(const ifaddrs* interfaces, bool populateHostNames) {
  subnets_ = ExtractSubnets(Setting("KIVO_SUBNETS"));
  honourSubnets_ = Setting("KIVO_SOURCE_HONOUR_SUBNETS") == std::string_view("true");

  for (const ifaddrs* at = interfaces; at && local_.size() < kMax; at = at->ifa_next) {
    if (!(at->ifa_flags & IFF_UP) || !at->ifa_addr) continue;
    std::string device(at->ifa_name ? at->ifa_name : "");
    IpAddr ip;
    ip.CopyFrom(at->ifa_addr);
    const char* fault = Fault(ip, device);
    RPC_TRACE(fault ? 5 : 3, "RpcServer: interface %s, IP %s: %s", device.c_str(),
              ip.toString().c_str(), fault ? fault : "added");
    if (fault) continue;
    local_.push_back({ip, device});
    if (!populateHostNames || ip.isLoopBack()) continue;
    std::string name = HostName(at->ifa_addr);
    if (!name.empty() && std::ranges::count(hostnames_, name) == 0) hostnames_.push_back(name);
  }
  if (GetLocalIpAddresses().empty()) {
    RPC_LOG("RpcServer: NO Local IPs. Is KIVO_SUBNETS set correctly?");
  }

  std::vector<IpAddr> external;
  externalPorts_t ports = {};
  if (!ExtractExternalIPs(Setting("KIVO_EXTERNAL"), &external, &ports)) return;
  // Needs the finished local_: an external address that this host owns is dropped, and ipset tells
  // whether any is left.
  std::erase_if(external, [this](const IpAddr& ip) { return IsLocalIP(ip); });
  ports.ipset = !external.empty();
  external_ = std::move(external);
  externalPorts_ = ports;
}

void LocalAddresses::LoadWithoutNetlink(bool populateHostNames) {
  std::array<ifreq, 64> found;
  ifconf list = {};
  // SIOCGIFCONF reads the buffer's size from ifc_len and stores the bytes used there; setting 0
  // after a failure makes the list empty.
  list.ifc_len = sizeof found;
  list.ifc_req = found.data();
  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (ioctl(socket.get(), SIOCGIFCONF, &list) != 0) list.ifc_len = 0;
  std::vector<ifaddrs> interfaces(list.ifc_len / sizeof(ifreq));
  for (size_t i = 0; i < interfaces.size(); ++i) {
    ifreq state = found[i];  // the flags take the place of the address
    if (ioctl(socket.get(), SIOCGIFFLAGS, &state) != 0) state.ifr_flags = 0;
    interfaces[i].ifa_name = found[i].ifr_name;
    // ifr_flags is a signed short; the cast keeps a set top bit from spreading into the upper bits
    // of ifa_flags.
    interfaces[i].ifa_flags = static_cast<uint16_t>(state.ifr_flags);
    interfaces[i].ifa_addr = &found[i].ifr_addr;
    if (i > 0) interfaces[i - 1].ifa_next = &interfaces[i];
  }
  Load(interfaces.data(), populateHostNames);
}

const LocalAddresses::Local* LocalAddresses::Find(const IpAddr& ip) const {
  auto found = std::ranges::find_if(local_, [&](const Local& at) { return at.ip.Equals(ip); });
  return found == local_.end() ? nullptr : &*found;
}

std::vector<IpAddr> LocalAddresses::GetLocalIpAddresses(IpFamily family) const {
  std::vector<IpAddr> ips;
  for (const Local& local : local_) {
    bool wanted = family == IPUNSPEC || family == local.ip.get_ipfamily();
    if (wanted && !local.ip.isLoopBack()) ips.push_back(local.ip);
  }
  return ips;
}

bool LocalAddresses::IsIpOperational(const IpAddr& ip) const {
  const Local* owner = Find(ip);
  return !owner || IsOperational(owner->device);
}

std::vector<IpAddr> LocalAddresses::GetLocalIpSources(const IpAddr& target) const {
  if (!target.has_address()) return {};
  std::vector<IpAddr> ips = GetLocalIpAddresses(target.get_ipfamily());
  // The shuffle comes first, and the stable partition keeps its order within both groups. The
  // generator is local to the call, so threads share no state.
  std::ranges::shuffle(ips, std::minstd_rand(std::random_device()()));
  std::ranges::stable_partition(ips, [&](const IpAddr& ip) {
    return std::ranges::any_of(subnets_, [&](const Subnet& subnet) {
      return target.inSubnetRange(subnet.address, subnet.prefixLength) &&
             ip.inSubnetRange(subnet.address, subnet.prefixLength);
    });
  });
  return ips;
}

}  // namespace kivo::fs
