/*
 * Feeds hand-made server records to bucketIps and looks at the places that come out. The main test
 * renders them as text, so that a table of cases can show ports, addresses and types at a glance;
 * the others look at RDMA ports and at the limit on addresses. No binding is made here.
 */
#include "fs/client/fileclient/cc/location/server_addresses.h"

#include <gtest/gtest.h>

#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// "5660:1,2/3 ..." for each port its addresses, by their last number, and what they are.
std::string Text(const ServerIPs& places) {
  std::string text;
  for (const IPs& place : places) {
    // Places fill from the front, so the first free one ends the text.
    if (place.port == 0) break;
    text += (text.empty() ? "" : " ") + std::to_string(place.port);
    char separator = ':';
    for (const IpAddr& ip : place.ips) {
      text += separator + std::to_string(ip.ipv4() & 0xff);
      separator = ',';
    }
    text += "/" + std::to_string(place.type);
  }
  return text;
}

TEST(ServerAddressesTest, AClientUsesTheNetworksThatItReaches) {
  // A case gives the record and the expected text. In {3, {1}, {5661}, {9}, {70}, ...} one
  // external port allows one port with external addresses: 5660 gets 1 and 9 and type 3, while
  // 5661 stays internal. In the last case five ports meet four places, so 5664 goes into the
  // first.
  const struct {
    int clientClass;
    std::vector<int> ips, secondaryPorts, externalIps, externalPorts;
    bool singlePort;
    const char* places;
  } kCases[] = {
      {1, {1, 2}, {5661}, {}, {}, false, "5660:1,2/1 5661:1,2/1"},
      {1, {1, 2}, {5661}, {}, {}, true, "5660:1,2/1"},
      {1, {1}, {}, {9}, {6660}, false, "5660:1/1"},
      {2, {1}, {}, {8, 9}, {6660, 6661}, false, "6660:8,9/2 6661:8,9/2"},
      {2, {1}, {}, {8, 9}, {6660, 6661}, true, "6660:8,9/2"},
      {2, {1}, {}, {9}, {}, true, ""},
      {2, {1}, {5661}, {}, {}, false, "5660:1/2 5661:1/2"},
      {3, {1}, {5661}, {8, 9}, {70, 71, 72}, false, "5660:1,8,9/3 5661:1,8,9/3"},
      {3, {1}, {5661}, {9}, {70}, false, "5660:1,9/3 5661:1/1"},
      {3, {1}, {5661}, {}, {}, false, "5660:1/1 5661:1/1"},
      {1, {1}, {5661, 5662, 5663, 5664}, {}, {}, false, "5664:1,1/1 5661:1/1 5662:1/1 5663:1/1"},
  };
  for (const auto& c : kCases) {
    Server server;
    for (const int ip : c.ips) {
      // The two networks differ in the high byte, which Text doesn't show, so the last numbers in
      // a case must tell them apart.
      server.add_ips()->set_host(0x0a000000 + ip);
      server.mutable_ips()->rbegin()->set_port(5660);
    }
    for (const int ip : c.externalIps) server.add_externalips()->set_host(0x0b000000 + ip);
    server.mutable_secondaryports()->Add(c.secondaryPorts.begin(), c.secondaryPorts.end());
    server.mutable_externalports()->Add(c.externalPorts.begin(), c.externalPorts.end());
    EXPECT_EQ(Text(bucketIps(server, c.clientClass, c.singlePort)), c.places);
  }
}

TEST(ServerAddressesTest, RdmaPortsGoWithTheInternalPortsInTheirOrder) {
  Server server;
  server.add_ips()->set_host(1);
  server.mutable_ips(0)->set_port(5660);
  server.add_externalips()->set_host(2);
  server.add_externalports(6660);
  // With the primary port that makes three ports for two RDMA ports, so the third place is left
  // with 0.
  for (const int port : {5661, 5662}) server.add_secondaryports(port);
  for (const int port : {7000, 7001}) server.add_rdmaports(port);
  const ServerIPs both = bucketIps(server, 3, false);
  EXPECT_EQ(std::tuple(both[0].rdmaPort, both[1].rdmaPort, both[2].rdmaPort),
            std::tuple(7000, 7001, 0));
  // External addresses are added without an RDMA port, so the place keeps its default.
  EXPECT_EQ(bucketIps(server, 2, false)[0].rdmaPort, 0);
}

TEST(ServerAddressesTest, ABindingTakesSixteenAddresses) {
  Server server;
  for (int i = 0; i < 1000; ++i) {
    // Host 0 is skipped, which leaves 999 usable addresses to be cut to what a binding takes.
    server.add_ips()->set_host(i);  // 0 is none
    server.mutable_ips(i)->set_port(5660);
  }
  EXPECT_EQ(bucketIps(server, 1, false)[0].ips.size(), 16u);
}

}  // namespace
}  // namespace kivo::fs
