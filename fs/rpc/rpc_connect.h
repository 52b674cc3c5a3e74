// Opening TCP connections to peers.
#pragma once

#include <cstdint>

#include "fs/common/unique_fd.h"

namespace kivo::fs {

class IpAddr;
class RpcServer;

// Starts a connect, from a local address that suits the peer and, when it can be had, from the
// module's client port. Never waits: the socket turns writable once the outcome is known.
[[nodiscard]] int ConnectTo(const RpcServer& server, const IpAddr& serverIp, uint16_t port,
                            UniqueFd* socket);

// For one of several addresses: the connect fails after some 15 seconds without an answer, not
// after minutes in which calls would wait for it though the others have failed.
void GiveUpEarly(int socket);

// Has the system close the connection once the peer's host has been silent, or the peer has read
// nothing of what was sent, for the time-out of a call, so that calls without one end too.
void StartKeepalive(int socket);

}  // namespace kivo::fs
