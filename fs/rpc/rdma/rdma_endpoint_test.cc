// What of the transport needs no device.
#include "fs/rpc/rdma/rdma_endpoint.h"

#include <gtest/gtest.h>

#include "fs/rpc/rdma/rdmaserver.h"

namespace kivo::fs {
namespace {

// A second announcement for device 1 replaces its session in the news under way, keeps device 2 in
// it and starts the count anew. Session 5 is therefore told 18 times: once before the change and
// 17 times after it.
TEST(EndPoint, TellsNewsInSeventeenHeaders) {
  RdmaServer server(0, 0, 1, {});
  RdmaEndPoint ep(&server);
  auto announce = [&](uint32_t device, uint32_t session) {
    RdmaSegmentInfo segment;
    segment.set_devid(device);
    segment.set_sessionid(session);
    ep.Announce(segment);
  };
  auto next = [&] {
    RdmaAccessInfo info;
    // Asked before the fetch, because a fetch uses up one telling and the seventeenth ends the
    // news.
    const bool has = ep.HasAccessInfo();
    ep.GetRdmaAccessInfo(&info);
    EXPECT_EQ(has, info.rsi_size() > 0);
    return info.SerializeAsString();
  };
  EXPECT_EQ(next(), "");
  announce(1, 4);
  announce(2, 5);
  EXPECT_EQ(next(), "\x0a\x04\x08\x01\x18\x04\x0a\x04\x08\x02\x18\x05");
  announce(1, 6);  // overtakes what is being repeated, and keeps the rest of it
  for (int i = 0; i < 17; i++)
    EXPECT_EQ(next(), "\x0a\x04\x08\x01\x18\x06\x0a\x04\x08\x02\x18\x05");
  EXPECT_EQ(next(), "");
  announce(2, 7);
  EXPECT_EQ(next(), "\x0a\x04\x08\x02\x18\x07");
}

TEST(EndPoint, PairsVectors) {
  static char near[3000], far[3000];
  // A pair reads near offset, far offset and length, with vector n at 1000 * n. In the first case
  // 100 bytes fit both first vectors, the next 20 fill up the far one, and the last 30 go to far
  // 1000.
  const struct {
    std::vector<size_t> local, remote;
    std::string pairs;
  } kCases[] = {
      {{100, 50}, {120, 30}, "0-0:100 1000-100:20 1020-1000:30 "},
      {{100}, {50}, "0-0:50 "},
      {{50}, {100}, "0-0:50 "},
      {{0, 40}, {40}, "1000-0:40 "},
      {{}, {40}, ""},
  };
  auto spread = [](char* memory, const std::vector<size_t>& lengths) {
    std::vector<iovec> vectors;
    for (size_t length : lengths) vectors.push_back({memory + 1000 * vectors.size(), length});
    return vectors;
  };
  for (const auto& c : kCases) {
    // Cuts fall only at the end of a vector on either side, so two against two give at most three
    // pieces.
    iovec local[4], remote[4];
    int count = -1;
    RdmaServerHelper::PrepareRdmaIovecs(spread(near, c.local), spread(far, c.remote), local, remote,
                                        &count);
    std::ostringstream pairs;
    for (int i = 0; i < count; i++) {
      EXPECT_EQ(local[i].iov_len, remote[i].iov_len);
      pairs << static_cast<char*>(local[i].iov_base) - near << "-"
            << static_cast<char*>(remote[i].iov_base) - far << ":" << local[i].iov_len << " ";
    }
    EXPECT_EQ(pairs.str(), c.pairs);
  }
}

TEST(Device, KnowsItsInterfaces) {
  // More text counts only behind a colon or a dot, so ib10 does not pass for an interface of ib1.
  for (const char* name : {"ib1", "ib1:0", "ib1.8001"}) EXPECT_TRUE(IsInterfaceOf("ib1", name));
  for (const char* name : {"ib10", "ib", "xib1", ""}) EXPECT_FALSE(IsInterfaceOf("ib1", name));
  EXPECT_TRUE(CanUseSameRdmaDevice(INADDR_LOOPBACK, INADDR_LOOPBACK));
  EXPECT_FALSE(CanUseSameRdmaDevice(1, 1));  // on no interface
}

}  // namespace
}  // namespace kivo::fs
