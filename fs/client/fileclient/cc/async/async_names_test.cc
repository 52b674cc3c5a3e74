// What only the entries with a callback have. namespace/model_test.cc holds both forms to the same
// results, access/access_test.cc does so for policies.
#include "fs/client/fileclient/cc/async/test_callback.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/damage.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;
using standin::StandInCluster;
using Creds = const CredentialsMsg*;

// The first number is the container: a test below moves container 2049, and another asks for the
// same fid in container 7777, which belongs to no volume there.
const Fid kRoot(2049, 16, 2);

// The group is the uid plus 1000, so 1001 gets 2001. It can't be left out: the entries that create
// something refuse credentials without a group.
CredentialsMsg User(uint32_t uid) {
  CredentialsMsg creds;
  creds.set_uid(uid);
  creds.add_gids(uid + 1000);
  return creds;
}

// With a single thread to serve them, an operation that blocks its thread holds up the others, so
// a test can notice it. The executor is started here, while the argument for OpenTestClient is
// evaluated, and so before the client is opened.
KivClientInitParams WithOneThreadOfEachKind() {
  KivClientInitParams settings;
  settings.dbAsyncWorkThreads = 1;
  EXPECT_EQ(AsyncTaskExecutor::Init(1), 0);
  return settings;
}

// The helpers pass `end...` as the last three arguments of an entry: callback, its argument and
// work area. CallBack waits for the error and returns it, while StartCall returns a future at
// once, so that several operations can be under way together. With StartCall, whatever the entry
// doesn't copy must live until the future is ready.
class AsyncNamesTest : public testing::Test {
 protected:
  int Lookup(const char* path, Fid* fid, Creds creds = nullptr, char** trail = nullptr) {
    return CallBack([&](auto... end) {
      client->LookupFid(path, nullptr, trail, fid, true, nullptr, nullptr, nullptr, nullptr, false,
                        false, false, creds, end...);
    });
  }
  Fid Mkdir(const Fid& parent, const char* name, int mode = 0777, Creds creds = nullptr) {
    Fid made;
    EXPECT_EQ(CallBack([&](auto... end) {
                client->Mkdir(parent, name, 0, mode, &made, true, 0, nullptr, nullptr, nullptr,
                              false, creds, end...);
              }),
              0);
    return made;
  }
  // `wanted` is gone before the operation ends, which is allowed because Create copies the
  // attributes. `name` and `file` are not copied, so they must stay valid until the future has
  // been waited for.
  std::future<int> StartCreate(const Fid& parent, const char* name, InodeRef* file = nullptr,
                               Creds creds = nullptr, const char* path = nullptr) {
    KivClntFileAttr wanted;
    wanted.mode = 0600;
    return StartCall([&](auto... end) {
      client->Create(parent, name, wanted, path, file, nullptr, nullptr, creds, end...);
    });
  }
  int Symlink(const Fid& parent, const char* target, const char* name, Creds creds = nullptr) {
    return CallBack([&](auto... end) {
      client->CreateSymlink(parent, target, name, nullptr, nullptr, creds, end...);
    });
  }
  // Reads the whole directory, not one part of it, and shows volume links as such. `entries` is
  // filled while the caller goes on, so it may be neither read nor destroyed before the future is
  // ready.
  std::future<int> StartListing(const Fid& directory, std::vector<KivClntFileAttr>* entries) {
    return StartCall([&](auto... end) {
      client->Readdir(directory, nullptr, entries, true, false, true, false, nullptr, 0, true, 0,
                      nullptr, nullptr, end...);
    });
  }
  // Who sent the requests of a procedure, in their order.
  template <class Request>
  std::vector<uint32_t> Senders(int procedure) {
    std::vector<uint32_t> uids;
    for (const Request& request : cluster.requests<Request>(kFileServers, procedure)) {
      uids.push_back(request.creds().uid());
    }
    return uids;
  }

  // The order of the members matters: `home` is given the address of `cluster`, and the client is
  // opened when both exist. Destruction runs backwards, so the client goes while its servers are
  // still there.
  FakeClock clock;
  StandInCluster cluster{{.servers = 2, .replicas = 2, .others = {"far"}}};
  standin::KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client =
      OpenTestClient(TestClientOptions(nullptr, WithOneThreadOfEachKind()));
  const CredentialsMsg ann = User(1001), bob = User(1002);
};

