#include "include/kivo/kvtable.h"

#include <condition_variable>
#include <deque>
#include <future>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;

class KvTable : public testing::Test {
 protected:
  int Init(KVTable<unsigned>& opened, const char* name = "kv", FSKeyType type = UintKey) {
    return opened.Init(client.get(), "/", name, type, &creds, queue.get());
  }
  // Opens the table and stores "value" under the keys 0 to keys - 1. It uses EXPECT because
  // gtest's ASSERT macros need a function that returns void.
  Fid Fill(unsigned keys) {
    EXPECT_EQ(Init(table), 0);
    for (unsigned key = 0; key < keys; ++key) EXPECT_EQ(table.Insert(key, "value", 5), 0);
    FidMsg fid;
    EXPECT_EQ(table.GetKVFid(&fid), 0);
    return fid;
  }
  template <class Reply, class Change>
  void Alter(int procedure, Change change) {
    cluster.Inject(kFileServers, procedure,
                   Fault::Alter<Reply>([=](Reply& reply, auto&) { change(reply); }));
  }

  // Members are built from top to bottom and destroyed in reverse: home takes the cluster's
  // address, and the queue is made from the client, so the order has to stay.
  FakeClock clock;
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client = OpenTestClient();
  std::shared_ptr<RpcEventQueue> queue = NewRpcEventQueue(client.get());
  CredentialsMsg creds;
  KVTable<unsigned> table;
};

TEST_F(KvTable, OpensNothingButItsStore) {
  // A closed table answers EPERM to the direct form and EINVAL to the soft one.
  EXPECT_EQ(table.Insert(1, "", 0), EPERM);
  EXPECT_EQ(table.SyncDelete(1), EINVAL);
  EXPECT_EQ(Init(table, ""), EINVAL);
  EXPECT_EQ(Init(table, "kv", VarKey), EINVAL);
  Fid directory;
  ASSERT_EQ(client->Mkdir(client->GetRootFid(), "dir", {}, &directory), 0);
  // The name exists but is a directory, so the type check at the end of FindOrCreate refuses it.
  EXPECT_EQ(Init(table, "dir"), EINVAL);

  // Only a name that is known to be missing is made; one that another has just made is opened.
  cluster.Inject(kFileServers, PathWalkPlusProc, Fault::Status(EACCES));
  EXPECT_EQ(Init(table), EACCES);
  EXPECT_EQ(cluster.calls(kFileServers, CreateKvstoreProc), 0u);
  // The create call is disturbed, yet Init inside Fill has to return 0.
  cluster.Inject(kFileServers, CreateKvstoreProc, Fault::Drop());
  const Fid fid = Fill(1);
  EXPECT_EQ(Init(table), EEXIST);
  KivClntFileAttr attr;
  ASSERT_EQ(client->GetAttr(fid, &attr), 0);
  EXPECT_EQ(attr.mode, 0660u);

  KVTable<unsigned> withoutQueue;
  ASSERT_EQ(withoutQueue.Init(client.get(), "/", "other", LongKey, &creds, nullptr), 0);
  EXPECT_EQ(withoutQueue.Insert(1, "", 0), 0);
  EXPECT_EQ(withoutQueue.SyncInsert(1, "", 0), EINVAL);
}

// Each turn makes /dir anew, so the path stays while the directory behind it is another one. In
// the second turn a cached lookup would lead to the directory removed in the first; Init and
// IsEmpty skip the cache for this reason.
TEST_F(KvTable, ADirectoryThatAnotherHasReplacedIsFoundAtOnce) {
  standin::BareUser other{&cluster};
  for (int turn = 0; turn < 2; ++turn) {
    const standin::Fid directory = other.Mkdir(other.root(), "dir");
    KVTable<unsigned> opened;
    EXPECT_EQ(opened.Init(client.get(), "/dir", "kv", UintKey, &creds, nullptr), 0);
    bool empty = false;
    EXPECT_EQ(opened.IsEmpty(client.get(), "/dir", "kv", &empty), 0);
    EXPECT_TRUE(empty);
    // The store goes first, since rmdir needs an empty directory.
    ASSERT_EQ(other.Unlink(directory, "kv"), 0);
    ASSERT_EQ(other.Rmdir(other.root(), "dir"), 0);
  }
}

