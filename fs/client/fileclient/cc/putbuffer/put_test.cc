/*
 * Drives puts through client tables into a simulated cluster and checks what the servers got, what
 * they stored and who heard of an error. Helpers of the fixture prepare the replies, by row status
 * or with a latch that blocks the server; a test then puts rows, seals or flushes their buffers
 * and compares the results. A fault has to be set before the flush that is to meet it, and a
 * stalled server let go before a flush that waits for it. The last two tests need no cluster.
 */
#include <future>
#include <latch>

#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/putbuffer/feed_keys.h"
#include "fs/client/fileclient/cc/putbuffer/key_order.h"
#include "fs/common/rowfmt/document.h"

namespace kivo::fs::test {
namespace {

using namespace std::chrono_literals;
using Sleeps = std::vector<int64_t>;

class PutTest : public TableTest {
 protected:
  explicit PutTest(standin::StandInCluster::Options options = {}) : TableTest(std::move(options)) {}

  // How many rows each put request had.
  std::vector<int> RowsPerRequest() const {
    std::vector<int> counts;
    for (const auto& put : Requests<PutRequest>(PutProc))
      counts.push_back(put.compressedrows_size());
    return counts;
  }

  // Answers the rows that come with these statuses, and all further ones with 0.
  void Script(std::deque<int> statuses) {
    // The queue is shared and not copied along with the function, so that the statuses run on from
    // one request to the next.
    AnswerRows([left = std::make_shared<std::deque<int>>(statuses)](auto) {
      if (left->empty()) return 0;
      const int status = left->front();
      left->pop_front();
      return status;
    });
  }

