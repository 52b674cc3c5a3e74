/*
 * Checks the parsing of subnets and external addresses, the choice of interfaces and the order of
 * source addresses. The parser tests pass text directly; the others set environment variables,
 * chain made-up interfaces in Host and let Load read both. What setenv stores stays for the rest
 * of the process, so a later test sees it unless it sets the variable again.
 */
#include "fs/rpc/local_addresses.h"

#include <gtest/gtest.h>
#include <net/if.h>

#include <list>

namespace kivo::fs {
namespace {

IpAddr Ip(const std::string& text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text, true)) << text;
  return ip;
}

// Joins in the order given, so comparing the text checks the order as well as the members.
std::string Text(std::vector<IpAddr> ips) {
  std::string text;
  for (const IpAddr& ip : ips) text += (text.empty() ? "" : " ") + ip.toString();
  return text;
}

TEST(Subnets, ParseWhatIsSoundAndIgnoreTheRest) {
  // The empty result covers a missing prefix, prefix 0, 33 for IPv4, 129 for IPv6 and a missing
  // address. Prefixes follow C notation, so 030 is 24 and 0x8 is 8, and the x after 8 is ignored.
  // The fifth of five subnets exceeds MaxSubnets.
  struct {
    const char* text;
    std::vector<int> prefixes;
  } cases[] = {
      {"10.0.0.0/8, 192.168.0.0/16", {8, 16}},
      {",10.0.0.0/8,,192.168.0.0/16,", {8, 16}},
      {"10.0.0.0,10.0.0.0/0,10.0.0.0/33,fe80::/129,/8,x", {}},
      {"fe80::/64,10.0.0.0/030,10.0.0.0/0x8,10.0.0.0/8x", {64, 24, 8, 8}},
      {"1.0.0.0/1,2.0.0.0/2,3.0.0.0/3,4.0.0.0/4,5.0.0.0/5", {1, 2, 3, 4}},
  };
  for (const auto& c : cases) {
    std::vector<int> prefixes;
    for (const Subnet& subnet : ExtractSubnets(c.text)) prefixes.push_back(subnet.prefixLength);
    EXPECT_EQ(prefixes, c.prefixes) << c.text;
  }
}

TEST(Subnets, HoldTheAddressesOfTheirRange) {
  auto holds = [](const char* subnets, const char* ip) {
    return IpInGivenSubnets(Ip(ip), ExtractSubnets(subnets));
  };
  EXPECT_TRUE(holds("", "10.0.0.1"));
  // Bits after the prefix do not matter: /8 compares only the leading 10.
  EXPECT_TRUE(holds("10.1.2.3/8", "10.200.7.7"));
  EXPECT_FALSE(holds("10.1.2.3/8", "11.0.0.1"));
  EXPECT_FALSE(holds("10.0.0.0/8", "fd00::1"));
  EXPECT_TRUE(holds("10.0.0.0/8,fd00::/16", "fd00::1"));
}

TEST(ExternalAddresses, ParseAddressesAndPorts) {
  std::vector<IpAddr> ips;
  externalPorts_t ports = {};
  ASSERT_TRUE(ExtractExternalIPs("10.2.0.7, 10.2.0.8;5660,5661:5670,1,2,3,4", &ips, &ports));
  EXPECT_EQ(Text(ips), "10.2.0.7 10.2.0.8");
  EXPECT_EQ(ports.instances[0].numPorts, 2);
  EXPECT_EQ(ports.instances[0].ports[1], 5661);
  EXPECT_EQ(ports.instances[1].numPorts, 4);  // a module each, the fifth has none
  EXPECT_EQ(ports.instances[1].ports[0], 5670);

  // There are 32 instances, so the last eight groups are passed over without an error. ips and
  // ports are reused, and the calls add to what they hold.
  std::string groups = "10.2.0.7;";
  for (int i = 0; i < 40; i++) groups += "1:";
  EXPECT_TRUE(ExtractExternalIPs(groups, &ips, &ports));
  EXPECT_TRUE(ExtractExternalIPs("", &ips, &ports));
  EXPECT_FALSE(ExtractExternalIPs("10.2.0.7;5660,abc", &ips, &ports));
  EXPECT_FALSE(ExtractExternalIPs("fd00:::1;5660", &ips, &ports));
}

