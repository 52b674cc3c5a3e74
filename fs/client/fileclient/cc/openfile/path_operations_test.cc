// What becomes of files when paths lead to other volumes and other clusters, and when servers
// refuse. The C program's test has the rest.
#include "fs/client/fileclient/cc/openfile/path_operations.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/common/errors.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::StandInCluster;

// Two clusters that know each other, with a client connected to "near" only: whatever reaches
// "far" got there through a path. The clusters come before `home`, which points to them, and the
// client comes last so that it goes first.
class PathOperations : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(connectCluster("near", 0, &client), 0); }

  // Replaces the contents if the file exists, as keepContents is off. A failed assertion leaves
  // only this helper, and the test goes on.
  void Write(const std::string& path, const std::string& text) {
    std::unique_ptr<InodePlus> file;
    ASSERT_EQ(create(client, path, OUTPUT_STREAM, {}, &file), 0) << path;
    EXPECT_EQ(file->write(text.data(), text.size()), text.size());
    EXPECT_EQ(file->closeFile(), 0);
  }

  StandInCluster near{{.name = "near", .others = {"far"}}};
  StandInCluster far{{.name = "far", .others = {"near"}}};
  standin::KivoHome home{{&near, &far}};
  ClientLease client;
};

// Both clusters get a file /d/b/file with different text, so an operation that lost track of the
// cluster would show up in the wrong one.
TEST_F(PathOperations, APathMayEndInAnotherCluster) {
  ASSERT_EQ(createSymlink(client, "/kivo/far/d", "/a/link", true, {}), 0);
  ASSERT_EQ(mkdirs(client, "/a/link/b", {}), 0);
  Write("/a/link/b/file", "far away");
  Write("/d/b/file", "near by");
  EXPECT_EQ(far.Contents("/d/b/file"), "far away");

  KivClntFileAttr change;
  change.mode = 0600;
  change.mask = ModeBit;
  EXPECT_EQ(setattr(client, "/a/link/b/file", change), 0);
  // The first 3 bytes of "far away" remain.
  EXPECT_EQ(truncate(client, "/a/link/b/file", 3), 0);
  EXPECT_EQ(far.Contents("/d/b/file"), "far");
  Located found;
  EXPECT_EQ(lookupattr(client, "/a/link/b/file", &found), 0);
  EXPECT_EQ(found.client->clusterName_, "far");
  EXPECT_EQ(found.attr.mode & 0777, 0600);

  // Neither file is lost by a move that is none.
  EXPECT_EQ(rename(client, "/a/link/b/file", "/d/b/file"), kErrPathInOtherCluster);
  // Both paths go through the link into the same cluster, so this is an ordinary rename there.
  EXPECT_EQ(rename(client, "/a/link/b/file", "/a/link/b/moved"), 0);
  EXPECT_EQ(far.Contents("/d/b/moved"), "far");
  EXPECT_EQ(remove(client, "/a/link/b/moved", false), 0);
  EXPECT_EQ(far.Contents("/d/b/moved"), std::nullopt);
  EXPECT_EQ(near.Contents("/d/b/file"), "near by");
}

// The target names a server's host and port instead of a cluster, and the client must find out by
// itself that this is "far". Its directory /d is made only by the write.
TEST_F(PathOperations, ALinkMayNameAHostOfAnotherCluster) {
  const std::string target = "kivofs://127.0.0.1:" + std::to_string(far.diva(0).port()) + "/d";
  ASSERT_EQ(createSymlink(client, target, "/link", true, {}), 0);
  Write("/link/file", "far away");
  EXPECT_EQ(far.Contents("/d/file"), "far away");
}

