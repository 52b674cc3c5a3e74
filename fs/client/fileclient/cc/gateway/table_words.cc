// The table interface in the host's forms: numbers for handles, vectors for byte strings, and one
// function for all completions.
#include <tuple>

#include "fs/client/fileclient/cc/gateway/call.h"
#include "fs/client/fileclient/cc/tableapi/mutation.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::gateway {
namespace {

// Puts are not buffered. Set by the host (pelqBraskSetProcAsQuon); not the g_isQuon of
// base/switches.h, which is set when the gateway starts.
std::atomic<bool> g_IsQuon = false;

// Turns a host's number back into the pointer that HandleOf made it from. As a void* it fits all
// pelq handle types, so the compiler can't tell a put passed for a scanner: the host must keep the
// kinds apart.
void* Pointer(uint64_t handle) { return FromHandle<void>(handle); }

// ---- Arguments

// The calls take bytes as either type.
struct Base {
  // The parameter that a Base is passed to settles Byte, so the same argument serves a call that
  // takes const char* and one that takes const byte_t*.
  template <class Byte>
  operator const Byte*() const {  // NOLINT: that is its purpose
    return static_cast<const Byte*>(bytes);
  }
  const void* bytes;
};

// A null string becomes a null pointer. The length is dropped here, so a caller that needs it
// passes it separately, as Spread does.
Base BaseOf(GniBytes string) { return {string ? string->iov_base : nullptr}; }

// A null string is not too long, and neither is one of exactly INT32_MAX bytes; one byte more is
// refused. For a GniBytes this overload wins over the generic one below, which lets other
// arguments through.
bool IsTooLong(GniBytes string) { return string && string->iov_len > INT32_MAX; }
bool IsTooLong(auto) { return false; }

// A null string spreads to a null pointer and length 0, so Pass doesn't refuse it.
auto Spread(GniBytes string) { return std::tuple(BaseOf(string), string ? string->iov_len : 0); }
auto Spread(auto other) { return std::tuple(other); }

// Each byte string becomes a pointer and a length.
template <auto Function>
int32_t Pass(auto... arguments) {
  // All arguments are checked before the call, so one string that is too long means that Function
  // isn't called at all.
  if ((IsTooLong(arguments) || ...)) return EINVAL;
  // Joins the small tuples in order. A put, a family and a qualifier thus become five arguments:
  // put, family pointer, family length, qualifier pointer, qualifier length.
  return std::apply(Function, std::tuple_cat(Spread(arguments)...));
}

// In the table of calls at the end, the type of the member it is assigned to settles Arguments, so
// one template serves setters with one, two or more arguments. The handle must come first.
template <auto Function, class... Arguments>
int32_t OnHandle(uint64_t handle, Arguments... arguments) {
  return Pass<Function>(Pointer(handle), arguments...);
}

// The names go on as bare pointers, without lengths and without the check for strings that are too
// long. Descriptor is empty for calls such as pelqTableExists and one column descriptor's handle
// for the two that add or modify a family.
template <auto Function, class... Descriptor>
int32_t OnTable(uint64_t admin, GniBytes nameSpace, GniBytes table, Descriptor... family) {
  return Function(Pointer(admin), BaseOf(nameSpace), BaseOf(table), Pointer(family)...);
}

// ---- New handles

template <auto Function>
int32_t Create(GniBytes name, uint64_t* handle) {
  // The call writes to a local pointer first, so on failure the host's word keeps the value it
  // had.
  void* made = nullptr;
  const int32_t err = Pass<Function>(name, &made);
  if (err == 0) *handle = HandleOf(made);
  return err;
}

template <auto Function>
int32_t CreateMutation(GniBytes key, uint64_t* handle) {
  const int32_t err = Create<Function>(key, handle);
  // The flag is read at each creation, so setting it doesn't change mutations that exist already.
  // If it is set, the host gets the result of turning buffering off; after a failed creation there
  // is no handle to do that with, and the first error is returned.
  return err == 0 && g_IsQuon ? pelq_mutation_set_bufferable(Pointer(*handle), false) : err;
}

// Takes a parent handle where Create takes a name. With kZeroOnFailure the host's word is
// overwritten on failure too, with the handle of null unless Function has set the pointer; without
// it, the word is left alone.
template <auto Function, bool kZeroOnFailure>
int32_t CreateOn(uint64_t parent, uint64_t* handle) {
  void* made = nullptr;
  const int32_t err = Function(Pointer(parent), &made);
  if (err == 0 || kZeroOnFailure) *handle = HandleOf(made);
  return err;
}

int32_t PelqConnectionCreate(const char* hosts, const char* unused, uint64_t* connection,
                             uint64_t* fs) {
  pelq_connection_t made = nullptr;
  // The connection's client is asked for only after success, as there may be no connection
  // otherwise. Both of the host's words are written in either case, with 0 for failure.
  const int32_t err = pelq_connection_create(hosts, unused, &made, nullptr);
  *connection = err == 0 ? HandleOf(made) : 0;
  *fs = err == 0 ? KeepForGood(ClientOf(pelq_connection_get_client(made))) : 0;
  return err;
}

int32_t PelqTableCreate(uint64_t admin, GniBytes nameSpace, GniBytes table,
                        const uint64_t* coldescs, int count) {
  // No descriptors at all is allowed, even with a null array. A negative count must stop here,
  // since it would turn into a huge size for the vector.
  if (count < 0 || (count > 0 && !coldescs)) return EINVAL;
  std::vector<pelq_columndesc> families(count);
  // The host passes an array of numbers, the call wants an array of pointers: each is converted in
  // its place, so the order of the families stays.
  std::ranges::transform(std::span(coldescs, count), families.begin(), Pointer);
  return pelq_admin_table_create(Pointer(admin), BaseOf(nameSpace), BaseOf(table), families.data(),
                                 families.size());
}

int32_t PelqMultiGetCreate(const GniBytes* keys, int count, uint64_t* get) {
  // Unlike in PelqTableCreate, a null array is refused even if count is 0.
  if (count < 0 || !keys) return EINVAL;
  std::vector<const byte_t*> rows;
  std::vector<size_t> lengths;
  for (const GniBytes key : std::span(keys, count)) {
    // One null or overlong key refuses the whole request, before anything is created. Pass would
    // have let the null one through as an empty string.
    if (!key || IsTooLong(key)) return EINVAL;
    // The two vectors run in parallel: lengths[i] belongs to rows[i]. The rows point to the host's
    // bytes and are not copies.
    rows.push_back(BaseOf(key));
    lengths.push_back(key->iov_len);
  }
  pelq_multiget_t made = nullptr;
  const int32_t err = pelq_multiget_create(rows.data(), lengths.data(), count, &made);
  if (err == 0) *get = HandleOf(made);
  return err;
}

// The host has no say in the last argument, so the largest int64_t is filled in. OnHandle splits
// the two strings, and six arguments arrive.
int32_t PelqPutAddDeleteColumn(uint64_t put, GniBytes family, GniBytes qualifier) {
  return OnHandle<pelq_put_add_delete_column>(put, family, qualifier, INT64_MAX);
}

// ---- Completions

void PelqFillResult(pelq_result_t result, PelqResult* row) {
  *row = {};
  // The row has been cleared by now, so a missing result shows as one without key and cells, not
  // as what the memory held before.
  if (!result) return;
  pelq_result_get_key(result, &row->key, &row->keyLen);
  pelq_result_get_cells(result, &row->cells, &row->cellCount);
}

// Null entries are skipped because the callbacks pass on what they got, be it a missing row or no
// result at all. The array itself isn't freed.
void Destroy(std::span<pelq_result_t> results) {
  for (pelq_result_t result : results) {
    if (result) pelq_result_destroy(result);
  }
}

// Shows the host these rows, unless they are only to be destroyed.
void Deliver(int32_t err, std::span<pelq_result_t> results, bool show, void* context) {
  // The context is the record that Send or PelqScannerNext handed over, so it must still exist
  // when the call completes.
  auto& record = *static_cast<GniPelqResultsWA*>(context);
  PelqResult few[16];
  // Up to 16 rows fit on the stack and leave this vector empty; with 17 it has 17 elements and is
  // used instead.
  std::vector<PelqResult> many(results.size() > std::size(few) ? results.size() : 0);
  record.numResults = show ? static_cast<int>(results.size()) : 0;
  if (record.numResults > 0) {
    record.results = many.empty() ? few : many.data();
    for (size_t i = 0; i < results.size(); ++i) PelqFillResult(results[i], &record.results[i]);
    // The schema version comes from the first row alone. If that is null, or if no rows are shown,
    // the record keeps the value it had.
    if (results[0]) pelq_result_get_schemavn(results[0], &record.schemaVn);
  }
  // The host must take what it needs from the rows before this returns: the array of rows is local
  // to this function, and the results are destroyed next.
  gniPelqCalls.cgoCallback(record.cbarg, err);
  Destroy(results);
}

// Serves puts and deletes alike. The mutation is destroyed once the host has been told, so the
// host must not use or destroy its handle after the callback.
void PelqPutCallback(int32_t err, pelq_client_t, pelq_mutation_t mutation, pelq_result_t result,
                     void* context) {
  auto& record = *static_cast<GniPelqResultsWA*>(context);
  if (err == 0 && result) pelq_result_get_schemavn(result, &record.schemaVn);
  gniPelqCalls.cgoCallback(record.cbarg, err);
  Destroy({&result, 1});
  pelq_mutation_destroy(mutation);
}

void PelqBraskPutCallback(int32_t err, pelq_client_t, pelq_mutation_t mutation,
                          pelq_result_t result, void* context) {
  auto& record = *static_cast<GniBraskPutResultWA*>(context);
  const byte_t* version = nullptr;
  size_t length = 0;
  if (err == 0 && result) {
    pelq_result_get_versionid(result, &version, &length);
    pelq_result_get_schemavn(result, &record.schemaVn);
  }
  // Success without a version is turned into EINVAL if the put had asked for a generated one. If
  // length is 1 or more, or the put didn't ask, err stays 0. put() may be null, which leaves err
  // alone too.
  if (err == 0 && length == 0) {
    KivoCPut* put = static_cast<KivoDBMutationHandle*>(mutation)->put();
    if (put && put->IsBraskGenerateVersionId()) err = EINVAL;
  }
  // The version still belongs to the result, which is destroyed after the callback, so the host
  // has to copy it there. After a failure it is null with length 0.
  record.version = {const_cast<byte_t*>(version), length};
  gniPelqBraskCalls.cgoCallback(record.cbarg, err);
  Destroy({&result, 1});
  pelq_mutation_destroy(mutation);
}

void PelqGetCallback(int32_t err, pelq_client_t, pelq_get_t get, pelq_result_t result,
                     void* context) {
  // A successful get shows exactly one row, even if the result is null: numResults is 1 and the
  // row is empty. After an error nothing is shown, but a result is still destroyed.
  Deliver(err, {&result, 1}, err == 0, context);
  pelq_get_destroy(get);
}

void PelqMultiGetCallback(int32_t err, pelq_client_t, pelq_multiget_t get, pelq_result_t* array,
                          void* context) {
  // The size of the array is known to the get alone, so it is read before the get is destroyed.
  // Without an array there are no rows.
  const std::span results(array, array ? pelq_multiget_get_batch_size(get) : 0);
  // A row that has failed must not pass for one that is not there.
  if (err == 0 && std::ranges::count(results, nullptr) > 0) err = EIO;
  // If one of three rows is null, the host gets EIO and numResults 0, and the other two are
  // destroyed unseen.
  Deliver(err, results, err == 0, context);
  pelq_multiget_destroy(get);
}

void HBaseScannerCallback(int32_t err, pelq_scanner_t, pelq_result_t* results, size_t count,
                          void* context) {
  // Rows are shown even with an error. The scanner is not destroyed, unlike a get, because the
  // host goes on calling pelqScannerNext with it.
  Deliver(err, {results, count}, true, context);
}

template <auto Function, auto Callback>
int32_t Send(uint64_t client, uint64_t handle, void* cbarg, GniPelqResultsWA* record) {
  // These refusals come by the return value alone, without a callback. The host must have set
  // cgoCallback in the table before it sends anything.
  if (!gniPelqCalls.cgoCallback || !record) return EINVAL;
  // The call carries a single context, which is the record, so the host's own argument travels
  // inside it.
  record->cbarg = cbarg;
  return Function(Pointer(client), Pointer(handle), Callback, record);
}

int32_t PelqScannerNext(uint64_t scanner, void* cbarg, GniPelqResultsWA* record) {
  if (!gniPelqCalls.cgoCallback || !record) return EINVAL;
  record->cbarg = cbarg;
  return pelq_scanner_next(Pointer(scanner), HBaseScannerCallback, record);
}

int32_t PelqBraskPutSend(uint64_t client, uint64_t put, GniBraskPutResultWA* record, void* cbarg) {
  // This is the callback of the other table, so a host that uses both has to set both. Note also
  // that record and cbarg are in the opposite order to Send.
  if (!gniPelqBraskCalls.cgoCallback || !record) return EINVAL;
  record->cbarg = cbarg;
  return pelq_mutation_send(Pointer(client), Pointer(put), PelqBraskPutCallback, record);
}

// ---- A bucket's attributes

FidMsg ConvertToFidMsg(const GniFid& fid) {
  FidMsg message;
  FidOf(fid).Put(&message);
  return message;
}

// Length 0 leaves the message empty without a look at bytes, which may then be null. A negative
// length, or a null pointer with a positive one, fails.
bool Parse(const void* bytes, int length, google::protobuf::MessageLite* message) {
  return length == 0 || (bytes && length > 0 && message->ParseFromArray(bytes, length));
}

int32_t PelqUpdateObjStoreAttrs(uint64_t client, const GniFid* table, const void* bytes,
                                int length) {
  if (!table) return EINVAL;
  ObjectStoreTableAttrs attrs;
  if (!Parse(bytes, length, &attrs)) return EBADE;
  const FidMsg fid = ConvertToFidMsg(*table);
  return pelq_client_update_objectstore_attrs(Pointer(client), &fid, &attrs);
}

// Calls back before it returns, on the caller's thread, and tells the error both ways. Only a
// refusal with EINVAL for missing arguments comes without a callback. Here cbarg is passed
// directly and isn't stored in the record.
int32_t PelqGetObjStoreAttrs(uint64_t client, const GniFid* table, void* cbarg, GniAttrsWA* record,
                             int forceRefresh) {
  if (!gniPelqCalls.cgoCallback || !table || !record) return EINVAL;
  const FidMsg fid = ConvertToFidMsg(*table);
  ObjectStoreTableAttrs attrs;
  const int32_t err =
      pelq_client_get_objectstore_attrs(Pointer(client), &fid, &attrs, forceRefresh != 0);
  // The record points into this local string, so the data is valid only during the callback. The
  // string isn't const because an iovec wants a pointer to non-const.
  std::string bytes = attrs.SerializeAsString();
  record->data = err == 0 ? iovec{bytes.data(), bytes.size()} : iovec{};
  gniPelqCalls.cgoCallback(cbarg, err);
  return err;
}

int32_t PelqUpdateBucketVn(uint64_t client, const GniFid* table, const void* bytes, int length,
                           const void* expectedBytes, int expectedLength) {
  if (!table) return EINVAL;
  S3BucketVnInfo versions, expected;
  // Both messages must parse before anything is sent. With expectedLength 0 an empty message goes
  // along as the expected one.
  if (!Parse(bytes, length, &versions) || !Parse(expectedBytes, expectedLength, &expected)) {
    return EBADE;
  }
  const FidMsg fid = ConvertToFidMsg(*table);
  return pelq_client_update_s3bucket_vn(Pointer(client), &fid, &versions, &expected);
}

}  // namespace
}  // namespace kivo::fs::gateway

