/*
 * Runs scanners against a test cluster whose replies can be altered, refused or dropped, and
 * compares the rows that come out with those that were filled in. Most cases set the reply size,
 * open and fill a table, place a fault at a chosen request and then read. The parameterized ones
 * run with blocking reads and again with callbacks. The stream cases also hand made-up replies
 * straight to the scanner, which shows the cursor's rules and the memory accounts without a
 * server. One case checks the cursor alone.
 */
#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/common/rowfmt/document.h"

namespace kivo::fs::test {
namespace {

// Parameter: whether rows are read by callbacks.
class ScannerTest : public TableTest, public testing::WithParamInterface<bool> {
 protected:
  Rows Read(StringRef start = {}, StringRef stop = {}) {
    Rows rows;
    EXPECT_EQ(Scan(*table, start, stop, GetParam(), &rows), 0);
    return rows;
  }
  // Makes a scan of even a few dozen rows take several replies, so that faults can be placed in
  // its middle.
  static void SmallReplies() {
    Set([](auto& settings) { settings.scanPrefetchBytes = 200; });
  }
};
INSTANTIATE_TEST_SUITE_P(, ScannerTest, testing::Bool());

TEST_P(ScannerTest, ReadsARangeAcrossTabletsInGrowingReplies) {
  Open({.splits = {"a", "b", KeyOf(500), "x"}});
  const Rows all = Fill(600, 1000);
  EXPECT_TRUE(Read() == all);
  std::vector<uint32_t> sizes;
  // The shift counts in units of 64 KiB, so a buffer of 65536 bytes gives 1 and one of 131072
  // gives 2. The size is chosen per fetch, not per request: the first three requests share one.
  for (const auto& request : Requests<ScanRequest>(ScanProc))
    sizes.push_back(request.bufsz() >> 16);
  sizes.resize(7);
  EXPECT_EQ(sizes, (std::vector<uint32_t>{1, 1, 1, 1, 1, 2, 2}));  // the first fetch is three

  // The range crosses the split at 500 and leaves out its stop key, so it holds the rows 499 and
  // 500.
  EXPECT_TRUE(Read(KeyOf(499), KeyOf(501)) == Rows(&all[499], &all[501]));
  EXPECT_TRUE(Read(KeyOf(7), KeyOf(7)) == Rows{all[7]});
  EXPECT_TRUE(Read("y").empty());
}

TEST_P(ScannerTest, SkipsAndRepeatsNothingWhileTabletsChange) {
  SmallReplies();
  Open();
  const Rows all = Fill(400);
  Scanner scanner;
  ASSERT_EQ(scanner.Init(*table, "", "", {}), 0);
  std::mt19937 random(1);
  Rows rows;
  // The tablets change after each batch of five rows. The count starts at 1 just to enter the
  // loop, which ends at the first read without rows. The fixed seed repeats the same changes in
  // every run.
  for (int count = 1; count > 0; tables.Stir(random)) {
    ASSERT_EQ(Next(scanner, GetParam(), 5, &rows, &count), 0);
  }
  EXPECT_TRUE(rows == all);
}

TEST_P(ScannerTest, PausesForACursorThatStandsStill) {
  SmallReplies();
  Open();
  const Rows all = Fill(30);
  // Such a reply has no rows and points back to the first key, so Advance refuses it once the scan
  // is beyond that key.
  const auto stand = [](ScanResponse& reply, auto& data) {
    reply.clear_rows();
    data = {};
    reply.set_nextkey(KeyOf(0));
  };
  cluster.Inject(kTableServers, ScanProc, Fault::Alter<ScanResponse>(stand), 2, 1);
  EXPECT_TRUE(Read() == all);
  // The first reply is good and the next two stand still, so there are two pauses, the second
  // twice as long.
  EXPECT_EQ(clock.TakeSleeps(), (std::vector<int64_t>{100, 200}));
  // Here the rows stay in the replies and just the next key is altered, in three of them. Each row
  // must still come out once.
  Alter<ScanResponse>(ScanProc, [](auto& reply, auto&) { reply.set_nextkey(KeyOf(1)); }, 3);
  EXPECT_TRUE(Read() == all);

  Alter<ScanResponse>(ScanProc, stand, cluster.kAlways);
  KivClient::PutClient(client);
  Rows rows;
  // The scan starts behind the key that each reply points to, so none leads on. The retries must
  // end, with the code that Fetch gives to such a reply.
  EXPECT_EQ(Scan(*table, KeyOf(1), "", GetParam(), &rows), ERANGE);
}

TEST_P(ScannerTest, AnErrorEndsTheScanUntilItIsTakenBack) {
  SmallReplies();
  Open();
  const Rows all = Fill(100);
  // ScanFailed negates the first four codes and passes EIO and ESTALE on as they are.
  for (const auto& [status, err] : {std::pair(EINVAL, -EINVAL),
                                    {EACCES, -EACCES},
                                    {EFBIG, -EFBIG},
                                    {EOPNOTSUPP, -EOPNOTSUPP},
                                    {EIO, EIO},
                                    {ESTALE, ESTALE}}) {
    Scanner scanner;
    ASSERT_EQ(scanner.Init(*table, "", "", {}), 0);
    // Six requests succeed first, so the error strikes a scan that has already handed out rows.
    cluster.Inject(kTableServers, ScanProc, Fault::Status(status), cluster.kAlways, 6);
    Rows rows;
    EXPECT_EQ(ReadToEnd(scanner, GetParam(), &rows), err);
    cluster.Heal();
    // The servers answer again, but the kept error stops MayFetch, and this fetch, which sends
    // nothing, must not clear it.
    scanner.FetchData();
    EXPECT_EQ(ReadToEnd(scanner, GetParam(), &rows), err);
    scanner.setFetchererr(0);
    EXPECT_EQ(ReadToEnd(scanner, GetParam(), &rows), 0);
    // The rows read before the error and after it add up to the whole table, so none was lost or
    // repeated where the scan broke off.
    EXPECT_TRUE(rows == all);
  }
}

TEST_P(ScannerTest, ARefusedScanRenewsAnOldSchemaToo) {
  Open();
  tables.ChangeSchema(fid, [](auto& schema) { schema.families.clear(); });
  Alter<ScanResponse>(ScanProc, [](auto& reply, auto&) { reply.set_status(EINVAL); });
  Rows rows;
  EXPECT_EQ(Scan(*table, "", "", GetParam(), &rows), -EINVAL);
  // The scan failed, yet the table has the new schema: Fetch renews it before it reports the error
  // when a reply has called it old.
  EXPECT_EQ(table->schemaVersion(), tables.SchemaOf(fid)->version);
}

TEST_P(ScannerTest, EveryRequestIsItsOpenersAndCarriesTheFiltersState) {
  SmallReplies();
  Open({.splits = {"a", KeyOf(70)}});
  Fill(100);
  // With an empty cache the scan has to look its tablets up, so those requests can be checked for
  // the user as well.
  table->ClearTabletCache();
  Scanner scanner;
  {
    // This identity ends before the first read, so later requests carry uid 4711 only if the
    // scanner kept it from Init.
    const ScopedIdentity opener(currentUserInfo{.userID = 4711, .groups = {100}});
    ASSERT_EQ(scanner.Init(*table, "", "", {}), 0);
  }
  const auto withState = [](auto& reply, auto&) { reply.mutable_filter()->set_id("7"); };
  Alter<ScanResponse>(ScanProc, withState);
  cluster.Inject(kTableServers, ScanProc, Fault::Status(EIO));
  Rows rows;
  EXPECT_EQ(ReadToEnd(scanner, GetParam(), &rows), EIO);
  // The first reply gave the filter the id 7, and the second request must bring it back to the
  // server.
  const ScanRequest second = Requests<ScanRequest>(ScanProc).at(1);
  EXPECT_EQ(second.filter().id(), "7");
  EXPECT_EQ(second.creds().uid(), 4711u);
  EXPECT_EQ(Requests<TabletLookupRequest>(TabletLookupProc).back().creds().uid(), 4711u);
}

using ScanTest = TableTest;

TEST_F(ScanTest, TheNextRowMovesAScanOnlyAhead) {
  Set([](auto& settings) { settings.scanPrefetchBytes = 200; });
  Open({.splits = {KeyOf(50)}});
  Fill(100);
  Scanner scanner;
  ASSERT_EQ(scanner.Init(*table, "", KeyOf(90), {}), 0);
  const auto nextAfter = [&](const std::string& key) {
    // Reads by callback, since just that form also skips rows that are already fetched.
    scanner.SetNextRowLocked(key);
    Rows rows;
    int count;
    EXPECT_EQ(Next(scanner, true, 1, &rows, &count), 0);
    return rows.empty() ? "end" : rows[0].first;
  };
  EXPECT_EQ(nextAfter(KeyOf(10)), KeyOf(10));
  // This key lies between rows 11 and 12, so the scan lands on the next one that exists.
  EXPECT_EQ(nextAfter(KeyOf(11) + '0'), KeyOf(12));
  EXPECT_EQ(nextAfter(KeyOf(60)), KeyOf(60));
  // Key 5 is far behind, so the wish is met by whatever row comes next, and rows 61 to 84 follow
  // one by one.
  for (int i = 61; i < 85; ++i) EXPECT_EQ(nextAfter(KeyOf(5)), KeyOf(i));
  EXPECT_EQ(nextAfter(KeyOf(89)), KeyOf(89));
  // The scan stops at key 90, so a wish for 95 leaves nothing to read.
  EXPECT_EQ(nextAfter(KeyOf(95)), "end");
}

TEST_F(ScanTest, RetiredRowsStayAndNobodyWhoStopsWaitsForTheFetchAhead) {
  Set([](auto& settings) { settings.scanPrefetchBytes = 200; });
  Open();
  Fill(100);
  // Four requests are answered and the fifth is not, which leaves the fetch ahead hanging.
  cluster.Inject(kTableServers, ScanProc, Fault::Ignore(), 1, 4);
  auto* scanner = new Scanner;
  ASSERT_EQ(scanner->Init(*table, "", "", {}), 0);
  RetiredBuffers retired;
  ScannedRow rows[4][50];
  int count;
  for (auto& batch : rows) ASSERT_EQ(scanner->Next(50, batch, &count, &retired), 0);
  // Each read after the first retires the buffer before it. The fourth buffer is still the current
  // one, so four reads leave three in the list.
  EXPECT_EQ(retired.size(), 3u);
  EXPECT_EQ(rows[0][0].key(), KeyOf(0));
  ASSERT_TRUE(Eventually([&] { return Calls(ScanProc) == 5; }));

  {
    const std::atomic<bool> stop = true;
    const StopsWith ends(&stop);
    // The flag is set before the call, so the reader gives up its wait for the hanging fetch. That
    // fetch keeps the turn, and closing has to end it.
    EXPECT_EQ(scanner->Next(50, rows[0], &count, &retired), ECANCELED);
  }
  static std::atomic<bool> closed;
  closed = false;
  const auto destroy = [](void* arg, int) {
    delete static_cast<Scanner*>(arg);
    closed = true;
  };
  scanner->CloseAsync(destroy, scanner);
  EXPECT_TRUE(Eventually([] { return closed.load(); }));
}

TEST(ScanCursor, AnIndexIsAskedForFewRowsAtFirst) {
  ScanCursor cursor;
  cursor.Init("a", "a", {}, {});
  // The start key with a zero byte behind it is the smallest key that follows it, so the range
  // holds just the row "a".
  EXPECT_EQ(cursor.request().endkey(), std::string("a\0", 2));
  // A 0 means no limit, which an index gets from its fourth fetch on.
  for (const int rows : {128, 512, 512, 0, 0}) {
    cursor.BeginFetch(/*isIndexTable=*/true);
    EXPECT_EQ(cursor.request().maxrows(), rows);
  }
}

class StreamScanTest : public TableTest {
 protected:
  StreamScanTest() {
    TableAttr stream;
    stream.set_isskareltable(true);
    // The splits make three tablets: rows 0 to 2, rows 3 to 5, and the rest.
    Open({.splits = {KeyOf(3), KeyOf(6)}, .attr = stream});
  }

