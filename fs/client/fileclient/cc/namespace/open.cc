/*
 * Opens files by path, by fid or by name within a directory, and hands back a reference to the
 * inode in the client's table. The lookup yields a fid and attributes along with the time they
 * were asked for, and the inode is made or updated from these. Before an open succeeds, it waits
 * for a removal of the same file that is under way and renews attributes that are no longer valid.
 * The coroutines do this work, and the FileNames methods run them to their end with op.Wait().
 * Only an open with given parameters goes without all this.
 */
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

const char* KindOf(FileType type) {
  switch (type) {
    case FTDirectory:
      return "directory";
    case FTSymlink:
      return "symbolic link";
    case FTVolLink:
      return "volume link";
    case FTKvstore:
      return "kvstore file";
    default:
      return "unknown";
  }
}

// Logs the refusal and gives the EINVAL for the caller to return.
int NotOpened(const char* operation, std::string_view name, FileType type) {
  KTRACE(Client, Err, "%s failed for file %s, attempt to open a %s", operation,
         std::string(name).c_str(), KindOf(type));
  return EINVAL;
}

int NotFound(const char* operation, std::string_view name, int err) {
  KTRACE_FAILURE(err, "%s failed for file %s, LookupFid error %s(%d)", operation,
                 std::string(name).c_str(), STRERROR(err), err);
  return err;
}

// Looks a file up that is to be opened. `asked` becomes the moment that its attributes are good
// for.
Task<int> FindToOpen(Op& op, std::string_view name, LookupOptions options, std::string* trailpath,
                     KivClntFileAttr* attr, uint64_t* asked) {
  // Two rounds at most: the second one skips the cache, and then whatever comes back is final.
  while (true) {
    Fid fid;
    bool isRemembered = false;
    // Set when the attributes came from an inode the client holds. They may be behind the
    // server's, so they are asked for again below.
    options.attrFromInode = &isRemembered;
    *asked = op.client().itab_->Now();
    int err = co_await ops::LookupFid(op, name, &fid, attr, trailpath, options);
    if (err != 0 || !isRemembered) co_return err;
    if (attr->IsTable() || op.client().isFuseClient_) {
      *asked = 0;  // they are no newer than what the inode knows
      co_return 0;
    }
    const GetAttrOptions fromServer{.skipCacheRead = true};
    err = co_await ops::GetAttr(op, fid, attr, fromServer);
    // Either error says that the remembered fid is gone, not that the name is. Other errors would
    // not get better with a new lookup.
    if ((err != ESTALE && err != ENOENT) || options.skipCache) co_return err;
    options.skipCache = true;  // by now the name may be that of another file
  }
}

// What the opens have in common once they know the file. `name` is for log lines.
Task<int> OpenFound(Op& op, const KivClntFileAttr& attr, uint64_t asked, bool failIfNotRegular,
                    std::string_view name, InodeRef* file) {
  // A symbolic link passes even here. OpenFid() is stricter and refuses it beforehand.
  if (failIfNotRegular && attr.fileType != FTRegular && attr.fileType != FTSymlink) {
    co_return NotOpened("Open", name, attr.fileType);
  }
  *file = op.client().itab_->CreateOrUpdate(attr.fid, {attr, asked});
  // An inode in use keeps the name it has, which may be the newer one.
  if ((*file)->name().empty()) (*file)->SetName(attr.parentFid, std::string(name));
  co_return co_await ops::RenewIfOutdated(op, file);
}

}  // namespace

Task<int> ops::RenewIfOutdated(Op& op, InodeRef* opened) {
  // Copied, since the reference is released if the renewal fails.
  const Fid fid = (*opened)->primaryFid_;
  // Eight seconds at most: the server that is to remove it may never answer.
  std::chrono::milliseconds time(1);
  // Waits 1, 2, 4 and so on up to 4096 ms, 8191 ms in all, and then goes on even if the removal
  // has not ended.
  for (; time.count() < 5000 && op.client().itab_->IsBeingRemoved(fid); time *= 2) {
    (void)co_await Delay(op, time);
  }
  // `time` doubles after each wait, so it is still 1 only if there was none.
  const bool hasWaited = time.count() > 1;  // it may be gone, though the removal has not ended
  if (!hasWaited && (*opened)->fattr(&KivClntFileAttr::valid)) co_return 0;
  KivClntFileAttr now;
  const GetAttrOptions fromServer{.skipCacheRead = true};
  const int err = co_await GetAttr(op, fid, &now, fromServer);
  // The caller must not be left with a reference to a file that could not be opened.
  if (err != 0) (void)co_await opened->Release(op);
  co_return err;
}

Task<int> ops::Open(Op& op, std::string_view path, InodeRef* file, bool failIfNotRegular,
                    std::string* trailpath, const Fid* start) {
  file->Reset();
  uint64_t asked = 0;
  KivClntFileAttr attr;
  const LookupOptions options{.start = start};
  if (int err = co_await FindToOpen(op, path, options, trailpath, &attr, &asked)) {
    co_return NotFound("Open", path, err);
  }
  co_return co_await OpenFound(op, attr, asked, failIfNotRegular, path, file);
}

Task<int> ops::Open(Op& op, Fid fid, InodeRef* file, bool failIfNotRegular) {
  file->Reset();
  // Taken before the request, so the attributes never pass for newer than they are.
  const uint64_t asked = op.client().itab_->Now();
  KivClntFileAttr attr;
  const GetAttrOptions options{.skipCacheRead = true};
  if (int err = co_await GetAttr(op, fid, &attr, options)) {
    KTRACE(Client, Debug, "GetAttr failed error %s(%d) when trying to open file %s", STRERROR(err),
           err, fid.Text().c_str());
    co_return err;
  }
  const std::string name = fid.Text();
  co_return co_await OpenFound(op, attr, asked, failIfNotRegular, name, file);
}

int FileNames::OpenFid(const Fid& parent, std::string_view name, std::span<const IpAddr> ips,
                       std::span<const uint16_t> ports, InodeRef* file) {
  file->Reset();
  client().AddIpsToCache(parent.cid, ips, ports, "OpenFid");
  uint64_t asked = 0;
  KivClntFileAttr attr;
  // A link in the last place is not followed, so it arrives at the type check below and fails
  // there.
  const LookupOptions options{.start = &parent, .resolveLast = false};
  Op op(client());
  if (int err = op.Wait(FindToOpen(op, name, options, nullptr, &attr, &asked))) {
    return NotFound("OpenFid", name, err);
  }
  if (attr.fileType != FTRegular) return NotOpened("OpenFid", name, attr.fileType);
  return op.Wait(OpenFound(op, attr, asked, /*failIfNotRegular=*/true, name, file));
}

// Asks no server: the sizes and the type are taken from the caller's word, so a wrong fid only
// shows when the file is used.
int FileNames::OpenFidWithParams(const Fid& fid, std::span<const IpAddr> ips,
                                 std::span<const uint16_t> ports, uint64_t chunkSize,
                                 uint64_t fileSize, InodeRef* file) {
  client().AddIpsToCache(fid.cid, ips, ports, "OpenFidWithParams");
  KivClntFileAttr attr;
  attr.fid = fid;
  attr.fileType = FTRegular;
  attr.chunkSize = chunkSize;
  attr.fileSize = fileSize;
  *file = client().itab_->CreateOrUpdate(fid, attr, InodeTab::Update::kIfNew);
  (*file)->openedWithFileletFid_ = true;
  return 0;
}

}  // namespace kivo::fs
