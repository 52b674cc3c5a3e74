#include "fs/client/fileclient/cc/daemon/daemon_file.h"

#include <semaphore>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/daemon/test_daemon.h"
#include "testing/cluster/bare_user.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;
using standin::StandInCluster;
using Lengths = std::vector<size_t>;
using DaemonFiles = DaemonTest;
IN_BOTH_FORMS(DaemonFiles);

// Each piece begins with its own offset, "0" at 0 and "1001" at 1001, followed by 1000 spaces, so
// bytes read from the wrong place show up in a comparison.
std::string Pattern(size_t size) {
  std::string bytes;
  while (bytes.size() < size) bytes += std::to_string(bytes.size()) + std::string(1000, ' ');
  return bytes.substr(0, size);
}

TEST(DaemonFile, SizesItsCache) {
  EXPECT_EQ(DaemonFile::fuseCacheSize(false, 2 << 20, 2 << 20), 65);
  EXPECT_EQ(DaemonFile::fuseCacheSize(true, 2 << 20, 2 << 20), 1024);
  EXPECT_EQ(DaemonFile::fuseCacheSize(true, 256 << 20, 2 << 20), 1024);
  // Two chunks of 256 MiB are 65536 pages of 8 KiB, and one is added. In the case before, the
  // chunk is larger than the daemon's, so just the minimum is left.
  EXPECT_EQ(DaemonFile::fuseCacheSize(true, 256 << 20, 256 << 20), 65537);
}

TEST_P(DaemonFiles, LendsPages) {
  const std::string bytes = Pattern(20000), big = Pattern(1 << 20);
  const FuseFid fid = Create("f", bytes);
  const struct {
    int flags, dora, skipCache;
    uint64_t offset;
    uint32_t length;
    int isPrivate;
    Lengths lengths;
  } cases[] = {
      {O_RDONLY, 0, 0, 100, 8192, 0, {8092, 100}},
      {O_RDONLY, 0, 1, 100, 8192, 1, {8092, 100}},
      {O_RDONLY, 0, 0, 16384, 16384, 0, {3616}},
      {O_DIRECT, 0, 0, 16384, 16384, 1, {3616, 0}},
      {O_RDONLY, 1, 0, 0, 10, 1, {10}} /* no session */,
      {O_RDWR, 1, 0, 0, 10, 0, {10}},
      {O_RDONLY, 0, 0, 20000, 10, 0, {}},
      {O_SYNC, 0, 0, 20000, 10, 1, {}},
  };
  for (const auto& c : cases) {
    hdfsFile file = Open(fid, c.flags);
    const Bytes got = Read(file, c.offset, c.length, c.dora, c.skipCache);
    EXPECT_EQ(got.text, bytes.substr(c.offset, c.length));
    EXPECT_EQ(got.lengths, c.lengths);
    EXPECT_EQ(got.isPrivate, c.isPrivate);
    // The end of the file is told by a read that gives nothing, not by a short one.
    EXPECT_EQ(got.eof, c.lengths.empty());
    EXPECT_EQ(Close(file), 0);
  }
  // The cache gets 65 pages, or 520 KiB, for a file of 1 MiB, so the whole read cannot be held in
  // it at once.
  hdfsFile file = Open(Create("big", big), O_RDONLY);  // with room for half of it
  EXPECT_EQ(Read(file, 300000, 10).text, big.substr(300000, 10));
  EXPECT_TRUE(Read(file, 0, big.size()).text == big);
  EXPECT_EQ(Close(file), 0);
  // O_TRUNC without write access is refused for a regular file.
  EXPECT_TRUE(!Open(fid, O_TRUNC) && errno == EACCES);
}

