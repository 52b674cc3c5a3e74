// Address values and node helpers against wire messages.
#include <gtest/gtest.h>

#include "fs/common/net/ipaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/nodeutil_wire.h"
#include "fs/proto/security.pb.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// A text that does not parse fails the test but does not stop it; the caller goes on with whatever
// value is left.
IpAddr Ip(const char* text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text, true)) << text;
  return ip;
}

// Runs once for each family: writes every message, checks which field was used, then reads it back
// and compares.
TEST(IpAddrWire, EveryMessageBringsTheAddressBack) {
  for (const char* text : {"200.0.0.1", "2001:db8::1"}) {
    const IpAddr ip = Ip(text);
    const IpAddr other = Ip("200.0.0.2");

    IpAddrMsg msg;
    ip.toIpAddrMsg(&msg);
    IPAddress address;
    ip.toIPAddress(&address);
    AssignForTabletRequest request;
    ip.toAssignForTabletRequest(&request);
    IPPort ipPort;
    SocketAddr(ip, 7222).toIPPort(&ipPort);

    // Compares two truth values: the IPv4 field must be set for the first text and absent for the
    // second.
    EXPECT_EQ(msg.has_ipv4(), ip.has_ipv4());
    EXPECT_EQ(address.has_host(), ip.has_ipv4());
    EXPECT_EQ(request.has_clientip(), ip.has_ipv4());
    EXPECT_EQ(ipPort.hosts_size(), ip.has_ipv4() ? 1 : 0);

    // These start out empty, so a match can only come from the message.
    IpAddr back[3];
    back[0].CopyFrom(msg);
    back[1].CopyFrom(address);
    back[2].CopyFromAssignForTabletRequest(request);
    for (const IpAddr& copy : back) EXPECT_TRUE(copy.Equals(ip));
    SocketAddr endpoint;
    endpoint.CopyFrom(ipPort);
    EXPECT_TRUE(endpoint.Equals(ip, 7222));

    EXPECT_TRUE(ip.Equals(msg) && ip.Equals(address));
    EXPECT_FALSE(other.Equals(msg) || other.Equals(address));
    EXPECT_TRUE(SocketAddr(ip, 7222).Equals(ipPort));
    // One part is wrong at a time, first the port and then the address, so both must take part in
    // the comparison.
    EXPECT_FALSE(SocketAddr(ip, 7223).Equals(ipPort) || SocketAddr(other, 7222).Equals(ipPort));
  }
}

TEST(IpAddrWire, MessagesWithoutAnAddress) {
  IpAddr ip = Ip("10.0.0.1");
  ip.set_ipflag(IPNAT);
  // Neither copy finds an address, so the old one and its NAT flag must both survive.
  ip.CopyFrom(IpAddrMsg());
  ip.CopyFrom(IPAddress());
  EXPECT_TRUE(ip.Equals(Ip("10.0.0.1")) && ip.isNAT());
  EXPECT_FALSE(ip.Equals(IpAddrMsg()) || ip.Equals(IPAddress()));
  // This copy clears first, so the address that outlived the two above goes now.
  ip.CopyFromAssignForTabletRequest({});
  EXPECT_FALSE(ip.has_address());

  IPAddress address;
  IPPort ipPort;
  // Set beforehand to show that toIPPort empties the message instead of merely adding nothing.
  ipPort.set_port(5);
  SocketAddr(IpAddr(), 9).toIPAddress(&address);
  SocketAddr(IpAddr(), 9).toIPPort(&ipPort);
  // One byte for the tag and one for the 9, which fits a single varint byte.
  EXPECT_EQ(address.ByteSizeLong(), 2u);  // the port alone
  EXPECT_EQ(ipPort.ByteSizeLong(), 0u);

  SocketAddr endpoint(Ip("10.0.0.1"), 7222);
  // The message has no address, so the endpoint keeps its own, while the port becomes 70000 -
  // 65536 = 4464.
  ipPort.set_port(70000);
  endpoint.CopyFrom(ipPort);
  EXPECT_EQ(endpoint.toString(), "10.0.0.1:4464");
}

