/*
 * Carries a get or mutation from its send to its callback. Send opens and prepares the table, then
 * starts the handle at once or queues it; doWork later runs it, or hands Back the result of a wait
 * that held no thread. Finish ends a try: the first ESTALE queues the handle again with `isRetry_`
 * set, which makes RunHere reopen the table, and other results are delivered. Claim must come
 * before Send. Only `inFlight_` is atomic, so a stage must not touch the handle once it has passed
 * it on.
 */
#include "fs/client/fileclient/cc/tableapi/operation.h"

#include <algorithm>

#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/tableops/admin.h"

namespace kivo::fs {

int populate_family_ids(const KivoDBTableInode& table, KivoCRowConstraint* rc) {
  if (rc->columnFamilies.empty()) return 0;
  // Held for the whole loop, so that all families are looked up in one and the same schema.
  const SchemaRef schema = table.inode->schema();
  for (KivoCColumnFamily& family : rc->columnFamilies) {
    if (const SchemaFamily* known = schema->FindFamily(family.family)) {
      family.id = known->id();
    } else if (int err = table.GetFamilyId(family.family, &family.id)) {
      KTRACE(LibHdfsApi, Err, "Could not get column family id for %s, err = %s(%d)",
             NameText(family.family).c_str(), STRERROR(err), err);
      KTRACE(LibHdfsApi, Err, "Could not retrieve column family ids. err=%s(%d)", STRERROR(err),
             err);
      return err;
    }
  }
  return 0;
}

void EndedOperations::Add(KivoDBClientHandle* client, const KivoDBClientHandle::Ticket& ticket) {
  // Tell needs the old `client_`, so it comes before the assignment. With 32 tickets held, the
  // 33rd Add reports those and stores its own at index 0.
  if (client != client_ || count_ == tickets_.size()) Tell();
  client_ = client;
  tickets_[count_++] = ticket;
}

void EndedOperations::Tell() {
  // The count is zeroed as it is read, so the destructor's Tell does not report the same tickets
  // twice.
  if (count_ > 0) client_->operationsFlushed({tickets_.data(), std::exchange(count_, 0)});
}

int KivoDBOpHandle::Claim() {
  // A true from the exchange means that another send owns the handle; the flag then stays set for
  // that one.
  if (!inFlight_.exchange(true, std::memory_order_acquire)) return 0;
  KTRACE(LibHdfsApi, Warn,
         "An asynchronous operation is already in progress. The results of this operation will be "
         "non-deterministic");
  return EINVAL;
}

void KivoDBOpHandle::Release() {
  // The table must go first: once the flag is false, another thread may claim the handle and write
  // `pelqInode`.
  pelqInode.reset();
  inFlight_.store(false, std::memory_order_release);
}

int KivoDBOpHandle::PrepareSelection(KivoCRowConstraint* rc, std::optional<char> mutationType) {
  if (int err = populate_family_ids(*pelqInode, rc)) return err;
  rc->Sort(mutationType);
  rc->debugPrint();
  return 0;
}

int KivoDBOpHandle::prepareForEnqueue(StringRef path, ClientAsyncHandle* job) {
  KivoDBConnectionHandle& connection = *pelqClient->pelqConn;
  if (int err = connection.CheckUser()) return err;
  if (int err = connection.getKivoTableInode(path, &pelqInode, job)) {
    // Not logged, as it is no failure: the open is still under way and `job` is run again after
    // it.
    if (err == KivoDBTableCache::kBeingOpened) return err;
    KTRACE(LibHdfsApi, Err, "Could not open table %s", NameText(path).c_str());
    return err;
  }
  return Prepare();
}

static std::atomic<int64_t> g_numAway = 0;  // of all tables

// Each holds some 6 KB. A table may have as many as the pool's queue, but no more than there is
// room left for: so all together are at most some four times as many, and there is always room for
// a table whose servers answer.
static bool HasTooManyAway(const KivoDBTableInode& table) {
  const int64_t limit = getMaxThreadPoolQueueSize();
  const int64_t numAway = table.numAway;
  // With a limit of 1000 and 3500 away in all, a table is refused from 500 of its own; a table
  // with none away never is.
  return numAway > 0 && limit > 0 && numAway >= std::min(limit, 4 * limit - g_numAway);
}

int KivoDBOpHandle::Send(KivoDBClientHandle* client, StringRef tableName, void* context) {
  pelqClient = client;
  userContext = context;
  isRetry_ = false;
  const int refused = Guarded([&] {
    std::string mapped;
    StringRef path;
    if (int err = MapTableName(tableName, &mapped, &path)) return err;
    if (int err = prepareForEnqueue(path)) {
      KTRACE(LibHdfsApi, Err, "%s table %s. err = %s(%d)",
             isMutation() ? "Could not open" : "Could not prepare get request for",
             NameText(tableName).c_str(), STRERROR(err), err);
      return err;
    }
    // From here on the operation may already have ended elsewhere, so on success only the local
    // result is read.
    if (StartAtOnce(&ticket_)) return 0;
    if (HasTooManyAway(*pelqInode) && MayGoAway()) return ENOBUFS;
    const TableRef* mutated = isMutation() ? &pelqInode : nullptr;
    return client->enqueueOperation(this, mutated, &ticket_) ? 0 : ENOBUFS;
  });
  // Only a refused handle is still ours to release; a queued one may be running or delivered by
  // now.
  if (refused != 0) Release();
  return refused;
}

int KivoDBOpHandle::Reopen() {
  // This copy keeps the name alive that is passed as the path below, while `pelqInode` is
  // replaced.
  const TableRef stale = pelqInode;
  pelqClient->pelqConn->expireInode(stale);
  const int err = prepareForEnqueue(stale->name, this);
  if (err != 0 && err != KivoDBTableCache::kBeingOpened) {
    KTRACE(LibHdfsApi, Err, "Could not prepare mutation request for enqueue. err = %s(%d)",
           STRERROR(err), err);
    KTRACE(LibHdfsApi, Err, "Could not re-enqueue %s request. err = %s(%d)",
           isMutation() ? "mutation" : "get", STRERROR(err), err);
  }
  return err;
}

void KivoDBOpHandle::doWork() {
  if (!away_) return RunHere();
  // Cleared before Back, which may lead to another GoAway or give the handle to its caller.
  away_.reset();
  Back(awayErr_);
}

void KivoDBOpHandle::RunHere() {
  const int err = Guarded([&] {
    if (int failed = isRetry_ ? Reopen() : 0) return failed;
    // Comes after Reopen, since the user is taken from the table now in `pelqInode`.
    return ActFor(pelqInode->user, *pelqInode->kivClient);
  });
  if (err == 0) return Run();
  if (err == KivoDBTableCache::kBeingOpened) return;  // it may run elsewhere by now
  // Run, which would have called this, is not reached; without it a flush would go on waiting for
  // this mutation.
  LeftQueue();
  Finish(err);
}

void KivoDBOpHandle::RunAgain() {
  isRetry_ = false;
  KivoThreadPool::EnqueuePastLimit(this);
}

bool KivoDBOpHandle::GoAway(const std::function<Task<int>(Op&)>& ask) {
  if (Crew::MayWait()) return false;
  Inode& table = *pelqInode->inode;
  std::unique_ptr<Op> op(new (std::nothrow) Op(table.client()));
  if (!op) return false;
  // Nothing is counted or stored until `ask` has returned, so there is nothing to undo if it
  // throws.
  Task<int> task = ask(*op);
  ++g_numAway;
  ++pelqInode->numAway;
  isRetry_ = false;
  away_ = std::move(op);
  // Must be last: CameBack may come before Start returns, and needs the counts and `away_` in
  // place.
  away_->Start(QueueOf(table.primaryFid_), std::move(task), &CameBack, this, {.asIfWaiting = true});
  return true;
}

void KivoDBOpHandle::CameBack(void* handle, int err) {
  auto* self = static_cast<KivoDBOpHandle*>(handle);
  // The counts are lowered before the enqueue, after which a worker may finish the handle and
  // reset `pelqInode`.
  --g_numAway;
  --self->pelqInode->numAway;
  self->awayErr_ = err;
  KivoThreadPool::EnqueueAnswered(self);
}

void KivoDBOpHandle::LeftQueue() {
  // A retry was already taken off during its first try.
  if (isMutation() && !isRetry_) pelqClient->dequeueMutation(ticket_);
}

void KivoDBOpHandle::Finish(int err) {
  EndedOperations ended;
  Finish(err, &ended);
}

void KivoDBOpHandle::Finish(int err, EndedOperations* ended) {
  // The exchange is reached only on ESTALE, so other errors do not use up the one retry.
  if (PositiveCode(err) == ESTALE && !std::exchange(hasRetried_, true)) {
    KTRACE(LibHdfsApi, Debug, "First try for %s failed with error: %s(%d)",
           isMutation() ? "flush" : "get", STRERROR(err), err);
    isRetry_ = true;
    return KivoThreadPool::EnqueuePastLimit(this);
  }
  // The next send finds the table that has its name now.
  if (PositiveCode(err) == ESTALE) pelqClient->pelqConn->expireInode(pelqInode);
  // Copied because Deliver gives the handle back, and its caller may reuse or delete it. The
  // ticket is added only after the callback has returned.
  KivoDBClientHandle* const client = pelqClient;
  const KivoDBClientHandle::Ticket ticket = ticket_;
  Deliver(err);
  ended->Add(client, ticket);
}

}  // namespace kivo::fs
