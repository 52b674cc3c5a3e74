// The few namespace requests that inodes need, until the namespace operations bring their own.
#include "fs/client/fileclient/cc/core/fscall.h"
#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// On an error *attr stays as it was. The fid is set last, from the caller's own, after the message
// has filled in the rest.
int KivClient::GetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options) {
  GetattrRequest request;
  GetattrResponse response;
  fid.Put(request.mutable_node());
  const FsCall call{GetattrProc, "GetattrProc", fid, false, options.forceSoftMount};
  if (int err = CallFileServer(*this, call, &request, &response)) return err;
  GetAttrFromMsg(response.attr(), attr);
  attr->fid = fid;
  return 0;
}

int KivClient::Unlink(const Fid& parent, const std::string& name) {
  UnlinkRequest request;
  UnlinkResponse response;
  parent.Put(request.mutable_parent());
  request.set_name(name);
  return CallFileServer(*this, {UnlinkProc, "UnlinkProc", parent, true}, &request, &response);
}

// The server takes the time from its own clock, so that of this host plays no part. It is asked
// for the new attributes because the inode table is brought up to date from them.
int KivClient::DoUpdateAtime(const Fid& fid) {
  SetattrRequest request;
  SetattrResponse response;
  fid.Put(request.mutable_node());
  request.mutable_sattr()->set_setserveratime(true);
  request.set_needrespattrs(true);
  if (int err = CallFileServer(*this, {UpdateAtimeProc, "UpdateAtimeProc", fid, true}, &request,
                               &response)) {
    return err;
  }
  // Reached only on success: after a failure the table keeps both the old time and the old note on
  // whether an update is needed.
  itab_->UpdateFattrATime(fid, response.attr());
  itab_->UpdateFattrATimeUpdateNeeded(fid, response.attr());
  return 0;
}

}  // namespace kivo::fs
