/*
 * Opens TCP sockets towards a peer and sets the kernel timers that end a connection which has gone
 * silent. ConnectTo collects the local addresses to start from and tries them in turn; for each
 * try ConnectFrom makes a fresh socket, binds it where needed and connects. The first attempt that
 * gets under way wins and its socket goes to the caller, while a failed attempt closes its own.
 * Results are errno values, with 0 for a connect that has been started or is already done.
 */
#include "fs/rpc/rpc_connect.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <vector>

#include "fs/common/net/ipaddr.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

// The result is dropped: an option that the kernel refuses keeps its old value, and the connect
// goes on.
void SetOption(int socket, int level, int option, int value) {
  setsockopt(socket, level, option, &value, sizeof value);
}

// From one local address, or any when it has no family, and one port, or any.
int ConnectFrom(const SocketAddr& source, const SocketAddr& target, bool probing,
                UniqueFd* connected) {
  sockaddr_storage address;
  socklen_t length = target.toSockaddr(&address);
  if (length == 0) {
    RPC_LOG("ConnectTo: invalid server, error %d", EFAULT);
    return EFAULT;
  }
  UniqueFd socket(
      ::socket(address.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
  if (!socket) {
    const int err = errno;
    RPC_LOG("ConnectTo: socket error %d", err);
    return err;
  }
  auto failed = [&](int err, const char* step, const SocketAddr& at) {
    // The module's own port is only tried first.
    if (source.port() && (err == EADDRNOTAVAIL || err == EADDRINUSE)) return err;
    RPC_LOG("Failed to %s to IPv%d [%s]:%u error: %d sock: %d", step,
            address.ss_family == AF_INET ? 4 : 6, at.ipaddr().toString().c_str(), at.port(), err,
            socket.get());
    return err;
  };
  SetOption(socket.get(), IPPROTO_TCP, TCP_NODELAY, 1);
  StartKeepalive(socket.get());
  // Has to follow StartKeepalive, which sets the same option and would overwrite these 10000
  // milliseconds.
  if (probing) SetOption(socket.get(), IPPROTO_TCP, TCP_USER_TIMEOUT, 10000);

  if (source.port() || source.ipaddr().has_address()) {
    if (source.port()) SetOption(socket.get(), SOL_SOCKET, SO_REUSEADDR, 1);
    IpAddr from = source.ipaddr();
    from.set_ipfamily(target.ipaddr().get_ipfamily());  // zero bytes are any address of it
    sockaddr_storage local;
    // A port without an address, say 700 towards an IPv4 target, is bound as port 700 of the IPv4
    // wildcard.
    socklen_t localLength = SocketAddr(from, source.port()).toSockaddr(&local);
    if (bind(socket.get(), reinterpret_cast<sockaddr*>(&local), localLength))
      return failed(errno, "bind", {from, source.port()});
  }
  // On a non-blocking socket EINPROGRESS is the usual outcome and counts as success; a refusal by
  // the peer then shows up later, in SO_ERROR.
  if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address), length) &&
      errno != EINPROGRESS) {
    return failed(errno, "connect", target);
  }
  *connected = std::move(socket);
  return 0;
}

}  // namespace

int ConnectTo(const RpcServer& server, const IpAddr& serverIp, uint16_t port, UniqueFd* socket) {
  const SocketAddr target(serverIp, port);
  const bool bySubnet = server.addresses_.HonoursSubnets();
  // One address without a family stands for any, so without subnets the loop makes a single round.
  std::vector<IpAddr> sources(1);
  if (bySubnet) sources = server.addresses_.GetLocalIpSources(serverIp);

  int err = EHOSTUNREACH;
  for (const IpAddr& source : sources) {
    if (bySubnet && !server.addresses_.IsIpOperational(source)) continue;
    err = ConnectFrom({source, server.clientBindPort()}, target, bySubnet, socket);
    // An earlier connection from there to the same peer may still be winding down.
    if ((err == EADDRNOTAVAIL || err == EADDRINUSE) && server.clientBindPort()) {
      err = ConnectFrom({source, 0}, target, bySubnet, socket);
    }
    if (err == 0) return 0;
    RPC_TRACE(
        3, "ConnectTo: Failed to connect from local client [%s]:%u to server [%s]:%u with err: %d",
        source.toString().c_str(), server.clientBindPort(), serverIp.toString().c_str(), port, err);
  }
  // Without subnets the caller gets the error of the attempt itself; with them the errors of the
  // single addresses go no further than the log and trace.
  if (!bySubnet) return err;
  if (sources.empty()) {
    RPC_LOG("ConnectTo: No local client found to connect to server [%s]:%u",
            serverIp.toString().c_str(), port);
  } else {
    RPC_LOG("ConnectTo: Failed to connect to server [%s]:%u with clients: %zu",
            serverIp.toString().c_str(), port, sources.size());
  }
  return EHOSTUNREACH;
}

void GiveUpEarly(int socket) { SetOption(socket, IPPROTO_TCP, TCP_SYNCNT, 3); }

void StartKeepalive(int socket) {
  const int timeout = RpcBinding::timeoutSeconds_;
  SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
  // Rounded up, so that a time-out of 1 gives 1 and not 0, which the kernel would refuse; 60 gives
  // a first probe after 30 idle seconds and another every 30.
  SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, (timeout + 1) / 2);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, (timeout + 1) / 2);
  // Nothing is probed while sent bytes wait to be acknowledged: this ends both waits.
  SetOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, timeout * 1000);
}

}  // namespace kivo::fs
