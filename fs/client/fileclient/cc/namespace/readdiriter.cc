/*
 * Calls cb_ for a path and, if recursive_ is set, for what lies below it, a directory before its
 * entries. Visit and VisitEntries call each other, one for an entry, the other for the contents of
 * a directory, while LookupFid resolves the starting path and symbolic links, also into other
 * clusters. Errors of cb_ don't stop the walk: the first is kept and returned at the end.
 * shouldAbort_ stops it at once, and a failed listing or an unresolved link ends the directory
 * concerned.
 */
#include "fs/client/fileclient/cc/namespace/readdiriter.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxPath = 4095;  // which also bounds the depth

int FetchAttr(KivClient& client, Fid fid, KivClntFileAttr* attr) {
  const int err = client.DoGetAttr(fid, attr);
  attr->fid = fid;
  return err;
}

}  // namespace

// Follows a path into other clusters, too, and leaves the client of the last one.
int ReaddirIter::LookupFid(std::string path, std::shared_ptr<KivClient>* client,
                           KivClntFileAttr* attr) {
  constexpr int kMaxClusters = 31;
  for (int clusters = 0; clusters < kMaxClusters; ++clusters) {
    Fid fid;
    std::string trailpath;
    const LookupOptions options{.skipCache = changesEntries_};
    int err = (*client)->LookupFid(path, &fid, attr, &trailpath, options);
    // A cached name may be outdated, so the path is forgotten and looked up once more before the
    // error counts.
    if (err == ESTALE || err == ENOENT) {
      (*client)->DeletePathFromCache(path);
      err = (*client)->LookupFid(path, &fid, attr, &trailpath, options);
    }
    // Whoever changes entries gets attributes asked for separately, not those that came with the
    // lookup.
    if (err == 0 && changesEntries_) return FetchAttr(**client, fid, attr);
    if (err != kErrPathInOtherCluster) return err;
    // connect_ may rewrite trailpath, and the next round follows what it leaves there.
    std::shared_ptr<KivClient> next = connect_ ? connect_(&trailpath) : nullptr;
    if (!next) return err;
    *client = std::move(next);
    path = std::move(trailpath);
  }
  return ELOOP;
}

int ReaddirIter::ForEachDirEntry(std::shared_ptr<KivClient> client, const std::string& path) {
  if (path.size() > kMaxPath) return EINVAL;
  KivClntFileAttr attr;
  if (int err = LookupFid(path, &client, &attr)) return err;
  return Visit(std::move(client), nullptr, path, attr);
}

int ReaddirIter::Visit(std::shared_ptr<KivClient> client, const Fid* parent,
                       const std::string& path, const KivClntFileAttr& attr) {
  const int err = cb_({*client, parent, attr.fid, path, attr, *this});
  // Read after cb_, which gets *this and so can end the walk. An error alone doesn't keep a
  // directory from being entered.
  if (shouldAbort_ || !recursive_ || attr.fileType != FTDirectory) return err;

  // A link may lead back up.
  const Directory directory(client.get(), attr.fid);
  // above_ holds just the directories on the way down to here. One that is reached by two separate
  // ways is walked twice, but a link back to an ancestor ends after its callback. The client is
  // part of the comparison because a fid has meaning only within its cluster.
  if (std::ranges::find(above_, directory) != above_.end()) return err;
  above_.push_back(directory);
  const int below = VisitEntries(client, path, attr.fid);
  above_.pop_back();
  // The error of the directory itself goes before one from below, unless the walk was aborted:
  // then the result of the aborting call is passed up.
  return err == 0 || shouldAbort_ ? below : err;
}

int ReaddirIter::VisitEntries(const std::shared_ptr<KivClient>& client, const std::string& path,
                              const Fid& directory) {
  constexpr uint32_t BATCHED_READ_COUNT = 5000;
  int firstErr = 0;
  ReaddirLiteOptions options{.count = BATCHED_READ_COUNT,
                             .showHidden = true,
                             .needChildAttrs = true,
                             .lite = !changesEntries_};
  bool eod = false;
  while (!eod) {
    std::vector<KivClntFileAttr> entries;
    if (int err = client->ReaddirLite(directory, &entries, options, &eod)) {
      KTRACE(Client, Err, "readdirlite failed for dir %s, error = %s(%d)", path.c_str(),
             STRERROR(err), err);
      return firstErr ? firstErr : err;
    }
    for (KivClntFileAttr& entry : entries) {
      // Moved on before anything can skip the entry, so that the next part starts after it.
      options.cookie = entry.offset;
      const std::string child = path + (path.ends_with('/') ? "" : "/") + entry.name;
      if (child.size() > kMaxPath) {
        KTRACE(Client, Err,
               "readdirlite failed, File Path too long,Parent Fid %s, Parent Path: %s FileName: %s",
               directory.Text().c_str(), path.c_str(), entry.name.c_str());
        if (firstErr == 0) firstErr = ENAMETOOLONG;
        continue;
      }
      if (changesEntries_) {
        const int err = entry.valid ? 0 : FetchAttr(*client, entry.fid, &entry);
        if (firstErr == 0) firstErr = err;
        // When entries are changed, links are not followed, which keeps the changes inside the
        // tree.
        if (err != 0 || entry.fileType == FTSymlink) continue;
      }
      // A separate pointer, as LookupFid may replace it with another cluster's client, while the
      // entries that follow still belong to this one.
      std::shared_ptr<KivClient> reached = client;
      if (entry.fileType == FTSymlink) {
        if (int err = LookupFid(child, &reached, &entry)) {
          KTRACE(Client, Err, "ForEachDirEntry: File %s, LookupFid rpc error = %d", child.c_str(),
                 err);
          return firstErr ? firstErr : err;
        }
      }
      const int err = Visit(std::move(reached), &directory, child, entry);
      if (shouldAbort_) return err;
      if (firstErr == 0) firstErr = err;
    }
  }
  return firstErr;
}

}  // namespace kivo::fs
