// From the path that a caller names to the file, in whichever cluster it lies.
//
// Names of /kivo lead to other clusters: a path may begin in the handle's and end in another one,
// whose client the result holds.
#pragma once

#include <cerrno>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/errors.h"

namespace kivo::fs {

struct Located {
  ClientLease client;
  std::string path;  // there
  Fid fid;
  KivClntFileAttr attr;
  bool wasStale = false;  // what was remembered of the path: the servers are asked for every name
};

inline bool InSameCluster(const Located& a, const Located& b) {
  return a.client->clusterName_ == b.client->clusterName_;
}

struct LocateOptions {
  bool resolveLast = true;  // false: a symbolic link at the end is the answer itself
  bool needsAttr = true;    // false: `attr` may stay empty, which can save a request
  // Asks the servers for every name. For changes that would harm another file: somebody may have
  // put one in the place of what is remembered.
  bool skipCache = false;
  int maxChain = 0;  // as in LookupOptions
};

// The client of the cluster in which a path goes on, and what the path is there: "/a" for
// "/kivo/other/a" and for "kivofs://host/a".
[[nodiscard]] int EnterCluster(const std::string& trail, ClientLease* client, std::string* path);

// Does something with a path in the cluster to which it leads: `operation` tells by *trail and
// kErrPathInOtherCluster that this is another one. Sets the client and the path of `found`. ELOOP
// for a path that passes through too many clusters.
using PathOperation =
    std::function<int(KivClient& client, const std::string& path, std::string* trail)>;
[[nodiscard]] int FollowClusters(const PathScope& scope, std::string_view path, Located* found,
                                 const PathOperation& operation);

[[nodiscard]] int Locate(const PathScope& scope, std::string_view path, Located* found,
                         const LocateOptions& options = {});

// Whether a path that cannot be followed to its end surely names no directory that can be used.
inline bool LeadsNowhere(int err) {
  return err == ENOENT || err == ESTALE || err == ENOTDIR || err == ELOOP || err == EACCES ||
         err == kErrPathInOtherCluster;
}

// Names are remembered for a while. When it turns out that the file behind one is gone, the path is
// forgotten and all done once more, from the look-up on. That asks the servers: names behind a
// symbolic link, or behind "..", can't be forgotten by the path.
template <class Attempt>
[[nodiscard]] int TwiceIfStale(Located& found, Attempt attempt) {
  const int err = attempt();
  if ((err != ESTALE && err != ENOENT) || !found.client) return err;
  found.client->DeletePathFromCache(found.path);
  found.wasStale = true;
  return attempt();
}

// Looks a path up and does something with the file, twice if need be.
template <class Operation>
[[nodiscard]] int WithStaleRetry(const PathScope& scope, std::string_view path, Located* found,
                                 const LocateOptions& options, Operation operation) {
  Fid lacking;  // something else than the file itself, which the servers had just named
  return TwiceIfStale(*found, [&] {
    if (int err = Locate(scope, path, found, options)) return err;
    if (found->fid == lacking) return ENOENT;
    const int err = operation(*found);
    if (err == ENOENT && options.skipCache) lacking = found->fid;
    return err;
  });
}

// The same for a listing that goes on behind `cookie`, which only the directory that gave it
// understands: ESTALE when another one has taken the name.
template <class List>
[[nodiscard]] int ListWithStaleRetry(const PathScope& scope, std::string_view path, Located* found,
                                     const uint64_t& cookie, List list) {
  Fid asked;
  return WithStaleRetry(scope, path, found, {.needsAttr = false}, [&](const Located& directory) {
    const Fid before = std::exchange(asked, directory.fid);
    return cookie != 0 && before.cid != 0 && before != asked ? ESTALE : list(directory);
  });
}

// Where a name is to be changed: the directory, as the servers know it, and the path's last name.
[[nodiscard]] int LocateParent(const PathScope& scope, std::string_view path, Located* parent,
                               std::string* leaf);
// Where a name is to be made: the same from what is remembered. With `createParent` the
// directories that are missing are made.
[[nodiscard]] int MakeParent(const PathScope& scope, std::string_view path,
                             const MkdirOptions& options, bool createParent, Located* parent,
                             std::string* leaf);

// Whether a result is worth a log line: a path that leads out of its scope is nobody's fault.
inline bool IsFailure(const PathScope& scope, int err) {
  return err != 0 && !(err == kErrPathInOtherCluster && scope.trailpath);
}

}  // namespace kivo::fs
