// A file that a daemon has open. It writes and reads ahead as the user who opened it, lends its
// pages, and keeps to the process's limits on read-ahead sessions and cached pages.
#pragma once

#include <mutex>

#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/daemon/read_pattern.h"

namespace kivo::fs {

void SetMaxRASessions(uint32_t sessions);

class DaemonFile final : public InodePlus {
 public:
  // What the daemon wants called around each read ahead: one pair at most.
  struct Locks {
    FuseLockCbFunc FuseLockCb = nullptr;
    FuseLockCbFunc FuseUnlockCb = nullptr;
    FuseAsyncLockCbFunc falock = nullptr;
    FuseAsyncUnlockCbFunc faunlock = nullptr;
    uint64_t fuseCbArg = 0;
  };
  struct OpenOptions {
    int flags;         // as for open()
    bool perm = true;  // of a truncation, see ops::SetAttr
    Locks locks = {};
  };
  // Makes a handle for an inode, which it takes, also when it fails.
  static Task<int> Open(Op& op, const ClientLease& client, InodeRef* inode, OpenOptions options,
                        hdfsFile* handle);
  // Null for a handle that is none, or not a daemon's.
  static DaemonFile* Of(hdfsFile handle);

  // How many pages a file may cache, when it has a read-ahead session and when not.
  static int fuseCacheSize(bool hasSession, uint64_t chunkSize, uint64_t fuseChunkSize);

  const Fid& fid() const { return primaryFid_; }

  // ---- These count as under way from the call on, not only once the task runs.

  struct LentPages {
    iovec* iov;
    int* count;
    Page** pages;
    bool* eof;
    int* isPrivate;
  };
  // These two give a number of bytes, or a negative error. The first writes as the Op's user only
  // if that has credentials of its own.
  Task<int> writev(Op& op, std::span<const iovec> data, uint64_t position, uint32_t length);
  Task<int> readv(Op& op, uint64_t position, uint32_t length, bool dora, bool skipCache,
                  LentPages into);
  Task<int> Flush(Op& op, bool toDisk);
  Task<int> Close(Op& op, bool flush);

  // Copies bytes, as InodePlus::pread does.
  tSize ReadInto(void* into, uint64_t position, tSize length, bool dora, bool skipCache);
  // For a file with a session; `end` is inclusive.
  void ReadAheadRange(uint64_t start, uint64_t end, uint64_t unit);
  // Calls use(inode), unless the file is closed: false then, with errno set.
  bool WithInode(const auto& use) {
    const Use open = BeginUse();
    if (open) use(*inode_);
    return open != nullptr;
  }

 private:
  struct EndSession {
    void operator()(void*) const { closeRASession(); }
  };
  using Session = std::unique_ptr<void, EndSession>;

  DaemonFile(const ClientLease& client, InodeRef inode, hdfsStreamType type, const Options& options,
             const Locks& locks);

  bool SkipsCache(uint64_t offset, bool dora, bool skipCache);
  bool updateReadAhead(uint64_t offset);
  void doReadAhead(uint64_t position, uint64_t length);
  Task<int> LockAndFetch(Op& op, Use use, uint64_t position, uint64_t length);

  // They touch nothing of the file without a use.
  static Task<int> RunWrite(Op& op, Use use, std::span<const iovec> data, uint64_t position,
                            uint32_t length);
  static Task<int> RunRead(Op& op, Use use, uint64_t position, uint32_t length, bool dora,
                           bool skipCache, LentPages into);
  static Task<int> RunFlush(Op& op, Use use, bool toDisk);

  // Constant once it is open.
  const bool hasCache_;
  const Locks locks_;
  Asker opener_;
  bool readsAheadOnQueue_ = false;  // else the cache has its user from the thread that opened
  Session session_;

  std::mutex raLock_;  // guards the pattern
  ReadPattern pattern_;
};

}  // namespace kivo::fs
