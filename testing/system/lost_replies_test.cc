// A change whose first reply is lost goes out again, and its server may refuse it for the very
// reason that it is done.
#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/access/access_control.h"
#include "fs/client/fileclient/cc/async/test_call.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/diva/executecmdapi.h"
#include "fs/client/fileclient/cc/tableadmin/table_tools.h"
#include "fs/client/skarel/cc/admin/admin.h"
#include "fs/client/skarel/cc/listener/cursors.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;
using standin::kTableServers;

// Loses replies to changes of files, tables, streams and object stores, and checks that a caller
// hears of success when its own work was done and of an error when the work was another's. A test
// describes its changes in a list, and Try makes each of them twice, first with the fault and then
// without. Entries build on what earlier ones left behind, so their order matters. Single cases
// after some of the lists set up a similar object beforehand, which a repeated call must not take
// for its own.
struct Change {
  const char* name;
  int program;
  int procedure;
  // Called twice by Try, so it must bear repetition, and what it captures by reference has to
  // outlive the list.
  std::function<int()> make;
  int again;     // what its second call hears, as always
  int told = 0;  // what the first one does, where the library can't tell more
};

// Builds the cluster, a client and one file anew for each test, so no test sees another's changes.
class LostReplies : public testing::Test {
 protected:
  LostReplies() {
    // Leads commands for hoststats to this cluster, where Try can count and disturb them. The
    // cluster gets its port before the body of the constructor runs.
    HoststatsService::hoststatsPort_ = cluster.diva(0).port();
    client = OpenTestClient();
    root = client->GetRootFid();
    cluster.MakeVolume("vol");
    KivClntFileAttr attr;
    InodeRef made;
    // The links, renames and attributes of the first test work on this file.
    EXPECT_EQ(client->Create(root, "file", attr, &made), 0);
    file = made->primaryFid_;
  }

  // Makes each change twice. The first reply to the first one is lost.
  void Try(const std::vector<Change>& changes) {
    for (const Change& change : changes) {
      SCOPED_TRACE(change.name);
      // Taken before the fault, because earlier entries may have called the same procedure.
      const uint64_t before = cluster.calls(change.program, change.procedure);
      cluster.Inject(change.program, change.procedure, Fault::Drop());
      EXPECT_EQ(change.make(), change.told);
      // A call that may not be repeated ends in ECONNRESET, and one request is enough there.
      // Otherwise at least two are needed: with 5 calls before, the count must reach 7, but just 6
      // without repetition.
      const bool isRepeated = change.told != ECONNRESET;
      EXPECT_GT(cluster.calls(change.program, change.procedure), before + isRepeated);
      // Clears the faults, so that the second call hears the server's plain answer. That answer
      // also proves that the first call took effect.
      cluster.Heal();
      EXPECT_EQ(change.make(), change.again);
    }
  }

  // Declared first, so it is there before the cluster and the client and goes after them.
  FakeClock clock;
  // Comes before the stores and the home, which keep its address, and before the client that talks
  // to it.
  standin::StandInCluster cluster{{.servers = 2, .divas = 2}};
  standin::ObjectStores store{&cluster};
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client;
  Fid root, file;
};

