#include "fs/client/fileclient/cc/inode/inodetab.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

InodeRef::~InodeRef() {
  if (inode_) inode_->itab_.Release(inode_);
}

void InodeRef::ResetUnlessLast() {
  uint32_t refs = inode_->ref_;
  while (refs > 1) {
    if (inode_->ref_.compare_exchange_weak(refs, refs - 1)) {
      inode_ = nullptr;
      return;
    }
  }
}

bool LearntAttrs::AreOutdated(const Inode& inode) const { return inode.changed_ > asked_; }

void LearntAttrs::GiveTo(Inode* inode, bool touch) const {
  if (AreOutdated(*inode)) return;
  if (record_) inode->SetAttrs(*record_, touch, asked_);
  if (message_) inode->SetAttrsFromMsg(*message_, touch, asked_);
}

InodeTab::~InodeTab() {
  for (Inode* inode : lru_) std::unique_ptr<Inode> freed(inode);
}

Inode* InodeTab::Find(const Fid& fid) {
  const auto found = inodes_.find(fid);
  return found == inodes_.end() ? nullptr : found->second;
}

// Takes a reference, with the mutex held.
InodeRef InodeTab::Hold(Inode* inode) {
  if (inode->ref_++ == 0) lru_.erase(inode->lru_);
  return InodeRef(inode);
}

InodeRef InodeTab::CreateOrUpdate(const Fid& fid, const LearntAttrs& attrs, Update update) {
  std::lock_guard lock(itabMtx_);
  Inode*& slot = inodes_[fid];
  if (!slot) {
    auto made = std::make_unique<Inode>(*this, fid);
    made->ref_ = 1;
    attrs.GiveTo(made.get(), update == Update::kTouch);
    slot = made.release();
    return InodeRef(slot);
  }
  if (update != Update::kIfNew) attrs.GiveTo(slot, update == Update::kTouch);
  return Hold(slot);
}

void InodeTab::Refresh(const Fid& fid, const LearntAttrs& attrs) {
  std::lock_guard lock(itabMtx_);
  if (Inode* inode = Find(fid)) attrs.GiveTo(inode, true);
}

void InodeTab::Changed(const Fid& fid, const LearntAttrs& attrs) {
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) return;
  // Of two changes at once it can't be told which came last.
  if (attrs.AreOutdated(*inode)) inode->OutdateAttrs();
  attrs.GiveTo(inode, true);
  inode->changed_ = ++changes_;
}

InodeRef InodeTab::Lookup(const Fid& fid) {
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  return inode && inode->ref_ > 0 ? Hold(inode) : InodeRef();
}

void InodeTab::Release(Inode* inode) {
  uint32_t refs = inode->ref_;
  while (refs > 1) {
    if (inode->ref_.compare_exchange_weak(refs, refs - 1)) return;
  }

  std::unique_ptr<Inode> ended;
  std::unique_lock lock(itabMtx_);
  if (--inode->ref_ > 0) return;  // found again meanwhile
  // The next user of a file that could not be written starts afresh.
  if (!inode->markDeleted_ && inode->wbufErr_ == 0 && (inode->IsTable() || inode->IsStripelet())) {
    inode->lru_ = lru_.insert(lru_.end(), inode);
    if (lru_.size() <= MaxInodeCount) return;
    inode = lru_.front();
    lru_.pop_front();
  }
  inodes_.erase(inode->primaryFid_);
  lock.unlock();
  ended.reset(inode);  // nobody else has it or can find it
  if (!inode->markDeleted_) return;
  const KivClntFileAttr attr = inode->fattr();
  if (int err = client_.Unlink(attr.parentFid, attr.name)) {
    KTRACE(Inode, Err, "Unlink failed on file %s with error %d ", attr.name.c_str(), err);
  }
}

void InodeTab::Invalidate(const Fid& fid, bool force) {
  std::unique_ptr<Inode> ended;
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) return;
  if (inode->ref_ > 0) {
    if (force) inode->OutdateAttrs();
    return;
  }
  lru_.erase(inode->lru_);
  inodes_.erase(fid);
  ended.reset(inode);
}

InodeRef InodeTab::MarkDelete(const Fid& fid, const Fid& parent, const std::string& name) {
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode || inode->ref_ == 0) return {};
  inode->markDeleted_ = true;
  inode->SetName(parent, name);
  return Hold(inode);
}

bool InodeTab::IsMarkedForDelete(const Fid& fid) {
  std::lock_guard lock(itabMtx_);
  const Inode* inode = Find(fid);
  return inode && inode->markDeleted_;
}

bool InodeTab::FileSizeFromCache(const Fid& fid, uint64_t* size) {
  const InodeRef inode = Lookup(fid);
  if (inode) *size = inode->fileSize();
  return static_cast<bool>(inode);
}

bool InodeTab::FillFattrFromInodeCache(const Fid& fid, KivClntFileAttr* attr, bool isFuse) {
  constexpr uint32_t kFreshSecs = 2;
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) return false;
  std::lock_guard attributes(inode->sizeLock_);
  const bool usable = inode->fattr_.IsTable() || inode->lastTouched_ + kFreshSecs >= NowSecs() ||
                      (inode->ref_ > 0 && !isFuse);
  if (!usable || !inode->fattr_.valid) return false;
  *attr = inode->fattr_;
  return true;
}

void InodeTab::UpdateFattrMTime(const Fid& fid, const AttrMsg& message) {
  std::lock_guard lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrMTime(message);
}

void InodeTab::UpdateFattrATime(const Fid& fid, const AttrMsg& message) {
  std::lock_guard lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrATime(message);
}

void InodeTab::UpdateFattrATimeUpdateNeeded(const Fid& fid, const AttrMsg& message) {
  std::lock_guard lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrATimeUpdateNeeded(message);
}

void InodeTab::IncrementVersion(const Fid& fid, uint64_t changedFrom) {
  std::lock_guard lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->incrVersion(std::min(changedFrom, inode->fileSize()));
}

int InodeTab::FlushBuffers(const Fid& fid) {
  const InodeRef inode = Lookup(fid);
  return inode ? inode->FlushBuffers() : 0;
}

int InodeTab::FlushBuffers(const Fid& fid, uint64_t filesize) {
  const InodeRef inode = Lookup(fid);
  if (!inode) return 0;
  const int err = inode->FlushBuffers(filesize);
  inode->incrVersion(filesize);
  return err;
}

bool InodeTab::FlushBuffersOnTruncate(const Fid& fid, uint64_t filesize) {
  const InodeRef inode = Lookup(fid);
  if (!inode) return false;
  (void)inode->FlushBuffers();  // the writers hear of it
  inode->SetTruncatedSize(filesize);
  return true;
}

bool InodeTab::HasPendingBuffers(const Fid& fid) {
  const InodeRef inode = Lookup(fid);
  return inode && inode->HasPendingBuffers();
}

void InodeTab::BufferMade() {
  std::lock_guard lock(itabMtx_);
  ++numBuffers_;
}

void InodeTab::BufferDone() {
  std::lock_guard lock(itabMtx_);
  if (--numBuffers_ == 0) noBuffers_.notify_all();
}

void InodeTab::WaitForBuffers() {
  std::unique_lock lock(itabMtx_);
  noBuffers_.wait(lock, [&] { return numBuffers_ == 0; });
}

}  // namespace kivo::fs
