// Removal of files, directories and whole trees.

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/namespace/listing.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxDepth = 4096;  // more than any path can name

// Whatever the server answers, nothing is taken for known of the name any more.
template <class Request, class Response>
int RemoveEntry(KivClient& client, const FsCall& call, const std::string& name) {
  Request request;
  Response response;
  call.fid.Put(request.mutable_parent());
  request.set_name(name);
  if (int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err = CallFileServer(client, call, &request, &response,
                                 [&] { return DescribeFsCall(call) + " name " + name; });
  client.direntCache_->Remove(call.fid, name);
  return err;
}

}  // namespace

int FileNames::Unlink(const Fid& parent, const std::string& name) {
  const int err = RemoveEntry<UnlinkRequest, UnlinkResponse>(
      client(), {UnlinkProc, "UnlinkProc", parent, true}, name);
  if (err != 0) {
    KTRACE(Client, Err, "Unlink failed for file %s, error %s(%d)", name.c_str(), STRERROR(err),
           err);
  }
  return err;
}

int FileNames::Rmdir(const Fid& parent, const std::string& name) {
  const int err = RemoveEntry<RmdirRequest, RmdirResponse>(
      client(), {RmdirProc, "RmdirProc", parent, true}, name);
  if (err != 0) {
    KTRACE(Client, Err, "Rmdir failed for dir %s, error %s(%d)", name.c_str(), STRERROR(err), err);
  }
  return err;
}

int FileNames::Rmdirs(const Fid& parent, const std::string& name) {
  return RemoveTree(parent, name, /*goOn=*/false);
}

int FileNames::RmdirsBatched(const Fid& parent, const std::string& name) {
  return RemoveTree(parent, name, /*goOn=*/true);
}

// Goes down by the fids that listings tell, never by name: a link that somebody puts in the place
// of a directory leads nowhere. An entry that is gone when its turn comes is as good as removed.
int FileNames::RemoveTree(const Fid& parent, const std::string& name, bool goOn) {
  struct Level {
    Fid parent;
    std::string name;
    DirectoryListing listing;
    int next = 0;  // entry of the listing's part
  };
  std::vector<std::unique_ptr<Level>> levels;
  bool needsAttrs = !goOn;  // many servers tell the types without
  const auto enter = [&](const Fid& above, const std::string& entry, const Fid& directory) {
    levels.push_back(std::make_unique<Level>(above, entry, DirectoryListing(client(), directory)));
    levels.back()->listing.request.set_needrespattrschild(needsAttrs);
  };

  if (IsDotOrDotDot(name)) return EINVAL;
  if (name.empty()) {
    enter({}, {}, parent);
  } else {
    Fid top;
    KivClntFileAttr attr;
    const LookupOptions options{.start = &parent, .resolveLast = false, .skipCache = true};
    if (int err = LookupFid(name, &top, &attr, nullptr, options)) return err;
    if (attr.volAttr) return Unlink(parent, name);
    if (attr.fileType != FTDirectory) return Rmdir(parent, name);
    enter(parent, name, top);
  }

  int firstErr = 0;
  while (true) {
    Level& level = *levels.back();
    const Fid& directory = level.listing.directory();
    int err = 0;
    if (level.next < level.listing.part().ent_size()) {
      const ReaddirEnt& entry = level.listing.part().ent(level.next++);
      if (IsDotOrDotDot(entry.name())) continue;
      KivClntFileAttr attr;
      attr.fileType = entry.attr().type();
      if (!entry.attr().has_type() && !level.listing.request.needrespattrschild()) {
        needsAttrs = true;
        const std::unique_ptr<Level> again = std::move(levels.back());
        levels.pop_back();
        enter(again->parent, again->name, directory);
        continue;
      }
      if (!entry.attr().has_type()) err = DoGetAttr(entry.node(), &attr);
      if (err != 0) {
      } else if (attr.fileType == FTDirectory) {
        const Fid below = entry.node();
        const auto isBelow = [&](const auto& above) { return above->listing.directory() == below; };
        if (levels.size() == kMaxDepth || std::ranges::any_of(levels, isBelow)) {
          err = ELOOP;  // it would go down without end
        } else {
          enter(directory, entry.name(), below);
        }
      } else {
        err = Unlink(directory, entry.name());
      }
    } else if (!level.listing.part().eod()) {
      err = level.listing.Next();
      level.next = 0;
      if (err != 0 && levels.size() == 1) return err;
      if (err != 0) levels.pop_back();
    } else {
      const std::unique_ptr<Level> emptied = std::move(levels.back());
      levels.pop_back();
      if (levels.empty() && emptied->name.empty()) return firstErr;
      err = Rmdir(emptied->parent, emptied->name);
      if (levels.empty()) return err;  // which tells whether all are gone
    }
    if (err == 0 || err == ENOENT || err == ESTALE) continue;
    if (!goOn) return err;
    if (firstErr == 0) firstErr = err;
  }
}

}  // namespace kivo::fs
