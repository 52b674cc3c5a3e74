// What stands behind the handles of the C interface, and how its calls begin and end.
#pragma once

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/openfile/inodeplus.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

// A connection: a client and the user for whom it is used. Constant while calls use it.
struct hdfs_internal {
  kivo::fs::ClientLease client;
  kivo::fs::SavedIdentity user;
  bool isDaemons = false;  // it has no user: the daemon tells each thread's
};

struct hdfsFile_internal {
  static constexpr int kDirectRead = 1;  // in `flags`: reads may go right into the caller's buffer

  std::unique_ptr<kivo::fs::InodePlus> file;
  // In its place, a stream of Java's to read from: a reference that its maker holds.
  void* stream = nullptr;
  int flags = 0;

  kivo::fs::hdfsStreamType type() const {
    return file ? file->io_type() : stream ? kivo::fs::INPUT_STREAM : kivo::fs::UNINITIALIZED;
  }
};

namespace kivo::fs {

// Ends a call: sets errno and gives -1, or 0 without an error. Codes of either sign will do.
inline int Report(int err) {
  if (err == 0) return 0;
  errno = PositiveCode(err);
  return -1;
}

// The same for a caller's mistake, which the log explains.
inline int Refuse(const char* message, int err = EINVAL) {
  KTRACE(LibHdfsApi, Err, "%s", message);
  return Report(err);
}

// Begins a call: from now on the thread acts for the handle's user. Null, with errno set, for a
// handle that is none, and in a forked child.
const ClientLease* GetKivClntFromFS(const hdfs_internal* fs);

// The same for calls that have an error of their own for such a handle, EBADF.
inline const ClientLease* ClientOf(const hdfs_internal* fs) {
  const ClientLease* client = GetKivClntFromFS(fs);
  if (!client && errno != ENOTCONN) Refuse("Invalid KivClient object", EBADF);
  return client;
}

// A call on a path begins. It is false, with errno set, when the handle or the path is none.
//
//   const PathCall call(fs, path);
//   return call ? Report(truncate(*call.client, call.path, 0)) : -1;
struct PathCall {
  PathCall(const hdfs_internal* fs, const char* givenPath);
  explicit operator bool() const { return client != nullptr; }

  const ClientLease* client;
  std::string path;  // the whole one
};

}  // namespace kivo::fs
