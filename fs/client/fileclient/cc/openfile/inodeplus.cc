/*
 * Reads, writes, flushes and closes an open file for blocking callers, with coroutines that the
 * entries with a callback share. Reads, writes and flushes hold a Use while they run; a close bars
 * new ones, waits for those under way and only then gives up the page cache and the inode. read
 * and write take turns on stream_, since both move curPos_. pread goes past the page cache, readll
 * through it. A failed write leaves its error in writeError_, where the next flush finds it.
 */
#include "fs/client/fileclient/cc/openfile/inodeplus.h"

#include <cerrno>

#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kReadAheadFrom = 8 << 20;   // size of a file
constexpr size_t kFetch = 512 << 10;           // at once, of files that are not read ahead
constexpr size_t kSequentialFrom = 512 << 10;  // bytes in a row, after which reading ahead begins
constexpr size_t kMaxRead = 1 << 20;

int Fail(int err) {
  errno = err;
  return -1;
}

}  // namespace

// Adds one to the count only while kExiting is unset. A failed exchange reloads `state`, so the
// bit is tested again and no operation slips in behind a close. While the Use lives, pageCache_
// and inode_ stay, as closeFile takes them down only after the count has drained.
InodePlus::Use InodePlus::BeginUse() {
  uint32_t state = rwInProgress_;
  while (!(state & kExiting)) {
    if (rwInProgress_.compare_exchange_weak(state, state + 1)) return Use(this);
  }
  KTRACE(LibHdfsApiSupport, Err, "File %p is closed, cannot perform op ", this);
  errno = EBADF;
  return nullptr;
}

void InodePlus::EndUse::operator()(InodePlus* file) const {
  // With two operations running the count is 3. The close gives up its own, which leaves 2, and
  // the second operation to end finds kExiting | 1 and wakes the closer.
  if (file->rwInProgress_.fetch_sub(1) == (kExiting | 1)) Driver::Wake(file->closer_, 0);
}

// What comes encrypted takes longer, so more of it is under way, in fewer pieces to be passed on.
InodePlus::Ahead InodePlus::AheadOf(const Inode& inode) {
  const bool encrypts = inode.client().securityEnabled_ && inode.IsWireSecurityEnabled();
  // That is 3 MiB ahead when encrypted, or else 1 MiB.
  return encrypts ? Ahead{.unit = 512 << 10, .units = 6} : Ahead{.unit = 256 << 10, .units = 4};
}

InodePlus::Options InodePlus::UsualOptions(const Inode& inode, hdfsStreamType type) {
  // The size is judged once, at opening, and exactly 8 MiB is not yet enough. A file opened for
  // both is read ahead at any size.
  if (type == READ_WRITE_STREAM || (type == INPUT_STREAM && inode.fileSize() > kReadAheadFrom)) {
    const Ahead ahead = AheadOf(inode);
    // Room for the unit being read and those ahead of it: 5 * 256 KiB, or 7 * 512 KiB when
    // encrypted.
    return {.readsAhead = true, .cacheBytes = (1 + ahead.units) * ahead.unit};
  }
  // One block more, as a fetch that starts inside a block can touch one more than an aligned one.
  return {.readsAhead = false, .cacheBytes = kFetch + BlockSize};
}

// `inode` is copied, not moved: arguments are evaluated in no fixed order, and UsualOptions still
// needs it.
InodePlus::InodePlus(ClientLease client, InodeRef inode, hdfsStreamType type)
    : InodePlus(std::move(client), inode, type, UsualOptions(*inode, type)) {}

// Members are initialized in the order of their declaration, so later ones can read client_ and
// inode_, while the parameters are already moved from. A file opened only for writing gets no page
// cache.
InodePlus::InodePlus(ClientLease client, InodeRef inode, hdfsStreamType type,
                     const Options& options)
    : client_(std::move(client)),
      inode_(std::move(inode)),
      primaryFid_(inode_->primaryFid_),
      type_(type),
      flushInline_(options.flushInline),
      raEnabled_(options.readsAhead),
      ahead_(AheadOf(*inode_)),
      pageCache_(type & INPUT_STREAM
                     ? std::make_unique<PageCache>(*client_, *inode_, options.cacheBytes,
                                                   SaveThreadLocalUserInfo())
                     : nullptr) {}

// Flushes too, but drops the result: whoever wants to hear of lost writes calls closeFile first,
// after which this returns at once.
InodePlus::~InodePlus() { closeFile(); }

