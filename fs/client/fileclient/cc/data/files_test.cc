// Whole files: written and read back, synced, sealed on the wire; and those without a name.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <future>
#include <random>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/clock/clock.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"
#include "testing/seal.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::StandInCluster;

// Runs the client against a simulated cluster and checks what files hold after writes, cuts, syncs
// and failures. FilesTest owns the cluster and the client; tests open files through it and inject
// faults, which make the servers refuse, delay, change or drop answers to chosen calls. The checks
// compare what is read back with what was written or with the cluster's own contents, or count the
// requests that came in. Derived fixtures vary chunk size, layout, compressor, shared memory,
// replicas and keys, and some repeat one random test for each setting.
constexpr uint64_t kChunk = 256 << 10;

// The seed is fixed, so each call gives the same bytes, and a shorter string is the beginning of a
// longer one. The bytes follow no simple pattern, so a block that ends up in the wrong place
// shows.
std::string Bytes(size_t size) {
  std::minstd_rand random(7);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>(random() >> 8);
  return bytes;
}

class FilesTest : public testing::Test {
 protected:
  explicit FilesTest(StandInCluster::Options options = {.chunkSize = kChunk}) : cluster(options) {
    EXPECT_EQ(connectCluster("default", 0, &client), 0);
    configuredLocalIO = true;  // also in a container
  }

  // Only INPUT_STREAM goes through open and needs a file that exists; other types go through
  // create.
  std::unique_ptr<InodePlus> Open(hdfsStreamType type, const std::string& path = "/file") {
    std::unique_ptr<InodePlus> file;
    EXPECT_EQ(type == INPUT_STREAM ? open(client, path, type, &file)
                                   : create(client, path, type, {}, &file),
              0);
    return file;
  }
  int Write(InodePlus& file, uint64_t at, const std::string& bytes) {
    return file.pwrite(at, bytes.data(), bytes.size());
  }
  // A short read shortens the string, and a failed one gives an empty string, just like a read at
  // the end of the file. The 'x' filling keeps bytes that were counted but not delivered from
  // passing for the zeros of a hole.
  std::string Read(InodePlus& file, uint64_t at, size_t size) {
    std::string into(size, 'x');
    const int got = file.pread(at, into.data(), size);
    into.resize(std::max(0, got));
    return into;
  }
  void Fail(int procedure, Fault fault, int times = 1) {
    cluster.Inject(FileServerProgramId, procedure, std::move(fault), times);
  }
  // Reads and writes all over a file, up to so many bytes, and compares with a model.
  void ReadAndWriteAnywhere(uint64_t upTo, int seed);

  // Members are destroyed in reverse order, so the client goes before the cluster that it talks
  // to. Files that a test holds in local variables go before both.
  StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  ClientLease client;
};

// The writer does not flush before the reader looks, so bytes that are still buffered must be seen
// too. The size fills three chunks and begins a fourth.
TEST_F(FilesTest, WhatOneHandleWroteAnotherReadsAtOnce) {
  const std::string bytes = Bytes(3 * kChunk + 777);
  const auto writer = Open(OUTPUT_STREAM);
  ASSERT_EQ(Write(*writer, 0, bytes), static_cast<int>(bytes.size()));
  const auto reader = Open(INPUT_STREAM);
  std::string got(bytes.size(), 0);
  ASSERT_EQ(reader->read(got.data(), got.size()), static_cast<int>(got.size()));
  EXPECT_TRUE(got == bytes);
  // Also where it has those bytes already.
  ASSERT_EQ(Write(*writer, 100, "changed"), 7);
  // Reads 98 to 108: two old bytes, the seven of "changed" from 100 to 106, and two old ones
  // again.
  reader->seek(98);
  ASSERT_EQ(reader->read(got.data(), 11), 11);
  EXPECT_EQ(got.substr(0, 11), bytes.substr(98, 2) + "changed" + bytes.substr(107, 2));
}

TEST_F(FilesTest, WhatIsWrittenWhileAnotherCutsTheFileCountsIfItCameLater) {
  const auto file = Open(READ_WRITE_STREAM);
  const Fid fid = file->inode().primaryFid_;
  // In the first round "new" is flushed while the cut still waits for "old", so the cut takes it
  // away. In the second it stays buffered and counts as written after the cut.
  for (const bool isLater : {false, true}) {
    ASSERT_EQ(Write(*file, 0, "old"), 3);
    const uint64_t writes = cluster.calls(FileServerProgramId, FileWriteMCProc);
    Fail(FileWriteMCProc, Fault::Delay(std::chrono::milliseconds(100)));
    Fail(FileWriteMCProc, Fault::Delay(std::chrono::milliseconds(200)));
    // Writes go on when the size is asked for.
    Fail(GetattrProc, {.after = [&](standin::Call&) { EXPECT_EQ(Write(*file, 0, "x"), 1); }});
    std::thread cutter([&] {  // waits for the first of them
      KivClntFileAttr empty;
      empty.mask = TruncateBit;
      EXPECT_EQ(client->SetAttr(fid, empty), 0);
    });
    while (cluster.calls(FileServerProgramId, FileWriteMCProc) == writes) std::this_thread::yield();
    // By now the write of "old" has reached the server and its answer is delayed, so the cut is
    // still under way.
    EXPECT_EQ(Write(*file, 1000, "new"), 3);
    if (!isLater) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the cut is not to wait for it
      EXPECT_EQ(file->flushBuffers(), 0);
    }
    cutter.join();
    KivClntFileAttr attr;
    EXPECT_EQ(client->GetAttr(fid, &attr), 0);
    // 1003 is offset 1000 plus the three bytes of "new". 1 is the "x" that was written while the
    // size was asked for.
    EXPECT_EQ(file->inode().fileSize(), isLater ? 1003u : 1u);
    EXPECT_EQ(Read(*file, 1000, 3), isLater ? "new" : "");
  }
}

