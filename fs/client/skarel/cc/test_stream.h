// For tests: a cluster with a stream, and records that remember their answer. A process can have
// one such test, for its streams stay with the first cluster.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"

namespace kivo::fs::test {

using standin::Fault;
using standin::kStreamServers;
using standin::kTableServers;
using standin::StreamMessage;

// This is a base of TestRecord, listed before ProducerRecordC, because bases are built in that
// order and before members: the message must exist when its key, value and time are handed on.
struct OwnedMessage {
  const StreamMessage message;
};

struct TestRecord : OwnedMessage, ProducerRecordC {
  TestRecord(const SkarelTopicFeed* feed, StreamMessage sent)
      : OwnedMessage{std::move(sent)},
        ProducerRecordC(feed, message.key, message.value, message.time) {}

  int32_t numHeaders() const override { return message.headers.size(); }
  StringRef headerKey(int32_t i) const override { return message.headers[i].first; }
  StringRef headerVal(int32_t i) const override { return message.headers[i].second; }

  // Returns only what Send() says. The answer comes through the callback, which gets the record
  // back as its common base and casts it to the type that was sent.
  int SendWith(SkarelProducer* producer, bool block = true) {
    const auto answered = [](int32_t err, ProducerRecordCommon* record, int partition,
                             int64_t offset, void*) {
      auto& self = *static_cast<TestRecord*>(record);
      std::tie(self.err, self.partition, self.offset) = std::tuple(err, partition, offset);
      // Comes last: whoever sees the atomic count go up, on another thread too, can then read the
      // plain fields set above.
      ++self.answers;
    };
    return producer->Send(this, answered, nullptr, block);
  }

  int err = -1;
  int partition = -1;
  int64_t offset = -1;
  std::atomic<int> answers = 0;
};

struct CloseProducer {
  void operator()(SkarelProducer* producer) const { EXPECT_EQ(producer->Close(), 0); }
};
using Producer = std::unique_ptr<SkarelProducer, CloseProducer>;

class StreamTest : public testing::Test {
 protected:
  explicit StreamTest(standin::StandInCluster::Options options = {}) : cluster(std::move(options)) {
    UnreachableDivas::directory = home.path().c_str();
    // Binds the clock object itself, not the fixture, so the function stays valid after the test
    // is gone.
    cluster.tables().Configure([&time = clock](standin::TableSettings& settings) {
      settings.clock = [&time] { return time.NowMillis(); };
    });
  }

  // Stays to the end of the process: the jobs of a closed consumer end by themselves.
  static FakeClock& LastingClock() {
    // A deque leaves earlier clocks in place as it grows, so references from previous tests hold.
    static auto* const clocks = new std::deque<FakeClock>;
    return clocks->emplace_back();
  }

  // The order of these members matters: streams, home and stream need the cluster, which is
  // therefore built before them and destroyed after them.
  FakeClock& clock = LastingClock();
  standin::StandInCluster cluster;
  standin::Streams& streams = cluster.streams();
  standin::KivoHome home{{&cluster}};
  standin::Fid stream = streams.AddStream("/s", {.partitions = 2});
  SkarelConfig config;
};

}  // namespace kivo::fs::test
