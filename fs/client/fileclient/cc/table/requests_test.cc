#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/net/ipaddr.h"
#include "fs/proto/skarelserver.pb.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

using standin::Call;
using standin::kStreamServers;

StringRef Text(const iovec& bytes) { return {static_cast<char*>(bytes.iov_base), bytes.iov_len}; }

// Parameter: whether the cluster is a secure one, and the table wire-secure.
class TableRequestsTest : public TableTest, public testing::WithParamInterface<bool> {
 protected:
  TableRequestsTest()
      : TableTest({.serverKey = GetParam() ? standin::RandomBytes(standin::kKeySize) : ""}) {
    // Two splits give three tablets: "a" falls before "g", "h" between "g" and "p", and "x" behind
    // "p". The tests below use these keys to reach each of them.
    Open({.splits = {"g", "p"}, .wireSecure = GetParam()});
  }

  // For the calls that are sent on a given binding and do not look up a server themselves. A
  // failed lookup is reported here and leaves null.
  RpcBinding* Server() {
    RpcBinding* binding = nullptr;
    EXPECT_EQ(client->GetMasterServerId(table->primaryFid_, &binding), 0);
    return binding;
  }
  // Adds one request per key, each naming the tablet of its key, so the parts come back in the
  // order of the keys. `parts` has to be empty on entry.
  int MultiGet(std::initializer_list<const char*> keys, IovArray* parts) {
    MultiTabletGetRequest request;
    MultiTabletGetResponse reply;
    EXPECT_EQ(client->AddCredentials(request.mutable_creds()), 0);
    for (const char* key : keys) {
      TabletOf(key).Put(request.add_requests()->mutable_tablet());
      request.mutable_requests()->rbegin()->add_keys()->set_key(key);
    }
    return client->DBMultiTabletGetRPC(*table, &request, &reply, parts, &arena, Server());
  }
  // Asks for one scan per key in a single message. Each scan carries its own copy of the
  // credentials, which is why they are added to the outer request first.
  int Fetch(std::initializer_list<const char*> keys, std::vector<ScanBuffer>* buffers) {
    MessageFetchRequest request;
    MessageFetchResponse reply;
    EXPECT_EQ(client->AddCredentials(request.mutable_creds()), 0);
    request.set_bufsz(65536);
    for (const char* key : keys) {
      ScanRequest& scan = *request.add_requests();
      TabletOf(key).Put(scan.mutable_tablet());
      scan.set_startkey(key);
      scan.set_bufsz(65536);
      *scan.mutable_creds() = request.creds();
    }
    return client->SkarelMessageFetchRPC(Server(), &request, &reply, buffers);
  }
  // Leaves the middle tablet empty, so that the tests see a response without bytes between two
  // that have some. The key serves as the value too, and the fixed time makes the stored block
  // predictable for BlockOf.
  void PutTwoRows() {
    for (const char* key : {"a", "x"}) {
      auto put = std::make_unique<CellPut>(key, key);
      put->time = 5;
      ASSERT_EQ(Put(*table, std::move(put)), 0);
    }
    // Puts are buffered; without the flush the reads that follow might not find the rows.
    ASSERT_EQ(table->FlushPutBuffers(), 0);
  }

  Arena arena;
};
INSTANTIATE_TEST_SUITE_P(, TableRequestsTest, testing::Bool());

TEST_P(TableRequestsTest, ReadsOfSeveralTabletsGiveEachResponseItsBytes) {
  PutTwoRows();
  IovArray parts;
  ASSERT_EQ(MultiGet({"a", "h", "x"}, &parts), 0);
  // The tablet without a row still takes a place, so a part's index is that of its request.
  ASSERT_EQ(parts.niovs(), 3);
  EXPECT_EQ(Text(parts.iov(0)), BlockOf("a", 5));
  EXPECT_EQ(parts.iov(1).iov_len, 0u);
  EXPECT_EQ(Text(parts.iov(2)), BlockOf("x", 5));
  // The array still holds the three parts of the first call, and is refused before anything is
  // sent.
  EXPECT_EQ(MultiGet({"a"}, &parts), EINVAL);

  std::vector<ScanBuffer> buffers;
  ASSERT_EQ(Fetch({"a", "h", "x"}, &buffers), 0);
  ASSERT_EQ(buffers.size(), 3u);
  EXPECT_TRUE(buffers[1].rows.empty());
  // A scan's bytes have the key in front of the values. Those of a get, above, are values alone.
  EXPECT_EQ(Text({buffers[2].rows.data(), buffers[2].rows.size()}), "x" + BlockOf("x", 5));
}

