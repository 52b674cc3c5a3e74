// Addresses of hosts (IpAddr) and of endpoints (SocketAddr), IPv4 or IPv6.
//
// Plain values without heap storage: copy them freely. Nothing here locks; parsing a host name
// waits for the system's resolver.
#pragma once

#include <netdb.h>
#include <sys/socket.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

namespace kivo::fs {

class AssignForTabletRequest;
class IPAddress;
class IPPort;
class IpAddrMsg;
class Ipv4AddrMsg;
class Ipv6AddrMsg;

// The values are those of the socket families.
enum IpFamily : uint32_t { IPUNSPEC = 0, IPV4 = 2, IPV6 = 10 };

enum IpFlag : uint8_t {
  IPDEFAULT = 0,
  IPVIRTUAL = 1,
  IPLOOPBACK = 2,
  IPLINKLOCAL = 4,
  IPNAT = 8,
  IPPROXY = 16,
  IPSLAVE = 32,  // belongs to an interface that is a member of a bond
};

// Holds any address as text, with its terminator.
inline constexpr size_t kIpTextSize = 46;

struct Ipv4Addr {
  uint32_t _addr;  // host order: 127.0.0.1 is 0x7F000001

  void toString(char* buffer, uint32_t length) const;
};

struct Ipv6Addr {
  std::array<uint8_t, 16> _addr;  // network order

  // Groups of four digits; only leading zeros are shortened, in steps of 32 bits. IpAddr::hash
  // is made of this text.
  void toString(char* buffer, uint32_t length) const;
};

class IpAddr {
 public:
  void Init() { *this = IpAddr(); }
  void Clear() { Init(); }

  bool has_ipv4() const { return _ipfamily == IPV4; }
  bool has_ipv6() const { return _ipfamily == IPV6; }
  bool has_address() const { return has_ipv4() || has_ipv6(); }

  IpFamily get_ipfamily() const { return _ipfamily; }
  void set_ipfamily(IpFamily family) { _ipfamily = family; }

  bool get_ipflag(IpFlag flag) const { return (_ipflags & flag) != 0; }
  void set_ipflag(IpFlag flag) { _ipflags |= flag; }
  void clear_ipflag(IpFlag flag) { _ipflags &= ~flag; }
  uint8_t get_flags() const { return _ipflags; }
  void set_flags(uint8_t flags) { _ipflags = flags; }

  // The bare address, without a look at the family: CopyFrom sets both.
  uint32_t ipv4() const { return _ipv4._addr; }
  void set_ipv4(uint32_t addr) { _ipv4._addr = addr; }
  void ipv6(uint8_t* addrptr, uint32_t addrlen) const;
  void set_ipv6(const uint8_t* addrptr, uint32_t addrlen);
  void get_ipaddr(IpAddr* ipaddr) const { *ipaddr = *this; }

  // Storing an address clears the flags, but for a copy of another IpAddr, which brings its own.
  // A source without an address leaves the address as it was.
  void CopyFrom(uint32_t addr);
  void CopyFrom(const Ipv4Addr& addr) { CopyFrom(addr._addr); }
  void CopyFrom(const Ipv6Addr& addr);
  void CopyFrom(const uint8_t* addrptr, uint32_t addrlen);   // IPv6, in network order
  void CopyFrom(uint64_t ipv6zeroval, uint64_t ipv6oneval);  // IPv6, each word's low byte first
  void CopyFrom(const IpAddr& other);
  void CopyFrom(const sockaddr* socaddr);  // an IPv4-mapped IPv6 address becomes IPv4

  // Same family and same address. The flags never count; two empty values are not equal.
  bool Equals(uint32_t addr) const { return has_ipv4() && _ipv4._addr == addr; }
  bool Equals(const Ipv4Addr& addr) const { return Equals(addr._addr); }
  bool Equals(const Ipv6Addr& addr) const { return has_ipv6() && _ipv6._addr == addr._addr; }
  bool Equals(const IpAddr& other) const;

  bool isLoopBack() const;   // 127.0.x.x or ::1
  bool isLinkLocal() const;  // 169.254.x.x or fe80::
  bool isVirtual() const { return get_ipflag(IPVIRTUAL); }
  bool isNAT() const { return get_ipflag(IPNAT); }
  bool isSlave() const { return get_ipflag(IPSLAVE); }
  bool inSubnetRange(const IpAddr& subnet, uint8_t prefix) const;

  // An IPv4 address hashes to itself, an empty value to 0.
  uint64_t hash() const;

