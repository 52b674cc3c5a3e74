/*
 * Runs whole loads against test servers and compares what a scan finds with what was appended.
 * Begin creates a table and a fresh loader and clears the records, so it comes before Append and
 * Load; Append notes each value in expected on its way to the loader, and ExpectLoaded reads the
 * table back. The tests vary the kind of load and its budget, make servers refuse, lose or change
 * things, and look at the requests the servers received. Refuse installs a function that decides
 * the outcome of imports, and it stays in force until it is replaced.
 */
#include "fs/client/fileclient/cc/bulkload/bulkloader.h"

#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/rows/document.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

namespace rows = standin::rows;

enum Kind { kFull, kIncremental, kJson };

// The rows of a load have a small value in family 1, and some a large one in 2, which is
// compressed, or in 3.
class BulkLoad : public TableTest {
 protected:
  explicit BulkLoad(const std::string& serverKey = "")
      : TableTest({.servers = 2, .serverKey = serverKey}) {}

  void Begin(Kind made, const std::string& path = "/t") {
    kind = made;
    // Two splits make three tablets, so a load of 400 rows has to cross from one tablet to the
    // next twice.
    standin::Tables::Options options{.families = {"f", "g", "h"},
                                     .splits = {KeyOf(100), KeyOf(250)},
                                     .wireSecure = client->securityEnabled_};
    if (kind == kJson) options.families = {"default=", "g=g", "h=h"};
    options.attr.set_json(kind == kJson);
    options.attr.set_bulkload(kind != kIncremental);
    fid = tables.AddTable(path, options);
    tables.ChangeSchema(fid, [](standin::Schema& schema) {
      schema.families[2].mutable_schfamily()->set_compression(FCT_LZ4);
      schema.families[3].mutable_schfamily()->set_compression(FCT_OFF);
    });
    // The old loader refers to the table that OpenTable is about to replace, and a loader must go
    // before its table does.
    loader.reset();
    ASSERT_EQ(client->OpenTable(path, &table), 0);
    ASSERT_EQ(loader.emplace().Init(*client, *table, "uuid"), 0);
    EXPECT_EQ(loader->isIncrBulkLoad(), kind == kIncremental);
    expected.clear();
    tables.importedRows = 0;
  }

  // A JSON table stores documents, so there the value becomes the field q of a small one and the
  // time is not used.
  std::string Block(const std::string& value, int64_t time) const {
    if (kind != kJson) return BlockOf(value, time);
    return rows::EncodeDoc(
               {.stamp = {1000}, .root = rows::Map({rows::Named("q", rows::Text(value))})})
        .value();
  }

  int Append(const std::string& key, std::vector<std::pair<int, std::string>> values,
             int64_t time = 5) {
    BulkLoadRow row;
    row.key = key;
    for (auto& [id, value] : values) {
      // The plain value is recorded first and then replaced by its encoded block. An empty value
      // is not expected back, but its family is still passed to the loader.
      if (!value.empty()) expected[key][id] = value, value = Block(value, time);
      row.famInfos[row.nFam] = {.id = id, .data = value};
      // INT64_MAX stands for a family without any time range.
      if (time != INT64_MAX) row.famInfos[row.nFam].timeRange.Add(time);
      ++row.nFam;
    }
    return loader->AppendRow(row);
  }

  int Load(int count = 400, size_t large = 3000) {
    for (int i = 0; i < count; ++i) {
      // Every third row has an empty large value. Row 4, for example, gets 3004 times the letter e
      // in family 2, and row 5 gets 3005 times f in family 3.
      const std::string big(i % 3 ? large + i : 0, 'a' + i % 26);
      if (Append(KeyOf(i), {{1, std::to_string(i)}, {2 + i % 2, big}},
                 i % 50 ? 1000 + i : INT64_MAX))
        break;
    }
    return loader->FinishBulkLoad();
  }

