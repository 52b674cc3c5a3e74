/*
 * Pins down the packed layout number by number, the limits at their exact edges, and when a poll
 * may stop waiting. The tests fill sets through LookupOrCreateFeed and AddMessage, as a poll does,
 * and need no server.
 */
#include "fs/client/skarel/cc/listener/result_set.h"

#include <gtest/gtest.h>

#include "fs/client/skarel/cc/listener/message_row.h"

namespace kivo::fs {
namespace {

using namespace std::string_literals;  // NOLINT
using Longs = std::vector<int64_t>;

// A new object at each call, so naming a partition twice also tests that the map compares
// contents, not pointers.
FeedName Feed(int id) { return std::make_shared<SkarelTopicFeed>("/s", "t", id); }

TEST(ResultSet, IsPackedForJava) {
  ListenerResultSet set((SkarelConfig()));
  set.LookupOrCreateFeed(Feed(9));  // has nothing to tell
  ASSERT_EQ(set.AddMessage(set.LookupOrCreateFeed(Feed(0)), {"k", "v", "p", 7, 5, 2}), 0);
  ListenerResultSet::JniArrays packed = set.EncodeJniResultSet();
  EXPECT_EQ(packed.byteData, "kvp\0/st"s);
  // Stream name of 2 bytes at 4, topic of 1 at 6, partition 0, no error, one message; then 7, 5,
  // 2, the ranges of key, value and producer, and no headers.
  EXPECT_EQ(packed.longData, (Longs{2, 4, 1, 6, 0, 0, 1, 7, 5, 2, 1, 0, 1, 1, 1, 2, 0}));

  set.Clear();
  StreamsRecordHeader header{{}, {reinterpret_cast<const uint8_t*>("hv"), 2}};
  const StreamsRecordHeaders headers{1, &header};
  ASSERT_EQ(set.AddMessage(set.LookupOrCreateFeed(Feed(3)), {"", "v", "", 1, 2, 3, &headers}), 0);
  // An entry may have both a message and an error; the second lookup must find the first one's
  // entry.
  set.LookupOrCreateFeed(Feed(3))->set_error(EACCES);
  packed = set.EncodeJniResultSet();
  EXPECT_EQ(packed.byteData, "vhv/st");
  EXPECT_EQ(packed.longData,
            (Longs{2, 3, 1, 5, 3, 13, 1, 1, 2, 3, 0, 0, 1, 0, 0, -1001, 1, 0, 0, 2, 1}));
}

TEST(ResultSet, KeepsToItsLimits) {
  const struct {
    const char *setting, *value;
    std::vector<size_t> sizes;  // of messages for one partition; the last is the first refused
    // Tells the refusals apart: one by the partition's share leaves the set open, the others leave
    // it full.
    bool isFull;
  } cases[] = {{"fetch.max.bytes", "10", {11, 0}, true},
               {"fetch.max.bytes", "10", {4, 6, 1}, true},
               {"fetch.min.bytes", "131072", {131071, 1, 1}, true},
               {"fetch.min.bytes", "131073", {131072, 1 << 19, 1 << 19}, false},
               {"max.partition.fetch.bytes", "10", {11, 1}, false},
               {"max.poll.records", "2", {0, 0, 0}, true}};
  for (const auto& [setting, value, sizes, isFull] : cases) {
    SkarelConfig config;
    if (setting == "max.poll.records"s) {
      config.SetMaxPollRecords(atoi(value));
    } else if (setting == "fetch.max.bytes"s) {
      config.SetFetchMsgMaxBytes(atoi(value));
    } else {
      ASSERT_EQ(config.SetConfigParam(setting, value), 0);
    }
    ListenerResultSet set(config);
    // By reference, because the last size is recognized by its address; in {0, 0, 0} its value
    // would not do.
    for (const size_t& size : sizes) {
      EXPECT_EQ(set.AddMessage(set.LookupOrCreateFeed(Feed(0)), {.value = std::string(size, 'v')}),
                &size == &sizes.back() ? ENOSPC : 0)
          << setting << ' ' << value;
    }
    EXPECT_EQ(set.full(), isFull) << setting << ' ' << value;
  }
}

TEST(ResultSet, AMessageWithoutBytesEndsTheWait) {
  ListenerResultSet set((SkarelConfig()));
  // Time is up, but without a message the poll goes on.
  EXPECT_TRUE(set.ShouldWaitForMoreRows(true));
  ASSERT_EQ(set.AddMessage(set.LookupOrCreateFeed(Feed(0)), {}), 0);
  EXPECT_FALSE(set.ShouldWaitForMoreRows(false));
}

}  // namespace
}  // namespace kivo::fs