Task<int> InodePlus::closeFile(Op& op, bool flush) {
  // The old state decides between racing closes: only the first finds the bit unset. A later one
  // returns 0 without waiting for the first to finish.
  const uint32_t state = rwInProgress_.fetch_or(kExiting);
  if (state & kExiting) co_return 0;
  // Set before the open file's own count is given up. Until then no ending operation can find
  // kExiting | 1, so none reads closer_ too early.
  closer_ = &op;
  if (pageCache_) pageCache_->Stop(/*othersReadAhead=*/state > 1);
  // Gives up the open file's own count. If the operations have ended meanwhile, this very call
  // finds itself the last and does the waking.
  if (state > 1) (void)co_await op.Park([this] { EndUse()(this); });
  if (pageCache_) (void)co_await pageCache_->WaitForReadAhead(op);
  pageCache_.reset();
  // Hands the inode on, so nothing after this may use inode_; primaryFid_ remains.
  Task<int> close = ops::Close(op, std::move(inode_), flush);
  const int err = co_await std::move(close);
  co_return flush ? OrRefusal(op, err) : err;
}

int InodePlus::closeFile(bool flush) {
  if (rwInProgress_ & kExiting) return 0;
  Op op(*client_);
  return op.Wait(closeFile(op, flush));
}

size_t InodePlus::MaxFetch() const { return raEnabled_ ? ahead_.unit : kFetch; }

tSize InodePlus::read(void* into, tSize length) {
  // Declared first and so destroyed last: the place and the Op depend on members of this object,
  // whose owner may destroy it once a close has seen the use end.
  const Use use = BeginUse();
  if (!use) return -1;
  Turns::Place place(stream_);
  Op op(*client_);
  if (int err = op.Wait(place.Wait(op))) return Fail(err);
  // Read only when the turn has come, as the operation before may have moved it.
  uint64_t start = curPos_;
  if (start != lastEnd_) streak_ = 0;
  tSize done = 0;
  while (done < length) {
    const int got =
        ReadSequentially(start + done, static_cast<uint8_t*>(into) + done, length - done);
    // Bytes already copied are not reported, and curPos_ stays at `start`.
    if (got < 0) return Fail(-got);
    if (got == 0) break;
    done += got;
    streak_ += got;
    lastEnd_ = start + done;
  }
  curPos_.compare_exchange_strong(start, start + done);  // a seek meanwhile counts
  return done;
}

int InodePlus::ReadSequentially(uint64_t position, uint8_t* into, size_t length) {
  const uint64_t fileSize = inode_->fileSize();
  if (position >= fileSize) return 0;
  // At first no more than is asked for; the longer a reader goes on, the more.
  if (!raEnabled_ || streak_ < kSequentialFrom) {
    // The fetch grows with the row: a 4 KiB read after 64 KiB in a row fetches 64 KiB, and never
    // more than kFetch.
    const size_t fetch = std::max<uint64_t>(length, streak_);
    return pageCache_->Read(position, into, length, std::min(fetch, kFetch));
  }
  // The end of the unit with `position`. With units of 256 KiB and position 600 KiB that is 768
  // KiB: the four units up to 1792 KiB are asked for ahead, as far as the file reaches, and the
  // fetch below covers the remaining 168 KiB.
  const uint64_t end = (position / ahead_.unit + 1) * ahead_.unit;
  for (uint64_t next = end; next < std::min(end + ahead_.units * ahead_.unit, fileSize);
       next += ahead_.unit) {
    pageCache_->ReadAhead(next, ahead_.unit);
  }
  return pageCache_->Read(position, into, length, end - position);
}

Task<int> InodePlus::ReadAt(Op& op, uint64_t position, uint8_t* into, tSize length,
                            size_t pieceSize) {
  // The object store reads an object only once it has synced it.
  const bool needsNoFlush =
      g_isQuon && inode_->fattr(&KivClntFileAttr::filesubType) == FSTRegS3Object;
  SecondaryFid hint;
  const ReadOptions options{.hint = &hint};
  tSize done = 0;
  while (done < length) {
    const uint64_t at = position + done;
    const iovec piece{into + done, std::min<size_t>(length - done, pieceSize)};
    uint64_t version;
    bool eof;
    int got;
    if (needsNoFlush) {
      got = co_await ops::FileRead(op, *inode_, at, std::span(&piece, 1), &eof, options);
    } else {
      got = co_await ReadLatest(op, *inode_, at, std::span(&piece, 1), &version, options);
    }
    // An error in a later piece fails the whole read, whatever the earlier ones brought.
    if (got < 0) {
      KTRACE(LibHdfsApiSupport, Err,
             "Read failed for file %s, error: %s(%d), startOff: %lu, length: %d",
             inode_->name().c_str(), STRERROR(got), -got, position, length - done);
      co_return got;
    }
    done += got;
    // A short piece is taken as the end of the file.
    if (static_cast<size_t>(got) < piece.iov_len) break;
  }
  co_return done;
}

tSize InodePlus::pread(uint64_t position, void* into, tSize length) {
  const Use use = BeginUse();
  if (!use) return -1;
  Op op(*client_);
  const int got = SyncWrapper::Count(
      op, primaryFid_, ReadAt(op, position, static_cast<uint8_t*>(into), length, kMaxRead));
  return got < 0 ? Fail(-got) : got;
}

