// Tables as a whole, used by many threads while their servers give them no rest. TABLE_STEPS and
// TABLE_SEED in the environment make longer runs, and other ones.
#include <random>

#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "testing/cluster/streams/streams.h"

namespace kivo::fs::test {
namespace {

using namespace std::chrono_literals;

int FromEnvironment(const char* name, int usual) {
  const char* text = getenv(name);
  return text ? atoi(text) : usual;
}

// Does something every few milliseconds, as long as it lives.
std::jthread Unrest(std::function<void(std::mt19937&)> step) {
  // The thread owns a copy of step, but what step refers to must outlive the jthread, whose
  // destructor asks for the stop and joins. The request is looked at between steps, so a step
  // under way is finished first.
  return std::jthread([step](const std::stop_token& stop) {
    std::mt19937 random(FromEnvironment("TABLE_SEED", 1));
    for (; !stop.stop_requested(); std::this_thread::sleep_for(5ms)) step(random);
  });
}

TEST(LibDb, AProgramsRowsAreThoseThatAreRead) {
  constexpr int kRows = 100'000;
  standin::StandInCluster first({.others = {"second"}}), second({.name = "second"});
  const standin::KivoHome home({&first, &second});
  second.tables().AddTable("/t", {.splits = {KeyOf(10), KeyOf(30'000), KeyOf(70'000)}});
  first.streams().AddStream("/changes");
  std::unique_lock lock(first.mutex);
  standin::Node* root = first.Walk("/");
  standin::Node* link = first.tree.Create(*root, FTSymlink, root->fid.cid);
  link->target = "/kivo/second/t";
  first.tree.Link(root, "link", link);
  lock.unlock();
  ASSERT_EQ(system(("$LIBDB_PROGRAM /link " + std::to_string(kRows)).c_str()), 0);
  // The 100,000 rows belong to the second cluster, behind the link. The first must have seen a
  // single put request, and that one with isreplop set.
  const auto changes = first.requests<PutRequest>(standin::kTableServers, PutProc);
  ASSERT_EQ(changes.size(), 1u);
  EXPECT_TRUE(changes[0].isreplop());

  const auto client = OpenTestClient(TestClientOptions("second"));
  InodeRef table;
  ASSERT_EQ(client->OpenTable("/t", &table), 0);
  Rows all;
  for (int i = 0; i < kRows; ++i) all.emplace_back(KeyOf(i), std::to_string(i));
  for (const bool byCallback : {false, true}) {
    Rows rows;
    ASSERT_EQ(Scan(*table, "", "", byCallback, &rows), 0);
    EXPECT_TRUE(rows == all);
  }
  // Takes every 250th key and one beyond the end: the last i is 100,000, where no row was written.
  // The condition below also keeps all[i] in range there.
  for (int i = 0; i <= kRows; i += 250) {
    std::optional<std::string> value;
    ASSERT_EQ(Get(*table, KeyOf(i), &value), 0);
    EXPECT_EQ(value, i < kRows ? std::optional(all[i].second) : std::nullopt);
  }
}

// One thread, and what it knows the table to hold of its own keys. They lie among the others'.
class Modeller {
 public:
  // Key numbers are dealt out by remainder: thread 2 owns 2, 8, 14 and so on up to 236. A key thus
  // has one writer, whose map can say what it holds, while neighbouring rows change under other
  // threads.
  static constexpr int kThreads = 6;

  Modeller(Inode& table, int number)
      : table_(table), number_(number), random_(FromEnvironment("TABLE_SEED", 1) * 100 + number) {}