TEST_F(KvTable, TellsOfShortBuffersAndFailedMutations) {
  Fill(1);
  char value[5] = "none";
  // Room for 4 bytes against a stored 5: the soft lookup leaves value alone and sets length to 5,
  // so the same variable makes the next lookup fit. That one fills the whole array without a
  // terminating null, hence the string built from value and length.
  size_t length = 4;
  EXPECT_EQ(table.SyncLookup(0, value, &length), ERANGE);
  EXPECT_STREQ(value, "none");
  EXPECT_EQ(table.Lookup(0, value, &length), 0);
  EXPECT_EQ(std::string(value, length), "value");

  // The reply itself arrives; just the status inside it is an error, which Mutate has to pass on.
  Alter<KvStoreMultiopResponse>(
      KvMultiopProc, [](auto& reply) { reply.mutable_kvstoreoperrorinfo()->set_status(EDQUOT); });
  EXPECT_EQ(table.Insert(1, "x", 1), EDQUOT);
}

// One work area serves both deletes, the second after the first has reported its failure.
TEST_F(KvTable, ACallbackReachesAServerThatWasDown) {
  Fill(1);
  KVStoreMultiopWA wa;
  const auto remove = [&] {
    std::promise<int> result;
    // The promise is moved out before it is set, because remove may return and destroy result as
    // soon as the future is ready. Having no captures, the lambda converts to a plain function
    // pointer and gets its state through arg.
    const auto tell = [](void* arg, int err) {
      std::promise(std::move(*static_cast<std::promise<int>*>(arg))).set_value(err);
    };
    // Taken before the start, because the callback leaves result empty when it moves from it.
    std::future<int> told = result.get_future();
    table.DeleteAsync(0, tell, &result, &wa);
    return told.get();
  };
  cluster.server(0).StopAndWait();
  EXPECT_NE(remove(), 0);
  cluster.server(0).Start();
  EXPECT_EQ(remove(), 0);
}

TEST_F(KvTable, AScanEndsWhateverTheServerSays) {
  const Fid fid = Fill(20);
  KvList list;
  // The first reply holds 7 of the 20 entries and says in two ways, by status and by hasmore, that
  // more follow. Losing one of them changes nothing; losing both ends the scan at 7. A missing
  // cookie, or one that names key 0 where the scan began, gives EPROTO and no entries, since the
  // scan could not advance.
  const std::tuple<std::function<void(KvstoreScanResponse&)>, int, int> cases[] = {
      {[](auto&) {}, 0, 20},
      {[](auto& reply) { reply.set_status(0); }, 0, 20},
      {[](auto& reply) { reply.clear_hasmore(); }, 0, 20},
      {[](auto& reply) { reply.clear_cookie(); }, EPROTO, 0},
      {[](auto& reply) { reply.mutable_cookie()->set_intkey(0); }, EPROTO, 0},
      {[](auto& reply) { reply.set_status(0), reply.clear_hasmore(); }, 0, 7}};
  const KvStoreKey first = table.BuildMinKVKey();
  for (const auto& [change, code, entries] : cases) {
    Alter<KvstoreScanResponse>(KvstoreScanProc, change);
    EXPECT_EQ(client->ScanKV(fid, "kv", &first, nullptr, 0, false, &list), code);
    EXPECT_EQ(list.entries_size(), entries);
  }
  // A limit of 9 is more than one reply of 7 brings, so it has to be kept across replies.
  EXPECT_EQ(client->ScanKV(fid, nullptr, nullptr, nullptr, 9, false, &list), 0);
  EXPECT_EQ(list.entries_size(), 9);
  KvstoreScanResponse batch;
  EXPECT_EQ(client->ScanKVBatch(fid, first, nullptr, &batch), 0);
  // ENOSPC in the reply says that more entries follow; the call itself has returned 0.
  EXPECT_EQ(batch.status(), ENOSPC);

  int turn = 0;
  // The cookies go a, b, a, b. Each differs from the one before, so a check against the previous
  // cookie alone would let the scan circle.
  const auto circle = [&turn](auto& reply, auto&) {
    reply.set_status(ENOSPC);
    reply.mutable_cookie()->Clear();
    reply.mutable_cookie()->set_varkey(++turn % 2 ? "a" : "b");
  };
  cluster.Inject(kFileServers, KvstoreScanProc, Fault::Alter<KvstoreScanResponse>(circle), 8);
  EXPECT_EQ(client->ScanKV(fid, "kv", nullptr, nullptr, 0, false, &list), EPROTO);
}

