#include "fs/common/net/ipaddr.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

namespace kivo::fs {
namespace {

IpAddr Ip(const std::string& text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text, true)) << text;
  return ip;
}

// What the resolver would answer for a name with these addresses.
struct Answers {
  // The answers point into both vectors, so these get their full size before a pointer is taken
  // and must not grow later. A copy of the object would still point into the first one.
  explicit Answers(const std::vector<std::string>& texts)
      : sockets(texts.size()), infos(texts.size()) {
    for (size_t i = 0; i < texts.size(); i++) {
      SocketAddr(Ip(texts[i]), 0).toSockaddr(&sockets[i]);
      infos[i].ai_addr = reinterpret_cast<sockaddr*>(&sockets[i]);
      infos[i].ai_next = i + 1 < texts.size() ? &infos[i + 1] : nullptr;
    }
  }
  std::vector<sockaddr_storage> sockets;
  std::vector<addrinfo> infos;
};

// Leading zeros are dropped only in whole steps of 32 bits: 0:0:1:: loses two groups and prints
// the other six, while 2001:db8::1 prints all eight.
TEST(IpAddr, TextAndHash) {
  const struct {
    const char* input;
    const char* text;
    uint64_t hash;
  } cases[] = {
      {"10.0.0.1", "10.0.0.1", 167772161},
      {"::1", "::1", 0xbd7940591a08c8ae},
      {"2001:db8::1", "2001:0db8:0000:0000:0000:0000:0000:0001", 0x105d018647a1a4bc},
      {"::", "::0", 0},
      {"::2a", "::2a", 0},
      {"::100:0", "::0100:0000", 0},
      {"::ffff:10.0.0.1", "::0000:ffff:0a00:0001", 0},
      {"0:0:1::", "::0001:0000:0000:0000:0000:0000", 0},
  };
  for (const auto& c : cases) {
    const IpAddr ip = Ip(c.input);
    EXPECT_EQ(ip.toString(), c.text);
    EXPECT_TRUE(c.hash == 0 || c.hash == ip.hash()) << c.input;
  }
  EXPECT_EQ(IpAddr().toString(), "Invalid IP");
  EXPECT_EQ(IpAddr().hash(), 0u);

  char cut[10];
  Ip("255.255.255.255").toString(cut, sizeof cut);
  EXPECT_STREQ(cut, "255.255.2");
}

TEST(IpAddr, Classes) {
  for (const char* text : {"127.0.0.1", "127.0.9.9", "::1"}) EXPECT_TRUE(Ip(text).isLoopBack());
  // Loopback covers just 127.0.x.x, and a mapped address read from text stays IPv6, so it does not
  // count.
  for (const char* text : {"127.1.2.3", "::ffff:127.0.0.1"}) EXPECT_FALSE(Ip(text).isLoopBack());
  for (const char* text : {"169.254.0.1", "fe80::1"}) EXPECT_TRUE(Ip(text).isLinkLocal());
  for (const char* text : {"fe81::1", "febf::1"}) EXPECT_FALSE(Ip(text).isLinkLocal());
}

// A prefix of 0, or one wider than the family's 32 or 128 bits, matches nothing, not even the same
// address. With /10, fec0::1 falls outside fe80:: because the tenth bit differs.
TEST(IpAddr, Subnets) {
  const struct {
    const char* address;
    const char* subnet;
    uint8_t prefix;
    bool inside;
  } cases[] = {
      {"10.1.2.3", "10.0.0.0", 8, true},   {"11.0.0.1", "10.0.0.0", 8, false},
      {"10.0.0.1", "10.0.0.1", 32, true},  {"10.0.0.0", "10.0.0.1", 32, false},
      {"10.0.0.1", "10.0.0.1", 33, false}, {"10.0.0.1", "10.0.0.1", 0, false},
      {"10.0.0.1", "fe80::", 8, false},    {"fe80::1", "fe80::", 10, true},
      {"fec0::1", "fe80::", 10, false},    {"fe80::1", "fe80::", 128, false},
      {"fe80::1", "fe80::1", 128, true},   {"fe80::1", "fe80::1", 129, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Ip(c.address).inSubnetRange(Ip(c.subnet), c.prefix), c.inside)
        << c.address << " in " << c.subnet << "/" << int{c.prefix};
  }
}

