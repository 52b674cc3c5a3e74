// Requests about the entries of directories.
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

#include "testing/mount/requests.h"

namespace kivo::mount {
namespace {

// Where the library keeps files that were removed while open.
constexpr char kPhantoms[] = ".kivo_phantom_files_dir";

Handler LookUpName(Request r, std::string name) {
  Node child = {.fid = {}, .directory = r.node.fid};
  FuseFileAttr attr = {};
  const int err = co_await Lookup(r, &r.node.fid, name.c_str(), &child.fid, &attr);
  r.Answer(err, child, attr);
}

Handler MakeNode(Request r, std::string name, mode_t mode, dev_t device) {
  Node child = {};
  FuseFileAttr attr = {};
  int present;
  int err = co_await Create(r, name.c_str(), mode, &device, &child.fid);
  if (err == 0) err = co_await GetAttr(r, &child.fid, &attr, &present);
  r.Answer(err, child, attr);
}

Handler MakeDirectory(Request r, std::string name, mode_t mode) {
  Node child = {};
  FuseFileAttr attr = {};
  const int err = co_await Ask<mkdir_ll, mkdir_async_ll, kOneForErrno>(
      r.user, &r.node.fid, name.c_str(), 0, int(mode & 07777), false, &child.fid, &attr);
  r.Answer(err, child, attr);
}

Handler MakeSymlink(Request r, std::string target, std::string name) {
  Node child = {};
  FuseFileAttr attr = {};
  const int err = co_await Ask<symlink_ll, symlink_async_ll>(r.user, target.c_str(), &r.node.fid,
                                                             name.c_str(), 0, &child.fid, &attr);
  r.Answer(err, child, attr);
}

Handler TellTarget(Request r) {
  const char* target = nullptr;
  const int err = co_await Ask<ReadLink, readlink_async_ll>(r.user, &r.node.fid, &target);
  err != 0 ? r.Answer(err) : void(fuse_reply_readlink(r.req, target));
  free(const_cast<char*>(target));
}

auto Link(Request& r, FuseFid* file, FuseFid* directory, const char* name, FuseFileAttr* attr) {
  return Ask<link_ll, link_async_ll>(r.user, file, directory, name, attr);
}

auto Remove(Request& r, FuseFid* directory, const char* name, FuseFid* child) {
  return Ask<remove_ll, remove_async_ll>(r.user, directory, name, child, false, true);
}

Handler MakeLink(Request r, fuse_ino_t parent, std::string name) {
  Node directory = g_nodes.Find(parent);
  FuseFileAttr attr = {};
  const int err = co_await Link(r, &r.node.fid, &directory.fid, name.c_str(), &attr);
  r.Answer(err, r.node, attr);
}

// Only with the child's fid does the library keep a file that is open.
Handler RemoveName(Request r, std::string name) {
  FuseFid child;
  FuseFileAttr attr;
  int err = co_await Lookup(r, &r.node.fid, name.c_str(), &child, &attr);
  if (err == 0) err = co_await Remove(r, &r.node.fid, name.c_str(), &child);
  r.Answer(err);
}

// A file that is replaced gets another name first, which is then removed as any name is: the file
// may be open, or be opened meanwhile. The kernel lists no directory during a rename in it.
Handler Rename(Request r, std::string name, fuse_ino_t parent, std::string newName,
               unsigned flags) {
  if (flags != 0) co_return r.Answer(EINVAL);
  Node to = g_nodes.Find(parent);
  FuseFid replaced;
  FuseFileAttr attr;
  int err = co_await Lookup(r, &to.fid, newName.c_str(), &replaced, &attr);
  if (err != 0 && err != ENOENT) co_return r.Answer(err);
  std::string spare;
  if (err == 0 && S_ISREG(attr.stbuf.st_mode)) {
    spare = ".replaced." + std::to_string(replaced.cinum) + '.' + std::to_string(replaced.uniq);
    err = co_await Link(r, &replaced, &to.fid, spare.c_str(), &attr);
    if (err != 0 && err != EEXIST) co_return r.Answer(err);  // a killed daemon may have left it
  }
  err = co_await Ask<rename_ll, rename_async_ll>(r.user, &r.node.fid, name.c_str(), &to.fid,
                                                 newName.c_str());
  if (!spare.empty()) {
    const int removed = co_await Remove(r, &to.fid, spare.c_str(), &replaced);
    if (err == 0) err = removed;
  }
  r.Answer(err);
}

// A reply to a listing, as far as it has room.
class Listing {
 public:
  Listing(fuse_req_t req, size_t size, uint64_t offset, bool plus)
      : req_(req), plus_(plus), bytes_(size), next_(offset) {}

  bool empty() const { return used_ == 0; }
  uint64_t next() const { return next_; }  // where the kernel goes on