// The names form chains: "l" is linked, renamed to "m" and then to "n", and unlinked at last; "d"
// is made and removed, "v" mounted and unmounted. Where a second call hears ENOENT, the first one
// has really taken the old name away.
TEST_F(LostReplies, ToChangesOfFiles) {
  Fid made;
  KivClntFileAttr attr;
  KivClntFileAttr device;
  device.filesubType = FSTDevPipe;
  InodeRef opened;
  Fid nameless;
  // Deleting a nameless file needs one that exists, so it is made here without a fault.
  ASSERT_EQ(client->CreateDanglingWithTimeout(root.cid, {}, &nameless), 0);
  // Kept apart from the list because it is called once more below, against a store that is already
  // there.
  const auto kv = [&] {
    KivClntFileAttr store;
    store.keytype = VarKey;
    return client->CreateKvStore(root, "kv", store, &made);
  };
  TestCall call;
  const int volume = cluster.containers.at(root.cid).volume;
  // A directory or a symbolic link has nothing that tells whose it is. Users take an old directory
  // for a new one, and see where a link leads.
  Try({
      {"file", kFileServers, CreateProc, [&] { return client->Create(root, "new", attr, &opened); },
       EEXIST},
      {"device", kFileServers, CreateDevProc,
       [&] { return client->CreateDevice(root, "device", device); }, EEXIST},
      {"link", kFileServers, HardLinkProc, [&] { return client->Link(file, root, "l"); }, EEXIST},
      {"rename", kFileServers, RenameProc,
       [&] { return client->Rename(root, root, "l", "m", file); }, ENOENT},
      {"rename with a callback", kFileServers, RenameProc,
       [&] {
         // This form returns before the result is known, and Get fetches it. The call object lies
         // outside the lambda and so outlives the request.
         client->Rename(root, root, "m", "n", nullptr, call.Done, &call, &call.wa);
         return call.Get();
       },
       ENOENT},
      {"unlink", kFileServers, UnlinkProc, [&] { return client->Unlink(root, "n"); }, ENOENT},
      {"directory", kFileServers, MkdirSUProc, [&] { return client->Mkdir(root, "d", {}, &made); },
       EEXIST, EEXIST},
      {"symbolic link", kFileServers, SymlinkProc,
       [&] { return client->createSymlink(root, "file", "s"); }, EEXIST, EEXIST},
      {"rmdir", kFileServers, RmdirProc, [&] { return client->Rmdir(root, "d"); }, ENOENT},
      {"attribute", kFileServers, SetXAttrProc,
       [&] { return client->SetXAttr(file, "user.a", "1"); }, 0},
      {"no attribute", kFileServers, RemoveXAttrProc,
       [&] { return client->RemoveXAttr(file, "user.a"); }, ENOENT},
      {"mount", kFileServers, VolMountProc,
       [&] { return client->MountVolume(root, "v", "/v", "vol", nullptr, 0755); }, EBUSY},
      {"volume link", kFileServers, VolLinkAddProc,
       [&] { return client->createVolLink("vol", root, "w", true, false); }, EEXIST},
      {"no volume link", kFileServers, VolLinkRemoveProc,
       [&] { return client->deleteVolLink(root, "w"); }, ENOENT},
      {"unmount", kFileServers, VolUnmountProc,
       [&] { return client->UnmountVolume(root, "v", "vol", nullptr); }, ENOENT},
      {"key-value store", kFileServers, CreateKvstoreProc, kv, EEXIST},
      {"nameless file", kFileServers, DeleteDanglingProc,
       [&] { return client->DeleteDangling(nameless, 0); }, ESTALE},
      {"snapshot", kFileServers, SnapVolumeV2Proc,
       [&] { return client->createSnapshot("root", volume, root.cid, "s", false, 0, nullptr); },
       EEXIST},
  });

  // Others of the name are no work of this call.
  ASSERT_EQ(client->Link(file, root, "taken"), 0);
  // "taken" leads to another file than the one to be linked now. A check for the mere name would
  // wrongly report success.
  cluster.Inject(kFileServers, HardLinkProc, Fault::Lose());
  EXPECT_EQ(client->Link(opened->primaryFid_, root, "taken"), EEXIST);
  cluster.Inject(kFileServers, CreateKvstoreProc, Fault::Lose());
  // Makes the store from the list a second older than the call that follows, which therefore can't
  // have created it.
  clock.Advance(std::chrono::seconds(1));
  EXPECT_EQ(kv(), EEXIST);
  ASSERT_EQ(client->createVolLink("vol", root, "way", true, false), 0);
  // The name is held by a volume link. The code is EEXIST here, while a volume that is already
  // mounted there gives EBUSY in the list.
  cluster.Inject(kFileServers, VolMountProc, Fault::Lose());
  EXPECT_EQ(client->MountVolume(root, "way", "/way", "vol", nullptr, 0755), EEXIST);
  // Nor is a directory that can't be found a name that is gone.
  cluster.Inject(kFileServers, UnlinkProc, Fault::Lose(), 1);
  // ENOENT is also what a repeated unlink hears when its first try has worked. Here it comes from
  // the search for the container, so it proves nothing about the name.
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc, Fault::Status(ENOENT), cluster.kAlways);
  EXPECT_NE(client->Unlink({4711, 16, 2}, "x"), 0);
  cluster.Heal();
  // Some servers have another code for a missing attribute.
  cluster.Inject(kFileServers, RemoveXAttrProc, Fault::Lose());
  // The two faults take effect in turn: the first request is lost, and its repetition hears
  // ENODATA. That has to count as done, just like ENOENT.
  cluster.Inject(kFileServers, RemoveXAttrProc, Fault::Status(ENODATA));
  EXPECT_EQ(client->RemoveXAttr(file, "user.a"), 0);
}

