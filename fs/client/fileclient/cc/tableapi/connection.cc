/*
 * Opens a connection to a cluster, if asked as another user, and hands out the client and admin
 * handles that work through it. Create finds the cluster, then the user, then starts the threads,
 * and makes the connection once all that has succeeded. The connection keeps itself alive through
 * self_, and its handles hold references of their own. After shutdown it therefore lasts until the
 * last of these is gone. Questions about a table's state go through WithTable, which gets the
 * table and passes it to a small function.
 */
#include "fs/client/fileclient/cc/tableapi/connection.h"

#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/client/fileclient/cc/tableapi/admin.h"
#include "fs/client/fileclient/cc/tableapi/client.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "include/kivo/hb.h"

namespace kivo::fs {
namespace {

// Fills *user unless the name turns out to be the process's own on a plain cluster. If the process
// has uid 1000 and the name maps to 1000, *user stays null and the connection has no separate
// user. A failure of the last step leaves *user set, and Create then discards it.
int LookUpUser(KivClient& client, const char* name, UserRef* user) {
  const bool mayAct = client.MayImpersonate();
  if (!mayAct) {
    KTRACE(LibHdfsApi, Err,
           "Impersonation is disabled; all attempts at impersonation will use the process user");
  }
  uint32_t uid;
  if (int err = GetUid(name, &uid)) {
    KTRACE(LibHdfsApi, Err, "Unable to get user id for the user %s", name);
    return err;
  }
  // A plain cluster takes the process's word for its own number, and may know no names.
  if (!client.securityEnabled_ && uid == client.clientUid()) return 0;
  *user =
      std::make_shared<ConnectionUser>(currentUserInfo{.userID = uid, .userName = name}, mayAct);
  SavedIdentity here;
  const int err = apiCommonFindUser(client, (*user)->who, mayAct, &here);
  if (err != 0) KTRACE(LibHdfsApi, Err, "Unable to get user info for user %s", name);
  return err;
}

// Runs for each connection that gets this far, so both Init calls are repeated in a process with
// several. If the second fails, the pool is not stopped again.
int StartThreads() {
  if (int err = KivoThreadPool::Init()) {
    KTRACE(LibHdfsApi, Err, "Unable to initialize the Kivo Thread Pool: %s(%d)", STRERROR(err),
           err);
    return err;
  }
  const int err = AsyncTaskExecutor::Init(2);
  if (err != 0) {
    KTRACE(LibHdfsApi, Err, "Unable to initialize the Async Task Executor: %s(%d)", STRERROR(err),
           err);
  }
  return err;
}

}  // namespace

// The table cache gets the same client and user as the connection, so tables opened through it go
// by the same identity.
KivoDBConnectionHandle::KivoDBConnectionHandle(const ClientLease& client, const UserRef& user)
    : KivoDBHandle(PELQ_HANDLE_TYPE::CONNECTION),
      kivClient(client),
      kivoUserInfo(user),
      kivoTableCache_(client, user) {}

int KivoDBConnectionHandle::Create(const char* hosts, const char* user,
                                   KivoDBConnectionHandle** made) {
  ClientLease client;
  if (connectKivoDBCluster(hosts ? hosts : "default", &client) != 0) {
    KTRACE(LibHdfsApi, Err, "Failed to connect to KivoDB");
    // Replaces the original error by one value, which pelq_connection_create uses to tell this
    // case from the later failures.
    return kNoCluster;
  }
  UserRef known;
  if (int err = user ? LookUpUser(*client, user, &known) : 0) return err;
  if (int err = StartThreads()) return err;
  const ConnectionRef connection(new KivoDBConnectionHandle(client, known));
  // Without this reference the connection would be deleted when the local one goes at the end of
  // this function, and *made would dangle.
  connection->self_ = connection;
  *made = connection.get();
  return 0;
}

void KivoDBConnectionHandle::shutdown() {
  // Takes the connection's reference to itself, which keeps the object alive until this function
  // ends. If no handle holds another, it is deleted on return, so the caller must not use it
  // again.
  const ConnectionRef self = std::move(self_);
  // Outstanding handles are reported but not waited for. They keep the connection alive, though
  // its table cache is shut down below.
  if (const int clients = numClients_) {
    KTRACE(LibHdfsApi, Warn, "There are still %d outstanding clients for this connection", clients);
  }
  if (const int admins = numAdmins_) {
    KTRACE(LibHdfsApi, Warn, "There are still %d outstanding admins for this connection", admins);
  }
  kivoTableCache_.shutdown();
}

// Must come before shutdown, which empties self_. The client owns itself, so the plain pointer is
// the host's until it destroys the client.
KivoDBClientHandle* KivoDBConnectionHandle::getClientHandle() {
  KivoDBClientHandle* client = KivoDBClientHandle::Create(self_);
  ++numClients_;
  return client;
}

KivoDBAdminHandle* KivoDBConnectionHandle::getAdminHandle() {
  auto* admin = new KivoDBAdminHandle(self_);
  ++numAdmins_;
  return admin;
}

// Runs empty work as the connection's user, so the result tells just whether that identity can be
// taken on.
int KivoDBConnectionHandle::CheckUser() const {
  return AsUser(kivoUserInfo, *kivClient, [] { return 0; });
}

// Calls use on success alone, so after an error the caller's output variable keeps its old value.
// The local TableRef holds the table while use runs.
template <class Use>
int KivoDBConnectionHandle::WithTable(StringRef path, Use use) {
  TableRef table;
  if (int err = getKivoTableInode(path, &table)) {
    KTRACE(LibHdfsApi, Err, "Unable to open table %s: %s(%d)", NameText(path).c_str(),
           STRERROR(err), err);
    return err;
  }
  use(*table->inode);
  return 0;
}

int KivoDBConnectionHandle::isOLT(StringRef path, bool* isOlt) {
  return WithTable(path, [&](Inode& table) { *isOlt = table.isOLT(); });
}

int KivoDBConnectionHandle::isTableEnabled(StringRef path, bool* enabled) {
  return WithTable(path, [&](Inode& table) { *enabled = table.tableState().enabled; });
}

// Sets a flag in the state of the table as this process has it open. isTableEnabled reads the same
// flag.
int KivoDBConnectionHandle::setTableEnabled(StringRef path, bool enabled) {
  return WithTable(path, [&](Inode& table) { table.tableState().enabled = enabled; });
}

}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT int32_t pelq_connection_create(const char* hosts, const char*,
                                           pelq_connection_t* conn_ptr, const char* user) {
  return Checked({{!conn_ptr, "connection handle pointer is NULL"}}, [&] {
    KivoDBConnectionHandle* made = nullptr;
    const int err = KivoDBConnectionHandle::Create(hosts, user, &made);
    // Writes the new connection on success and null when no cluster was reached. After another
    // error, such as an unknown user, *conn_ptr keeps what it held.
    if (err == 0 || err == KivoDBConnectionHandle::kNoCluster) *conn_ptr = made;
    return err;
  });
}