TEST_F(PathOperations, ANewFileGetsTheDirectoriesItNeeds) {
  std::unique_ptr<InodePlus> file;
  ASSERT_EQ(create(client, "/a/b/file", INPUT_STREAM, {.mode = 0450}, &file), 0);
  Located found;
  // The directories get the file's 0450 with 0300 added, thus 0750, while the file keeps 0450 as
  // it is.
  for (const auto& [made, mode] : {std::pair("/a", 0750), {"/a/b", 0750}, {"/a/b/file", 0450}}) {
    EXPECT_EQ(lookupattr(client, made, &found), 0);
    EXPECT_EQ(found.attr.mode & 0777, mode) << made;
  }
  // The directory of "./file", when the working directory is not there yet.
  for (const char* path : {"/c/./file", "/d/e/../file"}) {
    EXPECT_EQ(create(client, path, INPUT_STREAM, {}, &file), 0) << path;
  }
  // The directory is there already, and mkdirs must accept that also for a path that ends in "..".
  EXPECT_EQ(mkdirs(client, "/d/e/..", {}), 0);

  // Somebody else puts another directory in its place.
  ClientLease other;
  // A separate instance, so that `client` does not learn of these changes from its own caches.
  ASSERT_EQ(connectCluster("near", 0, &other, {.newInstance = true}), 0);
  ASSERT_EQ(createSymlink(client, "/a", "/link", true, {}), 0);
  // The same directory by its plain path, with a slash at the end, through a link and by way of
  // "..".
  for (const std::string directory : {"/a/b", "/a/b/", "/link/b", "/kivo/../a/b"}) {
    std::vector<KivClntFileAttr> entries;
    // In the first round the listing is what meets the replaced directory; in the second the write
    // meets it first, and the listing must then show its file.
    for (const size_t there : {0, 1}) {
      ASSERT_EQ(remove(other, "/a", true), 0);
      ASSERT_EQ(mkdirs(other, "/a/b", {}), 0);
      if (there) Write(directory + "/file", "new");
      EXPECT_EQ(readdirplus(client, directory, {}, &entries), 0) << directory;
      EXPECT_EQ(entries.size(), there) << directory;
    }
  }
}

// Another client puts something else in the place of what this one remembers.
TEST_F(PathOperations, NoFileIsHarmedInPlaceOfAnother) {
  ClientLease other;
  ASSERT_EQ(connectCluster("near", 0, &other, {.newInstance = true}), 0);
  // Leaves "new" at `path` and the "old" file under a name with ".1", while `client` may still
  // remember the old fid. `moved` is the file itself or a directory above it: for "/a/file" and
  // "/a" the old file ends up as /a.1/file, and a new /a is made.
  const auto replace = [&](const std::string& path, const std::string& moved) {
    Write(path, "old");
    Located found;
    // Puts the old file into what the client remembers; without this the test would prove nothing.
    ASSERT_EQ(Locate(client, path, &found), 0);
    ASSERT_EQ(rename(other, moved, moved + ".1"), 0);
    std::unique_ptr<InodePlus> file;
    ASSERT_EQ(create(other, path, OUTPUT_STREAM, {}, &file), 0);
    EXPECT_EQ(file->write("new", 3), 3);
    EXPECT_EQ(file->closeFile(), 0);
  };
  replace("/log", "/log");
  Write("/log", "newer");
  EXPECT_EQ(near.Contents("/log"), "newer");
  EXPECT_EQ(near.Contents("/log.1"), "old");

  // What was to be removed is gone, and there is something new.
  near.Inject(standin::kFileServers, UnlinkProc, Fault::Status(ENOENT));
  // The ENOENT must reach the caller. A second try by name would remove the new file, which is
  // somebody else's.
  EXPECT_EQ(remove(client, "/log", false), ENOENT);
  EXPECT_EQ(near.Contents("/log"), "newer");

  replace("/cut", "/cut");
  EXPECT_EQ(truncate(client, "/cut", 1), 0);
  EXPECT_EQ(near.Contents("/cut"), "n");

  replace("/emptied", "/emptied");
  KivClntFileAttr change;
  change.mask = TruncateBit;
  EXPECT_EQ(setattr(client, "/emptied", change), 0);
  // A truncation by the remembered fid would have emptied the renamed file instead.
  EXPECT_EQ(near.Contents("/emptied.1"), "old");

  replace("/linked", "/linked");
  replace("/e/file", "/e");
  // Here both the file and the directory that receives the name have been replaced.
  EXPECT_EQ(createHardlink(client, "/linked", "/e"), 0);
  EXPECT_EQ(near.Contents("/e/linked"), "new");

  replace("/secret", "/secret");
  change.mode = 0600;
  change.mask = ModeBit;
  EXPECT_EQ(setattr(client, "/secret", change), 0);
  Located found;
  EXPECT_EQ(lookupattr(other, "/secret", &found), 0);
  EXPECT_EQ(found.attr.mode & 0777, 0600);

  replace("/a/file", "/a");
  // The parent is what was replaced this time, so a remove in the remembered directory would hit
  // /a.1/file.
  EXPECT_EQ(remove(client, "/a/file", false), 0);
  EXPECT_EQ(near.Contents("/a/file"), std::nullopt);
  EXPECT_EQ(near.Contents("/a.1/file"), "old");

  replace("/b/file", "/b");
  EXPECT_EQ(rename(client, "/b/file", "/moved"), 0);
  EXPECT_EQ(near.Contents("/moved"), "new");

  replace("/c/d/file", "/c");
  // The directory to be emptied is looked up without the cache, so the one now under /c.1 keeps
  // its file.
  EXPECT_EQ(removeRecursive(client, "/c/d"), 0);
  EXPECT_EQ(near.Contents("/c.1/d/file"), "old");
}

