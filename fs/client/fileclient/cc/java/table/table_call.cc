/*
 * Frames a native's work on an open table: the constructor turns down an unusable handle, the
 * steps chained after it may add refusals of their own, and Run does the work only if nothing
 * failed before. The first code stays in err_ and becomes the result, so the order of the steps
 * decides which failure Java hears of. Finish sees only calls whose work ran; it drops a stale
 * path from the client's cache, writes the slow-call line and turns a pending Java failure into an
 * error. The natives below that ask about a table neither set a user nor consume the sign of lost
 * puts.
 */
#include "fs/client/fileclient/cc/java/table/table_call.h"

#include "fs/client/fileclient/cc/java/user.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableops/admin.h"

namespace kivo::fs::java {

TableCall::TableCall(JNIEnv* jniEnv, const TableRules& rules, HeldFile file)
    : env(jniEnv), rules_(rules), file_(std::move(file)) {
  // Tested before the inode is touched. The code is positive here even for natives whose
  // invalidTable is negative.
  if (IsForkedChild()) {
    err_ = ENOTCONN;
  } else if (!file_.inode || !table().IsTable()) {
    err_ = rules.invalidTable;
    // fidText() reads through the inode, so without one the line needs a fixed text.
    JNI_TRACE_AT(rules.invalidLevel, "Invalid operation %s on %s", rules.name,
                 file_.inode ? fidText().c_str() : "0.0.0");
  } else {
    JNI_TRACE(Debug, "-- Enter JNI %s -- table %s, fid = %s", rules.name, table().name().c_str(),
              fidText().c_str());
  }
}

void TableCall::Require(bool condition, int otherwise, const char* line) {
  // Callers evaluate the condition even on a failed call. There isJson() is false, so
  // Require(isJson(), ...) would fail again; the test of ok() keeps the first code and keeps
  // table() from being used without an inode.
  if (condition || !ok()) return;
  JNI_TRACE(Err, line, table().name().c_str());
  err_ = otherwise;
}

TableCall& TableCall::CheckFlushes() {
  // The query also clears the sign, so flushFailed is tested first: a native with 0 there must
  // leave it for another call.
  if (ok() && rules_.flushFailed != 0 && table().check_and_clear_periodic_flush() != 0) {
    err_ = rules_.flushFailed;
  }
  return *this;
}

TableCall& TableCall::As(UserInfo userInfo) {
  // Lost puts outrank a refused user, and err_ is still 0 when the next line overwrites it.
  if (!CheckFlushes().ok()) return *this;
  err_ = SetThreadUser(env, file_.client.get(), userInfo);
  if (err_ != 0) JNI_TRACE(Err, "Error setting thread user: %s(%d)", STRERROR(err_), err_);
  return *this;
}

int TableCall::Finish(int err, long slowMillis) {
  if (err == ESTALE && !table().name().empty()) file_.client->DeletePathFromCache(table().name());
  if (slowMillis != 0) {
    const TabletRef tablet = firstKey_ ? table().CachedTabletEntry(*firstKey_) : nullptr;
    // With the rules of UpdateAndGet, fid F and tablet T give " with fid F, tablet T". A null
    // beforeFid leaves the fid out.
    std::string where = rules_.beforeFid ? rules_.beforeFid + fidText() : "";
    if (tablet) where += rules_.beforeTablet + tablet->fid.Text();
    JNI_TRACE(Err, "%s() operation for table %s%s took %ld ms", rules_.timed,
              table().name().c_str(), where.c_str(), slowMillis);
  }
  JNI_TRACE(Debug, "-- Exit JNI %s -- table %s, error = %d", rules_.name, table().name().c_str(),
            err);
  // An error from the work wins; -1 appears only where the work gave 0 but a Java failure is
  // pending.
  return err == 0 && env.failed() ? -1 : err;
}

// ---- The natives that only ask about the table

namespace {

constexpr TableRules Asking(const char* name) {
  return {.name = name, .invalidLevel = TraceLevel::Debug, .flushFailed = 0};
}
constexpr TableRules kGetSchema = Asking("GetSchema");
constexpr TableRules kGetLastUpdateTime = Asking("GetLastUpdateTime");
constexpr TableRules kFreeArena = Asking("FreeArena");
constexpr TableRules kHasSecondaryIndex = Asking("HasSecondaryIndex");
constexpr TableRules kGetColumnFamilyName = Asking("GetColumnFamilyName");
constexpr TableRules kGetColumnFamilyId = Asking("GetColumnFamilyId");

}  // namespace

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoTableTools_GetSchema, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong version) {
  TableCall call(jniEnv, kGetSchema, filePtr);
  if (!call.ok()) return nullptr;
  // A negative version counts as 0, so -1 asks the same as 0.
  const std::string bytes =
      call.table().GetSerializedSchemaBytesIfNewer(std::max<jlong>(version, 0));
  if (bytes.empty()) return nullptr;
  const jbyteArray schema = jni::BytesToJava(call.env, bytes);
  if (!schema) JNI_TRACE(Err, "Failed to allocate jni byte array of size %zu", bytes.size());
  return schema;
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoTableTools_GetLastUpdateTime, jclass, jlong filePtr) {
  const TableCall call(jniEnv, kGetLastUpdateTime, filePtr);
  return call.ok() ? apiCommonGetLastUpdateTime(call.table()) : 0;
}

// Rows are copied into Java's arrays, so a get leaves no arena to be freed.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_FreeArena, jclass, jlong /*clntPtr*/,
            jlong filePtr, jlong /*arenaPtr*/) {
  return TableCall(jniEnv, kFreeArena, filePtr).Run([] { return 0; });
}

KIVO_NATIVE(jboolean, Java_com_kivo_fs_jni_KivoTableTools_HasSecondaryIndex, jclass,
            jlong /*clntPtr*/, jlong filePtr) {
  const TableCall call(jniEnv, kHasSecondaryIndex, filePtr);
  return call.ok() && call.table().hasSecondaryIndex();
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoTableTools_GetColumnFamilyName, jclass,
            jlong /*clntPtr*/, jlong filePtr, jint id, ErrorValue errorValue) {
  TableCall call(jniEnv, kGetColumnFamilyName, filePtr);
  // Stays empty if the call fails before its work, so Java then gets null and finds the code in
  // errorValue.
  std::optional<std::string> name;
  const int err = call.Run([&] {
    name = apiCommonGetFamilyName(call.table(), id);
    return name ? 0 : ENOENT;
  });
  FillErrorAndTrailPath(call.env, err, errorValue);
  return name ? ToJava(call.env, *name) : nullptr;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoTableTools_GetColumnFamilyId, jclass, jlong /*clntPtr*/,
            jlong filePtr, jstring jcfname, ErrorValue errorValue) {
  TableCall call(jniEnv, kGetColumnFamilyId, filePtr);
  const Chars name(call.env, jcfname);
  int id = 0;
  const int err = call.Run(
      [&] { return name.isNull() ? EINVAL : apiCommonGetFamilyId(call.table(), name, &id); });
  FillErrorAndTrailPath(call.env, err, errorValue);
  return err == 0 ? id : 0;
}

}  // namespace kivo::fs::java
