// The put buffers of one table: those that are being filled, and those on their way.
//
// A buffer is open, then sealed, then done. A sealed one enters the write queue when no other
// stands in its way: one that was sealed before it and shares a row key, or any older one of its
// feed. So a put that has to be repeated never overwrites a later one, and no thread waits for a
// turn.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <span>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/putbuffer/key_order.h"
#include "fs/client/fileclient/cc/putbuffer/put_buffer.h"

namespace kivo::fs {

class TableWriter {
 public:
  explicit TableWriter(Inode& table) : table_(table) {}
  ~TableWriter();

  static TableWriter& Of(Inode& table);
  // Null for a table that has no buffers. Costs no lock.
  static TableWriter* IfBusy(const TableInode& table);

  // The puts are sound, and all for that key.
  [[nodiscard]] int Add(StringRef key, std::span<const SizedPut> puts, size_t size,
                        const PutOptions& options);
  // The same for one put of cells, if that takes no request and no wait. Else false.
  bool AddAtOnce(const Asker& writer, uint32_t uid, ApiCommonPut* put, size_t size) noexcept;

  // Before Add on a thread that must not wait for memory. True while too much is on its way: then
  // `whenRoom` runs once, on a thread that must not wait, when it is worth asking again.
  [[nodiscard]] bool HoldBack(uint32_t uid, size_t size, const AsyncTask& whenRoom);
  // How many wait so, as far as they count for that user.
  size_t NumHeldBack(uint32_t uid);

  // Each of these seals buffers, and returns them with the others of their kind that are not done.
  PutBufferList SealAll();
  PutBufferList SealStream(uint64_t streamId);
  // Seals those that have one of the rows, as a rule with others of the same tablets. Returns the
  // last one that has each, if it is not done: it is done after all others that have the row.
  PutBufferList SealKeys(std::span<const StringRef> sortedKeys);
  void Seal(const PutBufferList& buffers);
  void SealOlderThan(uint32_t seconds);  // called every second

  // Returns 0 when all are done, and their first error in *firstError; or EDEADLK.
  Task<int> WaitFor(Op& op, const PutBufferList& buffers, int* firstError);
  // The same, but for other users' buffers no longer than 2.5 seconds: they may be on their way for
  // as long as nobody answers about their user.
  Task<int> WaitToScan(Op& op, const PutBufferList& buffers);

  // For the flush, whose last act this is: the table may be gone afterwards.
  void MarkPutBufferClean(DbClntPutBuffer& buffer, int err);

 private:
  using Lock = std::unique_lock<std::mutex>;
  using Ranges = std::map<StringRef, PutBufferRef>;  // by start key; they don't overlap
  struct HeldBack {
    uint32_t uid;
    size_t size;
    AsyncTask whenRoom;
  };
  // What is kept apart of a user who has stuck buffers.
  struct Stuck {
    uint64_t bytes = 0;  // of those
    std::deque<HeldBack> heldBack;
  };

  [[nodiscard]] int GetPutBuffer(Lock& lock, uint32_t uid, StringRef key, size_t size,
                                 const PutOptions& options, const PutBufferRef** buffer);
  [[nodiscard]] int CreatePutBuffer(StringRef key, PutBufferRef* made);
  void Aim(DbClntPutBuffer& buffer, StringRef key);
  void LogSlow(const char* step, long millis, const TabletEntry& tablet) const;
  template <class Choose>
  PutBufferList SealChosen(Choose choose);

  // With the mutex held.
  const PutBufferRef* SearchPutBuffer(uint32_t uid, StringRef key, size_t size);
  const PutBufferRef* File(PutBufferRef buffer);
  void Fill(DbClntPutBuffer& buffer, std::span<const SizedPut> puts, size_t size, bool callerWaits);
  void CheckMemoryLimits();
  bool HasRoom(uint32_t uid) const;
  std::vector<AsyncTask> TakeThoseWithRoom();
  void FindStuck();
  void SetAside(DbClntPutBuffer& buffer);
  void SealLocked(PutBufferRef buffer);
  void OrderByKeys(const PutBufferRef& buffer);
  void OrderInFeed(const PutBufferRef& buffer);

  Inode& table_;

  std::mutex mutex_;  // guards what follows, and the buffers
  Condition bufferDone_;
  std::map<uint32_t, Ranges> open_;                        // by user
  std::map<uint64_t, PutBufferRef> sealed_;                // by ticket
  std::map<std::string, std::deque<PutBufferRef>> feeds_;  // those not done, the oldest first
  std::deque<HeldBack> heldBack_;  // in their turn; only while a sealed buffer is not done
  KeyOrder keyOrder_;
  uint64_t lastTicket_ = 0;
  uint64_t unflushedPutBytes_ = 0;   // of the open ones
  uint64_t flushedPutBytes_ = 0;     // of the sealed ones that are not stuck
  uint64_t stuckPutBytes_ = 0;       // of the others
  std::map<uint32_t, Stuck> stuck_;  // by user
  std::atomic<int> numBuffers_ = 0;  // of all; also read without it
};

}  // namespace kivo::fs