  // As a scan through the client sees them.
  void ExpectLoaded() {
    // A row that was imported twice would look the same in a scan, so the count on the servers is
    // compared as well.
    EXPECT_EQ(tables.importedRows, expected.size());
    tables.ChangeSchema(fid, [](standin::Schema& schema) { schema.attr.set_bulkload(false); });
    Scanner scanner;
    ASSERT_EQ(scanner.Init(*table, "", "", {}, {}), 0);
    decltype(expected) found;
    ScannedRow row;
    for (int count; scanner.Next(1, &row, &count) == 0 && count == 1;) {
      // The data holds the key and then the blocks of the families, one straight after the other,
      // in the order of fIds.
      const char* at = row.data + row.keyLength;
      for (int i = 0; i < row.families; ++i) {
        const StringRef block(at, row.fLengths[i]);
        at += block.size();
        rows::Doc doc;
        found[std::string(row.key())][row.fIds[i]] = kind == kJson && rows::DecodeDoc(block, &doc)
                                                         ? doc.root.Find("q")->bytes
                                                         : ValueOf(block);
      }
    }
    // Compared as a plain condition, so that a failure prints two counts and not all the values.
    EXPECT_TRUE(found == expected) << found.size() << " rows for " << expected.size();
  }

  void Refuse(decltype(TableSettings::importStatus) status) {
    tables.Configure([&](TableSettings& settings) { settings.importStatus = status; });
  }

  Kind kind = kFull;
  std::optional<BulkLoader> loader;
  std::map<std::string, std::map<int, std::string>> expected;
};