// Changes of the schema go to "t", whose versions are compared at the end, while the increments go
// to the separate table "/rows". The family is created as "f", renamed to "g" and deleted under
// its new name; replica and upstream are likewise added before they are removed.
TEST_F(LostReplies, ToChangesOfTables) {
  Fid t;
  // Made without a fault, so that the changes below have a table to work on.
  ASSERT_EQ(client->CreateTableRPC("t", root, nullptr, 0600, nullptr, nullptr, &t), 0);
  InodeRef table;
  cluster.tables().AddTable("/rows");
  ASSERT_EQ(client->OpenTable("/rows", &table), 0);
  Fid made;
  ColumnFamilyAttr family, renamed;
  // The number of versions is what later sets this family apart from another one of the same name.
  family.mutable_schfamily()->set_maxversions(3);
  renamed.mutable_schfamily()->set_name("g");
  TableReplicaDesc replica, moved;
  replica.set_clustername("far");
  replica.set_tablepath("/copy");
  replica.set_rstate(REPLICA_STATE_REPLICATING);
  replica.add_qualifiers()->set_family(1);
  moved.set_tablepath("/moved");
  // Describes the replica as it is after the edit, in the same cluster but under the new path,
  // which is how it must be named for removal.
  TableReplicaDesc there = replica;
  there.set_tablepath("/moved");
  TableUpstreamDesc upstream;
  upstream.set_clustername("far");
  upstream.set_tablepath("/source");
  uint64_t version = 0;
  int64_t sum = 0;
  // Nobody knows how a name came to an empty table; makers of tables that have keys do.
  Try({
      {"table", kTableServers, TableCreateProc,
       [&] { return client->CreateTableRPC("u", root, nullptr, 0600, nullptr, nullptr, &made); },
       EEXIST, EEXIST},
      {"name of a table", kFileServers, DirConnectProc,
       [&] {
         // The lost reply belongs to the call that connects the name, a later step than creating
         // the table itself. The maker must recognize its own table under that name and report 0.
         return client->CreatePreSplitTableRPC("v", root, nullptr, 0600, nullptr, nullptr, {},
                                               &made);
       },
       EEXIST},
      {"family", kTableServers, ColumnFamilyCreateProc,
       [&] { return client->CreateColumnFamily(t, "f", family); }, EEXIST},
      {"name of a family", kTableServers, ColumnFamilyModifyProc,
       [&] { return client->ModifyColumnFamily(t, "f", renamed, SPOP_NONE); }, ENOENT},
      {"no family", kTableServers, ColumnFamilyDeleteProc,
       [&] { return client->DeleteColumnFamily(t, "g"); }, ENOENT},
      {"attributes", kTableServers, AttrModifyProc,
       [&] {
         // Even attributes without content are sent as a change, so the procedure is called and
         // its reply can be lost.
         const TableAttr attr;
         return client->ModifyTableAttr(t, &attr, nullptr, false, SPOP_NONE, &version);
       },
       0},
      {"replica", kTableServers, TableReplicaAddProc,
       [&] { return client->AddTableReplica(t, replica, nullptr, &version); }, EEXIST},
      {"place of a replica", kTableServers, TableReplicaEditProc,
       [&] { return client->EditTableReplica(t, "far", "/copy", false, moved, &version); }, ENOENT},
      {"no replica", kTableServers, TableReplicaRemoveProc,
       [&] { return client->RemoveTableReplica(t, there); }, ENOENT},
      {"upstream", kTableServers, TableUpstreamAddProc,
       [&] { return client->AddTableUpstream(t, upstream, &version); }, EEXIST},
      {"no upstream", kTableServers, TableUpstreamRemoveProc,
       [&] { return client->RemoveTableUpstream(t, upstream); }, ENOENT},
      // It would count twice, so its user has to look.
      {"sum", kTableServers, IncrementProc, [&] { return test::Increment(*table, "a", &sum); }, 0,
       ECONNRESET},
  });
  // Two calls were made, and both took effect, though the first reported ECONNRESET. A hidden
  // repetition would have made it 3.
  EXPECT_EQ(sum, 2);
  // The last change of "t" removes the upstream and reports no version. So the version last heard,
  // from adding the upstream, lies one behind the table's.
  EXPECT_EQ(version, cluster.tables().SchemaOf({t.cid, t.cinum, t.uniq})->version - 1);

  // What another has put there is no work of this call.
  ASSERT_EQ(client->AddTableReplica(t, replica, nullptr, &version), 0);
  // Cluster and path stay the same, so just this setting tells the wanted replica from the one in
  // place.
  replica.set_throttle(true);
  cluster.Inject(kTableServers, TableReplicaAddProc, Fault::Lose());
  EXPECT_EQ(client->AddTableReplica(t, replica, nullptr, &version), EEXIST);
  ASSERT_EQ(client->CreateColumnFamily(t, "f", family), 0);
  // The family in place keeps 3 versions and this one asks for 4, so it isn't the same work and
  // EEXIST must come through.
  family.mutable_schfamily()->set_maxversions(4);
  cluster.Inject(kTableServers, ColumnFamilyCreateProc, Fault::Lose());
  EXPECT_EQ(client->CreateColumnFamily(t, "f", family), EEXIST);
  // Now both "f" and "g" exist. The new name alone doesn't prove a rename, as the old one would
  // have to be gone too.
  ASSERT_EQ(client->CreateColumnFamily(t, "g", family), 0);
  cluster.Inject(kTableServers, ColumnFamilyModifyProc, Fault::Lose());
  EXPECT_EQ(client->ModifyColumnFamily(t, "f", renamed, SPOP_NONE), EEXIST);
}