  bool Add(const ReadDirEntry& entry, const FuseFid& fid) {
    const char* name = entry.filename;
    if (strcmp(name, kPhantoms) == 0) return true;
    const auto put = [&](size_t room, const fuse_entry_param& what) {
      char* place = bytes_.data() + used_;
      return plus_ ? fuse_add_direntry_plus(req_, place, room, name, &what, entry.offset)
                   : fuse_add_direntry(req_, place, room, name, &what.attr, entry.offset);
    };
    fuse_entry_param what = {};
    what.attr = StatOf(fid, entry.stbuf);
    const size_t size = put(0, what);
    if (size > bytes_.size() - used_) return false;
    // What looks like a link may lead to a volume, which only a look-up tells.
    if (plus_ && strcmp(name, ".") != 0 && strcmp(name, "..") != 0 && !S_ISLNK(what.attr.st_mode)) {
      what = EntryOf({fid, {}}, entry.stbuf);
      counted_.push_back(what.ino);
    }
    used_ += put(size, what);
    next_ = entry.offset;
    return true;
  }

  void Send() {
    if (fuse_reply_buf(req_, bytes_.data(), used_) == 0) return;
    for (const uint64_t number : counted_) g_nodes.Forget(number, 1);
  }

 private:
  const fuse_req_t req_;
  const bool plus_;
  std::vector<char> bytes_;
  size_t used_ = 0;
  uint64_t next_;
  std::vector<uint64_t> counted_;
};

// Where an open directory has ended for its reader. The kernel asks there once more, and would be
// told again of names whose files were replaced since: servers put those last.
using End = std::atomic<uint64_t>;
constexpr uint64_t kNotYet = ~uint64_t{0};

// By the handle. The daemon may end before the kernel has told of the last close.
std::mutex g_endsMutex;
auto& g_ends = *new std::map<uint64_t, End>;

End& EndOf(const fuse_file_info* info) {
  const std::lock_guard lock(g_endsMutex);
  return g_ends.at(info->fh);
}

void Forget(const fuse_file_info* info) {
  const std::lock_guard lock(g_endsMutex);
  g_ends.erase(info->fh);
}

void OpenDirectory(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  static std::atomic<uint64_t> last = 0;
  info->fh = ++last;
  {
    const std::lock_guard lock(g_endsMutex);
    g_ends.try_emplace(info->fh, kNotYet);
  }
  if (fuse_reply_open(req, info) != 0) Forget(info);
}

void CloseDirectory(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  Forget(info);
  fuse_reply_err(req, 0);
}

template <bool plus>
Handler List(Request r, size_t size, off_t offset, fuse_file_info* info) {
  End& end = EndOf(info);
  if (offset == 0) end = kNotYet;
  const int room = static_cast<int>(size / (plus ? 160 : 32)) + 1;  // at the shortest names
  std::vector<ReadDirEntry> entries(room);
  std::vector<FuseFid> fids(room);
  std::vector<int> aces(room);
  Listing listing(r.req, size, offset, plus);
  uint64_t cookie = offset;
  for (bool ended = end == cookie; !ended && listing.empty();) {
    readdir_resp_t response = {};
    response.dirents = entries.data();
    response.numEntries = room;
    response.cFid = fids.data();
    response.hasAce = aces.data();
    int count = room, result = 0;
    const int err = co_await Ask<ReadDirectory, readdir_async_ll>(
        r.user, &r.node.fid, false, false, false, &count, &result, cookie, true,
        reinterpret_cast<char*>(entries.data()), uint32_t{64 << 10}, &response);
    if (err != 0) co_return r.Answer(err);
    int taken = 0;
    while (taken < count && listing.Add(entries[taken], fids[taken]))
      cookie = entries[taken++].offset;
    ended = response.eod || taken == 0;
    if (ended && taken == count) end = listing.next();
  }
  listing.Send();
}

}  // namespace

void ServeNames(fuse_lowlevel_ops* table) {
  table->lookup = Serve<LookUpName>;
  table->mknod = Serve<MakeNode>;
  table->mkdir = Serve<MakeDirectory>;
  table->symlink = [](fuse_req_t req, const char* target, fuse_ino_t parent, const char* name) {
    Serve<MakeSymlink>(req, parent, target, name);
  };
  table->readlink = Serve<TellTarget>;
  table->link = Serve<MakeLink>;
  table->unlink = table->rmdir = Serve<RemoveName>;
  table->rename = Serve<Rename>;
  table->opendir = OpenDirectory;
  table->releasedir = CloseDirectory;
  table->readdir = Serve<List<false>>;
  table->readdirplus = Serve<List<true>>;
  table->forget = [](fuse_req_t req, fuse_ino_t number, uint64_t lookups) {
    g_nodes.Forget(number, lookups);
    fuse_reply_none(req);
  };  // libfuse hands it those that come several at a time, too
}

}  // namespace kivo::mount