// A server lets the cut try again, and does the write before it.
class CutTest : public FilesTest {
 protected:
  // `meanwhile` runs between the two tries.
  int Cut(const Fid& fid, const std::function<void()>& meanwhile, const Fault& second = {}) {
    // The first try is answered with kErrQuickRetry after 100 ms. As soon as it arrives, `asked`
    // lets `meanwhile` run, so that its work is done before the second try cuts the file.
    std::promise<void> asked;
    Fail(SetattrSUProc, {kErrQuickRetry, [&](standin::Call& call) {
                           call.delivery.delay = std::chrono::milliseconds(100);
                           asked.set_value();
                         }});
    // A Fault without an action is the default and means that the second try goes through
    // unchanged.
    if (second.after) Fail(SetattrSUProc, second);
    // Declared after `asked`, so it is joined before the promise goes away, and `meanwhile` has
    // ended when Cut returns.
    std::jthread other([&] {
      asked.get_future().wait();
      meanwhile();
    });
    KivClntFileAttr empty;
    empty.mask = TruncateBit;
    return client->SetAttr(fid, empty);
  }
  // With a write on its way.
  uint64_t SizeWhenOpened(InodePlus& file) {
    // Only this byte may count after the cut, so a size of 1 shows that neither the old end nor
    // that of a write from before has come back.
    EXPECT_EQ(Write(file, 0, "x"), 1);
    InodeRef opened;
    EXPECT_EQ(client->Open("/file", &opened), 0);
    return opened->fileSize();
  }
};

TEST_F(CutTest, InlineWriteThatCameBefore) {
  const auto file = Open(READ_WRITE_STREAM);
  // The write is answered after 300 ms, when the cut, whose first try takes 100, should be
  // through. This late answer must not bring back a size of 1003.
  Fail(FileWriteMCProc, Fault::Delay(std::chrono::milliseconds(300)));
  EXPECT_EQ(Cut(file->inode().primaryFid_,
                [&] {
                  char text[] = "new";
                  const iovec bytes{text, 3};
                  EXPECT_EQ(client->WriteBuffered(file->inode(), 1000, std::span(&bytes, 1),
                                                  {.flushInline = true}),
                            3);
                }),
            0);
  EXPECT_EQ(cluster.Contents("/file"), "");
  EXPECT_EQ(file->inode().fileSize(), 0u);
  EXPECT_EQ(SizeWhenOpened(*file), 1u);
}

TEST_F(CutTest, FileThatIsOpenedMeanwhile) {
  // The handle is a temporary and closes at the end of this statement, so the file is not open
  // here when the cut begins. The inode that is opened in between must still learn of it.
  const Fid fid = Open(OUTPUT_STREAM)->inode().primaryFid_;
  std::unique_ptr<InodePlus> file;
  EXPECT_EQ(Cut(fid,
                [&] {
                  ASSERT_EQ(open(client, "/file", READ_WRITE_STREAM, &file), 0);
                  EXPECT_EQ(Write(*file, 1000, "new"), 3);
                  EXPECT_EQ(file->flushBuffers(), 0);
                }),
            0);
  EXPECT_EQ(cluster.Contents("/file"), "");
  EXPECT_EQ(file->inode().fileSize(), 0u);
  EXPECT_EQ(SizeWhenOpened(*file), 1u);
}

TEST_F(CutTest, FailsThoughItWasDone) {
  const auto file = Open(READ_WRITE_STREAM);
  EXPECT_EQ(Write(*file, 1000, "old"), 3);
  // The second try does the cut, and only the status in its reply is turned into EIO. The client
  // must not go on with the old size of 1003 because of that.
  EXPECT_EQ(Cut(
                file->inode().primaryFid_, [] {},
                Fault::Alter<SetattrResponse>(
                    [](SetattrResponse& reply, auto&) { reply.set_status(EIO); })),
            EIO);
  EXPECT_EQ(cluster.Contents("/file"), "");
  EXPECT_EQ(SizeWhenOpened(*file), 1u);
}

TEST_F(FilesTest, WhatWasRefusedDoesNotMakeTheFileLonger) {
  const auto file = Open(READ_WRITE_STREAM);
  EXPECT_EQ(Write(*file, 0, "text"), 4);
  char text[] = "lost";
  const iovec bytes{text, 4};
  const auto refusals = std::make_shared<Refusals>();
  // Sends "text" first, so that the refusal below hits the inline write and not these bytes.
  EXPECT_EQ(file->flushBuffers(), 0);
  Fail(FileWriteMCProc, Fault::Status(EACCES));
  EXPECT_EQ(client->WriteBuffered(file->inode(), 1000, std::span(&bytes, 1),
                                  {.flushInline = true, .refusals = &refusals}),
            -EACCES);
  // Not 1004, which is where the refused bytes would have ended.
  EXPECT_EQ(file->inode().fileSize(), 4u);
}

TEST_F(FilesTest, ALateAnswerToACutHidesNothingWrittenSince) {
  const auto file = Open(READ_WRITE_STREAM);
  const Fid fid = file->inode().primaryFid_;
  KivClntFileAttr empty;
  empty.mask = TruncateBit;
  std::function<void()> answer;
  std::atomic<bool> isHeld = false;
  Fail(SetattrSUProc, {.after = [&](standin::Call& call) {
         // Stored before `isHeld` is set, so that the waiting thread finds a function to call once
         // it sees the flag.
         answer = call.Hold(std::chrono::minutes(1), [](standin::Call&) {});
         isHeld = true;
       }});
  std::thread cutter([&] { EXPECT_EQ(client->SetAttr(fid, empty), 0); });
  ASSERT_TRUE(Eventually([&] { return isHeld.load(); }));
  EXPECT_EQ(Write(*file, 1000, "new"), 3);
  EXPECT_EQ(file->flushBuffers(), 0);
  Fail(SetattrSUProc, Fault::Status(EACCES));  // another cut
  EXPECT_EQ(client->SetAttr(fid, empty), EACCES);
  // This answer belongs to a cut from before "new" was written. Neither it nor the second cut,
  // which was refused, may take the size back to 0.
  answer();
  cutter.join();
  EXPECT_EQ(file->inode().fileSize(), 1003u);
}

