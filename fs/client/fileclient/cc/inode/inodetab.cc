/*
 * Keeps one inode per file, counts its users, and settles what becomes of it when the last one
 * goes. Each InodeRef carries one count; giving up the last one forgets the inode or parks it in
 * lru_, and hands back names to be unlinked once the mutex is free. Moments are numbers drawn from
 * changes_: an answer is judged by when it was asked, against the inode's changed_ and outdated_,
 * and lastForgotten_ keeps such numbers for files without an inode.
 */
#include "fs/client/fileclient/cc/inode/inodetab.h"

#include <algorithm>
#include <shared_mutex>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

// Looks past the cache first, as the name may be gone or lead to another file by now; both count
// as done and give 0.
static Task<int> UnlinkIfSame(Op& op, const HiddenName& hidden, std::optional<Asker> user) {
  const Op::ActingAs asUser(op, user ? *user : op.asker());  // to the end, whoever let go last
  Fid there;
  const LookupOptions options{.start = &hidden.parent, .resolveLast = false, .skipCache = true};
  const int err = co_await ops::LookupFid(op, hidden.name, &there, nullptr, nullptr, options);
  if (err == ENOENT || (err == 0 && there != hidden.file)) co_return 0;
  if (err != 0) co_return err;
  Task<int> unlink = ops::Unlink(op, hidden.parent, hidden.name);
  co_return co_await std::move(unlink);
}

// Needs at least one name, all of one file, since the Removal covers only the first one's. After
// an error the other names are still tried.
static Task<int> UnlinkHidden(Op& op, std::vector<HiddenName> names) {
  InodeTab& itab = *op.client().itab_;
  const InodeTab::Removal removal(itab, names.front().file);
  int firstErr = 0;
  for (const HiddenName& hidden : names) {
    // For a file in use this enters the name again. Letting go of the reference may prove to be
    // the last release, which then runs UnlinkHidden anew.
    InodeRef user = itab.MarkDelete(hidden.file, hidden.parent, hidden.name, hidden.remover);
    if (user) {  // it was opened again: that is to be the last close
      (void)co_await user.Release(op);
      continue;
    }
    int err = co_await UnlinkIfSame(op, hidden, hidden.remover);
    // The remover was allowed to. That does not hold where the file has gone, if that is another's,
    // nor once the process may no longer act for the remover.
    if ((err == EPERM || err == EACCES || err == ETIME) && hidden.remover) {
      const Asker process;
      err = co_await UnlinkIfSame(op, hidden, process);
    }
    if (err == 0) continue;
    KTRACE(Inode, Err, "Unlink failed on file %s with error %d ", hidden.name.c_str(), err);
    if (firstErr == 0) firstErr = err;
  }
  co_return firstErr;
}

InodeRef::~InodeRef() {
  if (!inode_) return;
  InodeTab& table = inode_->itab_;
  std::vector<HiddenName> hidden = table.Release(inode_);
  if (hidden.empty()) return;
  Op* op = new Op(table.client());
  const Fid fid = hidden.front().file;
  Task<int> unlink = UnlinkHidden(*op, std::move(hidden));
  if (GlobalDispatch::GetMyQid() != 0) {
    op->Start(QueueOf(fid), std::move(unlink), &Op::Delete, op);
  } else {
    Op::Delete(op, op->Wait(std::move(unlink)));
  }
}

Task<int> InodeRef::Release(Op& op) {
  // This is no coroutine: the reference is given up at the call, and only the unlinking is left
  // for the await.
  Inode* inode = std::exchange(inode_, nullptr);
  if (!inode) return Task<int>::Ready(0);
  std::vector<HiddenName> hidden = inode->itab_.Release(inode);
  if (hidden.empty()) return Task<int>::Ready(0);
  return UnlinkHidden(op, std::move(hidden));
}

void InodeRef::ResetUnlessLast() {
  uint32_t refs = inode_->ref_;
  // A failed exchange reloads refs. A count of 3 becomes 2 and this reference is empty; at 1 the
  // loop is not entered and the reference stays.
  while (refs > 1) {
    if (inode_->ref_.compare_exchange_weak(refs, refs - 1)) {
      inode_ = nullptr;
      return;
    }
  }
}

