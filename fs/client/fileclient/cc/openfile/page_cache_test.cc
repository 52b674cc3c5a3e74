// How much an open file fetches and keeps.
#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

// Each test runs against its own in-process cluster, whose log of requests shows what went over
// the wire. Members are built from top to bottom and destroyed the other way round, so the client
// is given up while the cluster it talks to still exists.
class PageCacheTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(connectCluster("default", 0, &client), 0); }

  // A failed ASSERT leaves only this helper, not the test that called it.
  void Write(size_t size) {
    std::unique_ptr<InodePlus> file;
    ASSERT_EQ(create(client, "/file", OUTPUT_STREAM, {}, &file), 0);
    ASSERT_EQ(file->write(std::string(size, 'x').data(), size), size);
  }
  std::unique_ptr<InodePlus> Open(hdfsStreamType type) {
    std::unique_ptr<InodePlus> file;
    EXPECT_EQ(open(client, "/file", type, &file), 0);
    return file;
  }
  // Adds up what the requests asked for, not what came back, so a request that reaches beyond the
  // end of the file counts in full.
  uint64_t Fetched() {
    uint64_t bytes = 0;
    for (const auto& read :
         cluster.requests<ReadFileRequest>(FileServerProgramId, FileReadMCProc)) {
      bytes += read.count();
    }
    return bytes;
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  ClientLease client;
  FakeClock clock;
  std::vector<char> into = std::vector<char>(1 << 20);
};

// Both files stand at 1000 after the first read. The byte written at 600000 makes the size 600001,
// so 600001 - 1000 = 599001 bytes are left. A run with only 1000 valid bytes must not pass for the
// end any longer.
TEST_F(PageCacheTest, AnEndThatWasSeenCountsNoMoreOnceTheFileIsLonger) {
  Write(1000);
  const auto writer = Open(READ_WRITE_STREAM), reader = Open(INPUT_STREAM);
  for (InodePlus* file : {writer.get(), reader.get()})
    EXPECT_EQ(file->read(into.data(), 5000), 1000);
  ASSERT_EQ(writer->pwrite(600'000, "y", 1), 1);
  ASSERT_EQ(writer->flushBuffers(), 0);
  for (InodePlus* file : {writer.get(), reader.get()}) {
    EXPECT_EQ(file->read(into.data(), into.size()), 599'001);
  }
}

TEST_F(PageCacheTest, FetchesWhatIsAskedForAndMoreOnlyForAReaderWhoGoesOn) {
  Write(9 << 20);
  auto file = Open(INPUT_STREAM);
  EXPECT_EQ(file->read(into.data(), 1), 1);
  EXPECT_EQ(Fetched(), BlockSize);
  // These 256 reads take 1 MiB. More than 1.5 MiB must have been fetched for them, in fewer than
  // 20 requests.
  for (int i = 0; i < 256; ++i) ASSERT_EQ(file->read(into.data(), 4096), 4096);
  file.reset();
  EXPECT_GT(Fetched(), 3u << 19);
  EXPECT_LT(cluster.calls(FileServerProgramId, FileReadMCProc), 20u);
}

TEST_F(PageCacheTest, FetchesNoMoreThanIsAskedForWithoutRoomToKeepIt) {
  Write(4 << 20);
  // With the limit at what is held already, MakeRoom() fails for any new page, so each run stays
  // outside the cache and is cut to the length of its read.
  const uint64_t usual = MaxCachedPages().exchange(PageCache::CachedPages());
  const auto file = Open(INPUT_STREAM);
  for (int i = 0; i < 1024; ++i) ASSERT_EQ(file->read(into.data(), 4096), 4096);
  MaxCachedPages() = usual;
  EXPECT_LE(Fetched(), 8u << 20);
}

TEST_F(PageCacheTest, ACloseDoesNotWaitForWhatIsReadAhead) {
  Write(9 << 20);
  auto file = Open(INPUT_STREAM);
  ASSERT_EQ(file->read(into.data(), 1), 1);
  cluster.server(0).Freeze();
  file->readAhead(1 << 20, 1 << 20);
  // Gives the read-ahead time to reach the frozen server, so that the close meets a request that
  // is under way.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  const auto start = std::chrono::steady_clock::now();
  file.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(PageCacheTest, ARefusedWriteIsForItsWriterWhoeverHadItSent) {
  Write(1000);
  KivClntFileAttr change;
  change.mode = 0600;
  change.mask = ModeBit;
  for (bool ahead : {true, false}) {
    const auto file = Open(READ_WRITE_STREAM);
    // The byte at 600000 is still buffered when somebody else has it sent: the read-ahead, which
    // meets the end at 1000 though the file is longer, or SetAttr. The error must wait for the
    // writer's own flush.
    cluster.Inject(FileServerProgramId, FileWriteMCProc, standin::Fault::Status(EACCES), 2);
    ASSERT_EQ(file->pwrite(600'000, "y", 1), 1);
    if (ahead) {
      file->readAhead(0, 64 << 10);
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    } else {
      EXPECT_EQ(client->SetAttr(file->inode().primaryFid_, change), 0);
    }
    EXPECT_EQ(file->flushBuffers(), -1) << ahead;
    EXPECT_EQ(errno, EACCES);
  }
}

TEST_F(PageCacheTest, IdleReadersKeepLittleAndLeaveSharedPagesToWriters) {
  const auto canTake = [](int pages) { return PageSet(pages).isShared(); };
  Write(24'000);
  std::vector<std::unique_ptr<InodePlus>> readers;
  const auto addReaders = [&](int count) {
    for (int i = 0; i < count; ++i) {
      ASSERT_GT(readers.emplace_back(Open(INPUT_STREAM))->read(into.data(), 512 << 10), 0);
    }
  };
  addReaders(10);
  EXPECT_TRUE(canTake(shmem.TotalPages() - 10 * 3));
  Write(512 << 10);
  // If each of these readers kept 64 pages, they would hold all there are.
  addReaders(shmem.TotalPages() / 64);
  EXPECT_TRUE(canTake(shmem.TotalPages() / 2));
}

}  // namespace
}  // namespace kivo::fs
