// Connecting to clusters.
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"

#include <pthread.h>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/export.h"
#include "fs/common/security/security.h"
#include "fs/common/thread.h"
#include "include/kivo/hdfs.h"

struct hdfsBuilder {
  bool forceNewInstance = false;
  std::string nn;
  tPort port = 0;
};

namespace kivo::fs {
namespace {

// Stands for "no uid given", so a caller's uid of this value counts as none.
constexpr uint32_t kNoUid = 0xffffffff;

// The handle keeps only who it is. In a process that never might act for others, that is its own
// user.
int FindUser(KivClient& client, const char* name, uint32_t uid, SavedIdentity* user) {
  // With neither name nor uid the identity stays as it was constructed, and no lookup is made.
  if (!name && uid == kNoUid) return 0;
  if (!client.MayImpersonate()) {
    const bool isOwn = name ? client.IsOwnName(name) : uid == client.clientUid();
    // Falling back to the process user is only for processes that never could act for others. Once
    // one could, a request for uid 1 from a process with uid 1000 fails here instead of quietly
    // running as 1000.
    if (client.HadImpersonation() && !isOwn) return EACCES;
    KTRACE(LibHdfsApi, Err,
           "Impersonation is disabled; all attempts at impersonation will use the process user");
    return 0;
  }
  if (name && uid != kNoUid) return EINVAL;
  currentUserInfo found;
  if (int err =
          name ? client.AddCredsForUsername(name, &found) : client.AddCredsForUid(uid, &found)) {
    return err;
  }
  *user = {.userID = found.userID, .userName = name ? name : "", .known = found.known};
  return 0;
}

// The connect functions and the builder all end here and differ only in their arguments. Until the
// release at the end the handle belongs to the unique_ptr, so a failure on the way frees it
// together with its client lease.
hdfsFS GetFileSystem(const char* host, tPort port, const char* user, uint32_t uid,
                     bool newInstance) {
  if (IsForkedChild()) {
    errno = ENOTCONN;
    return nullptr;
  }
  auto fs = std::make_unique<hdfs_internal>();
  if (int err = connectCluster(host, port, &fs->client, {.newInstance = newInstance})) {
    KTRACE(LibHdfsApi, Err, "Could not connect to the cluster with host %s, port %d",
           host ? host : "(nil)", port);
    errno = err;
    return nullptr;
  }
  if (FindUser(*fs->client, user, uid, &fs->user) != 0) {
    KTRACE(LibHdfsApi, Err, "Unable to add creds of user %s / uid %d, to the client",
           user ? user : "[]", static_cast<int>(uid));
    // Whatever FindUser returned, the caller sees EACCES.
    errno = EACCES;
    return nullptr;
  }
  // From here the caller owns the handle, until hdfsDisconnect deletes it.
  return fs.release();
}

}  // namespace

const ClientLease* GetKivClntFromFS(const hdfs_internal* fs) {
  pthread_testcancel();  // later the call can't be left
  // Comes before the handle is looked at. ClientOf relies on this ENOTCONN to tell a forked child
  // from a bad handle, which it reports as EBADF.
  if (IsForkedChild()) {
    errno = ENOTCONN;
    return nullptr;
  }
  if (!fs || !fs->client) {
    Refuse("NULL fs");
    return nullptr;
  }
  // A daemon's handle skips this, so the identity already set for the thread stays in force.
  if (!fs->isDaemons) SetThreadLocalUserInfo(fs->user);
  // Points into the handle, so it is valid only as long as the handle is.
  return &fs->client;
}

// The handle is checked first; if it is bad, the path is not examined and errno tells of the
// handle.
PathCall::PathCall(const hdfs_internal* fs, const char* givenPath) : client(GetKivClntFromFS(fs)) {
  if (!client) return;
  const int err = FullPath(givenPath, &path);
  if (err == 0) return;
  Refuse(givenPath && *givenPath ? "Failed to parse uri" : "NULL or Invalid path", err);
  // A null client is what makes the call false, so a bad path has to clear it although the handle
  // was good.
  client = nullptr;
}

}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT hdfsFS hdfsConnect(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, kNoUid, false);
}

KIVO_EXPORT hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, kNoUid, false);
}

KIVO_EXPORT hdfsFS hdfsConnectAsUid(const char* host, tPort port, uint32_t uid) {
  return GetFileSystem(host, port, nullptr, uid, false);
}

KIVO_EXPORT hdfsFS hdfsConnectNewInstance(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, kNoUid, true);
}

KIVO_EXPORT hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, kNoUid, true);
}

KIVO_EXPORT int hdfsDisconnect(hdfsFS fs) {
  // In a forked child the handle is left as it is and not freed.
  if (IsForkedChild()) return Report(ENOTCONN);
  if (!fs || !fs->client) return Refuse("NULL fs");
  // Stays in scope until the return, so it spans both the clearing and the delete.
  const NotCancelled untilClosed;
  apiCommonClearIdTables();
  delete fs;
  return 0;
}

KIVO_EXPORT int hdfsSetTicketAndKeyFile(const char* filename) {
  if (!filename) return EINVAL;
  return Security::GetSecurityInstance()->LoadTicketFile(filename);
}

KIVO_EXPORT hdfsBuilder* hdfsNewBuilder() { return new hdfsBuilder; }
KIVO_EXPORT void hdfsBuilderSetForceNewInstance(hdfsBuilder* bld) { bld->forceNewInstance = true; }
KIVO_EXPORT void hdfsBuilderSetNameNode(hdfsBuilder* bld, const char* nn) {
  // A std::string must not be made from a null pointer, so null becomes the empty name.
  bld->nn = nn ? nn : "";
}
KIVO_EXPORT void hdfsBuilderSetNameNodePort(hdfsBuilder* bld, tPort port) { bld->port = port; }
KIVO_EXPORT void hdfsBuilderSetUserName(hdfsBuilder*, const char*) {}
KIVO_EXPORT void hdfsBuilderSetKerbTicketCachePath(hdfsBuilder*, const char*) {}
KIVO_EXPORT int hdfsBuilderConfSetStr(hdfsBuilder*, const char*, const char*) { return 0; }

KIVO_EXPORT hdfsFS hdfsBuilderConnect(hdfsBuilder* bld) {
  // No user is passed, so FindUser returns at once. The host is never null here: a name that was
  // not set arrives as an empty string.
  return GetFileSystem(bld->nn.c_str(), bld->port, nullptr, kNoUid, bld->forceNewInstance);
}

KIVO_EXPORT void hdfsFreeBuilder(hdfsBuilder* bld) { delete bld; }

}  // extern "C"
