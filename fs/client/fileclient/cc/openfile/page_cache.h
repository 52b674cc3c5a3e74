// What one open file has read lately, and what it is reading ahead.
//
// Bytes lie in runs of whole pages, as they were fetched. A run counts for three seconds, unless
// this client writes to the file meanwhile. Any thread may read, and nobody waits for room: a run
// that has none is its reader's alone, and holds only what is asked for. All caches together keep
// to maxCachedPages.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/data/options.h"

namespace kivo::fs {

class Inode;

// Reads a range of a file as this client has written it, what is still on its way included. Gives
// how many bytes there were, or a negative error. What was read counts for `version`.
Task<int> ReadLatest(Op& op, Inode& inode, uint64_t position, std::span<const iovec> into,
                     uint64_t* version, ReadOptions options = {});

// Bytes of a file, which stay as long as somebody holds them. They never change once filled.
struct PageRun {
  // Room for so many bytes from `start` on, which begin at the beginning of the first page.
  PageRun(uint64_t start, size_t size);
  // Gives how many bytes there were, or a negative error.
  Task<int> Fill(Op& op, Inode& inode);
  bool Covers(uint64_t position) const { return position >= start && position - start < size; }

  const uint64_t start;
  const size_t size;
  PageSet pages;
  size_t valid = 0;        // bytes there; less at the end of the file
  uint64_t version = 0;    // of the file, when the bytes were asked for
  uint64_t fetchedAt = 0;  // in milliseconds

  // Guarded by the mutex of its cache.
  bool filling = true;
  Condition filled;
};

// One page that is lent to a host.
struct Page {
  std::shared_ptr<const PageRun> run;  // holds its memory
  uint8_t* base_;
  uint32_t validLen_;  // 0 behind the end of the file
  int error_;          // negative when it could not be read
};

class PageCache {
 public:
  using RunPtr = std::shared_ptr<PageRun>;

  // Keeps up to `capacity` bytes. Threads fetch in the name of `reader`, or else in their own.
  PageCache(KivClient& client, Inode& inode, size_t capacity, SavedIdentity reader);
  // Stops, and waits for what is being read ahead.
  ~PageCache();
  PageCache(const PageCache&) = delete;
  PageCache& operator=(const PageCache&) = delete;

  // Finds the run that covers the position. If there is none it is fetched, with `length` bytes
  // from there on, or with room for them `fetch`, as far as the file has them. Gives 0, or a
  // negative error.
  Task<int> Pin(Op& op, uint64_t position, size_t length, size_t fetch, RunPtr* run);
  // The same for a thread that waits, and copies bytes: at least one unless the file ends there.
  // Returns how many, or a negative error.
  int Read(uint64_t position, uint8_t* into, size_t length, size_t fetch);

  // Starts to fetch bytes that are not there yet, if there is room. With an `asker`, on the file's
  // queue and in that name.
  void ReadAhead(uint64_t position, size_t length, const Asker* asker = nullptr);
  // Nothing that is being read ahead is needed any more, here or by others that look at stop(): a
  // silent server does not hold up the end of the cache.
  void Stop(bool othersReadAhead = false);
  // StartOptions::stop for those others.
  const std::atomic<bool>* stop() const { return &stopped_; }
  Task<int> WaitForReadAhead(Driver& op);

  // How many pages all caches of the process hold.
  static uint64_t CachedPages();

 private:
  using Index = std::map<uint64_t, std::list<RunPtr>::iterator>;

  RunPtr Find(uint64_t position);
  Index::iterator Drop(Index::iterator entry);
  bool MakeRoom(size_t size);
  bool IsFresh(const PageRun& run) const;
  RunPtr NewRun(uint64_t position, size_t length, size_t fetch);
  Task<int> Fetch(Op& op, uint64_t position, size_t length, size_t fetch, RunPtr* run);
  Task<int> Fill(Op& op, RunPtr run, bool ahead);

  KivClient& client_;
  Inode& inode_;
  const size_t capacity_;
  const SavedIdentity reader_;
  std::atomic<bool> stopped_ = false;

  std::mutex mutex_;        // guards what follows
  std::list<RunPtr> runs_;  // the first goes first when room is needed
  Index index_;             // the same by their starts; they never overlap
  size_t held_ = 0;
  int numActiveRA_ = 0;
  Condition readAheadDone_;
};

}  // namespace kivo::fs
