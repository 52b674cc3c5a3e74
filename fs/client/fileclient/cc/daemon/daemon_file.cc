/*
 * Opens, reads, writes, flushes and closes a file for a daemon, and starts its reads ahead. Open
 * checks credentials, truncates if asked, and then settles on a page cache, perhaps with a
 * read-ahead session, or on no cache at all. Reads, writes and flushes take a use at once and hand
 * it to a static coroutine, so that a close which follows finds them under way. A read with `dora`
 * is noted in the pattern, whose advice leads through doReadAhead to the page cache, under the
 * daemon's lock if it gave one. The session count is shared by the whole process under a spin
 * lock.
 */
#include "fs/client/fileclient/cc/daemon/daemon_file.h"

#include <climits>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/read_ahead.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_open.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/memory/iov.h"
#include "fs/proto/security.pb.h"

extern "C" {
KIVO_EXPORT uint32_t maxRASessions = 0;
KIVO_EXPORT int curRASessions = 0;
KIVO_EXPORT pthread_spinlock_t raSessionsLock;
}

namespace {

// The first lock taken also initialises the spin lock: `made` is a local static, so this happens
// once even if several threads arrive together.
struct SessionsLock {
  SessionsLock() {
    [[maybe_unused]] static const int made =
        pthread_spin_init(&raSessionsLock, PTHREAD_PROCESS_PRIVATE);
    pthread_spin_lock(&raSessionsLock);
  }
  ~SessionsLock() { pthread_spin_unlock(&raSessionsLock); }
};

// Counts of bytes are returned as int, hence the first bound. The sum is not formed, since it
// could wrap: UINT64_MAX + 1 would be 0, while comparing UINT64_MAX with INT64_MAX - 1 refuses it.
bool IsRange(uint64_t position, uint32_t length) {
  return length <= INT_MAX && position <= uint64_t{INT64_MAX} - length;
}

}  // namespace

// Tests and takes under one lock, so that two openers cannot both get the last slot. Whoever gets
// true owes one closeRASession. While maxRASessions has its initial 0, the answer is false.
extern "C" KIVO_EXPORT bool canReadAhead() {
  const SessionsLock lock;
  const bool isFree = static_cast<uint32_t>(curRASessions) < maxRASessions;
  curRASessions += isFree;
  return isFree;
}

extern "C" KIVO_EXPORT void closeRASession() {
  const SessionsLock lock;
  // A count of -1 would become 4294967295 in canReadAhead's unsigned comparison, and no session
  // would be granted any more.
  if (curRASessions > 0) --curRASessions;
}

