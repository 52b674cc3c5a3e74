// Visits a file, or a directory with all below it, and follows links also into other clusters.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class KivClient;
class ReaddirIter;
struct KivClntFileAttr;

// What is visited. A symbolic link counts as what it leads to.
struct DirEntryCtx {
  KivClient& kivClnt;    // through which it was reached
  const Fid* parentFid;  // the directory that lists it; null for the first
  const Fid& fid;
  const std::string& name;  // the path by which the walk came
  const KivClntFileAttr& fattr;
  ReaddirIter& iter;
};
// Returns 0 or an error, which does not end the walk by itself.
using DirEntryCb = std::function<int(const DirEntryCtx&)>;

class ReaddirIter {
 public:
  // Finds the client for a path that goes on in another cluster, and makes it the path there. Null
  // when there is none. Without the function walks end where another cluster begins.
  using Connect = std::function<std::shared_ptr<KivClient>(std::string* path)>;

  ReaddirIter(DirEntryCb cb, bool recursive, Connect connect)
      : cb_(std::move(cb)), recursive_(recursive), connect_(std::move(connect)) {}

  // For a walk that changes what it visits. Symbolic links below the path are passed over, since
  // they may lead anywhere, and names and attributes come from the servers, not from caches.
  void setChangesEntries() { changesEntries_ = true; }

  // For `cb`: ends the walk. Its result is then that of the walk.
  void setShouldAbort() { shouldAbort_ = true; }

  // Visits what the path leads to, and then what is below: each directory before its entries, and
  // those in the order of the listing. Returns the first error.
  [[nodiscard]] int ForEachDirEntry(std::shared_ptr<KivClient> client, const std::string& path);

 private:
  using Directory = std::pair<const KivClient*, Fid>;

  int LookupFid(std::string path, std::shared_ptr<KivClient>* client, KivClntFileAttr* attr);
  int Visit(std::shared_ptr<KivClient> client, const Fid* parent, const std::string& path,
            const KivClntFileAttr& attr);
  int VisitEntries(const std::shared_ptr<KivClient>& client, const std::string& path,
                   const Fid& directory);

  const DirEntryCb cb_;
  const bool recursive_;
  const Connect connect_;
  bool changesEntries_ = false;
  bool shouldAbort_ = false;
  std::vector<Directory> above_;  // on the way to the present one
};

}  // namespace kivo::fs
