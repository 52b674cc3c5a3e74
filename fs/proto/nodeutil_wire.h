// The node and address helpers of fs/common/net/nodeutil.h that work on wire messages.
#pragma once

#include <cstdint>

#include "fs/common/export.h"

namespace kivo::fs {

class IPAddress;
class IpAddrMsg;
class NodeProperties;
class Server;

// Writes the address as text, "Invalid IP" and false when there is none, and takes the port along
// when one is wanted and there. A server's address is its first one.
bool GetHostIpStringFromProto(const IPAddress* msg, char* buffer, uint32_t length, uint16_t* port);
KIVO_EXPORT bool GetHostIpStringFromServerProto(const Server* server, char* buffer, uint32_t length,
                                                uint16_t* port);

bool IsEqualIpAddrMsgProto(const IpAddrMsg* one, const IpAddrMsg* other);

// Copies the address alone. A source without one empties the whole target and gives false.
KIVO_EXPORT bool CopyHostIPAddress(const IPAddress* from, IPAddress* to);

// What the installation says of this node; the defaults when it says nothing.
NodeProperties GetNodeProperties();
KIVO_EXPORT bool GetNodeIsFips();

}  // namespace kivo::fs
