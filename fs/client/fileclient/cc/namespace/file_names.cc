// The entries for threads that wait.
#include "fs/client/fileclient/cc/namespace/file_names.h"

#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {

// Blocking fronts for the tasks in ops: a method makes a fresh Op for its client, hands it to a
// task with the caller's arguments, and lets Op::Wait turn the outcome into a return value. The Op
// carries the identity that requests are sent under, so ActFor has to run before the task. It
// prefers userCreds to a user name and, given neither, leaves the Op as it was made. Tasks write
// straight to the caller's outputs, which must stay alive until the wait is over.
int ActFor(Op& op, const Caller& caller) {
  if (caller.userCreds) op.ActAs(*caller.userCreds);
  // Only a user name needs waiting. Callers stop on an error here, or the request would go out
  // under the identity that the op started with.
  return caller.userCreds || !caller.username ? 0 : op.Wait(op.ActAsUser(caller.username));
}

// Takes the credentials from the op, and the owner too where one is wanted. Unlike KTRACE_FAILURE
// it logs expected errors as errors as well. The code goes back unchanged, so callers can return
// it without logging again.
int AddCreds(Op& op, CredentialsMsg* creds, const char* failure, const Fid& fid, const char* ofFid,
             SetattrMsg* owner) {
  const int err = op.AddCredentials(creds, owner);
  if (err != 0) {
    KTRACE(Client, Err, "%s %s(%d) %s %s", failure, STRERROR(err), err, ofFid, fid.Text().c_str());
  }
  return err;
}

int FileNames::LookupFid(std::string_view path, Fid* fid, KivClntFileAttr* attr,
                         std::string* trailpath, LookupOptions options, const Caller& caller) {
  Op op(client());
  if (int err = ActFor(op, caller)) {
    KTRACE(Client, Err, "PathWalk failed for path %s startfid %s GetCallerUid error %d",
           std::string(path).c_str(), (options.start ? *options.start : Fid()).Text().c_str(), err);
    return err;
  }
  // `options` is a copy, so this reaches only this look-up. Credentials switch the soft mount on,
  // a user name alone does not, and |= keeps what the caller has set.
  options.forceSoftMount |= caller.userCreds != nullptr;
  return op.Wait(ops::LookupFid(op, path, fid, attr, trailpath, options));
}

// A failed renewal is no error here: AskForRootFid then leaves the old container id in place, and
// the result is built from that.
Fid FileNames::GetRootFid() {
  Op op(client());
  (void)op.Wait(ops::RenewRootFid(op));  // a queue can't wait: it gets the one that is known
  return KnownRootFid();
}

// Made from the container id alone, which AskForRootFid may replace at any renewal; a fid that a
// caller has kept doesn't follow.
Fid FileNames::KnownRootFid() const { return Fid::VolumeRoot(client().rootCid_); }

// The identity counts only if a request is sent, as the inode table answers without it. A user
// name that can't be resolved still ends the call, even where the table has the attributes.
int FileNames::GetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options,
                       const Caller& caller) {
  Op op(client());
  if (int err = ActFor(op, caller)) return err;
  return op.Wait(ops::GetAttr(op, fid, attr, options));
}

int FileNames::DoGetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options,
                         const Caller& caller) {
  Op op(client());
  if (int err = ActFor(op, caller)) return err;
  return op.Wait(ops::DoGetAttr(op, fid, attr, options));
}

// Reads go on whatever comes of this: the result is dropped, and an update that is needed is only
// queued by the time this returns.
void FileNames::CheckAndUpdateAtime(Inode& inode) {
  Op op(client());
  (void)op.Wait(ops::CheckAndUpdateAtime(op, inode));
}

int FileNames::Open(std::string_view path, InodeRef* file, bool failIfNotRegular,
                    std::string* trailpath, const Fid* start) {
  Op op(client());
  return op.Wait(ops::Open(op, path, file, failIfNotRegular, trailpath, start));
}

int FileNames::Open(const Fid& fid, InodeRef* file, bool failIfNotRegular) {
  Op op(client());
  return op.Wait(ops::Open(op, fid, file, failIfNotRegular));
}

int FileNames::GetVolumeRootFidAndAttr(const std::string& volume, VolLinkAttributeType type,
                                       const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                       KivClntFileAttr* attr) {
  Op op(client());
  return op.Wait(ops::GetVolumeRootFidAndAttr(op, volume, type, linkAttr, link, root, attr));
}

int FileNames::SetAttr(const Fid& fid, const KivClntFileAttr& attr, bool perm,
                       KivClntFileAttr* retAttr, bool flush) {
  Op op(client());
  return op.Wait(ops::SetAttr(op, fid, attr, perm, retAttr, flush));
}