// Another daemon has cut the file.
TEST_F(FilesTest, WhatAServerWasAskedBeforeACutTellsNoSize) {
  const auto file = Open(READ_WRITE_STREAM);
  const Fid fid = file->inode().primaryFid_;
  std::function<void()> answer;
  std::atomic<bool> isHeld = false;
  Fail(GetattrProc, {.after = [&](standin::Call& call) {
         answer = call.Hold(std::chrono::minutes(1), [](standin::Call&) {});
         isHeld = true;
       }});
  std::thread asker([&] {
    KivClntFileAttr attr;
    EXPECT_EQ(client->GetAttr(fid, &attr, GetAttrOptions{.skipCacheRead = true}), 0);
  });
  ASSERT_TRUE(Eventually([&] { return isHeld.load(); }));
  EXPECT_EQ(Write(*file, 0, "text"), 4);
  // The answer still held is from when the file was empty. After it arrives, the 3 bytes left by
  // this cut must count, neither 0 nor the 4 written before.
  client->LocalTruncate(fid, 3);
  answer();
  asker.join();
  EXPECT_EQ(Read(*file, 0, 4), "tex");
}

// The reader's process still uses the file when it is opened anew.
TEST_F(FilesTest, AnOpenSeesWhatAnotherClientHasWritten) {
  const auto held = Open(READ_WRITE_STREAM);
  ASSERT_EQ(Write(*held, 2 * kChunk, "end"), 3);
  ASSERT_EQ(held->flushBuffers(), 0);
  KivClntFileAttr longAgo;
  // With a time far in the past, the other client's writes are sure to change the file's mtime,
  // however soon they follow.
  longAgo.mtime = 1'000'000;
  longAgo.mask = MtimeBit;
  ASSERT_EQ(client->SetAttr(held->inode().primaryFid_, longAgo), 0);
  // Chunk 1 is a hole now, and this read lets the client remember it as one. The open below must
  // not rely on that.
  EXPECT_EQ(Read(*held, kChunk, 3), std::string(3, 0));

  standin::BareUser other(&cluster);
  AllocateFidRequest request;
  held->inode().primaryFid_.Put(request.mutable_primaryfid());
  // Writes under the fids of the chunks: "new" at the start of chunk 1, which this allocates, and
  // "more" at offset 3 of chunk 2, right behind "end".
  for (const auto& [chunk, at, bytes] : {std::tuple(1, 0, "new"), {2, 3, "more"}}) {
    request.set_chunkindex(chunk);
    const auto made = other.Ask<AllocateFidResponse>(AllocateFidProc, request);
    ASSERT_EQ(other.Write(made.fid(), at, bytes), 0);
  }

  InodeRef byPath;
  ASSERT_EQ(client->Open("/file", &byPath), 0);
  // Chunk 2 holds the 3 bytes of "end" and the 4 of "more".
  EXPECT_EQ(byPath->fileSize(), 2 * kChunk + 7);
  const auto reader = Open(INPUT_STREAM);
  EXPECT_EQ(Read(*reader, kChunk, 3), "new");
  EXPECT_EQ(Read(*reader, 2 * kChunk, 9), "endmore");

  // Once it has been cut, only what is written since counts.
  SetattrRequest cut;
  held->inode().primaryFid_.Put(cut.mutable_node());
  cut.mutable_sattr()->set_size64(0);
  ASSERT_EQ(other.Ask<SetattrResponse>(SetattrSUProc, cut).status(), 0);
  // The first open finds the file empty after the cut. The "x" written then makes it 1 byte long
  // for the second, while the old end at two chunks and 7 bytes must not come back.
  for (const uint64_t size : {0, 1}) {
    ASSERT_EQ(client->Open("/file", &byPath), 0);
    EXPECT_EQ(byPath->fileSize(), size);
    ASSERT_EQ(Write(*held, 0, "x"), 1);
  }
}

// Its question goes out before others of this client write to the file and close it, and its answer
// comes after that: nobody but the server knows the size by then.
TEST_F(FilesTest, AnOpenWithALateAnswerKnowsWhatWasWrittenMeanwhile) {
  auto file = Open(OUTPUT_STREAM);
  const Fid fid = file->inode().primaryFid_;
  // Nobody holds the file any more, so the late open below can't take its size from a handle of
  // this test.
  file.reset();
  const uint64_t asked = cluster.calls(FileServerProgramId, GetattrProc);
  Fail(GetattrProc, Fault::Delay(std::chrono::milliseconds(300)));
  std::jthread late([&] {
    InodeRef opened;
    EXPECT_EQ(client->Open(fid, &opened, /*failIfNotRegular=*/true), 0);
    EXPECT_EQ(opened->fileSize(), 6u);
  });
  while (cluster.calls(FileServerProgramId, GetattrProc) == asked) std::this_thread::yield();
  // The handle closes with the statement, so the six bytes have come and their writer has gone
  // while the open still waits for its answer.
  EXPECT_EQ(Write(*Open(OUTPUT_STREAM), 0, "record"), 6);
}

