// One path on its way through the cluster.
//
// A file server follows names as far as it holds the directories. Where it stops, the client reads
// a symbolic link, finds a volume or goes on at another server. The walk decides that and keeps
// where it is; its driver sends the requests, from a thread that waits or with callbacks:
//
//   while (true) switch (walk.next()) {
//     case PathWalk::Next::kServer:  walk.PutRequest(&request); ... walk.TakeReply(err, reply);
//     case PathWalk::Next::kLink:    ... walk.TakeTarget(err, target, cluster, root);
//     case PathWalk::Next::kVolume:  ... walk.TakeVolume(err, root, fromCache);
//     case PathWalk::Next::kEnd:     return walk.err();
//   }
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/namespace/ops.h"

namespace kivo::fs {

class AttrMsg;
class PathWalkPlusRequest;
class PathWalkPlusResponse;

class PathWalk {
 public:
  static constexpr int kMaxLinks = 31;  // of each kind

  struct Options {
    bool isRoot = true;        // starts at the cluster's root, above which there is nothing
    bool resolveLast = true;   // follows also a symbolic link that is the last name
    bool useCache = true;      // else the cache only learns
    int maxChain = kMaxLinks;  // of symbolic links at the end of the path; EINVAL for more
  };
  // The cache is that of the user who asks.
  PathWalk(std::string_view path, const Fid& start, const Options& options, LookupCache& cache,
           uint32_t uid);
  PathWalk(const PathWalk&) = delete;
  PathWalk& operator=(const PathWalk&) = delete;

  enum class Next { kServer, kLink, kVolume, kEnd };
  Next next() const { return next_; }

  // ---- kServer: directory() is asked for as many names as its server can follow

  const Fid& directory() const { return directories_.back(); }
  uint64_t asked = 0;  // when, as InodeTab::Now() said
  void PutRequest(PathWalkPlusRequest* request);
  void TakeReply(int err, const PathWalkPlusResponse& reply);

  // ---- kLink: the symbolic link found() is read. `cluster` is this one's name.

  void TakeTarget(int err, std::string_view target, std::string_view cluster, const Fid& root);

  // ---- kVolume: the root directory of the volume is looked up that the link found() names

  const AttrMsg& volumeLink() const { return *volumeLink_; }  // its attributes
  // The directory whose server met the link: of the same volume, and its container is known.
  const Fid& metFrom() const { return metFrom_; }
  // It was looked up before, and is not there. 0: it was not.
  uint32_t staleCid() const { return staleCid_; }
  // `fromCache` tells that it may be outdated.
  void TakeVolume(int err, const Fid& root, bool fromCache);

  // ---- kEnd

  int err() const { return err_; }
  // The file at the end. It has its attributes, `valid`, if a server was asked for it.
  const KivClntFileAttr& found() const { return found_; }
  // Where the path goes on after a link to another cluster, or after a bucket.
  const std::string& trailpath() const { return trailpath_; }
  // With ENOENT: the names that don't exist, from directory() on. Empty if something else is
  // missing.
  std::string_view missing() const { return isMissing_ ? rest_ : std::string_view(); }

  bool usedCache() const { return usedCache_; }
  // When the oldest was learnt of all that led to the end.
  const LookupCache::Moment& learnt() const { return learnt_; }
  // The names that led there.
  const std::vector<LookupCache::Mark>& names() const { return names_; }

 private:
  void GoOn();
  void End(int err);
  void SetRest(std::string rest);
  bool Consume(const PathWalkPlusResponse& reply);
  int FollowLink(std::string_view target, std::string_view cluster, const Fid& root);

  const Options options_;
  LookupCache& cache_;
  const uint32_t uid_;

  Next next_ = Next::kServer;
  int err_ = 0;
  KivClntFileAttr found_;
  std::string trailpath_;

  std::vector<Fid> directories_;  // gone through, the last is where the walk is
  bool isRoot_;                   // the first is the cluster's root
  std::string path_;
  std::string_view rest_;  // of path_, still to be followed
  bool isMissing_ = false;

  int sent_ = 0;          // names in the last request
  bool entered_ = false;  // the last of them is that of an entry, which was followed
  LookupCache::Moment learnt_;
  LookupCache::Moment asked_;  // with the last request
  bool usedCache_ = false;
  std::vector<LookupCache::Mark> names_;

  int symlinks_ = 0;
  int chain_ = 0;  // of these, at the end of the path
  int volumeLinks_ = 0;
  std::shared_ptr<AttrMsg> volumeLink_;
  Fid metFrom_;
  std::string linkName_;    // of the link in directory()
  uint32_t cachedCid_ = 0;  // of the volume that the next request enters, if it may be outdated
  uint32_t staleCid_ = 0;
  bool retriedVolume_ = false;
};

// Follows a path, to the attributes of its end if they are wanted. Afterwards `walk` tells more.
Task<int> FollowPath(Op& op, std::string_view path, LookupOptions options, KivClntFileAttr* attr,
                     std::optional<PathWalk>* walk);

}  // namespace kivo::fs
