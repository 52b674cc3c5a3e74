// What users were refused of their writes through one open file, after the writes had returned: a
// server does not let them write, or no longer lets the process act for them. That concerns nobody
// else who writes the file. The open file has one of these, and so have the write buffers with its
// bytes, which may outlast it. Any thread may use it.
#pragma once

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <mutex>
#include <vector>

namespace kivo::fs {

class Op;

class Refusals {
 public:
  // Other errors are the file's. ETIME: the cluster's leave to act for the user has ended.
  static bool Is(int err) { return err == EACCES || err == EPERM || err == ETIME; }

  void Add(uint32_t writer, int err);

  // For a flush or close of the open file, which may be somebody else's than the writer's, or that
  // of a host that does not say whose it is. So each tells the same, until Forget; but once others
  // write through the same open file, only the writer hears what was told before.
  int Tell(const Op& op);
  // For those who know only the file: any of them, or 0.
  int First() const;

  // What that user's next write fails with. BeginWrite also notes that there is one.
  int BeginWrite(uint32_t writer);
  int Of(uint32_t writer) const;
  // It has failed: the user may go on. With `ifTold`, before a write whose own failure only a flush
  // can tell: that user may go on if one has told this already.
  void Forget(uint32_t writer, bool ifTold = false);

 private:
  struct Refusal {
    uint32_t writer;
    int err;
    bool isTold = false;
    bool isWritersAlone = false;
  };

  std::atomic<bool> hasAny_ = false;  // else nobody takes the lock
  mutable std::mutex mutex_;          // guards the list: a user has one entry
  std::vector<Refusal> refusals_;
};

}  // namespace kivo::fs
