/*
 * Walks the host's interface addresses, turns each usable one into an InterfaceInfo record, and
 * compares two such lists to tell whether the network has changed. ListDevices reads the subnet
 * filter from the environment once per call; Describe then judges each address and fills its
 * record, to which the server id and host name are added. A device with several addresses gives
 * several records. No state is kept here: the caller holds the earlier list and hands it to
 * ChangeInDeviceInfo.
 */
#include "fs/client/fileclient/cc/registration/devices.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <memory>

#include "fs/common/net/nodeutil.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/nodeutil_wire.h"
#include "fs/rpc/local_addresses.h"

namespace kivo::fs {
namespace {

// The filter is on only when the switch is exactly "true" and KIVO_SUBNETS is set. "TRUE" is
// logged as invalid and gives an empty list, just as an unset switch or "false" does.
std::vector<Subnet> WantedSubnets() {
  const char* honour = getenv("NFS_LOOPBACK_HONOUR_SUBNETS");
  const char* subnets = getenv("KIVO_SUBNETS");
  if (!honour || !subnets || honour == std::string_view("false")) return {};
  if (honour == std::string_view("true")) return ExtractSubnets(subnets);
  KTRACE(Cidcache, Err, "Invalid value specified for NFS_LOOPBACK_HONOUR_SUBNETS: %s", honour);
  return {};
}

// False for an address that is of no use.
bool Describe(const ifaddrs& entry, std::span<const Subnet> subnets, InterfaceInfo* device) {
  const char* name = entry.ifa_name;
  if (!IsConnected(name)) {
    KTRACE(Cidcache, Debug, "Device %s is not connected, skipped", name);
    return false;
  }
  std::string mac;
  if (int err = GetMacAddress(name, &mac)) {
    KTRACE(Cidcache, Debug, "Device %s does not have MAC address, err %d, skipped", name, err);
    return false;
  }
  // CompareInterFaceInfo compares this text exactly, so a mere difference in case must not look
  // like a new device: 0A:1B becomes 0a:1b.
  for (char& c : mac) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  KTRACE(Cidcache, Debug, "Device %s found mac address %s", name, mac.c_str());

  IpAddr ip, netmask;
  ip.CopyFrom(entry.ifa_addr);
  if (entry.ifa_netmask) netmask.CopyFrom(entry.ifa_netmask);
  if (!ip.has_address() || ip.isLoopBack() || ip.isLinkLocal() || entry.ifa_flags & IFF_SLAVE) {
    KTRACE(Cidcache, Debug,
           "Device %s (%s) with invalid, loopback, linklocal address or slave of load-balancer, "
           "skipped",
           name, ip.toString().c_str());
    return false;
  }
  if (!IpInGivenSubnets(ip, subnets)) {
    KTRACE(Cidcache, Debug, "Device %s (%s) filtered by subnet prefix range KIVO_SUBNETS, skipped",
           name, ip.toString().c_str());
    return false;
  }
  device->set_devicename(name);
  device->set_macaddress(mac);
  // An IPv4 address goes into the plain ip field, another one into the message hostipaddr; the
  // netmask is split likewise, and stays unset if the entry has none.
  ip.has_ipv4() ? device->set_ip(ip.ipv4()) : ip.toIpAddrMsg(device->mutable_hostipaddr());
  if (netmask.has_ipv4()) device->set_netmask(netmask.ipv4());
  if (netmask.has_ipv6()) netmask.toIpAddrMsg(device->mutable_netmaskipaddr());
  return true;
}

}  // namespace

void ListDevices(uint64_t serverId, const std::string& hostname, Devices* devices) {
  const std::vector<Subnet> subnets = WantedSubnets();
  ifaddrs* first = nullptr;
  if (int result = getifaddrs(&first)) {
    KTRACE(Cidcache, Err, "Devices not found: %d", result);
    return;
  }
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(first, freeifaddrs);
  for (const ifaddrs* at = first; at; at = at->ifa_next) {
    // An entry may come without an address, or with a link-level one; neither family passes the
    // test below.
    const int family = at->ifa_addr ? at->ifa_addr->sa_family : AF_UNSPEC;
    InterfaceInfo device;
    if ((family != AF_INET && family != AF_INET6) || !Describe(*at, subnets, &device)) continue;
    device.set_serverid(static_cast<int64_t>(serverId));
    device.set_hostname(hostname);
    *devices->Add() = std::move(device);
  }
}

// This is no ordering: any difference gives 1, so it can't serve for sorting. The server id is not
// compared.
int CompareInterFaceInfo(const InterfaceInfo& a, const InterfaceInfo& b) {
  const auto same = [](bool hasOne, const IpAddrMsg& one, bool hasOther, const IpAddrMsg& other) {
    return hasOne == hasOther && (!hasOne || IsEqualIpAddrMsgProto(&one, &other));
  };
  return !(
      a.ip() == b.ip() && a.netmask() == b.netmask() &&
      same(a.has_hostipaddr(), a.hostipaddr(), b.has_hostipaddr(), b.hostipaddr()) &&
      same(a.has_netmaskipaddr(), a.netmaskipaddr(), b.has_netmaskipaddr(), b.netmaskipaddr()) &&
      a.macaddress() == b.macaddress() && a.devicename() == b.devicename() &&
      a.hostname() == b.hostname());
}

// The lengths are compared too, and duplicates are counted: {A, A, B} against {A, B, B} is a
// change.
bool ChangeInDeviceInfo(const Devices& before, const Devices& now) {
  return !std::is_permutation(
      before.begin(), before.end(), now.begin(), now.end(),
      [](const auto& a, const auto& b) { return CompareInterFaceInfo(a, b) == 0; });
}

}  // namespace kivo::fs
