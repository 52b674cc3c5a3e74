/*
 * Keeps one shared record of the host's writes for each open file, found by client and fid through
 * a process-wide map that holds only weak references. Writes report their begin and end to the
 * record, which keeps the first failure that nobody heard of and holds callbacks back while too
 * many writes are under way. Later calls wait for their turn and then read that failure.
 */
#include "fs/client/fileclient/cc/gateway/file_writes.h"

#include <map>
#include <tuple>

namespace kivo::fs::gateway {
namespace {

using Key = std::tuple<KivClient*, uint32_t, uint32_t, uint32_t>;

Key KeyOf(KivClient& client, const Fid& fid) { return {&client, fid.cid, fid.cinum, fid.uniq}; }

struct OpenFiles {
  std::mutex mutex;
  std::map<Key, std::weak_ptr<FileWrites>> writes;
};

// Never destroyed: threads of the library outlive main.
OpenFiles& All() {
  static auto& files = *new OpenFiles;
  return files;
}

}  // namespace

std::shared_ptr<FileWrites> FileWrites::Of(KivClient& client, const Fid& fid) {
  const std::lock_guard lock(All().mutex);
  std::weak_ptr<FileWrites>& known = All().writes[KeyOf(client, fid)];
  std::shared_ptr<FileWrites> writes = known.lock();
  if (!writes) known = writes = std::make_shared<FileWrites>(client, fid);
  return writes;
}

std::shared_ptr<FileWrites> FileWrites::IfOpen(KivClient& client, const Fid& fid) {
  const std::lock_guard lock(All().mutex);
  const auto found = All().writes.find(KeyOf(client, fid));
  return found == All().writes.end() ? nullptr : found->second.lock();
}

FileWrites::~FileWrites() {
  const std::lock_guard lock(All().mutex);
  const auto found = All().writes.find(KeyOf(client_, fid_));
  // Between the loss of the last reference and this lock, Of may have put a new record under the
  // same key. That one has not expired and must stay.
  if (found != All().writes.end() && found->second.expired()) All().writes.erase(found);
}

void FileWrites::Begun() {
  const std::lock_guard lock(mutex_);
  ++underWay_;
}

void FileWrites::Ended(int unheardErr) {
  std::vector<std::pair<Completion, int>> released;
  {
    const std::lock_guard lock(mutex_);
    if (error_ == 0) error_ = unheardErr;
    // Going from 129 to 128 frees all that Throttle has held.
    if (--underWay_ <= g_InodeMaxAsyncWriteReq) released.swap(held_);
  }
  // Outside the lock, because a callback may begin another write of this file, which takes the
  // same mutex.
  for (const auto& [host, status] : released) host(status);
}

void FileWrites::Throttle(Completion host, int status) {
  {
    const std::lock_guard lock(mutex_);
    if (underWay_ > g_InodeMaxAsyncWriteReq) {
      held_.emplace_back(host, status);
      return;
    }
  }
  host(status);
}

Task<int> EarlierWrites::Wait(Op& op) {
  if (place_) (void)co_await place_->Wait(op);
  place_.reset();
  co_return writes_ ? writes_->error() : 0;
}

}  // namespace kivo::fs::gateway