TEST_P(DaemonFiles, WritesAsTheOpenerAndTellsOfLoss) {
  FuseFid fid = Create("f");
  hdfsFile file = Open(fid, O_RDWR);
  // The file was opened by one user and the thread now acts as another; the writes below must
  // still go out as the opener.
  ASSERT_EQ(fusePopulateUserInfo(fs, kBob, kBob, 0), 0);
  std::string bytes = Pattern(200 * 7000);
  std::vector<iovec> iov;
  for (size_t at = 0; at < bytes.size(); at += 7000) iov.push_back({&bytes[at], 7000});
  // One buffer of 7000 bytes cannot supply 7001.
  EXPECT_EQ(EITHER(writev, file, iov.data(), 1, 0, 7001), EINVAL);
  // The last buffer has one byte too many, so this write has to cut the list to 1399999 bytes.
  EXPECT_EQ(EITHER(writev, file, iov.data(), 200, 0, bytes.size() - 1), 200 * 7000 - 1);
  bytes.pop_back();
  EXPECT_EQ(Read(file, 10, 5).text, bytes.substr(10, 5));
  EXPECT_EQ(Write(file, 11, "new"), 3);
  EXPECT_EQ(Read(file, 10, 5).text, " new ");
  EXPECT_EQ(flush_ino_ll(fs, &fid), 0);
  EXPECT_TRUE(cluster.Contents("/d/f") == bytes.replace(11, 3, "new"));
  for (uint32_t uid : Senders<WriteFileRequest>(FileWriteMCProc)) EXPECT_EQ(uid, kAnn);
  Create("bobs");
  // The callback form brings credentials with the call, the other goes by the user of the thread.
  EXPECT_EQ(Senders<CreateRequest>(CreateProc).back(), GetParam() ? kAnn : kBob);

  cluster.Inject(kFileServers, FileWriteMCProc, Fault::Status(EDQUOT));
  // The write succeeds because it is only buffered. Its loss comes out at the flushes, then at the
  // next write, and at the close.
  EXPECT_EQ(Write(file, 0, "lost"), 4);
  EXPECT_EQ(OrErrno(flush_ll(fs, file, true)), EDQUOT);
  EXPECT_EQ(Start([&](auto... end) { flush_async_ll(fs, file, end...); }).get(), EDQUOT);
  EXPECT_EQ(Write(file, 0, "more than that"), EDQUOT);
  EXPECT_EQ(Close(file), EDQUOT);

  file = Open(fid, O_WRONLY | O_TRUNC | O_DSYNC);
  EXPECT_EQ(Write(file, 0, "now"), 3);
  // With O_DSYNC the bytes are there before any flush or close.
  EXPECT_EQ(cluster.Contents("/d/f"), "now");
  EXPECT_EQ(Close(file), 0);
}

// Credentials come with writes, but not with flushes.
TEST_P(DaemonFiles, ARefusedWriteOfAnotherUserIsToldByTheFlush) {
  FuseFid fid = Create("f");
  hdfsFile file = Open(fid, O_RDWR);
  ActAs(kBob);
  cluster.Inject(kFileServers, FileWriteMCProc, Fault::Status(EACCES), StandInCluster::kAlways);
  const auto flush = [&] {
    return Start([&](auto... end) { flush_async_ll(fs, file, end...); }).get();
  };
  const auto flushFid = [&] {
    return Start([&](auto... end) { flush_ino_async_ll(fs, &fid, end...); }).get();
  };
  EXPECT_EQ(Write(file, 0, "lost"), 4);
  EXPECT_EQ(setattr_ll_secondary(fs, &fid, SAMtimeBit, nullptr), 0);  // it takes no news away
  // A flush by inode uses the news up, so the second gives 0. The flushes through the handle below
  // go on telling it.
  EXPECT_EQ(flushFid(), EACCES);
  EXPECT_EQ(flushFid(), 0);
  EXPECT_EQ(flush(), EACCES);  // as when a child of the writer ends
  EXPECT_EQ(flush(), EACCES);
  EXPECT_EQ(OrErrno(flush_ll(fs, file, true)), EACCES);
  // The buffers failed first, so no sync to disk was sent.
  EXPECT_EQ(cluster.calls(kFileServers, SyncFileAndConfirmProc), 0u);
  // This write is refused with the old error. One more flush tells it, and then the file starts
  // afresh.
  EXPECT_EQ(Write(file, 0, "lost"), EACCES);
  EXPECT_EQ(flush(), EACCES);
  EXPECT_EQ(flush(), 0);
  EXPECT_EQ(Write(file, 0, "lost"), 4);
  ActAs(kAnn);
  // The new write was lost as well, and this is the last call that can tell it.
  EXPECT_EQ(Close(file), EACCES);
}

