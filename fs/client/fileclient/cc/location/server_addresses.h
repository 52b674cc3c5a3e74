// By which addresses and ports a client reaches a server.
//
// A cluster has an internal network, and can have another for clients outside. Which of them a
// client uses is its network class, KivClient::class_: 1 the internal one, 2 the external one, 3
// both.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

class RpcBinding;
class Server;

// One of the addresses in a server's record; empty if it has none.
IpAddr AddressOf(const IPAddress& address);

// The addresses at which one port of a server is reached.
struct IPs {
  uint16_t port = 0;        // 0: none
  int type = 0;             // 1 for internal addresses, 2 for external ones, 3 for both
  std::vector<IpAddr> ips;  // as many as a binding takes
  uint16_t rdmaPort = 0;    // 0: none
};
using ServerIPs = std::array<IPs, 4>;

// Sorts a server's addresses by port, for a client of the class. With `singlePort` the server's
// secondary ports are left alone.
ServerIPs bucketIps(const Server& server, int clientClass, bool singlePort);

// A binding for each port; when the RPC layer has more modules than that, one for each module.
std::vector<RpcBinding*> GetBindingTo(const ServerIPs& server, uint64_t serverId,
                                      const std::string& clusterName, uint32_t moreFlags = 0);

}  // namespace kivo::fs