TEST_P(TableRequestsTest, AReplyThatDisagreesWithItsBytesFailsOnlyItsCall) {
  PutTwoRows();
  using Change = std::function<void(GetResponse&, standin::Payload&)>;
  // Each change makes the message and the bytes behind it disagree: the bytes vanish, a length
  // grows or shrinks, or a row is moved. At offset 1 a row of n bytes would end at n + 1, outside
  // the n bytes that the reply describes.
  const Change changes[] = {
      [](auto&, auto& data) { data = {}; },
      [](auto& reply, auto&) { reply.mutable_rows(0)->mutable_values(0)->set_length(16); },
      [](auto& reply, auto&) { reply.mutable_rows(0)->mutable_values(0)->set_length(14); },
      [](auto& reply, auto&) { reply.mutable_rows(0)->set_offset(1); },
      [](auto& reply, auto&) {  // the right sum, in 32 bits
        // Twice 2^31 is 2^32, which a 32-bit sum would wrap to 0, leaving the length that was
        // there before. The sum has to be kept in 64 bits to notice.
        for (int i = 0; i < 2; ++i) reply.mutable_rows(0)->add_values()->set_length(1u << 31);
      }};
  std::optional<std::string> value;
  for (const Change& change : changes) {
    Alter<GetResponse>(GetProc, change);
    EXPECT_EQ(Get(*table, "a", &value), EPROTO);
  }
  // One call for each change: a reply that makes no sense is not asked for again.
  EXPECT_EQ(Calls(GetProc), std::size(changes));

  // Two responses to one request. The added one has no bytes, so the lengths still agree and the
  // count alone gives it away.
  Alter<MultiTabletGetResponse>(MultiTabletGetProc,
                                [](auto& reply, auto&) { reply.add_responses()->set_status(0); });
  IovArray parts;
  EXPECT_EQ(MultiGet({"a"}, &parts), EPROTO);
  cluster.Inject(kStreamServers, MessageFetchProc,
                 Fault::Alter<MessageFetchResponse>([](auto&, auto& data) { data = {}; }));
  std::vector<ScanBuffer> buffers;
  // The same disagreement in a message fetch comes out as EINVAL, not as EPROTO.
  EXPECT_EQ(Fetch({"a"}, &buffers), EINVAL);

  // The client can still read from the same server, and has not waited at any time before.
  ASSERT_EQ(Get(*table, "a", &value), 0);
  EXPECT_EQ(value, "a");
  EXPECT_EQ(clock.TakeSleeps().size(), 0u);
}

// Both puts are for the same key, so the value that is stored at the end tells in which order they
// were applied.
TEST_P(TableRequestsTest, AConditionalPutCarriesItsRowsInTheirOrder) {
  CellPut older("a", "1"), newer("a", "2");
  ApiCommonPut* puts[] = {&older, &newer};
  UpdateAndGetRequest request;
  UpdateAndGetResponse reply;
  // A request without rows is turned down in the client, as its first row is looked at before
  // sending.
  EXPECT_EQ(client->DBUpdateAndGetRPC(*table, TabletOf("a"), &request, &reply, {}), EINVAL);
  IovBuffer data;
  ASSERT_EQ(data.PrepareCompressedRowWithCond("a", {}, puts, request.add_rows(), false), 0);
  ASSERT_EQ(client->DBUpdateAndGetRPC(*table, TabletOf("a"), &request, &reply, data.sendIov()), 0);
  // The key for the bytes is put into the caller's request, and just when the table wants them
  // encrypted.
  EXPECT_EQ(request.has_putencryptkey(), GetParam());
  EXPECT_EQ(Stored("a"), "2");
}