TEST_F(PathOperations, AFileIsCutOnceNobodyHasItOpen) {
  std::unique_ptr<InodePlus> file;
  ASSERT_EQ(create(client, "/file", OUTPUT_STREAM, {}, &file), 0);
  EXPECT_EQ(file->write("cont", 4), 4);
  // The refusal must not disturb the writer, who goes on below: "cont" and "ents" make 8 bytes, of
  // which 6 are kept after the close.
  EXPECT_EQ(truncate(client, "/file", 3), EBUSY);
  EXPECT_EQ(file->write("ents", 4), 4);
  // Without a flush, bytes may still be on their way; the truncation must have them arrive before
  // it cuts.
  EXPECT_EQ(file->closeFile(/*flush=*/false), 0);
  EXPECT_EQ(truncate(client, "/file", 6), 0);
  EXPECT_EQ(near.Contents("/file"), "conten");

  // What never arrived is no part of it: no zeros take its place, and a full volume can be freed.
  const auto cutAfter = [&](int refusal, uint64_t size) {
    EXPECT_EQ(create(client, "/file", OUTPUT_STREAM, {.keepContents = true}, &file), 0);
    near.Inject(FileServerProgramId, FileWriteMCProc, Fault::Status(refusal));
    // The write and the close report success although the server refuses the bytes, so only the
    // truncation can meet the refusal.
    EXPECT_EQ(file->pwrite(6, "lost", 4), 4);
    EXPECT_EQ(file->closeFile(/*flush=*/false), 0);
    return truncate(client, "/file", size);
  };
  // With "lost" stored the file would have 10 bytes and could be cut to 8. It still has 6, so 8
  // lies past its end.
  EXPECT_EQ(cutAfter(EPERM, 8), EPERM);
  EXPECT_EQ(cutAfter(ENOSPC, 3), 0);
  EXPECT_EQ(near.Contents("/file"), "con");
}

TEST_F(PathOperations, APathLeadsToWhatIsThereNow) {
  // Lets what the client remembers grow older without any real waiting.
  FakeClock clock(NowMillis());
  ClientLease other;
  ASSERT_EQ(connectCluster("near", 0, &other, {.newInstance = true}), 0);
  Located found;
  std::vector<KivClntFileAttr> entries;
  std::vector<Block> blocks;
  std::unique_ptr<InodePlus> file;
  // Each of these must succeed although the fids it may remember are gone. The rename comes last,
  // as the check after the loop looks for its result.
  const std::function<int()> kUses[] = {
      [&] { return lookupattr(client, "/file", &found); },
      [&] { return truncate(client, "/file", 1); },
      [&] { return getBlockInfo(client, "/file", 0, 1, {}, &blocks); },
      [&] { return open(client, "/file", INPUT_STREAM, &file); },
      [&] { return createHardlink(client, "/file", "/directory"); },
      [&] { return readdirplus(client, "/directory", {}, &entries); },
      [&] { return rename(client, "/file", "/directory"); },
  };
  for (const auto& use : kUses) {
    // Both are known here, and then somebody else puts others in their place.
    Write("/file", "old");
    ASSERT_EQ(mkdirs(client, "/directory", {}), 0);
    // Has the client remember both fids before they become invalid.
    for (const char* path : {"/file", "/directory"}) EXPECT_EQ(lookupattr(client, path, &found), 0);
    ASSERT_EQ(remove(other, "/directory", true), 0);
    ASSERT_EQ(mkdirs(other, "/directory", {}), 0);
    ASSERT_EQ(remove(other, "/file", false), 0);
    ASSERT_EQ(create(other, "/file", OUTPUT_STREAM, {}, &file), 0);
    EXPECT_EQ(file->write("new", 3), 3);
    EXPECT_EQ(file->closeFile(), 0);
    clock.Advance(std::chrono::seconds(3));
    // The difference of the pointers is the index of the use that failed.
    EXPECT_EQ(use(), 0) << &use - kUses;
    // The use that opens leaves its file open; it is closed before the next round replaces the
    // file.
    file.reset();
  }
  EXPECT_EQ(near.Contents("/directory/file"), "new");
}

