// The addresses of this host, and the ranges of addresses that settings allow.
#pragma once

#include <ifaddrs.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

struct Subnet {
  IpAddr address;
  uint8_t prefixLength;
};

// "10.0.0.0/8, fd00::/16": the first MaxSubnets pieces that parse; the others are left out.
inline constexpr size_t MaxSubnets = 4;
std::vector<Subnet> ExtractSubnets(std::string_view text);

// Without subnets every address is allowed.
bool IpInGivenSubnets(const IpAddr& ip, std::span<const Subnet> subnets);

// The ports by which peers outside reach the modules of each RPC instance.
struct instancePorts_t {
  std::array<uint16_t, 4> ports;
  int numPorts;
};
struct externalPorts_t {
  std::array<instancePorts_t, 32> instances;
  bool ipset;  // there are external addresses
};

// "10.2.0.7,10.2.0.8;5660,5661:5670": addresses, then the ports of each instance's modules. False
// for a text with an address or a port that does not parse.
bool ExtractExternalIPs(std::string_view text, std::vector<IpAddr>* ips, externalPorts_t* ports);

// Read once when an RPC module starts, then only read, from any thread.
class LocalAddresses {
 public:
  static constexpr size_t kMax = 16;  // addresses of each kind

  // Takes the usable interfaces and the settings of the environment:
  //   KIVO_SUBNETS                the subnets whose interfaces are used
  //   KIVO_SOURCE_HONOUR_SUBNETS  "true": connections leave from an address chosen by subnet
  //   KIVO_EXTERNAL               how peers outside reach this host (ExtractExternalIPs)
  void Load(const ifaddrs* interfaces, bool populateHostNames);
  // The same where getifaddrs fails, since a service may be denied netlink: the IPv4 addresses.
  void LoadWithoutNetlink(bool populateHostNames);

  bool empty() const { return local_.empty(); }
  bool IsLocalIP(const IpAddr& ip) const { return Find(ip); }
  // Without loopback and link-local addresses; of both families, or of one.
  std::vector<IpAddr> GetLocalIpAddresses(IpFamily family = IPUNSPEC) const;
  const std::vector<std::string>& GetLocalHostnames() const { return hostnames_; }
  const std::vector<IpAddr>& GetExternalIPAddresses() const { return external_; }
  const externalPorts_t& GetExternalPorts() const { return externalPorts_; }

  // Whether the interface that owns the address is up. One that nobody owns counts as up.
  bool IsIpOperational(const IpAddr& ip) const;

  // Where a connection to the target may leave from, best first: the addresses that share a
  // subnet with it, then the others of its family, each group in random order.
  bool HonoursSubnets() const { return honourSubnets_ && !subnets_.empty(); }
  std::vector<IpAddr> GetLocalIpSources(const IpAddr& target) const;

 private:
  struct Local {
    IpAddr ip;
    std::string device;
  };

  const char* Fault(const IpAddr& ip, const std::string& device) const;
  const Local* Find(const IpAddr& ip) const;

  std::vector<Local> local_;
  std::vector<std::string> hostnames_;
  std::vector<Subnet> subnets_;
  bool honourSubnets_ = false;
  std::vector<IpAddr> external_;
  externalPorts_t externalPorts_ = {};
};

}  // namespace kivo::fs