tSize InodePlus::readll(uint64_t position, void* into, tSize length) {
  const Use use = BeginUse();
  if (!use) return -1;
  tSize done = 0;
  // `got` starts at 1 just to enter the loop and is overwritten before it is added. A 0 ends the
  // loop.
  for (int got = 1; got > 0 && done < length; done += got) {
    const size_t left = length - done;
    got = pageCache_->Read(position + done, static_cast<uint8_t*>(into) + done, left,
                           std::min(left, kFetch));
    if (got < 0) {
      KTRACE(LibHdfsApiSupport, Err, "Could not fetch page %lu of file %s",
             (position + done) / BlockSize, inode_->name().c_str());
      return Fail(-got);
    }
  }
  return done;
}

void InodePlus::readAhead(uint64_t position, size_t length, const CredentialsMsg* creds) {
  const Use use = BeginUse();
  const Asker asker = creds ? Asker::Of(*creds) : Asker();
  // 600 KiB with units of 256 KiB become 256, 256 and 88 KiB. Without a use or a page cache
  // nothing is asked for.
  for (size_t done = 0; use && pageCache_ && done < length; done += ahead_.unit) {
    pageCache_->ReadAhead(position + done, std::min(length - done, ahead_.unit),
                          creds ? &asker : nullptr);
  }
}

Task<int> InodePlus::Write(Op& op, Turns::Place* place, uint64_t position,
                           std::span<const iovec> data) {
  if (place) {
    (void)co_await place->Wait(op);
    // Only now is the position settled: the writes ahead in line have moved it.
    position = curPos_;
  }
  if (SizeOf(data) == 0) co_return 0;
  const WriteOptions options{.flushInline = flushInline_, .refusals = &refusals_};
  const int taken = co_await ops::WriteBuffered(op, *inode_, position, data, options);
  if (taken < 0) {
    int none = 0;
    // An error that is already there stays, so a flush tells the first one.
    writeError_.compare_exchange_strong(none, -taken);
    KTRACE(LibHdfsApiSupport, Err, "write failed, file %s, error: %s(%d)", inode_->name().c_str(),
           STRERROR(taken), -taken);
  } else if (place) {
    curPos_.compare_exchange_strong(position, position + taken);
  }
  co_return taken;
}

tSize InodePlus::WriteAndWait(bool pwrite, uint64_t position, const void* bytes, tSize length,
                              bool onQueue) {
  const Use use = BeginUse();
  if (!use) return -1;
  // Comes before the cast below, which would turn -1 into the largest size_t.
  if (length < 0) return Fail(EINVAL);
  std::optional<Turns::Place> place;
  if (!pwrite) place.emplace(stream_);
  const iovec data{const_cast<void*>(bytes), static_cast<size_t>(length)};
  Op op(*client_);
  const int taken = SyncWrapper::Count(
      op, primaryFid_, Write(op, place ? &*place : nullptr, position, {&data, 1}), onQueue);
  return taken < 0 ? Fail(-taken) : taken;
}

tSize InodePlus::write(const void* bytes, tSize length) {
  return WriteAndWait(false, 0, bytes, length, g_useAsyncDataProcs);
}

tSize InodePlus::pwrite(uint64_t position, const void* bytes, tSize length) {
  return WriteAndWait(true, position, bytes, length, g_useAsyncDataProcs);
}

tSize InodePlus::WriteSyncWrapper(bool pwrite, const uint8_t* buf, uint64_t position,
                                  tSize length) {
  // Goes on the queue whatever g_useAsyncDataProcs says, unlike write and pwrite.
  return WriteAndWait(pwrite, position, buf, length, /*onQueue=*/true);
}

int InodePlus::OrRefusal(const Op& op, int err) {
  // Both are collected before `err` is looked at, so a flush that fails by itself also uses up
  // writeError_. After a write that failed with ENOSPC, the next flush without other errors
  // returns ENOSPC, and the one after it 0.
  const int refused = refusals_->Tell(op);
  const int failed = writeError_.exchange(0);
  if (err != 0) return err;
  return refused != 0 ? refused : failed;
}

Task<int> InodePlus::FlushAndTell(Op& op) {
  const int err = co_await inode_->FlushBuffers(op);
  co_return OrRefusal(op, err);
}

int InodePlus::flushBuffers() {
  const Use use = BeginUse();
  if (!use) return -1;
  Op op(*client_);
  const int err = SyncWrapper::Run(op, primaryFid_, FlushAndTell(op));
  return err ? Fail(std::abs(err)) : 0;
}

int InodePlus::flushToDisk(const SyncOptions& options, AttrMsg* respAttr) {
  const Use use = BeginUse();
  if (!use) return -1;
  Op op(*client_);
  int err = SyncWrapper::Run(op, primaryFid_, FlushAndTell(op));
  // Reached only after a flush without any error. As that flush uses up the error of a failed
  // write, a second call can get as far as the sync.
  if (err == 0) err = client_->SyncFileAndConfirm(*inode_, options, respAttr);
  return err ? Fail(std::abs(err)) : 0;
}

}  // namespace kivo::fs