TEST_F(AsyncNamesTest, NobodyIsServedInAnothersName) {
  using Uids = std::vector<uint32_t>;
  // Mode 0700 shuts bob out of the directory. Whatever he reaches below it in this test must come
  // by a fid or an open file, not by a path.
  const Fid own = Mkdir(kRoot, "ann", 0700, &ann);
  InodeRef file;
  // The absolute path is remembered for the new file, which is why ann's first lookup below is
  // answered without a single path walk at the servers.
  ASSERT_EQ(StartCreate(own, "file", &file, &ann, "/ann/file").get(), 0);
  EXPECT_EQ(file->fattr().gid, 2001);
  ASSERT_EQ(Symlink(kRoot, "/ann/file", "link", &bob), 0);

  Fid fid;
  EXPECT_EQ(Lookup("/ann/file", &fid, &ann), 0);
  EXPECT_EQ(cluster.calls(kFileServers, PathWalkPlusProc), 0u);
  // Ann asks first each time, so her answer is already known when bob asks for the same path. He
  // must still get EACCES, both directly and through the link that he made himself.
  for (const char* path : {"/ann/file", "/link"}) {
    EXPECT_EQ(Lookup(path, &fid, &ann), 0) << path;
    EXPECT_EQ(Lookup(path, &fid, &bob), EACCES) << path;
  }
  // One request from each of them: the target that was read for ann is not handed to bob without
  // asking in his name.
  EXPECT_EQ(Senders<ReadlinkRequest>(ReadlinkProc), (Uids{1001, 1002}));

  // The thread's user counts as it is at the entry, and the queue's thread keeps no user.
  std::future<int> asBob;
  {
    // The identity ends with this block, before the result is waited for. The create must
    // therefore use the user noted at the entry, not the one the thread has when the task runs.
    const ScopedIdentity thread(1002, 2002);
    asBob = StartCreate(own, "other");
  }
  EXPECT_EQ(asBob.get(), EACCES);
  EXPECT_EQ(StartCreate(kRoot, "third").get(), 0);
  // Bob's refused create counts too, as it did reach a server. The third one carries the user of
  // the process, so nothing of bob stayed behind on the thread that ran his task.
  EXPECT_EQ(Senders<CreateRequest>(CreateProc), (Uids{1001, 1002, getuid()}));

  // Removed while it is open: hidden, opened by its fid and read, and gone with the last close.
  fid = file->primaryFid_;
  char bytes[] = "hello";
  const iovec vector{bytes, 5};
  {
    // WriteBuffered is given no credentials, so the thread's identity says whose write it is. The
    // data is sent as ann's even though bob's close flushes it, which the check of the write
    // requests below relies on.
    const ScopedIdentity thread(1001, 2001);
    ASSERT_EQ(client->WriteBuffered(*file, 0, {&vector, 1}, {}), 5);
  }
  client->itab_->MarkDelete(fid, own, "file");
  Fid hiddenIn;
  ASSERT_EQ(
      CallBack([&](auto... end) { client->MakeHidden(own, fid, "file", &hiddenIn, &ann, end...); }),
      0);
  EXPECT_EQ(Lookup("/ann/file", &hiddenIn, &ann), ENOENT);
  InodeRef again;
  // A fid needs no name, so this works although the path is gone. It also adds a second user of
  // the file, so that the close of `file` in the next step is not the last one and removes
  // nothing.
  ASSERT_EQ(CallBack([&](auto... end) { client->Open(fid, true, &again, &bob, end...); }), 0);
  EXPECT_EQ(CallBack([&](auto... end) { client->Close(std::move(file), true, &bob, end...); }), 0);
  EXPECT_EQ(cluster.Contents("/ann/" + again->name()), "hello");
  // The vector used for writing also serves for reading. Clearing the bytes makes sure that the
  // "hello" checked below comes from the read.
  std::fill_n(bytes, 5, 0);
  bool eof;
  EXPECT_EQ(CallBack([&](auto... end) {
              YormComms::FileRead(*client, *again, 0, {&vector, 1}, &eof, {}, &ann, end...);
            }),
            5);
  EXPECT_STREQ(bytes, "hello");
  // This gives up the last reference, and the callback comes only after the unlink. That is why
  // the request can be counted right away and the fid is already stale in the last check.
  EXPECT_EQ(CallBack([&](auto... end) { client->ReleaseInode(std::move(again), &ann, end...); }),
            0);
  EXPECT_EQ(Senders<UnlinkRequest>(UnlinkProc), Uids{1001});
  EXPECT_EQ(Senders<WriteFileRequest>(FileWriteMCProc), Uids{1001});
  EXPECT_EQ(CallBack([&](auto... end) { client->Open(fid, true, &again, &ann, end...); }), ESTALE);
}