class TableCallTest : public TableTest {
 protected:
  TableCallTest() { Open({.splits = {"g", "p"}}); }
};

// An increment cannot be repeated without harm, so the client may send it again when it is known
// not to have been carried out, and has to give up when that is unclear.
TEST_F(TableCallTest, AnIncrementWhoseReplyIsLostCountsOnce) {
  int64_t value = 0;
  cluster.Inject(kTableServers, IncrementProc, Fault::Drop());
  // The server has counted this one although its answer is lost. Sent again, it would count twice,
  // so the caller gets the error.
  EXPECT_EQ(Increment(*table, "a", &value), ECONNRESET);
  // What was refused is sent again.
  cluster.Inject(kTableServers, IncrementProc, Fault::Status(kErrServerRetry));
  tables.MoveTablet(fid, "a");
  ASSERT_EQ(Increment(*table, "a", &value), 0);
  // One from the lost reply and one from this call. The refusal and the move of the tablet have
  // added nothing.
  EXPECT_EQ(value, 2);
  // So is what never left, here to an address that nobody can connect to.
  IpAddr nowhere;
  nowhere.CopyFrom(0xe0000001);
  const uint16_t port = 1;
  client->AddIpsToCache(TabletOf("a").cid, {&nowhere, 1}, {&port, 1}, "test");
  ASSERT_EQ(Increment(*table, "a", &value), 0);
  EXPECT_EQ(value, 3);
}

TEST_F(TableCallTest, AnUnknownProcedureAndAMissingServerAreFinal) {
  // Numbers that mean something else to a file server.
  cluster.Inject(kStreamServers, cluster.kAny, Fault::Reject(2), cluster.kAlways);
  EXPECT_EQ(client->AddLogCompactionEvent(table->primaryFid_, CompactionEnable, nullptr, 0),
            ENOSYS);
  // One call and no sleep: the answer is taken as final.
  EXPECT_EQ(cluster.calls(kStreamServers, LogCompactionEventProc), 1u);
  EXPECT_EQ(clock.TakeSleeps().size(), 0u);

  TabletStatResponse stat;
  // These two return their errors negated, unlike the call above.
  EXPECT_EQ(client->TabletStat({0, 1, 1}, &stat), -EINVAL);
  HeartbeatRequest beat;
  HeartbeatResponse answer;
  EXPECT_EQ(client->SkarelHeartbeat(nullptr, &beat, &answer), -ENOENT);
}

// The range "a" to "h" touches two tablets. The first answer names "g" as the next key, and the
// second names none, which ends the walk.
TEST_F(TableCallTest, AFeedsStatisticsAreSummedOverItsTablets) {
  cluster.on<TopicFeedStatRequest, TopicFeedStatResponse>(
      kStreamServers, TopicFeedStatProc, [&](const auto& request, auto& reply, Call&) {
        const bool isFirst = request.startkey() < "g";
        TopicFeedStatInfo& info = *reply.add_feedinfos();
        info.set_logicalsize(100);
        info.set_minseq(isFirst ? 1 : 11);
        info.set_maxseq(isFirst ? 10 : 20);
        info.mutable_timerange()->set_mints(isFirst ? 50 : 40);
        info.mutable_timerange()->set_maxts(isFirst ? 90 : 60);
        if (isFirst) reply.set_nextkey("g");
        return 0;
      });
  cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Status(ERANGE));
  // A next key of "a" leads back to where the range began, so following it would never end. The
  // client has to ask again instead.
  cluster.Inject(kStreamServers, TopicFeedStatProc,
                 Fault::Alter<TopicFeedStatResponse>([](auto& r, auto&) { r.set_nextkey("a"); }));
  TopicFeedStatInfo sum;
  ASSERT_EQ(client->SkarelTopicFeedStat(*table, "a", "h", &sum), 0);
  // Sizes are added, 100 + 100, while the sequence numbers and times take the lowest and highest
  // of both tablets. Had the misleading reply been counted as well, the size would be 300.
  EXPECT_EQ(std::tuple(sum.logicalsize(), sum.minseq(), sum.maxseq()), std::tuple(200u, 1, 20));
  EXPECT_EQ(std::tuple(sum.timerange().mints(), sum.timerange().maxts()), std::tuple(40, 90));
  // The fid in the sum is that of the last tablet asked.
  EXPECT_EQ(Fid(sum.fid()), TabletOf("g"));
  EXPECT_EQ(sum.masterport(), cluster.server(0).port());
  // One delay for each of the two faults, the second 100 ms longer, as in Reroute.
  EXPECT_EQ(clock.TakeSleeps(), (std::vector<int64_t>{100, 200}));

  // The tablet has not moved, so there is no other to go to and the error reaches the caller.
  cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Status(ESTALE));
  EXPECT_EQ(client->SkarelTopicFeedStat(*table, "a", "h", &sum), ESTALE);
}

