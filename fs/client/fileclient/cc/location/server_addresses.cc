/*
 * Turns a server's record into at most four places, one per port, and these into RPC bindings.
 * bucketIps picks the networks by the client's class and lets Add file the addresses under their
 * ports; GetBindingTo then asks the RPC layer for a binding per place. Places fill from the front,
 * and the first one with port 0 ends the list, which GetBindingTo relies on to count them.
 */
#include "fs/client/fileclient/cc/location/server_addresses.h"

#include <algorithm>
#include <optional>
#include <span>

#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

constexpr int kInternal = INTERNAL_ONLY;
constexpr int kExternal = EXTERNAL_ONLY;
constexpr uint32_t kClientBinding = 8;  // beside the type, in the flags of a binding

// Adds addresses of a type to the port's place for the type `joins`. A fifth port takes the first
// place over.
template <class Addresses>
void Add(ServerIPs* places, uint16_t port, int joins, int type, const Addresses& addresses,
         std::optional<uint16_t> rdmaPort = {}) {
  // A free place has port 0 and type 0 and so fits whatever is asked for; as the search runs from
  // the front, a place already opened for the port is found before a free one.
  const auto fits = [=](const IPs& place) {
    return (place.port == port || place.port == 0) && (place.type == joins || place.type == 0);
  };
  auto place = std::ranges::find_if(*places, fits);
  if (place == places->end()) place = places->begin();
  for (const IPAddress& address : addresses) {
    const IpAddr ip = AddressOf(address);
    // Port and type are set after this check, so a list without a usable address leaves the place
    // free.
    if (!ip.has_address()) continue;
    place->port = port;
    place->type |= type;
    if (rdmaPort) place->rdmaPort = *rdmaPort;
    if (place->ips.size() < RpcBinding::MaxIps) place->ips.push_back(ip);
  }
}

}  // namespace

// The hostipaddr field wins over the plain 32-bit host, and a host of 0 counts as no address.
IpAddr AddressOf(const IPAddress& address) {
  IpAddr ip;
  if (address.has_hostipaddr()) {
    ip.CopyFrom(address.hostipaddr());
  } else if (address.host() != 0) {
    ip.CopyFrom(static_cast<uint32_t>(address.host()));
  }
  return ip;
}

ServerIPs bucketIps(const Server& server, int clientClass, bool singlePort) {
  ServerIPs places;
  const bool internal = clientClass & kInternal;
  int primaryPort = 0;
  if (internal || server.externalips().empty()) {
    // A server without external addresses is reached at its internal ones even by an external
    // client, and these then bear the external type, as that is the network the client asked for.
    const int type = clientClass == kExternal ? kExternal : kInternal;
    const auto rdmaPort = [&](int i) {
      return i < server.rdmaports_size() ? server.rdmaports(i) : 0;
    };
    for (const IPAddress& address : server.ips()) {
      primaryPort = address.port();
      Add(&places, primaryPort, type, type, std::span(&address, 1), rdmaPort(0));
    }
    // The first RDMA port belongs to the primary port, so secondary port i takes number i + 1; a
    // missing one becomes 0.
    for (int i = 0; !singlePort && i < server.secondaryports_size(); ++i) {
      Add(&places, server.secondaryports(i), type, type, server.ips(), rdmaPort(i + 1));
    }
  }
  if (!(clientClass & kExternal)) return places;

  // A client on both networks finds the external addresses at the internal ports.
  std::vector<int> ports(server.externalports().begin(), server.externalports().end());
  // Counted before the ports are swapped for the internal ones below: with one external port and
  // internal ports 5660 and 5661, just 5660 gets the external addresses.
  const size_t count = singlePort ? 1 : ports.size();
  if (internal) {
    ports = {primaryPort};
    ports.insert(ports.end(), server.secondaryports().begin(), server.secondaryports().end());
  }
  if (ports.size() > count) ports.resize(count);
  for (const int port : ports) {
    // Joining the internal type finds the place opened above, whose type becomes 1 | 2 = 3.
    Add(&places, port, internal ? kInternal : kExternal, kExternal, server.externalips());
  }
  return places;
}

std::vector<RpcBinding*> GetBindingTo(const ServerIPs& server, uint64_t serverId,
                                      const std::string& clusterName, uint32_t moreFlags) {
  const auto used = static_cast<int>(std::ranges::find(server, 0, &IPs::port) - server.begin());
  if (used == 0) return {};
  // As many rounds as it takes to reach each module once.
  const int modules = std::max<int>(1, RpcThr::numRpcThrServers_);
  // Rounds the modules up to whole rounds over the ports, but to no more than four bindings. With
  // 2 ports and 3 modules it is (3 + 1) / 2 * 2 = 4: modules 0, 1, 2, 0 at ports 0, 1, 0, 1.
  const int count = std::min<int>(server.size(), (modules + used - 1) / used * used);

  std::vector<RpcBinding*> bindings;
  for (int i = 0; i < count; ++i) {
    const IPs& place = server[i % used];
    RpcBindingRequest request;
    for (const IpAddr& ip : place.ips) {
      ip.toIPAddress(request.add_ip());
      KTRACE(Cidcache, Debug, "GetBindingTo: add ip [%s]:%u", ip.toString().c_str(), place.port);
    }
    request.set_port(place.port);
    request.set_clustername(clusterName);
    request.set_serverid(i % modules);
    request.set_flags(place.type | kClientBinding | moreFlags);
    request.set_peerid(serverId);
    RpcBinding* binding = RpcBinding::GetBindingTo(request);
    // A binding that can't be had is left out, so the result may be shorter than count, or empty.
    if (!binding) continue;
    binding->SetRdmaPort(place.rdmaPort);
    bindings.push_back(binding);
  }
  return bindings;
}

}  // namespace kivo::fs
