// Renaming, also out of sight.

#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

std::atomic<bool> usePhantomFilesDir = false;

int FileNames::Rename(const Fid& srcParent, const Fid& dstParent, const std::string& src,
                      const std::string& dst) {
  RenameRequest request;
  RenameResponse response;
  srcParent.Put(request.mutable_srcparent());
  dstParent.Put(request.mutable_dstparent());
  request.set_srcname(src);
  request.set_dstname(dst);
  request.set_needrespattrs(true);
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  const FsCall call{RenameProc, "RenameProc", dstParent, true};
  const int err = CallFileServer(client(), call, &request, &response, [&] {
    return "RenameProc srcFid " + srcParent.Text() + " dstFid " + dstParent.Text() + " src " + src +
           " dst " + dst;
  });
  client().direntCache_->Remove(srcParent, src);
  client().direntCache_->Remove(dstParent, dst);
  if (err != 0) return err;
  RefreshOrForget(*client().itab_, srcParent, response.has_postsrcparentattr(),
                  response.postsrcparentattr());
  RefreshOrForget(*client().itab_, dstParent, response.has_postdstparentattr(),
                  response.postdstparentattr());

  // The daemon unlinks open files by the name that their inodes have.
  if (!client().isFuseClient_) return 0;
  Fid moved;
  const LookupOptions options{.start = &dstParent, .resolveLast = false};
  if (LookupFid(dst, &moved, nullptr, nullptr, options) != 0) {
    KTRACE(Client, Err, "Rename successful but lookup failed. Unable to set new name.");
  } else if (const InodeRef inode = client().itab_->Lookup(moved)) {
    inode->SetName(dstParent, dst);
  }
  return 0;
}

int FileNames::MakeHidden(const Fid& parent, const std::string& name) {
  return name.empty() ? EINVAL : Rename(parent, parent, name, ".fuse" + name);
}

int FileNames::MakeHidden(const Fid& parent, const Fid& file, const std::string& name,
                          Fid* directory) {
  constexpr size_t kMaxName = 255;
  if (name.empty()) return EINVAL;
  if (GetPhantomFilesDirFid(file, directory) != 0) *directory = parent;
  // The numbers tell it from others, whatever of the name has room.
  const std::string numbers = '.' + std::to_string(static_cast<int32_t>(file.cinum)) + '.' +
                              std::to_string(static_cast<int32_t>(file.uniq));
  const std::string hidden = (".fuse" + name).substr(0, kMaxName - numbers.size()) + numbers;
  const int err = Rename(parent, *directory, name, hidden);
  if (err != 0) return err;
  if (const InodeRef inode = client().itab_->Lookup(file)) inode->SetName(*directory, hidden);
  return 0;
}

int FileNames::GetPhantomFilesDirFid(const Fid& file, Fid* directory) {
  static constexpr char kName[] = ".kivo_phantom_files_dir";
  if (!usePhantomFilesDir) return EOPNOTSUPP;
  const Fid root = Fid::VolumeRoot(file.cid);
  const LookupOptions options{.start = &root, .resolveLast = false};
  if (LookupFid(kName, directory, nullptr, nullptr, options) == 0) return 0;
  KivClntFileAttr attr;
  const int err = Mkdir(root, kName, {.mode = 01777}, directory, &attr);
  return err == EEXIST && attr.fileType == FTDirectory ? 0 : err;  // another client was faster
}

}  // namespace kivo::fs
