/*
 * Checks gets, gets over many tablets and scans against a test cluster of two servers. Most tests
 * fill a table, disturb something by a split, a move, an altered reply or a held answer, and then
 * compare rows and count the requests by procedure. Both ways to get rows have one signature, so
 * the same helper runs either. Time comes from a test clock where waiting is tested, and answers
 * are held until the test lets them go.
 */
#include "fs/client/fileclient/cc/tableops/get.h"

#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/tableops/scan.h"
#include "fs/client/fileclient/cc/tablerows/get.h"
#include "fs/proto/diva.pb.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

using Operation = int (*)(std::span<ApiCommonGet* const>, Inode&, const GetOptions&);

// Any failure to get the cell gives "none", so a row that does not exist, a column that was not
// asked for and a filtered row all look the same here.
std::string ValueIn(const KivoCResult& row) {
  KivoCCell cell;
  return row.getCell(1, "q", &cell) == 0 ? std::string(cell.value) : "none";
}

class GetTest : public TableTest {
 protected:
  explicit GetTest(std::string serverKey = {})
      : TableTest({.servers = 2, .serverKey = std::move(serverKey)}) {}

  // The results are read when their gets are gone.
  int Read(Operation operation, const Rows& wanted, Rows* found, const GetOptions& options = {},
           const std::function<void(KivoCGet&, size_t)>& change = {}) {
    // Sized at once, because `list` keeps pointers to the elements.
    std::vector<KivoCGet> gets(wanted.size());
    std::vector<ApiCommonGet*> list;
    for (size_t i = 0; i < wanted.size(); ++i) {
      gets[i].setRow(wanted[i].first);
      if (change) change(gets[i], i);
      list.push_back(&gets[i]);
    }
    found->clear();
    // After an error the results are not touched, and `found` stays empty.
    if (int err = operation(list, *table, options)) return err;
    std::vector<std::unique_ptr<KivoCResult>> results;
    const std::shared_ptr<Arena> bytes = ShareArenas(gets.empty() ? nullptr : gets[0].arena);
    // Only the first get was given the arenas, which hold the bytes of all rows. Each result takes
    // a share in the chain, so it is freed with the last of them and not with the gets.
    for (KivoCGet& get : gets) results.emplace_back(std::move(get.result))->Hold(bytes);
    gets.clear();
    for (const auto& row : results) found->emplace_back(row->rowKey, ValueIn(*row));
    return 0;
  }
  void ExpectRows(Operation operation, const Rows& rows) {
    Rows found;
    EXPECT_EQ(Read(operation, rows, &found), 0);
    EXPECT_EQ(found, rows);
  }

  // Two tablets of 125 rows on one server and one of 50 on the other, asked for in no order.
  Rows FillThreeTablets() {
    const bool isSecure = !cluster.options().serverKey.empty();
    // The splits give rows 0 to 124, 125 to 249 and 250 to 299.
    Open({.splits = {KeyOf(125), KeyOf(250)}, .wireSecure = isSecure});
    Rows rows = Fill(300);
    const auto serverOf = [&](int row) {
      RpcBinding* binding = nullptr;
      EXPECT_EQ(client->GetMasterServerId(TabletOf(KeyOf(row)), &binding), 0);
      return binding;
    };
    // The number of the row follows the first character of its key.
    for (const auto& [key, value] : rows) ++rowsOfServer[serverOf(atoi(&key[1]))];
    // The fixed seed gives the same order in each run.
    std::ranges::shuffle(rows, std::mt19937(1));
    return rows;
  }

  std::map<RpcBinding*, int> rowsOfServer;
};

TEST_F(GetTest, KeysInAnyOrderCostOneRequestForEachTabletAndHundredRows) {
  Rows rows = FillThreeTablets();
  rows.emplace_back("missing", "none");
  ExpectRows(apiCommonGet, rows);
  // Tablets of 125, 125 and 50 rows take 2 + 2 + 1 requests. The missing key fits into a last
  // batch of whichever tablet it falls in, so it adds none.
  EXPECT_EQ(Calls(GetProc), 5);
  // No gets at all must succeed as well: there is no first get to take the arenas.
  ExpectRows(apiCommonGet, {});
}

struct SecureGetTest : GetTest {
  SecureGetTest() : GetTest(standin::RandomBytes(standin::kKeySize)) {}
};