TEST_F(FilesTest, WhatWasReadBehindTheNewEndOfAFileIsForgotten) {
  const auto file = Open(READ_WRITE_STREAM);
  ASSERT_EQ(Write(*file, 0, Bytes(1000)), 1000);
  char got[1000];
  ASSERT_EQ(file->read(got, sizeof got), 1000);
  // All 1000 bytes were read before this, so the second read would find them in memory if they
  // were not dropped.
  client->LocalTruncate(file->inode().primaryFid_, 10);
  file->seek(0);
  EXPECT_EQ(file->read(got, sizeof got), 10);
}

TEST_F(FilesTest, WhatIsBeingReadAheadIsNotTakenForWhatWasWrittenSince) {
  const auto writer = Open(OUTPUT_STREAM);
  ASSERT_GT(Write(*writer, 0, Bytes(9 << 20)), 0);
  const auto reader = Open(INPUT_STREAM);
  char got[7];
  reader->seek(1 << 20);
  ASSERT_EQ(reader->read(got, 1), 1);
  Fail(FileReadMCProc, Fault::Delay(std::chrono::milliseconds(200)), StandInCluster::kAlways);
  ASSERT_EQ(reader->read(got, 1), 1);  // goes on: the next units are on their way now
  // 1.5 MiB lies among the units being read ahead. Their answers are delayed by 200 ms and may
  // hold the bytes from before this write.
  ASSERT_EQ(Write(*writer, 1536 << 10, "changed"), 7);
  reader->seek(1536 << 10);
  ASSERT_EQ(reader->read(got, 7), 7);
  EXPECT_EQ(std::string_view(got, 7), "changed");
}

TEST_F(FilesTest, ASeekCountsAlsoWhileAnotherThreadReads) {
  ASSERT_EQ(Write(*Open(OUTPUT_STREAM), 0, Bytes(1000)), 1000);
  const auto file = Open(INPUT_STREAM);
  std::promise<void> asked, released;
  // The server holds its answer until the seek is done, so the seek falls into the middle of the
  // read.
  Fail(FileReadMCProc, {.after = [&](standin::Call&) {
         asked.set_value();
         released.get_future().wait();
       }});
  std::jthread reader([&] {
    char got[10];
    EXPECT_EQ(file->read(got, sizeof got), 10);
  });
  asked.get_future().wait();
  file->seek(500);
  released.set_value();
  reader.join();
  // The read began at 0 and would leave the position at 10; the seek came later and must win.
  EXPECT_EQ(file->curPos(), 500u);
}

