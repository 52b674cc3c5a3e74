// Java changes rows: through the put buffers, at once where it depends on the row, and in bulk.
#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/bulkload/bulkloader.h"
#include "fs/client/fileclient/cc/java/table/requests.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tableops/row_ops.h"

namespace kivo::fs::java {
namespace {

// This native reports its own failures as positive codes. It names no key and has no beforeFid, so
// its slow line reads like "PutOrDelete() operation for table /t took 900 ms".
constexpr TableRules kPut{.name = "PutOrDeleteRPC",
                          .invalidTable = EINVAL,
                          .invalidLevel = TraceLevel::Debug,
                          .flushFailed = EIO,
                          .timed = "PutOrDelete",
                          .beforeFid = nullptr};
// The 0 keeps the frame away from the sign of lost puts, because FlushPuts reads it itself and
// returns the code it finds instead of a fixed EIO.
constexpr TableRules kFlush{"FlushPuts", EINVAL, TraceLevel::Debug, 0};
constexpr TableRules kAppend{"AppendRPC"};
constexpr TableRules kCheckAndPut{"CheckAndPutOrDeleteRPC"};
constexpr TableRules kUpdateAndGet{
    .name = "UpdateAndGetRPC", .timed = "UpdateAndGet", .beforeTablet = ", tablet "};
constexpr TableRules kIncrement{"IncrementRPC"};
// With flushFailed at 0, As() does no more here than set the user.
constexpr TableRules kGetBulkLoader{.name = "GetBulkLoader", .flushFailed = 0};
constexpr TableRules kBulkAppend{"BulkLoaderAppend", EINVAL, TraceLevel::Debug, 0};
constexpr TableRules kBulkAppendEncoded{"BulkLoaderAppendEncoded", EINVAL, TraceLevel::Debug, 0};
constexpr TableRules kBulkClose{"BulkLoaderClose", -EINVAL, TraceLevel::Debug, 0};

// Returns the code so that callers can log and leave in one statement. It is a positive EINVAL
// even in natives whose other refusals are negative.
int MissingRow(const TableCall& call, const char* operation, bool isBulkLoad = false) {
  JNI_TRACE(
      Err, "%s failed for table %s, error: Mismatch in number of rows in a put request received%s",
      operation, call.table().name().c_str(), isBulkLoad ? (" fid " + call.fidText()).c_str() : "");
  return EINVAL;
}

// The puts of one call, all read before any is handed on.
struct PutList {
  // Deletes only what the buffers did not take: with 5 puts and taken at 3, those at 3 and 4 go.
  // Deleting an earlier one would free a put that belongs to the buffers.
  ~PutList() {
    for (size_t i = taken; i < puts.size(); ++i) delete puts[i];
  }

  // A null array is an error, but an empty one gives 0 and leaves puts empty, so callers that need
  // a row must check for that. On an error the puts read so far stay in the list for the
  // destructor.
  int Read(TableCall& call, const char* operation, Array<KivoPut> array, bool isJson,
           bool forBuffers) {
    if (!array) return MissingRow(call, operation);
    const jsize count = LengthOf(call.env, array);
    puts.reserve(count);
    KivoJniKeyValue cell;
    // Each row gets its own room for local references, so a long array does not pile them up until
    // the native returns.
    jni::LoopFrames frames(call.env, KivoJniPut::kReferences);
    for (jsize i = 0; i < count; ++i) {
      frames.Next();
      const jni::Local<KivoPut> object = ElementOf(call.env, array, i);
      if (!object.get()) return MissingRow(call, operation);
      auto* put = new KivoJniPut;
      // Goes into the list before it is read, so that the destructor also frees a put whose Read
      // fails.
      puts.push_back(put);
      if (int err = put->Read(call.env, object, isJson, &cell)) return err;
      // Only puts meant for the buffers keep their Java object. UpdateAndGetRPC writes its result
      // back itself before it returns.
      if (forBuffers) put->KeepForCallBack(call.env, object);
    }
    // The loop may end with a Java failure still pending; an error here keeps a half-read list
    // from being handed on.
    return call.env.failed() ? ENOMEM : 0;
  }

