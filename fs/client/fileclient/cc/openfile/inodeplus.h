// An open file, as programs hold it: a position, a way it was opened, and what was read lately.
//
// Any thread may use it. Its blocking operations return -1 with errno set when they fail, EBADF
// once the file is closed.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/data/options.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/openfile/page_cache.h"
#include "fs/client/fileclient/cc/openfile/turns.h"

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
  virtual ~InodePlus();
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
  void readAhead(uint64_t position, size_t length, const CredentialsMsg* creds = nullptr);

  uint64_t curPos() const { return curPos_; }
  void seek(uint64_t position) { curPos_ = position; }

  // Returns when the servers have what was written, or else its error. Each of these, and the
  // close, tells of writes that were taken and lost; after a refusal only until the next write,
  // which fails. A write that failed is told once more.
  int flushBuffers();
  // The same, and it is on their disks.
  int flushToDisk(const SyncOptions& options = {}, AttrMsg* respAttr = nullptr);
  // Waits for the operations under way, and flushes. 0 or an error number.
  int closeFile(bool flush = true);
  Task<int> closeFile(Op& op, bool flush = true);
  // Calls back on the executor. Always 0.
  int closeFile(bool flush, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, Op* wa);

  // ---- With a callback (inodeplus_async.cc), in the name of `creds` or else of the calling
  // thread. It comes on the file's queue, or inside the call when there is nothing to do. Buffers
  // and outputs stay until then; a list of vectors to write is copied.

  // Calls back with 0 once the bytes are in the write buffers, and adds them to *bytesWritten; or
  // with an error, and sets that to -1. Without `pwrite` they go to the file's position, one write
  // after the other in the order of the calls.
  void WriteAsync(bool pwrite, const uint8_t* buf, uint64_t position, tSize length,
                  tSize* bytesWritten, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                  WriteAsyncWA* wa);
  void WriteVAsync(bool pwrite, std::span<const iovec> data, uint64_t position, tSize* bytesWritten,
                   const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, WriteAsyncWA* wa);
  // Waits for that, in any process, and returns as `write` does.
  tSize WriteSyncWrapper(bool pwrite, const uint8_t* buf, uint64_t position, tSize length);

  // Calls back with the number of bytes, or with -1 and errno set.
  void pread(uint8_t* buf, uint64_t position, tSize length, const CredentialsMsg* creds,
             CallbackFunc cb, void* cbArg, PReadWA* wa);

  // These lend pages, until dropPages, and go on on the caller's queue if it is on one. The lists
  // have room for each page of the file that the range touches. They call back with the number of
  // bytes, or a negative error; without bytes, there are no pages. The first reads into pages of
  // its own, the second through the cache.
  void preadvll(uint64_t position, tSize length, iovec* iov, int* outIovCount, Page** bufList,
                const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, PReadVWA* wa);
  void readvll(uint64_t position, tSize length, iovec* iov, int* outIovCount, Page** pageList,
               const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, ReadVWA* wa);
  // The cached page with the byte at `position`; if it has to be fetched, so are `size` bytes from
  // there on, or as many up to `endpos` as the file fetches at once. They call back with 0: the
  // page tells of an error, and is null once the file is closed.
  void getDataIntoCache(Page** page, uint64_t position, int size, const CredentialsMsg* creds,
                        CallbackFunc cb, void* cbArg, GetDataIntoCacheWA* wa);
  void refillPage(Page** page, uint64_t position, uint64_t endpos, const CredentialsMsg* creds,
                  CallbackFunc cb, void* cbArg, RefillPageWA* wa);
  // Also after the file is closed. The entries become null.
  static void dropPages(std::span<Page*> pages);
  static void dropPage(Page** page) { dropPages({page, 1}); }

  // See Inode. Calls back on the executor.
  void CheckIfReadOverlapsWrite(uint64_t startPos, uint64_t endPos, uint64_t* version,
                                CallbackFunc cb, void* cbArg, ReadOverlapsWA* wa);

  hdfsStreamType io_type() const { return type_; }
  Inode& inode() const { return *inode_; }
  KivClient& client() const { return *client_; }

 protected:
  // For a kind of open file that decides by itself how it reads and writes.
  struct Options {
    bool readsAhead;
    size_t cacheBytes;
    bool flushInline = false;
  };
  InodePlus(ClientLease client, InodeRef inode, hdfsStreamType type, const Options& options);

  // An operation under way, which a close waits for. It is false when the file is closed; errno
  // says so.
  struct EndUse {
    void operator()(InodePlus* file) const;
  };
  using Use = std::unique_ptr<InodePlus, EndUse>;
  Use BeginUse();

  // These give a number of bytes, or a negative error.
  int ReadSequentially(uint64_t position, uint8_t* into, size_t length);
  Task<int> ReadAt(Op& op, uint64_t position, uint8_t* into, tSize length, size_t pieceSize);
  // At the file's position, when it is the turn of `place`; without one at `position`.
  Task<int> Write(Op& op, Turns::Place* place, uint64_t position, std::span<const iovec> data);
  tSize WriteAndWait(bool pwrite, uint64_t position, const void* bytes, tSize length, bool onQueue);

  // These give 0 or an error.
  Task<int> FlushAndTell(Op& op);
  // What a flush or a close tells after the inode's own error.
  int OrRefusal(const Op& op, int err);

  // What the entries with a callback start.
  struct AsyncWrite;
  Task<int> RunWrite(Op& op, std::unique_ptr<AsyncWrite> write);
  Task<int> RunPread(Op& op, Use use, uint64_t position, uint8_t* into, tSize length);
  Task<int> LendPages(Op& op, Use use, bool isPrivate, uint64_t position, tSize length, iovec* iov,
                      int* count, Page** pages);
  Task<int> LendPage(Op& op, Use use, uint64_t position, size_t fetch, Page** page);
  Task<int> CheckOverlap(Op& op, Use use, uint64_t startPos, uint64_t endPos, uint64_t* version);
  size_t MaxFetch() const;
  // What is fetched ahead, behind the unit that is being read.
  struct Ahead {
    size_t unit;
    int units;
  };
  static Ahead AheadOf(const Inode& inode);
  static Options UsualOptions(const Inode& inode, hdfsStreamType type);

  const ClientLease client_;
  InodeRef inode_;
  const Fid primaryFid_;  // also once it is closed
  const hdfsStreamType type_;
  const bool flushInline_;
  std::atomic<int> writeError_ = 0;  // the first that no flush or close has told yet
  const std::shared_ptr<Refusals> refusals_ = std::make_shared<Refusals>();

  Turns stream_;  // one operation at the file's position at a time
  std::atomic<uint64_t> curPos_ = 0;

  // How it reads: the next bytes are fetched ahead, or else only a lot at a time.
  const bool raEnabled_;
  const Ahead ahead_;
  std::unique_ptr<PageCache> pageCache_;
  uint64_t lastEnd_ = 0;  // where the last read at the file's position ended,
  uint64_t streak_ = 0;   // and how many bytes were read in a row up to there

  static constexpr uint32_t kExiting = 1u << 31;
  // How many operations, and one for being open; and whether no more may begin.
  std::atomic<uint32_t> rwInProgress_ = 1;
  Driver* closer_ = nullptr;  // which the last of them wakes
};

}  // namespace kivo::fs