  // "Invalid IP" when empty. The first form fills the rest of the buffer with zeros.
  void toString(char* buffer, uint32_t length) const;
  std::string toString() const;
  void debugString(char* buffer, uint32_t length) const;
  void debugPrint() const;

  // A numeric address or, unless skipped, a host name.
  bool parseString(const std::string& text, bool skipParseHostName);
  // The first address of the name that is neither loopback nor link-local, else the last one.
  bool parseHostName(const std::string& name, IpFamily family);
  bool chooseFrom(const addrinfo* answers);          // the choice that parseHostName makes
  static bool isNumericHost(std::string_view text);  // digits only: never the name of a host

  bool parsePrefix(const std::string& text, uint8_t* prefix) const;
  bool parseSubnet(std::string_view text, uint8_t* prefix);  // address/prefix
  bool parseSocket(std::string_view text, uint16_t* port);   // address:port or [address]:port

  // The wire forms. They belong to kivo_proto, one layer up, where the messages are known.
  void CopyFrom(const Ipv4AddrMsg& msg);
  void CopyFrom(const Ipv6AddrMsg& msg);
  void CopyFrom(const IpAddrMsg& msg);
  void CopyFrom(const IPAddress& msg);
  void CopyFromAssignForTabletRequest(const AssignForTabletRequest& request);
  bool Equals(const Ipv4AddrMsg& msg) const;
  bool Equals(const Ipv6AddrMsg& msg) const;
  bool Equals(const IpAddrMsg& msg) const;
  bool Equals(const IPAddress& msg) const;
  void toIpAddrMsg(IpAddrMsg* msg) const;
  void toIPAddress(IPAddress* msg) const;
  void toAssignForTabletRequest(AssignForTabletRequest* request) const;

  union {
    Ipv6Addr _ipv6 = {};
    Ipv4Addr _ipv4;
  };
  IpFamily _ipfamily = IPUNSPEC;
  uint8_t _ipflags = IPDEFAULT;
};

// The client keeps addresses in a file of its own, byte for byte.
static_assert(std::is_trivially_copyable_v<IpAddr> && sizeof(IpAddr) == 24);
static_assert(offsetof(IpAddr, _ipfamily) == 16 && offsetof(IpAddr, _ipflags) == 20);

class SocketAddr {
 public:
  SocketAddr() = default;
  SocketAddr(const IpAddr& ipaddr, uint16_t port) : _ipaddr(ipaddr), _port(port) {}

  void Init() { *this = SocketAddr(); }
  void Clear() { Init(); }

  const IpAddr& ipaddr() const { return _ipaddr; }
  void set_ipaddr(const IpAddr& ipaddr) { _ipaddr = ipaddr; }
  uint16_t port() const { return _port; }
  void set_port(uint16_t port) { _port = port; }

  void CopyFrom(uint32_t addr, uint16_t port);
  void CopyFrom(const IpAddr& ipaddr, uint16_t port) { *this = SocketAddr(ipaddr, port); }
  void CopyFrom(const sockaddr* socaddr);  // another family than IPv4 and IPv6 empties the value
  // Fills what connect and bind take, and returns its length: 0 when there is no address.
  socklen_t toSockaddr(sockaddr_storage* socaddr) const;

  bool Equals(const IpAddr& ipaddr, uint16_t port) const {
    return _port == port && _ipaddr.Equals(ipaddr);
  }
  bool Equals(const SocketAddr& other) const { return Equals(other._ipaddr, other._port); }

  // "10.0.0.1:7222", "[fe80:...]:7222" or "[null]:7222".
  void toString(char* buffer, uint32_t length) const;
  std::string toString() const;
  void debugString(char* buffer, uint32_t length) const;
  void debugPrint() const;

  bool parseString(std::string_view text);  // as IpAddr::parseSocket

  // The wire forms, in kivo_proto as those of IpAddr.
  void CopyFrom(const IPAddress& msg);
  void CopyFrom(const IPPort& msg);
  bool Equals(const IPAddress& msg) const;
  bool Equals(const IPPort& msg) const;
  void toIPAddress(IPAddress* msg) const;
  void toIPPort(IPPort* msg) const;

 private:
  IpAddr _ipaddr;
  uint16_t _port = 0;  // host order, 0 for none
};

// The system resolver's answers for a host name; none when it knows no address. Blocks.
struct FreeAddrInfo {
  void operator()(addrinfo* answers) const { freeaddrinfo(answers); }
};
using HostAnswers = std::unique_ptr<addrinfo, FreeAddrInfo>;
HostAnswers ResolveHost(const std::string& name, IpFamily family);

}  // namespace kivo::fs