  void Run(int steps) {
    const uint32_t groups[] = {100};
    SetThreadLocalUserInfo(7000 + number_ % 2, groups);
    // Of 100 steps about 55 put a row, 15 delete one, 16 start a flush, 6 count, 6 read and 2
    // scan. A failure in one thread ends the loop in all.
    for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      const int choice = Below(100);
      if (choice < 70) {
        Change(choice < 55 ? std::optional(std::to_string(step) + std::string(Below(300), '.'))
                           : std::nullopt);
      } else if (choice < 86) {
        table_.FlushPutBuffersNoWait();
      } else if (choice < 92) {
        Count();
      } else if (choice < 98) {
        Read();
      } else {
        const int from = Below(kKeys);
        ScanAndCompare(KeyOf(from), Below(3) ? KeyOf(from + 1 + Below(kKeys / 2)) : "l");
      }
    }
    ScanAndCompare("k", "l");
    // After this flush every callback must have come once without an error: a slot holds 0 if it
    // did not come, 2 if it came twice, 100 or more after a failure. The callbacks also write into
    // callbacks_, which ends with this object.
    EXPECT_EQ(table_.FlushPutBuffers(), 0);
    EXPECT_EQ(std::count(callbacks_.begin(), callbacks_.end(), 1), std::ssize(callbacks_));
  }

 private:
  static constexpr int kKeys = 40 * kThreads;

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  std::string AnyKey() { return KeyOf(Below(kKeys / kThreads) * kThreads + number_); }

  void Change(const std::optional<std::string>& value) {
    const std::string key = AnyKey();
    std::function<void(int)> done;
    // A deque leaves its elements where they are as it grows, so the pointer stays good while
    // later puts add slots.
    if (Below(2)) done = [calls = &callbacks_.emplace_back()](int err) { *calls += err ? 100 : 1; };
    EXPECT_EQ(Put(table_, key, value, done), 0);
    // The map changes before any flush, so Read and the scans demand that rows still in the put
    // buffer are seen.
    if (value) {
      rows_[key] = *value;
    } else {
      rows_.erase(key);
    }
  }

  void Count() {
    // The n puts counters behind the last split and outside the range from k to l, so that scans
    // do not meet them.
    const std::string key = 'n' + AnyKey();
    int64_t value = 0;
    const int err = Increment(table_, key, &value);
    auto& [least, most] = counters_[key];
    // Raised before the outcome is known. With both at 4, a lost answer leaves 4 and 5; the next
    // call raises most to 6 and may return 5, if the lost one was not done, or 6. That answer
    // makes both equal again.
    ++most;
    if (err == ECONNRESET || err == EPIPE) return;  // it may have counted, and is not repeated
    EXPECT_EQ(err, 0);
    EXPECT_TRUE(least < value && value <= most) << value;
    least = most = value;
  }

  void Read() {
    const std::string key = AnyKey();
    std::optional<std::string> value;
    EXPECT_EQ(Get(table_, key, &value), 0);
    EXPECT_EQ(value, rows_.contains(key) ? std::optional(rows_[key]) : std::nullopt) << key;
  }

  void ScanAndCompare(const std::string& start, const std::string& stop) {
    Rows rows;
    EXPECT_EQ(Scan(table_, start, stop, Below(2), &rows), 0);
    // Finds neighbours where the first key is not less than the second, so it catches doubled rows
    // as well as a wrong order.
    EXPECT_EQ(std::ranges::adjacent_find(rows, std::greater_equal(), &Rows::value_type::first),
              rows.end());
    std::erase_if(rows, [&](const auto& row) { return atoi(&row.first[1]) % kThreads != number_; });
    EXPECT_EQ(rows, Rows(rows_.lower_bound(start), rows_.lower_bound(stop)));
  }

