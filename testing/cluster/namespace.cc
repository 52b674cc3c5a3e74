// What the file servers answer about names, directories and attributes.
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/access.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

bool MayChange(const Node& directory, const CredentialsMsg& creds) {
  constexpr int kNeeded = kWriteAccess | kLookupAccess;
  return Granted(directory, creds, kNeeded) == kNeeded;
}

// Whether an entry can have this name.
bool IsName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}

// The requests that make an entry differ only in the node they make.
template <class Request, class Reply, class Make>
int CreateEntry(StandInCluster& c, Node* parent, const Request& request, Reply& reply, Make make) {
  const int status = MayCreate(c, *parent, request.name(), request.creds());
  if (status != 0 && status != EEXIST && status != EACCES) return status;
  Node* child = c.tree.Child(*parent, request.name());
  if (status == 0) {
    child = make();
    c.tree.Link(parent, request.name(), child);
    Apply(request.sattr(), child);
  }
  if (child) {
    child->fid.Put(reply.mutable_child());
    if (request.needrespattrs()) *reply.mutable_postchildattr() = *child->attr;
  }
  if (request.needrespattrs()) *reply.mutable_postparentattr() = *parent->attr;
  if constexpr (requires { reply.set_containernumblocks(0); }) {
    if (request.needcontainersize()) {
      reply.set_containernumblocks(c.tree.CountPages(parent->fid.cid));
    }
  }
  return status;
}

// Removes an entry that `refuse` does not return an error for.
template <class Request, class Reply, class Refuse>
int RemoveEntry(StandInCluster& c, Node* parent, const Request& request, Reply& reply,
                Refuse refuse) {
  if (!IsName(request.name())) return EINVAL;
  if (!MayChange(*parent, request.creds())) return EACCES;
  const Node* child = c.tree.Child(*parent, request.name());
  if (!child) return ENOENT;
  if (const int err = refuse(*child)) return err;
  c.tree.Remove(c.tree.Unlink(parent, request.name()));
  if (request.needrespattrs()) *reply.mutable_postparentattr() = *parent->attr;
  return 0;
}

int VolumeOf(StandInCluster& c, const Node* node) { return c.containers.at(node->fid.cid).volume; }

// What concerns two nodes is served by the master of either.
int ReachBoth(StandInCluster& c, const Call& call, const FidMsg& a, Node** first, const FidMsg& b,
              Node** second) {
  const int err = c.Reach(call, a.cid(), kChanges);
  if (err != 0 && c.Reach(call, b.cid(), kChanges) != 0) return err;
  *first = c.tree.Find(a);
  *second = c.tree.Find(b);
  return *first && *second ? 0 : ESTALE;
}

int Rename(StandInCluster& c, const RenameRequest& request, RenameResponse& reply, Call& call) {
  std::lock_guard lock(c.mutex);
  Node *to, *from;
  if (int err = ReachBoth(c, call, request.dstparent(), &to, request.srcparent(), &from))
    return err;
  if (to->attr->type() != FTDirectory) return ENOTDIR;
  if (!IsName(request.srcname()) || !IsName(request.dstname())) return EINVAL;
  if (!MayChange(*from, request.creds()) || !MayChange(*to, request.creds())) return EACCES;
  if (VolumeOf(c, from) != VolumeOf(c, to)) return EXDEV;
  Node* moved = c.tree.Child(*from, request.srcname());
  Node* replaced = c.tree.Child(*to, request.dstname());
  if (!moved) return ENOENT;
  const bool directory = moved->attr->type() == FTDirectory;
  for (const Node* above = to; directory; above = c.tree.Find(above->attr->parent())) {
    if (above == moved) return EINVAL;
    if (above->fid == Fid(above->attr->parent())) break;
  }
  if (replaced != moved) {
    if (replaced) {
      const bool other = replaced->attr->type() == FTDirectory;
      if (directory != other) return other ? EISDIR : ENOTDIR;
      if (!replaced->entries.empty()) return ENOTEMPTY;
      c.tree.Remove(c.tree.Unlink(to, request.dstname()));
    }
    c.tree.Unlink(from, request.srcname());
    c.tree.Link(to, request.dstname(), moved);
    Stamp(moved->attr->mutable_ctime());
  }
  if (!request.needrespattrs()) return 0;
  *reply.mutable_postsrcparentattr() = *from->attr;
  *reply.mutable_postdstparentattr() = *to->attr;
  return 0;
}