  // Keeps the server from answering puts.
  void Stall() {
    const auto wait = [this](standin::Call&) { stalled.wait(); };
    cluster.Inject(kTableServers, PutProc, {0, wait}, cluster.kAlways);
  }
  std::latch stalled{1};
};

TEST_F(PutTest, SendsRowsSortedWithTheirChecksums) {
  Open();
  std::string sent;
  cluster.Inject(kTableServers, PutProc, {0, [&](auto& call) { sent = call.request.data.text(); }});
  auto put = std::make_unique<CellPut>("r1", "v");
  put->time = 5;
  ASSERT_EQ(Put(*table, std::move(put)), 0);
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  // The length is given since the bytes contain zeros, at which a plain literal would end: two for
  // the key and the 15 that the family's length tells below.
  EXPECT_EQ(sent, std::string("r1\x84\x01\0q\x90\x05\0\0\0\0\0\0\0\x01v", 17));
  const PutRequest request = Requests<PutRequest>(PutProc)[0];
  EXPECT_EQ(request.compressedrows(0).crc(), 0x05144004u);
  EXPECT_EQ(request.compressedrows(0).families(0).length(), 15u);
  EXPECT_TRUE(request.has_isreplop() && !request.isreplop());

  // Rows that cross pages, or are sent from where they lie. The server checks each one's sum.
  EncodedRow large("c", std::string(3001, 'c')), small("d", "d");
  ASSERT_EQ(Put(*table, "b", std::string(9001, '1')), 0);
  ASSERT_EQ(small.PutInto(*table), 0);
  ASSERT_EQ(Put(*table, "a", "a"), 0);
  ASSERT_EQ(large.PutInto(*table), 0);
  ASSERT_EQ(Put(*table, "b", "2"), 0);
  ASSERT_EQ(Put(*table, "r1", std::nullopt), 0);
  ASSERT_EQ(client->Close(table), 0);
  EXPECT_EQ(Stored("a") + Stored("b") + Stored("d") + Stored("r1"), "a2dnone");
  EXPECT_EQ(Stored("c").size(), 3001u);
  EXPECT_TRUE(Requests<PutRequest>(PutProc)[1].isreplop());
}

TEST_F(PutTest, ABufferIsSentWhenItIsFullOrOld) {
  Open();
  // Sizes of two rows, and how many buffers they need. 131000 + 72 = 131072 just fits the target,
  // and one byte more does not. A row above the target may join a small one, but neither 10 bytes
  // nor a second large row may follow it. The last case exceeds the 128 MB that a buffer takes at
  // most.
  const std::pair<std::vector<size_t>, size_t> cases[] = {
      {{131000, 72}, 1}, {{131000, 73}, 2},     {{10, 200000}, 1},
      {{200000, 10}, 2}, {{200000, 200000}, 2}, {{10, 200 << 20}, 2}};
  for (const auto& [sizes, buffers] : cases) {
    PutBufferList used;
    for (const size_t size : sizes) {
      ASSERT_EQ(table->PutRow(new CellPut("a", "1"), size, {.pbufs = &used}), 0);
    }
    EXPECT_EQ(used.size(), buffers) << sizes[0] << ' ' << sizes[1];
    ASSERT_EQ(table->FlushSpecificPutBuffers(&used, true), 0);
  }

  // One request must be able to describe all its rows.
  const uint64_t before = Calls(PutProc);
  EncodedRow wide("wide", "1");
  // The limit of 1,000,000 families is looked at before a row is added: the second row still joins
  // the first, which makes over 1,200,000, and the third opens another buffer, hence two requests.
  // Families of length 0 leave the row's lengths consistent.
  for (int i = 0; i < 600'000; ++i) {
    FamilyValueIndex& family = *wide.crow.add_families();
    family.set_id(1);
    family.set_length(0);
  }
  for (int i = 0; i < 3; ++i) ASSERT_EQ(wide.PutInto(*table), 0);
  EXPECT_NE(table->FlushPutBuffers(), 0);  // a row has no so many families
  EXPECT_EQ(Calls(PutProc), before + 2);

  // Nobody flushes here: the buffer's age alone sends it. Set back by an hour, the clock makes the
  // unsigned age wrap to a huge one, which counts as old too.
  for (const auto& [value, passed] : {std::pair("1", 3s), {"2", -3600s}}) {  // somebody set it back
    ASSERT_EQ(Put(*table, "late", value), 0);
    clock.Advance(passed);
    EXPECT_TRUE(Eventually([&] { return Stored("late") == value; }));
  }
}

TEST_F(PutTest, RepeatsOnlyTheRowsThatWereRefused) {
  Open();
  // `requests` has the number of rows of each request in turn. In the second case rows 1, 3 and 5
  // of five are refused, then two of these three, then none: 5, 3, 2. In the last, eleven refusals
  // of one row make twelve requests, with waits that grow by 100 up to 1000 and stay there.
  const struct {
    std::deque<int> statuses;
    int rows;
    std::vector<int> requests;
    Sleeps sleeps;
  } cases[] = {
      {{0, ERANGE, ERANGE, 0, EAGAIN}, 5, {5, 2, 1}, {100}},
      {{EAGAIN, 0, EAGAIN, 0, EAGAIN, EAGAIN, 0, EAGAIN}, 5, {5, 3, 2}, {}},
      {{EAGAIN, 0, ERANGE, EAGAIN, 0, EAGAIN}, 6, {6, 1, 1, 2}, {100}},
      {{EAGAIN, ERANGE}, 2, {2, 2}, {}},
      {{EAGAIN, ERANGE, EAGAIN, ERANGE}, 2, {2, 2, 2}, {100}},
      {std::deque(11, EAGAIN),
       1,
       std::vector(12, 1),
       {100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1000}},
  };
  for (int round = 0; const auto& [statuses, rows, requests, sleeps] : cases) {
    const size_t before = Calls(PutProc);
    const std::string value = std::to_string(++round);
    Script(statuses);
    for (int i = 0; i < rows; ++i) ASSERT_EQ(Put(*table, KeyOf(i), value), 0);
    ASSERT_EQ(table->FlushPutBuffers(), 0);
    const std::vector<int> all = RowsPerRequest();
    EXPECT_EQ(std::vector(all.begin() + before, all.end()), requests);
    EXPECT_EQ(clock.TakeSleeps(), sleeps);
    for (int i = 0; i < rows; ++i) EXPECT_EQ(Stored(KeyOf(i)), value);
  }
}

TEST_F(PutTest, FollowsTabletsUntilTheTableIsGone) {
  Open();
  // All four share a buffer made for the unsplit tablet. Once that is refused, they go out by the
  // new tablets: a before g, h and i before p, x after it, so 4, 1, 2, 1.
  for (const char* key : {"a", "h", "i", "x"}) ASSERT_EQ(Put(*table, key, key), 0);
  tables.Split(fid, "g");
  tables.Split(fid, "p");
  cluster.Inject(kTableServers, PutProc, Fault::Status(ERANGE));
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(RowsPerRequest(), (std::vector{4, 1, 2, 1}));

  // The cache has met the tablet once more before it moved, with another range.
  ASSERT_EQ(Put(*table, "h", "moved"), 0);
  tables.Split(fid, "m");
  table->ClearTabletCache();
  TabletOf("h");
  tables.MoveTablet(fid, "h");
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(Stored("a") + Stored("h") + Stored("i") + Stored("x"), "amovedix");

  cluster.Inject(kTableServers, PutProc, Fault::Status(ESTALE), cluster.kAlways);
  ASSERT_EQ(Put(*table, "a", "lost"), 0);
  EXPECT_EQ(table->FlushPutBuffers(), ESTALE);
}

TEST_F(PutTest, ARepeatedPutDoesNotOverwriteALaterOne) {
  Open();
  std::atomic<bool> isBusy = true;
  AnswerRows([&](auto key) { return key == "busy" && isBusy ? EAGAIN : 0; });
  // Three buffers come to stand in line: the second shares busy with the first, the third shares
  // behind with the second. So last is held up too, though its key is in no other.
  ASSERT_EQ(Put(*table, "busy", "1"), 0);
  table->FlushPutBuffersNoWait();
  for (const char* key : {"busy", "behind"}) ASSERT_EQ(Put(*table, key, "2"), 0);
  table->FlushPutBuffersNoWait();

  // Buffers that share no key with it go on, however many.
  for (int buffer = 0; buffer < 4; ++buffer) {
    PutBufferList used;
    for (int i = 0; i < 400; ++i) {
      ASSERT_EQ(Put(*table, KeyOf(400 * buffer + i), "", {}, {.pbufs = &used}), 0);
    }
    ASSERT_EQ(table->FlushSpecificPutBuffers(&used, true), 0);
  }
  for (const char* key : {"behind", "last"}) ASSERT_EQ(Put(*table, key, "3"), 0);
  table->FlushPutBuffersNoWait();
  const uint64_t calls = Calls(PutProc);
  ASSERT_TRUE(Eventually([&] { return Calls(PutProc) > calls + 5; }));
  EXPECT_EQ(Stored("behind") + Stored("last"), "nonenone");
  isBusy = false;
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(Stored("busy") + Stored("behind"), "23");
}

TEST_F(PutTest, AFeedsRowsArriveInTheirOrderWhoeverPutsThem) {
  // An unlimited tablet is cut down to the feed, whose keys end before "f;" since the semicolon
  // follows the colon. A narrower tablet keeps its own limits.
  EXPECT_EQ(GetSkarelStartAndEndKeyForPutBuffer({"", ""}, "f:1"), (KeyRange{"f:", "f;"}));
  EXPECT_EQ(GetSkarelStartAndEndKeyForPutBuffer({"f:0", "f:5"}, "f:1"), (KeyRange{"f:0", "f:5"}));
  TableAttr stream;
  stream.set_isskareltable(true);
  Open({.splits = {"f:" + KeyOf(20)}, .attr = stream});
  std::mutex mutex;
  std::vector<std::string> arrived;
  int turn = 0;
  AnswerRows([&](std::string_view key) {
    std::lock_guard lock(mutex);
    if (++turn % 3 != 0) return EAGAIN;
    if (key.starts_with("f:")) arrived.emplace_back(key);  // the other feed may come at any time
    return 0;
  });
  // Each user's buffer stays open; the last one's flush takes all older ones along.
  PutBufferList used;
  for (uint32_t i = 0; i < 40; ++i) {
    const uint32_t groups[] = {100};
    // Open buffers are kept per user, so each put makes a new one. The ids fall while the keys
    // rise, so sending by user would show as a wrong order.
    SetThreadLocalUserInfo(5000 - i, groups);
    used.clear();
    ASSERT_EQ(Put(*table, "f:" + KeyOf(i), "m", {}, {.pbufs = &used}), 0);
  }
  ASSERT_EQ(Put(*table, "other:1", "m"), 0);
  ASSERT_EQ(table->FlushSpecificPutBuffers(&used, true), 0);
  // The row of the other feed may still be open or under way, and the answer function refers to
  // locals of this test.
  AnswerRows({});
  std::lock_guard lock(mutex);
  EXPECT_TRUE(std::ranges::is_sorted(arrived));
  EXPECT_EQ(arrived.size(), 40u);
  EXPECT_EQ(Requests<PutRequest>(PutProc).front().creds().uid(), 5000u);
}

TEST_F(PutTest, AFailureIsToldOnceToWhomItConcerns) {
  Open({.splits = {"g"}});
  AnswerRows([](auto key) { return key == "bad" ? EACCES : key == "bogus" ? 77 : 0; });
  int told = 0;
  ASSERT_EQ(Put(*table, "bad", "1", [&](int err) { told = err; }), 0);
  EXPECT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(told, EACCES);

  PutBufferList used;
  // As the caller promises to wait, the loss goes to its own flush and the table isn't marked. The
  // status 77 comes out as EINVAL.
  ASSERT_EQ(Put(*table, "bogus", "1", {}, {.pbufs = &used, .callerWaits = true}), 0);
  EXPECT_EQ(table->FlushSpecificPutBuffers(&used, true), EINVAL);
  EXPECT_EQ(table->FlushPutBuffers(), 0);

  // Neither another buffer's flush, nor a read, nor a row with a callback beside it hides a loss.
  EncodedRow heard("a", "1");
  ASSERT_EQ(heard.PutInto(*table, 1, [](void*, int) {}), 0);
  ASSERT_EQ(Put(*table, "bad", "1"), 0);
  ASSERT_EQ(Put(*table, "x", "kept"), 0);
  ASSERT_EQ(table->FlushRange("a"), 0);
  Rows rows;
  ASSERT_EQ(Scan(*table, "x", "", false, &rows), 0);
  EXPECT_EQ(rows, (Rows{{"x", "kept"}}));
  // The range flush and the scan have left the loss of bad on the table. This put tells it as EIO
  // and takes no row, and the flush after it finds the mark gone.
  EXPECT_EQ(Put(*table, "y", "1"), EIO);
  EXPECT_EQ(table->FlushPutBuffers(), 0);

  EncodedRow bad("bad", "1");
  ASSERT_EQ(bad.PutInto(*table, 7), 0);
  EXPECT_EQ(table->FlushPutBuffers(8), 0);
  EXPECT_EQ(table->FlushPutBuffers(7), EACCES);

  Alter<PutResponse>(PutProc, [](auto& reply, auto&) { reply.add_row_status(0); });
  ASSERT_EQ(Put(*table, "a", "1"), 0);
  EXPECT_EQ(client->Close(table), -EINVAL);

  auto unencodable = std::make_unique<CellPut>("a", "1");
  unencodable->encodeError = ENOSPC;
  ASSERT_EQ(Put(*table, std::move(unencodable)), 0);
  EXPECT_EQ(table->FlushPutBuffers(), ENOSPC);
}

// Whoever was told before the buffer is done would be told again by the next flush.
TEST_F(PutTest, ALossIsToldToAllFlushesThatWaitForItAndToNoLaterOne) {
  Open();
  AnswerRows([](auto) { return EACCES; });
  // Both flushes start in the callback of b, while its buffer is not done, and so both wait for
  // it. One takes the mark from the table, the other finds the error in the buffers it waited for.
  // They run as coroutines, since the callback's thread must not wait.
  struct {
    Op op;
    std::promise<int> result;
  } flushes[2];
  int toldBefore = -1;
  const auto flushTwice = [&](int) {
    toldBefore = table->check_and_clear_periodic_flush();
    const auto tell = [](void* to, int err) {
      static_cast<std::promise<int>*>(to)->set_value(err);
    };
    for (auto& [op, result] : flushes) {
      op.Enter(*client);
      op.Start(GetYormCpuQid(0), ops::FlushPutBuffers(op, *table), tell, &result);
    }
  };
  ASSERT_EQ(Put(*table, "a", "1"), 0);
  ASSERT_EQ(Put(*table, "b", "1", flushTwice), 0);
  table->FlushPutBuffersNoWait();
  for (auto& flush : flushes) EXPECT_EQ(flush.result.get_future().get(), EACCES);
  EXPECT_EQ(toldBefore, 0);
  EXPECT_EQ(table->FlushPutBuffers(), 0);
}

TEST_F(PutTest, ARowWithWrongLengthsIsRefusedAndHarmsNoOther) {
  Open();
  ASSERT_EQ(Put(*table, "a", "1"), 0);
  // Each spoils the row in another way. The rows a and d around them must still arrive, so nothing
  // of a refused row may stay in a buffer.
  const std::function<void(EncodedRow&)> spoilers[] = {
      [](auto& row) { row.crow.set_payloadlength(row.bytes.size() + 1); },
      [](auto& row) { row.crow.mutable_families(0)->set_length(1); },
      [](auto& row) { row.vector.iov_len--; },
      [](auto& row) { row.crow.set_compressedkeylength(1000); },
      [](auto& row) { row.vector.iov_base = nullptr; },
      [](auto& row) { row.crow.Clear(), row.vector.iov_len = 0; }};
  for (const auto& spoil : spoilers) {
    EncodedRow row("b", "2");
    spoil(row);
    EXPECT_EQ(row.PutInto(*table), EINVAL);
  }
  CellPut huge("c", "3");
  // Only the claimed size is too large. A refused put stays the caller's, so it may lie on the
  // stack.
  EXPECT_EQ(table->PutRow(&huge, INT32_MAX), E2BIG);
  ASSERT_EQ(Put(*table, "d", "4"), 0);
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(Stored("a") + Stored("b") + Stored("d"), "1none4");
}

TEST_F(PutTest, ACallbackMayPutButNotWait) {
  Set([](auto& settings) { settings.dbPutThresholdMB = 1; });
  Open();
  int put = -1, flushed = -1;
  const auto done = [&](int) {
    put = Put(*table, "b", "2");
    flushed = table->FlushPutBuffers();
  };
  // With 2 MB on its way against a limit of 1, another thread's put would wait for room. A
  // callback's goes beyond the limit, as the buffer it would wait for is done only after it
  // returns.
  ASSERT_EQ(Put(*table, "a", std::string(2 << 20, 'a'), done), 0);
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(std::pair(put, flushed), std::pair(0, EDEADLK));
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(Stored("b"), "2");
}

TEST_F(PutTest, AWriterIsHeldBackByAStalledServer) {
  Set([](auto& settings) { settings.dbPutThresholdMB = 1; });
  standin::Tables::Options options;
  for (int i = 1; i < 64; ++i) options.splits.push_back(KeyOf(i));
  Open(options);
  for (int i = 0; i < 64; ++i) TabletOf(KeyOf(i));
  Stall();
  // In all some 6 MB. The limit of 1 MB holds for open buffers and for those on their way
  // separately, so the writer should come past 1.5 MB but not to 3.
  constexpr int kRows = 1500, kSize = 4096;
  std::atomic<int> taken = 0;
  std::jthread writer([&] {
    for (; taken < kRows; ++taken) {
      EXPECT_EQ(Put(*table, KeyOf(taken % 64) + KeyOf(taken), std::string(kSize, 'v')), 0);
    }
  });
  EXPECT_TRUE(Eventually([&] { return taken * kSize > 3 << 19; }));
  std::this_thread::sleep_for(300ms);
  EXPECT_LT(taken * kSize, 3 << 20);
  stalled.count_down();
  writer.join();
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(tables.Rows(fid).size(), size_t{kRows});
}

// Each read takes the rows of others along, but while nobody answers only to a point.
TEST_F(PutTest, ReadsOfOtherRowsMakeNoEndOfSmallBuffers) {
  Open();
  Stall();
  for (int i = 0; i < 1200; ++i) {
    ASSERT_EQ(Put(*table, KeyOf(i), "v"), 0);
    // No buffer has this key, so it returns without a wait, but it seals the one whose range
    // covers the key while fewer than 1000 are sealed. So 1000 rows go alone and the other 200
    // gather in one buffer: 1001 requests.
    ASSERT_EQ(table->FlushRange("other"), 0);
  }
  stalled.count_down();
  ASSERT_EQ(table->FlushRange(KeyOf(1199)), 0);
  EXPECT_EQ(Stored(KeyOf(1199)), "v");
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(Calls(PutProc), 1001u);
}

struct TwoServersTest : PutTest {
  TwoServersTest() : PutTest({.servers = 2}) {}