// A host with interfaces of the test's choice.
struct Host {
  struct Interface {
    ifaddrs entry;
    sockaddr_storage address;
  };
  // A list, because the entries point at each other and at their own address, and its nodes do not
  // move when more are added.
  std::list<Interface> interfaces;
  LocalAddresses addresses;

  Host& With(const char* device, const char* ip, unsigned flags = IFF_UP) {
    // New entries go to the front, so Load meets the interfaces in the reverse of the order of the
    // With calls.
    Interface& added = interfaces.emplace_front();
    SocketAddr(Ip(ip), 0).toSockaddr(&added.address);
    added.entry = {};
    added.entry.ifa_name = const_cast<char*>(device);
    added.entry.ifa_flags = flags;
    added.entry.ifa_addr = reinterpret_cast<sockaddr*>(&added.address);
    if (interfaces.size() > 1) added.entry.ifa_next = &std::next(interfaces.begin())->entry;
    return *this;
  }
  LocalAddresses& Load() {
    addresses.Load(&interfaces.front().entry, false);
    return addresses;
  }
};

TEST(LocalAddresses, KeepTheUsableInterfaces) {
  setenv("KIVO_SUBNETS", "10.0.0.0/8,fd00::/16", 1);
  setenv("KIVO_EXTERNAL", "10.0.0.5,11.0.0.1;7000", 1);
  Host host;
  LocalAddresses& addresses = host.With("none9", "172.16.0.1")  // other subnet
                                  .With("none0", "fd00::5")
                                  .With("none1", "10.0.0.5")  // once more
                                  .With("none0:~k1", "10.0.0.6")
                                  .With("none2", "10.0.0.7", 0)
                                  .With("none0", "169.254.1.1")
                                  .With("none0", "10.0.0.5")
                                  .With("lo", "127.0.0.1")
                                  .Load();
  EXPECT_EQ(Text(addresses.GetLocalIpAddresses()), Text({Ip("10.0.0.5"), Ip("fd00::5")}));
  EXPECT_EQ(Text(addresses.GetLocalIpAddresses(IPV4)), "10.0.0.5");
  EXPECT_TRUE(addresses.IsLocalIP(Ip("127.0.0.1")));
  EXPECT_FALSE(addresses.IsLocalIP(Ip("172.16.0.1")));
  EXPECT_FALSE(addresses.IsLocalIP(IpAddr()));
  EXPECT_FALSE(addresses.IsIpOperational(Ip("10.0.0.5")));  // there is no such interface
  EXPECT_TRUE(addresses.IsIpOperational(Ip("10.9.9.9")));
  EXPECT_EQ(Text(addresses.GetExternalIPAddresses()), "11.0.0.1");
  EXPECT_TRUE(addresses.GetExternalPorts().ipset);
  EXPECT_FALSE(addresses.HonoursSubnets());
}

TEST(LocalAddresses, ChooseSourcesNearTheTargetFirst) {
  setenv("KIVO_SUBNETS", "10.1.0.0/16,10.2.0.0/16", 1);
  setenv("KIVO_SOURCE_HONOUR_SUBNETS", "true", 1);
  Host host;
  LocalAddresses& addresses =
      host.With("c", "10.2.0.5").With("b", "10.1.0.6").With("a", "10.1.0.5").Load();
  EXPECT_TRUE(addresses.HonoursSubnets());
  std::set<std::string> near, far;
  // Three addresses have six orders; the chance that 200 draws miss one of them is about 6 *
  // (5/6)^200, below 1e-14.
  for (int i = 0; i < 200; i++) {
    near.insert(Text(addresses.GetLocalIpSources(Ip("10.1.9.9"))));
    far.insert(Text(addresses.GetLocalIpSources(Ip("10.9.9.9"))));
  }
  EXPECT_EQ(near,
            (std::set<std::string>{"10.1.0.5 10.1.0.6 10.2.0.5", "10.1.0.6 10.1.0.5 10.2.0.5"}));
  EXPECT_EQ(far.size(), 6u);
  EXPECT_TRUE(addresses.GetLocalIpSources(Ip("fd00::9")).empty());
  EXPECT_TRUE(addresses.GetLocalIpSources(IpAddr()).empty());
}

}  // namespace
}  // namespace kivo::fs
