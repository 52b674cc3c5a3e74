// Removal of files, directories and whole trees.

#include <cerrno>

#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/listing.h"

namespace kivo::fs {
namespace {

// Goes down by the fids that listings tell, never by name: a link that somebody puts in the place
// of a directory leads nowhere. An entry that is gone when its turn comes is as good as removed.
class TreeRemoval {
 public:
  // With `goOn` it removes what it can; else the first error ends it.
  explicit TreeRemoval(bool goOn) : goOn_(goOn), needsAttrs_(!goOn) {}

  Task<int> Run(Op& op, Fid parent, std::string_view name);

 private:
  static constexpr size_t kMaxDepth = 4096;  // more than any path can name

  struct Level {
    Level(const Fid& parent, std::string_view name, const Fid& directory)
        : parent(parent), name(name), listing(directory) {}

    const Fid parent;
    const std::string name;  // empty: the directory itself stays
    DirectoryListing listing;
    int next = 0;  // entry of the listing's part
    // An entry was called stale, and so taken for removed. It may have moved instead: unless the
    // directory can be removed in the end, it is read once more.
    bool hadStale = false;
    bool isSecond = false;
  };

  void Enter(const Fid& parent, std::string_view name, const Fid& directory) {
    levels_.push_back(std::make_unique<Level>(parent, name, directory));
    levels_.back()->listing.request.set_needrespattrschild(needsAttrs_);
  }
  std::unique_ptr<Level> Leave() {
    std::unique_ptr<Level> left = std::move(levels_.back());
    levels_.pop_back();
    return left;
  }
  Task<int> RemoveOrEnter(Op& op, const ReaddirEnt& entry);
  void LogListing(const Level& level, int err) const;

