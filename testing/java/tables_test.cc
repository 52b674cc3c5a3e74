// Java and the C interface use the same tables, through the same library.
#include "testing/cluster/tables/tables.h"

#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "fs/proto/dbfilters.pb.h"
#include "testing/eventually.h"
#include "testing/java/java_test.h"
#include "testing/rows/binary_row.h"
#include "testing/rows/document.h"
#include "testing/table_calls.h"

namespace kivo::fs::standin {
namespace {

using rows::Named;

// A document of one number.
std::string Document(const char* name, int number, rows::Time stamp = {}) {
  // The field and the root both take kParentTime, so the one time given outright is the stamp of
  // the document.
  rows::Field field = Named(name, rows::Number(rows::kInt64, number));
  field.created = field.updated = rows::kParentTime;
  rows::Field root = rows::Map({field});
  root.created = root.updated = rows::kParentTime;
  return rows::EncodeDoc({.stamp = stamp, .root = root}).value();
}

// Builds the filter from the inside out, as each message travels serialized in a string of the
// next: operand, comparator, condition, filter. The number is wrapped in a document of its own
// under the field X, whatever the name; the field to compare is chosen by the path in the
// condition. The result is in hexadecimal digits, ready to be handed to Java.
std::string FieldEquals(const char* name, int number) {
  BinaryComparatorProto operand;
  operand.set_comparable(Document("X", number));
  ConditionFilterProto condition;
  condition.set_familyid(1);
  condition.set_fieldpath(name);
  condition.mutable_filtercomparator()->set_compareop(EQUAL);
  ComparatorProto* comparator = condition.mutable_filtercomparator()->mutable_comparator();
  comparator->set_name("45a94888");
  comparator->set_serializedcomparator(operand.SerializeAsString());
  FilterMsg filter;
  filter.set_id("8cbdcd12");
  filter.set_serializedstate(condition.SerializeAsString());
  return Hex(filter.SerializeAsString());
}

// Makes two tables for each test, /t with plain families and /j for JSON documents, and offers a
// client of the C interface and a source of disturbance to run beside Java.
class JavaTables : public JavaTest {
 protected:
  explicit JavaTables(JavaVm::Options options = {}) : JavaTest({}, options) {}

  static TableAttr Json() {
    TableAttr attr;
    attr.set_json(true);
    return attr;
  }
  // Uses EXPECT and not ASSERT, which works only in functions that return void. After a failure
  // the client may be null.
  static hb_client_t ClientOfC() {
    hb_connection_t connection;
    hb_client_t client = nullptr;
    EXPECT_EQ(hb_connection_create(nullptr, nullptr, &connection), 0);
    EXPECT_EQ(hb_client_create(connection, &client), 0);
    return client;
  }
  // Tablets split, merge and move, and rows whose keys end in "bad" are refused. Servers restart by
  // the count of rows written, not by the clock, so that no more calls fail on a slow machine.
  std::jthread Unrest(int seed) {
    constexpr int kRowsPerRestart = 600;
    // Shared, because the row hook stays in the settings of the tables after this function has
    // returned, while the thread reads the same count.
    const auto written = std::make_shared<std::atomic<int>>();
    tables.Configure([&](TableSettings& settings) {
      settings.rowStatus = [written](std::string_view key) {
        // Counts before it judges, so refused rows bring the next restart nearer too.
        ++*written;
        return key.ends_with("bad") ? EACCES : 0;
      };
    });
    // The caller must keep the returned thread for as long as the unrest shall last: its
    // destructor asks for the stop and joins.
    return std::jthread([=, this](const std::stop_token& stop) {
      int restarts = 0;
      for (std::mt19937 random(seed); !stop.stop_requested();) {
        tables.Stir(random);
        // Servers 0 and 1 take turns, and this thread starts the one again before it stops the
        // other, so they are never both down through it.
        ScriptedPeer& server = cluster.server(restarts % 2);
        // With 1250 rows written and one restart done, 1250 / 600 = 2 > 1 and a restart is due;
        // after it 2 > 2 is false until 1800 rows are written.
        const bool isDue = *written / kRowsPerRestart > restarts;
        if (isDue) server.StopAndWait();
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
        // The stop is looked at only at the head of the loop, so a server stopped above is started
        // again before the thread ends.
        if (isDue) server.Start();
        restarts += isDue;
      }
    });
  }

