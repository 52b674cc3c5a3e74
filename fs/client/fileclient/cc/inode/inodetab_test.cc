#include "fs/client/fileclient/cc/inode/inodetab.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

const Fid kFile(2049, 40, 1);

// The tests pass different sizes to see whose attributes won: 100 by default, 200 or 300 for a
// rival answer.
KivClntFileAttr Attrs(FileType type, int subtype = 0, uint64_t size = 100) {
  KivClntFileAttr attr;
  attr.valid = true;
  attr.fileType = type;
  attr.filesubType = static_cast<FileSubType>(subtype);
  attr.fileSize = size;
  return attr;
}

class InodeTabTest : public testing::Test {
 protected:
  // True if the cache would answer for the file now. The `false` leaves out the shorter limit of a
  // FUSE mount.
  bool IsKnown(const Fid& fid) {
    KivClntFileAttr attr;
    return table.FillFattrFromInodeCache(fid, &attr, false);
  }

  // Members are built in this order and destroyed in reverse: the clock outlasts the client, and
  // `table` is bound once the client exists.
  FakeClock clock;
  KivClient client{"cluster"};
  InodeTab& table = *client.itab_;
};

TEST_F(InodeTabTest, UsersOfAFileShareItsInode) {
  InodeRef one = table.CreateOrUpdate(kFile, Attrs(FTRegular));
  // kIfNew leaves the attributes of an existing inode alone, so the size stays 100 until the
  // default update below makes it 200.
  const InodeRef other =
      table.CreateOrUpdate(kFile, Attrs(FTRegular, 0, 200), InodeTab::Update::kIfNew);
  EXPECT_EQ(one.get(), other.get());
  EXPECT_EQ(other->fileSize(), 100);
  table.CreateOrUpdate(kFile, Attrs(FTRegular, 0, 200));
  EXPECT_EQ(other->fileSize(), 200);

  // Also when what is known of the file is no longer true.
  table.Invalidate(kFile, false);
  EXPECT_TRUE(IsKnown(kFile));
  table.Invalidate(kFile, true);
  EXPECT_FALSE(IsKnown(kFile));
  one->SetAttrsFromMsg(AttrMsg(), /*touch=*/false);  // of a write, which doesn't tell the size
  EXPECT_FALSE(IsKnown(kFile));
  EXPECT_EQ(table.Lookup(kFile).get(), one.get());
  table.Refresh(kFile, Attrs(FTRegular));
  EXPECT_TRUE(IsKnown(kFile));
  const uint64_t asked = table.Now();
  table.Invalidate(kFile, true);
  // Asked for before the invalidation: its size of 300 is taken, but the file stays unknown until
  // an answer with a later stamp comes.
  table.Refresh(kFile, {Attrs(FTRegular, 0, 300), asked});  // an answer that comes late
  EXPECT_FALSE(IsKnown(kFile));
  EXPECT_EQ(one->fileSize(), 300);
  table.Refresh(kFile, {Attrs(FTRegular), table.Now()});
  EXPECT_TRUE(IsKnown(kFile));
}

// Many ask at once, and answers come in any order.
TEST_F(InodeTabTest, NoAnswerUndoesWhatIsNewer) {
  const uint64_t before = table.Now();
  InodeRef file = table.CreateOrUpdate(kFile, {Attrs(FTRegular, 0, 200), table.Now()});
  table.Refresh(kFile, {Attrs(FTRegular, 0, 100), before});
  EXPECT_EQ(file->fileSize(), 200);
  uint64_t listed = 100;
  // The listing was asked for before the 200 was learned, so the caller's 100 is what gets
  // corrected.
  table.CorrectFileSize(kFile, before, &listed);
  EXPECT_EQ(listed, 200);

  // The answer to a truncation counts, whoever else has asked meanwhile. Another change's may be
  // older than what was told since: the next user asks.
  AttrMsg message;
  message.set_size(0);
  table.Changed(kFile, {message, before}, /*resized=*/true);
  EXPECT_EQ(file->fileSize(), 0);
  const uint64_t changing = table.Now();
  table.Refresh(kFile, {Attrs(FTRegular, 0, 300), table.Now()});
  // The message still says 0, but its stamp precedes that of the 300 and it is not from a resize,
  // so 300 stays.
  table.Changed(kFile, {message, changing}, /*resized=*/false);
  EXPECT_EQ(file->fileSize(), 300);
  EXPECT_FALSE(IsKnown(kFile));

  // Nor does the next user of the file believe what was asked for before this client changed it,
  // whether somebody used it then or not.
  for (const bool isInUse : {true, false}) {
    const uint64_t asked = table.Now();
    // In the second pass the last reference goes before the change, so the table has to remember a
    // change to a file that nobody holds.
    if (!isInUse) file.Reset();
    table.Changed(kFile, {message, table.Now()}, /*resized=*/true);
    // In the first pass this drops the last reference, so that the next line opens the file anew,
    // with a stamp older than the change.
    file.Reset();
    file = table.CreateOrUpdate(kFile, {Attrs(FTRegular), asked});
    EXPECT_FALSE(IsKnown(kFile)) << isInUse;
  }
  table.Refresh(kFile, {Attrs(FTRegular), table.Now()});
  EXPECT_TRUE(IsKnown(kFile));
}

