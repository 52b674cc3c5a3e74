#include "fs/client/fileclient/cc/inode/inode.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/inode/writebuffer.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

Inode::Inode(InodeTab& table, const Fid& fid) : primaryFid_(fid), itab_(table) {}

// The thread that let go of the inode before this one may not have left its lock yet.
Inode::~Inode() {
  std::lock_guard lock(flushMutex_);
  if (tier_) tier_->closed = true;
}

KivClient& Inode::client() const { return itab_.client(); }

KivClntFileAttr Inode::fattr() const {
  std::lock_guard lock(sizeLock_);
  return fattr_;
}

// Answers can overtake one another. Each is as good as the moment in which it was asked for.
bool Inode::IsNewest(uint64_t asked) {
  if (asked == LearntAttrs::kNow) return true;
  if (asked < sizeAsked_) return false;
  sizeAsked_ = asked;
  return true;
}

bool Inode::SetAttrs(const KivClntFileAttr& attr, bool touch, uint64_t asked) {
  std::lock_guard lock(sizeLock_);
  if (!IsNewest(asked)) return false;
  KivClntFileAttr old = std::exchange(fattr_, attr);
  if (fattr_.name.empty()) fattr_.name = std::move(old.name);
  AttrsChanged(old.fileSize, old.mtime, touch, asked);
  return true;
}

bool Inode::SetAttrsFromMsg(const AttrMsg& message, bool touch, uint64_t asked) {
  std::lock_guard lock(sizeLock_);
  if (message.has_size() && !IsNewest(asked)) return false;
  const uint64_t oldSize = fattr_.fileSize, oldMtime = fattr_.mtime;
  const bool wasValid = fattr_.valid;
  GetAttrFromMsg(message, &fattr_);
  // A write's reply lacks the size: it makes nothing good that is outdated.
  if (!message.has_size()) fattr_.valid = wasValid;
  AttrsChanged(oldSize, oldMtime, touch, asked);
  return true;
}

void Inode::AttrsChanged(uint64_t oldSize, uint64_t oldMtime, bool touch, uint64_t asked) {
  fattr_.fid = primaryFid_;
  // The server doesn't know yet of what is on its way, and may not have known what has arrived
  // since it was asked.
  if (HasWrittenSince(asked)) {
    fattr_.fileSize = std::max(fattr_.fileSize, std::min(oldSize, writtenTo_));
  }
  if (tier_ && (fattr_.fileSize != oldSize || fattr_.mtime != oldMtime)) {
    ++tier_->epoch;
    isOffloaded_ = false;  // what is new is on the file servers, and needs no gateway
  }
  if (touch) lastTouched_ = NowSecs();
}

void Inode::OutdateAttrs() {
  std::lock_guard lock(sizeLock_);
  fattr_.valid = false;
}

void Inode::UpdateFattrMTime(const AttrMsg& message) {
  if (!message.has_mtime()) return;
  std::lock_guard lock(sizeLock_);
  fattr_.mtime = std::max(fattr_.mtime, TimeFromMsg(message.mtime()));
}

void Inode::UpdateFattrATime(const AttrMsg& message) {
  if (!message.has_atime()) return;
  std::lock_guard lock(sizeLock_);
  fattr_.atime = std::max(fattr_.atime, TimeFromMsg(message.atime()));
}

void Inode::UpdateFattrATimeUpdateNeeded(const AttrMsg& message) {
  if (!message.has_atimeupdateneeded()) return;
  std::lock_guard lock(sizeLock_);
  fattr_.atimeUpdateNeeded = message.atimeupdateneeded();
}

uint64_t Inode::set_filesize(uint64_t size) {
  std::lock_guard lock(sizeLock_);
  writtenTo_ = std::max(writtenTo_, size);
  return fattr_.fileSize = std::max(fattr_.fileSize, size);
}

void Inode::SetTruncatedSize(uint64_t size) {
  std::unique_lock lock(sizeLock_);
  minSeen_ = std::min({minSeen_, fattr_.fileSize, size});
  ++version_;
  fattr_.fileSize = size;
  if (tier_) ++tier_->epoch;
  lock.unlock();
  ForgetWritten();  // what somebody wrote meanwhile has yet to leave, and lets it grow again
}

void Inode::ForgetWritten() {
  Lock buffers(flushMutex_);  // none comes or arrives meanwhile
  std::lock_guard lock(sizeLock_);
  writtenTo_ = BufferedTo();
  fattr_.fileSize = std::max(fattr_.fileSize, writtenTo_);
  sizeAsked_ = itab_.Now();  // older answers lack what has arrived
}

void Inode::SetName(const Fid& parent, std::string name) {
  std::lock_guard lock(sizeLock_);
  fattr_.parentFid = parent;
  fattr_.name = std::move(name);
}

bool Inode::IsTable() const {
  std::lock_guard lock(sizeLock_);
  return fattr_.IsTable();
}

bool Inode::IsStripelet() const {
  std::lock_guard lock(sizeLock_);
  return fattr_.IsStripelet();
}

bool Inode::IsWireSecurityEnabled() const {
  return encryptOnWire_ || fattr(&KivClntFileAttr::wireSecurityEnabled);
}

uint64_t Inode::NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid) const {
  std::lock_guard lock(sizeLock_);
  const uint64_t chunkSize = fattr_.chunkSize;
  if (chunkSize == 0) return fattr_.dataInPrimaryFid ? 1 : 2;

  const uint64_t last = fattr_.fileSize == 0 ? 0 : fattr_.fileSize - 1;
  start = std::min(start, last);
  const uint64_t end = len > last - start ? last : start + (len == 0 ? 0 : len - 1);
  const uint64_t chunks = end / chunkSize - start / chunkSize + 1;
  const bool inBoth =
      usePrimaryFid && chunkSize > ClusterSize && start < ClusterSize && end >= ClusterSize;
  return chunks + (inBoth || !fattr_.dataInPrimaryFid);
}

std::shared_ptr<TierLink> Inode::GetTierLink(std::shared_ptr<TierLink> (*make)()) {
  std::lock_guard lock(sizeLock_);
  if (!tier_) tier_ = make();
  return tier_;
}

void Inode::OutdateTieredTokens() const {
  std::lock_guard lock(sizeLock_);
  if (tier_) ++tier_->epoch;
}

void Inode::incrVersion(uint64_t changedFrom) {
  std::lock_guard lock(sizeLock_);
  minSeen_ = std::min(minSeen_, changedFrom);
  ++version_;
}

uint64_t Inode::version(uint64_t* minSeen) const {
  std::lock_guard lock(sizeLock_);
  if (minSeen) *minSeen = minSeen_;
  return version_;
}

}  // namespace kivo::fs
