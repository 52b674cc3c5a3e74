// The entries of directories that lead to volumes. The caches forget what a request concerns
// whatever its answer is: one that was lost may have been a success.
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {

int Volumes::MountVolume(const Fid& parentFid, const std::string& dirEntryName,
                         const std::string& mountPath, const std::string& volName,
                         const char* username, int mode) {
  VolMountRequest request;
  VolMountResponse response;
  request.set_volname(volName);
  request.set_pathname(mountPath);
  request.set_needrespattrs(true);
  request.mutable_sattr()->set_mode(mode);
  Op op(client());
  // The user is settled before the credentials are made, as they are to be that user's.
  if (int err = ActFor(op, {.username = username})) return err;
  if (int err = op.AddCredentials(request.mutable_creds(), request.mutable_sattr())) return err;

  // Decides whether an entry that stands in the way is the one this call wanted, as when an
  // earlier sending succeeded and its answer was lost. It looks at the entry itself and not at
  // what it leads to, and past the cache, which may not know it yet. If the entry belongs to
  // `volName` the refusal becomes 0; with another volume, or a failed look-up, the refusal stands.
  const IsOurs isOurs = [&](Op&, int refusal) -> Task<int> {
    Fid entry;
    KivClntFileAttr attr;
    const LookupOptions itself{.start = &parentFid, .resolveLast = false, .skipCache = true};
    const int err = co_await ops::LookupFid(op, dirEntryName, &entry, &attr, nullptr, itself);
    co_return err == 0 && attr.volAttr&& attr.volAttr->volName == volName ? 0 : refusal;
  };
  FsCall call{VolMountProc, "VolMountProc", parentFid, true};
  // `call` only points to `isOurs`, so that must live until op.Wait has returned.
  call.isOurs = &isOurs;
  const auto describe = [&] { return "VolMountProc volume " + volName + " Path " + mountPath; };
  const int err = op.Wait(MakeEntry(op, call, dirEntryName, &request, &response, describe));
  client().volumeCache_->DeleteVolCacheEntry(volName);
  if (err != 0) {
    KTRACE_FAILURE(err, "Volume mount failed for volume %s, Path %s, error %d, for parent fid %s",
                   volName.c_str(), mountPath.c_str(), err, parentFid.Text().c_str());
  }
  return err;
}

// Two caches are involved, and they are treated differently. The volume's entry in volumeCache_
// goes whatever the outcome, since a lost answer may hide a success, while cidCache_ forgets the
// volume only after a success that is certain.
int Volumes::UnmountVolume(const Fid& parentFid, const std::string& dirEntryName,
                           const std::string& volName, const char* username) {
  Op op(client());
  if (int err = ActFor(op, {.username = username})) return err;
  const FsCall call{VolUnmountProc, "VolUnmountProc", parentFid, true};
  const int err = op.Wait(RemoveEntry<VolUnmountRequest, VolUnmountResponse>(
      op, call, dirEntryName, "UnmountVolume: AddCreds err", " volume DirEntry "));
  client().volumeCache_->DeleteVolCacheEntry(volName);
  if (err == 0) {
    client().cidCache_->RemoveVolume(volName);
  } else {
    KTRACE(Client, Err,
           "Unmount volume failed, could not unmount volume DirEntry %s, error %s(%d), for parent "
           "fid %s",
           dirEntryName.c_str(), STRERROR(err), err, parentFid.Text().c_str());
  }
  return err;
}

int Volumes::createVolLink(const std::string& vName, const Fid& parentFid, const std::string& vLink,
                           bool writeable, bool hidden) {
  VolLinkAddRequest request;
  VolLinkAddResponse response;
  request.set_volname(vName);
  // The attributes in the answer are what `isOurs` judges by.
  request.set_needrespattrs(true);
  SetattrMsg* sattr = request.mutable_sattr();
  // Octal: reading and writing for owner, group and others.
  sattr->set_mode(0666);
  sattr->mutable_vollinkattr()->set_type(writeable ? VolLinkAttrTypeWritable
                                                   : VolLinkAttrTypeMirror);
  sattr->mutable_vollinkattr()->set_hidden(hidden);
  Op op(client());
  if (int err = op.AddCredentials(request.mutable_creds(), sattr)) return err;

  // Unlike the check in MountVolume this one needs no further request: it compares the attributes
  // that came with the answer. The volume's name and the link attributes that were asked for must
  // both agree. If a mirror link to the same volume is there and a writable one was wanted, the
  // refusal stands.
  const IsOurs isOurs = [&](Op&, int refusal) {
    const AttrMsg& there = response.postchildattr();
    const bool isSame =
        there.volname() == vName && HasAllOf(there.vollinkattr(), sattr->vollinkattr());
    return Task<int>::Ready(isSame ? 0 : refusal);
  };
  FsCall call{VolLinkAddProc, "VolLinkAddProc", parentFid, true};
  call.isOurs = &isOurs;
  // The request names the volume, and MakeEntry gets the link's name as that of the new entry.
  // Both appear here so that a log line tells them apart.
  const auto describe = [&] { return "VolLinkAddProc vlink " + vLink + " vname " + vName; };
  const int err = op.Wait(MakeEntry(op, call, vLink, &request, &response, describe));
  if (err != 0) {
    KTRACE(Client, Err, "createVolLink failed for VolLink %s, error %s(%d) for fid %s",
           vLink.c_str(), STRERROR(err), err, parentFid.Text().c_str());
  }
  return err;
}

// Removes the entry in the same way as UnmountVolume, with the request type for links. Only the
// link goes and the volume stays mounted where it was, so volumeCache_ and cidCache_ are not
// touched here.
int Volumes::deleteVolLink(const Fid& parentFid, const std::string& vLink) {
  Op op(client());
  const FsCall call{VolLinkRemoveProc, "VolLinkRemoveProc", parentFid, true};
  const int err = op.Wait(RemoveEntry<VolLinkRemoveRequest, VolLinkRemoveResponse>(
      op, call, vLink, "deleteVolLink: AddCreds err", " vLink "));
  if (err != 0) {
    KTRACE(Client, Err, "deleteVolLink failed for VolLink %s, error %s(%d) for fid %s",
           vLink.c_str(), STRERROR(err), err, parentFid.Text().c_str());
  }
  return err;
}

}  // namespace kivo::fs
