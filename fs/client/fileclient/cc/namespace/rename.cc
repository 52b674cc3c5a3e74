// Renaming, also out of sight.

#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {

std::atomic<bool> usePhantomFilesDir = false;

Task<int> ops::Rename(Op& op, Fid srcParent, Fid dstParent, std::string_view src,
                      std::string_view dst, Ask ask, Fid moved) {
  KivClient& client = op.client();
  RenameRequest request;
  RenameResponse response;
  srcParent.Put(request.mutable_srcparent());
  dstParent.Put(request.mutable_dstparent());
  request.set_srcname(src.data(), src.size());
  request.set_dstname(dst.data(), dst.size());
  request.set_needrespattrs(true);
  int err = AddCreds(op, request.mutable_creds(), "Rename: AddCreds err", srcParent);
  if (err != 0) co_return err;
  const IsOurs isOurs = [&](Op& asker, int refusal) {
    return UnlessNamed(asker, refusal, moved, dstParent, dst);
  };
  FsCall call{RenameProc, "RenameProc", ask == Ask::kSource ? srcParent : dstParent, true};
  if (moved.cid != 0) call.isOurs = &isOurs;
  const auto describe = [&] {
    return "RenameProc srcFid " + srcParent.Text() + " dstFid " + dstParent.Text() + " src " +
           request.srcname() + " dst " + request.dstname();
  };
  const uint64_t asked = client.itab_->Now();
  err = co_await CallFileServer(op, call, &request, &response, describe);
  client.direntCache_->Remove(srcParent, src);
  client.direntCache_->Remove(dstParent, dst);
  if (err != 0) co_return err;
  RefreshOrForget(*client.itab_, srcParent, response.has_postsrcparentattr(),
                  {response.postsrcparentattr(), asked});
  RefreshOrForget(*client.itab_, dstParent, response.has_postdstparentattr(),
                  {response.postdstparentattr(), asked});
  client.itab_->NameMoved(srcParent, src, dstParent, dst);
  co_return 0;
}

constexpr size_t kMaxName = 255;

std::string NumberedName(std::string_view name, const Fid& file) {
  const std::string numbers = '.' + std::to_string(static_cast<int32_t>(file.cinum)) + '.' +
                              std::to_string(static_cast<int32_t>(file.uniq));
  return (".fuse" + std::string(name)).substr(0, kMaxName - numbers.size()) + numbers;
}

static void UnlinkWithLastUser(Op& op, const Fid& file, const Fid& directory,
                               const std::string& hidden) {
  op.client().itab_->MarkDelete(file, directory, hidden, op.asker());
}

Task<int> ops::MakeHidden(Op& op, Fid parent, Fid file, std::string_view name, Fid* directory,
                          Ask ask) {
  if (name.empty()) co_return EINVAL;
  InodeTab& itab = *op.client().itab_;
  const std::string hidden = NumberedName(name, file);
  *directory = usePhantomFilesDir ? itab.PhantomDir(file.cid) : Fid();
  int err = ESTALE;
  if (directory->cid != 0) {
    err = co_await Rename(op, parent, *directory, name, hidden, ask, file);
  }
  if (err == ESTALE || err == ENOENT) {  // the directory may be another one by now
    const Fid tried = *directory;
    const int lacking = co_await GetPhantomFilesDirFid(op, file, directory);
    itab.SetPhantomDir(file.cid, lacking == 0 ? *directory : Fid());
    if (lacking != 0) *directory = parent;
    // ENOENT may also mean that the name has gone: a newer file that has it by now stays.
    if (lacking != 0 ? err == ESTALE : *directory != tried) {
      err = co_await Rename(op, parent, *directory, name, hidden, ask, file);
    }
  }
  if (err == 0) {
    UnlinkWithLastUser(op, file, *directory, hidden);
  } else {
    KTRACE(Client, Err, "MakeHidden: Rename failed for %s in fid %s, err %d",
           std::string(name).c_str(), parent.Text().c_str(), err);
  }
  co_return err;
}

int FileNames::MakeHidden(const Fid& parent, const std::string& name, Fid* found) {
  if (name.empty()) return EINVAL;
  const LookupOptions options{.start = &parent, .resolveLast = false, .skipCache = true};
  Fid file, other;
  KivClntFileAttr attr;
  if (int err = LookupFid(name, &file, &attr, nullptr, options)) return err;
  if (attr.fileType == FTDirectory) return EISDIR;
  if (found) *found = file;
  if (client().itab_->IsHiddenElsewhere(file, parent, name)) return Unlink(parent, name);
  std::string hidden = ".fuse" + name;
  if (hidden.size() > kMaxName || LookupFid(hidden, &other, nullptr, nullptr, options) != ENOENT) {
    hidden = NumberedName(name, file);
  }
  if (int err = Rename(parent, parent, name, hidden, file)) return err;
  Op op(client());
  if (client().itab_->IsMarkedForDelete(file)) UnlinkWithLastUser(op, file, parent, hidden);
  return 0;
}

Task<int> ops::GetPhantomFilesDirFid(Op& op, Fid file, Fid* directory) {
  constexpr std::string_view kName = ".kivo_phantom_files_dir";
  if (!usePhantomFilesDir) co_return EOPNOTSUPP;
  const Fid root = Fid::VolumeRoot(file.cid);
  const LookupOptions options{.start = &root, .resolveLast = false};
  int err = co_await LookupFid(op, kName, directory, nullptr, nullptr, options);
  if (err == 0) co_return 0;
  KivClntFileAttr attr;
  const MkdirOptions forAll{.mode = 01777};
  err = co_await Mkdir(op, root, kName, forAll, directory, &attr);
  co_return err == EEXIST&& attr.fileType == FTDirectory ? 0 : err;  // another client was faster
}

}  // namespace kivo::fs
