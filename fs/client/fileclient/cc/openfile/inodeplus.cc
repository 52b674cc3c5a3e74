#include "fs/client/fileclient/cc/openfile/inodeplus.h"

#include <cerrno>

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kReadAheadFrom = 8 << 20;  // size of a file
constexpr size_t kReadAheadUnit = 256 << 10;
constexpr int kReadAheadUnits = 4;    // behind the one that is being read
constexpr size_t kFetch = 512 << 10;  // at once, of files that are not read ahead
constexpr size_t kMaxWrite = 1 << 20;
constexpr size_t kMaxRead = 1 << 20;

// A thread that acts for somebody passes him on to those who read ahead for it.
std::optional<currentUserInfo> ThisThreadsUser() {
  const KivClientThrdStore* store = thrdStore.getLocalStore();
  if (!store) return std::nullopt;
  return store->userInfo;
}

int Fail(int err) {
  errno = err;
  return -1;
}

}  // namespace

InodePlus::Use::Use(InodePlus& file) : file_(file) {
  allowed_ = !(file_.rwInProgress_.fetch_add(1) & kExiting);
  if (!allowed_) errno = EBADF;
}

InodePlus::Use::~Use() {
  if (file_.rwInProgress_.fetch_sub(1) == (kExiting | 1)) file_.rwInProgress_.notify_all();
}

InodePlus::InodePlus(ClientLease client, InodeRef inode, hdfsStreamType type)
    : client_(std::move(client)),
      inode_(std::move(inode)),
      type_(type),
      raEnabled_(type == READ_WRITE_STREAM ||
                 (type == INPUT_STREAM && inode_->fileSize() > kReadAheadFrom)),
      pageCache_(type & INPUT_STREAM
                     ? std::make_unique<PageCache>(
                           *client_, *inode_,
                           raEnabled_ ? (1 + kReadAheadUnits) * kReadAheadUnit : kFetch + BlockSize,
                           ThisThreadsUser())
                     : nullptr) {}

InodePlus::~InodePlus() { closeFile(); }

int InodePlus::closeFile(bool flush) {
  if (rwInProgress_.fetch_or(kExiting) & kExiting) return 0;
  while (const uint32_t running = rwInProgress_ & ~kExiting) {
    rwInProgress_.wait(running | kExiting);
  }
  pageCache_.reset();
  return client_->Close(std::move(inode_), flush);
}

tSize InodePlus::read(void* into, tSize length) {
  const Use use(*this);
  if (!use) return -1;
  std::lock_guard lock(streamMtx_);
  const uint64_t start = curPos_;
  tSize done = 0;
  while (done < length) {
    const int got =
        ReadSequentially(start + done, static_cast<uint8_t*>(into) + done, length - done);
    if (got < 0) return Fail(-got);
    if (got == 0) break;
    done += got;
    lastEnd_ = start + done;
  }
  curPos_ = start + done;
  return done;
}

int InodePlus::ReadSequentially(uint64_t position, uint8_t* into, size_t length) {
  const uint64_t fileSize = inode_->fileSize();
  if (position >= fileSize) return 0;
  if (position != lastEnd_) {  // somewhere else: no more than is asked for, in whole pages
    const uint64_t end = (position + length + BlockSize - 1) / BlockSize * BlockSize;
    return pageCache_->Read(position, into, length, std::min<size_t>(end - position, kFetch));
  }
  if (!raEnabled_) return pageCache_->Read(position, into, length, kFetch);
  const uint64_t unit = position / kReadAheadUnit * kReadAheadUnit;
  for (int i = 1; i <= kReadAheadUnits; ++i) {
    const uint64_t next = unit + i * kReadAheadUnit;
    if (next < fileSize) pageCache_->ReadAhead(next, kReadAheadUnit);
  }
  return pageCache_->Read(position, into, length, unit + kReadAheadUnit - position);
}

tSize InodePlus::pread(uint64_t position, void* into, tSize length) {
  const Use use(*this);
  if (!use) return -1;
  SecondaryFid hint;
  tSize done = 0;
  while (done < length) {
    const uint64_t at = position + done;
    const iovec piece{static_cast<uint8_t*>(into) + done,
                      std::min<size_t>(length - done, kMaxRead)};
    uint64_t version;
    const int got = ReadLatest(*client_, *inode_, at, {&piece, 1}, &version, {.hint = &hint});
    if (got < 0) {
      KTRACE(LibHdfsApiSupport, Err, "Read failed for file %s, error: %s(%d), startOff: %lu",
             inode_->name().c_str(), STRERROR(got), -got, at);
      return Fail(-got);
    }
    done += got;
    if (static_cast<size_t>(got) < piece.iov_len) break;
  }
  return done;
}

tSize InodePlus::readll(uint64_t position, void* into, tSize length) {
  const Use use(*this);
  if (!use) return -1;
  tSize done = 0;
  for (int got = 1; got > 0 && done < length; done += got) {
    const size_t left = length - done;
    got = pageCache_->Read(position + done, static_cast<uint8_t*>(into) + done, left,
                           std::min(left, kFetch));
    if (got < 0) return Fail(-got);
  }
  return done;
}

void InodePlus::readAhead(uint64_t position, size_t length) {
  const Use use(*this);
  for (size_t done = 0; use && done < length; done += kReadAheadUnit) {
    pageCache_->ReadAhead(position + done, std::min(length - done, kReadAheadUnit));
  }
}

tSize InodePlus::write(const void* bytes, tSize length) {
  const Use use(*this);
  if (!use) return -1;
  std::lock_guard lock(streamMtx_);
  const tSize written = WriteAt(curPos_, bytes, length);
  if (written > 0) curPos_ += written;
  return written;
}

tSize InodePlus::pwrite(uint64_t position, const void* bytes, tSize length) {
  const Use use(*this);
  return use ? WriteAt(position, bytes, length) : -1;
}

tSize InodePlus::WriteAt(uint64_t position, const void* bytes, tSize length) {
  for (tSize done = 0; done < length;) {
    const iovec piece{const_cast<uint8_t*>(static_cast<const uint8_t*>(bytes)) + done,
                      std::min<size_t>(length - done, kMaxWrite)};
    const int taken = client_->WriteBuffered(*inode_, position + done, {&piece, 1}, {});
    if (taken < 0) {
      KTRACE(LibHdfsApiSupport, Err, "write failed, file %s, error: %s(%d)", inode_->name().c_str(),
             STRERROR(taken), -taken);
      return Fail(-taken);
    }
    done += taken;
  }
  return length;
}

int InodePlus::flushBuffers() {
  const Use use(*this);
  if (!use) return -1;
  const int err = inode_->FlushBuffers();
  return err ? Fail(std::abs(err)) : 0;
}

int InodePlus::flushToDisk(const SyncOptions& options, AttrMsg* respAttr) {
  const Use use(*this);
  if (!use) return -1;
  const int err = client_->SyncFileAndConfirm(*inode_, options, respAttr);
  return err ? Fail(std::abs(err)) : 0;
}

}  // namespace kivo::fs
