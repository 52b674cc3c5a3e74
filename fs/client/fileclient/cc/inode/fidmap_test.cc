#include "fs/client/fileclient/cc/inode/fidmap.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;

// Two clusters, so that chunk 0 has a half in the file's own fid and a half under another.
constexpr uint64_t kChunk = 128 << 10;

// A file with bytes in its chunks 0 and 3.
class FidmapTest : public testing::Test {
 protected:
  FidmapTest() {
    const standin::Fid made = user.Create(user.root(), "file");
    fid = Fid(made.cid, made.cinum, made.uniq);
    KivClntFileAttr attr;
    EXPECT_EQ(client->GetAttr(fid, &attr), 0);
    file = client->itab_->CreateOrUpdate(fid, attr);
    for (const uint64_t chunk : {0, 3}) {
      // The added cluster matters for chunk 0, whose first 65536 bytes would yield the file's own
      // fid and allocate nothing.
      const Fid part = Find(chunk * kChunk + ClusterSize, Fidmap::IsUpdate);
      EXPECT_EQ(user.Write({part.cid, part.cinum, part.uniq}, ClusterSize, "x"), 0);
    }
    map.ClearAllEntriesForFid(fid);
  }

  Fid Find(uint64_t offset, bool isUpdate = false, SecondaryFid* hint = nullptr,
           bool* eof = nullptr) {
    Fid found;
    EXPECT_EQ(map.GetFidForOffset(*file, offset, isUpdate, &found, hint, eof), 0);
    return found;
  }
  uint64_t fetches() { return cluster.calls(FileServerProgramId, GetFidMapProc); }
  uint64_t allocations() { return cluster.calls(FileServerProgramId, AllocateFidProc); }

  standin::StandInCluster cluster{{.chunkSize = kChunk}};
  standin::KivoHome home{{&cluster}};
  standin::BareUser user{&cluster};
  FakeClock clock;
  // Members are made in this order: the client needs the cluster and the clock before it, and
  // `map` refers into the client.
  const std::shared_ptr<KivClient> client = OpenTestClient();
  Fidmap& map = *client->fidmap_;
  Fid fid;
  InodeRef file;
};

TEST_F(FidmapTest, RefusesChunksThatCannotBe) {
  KivClntFileAttr attr = file->fattr();
  // 8192 and 196608, which is 24 blocks, are whole numbers of blocks; 1 and 8191 are not.
  for (const auto& [size, err] : {std::pair(1, EIO), {8191, EIO}, {8192, 0}, {3 << 16, 0}}) {
    attr.chunkSize = size;
    file = client->itab_->CreateOrUpdate(fid, attr);
    Fid found;
    EXPECT_EQ(map.GetFidForOffset(*file, ClusterSize, Fidmap::IsUpdate, &found), err) << size;
  }
}

TEST_F(FidmapTest, AsksOnceForManyChunks) {
  const uint64_t before = fetches();
  EXPECT_EQ(Find(ClusterSize - 1), fid);
  EXPECT_EQ(fetches(), before);

  const Fid first = Find(ClusterSize);
  EXPECT_NE(first.cid, 0);
  EXPECT_NE(first, fid);
  EXPECT_NE(Find(3 * kChunk), first);
  EXPECT_EQ(Find(kChunk), Fid());  // a hole
  // Chunks 0, 3 and 1 share a group, so the first question answered all three.
  EXPECT_EQ(fetches(), before + 1);
  clock.Advance(std::chrono::seconds(59));
  EXPECT_EQ(Find(ClusterSize), first);
  EXPECT_EQ(fetches(), before + 1);
  // Now 60 seconds old, the entry has just expired; at 59 it still counted.
  clock.Advance(std::chrono::seconds(1));
  EXPECT_EQ(Find(ClusterSize), first);
  EXPECT_EQ(fetches(), before + 2);

  map.ClearEntryForOffset(*file, kChunk);
  // Only the bit of chunk 1 was cleared, so chunk 0 needs no request.
  EXPECT_EQ(Find(ClusterSize), first);
  EXPECT_EQ(fetches(), before + 2);
  Find(kChunk);
  EXPECT_EQ(fetches(), before + 3);
  map.ClearAllEntriesForFid(fid);
  Find(ClusterSize);
  EXPECT_EQ(fetches(), before + 4);
}

// What a reader remembers of a chunk must not hide what is written to it later.
TEST_F(FidmapTest, RemembersNoHolesInHints) {
  SecondaryFid hint;
  bool eof;
  EXPECT_EQ(Find(kChunk, false, &hint, &eof), Fid());
  EXPECT_FALSE(eof);
  Find(4 * kChunk, false, &hint, &eof);
  EXPECT_TRUE(eof);
  const uint64_t before = allocations();
  // The map knows chunk 1 as a hole, which satisfies a read but not a write.
  const Fid written = Find(kChunk, Fidmap::IsUpdate);
  const Fid appended = Find(4 * kChunk, Fidmap::IsUpdate);
  EXPECT_EQ(allocations(), before + 2);
  EXPECT_EQ(Find(4 * kChunk, false, &hint, &eof), appended);
  EXPECT_FALSE(eof);
  // The hint held chunk 4 until here. This answer replaces it, which the lookup after the clearing
  // relies on.
  EXPECT_EQ(Find(kChunk, false, &hint), written);
  map.ClearAllEntriesForFid(fid);
  EXPECT_EQ(Find(kChunk, false, &hint), written);  // the hint knows
  // A Java class may have its numbers begin at 0.
  SecondaryFid blank{0, {}};
  // The blank hint names the very chunk that is asked for. Only its zero container keeps it from
  // being taken for an answer.
  EXPECT_NE(Find(ClusterSize, false, &blank), Fid());
}

TEST_F(FidmapTest, ThreadsShareAnAnswerButNoFailure) {
  const uint64_t before = fetches();
  // Keeps the first request open long enough for the other threads to find the entry being filled.
  cluster.Inject(FileServerProgramId, GetFidMapProc, Fault::Delay(std::chrono::milliseconds(30)));
  const auto ask = [&](int* failures) {
    std::atomic<int> failed = 0;
    std::latch start(4);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&, i] {
        start.arrive_and_wait();
        // The four offsets lie in chunks 0 to 3, one group.
        Fid found;
        failed += map.GetFidForOffset(*file, i * kChunk + ClusterSize, false, &found) != 0;
      });
    }
    for (std::thread& thread : threads) thread.join();
    *failures = failed;
  };
  int failures;
  ask(&failures);
  EXPECT_EQ(failures, 0);
  EXPECT_EQ(fetches(), before + 1);

  map.ClearAllEntriesForFid(fid);
  cluster.Inject(FileServerProgramId, GetFidMapProc, Fault::Status(EACCES));
  ask(&failures);
  EXPECT_EQ(failures, 1);
  // One fetch came from the first round. In the second, one thread's fetch fails, one that waited
  // fetches again, and the other two use its answer.
  EXPECT_EQ(fetches(), before + 3);
}

}  // namespace
}  // namespace kivo::fs
