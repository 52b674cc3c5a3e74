// The wire forms of the address values in fs/common/net/ipaddr.h.
#include "fs/common/net/ipaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

void IpAddr::CopyFrom(const Ipv4AddrMsg& msg) { CopyFrom(msg.addr()); }

// A short address counts as one that ends in zeros; one of more than 16 bytes is no address.
void IpAddr::CopyFrom(const Ipv6AddrMsg& msg) {
  const std::string& bytes = msg.addr();
  // The old value stays untouched here. Callers that must notice this have to start from an empty
  // address, as Equals does.
  if (bytes.size() > sizeof(Ipv6Addr)) return;
  CopyFrom(reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<uint32_t>(bytes.size()));
}

// A message with neither family changes nothing, flags included.
void IpAddr::CopyFrom(const IpAddrMsg& msg) {
  if (msg.has_ipv4()) {
    CopyFrom(msg.ipv4());
  } else if (msg.has_ipv6()) {
    CopyFrom(msg.ipv6());
  }
}

// The first field present wins. Only virtualipaddr sets the virtual flag, so an address that comes
// in both IPv6 fields is read without it.
void IpAddr::CopyFrom(const IPAddress& msg) {
  if (msg.has_host()) {
    CopyFrom(static_cast<uint32_t>(msg.host()));
  } else if (msg.has_hostipaddr()) {
    CopyFrom(msg.hostipaddr());
  } else if (msg.has_virtualipaddr()) {
    CopyFrom(msg.virtualipaddr());
    set_flags(IPVIRTUAL);
  }
}

// Unlike the CopyFrom methods, this clears first, so a request without an address leaves none
// behind.
void IpAddr::CopyFromAssignForTabletRequest(const AssignForTabletRequest& request) {
  Clear();
  if (request.has_clientip()) {
    CopyFrom(request.clientip());
  } else {
    // An absent clientipaddr reads as an empty message, which copies nothing.
    CopyFrom(request.clientipaddr());
  }
}

bool IpAddr::Equals(const Ipv4AddrMsg& msg) const { return Equals(msg.addr()); }

// Going through a fresh value fills short byte strings with zeros before they are compared.
bool IpAddr::Equals(const Ipv6AddrMsg& msg) const {
  IpAddr other;
  other.CopyFrom(msg);
  return Equals(other);
}

bool IpAddr::Equals(const IpAddrMsg& msg) const {
  IpAddr other;
  other.CopyFrom(msg);
  return Equals(other);
}

// Looks only where toIPAddress puts an address of this family.
bool IpAddr::Equals(const IPAddress& msg) const {
  // An absent host would still read as its default value, so its presence is asked first.
  if (has_ipv4()) return msg.has_host() && Equals(static_cast<uint32_t>(msg.host()));
  return has_ipv6() && Equals(msg.has_hostipaddr() ? msg.hostipaddr() : msg.virtualipaddr());
}

// Without an address the message stays as it was.
void IpAddr::toIpAddrMsg(IpAddrMsg* msg) const {
  if (has_ipv4()) {
    msg->mutable_ipv4()->set_addr(ipv4());
  } else if (has_ipv6()) {
    msg->mutable_ipv6()->set_addr(_ipv6._addr.data(), _ipv6._addr.size());
  }
}

void IpAddr::toIPAddress(IPAddress* msg) const {
  if (has_ipv4()) {
    msg->set_host(static_cast<int32_t>(ipv4()));
  } else if (has_ipv6()) {
    toIpAddrMsg(msg->mutable_hostipaddr());
    // A virtual IPv6 address is written to both fields. For IPv4 the virtual flag is not sent.
    if (isVirtual()) toIpAddrMsg(msg->mutable_virtualipaddr());
  }
}

void IpAddr::toAssignForTabletRequest(AssignForTabletRequest* request) const {
  if (has_ipv4()) {
    request->set_clientip(ipv4());
  } else if (has_ipv6()) {
    toIpAddrMsg(request->mutable_clientipaddr());
  }
}

// The port is taken even when the message has no address and the old one therefore stays.
void SocketAddr::CopyFrom(const IPAddress& msg) {
  _ipaddr.CopyFrom(msg);
  _port = static_cast<uint16_t>(msg.port());
}

// Only the first entry of a list counts, and an IPv4 entry goes before an IPv6 one.
void SocketAddr::CopyFrom(const IPPort& msg) {
  if (msg.hosts_size() > 0) {
    _ipaddr.CopyFrom(static_cast<uint32_t>(msg.hosts(0)));
  } else if (msg.hostipaddrs_size() > 0) {
    _ipaddr.CopyFrom(msg.hostipaddrs(0));
  }
  // Keeps the low 16 bits: 70000 becomes 4464.
  _port = static_cast<uint16_t>(msg.port());
}

bool SocketAddr::Equals(const IPAddress& msg) const {
  return msg.port() == _port && _ipaddr.Equals(msg);
}

bool SocketAddr::Equals(const IPPort& msg) const {
  // The message's port is not narrowed here, so 70000 differs from the 4464 that CopyFrom makes of
  // it.
  if (msg.port() != _port) return false;
  if (_ipaddr.has_ipv4()) {
    return msg.hosts_size() > 0 && _ipaddr.Equals(static_cast<uint32_t>(msg.hosts(0)));
  }
  return msg.hostipaddrs_size() > 0 && _ipaddr.Equals(msg.hostipaddrs(0));
}

void SocketAddr::toIPAddress(IPAddress* msg) const {
  _ipaddr.toIPAddress(msg);
  msg->set_port(_port);
}

// Adds to the lists. In a message that already has entries the new one is not the first, and the
// readers above would miss it.
void SocketAddr::toIPPort(IPPort* msg) const {
  if (_ipaddr.has_ipv4()) {
    msg->add_hosts(static_cast<int32_t>(_ipaddr.ipv4()));
  } else if (_ipaddr.has_ipv6()) {
    _ipaddr.toIpAddrMsg(msg->add_hostipaddrs());
  } else {
    // Also drops a port that was set before, so no address gives an empty message. toIPAddress, by
    // contrast, still sets the port.
    msg->Clear();
    return;
  }
  msg->set_port(_port);
}

}  // namespace kivo::fs
