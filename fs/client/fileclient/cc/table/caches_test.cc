/*
 * Checks what a client remembers of a table: the opened inode, its schema, tablets found by key,
 * the full tablet list and the index answers. Each test opens a table in a simulated cluster,
 * warms one cache, then changes the table, the clock or a server's reply. Results are judged by
 * the values returned and, through `Calls`, by how many requests were made, so a change in request
 * count can fail a test though the answers stay right. Time moves only where a test advances
 * `clock`.
 */
#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/table/error_text.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::test {
namespace {

using namespace std::chrono_literals;
using TableCachesTest = TableTest;

// Builds an entry by hand so that ranges can overlap at will. An empty start or end leaves that
// side open, and the number comes back as `fid.cinum`, which tells entries apart.
TabletRef Tablet(std::string start, std::string end, uint32_t number) {
  auto tablet = std::make_shared<TabletEntry>();
  tablet->startKey = std::move(start);
  tablet->endKey = std::move(end);
  tablet->fid = {2049, number, 1};
  return tablet;
}

// Writes an empty key as nothing and ends every range with a space: "p- " is the tablet from "p"
// to the end of the table.
std::string RangesOf(const TabletLookupResponse& tablets) {
  std::string text;
  for (const TabletDesc& desc : tablets.desc()) text += desc.startkey() + '-' + desc.endkey() + ' ';
  return text;
}

TEST_F(TableCachesTest, OpensOnlyTablesAndFindsOneThatTookAnothersName) {
  InodeRef file;
  ASSERT_EQ(client->Create(client->GetRootFid(), "file", {}, &file), 0);
  EXPECT_EQ(client->OpenTable("/file", &table), EINVAL);
  EXPECT_EQ(client->OpenTableWithFid(client->GetRootFid(), &table), EINVAL);
  EXPECT_EQ(client->OpenTable("/none", &table), ENOENT);
  // A bare fid brings no attributes, so opening it has to ask for them; the error of that request
  // must come back unchanged.
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(EACCES));
  EXPECT_EQ(client->OpenTableWithFid({2049, 999, 1}, &table), EACCES);

  Open();
  const Fid old = table->primaryFid_;
  EXPECT_EQ(table->name(), "/t");
  // The name now leads to a new fid while `table` still holds the old one, hence ESTALE on the
  // write. Opening by path must arrive at the new fid even if the old one is remembered.
  tables.AddTable("/t");
  EXPECT_EQ(Put(*table, "a", "1"), ESTALE);
  ASSERT_EQ(client->OpenTable("/t", &table), 0);
  EXPECT_NE(table->primaryFid_, old);

  Fid parent;
  KivClntFileAttr attr;
  // Without a slash there is no parent to look up. "/t" is cut after its slash, which leaves the
  // root.
  EXPECT_EQ(client->GetParentFid("t", &parent, &attr), EINVAL);
  ASSERT_EQ(client->GetParentFid("/t", &parent, &attr), 0);
  EXPECT_TRUE(parent == client->GetRootFid() && attr.valid);
}

