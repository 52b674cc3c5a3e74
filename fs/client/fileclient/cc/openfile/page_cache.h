// What one open file has read lately, and what it is reading ahead.
//
// Bytes lie in runs of whole pages, as they were fetched. A run counts for three seconds, unless
// this client writes to the file meanwhile. Any thread may read.
#pragma once

#include <sys/uio.h>

#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>
#include <span>

#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/data/options.h"

namespace kivo::fs {

class Inode;
class KivClient;

// Reads a range of a file as this client has written it, what is still on its way included. Returns
// how many bytes there were, or a negative error. What was read counts for `version`.
int ReadLatest(KivClient& client, Inode& inode, uint64_t position, std::span<const iovec> into,
               uint64_t* version, const ReadOptions& options = {});

class PageCache {
 public:
  // Keeps up to `capacity` bytes, but for those in use. Fetches in the name of `reader`, or else of
  // the thread that does it.
  PageCache(KivClient& client, Inode& inode, size_t capacity,
            std::optional<currentUserInfo> reader);
  // Waits for what is being read ahead.
  ~PageCache();
  PageCache(const PageCache&) = delete;
  PageCache& operator=(const PageCache&) = delete;

  // Copies bytes, at least one unless the file ends there. What is missing is fetched, `fetch`
  // bytes of it at least. Returns how many, or a negative error.
  int Read(uint64_t position, uint8_t* into, size_t length, size_t fetch);

  // Starts to fetch bytes that are not there yet, if there is room.
  void ReadAhead(uint64_t position, size_t length);

 private:
  struct Run {
    uint64_t start;
    size_t size;   // of the pages
    size_t valid;  // bytes there; less at the end of the file
    int err;
    bool filling;
    int users;
    uint64_t version;    // of the file, when the bytes were asked for
    uint64_t fetchedAt;  // in milliseconds
    PageSet pages;

    bool Covers(uint64_t position) const { return position >= start && position - start < size; }
  };
  using Runs = std::list<Run>;

  Runs::iterator Find(uint64_t position);
  bool IsFresh(const Run& run) const;
  Runs::iterator Add(uint64_t position, size_t length);
  Runs::iterator Drop(Runs::iterator run);
  void Fill(Run* run, bool ahead);

  KivClient& client_;
  Inode& inode_;
  const size_t capacity_;
  const std::optional<currentUserInfo> reader_;

  std::mutex mutex_;  // guards what follows, but for the bytes of runs in use
  std::condition_variable changed_;
  Runs runs_;  // the longest unused first
  size_t held_ = 0;
  int numActiveRA_ = 0;
};

}  // namespace kivo::fs
