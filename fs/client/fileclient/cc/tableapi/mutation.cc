/*
 * Carries puts, deletes, appends and increments of one row from the C calls at the end to the
 * server, and their outcome back to a callback. Create makes a handle of one kind, and the set and
 * add calls fill it through Change, which refuses a handle in flight or of the wrong kind. After a
 * send, increments and appends go to the server by themselves. Puts and deletes are handed to the
 * table's write buffers, and a flush reports their outcome later through callBack and doWork. The
 * count in holders_ settles which thread finishes such a row, and Deliver then makes the callback.
 */
#include "fs/client/fileclient/cc/tableapi/mutation.h"

#include "fs/client/fileclient/cc/tableapi/result.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tableops/row_ops.h"
#include "fs/common/memory/recycler.h"
#include "include/kivo/gni.h"
#include "include/kivo/hb.h"

namespace kivo::fs {

using Kind = PELQ_MUTATION_TYPE;

KivoDBMutationHandle::KivoDBMutationHandle(StringRef row, Kind type)
    : KivoDBOpHandle(PELQ_OPERATION_TYPE::MUTATION), mutType(type) {
  // An increment has a row type of its own, so put() gives nothing for it; the other kinds share
  // Put.
  if (type == Kind::INCREMENT) {
    row_.emplace<KivoCIncrement>(row);
    return;
  }
  // Deletes are tested first. What is neither a delete nor buffered gets TYPE_PUT_ROW, and Change
  // later sends it as an append.
  const char code = isDelete()     ? TYPE_DELETE_ROW_ASYNC
                    : isBuffered() ? TYPE_PUT_ROW_ASYNC
                                   : TYPE_PUT_ROW;
  Put& made = row_.emplace<Put>(this, code, row);
  if (type == Kind::BRASK_PUT || type == Kind::BRASK_DELETEX) made.MakeBraskRequest();
}

int KivoDBMutationHandle::Send(KivoDBClientHandle* client, hb_mutation_cb cb, void* context) {
  // The claim comes before the checks, so no set call can alter the row while CanBeEncoded looks
  // at it. A refusal must therefore release the handle again, or it would stay in flight for good.
  // The error then reaches the caller's callback through pelq_mutation_send and not through
  // Deliver.
  if (int err = Claim()) return err;
  const StringRef table = kivoMut().tableName;
  if (int err = Refuse({{table.empty(), "table name not set for the mutation handle"},
                        {isBuffered() && !put()->CanBeEncoded(),
                         "a qualifier is too long, or a family is deleted beside its cells"}})) {
    Release();
    return err;
  }
  mutCb_ = cb;
  return KivoDBOpHandle::Send(client, table, context);
}

int KivoDBMutationHandle::Prepare() { return PrepareSelection(&kivoMut().rc, kivoMut().type); }

// Tries to buffer the row without a run on the pool. The flush is then the only holder, hence the
// count of 1, set before the row is handed over because the flush may end at any time after that.
// If this returns false, the usual path goes through Buffer, which sets the count anew.
bool KivoDBMutationHandle::StartAtOnce(KivoDBClientHandle::Ticket* ticket) {
  if (!isBuffered() || !bufferable) return false;
  holders_.store(1, std::memory_order_relaxed);
  return pelqClient->BufferAtOnce(put(), pelqInode, ticket);
}

// Increments and appends may go away for the whole of their request. A put or delete has reason to
// only while its row's tablet isn't cached, since the lookup is all it would go away for.
bool KivoDBMutationHandle::MayGoAway() {
  return !isBuffered() || !pelqInode->inode->CachedTabletEntry(kivoMut().key);
}

void KivoDBMutationHandle::Run() {
  kivoMut().result.reset();
  // Buffer calls LeftQueue itself, once the row has been handed over. The other kinds do it before
  // GoAway, because the handle may have ended when that returns true.
  if (isBuffered()) return Buffer();
  LeftQueue();
  if (GoAway([this](Op& op) { return Change(op); })) return;
  // If it can't go away, the same request is made on this thread, which waits for it.
  const int err = Guarded([&] {
    Op op(*pelqInode->kivClient);
    return op.Wait(Change(op));
  });
  Finish(err);
}

// Sends an increment or an append.
Task<int> KivoDBMutationHandle::Change(Op& op) {
  Inode& table = *pelqInode->inode;
  if (increment()) return ops::Increment(op, increment(), table, /*shouldFlush=*/false);
  // An append hands its row back to the callback, so the result is asked for both in the row and
  // in the call.
  put()->setNeedResult(true);
  return ops::Append(op, put(), table, /*shouldFlush=*/false, /*needResult=*/true);
}

// Of a put only the tablet was looked up.
void KivoDBMutationHandle::Back(int err) {
  // For an increment or an append, err is the outcome of the whole request. For a put or delete,
  // success means that the tablet is known, and the run starts over to buffer the row. On failure
  // Buffer won't be reached again, so LeftQueue is called here in its place.
  if (!isBuffered()) return Finish(err);
  if (err == 0) return RunHere();
  LeftQueue();
  Finish(PositiveCode(err));
}

// The tablet itself is dropped and only the code returned; the lookup is made so that
// CachedTabletEntry finds the tablet on the next run. As a function with parameters, the coroutine
// keeps its own key and table reference and doesn't depend on the captures of a lambda in Buffer's
// frame.
static Task<int> FindTabletOf(Op& op, Inode& table, StringRef key) {
  TabletRef tablet;
  co_return co_await ops::GetTabletEntry(op, table, key, &tablet);
}

// Goes through up to three stages. The row may be held back, and then `again` resumes it; its
// tablet may have to be looked up, and then Back resumes it; in both cases this returns without
// touching the handle further. Otherwise the row is handed to the buffers, and this thread and the
// flush each hold the handle until they are done with it.
void KivoDBMutationHandle::Buffer() {
  ApiCommonPut* const row = put();
  Inode& table = *pelqInode->inode;
  // It captures nothing, so it can be passed as a plain function with the handle as its argument.
  const auto again = [](void* self, int) { static_cast<KivoDBMutationHandle*>(self)->RunAgain(); };
  const auto find = [&](Op& op) { return FindTabletOf(op, table, row->getKey()); };
  // A retry had its room before, and has asked the server of the table just now.
  if (!isRetry() && (apiCommonHoldBack(row, table, pelqInode->uid, again, this) ||
                     (!table.CachedTabletEntry(row->getKey()) && GoAway(find)))) {
    return;
  }
  // doWork follows this link from row to row, so one left from an earlier send must not remain.
  row->setNext(nullptr);
  // Set before the row is handed over, because the flush may report before the call below returns.
  // With a count of 1, it could then finish the handle while this thread still uses it.
  holders_.store(2, std::memory_order_relaxed);
  size_t taken = 0;
  // A flush that waits for a retry has had its buffers sent already.
  const int err = apiCommonPutOrDelete(
      {&row, 1}, table, {.shouldFlush = !bufferable || isRetry(), .canWaitForMemory = false},
      &taken);
  // Must come before LetGo: once this thread has let go, the flush may finish the handle and its
  // callback may destroy it.
  LeftQueue();
  // A row that wasn't taken gets no report from a flush, so it is finished here with the error.
  // For one that was taken, the flush's status is the outcome, and err is left aside.
  if (taken == 0) return Finish(PositiveCode(err));
  // True if the flush has reported already. Its thread wrote flushErr_ before letting go, and the
  // acquire and release in LetGo make that value visible here.
  if (LetGo()) Finish(flushErr_);
}

// True for the last.
bool KivoDBMutationHandle::LetGo() { return holders_.fetch_sub(1, std::memory_order_acq_rel) == 1; }

// Called on the first row of a chain, for the whole of it. It notes the status and leaves the rest
// to the pool, so the callers' callbacks don't run on the thread that reports the flush.
void KivoDBMutationHandle::Put::callBack(int status) {
  status_ = PositiveCode(status);
  KivoThreadPool::EnqueueHighPriHandle(this);
}

void KivoDBMutationHandle::Put::doWork() {
  // Copied first, because `this` is the first row of the chain and may be gone after the first
  // turn of the loop.
  const int status = status_;
  EndedOperations ended;
  for (Put* put = this; put;) {
    // The handle and the next link are read before LetGo. After it, the row may be finished and
    // destroyed, by this thread or by the one in Buffer. In a chain of three whose first row is
    // still held by Buffer, that thread finishes the first, and this one the other two.
    KivoDBMutationHandle* const handle = put->handle_;
    put = static_cast<Put*>(put->next);
    handle->flushErr_ = status;
    if (handle->LetGo()) handle->Finish(status, &ended);
  }
}

void KivoDBMutationHandle::Deliver(int err) {
  std::unique_ptr<KivoCResult>& row = kivoMut().result;
  hb_result_t result = nullptr;
  // A put or delete that was buffered has no row, and its callback gets a null result. If the
  // result handle can't be made, the callback gets ENOMEM, although the server has answered by
  // then.
  if (row && Guarded([&] { result = new KivoDBResultHandle(pelqInode, std::move(row)); }) != 0) {
    err = ENOMEM;
    row.reset();
  }
  // Copied before Release, after which the handle may be sent again. The callback may also destroy
  // it, which would be refused while it was still in flight.
  const auto [cb, client, context] = std::tuple(mutCb_, pelqClient, userContext);
  Release();
  cb(err, client, this, result, context);
}

namespace {

constexpr char kNoMutation[] = "mutation handle is NULL";
constexpr char kNoPut[] = "put handle is NULL";
constexpr char kNoDelete[] = "delete handle is NULL";

// As a rule the host's threads make them, and its callbacks destroy them on the pool.
Recycler<KivoDBMutationHandle, 4096> g_handles;

// Keeps a put with one family and at most 8 cells for reuse and deletes the rest, so large rows
// don't hold on to memory. A put of 8 cells is kept; one of 9, or one without cells, is deleted.
// The order of the tests matters, as families[0] exists only once the size is known to be 1.
void Destroy(KivoDBMutationHandle& handle) {
  const auto& families = handle.kivoMut().rc.columnFamilies;
  const bool isSmall =
      handle.mutType == Kind::PUT && families.size() == 1 && families[0].kvs.size() <= 8;
  isSmall ? g_handles.Retire(&handle) : delete &handle;
}

int32_t Create(const byte_t* row, size_t length, pelq_mutation_t* made, const char* noPointer,
               Kind kind) {
  return Checked(
      {{!row, "row key is NULL"}, {length == 0, "row key len is 0"}, {!made, noPointer}}, [&] {
        // The kind may come from a C caller as any number, so it is checked before the constructor
        // chooses a row type by it. BRASK_CHECK_AND_PUT lies within the range and is refused by
        // name.
        if (kind < Kind::PUT || kind > Kind::BRASK_DELETEX || kind == Kind::BRASK_CHECK_AND_PUT) {
          KTRACE(LibHdfsApi, Err, "Incorrect enumeration type: %d", static_cast<int>(kind));
          return EINVAL;
        }
        *made = g_handles.Make(Bytes(row, length), kind);
        return 0;
      });
}

// The plain delete takes none of what is meant for puts; that of the object store's index does.
enum class Needs { kAny, kRow, kCells, kPut, kDelete, kIncrement };

// An append passes kRow and kCells but not kPut, since it isn't buffered. An increment has no
// put() and passes just kAny and kIncrement. A plain delete fails kCells and kPut.
bool Suits(KivoDBMutationHandle& handle, Needs needs) {
  switch (needs) {
    case Needs::kRow:
      return handle.put();
    case Needs::kCells:
      return handle.put() && handle.mutType != Kind::DELETEX;
    case Needs::kPut:
      return handle.isBuffered() && handle.mutType != Kind::DELETEX;
    case Needs::kDelete:
      return handle.isDelete();
    case Needs::kIncrement:
      return handle.increment();
    default:
      return true;
  }
}

// Changes a mutation that is of the right kind, and its caller's. The refusals begin with that of a
// null one.
template <class Work>
int32_t Change(pelq_mutation_t mutation, Needs needs, RefusalList refusals, Work work) {
  // A null handle must be refused here, because inFlight and Suits read it. A handle that is both
  // in flight and of the wrong kind is reported as in progress.
  if (int err = Refuse(refusals)) return err;
  auto& handle = *static_cast<KivoDBMutationHandle*>(mutation);
  return Checked({{handle.inFlight(), kInProgress},
                  {!Suits(handle, needs), "operation is not supported on this mutation type"}},
                 [&] { return work(handle); });
}

// Stricter than AddCell: the qualifier and the value must be there and not be empty.
int32_t AddValue(pelq_put_t put, const void* family, size_t familyLen, const byte_t* qualifier,
                 size_t qualLen, const byte_t* value, size_t valLen, int64_t ts) {
  return Change(put, Needs::kCells,
                {{!put, kNoPut},
                 {!family, "family name is NULL"},
                 {familyLen == 0, "family name len is 0"},
                 {!qualifier, "qualifier name is NULL"},
                 {qualLen == 0, "qualifier name len is 0"},
                 {!value, "value is NULL"},
                 {valLen == 0, "value len is 0"},
                 {ts < 0, kNegativeTime}},
                [&](KivoDBMutationHandle& handle) {
                  return handle.put()->addCell(Bytes(family, familyLen), Bytes(qualifier, qualLen),
                                               Bytes(value, valLen), ts);
                });
}

// `type` is what a delete becomes by it; 0 for a delete within a put.
int32_t AddDelete(pelq_mutation_t mutation, char type, const byte_t* family, size_t familyLen,
                  const byte_t* qualifier, size_t qualLen, int64_t ts) {
  const bool exact = type == TYPE_DELETE_VERSIONS_ASYNC;
  const auto add = [&](KivoDBMutationHandle& handle) {
    KivoCPut& put = *handle.put();
    // A delete starts as TYPE_DELETE_ROW_ASYNC and takes on the type of the first column added;
    // after that the two column types exclude each other. pelq_delete_add_column followed by
    // pelq_delete_add_column_exact gives EINVAL, and so does the reverse. A delete to which no
    // column is added keeps its first type.
    int err = Refuse({{type == TYPE_DELETE_COLUMNS_ASYNC && put.type == TYPE_DELETE_VERSIONS_ASYNC,
                       "delete handle has cells with specific timestamp marked for deletion"},
                      {exact && put.type == TYPE_DELETE_COLUMNS_ASYNC,
                       "delete handle has cells <= specific timestamp marked for deletion"}});
    if (err != 0) return err;
    err = put.addCell(Bytes(family, familyLen), Bytes(qualifier, qualLen), {}, ts, true);
    // Changed only after the cell has been added, so a refused cell doesn't settle the type of the
    // delete.
    if (err == 0 && type != 0) put.type = type;
    return err;
  };
  // Without `exact` the qualifier may be left out, as a null pointer with length 0; a null one
  // with a length is refused. With `exact` it is required.
  return Change(mutation, type != 0 ? Needs::kDelete : Needs::kPut,
                {{!mutation, type != 0 ? kNoDelete : kNoPut},
                 {!family, "family name is NULL"},
                 {familyLen == 0, "family name len is 0"},
                 {!exact && ts < 0, kNegativeTime},
                 {!qualifier && (exact || qualLen > 0), "qualifier name is NULL"},
                 {exact && qualLen == 0, "qualifier name len is 0"}},
                add);
}

// A counter has an amount, and no value.
int32_t AddCell(pelq_mutation_t mutation, const char* noHandle, const hb_cell_t* cell,
                std::optional<int64_t> amount = {}) {
  // Checked ahead of Change, because the cell is read just below to build `given`.
  if (int err = Refuse({{!mutation, noHandle}, {!cell, "cell handle is NULL"}})) return err;
  // Bytes turns a null pointer into an empty reference and loses its length, so the refusals below
  // look at the cell itself. A null value of length 5 is refused, and one of length 0 is an empty
  // value.
  const KivoCCell given{.family = Bytes(cell->family, cell->family_len),
                        .qualifier = Bytes(cell->qualifier, cell->qualifier_len),
                        .value = amount ? StringRef() : Bytes(cell->value, cell->value_len),
                        .ts = cell->ts};
  return Change(mutation, amount ? Needs::kIncrement : Needs::kCells,
                {{cell->ts < 0, "cell timestamp cannot be negative"},
                 {!cell->family && cell->family_len > 0, "family name is NULL"},
                 {!cell->qualifier && cell->qualifier_len > 0, "qualifier name is NULL"},
                 {!amount && !cell->value && cell->value_len > 0, "value is NULL"}},
                [&](KivoDBMutationHandle& handle) {
                  // The test asks whether there is an amount, so an increment by 0 still counts as
                  // one.
                  if (!amount) return handle.put()->addCell(given);
                  handle.increment()->addCell(given, *amount);
                  return 0;
                });
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

// The kind decides what is made, and the name of the call only the text for a null pointer: given
// the kind of a delete, this makes a delete.
KIVO_EXPORT int32_t pelq_put_create_common(const byte_t* row, size_t length, pelq_put_t* put,
                                           int32_t kind) {
  return Create(row, length, put, "put pointer is NULL", Kind{kind});
}

KIVO_EXPORT int32_t pelq_delete_create_common(const byte_t* row, size_t length, pelq_delete_t* del,
                                              int32_t kind) {
  return Create(row, length, del, "delete pointer is NULL", Kind{kind});
}

KIVO_EXPORT int32_t pelq_put_create(const byte_t* row, size_t length, pelq_put_t* put) {
  return pelq_put_create_common(row, length, put, static_cast<int32_t>(Kind::PUT));
}

KIVO_EXPORT int32_t pelq_delete_create(const byte_t* row, size_t length, pelq_delete_t* del) {
  return pelq_delete_create_common(row, length, del, static_cast<int32_t>(Kind::DELETEX));
}

KIVO_EXPORT int32_t pelq_put_create_brask(const byte_t* row, size_t length, pelq_put_t* put) {
  return pelq_put_create_common(row, length, put, static_cast<int32_t>(Kind::BRASK_PUT));
}

KIVO_EXPORT int32_t pelq_delete_create_brask(const byte_t* row, size_t length, pelq_delete_t* del) {
  return pelq_delete_create_common(row, length, del, static_cast<int32_t>(Kind::BRASK_DELETEX));
}

KIVO_EXPORT int32_t pelq_increment_create(const byte_t* row, size_t length, pelq_increment_t* inc) {
  return Create(row, length, inc, "increment pointer is NULL", Kind::INCREMENT);
}

KIVO_EXPORT int32_t pelq_append_create(const byte_t* row, size_t length, pelq_append_t* append) {
  return Create(row, length, append, "append pointer is NULL", Kind::APPEND);
}

KIVO_EXPORT int32_t pelq_mutation_set_table(pelq_mutation_t mutation, const char* name,
                                            size_t length) {
  return Change(mutation, Needs::kAny,
                {{!mutation, kNoMutation},
                 {!name, "table name is NULL"},
                 {length == 0, "table name len is 0"}},
                [&](auto& handle) { handle.kivoMut().tableName = {name, length}; });
}

KIVO_EXPORT int32_t pelq_mutation_set_namespace(pelq_mutation_t mutation, const char* name,
                                                size_t length) {
  return Change(mutation, Needs::kAny,
                {{!mutation, kNoMutation},
                 {!name, "namespace name is NULL"},
                 {length == 0, "namespace name len is 0"}},
                [&](auto& handle) { handle.kivoMut().nsName = {name, length}; });
}

KIVO_EXPORT int32_t pelq_mutation_set_row(pelq_mutation_t mutation, const byte_t* row,
                                          size_t length) {
  return Change(
      mutation, Needs::kAny,
      {{!mutation, kNoMutation}, {!row, "row key is NULL"}, {length == 0, "row key len is 0"}},
      [&](auto& handle) { handle.kivoMut().setRow(Bytes(row, length)); });
}

KIVO_EXPORT int32_t pelq_mutation_set_bufferable(pelq_mutation_t mutation, bool bufferable) {
  return Change(mutation, Needs::kAny, {{!mutation, kNoMutation}}, [&](auto& handle) {
    // A check of its own, so that the log names the property. With false, StartAtOnce declines the
    // row and Buffer asks for a flush along with it.
    return Checked({{!handle.isBuffered(), "Cannot set bufferable property on this mutation type"}},
                   [&] { handle.bufferable = bufferable; });
  });
}

// Refuses without looking at the handle, so neither it nor the hb_ call below changes a mutation.
KIVO_EXPORT int32_t pelq_mutation_set_durability(pelq_mutation_t, bool) { return EOPNOTSUPP; }

KIVO_EXPORT int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability) {
  return pelq_mutation_set_durability(mutation, durability != DURABILITY_USE_DEFAULT);
}

// Takes any kind but an increment, which has no put() to set the time on.
KIVO_EXPORT int32_t pelq_delete_set_timestamp(pelq_delete_t del, int64_t ts) {
  return Change(del, Needs::kRow, {{!del, kNoDelete}, {ts < 0, kNegativeTime}},
                [&](auto& handle) { handle.put()->setTimeStamp(ts); });
}

// Works on what the kinds have in common, so any of them is accepted; the same call for puts
// differs in its text for a null handle.
KIVO_EXPORT int32_t pelq_delete_set_minsnapid(pelq_delete_t del, uint64_t minSnapId) {
  return Change(del, Needs::kAny, {{!del, kNoDelete}},
                [&](auto& handle) { handle.kivoMut().setMinSnapId(minSnapId); });
}

KIVO_EXPORT int32_t pelq_put_set_minsnapid(pelq_put_t put, uint64_t minSnapId) {
  return Change(put, Needs::kAny, {{!put, kNoPut}},
                [&](auto& handle) { handle.kivoMut().setMinSnapId(minSnapId); });
}

KIVO_EXPORT int32_t pelq_put_set_generate_versionid(pelq_put_t put, bool generate) {
  return Change(put, Needs::kAny, {{!put, kNoPut}},
                [&](auto& handle) { handle.kivoMut().setGenerateVersionId(generate); });
}

KIVO_EXPORT int32_t pelq_put_add_column(pelq_put_t put, const char* family, size_t familyLen,
                                        const byte_t* qualifier, size_t qualLen,
                                        const byte_t* value, size_t valLen) {
  return AddValue(put, family, familyLen, qualifier, qualLen, value, valLen,
                  KivoCKeyValue::kLatest);
}

KIVO_EXPORT int32_t pelq_put_add_ts_column(pelq_put_t put, const byte_t* family, size_t familyLen,
                                           const byte_t* qualifier, size_t qualLen,
                                           const byte_t* value, size_t valLen, int64_t ts) {
  return AddValue(put, family, familyLen, qualifier, qualLen, value, valLen, ts);
}

// The type 0 leaves the put's own type alone and requires a buffered mutation other than the plain
// delete.
KIVO_EXPORT int32_t pelq_put_add_delete_column(pelq_put_t put, const byte_t* family,
                                               size_t familyLen, const byte_t* qualifier,
                                               size_t qualLen, int64_t ts) {
  return AddDelete(put, 0, family, familyLen, qualifier, qualLen, ts);
}

KIVO_EXPORT int32_t pelq_delete_add_column(pelq_delete_t del, const byte_t* family,
                                           size_t familyLen, const byte_t* qualifier,
                                           size_t qualLen, int64_t ts) {
  return AddDelete(del, TYPE_DELETE_COLUMNS_ASYNC, family, familyLen, qualifier, qualLen, ts);
}

KIVO_EXPORT int32_t pelq_delete_add_column_exact(pelq_delete_t del, const byte_t* family,
                                                 size_t familyLen, const byte_t* qualifier,
                                                 size_t qualLen, int64_t ts) {
  return AddDelete(del, TYPE_DELETE_VERSIONS_ASYNC, family, familyLen, qualifier, qualLen, ts);
}

KIVO_EXPORT int32_t pelq_put_add_cell(pelq_put_t put, const hb_cell_t* cell) {
  return AddCell(put, kNoPut, cell);
}

KIVO_EXPORT int32_t pelq_append_add_column(pelq_append_t append, const hb_cell_t* cell) {
  return AddCell(append, "append handle is NULL", cell);
}

// The amount is what counts; a value in the cell is ignored.
KIVO_EXPORT int32_t pelq_increment_add_column(pelq_increment_t increment, const hb_cell_t* cell,
                                              int64_t amount) {
  return AddCell(increment, "increment handle is NULL", cell, amount);
}

KIVO_EXPORT int32_t pelq_mutation_send(pelq_client_t client, pelq_mutation_t mutation,
                                       hb_mutation_cb cb, void* extra) {
  // With a callback this returns 0 even if the send fails, and the error goes to cb before the
  // return. When a handle already in flight is sent again, the second callback gets the error and
  // the first still gets its outcome.
  return Started(
      cb, {{!client, "client handle is NULL"}, {!mutation, kNoMutation}},
      [&] {
        return static_cast<KivoDBMutationHandle*>(mutation)->Send(
            static_cast<KivoDBClientHandle*>(client), cb, extra);
      },
      [&](int err) { cb(err, client, mutation, nullptr, extra); });
}

// Destroy may keep the handle for reuse, so the pointer must not be used after this succeeds.
KIVO_EXPORT int32_t pelq_mutation_destroy(pelq_mutation_t mutation) {
  return Change(mutation, Needs::kAny, {{!mutation, kNoMutation}}, Destroy);
}

// hb_mutation_set_durability is missing here because its argument differs in type from that of the
// pelq_ call, and an alias has to share its target's signature.
KIVO_ALIAS(hb_put_create, pelq_put_create);
KIVO_ALIAS(hb_delete_create, pelq_delete_create);
KIVO_ALIAS(hb_increment_create, pelq_increment_create);
KIVO_ALIAS(hb_append_create, pelq_append_create);
KIVO_ALIAS(hb_mutation_send, pelq_mutation_send);
KIVO_ALIAS(hb_mutation_destroy, pelq_mutation_destroy);
KIVO_ALIAS(hb_mutation_set_namespace, pelq_mutation_set_namespace);
KIVO_ALIAS(hb_mutation_set_table, pelq_mutation_set_table);
KIVO_ALIAS(hb_mutation_set_bufferable, pelq_mutation_set_bufferable);
KIVO_ALIAS(hb_mutation_set_row, pelq_mutation_set_row);
KIVO_ALIAS(hb_put_add_cell, pelq_put_add_cell);
KIVO_ALIAS(hb_put_add_column, pelq_put_add_column);
KIVO_ALIAS(hb_put_add_ts_column, pelq_put_add_ts_column);
KIVO_ALIAS(hb_delete_add_column, pelq_delete_add_column);
KIVO_ALIAS(hb_delete_add_column_exact, pelq_delete_add_column_exact);
KIVO_ALIAS(hb_delete_set_timestamp, pelq_delete_set_timestamp);
KIVO_ALIAS(hb_increment_add_column, pelq_increment_add_column);
KIVO_ALIAS(hb_append_add_column, pelq_append_add_column);

}  // extern "C"