TEST_F(TableCachesTest, ASchemaLastsTenSecondsAndNeverGoesBack) {
  TableAttr attr;
  attr.set_json(true);
  attr.set_clientcompression(true);
  Open({.families = {"default=", "inner=a.b"}, .attr = attr});
  const SchemaRef first = table->schema();
  EXPECT_EQ(first->jsonPathToId.at("a.b"), 2u);
  EXPECT_EQ(first->sortedCFIds, (std::vector<uint32_t>{1, 2}));
  EXPECT_EQ(first->clientCompressionTypes.size(), 2u);
  // The limit is inclusive: at exactly 10,000 ms the schema still serves, one millisecond later it
  // is due for renewal.
  clock.Advance(10'000ms);
  EXPECT_FALSE(table->needsSchemaRefresh());
  clock.Advance(1ms);
  EXPECT_TRUE(table->needsSchemaRefresh());

  int id;
  // An unknown family name is worth one more scan, the second after that of the opening. Nothing
  // has changed on the server, so the same schema object stays in place.
  EXPECT_EQ(table->GetFamilyId("late", &id), ENOENT);
  EXPECT_EQ(Calls(ColumnFamilyScanProc), 2u);
  EXPECT_EQ(table->schema(), first);
  tables.ChangeSchema(fid, [](standin::Schema& schema) {
    ColumnFamilyAttr late;
    late.mutable_schfamily()->set_name("late");
    late.set_jsonfamilypath("c");
    ASSERT_EQ(AddFamily(&schema, late), 0);
  });
  tables.Configure([](TableSettings& settings) { settings.oldFamilyList = true; });
  EXPECT_EQ(table->GetFamilyName(3), "late");
  // A renewed schema is a new object. Holders of the earlier one go on seeing its two families.
  EXPECT_EQ(first->families.size(), 2u);
  // Bytes are given only to a caller whose version is behind; an empty string tells him that he is
  // up to date.
  EXPECT_NE(table->GetSerializedSchemaBytesIfNewer(first->version), "");
  EXPECT_EQ(table->GetSerializedSchemaBytesIfNewer(table->schemaVersion()), "");

  Alter<ColumnFamilyScanResponse>(ColumnFamilyScanProc, [&](auto& reply, auto&) {
    // Plays a reply that arrives late: it carries the first version and no `sflist`. The update
    // reports success, yet the three newer families must survive it.
    reply.set_version(first->version);
    reply.clear_sflist();
  });
  ASSERT_EQ(table->UpdateSchema(), 0);
  EXPECT_EQ(table->getNumCF(), 3u);

  AccessResponse refused;
  refused.set_action(AccessResponse::WRITE);
  refused.set_family(2);
  refused.set_qualifier("q");
  // The reply names family 2 only by id; the text "inner" comes from the table's schema.
  EXPECT_EQ(ErrorString(*table, "anna", EACCES, &refused),
            "Permission denied(13), action=WRITE, user=anna, family=inner:q");
  EXPECT_EQ(ErrorString(*table, "anna", -ESTALE, nullptr), "Stale File handle -116");
}

TEST_F(TableCachesTest, ANewTabletReplacesThoseThatItMeets) {
  Open();
  // Zero stands for a miss, which works because no tablet here is numbered 0.
  const auto numberAt = [&](StringRef key) {
    const TabletRef tablet = table->CachedTabletEntry(key);
    return tablet ? tablet->fid.cinum : 0;
  };
  for (const auto& tablet :
       {Tablet("", "a", 1), Tablet("a", "d", 2), Tablet("d", "g", 3), Tablet("g", "", 4)}) {
    table->AddTabletEntry(tablet);
  }
  // End keys are exclusive, so "d" belongs to tablet 3, while "c\xff" sorts before "d" and stays
  // in tablet 2.
  EXPECT_EQ(std::tuple(numberAt(""), numberAt("c\xff"), numberAt("d"), numberAt("\xff")),
            std::tuple(1u, 2u, 3u, 4u));
  // The range c-k meets a-d, d-g and the one from "g" on. Those three are dropped whole, not
  // trimmed, so "a" and "k" miss although c-k covers neither. Tablet 1 ends at "a" and is
  // untouched.
  table->AddTabletEntry(Tablet("c", "k", 5));
  EXPECT_EQ(std::tuple(numberAt(""), numberAt("a"), numberAt("e"), numberAt("k")),
            std::tuple(1u, 0u, 5u, 0u));
  // Invalidation goes by fid as well as range: number 6 over the same keys must not remove number
  // 5, which may be a newer tablet.
  table->InvalidateTabletEntry(*Tablet("c", "k", 6));
  EXPECT_EQ(numberAt("e"), 5u);
  table->InvalidateTabletEntry(*Tablet("c", "k", 5));
  EXPECT_EQ(numberAt("e"), 0u);

  // Of more than the limit, one that is in use stays.
  Set([](auto& settings) { settings.tabletLruLimitKB = 65; });
  for (int i = 0; i < 1200; ++i) {
    table->AddTabletEntry(Tablet(KeyOf(i), KeyOf(i + 1), 10 + i));
    // Reading tablet 1 in every round keeps it recently used. Of the others the older go first:
    // 600 is evicted, while 800 is still there with number 10 + 800 = 810.
    ASSERT_EQ(numberAt(""), 1u);
  }
  EXPECT_EQ(numberAt(KeyOf(600)), 0u);
  EXPECT_EQ(numberAt(KeyOf(800)), 810u);
}

TEST_F(TableCachesTest, LooksUpWhatItLacksAndBelievesNoTabletWithoutTheKey) {
  Open({.splits = {"g"}});
  tables.Configure([](TableSettings& settings) { settings.partitionKeys = {"c"}; });
  TabletRef tablet;
  // Both keys lie before the split at "g", so the second is served from the cache and one lookup
  // is enough.
  ASSERT_EQ(table->GetTabletEntry("a", &tablet), 0);
  ASSERT_EQ(table->GetTabletEntry("b", &tablet), 0);
  EXPECT_EQ(Calls(TabletLookupProc), 1u);
  // The tablet may be gone before it is asked for its partitions.
  cluster.Inject(kTableServers, GetPartitionSplitsProc, Fault::Status(ESTALE), 2);
  ASSERT_EQ(table->GetTabletEntry("b", &tablet, /*isIncrBL=*/true), 0);
  // One lookup from before, and one more after each of the two stale partition answers: 1 + 2 = 3.
  EXPECT_EQ(Calls(TabletLookupProc), 3u);
  EXPECT_EQ(tablet->partitionStartKeys, (std::vector<std::string>{"", "c"}));

  Alter<TabletLookupResponse>(TabletLookupProc, [](auto& reply, auto&) { reply.clear_desc(); });
  EXPECT_EQ(table->GetTabletEntry("x", &tablet), EPROTO);
  // An end key of "x" excludes "x" itself, so this reply does not cover the key asked for. Neither
  // bad reply may leave an entry behind, which the search for "h" confirms.
  Alter<TabletLookupResponse>(TabletLookupProc,
                              [](auto& reply, auto&) { reply.mutable_desc(0)->set_endkey("x"); });
  EXPECT_EQ(table->GetTabletEntry("x", &tablet), EPROTO);
  EXPECT_EQ(table->CachedTabletEntry("h"), nullptr);
}

TEST_F(TableCachesTest, AnswersRangesFromTheListOfAllTablets) {
  Open({.splits = {"g", "p"}});
  TabletLookupResponse tablets;
  // The end key counts as part of the range here: a to g also brings the tablet that starts at
  // "g", while g to h brings g-p alone.
  for (const auto& [start, end, ranges, count] : {std::tuple("g", "h", "g-p ", 1),
                                                  {"h", "q", "g-p p- ", 2},
                                                  {"", "", "-g g-p p- ", 3},
                                                  {"a", "g", "-g g-p ", 2}}) {
    ASSERT_EQ(table->GetFullTabletMap(start, end, &tablets), 0);
    EXPECT_EQ(RangesOf(tablets), ranges);
    int counted;
    ASSERT_EQ(table->GetNumTabletsInRange(start, end, &counted), 0);
    EXPECT_EQ(counted, count);
  }
  // The loop asks eight questions at the price of five lookups, so at least three were answered
  // from memory.
  EXPECT_EQ(Calls(TabletLookupProc), 1u + 4);

  TableBasicStats stats;
  stats.set_numrows(1000);
  stats.set_size(81920);
  table->UpdateTableStats(stats);
  // The table's totals are spread evenly over its three tablets, not over the two in this message:
  // 1000 / 3 gives 333 rows, rounded down.
  table->PopulateTabletStats(&tablets);
  EXPECT_EQ(tablets.desc(1).spaceusage().numrows(), 333);
  EXPECT_EQ(tablets.desc(1).spaceusage().numlogicalblocks(), 3);

  tables.Split(fid, "x");
  ASSERT_EQ(table->UpdateSchema(), 0);  // tells of the change
  ASSERT_EQ(table->GetFullTabletMap("q", "", &tablets), 0);
  EXPECT_EQ(RangesOf(tablets), "p-x x- ");
}

TEST_F(TableCachesTest, TheListIsOfOneVersionAndRenewedByOnePage) {
  standin::Tables::Options options;
  for (int i = 1; i < 120; ++i) options.splits.push_back(KeyOf(i));
  Open(options);
  // The merge happens as the first page is answered, so the next page shows another version and
  // the listing starts over. Two requests are lost, then three pages bring the remaining 119 of
  // 120 tablets.
  Alter<TabletLookupResponse>(TabletLookupProc, [&](auto&, auto&) { tables.Merge(fid, ""); });
  TabletLookupResponse tablets;
  ASSERT_EQ(table->GetFullTabletMap("", "", &tablets), 0);
  EXPECT_EQ(tablets.numtotaltablets(), 119u);
  EXPECT_EQ(Calls(TabletLookupProc), 2u + 3);

  const uint64_t charged = client->itab_->tableCachedInfoSize();
  // Past an hour the list is checked again, and one request suffices when nothing has changed. The
  // equal charge shows that the renewed list is not counted twice.
  clock.Advance(1h + 1ms);
  ASSERT_EQ(table->GetFullTabletMap("", "", &tablets), 0);
  EXPECT_EQ(Calls(TabletLookupProc), 2u + 3 + 1);
  EXPECT_EQ(client->itab_->tableCachedInfoSize(), charged);

  // A server that gives the first page again and again.
  clock.Advance(2h);
  const TabletLookupResponse all = tablets;
  // The same 50 tablets without a version make no progress towards the end of the table. The
  // client has to give up with EPROTO and return the memory it had charged, not loop.
  const auto replay = [&](auto& reply, auto&) {
    reply.clear_version();
    reply.mutable_desc()->Assign(all.desc().begin(), all.desc().begin() + 50);
  };
  Alter<TabletLookupResponse>(TabletLookupProc, replay, cluster.kAlways);
  EXPECT_EQ(table->GetFullTabletMap("", "", &tablets), EPROTO);
  EXPECT_EQ(client->itab_->tableCachedInfoSize(), 0u);
}

TEST_F(TableCachesTest, IndexesAreKeptForEachUserWithinTheBound) {
  Set([](auto& settings) { settings.dbTableCacheMaxSizeMB = 1; });
  Open();
  TableReplicaListResponse told, cached;
  // The first replica has no `siinfo` and is not kept, so the cached answer holds one of the two.
  // The long name alone uses up the 1 MB bound.
  told.add_replicas();
  told.add_replicas()->mutable_siinfo()->set_indexname(std::string(1 << 20, 'i'));
  IndexQuery query{.uid = 7};
  // A miss also stamps the query with the count of drops so far. The clearing that follows raises
  // the count, so the first answer is refused; the second miss stamps the query anew and its
  // answer is kept.
  EXPECT_FALSE(table->GetCachedIndexInfo(&query, &cached));
  table->ClearCachedIndexInfo();
  table->UpdateIndexInfoCache(query, told);  // a late answer
  EXPECT_FALSE(table->GetCachedIndexInfo(&query, &cached));
  table->UpdateIndexInfoCache(query, told);
  ASSERT_TRUE(table->GetCachedIndexInfo(&query, &cached));
  EXPECT_EQ(cached.replicas_size(), 1);
  // The user and both flags are part of the key, so changing any one of them must miss.
  for (IndexQuery other : {IndexQuery{8}, {7, true, false}, {7, false, true}}) {
    EXPECT_FALSE(table->GetCachedIndexInfo(&other, &cached));
  }

  // What a table in use holds is not taken away; that of another is.
  InodeRef first = table;
  Open({}, "/second");
  TabletLookupResponse tablets;
  EXPECT_EQ(table->GetFullTabletMap("", "", &tablets), ENOMEM);
  first.Reset();
  EXPECT_EQ(table->GetFullTabletMap("", "", &tablets), ENOMEM);
  EXPECT_EQ(table->GetFullTabletMap("", "", &tablets), 0);
  EXPECT_LT(client->itab_->tableCachedInfoSize(), 100u);
}

}  // namespace
}  // namespace kivo::fs::test