bool LearntAttrs::GiveTo(Inode* inode, bool touch) const {
  // With asked_ 7 and changed_ 9 the answer predates a change and is refused. With changed_ 5 and
  // outdated_ 8 it is taken, but marked outdated again below. The default kNow is the largest
  // number, so neither test holds.
  if (inode->changed_ > asked_) return false;
  if (record_ && !inode->SetAttrs(*record_, touch, asked_)) return false;
  if (message_ && !inode->SetAttrsFromMsg(*message_, touch, asked_)) return false;
  if (inode->outdated_ > asked_) inode->OutdateAttrs();  // it may be older than what outdated them
  return true;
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
  // An inode is in lru_ just while its count is 0, so its first user takes it out; that needs the
  // mutex exclusively.
  if (inode->ref_++ == 0) lru_.erase(inode->lru_);
  return InodeRef(inode);
}

InodeRef InodeTab::CreateOrUpdate(const Fid& fid, const LearntAttrs& attrs, Update update) {
  std::lock_guard lock(itabMtx_);
  Inode*& slot = inodes_[fid];
  if (!slot) {
    auto made = std::make_unique<Inode>(*this, fid);
    made->ref_ = 1;
    // Has to come before GiveTo: with 25 in the slot, attributes asked for at 20 are filled in but
    // count as outdated.
    made->outdated_ = LastForgotten(fid);
    attrs.GiveTo(made.get(), update == Update::kTouch);
    slot = made.release();
    return InodeRef(slot);
  }
  if (update != Update::kIfNew) attrs.GiveTo(slot, update == Update::kTouch);
  return Hold(slot);
}

std::unique_ptr<Inode> InodeTab::Forget(Inode* inode) {
  uint64_t& last = LastForgotten(inode->primaryFid_);
  // Files share the 256 slots by hash, so the number must not fall: a lower one would let old
  // answers about another file pass as current.
  last = std::max({last, inode->changed_, inode->outdated_, inode->lastWritten_.load()});
  inodes_.erase(inode->primaryFid_);
  return std::unique_ptr<Inode>(inode);
}

void InodeTab::Refresh(const Fid& fid, const LearntAttrs& attrs, bool touch) {
  std::shared_lock lock(itabMtx_);
  if (Inode* inode = Find(fid)) attrs.GiveTo(inode, touch);
}

void InodeTab::Changed(const Fid& fid, const LearntAttrs& attrs, bool resized) {
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) {  // somebody may be opening it
    // CreateOrUpdate copies this number to outdated_, so attributes asked for before the change do
    // not pass as current.
    LastForgotten(fid) = ++changes_;
    return;
  }
  if (resized) {
    std::lock_guard attributes(inode->sizeLock_);
    inode->sizeAsked_ = 0;
  }
  // Of two changes at once it can't be told which came last.
  if (!attrs.GiveTo(inode, true)) inode->OutdateAttrs();
  // Stamped after GiveTo, which could otherwise refuse the very attributes that came with this
  // change. Once it is 31, an answer asked for at 30 is refused.
  inode->changed_ = ++changes_;
}

InodeRef InodeTab::Lookup(const Fid& fid) {
  std::shared_lock lock(itabMtx_);
  Inode* inode = Find(fid);
  // Shared is enough to raise a count above 0, since it falls to 0 only under the exclusive lock.
  // From 0 it would mean changing lru_, so a parked inode counts as not found.
  return inode && inode->ref_ > 0 ? InodeRef::Of(*inode) : InodeRef();
}

// Gives the names that are to be unlinked now.
std::vector<HiddenName> InodeTab::Release(Inode* inode) {
  // While others hold the inode, the count drops without the mutex. The last reference keeps its
  // count until the lock is taken, so the inode can't vanish before.
  uint32_t refs = inode->ref_;
  while (refs > 1) {
    if (inode->ref_.compare_exchange_weak(refs, refs - 1)) return {};
  }

  std::unique_ptr<Inode> ended;  // freed without the lock
  std::lock_guard lock(itabMtx_);
  if (--inode->ref_ > 0) return {};  // found again meanwhile
  // The next user of a file that could not be written starts afresh.
  if (!inode->markDeleted_ && inode->wbufErr_ == 0 && (inode->IsTable() || inode->IsStripelet())) {
    inode->lru_ = lru_.insert(lru_.end(), inode);
    if (lru_.size() <= MaxInodeCount) return {};
    // The 12289th entry pushes out the longest unused one; from here on `inode` is that one, not
    // the one just released.
    inode = lru_.front();
    lru_.pop_front();
  }
  ended = Forget(inode);
  std::vector<HiddenName> names;
  // `ended` keeps the inode alive for these reads. Its names leave the table here, so each is
  // handed out once.
  while (auto entry = hiddenNames_.extract(inode->primaryFid_)) {
    if (inode->primary_) names.push_back(std::move(entry.mapped()));
  }
  return names;
}