// Why a walk ends at this node, or WalkAbortedOnError when it goes on.
PathWalkStatus EndsAt(const Node& node, bool last, bool sameContainer, bool atBuckets) {
  const int type = node.attr->type();
  if (type == FTSymlink) return WalkAbortedAtSymlink;
  if (type == FTVolLink) return WalkAbortedAtVolLink;
  if (atBuckets && type == FTDirectory && node.attr->subtype() == FSTDirS3Bucket) {
    return WalkAbortedAtS3Bucket;
  }
  if (last) return WalkDone;
  return sameContainer ? WalkAbortedOnError : WalkAbortedAtContainer;
}

int PathWalk(StandInCluster& c, const PathWalkPlusRequest& request, PathWalkPlusResponse& reply,
             Call& call) {
  std::lock_guard lock(c.mutex);
  reply.set_pstatus(WalkAbortedOnError);
  Node* node;
  if (const int err = c.Reach(call, request.parent(), kReads, &node)) return err;
  const uint32_t cid = node->fid.cid;
  for (int i = 0; i < request.pathcomponents_size(); ++i) {
    if (node->attr->type() != FTDirectory) return ENOTDIR;
    if (!Granted(*node, request.creds(), kLookupAccess)) return EACCES;
    node = c.tree.Child(*node, request.pathcomponents(i));
    if (!node) return ENOENT;
    PathWalkComponentResult* result = reply.add_presult();
    node->fid.Put(result->mutable_node());
    *result->mutable_attr() = *node->attr;
    reply.set_pstatus(EndsAt(*node, i + 1 == request.pathcomponents_size(), node->fid.cid == cid,
                             request.abortats3bucket()));
    if (reply.pstatus() != WalkAbortedOnError) return 0;
  }
  return EINVAL;
}

int Readdir(StandInCluster& c, Node* directory, const ReaddirRequest& request,
            ReaddirResponse& reply) {
  if (directory->attr->type() != FTDirectory) return ENOTDIR;
  if (!Granted(*directory, request.creds(), kReadAccess)) return EACCES;
  if (request.needrespattrsparent()) *reply.mutable_parentattr() = *directory->attr;
  size_t bytes = 0;
  // False when the reply is full. The first entry always has room.
  const auto add = [&](uint64_t cookie, const std::string& name) {
    const uint32_t count = reply.ent_size();
    if (count > 0 && (count >= request.dircount() || bytes >= request.bytecount())) return false;
    const Node* node = c.tree.Child(*directory, name);
    ReaddirEnt* entry = reply.add_ent();
    entry->set_cookie(cookie);
    entry->set_name(name);
    node->fid.Put(entry->mutable_node());
    const bool wanted =
        request.dironlyattrs() ? node->attr->type() == FTDirectory : request.needrespattrschild();
    if (wanted) *entry->mutable_attr() = *node->attr;
    bytes += entry->ByteSizeLong();
    return true;
  };
  if (request.cookie() < 1 && !add(1, ".")) return 0;
  if (request.cookie() < 2 && !add(2, "..")) return 0;
  for (auto i = directory->entries.upper_bound(request.cookie()); i != directory->entries.end();
       ++i) {
    if (!add(i->first, i->second.name)) return 0;
  }
  reply.set_eod(true);
  return 0;
}

// The path inside the volume. That of a volume's root directory is empty, except the cluster's.
std::string PathOf(StandInCluster& c, const Node* node) {
  const auto& volume = c.volumes[VolumeOf(c, node)];
  if (c.IsClusterRoot(volume) && node->fid == FileTree::Root(volume.cids[0])) return "/";
  std::string path;
  while (node && node->fid != Fid(node->attr->parent())) {
    path = "/" + node->name + path;
    node = c.tree.Find(node->attr->parent());
  }
  return path;
}