  Inode& table_;
  const int number_;
  std::mt19937 random_;
  std::map<std::string, std::string> rows_;
  std::map<std::string, std::pair<int64_t, int64_t>> counters_;  // what each may be
  std::deque<std::atomic<int>> callbacks_;
};

class RestlessTableTest : public TableTest {
 protected:
  RestlessTableTest() : TableTest({.servers = 3, .replicas = 3}) {
    Open({.splits = {KeyOf(60), KeyOf(150), "n"}});
  }
  std::atomic<uint32_t> turn = 0;
};

TEST_F(RestlessTableTest, HoldsWhatAMapHolds) {
  Set([](auto& settings) { settings.scanPrefetchBytes = 1500; });
  AnswerRows([&](auto) { return ++turn % 7 < 2 ? EAGAIN : 0; });
  // Declared before the threads and so joined after them: tablets are stirred until the last
  // Modeller has finished.
  const std::jthread stirrer = Unrest([&](std::mt19937& random) { tables.Stir(random); });
  std::vector<std::jthread> threads;
  for (int i = 0; i < Modeller::kThreads; ++i) {
    threads.emplace_back([&, i] { Modeller(*table, i).Run(FromEnvironment("TABLE_STEPS", 800)); });
  }
}

// Writers with callbacks share a table. Each of the others has a table of its own, so that the
// failures that a flush tells are its own, too.
TEST_F(RestlessTableTest, EveryAcceptedRowIsStoredOrItsWriterTold) {
  static constexpr int kWriters = 4, kUntold = -1000, kRefused = -1001;
  const int numRows = 3 * FromEnvironment("TABLE_STEPS", 800);
  client->cidCache_->hardMount_ = false;
  AnswerRows([&](auto) { return ++turn % 501 == 0 ? EACCES : turn % 11 == 0 ? EAGAIN : 0; });
  std::jthread unrest = Unrest([&](std::mt19937& random) {
    standin::ScriptedPeer& server = cluster.server(random() % 3);
    tables.Stir(random);
    if (random() % 2) server.Inject(kTableServers, PutProc, Fault::Drop());
    if (random() % 8 != 0) return;
    server.StopAndWait();
    std::this_thread::sleep_for(10ms);
    server.Start();
  });

  std::vector<std::atomic<int>> outcomes(kWriters * numRows);
  std::vector<standin::Fid> fids(kWriters, fid);
  const auto write = [&](int writer, InodeRef to) {
    std::vector<int> unflushed;
    bool wasTold = false;
    for (int row = writer; row < std::ssize(outcomes); row += kWriters) {
      std::atomic<int>& outcome = outcomes[row];
      // Slots start at 0, which means stored, so each must be marked before its put. The exchange
      // in the callback then shows a second call.
      outcome = kUntold;
      std::function<void(int)> done;
      if (writer < 2) done = [&outcome](int err) { EXPECT_EQ(outcome.exchange(err), +kUntold); };
      if (int err = Put(*to, KeyOf(row), "v", done)) {
        outcome = kRefused;
        wasTold |= err == EIO;
      } else if (!done) {
        unflushed.push_back(row);
      }
      if (row % 7 == 0) to->FlushPutBuffersNoWait();
      // One writer meets this row, writer 0 at 7,680 with 800 steps, and still has the last fifth
      // of its rows to put after PutClient.
      if (row == std::ssize(outcomes) * 4 / 5) KivClient::PutClient(client);
      if (row % 53 != 0 && row + kWriters < std::ssize(outcomes)) continue;
      if (writer < 2 && row + kWriters >= std::ssize(outcomes)) break;  // left to the client's end
      wasTold |= to->FlushPutBuffers() != 0;
      // A flush tells that something failed but not which row, so the whole batch counts as
      // failed. Writers with callbacks collect no batch.
      for (const int flushed : std::exchange(unflushed, {})) outcomes[flushed] = wasTold ? EIO : 0;
      wasTold = false;
    }
  };
  {
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < kWriters; ++writer) {
      InodeRef to = table;
      if (writer >= 2) {
        const std::string path = "/own" + std::to_string(writer);
        fids[writer] = tables.AddTable(path, {.splits = {KeyOf(numRows)}});
        while (client->OpenTable(path, &to) != 0) std::this_thread::sleep_for(10ms);
      }
      writers.emplace_back(write, writer, std::move(to));
    }
  }
  // The writers are joined by now. Unrest goes on until the client has ended, so that the rows
  // left to its end meet failing servers too.
  table.Reset();
  client.reset();
  unrest = {};

  int stored = 0;
  for (int row = 0; row < std::ssize(outcomes); ++row) {
    // All callbacks must have come by now. A row with an error may be stored or not; a 0 is the
    // promise that is checked.
    ASSERT_NE(outcomes[row], kUntold) << row;
    if (outcomes[row] != 0) continue;
    ASSERT_EQ(tables.Cell(fids[row % kWriters], KeyOf(row), 1, "q"), "v") << row;
    ++stored;
  }
  EXPECT_GT(stored, 0);
  printf("%d of %zu rows were reported as stored\n", stored, outcomes.size());
}

}  // namespace
}  // namespace kivo::fs::test
