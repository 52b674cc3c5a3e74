// The namespace operations on a stand-in cluster, with another client that changes things behind
// this one's back.

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/known_names.h"
#include "fs/client/fileclient/cc/namespace/readdiriter.h"
#include "fs/common/errors.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tier.h"

namespace kivo::fs {
namespace {

using standin::BareUser;
using standin::Fault;
using standin::KivoHome;
using standin::StandInCluster;

// The fid that "/" has to resolve to, and the parent of what the tests make directly in the root.
const Fid kRoot(2049, 16, 2);

class NamespaceTest : public testing::Test {
 protected:
  // How many requests a file server got for the procedure, since the last time of asking.
  uint64_t Calls(int procedure) {
    // Kept apart because the next statement overwrites the remembered total. A call whose result
    // is dropped just sets the count back, and the first call for a procedure also counts what the
    // setup sent.
    const uint64_t before = seen_[procedure];
    return (seen_[procedure] = cluster.calls(standin::kFileServers, procedure)) - before;
  }
  // By default the fault hits a single request. Tests that want it to last pass kAlways, and
  // Heal() ends it.
  void Fail(int procedure, Fault fault, int times = 1) {
    cluster.Inject(standin::kFileServers, procedure, std::move(fault), times);
  }

  // All of these make things that must not exist yet.
  Fid MakeDirs(std::string_view path) {
    Fid fid;
    // EXPECT and not ASSERT, since ASSERT can only be used in functions that return void.
    EXPECT_EQ(client->TraverseAndCreateDirs(path, "", {}, true, &fid), 0) << path;
    return fid;
  }
  Fid MakeFile(const Fid& parent, const std::string& name) {
    InodeRef file;
    EXPECT_EQ(client->Create(parent, name, {}, &file), 0) << name;
    // A failed Create may leave the reference empty, so an empty Fid is returned and nothing null
    // is followed.
    return file ? file->primaryFid_ : Fid();
  }
  void MakeLink(const Fid& parent, const std::string& name, const std::string& target) {
    // createSymlink() takes the target before the name, the other way round than this helper.
    EXPECT_EQ(client->createSymlink(parent, target, name), 0) << name;
  }

  // The fid at the end of a path, or the error in its place as {0, error, 0}.
  Fid Find(std::string_view path, const LookupOptions& options = {}) {
    Fid fid;
    const int err = client->LookupFid(path, &fid, nullptr, nullptr, options);
    // Putting the error into the fid lets one EXPECT_EQ check either outcome: ENOENT, which is 2,
    // comes back as {0, 2, 0}.
    return err == 0 ? fid : Fid(0, err, 0);
  }
  static Fid Error(int err) { return {0, static_cast<uint32_t>(err), 0}; }

  // Declared first because `home` and `other` take its address. Members are destroyed in reverse
  // order, so it also outlives them and the client.
  StandInCluster cluster{{.servers = 2, .replicas = 2, .others = {"faraway"}}};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  BareUser other{&cluster};