  std::vector<ApiCommonPut*> puts;
  size_t taken = 0;  // so many belong to the buffers
};

// Serves as both request and reply of one increment: Read copies the Java object's fields, the
// encode methods put them into the message, and processResponse writes the new values into the
// same Java object. It keeps a reference to env and must not outlive the native.
class KivoJniIncrement final : public ApiCommonIncrement {
 public:
  KivoJniIncrement(Env& env, KivoIncrement object) : env_(env), object_(object) {}

  // False means that the object cannot be used, and the native answers -EINVAL without sending
  // anything.
  bool Read(const Inode& table) {
    fields_ = IncFieldsInfo::GetInfo(env_, object_);
    if (!fields_) return false;
    const jbyteArray key = fields_->key.Get(env_, object_);
    key_ = FromJava(env_, key);
    deltas_ = FromJava(env_, fields_->deltas.Get(env_, object_));
    columns_.setMaxVersions = false;
    // Each column needs its own delta, so 3 columns with 2 deltas are refused. The test is on the
    // Java key, not on key_, so null is refused here while an empty array is not.
    return key && columns_.Read(env_, fields_->rowConstraint.Get(env_, object_), table) &&
           !deltas_.empty() && getNumColumns() == columns_.numColumns();
  }

  StringRef getKey() override { return key_; }
  int getNumColumns() override { return static_cast<int>(deltas_.size()); }
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isSkarel) override {
    columns_.encodeRowConstraintMsg(message, isJson, isSkarel);
    // Must follow the encoding by columns_, so that this value is the one that stays in the
    // message.
    message->set_readallcfs(false);
  }
  void encodeIncDeltas(IncrementRequest* req) override {
    // The deltas are held unsigned, and the cast gives back the sign: a Java -1 is held as
    // 18446744073709551615 and goes out as -1.
    for (const uint64_t delta : deltas_) req->add_amount(static_cast<int64_t>(delta));
  }

  // A failed cell does not end the loop. Its value is stored too, so that positions in newValues
  // still match the cells. With statuses 0, 5, 0, 7 Java gets four values and the result is 7, the
  // last failure.
  int processResponse(IncrementResponse* reply) override {
    int err = 0;
    std::vector<uint64_t> values;
    for (const IncrementResponse::Cell& cell : reply->cells()) {
      if (cell.status() != 0) {
        // The value is pushed only after this, so the size is the index of the current cell.
        JNI_TRACE(Err, "Error in increment operation for cell %zu", values.size());
        err = cell.status();
      }
      values.push_back(cell.newvalue());
    }
    fields_->newValues.Set(env_, object_, ToJava(env_, std::span<const uint64_t>(values)));
    fields_->timestamp.Set(env_, object_, reply->timestamp());
    // A failure to store the results in Java's object hides the status of the cells.
    return env_.failed() ? ENOMEM : err;
  }

 private:
  Env& env_;
  const KivoIncrement object_;
  const IncFieldsInfo* fields_ = nullptr;
  std::string key_;
  std::vector<uint64_t> deltas_;
  KivoJniRowConstraint columns_;
};

// ---- Documents

class KivoJniUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  KivoJniUpdateAndGet(Env& env, const UpdateAndGetFieldsInfo& fields, KivoUpdateAndGet object)
      : env_(env), fields_(fields), object_(object) {}

