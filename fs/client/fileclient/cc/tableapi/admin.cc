/*
 * Makes, changes and deletes tables and their column families for C callers, and ends admin
 * handles. Calls on a table go through OnTable, which checks the pointers, maps the name to a path
 * and runs the work as the connection's user. Column descriptors gather attributes in memory, and
 * these are sent when a table is created or a family is added or modified. An admin handle counts
 * its asynchronous operations under its lock. Destroy marks the handle, and once the count is zero
 * the pool runs doWork, which calls back and deletes it.
 */
#include "fs/client/fileclient/cc/tableapi/admin.h"

#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/proto/dbserver.pb.h"
#include "include/kivo/gni.h"
#include "include/kivo/hb.h"

namespace kivo::fs {

// The lock is held over both the queueing and the count. A worker may finish the operation at
// once, but its ReplEnded then waits for the lock and finds the operation counted. Without that
// the count could fall to -1. A refused operation adds 0, as queued is false.
bool KivoDBAdminHandle::enqueueRepl(ClientAsyncHandle* op) {
  const std::lock_guard lock(adminHandleMtx_);
  const bool queued = KivoThreadPool::EnqueueHandle(op, /*failIfQueueFull=*/true);
  numOutStandingAsyncRequests_ += queued;
  return queued;
}

// The last operation to end after a Destroy queues the handle itself. With two outstanding, the
// first call takes the count from 2 to 1 and returns, and the second takes it to 0 and queues.
// Before a Destroy, reaching 0 does nothing.
void KivoDBAdminHandle::ReplEnded() {
  std::unique_lock lock(adminHandleMtx_);
  if (--numOutStandingAsyncRequests_ > 0 || !destroyed_) return;
  // Unlocked first, because a worker may run doWork as soon as the handle is queued, and that
  // deletes the mutex along with the handle.
  lock.unlock();
  KivoThreadPool::EnqueuePastLimit(this);
}

int KivoDBAdminHandle::Destroy(hb_admin_disconnection_cb cb, void* context) {
  std::unique_lock lock(adminHandleMtx_);
  // Tests and sets the mark in one step under the lock, so a second call gets EINVAL and leaves
  // the first one's callback and context as they are.
  if (std::exchange(destroyed_, true)) {
    lock.unlock();
    KTRACE(LibHdfsApi, Warn,
           "An asynchronous disconnect operation is already in progress. The results of this "
           "destroy operation will be non-deterministic");
    return EINVAL;
  }
  // Stored before the handle can be queued, as doWork reads both without taking the lock.
  disconnectCb_ = cb;
  userContext_ = context;
  // With operations outstanding, the last ReplEnded queues the handle in place of this call. Both
  // decide under the lock, so the handle is queued once. The 0 means that the end is under way,
  // not that it has happened.
  if (numOutStandingAsyncRequests_ > 0) return 0;
  lock.unlock();
  KivoThreadPool::EnqueuePastLimit(this);
  return 0;
}

// Runs on a pool thread when no counted operation is left. The callback is given this handle, so
// the delete has to follow it. The delete also drops the reference to the connection, which
// therefore outlives the callback.
void KivoDBAdminHandle::doWork() {
  pelqConn->removeAdminHandle();
  FlushTraceOutput();
  if (disconnectCb_) disconnectCb_(0, this, userContext_);
  delete this;
}

namespace {

constexpr char kNoAdmin[] = "admin handle is NULL";
constexpr char kNoDescriptor[] = "column descriptor handle is NULL";

// Names that the client remembers may have been given to something else since.
constexpr LocateOptions kAsItIsNow{.resolveLast = false, .skipCache = true};

// What a pelq_columndesc points to. The name is cut at its first NUL, so the four bytes "cf\0x"
// give "cf". Without a NUL, find returns npos and the whole name is taken. The string is a copy,
// so the caller's buffer may go afterwards.
struct KivoDBColDescHandle final : KivoDBHandle {
  explicit KivoDBColDescHandle(StringRef name)
      : KivoDBHandle(PELQ_HANDLE_TYPE::COLDESC), familyName(name.substr(0, name.find('\0'))) {}

