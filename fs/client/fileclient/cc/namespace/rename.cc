// Renaming, also out of sight.

#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {

std::atomic<bool> usePhantomFilesDir = false;

Task<int> ops::Rename(Op& op, Fid srcParent, Fid dstParent, std::string_view src,
                      std::string_view dst, Ask ask) {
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
  const FsCall call{RenameProc, "RenameProc", ask == Ask::kSource ? srcParent : dstParent, true};
  const auto describe = [&] {
    return "RenameProc srcFid " + srcParent.Text() + " dstFid " + dstParent.Text() + " src " +
           request.srcname() + " dst " + request.dstname();
  };
  const uint64_t asked = client.itab_->changes();
  err = co_await CallFileServer(op, call, &request, &response, describe);
  client.direntCache_->Remove(srcParent, src);
  client.direntCache_->Remove(dstParent, dst);
  if (err != 0) co_return err;
  RefreshOrForget(*client.itab_, srcParent, response.has_postsrcparentattr(),
                  {response.postsrcparentattr(), asked});
  RefreshOrForget(*client.itab_, dstParent, response.has_postdstparentattr(),
                  {response.postdstparentattr(), asked});

  // The daemon unlinks open files by the name that their inodes have.
  if (!client.isFuseClient_) co_return 0;
  Fid moved;
  const LookupOptions options{.start = &dstParent, .resolveLast = false};
  err = co_await LookupFid(op, dst, &moved, nullptr, nullptr, options);
  if (err != 0) {
    KTRACE(Client, Err, "Rename successful but lookup failed. Unable to set new name.");
  } else if (const InodeRef inode = client.itab_->Lookup(moved)) {
    inode->SetName(dstParent, request.dstname());
  }
  co_return 0;
}

Task<int> ops::MakeHidden(Op& op, Fid parent, Fid file, std::string_view name, Fid* directory,
                          Ask ask) {
  constexpr size_t kMaxName = 255;
  if (name.empty()) co_return EINVAL;
  int err = co_await GetPhantomFilesDirFid(op, file, directory);
  if (err != 0) *directory = parent;
  // The numbers tell it from others, whatever of the name has room.
  const std::string numbers = '.' + std::to_string(static_cast<int32_t>(file.cinum)) + '.' +
                              std::to_string(static_cast<int32_t>(file.uniq));
  const std::string hidden =
      (".fuse" + std::string(name)).substr(0, kMaxName - numbers.size()) + numbers;
  err = co_await Rename(op, parent, *directory, name, hidden, ask);
  if (err != 0) {
    KTRACE(Client, Err, "MakeHidden: Rename failed for %s in fid %s, err %d",
           std::string(name).c_str(), parent.Text().c_str(), err);
  } else if (const InodeRef inode = op.client().itab_->Lookup(file)) {
    inode->SetName(*directory, hidden);
  }
  co_return err;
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
