// New files, devices and links.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/known_names.h"

namespace kivo::fs {
namespace {

// The clock is read once, so both times are the same. HasStamp() later looks for this very pair.
void Stamp(SetattrMsg* sattr) {
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  for (FileTimeMsg* time : {sattr->mutable_mtime(), sattr->mutable_atime()}) {
    time->set_sec(sec);
    time->set_husec(husec);
  }
}

// A file with data in it is not taken for the new one, even if both times match.
bool HasStamp(const AttrMsg& there, const SetattrMsg& mine) {
  const auto same = [](const FileTimeMsg& a, const FileTimeMsg& b) {
    return a.sec() == b.sec() && a.husec() == b.husec();
  };
  return there.size() == 0 && same(there.mtime(), mine.mtime()) &&
         same(there.atime(), mine.atime());
}

// The times of a new file tell it from others: by them a request that is sent again, because the
// answer was lost, knows what it made before. One that is sent once has made nothing before, and
// somebody else may well have made a file in the same instant.
template <class Request, class Response>
Task<int> MakeStamped(Op& op, FsCall call, std::string_view name, const char* path,
                      Request* request, Response* response) {
  // Set once, before the first try, so that a repeated request carries the same times as the one
  // whose answer was lost.
  Stamp(request->mutable_sattr());
  int timesSent = 0;
  // `call` is a copy, and the counter lives in this coroutine until MakeEntry() has ended, so the
  // pointer stays good.
  call.timesSent = &timesSent;
  const auto describe = [&] {
    return call.name + (" pfid: " + call.fid.Text()) + " File " + request->name();
  };
  // Taken before the request goes out, so that a change made while it is on its way counts as
  // later than what is remembered here.
  const LookupCache::Moment asked = op.client().direntCache_->Now();
  const int err = co_await MakeEntry(op, call, name, request, response, describe);
  // EEXIST goes on, since its reply may describe the file that is there. Without attributes there
  // is nothing to compare, and the result is passed on as it is, even 0.
  if ((err != 0 && err != EEXIST) || !response->has_postchildattr()) co_return err;

  const AttrMsg& there = response->postchildattr();
  const Fid child = response->child();
  if (!IsValid(child)) {
    KTRACE(Client, Err, "%sINVALID_FID: fid %s for the file %s, ppath %s is invalid",
           call.procedure == CreateDevProc ? "CreateDevice " : "", child.Text().c_str(),
           request->name().c_str(), path ? path : "(nil)");
  } else if (path && *path == '/' && child.cid != 0 &&
             (there.type() == FTRegular || there.type() == FTDevice)) {
    // Reached for EEXIST too, as the path then leads to the file that was there before. A
    // directory or a link is not remembered here.
    RememberPath(op.client(), path,
                 {child, op.uid(), asked, {LookupCache::MarkOf(call.fid, name)}});
  }
  // Sent twice, with an empty file there that has our times, EEXIST becomes 0. Sent once, it stays
  // EEXIST, even if the times are the same.
  co_return timesSent > 1 && HasStamp(there, request->sattr()) ? 0 : err;
}

// EIO for an answer that tells of success and not what the caller wants to know of what was made.
template <class Response>
int TakeChild(const Response& response, Fid* child, KivClntFileAttr* attr) {
  // Both checks come before anything is written, so the caller's variables are untouched on EIO. A
  // caller who passes null for both gets 0 whatever the reply lacks.
  if ((child || attr) && response.child().cid() == 0) return EIO;
  if (attr && !response.has_postchildattr()) return EIO;
  if (child) *child = response.child();
  if (attr) {
    GetAttrFromMsg(response.postchildattr(), attr);
    attr->fid = response.child();
  }
  return 0;
}

}  // namespace

// *file is emptied first and may be set along with an error: for EEXIST it is the file that was
// there, and a failed renewal may leave one too. The caller has to look at the result and not just
// at the pointer.
Task<int> ops::Create(Op& op, Fid parent, std::string_view name, const KivClntFileAttr& wanted,
                      InodeRef* file, uint64_t* nameSizeInBytes, const char* path) {
  file->Reset();
  if (wanted.keytype != 0) co_return EINVAL;  // tables are made otherwise
  CreateRequest request;
  CreateResponse response;
  request.set_needrespattrs(true);
  if (nameSizeInBytes) request.set_needcontainersize(true);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(wanted.mode);
  // Without the bit in the mask the field stays unset, and the caller's number is not sent.
  if (wanted.mask & ChunkSizeBit) sattr->set_chunksize(wanted.chunkSize);
  int err = AddCreds(op, request.mutable_creds(), "Create: AddCreds, err", parent, "pfid", sattr);
  if (err != 0) co_return err;

  InodeTab& itab = *op.client().itab_;
  // Taken before the request, so that the table can tell these attributes from any that it learns
  // while the request is on its way.
  const uint64_t asked = itab.Now();
  const FsCall call{CreateProc, "CreateProc", parent, true};
  err = co_await MakeStamped(op, call, name, path, &request, &response);

  const AttrMsg& attr = response.postchildattr();
  const Fid child = response.child();
  const char* why = nullptr;
  if (err == 0 || err == EEXIST) {
    if (!response.has_postchildattr()) {
      KTRACE(Client, Err, "Create failed for file %s, No attributes returned in response. fid %s",
             request.name().c_str(), parent.Text().c_str());
      // EEXIST is kept where the reply says too little; only a success without attributes turns
      // into EIO.
      if (err == 0) err = EIO;
    } else if (attr.type() == FTDirectory) {
      // Replaces EEXIST as well: a directory has the name, and *file stays empty.
      err = EISDIR;
    } else if (child.cid == 0) {
      why = " No child in create response";
      if (err == 0) err = EIO;
    } else {
      *file = itab.CreateOrUpdate(child, {attr, asked}, InodeTab::Update::kTouch);
      // An inode that already has a name in the table, perhaps that of another link, keeps it.
      if ((*file)->name().empty()) (*file)->SetName(parent, request.name());
      // Whoever made the file may write to it, whatever its mode says. One who merely found it
      // there gets no such right from here.
      if (err == 0) {
        (*file)->LetWrite(op.uid());
        // An error from here becomes the result, although the file has been made.
        err = co_await RenewIfOutdated(op, file);
      }
    }
  }
  if (nameSizeInBytes && response.has_containernumblocks()) {
    *nameSizeInBytes = response.containernumblocks() * BlockSize;
  }
  // EEXIST is an ordinary outcome and is not logged, unless the reply named no child.
  if (why || (err != 0 && err != EEXIST)) {
    KTRACE(Client, Err, "Create failed for file %s, error %s(%d) fid %s", request.name().c_str(),
           why ? why : STRERROR(err), err, parent.Text().c_str());
  }
  co_return err;
}

Task<int> ops::CreateDevice(Op& op, Fid parent, std::string_view name,
                            const KivClntFileAttr& wanted, KivClntFileAttr* made,
                            const char* path) {
  if (wanted.keytype != 0 || !FileSubType_IsValid(wanted.filesubType)) co_return EINVAL;
  CreateDevRequest request;
  CreateDevResponse response;
  request.set_needrespattrs(true);
  request.set_subtype(wanted.filesubType);
  request.set_majornumber(wanted.major);
  request.set_minornumber(wanted.minor);
  request.mutable_sattr()->set_mode(wanted.mode);
  int err = AddCreds(op, request.mutable_creds(), "CreateDevice: AddCreds, err", parent, "pfid",
                     request.mutable_sattr());
  if (err != 0) co_return err;
  const FsCall call{CreateDevProc, "CreateDevProc", parent, true};
  err = co_await MakeStamped(op, call, name, path, &request, &response);
  // Noted before TakeChild() turns the missing child into a plain EIO, so that the log can give
  // the true reason.
  const bool hasNoChild = err == 0 && !response.has_child();
  if (err == 0) err = TakeChild(response, nullptr, made);
  // Unlike in ops::Create(), EEXIST is logged here as well, and *made is not filled in for it.
  if (err != 0) {
    KTRACE(Client, Err, "CreateDevice failed for file %s, error %s(%d) fid %s",
           request.name().c_str(),
           hasNoChild ? " No child in create device response" : STRERROR(err), err,
           parent.Text().c_str());
  }
  co_return err;
}

Task<int> ops::CreateSymlink(Op& op, Fid parent, std::string_view target, std::string_view name,
                             Fid* child, KivClntFileAttr* attr) {
  SymlinkRequest request;
  SymlinkResponse response;
  // Asked for only if the caller wants them, which is also the only case in which TakeChild()
  // insists on them.
  if (attr) request.set_needrespattrs(true);
  request.set_symname(target.data(), target.size());
  request.mutable_sattr()->set_mode(0777);
  if (int err = AddCreds(op, request.mutable_creds(), "CreateSymlink: AddCreds err", parent,
                         "for fid:", request.mutable_sattr())) {
    co_return err;
  }
  const FsCall call{SymlinkProc, "SymlinkProc", parent, true};
  const auto describe = [&] {
    return "SymlinkProc " + parent.Text() + " Target = " + request.symname() +
           ", File = " + request.name();
  };
  if (int err = co_await MakeEntry(op, call, name, &request, &response, describe)) co_return err;
  // The directory has just changed. If the reply doesn't bring its new attributes, those in the
  // table are out of date and have to go.
  if (!response.has_postparentattr()) op.client().itab_->Invalidate(parent, /*force=*/true);
  co_return TakeChild(response, child, attr);
}

Task<int> ops::Readlink(Op& op, Fid link, std::string* target) {
  ReadlinkRequest request;
  ReadlinkResponse response;
  link.Put(request.mutable_node());
  request.set_needrespattrs(true);
  if (int err = AddCreds(op, request.mutable_creds(), "Readlink: AddCreds err", link))
    co_return err;
  const FsCall call{ReadlinkProc, "ReadlinkProc", link};
  if (int err = co_await CallFileServer(op, call, &request, &response)) {
    KTRACE(Client, Err, "Readlink failed, error %s(%d), Fid %s", STRERROR(err), err,
           link.Text().c_str());
    co_return err;
  }
  *target = response.symname();
  // The target has been read by now, so a failure to update the time is logged and the caller
  // still gets 0.
  if (response.attr().atimeupdateneeded()) {
    if (int err = co_await DoUpdateAtime(op, link)) {
      KTRACE(Client, Err, "Update Atime for fid %s Failed with err %d", link.Text().c_str(), err);
    }
  }
  co_return 0;
}

Task<int> ops::Link(Op& op, Fid file, Fid parent, std::string_view name, KivClntFileAttr* attr,
                    Ask ask) {
  HardLinkRequest request;
  HardLinkResponse response;
  file.Put(request.mutable_sourcefid());
  parent.Put(request.mutable_targetdirfid());
  request.set_linkname(name.data(), name.size());
  request.set_needrespattrs(true);
  if (int err = AddCreds(op, request.mutable_creds(), "CreateHardLink: AddCreds err", file)) {
    co_return err;
  }
  InodeTab& itab = *op.client().itab_;
  const uint64_t asked = itab.Now();
  // Called with the refusal of the server, and looks at the file, the directory and the name to
  // decide what the result is. It refers to this coroutine's variables, and the call holds just a
  // pointer to it, so both must last until the request has ended.
  const IsOurs isOurs = [&](Op& asker, int refusal) {
    return UnlessNamed(asker, refusal, file, parent, name);
  };
  // The request names both fids in any case; `ask` chooses the one that the call is addressed by.
  FsCall call{HardLinkProc, "HardlinkProc", ask == Ask::kSource ? file : parent, true};
  call.isOurs = &isOurs;
  const auto describe = [&] {
    return DescribeFsCall(call) + " name " + request.linkname() + " srcFid " + file.Text();
  };
  if (int err = co_await CallFileServer(op, call, &request, &response, describe)) co_return err;
  // A new link changes the directory and the file alike. For each, the table takes the attributes
  // from the reply or, if there are none, forgets what it has.
  RefreshOrForget(itab, parent, response.has_posttargetdirattr(),
                  {response.posttargetdirattr(), asked});
  RefreshOrForget(itab, file, response.has_postsourceattr(), {response.postsourceattr(), asked});
  // Attributes that the reply lacks are no error here: *attr stays as it was and the result is
  // still 0.
  if (attr && response.has_postsourceattr()) {
    GetAttrFromMsg(response.postsourceattr(), attr);
    attr->fid = file;
  }
  co_return 0;
}

}  // namespace kivo::fs