// The prefix is read as a C number up to the first foreign character: 0xa is 10, 010 is octal 8
// and 24ab is 24.
TEST(IpAddr, ParsesSubnets) {
  const struct {
    const char* text;
    const char* address;  // null when refused
    uint8_t prefix;
  } cases[] = {
      {"10.0.0.0/8", "10.0.0.0", 8},
      {"10.0.0.0/0xa", "10.0.0.0", 10},
      {"10.0.0.0/010", "10.0.0.0", 8},
      {"10.0.0.0/24ab", "10.0.0.0", 24},
      {"fe80::/128", "fe80:0000:0000:0000:0000:0000:0000:0000", 128},
      {"10.0.0.0/33", nullptr, 0},
      {"10.0.0.0/0", nullptr, 0},
      {"10.0.0.0/", nullptr, 0},
      {"fe80::/129", nullptr, 0},
      {"/8", nullptr, 0},
      {"12345/8", nullptr, 0},
  };
  for (const auto& c : cases) {
    IpAddr ip = Ip("1.2.3.4");
    uint8_t prefix = 77;
    EXPECT_EQ(ip.parseSubnet(c.text, &prefix), c.address != nullptr) << c.text;
    EXPECT_EQ(ip.toString(), c.address != nullptr ? c.address : "Invalid IP") << c.text;
    EXPECT_EQ(prefix, c.prefix) << c.text;
  }
  // Without a slash, neither value is touched.
  IpAddr ip = Ip("1.2.3.4");
  uint8_t prefix = 77;
  EXPECT_FALSE(ip.parseSubnet("10.0.0.0", &prefix));
  EXPECT_EQ(ip.toString() + "/" + std::to_string(prefix), "1.2.3.4/77");
}

// The last colon separates the port, hence port 1 from [::1]. Five digits count at most, so 123456
// gives 12345, and 16 bits are kept: 70000 - 65536 = 4464. Port 0 is a failure that leaves the
// address in place; a bad address still leaves the port.
TEST(SocketAddr, ParsesAndPrints) {
  std::string longName(300, 'a');
  longName += ":80";
  const struct {
    const char* text;
    bool good;
    const char* printed;
  } cases[] = {
      {"10.0.0.1:7222", true, "10.0.0.1:7222"},
      {"[fe80::1]:7222", true, "[fe80:0000:0000:0000:0000:0000:0000:0001]:7222"},
      {"fe80::1:7222", true, "[fe80:0000:0000:0000:0000:0000:0000:0001]:7222"},
      {"10.0.0.1:70000", true, "10.0.0.1:4464"},
      {"10.0.0.1:123456", true, "10.0.0.1:12345"},
      {"10.0.0.1:", false, "10.0.0.1:0"},
      {"10.0.0.1:0", false, "10.0.0.1:0"},
      {"10.0.0.1", false, "[null]:0"},
      {"[::1]", false, "[null]:1"},
      {"[2001:db8::1:15]", false, "[null]:15"},
      {":80", false, "[null]:80"},
      {"[:80", false, "[null]:80"},
      {"12345:80", false, "[null]:80"},
      {longName.c_str(), false, "[null]:80"},
      {"", false, "[null]:0"},
  };
  for (const auto& c : cases) {
    SocketAddr endpoint(Ip("1.2.3.4"), 5);
    EXPECT_EQ(endpoint.parseString(c.text), c.good) << c.text;
    EXPECT_EQ(endpoint.toString(), c.printed) << c.text;

    IpAddr ip = Ip("1.2.3.4");
    uint16_t port = 0;
    EXPECT_EQ(ip.parseSocket(c.text, &port), c.good) << c.text;
    EXPECT_EQ(SocketAddr(ip, port).toString(), c.printed) << c.text;
  }
}