  int ServerOf(const std::string& key) {
    const uint32_t cid = TabletOf(key).cid;
    const std::lock_guard lock(cluster.mutex);
    return cluster.containers.at(cid).servers[0];
  }
};

// Though there are more buffers for it than threads to send any.
TEST_F(TwoServersTest, ASilentServerHoldsUpNoPutsToOthers) {
  standin::Tables::Options options;
  // Each key gets a tablet and thus a buffer of its own, so `late` counts buffers as well as rows.
  for (int i = 1; i < 400; ++i) options.splits.push_back(KeyOf(i));
  Open(options);
  cluster.server(1).Inject(kTableServers, PutProc, Fault::Deliver({.silent = true}),
                           cluster.kAlways);
  std::string fine;
  int late = 0;
  for (int i = 0; i < 400; ++i) {
    const std::string key = KeyOf(i);
    if (ServerOf(key) == 0) {
      fine = key;
      continue;
    }
    ASSERT_EQ(Put(*table, key, "1"), 0);
    ++late;
  }
  ASSERT_GT(late, 128);
  table->FlushPutBuffersNoWait();
  std::atomic<int> told = -1;
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(Put(*table, fine, "1", [&](int err) { told = err; }), 0);
  table->FlushPutBuffersNoWait();
  EXPECT_TRUE(Eventually([&] { return told == 0; }));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);