TEST_F(SecureGetTest, EncryptedRowsOfManyTabletsAreRead) {
  const Rows rows = FillThreeTablets();
  ExpectRows(apiCommonGet, rows);
  ExpectRows(apiCommonMultiTabletGet, rows);
}

TEST_F(GetTest, RowsAreFoundAfterSplitsMovesAndRepliesWithoutRoom) {
  const Rows rows = FillThreeTablets();
  // Done after the client has filled the table and looked up its tablets, so what it learned then
  // is out of date.
  ASSERT_TRUE(tables.Split(fid, KeyOf(60)));
  ASSERT_TRUE(tables.MoveTablet(fid, KeyOf(260)));
  // The values have ten bytes, so 100 of them cannot fit in one such reply, and the rest must be
  // asked for again.
  tables.Configure([](TableSettings& settings) { settings.getReplyBytes = 500; });
  ExpectRows(apiCommonGet, rows);
  for (const GetRequest& request : Requests<GetRequest>(GetProc)) {
    EXPECT_FALSE(request.keys(0).has_filter());
  }
}

TEST_F(GetTest, FlushesFirstOnlyWhenAskedAndRefreshesAnOldSchema) {
  Open();
  ASSERT_EQ(Put(*table, "k", "v"), 0);
  // Nothing in the schema is changed but its version, which is enough for the server to call the
  // client's one old.
  tables.ChangeSchema(fid, [](standin::Schema&) {});
  Rows found;
  // Only the key of a wanted pair is used; the empty value is a filler.
  EXPECT_EQ(Read(apiCommonGet, {{"k", ""}}, &found, {.shouldFlush = true, .isChangelog = true}), 0);
  EXPECT_EQ(found, (Rows{{"k", "v"}}));
  EXPECT_TRUE(Requests<GetRequest>(GetProc).back().isreplop());
  // The refresh is over before the get returns, so the version can be compared at once.
  EXPECT_EQ(table->schemaVersion(), tables.SchemaOf(fid)->version);
}

