#include <optional>

#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/pathwalk.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

int FileNames::Mkdir(const Fid& parent, const std::string& name, const MkdirOptions& options,
                     Fid* child, KivClntFileAttr* attr, std::string* trailpath) {
  KivClntFileAttr made;
  const int err = MakeDirectory(parent, name, options, &made);
  if (attr && (err == 0 || err == EEXIST)) *attr = made;
  if (err == EEXIST && made.IsLink() && !client().isFuseClient_) {
    return FindDirectory(name, child, trailpath, &parent);
  }
  if (err == 0 || (err == EEXIST && (client().isFuseClient_ || made.fileType == FTDirectory))) {
    *child = made.fid;
  }
  return err;
}

// With EEXIST `made` is what has the name.
int FileNames::MakeDirectory(const Fid& parent, const std::string& name,
                             const MkdirOptions& options, KivClntFileAttr* made) {
  MkdirRequest request;
  MkdirResponse response;
  request.set_needrespattrs(true);
  if (options.nameSizeInBytes) request.set_needcontainersize(true);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(options.mode);
  if (options.mask & CompressBit) sattr->set_cancompress(options.compress);
  if (options.mask & ChunkSizeBit) sattr->set_chunksize(options.chunkSize);

  const FsCall call = options.isBucketDir
                          ? FsCall{S3CreateBucketDirProc, "S3CreateBucketDirProc", parent, true}
                          : FsCall{MkdirSUProc, "MkdirSUProc", parent, true};
  const int err = MakeEntry(client(), call, name, &request, &response);
  if (options.nameSizeInBytes && response.has_containernumblocks()) {
    *options.nameSizeInBytes = response.containernumblocks() * BlockSize;
  }
  if (err != 0 && err != EEXIST) return err;
  if (!response.has_child() || (err == EEXIST && !response.has_postchildattr())) {
    KTRACE(Client, Err, "Mkdir failed for %s in fid %s, child/attrs not found in response",
           name.c_str(), parent.Text().c_str());
    return EINVAL;
  }
  if (response.has_postchildattr()) GetAttrFromMsg(response.postchildattr(), made);
  made->fid = response.child();
  return err;
}

// Follows a path where a directory is wanted: EEXIST when it leads to something else.
int FileNames::FindDirectory(std::string_view path, Fid* directory, std::string* trailpath,
                             const Fid* start) {
  KivClntFileAttr attr;
  const int err = LookupFid(path, directory, &attr, trailpath, {.start = start});
  return err == 0 && attr.fileType != FTDirectory ? EEXIST : err;
}

// Makes the directories of a path that are missing, from `directory` on. ".." ends that: where it
// leads is for a look-up to find.
int FileNames::MakeMissing(std::string_view missing, MkdirOptions options, Fid* directory,
                           std::string* trailpath) {
  options.mode |= 0300;  // or nothing could be made in them
  options.isBucketDir = false;
  while (true) {
    const std::string name(NextName(&missing));
    if (name.empty() || name == "..") return 0;
    if (name == ".") continue;
    KivClntFileAttr attr;
    Fid made;
    const int err = Mkdir(*directory, name, options, &made, &attr, trailpath);
    if (err == EEXIST && attr.fileType != FTDirectory) return missing.empty() ? EEXIST : ENOTDIR;
    if (err != 0 && err != EEXIST) {
      KTRACE(Client, Debug, "TraverseAndCreateDirs failed, could not create %s in Fid %s",
             name.c_str(), directory->Text().c_str());
      return err;
    }
    *directory = made;
  }
}

int FileNames::TraverseAndCreateDirs(std::string_view parent, std::string_view child,
                                     const MkdirOptions& options, bool createIntermediate,
                                     Fid* directory, std::string* trailpath, const Fid* start) {
  constexpr size_t kMaxPath = 4095;
  const size_t length = parent.size() + (child.empty() ? 0 : 1 + child.size());
  if (length > kMaxPath) {
    KTRACE(Client, Err, "mkdirs failed, path length %zu greater than %zu or less than minimum",
           length + 1, kMaxPath + 1);
    return EINVAL;
  }
  uint32_t uid = 0;
  if (int err = client().GetCallerUid(nullptr, &uid)) return err;

  LookupOptions lookup{.start = start};
  for (size_t round = 0; round <= length; ++round) {  // each but one gets further in the path
    std::optional<PathWalk> walk;
    KivClntFileAttr attr;
    int err = FollowPath(parent, lookup, uid, child.empty() ? &attr : nullptr, &walk);
    if (err == ENOENT && createIntermediate && !walk->missing().empty()) {
      *directory = walk->directory();
      err = MakeMissing(walk->missing(), options, directory, trailpath);
      if (err == 0 && walk->missing().find("..") != std::string_view::npos) continue;
    } else if (err == 0) {
      *directory = walk->found().fid;
      if (child.empty() && attr.fileType != FTDirectory) err = EEXIST;
    } else if (trailpath && err == kErrPathInOtherCluster) {
      *trailpath = walk->trailpath();
    }
    if (err != 0 || child.empty()) return err;

    err = MakeDirectory(*directory, std::string(child), options, &attr);
    if (err == ESTALE && !lookup.skipCache) {
      lookup.skipCache = true;  // the parent is another directory by now
      continue;
    }
    if (err == EEXIST && attr.IsLink()) {
      // By the whole path: the link may lead up from the root directory of a volume.
      return FindDirectory(std::string(parent) + '/' + std::string(child), directory, trailpath,
                           start);
    }
    if (err == EEXIST && attr.fileType == FTDirectory) err = 0;
    if (err == 0) *directory = attr.fid;
    return err;
  }
  return ELOOP;  // what is made is not there afterwards
}

}  // namespace kivo::fs