class SecureTableTest : public TableTest {
 protected:
  SecureTableTest() : TableTest({.serverKey = standin::RandomBytes(standin::kKeySize)}) {}

  // Puts, gets and scans a row. Returns in how many requests and replies its bytes could be read.
  int TimesReadable(const std::string& key) {
    // The secret lies behind 20,000 other bytes, more than two pages of 8192, so a block that was
    // encrypted just at its start would be noticed.
    const std::string value = std::string(20'000, '.') + "the secret";
    std::atomic<int> readable = 0;
    const Fault watch{0, [&](Call& call) {
                        for (const standin::Frame* frame : {&call.request, &call.reply}) {
                          const std::string data = frame->data.text();
                          // Adds one for each frame that shows the secret, however often it is in
                          // there.
                          readable += data.find("the secret") != data.npos;
                        }
                      }};
    cluster.Inject(kTableServers, cluster.kAny, watch, cluster.kAlways);
    std::optional<std::string> got;
    Rows rows;
    EXPECT_EQ(Put(*table, key, value), 0);
    EXPECT_EQ(Get(*table, key, &got), 0);
    EXPECT_EQ(Scan(*table, key, key, false, &rows), 0);
    EXPECT_TRUE(got == value && rows == (Rows{{key, value}}));
    // The watch refers to locals of this method and was set to last, so it has to be withdrawn
    // before they go.
    cluster.Heal();
    return readable;
  }
};

TEST_F(SecureTableTest, RowsAreSealedWhereTheTableAsksForIt) {
  Open({.wireSecure = true});
  EXPECT_EQ(TimesReadable("a"), 0);
  EXPECT_EQ(TimesReadable("b"), 0);
  const auto puts = Requests<PutRequest>(PutProc);
  // Each put draws a key of its own, also for the same table.
  EXPECT_NE(puts[0].putkey().key(), puts[1].putkey().key());

  // Only the put that is refused shows its row: until then the client cannot know.
  Open({}, "/plain");
  // The put's request, the get's reply and the scan's reply.
  EXPECT_EQ(TimesReadable("a"), 3);
  tables.SetWireSecure(fid, true);
  // The first try of the put goes out plain and is refused. The second is sealed, and so are the
  // replies to the get and the scan.
  EXPECT_EQ(TimesReadable("b"), 1);
  EXPECT_EQ(TimesReadable("c"), 0);

  TableAttr byPolicy;
  byPolicy.set_wiresecurityenabledfrompolicies(true);
  Open({}, "/policy");
  tables.ChangeSchema(fid, [&](standin::Schema& schema) {
    schema.attr = byPolicy;
    // The version must stay as the client knows it, so that it has to learn of the policy from the
    // refusal.
    --schema.version;  // nobody has changed the table itself
  });
  cluster.Inject(kTableServers, PutProc, Fault::Status(EILSEQ));
  Fill(1);
  EXPECT_TRUE(Requests<PutRequest>(PutProc).back().has_putkey());

  cluster.Inject(kTableServers, PutProc, Fault::Status(EILSEQ), cluster.kAlways);
  // This put just enters the buffer and succeeds. The refusal, which now never ends, comes out at
  // the flush instead of keeping the client trying.
  ASSERT_EQ(Put(*table, "d", "1"), 0);
  EXPECT_EQ(table->FlushPutBuffers(), EILSEQ);
}

}  // namespace
}  // namespace kivo::fs::test
