#include "fs/client/fileclient/cc/tableapi/client.h"

#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "include/kivo/hb.h"

namespace kivo::fs {
namespace {

// Nobody waits here: the mutations' own ends release the flush.
void flushInodes(const std::vector<TableRef>& tables) {
  for (const TableRef& table : tables) table->inode->FlushPutBuffersNoWait();
}

}  // namespace

KivoDBClientHandle* KivoDBClientHandle::Create(ConnectionRef connection) {
  const std::shared_ptr<KivoDBClientHandle> client(new KivoDBClientHandle(std::move(connection)));
  client->self_ = client;
  return client.get();
}

bool KivoDBClientHandle::enqueueOperation(ClientAsyncHandle* op, const TableRef* mutated,
                                          Ticket* ticket) {
  // Puts that their table holds back have left the pool, but the limit is for them, too.
  const size_t limit = getMaxThreadPoolQueueSize();
  if (mutated && limit > 0 && apiCommonNumHeldBack(*(*mutated)->inode, (*mutated)->uid) >= limit) {
    return false;
  }
  // Counted first, and taken back if need be, so that no worker is woken with the lock held.
  {
    const Lock lock(clientHandleMtx_);
    *ticket = Count(mutated);
    if (mutated) ++totalEnqueuedMutations_;
  }
  if (Guarded([&] { return KivoThreadPool::EnqueueHandle(op, true) ? 0 : ENOBUFS; }) == 0) {
    return true;
  }
  if (mutated) dequeueMutation(*ticket);
  operationFlushed(*ticket);
  return false;
}

// Under the lock, so that a flush finds it either not counted or in its buffer. After a destroy no
// flush is to come, and it is left to dequeueMutation.
bool KivoDBClientHandle::BufferAtOnce(ApiCommonPut* put, const TableRef& table, Ticket* ticket) {
  const Lock lock(clientHandleMtx_);
  if (totalEnqueuedMutations_ > 0 || destroyCall_) return false;
  *ticket = Count(&table);
  if (apiCommonPutAtOnce(put, *table->inode, table->writer, table->uid)) return true;
  Uncount(*ticket);
  return false;
}

bool KivoDBClientHandle::enqueueAsyncOp(bool failIfQueueFull) {
  if (failIfQueueFull && !KivoThreadPool::GetInstance()->enqueueOrWait(true)) return false;
  const Lock lock(clientHandleMtx_);
  ++numOutStandingAsyncRequests_;
  return true;
}

std::vector<TableRef> KivoDBClientHandle::HeldTables() const {
  std::vector<TableRef> tables;
  for (const auto& [key, held] : tables_) tables.push_back(held.table);
  return tables;
}

void KivoDBClientHandle::dequeueMutation(const Ticket& ticket) {
  Lock lock(clientHandleMtx_);
  bool wasAwaited = --totalEnqueuedMutations_ == 0 && destroyCall_;
  for (FlushCallRecord& call : flushCalls_) {
    if (call.flushSequenceNumber < ticket.sequenceNumber) continue;
    wasAwaited |= --call.numEnqueuedMutations == 0;
  }
  if (!wasAwaited) return;
  const std::vector<TableRef> tables = HeldTables();
  lock.unlock();
  flushInodes(tables);
}

KivoDBClientHandle::Ticket KivoDBClientHandle::Count(const TableRef* mutated) {
  Ticket ticket;
  if (mutated) {
    HeldTable& held = tables_[mutated->get()];
    if (held.mutations++ == 0) held.table = *mutated;
    ticket = {++lastSequenceNumber_, mutated->get()};
    ++totalPendingMutations_;
  }
  ++numOutStandingAsyncRequests_;
  return ticket;
}

// Returns its table if no other mutation holds that.
TableRef KivoDBClientHandle::Uncount(const Ticket& ticket) {
  --numOutStandingAsyncRequests_;
  if (!ticket.table) return nullptr;
  --totalPendingMutations_;
  for (FlushCallRecord& call : flushCalls_) {
    if (call.flushSequenceNumber > ticket.sequenceNumber) --call.numPendingMutations;
  }
  const auto held = tables_.find(ticket.table);
  if (--held->second.mutations > 0) return nullptr;
  return std::move(tables_.extract(held).mapped().table);
}

void KivoDBClientHandle::operationsFlushed(std::span<const Ticket> tickets) {
  std::vector<TableRef> released;  // they go after the lock
  Lock lock(clientHandleMtx_);
  for (const Ticket& ticket : tickets) {
    if (TableRef table = Uncount(ticket)) released.push_back(std::move(table));
  }
  RunReleased(std::move(lock));
}

int KivoDBClientHandle::enqueueFlushCall(hb_client_flush_cb cb, void* context, bool disconnect) {
  Lock lock(clientHandleMtx_);
  if (disconnect && destroyCall_) return EINVAL;
  // With some still queued, the last of them has the buffers sent.
  const auto tables = totalEnqueuedMutations_ == 0 ? HeldTables() : std::vector<TableRef>();
  const FlushCallRecord call{cb, context, ++lastSequenceNumber_, totalEnqueuedMutations_,
                             totalPendingMutations_};
  if (disconnect) {
    destroyCall_ = call;
  } else {
    flushCalls_.push_back(call);
  }
  RunReleased(std::move(lock));
  flushInodes(tables);
  return 0;
}

// A flush counts all mutations that those before it count, so none is released out of turn.
void KivoDBClientHandle::RunReleased(Lock lock) {
  if (callingBack_) return;
  while (!flushCalls_.empty() && flushCalls_.front().numPendingMutations == 0) {
    const FlushCallRecord call = flushCalls_.front();
    flushCalls_.pop_front();
    callingBack_ = true;
    lock.unlock();
    call.cb(0, this, call.userContext);
    lock.lock();
    callingBack_ = false;
  }
  if (!destroyCall_ || numOutStandingAsyncRequests_ > 0 || !self_) return;
  const auto self = std::move(self_);
  const FlushCallRecord call = *destroyCall_;
  lock.unlock();
  pelqConn->removeClientHandle();
  FlushTraceOutput();
  call.cb(0, this, call.userContext);
}

namespace {

int32_t FlushCall(pelq_client_t client, hb_client_flush_cb cb, void* extra, bool disconnect) {
  return Started(
      cb, {{!client, "client handle is NULL"}},
      [&] {
        return static_cast<KivoDBClientHandle*>(client)->enqueueFlushCall(cb, extra, disconnect);
      },
      [&](int err) { cb(err, client, extra); });
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT int32_t pelq_client_create(pelq_connection_t connection, pelq_client_t* client_ptr) {
  return Checked(
      {{!connection, "connection handle is NULL"}, {!client_ptr, "client handle pointer is NULL"}},
      [&] { *client_ptr = static_cast<KivoDBConnectionHandle*>(connection)->getClientHandle(); });
}

KIVO_EXPORT int32_t pelq_client_flush(pelq_client_t client, hb_client_flush_cb cb, void* extra) {
  return FlushCall(client, cb, extra, /*disconnect=*/false);
}

KIVO_EXPORT int32_t pelq_client_destroy(pelq_client_t client, hb_client_disconnection_cb cb,
                                        void* extra) {
  return FlushCall(client, cb, extra, /*disconnect=*/true);
}

KIVO_ALIAS(hb_client_create, pelq_client_create);
KIVO_ALIAS(hb_client_flush, pelq_client_flush);
KIVO_ALIAS(hb_client_destroy, pelq_client_destroy);

}  // extern "C"
