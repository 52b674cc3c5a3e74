// The process's pages in shared memory. File servers on the same host read what is written from
// them, and put what is read into them, with no copy on the way.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>
#include <vector>

#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class Shmem {
 public:
  static constexpr size_t kPageSize = 8192;

  // Makes the segment, once, before anybody uses it. Without pages there is none, and callers take
  // their pages elsewhere. 0 or the system's error, told on standard error.
  //
  // Of the pages, reading ahead gets at most `numRAPages` at a time, and the last
  // `largePagePoolPages` are for larger pages.
  [[nodiscard]] int Init(int numTotalPages, int numRAPages, int largePagePoolPages);

  // Null when there is none left, or reading ahead has its share.
  void* AllocPage();
  void* AllocRAPage();
  void FreePage(void* page);
  void FreeRAPage(void* page);

  // A page for each vector, or for none when there are not enough with `spare` left over.
  [[nodiscard]] bool AllocIov(std::span<iovec> iov, size_t spare = 0);
  // Takes them back up to the first vector without one, and empties the vectors.
  void FreeIov(std::span<iovec> iov);

  // A server may use the pages of these bytes still, after a request without an answer. Whoever has
  // them may go on and free them, but nobody gets them before the loan is over.
  void Lend(std::span<const iovec> bytes, const std::shared_ptr<const RpcLoan>& loan);

  // What the segment is to others: its id, and where in it some bytes lie. False when they lie
  // elsewhere, or too far behind for a message to say.
  int GetShmid() const { return shmid_; }
  // If not, no server can have used it, whatever one says. True also if the system does not tell.
  bool WasAttachedByOthers();
  bool Locate(const void* bytes, size_t size, uint32_t* offset) const;
  bool IovecUsesOnlyShmem(std::span<const iovec> iov) const;
  // Whether each vector is a page, the last one perhaps only its beginning.
  bool IsPages(std::span<const iovec> iov) const;

  std::byte* GetShmBase() const { return base_; }
  uint64_t GetShmSize() const { return shmSize_; }
  int GetPageIndex(const void* page) const {
    return static_cast<int>((static_cast<const std::byte*>(page) - base_) / kPageSize);
  }
  int TotalPages() const { return numTotalPages_; }  // but for those of the large pages
  int GetNumRAPages() const { return numRAPages_; }
  int GetNumAvailRAPages();
  std::byte* GetLargePagePoolBase() const { return base_ + numTotalPages_ * kPageSize; }
  int GetNumLargePagePoolPages() const { return numLargePagePoolPages_; }

 private:
  // Constant after Init.
  int shmid_ = -1;
  std::byte* base_ = nullptr;
  uint64_t shmSize_ = 0;
  int numTotalPages_ = 0;
  int numRAPages_ = 0;
  int numLargePagePoolPages_ = 0;

  std::atomic<bool> wasAttached_ = false;  // by others, as far as is known

  std::mutex mtx_;            // guards what follows
  std::vector<void*> avail_;  // the free pages; the last one freed goes first
  int availRAPages_ = 0;
  std::unordered_multimap<void*, std::shared_ptr<const RpcLoan>> lent_;  // by page
  std::vector<void*> setAside_;  // freed while they were lent
  uint32_t lastLooked_ = 0;      // whether loans are over, in seconds
  void Free(void* page);
  void TakeBackLoans();
};

// The process's own. Never destroyed: threads use it to the end.
extern Shmem& shmem;

// The group that may reach the segment: that of the installation's daemons. 0 without one.
uint32_t GetKivoGid();

}  // namespace kivo::fs