  cluster.server(1).Heal();
  cluster.server(1).StopAndWait();
  cluster.server(1).Start();
  EXPECT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(tables.Rows(fid).size(), size_t{1} + late);
}

TEST_F(PutTest, AClosingClientSendsWhatItCanAndFailsTheRest) {
  Open({.splits = {"g"}});
  AnswerRows([](auto key) { return key == "busy" ? EAGAIN : 0; });
  int told = 0;
  ASSERT_EQ(Put(*table, "busy", "1", [&](int err) { told = err; }), 0);
  table->FlushPutBuffersNoWait();
  ASSERT_EQ(Put(*table, "x", "1"), 0);
  // x was never flushed: the closing client has to send it. busy would be refused for ever, so its
  // callback gets the last status, EAGAIN.
  table.Reset();
  client.reset();
  EXPECT_EQ(told, EAGAIN);
  EXPECT_EQ(Stored("x"), "1");
}

TEST_F(PutTest, AnOldSchemaIsRefreshedAfterTheFlush) {
  Open();
  tables.ChangeSchema(fid, [](auto&) {});
  Fill(1);
  EXPECT_EQ(table->schemaVersion(), tables.SchemaOf(fid)->version);
}

TEST(KeyOrder, TellsHundredsOfThousandsOfKeysApart) {
  constexpr int kKeys = 200'000;
  KeyOrder order;
  order.Reset(kKeys);
  int wrong = 0;
  // Tickets begin at 1 because 0 stands for a key not met before.
  for (int i = 0; i < kKeys; ++i) wrong += order.Exchange(KeyOrder::Hash(KeyOf(i)), i + 1) != 0;
  // The upper half was never entered and has to yield 0; anything else would show keys taken for
  // one another.
  for (int i = 0; i < 2 * kKeys; ++i) {
    wrong += order.Last(KeyOrder::Hash(KeyOf(i)), kKeys) != (i < kKeys ? i + 1u : 0u);
  }
  EXPECT_EQ(wrong, 0);
}

TEST(JsonFamilyDelete, IsAnEmptyDocumentDeletedAtTheRowsTime) {
  Arena arena;
  Document* document = Document::Alloc(&arena);
  ByteReader bytes(jsondeleteCFBuf().data(), jsondeleteCFBuf().size());
  ASSERT_EQ(document->ParseFromRowCol(&bytes), 0);
  EXPECT_EQ(*document->timeDescriptor().GetDeleteTime(), kRefTime);
}

}  // namespace
}  // namespace kivo::fs::test