using namespace kivo::fs::gateway;

// Hosts count words: a member never moves.
static_assert(sizeof gniPelqCalls == 69 * sizeof(void*) &&
              sizeof gniPelqBraskCalls == 8 * sizeof(void*));

// It is constant-initialized, so it is complete before any dynamic initializer runs, yet it isn't
// const: the host writes cgoCallback. A pelq function stands here by itself where its arguments
// need no conversion. Puts and deletes share the functions that destroy, send and set the table,
// as both are mutations.
KIVO_EXPORT constinit GniPelqCalls gniPelqCalls = {
    .cgoCallback = nullptr,
    .pelqConnectionCreate = PelqConnectionCreate,
    .pelqConnectionDestroy = pelq_connection_destroy,
    .pelqAdminCreate = CreateOn<pelq_admin_create, true>,
    .pelqAdminDestroy = pelq_admin_destroy,
    .pelqClientCreate = CreateOn<pelq_client_create, true>,
    .pelqClientDestroy = pelq_client_destroy,
    .pelqColdescCreate = Create<pelq_coldesc_create>,
    .pelqColdescDestroy = pelq_coldesc_destroy,
    .pelqColdescSetMaxVersions = pelq_coldesc_set_maxversions,
    .pelqColdescSetMinVersions = pelq_coldesc_set_minversions,
    .pelqColdescSetTTL = pelq_coldesc_set_ttl,
    .pelqColdescSetInMemory = pelq_coldesc_set_inmemory,
    .pelqTableCreate = PelqTableCreate,
    .pelqTableExists = OnTable<pelq_admin_table_exists>,
    .pelqTableDelete = OnTable<pelq_admin_table_delete>,
    .pelqTableExpire = OnTable<pelq_admin_table_expire>,
    .pelqTableIsOLT = OnTable<pelq_admin_table_isolt>,
    .pelqTableAddColumnFamily = OnTable<pelq_admin_table_add_column_family>,
    .pelqTableModifyColumnFamily = OnTable<pelq_admin_table_modify_column_family>,
    .pelqPutCreate = CreateMutation<pelq_put_create>,
    .pelqPutDestroy = pelq_mutation_destroy,
    .pelqPutSetTableName = OnHandle<pelq_mutation_set_table>,
    .pelqPutSetDurability = pelq_mutation_set_durability,
    .pelqPutSetBufferable = pelq_mutation_set_bufferable,
    .pelqPutAddColumn = OnHandle<pelq_put_add_column>,
    .pelqPutAddTsColumn = OnHandle<pelq_put_add_ts_column>,
    .pelqPutAddDeleteColumn = PelqPutAddDeleteColumn,
    .pelqPutSend = Send<pelq_mutation_send, PelqPutCallback>,
    .pelqGetCreate = Create<pelq_get_create>,
    .pelqGetDestroy = pelq_get_destroy,
    .pelqGetSetTableName = OnHandle<pelq_get_set_table>,
    .pelqGetSetFilter = OnHandle<pelq_get_set_filter>,
    .pelqGetSetNumVersions = pelq_get_set_num_versions,
    .pelqGetSetTimeStamp = pelq_get_set_timestamp,
    .pelqGetSetTimeRange = pelq_get_set_timerange,
    .pelqGetAddColumn = OnHandle<pelq_get_add_column>,
    .pelqGetSend = Send<pelq_get_send, PelqGetCallback>,
    .pelqMultiGetCreate = PelqMultiGetCreate,
    .pelqMultiGetDestroy = pelq_multiget_destroy,
    .pelqMultiGetSetTableName = OnHandle<pelq_multiget_set_table>,
    .pelqMultiGetSetFilter = OnHandle<pelq_multiget_set_filter>,
    .pelqMultiGetSetNumVersions = pelq_multiget_set_num_versions,
    .pelqMultiGetSetTimeStamp = pelq_multiget_set_timestamp,
    .pelqMultiGetSetTimeRange = pelq_multiget_set_timerange,
    .pelqMultiGetAddColumn = OnHandle<pelq_multiget_add_column>,
    .pelqMultiGetSend = Send<pelq_multiget_send, PelqMultiGetCallback>,
    .pelqScannerCreate = CreateOn<pelq_scanner_create, false>,
    .pelqScannerDestroy = pelq_scanner_destroy,
    .pelqScannerSetTable = OnHandle<pelq_scanner_set_table>,
    .pelqScannerSetMaxRows = pelq_scanner_set_num_max_rows,
    .pelqScannerSetNumVersions = pelq_scanner_set_num_versions,
    .pelqScannerSetTimeStamp = pelq_scanner_set_timestamp,
    .pelqScannerSetTimeRange = pelq_scanner_set_timerange,
    .pelqScannerAddFilter = OnHandle<pelq_scanner_set_filter>,
    .pelqScannerAddColumn = OnHandle<pelq_scanner_add_column>,
    .pelqScannerSetStartRowKey = OnHandle<pelq_scanner_set_start_row>,
    .pelqScannerSetEndRowKey = OnHandle<pelq_scanner_set_end_row>,
    .pelqScannerSetNextRowKey = OnHandle<pelq_scanner_set_next_row>,
    .pelqScannerNext = PelqScannerNext,
    .pelqDeleteCreate = CreateMutation<pelq_delete_create>,
    .pelqDeleteDestroy = pelq_mutation_destroy,
    .pelqDeleteSetTable = OnHandle<pelq_mutation_set_table>,
    .pelqDeleteAddColumn = OnHandle<pelq_delete_add_column>,
    .pelqDeleteSetMinSnapId = pelq_delete_set_minsnapid,
    .pelqDeleteSend = Send<pelq_mutation_send, PelqPutCallback>,
    .pelqUpdateObjStoreAttrs = PelqUpdateObjStoreAttrs,
    .pelqGetObjStoreAttrs = PelqGetObjStoreAttrs,
    .pelqUpdateBucketVn = PelqUpdateBucketVn,
};

// The flag only goes from false to true here. A host should set it before it creates mutations,
// since CreateMutation reads it then.
KIVO_EXPORT constinit GniPelqBraskCalls gniPelqBraskCalls = {
    .cgoCallback = nullptr,
    .pelqBraskSetProcAsQuon = [] { g_IsQuon = true; },
    .pelqBraskTableSetAsOLT = OnTable<pelq_admin_table_set_as_olt>,
    .pelqBraskPutCreate = CreateMutation<pelq_put_create_brask>,
    .pelqBraskPutSetGenVersionId = pelq_put_set_generate_versionid,
    .pelqBraskPutSetMinSnapId = pelq_put_set_minsnapid,
    .pelqBraskPutSend = PelqBraskPutSend,
    .pelqBraskDeleteCreate = CreateMutation<pelq_delete_create_brask>,
};
