/*
 * Carries gets of one or more rows of a table from the C calls at the end to the server, and the
 * rows back to a callback. The create and set calls fill a handle while it is not in flight; a
 * send claims it and passes it to the base class, which works through the overrides here. Get may
 * leave the pool's thread while the rows are asked for, and Back then resumes the run with the
 * outcome kept in asked_. The results wait in results_, one entry per get, until Deliver hands
 * them over.
 */
#include "fs/client/fileclient/cc/tableapi/get.h"

#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableapi/result.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "include/kivo/hb.h"

namespace kivo::fs {

// The kind of callback decides what the handle may hold: with an hb_get_cb, two rows are refused
// with EINVAL, while an hb_multiget_cb takes one row or more. A multi-get created with a count of
// 0 gets as far as this and is refused here, so gets[0] exists below.
int KivoDBGetHandle::Send(KivoDBClientHandle* client, Callback cb, void* context) {
  const bool isSingle = std::holds_alternative<hb_get_cb>(cb);
  if (int err = Refuse({{gets.empty(), "multiget has no rows"},
                        {isSingle && gets.size() > 1, "get handle is a multiget"}})) {
    return err;
  }
  // The claim comes before cb_ is written, so a send that fails to claim the handle leaves the
  // callback of the earlier one in place.
  if (int err = Claim()) return err;
  cb_ = cb;
  return KivoDBOpHandle::Send(client, gets[0].tableName, context);
}

// Drops what an earlier send may have left. Get takes an empty call_ as the sign of a fresh start,
// and a leftover asked_ would pass for the outcome of this one.
int KivoDBGetHandle::Prepare() {
  call_.reset();
  asked_.reset();
  for (KivoCGet& get : gets) {
    if (int err = PrepareSelection(&get.rc)) return err;
  }
  return 0;
}

void KivoDBGetHandle::Run() {
  bool isAway = false;
  const int err = Guarded([&] { return Get(&isAway); });
  // Another thread may be running Back by now, so the only thing read after Get is this local
  // flag, and no member is touched.
  if (isAway) return;
  // A failure part of the way through Get can leave some rows wrapped in results_ and others still
  // in their gets. Both are dropped, so a failed operation hands out no rows. Entries that are
  // null are harmless to delete.
  if (err != 0) {
    call_.reset();
    for (KivoCGet& get : gets) get.result.reset();
    for (hb_result_t made : std::exchange(results_, {})) {
      delete static_cast<KivoDBResultHandle*>(made);
    }
  }
  Finish(err);
}

// Keeps the outcome and runs again on this thread. An outcome of 0 also fills asked_, which is how
// Get tells "asked, and it went well" from "not asked yet".
void KivoDBGetHandle::Back(int err) {
  asked_ = err;
  RunHere();
}

// Works in one pass or two. The first builds call_ and tries to go away; if it can't, it goes on
// to GetAll and blocks here. If it can, the pass ends with call_ kept, and the second pass, begun
// by Back, finds call_ set, skips the building and finishes with the code in asked_.
int KivoDBGetHandle::Get(bool* isAway) {
  if (!call_) {
    // The pointers lead into gets, so that vector must not be resized while call_ is in use. The
    // set calls keep to this by refusing a handle in flight.
    batch_.clear();
    for (KivoCGet& get : gets) batch_.push_back(&get);
    call_.emplace(batch_, *pelqInode->inode, GetOptions{.shouldFlush = true});
    *isAway = GoAway([this](Op& op) { return call_->AskAway(op); });
    if (*isAway) return 0;
    call_->Prepare();
  }
  const int err = asked_ ? call_->Finish(*asked_) : call_->GetAll();
  // Cleared on success and failure alike, before either return below, since call_ refers to this
  // batch alone.
  call_.reset();
  asked_.reset();
  if (err != 0) {
    KTRACE(LibHdfsApi, Err, "Could not perform GET operation on table %s: err = %s(%d)",
           NameText(gets[0].tableName).c_str(), STRERROR(err), err);
    return err;
  }
  // Names come first, because the loop below moves each result out of its get and NameFamilies
  // could no longer reach it.
  if (int err = NameFamilies()) return err;
  // With the room reserved, push_back can't fail after a result handle has been made, so none is
  // lost. If making one throws, those before it are in results_, where Run finds them.
  results_.reserve(gets.size());
  for (KivoCGet& get : gets) {
    // Entry i belongs to gets[i], and a get without a result has a null entry. Of three gets whose
    // second found nothing, the callback sees a handle, a null and a handle.
    results_.push_back(get.result ? new KivoDBResultHandle(pelqInode, std::move(get.result))
                                  : nullptr);
  }
  return 0;
}

// Also gives each row its share of the replies. In a multi-get, one that can't be named fails
// alone.
int KivoDBGetHandle::NameFamilies() {
  // The first get holds the memory of the replies for the whole batch. Each result takes a share
  // in it, so a caller may destroy the results in any order.
  const std::shared_ptr<Arena> replies = ShareArenas(std::exchange(gets[0].arena, nullptr));
  SchemaRef schema;
  for (KivoCGet& get : gets) {
    if (!get.result) continue;
    get.result->Hold(replies);
    const int err = get.result->populateFamilyNames(*pelqInode->inode, &schema);
    if (err == 0) continue;
    const std::string table = NameText(get.tableName);
    // The callback decides, not the number of rows. A single get fails as a whole; a multi-get of
    // one row whose families can't be named succeeds with a null entry.
    if (std::holds_alternative<hb_get_cb>(cb_)) {
      KTRACE(LibHdfsApi, Err, "Could not populateFamilyNames during GET on table %s: err = %s(%d)",
             table.c_str(), STRERROR(err), err);
      return err;
    }
    KTRACE(LibHdfsApi, Err,
           "Could not populateFamilyNames during GET on rowKey %s, table %s: err = %d",
           PrintableKey(get.rowKey).c_str(), table.c_str(), err);
    get.result.reset();
  }
  return 0;
}

// Everything the callback needs is copied to locals before Release, since from then on the handle
// can be sent again or destroyed, also by the callback itself. Afterwards `this` is passed on as a
// mere pointer. The array given to a multi-get's callback is the local vector's and ends when the
// callback returns, while the result handles in it become the receiver's.
void KivoDBGetHandle::Deliver(int err) {
  std::vector<hb_result_t> results = std::exchange(results_, {});
  const auto [cb, client, context] = std::tuple(cb_, pelqClient, userContext);
  Release();
  if (const hb_get_cb* single = std::get_if<hb_get_cb>(&cb)) {
    return (*single)(err, client, this, err == 0 ? results[0] : nullptr, context);
  }
  std::get<hb_multiget_cb>(cb)(err, client, this, err == 0 ? results.data() : nullptr, context);
}

namespace {

constexpr char kNoGet[] = "get handle is NULL";
constexpr char kNoPointer[] = "get pointer is NULL";

// Changes a get that is its caller's. The refusals begin with that of a null one.
template <class Work>
int32_t Change(pelq_get_t get, RefusalList refusals, Work work) {
  // The caller's refusals must include the null handle, because the next check reads the handle.
  // `work` may return a code or nothing.
  if (int err = Refuse(refusals)) return err;
  auto& handle = *static_cast<KivoDBGetHandle*>(get);
  return Checked({{handle.inFlight(), kInProgress}}, [&] { return work(handle); });
}

template <class Work>
int32_t ChangeRow(pelq_get_t get, uint32_t index, RefusalList refusals, Work work) {
  return Change(get, refusals, [&](KivoDBGetHandle& handle) {
    // The index is tested inside Change, where the handle is known not to be null. With two gets,
    // index 1 passes and index 2 is refused.
    return Checked({{index >= handle.gets.size(), "index out of bounds"}},
                   [&] { return work(handle.gets[index]); });
  });
}

int32_t SetTable(pelq_get_t get, const char* noHandle, const char* name, size_t length) {
  return Change(
      get, {{!get, noHandle}, {!name, "table name is NULL"}, {length == 0, "table name len is 0"}},
      [&](KivoDBGetHandle& handle) {
        for (KivoCGet& row : handle.gets) row.tableName = {name, length};
      });
}

template <class Callback>
int32_t SendGet(pelq_client_t client, pelq_get_t get, Callback cb, void* extra) {
  // With a callback the call returns 0 even when the send is refused: a null client leads to cb
  // with EINVAL, on the caller's thread and before this returns. Without a callback, EINVAL is
  // returned.
  return Started(
      cb, {{!client, "client handle is NULL"}, {!get, kNoGet}},
      [&] {
        return static_cast<KivoDBGetHandle*>(get)->Send(static_cast<KivoDBClientHandle*>(client),
                                                        cb, extra);
      },
      [&](int err) { cb(err, client, get, nullptr, extra); });
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT int32_t pelq_multiget_create(const byte_t* rows[], const size_t lengths[],
                                         uint32_t count, pelq_multiget_t* get) {
  return Checked(
      {{!get, kNoPointer}, {!rows, "rks pointer is NULL"}, {!lengths, "rk_lens pointer is NULL"}},
      [&] {
        // The handle stays in the unique_ptr until each row has passed, so a bad row frees it and
        // leaves *get unwritten.
        auto handle = std::make_unique<KivoDBGetHandle>(count);
        for (size_t i = 0; i < count; ++i) {
          if (!rows[i]) {
            KTRACE(LibHdfsApi, Err, "row key at idx %zu is NULL", i);
            return EINVAL;
          }
          if (lengths[i] == 0) {
            KTRACE(LibHdfsApi, Err, "row key len at idx %zu is 0", i);
            return EINVAL;
          }
          handle->gets[i].setRow(Bytes(rows[i], lengths[i]));
        }
        *get = handle.release();
        return 0;
      });
}

KIVO_EXPORT int32_t pelq_multiget_get_batch_size(pelq_multiget_t get) {
  return get ? static_cast<int32_t>(static_cast<KivoDBGetHandle*>(get)->gets.size()) : 0;
}

KIVO_EXPORT int32_t pelq_multiget_set_table(pelq_multiget_t get, const char* name, size_t length) {
  return SetTable(get, "multiget handle is NULL", name, length);
}

KIVO_EXPORT int32_t pelq_multiget_set_namespace(pelq_multiget_t get, const char* name,
                                                size_t length) {
  return Change(get,
                {{!get, kNoGet}, {!name, "namespace is NULL"}, {length == 0, "namespace len is 0"}},
                [&](KivoDBGetHandle& handle) {
                  for (KivoCGet& row : handle.gets) row.nsName = {name, length};
                });
}

KIVO_EXPORT int32_t pelq_multiget_set_row(pelq_multiget_t get, uint32_t index, const byte_t* key,
                                          size_t length) {
  return ChangeRow(get, index,
                   {{!get, kNoGet}, {!key, "row key is NULL"}, {length == 0, "row key len is 0"}},
                   [&](KivoCGet& row) { row.setRow(Bytes(key, length)); });
}

// A family is required, a qualifier is not: a null one is passed on as an empty reference,
// whatever its length.
KIVO_EXPORT int32_t pelq_multiget_add_column(pelq_multiget_t get, uint32_t index,
                                             const char* family, size_t familyLen,
                                             const byte_t* qualifier, size_t qualLen) {
  return ChangeRow(
      get, index,
      {{!get, kNoGet}, {!family, "family is NULL"}, {familyLen == 0, "family len is 0"}},
      [&](KivoCGet& row) { row.addColumn({family, familyLen}, Bytes(qualifier, qualLen)); });
}

KIVO_EXPORT int32_t pelq_multiget_set_filter(pelq_multiget_t get, uint32_t index,
                                             const byte_t* filter, int32_t length) {
  // A negative length stands for no filter: -1 passes a null pointer and length 0. A length of 0
  // keeps the pointer. The code of setFilter goes back to the caller.
  return ChangeRow(get, index, {{!get, kNoGet}}, [&](KivoCGet& row) {
    return row.setFilter(length < 0 ? nullptr : reinterpret_cast<const char*>(filter),
                         std::max(length, 0));
  });
}

KIVO_EXPORT int32_t pelq_multiget_set_num_versions(pelq_multiget_t get, uint32_t index,
                                                   int32_t versions) {
  return ChangeRow(get, index, {{!get, kNoGet}},
                   [&](KivoCGet& row) { row.rc.setNumVersions(versions); });
}

// The largest time accepted is INT64_MAX - 1, whereas pelq_multiget_set_timerange takes INT64_MAX
// as a bound.
KIVO_EXPORT int32_t pelq_multiget_set_timestamp(pelq_multiget_t get, uint32_t index, int64_t ts) {
  return ChangeRow(get, index,
                   {{!get, kNoGet}, {ts < 0, kNegativeTime}, {ts == INT64_MAX, kTimeTooLarge}},
                   [&](KivoCGet& row) { row.rc.setTimeStamp(ts); });
}

KIVO_EXPORT int32_t pelq_multiget_set_timerange(pelq_multiget_t get, uint32_t index, int64_t min,
                                                int64_t max) {
  return ChangeRow(get, index, {{!get, kNoGet}, {min < 0 || max < 0, kNegativeTime}},
                   [&](KivoCGet& row) { row.rc.setTimeRange(min, max); });
}

KIVO_EXPORT int32_t pelq_multiget_send(pelq_client_t client, pelq_multiget_t get, hb_multiget_cb cb,
                                       void* extra) {
  return SendGet(client, get, cb, extra);
}

// Refused with EINVAL while the handle is in flight. A callback may call it, since Deliver
// releases the handle first.
KIVO_EXPORT int32_t pelq_multiget_destroy(pelq_multiget_t get) {
  return Change(get, {{!get, kNoGet}}, [](KivoDBGetHandle& handle) { delete &handle; });
}

KIVO_EXPORT int32_t pelq_get_create(const byte_t* row, size_t length, pelq_get_t* get) {
  // The single key and its length serve as arrays of one, so a get made here has exactly one row,
  // and the calls below can use index 0.
  return Checked({{!get, kNoPointer}, {!row, "row key is NULL"}, {length == 0, "row key len is 0"}},
                 [&] { return pelq_multiget_create(&row, &length, 1, get); });
}

KIVO_EXPORT int32_t pelq_get_set_table(pelq_get_t get, const char* name, size_t length) {
  return SetTable(get, kNoGet, name, length);
}

KIVO_EXPORT int32_t pelq_get_set_namespace(pelq_get_t get, const char* name, size_t length) {
  return pelq_multiget_set_namespace(get, name, length);
}

KIVO_EXPORT int32_t pelq_get_set_row(pelq_get_t get, const byte_t* row, size_t length) {
  return pelq_multiget_set_row(get, 0, row, length);
}

KIVO_EXPORT int32_t pelq_get_add_column(pelq_get_t get, const char* family, size_t familyLen,
                                        const byte_t* qualifier, size_t qualLen) {
  return pelq_multiget_add_column(get, 0, family, familyLen, qualifier, qualLen);
}

KIVO_EXPORT int32_t pelq_get_set_filter(pelq_get_t get, const byte_t* filter, int32_t length) {
  return pelq_multiget_set_filter(get, 0, filter, length);
}

KIVO_EXPORT int32_t pelq_get_set_num_versions(pelq_get_t get, int32_t versions) {
  return pelq_multiget_set_num_versions(get, 0, versions);
}

KIVO_EXPORT int32_t pelq_get_set_timestamp(pelq_get_t get, int64_t ts) {
  return pelq_multiget_set_timestamp(get, 0, ts);
}

KIVO_EXPORT int32_t pelq_get_set_timerange(pelq_get_t get, int64_t min, int64_t max) {
  return pelq_multiget_set_timerange(get, 0, min, max);
}

KIVO_EXPORT int32_t pelq_get_send(pelq_client_t client, pelq_get_t get, hb_get_cb cb, void* extra) {
  return SendGet(client, get, cb, extra);
}

KIVO_EXPORT int32_t pelq_get_destroy(pelq_get_t get) { return pelq_multiget_destroy(get); }

// An alias is a second symbol for the same code and takes its type from the target, so a change to
// a pelq_ signature changes the hb_ one as well.
KIVO_ALIAS(hb_get_create, pelq_get_create);
KIVO_ALIAS(hb_get_send, pelq_get_send);
KIVO_ALIAS(hb_get_set_table, pelq_get_set_table);
KIVO_ALIAS(hb_get_set_namespace, pelq_get_set_namespace);
KIVO_ALIAS(hb_get_destroy, pelq_get_destroy);
KIVO_ALIAS(hb_get_set_row, pelq_get_set_row);
KIVO_ALIAS(hb_get_add_column, pelq_get_add_column);
KIVO_ALIAS(hb_get_set_filter, pelq_get_set_filter);
KIVO_ALIAS(hb_get_set_num_versions, pelq_get_set_num_versions);
KIVO_ALIAS(hb_get_set_timestamp, pelq_get_set_timestamp);
KIVO_ALIAS(hb_get_set_timerange, pelq_get_set_timerange);
KIVO_ALIAS(hb_multiget_create, pelq_multiget_create);
KIVO_ALIAS(hb_multiget_send, pelq_multiget_send);
KIVO_ALIAS(hb_multiget_set_table, pelq_multiget_set_table);
KIVO_ALIAS(hb_multiget_set_namespace, pelq_multiget_set_namespace);
KIVO_ALIAS(hb_multiget_destroy, pelq_multiget_destroy);
KIVO_ALIAS(hb_multiget_set_row, pelq_multiget_set_row);
KIVO_ALIAS(hb_multiget_add_column, pelq_multiget_add_column);
KIVO_ALIAS(hb_multiget_set_filter, pelq_multiget_set_filter);
KIVO_ALIAS(hb_multiget_set_num_versions, pelq_multiget_set_num_versions);
KIVO_ALIAS(hb_multiget_set_timestamp, pelq_multiget_set_timestamp);
KIVO_ALIAS(hb_multiget_set_timerange, pelq_multiget_set_timerange);

}  // extern "C"
