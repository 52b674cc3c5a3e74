// Reads the rows of a range of keys in their order, tablet after tablet, wherever these move.
//
//   Scanner scanner;
//   if (int err = scanner.Init(table, "a", "b", constraint, {.shouldFlush = true})) return err;
//   ScannedRow rows[100];
//   int count;
//   while ((err = scanner.Next(100, rows, &count)) == 0 && count > 0) ...
//
// The rows of one reply are handed out while the next is fetched. One thread or one chain of
// callbacks reads; any other may set the next row, fetch, feed replies and ask questions. Every
// request goes out in the name of Init's user. The table's client outlives the scanner.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/scanner/row_buffer.h"
#include "fs/client/fileclient/cc/scanner/scan_cursor.h"

namespace kivo::fs {

class Scanner {
 public:
  using BufferInfo = fs::BufferInfo;

  Scanner();
  ~Scanner();  // closes it
  Scanner(const Scanner&) = delete;
  Scanner& operator=(const Scanner&) = delete;

  // ==== Opening

  // The server's state of the filter is carried from request to request.
  void set_filter(const FilterMsg& filter);

  // From `startKey` up to, but without, `stopKey`; an empty one is the table's end, and one equal
  // to the start asks for just that row. Sends nothing. Fails only if the caller can't be named.
  [[nodiscard]] int Init(Inode& table, StringRef startKey, StringRef stopKey,
                         const RowConstraint& constraint, const ScanOptions& options = {});
  // The same for the reader of a stream's partition, which keeps more replies ahead.
  [[nodiscard]] int InitMultipleFetcher(Inode& table, StringRef startKey, StringRef stopKey,
                                        const RowConstraint& constraint, ScanOptions options,
                                        int maxNFetcherBuffer, size_t maxFetcherSize);
  void SetConsumerId(uint64_t consumerId);

  // ==== Reading

  // Copies up to `numRows` rows, all of one reply. None, and 0, at the end of the range. They stay
  // valid until a later call takes the next reply; with `toBeDeleted`, as long as that list keeps
  // what it is given then. An error ends the scan and comes again with every call:
  //   -EINVAL, -EACCES, -EFBIG, -EOPNOTSUPP  the server's answer, negated
  //   ESTALE                                 the table is gone
  //   or another of TableClient
  [[nodiscard]] int Next(int numRows, ScannedRow* srows, int* retRows,
                         RetiredBuffers* toBeDeleted = nullptr);
  // The same, but lends the rows.
  [[nodiscard]] int Next(int numRows, std::span<const ScannedRow>* rows);
  // The same without waiting, one call at a time. The callback may come before this returns, else
  // on a queue: the caller's own, if any. It may call this again, or close the scanner.
  void Next(int numRows, ScannedRow* srows, int* retRows, RetiredBuffers* toBeDeleted,
            CallbackFunc cb, void* cbarg);

  // Lets the scan jump ahead to a key. The second form of Next also skips the rows before it that
  // are fetched already. It never goes back. An empty key takes the wish back, as does the second.
  void SetNextRowLocked(StringRef key);
  void ClearNextRowLocked() { SetNextRowLocked({}); }

  // ==== Closing, when no call of Next is under way. Ends a fetch, and frees all rows.

  int Close();  // 0. Not for the queues of the client.
  // The callback may come before this returns, and may destroy the scanner.
  void CloseAsync(CallbackFunc cb, void* cbarg);

  // ==== For the reader of a stream, which decides itself when to fetch

  // What a reply added.
  struct Added {
    bool needsRefill = false;  // there is room for another
    int32_t memory = 0;        // that it is charged with
  };
  // Fetches one reply that has rows, if there is room and the range goes on. Its error is kept for
  // fetchererr(). Hooks with a cdcDecoder make it a fetch of change data.
  Added FetchData(const ScanHooks& hooks = {});
  // The request for the next reply, with the tablet of the last fetch, if the reader sends it.
  void CopyScanRequest(ScanRequest* request) const;
  // Takes over the reply to such a request, with its bytes. Its status is the caller's to
  // judge before. Nothing changes after EPROTO, when they are not as many as it describes, or
  // ERANGE, when it does not lead on.
  [[nodiscard]] int UpdateScanAheadBuffer(const ScanResponse& reply, ScanBuffer data,
                                          const ScanHooks& hooks, Added* added = nullptr);