TEST_P(DaemonFiles, FollowsAnotherDaemon) {
  FuseFid fid = Create("f", "0123456789");
  // Nothing grows old. The clock stays: a file is let go after the callback of its close.
  [[maybe_unused]] static const FakeClock* const clock = new FakeClock;
  standin::BareUser other(&cluster);
  hdfsFile file = Open(fid, O_RDONLY);
  // Writes behind this client's back and checks that the cached bytes are still what is read.
  // Whatever call follows has to be the one that makes the change visible.
  const auto change = [&](const char* bytes) {
    const std::string before = Read(file, 0, 100).text;
    EXPECT_EQ(other.Write({fid.cid, fid.cinum, fid.uniq}, 0, bytes), 0);
    EXPECT_EQ(Read(file, 0, 100).text, before);
  };
  change("a");
  EXPECT_EQ(fuseIncrVersion(fs, &fid, 0), 0);
  change("bb");
  EXPECT_EQ(flush_ll_secondary(fs, &fid, 0), 0);
  // The other user wrote just two bytes over "a123456789", so the third is still the old one.
  EXPECT_EQ(Read(file, 0, 3).text, "bb2");
  attr.stbuf.st_size = 10;
  // A change of mode must drop the cached bytes just as a truncation does.
  for (const auto& [mask, bytes] : {std::pair{SATruncateBit, "ccc"}, {SAModeBit, "ddd"}}) {
    change(bytes);
    EXPECT_EQ(GetParam() ? Start([&, mask = mask](auto... end) {
                             setattr_async_ll_secondary(fs, &fid, mask, &attr.stbuf, creds, end...);
                           }).get()
                         : setattr_ll_secondary(fs, &fid, mask, &attr.stbuf),
              0);
    EXPECT_EQ(Read(file, 0, 3).text, bytes);
  }
  EXPECT_EQ(Close(file), 0);

  fid = Create("grows", "0123456789");
  file = Open(fid, O_RDONLY);
  EXPECT_EQ(Read(file, 0, 100).text.size(), 10u);
  // The file now has 10000 bytes, but the size known here is 10 until the next call tells the new
  // one.
  EXPECT_EQ(other.Write({fid.cid, fid.cinum, fid.uniq}, 10, std::string(9990, 'x')), 0);
  EXPECT_EQ(flush_ll_secondary(fs, &fid, 10000), 0);
  EXPECT_EQ(Read(file, 0, 100).text.size(), 100u);
  EXPECT_EQ(Close(file), 0);

  // Another daemon cuts a file that has bytes buffered here, also far behind its new end.
  file = Open(fid, O_RDWR);
  // Stays buffered, a million bytes in, while the file is cut to 5.
  EXPECT_EQ(Write(file, 1'000'000, "far"), 3);
  EXPECT_EQ(flush_ll_secondary(fs, &fid, 5), 0);
  {
    std::lock_guard lock(cluster.mutex);
    standin::Truncate(cluster.Walk("/d/grows"), 5);
  }
  attr.stbuf.st_size = 5;
  EXPECT_EQ(setattr_ll_secondary(fs, &fid, SATruncateBit, &attr.stbuf), 0);
  EXPECT_EQ(Close(file), 0);
  // Had the close written the buffered bytes after all, the file would have grown again.
  EXPECT_EQ(cluster.Contents("/d/grows")->size(), 5u);
}

TEST_P(DaemonFiles, KeepsToSessionsAndPages) {
  const FuseFid fid = Create("f", Pattern(512 << 10));
  fuseSetMaxCachedPages(2000);
  std::vector<hdfsFile> files;
  // All six files want a session, being open for reading and writing, yet they get two.
  for (int i = 0; i < 6; ++i) files.push_back(Open(fid, O_RDWR));
  EXPECT_EQ(curRASessions, 2);
  // The limit falls while the files are open. Each reads 64 pages of 8 KiB, so two files together
  // would already exceed 100 if no pages were given up.
  fuseSetMaxCachedPages(100);
  for (hdfsFile file : files) {
    EXPECT_EQ(Read(file, 0, 512 << 10).text.size(), 512u << 10);
    EXPECT_LE(PageCache::CachedPages(), 100u);
  }
  for (hdfsFile file : files) EXPECT_EQ(Close(file), 0);
  EXPECT_EQ(PageCache::CachedPages(), 0u);

  fuseSetMaxCachedPages(0);
  hdfsFile file = Open(fid, O_RDWR);
  // With no page to be had, Open gives the session back and the file goes uncached.
  EXPECT_EQ(curRASessions, 0);
  EXPECT_EQ(Read(file, 0, 10, /*dora=*/1).isPrivate, 1);
  EXPECT_EQ(Close(file), 0);
}