TEST_F(AsyncNamesTest, ARemovalStaysInItsTree) {
  const Fid tree = Mkdir(kRoot, "tree"), outside = Mkdir(kRoot, "outside");
  cluster.AddVolume("vol", "/tree/mounted");
  Fid mounted;
  // The fid of the volume's root has to be fetched now, since the path to it disappears with the
  // tree.
  ASSERT_EQ(Lookup("/tree/mounted", &mounted), 0);
  ASSERT_EQ(Symlink(Mkdir(tree, "a"), "/outside", "link"), 0);
  // Each of the three directories gets one file. After the removal `outside` and `mounted` must
  // still have exactly that one, which shows that neither the symbolic link nor the volume link
  // was followed.
  for (const Fid& directory : {tree, outside, mounted})
    EXPECT_EQ(StartCreate(directory, "f").get(), 0);

  EXPECT_EQ(CallBack([&](auto... end) { client->Rmdirs(kRoot, "tree", nullptr, end...); }), 0);
  Fid fid;
  EXPECT_EQ(Lookup("/tree", &fid), ENOENT);
  for (const Fid& kept : {outside, mounted}) {
    std::vector<KivClntFileAttr> entries;
    EXPECT_EQ(StartListing(kept, &entries).get(), 0);
    EXPECT_EQ(entries.size(), 1u);
  }
}

TEST_F(AsyncNamesTest, AFileIsMadeOnceAndOnlyItsMakerIsToldSo) {
  // The hook spoils the answer to a create that the server has already handled, and moves the
  // container as well. The client has to ask again and meets its own file, yet must report 0 and
  // not EEXIST.
  cluster.Inject(kFileServers, CreateProc, {.after = [&](standin::Call& call) {
                   call.delivery.cut = 0;
                   cluster.MoveContainer(2049, {1, 0});
                 }});
  InodeRef mine, found;
  EXPECT_EQ(StartCreate(kRoot, "file", &mine, &ann).get(), 0);
  EXPECT_GT(cluster.calls(kFileServers, CreateProc), 1u);
  // With EEXIST the output is filled all the same, and with the very inode that the maker holds,
  // not with a second one for the same file.
  EXPECT_EQ(StartCreate(kRoot, "file", &found, &bob).get(), EEXIST);
  EXPECT_EQ(found.get(), mine.get());

  std::vector<std::future<int>> makers;  // all in the same instant
  for (int i = 0; i < 8; ++i) makers.push_back(StartCreate(kRoot, "race"));
  // A future gives its result only once, so all eight are collected in this single pass. One maker
  // is told 0, and the other seven must get an error.
  EXPECT_EQ(std::ranges::count_if(makers, [](auto& maker) { return maker.get() == 0; }), 1);
}

TEST_F(AsyncNamesTest, AQueueServesOthersWhileAListingWaitsForTheDiva) {
  const Fid waits = Mkdir(kRoot, "waits"), other = Mkdir(kRoot, "other");
  cluster.AddVolume("vol", "/waits/vol");
  std::promise<void> asked, released;
  // A promise can be set only once and gives out its future only once, so this hook must run for
  // just one request. It holds back the answer until the test sets `released`.
  cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc, {.after = [&](standin::Call&) {
                   asked.set_value();
                   released.get_future().wait();
                 }});
  std::vector<KivClntFileAttr> withVolume, entries;
  std::future<int> listing = StartListing(waits, &withVolume);
  // Without this wait the calls below could finish before the listing has got as far as asking,
  // and the test would prove nothing.
  asked.get_future().wait();
  // If the listing kept its thread while it waits, this create and the next listing could not end,
  // as the answer is released only after both.
  EXPECT_EQ(StartCreate(other, "file").get(), 0);
  EXPECT_EQ(StartListing(other, &entries).get(), 0);
  released.set_value();
  ASSERT_EQ(listing.get(), 0);
  ASSERT_EQ(withVolume.size(), 1u);
  EXPECT_EQ(withVolume[0].fileType, FTVolLink);
  EXPECT_EQ(withVolume[0].volAttr->volName, "vol");
}

