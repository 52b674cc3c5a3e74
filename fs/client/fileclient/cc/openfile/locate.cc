/*
 * Follows a path from cluster to cluster and runs an operation where it ends. FollowClusters holds
 * the loop: the operation reports a trail into another cluster, EnterCluster turns that into a
 * client and a path there, and the operation runs again. Locate plugs in a look-up, MakeParent the
 * making of directories. A caller whose scope has a trailpath gets the first trail back instead of
 * a hop.
 */
#include "fs/client/fileclient/cc/openfile/locate.h"

#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

constexpr int kMaxClusters = 16;  // that one path may pass through

// The result of the way to a directory, for a caller who has named something in it.
int WithLeaf(const PathScope& scope, const std::string& leaf, int err) {
  // The trail leads only to the directory: with "/kivo/other/a" and the leaf "b" the caller gets
  // "/kivo/other/a/b".
  if (err == kErrPathInOtherCluster && scope.trailpath) *scope.trailpath += '/' + leaf;
  return err;
}

}  // namespace

int EnterCluster(const std::string& trail, ClientLease* client, std::string* path) {
  ClientLease other;
  // The outputs are untouched on failure, as the new client is held in a local until the path is
  // known.
  if (connectPath(trail.c_str(), &other) != 0) return kErrPathInOtherCluster;
  const char* within = parsePath(trail.c_str());
  std::string_view there = within ? within : "/";
  if (constexpr std::string_view kClusters = "/kivo/"; there.starts_with(kClusters)) {
    there.remove_prefix(kClusters.size());
    NextWord(&there, '/');
  }
  *path = there.empty() ? "/" : there;
  *client = std::move(other);
  return 0;
}

int FollowClusters(const PathScope& scope, std::string_view path, Located* found,
                   const PathOperation& operation) {
  found->client = scope.client;
  found->path = path;
  for (int clusters = 0; clusters < kMaxClusters; ++clusters) {
    std::string trail;
    const int err = operation(*found->client, found->path, &trail);
    if (err != kErrPathInOtherCluster || trail.empty()) return err;
    if (scope.trailpath) {
      *scope.trailpath = std::move(trail);
      return err;
    }
    // The next round runs with the new client and path. A sixteenth trail is still entered, but
    // nothing is run there and ELOOP is returned.
    if (int hop = EnterCluster(trail, &found->client, &found->path)) return hop;
  }
  return ELOOP;
}

int Locate(const PathScope& scope, std::string_view path, Located* found,
           const LocateOptions& options) {
  KivClntFileAttr* const attr = options.needsAttr ? &found->attr : nullptr;
  const auto lookUp = [&](KivClient& there, const std::string& name, std::string* trail) {
    // Cleared for each cluster, so that `valid` below speaks of this look-up only.
    found->attr = {};
    const int err = there.LookupFid(name, &found->fid, attr, trail,
                                    {.resolveLast = options.resolveLast,
                                     .skipCache = options.skipCache || found->wasStale,
                                     .maxChain = options.maxChain});
    // Asks for the attributes separately only if they are wanted and the look-up did not bring
    // them.
    if (err != 0 || !attr || attr->valid) return err;
    const int failed = there.GetAttr(found->fid, attr);
    if (failed != 0)
      KTRACE(LibHdfsApiSupport, Err, "lookupattr failed for file %s, rpc error %s(%d)",
             name.c_str(), STRERROR(failed), failed);
    return failed;
  };
  const int err = FollowClusters(scope, path, found, lookUp);
  // Done after the last hop, when found->client is the one that the fid belongs to.
  if (err == 0 && attr) found->client->GetFileSizeFromCache(found->fid, &attr->fileSize);
  return err;
}

int LocateParent(const PathScope& scope, std::string_view path, Located* parent,
                 std::string* leaf) {
  std::string directory;
  if (int err = SplitPath(path, &directory, leaf)) return err;
  return WithLeaf(scope, *leaf, Locate(scope, directory, parent, {.skipCache = true}));
}

int MakeParent(const PathScope& scope, std::string_view path, const MkdirOptions& options,
               bool createParent, Located* parent, std::string* leaf) {
  std::string directory;
  if (int err = SplitPath(path, &directory, leaf)) return err;
  const auto make = [&](KivClient& there, const std::string& name, std::string* trail) {
    // Fills in only the fid; unlike LocateParent, this leaves parent->attr as it was.
    return there.TraverseAndCreateDirs(name, "", options, createParent, &parent->fid, trail);
  };
  const int err = FollowClusters(scope, directory, parent, make);
  // The caller would take EEXIST to be about the leaf, but it arose on the way to the directory.
  return err == EEXIST ? ENOTDIR : WithLeaf(scope, *leaf, err);
}

}  // namespace kivo::fs