int Getattr(StandInCluster&, Node* node, const GetattrRequest&, GetattrResponse& reply) {
  *reply.mutable_attr() = *node->attr;
  return 0;
}

int Setattr(StandInCluster&, Node* node, const SetattrRequest& request, SetattrResponse& reply) {
  const SetattrMsg& change = request.sattr();
  const uint32_t uid = request.creds().uid();
  const bool owner = uid == 0 || uid == node->attr->uid();
  if (!owner && (change.has_mode() || change.has_uid() || change.has_gid())) return EPERM;
  if (!owner && change.has_size64() && !Granted(*node, request.creds(), kWriteAccess)) {
    return EACCES;
  }
  Apply(change, node);
  if (!request.needrespattrs()) return 0;
  *reply.mutable_attr() = *node->attr;
  reply.mutable_attr()->set_atimeupdateneeded(false);
  return 0;
}

int Permission(StandInCluster&, Node* node, const PermissionRequest& request,
               PermissionResponse& reply) {
  reply.set_access(Granted(*node, request.creds(), request.access()));
  return 0;
}

int GetRoot(StandInCluster& c, const GetRootRequest& request, GetRootResponse& reply) {
  const auto& volume = c.volumes[c.containers.at(request.cid()).volume];
  FileTree::Root(volume.cids[0]).Put(reply.mutable_fid());
  return 0;
}

int Create(StandInCluster& c, Node* parent, const CreateRequest& request, CreateResponse& reply) {
  return CreateEntry(c, parent, request, reply,
                     [&] { return c.tree.Create(*parent, FTRegular, parent->fid.cid); });
}

int Mkdir(StandInCluster& c, Node* parent, const MkdirRequest& request, MkdirResponse& reply) {
  return CreateEntry(c, parent, request, reply, [&] {
    const auto& cids = c.volumes[VolumeOf(c, parent)].cids;
    const bool spread = c.options().spreadDirectories;
    return c.tree.Create(*parent, FTDirectory,
                         spread ? cids[parent->nextSerial % cids.size()] : parent->fid.cid);
  });
}

int CreateBucket(StandInCluster& c, Node* parent, const MkdirRequest& request,
                 MkdirResponse& reply) {
  const int status = Mkdir(c, parent, request, reply);
  if (status == 0) {
    c.tree.Find(reply.child())->attr->set_subtype(FSTDirS3Bucket);
    if (reply.has_postchildattr()) reply.mutable_postchildattr()->set_subtype(FSTDirS3Bucket);
  }
  return status;
}

int Symlink(StandInCluster& c, Node* parent, const SymlinkRequest& request,
            SymlinkResponse& reply) {
  const int status = CreateEntry(c, parent, request, reply, [&] {
    Node* made = c.tree.Create(*parent, FTSymlink, parent->fid.cid);
    made->target = request.symname();
    made->attr->set_size(made->target.size());
    made->attr->set_iskivosymlink(request.iskivosymlink());
    return made;
  });
  if (c.habits.terse && !request.needrespattrs()) reply.clear_child();
  return status;
}

int CreateDevice(StandInCluster& c, Node* parent, const CreateDevRequest& request,
                 CreateDevResponse& reply) {
  const int status = CreateEntry(c, parent, request, reply, [&] {
    Node* made = c.tree.Create(*parent, FTDevice, parent->fid.cid);
    made->attr->set_subtype(request.subtype());
    made->attr->set_majornumber(request.majornumber());
    made->attr->set_minornumber(request.minornumber());
    return made;
  });
  if (c.habits.terse && !request.needrespattrs()) reply.clear_child();
  return status;
}

int HardLink(StandInCluster& c, const HardLinkRequest& request, HardLinkResponse& reply,
             Call& call) {
  std::lock_guard lock(c.mutex);
  Node *directory, *node;
  if (int err =
          ReachBoth(c, call, request.targetdirfid(), &directory, request.sourcefid(), &node)) {
    return err;
  }
  if (directory->attr->type() != FTDirectory) return ENOTDIR;
  if (!IsName(request.linkname())) return EINVAL;
  if (node->attr->type() == FTDirectory) return EPERM;
  if (VolumeOf(c, node) != VolumeOf(c, directory)) return EXDEV;
  if (!MayChange(*directory, request.creds())) return EACCES;
  if (c.tree.Child(*directory, request.linkname())) return EEXIST;
  c.tree.Link(directory, request.linkname(), node);
  if (!request.needrespattrs()) return 0;
  *reply.mutable_postsourceattr() = *node->attr;
  *reply.mutable_posttargetdirattr() = *directory->attr;
  return 0;
}