TEST_F(GetTest, WaitsOnlyForPutsOfItsRowsThatCameBefore) {
  FillThreeTablets();
  std::promise<std::function<void()>> answer;
  const auto hold = [&](standin::Call& call) {
    // Keeps the put unanswered and hands the test the function that answers it.
    answer.set_value(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
  };
  cluster.Inject(kTableServers, PutProc, {0, hold});
  const auto actFor = [](uint32_t uid) {
    const uint32_t groups[] = {100};
    SetThreadLocalUserInfo(uid, groups);
  };
  actFor(5000);
  ASSERT_EQ(Put(*table, KeyOf(8), "unanswered"), 0);
  table->FlushPutBuffersNoWait();
  // Returns only when the put has reached the server, so it is surely under way from here on.
  const std::function<void()> answerNow = answer.get_future().get();

  actFor(5001);
  // Runs while the server handles the put of row 7, that is after the get has sealed its buffers.
  // The get must neither wait for this put nor show it.
  const auto putMore = [&](auto&) { EXPECT_EQ(Put(*table, KeyOf(130), "late"), 0); };
  cluster.Inject(kTableServers, PutProc, {0, putMore});
  ASSERT_EQ(Put(*table, KeyOf(7), "early"), 0);
  const Rows wanted = {{KeyOf(182), ""}, {KeyOf(7), ""}, {KeyOf(130), ""}};
  Rows found;
  // Succeeds although the put of row 8 is still unanswered, since row 8 is not wanted.
  EXPECT_EQ(Read(apiCommonGet, wanted, &found, {.shouldFlush = true}), 0);
  const std::string before(10, 'a');
  EXPECT_EQ(found, (Rows{{KeyOf(182), before}, {KeyOf(7), "early"}, {KeyOf(130), before}}));

  // A scan of that user waits for the other's row, too, but not for long.
  const auto scan = [&] {
    return std::async(std::launch::async, [&] {
      // The user belongs to the thread, so the new thread has to set it again.
      actFor(5001);
      Rows rows;
      EXPECT_EQ(Scan(*table, KeyOf(8), KeyOf(9), /*byCallback=*/false, &rows), 0);
      return rows;
    });
  };
  const auto isOver = [](const auto& result, int millis) {
    return result.wait_for(std::chrono::milliseconds(millis)) == std::future_status::ready;
  };
  std::future<Rows> scanned = scan();
  EXPECT_FALSE(isOver(scanned, 100));
  // The scan gives up on the other user's row by the test clock, which moves a second with each
  // try.
  EXPECT_TRUE(Eventually([&] {
    clock.Advance(std::chrono::seconds(1));
    return isOver(scanned, 0);
  }));

  // It waits for its own row as long as it takes, and so does a get of the row, whoever asks.
  ASSERT_EQ(Put(*table, KeyOf(8), "last"), 0);
  scanned = scan();
  // This thread sets no user, and must wait all the same.
  std::future<Rows> read = std::async(std::launch::async, [&] {
    Rows row;
    EXPECT_EQ(Read(apiCommonGet, {{KeyOf(8), ""}}, &row, {.shouldFlush = true}), 0);
    return row;
  });
  EXPECT_FALSE(isOver(scanned, 100));
  clock.Advance(std::chrono::hours(1));
  // A finished put wakes the waiting threads. They must see that theirs is still unanswered and go
  // on waiting, even after the hour that has passed.
  ASSERT_EQ(Put(*table, KeyOf(0), "wakes all that wait"), 0);
  ASSERT_EQ(table->FlushRange(KeyOf(0)), 0);
  EXPECT_FALSE(isOver(scanned, 100) || isOver(read, 0));
  answerNow();
  // Both must see the later put, not the held one that came before it.
  EXPECT_EQ(scanned.get(), (Rows{{KeyOf(8), "last"}}));
  EXPECT_EQ(read.get(), (Rows{{KeyOf(8), "last"}}));
}

TEST_F(GetTest, BadRepliesFailTheCall) {
  Open();
  const Rows rows = Fill(2);
  const auto status = [](int code, int count) {
    return [=](GetResponse& reply) {
      for (int i = 0; i < count; ++i) reply.mutable_rows(i)->set_row_status(code);
    };
  };
  // The two rows of the get share one batch. With EFBIG for both there is no progress, so the call
  // fails; a reply with one row for two keys fails on its count.
  const std::pair<std::function<void(GetResponse&)>, int> cases[] = {
      {status(ENOENT, 1), -ENOENT},
      {status(EINVAL, 1), -EINVAL},
      {status(EFBIG, 2), -EFBIG},
      {[](GetResponse& reply) { reply.mutable_rows()->RemoveLast(); }, -EINVAL},
      {[](GetResponse& reply) { reply.mutable_rows(0)->add_values()->set_id(0); }, -EINVAL},
  };
  Rows found;
  for (const auto& [change, expected] : cases) {
    Alter<GetResponse>(GetProc, [how = change](auto& reply, auto&) { how(reply); });
    EXPECT_EQ(Read(apiCommonGet, {{"x", ""}, {"y", ""}}, &found), expected);
  }
  tables.AddTable("/t");
  // Positive, unlike the negated errors of single rows above.
  EXPECT_EQ(Read(apiCommonGet, rows, &found), ESTALE);
}

TEST_F(GetTest, ThreadsOfTheWriteQueueMayGetManyBatches) {
  const Rows rows = FillThreeTablets();
  std::vector<AsyncReqBuffer> jobs;
  // The jobs can take up many of the queue's threads at once. Would a get have to wait for further
  // jobs of the same queue, the loop below could hang.
  for (int i = 0; i < 20; ++i) {
    jobs.push_back(g_WriteQueue.ScheduleAsyncRequest(
        [&] { ExpectRows(apiCommonGet, Rows(rows.begin(), rows.begin() + 12)); }));
  }
  for (const AsyncReqBuffer& job : jobs) job.WaitOnCompletion();
}

TEST_F(GetTest, MultiTabletGetAsksEachServerOncePerHundredRows) {
  const Rows rows = FillThreeTablets();
  ExpectRows(apiCommonMultiTabletGet, rows);
  uint64_t expected = 0;
  // Rounds up: a server with 250 rows counts 3 requests and one with 50 counts 1. Tablets do not
  // matter, as one request may span those of a server.
  for (const auto& [server, count] : rowsOfServer) expected += (count + 99) / 100;
  EXPECT_EQ(rowsOfServer.size(), 2);
  EXPECT_EQ(Calls(MultiTabletGetProc), expected);
  EXPECT_EQ(Calls(GetProc), 0);
}

TEST_F(GetTest, MultiTabletGetLeavesWhatItMissesToTheTablets) {
  const Rows rows = FillThreeTablets();
  // The first two spoil the request to each of the two servers, the others leave the client with
  // outdated tablets. A split or move stays in place for the rounds after it.
  const std::function<void()> mishaps[] = {
      [&] { cluster.Inject(kTableServers, MultiTabletGetProc, Fault::Status(ENOSYS), 2); },
      [&] { cluster.Inject(kTableServers, MultiTabletGetProc, Fault::Reject(2), 2); },
      [&] { tables.Split(fid, KeyOf(60)); },
      [&] { tables.MoveTablet(fid, KeyOf(260)); },
  };
  for (const auto& mishap : mishaps) {
    const uint64_t before = Calls(GetProc);
    mishap();
    ExpectRows(apiCommonMultiTabletGet, rows);
    // Rows that were missed must have been asked for by single gets, or the right result would
    // prove nothing.
    EXPECT_GT(Calls(GetProc), before);
  }
  const auto reports = [&] {
    return cluster.calls(DivaProgramId, diva::ContainerOnFileServerFailProc);
  };
  // None of the mishaps so far may count as the failure of a server; only the timeout below is
  // reported, and just once.
  EXPECT_EQ(reports(), 0);
  cluster.Inject(kTableServers, MultiTabletGetProc, Fault::Status(ETIMEDOUT));
  ExpectRows(apiCommonMultiTabletGet, rows);
  EXPECT_EQ(reports(), 1) << "the tablets' requests must not wait for a silent server again";

  // Rows without bytes, so that the reply still agrees with itself.
  const uint64_t before = Calls(GetProc);
  Alter<MultiTabletGetResponse>(
      MultiTabletGetProc, [](auto& reply, auto&) { reply.mutable_responses()->RemoveLast(); });
  ExpectRows(apiCommonMultiTabletGet, {{"missing", "none"}});
  // The one row has lost its answer, so it costs exactly one request more.
  EXPECT_EQ(Calls(GetProc), before + 1);
}

TEST_F(GetTest, MultiTabletGetKeepsEachRowsColumnsAndFilter) {
  Open();
  const Rows rows = Fill(4);
  Rows found;
  // Row 1 asks for another column and row 2 has a filter that does not match, so both read as
  // "none". Only rows 0 and 3 want the same and share a request, which makes 3.
  const auto differ = [](KivoCGet& get, size_t i) {
    const std::string filter = "PrefixFilter('other')";
    if (i == 1) get.rc.addColumn("f", "other").id = 1;
    if (i == 2) {
      EXPECT_EQ(get.setFilter(filter.data(), filter.size()), 0);
    }
  };
  EXPECT_EQ(Read(apiCommonMultiTabletGet, rows, &found, {}, differ), 0);
  EXPECT_EQ(found, (Rows{rows[0], {KeyOf(1), "none"}, {KeyOf(2), "none"}, rows[3]}));
  EXPECT_EQ(Calls(MultiTabletGetProc), 3);
}

// Owns its start key, of which getStartKey gives out a reference, so it must not go before the
// scan is done with it.
struct ScanFrom final : ApiCommonScan {
  ApiCommonRowConstraint* getRowConstraint() override { return nullptr; }
  const FilterMsg* getFilterMsg() override { return nullptr; }
  StringRef getStartKey() override { return start; }
  StringRef getStopKey() override { return {}; }
  bool getShouldFlush() override { return true; }
  bool getShouldDecompress() override { return false; }

  std::string start;
};

TEST_F(GetTest, ScannedRowsOutliveTheirScannerInBothForms) {
  Open({.splits = {KeyOf(10)}});
  const Rows rows = Fill(30);
  ScanFrom scan;
  scan.start = KeyOf(3);
  auto scanner = apiCommonGetScanner(&scan, *table);
  // Room for 40, though 27 rows come: the last call, which finds none, is still given 4 free
  // results.
  std::deque<KivoCResult> results(40);
  std::vector<ApiCommonResult*> list;
  for (KivoCResult& result : results) list.push_back(&result);

  ClientScanWA wa;
  size_t total = 0;
  // Takes turns between the blocking and the asynchronous form on one scanner. A batch may bring
  // fewer than 4 rows, so the next starts at what has really come.
  for (int count = 1, round = 0; count > 0; total += count, ++round) {
    const auto batch = std::span(list).subspan(total, 4);
    if (round % 2 == 0) {
      ASSERT_EQ(apiCommonScanNext(batch, *scanner, &count), 0);
      continue;
    }
    // The callback owns and deletes the promise. A local one could be gone as soon as get()
    // returns, while set_value is still at work in the other thread.
    auto* done = new std::promise<int>;
    std::future<int> result = done->get_future();
    const auto tell = [](void* arg, int err) {
      std::unique_ptr<std::promise<int>>(static_cast<std::promise<int>*>(arg))->set_value(err);
    };
    apiCommonAsyncScan(batch, *scanner, &count, tell, done, &wa);
    ASSERT_EQ(result.get(), 0);
  }
  // Goes before the results are read, so they must keep their bytes alive themselves.
  scanner.reset();
  Rows found;
  for (size_t i = 0; i < total; ++i) found.emplace_back(results[i].rowKey, ValueIn(results[i]));
  EXPECT_EQ(found, Rows(rows.begin() + 3, rows.end()));
}

TEST_F(GetTest, ASilentServerOfTheSchemaKeepsNobodyFromTheAnswersOfOthers) {
  Open();
  Fill(1);
  tables.ChangeSchema(fid, [](standin::Schema&) {});
  cluster.Inject(kTableServers, ColumnFamilyScanProc, Fault::Ignore(), cluster.kAlways);
  // Real time, not that of the test clock: the limit below is on how long the calls truly take.
  const auto start = std::chrono::steady_clock::now();
  const Rows rows = Fill(3);
  ExpectRows(apiCommonGet, rows);
  ScanFrom scan;
  KivoCResult row;
  ApiCommonResult* const list[] = {&row};
  int count;
  EXPECT_EQ(apiCommonScanNext(list, *apiCommonGetScanner(&scan, *table), &count), 0);
  EXPECT_EQ(count, 1);
  Alter<GetResponse>(GetProc,
                     [](auto& reply, auto&) { reply.mutable_rows(0)->set_row_status(EACCES); });
  Rows found;
  // The row's error must come through, although the schema is found old here, too.
  EXPECT_EQ(Read(apiCommonGet, {{"missing", ""}}, &found), -EACCES);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  // Puts, gets and a scan all meet the old schema, yet together they may ask the silent server
  // only once more.
  EXPECT_EQ(Calls(ColumnFamilyScanProc), 2) << "the first was that of the opening";
}

TEST_F(GetTest, AScanWaitsOnlyForPutsInItsRange) {
  FillThreeTablets();
  std::promise<std::function<void()>> answer;
  const auto hold = [&](standin::Call& call) {
    answer.set_value(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
  };
  cluster.Inject(kTableServers, PutProc, {0, hold});
  ASSERT_EQ(Put(*table, KeyOf(260), "new"), 0);
  Rows found;
  EXPECT_EQ(Scan(*table, KeyOf(7), KeyOf(9), false, &found), 0);
  // Rows 7 and 8, as the stop key is not included.
  EXPECT_EQ(found.size(), 2);
  // The first get() waits until the put has reached the server, and the last pair of brackets
  // calls the function that answers it.
  answer.get_future().get()();
  EXPECT_EQ(Scan(*table, KeyOf(260), KeyOf(261), false, &found), 0);
  EXPECT_EQ(found.back().second, "new");
}

TEST_F(GetTest, AScanCountsTheRowsBeforeOneThatDoesNotDecode) {
  Open();
  Fill(3);
  Alter<ScanResponse>(
      ScanProc, [](auto& reply, auto&) { reply.mutable_rows(2)->mutable_values(0)->set_id(0); });
  ScanFrom scan;
  KivoCResult rows[3];
  ApiCommonResult* const list[] = {&rows[0], &rows[1], &rows[2]};
  // Left unset on purpose: the scan has to write it even when it fails.
  int count;
  EXPECT_EQ(apiCommonScanNext(list, *apiCommonGetScanner(&scan, *table), &count), -EINVAL);
  // The third row is the broken one, so the two before it are counted and remain usable next to
  // the error.
  EXPECT_EQ(count, 2);
}

}  // namespace
}  // namespace kivo::fs::test
