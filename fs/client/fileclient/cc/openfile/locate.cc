#include "fs/client/fileclient/cc/openfile/locate.h"

#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"

namespace kivo::fs {
namespace {

constexpr int kMaxClusters = 16;  // that one path may pass through
constexpr std::string_view kClusters = "/kivo/";

// The client for a path "/kivo/other/a", and what the path is there: "/a".
int EnterCluster(const std::string& trail, ClientLease* client, std::string* path) {
  if (!trail.starts_with(kClusters)) return kErrPathInOtherCluster;
  const size_t end = std::min(trail.find('/', kClusters.size()), trail.size());
  const std::string cluster = trail.substr(kClusters.size(), end - kClusters.size());
  if (cluster.empty()) return ENOENT;
  ClientLease other;
  if (connectCluster(cluster.c_str(), 0, &other) != 0) return kErrPathInOtherCluster;
  *client = std::move(other);
  *path = end == trail.size() ? "/" : trail.substr(end);
  return 0;
}

}  // namespace

int FollowClusters(const ClientLease& client, std::string_view path, Located* found,
                   const PathOperation& operation) {
  found->client = client;
  found->path = path;
  for (int clusters = 0; clusters < kMaxClusters; ++clusters) {
    std::string trail;
    const int err = operation(*found->client, found->path, &trail);
    if (err != kErrPathInOtherCluster || trail.empty()) return err;
    if (int hop = EnterCluster(trail, &found->client, &found->path)) return hop;
  }
  return ELOOP;
}

int Locate(const ClientLease& client, std::string_view path, Located* found,
           const LocateOptions& options) {
  KivClntFileAttr* const attr = options.needsAttr ? &found->attr : nullptr;
  const auto lookUp = [&](KivClient& there, const std::string& name, std::string* trail) {
    found->attr = {};
    const int err =
        there.LookupFid(name, &found->fid, attr, trail, {.resolveLast = options.resolveLast});
    return err != 0 || !attr || attr->valid ? err : there.GetAttr(found->fid, attr);
  };
  const int err = FollowClusters(client, path, found, lookUp);
  if (err == 0 && attr) found->client->GetFileSizeFromCache(found->fid, &attr->fileSize);
  return err;
}

int LocateParent(const ClientLease& client, std::string_view path, Located* parent,
                 std::string* leaf) {
  std::string directory;
  if (int err = SplitPath(path, &directory, leaf)) return err;
  return Locate(client, directory, parent);
}

}  // namespace kivo::fs