  // A row is good only if both its condition and its update have status 0: of 3 rows with one
  // refused condition, 2 succeed and 1 fails. Failed rows are reported by these counts alone, as
  // the result is 0 either way.
  int processResponse(UpdateAndGetResponse* reply, int) override {
    int good = 0;
    for (const auto& row : reply->rows()) {
      good += row.condition_status() == 0 && row.update_status() == 0;
    }
    fields_.numSuccess.Set(env_, object_, good);
    fields_.numFailed.Set(env_, object_, reply->rows_size() - good);
    return 0;
  }
  void setConditionSuccess(bool held) override {
    fields_.conditionSuccess.Set(env_, object_, held);
  }
  void setStatus(int status) override { fields_.status.Set(env_, object_, status); }
  void setUpdateStatus(int status) override { setStatus(status); }
  // Java's field is a boolean, so the code itself is lost: 0 becomes true and anything else false.
  void setConditionStatus(int status) override { setConditionSuccess(status == 0); }

 private:
  Env& env_;
  const UpdateAndGetFieldsInfo& fields_;
  const KivoUpdateAndGet object_;
};

// In what the three natives for documents differ.
struct DocumentRules {
  TableRules call;
  const char* notJson;
  const char* operation;     // as the line about a bad key has it
  const char* badCounts;     // with those of records and ids
  const char* badCondition;  // with the fid and isDelete
  bool isMutationRecord;
};
constexpr char kBadCounts[] =
    "Invalid list of family ids/record mutations, recs=%zu and familyList has %zu";
// Also used for a bad record, where the fid is the only argument, so the text must not gain a
// second place. As badCondition it gets isDelete as well, and has no place to print it.
constexpr char kBadMutation[] = "Invalid mutation for update operation %s - 0";
constexpr DocumentRules kReplace{
    {"CheckAndReplaceOrDeleteRPC"},
    "CheckAndReplaceOrDeleteRPC not supported for non-json table %s",
    "checkAndReplace/Delete",
    "Invalid list of family ids - expected%zu, but familyList has %zu",
    "Invalid condition for checkAndReplaceDec operation %s - 0 isDel=%d",
    false};
constexpr DocumentRules kMutate{
    {"CheckAndMutate"}, "CheckAndMutate not supported for non-json table %s",
    "checkAndMutate",   kBadCounts,
    kBadMutation,       true};
constexpr DocumentRules kUpdate{
    {"updateRecord"}, "updateRecord not supported for non-json table %s",
    "updateRecord",   kBadCounts,
    kBadMutation,     true};

// Holds Java's own references without copying, so it is good only while the native that filled it
// runs. The natives fill it by position, which makes the order of the fields part of their code.
struct DocumentArguments {
  ByteBuffer key;
  Array<ByteBuffer> records;
  jintArray familyIds;
  jbyteArray rowConstraint;
  ByteBuffer condition;
  bool shouldFlush;
  bool isDelete;
  KivoUpdateAndGet outcome;
  UserInfo userInfo;
};

// Only null, or a direct buffer, may say "nothing".
bool ReadRecord(Env& env, ByteBuffer buffer, BufferBytes* record) {
  return record->Read(env, buffer) && (!buffer || record->isDirect() || !record->bytes().empty());
}

