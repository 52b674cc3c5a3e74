// What requests about the entries of directories have in common.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// Makes an entry of the directory call.fid, owned by the caller. With EEXIST the response describes
// the one that has the name. The caches learn what it tells.
template <class Request, class Response>
int MakeEntry(KivClient& client, const FsCall& call, const std::string& name, Request* request,
              Response* response) {
  request->set_name(name);
  call.fid.Put(request->mutable_parent());
  SetattrMsg* sattr = request->mutable_sattr();
  if (int err = client.AddCredentials(request->mutable_creds(), nullptr, sattr)) return err;

  const LookupCache::Moment asked = client.direntCache_->Now();
  const int err = CallFileServer(client, call, request, response,
                                 [&] { return DescribeFsCall(call) + " name " + name; });
  if (err == 0 && response->has_postparentattr()) {
    client.itab_->Refresh(call.fid, response->postparentattr());
  }
  if ((err == 0 || err == EEXIST) && response->has_child() && response->has_postchildattr()) {
    KivClntFileAttr attr;
    GetAttrFromMsg(response->postchildattr(), &attr);
    client.direntCache_->Insert(call.fid, name, response->child(), attr.IsLink() ? SYM_LNK : NO_LNK,
                                request->creds().uid(), asked);
  }
  return err;
}

// Takes over the attributes that a reply has of a file. One that lacks them was to have them: what
// is known is then outdated.
inline void RefreshOrForget(InodeTab& itab, const Fid& fid, bool hasAttr, const LearntAttrs& attr) {
  if (hasAttr) {
    itab.Refresh(fid, attr);
  } else {
    itab.Invalidate(fid, /*force=*/true);
  }
}

}  // namespace kivo::fs