TEST_F(AsyncNamesTest, ArgumentsAreCheckedAndOutputsFitted) {
  int err = 0;
  // CallBack brings a work area of its own, so the call without one is written out here. The
  // callback runs inside the call, which makes it right to read `err` directly afterwards.
  client->Unlink(
      kRoot, "a", nullptr, [](void* arg, int e) { *static_cast<int*>(arg) = e; }, &err, nullptr);
  EXPECT_EQ(err, EINVAL);
  EXPECT_EQ(StartCreate(kRoot, nullptr).get(), EINVAL);
  const CredentialsMsg withoutGroup;
  EXPECT_EQ(StartCreate(kRoot, "a", nullptr, &withoutGroup).get(), EINVAL);
  Fid fid;
  // Most entries take the calling thread's user when credentials are missing, but MakeHidden
  // refuses.
  EXPECT_EQ(
      CallBack([&](auto... end) { client->MakeHidden(kRoot, kRoot, "a", &fid, nullptr, end...); }),
      EINVAL);

  char* trail = nullptr;
  EXPECT_EQ(Lookup("/kivo/far/a", &fid, nullptr, &trail), kErrPathInOtherCluster);
  EXPECT_STREQ(trail, "/kivo/far/a");
  free(trail);

  // Only as far as `end`; the second time from the cache.
  const char* path = "/kivo/far/a";
  KivClntFileAttr attr;
  // `end` points at the last character that counts, not behind it: path + 4 is the "o" of "/kivo",
  // so the walk stops before the name of the other cluster. The first round skips the cache but
  // leaves the answer there for the second.
  for (const bool skipCache : {true, false}) {
    bool fromCache = false;
    EXPECT_EQ(CallBack([&](auto... end) {
                client->PathWalk(path, path + 4, nullptr, &fid, true, nullptr, &attr, nullptr,
                                 &fromCache, false, skipCache, false, nullptr, end...);
              }),
              0);
    EXPECT_EQ(fromCache, !skipCache);
    EXPECT_EQ(attr.fileType, FTDirectory);
  }

  // One part of a listing, with the dots.
  std::vector<KivClntFileAttr> entries;
  // Cookie 0 starts at the beginning. Of the three entries asked for, two are the dots, so
  // entries[2] is the first real one. `eod` starts as true, so that false shows it was written.
  const uint64_t cookie = 0;
  bool eod = true;
  EXPECT_EQ(CallBack([&](auto... end) {
              client->Readdir(fid, nullptr, &entries, false, false, true, true, &cookie, 4096,
                              false, 3, &eod, nullptr, end...);
            }),
            0);
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_FALSE(eod);
  // Six bytes have room for five characters and the closing zero, which is just "/kivo".
  char target[6];
  EXPECT_EQ(CallBack([&](auto... end) {
              client->Readlink(entries[2].fid, target, sizeof target, nullptr, end...);
            }),
            0);
  EXPECT_STREQ(target, "/kivo");

  // A reply that reports success but lacks the attributes must end in an error, not in empty
  // attributes for the caller.
  cluster.Inject(kFileServers, GetattrProc,
                 Fault::Alter<GetattrResponse>([](auto& reply, auto&) { reply.clear_attr(); }));
  EXPECT_EQ(CallBack([&](auto... end) {
              client->DoGetAttr(fid, &attr, nullptr, false, nullptr, end...);
            }),
            EIO);
}