  const bool goOn_;
  bool needsAttrs_;  // some servers tell the types of entries without
  std::vector<std::unique_ptr<Level>> levels_;
};

Task<int> TreeRemoval::RemoveOrEnter(Op& op, const ReaddirEnt& entry) {
  const DirectoryListing& listing = levels_.back()->listing;
  const Fid directory = listing.directory(), below = entry.node();
  KivClntFileAttr attr;
  attr.fileType = entry.attr().type();
  if (!entry.attr().has_type()) {
    if (!listing.request.needrespattrschild()) {
      needsAttrs_ = true;
      const std::unique_ptr<Level> again = Leave();
      Enter(again->parent, again->name, directory);
      co_return 0;
    }
    if (int err = co_await ops::DoGetAttr(op, below, &attr)) co_return err;
  }
  if (attr.fileType != FTDirectory) {
    const int err = co_await ops::Unlink(op, directory, entry.name());
    if (err != 0 && !goOn_) {
      KTRACE(Client, Err, "Rmdirs failed for dir/file %s, rpc error %d fid %s",
             entry.name().c_str(), err, directory.Text().c_str());
    }
    co_return err;
  }
  const auto isBelow = [&](const auto& above) { return above->listing.directory() == below; };
  if (levels_.size() == kMaxDepth || std::ranges::any_of(levels_, isBelow)) {
    co_return ELOOP;  // it would go down without end
  }
  Enter(directory, entry.name(), below);
  co_return 0;
}

void TreeRemoval::LogListing(const Level& level, int err) const {
  if (goOn_) {
    KTRACE_FAILURE(err, "Rmdirsbatched readdir failed for dir %s rpc error %s(%d) fid %s",
                   level.name.c_str(), STRERROR(err), err,
                   level.listing.directory().Text().c_str());
  } else {
    KTRACE(Client, Err, "Rmdirs failed for dir %s,Readdirplus rpc error %s(%d) fid %s",
           level.name.c_str(), STRERROR(err), err, level.parent.Text().c_str());
  }
}

Task<int> TreeRemoval::Run(Op& op, Fid parent, std::string_view name) {
  if (name == "." || name == "..") co_return EINVAL;
  Fid top = parent;
  if (!name.empty()) {
    const std::string entry(name);
    KivClntFileAttr attr;
    const LookupOptions options{.start = &parent, .resolveLast = false, .skipCache = true};
    // A path would lead through links, and its end could not be removed from the parent.
    if (name.find('/') != name.npos) co_return EINVAL;
    if (int err = co_await ops::LookupFid(op, name, &top, &attr, nullptr, options)) {
      KTRACE_FAILURE(err, "%s failed for dir %s, Lookup rpc error %s(%d) fid %s",
                     goOn_ ? "Rmdirsbatched" : "Rmdirs", entry.c_str(), STRERROR(err), err,
                     parent.Text().c_str());
      co_return err;
    }
    if (attr.volAttr) co_return co_await ops::Unlink(op, parent, entry);
    if (attr.fileType != FTDirectory) co_return co_await ops::Rmdir(op, parent, name);
  }
  Enter(parent, name, top);

  int firstErr = 0;
  while (true) {
    Level& level = *levels_.back();
    int err = 0;
    if (level.next < level.listing.part().ent_size()) {
      const ReaddirEnt& entry = level.listing.part().ent(level.next++);
      if (!IsDotOrDotDot(entry.name())) err = co_await RemoveOrEnter(op, entry);
    } else if (!level.listing.part().eod()) {
      err = co_await level.listing.Next(op);
      level.next = 0;
      if (err != 0) LogListing(*Leave(), err);
      if (levels_.empty()) co_return err;
    } else {
      const std::unique_ptr<Level> emptied = Leave();
      const bool stays = levels_.empty() && emptied->name.empty();
      if (!stays) err = co_await ops::Rmdir(op, emptied->parent, emptied->name);
      if ((stays || err == ENOTEMPTY) && emptied->hadStale && !emptied->isSecond) {
        Enter(emptied->parent, emptied->name, emptied->listing.directory());
        levels_.back()->isSecond = true;
        continue;
      }
      if (stays) co_return firstErr;
      if (levels_.empty()) co_return err;  // which tells whether all are gone
    }
    if (err == ESTALE) levels_.back()->hadStale = true;
    if (err == 0 || err == ENOENT || err == ESTALE) continue;
    if (!goOn_) co_return err;
    if (firstErr == 0) firstErr = err;
  }
}

Task<int> RemoveTree(Op& op, Fid parent, std::string_view name, bool goOn) {
  TreeRemoval removal(goOn);
  co_return co_await removal.Run(op, parent, name);
}

}  // namespace

Task<int> ops::Unlink(Op& op, Fid parent, std::string name) {
  const FsCall call{UnlinkProc, "UnlinkProc", parent, true};
  const int err =
      co_await RemoveEntry<UnlinkRequest, UnlinkResponse>(op, call, name, "Unlink: AddCreds err");
  if (err != 0) {
    KTRACE(Client, Err, "Unlink failed for file %s, error %s(%d)", name.c_str(), STRERROR(err),
           err);
  }
  co_return err;
}

Task<int> ops::Rmdir(Op& op, Fid parent, std::string_view name) {
  const FsCall call{RmdirProc, "RmdirProc", parent, true};
  const int err =
      co_await RemoveEntry<RmdirRequest, RmdirResponse>(op, call, name, "rmdir: AddCreds err");
  if (err != 0 && !op.waits()) {
    KTRACE(Client, Err, "Rmdir: failed for %s in fid %s, err %d", std::string(name).c_str(),
           parent.Text().c_str(), err);
  } else if (err != 0) {
    KTRACE(Client, Err, "Rmdir failed for dir %s, error %s(%d)", std::string(name).c_str(),
           STRERROR(err), err);
  }
  co_return err;
}

Task<int> ops::Rmdirs(Op& op, Fid parent, std::string_view name) {
  return RemoveTree(op, parent, name, /*goOn=*/false);
}

Task<int> ops::RmdirsBatched(Op& op, Fid parent, std::string_view name) {
  return RemoveTree(op, parent, name, /*goOn=*/true);
}

}  // namespace kivo::fs
