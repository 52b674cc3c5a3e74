/*
 * Converts addresses, subnets and endpoints between text, numbers and socket structures. An IpAddr
 * keeps IPv4 as a host-order number and IPv6 as sixteen bytes in network order, and its family
 * tells which of them counts. The parsers for endpoints and subnets cut off the port or prefix and
 * hand the rest to parseString, which tries the numeric forms before it asks the resolver.
 * SocketAddr adds a host-order port and swaps bytes only at the sockaddr border.
 */
#include "fs/common/net/ipaddr.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/compress/checksum.h"

namespace kivo::fs {
namespace {

// Limits in characters on the address part alone, without port, prefix or the brackets of an
// endpoint. Longer text is refused before any lookup.
constexpr size_t kMaxSubnetAddress = 45;
constexpr size_t kMaxSocketAddress = 265;
constexpr size_t kMaxEndpointAddress = 47;

// Reads the number a text begins with: decimal, 0x hexadecimal or 0 octal. Whatever follows is
// ignored; without a digit it is 0.
unsigned long ParseNumber(const std::string& text) { return strtoul(text.c_str(), nullptr, 0); }

// Reads "address:port" or "[address]:port", split at the last colon. A text without a colon leaves
// the port alone. The port is taken modulo 65536.
bool ParseEndpoint(std::string_view text, size_t maxAddress, IpAddr* ipaddr, uint16_t* port) {
  ipaddr->Clear();
  // The last colon also splits a bare IPv6 address: "2001:db8::1:80" is 2001:db8::1 with port 80.
  const size_t colon = text.rfind(':');
  if (colon == std::string_view::npos) return false;

  std::string_view address = text.substr(0, colon);
  if (address.ends_with(']')) {
    address.remove_suffix(1);
  } else if (address.starts_with('[')) {
    address = "";  // "[2001:db8::1:15]": the last colon is the address's own, and there is no port
  }
  if (address.starts_with('[')) address.remove_prefix(1);
  // Host names are allowed here, so this may wait for a name server.
  if (address.size() <= maxAddress) ipaddr->parseString(std::string(address), false);

  *port = static_cast<uint16_t>(ParseNumber(std::string(text.substr(colon + 1, 5))));
  // Port 0 counts as failure, yet an address that was read stays in ipaddr.
  return ipaddr->has_address() && *port != 0;
}

const char* YesNo(bool value) { return value ? "True" : "False"; }

}  // namespace

void Ipv4Addr::toString(char* buffer, uint32_t length) const {
  snprintf(buffer, length, "%u.%u.%u.%u", _addr >> 24, (_addr >> 16) & 0xff, (_addr >> 8) & 0xff,
           _addr & 0xff);
}

// hash() works on this text for IPv6, so a change of format changes the hashes as well.
void Ipv6Addr::toString(char* buffer, uint32_t length) const {
  const size_t firstSet = std::find_if(_addr.begin(), _addr.end(), std::identity()) - _addr.begin();
  // Only the last byte is set, or none at all: "::1" or "::0".
  if (firstSet >= 15) {
    snprintf(buffer, length, "::%x", _addr[15]);
    return;
  }

  // Leading zeros are dropped in steps of four bytes. If byte 10 is the first one set, start is 8:
  // one colon is written here and another by the loop, which gives "::" and then four full groups
  // such as "0000:ffff".
  const size_t start = firstSet / 4 * 4;
  char text[kIpTextSize];
  char* out = text;
  if (start > 0) *out++ = ':';
  for (size_t i = start; i < _addr.size(); i++) {
    if (i % 2 == 0 && i > 0) *out++ = ':';
    *out++ = "0123456789abcdef"[_addr[i] >> 4];
    *out++ = "0123456789abcdef"[_addr[i] & 15];
  }
  *out = 0;
  snprintf(buffer, length, "%s", text);
}

void IpAddr::ipv6(uint8_t* addrptr, uint32_t addrlen) const {
  memcpy(addrptr, _ipv6._addr.data(), std::min<size_t>(addrlen, _ipv6._addr.size()));
}

// Sets bytes only: the family stays as it was, and a short input leaves the remaining bytes alone.
void IpAddr::set_ipv6(const uint8_t* addrptr, uint32_t addrlen) {
  memcpy(_ipv6._addr.data(), addrptr, std::min<size_t>(addrlen, _ipv6._addr.size()));
}

void IpAddr::CopyFrom(uint32_t addr) {
  Clear();
  _ipv4._addr = addr;
  _ipfamily = IPV4;
}

void IpAddr::CopyFrom(const Ipv6Addr& addr) { CopyFrom(addr._addr.data(), addr._addr.size()); }

void IpAddr::CopyFrom(const uint8_t* addrptr, uint32_t addrlen) {
  // Built aside and assigned at the end, so addrptr may point into this very object.
  IpAddr copy;
  copy.set_ipv6(addrptr, addrlen);
  copy._ipfamily = IPV6;
  *this = copy;
}

void IpAddr::CopyFrom(uint64_t ipv6zeroval, uint64_t ipv6oneval) {
  // The words are taken as they lie in memory. On a little-endian machine the lowest byte of
  // ipv6zeroval becomes the first byte of the address.
  CopyFrom(std::bit_cast<Ipv6Addr>(std::array{ipv6zeroval, ipv6oneval}));
}

void IpAddr::CopyFrom(const IpAddr& other) {
  if (other.has_address()) {
    *this = other;
  } else {
    // A source without an address passes on its flags only; the address held here survives.
    _ipflags = other._ipflags;
  }
}

void IpAddr::CopyFrom(const sockaddr* socaddr) {
  if (socaddr->sa_family == AF_INET) {
    CopyFrom(ntohl(reinterpret_cast<const sockaddr_in*>(socaddr)->sin_addr.s_addr));
  } else if (socaddr->sa_family == AF_INET6) {
    const in6_addr& addr = reinterpret_cast<const sockaddr_in6*>(socaddr)->sin6_addr;
    // A dual-stack socket shows an IPv4 peer as ::ffff:a.b.c.d. Storing it as plain IPv4 lets it
    // equal the same address read from an IPv4 socket. Families other than these two leave the
    // object unchanged.
    if (IN6_IS_ADDR_V4MAPPED(&addr)) {
      CopyFrom(ntohl(addr.s6_addr32[3]));
    } else {
      CopyFrom(addr.s6_addr, sizeof addr.s6_addr);
    }
  }
}

// The other side's family picks the comparison. Two objects without an address are not equal.
bool IpAddr::Equals(const IpAddr& other) const {
  return other.has_ipv4() ? Equals(other._ipv4) : other.has_ipv6() && Equals(other._ipv6);
}

bool IpAddr::isLoopBack() const {
  static constexpr Ipv6Addr kLoopBack = {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
  return has_ipv4() ? _ipv4._addr >> 16 == 0x7F00 : Equals(kLoopBack);
}

bool IpAddr::isLinkLocal() const {
  return has_ipv4() ? _ipv4._addr >> 16 == 0xA9FE
                    : has_ipv6() && _ipv6._addr[0] == 0xFE && _ipv6._addr[1] == 0x80;
}

bool IpAddr::inSubnetRange(const IpAddr& subnet, uint8_t prefix) const {
  // Prefix 0 matches nothing. Refusing it also keeps the IPv4 shift below 32, the width of the
  // number.
  if (_ipfamily != subnet._ipfamily || prefix == 0) return false;
  if (has_ipv4()) {
    return prefix <= 32 && (_ipv4._addr ^ subnet._ipv4._addr) >> (32 - prefix) == 0;
  }
  if (!has_ipv6() || prefix > 128) return false;
  const auto& a = _ipv6._addr;
  const auto& b = subnet._ipv6._addr;
  const size_t whole = prefix / 8;
  const int rest = prefix % 8;
  // Prefix 60 compares 7 whole bytes, then the upper 4 bits of the eighth. At 128 the rest is 0,
  // which keeps a[16] from being read.
  return std::equal(a.begin(), a.begin() + whole, b.begin()) &&
         (rest == 0 || (a[whole] ^ b[whole]) >> (8 - rest) == 0);
}

uint64_t IpAddr::hash() const {
  if (has_ipv4()) return _ipv4._addr;
  if (!has_ipv6()) return 0;
  char text[kIpTextSize];
  _ipv6.toString(text, sizeof text);
  return MurmurHash64A(text, static_cast<int>(strlen(text)), 0x7fffffff);
}

void IpAddr::toString(char* buffer, uint32_t length) const {
  // Clears the whole buffer, so the bytes behind the text are zero too.
  memset(buffer, 0, length);
  if (has_ipv4()) {
    _ipv4.toString(buffer, length);
  } else if (has_ipv6()) {
    _ipv6.toString(buffer, length);
  } else {
    snprintf(buffer, length, "Invalid IP");
  }
}

std::string IpAddr::toString() const {
  char text[kIpTextSize];
  toString(text, sizeof text);
  return text;
}

void IpAddr::debugString(char* buffer, uint32_t length) const {
  std::string text;
  const auto append = [&text](const char* format, auto... values) {
    char line[80];
    snprintf(line, sizeof line, format, values...);
    text += line;
  };
  if (has_ipv4()) {
    append("IPv4 Address: %s\n", toString().c_str());
    append("IPv4 Value: %u\n", _ipv4._addr);
  } else if (has_ipv6()) {
    append("IPv6 Address: %s\n", toString().c_str());
    text += "IPv6 Bytes:\n";
    for (int i = 0; i < 16; i++) append("  S6ADDR[%d] = %02x\n", i, _ipv6._addr[i]);
    text += "IPv6 Value:\n";
    const auto words = std::bit_cast<std::array<uint64_t, 2>>(_ipv6);
    for (int i = 0; i < 2; i++) append("  ipv6[%d] = 02x%lx\n", i, words[i]);
  } else {
    text = "IP Type: Invalid\n";
  }
  if (has_address()) {
    append("Hash Value: %lu\n", hash());
    append("Is LoopBack: %s\n", YesNo(isLoopBack()));
    append("Is LinkLocal: %s\n", YesNo(isLinkLocal()));
  }
  snprintf(buffer, length, "%s", text.c_str());
}

void IpAddr::debugPrint() const {
  char text[1024];
  debugString(text, sizeof text);
  printf("\n%s\n", text);
}

// A failed numeric parse leaves the object as it was if names are skipped; a name lookup clears it
// first. Unlike the sockaddr path, a mapped address written as text stays IPv6.
bool IpAddr::parseString(const std::string& text, bool skipParseHostName) {
  in_addr ipv4;
  if (inet_pton(AF_INET, text.c_str(), &ipv4) == 1) {
    CopyFrom(ntohl(ipv4.s_addr));
    return true;
  }
  in6_addr ipv6;
  if (inet_pton(AF_INET6, text.c_str(), &ipv6) == 1) {
    CopyFrom(ipv6.s6_addr, sizeof ipv6.s6_addr);
    return true;
  }
  return !skipParseHostName && parseHostName(text, IPUNSPEC);
}

bool IpAddr::parseHostName(const std::string& name, IpFamily family) {
  // The temporary that holds the answers lives until the end of this full expression, so the list
  // is still there while chooseFrom walks it. A name of digits only gets no lookup and fails.
  return chooseFrom(isNumericHost(name) ? nullptr : ResolveHost(name, family).get());
}

bool IpAddr::chooseFrom(const addrinfo* answers) {
  Clear();
  for (; answers != nullptr; answers = answers->ai_next) {
    IpAddr answer;
    answer.CopyFrom(answers->ai_addr);
    if (!answer.has_address()) continue;
    *this = answer;
    if (!isLoopBack() && !isLinkLocal()) break;
  }
  return has_address();
}

bool IpAddr::isNumericHost(std::string_view text) {
  // Empty text passes as well, so an empty name is never looked up.
  return text.find_first_not_of("0123456789") == std::string_view::npos;
}

bool IpAddr::parsePrefix(const std::string& text, uint8_t* prefix) const {
  *prefix = 0;
  char* end;
  const unsigned long number = strtoul(text.c_str(), &end, 0);
  if (end == text.c_str()) return false;
  // The bound comes from the family of this object, so the address must be set before its prefix
  // is parsed. Without an address the range is not checked.
  if (has_address() && (number < 1 || number > (has_ipv4() ? 32 : 128))) return false;
  *prefix = static_cast<uint8_t>(number);
  return true;
}

bool IpAddr::parseSubnet(std::string_view text, uint8_t* prefix) {
  const size_t slash = text.find('/');
  // Without a slash neither the object nor *prefix is touched; a later failure leaves the object
  // cleared.
  if (slash == std::string_view::npos) return false;
  Clear();
  *prefix = 0;
  IpAddr subnet;
  if (slash > kMaxSubnetAddress || !subnet.parseString(std::string(text.substr(0, slash)), false) ||
      !subnet.parsePrefix(std::string(text.substr(slash + 1, 3)), prefix)) {
    return false;
  }
  *this = subnet;
  return true;
}

bool IpAddr::parseSocket(std::string_view text, uint16_t* port) {
  // Text without a colon fails but keeps the caller's port, while the address is cleared.
  return ParseEndpoint(text, kMaxSocketAddress, this, port);
}

void SocketAddr::CopyFrom(uint32_t addr, uint16_t port) {
  _ipaddr.CopyFrom(addr);
  _port = port;
}

void SocketAddr::CopyFrom(const sockaddr* socaddr) {
  Clear();
  _ipaddr.CopyFrom(socaddr);
  // The port stands at the same place in both families.
  if (_ipaddr.has_address()) {
    _port = ntohs(reinterpret_cast<const sockaddr_in*>(socaddr)->sin_port);
  }
}

// Gives the length that belongs to the family, or 0 when there is no address. Zeroing the storage
// first leaves the flow label and scope of an IPv6 result at 0.
socklen_t SocketAddr::toSockaddr(sockaddr_storage* socaddr) const {
  *socaddr = {};
  if (_ipaddr.has_ipv4()) {
    auto* out = reinterpret_cast<sockaddr_in*>(socaddr);
    out->sin_family = AF_INET;
    out->sin_port = htons(_port);
    out->sin_addr.s_addr = htonl(_ipaddr.ipv4());
    return sizeof *out;
  }
  if (_ipaddr.has_ipv6()) {
    auto* out = reinterpret_cast<sockaddr_in6*>(socaddr);
    out->sin6_family = AF_INET6;
    out->sin6_port = htons(_port);
    _ipaddr.ipv6(out->sin6_addr.s6_addr, sizeof out->sin6_addr.s6_addr);
    return sizeof *out;
  }
  return 0;
}

void SocketAddr::toString(char* buffer, uint32_t length) const {
  snprintf(buffer, length, "%s", toString().c_str());
}

std::string SocketAddr::toString() const {
  const std::string port = ":" + std::to_string(_port);
  if (_ipaddr.has_ipv4()) return _ipaddr.toString() + port;
  // The brackets keep the port apart from the colons of the address, as in "[::1]:80";
  // ParseEndpoint strips them again.
  return "[" + (_ipaddr.has_ipv6() ? _ipaddr.toString() : "null") + "]" + port;
}

void SocketAddr::debugString(char* buffer, uint32_t length) const {
  snprintf(buffer, length, "Socket Address:\nIP = %s\nPort = %u\n", _ipaddr.toString().c_str(),
           _port);
}

void SocketAddr::debugPrint() const {
  char text[1024];
  debugString(text, sizeof text);
  printf("\n%s\n", text);
}

bool SocketAddr::parseString(std::string_view text) {
  // ParseEndpoint does not write the port when there is no colon, so an old one would survive
  // without this.
  _port = 0;
  return ParseEndpoint(text, kMaxEndpointAddress, &_ipaddr, &_port);
}

HostAnswers ResolveHost(const std::string& name, IpFamily family) {
  addrinfo hints = {};
  hints.ai_family = static_cast<int>(family);
  // Naming one protocol keeps getaddrinfo from repeating each address for every socket type.
  hints.ai_protocol = IPPROTO_TCP;
  // A colon stands in numeric addresses only: no need to bother a name server.
  if (name.find(':') != std::string::npos) hints.ai_flags = AI_NUMERICHOST;
  addrinfo* answers = nullptr;
  // After an error the list is not to be relied on; null makes chooseFrom see no answers.
  if (getaddrinfo(name.c_str(), nullptr, &hints, &answers) != 0) answers = nullptr;
  return HostAnswers(answers);
}

}  // namespace kivo::fs