TEST_F(KvTable, AScannerTakesOneBatchAtATimeAndGoesOnAfterAFailure) {
  Fill(10);
  struct Results {
    std::mutex mutex;
    std::condition_variable told;
    // A queue rather than a single value, because two Next calls are made before the first code is
    // read.
    std::deque<int> codes;
  } results;
  const auto tell = [](void* arg, int err) {
    auto& to = *static_cast<Results*>(arg);
    // Notifying under the lock keeps the waiting test from going on, and destroying results,
    // before notify_one is done.
    std::lock_guard lock(to.mutex);
    to.codes.push_back(err);
    to.told.notify_one();
  };
  const auto next = [&] {
    std::unique_lock lock(results.mutex);
    results.told.wait(lock, [&] { return !results.codes.empty(); });
    const int code = results.codes.front();
    return results.codes.pop_front(), code;
  };
  KVScanner<unsigned> scanner;
  KvList list;
  ASSERT_EQ(scanner.Init(&table, &creds, client.get(), queue.get(), &list, nullptr, tell, &results),
            0);
  EXPECT_EQ(scanner.DoScan(), EINVAL);
  {
    // While the cluster's mutex is held the first Next cannot finish, so the second is turned away
    // and its ENODEV comes first. The ENOSPC of the first follows once the lock is released.
    std::lock_guard silence(cluster.mutex);
    scanner.Next();
    scanner.Next();
    EXPECT_EQ(next(), ENODEV);
  }
  EXPECT_EQ(next(), ENOSPC);
  cluster.Inject(kFileServers, KvstoreScanProc, Fault::Status(EACCES));
  // Of the 10 entries the first batch took 7. The failed scan does not lose its place: the next
  // one brings the last 3, and one more an empty list.
  for (const auto& [code, entries] : {std::pair{EACCES, 0}, {0, 3}, {0, 0}}) {
    scanner.Next();
    EXPECT_EQ(next(), code);
    EXPECT_EQ(list.entries_size(), entries);
  }
}

// The table is opened under one identity and used outside it, each time after the leaves have been
// ended, so neither operation can lean on a leave from Init.
TEST(KvTables, StayOpenForLongerThanALeaveLasts) {
  standin::StandInCluster cluster{{.serverKey = standin::RandomBytes(32)}};
  standin::KivoHome home{{&cluster}};
  home.GiveTickets({.uid = 4711, .mayActForOthers = true});
  const std::shared_ptr<KivClient> client = OpenTestClient();
  CredentialsMsg creds;
  ASSERT_EQ(client->AddCredentials(&creds, "daemon"), 0);
  const std::shared_ptr<RpcEventQueue> queue = NewRpcEventQueue(client.get());
  KVTable<unsigned> table;
  // The identity ends with this block; the insert and the lookup below run without it.
  if (const ScopedIdentity asDaemon(1); true) {
    // Ends the leaves after each path walk, so also between the lookups within Init, until Heal
    // takes the fault away.
    cluster.Inject(kFileServers, PathWalkPlusProc,
                   {.after = [&](standin::Call&) { cluster.callers().EndLeaves(); }},
                   cluster.kAlways);
    ASSERT_EQ(table.Init(client.get(), "/", "kv", UintKey, &creds, queue.get()), 0);
    cluster.Heal();
  }
  cluster.callers().EndLeaves();
  EXPECT_EQ(table.Insert(1, "late", 4), 0);
  cluster.callers().EndLeaves();
  char value[4];
  size_t length = sizeof value;
  EXPECT_EQ(table.SyncLookup(1, value, &length), 0);
}

}  // namespace
}  // namespace kivo::fs