int FileNames::DoSetAttr(SetattrRequest* request, SetattrResponse* response) {
  // The op gets a pointer into the request, so the request's credentials must stay in place until
  // the wait is over. Without any, the null leaves the choice of identity to the op.
  Op op(client(), request->has_creds() ? &request->creds() : nullptr);
  return op.Wait(ops::DoSetAttr(op, request, response));
}

int FileNames::DoUpdateAtime(const Fid& fid) {
  Op op(client());
  return op.Wait(ops::DoUpdateAtime(op, fid));
}

int FileNames::Create(const Fid& parent, const std::string& name, const KivClntFileAttr& wanted,
                      InodeRef* file, uint64_t* nameSizeInBytes) {
  Op op(client());
  return op.Wait(ops::Create(op, parent, name, wanted, file, nameSizeInBytes));
}

int FileNames::CreateDevice(const Fid& parent, const std::string& name,
                            const KivClntFileAttr& wanted, KivClntFileAttr* made) {
  Op op(client());
  return op.Wait(ops::CreateDevice(op, parent, name, wanted, made));
}

int FileNames::Mkdir(const Fid& parent, const std::string& name, const MkdirOptions& options,
                     Fid* child, KivClntFileAttr* attr, std::string* trailpath) {
  Op op(client());
  return op.Wait(ops::Mkdir(op, parent, name, options, child, attr, trailpath));
}

int FileNames::TraverseAndCreateDirs(std::string_view parent, std::string_view child,
                                     const MkdirOptions& options, bool createIntermediate,
                                     Fid* directory, std::string* trailpath, const Fid* start) {
  Op op(client());
  return op.Wait(ops::TraverseAndCreateDirs(op, parent, child, options, createIntermediate,
                                            directory, trailpath, start));
}

// `target` comes before `name`, and both are strings: a swapped pair compiles, and makes a link
// with the wrong name.
int FileNames::createSymlink(const Fid& parent, const std::string& target, const std::string& name,
                             Fid* child, KivClntFileAttr* attr) {
  Op op(client());
  return op.Wait(ops::CreateSymlink(op, parent, target, name, child, attr));
}

int FileNames::Readlink(const Fid& link, std::string* target) {
  Op op(client());
  return op.Wait(ops::Readlink(op, link, target));
}

int FileNames::Link(const Fid& file, const Fid& parent, const std::string& name,
                    KivClntFileAttr* attr) {
  Op op(client());
  return op.Wait(ops::Link(op, file, parent, name, attr));
}

int FileNames::Readdir(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                       const ReaddirOptions& options, bool* eod) {
  Op op(client());
  return op.Wait(ops::Readdir(op, directory, entries, options, eod));
}

int FileNames::ReaddirLite(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                           const ReaddirLiteOptions& options, bool* eod) {
  Op op(client());
  return op.Wait(ops::ReaddirLite(op, directory, entries, options, eod));
}

int FileNames::Unlink(const Fid& parent, const std::string& name) {
  Op op(client());
  return op.Wait(ops::Unlink(op, parent, name));
}

int FileNames::Rmdir(const Fid& parent, const std::string& name) {
  Op op(client());
  return op.Wait(ops::Rmdir(op, parent, name));
}

int FileNames::Rmdirs(const Fid& parent, const std::string& name) {
  Op op(client());
  return op.Wait(ops::Rmdirs(op, parent, name));
}

int FileNames::RmdirsBatched(const Fid& parent, const std::string& name) {
  Op op(client());
  return op.Wait(ops::RmdirsBatched(op, parent, name));
}

// Directories first, then names: to move /a/x to /b/y, pass the fids of a and b, then "x" and "y".
// The task's Ask argument is not offered here.
int FileNames::Rename(const Fid& srcParent, const Fid& dstParent, const std::string& src,
                      const std::string& dst, const Fid& moved) {
  Op op(client());
  return op.Wait(ops::Rename(op, srcParent, dstParent, src, dst, ops::Ask::kDestination, moved));
}

int FileNames::MakeHidden(const Fid& parent, const Fid& file, const std::string& name,
                          Fid* directory) {
  Op op(client());
  return op.Wait(ops::MakeHidden(op, parent, file, name, directory));
}

int FileNames::GetPhantomFilesDirFid(const Fid& file, Fid* directory) {
  Op op(client());
  return op.Wait(ops::GetPhantomFilesDirFid(op, file, directory));
}

}  // namespace kivo::fs
