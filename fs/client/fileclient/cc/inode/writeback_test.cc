// Buffered writes, as the file servers of a stand-in cluster receive them.
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::StandInCluster;

constexpr uint64_t kChunk = 128 << 10;

// A client that writes a file.
class WriteBackTest : public testing::Test {
 protected:
  WriteBackTest() { Create("file"); }

  void Create(const std::string& name) {
    const standin::Fid made = user.Create(user.root(), name);
    KivClntFileAttr attr;
    ASSERT_EQ(client->GetAttr(Fid(made.cid, made.cinum, made.uniq), &attr), 0);
    attr.name = name;
    file = client->itab_->CreateOrUpdate(Fid(made.cid, made.cinum, made.uniq), attr);
  }

  int Write(uint64_t offset, std::string_view bytes, const WriteOptions& options = {}) {
    const iovec whole{const_cast<char*>(bytes.data()), bytes.size()};
    return Write(offset, std::span(&whole, 1), bytes.size(), options);
  }
  int Write(uint64_t offset, std::span<const iovec> iov, size_t size,
            const WriteOptions& options = {}) {
    IOVHandler data;
    data.Init(iov, size);
    for (uint64_t done = 0; done < size;) {
      const uint64_t at = offset + done;
      const uint64_t end = at < ClusterSize ? ClusterSize : (at / kChunk + 1) * kChunk;
      ChunkWrite piece{.offsetInPrimary = at,
                       .filelet = {},
                       .clusterOff = at % kChunk,
                       .lenLeft = static_cast<int>(std::min(end - at, size - done)),
                       .data = &data,
                       .dataStart = done};
      done += piece.lenLeft;
      if (int err = client->fidmap_->GetFidForOffset(*file, at, Fidmap::IsUpdate, &piece.filelet)) {
        return err;
      }
      while (piece.lenLeft > 0) {
        if (int err = file->AddClustersToBuffer(&piece, options)) return err;
      }
    }
    return 0;
  }

  std::string Contents() { return cluster.Contents("/" + file->name()).value(); }
  // Those that wrote the file's chunks, since the last question.
  std::vector<WriteFileRequest> TakeRequests() {
    auto all = cluster.requests<WriteFileRequest>(FileServerProgramId, FileWriteMCProc);
    all.erase(all.begin(), all.begin() + std::exchange(requestsTaken_, all.size()));
    return all;
  }
  void Fail(int procedure, Fault fault, int times = 1) {
    cluster.Inject(FileServerProgramId, procedure, std::move(fault), times);
  }
  uint64_t calls(int procedure) { return cluster.calls(FileServerProgramId, procedure); }

  StandInCluster cluster{{.chunkSize = kChunk}};
  standin::KivoHome home{{&cluster}};
  standin::BareUser user{&cluster};
  FakeClock clock;
  const std::shared_ptr<KivClient> client = OpenTestClient();
  InodeRef file;

 private:
  size_t requestsTaken_ = 0;
};

std::string Pattern(size_t size, int seed = 1) {
  std::minstd_rand random(seed);
  std::string bytes(size, 0);
  // Runs of equal bytes, so that it compresses.
  for (size_t i = 0; i < size; i += 16)
    bytes.replace(i, 16, std::string(std::min<size_t>(16, size - i), random()));
  return bytes;
}