void InodeTab::Invalidate(const Fid& fid, bool force) {
  std::unique_ptr<Inode> ended;
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  // For an inode that nobody uses, the number reaches lastForgotten_ through Forget below.
  if (force) (inode ? inode->outdated_ : LastForgotten(fid)) = ++changes_;
  if (!inode) return;
  if (inode->ref_ > 0) {
    if (force) inode->OutdateAttrs();
    return;
  }
  lru_.erase(inode->lru_);
  ended = Forget(inode);
}

InodeTab::Removal::Removal(InodeTab& table, const Fid& file) : table_(table), file_(file) {
  std::lock_guard lock(table_.itabMtx_);
  table_.removals_.insert(file_);
}

InodeTab::Removal::~Removal() {
  // Comes before the entry goes, so that whoever sees the removal ended finds the old attributes
  // outdated already. Invalidate takes the mutex itself, so it can't run under the lock below.
  table_.Invalidate(file_, /*force=*/true);
  std::lock_guard lock(table_.itabMtx_);
  // Erasing by iterator takes one entry; by value it would also end other removals of the same
  // file that still run.
  table_.removals_.erase(table_.removals_.find(file_));
}

bool InodeTab::IsBeingRemoved(const Fid& fid) {
  std::shared_lock lock(itabMtx_);
  return removals_.contains(fid);
}

InodeRef InodeTab::MarkDelete(const Fid& fid, const Fid& parent, const std::string& name,
                              std::optional<Asker> remover) {
  std::lock_guard lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode || inode->ref_ == 0) return {};
  inode->markDeleted_ = true;
  if (name.empty()) return Hold(inode);
  inode->SetName(parent, name);
  // A name marked twice keeps one entry. A remover given later replaces the earlier one; without
  // one the earlier stays.
  auto [at, end] = hiddenNames_.equal_range(fid);
  while (at != end && (at->second.parent != parent || at->second.name != name)) ++at;
  if (at == end) at = hiddenNames_.emplace(fid, HiddenName{fid, parent, name, {}});
  if (remover) at->second.remover = std::move(remover);
  return Hold(inode);
}

void InodeTab::UnmarkDelete(const Fid& fid) {
  std::lock_guard lock(itabMtx_);
  // The mark stays while a hidden name is left; without it Release could park a table in lru_ and
  // leave its names linked.
  if (Inode* inode = Find(fid)) inode->markDeleted_ = hiddenNames_.contains(fid);
}

bool InodeTab::IsHiddenElsewhere(const Fid& fid, const Fid& parent, std::string_view name) {
  std::shared_lock lock(itabMtx_);
  const auto [first, end] = hiddenNames_.equal_range(fid);
  return std::any_of(first, end, [&](const auto& entry) {
    return entry.second.parent != parent || entry.second.name != name;
  });
}

void InodeTab::NameMoved(const Fid& srcParent, std::string_view src, const Fid& dstParent,
                         std::string_view dst) {
  std::lock_guard lock(itabMtx_);
  for (auto& [fid, hidden] : hiddenNames_) {
    if (hidden.parent != srcParent || hidden.name != src) continue;
    hidden.parent = dstParent;
    hidden.name = dst;
  }
}

Fid InodeTab::PhantomDir(uint32_t cid) {
  std::lock_guard lock(itabMtx_);
  // For an unknown cid the brackets insert an empty Fid, hence the exclusive lock.
  return phantomDirs_[cid];
}

void InodeTab::SetPhantomDir(uint32_t cid, const Fid& directory) {
  std::lock_guard lock(itabMtx_);
  phantomDirs_[cid] = directory;
}

bool InodeTab::IsMarkedForDelete(const Fid& fid) {
  std::shared_lock lock(itabMtx_);
  const Inode* inode = Find(fid);
  return inode && inode->markDeleted_;
}

bool InodeTab::FileSizeFromCache(const Fid& fid, uint64_t* size) {
  const InodeRef inode = Lookup(fid);
  if (inode) *size = inode->fileSize();
  return static_cast<bool>(inode);
}

void InodeTab::CorrectFileSize(const Fid& fid, uint64_t asked, uint64_t* size) {
  std::shared_lock lock(itabMtx_);
  const Inode* inode = Find(fid);
  if (!inode) return;
  std::lock_guard attributes(inode->sizeLock_);
  const uint64_t known = inode->fattr_.fileSize;
  // Asked at 10 with changed_ 12, the known size wins. With only writes since then the larger one
  // does: 4096 told and 6000 known give 6000, while 8000 told stays.
  if (inode->changed_ > asked || inode->sizeAsked_ > asked) {
    *size = known;
  } else if (inode->HasWrittenSince(asked)) {
    *size = std::max(*size, known);
  }
}

