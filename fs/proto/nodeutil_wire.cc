/*
 * Turns addresses in wire messages into text, compares and copies them, and reads the node's
 * properties file. The address helpers return false on a null message, and the text and comparison
 * ones go through an IpAddr built from the message. GetNodeIsFips relies on GetNodeProperties,
 * which reads the file anew at each call and falls back to default values.
 */
#include "fs/proto/nodeutil_wire.h"

#include <cerrno>
#include <cstring>
#include <fstream>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/trace/standard_error.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

bool GetHostIpStringFromProto(const IPAddress* msg, char* buffer, uint32_t length, uint16_t* port) {
  if (msg == nullptr || buffer == nullptr) return false;
  IpAddr ipaddr;
  ipaddr.CopyFrom(*msg);
  ipaddr.toString(buffer, length);
  // A message without a port leaves *port as the caller had it.
  if (port != nullptr && msg->has_port()) *port = static_cast<uint16_t>(msg->port());
  return ipaddr.has_address();
}

bool GetHostIpStringFromServerProto(const Server* server, char* buffer, uint32_t length,
                                    uint16_t* port) {
  if (server == nullptr) return false;
  // The ipv6addrs list counts only when ips is empty; with both empty the buffer stays unwritten.
  const auto& ips = server->ips_size() > 0 ? server->ips() : server->ipv6addrs();
  return !ips.empty() && GetHostIpStringFromProto(&ips[0], buffer, length, port);
}

bool IsEqualIpAddrMsgProto(const IpAddrMsg* one, const IpAddrMsg* other) {
  if (one == nullptr || other == nullptr) return false;
  IpAddr ipaddr;
  ipaddr.CopyFrom(*one);
  return ipaddr.Equals(*other);
}

bool CopyHostIPAddress(const IPAddress* from, IPAddress* to) {
  if (from == nullptr || to == nullptr) return false;
  if (from->has_host()) {
    to->set_host(from->host());
  } else if (from->has_hostipaddr()) {
    *to->mutable_hostipaddr() = from->hostipaddr();
  } else {
    to->Clear();
    return false;
  }
  return true;
}

NodeProperties GetNodeProperties() {
  const std::string& name = KivoClusterDefaults::default_instance().nodepropsfilename();
  const std::string path = InstallPath("/server/data/" + name);
  std::ifstream file(path, std::ios::binary);
  NodeProperties properties;
  if (!file) {
    PrintError("error opening %s. Using default, err=%s\n", path.c_str(), strerror(errno));
  } else if (!properties.ParseFromIstream(&file)) {
    PrintError("Could not parse nodeProperties. %s might be corrupted, Using default\n",
               name.c_str());
    // A failed parse can leave some fields filled in, so they are dropped to give plain defaults.
    properties.Clear();
  }
  return properties;
}

bool GetNodeIsFips() { return GetNodeProperties().isfips(); }

}  // namespace kivo::fs