namespace kivo::fs {

void SetMaxRASessions(uint32_t sessions) {
  const SessionsLock lock;
  // Lowering the limit ends no session: with 5 open and a new limit of 2, openers are refused
  // until the count has fallen to 1.
  maxRASessions = sessions;
}

// ---- Opening and closing

int DaemonFile::fuseCacheSize(bool hasSession, uint64_t chunkSize, uint64_t fuseChunkSize) {
  if (!hasSession) return 65;
  // Two chunks and one page more, provided a chunk is no larger than the daemon's. With blocks of
  // 8 KiB, a chunk of 256 MiB gives 65537 pages; one of 2 MiB gives 513, which the minimum raises
  // to 1024.
  const uint64_t twoChunks = chunkSize <= fuseChunkSize ? 2 * chunkSize / BlockSize + 1 : 0;
  return std::max<uint64_t>(1024, twoChunks);
}

// The base class is built first and takes the inode, so the pattern has to read the chunk size
// through inode_: the parameter has been moved from by then.
DaemonFile::DaemonFile(const ClientLease& client, InodeRef inode, hdfsStreamType type,
                       const Options& options, const Locks& locks)
    : InodePlus(client, std::move(inode), type, options),
      hasCache_(pageCache_ && options.cacheBytes != 0),
      locks_(locks),
      pattern_(inode_->fattr(&KivClntFileAttr::chunkSize)) {}

Task<int> DaemonFile::Open(Op& op, const ClientLease& client, InodeRef* inode, OpenOptions how,
                           hdfsFile* handle) {
  constexpr uint64_t kReadAheadFrom = 8 << 20;  // size of a file
  const auto type = static_cast<hdfsStreamType>(getFileTypeFromFlags(how.flags));
  CredentialsMsg opener;
  int err = op.AddCredentials(&opener);  // one who is refused opens nothing
  if (err == 0 && type & OUTPUT_STREAM && how.flags & O_TRUNC) {
    KivClntFileAttr empty;
    empty.mask = TruncateBit;
    err = co_await ops::SetAttr(op, (*inode)->primaryFid_, empty, how.perm);
  }
  if (err != 0) {
    (void)co_await inode->Release(op);
    co_return err;
  }

  // Read after the truncation, so that the test for a session and the seek for O_APPEND go by the
  // new size.
  const uint64_t fileSize = (*inode)->fileSize();
  const bool isDirect = how.flags & (O_DIRECT | O_DSYNC | O_SYNC);
  const bool wantsSession =
      type == READ_WRITE_STREAM || (type == INPUT_STREAM && fileSize > kReadAheadFrom);
  // canReadAhead is asked last because a true answer takes a slot, which the Session must then
  // give back. The pointer is a mere non-null token: EndSession ignores it.
  Session session(!isDirect && wantsSession && canReadAhead() ? &curRASessions : nullptr);
  const int pages = fuseCacheSize(session != nullptr, (*inode)->fattr(&KivClntFileAttr::chunkSize),
                                  ccp.load()->fuseChunkSize);
  Options options{.readsAhead = session != nullptr, .cacheBytes = pages * BlockSize};
  // Without room for its pages a file is treated like a direct one: uncached, flushed inline, and
  // its slot is free for another file at once.
  if (isDirect || !CanAllocCachedPages(pages)) {
    options = {.readsAhead = false, .cacheBytes = 0, .flushInline = true};
    session.reset();
  }
  std::unique_ptr<DaemonFile> file(
      new DaemonFile(client, std::move(*inode), type, options, how.locks));
  file->opener_ = op.asker();
  // An op that does not wait, or a thread with no stored user, leaves the cache no user to find by
  // itself, so reads ahead are given opener_ instead.
  file->readsAheadOnQueue_ = !op.waits() || !thrdStore.getLocalStore();
  file->session_ = std::move(session);
  if (type & OUTPUT_STREAM && how.flags & O_APPEND) file->seek(fileSize);
  *handle = new hdfsFile_internal{std::move(file)};
  co_return 0;
}

DaemonFile* DaemonFile::Of(hdfsFile handle) {
  return handle ? dynamic_cast<DaemonFile*>(handle->file.get()) : nullptr;
}

Task<int> DaemonFile::Close(Op& op, bool flush) {
  std::optional<Op::ActingAs> asOpener;
  if (!op.givenCreds()) asOpener.emplace(op, Asker(opener_));
  const int err = co_await closeFile(op, flush);
  // The slot goes back even if closing failed, but not before the last data has been dealt with.
  session_.reset();
  (void)co_await GoHome(op);
  co_return err;
}

// ---- Writing

Task<int> DaemonFile::writev(Op& op, std::span<const iovec> data, uint64_t position,
                             uint32_t length) {
  // This is no coroutine on purpose: BeginUse has to run in the call itself. Inside the task it
  // would run only once that is resumed, and a close could slip in between.
  return RunWrite(op, BeginUse(), data, position, length);
}

Task<int> DaemonFile::RunWrite(Op& op, Use use, std::span<const iovec> data, uint64_t position,
                               uint32_t length) {
  if (!use) co_return -EBADF;
  auto& file = static_cast<DaemonFile&>(*use);
  const size_t given = SizeOf(data);
  if (given < length || !IsRange(position, length)) co_return -EINVAL;
  std::vector<iovec> cut;
  // Cuts the list to exactly `length` bytes: two buffers of 7000 with a length of 13999 become
  // 7000 and 6999. `cut` belongs to the coroutine's frame because `data` points into it until
  // Write is done.
  if (given > length) {
    size_t taken;
    cut.resize(data.size());
    cut.resize(CopyIovUpto(length, &taken, cut, data, 0));
    data = cut;
  }
  std::optional<Op::ActingAs> asOpener;
  if (!op.givenCreds()) asOpener.emplace(op, file.opener_);
  co_return co_await file.Write(op, nullptr, position, data);
}

Task<int> DaemonFile::Flush(Op& op, bool toDisk) { return RunFlush(op, BeginUse(), toDisk); }

Task<int> DaemonFile::RunFlush(Op& op, Use use, bool toDisk) {
  // Errors are positive here, unlike those of reads and writes. A caller with a callback gets
  // EPERM for a closed file.
  if (!use) co_return op.waits() ? EBADF : EPERM;
  auto& file = static_cast<DaemonFile&>(*use);
  // If the buffers cannot be written, that error is returned and no sync to disk is sent.
  if (int err = co_await file.FlushAndTell(op)) co_return err;
  if (!toDisk) co_return 0;
  std::optional<Op::ActingAs> asOpener;
  if (!op.givenCreds()) asOpener.emplace(op, file.opener_);
  const SyncOptions all;
  co_return co_await ops::SyncFileAndConfirm(op, file.inode(), all, nullptr);
}

// ---- Reading

bool DaemonFile::SkipsCache(uint64_t offset, bool dora, bool skipCache) {
  if (skipCache || !hasCache_) return true;
  // A `dora` read moves the pattern on and may start reads ahead. Other reads just ask the
  // pattern, and those that skip the cache do not reach it.
  if (dora) return updateReadAhead(offset);
  std::lock_guard lock(raLock_);
  return pattern_.skipCache();
}

Task<int> DaemonFile::readv(Op& op, uint64_t position, uint32_t length, bool dora, bool skipCache,
                            LentPages into) {
  return RunRead(op, BeginUse(), position, length, dora, skipCache, into);
}

Task<int> DaemonFile::RunRead(Op& op, Use use, uint64_t position, uint32_t length, bool dora,
                              bool skipCache, LentPages into) {
  *into.count = 0;
  if (!use || !(use->io_type() & INPUT_STREAM)) co_return -EBADF;
  if (!IsRange(position, length)) co_return -EINVAL;
  auto& file = static_cast<DaemonFile&>(*use);
  const bool isPrivate = file.SkipsCache(position, dora, skipCache);
  *into.isPrivate = isPrivate;
  // The use moves into the lending task, which keeps `file` open from here on. `use` is empty
  // afterwards.
  Task<int> lend = file.LendPages(op, std::move(use), isPrivate, position, length, into.iov,
                                  into.count, into.pages);
  const int got = co_await std::move(lend);
  // Set at 0 bytes and otherwise left alone, so the caller has to clear it beforehand.
  if (got == 0) *into.eof = true;
  co_return got;
}

tSize DaemonFile::ReadInto(void* into, uint64_t position, tSize length, bool dora, bool skipCache) {
  const Use use = BeginUse();
  if (!use) return -1;
  // With `dora`, skipCache is disregarded here, so that the pattern still sees the read and
  // decides. readv does honour it.
  if (SkipsCache(position, dora, skipCache && !dora)) return pread(position, into, length);
  return readll(position, into, length);
}

// Returns whether the read is to pass the cache by.
bool DaemonFile::updateReadAhead(uint64_t offset) {
  if (!raEnabled_) return true;
  std::unique_lock lock(raLock_);
  const ReadPattern::Advice advice = pattern_.Note(offset);
  // Let go before the reads ahead are started, so that other readers of this file do not wait for
  // that work.
  lock.unlock();
  for (int unit = 0; unit < advice.units; ++unit) {
    doReadAhead(advice.raOff + unit * ReadPattern::RA_SIZE, ReadPattern::RA_SIZE);
  }
  return advice.skipCache;
}

void DaemonFile::ReadAheadRange(uint64_t start, uint64_t end, uint64_t unit) {
  constexpr uint64_t kMaxUnit = 1 << 20, kMaxUnits = 1024;
  const Use use = BeginUse();
  if (!use || !raEnabled_ || unit == 0) return;
  unit = std::clamp(unit, BlockSize, kMaxUnit);
  // Keeps `end - start + 1` from wrapping to 0 for an end of UINT64_MAX. For 300 KiB in units of
  // 128 KiB, reads start at 0, 128 and 256 KiB. As `end` may equal the size, a last start can lie
  // at the end of the file, which doReadAhead drops.
  end = std::min(end, inode_->fileSize());
  for (uint64_t i = 0; i < kMaxUnits && start <= end; ++i, start += unit) {
    doReadAhead(start, std::min(unit, end - start + 1));
  }
}

// The daemon's lock comes before the pages' place in the cache: a read that holds that lock must
// not come to wait for them.
void DaemonFile::doReadAhead(uint64_t position, uint64_t length) {
  if (position >= inode_->fileSize()) return;
  if (!locks_.FuseLockCb && !locks_.falock) {
    return pageCache_->ReadAhead(position, length, readsAheadOnQueue_ ? &opener_ : nullptr);
  }
  Use use = BeginUse();
  if (!use) return;
  if (locks_.falock) {
    // On the heap, as it outlives this call; Op::Delete is handed over to free it.
    Op* op = new Op;
    op->Enter(*client_, opener_);
    op->Start(QueueOf(primaryFid_), LockAndFetch(*op, std::move(use), position, length),
              &Op::Delete, op, {.postFirst = true, .stop = pageCache_->stop()});
    return;
  }
  // The lambda is not mutable, so a captured Use would be const and could not be moved on. Behind
  // a pointer it can be, and until then it keeps the file open for `this`.
  const auto held = std::make_shared<Use>(std::move(use));
  ReadAhead([=, this] {
    const StopsWith ends(pageCache_->stop());
    Op op(*client_, opener_);
    (void)op.Wait(LockAndFetch(op, std::move(*held), position, length));
  });
}

// A failure is not told: the read that wants the bytes asks for them again, and meets it.
Task<int> DaemonFile::LockAndFetch(Op& op, [[maybe_unused]] Use use, uint64_t position,
                                   uint64_t length) {
  FuseLockWA waiter = {};
  if (locks_.falock) {
    waiter.qid = op.home();
    waiter.mode = LockModeShared;
    const auto ask = [&] {
      // The pointer travels as void*, so it is cast to Driver first: Wake must get back the very
      // type it was made from.
      locks_.falock(locks_.fuseCbArg, &Driver::Wake, static_cast<Driver*>(&op), &waiter);
    };
    // Without the lock nothing is fetched, and there is nothing to unlock.
    if (int err = co_await op.Park(ask)) co_return err;
  } else {
    const StopsWith never(nullptr);  // what the daemon does there is its own
    locks_.FuseLockCb(locks_.fuseCbArg);
  }
  PageCache::RunPtr run;
  (void)co_await pageCache_->Pin(op, position, length, length, &run);
  const StopsWith never(nullptr);
  // Reached whether or not Pin succeeded, as the daemon's lock must not stay held. Either form may
  // come without an unlock function.
  const FuseLockCbFunc unlock = locks_.falock ? locks_.faunlock : locks_.FuseUnlockCb;
  if (unlock) unlock(locks_.fuseCbArg);
  co_return 0;
}

}  // namespace kivo::fs
