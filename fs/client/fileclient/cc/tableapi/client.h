// A client of the table interface: counts what was sent through it, and tells when that has ended.
#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/tableapi/connection.h"

namespace kivo::fs {

class ApiCommonPut;

// Held by the host's handle, until the callback of its destroy has returned, and by the client's
// scanners. Any thread may use it.
class KivoDBClientHandle final : public KivoDBHandle,
                                 public std::enable_shared_from_this<KivoDBClientHandle> {
 public:
  // What the client knows an operation by. Empty but for a mutation.
  struct Ticket {
    uint64_t sequenceNumber = UINT64_MAX;
    const KivoDBTableInode* table = nullptr;
  };

  static KivoDBClientHandle* Create(ConnectionRef connection);

  // Has the pool run an operation; false when too many wait there, or puts for that table's memory.
  // For a mutation, of that table, *ticket is set before it runs.
  [[nodiscard]] bool enqueueOperation(ClientAsyncHandle* op, const TableRef* mutated,
                                      Ticket* ticket);
  // Spares a put the way through the pool, if its buffer takes it at once and it would overtake no
  // mutation of this client. With true *ticket was set before, and it needs no dequeueMutation.
  [[nodiscard]] bool BufferAtOnce(ApiCommonPut* put, const TableRef& table, Ticket* ticket);
  // Counts an operation that its owner has run elsewhere, if the pool has room or that is no
  // matter.
  [[nodiscard]] bool enqueueAsyncOp(bool failIfQueueFull);
  // Once for each mutation, when it has left the pool's queue for its buffer.
  void dequeueMutation(const Ticket& ticket);
  // Once for each operation, after its callback. The client may be gone afterwards.
  void operationFlushed(const Ticket& ticket) { operationsFlushed({&ticket, 1}); }
  void operationsFlushed(std::span<const Ticket> tickets);

  // Calls back when all mutations before have ended; with `disconnect` when everything has, and
  // then ends the client. EINVAL for a second one of those.
  [[nodiscard]] int enqueueFlushCall(hb_client_flush_cb cb, void* context, bool disconnect);

  const ConnectionRef pelqConn;

 private:
  using Lock = std::unique_lock<std::mutex>;

  struct FlushCallRecord {
    hb_client_flush_cb cb;
    void* userContext;
    uint64_t flushSequenceNumber;
    // Of the mutations before it: those in the pool's queue, and all that have not ended.
    uint64_t numEnqueuedMutations;
    uint64_t numPendingMutations;
  };
  struct HeldTable {
    TableRef table;
    uint64_t mutations = 0;
  };

  explicit KivoDBClientHandle(ConnectionRef connection)
      : KivoDBHandle(PELQ_HANDLE_TYPE::CLIENT), pelqConn(std::move(connection)) {}

  // These are called with the lock held.
  Ticket Count(const TableRef* mutated);
  TableRef Uncount(const Ticket& ticket);
  std::vector<TableRef> HeldTables() const;
  void RunReleased(Lock lock);

  std::mutex clientHandleMtx_;  // guards what follows
  std::shared_ptr<KivoDBClientHandle> self_;
  uint64_t lastSequenceNumber_ = 0;
  uint64_t numOutStandingAsyncRequests_ = 0;
  uint64_t totalEnqueuedMutations_ = 0;
  uint64_t totalPendingMutations_ = 0;
  std::unordered_map<const KivoDBTableInode*, HeldTable> tables_;  // of the pending mutations
  std::deque<FlushCallRecord> flushCalls_;                         // the oldest first
  std::optional<FlushCallRecord> destroyCall_;
  bool callingBack_ = false;  // a thread runs their callbacks, and will see those that are added
};

}  // namespace kivo::fs