 private:
  // The totals at the last time of asking, by procedure. A procedure not asked for yet starts at
  // 0.
  std::map<int, uint64_t> seen_;
};

// One tree with a volume and all sorts of links is built by `client`, and then the same table of
// paths is looked up with the caches in different states.
TEST_F(NamespaceTest, PathsLeadThroughDirectoriesLinksAndVolumes) {
  const Fid c = MakeDirs("/a/b/c");
  const Fid a = Find("/a"), b = Find("/a/b");
  const Fid file = MakeFile(c, "file");
  cluster.AddVolume("vol", "/a/vol");
  const Fid inVolume = MakeDirs("/a/vol/x/y");
  // The volume has a container of its own, so a fid from it shows that the walk really crossed the
  // mount point.
  EXPECT_NE(inVolume.cid, c.cid);
  MakeLink(c, "up", "../../b");
  MakeLink(c, "far-up", "../../../../b");
  // Five steps up from /a/b/c, where three reach the root. The table expects EINVAL for it,
  // whereas "/../a" typed as a path just stays at the root.
  MakeLink(c, "out", "../../../../../b");
  MakeLink(b, "absolute", "/a/vol/x");
  // From /a/vol/x two steps up lead out of the volume to /a, and so to /a/b.
  MakeLink(Find("/a/vol/x"), "home", "../../b");
  // The prefix with the cluster's own name stands for its root, and the slash at the end does no
  // harm.
  MakeLink(b, "here", "/kivo/standin/a/b/");
  MakeLink(b, "root", "/kivo/standin");
  // Begins with the same letters as the own cluster's prefix, yet names another one. The whole
  // component has to match.
  MakeLink(b, "elsewhere", "/kivo/standin2/x");
  // A link in the form of a URI counts as leading elsewhere even though it names this cluster.
  MakeLink(b, "uri", "kivofs://standin/x");
  MakeLink(b, "loop", "loop");
  MakeLink(b, "dangling", "nothing");

  // `trail` is what is left for another cluster to resolve: the link's target plus the rest of the
  // path, so "/kivo/standin2/x" and "y" give "/kivo/standin2/x/y". Cases without one check that it
  // stays empty.
  struct Case {
    const char* path;
    Fid end;
    const char* trail = "";
  };
  // Paths aren't shortened as text beforehand: "/a/b/c/file/.." is ENOTDIR, because ".." is
  // applied to what the walk has reached, and a file has no parent to step to.
  const Case cases[] = {
      {"/", kRoot},
      {"", kRoot},
      {"a//b/", b},
      {"/a/./b/../b/c", c},
      {"/../a", a},
      {"/a/b/c/file", file},
      {"/a/b/c/missing", Error(ENOENT)},
      {"/a/b/c/file/x", Error(ENOTDIR)},
      {"/a/b/c/file/..", Error(ENOTDIR)},
      {"/a/vol/x/y", inVolume},
      {"/a/vol/../b", b},
      {"/a/b/c/up/c/file", file},
      {"/a/b/c/out", Error(EINVAL)},
      {"/a/b/absolute/y", inVolume},
      {"/a/b/absolute/home/c", c},
      {"/a/b/here/c/up/here/c", c},
      {"/a/b/root/a/b", b},
      {"/a/b/elsewhere/y", Error(kErrPathInOtherCluster), "/kivo/standin2/x/y"},
      {"/a/b/uri", Error(kErrPathInOtherCluster), "kivofs://standin/x"},
      {"/a/b/loop", Error(ELOOP)},
      {"/a/b/dangling", Error(ENOENT)},
  };
  // With caches cold, warm, and unused.
  const auto cold = OpenTestClient();
  // `cold` comes twice, so the first round fills the caches that the second one reads. `client`
  // built the tree and knows most names already, hence it is told to skip its cache.
  for (const auto& [asker, skipCache] :
       {std::pair(cold, false), std::pair(cold, false), std::pair(client, true)}) {
    for (const Case& expected : cases) {
      Fid fid;
      std::string trail;
      KivClntFileAttr attr;
      const int err =
          asker->LookupFid(expected.path, &fid, &attr, &trail, {.skipCache = skipCache});
      EXPECT_EQ(err == 0 ? fid : Error(err), expected.end) << expected.path;
      EXPECT_EQ(trail, expected.trail) << expected.path;
      if (err != 0) continue;
      EXPECT_EQ(attr.fid, fid) << expected.path;
      EXPECT_TRUE(attr.valid) << expected.path;
    }
  }
}

// What is put into the caches by hand has to be believed by later lookups, without being checked
// with a server.
TEST_F(NamespaceTest, TheCachesTakeWhatACallerHasLearntElsewhere) {
  // `madeUp` was never made on any server, so a lookup that returns it can only have used the
  // cache.
  const Fid b = MakeDirs("/a/b"), a = Find("/a"), madeUp(b.cid, 9999, 1);
  const uint32_t uid = client->clientUid();
  // The fid given belongs to the parent of the path, here /a/b, and the doubled slash counts as
  // one.
  InsertParentFidCache(*client, "/a/b//c", madeUp, uid);
  // The parent of "/a" is the root, whose fid must not be replaced. The lookup of "/" below checks
  // that.
  InsertParentFidCache(*client, "/a", madeUp, uid);
  EXPECT_EQ(Find("/a/b"), madeUp);
  EXPECT_EQ(Find("/"), kRoot);
  // Names the child again, but what is forgotten is the entry of /a/b. The next lookup then gets
  // the real fid from the server.
  RemoveParentFidCache(*client, "/a/b/c");
  EXPECT_EQ(Find("/a/b"), b);

  PathWalkPlusRequest request;
  PathWalkPlusResponse response;
  // Three names but only two results, as in a walk that ended early: x gets `a`, y gets `madeUp`,
  // and the last name has none and must be left out.
  for (const char* name : {"x", "y", "unresolved"}) request.add_pathcomponents(name);
  for (const Fid& fid : {a, madeUp}) fid.Put(response.add_presult()->mutable_node());
  InsertDirentCache(*client, kRoot, request, response, uid, client->direntCache_->Now());
  EXPECT_EQ(Find("/x/y"), madeUp);
}

TEST_F(NamespaceTest, KnownPathsNeedNoRequest) {
  const Fid c = MakeDirs("/a/b/c");
  const Fid file = MakeFile(c, "file");
  MakeLink(kRoot, "link", "a/b");
  // Drops the requests of the setup from the count.
  Calls(PathWalkPlusProc);
  EXPECT_EQ(Find("/a/b/c/file"), file);
  EXPECT_EQ(Calls(PathWalkPlusProc), 0u);
  // The names behind the link are known, but the link itself has to be resolved by a server once.
  // After that the path through it is remembered as well.
  EXPECT_EQ(Find("/link/c/file"), file);
  EXPECT_EQ(Calls(PathWalkPlusProc), 1u);
  EXPECT_EQ(Find("/link/c/file"), file);
  EXPECT_EQ(Calls(PathWalkPlusProc), 0u);
  // One request serves all four components of the path.
  EXPECT_EQ(Find("/a/b/c/file", {.skipCache = true}), file);
  EXPECT_EQ(Calls(PathWalkPlusProc), 1u);

  // What this client changes counts at once, by whatever path it is known.
  EXPECT_EQ(client->Unlink(c, "file"), 0);
  EXPECT_EQ(Find("/a/b/c/file"), Error(ENOENT));
  EXPECT_EQ(Find("/link/c/file"), Error(ENOENT));
  // The ENOENT just seen for this name must not outlive the new file.
  const Fid again = MakeFile(c, "file");
  EXPECT_EQ(Find("/a/b/c/file"), again);
  std::string path;
  EXPECT_EQ(client->GetMountPath(again, &path), 0);
  EXPECT_EQ(path, "/a/b/c/file");
  // Moves a directory above the file, so the file's own entry is unchanged while its paths are
  // not. That includes the mount path remembered by the call just before.
  EXPECT_EQ(client->Rename(Find("/a"), kRoot, "b", "moved"), 0);
  EXPECT_EQ(Find("/a/b/c/file"), Error(ENOENT));
  EXPECT_EQ(Find("/moved/c/file"), again);
  EXPECT_EQ(client->GetMountPath(again, &path), 0);
  EXPECT_EQ(path, "/moved/c/file");
}

TEST_F(NamespaceTest, ChangesOfOthersAreSeenInTime) {
  // Time stands still until Advance() is called, so entries grow old only where the test wants
  // them to.
  FakeClock clock;
  const Fid a = MakeDirs("/a");
  const Fid old = MakeFile(a, "file");
  EXPECT_EQ(Find("/a/file"), old);

  // Without being asked for the attributes the client can't tell.
  ASSERT_EQ(other.Unlink({a.cid, a.cinum, a.uniq}, "file"), 0);
  EXPECT_EQ(Find("/a/file"), old);
  KivClntFileAttr attr;
  Fid fid;
  // The name is still in the cache, but asking for the attributes brings to light that the file is
  // gone.
  EXPECT_EQ(client->LookupFid("/a/file", &fid, &attr), ENOENT);

  // A path that is asked for all the time is looked up again, too.
  const Fid first = MakeFile(a, "log");
  // The old file lives on as log.1, so its fid stays valid and only a new lookup of the name can
  // show the change.
  ASSERT_EQ(other.Rename({a.cid, a.cinum, a.uniq}, "log", {a.cid, a.cinum, a.uniq}, "log.1"), 0);
  const standin::Fid second = other.Create({a.cid, a.cinum, a.uniq}, "log");
  // Lookups at 0, 1, 2 and 3 seconds still get the old file, and the clock then stands at 4. One
  // more second makes 5 and the name is looked up anew, so being used doesn't prolong an entry's
  // life.
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(Find("/a/log"), first) << i;
    clock.Advance(std::chrono::seconds(1));
  }
  clock.Advance(std::chrono::seconds(1));
  EXPECT_EQ(Find("/a/log"), Fid(second.cid, second.cinum, second.uniq));
}

// Its names are remembered, and this client uses the old file still.
TEST_F(NamespaceTest, AnOpenSeesWhatTheFileOfThatNameIsNow) {
  // With the clock at rest nothing in the caches expires. Whatever an open notices, it has asked
  // for.
  FakeClock clock;
  const Fid a = MakeDirs("/a");
  const standin::Fid directory{a.cid, a.cinum, a.uniq};
  MakeLink(kRoot, "link", "a/file");
  // `held` keeps the inode in use, so the client has attributes of its own that could wrongly be
  // taken for current ones.
  InodeRef held, file;
  ASSERT_EQ(client->Create(a, "file", {}, &held), 0);
  const Fid old = held->primaryFid_;
  // By parent and name, through a link and by plain path. All of them put their result into the
  // same `file`.
  const std::function<int()> opens[] = {
      [&] { return client->OpenFid(a, "file", {}, {}, &file); },
      [&] { return client->Open("/link", &file); },
      [&] { return client->Open("/a/file", &file); },
  };
  uint64_t size = 0;
  for (const auto& open : opens) {
    // The other client appends one byte at offset 0, 1 and 2. `size` has grown by the time it is
    // compared, so the opens have to see 1, 2 and 3.
    ASSERT_EQ(other.Write({old.cid, old.cinum, old.uniq}, size++, "x"), 0);
    ASSERT_EQ(open(), 0);
    EXPECT_EQ(file->fileSize(), size);
  }
  for (const auto& open : opens) {
    ASSERT_EQ(other.Unlink(directory, "file"), 0);
    const standin::Fid made = other.Create(directory, "file");
    // The open replaces what is in `file`, so the former file needs this second reference to stay
    // in use during it.
    held = file;
    ASSERT_EQ(open(), 0);
    EXPECT_EQ(file->primaryFid_, Fid(made.cid, made.cinum, made.uniq));
  }
}

// Also when the link is in a container of which the client knows nothing.
TEST_F(NamespaceTest, WithinAMirrorVolumeLinksLeadToMirrors) {
  // Both ways of meeting a volume link are tried, a listing and a walk. Each must ask diva for the
  // mirror's root container.
  const Fid a = MakeDirs("/a");
  cluster.AddVolume("vol", "/a/vol");
  cluster.tier().settings.isMirror = true;
  // MakeDirs() has already brought the root container into the cache, so its entry is reset for
  // the new setting to be noticed.
  ASSERT_EQ(client->cidCache_->ResetCidCacheEntry(kRoot.cid), 0);
  // Moves the last entry of the reply into a container that this client has no entry for. The
  // listing below is altered in the same way.
  Fail(PathWalkPlusProc, Fault::Alter<PathWalkPlusResponse>([](auto& reply, auto&) {
         reply.mutable_presult()->rbegin()->mutable_node()->set_cid(4711);
       }));
  Fail(ReaddirProc, Fault::Alter<ReaddirResponse>([](auto& reply, auto&) {
         reply.mutable_ent()->rbegin()->mutable_node()->set_cid(4711);
       }));
  // Judges by the latest root lookup that diva got, so one must have been sent before this is
  // called.
  const auto wantedMirror = [&] {
    const auto asked = cluster.requests<diva::ContainerRootLookupRequest>(
        DivaProgramId, diva::ContainerRootLookupProc);
    return asked.back().rootpath() == "vol" && asked.back().wantmirror();
  };
  std::vector<KivClntFileAttr> entries;
  EXPECT_EQ(client->Readdir(a, &entries), 0);
  EXPECT_TRUE(wantedMirror());
  // With the volume forgotten, the walk has to ask for its root container again.
  client->cidCache_->RemoveVolume("vol");
  cluster.tier().settings.isMirror = false;
  Find("/a/vol");
  EXPECT_TRUE(wantedMirror());
}

TEST_F(NamespaceTest, NewEntriesAreToldFromOldOnes) {
  FakeClock clock;  // all in the same instant
  InodeRef file, same;
  KivClntFileAttr wanted;
  wanted.mode = 0640;
  // The mask names only the chunk size, and still the mode has to arrive, as the check of 0640
  // shows.
  wanted.mask = ChunkSizeBit;
  wanted.chunkSize = 1 << 20;
  // Starts at 1, so that the 0 expected below must have been written by the call.
  uint64_t nameSize = 1;
  ASSERT_EQ(client->Create(kRoot, "file", wanted, &file, &nameSize), 0);
  EXPECT_EQ(file->fattr().mode, 0640);
  EXPECT_EQ(file->fattr().chunkSize, 1u << 20);
  EXPECT_EQ(nameSize, 0u);
  // The error comes with the file that is in the way, as the very same inode object.
  EXPECT_EQ(client->Create(kRoot, "file", wanted, &same), EEXIST);
  EXPECT_EQ(same.get(), file.get());

  // The server made it, but the answer was lost.
  Fail(CreateProc, Fault::Drop());
  // The repeated request meets the file that the lost one made. That must count as success and not
  // as EEXIST.
  EXPECT_EQ(client->Create(kRoot, "again", wanted, &file), 0);
  // One for "file", one for the EEXIST, and two for "again", the lost request and its repetition.
  EXPECT_EQ(Calls(CreateProc), 4u);

  Fid directory, found;
  EXPECT_EQ(client->Mkdir(kRoot, "dir", {}, &directory), 0);
  EXPECT_EQ(client->Mkdir(kRoot, "dir", {}, &found), EEXIST);
  EXPECT_EQ(found, directory);
  // Unlike EEXIST for a file, this leaves the caller without a reference, although `file` held one
  // before.
  EXPECT_EQ(client->Create(kRoot, "dir", wanted, &file), EISDIR);
  EXPECT_FALSE(file);
  EXPECT_EQ(client->Mkdir(kRoot, "file", {}, &found), EEXIST);

  // A link to a directory is as good as one.
  MakeLink(kRoot, "to-dir", "dir");
  MakeLink(kRoot, "to-file", "file");
  // Success with the fid of the link's target, whereas the directory's own name gave EEXIST above.
  EXPECT_EQ(client->Mkdir(kRoot, "to-dir", {}, &found), 0);
  EXPECT_EQ(found, directory);
  EXPECT_EQ(client->Mkdir(kRoot, "to-file", {}, &found), EEXIST);

  KivClntFileAttr device, attr;
  device.filesubType = FSTDevChar;
  device.major = 7;
  // A server need not tell what no request asked for.
  const auto tellLess = [](auto& reply, auto&) {
    reply.clear_child();
    reply.clear_postchildattr();
  };
  // The lambda is generic because the replies of both procedures are stripped in the same way.
  // Neither caller asks for the attributes, so their absence must not matter.
  Fail(SymlinkProc, Fault::Alter<SymlinkResponse>(tellLess));
  MakeLink(kRoot, "untold", "file");
  Fail(CreateDevProc, Fault::Alter<CreateDevResponse>(tellLess));
  EXPECT_EQ(client->CreateDevice(kRoot, "untold-device", device), 0);
  EXPECT_EQ(client->CreateDevice(kRoot, "device", device, &attr), 0);
  EXPECT_EQ(attr.fileType, FTDevice);
  EXPECT_EQ(attr.major, 7u);
  // `same` still refers to "file", while `file` has been used for others since. The two links are
  // that name and the new one.
  EXPECT_EQ(client->Link(same->primaryFid_, directory, "name", &attr), 0);
  EXPECT_EQ(attr.nlink, 2);
  EXPECT_EQ(Find("/dir/name"), same->primaryFid_);
}

TEST_F(NamespaceTest, DirectoriesOnTheWayAreMade) {
  Fid fid;
  // With false, missing directories on the way are an error and nothing is made.
  EXPECT_EQ(client->TraverseAndCreateDirs("/a/b", "c", {}, false, &fid), ENOENT);
  // The mode is for the last directory only. /a/b gets 0700, as with 0500 its owner could not have
  // made c in it.
  EXPECT_EQ(client->TraverseAndCreateDirs("/a/b", "c", {.mode = 0500}, true, &fid), 0);
  EXPECT_EQ(Find("/a/b/c"), fid);
  KivClntFileAttr attr;
  EXPECT_EQ(client->GetAttr(fid, &attr), 0);
  EXPECT_EQ(attr.mode, 0500);
  EXPECT_EQ(client->GetAttr(Find("/a/b"), &attr), 0);
  EXPECT_EQ(attr.mode, 0700);
  // x is made although the path leaves it again at once, because ".." needs a directory to start
  // from.
  EXPECT_EQ(client->TraverseAndCreateDirs("/a/x/../y", "", {}, true, &fid), 0);
  EXPECT_EQ(Find("/a/y"), fid);
  EXPECT_NE(Find("/a/x"), Error(ENOENT));

  MakeFile(kRoot, "file");
  // A file in the last place is EEXIST, whether it is part of the path or the separate name.
  // Further up the path it is ENOTDIR, as the third call shows.
  EXPECT_EQ(client->TraverseAndCreateDirs("/file", "", {}, true, &fid), EEXIST);
  EXPECT_EQ(client->TraverseAndCreateDirs("/", "file", {}, true, &fid), EEXIST);
  EXPECT_EQ(client->TraverseAndCreateDirs("/file/x", "", {}, true, &fid), ENOTDIR);
  EXPECT_EQ(client->TraverseAndCreateDirs(std::string(4096, 'x'), "", {}, true, &fid), EINVAL);

  // The parent that the cache knows was replaced by another directory.
  const Fid b = Find("/a/b"), a = Find("/a");
  // From the inside out, since only an empty directory can be removed. This client is told of none
  // of it and goes on knowing the old /a/b.
  ASSERT_EQ(other.Rmdir({b.cid, b.cinum, b.uniq}, "c"), 0);
  ASSERT_EQ(other.Rmdir({a.cid, a.cinum, a.uniq}, "b"), 0);
  const standin::Fid newB = other.Mkdir({a.cid, a.cinum, a.uniq}, "b");
  EXPECT_EQ(client->TraverseAndCreateDirs("/a/b", "d", {}, true, &fid), 0);
  EXPECT_EQ(client->GetAttr(fid, &attr), 0);
  // The success alone would not show where d was made. The parent's uniq tells the new b from the
  // old.
  EXPECT_EQ(attr.parentFid.uniq, newB.uniq);
}

// Neither symbolic links nor mounted volumes may carry the removal out of the tree, and the things
// named "kept" are there to prove it.
TEST_F(NamespaceTest, RecursiveRemovalStaysInItsTree) {
  const Fid outside = MakeDirs("/outside/deep");
  MakeFile(outside, "kept");
  cluster.AddVolume("vol", "/vol");
  MakeFile(Find("/vol"), "kept");
  // Both ways of removing must keep the same rules. They differ only in the error for a directory
  // within itself.
  for (const bool batched : {false, true}) {
    const auto remove = [&](const Fid& parent, const std::string& name) {
      return batched ? client->RmdirsBatched(parent, name) : client->Rmdirs(parent, name);
    };
    const Fid tree = MakeDirs("/tree/a/b/c");
    const Fid top = Find("/tree");
    MakeFile(tree, "file");
    MakeLink(tree, "link", "/outside");
    // A removal takes away the mount point but not the volume, so each round needs a volume name
    // of its own.
    cluster.AddVolume(batched ? "vol1" : "vol2", "/tree/a/mounted");
    const Fid mounted = Find("/tree/a/mounted");
    MakeFile(mounted, "kept");
    MakeLink(kRoot, "link", "/outside");

    // The name itself is a link, which is refused and not followed.
    EXPECT_EQ(remove(kRoot, "link"), ENOTDIR);
    EXPECT_EQ(remove(top, ".."), EINVAL);
    // An empty name means the contents only: the directory itself stays, with its fid.
    EXPECT_EQ(remove(top, ""), 0);
    EXPECT_EQ(Find("/tree"), top);
    EXPECT_EQ(Find("/tree/a"), Error(ENOENT));
    EXPECT_EQ(remove(kRoot, "tree"), 0);
    EXPECT_EQ(Find("/tree"), Error(ENOENT));
    // The path to the volume is gone, so its file is looked up from the fid of the volume's root.
    EXPECT_NE(Find("kept", {.start = &mounted}), Error(ENOENT));
    EXPECT_NE(Find("/outside/deep/kept"), Error(ENOENT));
    EXPECT_EQ(client->Unlink(kRoot, "link"), 0);

    // What can't be removed is told.
    MakeFile(MakeDirs("/tree/x"), "file");
    Fail(UnlinkProc, Fault::Status(EACCES));
    EXPECT_EQ(remove(Find("/tree"), ""), EACCES);
    // Only the one request was refused. The same tree can be removed right after.
    EXPECT_NE(Find("/tree/x/file"), Error(ENOENT));
    EXPECT_EQ(remove(kRoot, "tree"), 0);

    // What seemed to be gone had only moved.
    MakeFile(MakeDirs("/tree"), "file");
    Fail(UnlinkProc, Fault::Status(ESTALE), 2);
    EXPECT_EQ(remove(Find("/tree"), ""), 0);
    EXPECT_EQ(Find("/tree/file"), Error(ENOENT));
    MakeFile(MakeDirs("/tree/x"), "file");
    Fail(UnlinkProc, Fault::Status(ESTALE), 2);
    EXPECT_EQ(remove(kRoot, "tree"), 0);
    MakeFile(MakeDirs("/tree/x"), "file");
    // Two stale answers were overcome above, but four are too many: the removal gives up and the
    // directory that is not empty yet is reported. Calling it again finishes the work.
    Fail(UnlinkProc, Fault::Status(ESTALE), 4);
    EXPECT_EQ(remove(kRoot, "tree"), ENOTEMPTY);
    EXPECT_EQ(remove(kRoot, "tree"), 0);

    // A directory that is said to lie within itself.
    const Fid circle = MakeDirs("/tree/y");
    // Each listed entry gets the fid of /tree/y, so whoever descends into z finds y again without
    // end. Without z there would be no entry to alter.
    Fail(ReaddirProc, Fault::Alter<ReaddirResponse>([&](ReaddirResponse& reply, auto&) {
           for (ReaddirEnt& entry : *reply.mutable_ent()) circle.Put(entry.mutable_node());
         }),
         StandInCluster::kAlways);
    MakeDirs("/tree/y/z");
    EXPECT_EQ(remove(kRoot, "tree"), batched ? ENOTEMPTY : ELOOP);
    // Must come before the round ends, because the fault refers to the local `circle`.
    cluster.Heal();
    EXPECT_EQ(remove(kRoot, "tree"), 0);
  }
}

TEST_F(NamespaceTest, RenamedAndHiddenFilesKeepTheirUsers) {
  client->isFuseClient_ = true;
  const Fid a = MakeDirs("/a"), b = MakeDirs("/b");
  InodeRef file;
  ASSERT_EQ(client->Create(a, "file", {}, &file), 0);
  EXPECT_EQ(client->Rename(a, b, "file", "new"), 0);
  // The first rename took the name away, so the same one has no source any more.
  EXPECT_EQ(client->Rename(a, b, "file", "new"), ENOENT);

  // Removed while it is open: gone with its last user.
  for (const bool usePhantoms : {false, true}) {
    usePhantomFilesDir = usePhantoms;
    // With 250 bytes there is little room up to the usual limit of 255, so a hidden name can't
    // just be this one with a long addition.
    ASSERT_EQ(client->Create(b, std::string(250, 'n'), {}, &file), 0);
    // Copied because hiding gives the inode another name, which the checks below read from
    // file->name().
    const std::string name = file->name();
    // A second reference to the same inode. The hidden file must outlast `file` and vanish only
    // when `marked` is reset too.
    InodeRef marked = client->itab_->MarkDelete(file->primaryFid_, b, name);
    Fid hiddenIn;
    EXPECT_EQ(client->MakeHidden(b, file->primaryFid_, name, &hiddenIn), 0);
    // Without the phantom directory the file is hidden beside its old name, otherwise in a
    // directory of its own.
    EXPECT_EQ(hiddenIn == b, !usePhantoms);
    EXPECT_EQ(Find(name, {.start = &b}), Error(ENOENT));
    EXPECT_EQ(Find(file->name(), {.start = &hiddenIn}), file->primaryFid_);

    // A newer file of that name stays.
    const Fid newer = MakeFile(b, name);
    const std::string hidden = file->name();
    file.Reset();
    EXPECT_NE(Find(hidden, {.start = &hiddenIn}), Error(ENOENT));
    marked.Reset();
    EXPECT_EQ(Find(hidden, {.start = &hiddenIn}), Error(ENOENT));
    EXPECT_EQ(Find(name, {.start = &b}), newer);
    EXPECT_EQ(client->Unlink(b, name), 0);
  }

  // So it does when somebody else was faster, and this user may not look for the directory.
  const Fid newer = MakeFile(b, "name");
  // Makes the client look for the phantom directory again, which the faults then refuse, both the
  // walk to it and the making of it.
  client->RemovePathFromDirentCache("/.kivo_phantom_files_dir");
  Fail(RenameProc, Fault::Status(ENOENT));
  Fail(PathWalkPlusProc, Fault::Status(EACCES));
  Fail(MkdirSUProc, Fault::Status(EACCES));
  Fid hiddenIn;
  // The caller gets the ENOENT of the rename, not the EACCES met while looking for the directory,
  // and the file keeps its name.
  EXPECT_EQ(client->MakeHidden(b, newer, "name", &hiddenIn), ENOENT);
  EXPECT_EQ(Find("name", {.start = &b}), newer);
}

TEST_F(NamespaceTest, AttributesChangeAsAsked) {
  InodeRef file;
  ASSERT_EQ(client->Create(kRoot, "file", {}, &file), 0);
  const Fid fid = file->primaryFid_;
  KivClntFileAttr change, now;
  // Only fields named in the mask count. TruncateBit is the one that makes fileSize part of the
  // change.
  change.mask = ModeBit | MtimeBit | ServerMtimeBit | TruncateBit;
  change.mode = 0600;
  change.mtime = 1'234'567'890'123;
  change.fileSize = 100;
  EXPECT_EQ(client->SetAttr(fid, change, true, &now), 0);
  EXPECT_EQ(now.mode, 0600);
  EXPECT_EQ(now.mtime, change.mtime);
  EXPECT_EQ(now.fileSize, 100u);
  // The inode in use has to follow as well, without being asked for again.
  EXPECT_EQ(file->fileSize(), 100u);

  // A size that could not be changed is still the old one.
  change.mask = TruncateBit;
  change.fileSize = 5;
  Fail(SetattrSUProc, Fault::Status(EACCES));
  EXPECT_EQ(client->SetAttr(fid, change), EACCES);
  EXPECT_EQ(file->fileSize(), 100u);
  change.mask = UserBit;
  change.uid = -1;
  EXPECT_EQ(client->SetAttr(fid, change), EINVAL);

  // What is known of a file in use does for 2 seconds.
  EXPECT_EQ(client->GetAttr(fid, &now), 0);
  // Sets the count back, so that the GetAttr after it can be shown to need no request.
  Calls(GetattrProc);
  EXPECT_EQ(client->GetAttr(fid, &now), 0);
  EXPECT_EQ(Calls(GetattrProc), 0u);
  EXPECT_EQ(client->GetAttr(fid, &now, {.skipCacheRead = true}), 0);
  // With a uniq of 0 the fid is incomplete and a server has to be asked. The answer carries the
  // full one.
  EXPECT_EQ(client->GetAttr({fid.cid, fid.cinum, 0}, &now), 0);
  EXPECT_EQ(now.fid, fid);
  uint64_t size;
  EXPECT_EQ(client->GetFileSize(fid, &size), 0);
  EXPECT_EQ(size, 100u);
  // One each for skipCacheRead, for the incomplete fid and for GetFileSize().
  EXPECT_EQ(Calls(GetattrProc), 3u);

  // An answer that comes late undoes nothing.
  Fail(GetattrProc, Fault::Delay(std::chrono::milliseconds(100)));
  std::thread late([&] {
    KivClntFileAttr old;
    EXPECT_EQ(client->GetAttr(fid, &old, {.skipCacheRead = true}), 0);
  });
  while (Calls(GetattrProc) == 0) std::this_thread::yield();
  // The loop above waits until the server has counted the delayed request. Thus this change is
  // sent after it, but answered before it.
  change.mask = ModeBit;
  change.mode = 0640;
  EXPECT_EQ(client->SetAttr(fid, change), 0);
  // Only after the join has the late answer arrived, with the mode 0600 from before the change.
  // Checking earlier would prove nothing.
  late.join();
  EXPECT_EQ(file->fattr().mode, 0640);

  // No more does one that tells of an error although the change was made.
  Fail(SetattrSUProc,
       Fault::Alter<SetattrResponse>([](SetattrResponse& reply, auto&) { reply.set_status(EIO); }));
  change.mode = 0600;
  EXPECT_EQ(client->SetAttr(fid, change), EIO);
  // After an error the client can't know what holds, so the remembered 0640 is no longer good
  // enough and the server's 0600 must be seen.
  EXPECT_EQ(client->GetAttr(fid, &now), 0);
  EXPECT_EQ(now.mode, 0600);
}

TEST_F(NamespaceTest, ListingsGoOnWhereTheyEnded) {
  const Fid directory = MakeDirs("/dir");
  for (int i = 0; i < 10; ++i) MakeFile(directory, "file" + std::to_string(i));
  cluster.AddVolume("vol", "/dir/vol");
  std::vector<KivClntFileAttr> all, some;
  // Four entries at a time are no limit for the whole: all ten files and the volume have to come.
  ASSERT_EQ(client->Readdir(directory, &all, {.numEntries = 4, .showVols = true}), 0);
  ASSERT_EQ(all.size(), 11u);
  EXPECT_EQ(all[3].name, "file3");
  EXPECT_EQ(all[3].fid, Find("/dir/file3"));
  EXPECT_EQ(all[10].volAttr->volName, "vol");
  EXPECT_EQ(all[10].fid, Find("/dir/vol"));

  // Starts as the opposite of what is expected, so the call must have set it.
  bool eod = true;
  ASSERT_EQ(client->ReaddirLite(directory, &some, {.count = 4}, &eod), 0);
  EXPECT_FALSE(eod);
  ASSERT_EQ(some.size(), 4u);
  // Goes on behind the fourth entry and appends: 4 there already and 7 new ones make 11.
  ASSERT_EQ(client->ReaddirLite(directory, &some, {.cookie = some[3].offset}, &eod), 0);
  EXPECT_TRUE(eod);
  ASSERT_EQ(some.size(), 11u);
  for (int i = 0; i < 11; ++i) EXPECT_EQ(some[i].name, all[i].name);

  // Servers that never come to the end: nothing more, or the same again and again.
  for (const int round : {0, 1, 5}) {
    // Counts replies for the cookies below: round 1 always gives 1, while round 5 gives 2, 3, 4,
    // 5, 1 and then 2 again. Round 0 sends no entries at all.
    int n = 0;
    const auto noEnd = [&](ReaddirResponse& reply, auto&) {
      if (round == 0) reply.clear_ent();
      if (round != 0) reply.mutable_ent()->rbegin()->set_cookie(++n % round + 1);
      reply.set_eod(false);
    };
    Fail(ReaddirProc, Fault::Alter<ReaddirResponse>(noEnd), StandInCluster::kAlways);
    EXPECT_EQ(client->ReaddirLite(directory, &some), EIO);
    cluster.Heal();
  }
}

TEST_F(NamespaceTest, WrongAnswersEndAWalk) {
  MakeDirs("/a/b");
  const auto alter = [&](auto change) {
    Fail(PathWalkPlusProc, Fault::Alter<PathWalkPlusResponse>(
                               [=](PathWalkPlusResponse& reply, auto&) { change(reply); }));
    // The cache is skipped so that a request is sent for certain and meets the fault.
    return Find("/a/b", {.skipCache = true});
  };
  // For two components there come no result, one result too many, and an abort without an error to
  // go with it.
  EXPECT_EQ(alter([](auto& reply) { reply.clear_presult(); }), Error(EIO));
  EXPECT_EQ(alter([](auto& reply) { *reply.add_presult() = reply.presult(0); }), Error(EIO));
  EXPECT_EQ(alter([](auto& reply) { reply.set_pstatus(WalkAbortedOnError); }), Error(EINVAL));

  // Directories that are made, and still are not there.
  Fail(PathWalkPlusProc, Fault::Alter<PathWalkPlusResponse>([](PathWalkPlusResponse& reply, auto&) {
         reply.clear_presult();
         reply.set_status(ENOENT);
         reply.set_pstatus(WalkAbortedOnError);
       }),
       StandInCluster::kAlways);
  Fid made;
  // The directories do get made, but each walk denies it. Trying again has to end at some point,
  // here with ELOOP.
  EXPECT_EQ(client->TraverseAndCreateDirs("/c/../d", "", {}, true, &made), ELOOP);
}

TEST_F(NamespaceTest, AVolumeThatMovedIsFoundAgain) {
  cluster.AddVolume("vol", "/vol");
  const Fid root = Find("/vol");
  const Fid file = MakeFile(root, "file");
  // As if it had been there before. The second container doesn't exist.
  for (const uint32_t before : {2049, 7777}) {
    // Puts a wrong root container in the cache: first the one of the cluster's root, which exists
    // but isn't the volume's, then one that nobody has.
    client->cidCache_->AddVolumeEntry("vol", before);
    // Otherwise the remembered path would give the right answer without using the volume's entry.
    client->DeletePathFromCache("/vol");
    EXPECT_EQ(Find("/vol/file"), file);
  }
  client->cidCache_->AddVolumeEntry("vol", 7777);
  std::vector<KivClntFileAttr> entries;
  EXPECT_EQ(client->Readdir(kRoot, &entries), 0);
  // A listing has to find the volume's new place too, since it reports the root of the volume and
  // not the link.
  EXPECT_TRUE(std::ranges::any_of(entries, [&](const auto& entry) { return entry.fid == root; }));
}

TEST_F(NamespaceTest, WalksVisitWholeTrees) {
  const Fid b = MakeDirs("/a/b");
  MakeFile(b, "c");
  MakeFile(Find("/a"), "d");
  MakeLink(b, "up", "..");  // a circle
  std::vector<std::string> visited;
  // Records each visit and fails at two of them, but asks the iterator to stop at only one.
  const DirEntryCb visit = [&](const DirEntryCtx& entry) {
    visited.push_back(entry.name);
    if (entry.name == "/stop/2") entry.iter.setShouldAbort();
    return entry.name == "/a/b/c" ? EPERM : entry.name == "/stop/2" ? EACCES : 0;
  };
  EXPECT_EQ(ReaddirIter(visit, true, {}).ForEachDirEntry(client, "/a"), EPERM);
  // The EPERM for /a/b/c is kept as the result, yet the walk goes on to /a/b/up and /a/d. The link
  // is visited but not entered, or the circle would never end.
  EXPECT_EQ(visited, (std::vector<std::string>{"/a", "/a/b", "/a/b/c", "/a/b/up", "/a/d"}));

  visited.clear();
  const Fid stop = MakeDirs("/stop");
  for (const char* name : {"1", "2", "3"}) MakeFile(stop, name);
  EXPECT_EQ(ReaddirIter(visit, false, {}).ForEachDirEntry(client, "/stop"), 0);
  EXPECT_EQ(ReaddirIter(visit, true, {}).ForEachDirEntry(client, "/stop"), EACCES);
  // The first "/stop" is from the walk that isn't recursive and visits just the directory itself.
  // The second walk is told to stop at 2, so 3 is missing.
  EXPECT_EQ(visited, (std::vector<std::string>{"/stop", "/stop", "/stop/1", "/stop/2"}));
  EXPECT_EQ(ReaddirIter(visit, true, {}).ForEachDirEntry(client, "/none"), ENOENT);
}

TEST_F(NamespaceTest, LargeDirectoriesAreListedAndRemovedInParts) {
  constexpr int kFiles = 5001;
  const Fid large = MakeDirs("/large");
  // Filled on the cluster directly, so the client knows none of the names beforehand.
  cluster.Fill({large.cid, large.cinum, large.uniq}, kFiles);
  int listed = 0;
  const DirEntryCb count = [&](const DirEntryCtx&) { return ++listed, 0; };
  EXPECT_EQ(ReaddirIter(count, true, {}).ForEachDirEntry(client, "/large"), 0);
  // The directory itself is visited too, hence one more than the files.
  EXPECT_EQ(listed, kFiles + 1);
  EXPECT_EQ(client->RmdirsBatched(kRoot, "large"), 0);
  EXPECT_EQ(Find("/large"), Error(ENOENT));
}

TEST_F(NamespaceTest, ARemovalOutdatesOnlyThePathsThroughThatName) {
  // Keeps entries from growing old, so that only the removals can outdate them.
  FakeClock clock;
  const Fid a = MakeDirs("/a");
  const Fid kept = MakeFile(a, "kept");
  MakeFile(a, "gone");
  MakeLink(kRoot, "link", "a");  // a walk through it always needs a request
  std::string path;
  EXPECT_EQ(Find("/link/kept"), kept);
  // Along with the lookup before it, this fills the caches for the checks after the removal.
  EXPECT_EQ(client->GetMountPath(kept, &path), 0);

  EXPECT_EQ(client->Unlink(a, "gone"), 0);
  // A rename that fails changes nothing and must not outdate anything either.
  EXPECT_EQ(client->Rename(a, a, "none", "other"), ENOENT);
  Calls(PathWalkPlusProc);
  EXPECT_EQ(Find("/link/kept"), kept);
  EXPECT_EQ(client->GetMountPath(kept, &path), 0);
  EXPECT_EQ(Calls(PathWalkPlusProc), 0u);
  // That one is from the first GetMountPath(), before the removal. The second was answered from
  // the cache.
  EXPECT_EQ(Calls(GetPathForFidProc), 1u);

  EXPECT_EQ(client->Unlink(kRoot, "link"), 0);
  // The file is still there, but the path went through the name that was removed.
  EXPECT_EQ(Find("/link/kept"), Error(ENOENT));
}

}  // namespace
}  // namespace kivo::fs