int Unlink(StandInCluster& c, Node* parent, const UnlinkRequest& request, UnlinkResponse& reply) {
  return RemoveEntry(c, parent, request, reply, [](const Node& child) {
    return child.attr->type() == FTDirectory ? EISDIR : 0;
  });
}

int Rmdir(StandInCluster& c, Node* parent, const RmdirRequest& request, RmdirResponse& reply) {
  return RemoveEntry(c, parent, request, reply, [](const Node& child) {
    if (child.attr->type() != FTDirectory) return ENOTDIR;
    return child.entries.empty() ? 0 : ENOTEMPTY;
  });
}

template <class Request>
Node* MakeVolumeLink(StandInCluster& c, Node* parent, const Request& request) {
  Node* made = c.tree.Create(*parent, FTVolLink, parent->fid.cid);
  made->attr->set_volname(request.volname());
  *made->attr->mutable_vollinkattr() = request.sattr().vollinkattr();
  return made;
}

bool IsMountPoint(StandInCluster& c, const Node& node) {
  return node.attr->type() == FTVolLink && c.FindVolume(0, node.attr->volname())->mount == node.fid;
}

int Mount(StandInCluster& c, Node* parent, const VolMountRequest& request,
          VolMountResponse& reply) {
  StandInCluster::Volume* volume = c.FindVolume(0, request.volname());
  if (!volume) return ENOENT;
  if (c.IsMounted(*volume)) return EBUSY;
  const int status =
      CreateEntry(c, parent, request, reply, [&] { return MakeVolumeLink(c, parent, request); });
  if (status == 0) volume->mount = reply.child();
  return status;
}

int Unmount(StandInCluster& c, Node* parent, const VolUnmountRequest& request,
            VolUnmountResponse& reply) {
  return RemoveEntry(c, parent, request, reply,
                     [&](const Node& child) { return IsMountPoint(c, child) ? 0 : EINVAL; });
}

int LinkVolume(StandInCluster& c, Node* parent, const VolLinkAddRequest& request,
               VolLinkAddResponse& reply) {
  if (!c.FindVolume(0, request.volname())) return ENOENT;
  return CreateEntry(c, parent, request, reply, [&] { return MakeVolumeLink(c, parent, request); });
}

int UnlinkVolume(StandInCluster& c, Node* parent, const VolLinkRemoveRequest& request,
                 VolLinkRemoveResponse& reply) {
  return RemoveEntry(c, parent, request, reply, [&](const Node& child) {
    return child.attr->type() == FTVolLink && !IsMountPoint(c, child) ? 0 : EINVAL;
  });
}

int Readlink(StandInCluster&, Node* node, const ReadlinkRequest& request, ReadlinkResponse& reply) {
  if (node->attr->type() != FTSymlink) return EINVAL;
  reply.set_symname(node->target);
  if (request.needrespattrs()) *reply.mutable_attr() = *node->attr;
  return 0;
}

int GetPathForFid(StandInCluster& c, Node* node, const GetPathForFidRequest&,
                  GetPathForFidResponse& reply) {
  reply.set_pathname(PathOf(c, node));
  reply.set_volid(VolumeOf(c, node));
  return 0;
}

int SetXAttr(StandInCluster&, Node* node, const SetXAttrRequest& request, SetXAttrResponse&) {
  node->xattrs[request.name()] = request.value();
  if (request.name() == kAces) node->attr->set_hasace(true);
  return 0;
}

int GetXAttr(StandInCluster&, Node* node, const GetXAttrRequest& request, GetXAttrResponse& reply) {
  const auto found = node->xattrs.find(request.name());
  if (found == node->xattrs.end()) return ENOENT;
  reply.set_value(found->second);
  return 0;
}

