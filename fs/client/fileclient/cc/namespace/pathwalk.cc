/*
 * Takes a path from its first directory to its end, one answer at a time, and sends no request
 * itself. The names still to be followed are in rest_, the directories gone through in
 * directories_; a followed name leaves the one and adds its fid to the other. The Take methods
 * digest what the driver got, and GoOn follows what the cache knows, then ends the walk or leaves
 * it waiting for a server. The driver has to call the method that next() asks for, since each
 * builds on what the step before left, such as linkName_ and volumeLink_.
 */
#include "fs/client/fileclient/cc/namespace/pathwalk.h"

#include <algorithm>

#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

constexpr std::string_view kClusters = "/kivo/";
constexpr size_t kMaxTarget = 4095;

// How many directories a path goes up before it goes anywhere else.
int LeadingUps(std::string_view path) {
  // For "../.././a" this is 2: a "." neither counts nor ends the run.
  int ups = 0;
  while (true) {
    const std::string_view name = NextName(&path);
    if (name == "..") ++ups;
    if (name != ".." && name != ".") return ups;
  }
}

}  // namespace

PathWalk::PathWalk(std::string_view path, const Fid& start, const Options& options,
                   LookupCache& cache, uint32_t uid)
    : options_(options),
      cache_(cache),
      uid_(uid),
      directories_{start},
      isRoot_(options.isRoot),
      learnt_(cache.Now()) {
  directories_.reserve(16);
  names_.reserve(16);
  SetRest(std::string(path));
  // The walk can be over already when the constructor returns: an empty path or "/" needs no
  // server.
  GoOn();
}

void PathWalk::SetRest(std::string rest) {
  path_ = std::move(rest);
  rest_ = path_;
  // For a path of nothing but slashes the search gives npos, which min() turns into the full
  // length.
  rest_.remove_prefix(std::min(rest_.find_first_not_of('/'), rest_.size()));
}

void PathWalk::End(int err) {
  err_ = err;
  next_ = Next::kEnd;
}

// Follows the names that are known, and those that lead back up, for which the servers of a mounted
// volume know no answer.
void PathWalk::GoOn() {
  next_ = Next::kServer;
  size_t before;
  // Each of the two steps can make way for the other. With "a/../b" and a known to the cache, the
  // first round enters a and goes back up, the second looks up b. The loop ends when a round
  // leaves rest_ as it was.
  do {
    before = rest_.size();
    if (options_.useCache) {
      const size_t depth = directories_.size();
      std::string_view known = rest_;
      cache_.LookupPath(&rest_, uid_, &directories_, &volumeLinks_, &learnt_.millis);
      for (size_t i = depth; i < directories_.size(); ++i) {
        names_.push_back(LookupCache::MarkOf(directories_[i - 1], NextName(&known)));
        usedCache_ = true;
      }
    }
    std::string_view rest = rest_;
    // At the cluster's root ".." is dropped and the walk stays there. If the walk began elsewhere,
    // the parent of its first directory is unknown here, and the ".." is left for the server.
    if (NextName(&rest) == ".." && (isRoot_ || directories_.size() > 1)) {
      if (directories_.size() > 1) directories_.pop_back();
      rest_ = rest;
    }
  } while (rest_.size() != before);
  if (volumeLinks_ > kMaxLinks) return End(ELOOP);
  if (!rest_.empty()) return;
  // found_ may still describe an earlier entry. The cache gives no attributes, so the end has its
  // fid alone.
  found_ = {};
  found_.fid = directory();
  End(0);
}

void PathWalk::PutRequest(PathWalkPlusRequest* request) {
  directory().Put(request->mutable_parent());
  request->clear_pathcomponents();
  std::string_view rest = rest_;
  for (sent_ = 0; !rest.empty(); ++sent_) {
    const std::string_view name = NextName(&rest);
    // A ".." goes out only as the first name. Of "a/../b" just "a" is sent, and GoOn then goes
    // back up by itself.
    if (name == ".." && sent_ > 0) break;
    request->add_pathcomponents(name.data(), name.size());
  }
  if (sent_ == 0) request->add_pathcomponents(".");
  // Taken before the request leaves, so that what the answer teaches the cache doesn't look newer
  // than it is.
  asked_ = cache_.Now();
}

// Takes over what was found. False if that can't be an answer.
bool PathWalk::Consume(const PathWalkPlusResponse& reply) {
  if (reply.presult_size() == 0) return true;
  // Each result uses up one name of rest_, so there can't be more of them than names sent, or than
  // the one "." sent for none.
  if (reply.presult_size() > std::max(sent_, 1)) return false;
  // What is learnt of a volume's root directory adds to what is known of the link to it.
  const auto volAttr = sent_ == 0 ? found_.volAttr : nullptr;
  entered_ = false;
  for (const PathWalkComponentResult& result : reply.presult()) {
    const std::string_view name = sent_ > 0 ? NextName(&rest_) : ".";
    found_ = {};
    GetAttrFromMsg(result.attr(), &found_);
    found_.fid = result.node();
    entered_ = name != "." && name != "..";
    if (entered_) {
      // The entry is recorded under its parent, so this has to come before its own fid is pushed.
      cache_.Insert(directory(), name, found_.fid, found_.IsLink() ? SYM_LNK : NO_LNK, uid_,
                    asked_);
      names_.push_back(LookupCache::MarkOf(directory(), name));
      if (found_.IsLink()) linkName_ = name;
      directories_.push_back(found_.fid);
    } else if (name == "..") {
      // The directories below a parent learnt from the server are unknown, so the list starts anew
      // with it.
      directories_ = {found_.fid};
      isRoot_ = false;
    }
  }
  found_.volAttr = volAttr;
  return true;
}