TEST_F(FilesTest, RemembersWhatWasReadAnywhere) {
  const std::string bytes = Bytes(600'000);
  ASSERT_GT(Write(*Open(OUTPUT_STREAM), 0, bytes), 0);
  const auto file = Open(INPUT_STREAM);
  file->readAhead(100'000, 300'000);
  std::string got(200'000, 0);
  ASSERT_EQ(file->readll(150'000, got.data(), got.size()), got.size());
  EXPECT_TRUE(got == bytes.substr(150'000, got.size()));
  const uint64_t asked = cluster.calls(FileServerProgramId, FileReadMCProc);
  // 200,000 to 300,000 lies within the 150,000 to 350,000 read above, so no request may be needed.
  ASSERT_EQ(file->readll(200'000, got.data(), 100'000), 100'000);
  EXPECT_EQ(cluster.calls(FileServerProgramId, FileReadMCProc), asked);
  // The file ends at 600,000, so 10 bytes are left. The position is still 0 after all this, as
  // readll takes an offset and does not move it.
  EXPECT_EQ(file->readll(599'990, got.data(), got.size()), 10);
  EXPECT_EQ(file->curPos(), 0u);
}

TEST_F(FilesTest, IsReadInTheNameOfWhoOpenedIt) {
  ASSERT_GT(Write(*Open(OUTPUT_STREAM), 0, Bytes(9 << 20)), 0);
  std::unique_ptr<InodePlus> file;
  {
    // Nobody here or in the cluster could tell his groups.
    ScopedIdentity opener(currentUserInfo{.userID = 54321, .groups = {77, 88}});
    file = Open(INPUT_STREAM);
  }
  std::string got(1 << 20, 0);
  // The opener's identity has gone out of scope here, so the requests must take the user and
  // groups from the open file, those for reading ahead included.
  EXPECT_EQ(file->read(got.data(), got.size()), static_cast<int>(got.size()));
  file->closeFile();
  const auto reads = cluster.requests<ReadFileRequest>(FileServerProgramId, FileReadMCProc);
  EXPECT_GT(reads.size(), 3u);
  for (const auto& read : reads) {
    EXPECT_EQ(read.creds().uid(), 54321u);
    EXPECT_EQ(read.creds().gids_size(), 2);
  }
}

TEST_F(FilesTest, ASyncOfASmallFileIsOneRequest) {
  const auto file = Open(OUTPUT_STREAM);
  for (int i = 1; i <= 3; ++i) {
    ASSERT_EQ(Write(*file, 0, Bytes(1000)), 1000);
    // 1000 bytes fit into the first cluster, which lies under the file's own fid. One sync request
    // reaches them all, and no chunks need to be looked up.
    EXPECT_EQ(file->flushToDisk(), 0);
    EXPECT_EQ(cluster.calls(FileServerProgramId, SyncFileAndConfirmProc), i);
  }
  EXPECT_EQ(cluster.calls(FileServerProgramId, GetFidMapProc), 0u);
}

// Also where blocking calls run on the file's queue.
TEST_F(FilesTest, AServerMayAskForAnotherTryAtOnce) {
  const std::string bytes = Bytes(1000);
  for (const bool onQueue : {false, true}) {
    g_useAsyncDataProcs = onQueue;
    const auto file = Open(READ_WRITE_STREAM);
    for (const int procedure : {FileWriteMCProc, FileReadMCProc}) {
      Fail(procedure, Fault::Status(kErrQuickRetry));
    }
    EXPECT_EQ(Write(*file, 0, bytes), 1000);
    EXPECT_EQ(file->flushBuffers(), 0);
    EXPECT_TRUE(Read(*file, 0, 1000) == bytes) << onQueue;
  }
  // This is a global that outlives the test, so the tests that follow would run with it as well.
  g_useAsyncDataProcs = false;
}

TEST_F(FilesTest, ARefusedWriteIsToldOnceMore) {
  const auto file = Open(OUTPUT_STREAM);
  // The first round learns of the refusal from the write and once more from a flush, after which
  // the next flush is good. The second skips the flush, so that closeFile has to tell it.
  for (int flushes = 0; flushes < 2; ++flushes) {
    Fail(AllocateFidProc, Fault::Status(ENOSPC));
    EXPECT_EQ(Write(*file, kChunk, "x"), -1);
    if (flushes > 0) break;
    EXPECT_EQ(file->flushBuffers(), -1);
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_EQ(file->flushBuffers(), 0);
  }
  EXPECT_EQ(file->closeFile(), ENOSPC);
}

// Readers, other writers and syncs by fid take nothing away from the writer.
TEST_F(FilesTest, ARefusalIsToldByTheOpenFilesThatWroteUntilTheyWriteAgain) {
  const auto file = Open(OUTPUT_STREAM), same = Open(OUTPUT_STREAM), other = Open(OUTPUT_STREAM);
  const auto reader = Open(INPUT_STREAM);
  const auto flush = [](InodePlus& open) { return open.flushBuffers() == 0 ? 0 : errno; };
  Fail(FileWriteMCProc, Fault::Status(EACCES), 2);
  ASSERT_EQ(Write(*file, 0, "lost"), 4);
  ASSERT_EQ(Write(*same, 4, "in one request"), 14);
  EXPECT_EQ(reader->closeFile(), 0);
  EXPECT_EQ(flush(*other), 0);
  // A flush by fid reports the refusal once. That must not use up what the open files have still
  // to tell their own users.
  EXPECT_EQ(client->FlushBuffers(file->inode().primaryFid_), EACCES);
  EXPECT_EQ(client->FlushBuffers(file->inode().primaryFid_), 0);
  EXPECT_EQ(Write(*other, 0, "kept"), 4);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(flush(*file), EACCES);
    EXPECT_EQ(file->flushToDisk(), -1);
  }
  EXPECT_EQ(same->closeFile(), EACCES);

  // The next write on a handle with an untold refusal returns that error and takes none of its
  // bytes. The one after it is taken, and from then on the handle is good again.
  EXPECT_EQ(Write(*file, 4, "too late"), -1);
  EXPECT_EQ(errno, EACCES);
  EXPECT_EQ(flush(*file), EACCES);
  EXPECT_EQ(Write(*file, 4, ", too"), 5);
  EXPECT_EQ(file->closeFile(), 0);
  EXPECT_EQ(other->closeFile(), 0);
  // "kept" fills 0 to 3 and ", too" goes on at 4. Nothing of the refused writes is left.
  EXPECT_EQ(cluster.Contents("/file"), "kept, too");
}

TEST_F(FilesTest, NoWriteEndsBehindTheLastOffset) {
  const auto file = Open(OUTPUT_STREAM);
  EXPECT_EQ(Write(*file, INT64_MAX, "x"), -1);
  // The byte would end one past INT64_MAX. It is refused before it is buffered, so the size stays
  // 0.
  EXPECT_EQ(errno, EFBIG);
  EXPECT_EQ(file->inode().fileSize(), 0u);
}

TEST_F(FilesTest, ASyncNeverHidesALoss) {
  FakeClock clock;
  const auto file = Open(OUTPUT_STREAM);
  const std::string bytes = Bytes(3 * kChunk);
  ASSERT_GT(Write(*file, 0, bytes), 0);
  EXPECT_EQ(file->flushToDisk(), 0);
  // The file's own fid, and those of its three chunks.
  const auto syncs =
      cluster.requests<SyncFileAndConfirmRequest>(FileServerProgramId, SyncFileAndConfirmProc);
  ASSERT_EQ(syncs.size(), 4u);
  // The create is confirmed by the last request, not by the one before it.
  EXPECT_TRUE(syncs[3].has_confirmcreate());
  EXPECT_FALSE(syncs[2].has_confirmcreate());
  Fail(FileWriteMCProc, Fault::Status(ENOSPC), StandInCluster::kAlways);
  Write(*file, 0, bytes);  // may already be told of its own first bytes
  EXPECT_EQ(file->flushToDisk(), -1);
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_EQ(file->closeFile(), ENOSPC);
}

TEST_F(FilesTest, ASyncFindsTheChunksThatReplacedThoseItKnew) {
  const auto file = Open(OUTPUT_STREAM);
  ASSERT_GT(Write(*file, 0, Bytes(2 * kChunk)), 0);
  ASSERT_EQ(file->flushToDisk(), 0);
  const uint64_t lookups = cluster.calls(FileServerProgramId, GetFidMapProc);
  // The server refuses twice, and the sync must succeed all the same. The count below shows that
  // it asked for the chunks' fids again on the way.
  Fail(SyncFileAndConfirmProc, Fault::Status(ESTALE), 2);
  EXPECT_EQ(file->flushToDisk(), 0);
  EXPECT_GT(cluster.calls(FileServerProgramId, GetFidMapProc), lookups);
}

TEST_F(FilesTest, ClosesBesideItsReadersAndRefusesMore) {
  const std::string bytes = Bytes(12 << 20);
  ASSERT_GT(Write(*Open(OUTPUT_STREAM), 0, bytes), 0);
  // A close can fall anywhere into a read, so this is done twenty times. The 12 MiB take about 250
  // reads of 50,000 bytes, which keeps the three threads busy meanwhile.
  for (int i = 0; i < 20; ++i) {
    const auto file = Open(INPUT_STREAM);
    std::vector<std::jthread> readers;
    for (int r = 0; r < 3; ++r) {
      readers.emplace_back([&] {
        char piece[50'000];
        while (file->read(piece, sizeof piece) > 0) {
        }
      });
    }
    EXPECT_EQ(file->closeFile(), 0);
    char byte;
    EXPECT_EQ(file->read(&byte, 1), -1);
    EXPECT_EQ(errno, EBADF);
  }
}

TEST_F(FilesTest, FilesWithoutANameAndTheirLike) {
  Fid made;
  ASSERT_EQ(client->CreateDanglingWithTimeout(2049, {.chunkSize = kChunk}, &made), 0);
  EXPECT_EQ(made.cid, 2049u);
  EXPECT_EQ(client->CreateConfirm(made), 0);
  EXPECT_EQ(client->DeleteDangling(made, 0), 0);
  EXPECT_NE(client->DeleteDangling(made, 0), 0);

  std::vector<Fid> fids(3);
  uint32_t count = 0, failure = 0;
  ASSERT_EQ(client->CreateStripelets(2049, fids, true, &count, &failure), 0);
  EXPECT_EQ(count, 3u);
  EXPECT_EQ(client->DeleteStripelets(fids, &count, &failure), 0);
  // One request goes to one container, so a list with fids of two is refused, and so is an empty
  // one.
  fids[2].cid = 2050;
  EXPECT_EQ(client->DeleteStripelets(fids, &count, &failure), EINVAL);
  EXPECT_EQ(client->DeleteStripelets({}, &count, &failure), EINVAL);
}

TEST_F(FilesTest, ChunksHolesAndAdvice) {
  const auto file = Open(READ_WRITE_STREAM);
  const std::string bytes = Bytes(2 * kChunk + 10);
  ASSERT_GT(Write(*file, 0, bytes), 0);
  ASSERT_EQ(file->flushBuffers(), 0);
  const Inode& inode = file->inode();
  Fid fid;
  EXPECT_EQ(client->GetIdxFid(inode, 2, &fid), 0);
  EXPECT_EQ(client->GetIdxFid(inode, 3, &fid), ENOENT);
  // This index is 2^46 + 1. Times 2^18 it would wrap round to the start of chunk 1, which exists,
  // so only a check before the multiplication gives ENOENT.
  EXPECT_EQ(client->GetIdxFid(inode, UINT64_MAX / kChunk + 2, &fid), ENOENT);
  std::vector<std::string> hosts;
  std::vector<uint16_t> ports;
  EXPECT_EQ(client->GetFidMap(inode, kChunk, &hosts, &ports), 0);
  EXPECT_EQ(hosts.size(), 1u);
  EXPECT_EQ(client->AdviseFile(inode, ADVISE_FILE_WILLNEED, 0, 0), 0);
  // One request for each piece: the first cluster under the file's own fid, the rest of chunk 0,
  // chunk 1, and the last 10 bytes in chunk 2.
  EXPECT_EQ(cluster.calls(FileServerProgramId, AdviseFileProc), 4u);
  EXPECT_EQ(client->SyncFile(inode), 0);

  AttrMsg synced;
  const SyncOptions options{.confirmCreate = true, .maxOff = 100};
  EXPECT_EQ(client->SyncFileAndConfirm(inode.primaryFid_, options, &synced), 0);
  EXPECT_EQ(synced.size(), bytes.size());

  KivClntFileAttr attr;
  // Start and end are both 0, yet one cluster is freed, as the end is included. The 65536 zeros
  // read below are that cluster.
  EXPECT_EQ(client->PunchHole(inode.primaryFid_, 0, 0, &attr), 0);
  EXPECT_EQ(client->PunchHole(inode.primaryFid_, 1, 0, &attr), EINVAL);
  EXPECT_TRUE(Read(*file, 0, bytes.size()) == std::string(65536, 0) + bytes.substr(65536));
}

// Does 150 random reads and writes. The same seed gives the same steps, so a failure can be
// repeated; the messages name the step, the offset and the size.
void FilesTest::ReadAndWriteAnywhere(uint64_t upTo, int seed) {
  std::minstd_rand random(seed);
  std::string model;
  const auto file = Open(READ_WRITE_STREAM);
  for (int i = 0; i < 150; ++i) {
    const uint64_t at = random() % upTo;
    // Every third round may take up to half of `upTo`, to cross many chunks; the others stay
    // within 30,000 bytes.
    const size_t size = 1 + random() % (i % 3 ? 30'000 : upTo / 2);
    if (random() % 2) {
      std::string bytes(size, 'a' + random() % 26);
      // Runs of one letter, broken by a random byte every 1 to 100 places, so that the data can be
      // compressed but is not all alike.
      for (size_t b = 0; b < size; b += 1 + random() % 100) bytes[b] = static_cast<char>(random());
      ASSERT_EQ(Write(*file, at, bytes), static_cast<int>(size));
      // The string grows with zeros, which is what a hole in the file reads as.
      if (model.size() < at + size) model.resize(at + size);
      model.replace(at, size, bytes);
    } else {
      const std::string there = at < model.size() ? model.substr(at, size) : "";
      ASSERT_TRUE(Read(*file, at, size) == there) << i << " at " << at << " size " << size;
      std::string got(size, 0);
      // The same range once more through the handle's position, since read and pread must agree.
      file->seek(at);
      got.resize(std::max(0, file->read(got.data(), size)));
      ASSERT_TRUE(got == there) << i << " at " << at << " size " << size;
    }
  }
  ASSERT_EQ(file->closeFile(), 0);
  EXPECT_TRUE(cluster.Contents("/file") == model);
}

// Every way that data can take: as it is or compressed, in shared memory or over the wire.
using Way = std::tuple<int /*compressor, 0 for none*/, bool /*local*/>;
class WaysTest : public FilesTest, public testing::WithParamInterface<Way> {
 protected:
  // The base constructor switches local access on, so the parameter can only be applied here,
  // after it has run.
  WaysTest() : FilesTest({.chunkSize = kChunk, .compressor = std::get<0>(GetParam())}) {
    configuredLocalIO = std::get<1>(GetParam());
  }
};

TEST_P(WaysTest, KeepsWhatIsWrittenAnywhereInAnySize) {
  ReadAndWriteAnywhere(4 * kChunk, std::get<0>(GetParam()));
}

// Four compressor settings, with and without shared memory, make eight runs.
INSTANTIATE_TEST_SUITE_P(All, WaysTest,
                         testing::Combine(testing::Values(0, 1, 2, 3), testing::Bool()));

using Layout = std::tuple<uint64_t /*chunk size*/, bool /*data in the primary fid*/>;
struct LayoutsTest : FilesTest, testing::WithParamInterface<Layout> {
  LayoutsTest()
      : FilesTest(
            {.chunkSize = std::get<0>(GetParam()), .dataInPrimaryFid = std::get<1>(GetParam())}) {}
};

TEST_P(LayoutsTest, KeepWhatIsWrittenAnywhere) { ReadAndWriteAnywhere(300'000, 1); }

// The first cluster has 65536 bytes. So it spans eight chunks of 8192 or two of 32768, fills one
// of 65536 exactly, or ends 8192 bytes before the end of one of 73728.
INSTANTIATE_TEST_SUITE_P(All, LayoutsTest,
                         testing::Combine(testing::Values(8192, 32768, 65536, 73728),
                                          testing::Bool()));

// A server of this host that can't use the client's shared memory, as from another IPC namespace.
struct ApartTest : FilesTest, testing::WithParamInterface<std::pair<int, int>> {
  // Looks at the latest request of the procedure only: the client lends its pages when it does not
  // mark the request as remote.
  template <class Request>
  bool LendsPages(int procedure) {
    return !cluster.requests<Request>(FileServerProgramId, procedure).back().isremote();
  }
};

TEST_P(ApartTest, IsReachedByTcp) {
  const auto [procedure, refusal] = GetParam();
  const std::string bytes = Bytes(1000);
  const auto file = Open(READ_WRITE_STREAM);
  // The middle round is refused once and must still succeed. The last is not refused, and shows
  // that the client has stopped lending pages, for reads as well as for writes, whichever of them
  // was refused.
  for (const bool isRefused : {false, true, false}) {
    if (isRefused) Fail(procedure, Fault::Status(refusal));
    ASSERT_EQ(Write(*file, 0, bytes), 1000);
    EXPECT_EQ(file->flushBuffers(), 0);
    EXPECT_TRUE(Read(*file, 0, 1000) == bytes);
  }
  EXPECT_FALSE(LendsPages<WriteFileRequest>(FileWriteMCProc));
  EXPECT_FALSE(LendsPages<ReadFileRequest>(FileReadMCProc));
}

INSTANTIATE_TEST_SUITE_P(All, ApartTest,
                         testing::Values(std::pair(FileReadMCProc, EINVAL),
                                         std::pair(FileWriteMCProc, EIDRM),
                                         std::pair(FileWriteMCProc, kErrServerRetry)));

// It has found another process's segment, with bytes of the same checksum.
TEST_F(FilesTest, AServerIsNotBelievedToHaveUsedPagesThatNobodyAttached) {
  // The reply claims success, but the write was not done. The client has to notice that its pages
  // were not used and send the bytes again.
  Fail(FileWriteMCProc, {0,
                         [](standin::Call& call) {
                           WriteFileResponse reply;
                           reply.set_status(0);
                           call.reply.message = reply.SerializeAsString();
                         },
                         /*isLost=*/true});
  // A child inherits the attached segments and lets go of them when it exits, which must not be
  // taken for a server that came and went.
  if (fork() == 0) _exit(0);  // nor a child of the host's
  wait(nullptr);
  const std::string bytes = Bytes(1000);
  const auto file = Open(OUTPUT_STREAM);
  ASSERT_EQ(Write(*file, 0, bytes), 1000);
  EXPECT_EQ(file->flushBuffers(), 0);
  EXPECT_EQ(cluster.Contents("/file"), bytes);
}

struct LateServerTest : FilesTest {
  // With two replicas on two servers, one can go on while the other is frozen.
  LateServerTest() : FilesTest({.servers = 2, .replicas = 2, .chunkSize = kChunk}) {}

  // All that are left, with a mark on them.
  static std::vector<PageSet> Borrow() {
    std::vector<PageSet> pages;
    // A PageSet that is not shared means that no shared pages are left to take.
    for (PageSet page(1); page.isShared(); page = PageSet(1)) {
      memset(page[0], 'p', BlockSize);
      pages.push_back(std::move(page));
    }
    return pages;
  }
};

// It is silent for ten minutes, and then does what it was asked for in shared memory.
TEST_F(LateServerTest, HarmsNoBytesOfOthers) {
  RpcBinding::timeoutSeconds_ = 5;
  const std::string bytes = Bytes(kChunk);
  const auto file = Open(READ_WRITE_STREAM);
  std::unique_ptr<InodePlus> reader;
  // A write, a read at an offset, and a read through the position of a handle that was opened just
  // before and has nothing in memory.
  const std::function<bool()> steps[] = {
      [&] { return Write(*file, 0, bytes) == int{kChunk} && file->flushBuffers() == 0; },
      [&] { return Read(*file, 0, kChunk) == bytes; },
      [&] {
        std::string got(kChunk, 0);
        return reader->read(got.data(), kChunk) == int{kChunk} && got == bytes;
      }};
  ASSERT_TRUE(steps[0]());
  const size_t total = Borrow().size();
  for (const auto& step : steps) {
    size_t kept = 0;
    // Freezes each server in turn, as it is not fixed here which of them a step asks first.
    for (const int late : {0, 1}) {
      reader = Open(INPUT_STREAM);
      cluster.server(late).Freeze();
      std::future<bool> good = std::async(std::launch::async, step);
      while (good.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
        // Time jumps 100 ms for each 5 ms of waiting, so the timeout of 5 seconds passes in about
        // 50 rounds.
        AdvanceClock(std::chrono::milliseconds(100));
      }
      EXPECT_TRUE(good.get());
      reader.reset();
      AdvanceClock(std::chrono::minutes(10));
      const std::vector<PageSet> others = Borrow();
      // What can't be borrowed now is still held back for the frozen server, which may yet touch
      // those pages.
      kept += total - others.size();
      cluster.server(late).Thaw();
      // Once the server has answered, the pages held back must be free again, so both lots
      // together make up the total.
      EXPECT_TRUE(Eventually([&] { return others.size() + Borrow().size() == total; }));
      for (const PageSet& page : others) {
        // These pages were lent anew while the server was silent. A byte other than 'p' would mean
        // that its late work has reached them.
        const std::string_view there(reinterpret_cast<char*>(page[0]), BlockSize);
        ASSERT_EQ(there.find_first_not_of('p'), there.npos);
      }
      EXPECT_TRUE(cluster.Contents("/file") == bytes);
    }
    // If no page was held back with either server frozen, the step has not met a late server and
    // proves nothing.
    EXPECT_GT(kept, 0) << &step - steps;
  }
}

struct HugeChunkTest : FilesTest {
  // Two chunks of 2^63 bytes cover all offsets that 64 bits can tell; a third would begin at 2^64,
  // which wraps round to 0.
  HugeChunkTest() : FilesTest({.chunkSize = uint64_t{1} << 63}) {}
};

TEST_F(HugeChunkTest, ASyncEndsWhereOffsetsDo) {
  const auto file = Open(OUTPUT_STREAM);
  ASSERT_EQ(Write(*file, 0, "x"), 1);
  Fail(GetFidMapProc,
       Fault::Alter<GetFidMapResponse>([](auto& reply, auto&) { Fid().Put(reply.add_fid()); }));
  EXPECT_EQ(client->SyncFile(file->inode()), 0);
}

class SecureFilesTest : public FilesTest {
 protected:
  SecureFilesTest()
      : FilesTest({.chunkSize = kChunk, .serverKey = standin::RandomBytes(standin::kKeySize)}) {}
};

TEST_F(SecureFilesTest, DataIsSealedOnTheWireWhereAFileWantsIt) {
  // Pages in shared memory do not go over a wire, so the data is made to travel in the requests.
  configuredLocalIO = false;
  const std::string bytes = Bytes(kChunk + 100);
  const auto file = Open(READ_WRITE_STREAM);
  file->inode().encryptOnWire_ = true;
  // The first write is lost and has to be sent again, so the loop below also sees a second try,
  // which must carry a key like the first.
  Fail(FileWriteMCProc, Fault::Drop());
  ASSERT_GT(Write(*file, 0, bytes), 0);
  ASSERT_EQ(file->flushBuffers(), 0);
  for (const auto& request :
       cluster.requests<WriteFileRequest>(FileServerProgramId, FileWriteMCProc)) {
    EXPECT_TRUE(request.has_datakey());
  }
  EXPECT_TRUE(cluster.Contents("/file") == bytes);
  EXPECT_TRUE(Read(*file, 0, bytes.size()) == bytes);
}

TEST_F(SecureFilesTest, ManyPiecesAreDecryptedSideBySide) {
  configuredLocalIO = false;
  const std::string bytes = Bytes(12 << 20);  // large enough to be read ahead
  const auto writer = Open(OUTPUT_STREAM);
  writer->inode().encryptOnWire_ = true;
  ASSERT_EQ(Write(*writer, 0, bytes), static_cast<int>(bytes.size()));
  ASSERT_EQ(writer->flushBuffers(), 0);
  const auto reader = Open(INPUT_STREAM);
  std::string got(bytes.size(), '\0');
  // One call reads all 12 MiB, so pieces that are decrypted at the same time must each end up in
  // their own place.
  ASSERT_EQ(reader->read(got.data(), got.size()), static_cast<int>(bytes.size()));
  EXPECT_TRUE(got == bytes);
}

// As callbacks of a producer may, which write such files.
TEST_F(SecureFilesTest, DataIsSealedThoughAllFlushersWaitForIt) {
  const auto file = Open(OUTPUT_STREAM);
  file->inode().encryptOnWire_ = true;
  std::vector<AsyncReqBuffer> writers;
  for (int i = 0; i < 200; ++i) {
    // These run on the write queue and each waits there for a flush. If sealing needed a free
    // thread of the same queue, they could all wait for each other for good.
    writers.push_back(g_WriteQueue.ScheduleAsyncRequest([&, i] {
      EXPECT_EQ(Write(*file, i, "x"), 1);
      EXPECT_EQ(file->flushBuffers(), 0);
    }));
  }
  for (const AsyncReqBuffer& writer : writers) writer.WaitOnCompletion();
  // Each of the 200 wrote one byte at an offset of its own, so a lost one would show as a gap.
  EXPECT_EQ(cluster.Contents("/file"), std::string(200, 'x'));
}

}  // namespace
}  // namespace kivo::fs