// The topic is created with two partitions, extended to three and then deleted; the cursor and the
// compaction concern the stream as a whole. Extending it to the same number again is no error, so
// both calls yield 0.
TEST_F(LostReplies, ToChangesOfStreams) {
  const standin::Fid stream = cluster.streams().AddStream("/s");
  const std::unique_ptr<SkarelAdmin> admin = SkarelAdmin::GetAdmin(nullptr);
  InodeRef table;
  ASSERT_EQ(client->OpenTable("/s", &table), 0);
  const CursorRow cursor{"c", 7, 1, 2, nullptr, /*isFenced=*/true, /*mayBeFirst=*/true};
  // Returns a function for the list. config is copied into it, because the parameter is gone when
  // Try makes the call; the table is used by reference.
  const auto compact = [&](CompactionConfig config) {
    return [&, config] {
      TableAttr attr;
      attr.mutable_skarelattr()->set_compactionconfig(config);
      // One function serves both settings, but they reach the server as different procedures:
      // enabling adds a replica, and disabling removes one. Hence the two procedures in the list.
      return ChangeTableAttr(*table, attr, {}, false, SPOP_NONE, nullptr);
    };
  };
  Try({
      {"topic", kTableServers, JsonUpdateAndGetProc,
       [&] { return admin->CreateTopic("/s:t", 2, NoTimestampType); }, EEXIST},
      {"partitions", kTableServers, JsonUpdateAndGetProc,
       [&] { return admin->EditTopic("/s:t", 3, NoTimestampType); }, 0},
      {"no topic", kTableServers, JsonUpdateAndGetProc, [&] { return admin->DeleteTopic("/s:t"); },
       ENOENT},
      {"cursor", kTableServers, JsonUpdateAndGetProc, [&] { return StoreCursor(*table, cursor); },
       0},
      {"compaction", kTableServers, TableReplicaAddWithCopyProc, compact(CompactionEnable), 0},
      {"no compaction", kTableServers, TableReplicaRemoveProc, compact(CompactionDisable), 0},
  });
  // The topic's entry can still be read after the deletion. Three feeds show that the repeated
  // request for more partitions didn't add some twice.
  EXPECT_EQ(cluster.streams().Topic(stream, "t")->feedids_size(), 3);
}

// The bucket and the volume go before the account that they belong to. Each operation consists of
// several requests, and the list names the one whose reply is lost; for removing a bucket that is
// an ordinary Rmdir.
TEST_F(LostReplies, ToChangesOfObjectStores) {
  std::string error;
  // Made without a fault, as the bucket and the volume depend on it.
  ASSERT_EQ(client->createS3Account("sales", "acme", {}, &error), 0) << error;
  // Creating the account must have left a volume in the store, or there would be no first element
  // to read.
  const std::string volume = store.volumes.begin()->first;
  Try({
      {"bucket", kFileServers, S3BucketCreateFinishProc,
       [&] {
         return client->createS3Bucket(
             {.parent = "/p", .name = "b", .domain = "sales", .account = "acme"}, &error);
       },
       EEXIST},
      {"no bucket", kFileServers, RmdirProc,
       [&] { return client->removeS3Bucket("b", "sales", &error); }, ENOENT},
      {"no volume", HoststatsProgramId, clustermetrics::ExecuteCommandProc,
       [&] { return client->removeVolume(volume, &error); }, -3},
      {"no account", standin::kAccountServers, S3AccountRemoveConfirmProc,
       [&] { return client->deleteS3Account("sales", "acme", &error); }, ENOENT},
  });
}

}  // namespace
}  // namespace kivo::fs