TEST_F(BulkLoad, AllKindsOfLoadStoreExactlyTheirRows) {
  tables.Configure(
      [](TableSettings& settings) { settings.partitionKeys = {KeyOf(30), KeyOf(300)}; });
  // 0 selects the default budget, 1 MiB is less than one full spill and leaves a single worker
  // with a queue of one, and 8192 MiB needs more than 32 bits and reaches the limit of workers.
  for (const auto& [made, budget] :
       {std::pair{kFull, 0}, {kIncremental, 1}, {kJson, 8192}, {kFull, 1}}) {
    Set([&](KivClientInitParams& settings) { settings.blQueueSizeMB = budget; });
    Begin(made, "/t" + std::to_string(made) + std::to_string(budget));
    ASSERT_EQ(Append("", {{1, ""}}), 0);  // nothing to store
    // With 25,000 bytes each, the 100 large values among rows 100 to 249 come to 2.5 million
    // bytes, more than the 2 MiB at which a spill is closed.
    EXPECT_EQ(Load(400, made == kFull ? 25'000 : 3000), 0);
    ExpectLoaded();
  }
  // Splits at 100 and 250 and partition keys at 30 and 300 cut the rows into five ranges. Each
  // gives one bucket, and an incremental request carries one.
  EXPECT_EQ(Calls(ImportBucketProc), 5u);
  int firsts = 0;
  for (const auto& request : Requests<ImportSegmentRequest>(ImportSegmentProc)) {
    for (const ImportSegment& segment : request.segments()) {
      // The empty row that came first made no spill, so the first segment still starts at row 0.
      EXPECT_EQ(segment.isfirstsegment(), segment.startkey() == KeyOf(0));
      EXPECT_EQ(segment.smentry().uuid(), "uuid");
      firsts += segment.isfirstsegment();
    }
  }
  // One for each of the two full loads and the JSON load, which also sends segments.
  EXPECT_EQ(firsts, 3);
}

TEST_F(BulkLoad, EachRowArrivesOnceWhileTabletsRefuseSplitAndMove) {
  for (unsigned seed = 0; seed < 6; ++seed) {
    SCOPED_TRACE(seed);
    Begin(seed % 2 ? kFull : kIncremental, "/t" + std::to_string(seed));
    std::mt19937 random(seed);  // imports take turns
    // After 30 imports the function lets everything pass, so that the load can end.
    int troubles = 30;
    Refuse([&](const std::string& first, const std::string& last, std::string* splitKey) {
      // The number follows the first character of a key; for rows 100 and 200 the middle is row
      // 150.
      const std::string middle =
          KeyOf((std::stoi(first.substr(1)) + std::stoi(last.substr(1))) / 2);
      switch (--troubles < 0 ? -1 : static_cast<int>(random() % 8)) {
        case 0:
          return EBUSY;
        case 1:
          return ERANGE;
        case 2:
          return EBADFD;
        case 3:
          return *splitKey = middle, EBADFD;
        // From here on the table really changes, and the import is then let through with status 0.
        case 4:
          return tables.Split(fid, middle), 0;
        case 5:
          return tables.MoveTablet(fid, first), 0;
        default:
          return 0;
      }
    });
    // A reply that is lost may hide what it told of files that were taken.
    const int procedure = kind == kFull ? ImportSegmentProc : ImportBucketProc;
    // Loses one reply, a later one for each seed.
    cluster.Inject(kTableServers, procedure, Fault::Drop(), 1, 1 + seed);
    EXPECT_EQ(Load(400, 300), 0);
    // The function refers to variables of this round of the loop, so it has to be removed before
    // they are gone.
    Refuse(nullptr);
    ExpectLoaded();
  }
}

TEST_F(BulkLoad, WhatCannotBeDoneEndsTheLoadAndLeavesNothingBehind) {
  const auto fail = [&](int procedure, int status, int skip = 0) {
    // Skip lets that many calls succeed first. The 300 small rows fill one spill in each of three
    // tablets, so with 3 these get their files and the next file that is needed fails.
    cluster.Inject(standin::kFileServers, procedure, Fault::Status(status), cluster.kAlways, skip);
  };
  const auto always = [&](int status) { Refuse([=](auto&, auto&, auto*) { return status; }); };
  const std::pair<int, std::function<void()>> cases[] = {
      {ENOSPC, [&] { fail(CreateDanglingWithTimeoutProc, ENOSPC); }},
      {EDQUOT, [&] { fail(FileWriteMCProc, EDQUOT), fail(FileWriteProc, EDQUOT); }},
      {ENOSPC, [&] { always(EBADFD), fail(CreateDanglingWithTimeoutProc, ENOSPC, 3); }},
      {EPROTO,
       [&] {
         Alter<ImportSegmentResponse>(ImportSegmentProc,
                                      [](auto& reply, auto&) { reply.clear_segments(); });
       }},
      {EBUSY, [&] { always(EBUSY); }},
      {ERANGE, [&] { always(ERANGE); }},
      {ESTALE, [&] { always(ESTALE); }},
      {EOPNOTSUPP,
       [&] { tables.ChangeSchema(fid, [](auto& schema) { schema.attr.set_bulkload(false); }); }},
  };
  for (int number = 0; const auto& [code, spoil] : cases) {
    SCOPED_TRACE(number);
    Begin(kFull, "/t" + std::to_string(number++));
    // Done after Begin, so that Init succeeds and it is the load that meets the trouble.
    spoil();
    EXPECT_EQ(Load(300, 10), code);
    cluster.Heal();
    Refuse(nullptr);
    // No file that was written may still be found in itab_ after the failed load.
    for (const auto& write :
         cluster.requests<WriteFileRequest>(standin::kFileServers, FileWriteMCProc)) {
      EXPECT_FALSE(client->itab_->Lookup(write.fid()));
    }
  }
  // Looks through the names of the process's threads for the one that Init gives its workers. An
  // ended thread can stay listed for a moment after it was joined, hence the repeated tries.
  EXPECT_TRUE(Eventually([] {
    return std::ranges::none_of(std::filesystem::directory_iterator("/proc/self/task"),
                                [](auto& task) {
                                  std::string name;
                                  std::ifstream(task.path() / "comm") >> name;
                                  return name == "BulkLoader";
                                });
  }));
}

TEST_F(BulkLoad, ABadRowEndsTheLoad) {
  // Each row follows a good one with key mm. An equal key and the prefix m, which sorts before mm,
  // break the order; n ascends, so there it is the families that are refused.
  const std::pair<std::string, std::vector<std::pair<int, std::string>>> cases[] = {
      {"mm", {{1, "same key"}}},
      {"m", {{1, "a prefix"}}},
      {"n", {{9, "unknown"}}},
      {"n", {{1, "one"}, {1, "twice"}}}};
  for (int number = 0; const auto& [key, values] : cases) {
    Begin(kFull, "/t" + std::to_string(number++));
    EXPECT_EQ(loader->Init(*client, *table), EINVAL);
    ASSERT_EQ(Append("mm", {{1, "good"}}), 0);
    EXPECT_EQ(Append(key, values), EINVAL);
    EXPECT_EQ(Append("z", {{1, "dropped"}}), 0);
    EXPECT_EQ(loader->FinishBulkLoad(), EINVAL);
    // Not even the good row arrives: it was still in the open spill, which is dropped at the end
    // because the error is already set.
    EXPECT_TRUE(tables.Rows(fid).empty());
  }
}

TEST_F(BulkLoad, NoRowIsLostWhenAnotherThreadAppendsOrEndsTheLoad) {
  for (const bool appends : {true, false}) {
    Begin(kFull, appends ? "/appends" : "/ends");
    const uint64_t lookups = Calls(TabletLookupProc);
    // The slow lookup keeps the other thread inside AppendRow, holding callersLock_, while this
    // one makes its call.
    cluster.Inject(kTableServers, TabletLookupProc, Fault::Delay(std::chrono::milliseconds(200)));
    std::thread other([&] { EXPECT_EQ(Append("a", {{1, "first"}}), 0); });
    // Once the lookup is out, the other thread has noted its value in expected and has its turn,
    // so key a surely precedes b.
    EXPECT_TRUE(Eventually([&] { return Calls(TabletLookupProc) > lookups; }));
    if (appends) {
      EXPECT_EQ(Append("b", {{1, "second"}}), 0);
    }
    // Has to wait for the other thread's row and then load it, although that call has not returned
    // yet.
    EXPECT_EQ(loader->FinishBulkLoad(), 0);
    other.join();
    ExpectLoaded();
    EXPECT_EQ(Append("c", {{1, "late"}}), EINVAL);
  }
}

TEST_F(BulkLoad, AllIsDoneForTheUserWhoBeganIt) {
  client->ImpersonationEnabled_ = true;
  {
    const ScopedIdentity user(1);
    Begin(kFull);
  }
  // Runs outside the scope of user 1, so neither the rows nor the end of the load come from the
  // user who began it.
  EXPECT_EQ(Load(300, 10), 0);
  for (const auto& [procedure, uid] : tables.Users(fid)) EXPECT_EQ(uid, 1u) << procedure;
  for (const auto& write :
       cluster.requests<WriteFileRequest>(standin::kFileServers, FileWriteMCProc)) {
    EXPECT_EQ(write.creds().uid(), 1u);
  }
}

class SecureBulkLoad : public BulkLoad {
 protected:
  SecureBulkLoad() : BulkLoad(standin::RandomBytes(standin::kKeySize)) {}
};

TEST_F(SecureBulkLoad, RowsOfASecureTableAreSealed) {
  configuredLocalIO = false;
  Begin(kFull);
  EXPECT_EQ(Load(), 0);
  const auto writes = cluster.requests<WriteFileRequest>(standin::kFileServers, FileWriteMCProc);
  // Without any writes the loop below would pass and prove nothing.
  EXPECT_FALSE(writes.empty());
  for (const auto& write : writes) EXPECT_TRUE(write.has_datakey());
  ExpectLoaded();
}

}  // namespace
}  // namespace kivo::fs::test
