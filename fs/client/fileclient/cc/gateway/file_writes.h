// The host's writes to one file, whichever handle they came by. It is told of some before they are
// done, so they keep their order, later calls wait for them, and a failure is kept for syncs by
// fid.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/gateway/call.h"
#include "fs/client/fileclient/cc/openfile/turns.h"

namespace kivo::fs::gateway {

// Above so many writes of a file under way, the host hears of none.
inline constexpr int g_InodeMaxAsyncWriteReq = 128;

// It lives while the file is open. Any thread may use it.
class FileWrites {
 public:
  static std::shared_ptr<FileWrites> Of(KivClient& client, const Fid& fid);
  static std::shared_ptr<FileWrites> IfOpen(KivClient& client, const Fid& fid);

  FileWrites(KivClient& client, const Fid& fid) : client_(client), fid_(fid) {}
  ~FileWrites();

  // A write begins with a place in `turns`, which it keeps until its bytes are in the buffers.
  void Begun();
  void Ended(int unheardErr);
  // Calls back now, or when enough writes have ended.
  void Throttle(Completion host, int status);

  bool idle() const { return underWay_ == 0; }
  // Of the first write that has failed unheard.
  int error() const { return error_; }

  Turns turns;

 private:
  KivClient& client_;
  const Fid fid_;
  std::mutex mutex_;               // guards what follows
  std::atomic<int> underWay_ = 0;  // also read without it, as the next
  std::atomic<int> error_ = 0;
  std::vector<std::pair<Completion, int>> held_;
};

// The writes that a call has to come after: those made before this was.
class EarlierWrites {
 public:
  explicit EarlierWrites(std::shared_ptr<FileWrites> writes) : writes_(std::move(writes)) {
    if (writes_ && !writes_->idle()) place_ = std::make_unique<Turns::Place>(writes_->turns);
  }

  // Gives the error of one that has failed unheard, whoever made it.
  Task<int> Wait(Op& op);

 private:
  std::shared_ptr<FileWrites> writes_;
  std::unique_ptr<Turns::Place> place_;
};

}  // namespace kivo::fs::gateway