TEST_F(PathOperations, WhatCannotBeMovedReplacesNothing) {
  near.AddVolume("other", "/volume");
  Write("/volume/file", "there");
  Write("/file", "here");
  Write("/third", "third");
  // A rename can't cross volumes, and the file in the way must survive the attempt.
  EXPECT_EQ(rename(client, "/file", "/volume/file"), EXDEV);
  EXPECT_EQ(near.Contents("/volume/file"), "there");

  // Of the destination it can't be told whether it is a directory to move into.
  ASSERT_EQ(mkdirs(client, "/a", {}), 0);
  ASSERT_EQ(mkdirs(client, "/b", {}), 0);
  near.Inject(standin::kFileServers, PathWalkPlusProc, Fault::Status(EIO));
  // Only an answer that the destination isn't there may count as its absence; any other error ends
  // the rename. The second call, with the fault used up, moves /a into /b.
  EXPECT_EQ(rename(client, "/a", "/b"), EIO);
  EXPECT_EQ(rename(client, "/a", "/b"), 0);
  Located found;
  EXPECT_EQ(lookupattr(client, "/b/a", &found), 0);

  // Of two who move or remove the same, only one hears of success.
  for (const int procedure : {RenameProc, RmdirProc}) {
    near.Inject(standin::kFileServers, procedure, Fault::Status(ENOENT));
  }
  // The injected answers say that somebody else was faster. Nothing was really moved or removed,
  // so /b/a is still there for the steps below.
  EXPECT_EQ(rename(client, "/b/a", "/c"), ENOENT);
  EXPECT_EQ(remove(client, "/b/a", false), ENOENT);

  // Nor is what has been moved or removed taken for missing because the answer is lost, also if
  // another client has just made it.
  ASSERT_EQ(lookupattr(client, "/b/a", &found), 0);
  ASSERT_EQ(lookupattr(client, "/b", &found), 0);
  const standin::Fid directory{found.fid.cid, found.fid.cinum, found.fid.uniq};
  standin::BareUser other(&near);
  ASSERT_EQ(other.Rmdir(directory, "a"), 0);
  ASSERT_NE(other.Mkdir(directory, "a").cid, 0u);
  near.Inject(standin::kFileServers, RenameProc, Fault::Drop());
  // The rename is recognized as done by the fid of what was moved. That must be the fid of the new
  // directory, so MoveTo looks it up without the cache.
  EXPECT_EQ(rename(client, "/b/a", "/c"), 0);
  near.Inject(standin::kFileServers, RmdirProc, Fault::Drop());
  EXPECT_EQ(remove(client, "/c", false), 0);
  EXPECT_EQ(lookupattr(client, "/c", &found), ENOENT);

  // A server that does not replace files itself, and at first refuses the second try as well.
  for (const int refusal : {EXDEV, 0}) {
    near.Inject(standin::kFileServers, RenameProc, Fault::Status(EEXIST));
    if (refusal) near.Inject(standin::kFileServers, RenameProc, Fault::Status(refusal), 1, 1);
    // After EEXIST the old file is moved aside and the rename tried again. If that fails with
    // EXDEV, the old file gets its name back and "/third" still reads "third"; if it works, the
    // old file is unlinked.
    EXPECT_EQ(rename(client, "/file", "/third"), refusal);
    EXPECT_EQ(near.Contents("/third"), refusal ? "third" : "here");
  }
  std::vector<KivClntFileAttr> left;
  // The name under which the old file waited must be gone after both outcomes.
  ASSERT_EQ(client->Readdir(client->KnownRootFid(), &left), 0);
  for (const KivClntFileAttr& entry : left) EXPECT_FALSE(entry.name.starts_with(".fuse"));
}

TEST_F(PathOperations, RemovingTheLinkToAVolumeLeavesTheVolume) {
  near.AddVolume("other", "/volume");
  near.AddVolume("other2", "/kept");
  Write("/volume/file", "safe");
  std::string path;
  Located found;
  ASSERT_EQ(lookupattr(client, "/volume/file", &found), 0);
  // The way back from a fid must cross from the volume's root to the place where it is mounted.
  EXPECT_EQ(GetPathFromFid(client, found.fid, &path), 0);
  EXPECT_EQ(path, "/volume/file");

  // Even a recursive remove only unlinks here, since the entry is that of a volume and not of a
  // plain directory.
  EXPECT_EQ(remove(client, "/volume", true), 0);
  EXPECT_EQ(lookupattr(client, "/volume", &found), ENOENT);
  // The servers' own tree is read directly, so their lock is needed. The volume can no longer be
  // reached by path, but its root must still have the one file.
  std::lock_guard lock(near.mutex);
  const auto* volume = near.FindVolume(0, "other");
  EXPECT_EQ(near.tree.Find(standin::FileTree::Root(volume->cids[0]))->entries.size(), 1);
}