  // A reply with rows of one family each.
  static std::pair<ScanResponse, ScanBuffer> Reply(const Rows& rows) {
    ScanResponse reply;
    std::string bytes;
    for (const auto& [key, value] : rows) {
      ScanRow& row = *reply.add_rows();
      row.set_keylength(key.size());
      row.add_values()->set_length(value.size());
      bytes += key + value;
    }
    ScanBuffer buffer{std::make_unique<byte_t[]>(bytes.size()), bytes.size(), {}};
    buffer.rows = {buffer.memory.get(), bytes.size()};
    std::ranges::copy(bytes, buffer.rows.begin());
    return {reply, std::move(buffer)};
  }
  int Feed(const Rows& rows, Scanner::Added* added = nullptr) {
    auto [reply, bytes] = Reply(rows);
    return scanner.UpdateScanAheadBuffer(reply, std::move(bytes), kHooks, added);
  }
  std::string Polled() {
    std::string keys;
    ScannedRow* row;
    for (int32_t freed; scanner.GetRowFromBuffer(&row, &freed) == 0; scanner.Advance()) {
      // Subtracted before the check for a row, because the call that finds no more rows is the one
      // that reports the last buffer.
      memory -= freed;
      if (!row) break;
      keys += std::string(row->key()) + std::to_string(row->err) + ' ';
    }
    return keys;
  }

