// An open file, as programs hold it: a position, a way it was opened, and what was read lately.
//
// Any thread may use it. Its operations return -1 with errno set when they fail, EBADF once the
// file is closed.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/data/options.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/openfile/page_cache.h"

namespace kivo::fs {

enum hdfsStreamType {
  UNINITIALIZED = 0,
  INPUT_STREAM = 1,
  OUTPUT_STREAM = 2,
  READ_WRITE_STREAM = 3
};

using tSize = int32_t;

class InodePlus {
 public:
  InodePlus(ClientLease client, InodeRef inode, hdfsStreamType type);
  ~InodePlus();
  InodePlus(const InodePlus&) = delete;
  InodePlus& operator=(const InodePlus&) = delete;

  // At the file's position, which moves on. Reads give less than asked for only at the end.
  tSize read(void* into, tSize length);
  tSize write(const void* bytes, tSize length);
  // At a position of the caller's.
  tSize pread(uint64_t position, void* into, tSize length);
  tSize pwrite(uint64_t position, const void* bytes, tSize length);
  // The same as pread, but what was read lately need not be asked for again.
  tSize readll(uint64_t position, void* into, tSize length);
  // Starts to read a range for it, as far as there is room.
  void readAhead(uint64_t position, size_t length);

  uint64_t curPos() const { return curPos_; }
  void seek(uint64_t position) { curPos_ = position; }

  // Returns when the servers have what was written, or else its error.
  int flushBuffers();
  // The same, and it is on their disks.
  int flushToDisk(const SyncOptions& options = {}, AttrMsg* respAttr = nullptr);
  // Waits for the operations under way, and flushes. 0 or an error number.
  int closeFile(bool flush = true);

  hdfsStreamType io_type() const { return type_; }
  Inode& inode() const { return *inode_; }
  KivClient& client() const { return *client_; }

 private:
  // An operation under way. It is false when the file is closed; errno says so.
  class Use {
   public:
    explicit Use(InodePlus& file);
    ~Use();
    explicit operator bool() const { return allowed_; }

   private:
    InodePlus& file_;
    bool allowed_;
  };

  int ReadSequentially(uint64_t position, uint8_t* into, size_t length);
  tSize WriteAt(uint64_t position, const void* bytes, tSize length);

  const ClientLease client_;
  InodeRef inode_;
  const hdfsStreamType type_;

  std::mutex streamMtx_;  // one operation at the file's position at a time
  std::atomic<uint64_t> curPos_ = 0;

  // How it reads: the next bytes are fetched ahead, or else only a lot at a time.
  const bool raEnabled_;
  std::unique_ptr<PageCache> pageCache_;
  uint64_t lastEnd_ = 0;  // where the last read at the file's position ended

  static constexpr uint32_t kExiting = 1u << 31;
  std::atomic<uint32_t> rwInProgress_ = 0;  // how many operations; and whether no more may begin
};

}  // namespace kivo::fs