  // The next row that is fetched already, or null; it stays the next until Advance. Never waits for
  // a server. Returns fetchererr() when it had to look beyond the current reply. *memoryFreed is
  // what the replies were charged with that it has left behind.
  [[nodiscard]] int GetRowFromBuffer(ScannedRow** row, int32_t* memoryFreed = nullptr,
                                     RetiredBuffers* toBeDeleted = nullptr);
  void Advance() { ++rowIterator_; }
  bool HasMoreRows() const { return binfo_ && rowIterator_ < binfo_->rows.size(); }
  uint32_t NumRowsInCurrentBuffer() const { return binfo_ ? binfo_->rows.size() : 0; }
  size_t CurrentBufferSize() const { return binfo_ ? binfo_->size() : 0; }
  size_t CurrentBufferMemUsage() const { return binfo_ ? binfo_->totalMemUsage : 0; }

  // The error that stopped the fetches. It stays until it is set anew; 0 lets the scan go on where
  // it stood.
  int fetchererr() const;
  void setFetchererr(int err);

  bool NeedsRefill() const;
  bool HasFetchedBuffers() const;
  int32_t MemoryUsage() const;  // of all replies that it holds
  int nemptyscans() const;      // replies in a row that had no rows
  int expectedSize() const;     // bytes of the last reply
  // All ways to the server that answered the last FetchData of a stream's consumer.
  std::span<RpcBinding* const> lastBindings() const;
  uint64_t clientId() const;
  uint64_t consumerId() const;

  Inode* inode() const { return inode_.get(); }
  KivClient* getClient() const { return inode_ ? &inode_->client() : nullptr; }
  bool shouldFlush() const { return shouldFlush_; }
  void SetShouldFlush(bool shouldFlush) { shouldFlush_ = shouldFlush; }

 private:
  using Lock = std::unique_lock<std::mutex>;
  struct Wanted {
    int numRows;
    ScannedRow* srows;  // null: they are only counted
    int* retRows;
    RetiredBuffers* toBeDeleted;
    bool isAsync;
  };

  Op& Ready(std::unique_ptr<Op>& op);

  // ---- Reading (scanner.cc)

  bool ProcessRows(const Wanted& wanted);
  Task<int> ReadRows(Op& op, Wanted wanted);
  void UpdateBufferInfo(RetiredBuffers* toBeDeleted);
  void PopulateCurrentBuffer();
  Task<int> Shut(Driver& op);

  // ---- Fetching (scan_fetch.cc)

  bool HasRoom() const;
  bool MayFetch() const;
  void TakeTurn(Lock& lock);
  void EndTurn(int err);
  std::unique_ptr<BufferInfo> NewBuffer();
  Task<int> FindTablet(Op& op, TabletRef* tablet);
  Task<int> Fetch(Op& op, const ScanHooks* hooks, int32_t* memory);
  void FetchInBackground(bool asIfWaiting);
  int32_t AddToFetcherBufferList(std::unique_ptr<BufferInfo> buffer, const ScanHooks* hooks);

  // Constant while it is open.
  InodeRef inode_;
  Asker asker_;
  uint32_t home_ = 0;  // the queue of its background fetches
  bool shouldDecompress_ = false;
  bool streamsConsumer_ = false;
  size_t maxNFetcherBuffer_ = 1;
  size_t maxFetcherBufferSize_ = 65536;

  std::atomic<bool> shouldFlush_ = false;

  // Only the thread or callback that reads uses these. It replaces the buffer with the mutex held.
  std::unique_ptr<BufferInfo> binfo_;
  size_t rowIterator_ = 0;
  std::unique_ptr<Op> readOp_;

  mutable std::mutex fetchMutex_;  // guards what follows; never held across a request
  ScanCursor cursor_;
  std::deque<std::unique_ptr<BufferInfo>> fetched_;
  size_t fetcherBufferSize_ = 0;
  std::unique_ptr<BufferInfo> spare_;  // a retired one, for the next fetch
  int fetchererr_ = 0;
  std::atomic<bool> closing_ = false;  // ends a fetch in the background
  std::string nextRow_;
  std::atomic<bool> hasNextRow_ = false;  // also read without it
  std::span<RpcBinding* const> lastBindings_;
  bool fetchScheduled_ = false;  // a fetch has the turn, the reader's or one in the background
  Condition fetchEnded_;
  bool readerWaits_ = false;  // for that

  // Only the fetch that has the turn uses these, without the mutex during its request.
  ScanRequest scanReq_;
  ScanResponse scanResp_;
  std::unique_ptr<Op> fetchOp_;
};

}  // namespace kivo::fs