TEST(IpAddr, ChoosesTheAddressOfAHostName) {
  const struct {
    std::vector<std::string> answers;
    const char* chosen;
  } cases[] = {
      {{"::1", "127.0.0.1"}, "127.0.0.1"},
      {{"fe80::1", "10.0.0.1", "10.0.0.2"}, "10.0.0.1"},
      {{"10.0.0.1", "::1"}, "10.0.0.1"},
  };
  for (const auto& c : cases) {
    IpAddr ip;
    EXPECT_TRUE(ip.chooseFrom(Answers(c.answers).infos.data()));
    EXPECT_EQ(ip.toString(), c.chosen);
  }
  IpAddr ip = Ip("1.2.3.4");
  // With names skipped the text is refused and the address stays; the empty name below fails too,
  // but clears it.
  EXPECT_FALSE(ip.parseString("no-address", true));
  EXPECT_EQ(ip.toString(), "1.2.3.4");
  EXPECT_TRUE(ip.parseString("localhost", false));
  EXPECT_TRUE(ip.isLoopBack());
  EXPECT_FALSE(ip.parseHostName("", IPUNSPEC));
  EXPECT_FALSE(ip.has_address());
}

TEST(IpAddr, ConvertsSocketAddresses) {
  for (const char* text : {"10.0.0.1", "fe80::1"}) {
    sockaddr_storage socaddr;
    ASSERT_NE(SocketAddr(Ip(text), 7222).toSockaddr(&socaddr), 0u);
    SocketAddr back;
    back.CopyFrom(reinterpret_cast<sockaddr*>(&socaddr));
    EXPECT_TRUE(back.Equals(Ip(text), 7222));
  }

  sockaddr_in6 mapped = {};
  mapped.sin6_family = AF_INET6;
  mapped.sin6_port = htons(80);
  inet_pton(AF_INET6, "::ffff:10.0.0.1", &mapped.sin6_addr);
  SocketAddr endpoint;
  endpoint.CopyFrom(reinterpret_cast<sockaddr*>(&mapped));
  EXPECT_EQ(endpoint.toString(), "10.0.0.1:80");

  // Neither IPv4 nor IPv6: IpAddr keeps what it had, SocketAddr drops both address and port.
  const sockaddr local = {AF_UNIX, {}};
  IpAddr ip = Ip("1.2.3.4");
  ip.CopyFrom(&local);
  EXPECT_EQ(ip.toString(), "1.2.3.4");
  endpoint.CopyFrom(&local);
  EXPECT_EQ(endpoint.toString(), "[null]:0");

  // The low byte of each word comes first: 0x80FE gives the bytes fe 80, and the top byte 01 of
  // the second word becomes byte 15.
  ip.CopyFrom(0x00000000000080FE, 0x0100000000000000);
  EXPECT_TRUE(ip.Equals(Ip("fe80::1")));
}

TEST(IpAddr, FlagsTravelButNeverCount) {
  IpAddr ip = Ip("fe80::1");
  ip.set_ipflag(IPSLAVE);
  ip.set_ipflag(IPNAT);
  EXPECT_TRUE(ip.Equals(Ip("fe80::1")));
  EXPECT_EQ(ip.hash(), Ip("fe80::1").hash());
  EXPECT_FALSE(IpAddr().Equals(IpAddr()));

  IpAddr copy = Ip("10.0.0.1");
  copy.CopyFrom(ip);
  EXPECT_TRUE(copy.Equals(ip) && copy.isSlave() && copy.isNAT());
  // An empty source brings its flags, here none, but leaves the address.
  copy.CopyFrom(IpAddr());
  EXPECT_TRUE(copy.Equals(ip) && copy.get_flags() == 0);
}

TEST(IpAddr, DebugDump) {
  char text[1024];
  IpAddr().debugString(text, sizeof text);
  EXPECT_STREQ(text, "IP Type: Invalid\n");
  Ip("127.0.0.1").debugString(text, sizeof text);
  EXPECT_STREQ(text,
               "IPv4 Address: 127.0.0.1\nIPv4 Value: 2130706433\nHash Value: 2130706433\n"
               "Is LoopBack: True\nIs LinkLocal: False\n");
  Ip("fe80::1").debugString(text, sizeof text);
  EXPECT_NE(strstr(text,
                   "  S6ADDR[15] = 01\nIPv6 Value:\n  ipv6[0] = 02x80fe\n"
                   "  ipv6[1] = 02x100000000000000\n"),
            nullptr);
}

}  // namespace
}  // namespace kivo::fs