  // Declared before the two fids, whose initialisers add their tables through it.
  Tables& tables = cluster.tables();
  const Fid t = tables.AddTable("/t", {.families = {"f", "g", "h"}});
  const Fid j = tables.AddTable("/j", {.attr = Json()});
};

TEST_F(JavaTables, CReadsWhatTheDemoHasPut) {
  Java("TablesDemo.run", "standin", "/t");
  const hb_client_t client = ClientOfC();
  EXPECT_EQ(pelq::CountCells(client, "/t"), 100'000u);
  for (const int number : {0, 1000, 2000, 99'999}) {
    // Adding 1'000'000 gives all keys seven digits, so their order as text is that of the numbers:
    // 0 is row1000000 and 99'999 is row1099999.
    const std::string key = "row" + std::to_string(1'000'000 + number);
    pelq::Row row;
    ASSERT_EQ(pelq::Fetch(client, pelq::NewGet("/t", key), &row), 0);
    EXPECT_EQ(row.cells.at(0).value, "value " + std::to_string(number));
  }
}

// Each case lists the types of cell that Java sends in turn, then the call of C that must give the
// same block. A null call stands for a put.
TEST_F(JavaTables, BothFormsOfCellsAndCSendTheSameBytes) {
  std::mutex mutex;
  std::string last;
  // Keeps the block of the last row as the server got it. It runs for calls on the servers' side,
  // hence the lock.
  tables.hooks.putRow = [&](Visit&, const PutRequest&, const Mutation& row, PutResponse&) {
    std::lock_guard lock(mutex);
    last = Hex(row.blocks);
    return 0;
  };
  const auto sent = [&] {
    std::lock_guard lock(mutex);
    // Empties what it hands out, so that a mutation that sends nothing cannot pass with the bytes
    // of the one before.
    return std::exchange(last, {});
  };
  const struct {
    std::vector<int> types;
    std::string qualifier;
    decltype(&hb_delete_add_column) inC;
    const char* block;
  } cases[] = {
      {{0, 1, 2}, "q", nullptr, "8401007190ffffffffffffff7f0176"},
      {{20, 24, 25}, "q", hb_delete_add_column, "84010071810500000000000000"},
      {{20, 25, 28}, "q", hb_delete_add_column_exact, "84010071940500000000000000"},
      {{20, 24, 25}, "", hb_delete_add_column, "810500000000000000"},
  };
  const hb_client_t client = ClientOfC();
  for (const auto& [types, qualifier, inC, block] : cases) {
    for (const int type : types) {
      // Deletes carry the time 5, as in the C call below, and puts INT64_MAX. The last argument is
      // true only for the case of the exact column.
      Java("Tables.mutate", type, qualifier, inC ? 5 : INT64_MAX,
           inC == hb_delete_add_column_exact);
      EXPECT_EQ(sent(), block) << type;
    }
    const hb_mutation_t mutation = inC ? pelq::NewMutation(hb_delete_create, "/t", "r")
                                       : pelq::NewPut("/t", "r", pelq::CellOf("f", "q", "v"));
    // Without a qualifier C gets a null column of length 0, as in the last case, which deletes in
    // the family as a whole.
    const byte_t* column = qualifier.empty() ? nullptr : pelq::B(qualifier);
    EXPECT_EQ(inC ? inC(mutation, pelq::B("f"), 1, column, qualifier.size(), 5) : 0, 0);
    EXPECT_EQ(pelq::Mutate(client, mutation), 0);
    EXPECT_EQ(sent(), block);
  }
}

TEST_F(JavaTables, ThreadsOfTwoUsersAgreeWithAModelWhileTabletsMove) {
  if (getuid() != 0) GTEST_SKIP() << "Only root can allow a process to act for others";
  setenv("KIVO_IMPERSONATION_ENABLED", "", 1);
  std::filesystem::create_directories(home.path() + "/conf/proxy/root");
  chmod((home.path() + "/conf/proxy").c_str(), 0755);
  // Three split keys make four tablets to begin with.
  const Fid model = tables.AddTable(
      "/model",
      {.families = {"a", "b", "n"}, .splits = {"k1030", "k1070", "k1110"}, .maxVersions = 12});
  // One family keeps a single version, while the others stay at 12, so the model has to deal with
  // both limits.
  tables.ChangeSchema(
      model, [](Schema& schema) { schema.families[3].mutable_schfamily()->set_maxversions(1); });
  // The tables /lossy0 to /lossy3, one for each digit.
  for (const char thread : {'0', '1', '2', '3'}) tables.AddTable(std::string("/lossy") + thread);
  // Two lists of three entries, each entry followed by a comma, the last one too. The condition at
  // a place holds for the document at the same place.
  std::string documents, conditions;
  for (int number = 0; number < 3; ++number) {
    documents += Hex(Document("a", number)) + ',';
    conditions += FieldEquals("a", number) + ',';
  }
  const int seed = ::testing::UnitTest::GetInstance()->random_seed();
  // Shown with each failure, so that a run can be repeated with the seed that both Java and the
  // unrest got.
  SCOPED_TRACE("--gtest_random_seed=" + std::to_string(seed));
  // Declared after the tables are set up; it goes on until the end of the test, where its
  // destructor joins it.
  const std::jthread unrest = Unrest(seed);
  Java("TableModel.run", seed, 100, documents, conditions);
  const auto users = tables.Users(model);
  for (const int procedure : {PutProc, GetProc, MultiTabletGetProc, ScanProc, IncrementProc,
                              AppendProc, CheckAndPutProc, UpdateAndGetProc}) {
    for (const uint32_t uid : {0, 1, 2}) {
      // Each of these procedures must have come from users 1 and 2, and none from 0, the user of
      // the process itself.
      EXPECT_EQ(users.contains({procedure, uid}), uid != 0) << procedure << " by " << uid;
    }
  }
}

TEST_F(JavaTables, CountsAndTellsFamiliesApart) {
  Java("Tables.counts");
  const rows::Token one{rows::Token::kValue, {7}, "1"};
  // The size that a row with one cell in each of two families has by the test's own encoder, for
  // Java to compare with.
  Java("Tables.families", rows::EncodeRow({.columns = {{"a", {one}}, {"b", {one}}}}).size());
}

TEST_F(JavaTables, ChangesDocumentsFromHeapAndDirectBuffersWhileTabletsMove) {
  // The steps build on each other. After the put and the update the field a is 2, so the mutation
  // on a = 1 is refused and leaves 2, while the one on a = 2 makes it 4. The last delete removes
  // the row, so that the second round, with direct buffers, starts from nothing again.
  const struct {
    const char* how;
    int number;  // for the field a
    std::string condition;
    const char* outcome;
    int then;  // -1: there is no row
  } steps[] = {
      {"put", 1, "", "0 0 0 true", 1},
      {"update", 2, "", "0 1 0 true", 2},
      {"mutate", 3, FieldEquals("a", 1), "0 0 1 false", 2},
      {"mutate", 4, FieldEquals("a", 2), "0 1 0 true", 4},
      {"replace", 5, FieldEquals("a", 4), "0 1 0 true", 5},
      {"delete", 6, FieldEquals("a", 4), "0 0 1 false", 5},
      {"delete", 7, FieldEquals("a", 5), "0 1 0 true", -1},
  };
  for (const bool direct : {false, true}) {
    for (const auto& [how, number, condition, outcome, then] : steps) {
      EXPECT_EQ(Java("Tables.change", how, "doc", Hex(Document("a", number)), condition, direct),
                outcome);
      // Moved after each step, so the next one finds the tablet elsewhere than it was.
      tables.MoveTablet(j, "doc");
      StoredRows stored = tables.Rows(j);
      rows::Doc doc;
      // Whether the row is there is asked first, so that the lookup by key happens only for a row
      // that exists.
      const bool isThere = stored.contains("doc") && DecodeDoc(stored["doc"][1].block, &doc);
      EXPECT_EQ(isThere ? doc.root.Find("a")->number : -1, then) << how << number;
    }
  }
}

TEST_F(JavaTables, AsksForEachPathOnceAndForNoTimeThatIsNone) {
  std::string request;
  // Lets the get pass and only keeps a copy of the request, to be parsed after Java is done.
  cluster.Inject(kTableServers, GetProc, {0, [&](Call& call) { request = call.request.message; }});
  Java("Tables.getsPaths");
  GetRequest get;
  ASSERT_TRUE(get.ParseFromString(request));
  const RowConstraint& wanted = get.keys(0).constraint();
  const auto& paths = wanted.qualifiers(0).qualifiers();
  // Exactly one a and one b, in this order: a path asked for twice would make the list longer.
  EXPECT_EQ(std::vector(paths.begin(), paths.end()), (std::vector<std::string>{"a", "b"}));
  EXPECT_FALSE(wanted.has_mintimestamp() || wanted.has_maxtimestamp());
}

TEST_F(JavaTables, SomeCallTellsOfEachLostPut) {
  tables.Configure([](TableSettings& settings) {
    settings.rowStatus = [](std::string_view key) { return key == "bad" ? EACCES : 0; };
  });
  Java("Tables.losesNoPutUnheard");
}

TEST_F(JavaTables, AFilteredScanGoesOnAfterAFailedFetch) {
  PrefixFilterProto prefix;
  prefix.set_prefix("b");
  FilterMsg filter;
  filter.set_id("e560ec58");
  filter.set_serializedstate(prefix.SerializeAsString());
  // Without kAlways the fault strikes once, so the fetch after the failed one can succeed.
  cluster.Inject(kTableServers, ScanProc, Fault::Status(EACCES));
  Java("Tables.scansOnAfterAFailure", Hex(filter.SerializeAsString()));
}

struct SmallHeap : JavaTables {
  SmallHeap() : JavaTables({.checked = false}) {}
};

TEST_F(SmallHeap, DoneWaitsForRoom) { Java("Tables.flushesIntoAFullHeap"); }

TEST_F(JavaTables, JavaMayReuseItsObjectsAndDoAnythingInDone) { Java("Tables.reusesItsObjects"); }

TEST_F(JavaTables, ScannersAndLoadersOutliveTheirTable) {
  // Java gets this table by its fid and not by its path.
  const Fid fid = tables.AddTable("/brief");
  Java("Tables.closesTheTableFirst", Text(fid));
  // Read from the stored rows and not through Java, whose table is closed by then.
  EXPECT_EQ(tables.Cell(fid, "a", 1, "q"), "1");
  EXPECT_EQ(tables.Cell(fid, "b", 1, "q"), "2");
}

TEST_F(JavaTables, BadCallsAreRefusedAndHarmNoOther) {
  tables.AddTable("/closed");
  Java("Tables.refusesWhatIsNoTable");
  Java("Tables.refusesBadRequests");
}

TEST_F(JavaTables, LoadsInBulkInBothForms) {
  // Switches bulk loading for /j alone; /t is loaded without that attribute.
  const auto setBulkLoad = [&](bool on) {
    tables.ChangeSchema(j, [=](Schema& schema) { schema.attr.set_bulkload(on); });
  };
  // Both tables are split before the load, so each has two tablets to be filled.
  tables.Split(t, "k10400");
  tables.Split(j, "k10700");
  setBulkLoad(true);
  const std::string document = Hex(Document("a", 1, {1'700'000'000'000, 0}));
  Java("Tables.loads", 1000, document);
  // Switched off before Java reads the documents back.
  setBulkLoad(false);
  EXPECT_EQ(Java("Tables.documents", document), "1000");
}

TEST_F(JavaTables, IndexesAreSyncedWhenTheLastTabletIs) {
  // What the test and the injected answer share. It is held by shared_ptr, since the answer stays
  // with the cluster of the fixture after the body of the test has ended.
  struct Lag {
    std::mutex mutex;
    bool hasEnded = false;  // till then the last tablet is behind
    std::map<std::string, int> asked;
  };
  const auto lag = std::make_shared<Lag>();
  const auto answer = [lag](Call& call) {
    TabletBucketReplTimeRequest request;
    TabletBucketReplTimeResponse reply;
    // What cannot be parsed, or has failed already, goes back unchanged and is not counted.
    if (!request.ParseFromString(call.request.message)) return;
    if (!reply.ParseFromString(call.reply.message) || reply.status() != 0) return;
    std::lock_guard lock(lag->mutex);
    ++lag->asked[request.startkey()];
    // Only the last tablet has an empty end key. After the split at g, the tablet up to g is told
    // as caught up and the one from g on as behind, until hasEnded is set.
    reply.set_replicacaughtup(lag->hasEnded || !request.endkey().empty());
    call.reply.message = reply.SerializeAsString();
  };
  cluster.Inject(kTableServers, TabletBucketReplTimeRequestProc, {0, answer}, Procedures::kAlways);
  // Waits until the tablet that starts here has been asked about twice, so that its lag has been
  // told at least once, and only then looks at what Java makes of it.
  const auto isBehindAt = [&](const char* start) {
    return Eventually([&] {
             std::lock_guard lock(lag->mutex);
             return lag->asked[start] >= 2;
           }) &&
           Java("Tables.synced") == "false";
  };
  tables.Split(t, "g");
  ASSERT_EQ(Java("Tables.track"), "0");
  EXPECT_TRUE(isBehindAt("g"));
  // Now the tablet from g to p has an end key and counts as caught up, so only the new last one,
  // from p on, holds the indexes back.
  tables.Split(t, "p");
  EXPECT_TRUE(isBehindAt("p"));
  {
    // The lock must be gone before the wait below: the answer needs it too, and no tablet could be
    // told as caught up.
    std::lock_guard lock(lag->mutex);
    lag->hasEnded = true;
  }
  EXPECT_TRUE(Eventually([&] { return Java("Tables.synced") == "true"; }));
  EXPECT_EQ(Java("Tables.untrack"), "0");
  // 22 is EINVAL: what is no longer tracked has no state to tell.
  EXPECT_EQ(Java("Tables.synced"), "error 22");
}

TEST_F(JavaTables, IndexesAreLetGoWhileNobodyTellsWhereATabletIs) {
  ASSERT_EQ(Java("Tables.track"), "0");
  const uint64_t before = cluster.calls(kTableServers, TabletLookupProc);
  cluster.Inject(kTableServers, TabletLookupProc, Fault::Ignore());
  tables.Split(t, "g");
  // Goes on only when a lookup has reached the servers after the split, so that the untracking
  // meets one that gets no answer.
  EXPECT_TRUE(Eventually([&] { return cluster.calls(kTableServers, TabletLookupProc) > before; }));
  const auto start = RealClock::now();
  EXPECT_EQ(Java("Tables.untrack"), "0");
  // Letting go must not wait for the lost answer without end.
  EXPECT_LT(RealClock::now() - start, std::chrono::seconds(20));
}

}  // namespace
}  // namespace kivo::fs::standin