// The daemon's lock, which the daemon holds during its own reads.
struct FileLock {
  // The callbacks carry one integer, which holds the address of the lock.
  static FileLock& Of(uint64_t arg) { return *reinterpret_cast<FileLock*>(arg); }
  static void Lock(uint64_t arg) { Of(arg).free.acquire(); }
  // Answers from a thread of its own, and only once the lock is free, as a daemon may.
  static void LockSoon(uint64_t arg, CallbackFunc cb, void* cbArg, FuseLockWA*) {
    std::thread([=] {
      Lock(arg);
      cb(cbArg, 0);
    }).detach();
  }
  static void Unlock(uint64_t arg) {
    ++Of(arg).unlocks;
    Of(arg).free.release();
  }

  // A semaphore, since a mutex must be unlocked by the thread that locked it, and here that may be
  // another. It starts at 0, as if the daemon held the lock already.
  std::counting_semaphore<> free{0};
  std::atomic<int> unlocks = 0;
};

TEST_P(DaemonFiles, ReadsAheadAsTheOpenerUnderTheDaemonsLock) {
  constexpr size_t kBlock = 128 << 10;
  const std::string bytes = Pattern(4 << 20);
  FuseFid fid = Create("f", bytes);
  static FileLock lock;
  const auto arg = reinterpret_cast<uint64_t>(&lock);
  hdfsFile file = Open(fid, O_RDWR), locked;
  if (GetParam()) {
    Start([&](auto... end) {
      open_async_ll(fs, &fid, O_RDWR, 0, FileLock::LockSoon, FileLock::Unlock, arg, false, &locked,
                    creds, end...);
    }).get();
  } else {
    locked = open_ll(fs, &fid, O_RDWR, 0, FileLock::Lock, FileLock::Unlock, nullptr, nullptr, arg,
                     false);
  }
  ActAs(kBob);
  // The lock is held throughout, so the reads ahead are stuck. These reads must get their bytes
  // all the same, without waiting for them.
  for (size_t at = 0; at < bytes.size(); at += kBlock) {
    ASSERT_TRUE(Read(locked, at, kBlock, /*dora=*/1).text == bytes.substr(at, kBlock)) << at;
  }
  // More than enough for the reads ahead that wait. The close has to wait for them in turn, which
  // is why the count of unlocks is final after it.
  lock.free.release(16);
  EXPECT_EQ(Close(locked), 0);
  EXPECT_EQ(lock.unlocks, 4);

  const auto byOpener = [&] {
    return std::ranges::count(Senders<ReadFileRequest>(FileReadMCProc), kAnn);
  };
  const auto before = byOpener();
  for (size_t at = 0; at < bytes.size(); at += kBlock) {
    ASSERT_TRUE(Read(file, at, kBlock, /*dora=*/1).text == bytes.substr(at, kBlock)) << at;
  }
  EXPECT_EQ(Close(file), 0);
  // The reads themselves are made as the other user, so requests sent as the opener come from
  // reading ahead.
  EXPECT_GE(byOpener() - before, 4);
}

TEST_P(DaemonFiles, AnNfsServerHasRangesReadAheadUnderItsLock) {
  const std::string bytes = Pattern(300 << 10);
  FuseFid fid = Create("f", bytes);
  params.isNFS4Client = true;
  ASSERT_EQ(fuseInit(nullptr, &params), 0);
  [[maybe_unused]] static const FakeClock* const clock = new FakeClock;  // nothing grows old
  static FileLock lock;
  // An NFS server's open must choose the asynchronous pair, so a call of the plain one is a
  // failure.
  const FuseLockCbFunc never = [](uint64_t) { ADD_FAILURE(); };
  hdfsFile file = open_ll(fs, &fid, O_RDWR, 0, never, never, FileLock::LockSoon, FileLock::Unlock,
                          reinterpret_cast<uint64_t>(&lock), false);
  // The range is cut to 300 KiB, which makes three units: 128, 128 and 44 KiB.
  fuseReadAhead(fs, file, 0, UINT64_MAX, 128 << 10);
  // One release is enough: each unlock lets the next of the three in.
  lock.free.release();
  while (lock.unlocks < 3) std::this_thread::yield();
  const size_t reads = Senders<ReadFileRequest>(FileReadMCProc).size();
  EXPECT_TRUE(Read(file, 0, bytes.size()).text == bytes);
  // The bytes were cached by reading ahead, so reading them sends no further request.
  EXPECT_EQ(Senders<ReadFileRequest>(FileReadMCProc).size(), reads);
  EXPECT_EQ(Close(file), 0);
}