  const std::string familyName;
  ColumnFamilyAttr schFamily;
};

// The cast is unchecked: desc must be non-null and come from pelq_coldesc_create. Callers here
// test for null first.
KivoDBColDescHandle& Family(pelq_columndesc desc) {
  return *static_cast<KivoDBColDescHandle*>(desc);
}

// Runs set on the descriptor's own schema, so the change stays in memory. Asking for the mutable
// message marks it as present, and attributes that were not set stay unset. A table made earlier
// from this descriptor does not change.
template <class Set>
int32_t SetAttribute(pelq_columndesc desc, Set set) {
  return Checked({{!desc, kNoDescriptor}},
                 [&] { set(*Family(desc).schFamily.mutable_schfamily()); });
}

// Does something with a table's path, as the connection's user.
template <class Work>
int32_t OnTable(pelq_admin_t admin, const char* table, Work work) {
  return Checked({{!admin, kNoAdmin}, {!table, "tableName is NULL"}}, [&] {
    // Has to live as long as path is used, since path is just a reference and may point into it.
    // The work gets a string of its own.
    std::string mapped;
    StringRef path;
    if (int err = MapTableName(table, &mapped, &path)) return err;
    KivoDBConnectionHandle& connection = *static_cast<KivoDBAdminHandle*>(admin)->pelqConn;
    return AsUser(connection.kivoUserInfo, *connection.kivClient,
                  [&] { return work(connection, std::string(path)); });
  });
}

int FamilyFailed(const char* table, int err) {
  KTRACE(LibHdfsApi, Err, "Failed to create column family on table %s, err: %s%d)", table,
         STRERROR(err), err);
  return err;
}

// Gives 0 with table->fid filled, whether the table was just made or was there before. The
// attributes are filled by the lookup alone, so after a fresh creation they are not to be relied
// on.
int CreateOrFind(const ClientLease& client, const std::string& path, Located* table) {
  // Set here because a successful creation returns without calling Locate, and the caller goes on
  // to use table->client.
  table->client = client;
  int err = apiCommonCreateTable(*client, path, &table->fid, nullptr, 0644, nullptr, nullptr);
  if (err != EEXIST) {
    if (err != 0) {
      KTRACE(LibHdfsApi, Err, "CreateTable failed with error: %s(%d)", STRERROR(err), err);
    }
    return err;
  }
  // The path is taken, so what is there now has to be looked up, past the client's cache. A table
  // counts as success. Anything else at that path, such as a plain file, gives back EEXIST.
  err = Locate(client, path, table, kAsItIsNow);
  // A fid with cid 0 is not accepted as an answer, even though the lookup itself succeeded.
  if (err == 0 && table->fid.cid == 0) err = EIO;
  if (err == 0) return table->attr.IsTable() ? 0 : EEXIST;
  KTRACE(LibHdfsApi, Err, "CreateTable lookup table attr failed with error: %s(%d)", STRERROR(err),
         err);
  return err;
}

// Adds a family or modifies one, as isNew says. Both ways need the table's fid, so the table is
// opened as the connection's user. The descriptor is read, not changed, and can be used for
// further tables.
int32_t ChangeFamily(pelq_admin_t admin, const char* name, pelq_columndesc desc, bool isNew) {
  return OnTable(admin, name, [&](KivoDBConnectionHandle& connection, const std::string& path) {
    // Tested in here, so that a null admin or table name is reported before a null descriptor.
    if (int err = Refuse({{!desc, kNoDescriptor}})) return err;
    // Comes before the change, so the connection drops what it knew of the table even when the
    // steps below fail.
    connection.expireTable(path);
    KivClient& client = *connection.kivClient;
    InodeRef table;
    if (int err = OpenTableAs(connection.kivoUserInfo, client, path, &table)) return err;
    const KivoDBColDescHandle& family = Family(desc);
    // Refers into the open table, which the local InodeRef keeps alive until the request is done.
    const Fid& fid = table->primaryFid_;
    const int err =
        isNew ? apiCommonCreateColumnFamily(client, fid, family.familyName, family.schFamily)
              : apiCommonModifyColumnFamily(client, fid, family.familyName, family.schFamily,
                                            SPOP_NONE);
    return err != 0 ? FamilyFailed(name, err) : 0;
  });
}

int32_t SetEnabled(pelq_admin_t admin, const char* table, bool enabled) {
  return OnTable(admin, table, [&](KivoDBConnectionHandle& connection, const std::string& path) {
    const int err = connection.setTableEnabled(path, enabled);
    if (err != 0) {
      KTRACE(LibHdfsApi, Err, "Could not %s table %s: %s(%d)", enabled ? "enable" : "disable",
             table, STRERROR(err), err);
    }
    return err;
  });
}

// Turns a yes-or-no question into a return code: 0 is yes, PELQ_ANSWER_NO is no, and other values
// are errors. A disabled table thus makes pelq_admin_table_enabled return PELQ_ANSWER_NO, and
// nothing is logged as that is an answer.
int32_t Ask(pelq_admin_t admin, const char* table, const char* state,
            int (KivoDBConnectionHandle::*question)(StringRef, bool*)) {
  return OnTable(admin, table, [&](KivoDBConnectionHandle& connection, const std::string& path) {
    bool yes = false;
    const int err = (connection.*question)(path, &yes);
    if (err == 0) return yes ? 0 : PELQ_ANSWER_NO;
    KTRACE(LibHdfsApi, Err, "Could not check if table %s is %s: %s(%d)", table, state,
           STRERROR(err), err);
    return err;
  });
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

// The new descriptor belongs to the caller, who ends it with pelq_coldesc_destroy. If a check
// fails, *desc is not written.
KIVO_EXPORT int32_t pelq_coldesc_create(const byte_t* family, size_t length,
                                        pelq_columndesc* desc) {
  return Checked({{!family, "family name is NULL"},
                  {length == 0, "family name len is 0"},
                  {!desc, "column descriptor handle pointer is NULL"}},
                 [&] { *desc = new KivoDBColDescHandle(Bytes(family, length)); });
}

KIVO_EXPORT int32_t pelq_coldesc_set_maxversions(pelq_columndesc desc, int32_t versions) {
  return SetAttribute(desc, [&](SchemaFamily& family) { family.set_maxversions(versions); });
}

KIVO_EXPORT int32_t pelq_coldesc_set_minversions(pelq_columndesc desc, int32_t versions) {
  return SetAttribute(desc, [&](SchemaFamily& family) { family.set_minversions(versions); });
}

KIVO_EXPORT int32_t pelq_coldesc_set_ttl(pelq_columndesc desc, int32_t seconds) {
  // Seconds become milliseconds, multiplied in 64 bits. Thirty days are 2,592,000 seconds, or
  // 2,592,000,000 milliseconds, which no longer fits in an int32_t.
  return SetAttribute(desc, [&](SchemaFamily& family) { family.set_ttl(int64_t{1000} * seconds); });
}

KIVO_EXPORT int32_t pelq_coldesc_set_inmemory(pelq_columndesc desc, int32_t inMemory) {
  return SetAttribute(desc, [&](SchemaFamily& family) { family.set_inmemory(inMemory != 0); });
}

KIVO_EXPORT int32_t pelq_coldesc_destroy(pelq_columndesc desc) {
  // Deleted as its real type, so the name and the schema are destroyed with it.
  return Checked({{!desc, kNoDescriptor}}, [&] { delete &Family(desc); });
}

KIVO_EXPORT int32_t pelq_admin_create(pelq_connection_t connection, pelq_admin_t* admin) {
  return Checked(
      {{!connection, "connection handle is NULL"}, {!admin, "admin pointer is NULL"}},
      [&] { *admin = static_cast<KivoDBConnectionHandle*>(connection)->getAdminHandle(); });
}

// Returns 0 in every case, so errors reach the caller through cb alone. A null handle or a second
// destroy calls cb right here, before the return. Otherwise doWork calls it later from a pool
// thread. The handle may already be gone when this returns.
KIVO_EXPORT int32_t pelq_admin_destroy(pelq_admin_t admin, hb_admin_disconnection_cb cb,
                                       void* extra) {
  const int err = Checked({{!admin, kNoAdmin}}, [&] {
    return static_cast<KivoDBAdminHandle*>(admin)->Destroy(cb, extra);
  });
  if (err != 0 && cb) cb(err, admin, extra);
  return 0;
}

KIVO_EXPORT int32_t pelq_admin_table_create(pelq_admin_t admin, const char*, const char* name,
                                            const pelq_columndesc families[], size_t count) {
  return OnTable(admin, name, [&](KivoDBConnectionHandle& connection, const std::string& path) {
    // All descriptors are tested before anything is created, so a null among them leaves no table
    // behind. A null array is accepted with a count of 0, but a null array with a count of 2 is
    // refused.
    const bool lacksOne =
        families ? std::count(families, families + count, nullptr) > 0 : count > 0;
    if (int err = Refuse({{lacksOne, kNoDescriptor}})) return err;
    Located table;
    int err = CreateOrFind(connection.kivClient, path, &table);
    if (err != 0) return err;
    connection.expireTable(path);  // it may know one that had this name before
    // Families that exist already are passed over, so a repeated call can add those still missing.
    // Another error stops the loop, and the table and the families made up to then stay.
    for (size_t i = 0; i < count; ++i) {
      const KivoDBColDescHandle& family = Family(families[i]);
      err = apiCommonCreateColumnFamily(*table.client, table.fid, family.familyName,
                                        family.schFamily);
      if (err != 0 && err != EEXIST) return FamilyFailed(name, err);
    }
    return err;
  });
}

KIVO_EXPORT int32_t pelq_admin_table_add_column_family(pelq_admin_t admin, const char*,
                                                       const char* table, pelq_columndesc family) {
  return ChangeFamily(admin, table, family, /*isNew=*/true);
}

KIVO_EXPORT int32_t pelq_admin_table_modify_column_family(pelq_admin_t admin, const char*,
                                                          const char* table,
                                                          pelq_columndesc family) {
  return ChangeFamily(admin, table, family, /*isNew=*/false);
}

// The lookup's own result is the answer, with 0 for found. It passes by the client's cache, so a
// name removed elsewhere is not answered from memory.
KIVO_EXPORT int32_t pelq_admin_table_exists(pelq_admin_t admin, const char*, const char* table) {
  return OnTable(admin, table, [](KivoDBConnectionHandle& connection, const std::string& path) {
    Located found;
    return Locate(connection.kivClient, path, &found, kAsItIsNow);
  });
}

KIVO_EXPORT int32_t pelq_admin_table_delete(pelq_admin_t admin, const char*, const char* table) {
  return OnTable(admin, table, [](KivoDBConnectionHandle& connection, const std::string& path) {
    // The cached table is dropped before the removal and stays dropped if that fails. A later use
    // has to open it again.
    connection.expireTable(path);
    return kivo::fs::remove(connection.kivClient, path, /*recursive=*/false);
  });
}

KIVO_EXPORT int32_t pelq_admin_table_expire(pelq_admin_t admin, const char*, const char* table) {
  return OnTable(admin, table, [](KivoDBConnectionHandle& connection, const std::string& path) {
    connection.expireTable(path);
    return 0;
  });
}

KIVO_EXPORT int32_t pelq_admin_table_disable(pelq_admin_t admin, const char*, const char* table) {
  return SetEnabled(admin, table, false);
}

KIVO_EXPORT int32_t pelq_admin_table_enable(pelq_admin_t admin, const char*, const char* table) {
  return SetEnabled(admin, table, true);
}

KIVO_EXPORT int32_t pelq_admin_table_enabled(pelq_admin_t admin, const char*, const char* table) {
  return Ask(admin, table, "enabled", &KivoDBConnectionHandle::isTableEnabled);
}

KIVO_EXPORT int32_t pelq_admin_table_isolt(pelq_admin_t admin, const char*, const char* table) {
  return Ask(admin, table, "OLT", &KivoDBConnectionHandle::isOLT);
}

// The table is expired first and then opened again, so the request goes to the fid that the name
// has now. Once the cluster has accepted the change the call succeeds, whatever the local schema
// update returns.
KIVO_EXPORT int32_t pelq_admin_table_set_as_olt(pelq_admin_t admin, const char*, const char* name) {
  return OnTable(admin, name, [&](KivoDBConnectionHandle& connection, const std::string& path) {
    connection.expireTable(path);
    KivClient& client = *connection.kivClient;
    InodeRef table;
    if (int err = OpenTableAs(connection.kivoUserInfo, client, path, &table)) return err;
    if (int err = apiCommonModifyTableAttrOLT(client, table->primaryFid_)) {
      KTRACE(Brask, Err, "Failed to set OLT on table %s, err: %s%d)", name, STRERROR(err), err);
      return err;
    }
    (void)table->UpdateSchema();  // or else at its next refresh
    return 0;
  });
}

// The hb_ names stand for the same functions, so a changed signature or result above changes both
// interfaces.
KIVO_ALIAS(hb_admin_create, pelq_admin_create);
KIVO_ALIAS(hb_admin_destroy, pelq_admin_destroy);
KIVO_ALIAS(hb_admin_table_exists, pelq_admin_table_exists);
KIVO_ALIAS(hb_admin_table_enabled, pelq_admin_table_enabled);
KIVO_ALIAS(hb_admin_table_create, pelq_admin_table_create);
KIVO_ALIAS(hb_admin_table_disable, pelq_admin_table_disable);
KIVO_ALIAS(hb_admin_table_enable, pelq_admin_table_enable);
KIVO_ALIAS(hb_admin_table_delete, pelq_admin_table_delete);
KIVO_ALIAS(hb_admin_table_add_column_family, pelq_admin_table_add_column_family);
KIVO_ALIAS(hb_admin_table_modify_column_family, pelq_admin_table_modify_column_family);
KIVO_ALIAS(hb_coldesc_create, pelq_coldesc_create);
KIVO_ALIAS(hb_coldesc_destroy, pelq_coldesc_destroy);
KIVO_ALIAS(hb_coldesc_set_maxversions, pelq_coldesc_set_maxversions);
KIVO_ALIAS(hb_coldesc_set_minversions, pelq_coldesc_set_minversions);
KIVO_ALIAS(hb_coldesc_set_ttl, pelq_coldesc_set_ttl);
KIVO_ALIAS(hb_coldesc_set_inmemory, pelq_coldesc_set_inmemory);

}  // extern "C"
