/*
 * Makes one System V segment, cuts it into pages and hands them out from a stack of free ones
 * under a mutex. A page that is freed while a server may still use it is set aside instead, and
 * returns to the stack when its last loan is over. The allocating calls look for ended loans
 * themselves, so no thread is needed for that. Locate turns addresses into offsets that another
 * process can use, since it may have the segment mapped elsewhere.
 */
#include "fs/client/fileclient/cc/base/shmem.h"

#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/shm.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rdma_helper.h"

namespace kivo::fs {

Shmem& shmem = *new Shmem;

int Shmem::Init(int numTotalPages, int numRAPages, int largePagePoolPages) {
  if (numTotalPages > 0) {
    const uint64_t size = numTotalPages * kPageSize;
    shmid_ = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (shmid_ < 0) {
      const int err = errno;
      PrintError("Failed to create shared memory, %s(%d)\n", STRERROR(err), err);
      return err;
    }
    void* const base = shmat(shmid_, nullptr, 0);
    // Saved before shmctl can overwrite it. The removal comes after the attempt to attach, as a
    // segment with nobody attached would be gone at once. If attaching failed, it cleans up.
    const int err = errno;
    // It goes with the last process that has it attached.
    const int removed = shmctl(shmid_, IPC_RMID, nullptr);
    if (base == reinterpret_cast<void*>(-1)) {
      PrintError("Failed to attach to shared memory id %d, error %d\n", shmid_, err);
      return err;
    }
    shmid_ds state{};
    // Names the first step that failed, and later ones are not run. The state must be read before
    // it is set, so that only group and mode change.
    const char* failed = removed < 0                            ? "rmid"
                         : shmctl(shmid_, IPC_STAT, &state) < 0 ? "stat"
                                                                : nullptr;
    if (!failed) {
      state.shm_perm.gid = GetKivoGid();
      state.shm_perm.mode = 0660;
      // A user namespace may lack the group. A server that can't attach the segment does without.
      if (shmctl(shmid_, IPC_SET, &state) < 0 && errno != EINVAL) failed = "set";
    }
    if (failed) {
      const int error = errno;
      PrintError("Failed shm-%s for shmid %d, %s error %d\n", failed, shmid_, STRERROR(error),
                 error);
      shmdt(base);
      return error;
    }
    // A forked child has no use for it, and would be taken for a server that has attached it.
    (void)madvise(base, size, MADV_DONTFORK);
    base_ = static_cast<std::byte*>(base);
    shmSize_ = size;
    if (g_RdmaHelper->RegisterMemoryFunc) g_RdmaHelper->RegisterMemoryFunc(0, base_, shmSize_);
  }

  numLargePagePoolPages_ = largePagePoolPages;
  // With 60 pages and 50 for the pool, pages 0 to 9 go onto the stack and the pool begins at page
  // 10.
  numTotalPages_ = std::max(0, numTotalPages - largePagePoolPages);
  numRAPages_ = numRAPages;
  std::lock_guard lock(mtx_);
  for (int i = 0; i < numTotalPages_; ++i) avail_.push_back(base_ + i * kPageSize);
  availRAPages_ = numRAPages;
  return 0;
}

bool Shmem::WasAttachedByOthers() {
  shmid_ds state;
  // A count above one shows a process attached now; a foreign last pid shows one that may have
  // left already. Once true the answer stays, and the system is not asked again.
  if (!wasAttached_ && (shmctl(shmid_, IPC_STAT, &state) != 0 || state.shm_nattch > 1 ||
                        state.shm_lpid != getpid())) {
    wasAttached_ = true;
  }
  return wasAttached_;
}

void* Shmem::AllocPage() {
  std::lock_guard lock(mtx_);
  TakeBackLoans();
  if (avail_.empty()) return nullptr;
  void* const page = avail_.back();
  avail_.pop_back();
  return page;
}

void* Shmem::AllocRAPage() {
  std::lock_guard lock(mtx_);
  TakeBackLoans();
  if (avail_.empty() || availRAPages_ <= 0) return nullptr;
  --availRAPages_;
  void* const page = avail_.back();
  avail_.pop_back();
  return page;
}

// Needs the mutex held.
void Shmem::Free(void* page) { (lent_.contains(page) ? setAside_ : avail_).push_back(page); }

void Shmem::FreePage(void* page) {
  std::lock_guard lock(mtx_);
  Free(page);
}

// Only for pages from AllocRAPage, or the share would grow. The share is given back even if the
// page itself is set aside.
void Shmem::FreeRAPage(void* page) {
  std::lock_guard lock(mtx_);
  Free(page);
  ++availRAPages_;
}

void Shmem::Lend(std::span<const iovec> bytes, const std::shared_ptr<const RpcLoan>& loan) {
  std::lock_guard lock(mtx_);
  for (const iovec& piece : bytes) {
    std::byte* const begin = static_cast<std::byte*>(piece.iov_base);
    // Rounds down to the page that holds the first byte, so a page touched in part is lent whole.
    // The bytes must lie in the segment. Each loan adds its own entry, and a page stays lent until
    // all of its entries are gone.
    std::byte* page = base_ + GetPageIndex(begin) * kPageSize;
    for (; page < begin + piece.iov_len; page += kPageSize) lent_.emplace(page, loan);
  }
}

void Shmem::TakeBackLoans() {
  if (lent_.empty()) return;
  const uint32_t now = NowSecs();
  // Looks at most once per second, as every allocation comes through here with the mutex held.
  if (std::exchange(lastLooked_, now) == now) return;
  if (std::erase_if(lent_, [](const auto& lent) { return lent.second->IsOver(); }) == 0) return;
  std::erase_if(setAside_, [this](void* page) {
    if (lent_.contains(page)) return false;
    avail_.push_back(page);
    return true;
  });
}

bool Shmem::AllocIov(std::span<iovec> iov, size_t spare) {
  std::lock_guard lock(mtx_);
  TakeBackLoans();
  // All or nothing: with five pages free, three vectors and a spare of two succeed, and a spare of
  // three takes none.
  if (avail_.size() < iov.size() + spare) return false;
  // In the order in which they were freed, so that neighbours stay one piece.
  auto page = avail_.end() - iov.size();
  for (iovec& entry : iov) entry = {*page++, kPageSize};
  avail_.resize(avail_.size() - iov.size());
  return true;
}

void Shmem::FreeIov(std::span<iovec> iov) {
  std::lock_guard lock(mtx_);
  for (iovec& entry : iov) {
    // An array filled only in part can be passed whole. As the vectors are emptied, a second call
    // does nothing.
    if (!entry.iov_base) return;
    Free(entry.iov_base);
    entry.iov_base = nullptr;
  }
}

int Shmem::GetNumAvailRAPages() {
  std::lock_guard lock(mtx_);
  return availRAPages_;
}

bool Shmem::Locate(const void* bytes, size_t size, uint32_t* offset) const {
  // An address below the base wraps to a huge number and fails the test against the size. That
  // test comes first, so that `shmSize_ - at` can't wrap. In a segment of 32768 bytes, 8 bytes at
  // 32760 fit and 9 don't.
  const uint64_t at = reinterpret_cast<uintptr_t>(bytes) - reinterpret_cast<uintptr_t>(base_);
  if (!base_ || at >= shmSize_ || size > shmSize_ - at || at + size > UINT32_MAX) return false;
  *offset = static_cast<uint32_t>(at);
  return true;
}

bool Shmem::IovecUsesOnlyShmem(std::span<const iovec> iov) const {
  return std::all_of(iov.begin(), iov.end(), [&](const iovec& entry) {
    uint32_t offset;
    return Locate(entry.iov_base, entry.iov_len, &offset);
  });
}

bool Shmem::IsPages(std::span<const iovec> iov) const {
  return std::all_of(iov.begin(), iov.end(), [&](const iovec& page) {
    uint32_t offset;
    return Locate(page.iov_base, page.iov_len, &offset) && offset % kPageSize == 0 &&
           (page.iov_len == kPageSize || &page == &iov.back());
  });
}

uint32_t GetKivoGid() {
  std::string name;
  if (ReadDaemonSetting("kivo.daemon.group", &name) != 0 || name.empty()) return 0;
  HostGroup group;
  if (const int err = FindHostGroup(name.c_str(), &group)) {
    KTRACE(Client, Err, "GetGid failed, could not get groupinfo for group %s, error: %s(%d)",
           name.c_str(), STRERROR(err), err);
  }
  return group.gid;
}

}  // namespace kivo::fs