using DaemonCallbacks = DaemonTest;
INSTANTIATE_TEST_SUITE_P(, DaemonCallbacks, testing::Values(true));

// More files than any pool has threads. A callback that came twice would use a freed promise.
TEST_P(DaemonCallbacks, ClosesManyFilesWithCallsInFlight) {
  constexpr int kFiles = 40, kCalls = 4;
  struct Reader {
    iovec iov[2];
    void* pages[2];
    int count, isPrivate;
    bool eof;
    std::future<int> result;
  };
  std::string first = Pattern(10000), more(5000, 'm');
  iovec data{more.data(), more.size()};
  std::vector<hdfsFile> files;
  for (int i = 0; i < kFiles; ++i) {
    files.push_back(Open(Create(std::to_string(i).c_str(), first), O_RDWR));
  }
  // Slows the reads down, so that many are still under way when the closes are asked for.
  cluster.Inject(kFileServers, FileReadMCProc, Fault::Delay(std::chrono::milliseconds(2)),
                 standin::Procedures::kAlways);
  // A list, because calls in flight hold pointers into its elements, and a vector would move them
  // as it grows.
  std::list<Reader> readers;
  std::vector<std::future<int>> writes, closes;
  const auto read = [&](hdfsFile file, Reader* r, int skipCache) {
    r->result = Start([&](auto... end) {
      read_async_ll(fs, file, r->iov, &r->count, 0, 9000, &r->eof, r->pages, &r->isPrivate, 1,
                    skipCache, creds, end...);
    });
  };
  const auto write = [&](hdfsFile file, uint64_t at) {
    return Start(
        [&](auto... end) { writev_async_ll(fs, file, &data, 1, at, 5000, creds, end...); });
  };
  for (hdfsFile file : files) {
    for (int i = 0; i < kCalls; ++i) {
      read(file, &readers.emplace_back(), i % 2);
      // The four writes lie end to end from 10000 to 30000, so the content does not depend on
      // their order.
      writes.push_back(write(file, first.size() + i * more.size()));
    }
    // Nothing has been waited for yet: the close must let the eight calls before it finish.
    closes.push_back(
        Start([&](auto... end) { closefile_async_ll(fs, file, true, creds, end...); }));
  }
  for (auto& close : closes) EXPECT_EQ(close.get(), 0);
  for (auto& written : writes) EXPECT_EQ(written.get(), 5000);
  for (Reader& r : readers) {
    ASSERT_EQ(r.result.get(), 9000);
    // Of 9000 bytes the first page holds 8192, which leaves 808 for the second.
    EXPECT_EQ(std::string_view(static_cast<char*>(r.iov[1].iov_base), 808),
              first.substr(8192, 808));
    release_pages(nullptr, r.pages, r.count, r.isPrivate);
  }
  for (int i = 0; i < kFiles; ++i) {
    EXPECT_TRUE(cluster.Contents("/d/" + std::to_string(i)) == first + std::string(20000, 'm'));
  }
  EXPECT_EQ(curRASessions, 0);

  // Until the close has called back, the handle refuses what is asked of it.
  struct Gate {
    std::promise<void> open, passed;
  } gate;
  hdfsFile file = Open(Create("late"), O_RDWR);
  // Holds the close's callback up until the gate opens, so that the calls below meet a file that
  // is closed but whose handle still exists.
  const auto wait = [](void* arg, int) {
    static_cast<Gate*>(arg)->open.get_future().wait();
    // The promise is moved out first, as the gate is on the test's stack and may be gone once
    // set_value has woken the test.
    std::promise<void>(std::move(static_cast<Gate*>(arg)->passed)).set_value();
  };
  std::future<void> passed = gate.passed.get_future();
  closefile_async_ll(fs, file, true, creds, wait, &gate, nullptr);
  Reader late;
  read(file, &late, 0);
  std::future<int> written = write(file, 0);
  std::future<int> flushed = Start([&](auto... end) { flush_async_ll(fs, file, end...); });
  // Opened before the results are awaited, in case a refusal has to queue behind the callback that
  // is held up.
  gate.open.set_value();
  EXPECT_EQ(late.result.get(), -EBADF);
  EXPECT_EQ(written.get(), EBADF);
  EXPECT_EQ(flushed.get(), EPERM);
  passed.wait();
}

}  // namespace
}  // namespace kivo::fs
