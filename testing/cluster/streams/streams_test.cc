#include "testing/cluster/streams/streams.h"

#include <gtest/gtest.h>

#include "fs/common/compress/checksum.h"
#include "testing/cluster/streams/layout.h"
#include "testing/frame_client.h"

namespace kivo::fs::standin {
namespace {

using namespace std::chrono_literals;
using Numbers = std::vector<int64_t>;

template <class List>
Numbers All(const List& list) {
  return {list.begin(), list.end()};
}

class StreamServerTest : public testing::Test {
 protected:
  StreamServerTest() { streams_.SetTopic(stream_, "t", 2); }

  // Checks only that the call itself went through; an error inside the reply is left to the test.
  // A test that expects the call to fail uses client_->Call directly.
  template <class Reply, class Request>
  Reply Ask(int procedure, const Request& request, int program = kStreamServers,
            const std::string& data = "") {
    Reply reply;
    Payload received;
    EXPECT_EQ(client_->Call(program, procedure, request, &reply, Payload(data), &received), 0);
    return reply;
  }

  void TabletOf(const std::string& key, FidMsg* fid) {
    // Each range that starts at or before the key overwrites the one before, so with ranges in
    // ascending order the last match is the tablet that holds the key. The key "" matches only a
    // range that starts at "".
    for (const Tables::Range& range : cluster_.tables().TabletsOf(stream_)) {
      if (range.start <= key) range.fid.Put(fid);
    }
  }

  void Restart() {
    cluster_.server(0).StopAndWait();
    cluster_.server(0).Start();
    // The port is read again after the start, and the old client was connected to the server that
    // has stopped.
    client_.emplace(cluster_.server(0).port());
  }

  // A row of so many empty messages, as a producer sends it.
  static std::string Row(int count, std::vector<rows::Field> more = {}) {
    more.push_back(rows::Named("c", rows::Number(rows::kInt8, count)));
    more.push_back(rows::Named("m", rows::Array(std::vector(count, rows::Map({})))));
    // A row of three passes compressor 1 and any other -1, so Row(2) and Row(3) in one put cover
    // both.
    return rows::EncodeDoc({.root = rows::Map(more)}, {.compressor = count == 3 ? 1 : -1}).value();
  }

  PutRequest PutOf(const std::vector<std::string>& blocks, std::string* data) {
    const std::string key = streams_.KeyOf(first_);
    PutRequest request;
    TabletOf(key, request.mutable_tablet());
    for (const std::string& block : blocks) {
      // The data of a row is its key followed by its block; the key length tells where the block
      // begins, and the checksum covers both.
      const std::string bytes = key + block;
      CompressedRow* row = request.add_compressedrows();
      row->set_compressedkeylength(key.size());
      row->set_payloadlength(bytes.size());
      row->set_crc(XorCrc32::Compute(bytes.data(), bytes.size()));
      row->set_timestamp(77);
      row->add_families()->set_id(1);
      row->mutable_families(0)->set_length(block.size());
      *data += bytes;
    }
    return request;
  }
  PutResponse Put(const std::vector<std::string>& blocks) {
    std::string data;
    const PutRequest request = PutOf(blocks, &data);
    return Ask<PutResponse>(PutProc, request, kTableServers, data);
  }

  Numbers Offsets() {
    Numbers offsets;
    for (const StreamMessage& message : streams_.Messages(first_))
      offsets.push_back(message.offset);
    return offsets;
  }

  MessageFetchResponse Fetch(int64_t offset) {
    MessageFetchRequest request;
    ScanRequest* scan = request.add_requests();
    scan->set_startkey(streams_.KeyOf(first_, offset));
    scan->set_endkey(streams_.KeyOf(first_));
    scan->set_bufsz(65536);
    TabletOf(scan->startkey(), scan->mutable_tablet());
    return Ask<MessageFetchResponse>(MessageFetchProc, request);
  }
  static MessageFetchRequest Notification() {
    MessageFetchRequest request;
    request.set_isnotificationrpc(true);
    request.set_canwait(true);
    return request;
  }

