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

int Locate(const ClientLease& client, std::string_view path, Located* found,
           const LocateOptions& options) {
  found->client = client;
  found->path = path;
  for (int clusters = 0; clusters < kMaxClusters; ++clusters) {
    std::string trail;
    found->attr = {};
    int err = found->client->LookupFid(found->path, &found->fid, &found->attr, &trail,
                                       {.resolveLast = options.resolveLast});
    if (err == 0 && !found->attr.valid) err = found->client->GetAttr(found->fid, &found->attr);
    if (err != kErrPathInOtherCluster || trail.empty()) {
      if (err == 0) found->client->GetFileSizeFromCache(found->fid, &found->attr.fileSize);
      return err;
    }
    if (int hop = EnterCluster(trail, &found->client, &found->path)) return hop;
  }
  return ELOOP;
}

int LocateParent(const ClientLease& client, std::string_view path, Located* parent,
                 std::string* leaf) {
  std::string directory;
  if (int err = SplitPath(path, &directory, leaf)) return err;
  return Locate(client, directory, parent);
}

}  // namespace kivo::fs
