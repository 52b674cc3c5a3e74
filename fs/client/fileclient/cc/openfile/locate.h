// From the path that a caller names to the file, in whichever cluster it lies.
//
// Names of /kivo lead to other clusters: a path may begin in the handle's and end in another one,
// whose client the result holds.
#pragma once

#include <cerrno>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/inode/fid.h"
#include "fs/client/fileclient/cc/namespace/fileattr.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"

namespace kivo::fs {

struct Located {
  ClientLease client;
  std::string path;  // there
  Fid fid;
  KivClntFileAttr attr;
};

struct LocateOptions {
  bool resolveLast = true;  // false: a symbolic link at the end is the answer itself
};

// ELOOP for a path that passes through too many clusters.
[[nodiscard]] int Locate(const ClientLease& client, std::string_view path, Located* found,
                         const LocateOptions& options = {});

// Looks a path up and does something with the file. Names are remembered for a while: when the file
// turns out to be gone, the path is looked up anew and the operation done once more.
template <class Operation>
[[nodiscard]] int WithStaleRetry(const ClientLease& client, std::string_view path, Located* found,
                                 const LocateOptions& options, Operation operation) {
  int err = Locate(client, path, found, options);
  if (err == 0) err = operation(*found);
  if (err != ESTALE && err != ENOENT) return err;
  if (!found->client) return err;
  found->client->DeletePathFromCache(found->path);
  err = Locate(client, path, found, options);
  return err != 0 ? err : operation(*found);
}

// Where a new name would go: the directory, looked up, and the last name of the path.
[[nodiscard]] int LocateParent(const ClientLease& client, std::string_view path, Located* parent,
                               std::string* leaf);

}  // namespace kivo::fs