// Checks all input before the request is made. The request only refers to the bytes read here, so
// key, condition, records and toReadBack have to live until the RPC returns.
int UpdateDocument(TableCall& call, const DocumentRules& rules, const DocumentArguments& given) {
  Env& env = call.env;
  BufferBytes key, condition;
  if (!key.Read(env, given.key) || key.bytes().empty()) {
    JNI_TRACE(Err, "Invalid key for %s operation %s - 0", rules.operation, call.fidText().c_str());
    return -EINVAL;
  }
  const std::vector<uint32_t> numbers = FromJava(env, given.familyIds);
  const std::vector<int> ids(numbers.begin(), numbers.end());
  const size_t numRecords = LengthOf(env, given.records);
  // Only a delete may come with null instead of an array of records. With two family ids, refs
  // then holds two empty entries. An array that is present must match the ids in length, even for
  // a delete.
  if (numRecords != ids.size() && (given.records || !given.isDelete)) {
    JNI_TRACE(Err, rules.badCounts, numRecords, ids.size());
    return -EINVAL;
  }
  // Sized once and never grown, because refs point at the bytes of its elements.
  std::vector<BufferBytes> records(numRecords);
  std::vector<StringRef> refs(ids.size());
  // Room for one reference to each buffer plus 16 others: 100 records ask for 116, and 10000 for
  // 4112 because of the cap. The frame must last through the RPC, since bytes of a direct buffer
  // are not copied.
  const LocalFrame frame(env, 16 + std::min<size_t>(numRecords, 4096));  // keeps direct buffers
  for (size_t i = 0; i < numRecords; ++i) {
    const jobject buffer = env.Use(&JNIEnv::GetObjectArrayElement, given.records, i);
    if (!ReadRecord(env, static_cast<ByteBuffer>(buffer), &records[i])) {
      JNI_TRACE(Err, kBadMutation, call.fidText().c_str());
      return -EINVAL;
    }
    refs[i] = records[i].bytes();
  }
  if (!ReadRecord(env, given.condition, &condition)) {
    JNI_TRACE(Err, rules.badCondition, call.fidText().c_str(), given.isDelete);
    return -EINVAL;
  }
  const std::string toReadBack = FromJava(env, given.rowConstraint);
  const UpdateAndGetFieldsInfo* fields = UpdateAndGetFieldsInfo::GetInfo(env, given.outcome);
  // The ids and the row constraint are read above without a check of their own, so a Java failure
  // from them is caught here, before anything is sent.
  if (!fields || env.failed()) return -EINVAL;
  KivoJniUpdateAndGet outcome(env, *fields, given.outcome);
  return apiCommonUpdateAndGetRPC(&outcome, call.table(), given.shouldFlush, key.bytes(),
                                  DocumentUpdate{.recordRefs = refs,
                                                 .mutationsFamilyIds = ids,
                                                 .serRowConstraint = toReadBack,
                                                 .condRef = condition.bytes(),
                                                 .isDelete = given.isDelete,
                                                 .isMutationRecord = rules.isMutationRecord});
}

int ChangeDocument(JNIEnv* jniEnv, const DocumentRules& rules, jlong filePtr,
                   const DocumentArguments& given) {
  TableCall call(jniEnv, rules.call, filePtr);
  // For an invalid handle isJson() is false as well, but Require then stays silent and the code
  // for the handle remains.
  call.Require(call.isJson(), -EOPNOTSUPP, rules.notJson);
  // Null records pass here for a delete, and for mutations, where UpdateDocument compares the
  // counts: null with one family id fails there with -EINVAL.
  call.Require(given.records || given.isDelete || rules.isMutationRecord, -EINVAL,
               "Invalid empty object being inserted in CheckAndReplace request for table %s");
  return call.As(given.userInfo).Run([&] { return UpdateDocument(call, rules, given); });
}

// ---- Bulk loads

using HeldLoader = OnTable<BulkLoader>;

int TooLarge(const TableCall& call, size_t rowSize) {
  JNI_TRACE(Err, "BulkLoaderAppend failed for table %s, error: rowSize %zu > max supported %d",
            call.table().name().c_str(), rowSize, INT32_MAX);
  return E2BIG;
}