bool InodeTab::FillFattrFromInodeCache(const Fid& fid, KivClntFileAttr* attr, bool isFuse) {
  constexpr uint32_t kFreshSecs = 2;
  std::shared_lock lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) return false;
  std::lock_guard attributes(inode->sizeLock_);
  // Touched at 100, attributes serve up to and including 102. Find also gives inodes without a
  // user, so a parked table serves too.
  const bool usable = inode->fattr_.IsTable() || inode->lastTouched_ + kFreshSecs >= NowSecs() ||
                      (inode->ref_ > 0 && !isFuse);
  if (!usable || !inode->fattr_.valid) return false;
  *attr = inode->fattr_;
  return true;
}

void InodeTab::UpdateFattrMTime(const Fid& fid, const AttrMsg& message) {
  std::shared_lock lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrMTime(message);
}

void InodeTab::UpdateFattrATime(const Fid& fid, const AttrMsg& message) {
  std::shared_lock lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrATime(message);
}

void InodeTab::UpdateFattrATimeUpdateNeeded(const Fid& fid, const AttrMsg& message) {
  std::shared_lock lock(itabMtx_);
  if (Inode* inode = Find(fid)) inode->UpdateFattrATimeUpdateNeeded(message);
}

void InodeTab::IncrementVersion(const Fid& fid, uint64_t changedFrom) {
  std::shared_lock lock(itabMtx_);
  Inode* inode = Find(fid);
  if (!inode) return;
  inode->OutdateTieredTokens();
  // If the file is known to end at 100, a change from 150 counts from 100, as the gap between them
  // becomes part of the file.
  inode->incrVersion(std::min(changedFrom, inode->fileSize()));
}

Task<int> InodeTab::FlushBuffers(Op& op, Fid fid) {
  // The reference keeps the inode across the await, and fid is a copy because the caller's may be
  // gone when the task resumes.
  const InodeRef inode = Lookup(fid);
  if (!inode) co_return 0;
  (void)co_await inode->SendBuffers(op);
  co_return inode->TakeNews();
}

Task<int> InodeTab::FlushBuffers(Op& op, Fid fid, uint64_t filesize) {
  const InodeRef inode = Lookup(fid);
  if (!inode) co_return 0;
  (void)co_await inode->SendBuffers(op);
  inode->OutdateTieredTokens();
  inode->incrVersion(std::min(filesize, inode->fileSize()));  // where the file ended, it may go on
  co_return inode->wbufErr();                                 // the open files tell refusals
}

Task<int> InodeTab::FlushBuffersOnTruncate(Op& op, Fid fid, uint64_t filesize) {
  const InodeRef inode = Lookup(fid);
  if (!inode) co_return false;
  (void)co_await inode->SendBuffers(op);
  inode->SetTruncatedSize(filesize);
  co_return true;
}

int InodeTab::FlushBuffers(const Fid& fid) {
  Op op(client_);
  return op.Wait(FlushBuffers(op, fid));
}

int InodeTab::FlushBuffers(const Fid& fid, uint64_t filesize) {
  Op op(client_);
  return op.Wait(FlushBuffers(op, fid, filesize));
}

bool InodeTab::FlushBuffersOnTruncate(const Fid& fid, uint64_t filesize) {
  Op op(client_);
  // The task gives a bool as an int, so only 1 means that the file was in use.
  return op.Wait(FlushBuffersOnTruncate(op, fid, filesize)) == true;
}

bool InodeTab::HasPendingBuffers(const Fid& fid) {
  const InodeRef inode = Lookup(fid);
  return inode && inode->HasPendingBuffers();
}

void InodeTab::BufferMade() {
  std::lock_guard lock(buffersMtx_);
  ++numBuffers_;
}

void InodeTab::BufferDone() {
  std::lock_guard lock(buffersMtx_);
  if (--numBuffers_ == 0) noBuffers_.notify_all();
}

void InodeTab::WaitForBuffers() {
  std::unique_lock lock(buffersMtx_);
  MayWaitHere();
  // Returns at once when none are outstanding; buffers made after that are not waited for.
  noBuffers_.wait(lock, [&] { return numBuffers_ == 0; });
}

}  // namespace kivo::fs