// Chunks of 65536 bytes split 200,000 bytes into three full ones, up to 196,608, and a shorter
// fourth. The range of 2 bytes from 65,535 touches two chunks, one that reaches past the end stops
// at the last, and one of length 0 still gives a block.
TEST_F(PathOperations, EveryChunkOfAFileHasItsHosts) {
  const std::string text(200'000, 'x');
  std::unique_ptr<InodePlus> file;
  ASSERT_EQ(create(client, "/file", OUTPUT_STREAM, {.chunkSize = 65536}, &file), 0);
  EXPECT_EQ(file->write(text.data(), text.size()), text.size());
  EXPECT_EQ(file->closeFile(), 0);
  const struct {
    uint64_t start, length;
    size_t blocks;
  } kCases[] = {{0, 200'000, 4}, {0, 1, 1}, {65'535, 2, 2}, {199'999, 1'000'000, 1}, {5, 0, 1}};
  for (const auto& test : kCases) {
    std::vector<Block> blocks;
    EXPECT_EQ(getBlockInfo(client, "/file", test.start, test.length, {}, &blocks), 0);
    EXPECT_EQ(blocks.size(), test.blocks) << test.start;
    for (const Block& block : blocks) EXPECT_EQ(block.hosts.size(), 1);
  }
  std::vector<Block> blocks;
  // The last byte is at 199,999, so a range from 200,000 starts behind the file.
  EXPECT_EQ(getBlockInfo(client, "/file", 200'000, 1, {}, &blocks), ENODATA);
  // A directory gives one block wherever the range starts.
  EXPECT_EQ(getBlockInfo(client, "/", 5, 10, {}, &blocks), 0);
  EXPECT_EQ(blocks.size(), 1);

  // From now on each lookup answer lacks the master of its first container.
  near.Inject(DivaProgramId, diva::ContainerLookupProc,
              Fault::Alter<diva::ContainerLookupResponse>(
                  [](auto& reply, auto&) { reply.mutable_containers(0)->clear_mserver(); }),
              StandInCluster::kAlways);
  // The first client may remember the master from its writes; a new instance has to ask.
  ClientLease other;
  ASSERT_EQ(connectCluster("near", 0, &other, {.newInstance = true}), 0);
  EXPECT_EQ(getBlockInfo(other, "/file", 0, 200'000, {}, &blocks), 0);
  for (const Block& block : blocks) EXPECT_EQ(block.hosts.size(), 1) << "to read takes no master";
  const uint64_t lookups = near.calls(DivaProgramId, diva::ContainerLookupProc);
  EXPECT_EQ(getBlockInfo(other, "/file", 0, 200'000, {}, &blocks), 0);
  // Asking again costs exactly one more lookup for the whole range, not one for each of the four
  // blocks.
  EXPECT_EQ(near.calls(DivaProgramId, diva::ContainerLookupProc), lookups + 1);
}

// Reading gives EINVAL and writing EISDIR, as OpenWithRights chooses by whether the rights include
// AccessModify.
TEST_F(PathOperations, ADirectoryIsNotOpened) {
  std::unique_ptr<InodePlus> file;
  EXPECT_EQ(open(client, "/kivo", INPUT_STREAM, &file), EINVAL);
  EXPECT_EQ(create(client, "/kivo", OUTPUT_STREAM, {}, &file), EISDIR);
}

TEST_F(PathOperations, AFileThatGoesJustWhenItIsToBeOverwrittenIsMadeAnew) {
  Write("/file", "old");
  // The file stays where it is, so making it fails with EEXIST while looking it up says ENOENT.
  // The create must then start over instead of returning that error.
  near.Inject(standin::kFileServers, PathWalkPlusProc, Fault::Status(ENOENT), 2);
  Write("/file", "new");
  EXPECT_EQ(near.Contents("/file"), "new");
}

// The truncation must be sent even though there is nothing to cut, as it is what moves the time on
// from 1000.
TEST_F(PathOperations, OverwritingAnEmptyFileChangesItsTime) {
  Write("/file", "");
  KivClntFileAttr old;
  old.mask = MtimeBit;
  old.mtime = 1000;
  ASSERT_EQ(setattr(client, "/file", old), 0);
  Write("/file", "");
  Located found;
  ASSERT_EQ(lookupattr(client, "/file", &found), 0);
  EXPECT_GT(found.attr.mtime, old.mtime);
}

}  // namespace
}  // namespace kivo::fs
