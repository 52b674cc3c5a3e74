/*
 * Checks distances and orders on protobuf messages built by hand, without a client or a cluster.
 * Servers get their position as their id, so that an order can be compared as a string of digits.
 * Because the nearest are shuffled, the main test for servers gathers the orders of many runs and
 * compares the whole set.
 */
#include "fs/client/fileclient/cc/location/topology.h"

#include <gtest/gtest.h>

#include <set>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

TEST(TopologyTest, DistanceCountsTheLevelsBetweenTwoPlaces) {
  // The pair rack1 and rack10 shows that a shared beginning of a name is no shared level. A
  // trailing slash counts as one level, and 1000 is InvalDistance, for a path without a leading
  // slash.
  const struct {
    const char* from;
    const char* to;
    int distance;
  } kCases[] = {
      {"/data/rack1/host1", "/data/rack1/host1", 0},
      {"/data/rack1", "/data/rack1/host1", 1},
      {"/data/rack1/host1", "/data/rack1", 1},
      {"/data/rack1/host1", "/data/rack1/host2", 2},
      {"/data/rack1/host1", "/data/rack2/host2", 4},
      {"/data/rack1", "/data/rack10", 2},
      {"/a", "/b", 2},
      {"/", "/", 0},
      {"/", "/a", 2},
      {"/a/b/", "/a/b", 1},
      {"data/rack1", "/data/rack1", 1000},
      {"", "/data", 1000},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Topology::GetDistance(c.from, c.to), c.distance) << c.from << " " << c.to;
  }
}

diva::ContainerInfo Container(std::initializer_list<const char*> places) {
  diva::ContainerInfo info;
  for (const char* place : places) {
    Server* server = info.add_aservers();
    server->set_serverid(info.aservers_size());
    // An empty string leaves the field unset, which ranks as InvalDistance.
    if (*place) server->set_topology(place);
  }
  return info;
}

std::string Order(const diva::ContainerInfo& info) {
  std::string order;
  for (const Server& server : info.aservers()) order += std::to_string(server.serverid());
  return order;
}

TEST(TopologyTest, ServersAreTriedNearestFirstAndUnreachableOnesLast) {
  diva::ContainerInfo info =
      Container({"/d/r2/b", "/d/r1/a", "/d/r2/c", "/d/r1/d", "", "/d/r1/me"});
  *info.add_unreachableservers() = info.aservers(5);
  // From /d/r1/me the first five servers lie at 4, 2, 4, 2 and 1000. The exchanges leave 3 before
  // 1, and 6 comes last for being unreachable, although its distance is 0. In 200 runs both orders
  // of 2 and 4 are all but certain to turn up.
  std::set<std::string> orders;
  for (int i = 0; i < 200; ++i) {
    diva::ContainerInfo sorted = info;
    Topology::SortActiveServers(&sorted, "/d/r1/me");
    orders.insert(Order(sorted));
  }
  // Only the nearest are shuffled.
  EXPECT_EQ(orders, (std::set<std::string>{"243156", "423156"}));

  info = Container({"", "", ""});
  // No place is known, so nothing is shuffled and a single run is enough.
  Topology::SortActiveServers(&info, "/d/r1/me");
  EXPECT_EQ(Order(info), "123");
}

TEST(TopologyTest, ARecordThatContradictsItselfDoesNoHarm) {
  diva::ContainerInfo info = Container({"/a"});
  // The reachable count would be 1 - 3 and is held at 0, so the result is just the three
  // unreachable entries.
  for (int i = 0; i < 3; ++i) *info.add_unreachableservers() = info.aservers(0);
  Topology::SortActiveServers(&info, "/a");
  EXPECT_EQ(Order(info), "111");
}

TEST(TopologyTest, TheNearestMirrorWithFreshDataIsChosen) {
  constexpr uint64_t kNow = 1'800'000'000'000, kMinute = 60'000;
  diva::ContainerRootLookupResponse response;
  const auto add = [&](int cid, uint64_t made, const char* place) {
    response.add_mirrorcontainers()->set_containerid(cid);
    auto* volume = response.add_mirrorvolprops();
    volume->set_volumeid(cid);
    volume->mutable_mirrorinfo()->set_datasrcsnapcreatetimemillis(made);
    volume->mutable_topology()->set_topologyrestricted(place);
  };
  add(1, kNow, "/far");
  Topology::SortMirrorContainers(&response, "/near/me");
  EXPECT_EQ(response.mirrorcontainers_size(), 1);
  add(2, kNow - 30 * kMinute, "/near");
  add(3, kNow - 120 * kMinute, "/near/me");

  diva::ContainerRootLookupResponse uneven = response;
  uneven.mutable_mirrorvolprops()->RemoveLast();
  Topology::SortMirrorContainers(&uneven, "/near/me");
  EXPECT_EQ(uneven.mirrorcontainers_size(), 3);

  // Mirror 3 is at the client's own place but two hours behind, and is dropped. Mirror 2, half an
  // hour behind, is at distance 1 and goes before mirror 1 at distance 3.
  Topology::SortMirrorContainers(&response, "/near/me");
  ASSERT_EQ(response.mirrorcontainers_size(), 2);
  ASSERT_EQ(response.mirrorvolprops_size(), 2);
  EXPECT_EQ(response.mirrorcontainers(0).containerid(), 2);
  EXPECT_EQ(response.mirrorvolprops(0).volumeid(), 2);
  EXPECT_EQ(response.mirrorcontainers(1).containerid(), 1);
}

}  // namespace
}  // namespace kivo::fs
