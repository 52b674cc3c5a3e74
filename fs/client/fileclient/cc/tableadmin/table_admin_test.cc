#include <gtest/gtest.h>
#include <pwd.h>

#include <future>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/tableadmin/sync_tracker.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kTableServers;
using standin::TableSettings;

const Fid kRoot(2049, 16, 2);

Fid Ours(const standin::Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
standin::Fid Theirs(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

// One container's report on the replica numbered `index`. An `oldest` of 0 does not count as a
// time when reports are merged. `error` adds one entry, so that the merged number of entries shows
// whose errors were kept.
TableReplicaStatus Status(uint32_t index, uint32_t oldest, uint64_t puts, bool error = false) {
  TableReplicaStatus status;
  status.set_replicaidx(index);
  status.set_minpendingts(oldest);
  status.set_putspending(puts);
  if (error) status.add_eerrors()->set_ecode(ErrSecurityError);
  return status;
}

// The last part of the index's fid is the length of its name: "a" gets 2049.77.1 and "bb"
// 2049.77.2. Names used in the same test must therefore differ in length.
TableReplicaDesc IndexNamed(const std::string& name) {
  TableReplicaDesc desc;
  desc.mutable_siinfo()->set_indexname(name);
  Fid(2049, 77, name.size()).Put(desc.mutable_siinfo()->mutable_indexfid());
  return desc;
}

// Members are built from the top down and destroyed in reverse. The client thus finds its cluster
// running when it opens, and the table reference goes before the client, which goes before the
// cluster.
class TableAdminTest : public testing::Test {
 protected:
  void Make(const std::vector<std::string>& splits = {}) {
    fid = Ours(tables.AddTable("/t", {.splits = splits}));
    ASSERT_EQ(client->OpenTableWithFid(fid, &table), 0);
  }
  // The first `skip` calls of the procedure go through, the next `times` get the fault, and later
  // ones are answered normally again.
  void Fail(int procedure, Fault fault, int times = 1, int skip = 0) {
    cluster.Inject(kTableServers, procedure, fault, times, skip);
  }
  uint64_t calls(int procedure) { return cluster.calls(kTableServers, procedure); }
  template <class Request>
  Request last(int procedure) {
    // There must have been such a request already, as back() of an empty list is undefined.
    return cluster.requests<Request>(kTableServers, procedure).back();
  }
  std::vector<standin::Tables::Range> tablets() { return tables.TabletsOf(Theirs(fid)); }

  FakeClock clock;
  standin::StandInCluster cluster{{.servers = 2}};
  standin::Tables& tables = cluster.tables();
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client = OpenTestClient();
  Fid fid;
  InodeRef table;
};

TEST_F(TableAdminTest, MakesTablesForTheNamedUser) {
  // Lets the client act on the user name that is passed in; the test of failures below needs it
  // too, to have an unknown name refused.
  client->ImpersonationEnabled_ = true;
  const uint32_t nobody = getpwnam("nobody")->pw_uid;
  // These ascend only when bytes compare as unsigned: "g" is a prefix of "ga", and 0x80 taken as a
  // signed char would come before both and give EINVAL.
  const StringRef keys[] = {"g", "ga", "\x80"};
  ASSERT_EQ(
      client->CreatePreSplitTableRPC("t", kRoot, "nobody", 0640, nullptr, nullptr, keys, &fid, 1),
      0);
  EXPECT_EQ(Ours(tables.Find("/t")), fid);
  const auto made = tablets();
  const auto crafts = cluster.requests<TabletCraftRequest>(kTableServers, TabletCraftProc);
  ASSERT_EQ(made.size(), 4u);
  // Three keys make four tablets, of which the last three are crafted one by one. Request i names
  // the container of tablet i as the one before it and so makes tablet i + 1. The request for the
  // last tablet, i = 2, has no end key.
  for (size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(made[i].end, keys[i]);
    EXPECT_EQ(crafts[i].prevcid(), made[i].fid.cid);
    EXPECT_EQ(crafts[i].has_endkey(), i < 2);
  }
  for (const auto& [procedure, uid] : tables.Users(Theirs(fid)))
    EXPECT_EQ(uid, getuid()) << procedure;  // who only owns it
  // The owner goes into the attributes of the creation only. An audit value of 1 is sent as true,
  // while the default of -1 further down leaves the field out.
  const SetattrMsg sattr = last<TableCreateRequest>(TableCreateProc).sattr();
  EXPECT_TRUE(sattr.uid() == nobody && sattr.mode() == 0640 && sattr.audit());

  ASSERT_EQ(client->CreateTableRPC("one", kRoot, nullptr, 0600, nullptr, nullptr, &fid), 0);
  EXPECT_EQ(Ours(tables.Find("/one")), fid);
  EXPECT_FALSE(last<TableCreateRequest>(TableCreateProc).sattr().has_audit());
}

TEST_F(TableAdminTest, GivesNoFidWhenACreationFails) {
  // Each call writes to the same `fid`, which must still be empty at the end of the test.
  const auto create = [&](std::vector<StringRef> keys, const char* user = nullptr) {
    return client->CreatePreSplitTableRPC("t", kRoot, user, 0600, nullptr, nullptr, keys, &fid);
  };
  // A repeated key, an empty key and an unknown user are all refused before anything is sent, as
  // the count of zero creations shows.
  EXPECT_EQ(create({"a", "c", "c"}), EINVAL);
  EXPECT_EQ(create({"", "a"}), EINVAL);
  client->ImpersonationEnabled_ = true;
  EXPECT_NE(create({"a"}, "no such user"), 0);
  EXPECT_EQ(calls(TableCreateProc), 0u);
  // Three keys need three crafted tablets. The first succeeds, the second fails and the third is
  // not asked for, hence two calls. The name is linked last, so "/t" does not exist afterwards.
  Fail(TabletCraftProc, Fault::Status(ENOSPC), 1, 1);
  EXPECT_EQ(create({"a", "b", "c"}), ENOSPC);
  EXPECT_EQ(calls(TabletCraftProc), 2u);
  EXPECT_EQ(tables.Find("/t"), standin::Fid());
  // The link is there, but the answer was lost.
  cluster.Inject(FileServerProgramId, DirConnectProc, Fault::Drop());
  // Separate from `fid`, because this creation succeeds: the client copes with the lost answer. It
  // also shows that an empty list of keys is allowed.
  Fid linked;
  EXPECT_EQ(
      client->CreatePreSplitTableRPC("u", kRoot, nullptr, 0600, nullptr, nullptr, {}, &linked), 0);
  EXPECT_EQ(Ours(tables.Find("/u")), linked);
  // The name is now taken, so this creation and the two after it are refused with EEXIST.
  tables.AddTable("/t");
  EXPECT_EQ(create({"a"}), EEXIST);

  // Two replies are altered, one for each call below. The caller without an ExtendedError gets the
  // plain status, EEXIST; the one that passes `told` gets the code of the explanation instead.
  Fail(TableCreateProc, Fault::Alter<TableCreateResponse>([](auto& reply, auto&) {
         reply.mutable_eerror()->set_ecode(ErrSecurityPolicyTaggingNotAllowed);
       }),
       2);
  ExtendedError told;
  EXPECT_EQ(client->CreateTableRPC("t", kRoot, nullptr, 0600, nullptr, nullptr, &fid), EEXIST);
  EXPECT_EQ(client->CreateTableRPC("t", kRoot, nullptr, 0600, nullptr, nullptr, &fid, -1, &told),
            1054);
  EXPECT_EQ(told.ecode(), ErrSecurityPolicyTaggingNotAllowed);
  EXPECT_EQ(fid, Fid());
}

TEST_F(TableAdminTest, ChangesFamiliesAndKnowsItAtOnce) {
  Make();
  ColumnFamilyAttr family;
  // On creation the name comes from the argument, "g", and the one in the attributes has no
  // effect. On modification it does: the name in the attributes is the new one.
  family.mutable_schfamily()->set_name("ignored");
  ASSERT_EQ(client->CreateColumnFamily(fid, "g", family), 0);
  // The open table sees the change without being opened again, since the client renews its schema
  // after each change of families.
  EXPECT_TRUE(table->schema()->FindFamily("g"));
  EXPECT_EQ(client->CreateColumnFamily(fid, "g", family), EEXIST);
  // The server's E2BIG, for too many families, reaches the caller as EINVAL.
  Fail(ColumnFamilyCreateProc, Fault::Status(E2BIG));
  EXPECT_EQ(client->CreateColumnFamily(fid, "h", family), EINVAL);

  family.mutable_schfamily()->set_name("renamed");
  ASSERT_EQ(client->ModifyColumnFamily(fid, "g", family, SPOP_NONE), 0);
  EXPECT_FALSE(last<ColumnFamilyModifyRequest>(ColumnFamilyModifyProc).has_securitypolicytagop());
  EXPECT_TRUE(table->schema()->FindFamily("renamed"));
  ASSERT_EQ(client->DeleteColumnFamily(fid, "renamed"), 0);
  EXPECT_FALSE(table->schema()->FindFamily("renamed"));
  EXPECT_EQ(client->DeleteColumnFamily(fid, "renamed"), ENOENT);
}

TEST_F(TableAdminTest, SendsOnlyTheAttributesThatAreToChange) {
  Make();
  uint64_t version = 0;
  const TableAces none;
  ASSERT_EQ(client->ModifyTableAttr(fid, nullptr, &none, false, SPOP_NONE, &version), 0);
  EXPECT_EQ(version, tables.SchemaOf(Theirs(fid))->version);
  // With the table and the credentials removed, nothing may be left: a null `attr`, empty ACEs, no
  // new UUID and SPOP_NONE must each leave their field unset, or the server would take it for a
  // change.
  auto sent = last<AttrModifyRequest>(AttrModifyProc);
  sent.clear_table();
  sent.clear_creds();
  EXPECT_EQ(sent.ByteSizeLong(), 0u);

  TableAttr attr;
  attr.mutable_securitypolicyidtags()->add_ids(7);
  ASSERT_EQ(client->ModifyTableAttr(fid, &attr, nullptr, true, SPOP_ADD, &version), 0);
  EXPECT_EQ(tables.SchemaOf(Theirs(fid))->attr.securitypolicyidtags().ids_size(), 1);
  // Would change the table's type, which is refused; `version` stays at 0 because a failure does
  // not set it.
  attr.set_json(true);
  version = 0;
  EXPECT_EQ(client->ModifyTableAttr(fid, &attr, nullptr, false, SPOP_NONE, &version), EOPNOTSUPP);
  EXPECT_EQ(version, 0u);
}

TEST_F(TableAdminTest, SplitsPacksAndMergesTablets) {
  Make({"m"});
  const Fid first = Ours(tablets()[0].fid);
  // The tablet is too small to split. The flag turns just that refusal into success: the plain
  // EINVAL injected next still comes through, although the flag is set.
  EXPECT_EQ(client->SplitTableRegion(first, false), EINVAL);
  EXPECT_EQ(client->SplitTableRegion(first, true), 0);
  Fail(TabletSplitProc, Fault::Status(EINVAL));
  EXPECT_EQ(client->SplitTableRegion(first, true), EINVAL);
  // 8 is no ForcedCompactionType, whereas 0 is one and must arrive as such, not be taken for a
  // missing value.
  EXPECT_EQ(client->PackTableRegion(first, 8), EINVAL);
  ASSERT_EQ(client->PackTableRegion(first, 0), 0);
  EXPECT_EQ(last<TabletCompactRequest>(TabletCompactProc).type(), ForcedCompactionNone);
  EXPECT_EQ(client->MergeTableRegion(first), 0);
  // The key "m" made two tablets and the ignored refusal added none, so the merge leaves one.
  EXPECT_EQ(tablets().size(), 1u);
}

TEST_F(TableAdminTest, ANewUpstreamIsToldToEveryTablet) {
  std::vector<std::string> splits;
  // Fifty keys give 51 tablets, one more than fits in a batch of 50, so listing them takes two
  // lookups. All keys have three digits, which makes them ascend as strings too.
  for (int i = 100; i < 150; ++i) splits.push_back(std::to_string(i));
  Make(splits);
  // Three tablets refuse the news. The addition succeeds all the same, and they are not told
  // again: the total is still 51 calls at the end.
  Fail(SchemaRefreshProc, Fault::Status(EIO), 3);
  TableUpstreamDesc desc;
  desc.set_tablepath("/source");
  uint64_t version = 0;
  ASSERT_EQ(client->AddTableUpstream(fid, desc, &version), 0);
  std::set<standin::Fid> told;
  for (const auto& sent :
       cluster.requests<SchemaRefreshRequest>(kTableServers, SchemaRefreshProc)) {
    // Only requests with the new version count, and the set drops repeats, so 51 means that each
    // tablet was told.
    if (sent.vn() == version) told.insert(sent.tablet());
  }
  EXPECT_EQ(told.size(), 51u);
  EXPECT_EQ(calls(TabletLookupProc), 2u);

  Fail(TableUpstreamAddProc, Fault::Status(E2BIG));
  EXPECT_EQ(client->AddTableUpstream(fid, desc, &version), EINVAL);
  TableUpstreamListResponse listing;
  ASSERT_EQ(client->ListTableUpstreams(fid, &listing), 0);
  EXPECT_EQ(listing.upstreams_size(), 1);
  EXPECT_EQ(client->RemoveTableUpstream(fid, desc), 0);
  EXPECT_EQ(client->RemoveTableUpstream(fid, desc), ENOENT);
  // No more than after the first addition: neither the refused addition nor the removals told the
  // tablets anything.
  EXPECT_EQ(calls(SchemaRefreshProc), 51u);
}

TEST_F(TableAdminTest, AddsAndEditsReplicas) {
  Make();
  tables.Configure([](TableSettings& s) { s.replicaAdded.set_dcinfo(DC_ENABLED); });
  TableReplicaDesc desc;
  desc.set_clustername("far");
  desc.set_tablepath("/copy");
  desc.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  TableReplAutoSetupInfo setup;
  // This user is not passed on to the server, as the check of the sent request shows.
  setup.mutable_repluser()->set_uid(0);
  uint64_t version = 0;
  DirectCopyInfo copy;
  ChangelogInfo log;
  Fail(TableReplicaAddWithCopyProc, Fault::Status(E2BIG));
  EXPECT_EQ(client->AddTableReplica(fid, desc, &setup, &version, &copy), EINVAL);
  // `copy` was not initialised, so reading it here relies on the call setting it even when it
  // fails. `version` is set on success only and keeps its 0.
  EXPECT_TRUE(copy == DC_NOT_SUPPORTED && version == 0);
  ASSERT_EQ(client->AddTableReplica(fid, desc, &setup, &version, &copy, &log), 0);
  EXPECT_TRUE(copy == DC_ENABLED && log == CLOG_NOT_SUPPORTED && version != 0);
  const auto sent = last<TableReplicaAddRequest>(TableReplicaAddWithCopyProc);
  EXPECT_FALSE(sent.autosetupinfo().has_repluser());
  // The caller left the source table out of the description; the client fills it in.
  EXPECT_EQ(Fid(sent.desc().srctablefid()), fid);

  TableReplicaDesc pause;
  pause.set_ispaused(true);
  // A replica is found by cluster and path together, so the right cluster with another path gives
  // ENOENT.
  EXPECT_EQ(client->EditTableReplica(fid, "far", "/other", false, pause, nullptr), ENOENT);
  ASSERT_EQ(client->EditTableReplica(fid, "far", "/copy", false, pause, &version), 0);
  TableReplicaListResponse listing;
  ASSERT_EQ(client->ListTableReplicas(fid, {}, &listing), 0);
  EXPECT_TRUE(listing.replicas_size() == 1 && listing.replicas(0).ispaused());
}

TEST_F(TableAdminTest, CachesIndexesUntilItChangesThem) {
  Make();
  const auto count = [&](bool skipCheck = false) {
    TableReplicaListResponse listing;
    const ReplicaListOptions options{.skipFieldsReadPermCheck = skipCheck, .getSindexes = true};
    EXPECT_EQ(client->ListTableReplicas(fid, options, &listing), 0);
    return listing.replicas_size();
  };
  ASSERT_EQ(client->AddTableReplica(fid, IndexNamed("a"), nullptr, nullptr), 0);
  // Each listing finds one index, but only the first asks the server.
  EXPECT_EQ(count() + count(), 2);
  EXPECT_EQ(calls(TableReplicaListProc), 1u);
  // A listing that skips the permission check may show more than the user's own, so it does not
  // use the cached one.
  EXPECT_EQ(count(true), 1);
  EXPECT_EQ(calls(TableReplicaListProc), 2u);
  // Adding and removing an index must each drop the cached listing, or the next count would still
  // be the old one.
  ASSERT_EQ(client->AddTableReplica(fid, IndexNamed("bb"), nullptr, nullptr), 0);
  EXPECT_EQ(count(), 2);
  ASSERT_EQ(client->RemoveTableReplica(fid, IndexNamed("a")), 0);
  EXPECT_EQ(count(), 1);

  std::string name;
  Fail(TableReplicaListProc, Fault::Status(EINVAL));  // is tried again with a fresh schema
  // By the rule of IndexNamed, 2049.77.2 is "bb", while 2049.77.1 was "a" and has been removed.
  EXPECT_EQ(client->GetIndexName(fid, Fid(2049, 77, 2), &name), 0);
  EXPECT_EQ(name, "bb");
  EXPECT_EQ(client->GetIndexName(fid, Fid(2049, 77, 1), &name), ENOENT);
}

TEST_F(TableAdminTest, AddsUpTheStatisticsOfAllContainers) {
  Make();
  tables.Configure([](TableSettings& s) {
    *s.activity[2049].add_replicastatuses() = Status(1, 1, 1000);  // the table's own is not asked
    *s.activity[3000].add_replicastatuses() = Status(1, 500, 3, true);
    *s.activity[3001].add_replicastatuses() = Status(1, 0, 4, true);
    // What the table's own container says. With `refreshNow`, the pending figures and errors here
    // give way to those of the other containers, but the copy percentage stays.
    s.replicaStatuses = {Status(1, 9, 9, true), Status(2, 9, 9)};
    s.replicaStatuses[0].set_copytablecompletionpct(40);
  });
  const ReplicaListOptions fresh{.wantStats = true, .refreshNow = true};
  TableReplicaListResponse listing;
  ASSERT_EQ(client->ListTableReplicas(fid, fresh, &listing), 0);
  ASSERT_EQ(listing.replicastatus_size(), 2);
  const TableReplicaStatus& sum = listing.replicastatus(0);
  // For replica 1 the puts are 3 + 4 = 7, and the oldest is 500, since the 0 of container 3001 is
  // passed over. The two errors are those of 3000 and 3001. No container reports on replica 2, so
  // its pending puts are cleared, not left at 9.
  EXPECT_EQ(std::tuple(sum.minpendingts(), sum.putspending(), sum.copytablecompletionpct(),
                       sum.eerrors_size()),
            std::tuple(500u, 7u, 40u, 2));
  EXPECT_FALSE(listing.replicastatus(1).has_putspending());

  // An error while gathering fails the whole listing, so that a partial sum is not taken for the
  // full one.
  Fail(TableReplicaStatsProc, Fault::Status(EIO));
  EXPECT_EQ(client->ListTableReplicas(fid, fresh, &listing), EIO);
  // Each reply claims that more containers follow. The client must give up with EPROTO and not ask
  // forever.
  cluster.Inject(cluster.kAny, diva::VolumeContainersMapProc,
                 Fault::Alter<diva::VolumeContainersMapResponse>(
                     [](auto& reply, auto&) { reply.set_hasmorecontainers(true); }),
                 cluster.kAlways);
  TableActivity report;
  EXPECT_EQ(client->GetTableReplicationStats(fid, &report), EPROTO);
}

TEST_F(TableAdminTest, IndexesHaveSyncedWhenAllAreLevel) {
  Make();
  // `reached` holds the time up to which each index has the puts. No index means nothing to wait
  // for. With 100 and 120, both are past 90 but 20 apart, so the wait is 20. With 100 and a put at
  // 150, it is 150 - 100 = 50.
  const struct {
    std::vector<int64_t> reached;
    int64_t put, wait;
  } cases[] = {{{}, 5, 0}, {{100, 100}, 90, 0}, {{100, 120}, 90, 20}, {{100}, 150, 50}};
  for (const auto& c : cases) {
    tables.Configure([&](TableSettings& s) {
      s.replicaStatuses.clear();
      for (int64_t time : c.reached) s.replicaStatuses.emplace_back().set_lastreplicatedputts(time);
    });
    bool synced;
    int64_t wait;
    ASSERT_EQ(client->HaveIndexesSynced(*table, c.put, &synced, &wait), 0);
    // Synced must be true exactly when there is nothing left to wait for.
    EXPECT_EQ(std::pair(synced, wait), std::pair(c.wait == 0, c.wait));
  }
}

// The fixture is itself the parent of its trackers, so a tracker whose tablet has changed comes
// back to reenqueueKeyRange here.
class SyncTrackerTest : public TableAdminTest, public ApiCommonIndexSyncStateTracker {
 protected:
  // Follows the tablet that holds "a" until it has replicated puts up to `putTime`. The lookup
  // also caches the tablet, so a tracker made before a move or split holds the outdated entry.
  std::shared_ptr<TabletSyncStateTracker> Tracker(int64_t putTime) {
    TabletRef tablet;
    EXPECT_EQ(table->GetTabletEntry("a", &tablet), 0);
    return std::make_shared<TabletSyncStateTracker>(*table, this, KeyRange{"a", "z"}, tablet,
                                                    putTime);
  }
  std::shared_ptr<TabletSyncStateTracker> Ended(std::shared_ptr<TabletSyncStateTracker> tracker) {
    client->EnqueueTabletSyncStateTracker(tracker, true);
    EXPECT_TRUE(Eventually([&] { return tracker->IsDone() || tracker->IsAborted(); }));
    return tracker;
  }
  // Called for a tracker that found its tablet changed, not for an aborted one. The stale entry
  // must have left the cache by now, or the successor would be built on the same tablet. It is
  // queued without waiting for room.
  void reenqueueKeyRange(TabletSyncStateTracker* range) override {
    EXPECT_FALSE(range->IsAborted() || table->CachedTabletEntry("a"));
    ++replaced;
    if (hasSuccessors) client->EnqueueTabletSyncStateTracker(Tracker(1), false);
  }

  // Set before the first tracker is queued and left alone afterwards, while `replaced` is changed
  // during checks and read by the test.
  bool hasSuccessors = false;
  std::atomic<int> replaced = 0;
};

TEST_F(SyncTrackerTest, AsksAfterGrowingPausesUntilTheTimeIsReached) {
  Make();
  Fail(TabletBucketReplTimeRequestProc,
       Fault::Alter<TabletBucketReplTimeResponse>(
           [](auto& reply, auto&) { reply.set_timestamp(250); }),
       1, 7);
  const auto tracker = Tracker(250);
  EXPECT_EQ(tracker->EstimatedWaitMs(), 250);
  EXPECT_EQ(Tracker(300'001)->EstimatedWaitMs(), 150);
  // A new tracker is not done before a check, even when it waits for time 0.
  EXPECT_FALSE(Tracker(0)->IsDone());
  EXPECT_TRUE(Ended(tracker)->IsDone());
  // Seven pauses lie between eight checks. They double from 300 up to 4800; the next would be 9600
  // and is capped at 5000.
  EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>({300, 600, 1200, 2400, 4800, 5000, 5000}));

  // A server that says it has caught up ends the tracker whatever time it has reached.
  tables.Configure([](TableSettings& s) { s.replicated.set_replicacaughtup(true); });
  EXPECT_EQ(Ended(Tracker(250))->EstimatedWaitMs(), 0);
}

TEST_F(SyncTrackerTest, EndsWithAnErrorAndHandsAChangedTabletToItsParent) {
  Make();
  // An ordinary error ends the tracker for good and is not handed to the parent, which is why
  // `replaced` is 2 after three trackers.
  Fail(TabletBucketReplTimeRequestProc, Fault::Status(EACCES));
  EXPECT_EQ(Ended(Tracker(1))->err(), EACCES);
  auto tracker = Tracker(1);
  // The tracker already holds the old tablet when this one moves, so its check gives ESTALE. The
  // split below does the same and gives ERANGE.
  tables.MoveTablet(Theirs(fid), "a");
  EXPECT_EQ(Ended(tracker)->err(), ESTALE);
  tracker = Tracker(1);
  tables.Split(Theirs(fid), "m");
  EXPECT_EQ(Ended(tracker)->err(), ERANGE);
  EXPECT_EQ(replaced, 2);
  // One check for each tracker: an error ends it at once, without another try.
  EXPECT_EQ(calls(TabletBucketReplTimeRequestProc), 3u);
}

TEST_F(SyncTrackerTest, ServersThatDisagreeAboutARangeAreNotAskedInACircle) {
  Make();
  tables.Configure([](TableSettings& s) { s.replicated.set_replicacaughtup(true); });
  // The first tracker and two successors are told ERANGE, and the third successor gets the normal
  // answer, which makes four calls. Each successor waits 100 ms first, so a disagreement that
  // lasts does not become a busy loop.
  Fail(TabletBucketReplTimeRequestProc, Fault::Status(ERANGE), 3);
  hasSuccessors = true;
  EXPECT_EQ(Ended(Tracker(1))->err(), ERANGE);
  EXPECT_TRUE(Eventually([&] { return calls(TabletBucketReplTimeRequestProc) == 4; }));
  EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>({100, 100, 100}));
}

// A thread for each would be more than there are, and rows wait for the same ones.
TEST_F(SyncTrackerTest, ASilentServerHoldsUpNoOtherCheckNorTheClientsEnd) {
  Make();
  Fail(TabletBucketReplTimeRequestProc, Fault::Ignore(), cluster.kAlways);
  // More checks than the write queue has threads. All requests must go out although none is
  // answered, which fails if a check keeps a thread while it waits. The fixture then ends the
  // client with all of them still open.
  constexpr int kMany = WriteQueue::kMaxThreads + 10;
  for (int i = 0; i < kMany; ++i) client->EnqueueTabletSyncStateTracker(Tracker(1), true);
  EXPECT_TRUE(Eventually([&] { return calls(TabletBucketReplTimeRequestProc) == kMany; }));
}

TEST_F(SyncTrackerTest, IsAbortedDuringACheckAndByTheClientsEnd) {
  Make();
  std::promise<void> asked, release;
  // Holds the answer back until the test has aborted the tracker. Without the abort, ESTALE would
  // hand the range to the parent. The fault applies once, as a promise can be set only once.
  Fail(TabletBucketReplTimeRequestProc, {ESTALE, [&](standin::Call&) {
                                           asked.set_value();
                                           release.get_future().wait();
                                         }});
  std::weak_ptr<TabletSyncStateTracker> forgotten;
  {
    const auto tracker = Tracker(1);
    const auto other = Tracker(1);
    client->EnqueueTabletSyncStateTracker(tracker, true);
    asked.get_future().wait();
    tracker->Abort();
    EXPECT_TRUE(tracker->IsAborted() && tracker->err() == 0);
    release.set_value();
    // Queued and then let go by the test, so that only the client can keep it alive after this
    // block.
    client->EnqueueTabletSyncStateTracker(other, true);
    forgotten = other;
  }
  table.Reset();
  client.reset();
  // Ending the client must release its trackers, not only stop checking them. An abort is no
  // change of tablet, so nothing was handed to the parent either.
  EXPECT_TRUE(forgotten.expired());
  EXPECT_EQ(replaced, 0);
}

}  // namespace
}  // namespace kivo::fs
