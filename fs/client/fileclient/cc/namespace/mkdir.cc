/*
 * Makes directories, one by one or along a whole path. TraverseAndCreateDirs walks to the parent
 * with FollowPath, lets MakeMissing fill in what the walk did not find, and then makes the last
 * name with MakeDirectory. MakeDirectory sends the request and also reports what already has the
 * name, from which its callers decide whether EEXIST is an error, a success or a link to follow.
 * ops::Mkdir does the same for a single name in a known parent.
 */
#include <optional>

#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/pathwalk.h"

namespace kivo::fs {
namespace {

// With EEXIST `made` is what has the name.
Task<int> MakeDirectory(Op& op, Fid parent, std::string_view name, MkdirOptions options,
                        KivClntFileAttr* made) {
  MkdirRequest request;
  MkdirResponse response;
  request.set_needrespattrs(true);
  if (options.nameSizeInBytes) request.set_needcontainersize(true);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(options.mode);
  if (options.mask & CompressBit) sattr->set_cancompress(options.compress);
  if (options.mask & ChunkSizeBit) sattr->set_chunksize(options.chunkSize);
  int err = AddCreds(op, request.mutable_creds(), "Mkdir: AddCreds, err", parent, "pfid", sattr);
  if (err != 0) co_return err;

  const FsCall call = options.isBucketDir
                          ? FsCall{S3CreateBucketDirProc, "S3CreateBucketDirProc", parent, true}
                          : FsCall{MkdirSUProc, "MkdirSUProc", parent, true};
  const auto describe = [&] { return DescribeFsCall(call) + " name " + request.name(); };
  err = co_await MakeEntry(op, call, name, &request, &response, describe);
  // Set before errors are looked at, so the caller may get a size even when the call fails.
  if (options.nameSizeInBytes && response.has_containernumblocks()) {
    *options.nameSizeInBytes = response.containernumblocks() * BlockSize;
  }
  if (err != 0 && err != EEXIST) co_return err;
  // A new directory needs only its fid. With EEXIST the attributes are needed as well, because
  // callers tell a directory from a link or a file by them.
  const bool isTold = response.has_child() && (err == 0 || response.has_postchildattr());
  if (!isTold && !(err == EEXIST && op.client().isFuseClient_)) {
    KTRACE(Client, Err, "Mkdir failed for %s in fid %s, %s not found in response",
           request.name().c_str(), parent.Text().c_str(), err == 0 ? "child" : "child/attrs");
    co_return EINVAL;
  }
  made->InitZero();
  if (response.has_postchildattr()) GetAttrFromMsg(response.postchildattr(), made);
  made->fid = response.child();
  co_return err;
}

// Follows a path where a directory is wanted: EEXIST when it leads to something else.
Task<int> FindDirectory(Op& op, std::string_view path, Fid* directory, std::string* trailpath,
                        const Fid* start) {
  KivClntFileAttr attr;
  const LookupOptions options{.start = start};
  const int err = co_await ops::LookupFid(op, path, directory, &attr, trailpath, options);
  co_return err == 0 && attr.fileType != FTDirectory ? EEXIST : err;
}

// Makes the directories of a path that are missing, from `directory` on. ".." ends that: where it
// leads is for a look-up to find.
Task<int> MakeMissing(Op& op, std::string_view missing, MkdirOptions options, Fid* directory,
                      std::string* trailpath) {
  // 0555 becomes 0755, for example. `options` is a copy, so a last name that the caller makes
  // itself keeps its own mode.
  options.mode |= 0300;  // or nothing could be made in them
  options.isBucketDir = false;
  while (true) {
    const std::string_view name = NextName(&missing);
    if (name.empty() || name == "..") co_return 0;
    if (name == ".") continue;
    KivClntFileAttr attr;
    Fid made;
    const int err = co_await ops::Mkdir(op, *directory, name, options, &made, &attr, trailpath);
    // With "a/b" missing and a file now at "a", "b" is still to come and the error is ENOTDIR. If
    // the file has the last name, it is EEXIST. A directory that someone else made first is simply
    // used.
    if (err == EEXIST && attr.fileType != FTDirectory) co_return missing.empty() ? EEXIST : ENOTDIR;
    if (err != 0 && err != EEXIST) {
      KTRACE(Client, Debug, "TraverseAndCreateDirs failed, could not create %s in Fid %s",
             std::string(name).c_str(), directory->Text().c_str());
      co_return err;
    }
    *directory = made;
  }
}

}  // namespace

Task<int> ops::Mkdir(Op& op, Fid parent, std::string_view name, MkdirOptions options, Fid* child,
                     KivClntFileAttr* attr, std::string* trailpath) {
  const bool isFuse = op.client().isFuseClient_;
  KivClntFileAttr made;
  const int err = co_await MakeDirectory(op, parent, name, options, &made);
  // For a link, `attr` describes the link itself, while `child` below is the directory to which it
  // leads.
  if (attr && (err == 0 || err == EEXIST)) *attr = made;
  if (err == EEXIST && made.IsLink() && !isFuse) {
    co_return co_await FindDirectory(op, name, child, trailpath, &parent);
  }
  // `child` is left untouched if something other than a directory has the name, except for a FUSE
  // client, which gets the fid of whatever is there.
  if (err == 0 || (err == EEXIST && (isFuse || made.fileType == FTDirectory))) *child = made.fid;
  co_return err;
}

Task<int> ops::TraverseAndCreateDirs(Op& op, std::string_view parent, std::string_view child,
                                     MkdirOptions options, bool createIntermediate, Fid* directory,
                                     std::string* trailpath, const Fid* start) {
  constexpr size_t kMaxPath = 4095;
  // Counts the slash between the two: 4090 and 4 characters make 4095 and pass, 4090 and 5 are
  // refused.
  const size_t length = parent.size() + (child.empty() ? 0 : 1 + child.size());
  if (length > kMaxPath) {
    KTRACE(Client, Err, "mkdirs failed, path length %zu greater than %zu or less than minimum",
           length + 1, kMaxPath + 1);
    co_return EINVAL;
  }

  LookupOptions lookup{.start = start};
  for (size_t round = 0; round <= length; ++round) {  // each but one gets further in the path
    std::optional<PathWalk> walk;
    KivClntFileAttr attr;
    // Attributes are asked for only if `parent` is the whole path, since its type must then be
    // checked here. Otherwise making the child shows whether the parent is of use.
    KivClntFileAttr* const ofParent = child.empty() ? &attr : nullptr;
    int err = co_await FollowPath(op, parent, lookup, ofParent, &walk);
    if (err == ENOENT && createIntermediate && !walk->missing().empty()) {
      *directory = walk->directory();
      err = co_await MakeMissing(op, walk->missing(), options, directory, trailpath);
      // MakeMissing stopped at the "..". For "x/../y" it has made "x", and the next walk goes
      // through it and up again, to find only "y" missing.
      if (err == 0 && walk->missing().find("..") != std::string_view::npos) continue;
    } else if (err == 0) {
      *directory = walk->found().fid;
      if (child.empty() && attr.fileType != FTDirectory) err = EEXIST;
    } else if (trailpath && err == kErrPathInOtherCluster) {
      *trailpath = walk->trailpath();
    }
    if (err != 0 || child.empty()) co_return err;

    err = co_await MakeDirectory(op, *directory, child, options, &attr);
    // Happens once at most: the next round walks without the cache, and a second ESTALE is
    // returned.
    if (err == ESTALE && !lookup.skipCache) {
      lookup.skipCache = true;  // the parent is another directory by now
      continue;
    }
    if (err == EEXIST && attr.IsLink()) {
      // By the whole path: the link may lead up from the root directory of a volume.
      const std::string path = std::string(parent) + '/' + std::string(child);
      co_return co_await FindDirectory(op, path, directory, trailpath, start);
    }
    // A directory that is already there counts as made, whatever `createIntermediate` says.
    if (err == EEXIST && attr.fileType == FTDirectory) err = 0;
    if (err == 0) *directory = attr.fid;
    if (err != 0 && err != EEXIST) {
      KTRACE_FAILURE(
          err, "TraverseAndCreateDirs failed, could not create %s, error %s(%d), parentFid %s",
          std::string(child).c_str(), STRERROR(err), err, directory->Text().c_str());
    }
    co_return err;
  }
  co_return ELOOP;  // what is made is not there afterwards
}

}  // namespace kivo::fs