int ListXAttr(StandInCluster&, Node* node, const ListXAttrRequest&, ListXAttrResponse& reply) {
  for (const auto& [name, value] : node->xattrs) reply.add_names(name);
  return 0;
}

int RemoveXAttr(StandInCluster&, Node* node, const RemoveXAttrRequest& request,
                RemoveXAttrResponse&) {
  if (request.name() == kAces) node->attr->set_hasace(false);
  return node->xattrs.erase(request.name()) ? 0 : ENOENT;
}

int ContainerStat(StandInCluster& c, const ContainerStatRequest& request,
                  ContainerStatResponse& reply) {
  reply.set_nblocks(c.tree.CountPages(request.cid()));
  return 0;
}

}  // namespace

int MayCreate(StandInCluster& c, const Node& parent, const std::string& name,
              const CredentialsMsg& creds) {
  if (parent.attr->type() != FTDirectory) return ENOTDIR;
  if (!IsName(name)) return EINVAL;
  if (name.size() > 255) return ENAMETOOLONG;
  return c.tree.Child(parent, name) ? EEXIST : MayChange(parent, creds) ? 0 : EACCES;
}

void ServeNamespace(StandInCluster* c) {
  c->onNode(GetattrProc, &GetattrRequest::node, kReads, Getattr);
  c->onNode(SetattrProc, &SetattrRequest::node, kChanges, Setattr);
  c->onNode(SetattrSUProc, &SetattrRequest::node, kChanges, Setattr);
  c->onNode(UpdateAtimeProc, &SetattrRequest::node, kChanges, Setattr);
  c->onNode(PermissionProc, &PermissionRequest::fid, kReads, Permission);
  c->onNode(CreateProc, &CreateRequest::parent, kChanges, Create);
  c->onNode(MkdirProc, &MkdirRequest::parent, kChanges, Mkdir);
  c->onNode(MkdirSUProc, &MkdirRequest::parent, kChanges, Mkdir);
  c->onNode(S3CreateBucketDirProc, &MkdirRequest::parent, kChanges, CreateBucket);
  c->onNode(SymlinkProc, &SymlinkRequest::parent, kChanges, Symlink);
  c->onNode(CreateDevProc, &CreateDevRequest::parent, kChanges, CreateDevice);
  c->onCall(HardLinkProc, HardLink);
  c->onNode(UnlinkProc, &UnlinkRequest::parent, kChanges, Unlink);
  c->onNode(RmdirProc, &RmdirRequest::parent, kChanges, Rmdir);
  c->onCall(RenameProc, Rename);
  c->onNode(VolMountProc, &VolMountRequest::parent, kChanges, Mount);
  c->onNode(VolUnmountProc, &VolUnmountRequest::parent, kChanges, Unmount);
  c->onNode(VolLinkAddProc, &VolLinkAddRequest::parent, kChanges, LinkVolume);
  c->onNode(VolLinkRemoveProc, &VolLinkRemoveRequest::parent, kChanges, UnlinkVolume);
  c->onNode(ReadlinkProc, &ReadlinkRequest::node, kReads, Readlink);
  c->onNode(ReaddirProc, &ReaddirRequest::parent, kReads, Readdir);
  c->onNode(GetPathForFidProc, &GetPathForFidRequest::node, kReads, GetPathForFid);
  c->onNode(SetXAttrProc, &SetXAttrRequest::node, kChanges, SetXAttr);
  c->onNode(GetXAttrProc, &GetXAttrRequest::node, kReads, GetXAttr);
  c->onNode(ListXAttrProc, &ListXAttrRequest::node, kReads, ListXAttr);
  c->onNode(RemoveXAttrProc, &RemoveXAttrRequest::node, kChanges, RemoveXAttr);
  c->onContainer(GetRootProc, &GetRootRequest::cid, kReads, GetRoot);
  c->onContainer(ContainerStatProc, &ContainerStatRequest::cid, kReads, ContainerStat);
  c->onCall(PathWalkPlusProc, PathWalk);
}

}  // namespace kivo::fs::standin