TEST(IpAddrWire, Ipv6BytesOfOtherLengths) {
  IpAddrMsg msg;
  // The length is given because the literal contains a zero byte. Twelve zeros are filled in
  // behind the four bytes, which makes fe80:1::.
  msg.mutable_ipv6()->set_addr("\xfe\x80\x00\x01", 4);
  IpAddr ip = Ip("10.0.0.1");
  ip.CopyFrom(msg);
  EXPECT_TRUE(ip.Equals(Ip("fe80:1::")) && ip.Equals(msg));
  // One byte too many: CopyFrom leaves the earlier address standing, while Equals reads into an
  // empty value and finds no match.
  msg.mutable_ipv6()->set_addr(std::string(17, 'x'));
  ip.CopyFrom(msg);
  EXPECT_TRUE(ip.Equals(Ip("fe80:1::")));
  EXPECT_FALSE(ip.Equals(msg));
}

TEST(IpAddrWire, VirtualAddresses) {
  IpAddr ip = Ip("fe80::1");
  ip.set_ipflag(IPVIRTUAL);
  IPAddress address;
  ip.toIPAddress(&address);
  EXPECT_TRUE(address.has_hostipaddr() && address.has_virtualipaddr());
  IpAddr back;
  back.CopyFrom(address);
  // hostipaddr is read before virtualipaddr, so the flag is lost on the way. The addresses still
  // count as equal, as Equals does not look at that flag.
  EXPECT_TRUE(back.Equals(ip) && !back.isVirtual());
  // Now only virtualipaddr is left, and reading from there sets the flag.
  address.clear_hostipaddr();
  back.CopyFrom(address);
  EXPECT_TRUE(back.Equals(address) && back.isVirtual());

  // An IPv4 address is looked for in `host` alone.
  Ip("10.0.0.1").toIpAddrMsg(address.mutable_hostipaddr());
  EXPECT_FALSE(Ip("10.0.0.1").Equals(address));
}

TEST(NodeUtilWire, AddressTexts) {
  char text[kIpTextSize];
  uint16_t port = 0;
  Server server;
  EXPECT_FALSE(GetHostIpStringFromServerProto(&server, text, sizeof text, &port));
  IPAddress* address = server.add_ipv6addrs();
  SocketAddr(Ip("::1"), 7222).toIPAddress(address);
  EXPECT_TRUE(GetHostIpStringFromServerProto(&server, text, sizeof text, &port));
  EXPECT_STREQ(text, "::1");
  EXPECT_EQ(port, 7222);

  IPAddress copy;
  EXPECT_TRUE(CopyHostIPAddress(address, &copy));
  EXPECT_TRUE(IsEqualIpAddrMsgProto(&copy.hostipaddr(), &address->hostipaddr()));
  // CopyHostIPAddress takes over the address but not the port, which was set in the source.
  EXPECT_FALSE(copy.has_port());

  address->clear_hostipaddr();
  // The port is handed out even when the call fails for want of an address, so a caller must go by
  // the result.
  address->set_port(80);
  EXPECT_FALSE(GetHostIpStringFromProto(address, text, sizeof text, &port));
  EXPECT_STREQ(text, "Invalid IP");
  EXPECT_EQ(port, 80);
  // `copy` still holds the address from before; a failed copy must not leave it there.
  EXPECT_FALSE(CopyHostIPAddress(address, &copy));
  EXPECT_FALSE(copy.has_hostipaddr());
}

TEST(NodeUtilWire, NodeProperties) {
  const kivo::testing::TempHome home;
  EXPECT_FALSE(GetNodeIsFips());
  // The last case begins like the second, yet must give false: what was read before the cut does
  // not count.
  const std::pair<std::string_view, bool> cases[] = {
      {"", false}, {"\x08\x01", true}, {"\x08\x01\x0a", false}};  // the last is cut short
  for (const auto& [bytes, fips] : cases) {
    // The expected answer changes from round to round, so GetNodeIsFips has to read the file at
    // each call and cannot keep its first result.
    home.Write("server/data/nodeProperties", bytes);
    EXPECT_EQ(GetNodeIsFips(), fips);
  }
}

}  // namespace
}  // namespace kivo::fs
