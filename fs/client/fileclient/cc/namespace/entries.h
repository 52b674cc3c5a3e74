// What requests about names have in common.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// Op::AddCredentials. A failure is logged: `failure`, the error, and the fid behind `ofFid`.
[[nodiscard]] int AddCreds(Op& op, CredentialsMsg* creds, const char* failure, const Fid& fid,
                           const char* ofFid = "for fid:", SetattrMsg* owner = nullptr);

// Errors that the caller can deal with, or that reads of tiered files end with, are no errors in
// the log.
inline bool IsExpectedError(int err) {
  return err == kErrPathInOtherCluster || err == kErrTierOverwrite || err == 10019;
}
#define KTRACE_FAILURE(err, ...)          \
  do {                                    \
    if (IsExpectedError(err)) {           \
      KTRACE(Client, Debug, __VA_ARGS__); \
    } else {                              \
      KTRACE(Client, Err, __VA_ARGS__);   \
    }                                     \
  } while (false)

inline bool IsValid(const Fid& fid) { return (fid.cid | fid.cinum | fid.uniq) >> 31 == 0; }

// Makes an entry of the directory call.fid; the request has its credentials and its owner. With
// EEXIST the response describes the one that has the name. The caches learn what it tells.
template <class Request, class Response, class Describe>
Task<int> MakeEntry(Op& op, FsCall call, std::string_view name, Request* request,
                    Response* response, const Describe& describe) {
  KivClient& client = op.client();
  request->set_name(name.data(), name.size());
  call.fid.Put(request->mutable_parent());

  const LookupCache::Moment asked = client.direntCache_->Now();
  const uint64_t changes = client.itab_->Now();
  const int err = co_await CallFileServer(op, call, request, response, describe);
  if (err == 0 && response->has_postparentattr()) {
    client.itab_->Refresh(call.fid, {response->postparentattr(), changes});
  }
  if ((err == 0 || err == EEXIST) && response->has_child() && IsValid(response->child())) {
    // What is not known to be no link is looked up each time.
    const AttrMsg& attr = response->postchildattr();
    const bool isPlain = attr.has_type() && attr.type() != FTSymlink && attr.type() != FTVolLink;
    client.direntCache_->Insert(call.fid, name, response->child(), isPlain ? NO_LNK : SYM_LNK,
                                request->creds().uid(), asked);
  }
  co_return err;
}

// Removes an entry of the directory call.fid; `noCreds` is for AddCreds. Whatever the server
// answers, nothing is taken for known of the name any more.
template <class Request, class Response>
Task<int> RemoveEntry(Op& op, FsCall call, std::string_view name, const char* noCreds,
                      const char* ofName = nullptr) {
  Request request;
  Response response;
  call.fid.Put(request.mutable_parent());
  request.set_name(name.data(), name.size());
  if (int err = AddCreds(op, request.mutable_creds(), noCreds, call.fid)) co_return err;
  const auto describe = [&] {
    return call.name + (ofName ? ofName : " pfid " + call.fid.Text() + " name ") + request.name();
  };
  const int err = co_await CallFileServer(op, call, &request, &response, describe);
  op.client().direntCache_->Remove(call.fid, name);
  co_return err;
}

// 0 if the directory has the file by this name, else `err`: IsOurs for a request that was to give
// it the name.
Task<int> UnlessNamed(Op& op, int err, Fid file, Fid directory, std::string_view name);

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