// `records` has one for each family that a row can have.
int AppendEncoded(TableCall& call, BulkLoader& loader, EncodedRow object, BufferBytes* records,
                  BulkLoadRow* row) {
  Env& env = call.env;
  const EncodedRowFields* of = EncodedRowFields::GetInfo(env, object);
  if (!of) return MissingRow(call, "BulkLoaderAppendEncodedEncoded", true);
  const jbyteArray jkey = of->key.Get(env, object);
  const std::string key = FromJava(env, jkey);
  const std::vector<uint32_t> ids = FromJava(env, of->familyIdList.Get(env, object));
  const Array<ByteBuffer> buffers = of->recordList.Get(env, object);
  const jint count = of->nFamilies.Get(env, object);
  // The loop indexes ids, buffers, records and famInfos by this count, so it must fit them all.
  // Longer lists are allowed: with a count of 2 and three ids, the third is ignored.
  if (!jkey || count < 0 || count > BulkLoadRow::kMaxFamilies || count > std::ssize(ids) ||
      count > LengthOf(env, buffers)) {
    return EINVAL;
  }
  // Read once, so that all families of the row carry the same time.
  const auto now = static_cast<int64_t>(WallMillis());
  size_t rowSize = key.size();
  for (jint i = 0; i < count; ++i) {
    const auto buffer =
        static_cast<ByteBuffer>(env.Use(&JNIEnv::GetObjectArrayElement, buffers, i));
    if (!ReadRecord(env, buffer, &records[i])) {
      JNI_TRACE(Err, "Invalid record for bulk append operation for fam index=%d", i);
      return -EINVAL;
    }
    // Null passes ReadRecord and gets these fixed bytes instead, which count towards the size of
    // the row like others.
    const StringRef bytes = buffer ? records[i].bytes() : jsondeleteCFBuf();
    row->famInfos[i] = {static_cast<int32_t>(ids[i]), static_cast<int32_t>(bytes.size()), bytes};
    row->famInfos[i].timeRange.Add(now);
    rowSize += bytes.size();
  }
  if (env.failed()) return EINVAL;
  // The sum is kept in size_t and tested before the row is handed on: two records of 1.5 GiB each
  // fit an int32_t, but their 3 GiB do not.
  if (rowSize > INT32_MAX) return TooLarge(call, rowSize);
  row->key = key;
  row->nFam = count;
  return loader.AppendRow(*row);
}

}  // namespace

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_PutOrDeleteRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, Array<KivoPut> putArray, jboolean shouldBlock, jboolean shouldFlush,
            jboolean isRowMut, UserInfo userInfo) {
  TableCall call(jniEnv, kPut, filePtr);
  return call.As(userInfo).Run([&] {
    Inode& table = call.table();
    PutList list;
    const int bad = list.Read(call, "PutRowMut", putArray, table.json(), /*forBuffers=*/true);
    // An empty array is a success with nothing to send.
    if (bad != 0 || list.puts.empty()) return bad;
    // Braces refuse to narrow a jboolean to bool, hence the comparisons with 0.
    const PutOrDeleteOptions options{shouldFlush != 0, shouldBlock != 0, isRowMut != 0};
    // The list learns through taken how many puts have passed to the buffers, so that after an
    // error its destructor still frees just the others.
    if (int err = apiCommonPutOrDelete(list.puts, table, options, &list.taken)) return err;
    // As() cleared the sign before the work, so one found now was raised since then and would
    // otherwise wait for a later call.
    return table.check_and_clear_periodic_flush() != 0 ? EIO : 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_FlushPuts, jclass, jlong /*clntPtr*/,
            jlong filePtr) {
  TableCall call(jniEnv, kFlush, filePtr);
  return call.Run([&] {
    const int lost = call.table().check_and_clear_periodic_flush();
    // Puts that were already lost are reported first, and this call then starts no flush.
    return lost != 0 ? lost : apiCommonFlushPuts(call.table());
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_AppendRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, KivoPut putObj, jboolean needResult, jboolean shouldFlush,
            UserInfo userInfo) {
  TableCall call(jniEnv, kAppend, filePtr);
  call.Require(putObj, -EINVAL, "Invalid Append request for table %s");
  call.Require(!call.isJson(), -EOPNOTSUPP, "Append is not allowed on json type table %s");
  return call.As(userInfo).Run([&] {
    KivoJniPut put;
    put.setNeedResult(needResult);
    if (int err = put.ReadAppend(call.env, putObj)) return err;
    if (int err = apiCommonAppend(&put, call.table(), shouldFlush, needResult)) return err;
    // Java's object is changed only after a success and only if it asked for the result.
    if (needResult) put.WriteBack(call.env, putObj);
    return 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_CheckAndPutOrDeleteRPC, jclass,
            jlong /*clntPtr*/, jlong filePtr, jbyteArray jkey, jboolean useCf, jint familyid,
            jbyteArray jcolumn, jbyteArray jvalue, KivoPut putObj, jboolean shouldFlush,
            UserInfo userInfo) {
  static constexpr char kInvalid[] = "Invalid CheckAndPutOrDelete request for table %s";
  TableCall call(jniEnv, kCheckAndPut, filePtr);
  call.Require(!call.isJson(), -EOPNOTSUPP, "CheckAndPutOrDelete not supported for json table %s");
  call.Require(jkey && putObj, -EINVAL, kInvalid);
  return call.As(userInfo).Run([&] {
    Env& env = call.env;
    const std::string key = FromJava(env, jkey), column = FromJava(env, jcolumn),
                      value = FromJava(env, jvalue);
    CellCheck check;
    // A jint cannot be null, so useCf tells whether the family counts. Column and value tell by
    // null: a null jvalue leaves check.value unset, while an empty array sets it to an empty
    // string.
    if (useCf) check.familyId = familyid;
    if (jcolumn) check.column = column;
    if (jvalue) check.value = value;
    KivoJniPut put;
    KivoJniKeyValue cell;
    const LocalFrame frame(env, KivoJniPut::kReferences);
    // Whatever code Read gives, Java gets -EINVAL.
    if (put.Read(env, putObj, /*isJson=*/false, &cell) != 0) {
      JNI_TRACE(Err, kInvalid, call.table().name().c_str());
      return -EINVAL;
    }
    put.setStatus(0);  // Java's object may still have that of an earlier call
    const int err = apiCommonCheckAndPutOrDeleteRPC(&put, call.table(), shouldFlush, key, check);
    // Done after a failure too, so that Java's object shows the status of this call.
    put.WriteBack(env, putObj);
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_UpdateAndGetRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, jbyteArray jkey, jboolean /*useCf*/, jboolean checkForNonExist,
            KivoRowConstraint jCheckConstraint, jbyteArray jfilter, Array<KivoPut> putArray,
            jboolean shouldFlush, UserInfo userInfo) {
  TableCall call(jniEnv, kUpdateAndGet, filePtr);
  // Checks for lost puts before the arguments, so that their loss is reported even if the request
  // is malformed. As() alone would come too late for that.
  call.CheckFlushes().Require(jkey, -EINVAL,
                              "Invalid UpdateAndGet request for table %s, missing row key");
  call.Require(!checkForNonExist || !jfilter, -EINVAL,
               "Invalid UpdateAndGet request for table %s, filter should not be set when check for "
               "lack of column");
  return call.As(userInfo).Run([&] {
    Env& env = call.env;
    const std::string key = FromJava(env, jkey), filter = FromJava(env, jfilter);
    // Has to be kept by the call: the slow line is written in Finish, after the strings of this
    // lambda are gone.
    call.NameTabletOf(key);
    KivoJniRowConstraint columns;
    // A request without rows is refused here, which is what makes puts[0] below valid.
    if (LengthOf(env, putArray) == 0 || !columns.Read(env, jCheckConstraint, call.table())) {
      return -EINVAL;
    }
    PutList list;
    // These puts never go to the buffers. taken stays 0, so the list deletes them all once the RPC
    // is over.
    if (int err = list.Read(call, "UpdateAndGet", putArray, false, false)) return err;
    const int err = apiCommonUpdateAndGetRPC(list.puts, call.table(), shouldFlush, key,
                                             RowCheck{&columns, checkForNonExist != 0, filter});
    // Only the first put carries the result back to Java, and it does so after an error too.
    static_cast<KivoJniPut*>(list.puts[0])->WriteBack(env, ElementOf(env, putArray, 0));
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_IncrementRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, KivoIncrement incrObj, jboolean shouldFlush, UserInfo userInfo) {
  TableCall call(jniEnv, kIncrement, filePtr);
  call.Require(incrObj, -EINVAL, "Empty increment object received for table %s");
  call.Require(!call.isJson(), -EOPNOTSUPP, "Increment is not allowed on json type table %s");
  return call.As(userInfo).Run([&] {
    KivoJniIncrement increment(call.env, incrObj);
    // The object is read in full before the request, so a malformed one changes nothing in the
    // table.
    if (!increment.Read(call.table())) return -EINVAL;
    return apiCommonIncrement(&increment, call.table(), shouldFlush);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_CheckAndReplaceOrDeleteRPC, jclass,
            jlong /*clntPtr*/, jlong filePtr, ByteBuffer jkey, Array<ByteBuffer> serRecords,
            jintArray recordFamilyIds, jbyteArray serRowConstraint, ByteBuffer condition,
            jboolean shouldFlush, jboolean isDelete, KivoUpdateAndGet muag, UserInfo userInfo) {
  // Filled by position: shouldFlush and isDelete are both bool, so swapping them would still
  // compile.
  return ChangeDocument(jniEnv, kReplace, filePtr,
                        {jkey, serRecords, recordFamilyIds, serRowConstraint, condition,
                         shouldFlush != 0, isDelete != 0, muag, userInfo});
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_CheckAndMutateRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, ByteBuffer jkey, Array<ByteBuffer> recordMutations,
            jintArray mutationsFamilyIds, jbyteArray serRowConstraint, ByteBuffer condition,
            jboolean shouldFlush, KivoUpdateAndGet muag, UserInfo userInfo) {
  // isDelete is false, so records may be null only if there are no family ids either.
  return ChangeDocument(jniEnv, kMutate, filePtr,
                        {jkey, recordMutations, mutationsFamilyIds, serRowConstraint, condition,
                         shouldFlush != 0, false, muag, userInfo});
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_UpdateRecordRPC, jclass, jlong /*clntPtr*/,
            jlong filePtr, ByteBuffer jkey, Array<ByteBuffer> recordMutations, jintArray jfamilyIds,
            jbyteArray serRowConstraint, jboolean shouldFlush, KivoUpdateAndGet muag,
            UserInfo userInfo) {
  // The null in fifth place is the condition, which this native does not take; ReadRecord lets
  // null pass.
  return ChangeDocument(jniEnv, kUpdate, filePtr,
                        {jkey, recordMutations, jfamilyIds, serRowConstraint, nullptr,
                         shouldFlush != 0, false, muag, userInfo});
}

// A user who is refused gets the code in the place of a handle.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoTableTools_GetBulkLoader, jclass, jlong /*clntPtr*/,
            jlong filePtr, jbyteArray jtableUuidForPuts, UserInfo userInfo) {
  TableCall call(jniEnv, kGetBulkLoader, filePtr);
  // An invalid table gives 0, not its code.
  if (!call.ok()) return 0;
  const std::string uuid = FromJava(call.env, jtableUuidForPuts);
  jlong handle = 0;
  const bool mayCall = call.As(userInfo).ok();
  const int err = call.Run([&] {
    auto loader = std::make_shared<HeldLoader>(call.file());
    if (int err = loader->thing.Init(*call.file().client, call.table(), uuid)) {
      JNI_TRACE(Err, "Failed to init bulkloader for table %s, error = %s(%d) fid %s",
                call.table().name().c_str(), STRERROR(err), err, call.fidText().c_str());
      return err;
    }
    // Only a loader whose Init succeeded gets a handle. A failed one ends with its shared_ptr, and
    // handle stays 0.
    handle = HeldLoader::Hold(std::move(loader));
    return 0;
  });
  // Java must not take an error for a handle, so only a negative code gets through: a refusal of
  // -13 is returned as it is, while 13 becomes 0. If the user was accepted but Init failed, the
  // result is 0.
  return mayCall ? handle : std::min(err, 0);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_BulkLoaderAppend, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong bulkLoaderPtr, Array<KivoPut> putArray, UserInfo userInfo) {
  TableCall call(jniEnv, kBulkAppend, filePtr);
  // This reference keeps the loader alive to the end of the call, even if another thread closes it
  // meanwhile.
  const HeldLoader::Ref loader = HeldLoader::Find(bulkLoaderPtr, filePtr);
  call.Require(loader.get(), EINVAL, "JNI BulkLoaderAppend, Invalid bulkLoaderId for table %s");
  call.Require(!call.isJson(), EINVAL, "BulkLoaderAppend not supported for json table %s");
  return call.As(userInfo).Run([&] {
    const jsize count = LengthOf(call.env, putArray);
    KivoJniKeyValue cell;
    BulkLoadRow row;
    jni::LoopFrames frames(call.env, KivoJniPut::kReferences);
    // Rows go to the loader one at a time, unlike those in a PutList. If the third of five is bad,
    // the first two have already been appended.
    for (jsize i = 0; i < count; ++i) {
      frames.Next();
      const jni::Local<KivoPut> object = ElementOf(call.env, putArray, i);
      if (!object.get()) return MissingRow(call, "BulkLoaderAppend", true);
      KivoJniPut put;
      if (int err = put.Read(call.env, object, /*isJson=*/false, &cell)) {
        // Read does not tell the size, so the line shows the smallest one over the limit,
        // 2147483648. The sum is made in size_t because it would overflow an int.
        return err == E2BIG ? TooLarge(call, size_t{INT32_MAX} + 1) : err;
      }
      if (put.isRowDelete() || put.Describe(&row) != 0) return EINVAL;
      if (int err = loader->thing.AppendRow(row)) return err;
    }
    // An empty array is an error here, though PutOrDeleteRPC accepts one.
    return count == 0 ? EINVAL : 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_BulkLoaderAppendEncoded, jclass,
            jlong /*clntPtr*/, jlong filePtr, jlong bulkLoaderPtr, Array<EncodedRow> putArray) {
  TableCall call(jniEnv, kBulkAppendEncoded, filePtr);
  const HeldLoader::Ref loader = HeldLoader::Find(bulkLoaderPtr, filePtr);
  call.Require(loader.get(), EINVAL,
               "JNI BulkLoaderAppendEncoded, Invalid bulkLoaderId for table %s");
  return call.Run([&] {
    const jsize count = LengthOf(call.env, putArray);
    // Lives outside the loop and is used again for each row; AppendEncoded hands a row on before
    // the next one overwrites it.
    BufferBytes records[BulkLoadRow::kMaxFamilies];
    BulkLoadRow row;
    for (jsize i = 0; i < count; ++i) {
      // Drops the row's references after each round, with room for one buffer per family and 16
      // others.
      const LocalFrame frame(call.env, 16 + BulkLoadRow::kMaxFamilies);
      const jni::Local<EncodedRow> object = ElementOf(call.env, putArray, i);
      if (int err = AppendEncoded(call, loader->thing, object, records, &row)) return err;
    }
    // Only null is refused; unlike in BulkLoaderAppend, an empty array succeeds.
    return putArray ? 0 : EINVAL;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_BulkLoaderClose, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong bulkLoaderPtr) {
  const HeldLoader::Ref loader = HeldLoader::Find(bulkLoaderPtr, filePtr);
  // The table comes from the loader, so closing works even after Java has closed its own handle of
  // the table. Without a loader the empty HeldFile makes the constructor fail with -EINVAL.
  TableCall call(jniEnv, kBulkClose, loader ? loader->file : HeldFile());
  // Take gives the loader to one caller only, so if two threads close it, one finishes the load
  // and the other gets -EINVAL. The reference from Find keeps it alive while it finishes.
  return call.Run(
      [&] { return HeldLoader::Take(bulkLoaderPtr) ? loader->thing.FinishBulkLoad() : -EINVAL; });
}

}  // namespace kivo::fs::java