  TopicSubscription Subscribe(const std::string& id, const std::string& topic = "t") {
    SubscriptionRequest request;
    request.set_listenerid(id);
    request.set_listenergrpid("g");
    request.add_subscriptiontopics(topic);
    TabletOf("", request.mutable_tabletfid());
    return Ask<SubscriptionResponse>(ListenerSubscriptionProc, request).subscriptions(0);
  }
  void Acknowledge(const std::string& id, const TopicSubscription& update) {
    SubscriptionUpdateAck request;
    request.set_listenerid(id);
    request.set_listenergrpid("g");
    *request.add_topicacks() = update;
    TabletOf("", request.mutable_tabletfid());
    EXPECT_EQ(Ask<SubscriptionUpdateAckResponse>(ListenerSubscrUpdateAckProc, request).status(), 0);
  }
  HeartbeatResponse Heartbeat(const std::string& id, HeartbeatType type = HB_SUBSCRIPTION,
                              uint64_t generation = 0) {
    HeartbeatRequest request;
    request.set_listenerid(id);
    request.set_listenergrpid("g");
    request.set_hbtype(type);
    request.set_groupgenerationid(generation);
    TabletOf("", request.add_streamfids());
    return Ask<HeartbeatResponse>(ListenerHeartbeatProc, request);
  }
  TopicSubscription News(const std::string& id) {
    const SubscriptionResponse news = Heartbeat(id).perstreamsubscrresp(0);
    return news.subscriptions().empty() ? TopicSubscription() : news.subscriptions(0);
  }