TEST_F(WriteBackTest, GathersSmallWritesIntoWholeBlocks) {
  const std::string bytes = Pattern(300'000);
  for (size_t at = 0; at < bytes.size(); at += 1000) {
    ASSERT_EQ(Write(at, std::string_view(bytes).substr(at, 1000)), 0);
  }
  uint64_t end;
  EXPECT_TRUE(file->MaxBufPosition(&end));
  EXPECT_EQ(end, bytes.size());
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(Contents(), bytes);
  EXPECT_FALSE(file->HasPendingBuffers());
  EXPECT_FALSE(file->MaxBufPosition(&end));

  std::multiset<std::pair<uint64_t, uint32_t>> sent;
  for (const WriteFileRequest& request : TakeRequests()) {
    sent.insert({request.offset(), request.count()});
  }
  const std::multiset<std::pair<uint64_t, uint32_t>> expected = {
      {0, 65536}, {65536, 65536}, {0, 73728}, {73728, 57344}, {0, 37856}};
  EXPECT_EQ(sent, expected);
}

// Bytes of every shape arrive, whatever way they take.
TEST_F(WriteBackTest, SendsBytesInEveryForm) {
  struct Case {
    const char* name;
    int compressor;  // 0: none
    bool shrinks;
    bool flushInline;
    bool sharedMemory;
  };
  for (const Case& c :
       {Case{"plain", 0, true, false, true}, Case{"wire", 0, true, false, false},
        Case{"lzf", 1, true, false, true}, Case{"lz4", 2, true, false, false},
        Case{"zlib", 3, true, false, true}, Case{"random", 2, false, false, true},
        Case{"inline", 0, true, true, true}, Case{"inline_lzf", 1, true, true, false}}) {
    SCOPED_TRACE(c.name);
    configuredLocalIO = c.sharedMemory;
    Create(c.name);
    TakeRequests();
    std::string expected = Pattern(700'000);
    if (!c.shrinks) {
      std::mt19937_64 random;
      for (char& byte : expected) byte = static_cast<char>(random());
    }
    // One write after the other, in vectors of any size.
    const WriteOptions options{.flushInline = c.flushInline,
                               .useInCompressType = true,
                               .canCompress = c.compressor != 0,
                               .compressorType = static_cast<uint8_t>(c.compressor)};
    std::minstd_rand random;
    for (size_t at = 0; at < expected.size();) {
      std::vector<iovec> iov;
      size_t size = 0;
      const size_t wanted = std::min<size_t>(1 + random() % 200'000, expected.size() - at);
      while (size < wanted) {
        const size_t n = std::min<size_t>(1 + random() % 30'000, wanted - size);
        iov.push_back({&expected[at + size], n});
        size += n;
      }
      ASSERT_EQ(Write(at, iov, size, options), 0);
      at += size;
    }
    EXPECT_EQ(file->HasPendingBuffers(), !c.flushInline);
    EXPECT_EQ(file->FlushBuffers(), 0);
    EXPECT_EQ(Contents(), expected);

    int packed = 0, failed = 0, remote = 0;
    for (const WriteFileRequest& request : TakeRequests()) {
      remote += request.isremote();
      for (const auto& block : request.blockinfo()) {
        packed += block.iscompressed();
        failed += block.compressfailed();
        EXPECT_TRUE(!block.iscompressed() || request.offset() >= ClusterSize || block.crc() != 0);
      }
    }
    EXPECT_EQ(packed > 0, c.compressor != 0 && c.shrinks);
    EXPECT_EQ(failed > 0, !c.shrinks);
    EXPECT_EQ(remote > 0, !c.sharedMemory || c.flushInline);  // an inline write borrows its bytes
  }
}

TEST_F(WriteBackTest, LendsNoPagesThatTheWriterHasBack) {
  configuredLocalIO = true;  // also in a container
  Create("shared");
  TakeRequests();
  const PageSet page(1);
  memset(page[0], 'x', BlockSize);
  EXPECT_EQ(Write(0, page.vecs(), BlockSize, {.flushInline = true}), 0);
  const auto requests = TakeRequests();
  ASSERT_EQ(requests.size(), 1);
  EXPECT_FALSE(requests[0].isremote());
  EXPECT_NE(requests[0].blockinfo(0).shmiov(0).base() / BlockSize, shmem.GetPageIndex(page[0]));
}

// What was written later wins, and whoever reads or waits sees all that was written before.
TEST_F(WriteBackTest, KeepsTheOrderOfWrites) {
  Fail(FileWriteMCProc, Fault::Delay(std::chrono::milliseconds(50)));
  ASSERT_EQ(Write(0, std::string(20'000, 'a')), 0);
  ASSERT_EQ(Write(5000, std::string(20'000, 'b')), 0);  // hands the first buffer over
  ASSERT_EQ(Write(10'000, std::string(5000, 'c')), 0);
  uint64_t version;
  file->CheckIfReadOverlapsWrite(0, 24'999, &version);
  EXPECT_EQ(Contents(), std::string(5000, 'a') + std::string(5000, 'b') + std::string(5000, 'c') +
                            std::string(10'000, 'b'));

  // Only what overlaps is sent.
  ASSERT_EQ(Write(25'000, std::string(10, 'd')), 0);
  file->CheckIfReadOverlapsWrite(0, 24'999, &version);
  EXPECT_TRUE(file->HasPendingBuffers());
  EXPECT_EQ(file->FlushBuffers(24'999), 0);
  EXPECT_TRUE(file->HasPendingBuffers());
  EXPECT_EQ(file->FlushBuffers(25'000), 0);
  EXPECT_FALSE(file->HasPendingBuffers());
}

// Users who may write differ from those who may not.
TEST_F(WriteBackTest, SendsBytesInTheNameOfTheirWriter) {
  for (const uint32_t user : {1001, 1002}) {
    const ScopedIdentity writer(user, user);
    ASSERT_EQ(Write(user, "x"), 0);
  }
  EXPECT_EQ(file->FlushBuffers(), 0);
  const std::vector<WriteFileRequest> sent = TakeRequests();
  ASSERT_EQ(sent.size(), 2);
  for (const WriteFileRequest& request : sent) {
    EXPECT_EQ(request.creds().uid(), request.offset());
    EXPECT_EQ(request.count(), 1);
  }
}

// Who is named has another number in each cluster.
TEST_F(WriteBackTest, AUserOfAnotherClusterHearsOfARefusal) {
  cluster.renumbered = {{"daemon", {71001, 72001}}};
  client->ImpersonationEnabled_ = true;
  const ScopedIdentity writer(currentUserInfo{.userID = 1, .userName = "daemon"});
  Fail(FileWriteMCProc, Fault::Status(EPERM));
  for (int i = 0; i < 10; ++i) ASSERT_EQ(Write(i, "x"), 0);
  EXPECT_EQ(file->FlushBuffers(), EPERM);
  const std::vector<WriteFileRequest> sent = TakeRequests();
  ASSERT_EQ(sent.size(), 1);
  EXPECT_EQ(sent[0].creds().uid(), 71001);
}

// Others who write through the same open file need not care that the process may act for one no
// more. They are told once, for a host need not say who flushes.
TEST_F(WriteBackTest, OnlyTheWriterWhoseLeaveHasEndedIsRefused) {
  const auto refusals = std::make_shared<Refusals>();
  const WriteOptions options{.refusals = &refusals};
  const auto flush = [&] {
    EXPECT_EQ(file->FlushBuffers(), 0);
    return refusals->Tell(Op(*client));
  };
  const ScopedIdentity refused(1001, 1001);
  Fail(FileWriteMCProc, Fault::Status(ETIME), 2);
  ASSERT_EQ(Write(0, "no", options), 0);
  for (const int told : {ETIME, 0}) {
    const ScopedIdentity other(1002, 1002);
    EXPECT_EQ(Write(0, "yes", options), 0);
    EXPECT_EQ(flush(), told);
  }
  EXPECT_EQ(flush(), ETIME);
  EXPECT_EQ(flush(), ETIME);
  EXPECT_EQ(Write(0, "no", options), ETIME);
  EXPECT_EQ(Contents(), "yes");

  // The server has them before the call returns, or not.
  Create("inline");
  refusals->Forget(1001);
  Fail(FileWriteMCProc, Fault::Status(EPERM));
  EXPECT_EQ(Write(0, "no", {.flushInline = true, .refusals = &refusals}), EPERM);
  EXPECT_EQ(file->FlushBuffers(), 0);

  // Without an open file it is the whole file's.
  Fail(FileWriteMCProc, Fault::Status(EACCES), 2);
  EXPECT_EQ(Write(0, "no"), 0);
  EXPECT_EQ(file->FlushBuffers(), EACCES);
  EXPECT_EQ(file->FlushBuffers(), EACCES);
}

// A question from before the write, whose answer comes after it, doesn't make the file shorter.
TEST_F(WriteBackTest, KnowsItsSizeBetterThanLateAnswers) {
  const uint64_t asked = calls(GetattrProc);
  Fail(GetattrProc, Fault::Delay(std::chrono::milliseconds(100)));
  std::thread other([&] {
    KivClntFileAttr attr;
    EXPECT_EQ(client->GetAttr(file->primaryFid_, &attr, {.skipCacheRead = true}), 0);
  });
  while (calls(GetattrProc) == asked) std::this_thread::yield();
  ASSERT_EQ(Write(0, "data"), 0);
  file->set_filesize(4);
  EXPECT_EQ(file->FlushBuffers(), 0);
  other.join();
  EXPECT_EQ(file->fileSize(), 4);
}

// The first failure stays with the file.
TEST_F(WriteBackTest, TellsWhatWasLost) {
  Fail(FileWriteMCProc, Fault::Status(ENOSPC));
  ASSERT_EQ(Write(0, "lost"), 0);
  EXPECT_EQ(file->FlushBuffers(), ENOSPC);
  EXPECT_EQ(Write(0, "more"), ENOSPC);
  EXPECT_EQ(client->itab_->FlushBuffers(file->primaryFid_), ENOSPC);
  EXPECT_EQ(Contents(), "");

  Create("inline");
  Fail(FileWriteMCProc, Fault::Status(EDQUOT));
  EXPECT_EQ(Write(0, "lost", {.flushInline = true}), EDQUOT);

  // A chunk whose fid has changed is looked up again, once.
  Create("moved");
  ASSERT_EQ(Write(kChunk, "x"), 0);
  const uint64_t asked = calls(AllocateFidProc);
  Fail(FileWriteMCProc, Fault::Status(ESTALE), 2);
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(AllocateFidProc), asked + 1);
  EXPECT_EQ(Contents().substr(kChunk), "x");
}

// A server that took only a part of the bytes is sent all of them once more.
TEST_F(WriteBackTest, ATakenPartIsNoWholeWrite) {
  const Fault half = Fault::Alter<WriteFileResponse>(
      [](WriteFileResponse& reply, standin::Payload&) { reply.set_count(reply.count() / 2); });
  Fail(FileWriteMCProc, half);
  ASSERT_EQ(Write(0, "data"), 0);
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(FileWriteMCProc), 2);

  // Some count what they store.
  KivClntFileAttr attr = file->fattr();
  attr.canCompress = true;
  file->SetAttrs(attr, /*touch=*/false);
  ASSERT_EQ(Write(ClusterSize, std::string(4 * BlockSize, 'x')), 0);
  uint64_t stored = 0;
  Fail(FileWriteMCProc, {0, [&](standin::Call& call) {
                           WriteFileRequest request;
                           request.ParsePartialFromString(call.request.message);
                           for (const auto& block : request.blockinfo()) stored += block.length();
                           WriteFileResponse reply;
                           reply.ParsePartialFromString(call.reply.message);
                           reply.set_count(stored);
                           call.reply.message = reply.SerializePartialAsString();
                         }});
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(FileWriteMCProc), 3);
  EXPECT_LT(stored, BlockSize);

  Fail(FileWriteMCProc, half, 2);
  ASSERT_EQ(Write(0, "data"), 0);
  EXPECT_EQ(file->FlushBuffers(), EIO);
}

TEST_F(WriteBackTest, ALateReplyUndoesNoChangeOfTheMode) {
  std::function<void()> answer;
  std::atomic<bool> isHeld = false;
  const auto hold = [&](standin::Call& call) {
    answer = call.Hold(std::chrono::minutes(1), [](standin::Call&) {});
    isHeld = true;
  };
  Fail(FileWriteMCProc, {0, hold});
  ASSERT_EQ(Write(0, "data"), 0);
  ASSERT_EQ(file->FlushBuffers(0, /*wait=*/false), 0);
  while (!isHeld) std::this_thread::yield();
  KivClntFileAttr change;
  change.mode = 0600;
  change.mask = ModeBit;
  EXPECT_EQ(client->SetAttr(file->primaryFid_, change, true, nullptr, /*flush=*/false), 0);
  answer();
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(file->fattr(&KivClntFileAttr::mode) & 0777, 0600);
}

// Pages in shared memory are given up for good when a server may use them still. One that is down
// does not.
TEST_F(WriteBackTest, GetsItsPagesBackFromServersThatAreDown) {
  const auto areAllFree = [] { return PageSet(shmem.TotalPages()).isShared(); };
  ASSERT_EQ(Write(0, "lost"), 0);
  EXPECT_FALSE(areAllFree());
  cluster.server(0).Stop();
  KivClient::PutClient(client);  // tries nothing for long
  // Ends with the connection: a write over it might have arrived.
  KivClntFileAttr attr;
  EXPECT_NE(client->DoGetAttr(file->primaryFid_, &attr), 0);
  EXPECT_NE(file->FlushBuffers(), 0);
  uint8_t byte;
  const iovec into{&byte, 1};
  bool eof;
  file->set_filesize(1);
  EXPECT_LT(client->ReadRPC(*file, 0, {&into, 1}, &eof), 0);
  EXPECT_TRUE(areAllFree());
}

TEST_F(WriteBackTest, SendsWhatLiesIdle) {
  IdleFlusherList& idle = *client->idleFlusherList_;
  ASSERT_EQ(Write(0, "idle"), 0);
  clock.Advance(std::chrono::seconds(2));
  idle.RunIdleFlusher();
  EXPECT_EQ(calls(FileWriteMCProc), 0);
  clock.Advance(std::chrono::seconds(1));
  idle.RunIdleFlusher();
  client->itab_->WaitForBuffers();
  EXPECT_EQ(Contents(), "idle");

  // So does a client that closes, though nobody has closed the file.
  ASSERT_EQ(Write(4, " no more"), 0);
  file.Reset();
  idle.Close();
  EXPECT_EQ(cluster.Contents("/file"), "idle no more");
}

// The time of the last change comes with the last chunk's. Other chunks' is set by a request, one
// for many writes.
TEST_F(WriteBackTest, SetsTimesLater) {
  IdleFlusherList& idle = *client->idleFlusherList_;
  const auto writeFirstChunk = [&] {
    ASSERT_EQ(Write(ClusterSize, "x"), 0);
    uint64_t version;
    file->CheckIfReadOverlapsWrite(0, kChunk, &version);
  };
  ASSERT_EQ(Write(kChunk, "end"), 0);
  ASSERT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(SetattrSUProc), 0);

  writeFirstChunk();
  writeFirstChunk();
  clock.Advance(std::chrono::seconds(3));
  idle.RunIdleFlusher();
  EXPECT_EQ(calls(SetattrSUProc), 0);
  clock.Advance(std::chrono::seconds(1));
  idle.RunIdleFlusher();
  while (calls(SetattrSUProc) == 0) std::this_thread::yield();

  // Whoever closes the file sets it at once.
  writeFirstChunk();
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(SetattrSUProc), 2);
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_EQ(calls(SetattrSUProc), 2);
}

// A read has the time of access set if the server wants to hear of it: once, in the reader's name.
TEST_F(WriteBackTest, SetsTheTimeOfAccess) {
  ASSERT_EQ(Write(0, "x"), 0);
  ASSERT_EQ(file->FlushBuffers(), 0);
  KivClntFileAttr attr = file->fattr();
  attr.fileSize = 1;
  attr.atimeUpdateNeeded = true;
  file->SetAttrs(attr, true);

  constexpr uint32_t kStranger = 3'999'999'999, kGroup = 77;
  std::thread([&] {
    SetThreadLocalUserInfo(kStranger, {&kGroup, 1});
    for (int i = 0; i < 2; ++i) {
      char byte;
      const iovec into{&byte, 1};
      bool eof;
      EXPECT_EQ(client->ReadRPC(*file, 0, {&into, 1}, &eof), 1);
    }
  }).join();
  EXPECT_EQ(calls(UpdateAtimeProc), 0);
  clock.Advance(std::chrono::seconds(4));
  client->idleFlusherList_->RunIdleFlusher();
  while (calls(UpdateAtimeProc) == 0) std::this_thread::yield();
  const auto sent = cluster.requests<SetattrRequest>(FileServerProgramId, UpdateAtimeProc);
  ASSERT_EQ(sent.size(), 1);
  EXPECT_EQ(sent[0].creds().uid(), kStranger);
  EXPECT_EQ(sent[0].creds().gids(0), kGroup);
}

// A backup puts the time of access back before it closes the file. It is old, so the server wants
// to hear of reads again.
TEST_F(WriteBackTest, ATimeOfAccessThatIsSetOutlastsTheReadBeforeIt) {
  KivClntFileAttr attr = file->fattr();
  attr.atimeUpdateNeeded = true;
  file->SetAttrs(attr, true);
  Fail(SetattrSUProc, Fault::Alter<SetattrResponse>([](auto& reply, auto&) {
         reply.mutable_attr()->set_atimeupdateneeded(true);
       }));

  char byte;
  const iovec into{&byte, 1};
  bool eof;
  EXPECT_EQ(client->ReadRPC(*file, 0, {&into, 1}, &eof), 0);
  KivClntFileAttr old;
  old.mask = AtimeBit;
  old.atime = 1'000'000;
  EXPECT_EQ(client->SetAttr(file->primaryFid_, old), 0);
  const Fid fid = file->primaryFid_;
  EXPECT_EQ(client->Close(std::move(file)), 0);
  EXPECT_EQ(client->GetAttr(fid, &attr), 0);
  EXPECT_EQ(attr.atime, old.atime);
}

// A file whose server does not answer holds up no other, and is sent once it does.
TEST_F(WriteBackTest, WritesWhileAnotherFileIsStuck) {
  constexpr int kBuffers = 100;  // more than there are threads, or are sent at a time
  std::mutex mutex;
  std::vector<std::function<void()>> answer;
  const Fault hold{0, [&](standin::Call& call) {
                     std::lock_guard lock(mutex);
                     answer.push_back(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
                   }};
  Fail(FileWriteMCProc, hold, /*times=*/0);
  const InodeRef stuck = file;
  for (int i = 0; i < kBuffers; ++i) ASSERT_EQ(Write(2 * i * BlockSize, "x"), 0);
  EXPECT_EQ(stuck->FlushBuffers(0, /*wait=*/false), 0);
  const auto numHeld = [&] {
    std::lock_guard lock(mutex);
    return answer.size();
  };
  while (numHeld() < 32) std::this_thread::yield();
  cluster.Heal();
  ASSERT_EQ(Write(0, "z"), 0);  // has to wait for the first one

  Create("other");
  ASSERT_EQ(Write(0, "y"), 0);
  clock.Advance(std::chrono::seconds(3));
  client->idleFlusherList_->RunIdleFlusher();
  while (Contents() != "y") std::this_thread::yield();
  EXPECT_TRUE(stuck->HasPendingBuffers());
  EXPECT_EQ(numHeld(), 32);
  for (const auto& release : answer) release();
  EXPECT_EQ(stuck->FlushBuffers(), 0);
  EXPECT_EQ(cluster.Contents("/file")->size(), 2 * (kBuffers - 1) * BlockSize + 1);
}

// Two threads that each write every other piece of the file, one that closes it again and again and
// the idle flusher, while the servers are slow, busy or break connections off after the write. A
// thread always finds its own bytes on the server once it has asked for them.
TEST_F(WriteBackTest, LosesNothing) {
  constexpr size_t kSize = 500'000;
  std::vector<size_t> borders{0};  // the pieces', which ends within blocks as a rule
  std::minstd_rand random(7);
  while (borders.back() < kSize) {
    borders.push_back(std::min<size_t>(kSize, borders.back() + 1 + random() % 60'000));
  }
  ASSERT_EQ(Write(0, std::string(kSize, '.')), 0);
  const Fault faults[] = {Fault::Delay(std::chrono::milliseconds(5)), Fault::Drop(),
                          Fault::Status(kErrServerRetry), Fault::Status(ESTALE)};
  for (int i = 0; i < 60; ++i) {
    cluster.Inject(FileServerProgramId, FileWriteMCProc, faults[i % 4], 1, 5 * i);
  }

  std::string expected(kSize, '.');
  std::atomic<int> writing = 2;
  const auto write = [&](size_t first) {
    std::minstd_rand random(first + 1);
    for (int i = 0; i < 300; ++i) {
      const size_t piece = first + 2 * (random() % ((borders.size() - 1 - first) / 2));
      const size_t size = borders[piece + 1] - borders[piece];
      const size_t from = borders[piece] + random() % size;
      const size_t n = 1 + random() % (borders[piece + 1] - from);
      std::fill_n(&expected[from], n, static_cast<char>('a' + random() % 26));
      ASSERT_EQ(Write(from, std::string_view(expected).substr(from, n),
                      {.flushInline = random() % 16 == 0}),
                0);
      if (random() % 8 != 0) continue;
      uint64_t version;
      file->CheckIfReadOverlapsWrite(borders[piece], borders[piece + 1] - 1, &version);
      ASSERT_TRUE(Contents().substr(borders[piece], size) == expected.substr(borders[piece], size));
    }
  };
  const auto writer = [&](size_t first) {
    write(first);
    --writing;
  };
  std::thread one(writer, 0), other(writer, 1);
  while (writing > 0) {
    const InodeRef again = client->itab_->CreateOrUpdate(file->primaryFid_);
    EXPECT_EQ(again->FlushBuffers(), 0);
    clock.Advance(std::chrono::seconds(3));
    client->idleFlusherList_->RunIdleFlusher();
  }
  one.join();
  other.join();
  EXPECT_EQ(file->FlushBuffers(), 0);
  EXPECT_TRUE(Contents() == expected);
}

}  // namespace
}  // namespace kivo::fs