TEST_F(InodeTabTest, RemembersTablesAndStripeletsOnly) {
  const Fid table1(2049, 41, 1), stripelet(2049, 42, 1);
  // The returned references are dropped at once, so what is known afterwards is what the table
  // keeps for unused files.
  table.CreateOrUpdate(kFile, Attrs(FTRegular), InodeTab::Update::kTouch);
  table.CreateOrUpdate(table1, Attrs(FTKvstore, FSTKvTable), InodeTab::Update::kTouch);
  table.CreateOrUpdate(stripelet, Attrs(FTRegular, FSTRegStripelet), InodeTab::Update::kTouch);
  EXPECT_FALSE(IsKnown(kFile));
  EXPECT_TRUE(IsKnown(table1));
  EXPECT_TRUE(IsKnown(stripelet));
  clock.Advance(std::chrono::seconds(3));
  EXPECT_TRUE(IsKnown(table1));
  EXPECT_FALSE(IsKnown(stripelet));
  table.Refresh(stripelet, Attrs(FTRegular, FSTRegStripelet));
  EXPECT_TRUE(IsKnown(stripelet));
  uint64_t size;
  EXPECT_FALSE(table.FileSizeFromCache(stripelet, &size));  // nobody uses it

  // The longest unused go first.
  for (uint32_t i = 0; i < InodeTab::MaxInodeCount - 1; ++i) {
    table.CreateOrUpdate(Fid(2050, i, 1), Attrs(FTKvstore, FSTKvTable));
  }
  EXPECT_FALSE(IsKnown(table1));
  EXPECT_TRUE(IsKnown(stripelet));
  // On a held inode `false` left the attributes known, as in the first test; an unused one is
  // forgotten.
  table.Invalidate(stripelet, false);
  EXPECT_FALSE(IsKnown(stripelet));
}

TEST_F(InodeTabTest, KeepsAttributesUpToDate) {
  const InodeRef file = table.CreateOrUpdate(kFile, Attrs(FTRegular), InodeTab::Update::kTouch);
  file->SetName(Fid(2049, 16, 2), "name");
  AttrMsg message;
  message.set_size(400);
  message.mutable_mtime()->set_sec(1);
  // The cached mtime is in milliseconds: 1 s gives 1000, and 19 units of 100 microseconds give
  // 1.9, cut to 1, hence 1001.
  message.mutable_mtime()->set_husec(19);
  table.Refresh(kFile, message);
  EXPECT_EQ(file->fileSize(), 400);
  EXPECT_EQ(file->fattr(&KivClntFileAttr::mtime), 1001);
  EXPECT_EQ(file->fattr(&KivClntFileAttr::fileType), FTRegular);
  // The message now means 1 ms, and an earlier mtime does not replace a later one.
  message.mutable_mtime()->set_sec(0);
  table.UpdateFattrMTime(kFile, message);
  EXPECT_EQ(file->fattr(&KivClntFileAttr::mtime), 1001);
  // This setter does not shrink a file: 300 is below 400, so 400 stands.
  EXPECT_EQ(file->set_filesize(300), 400);
  EXPECT_EQ(file->name(), "name");

  // A FUSE mount hears of other clients' changes within 2 seconds.
  KivClntFileAttr attr;
  clock.Advance(std::chrono::seconds(2));
  EXPECT_TRUE(table.FillFattrFromInodeCache(kFile, &attr, true));
  clock.Advance(std::chrono::seconds(1));
  EXPECT_FALSE(table.FillFattrFromInodeCache(kFile, &attr, true));
  EXPECT_TRUE(table.FillFattrFromInodeCache(kFile, &attr, false));

  uint64_t changedFrom;
  const uint64_t version = file->version(&changedFrom);
  EXPECT_EQ(changedFrom, ~uint64_t{0});
  // The change at 1000 lies behind the end at 400, so the gap counts as changed too and the lower
  // position is reported.
  table.IncrementVersion(kFile, 1000);
  EXPECT_EQ(file->version(&changedFrom), version + 1);
  EXPECT_EQ(changedFrom, 400);
}