TEST_F(AsyncNamesTest, SpaceIsThatOfTheQuotaOrElseOfTheCluster) {
  // `used` starts at 1 because the expected value is 0, which would otherwise pass without having
  // been written.
  uint64_t capacity = 0, used = 1;
  const auto ask = [&](const Fid& fid) {
    return CallBack(
        [&](auto... end) { client->GetDiskStatusForFid(fid, &capacity, &used, &ann, end...); });
  };
  {
    std::lock_guard lock(cluster.mutex);
    // 100 MB are 100 * 1024 * 1024 = 104857600 bytes, the capacity expected for the root.
    // Container 7777 has no quota to go by, so the cluster's 2^40 bytes are told.
    cluster.volumes.begin()->second.quotaMb = 100;
  }
  EXPECT_EQ(ask(kRoot), 0);
  EXPECT_EQ(capacity, 104857600u);
  EXPECT_EQ(used, 0u);
  EXPECT_EQ(ask({7777, 16, 2}), 0);
  EXPECT_EQ(capacity, uint64_t{1} << 40);
  cluster.Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Status(EACCES));
  EXPECT_EQ(ask({7777, 16, 2}), EACCES);
  EXPECT_EQ(cluster.requests<diva::ClusterInfoRequest>(DivaProgramId, diva::ClusterInfoProc)
                .back()
                .creds()
                .uid(),
            1001u);
}

// A second callback would find its work area freed, and none leaves the test waiting.
TEST_F(AsyncNamesTest, EveryOperationEndsOnceWhateverServersAnswer) {
  cluster.AddPolicy("hr");
  cluster.AddVolume("vol", "/vol");
  client->cidCache_->hardMount_ = false;
  standin::Damage damage(1);
  // The fault applies to every procedure for the whole test; damage.Set changes what it does from
  // step to step.
  cluster.Inject(StandInCluster::kAny, StandInCluster::kAny, damage.fault(),
                 StandInCluster::kAlways);
  for (int round = 0; round < 40; ++round) {
    damage.Set(0, false);
    // In round 7 the path is "/7/link/x". It leads through the symbolic link made below to "/vol",
    // so the lookup has to cope with damage on the way through a link and into another volume.
    const std::string name = std::to_string(round), link = '/' + name + "/link/x";
    Fid in, fid;
    if (client->Mkdir(kRoot, name, {}, &in) != 0) in = kRoot;  // it may have been misled before
    damage.Set(2, false);
    KivClntFileAttr attr, device;
    device.filesubType = FSTDevPipe;
    attr.mask = ModeBit;
    std::vector<KivClntFileAttr> entries;
    GetXAttrResponse value;
    InodeRef file;
    uint64_t size;
    int bits;
    const char* const policy = "security.kivo.policy";
    // Here and below the results are ignored, since under damage an operation may fail or succeed.
    // What counts is that each callback comes. Without a file, `fid` keeps its default value and
    // the later calls are tried with that.
    StartCreate(in, "file", &file).get();
    if (file) fid = file->primaryFid_;
    Symlink(in, "/vol", "link");
    CallBack([&](auto... end) { client->SetAttr(in, &attr, true, &attr, true, nullptr, end...); });
    CallBack([&](auto... end) {
      client->CreateDevice(in, "pipe", device, nullptr, &attr, nullptr, end...);
    });
    CallBack([&](auto... end) { client->Link(fid, in, "hard", &attr, nullptr, end...); });
    CallBack([&](auto... end) { client->Rename(in, in, "file", "moved", nullptr, end...); });
    CallBack([&](auto... end) { client->SetXAttr(in, policy, "hr", nullptr, nullptr, end...); });
    CallBack([&](auto... end) { client->GetXAttr(in, policy, &value, nullptr, end...); });
    CallBack([&](auto... end) { client->ListXAttr(in, nullptr, nullptr, end...); });
    CallBack(
        [&](auto... end) { client->GetUserPermission(in, AccessFull, &bits, nullptr, end...); });
    CallBack([&](auto... end) { client->GetDiskStatusForFid(in, &size, &size, nullptr, end...); });
    Lookup(link.c_str(), &fid);
    StartListing(kRoot, &entries).get();
    CallBack([&](auto... end) { client->Rmdirs(kRoot, name.c_str(), nullptr, end...); });
  }
  // Ends the damage while `damage` still exists, because the client and the cluster of the fixture
  // outlive this local object.
  cluster.Heal();
}

}  // namespace
}  // namespace kivo::fs
