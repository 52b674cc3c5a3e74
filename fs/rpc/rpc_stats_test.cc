/*
 * Checks the counters through raw offsets into the segment, as a reader outside the process would
 * see them, and checks that a peer's entry in the IP table is cleared once it is given back.
 */
#include "fs/rpc/rpc_stats.h"

#include "fs/rpc/ip_stats.h"
#include "fs/rpc/test_module.h"
#include "testing/frame_client.h"

namespace kivo::fs {
namespace {

TEST(RpcStats, ServedCallsAreCounted) {
  static uint64_t segment[44320 / 8];
  standin::FrameClient client(RpcThr::Initialize({.programs = {600}}, 1));
  RpcThr::InitDIVARpcStats(reinterpret_cast<int64_t>(segment));
  AuthenticationReq reply;
  // Procedure 2 is answered as busy and 3 is rejected, so both ways into numRejects run. 428 is
  // the first number beyond the table and must leave even the total at 2.
  for (int procedure : {2, 3, 428}) {
    ASSERT_EQ(client.socket().Send(client.Request(600, procedure)), 0);
    auto [binding, call] = RpcThr::FetchNewCall(0);
    RpcThr::CountFetchedCall(binding, call);
    // Taken before the reply, while this call is still active; hence the 1 expected at the end.
    if (procedure == 2) RpcThr::CopyRpcSlabInfo();
    EXPECT_EQ(procedure == 3 ? RpcThr::RejectCall(binding, call)
                             : RpcThr::SendReply(binding, call, &reply, {}, true),
              0);
  }
  for (auto [row, count] : {std::pair(0, 2u), {1, 0}, {2, 1}, {3, 1}, {428, 0}}) {
    // A row is three counters of 8 bytes: row 2 begins at 264 + 48 = 312, word 39, and its
    // rejections are word 40. Row 428 is already row 0 of the next module, which has to stay
    // untouched.
    EXPECT_EQ(segment[(264 + 24 * row) / 8], count) << "calls of " << row;
    EXPECT_EQ(segment[(264 + 24 * row) / 8 + 1], count) << "rejections of " << row;
  }
  EXPECT_EQ(segment[41352 / 8], 1u) << "calls under way";
}

TEST(RpcStats, APeerThatHasGoneIsListedNoLonger) {
  static IPStat entries[4];
  IPStats stats;
  stats.Init({reinterpret_cast<uint8_t*>(entries), sizeof entries});
  IpAddr ip;
  ip.CopyFrom(0x0a000001u);
  const uint32_t index = stats.Take(ip, 5660);
  EXPECT_TRUE(entries[index].ip.Equals(ip));
  stats[index].out = 7;
  stats.GiveBack(index);
  EXPECT_FALSE(entries[index].ip.has_address());
  EXPECT_EQ(std::pair(entries[index].out, entries[index].port), std::pair(0u, uint16_t{0}));
}

}  // namespace
}  // namespace kivo::fs
