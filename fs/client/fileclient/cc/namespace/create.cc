// New files, devices and links.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

void Stamp(SetattrMsg* sattr) {
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  for (FileTimeMsg* time : {sattr->mutable_mtime(), sattr->mutable_atime()}) {
    time->set_sec(sec);
    time->set_husec(husec);
  }
}

// The times of a new file tell it from others: by them a request that is sent again, because the
// answer was lost, knows what it made before. One that is sent once has made nothing before, and
// somebody else may well have made a file in the same instant.
template <class Request, class Response>
int MakeStamped(KivClient& client, FsCall call, const std::string& name, Request* request,
                Response* response) {
  SetattrMsg* const mine = request->mutable_sattr();
  Stamp(mine);
  int timesSent = 0;
  call.timesSent = &timesSent;
  const int err = MakeEntry(client, call, name, request, response);
  const AttrMsg& there = response->postchildattr();
  const auto same = [](const FileTimeMsg& a, const FileTimeMsg& b) {
    return a.sec() == b.sec() && a.husec() == b.husec();
  };
  const bool isOwn = timesSent > 1 && there.size() == 0 && same(there.mtime(), mine->mtime()) &&
                     same(there.atime(), mine->atime());
  return err == EEXIST && isOwn ? 0 : err;
}

}  // namespace

int FileNames::Create(const Fid& parent, const std::string& name, const KivClntFileAttr& wanted,
                      InodeRef* file, uint64_t* nameSizeInBytes) {
  file->Reset();
  if (wanted.keytype != 0) return EINVAL;  // tables are made otherwise
  CreateRequest request;
  CreateResponse response;
  request.set_needrespattrs(true);
  if (nameSizeInBytes) request.set_needcontainersize(true);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(wanted.mode);
  if (wanted.mask & ChunkSizeBit) sattr->set_chunksize(wanted.chunkSize);
  const uint64_t asked = client().itab_->changes();
  int err =
      MakeStamped(client(), {CreateProc, "CreateProc", parent, true}, name, &request, &response);

  const AttrMsg& attr = response.postchildattr();
  const Fid child = response.child();
  if (err == 0 || err == EEXIST) {
    if (attr.type() == FTDirectory) {
      err = EISDIR;
    } else if (!response.has_postchildattr() || child.cid == 0) {
      if (err == 0) err = EIO;
    } else {
      *file = client().itab_->CreateOrUpdate(child, {attr, asked}, InodeTab::Update::kTouch);
      if ((*file)->name().empty()) (*file)->SetName(parent, name);
    }
  }
  if (nameSizeInBytes && response.has_containernumblocks()) {
    *nameSizeInBytes = response.containernumblocks() * BlockSize;
  }
  if (err != 0 && err != EEXIST) {
    KTRACE(Client, Err, "Create failed for file %s, error %s(%d) fid %s", name.c_str(),
           STRERROR(err), err, parent.Text().c_str());
  }
  return err;
}

int FileNames::CreateDevice(const Fid& parent, const std::string& name,
                            const KivClntFileAttr& wanted, KivClntFileAttr* made) {
  if (wanted.keytype != 0 || !FileSubType_IsValid(wanted.filesubType)) return EINVAL;
  CreateDevRequest request;
  CreateDevResponse response;
  request.set_needrespattrs(true);
  request.set_subtype(wanted.filesubType);
  request.set_majornumber(wanted.major);
  request.set_minornumber(wanted.minor);
  request.mutable_sattr()->set_mode(wanted.mode);
  if (int err = MakeStamped(client(), {CreateDevProc, "CreateDevProc", parent, true}, name,
                            &request, &response)) {
    KTRACE(Client, Err, "CreateDevice failed for file %s, error %s(%d) fid %s", name.c_str(),
           STRERROR(err), err, parent.Text().c_str());
    return err;
  }
  if (made) {
    if (response.has_postchildattr()) GetAttrFromMsg(response.postchildattr(), made);
    made->fid = response.child();
  }
  return 0;
}

int FileNames::createSymlink(const Fid& parent, const std::string& target, const std::string& name,
                             Fid* child, KivClntFileAttr* attr) {
  SymlinkRequest request;
  SymlinkResponse response;
  if (attr) request.set_needrespattrs(true);
  request.set_symname(target);
  request.mutable_sattr()->set_mode(0777);
  const int err =
      MakeEntry(client(), {SymlinkProc, "SymlinkProc", parent, true}, name, &request, &response);
  if (err != 0 || !response.has_child()) return err;
  if (child) *child = response.child();
  if (attr && response.has_postchildattr()) {
    GetAttrFromMsg(response.postchildattr(), attr);
    attr->fid = response.child();
  }
  return 0;
}

int FileNames::Readlink(const Fid& link, std::string* target) {
  ReadlinkRequest request;
  ReadlinkResponse response;
  link.Put(request.mutable_node());
  request.set_needrespattrs(true);
  if (int err =
          CallFileServer(client(), {ReadlinkProc, "ReadlinkProc", link}, &request, &response)) {
    KTRACE(Client, Err, "Readlink failed, error %s(%d), Fid %s", STRERROR(err), err,
           link.Text().c_str());
    return err;
  }
  *target = response.symname();
  if (response.attr().atimeupdateneeded()) {
    if (int err = DoUpdateAtime(link)) {
      KTRACE(Client, Err, "Update Atime for fid %s Failed with err %d", link.Text().c_str(), err);
    }
  }
  return 0;
}

int FileNames::Link(const Fid& file, const Fid& parent, const std::string& name,
                    KivClntFileAttr* attr) {
  HardLinkRequest request;
  HardLinkResponse response;
  file.Put(request.mutable_sourcefid());
  parent.Put(request.mutable_targetdirfid());
  request.set_linkname(name);
  request.set_needrespattrs(true);
  const uint64_t asked = client().itab_->changes();
  const FsCall call{HardLinkProc, "HardlinkProc", parent, true};
  const int err = CallFileServer(client(), call, &request, &response, [&] {
    return DescribeFsCall(call) + " name " + name + " srcFid " + file.Text();
  });
  if (err != 0) return err;
  RefreshOrForget(*client().itab_, parent, response.has_posttargetdirattr(),
                  response.posttargetdirattr());
  RefreshOrForget(*client().itab_, file, response.has_postsourceattr(),
                  {response.postsourceattr(), asked});
  if (attr && response.has_postsourceattr()) {
    GetAttrFromMsg(response.postsourceattr(), attr);
    attr->fid = file;
  }
  return 0;
}

}  // namespace kivo::fs