  // The first hook makes the key to go on from, the second sets a row's error to its key length.
  // Both leave a trace: "aa" is polled as "aa2", and the scan goes on at "cccc+".
  static constexpr ScanHooks kHooks = {
      [](StringRef last, std::string* next) { *next = std::string(last) + '+'; },
      [](Inode*, Arena*, ScannedRow* row) { return static_cast<int>(row->keyLength); }};
  Scanner scanner;
  int32_t memory = 0;
};

TEST_F(StreamScanTest, IsFedRepliesAndGoesOnBehindTheLastRow) {
  ASSERT_EQ(scanner.InitMultipleFetcher(*table, "", "", {}, {.isStreamsConsumer = true}, 2, 999),
            0);
  Scanner::Added added;
  ASSERT_EQ(Feed({{"aa", "12345"}, {"bbb", "12345"}}, &added), 0);
  EXPECT_TRUE(added.needsRefill);
  memory += added.memory;
  // An empty reply counts as an empty scan but takes no place in the list, so there is still room
  // for the second of two buffers.
  ASSERT_EQ(Feed({}, &added), 0);
  EXPECT_EQ(std::pair(scanner.nemptyscans(), added.memory), std::pair(1, 0));
  // The cursor already stands at "bbb+", so a reply that ends with "bbb" would repeat a row.
  EXPECT_EQ(Feed({{"bbb", "12345"}}), ERANGE);
  // The reply describes two bytes and comes with none. This is found before the cursor moves.
  EXPECT_EQ(scanner.UpdateScanAheadBuffer(Reply({{"x", "1"}}).first, {}, kHooks), EPROTO);
  ASSERT_EQ(Feed({{"cccc", "12345"}}, &added), 0);
  EXPECT_FALSE(added.needsRefill);
  memory += added.memory;
  EXPECT_EQ(scanner.MemoryUsage(), memory);
  EXPECT_EQ(Polled(), "aa2 bbb3 cccc4 ");
  EXPECT_EQ(memory, 0);
  ScanRequest next;
  scanner.CopyScanRequest(&next);
  EXPECT_EQ(next.startkey(), "cccc+");

  // Fetches of its own don't end with the data either.
  scanner.FetchData(kHooks);
  EXPECT_EQ(Polled(), "");
  ASSERT_EQ(Put(*table, "z", "1"), 0);
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  scanner.FetchData(kHooks);
  EXPECT_EQ(scanner.fetchererr(), 0);
  EXPECT_EQ(scanner.lastBindings().size(), 1u);
}

TEST_F(StreamScanTest, SkipsOnlyTabletsThatAreOldWhenAskedAfresh) {
  Fill(9);
  table->ClearTabletCache();
  std::atomic<int64_t> newestOfSecond = 10;
  const auto tellTimes = [&](TabletLookupResponse& reply, auto&) {
    TabletDesc& tablet = *reply.mutable_desc(0);
    tablet.mutable_skareltimerange()->set_maxts(tablet.startkey() == KeyOf(3) ? +newestOfSecond
                                                                              : 10);
  };
  Alter<TabletLookupResponse>(TabletLookupProc, tellTimes, cluster.kAlways);
  // Caches the second tablet with a newest time of 10, which is out of date once the next line
  // sets 200.
  TabletOf(KeyOf(3));
  newestOfSecond = 200;
  RowConstraint recent;
  recent.set_mintimestamp(100);
  ASSERT_EQ(scanner.Init(*table, "", "", recent), 0);
  Rows rows;
  ASSERT_EQ(ReadToEnd(scanner, false, &rows), 0);
  // The first tablet is skipped, as its time is still 10 when asked again. The second turns out to
  // be new enough. The third is old, but the range does not go on behind it, so it is read too:
  // three rows and three.
  ASSERT_EQ(rows.size(), 6u);
  EXPECT_EQ(rows[0].first, KeyOf(3));
}

TEST_F(StreamScanTest, DecompressesWhatIsCompressed) {
  Arena arena;
  Document* document = Document::Alloc(&arena);
  const std::string text(20'000, 't');
  ASSERT_EQ(document->set("text", StringRef(text)), 0);
  StringRef stored;
  ASSERT_EQ(document->SerializeToArena(&arena, false, &stored), 0);
  const std::string plain(stored);
  const std::string packed(Document::CompressSerializedDoc(plain, false, FCT_LZ4, &arena));
  ASSERT_LT(packed.size(), plain.size());
  ASSERT_EQ(scanner.Init(*table, "", "", {}, {.shouldDecompress = true}), 0);
  // Without its last three bytes the value can't be unpacked, and it must come out as it was
  // stored.
  const std::string cut = packed.substr(0, packed.size() - 3);
  auto [reply, bytes] = Reply({{"a", packed}, {"b", cut}, {"c", plain}});
  ASSERT_EQ(scanner.UpdateScanAheadBuffer(reply, std::move(bytes), {}), 0);
  ScannedRow rows[3];
  int count;
  ASSERT_EQ(scanner.Next(3, rows, &count), 0);
  const auto value = [&](int i) { return StringRef(rows[i].data + 1, rows[i].rowLength); };
  EXPECT_TRUE(value(0) == plain && value(1) == cut && value(2) == plain);
  EXPECT_EQ(rows[0].key(), "a");
}

}  // namespace
}  // namespace kivo::fs::test