void PathWalk::TakeReply(int err, const PathWalkPlusResponse& reply) {
  // Counts for one answer only: later requests no longer tell whether the root directory from the
  // cache is there.
  const uint32_t cachedCid = std::exchange(cachedCid_, 0);
  const Fid asked = directory();
  // The names found before the missing one are still taken over. If "a/b/c" fails at b, rest_ is
  // left as "b/c", which missing() returns.
  const bool isMissing = err == ENOENT && reply.pstatus() == WalkAbortedOnError;
  if ((err == 0 || isMissing) && !Consume(reply)) return End(EIO);
  // The root directory that the cache gave for the volume is gone. The walk steps back to the
  // link's directory and has the volume looked up again, once for each link met.
  if ((err == ENOENT || err == ESTALE) && reply.presult_size() == 0 && cachedCid != 0 &&
      !retriedVolume_) {
    retriedVolume_ = true;
    staleCid_ = cachedCid;
    directories_.pop_back();
    next_ = Next::kVolume;
    return;
  }
  isMissing_ = isMissing;
  if (err != 0) return End(err);
  if (reply.presult_size() == 0) return End(EIO);

  const AttrMsg& attr = reply.presult().rbegin()->attr();
  switch (reply.pstatus()) {
    case WalkDone:
      if (rest_.empty()) return End(0);
      // Names can be left although the server followed all it got, because PutRequest stops before
      // a later "..". So "f/../b" fails here if f is a regular file.
      if (found_.fileType != FTDirectory) return End(ENOTDIR);
      return GoOn();
    case WalkAbortedAtContainer:
      return GoOn();
    case WalkAbortedAtSymlink:
      if (!entered_) return End(EIO);
      // Consume pushed the link like a directory. Without this a relative target would start at
      // the link instead of the directory that holds it.
      directories_.pop_back();
      if (rest_.empty() && !options_.resolveLast) return End(0);
      if (++symlinks_ > kMaxLinks) return End(ELOOP);
      // Only links with no names after them count here. With a maxChain of 2 the third such link
      // gives EINVAL.
      if (rest_.empty() && ++chain_ > options_.maxChain) {
        KTRACE(Client, Err, "Too many levels of symbolic links for path");
        return End(EINVAL);
      }
      next_ = Next::kLink;
      return;
    case WalkAbortedAtVolLink:
      if (!entered_) return End(EIO);
      directories_.pop_back();
      if (++volumeLinks_ > kMaxLinks) return End(ELOOP);
      found_.setVolAttr(attr.volname(), found_.fid, attr.vollinkattr().type());
      // A copy, since attr belongs to the reply and volumeLink() is read after this call.
      volumeLink_ = std::make_shared<AttrMsg>(attr);
      metFrom_ = asked;
      retriedVolume_ = false;
      staleCid_ = 0;
      next_ = Next::kVolume;
      return;
    case WalkAbortedAtS3Bucket:
      if (!rest_.empty()) trailpath_ = '/' + std::string(rest_);
      return End(ES3Bucket);
    default:
      KTRACE(Client, Err, "PathWalk failed with unknown status %d for fid %s", reply.pstatus(),
             directory().Text().c_str());
      return End(EINVAL);
  }
}

void PathWalk::TakeTarget(int err, std::string_view target, std::string_view cluster,
                          const Fid& root) {
  if (err == 0) err = FollowLink(target, cluster, root);
  if (err != 0) return End(err);
  GoOn();
}

int PathWalk::FollowLink(std::string_view target, std::string_view cluster, const Fid& root) {
  if (target.empty()) return ENOENT;
  if (target.size() > kMaxTarget) return ENAMETOOLONG;
  // Joined before SetRest replaces path_, which rest_ still points into.
  std::string path(target);
  if (!rest_.empty()) path.append("/").append(rest_);

  if (target.starts_with(kClusters)) {
    std::string_view below = target.substr(kClusters.size());
    if (NextName(&below) != cluster) {
      trailpath_ = path;
      return kErrPathInOtherCluster;
    }
    // Cuts the prefix and the cluster's name and keeps the names that were appended. The walk
    // still restarts at the root, as the test below looks at target and not at path.
    path.erase(0, target.size() - below.size());
  } else if (target.starts_with("kivofs://")) {
    trailpath_ = path;
    return kErrPathInOtherCluster;
  }
  if (target.starts_with('/')) {
    directories_ = {root};
    isRoot_ = true;
  } else if (isRoot_ && LeadingUps(target) > static_cast<int>(directories_.size())) {
    // directories_ counts the root, too: after the root and one directory, two leading ".." pass
    // and a third ends here.
    KTRACE(Client, Err, "GetFullPathComponentsFromRelativePath failed for path: %s", path.c_str());
    return EINVAL;
  }
  SetRest(std::move(path));
  return 0;
}

void PathWalk::TakeVolume(int err, const Fid& root, bool fromCache) {
  if (err != 0) return End(err);
  cache_.Insert(directory(), linkName_, root, VOL_LNK, uid_, asked_);
  directories_.push_back(root);
  next_ = Next::kServer;
  // With no names left GoOn would end the walk without attributes. Staying at kServer makes the
  // next request ask for "." in the volume's root directory.
  if (!rest_.empty()) GoOn();
  // The next answer tells whether the root directory is still there.
  if (fromCache && directory() == root) cachedCid_ = root.cid;
}

}  // namespace kivo::fs
