// The gateways through which tables are copied to another cluster.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

class KivClient;

struct Gateway {
  std::vector<IpAddr> ips;
  uint16_t port = 0;
};

// Asks the server that holds a file. The cluster's name may be null. `source` is set if the server
// tells from where it knows them (GatewayLookupSource), also with an error.
[[nodiscard]] int GetGatewayIps(KivClient& client, const char* dstClusterName,
                                const std::string& file, bool skipCache,
                                std::vector<Gateway>* gateways, uint32_t* source);

}  // namespace kivo::fs