TEST_F(InodeTabTest, CountsChunks) {
  constexpr uint64_t kChunk = 256 << 20;
  struct Case {
    uint64_t chunkSize, size, start, len;
    bool inPrimary, usePrimary;
    uint64_t chunks;
  };
  // Four chunks count as 5 when the primary, which holds the first cluster, is counted besides
  // them, and as 4 when `usePrimary` leaves it out. An unlimited length from the last chunk on
  // ends with the file, so 1. Two bytes from kChunk - 1 touch two chunks. With chunks of one
  // cluster the primary's data is the whole first chunk, so two clusters give 2, not 3.
  for (const Case& c : {Case{0, 0, 0, 0, true, false, 1}, Case{0, 0, 0, 0, false, false, 2},
                        Case{kChunk, 4 * kChunk, 0, 4 * kChunk, true, true, 5},
                        Case{kChunk, 4 * kChunk, 0, 4 * kChunk, true, false, 4},
                        Case{kChunk, 4 * kChunk, 0, 4 * kChunk, false, false, 5},
                        Case{kChunk, 4 * kChunk, 3 * kChunk, ~uint64_t{0}, true, true, 1},
                        Case{kChunk, 4 * kChunk, kChunk - 1, 2, true, true, 2},
                        Case{ClusterSize, 2 * ClusterSize, 0, 2 * ClusterSize, true, true, 2}}) {
    KivClntFileAttr attr = Attrs(FTRegular, 0, c.size);
    attr.chunkSize = c.chunkSize;
    attr.dataInPrimaryFid = c.inPrimary;
    const InodeRef file = table.CreateOrUpdate(kFile, attr);
    EXPECT_EQ(file->NumChunks(c.start, c.len, c.usePrimary), c.chunks)
        << c.chunkSize << " " << c.start << "+" << c.len << " " << c.usePrimary;
  }
}

// References come and go on all threads while files are looked up, forgotten and opened again.
TEST_F(InodeTabTest, CountsUsersOnAllThreads) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    // `t` is captured by value because the loop goes on changing it while the thread runs.
    threads.emplace_back([&, t] {
      for (int i = 0; i < 3000; ++i) {
        InodeRef file = table.CreateOrUpdate(kFile, Attrs(FTRegular));
        // Keeps the inode alive for set_filesize, whatever the lookup below puts into `file`.
        InodeRef copy = file;
        if (i % 100 == t) table.Invalidate(kFile, true);
        file = table.Lookup(kFile);
        copy->set_filesize(i);
        if (file) file->incrVersion(i);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // One reference too many would leave the inode to be found here.
  EXPECT_FALSE(table.Lookup(kFile));
}

// A file that is removed while it is open lives on under another name until its last user has gone.
TEST(InodeTab, UnlinksWithTheLastUser) {
  standin::StandInCluster cluster;
  standin::KivoHome home({&cluster});
  const auto client = OpenTestClient();
  InodeTab& table = *client->itab_;
  standin::BareUser user(&cluster);
  const standin::Fid made = user.Create(user.root(), "file");
  const Fid fid(made.cid, made.cinum, made.uniq), root(2049, 16, 2);

  EXPECT_FALSE(table.MarkDelete(fid, root, "file"));  // nobody uses it
  InodeRef file = table.CreateOrUpdate(fid, Attrs(FTRegular));
  InodeRef marked = table.MarkDelete(fid, root, "file");
  EXPECT_TRUE(table.IsMarkedForDelete(fid));
  EXPECT_EQ(user.Rename(user.root(), "file", user.root(), ".hidden"), 0);
  // The table has to learn the new name, since the removal at the end goes by name.
  table.NameMoved(root, "file", root, ".hidden");
  marked.Reset();
  EXPECT_TRUE(cluster.Contents("/.hidden"));
  // Dropping the attributes must not lose the mark: the file still goes with `file`, the last
  // reference.
  table.Invalidate(fid, true);
  file.Reset();
  EXPECT_FALSE(cluster.Contents("/.hidden"));
}

}  // namespace
}  // namespace kivo::fs