// The quorum is taken as the host list, and zk_root goes to a parameter that is ignored. The null
// user leaves the connection with the process's own identity.
KIVO_EXPORT int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                                         hb_connection_t* connection_ptr) {
  return pelq_connection_create(zk_quorum, zk_root, connection_ptr, nullptr);
}

KIVO_EXPORT int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root,
                                                 const char* user,
                                                 hb_connection_t* connection_ptr) {
  // The last two arguments change places here: this interface has the user before the connection
  // pointer, the other one after it.
  return pelq_connection_create(zk_quorum, zk_root, connection_ptr, user);
}

// Gives the client's address as an integer and takes no reference, so the value holds no longer
// than the client does. A null connection gives an error number instead.
KIVO_EXPORT uint64_t pelq_connection_get_client(pelq_connection_t connection) {
  if (int err = Refuse({{!connection, "connection handle is NULL"}})) return err;
  return reinterpret_cast<uintptr_t>(
      static_cast<KivoDBConnectionHandle*>(connection)->kivClient.get());
}

KIVO_EXPORT int32_t pelq_connection_destroy(pelq_connection_t connection) {
  return Checked({{!connection, "connection handle is NULL"}}, [&] {
    static_cast<KivoDBConnectionHandle*>(connection)->shutdown();
    // Comes after shutdown, so the warnings about outstanding handles are written out too.
    FlushTraceOutput();
  });
}

KIVO_ALIAS(hb_connection_destroy, pelq_connection_destroy);

}  // extern "C"