  // The order of these members matters: each of the others is built from ones above it, and the
  // cluster is destroyed last.
  StandInCluster cluster_;
  Streams& streams_ = cluster_.streams();
  const Fid stream_ = streams_.AddStream("/s", {.partitions = 2});
  const Partition first_{stream_, "t", 0};
  std::optional<FrameClient> client_{cluster_.server(0).port()};
};

TEST_F(StreamServerTest, NumbersSurviveSplitsMovesAndExpiry) {
  EXPECT_EQ(All(Put({Row(2), Row(3)}).skarelseqnum()), (Numbers{0, 2}));
  EXPECT_TRUE(cluster_.tables().Rows(stream_).contains("\003p000tt:00000001000000000000000230"));
  EXPECT_EQ(streams_.Messages(first_)[4].time, 77);
  EXPECT_FALSE(cluster_.tables().Split(stream_, streams_.KeyOf(first_, 6)));
  EXPECT_TRUE(cluster_.tables().Split(stream_, streams_.KeyOf(first_, 2)));
  cluster_.tables().MoveTablet(stream_, streams_.KeyOf(first_));
  // Expiry before 3 removes the row with offsets 0 and 1 but keeps the row of 2 to 4 whole,
  // because it holds 3. The append still gets 5, and the compaction then takes out 3 alone.
  streams_.Expire(first_, 3);
  EXPECT_EQ(streams_.Append(first_, {{.value = "a"}}), 5);
  streams_.Compact(first_, [](int64_t offset) { return offset != 3; });
  EXPECT_EQ(Offsets(), (Numbers{2, 4, 5}));

  TopicFeedStatRequest stat;
  stat.set_startkey(streams_.KeyOf(first_, kInfinity - 1));
  stat.set_endkey(streams_.KeyOf(first_));
  TabletOf(stat.startkey(), stat.mutable_tabletfid());
  EXPECT_EQ(Ask<TopicFeedStatResponse>(TopicFeedStatProc, stat).feedinfos(0).maxseq(), 5);

  // The first put after the topic has grown reports the old metadata, the second no longer does.
  streams_.SetTopic(stream_, "t", 3);
  EXPECT_TRUE(Put({Row(1)}).topicmetaold());
  EXPECT_FALSE(Put({Row(1)}).topicmetaold());
  streams_.DeleteTopic(stream_, "t");
  // Each row gets its own status, and a timestamp even when refused: ENOENT for the deleted topic,
  // EINVAL for the block that cannot be read.
  const PutResponse refused = Put({Row(1), "damaged"});
  EXPECT_EQ(All(refused.row_status()), (Numbers{ENOENT, EINVAL}));
  EXPECT_EQ(refused.skareltimestamp_size(), 2);
}

TEST_F(StreamServerTest, ARepeatAfterALostReplyIsStoredOnceUnderAProducerId) {
  InitPIDRequest ask;
  TabletOf("", ask.mutable_tabletfid());
  ASSERT_EQ(Ask<InitPIDResponse>(InitPIDProc, ask).producerid(), 1u);
  const std::string row = Row(2, {Long("i", 1), Long("s", 0)});
  std::string data;
  PutResponse reply;
  const PutRequest request = PutOf({row}, &data);
  // The server stores the row before its reply is lost, so the client sees a failure although both
  // messages are there.
  cluster_.Inject(kTableServers, PutProc, Fault::Drop());
  EXPECT_NE(client_->Call(kTableServers, PutProc, request, &reply, Payload(data)), 0);
  Restart();
  EXPECT_EQ(streams_.lostPuts(), 1u);
  EXPECT_TRUE(streams_.Messages(first_)[1].replyLost);

  const auto retire = rows::Named("expireIdProd", rows::Number(rows::kBool, 1));
  // The repeat is answered with its first offset, 0, and adds nothing. The second row carries the
  // field that retires the producer id, so the third, the same repeat once more, is refused. The
  // offsets stay at 0 and 1.
  reply = Put({row, Row(1, {Long("i", 1), Long("s", 1), retire}), row});
  EXPECT_EQ(All(reply.row_status()), (Numbers{0, 0, EKEYEXPIRED}));
  EXPECT_EQ(reply.skarelseqnum(0), 0);
  EXPECT_EQ(Offsets(), (Numbers{0, 1}));
}

TEST_F(StreamServerTest, AHeldCallLetsThePutPassThatEndsIt) {
  streams_.Configure([](StreamSettings& s) { s.longestHold = 10min; });
  EXPECT_EQ(Fetch(0).activetoinactivefeeds(0).topicname(), "\003p000tt:00000001");
  EXPECT_TRUE(Ask<MessageFetchResponse>(MessageFetchProc, Notification()).isnewlistener());

  cluster_.Inject(kStreamServers, MessageFetchProc,
                  Fault::Alter<MessageFetchResponse>([](auto& reply, Payload&) {
                    reply.set_status(reply.inactivetoactivefeeds_size());
                  }));
  // Sent without waiting for the reply, since that comes only after the put below. The put uses
  // the same connection, which shows that a held call does not block those behind it.
  ASSERT_EQ(client_->socket().Send(client_->Request(kStreamServers, MessageFetchProc,
                                                    Notification().SerializeAsString())),
            0);
  Put({Row(1)});
  Frame frame;
  MessageFetchResponse woken;
  ASSERT_EQ(client_->socket().Receive(&frame), 0);
  ASSERT_TRUE(woken.ParseFromString(frame.message));
  EXPECT_EQ(woken.status(), 1);  // the fault saw the finished reply

  // Offset 1 lies past the only message, so this fetch parks the partition, while the one from 0
  // finds data.
  EXPECT_EQ(Fetch(1).activetoinactivefeeds_size(), 1);
  EXPECT_TRUE(Fetch(0).activetoinactivefeeds().empty());
  EXPECT_EQ(streams_.parked(stream_), 0u);  // the fetch has made it active again
  EXPECT_EQ(Fetch(1).activetoinactivefeeds_size(), 1);
  // The move alone makes the parked partition active again, without a new message, so a listener
  // learns to fetch once more.
  cluster_.tables().MoveTablet(stream_, streams_.KeyOf(first_));
  EXPECT_EQ(
      Ask<MessageFetchResponse>(MessageFetchProc, Notification()).inactivetoactivefeeds_size(), 1);

  // With nothing to report the call now ends by time, and the listener is a known one until the
  // restart.
  streams_.Configure([](StreamSettings& s) { s.longestHold = 5ms; });
  EXPECT_FALSE(Ask<MessageFetchResponse>(MessageFetchProc, Notification()).isnewlistener());
  Restart();
  EXPECT_TRUE(Ask<MessageFetchResponse>(MessageFetchProc, Notification()).isnewlistener());
}

TEST_F(StreamServerTest, APartitionChangesHandsOnlyAfterItsOwnerLetGo) {
  streams_.Configure([](StreamSettings& s) { s.memberTimeout = 10min; });
  streams_.SetCursor(first_, "g", {.offset = 0, .assignment = 40});
  const TopicSubscription all = Subscribe("a");
  EXPECT_EQ(All(all.feedids()), (Numbers{0, 1}));
  EXPECT_GT(all.assignseqnum(), 40);
  Acknowledge("a", all);
  EXPECT_FALSE(News("a").has_topic());

  Acknowledge("b", Subscribe("b"));
  cluster_.tables().MoveTablet(stream_, "");
  // It carries the number of the first assignment, so it does not free partition 1: b still has
  // none, and a is still asked to shrink to partition 0.
  Acknowledge("a", all);  // an old one
  EXPECT_TRUE(News("b").feedids().empty());
  EXPECT_EQ(All(News("a").feedids()), Numbers{0});
  Acknowledge("a", News("a"));
  const TopicSubscription rest = News("b");
  EXPECT_EQ(All(rest.feedids()), Numbers{1});

  // The restart forgets the members but not how far the assignment numbers have come.
  Restart();
  EXPECT_EQ(Heartbeat("b").status(), ENOENT);
  EXPECT_GT(Subscribe("b").assignseqnum(), rest.assignseqnum());

  // The subscription fails but is remembered: once the topic exists, the next heartbeat tells of
  // it.
  EXPECT_EQ(Subscribe("c", "later").error(), uint32_t{ENOENT});
  streams_.SetTopic(stream_, "later", 1);
  EXPECT_TRUE(News("c").newtopic());
}

TEST_F(StreamServerTest, AGenerationBeginsWhenAllHaveJoined) {
  const auto join = [&](const std::string& id) {
    JoinGroupRequest request;
    request.mutable_joindesc()->set_groupid("g");
    request.mutable_joindesc()->set_memberid(id);
    request.mutable_joindesc()->set_sessiontimeoutms(600'000);
    TabletOf("", request.mutable_metatabletfid());
    return Ask<JoinGroupResponse>(SkarelJoinGroupProc, request).memberid();
  };
  const auto state = [&](const std::string& id, uint64_t generation) {
    return Heartbeat(id, HB_JOIN, generation).joininfo();
  };
  const std::string a = join("");
  EXPECT_EQ(state(a, 0).joinstatus(), LEADER_ELECTED);
  EXPECT_EQ(state(a, 1).joinstatus(), MEMBER_RUNNING);
  const std::string b = join("");
  // The second member reopens the joining: b waits, and a, still in generation 1, is told to
  // rebalance until it joins again under its old id. Then generation 2 begins with both.
  EXPECT_EQ(state(b, 0).joinstatus(), JOIN_IN_PROGRESS);
  EXPECT_EQ(state(a, 1).joinstatus(), REBALANCE_IN_PROGRESS);
  EXPECT_EQ(join(a), a);
  EXPECT_EQ(state(b, 0).members_size(), 2);
  EXPECT_EQ(state(a, 1).groupgenerationid(), 2u);
  EXPECT_EQ(Heartbeat("stranger", HB_JOIN).status(), ENOENT);
}

}  // namespace
}  // namespace kivo::fs::standin
