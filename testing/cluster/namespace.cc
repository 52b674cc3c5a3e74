// What the file servers answer about names, directories and attributes.
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

constexpr int kReadAccess = 1;
constexpr int kLookupAccess = 2;
constexpr int kWriteAccess = 4;
constexpr int kExecuteAccess = 32;

constexpr char kAces[] = "ace";  // the attribute that holds access control expressions

// Those of the access rights that the node's mode grants to the caller.
uint32_t Granted(const Node& node, const CredentialsMsg& creds, uint32_t access) {
  if (creds.uid() == 0) return access;
  const auto& gids = creds.gids();
  const int shift = creds.uid() == node.attr->uid()                                       ? 6
                    : std::find(gids.begin(), gids.end(), node.attr->gid()) != gids.end() ? 3
                                                                                          : 0;
  const uint32_t mode = node.attr->mode() >> shift;
  uint32_t granted = 0;
  if (mode & 4) granted |= kReadAccess;
  if (mode & 2) granted |= ~(kReadAccess | kLookupAccess | kExecuteAccess);
  if (mode & 1) granted |= kLookupAccess | kExecuteAccess;
  return access & granted;
}

bool MayChange(const Node& directory, const CredentialsMsg& creds) {
  constexpr int kNeeded = kWriteAccess | kLookupAccess;
  return Granted(directory, creds, kNeeded) == kNeeded;
}

// Whether an entry can have this name.
bool IsName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}

// The requests that make an entry differ only in the node they make: make(Node* parent).
template <class Request, class Reply, class Make>
int CreateEntry(StandInCluster* c, const Request& request, Reply& reply, Call& call, Make make) {
  Node* parent;
  if (const int err = c->Reach(call, request.parent(), true, &parent)) return err;
  if (parent->attr->type() != FTDirectory) return ENOTDIR;
  if (!IsName(request.name())) return EINVAL;
  if (request.name().size() > 255) return ENAMETOOLONG;
  Node* child = c->tree.Child(*parent, request.name());
  const int status = child ? EEXIST : MayChange(*parent, request.creds()) ? 0 : EACCES;
  if (status == 0) {
    child = make(parent);
    c->tree.Link(parent, request.name(), child);
    Apply(request.sattr(), child);
  }
  if (child) {
    child->fid.Put(reply.mutable_child());
    *reply.mutable_postchildattr() = *child->attr;
  }
  *reply.mutable_postparentattr() = *parent->attr;
  if constexpr (requires { reply.set_containernumblocks(0); }) {
    if (request.needcontainersize()) {
      reply.set_containernumblocks(c->tree.CountPages(parent->fid.cid));
    }
  }
  return status;
}

// Finds the entry that a request removes.
template <class Request>
int FindEntry(StandInCluster* c, const Request& request, const Call& call, Node** parent,
              Node** child) {
  if (const int err = c->Reach(call, request.parent(), true, parent)) return err;
  if (!IsName(request.name())) return EINVAL;
  if (!MayChange(**parent, request.creds())) return EACCES;
  *child = c->tree.Child(**parent, request.name());
  return *child ? 0 : ENOENT;
}

int Rename(StandInCluster* c, const RenameRequest& request, RenameResponse& reply, Call& call) {
  Node *from, *to;
  if (const int err = c->Reach(call, request.dstparent(), true, &to)) return err;
  from = c->tree.Find(request.srcparent());
  if (!from) return ESTALE;
  if (!IsName(request.srcname()) || !IsName(request.dstname())) return EINVAL;
  if (!MayChange(*from, request.creds()) || !MayChange(*to, request.creds())) return EACCES;
  if (c->containers.at(from->fid.cid).volume != c->containers.at(to->fid.cid).volume) return EXDEV;
  Node* moved = c->tree.Child(*from, request.srcname());
  Node* replaced = c->tree.Child(*to, request.dstname());
  if (!moved) return ENOENT;
  const bool directory = moved->attr->type() == FTDirectory;
  for (const Node* above = to; directory; above = c->tree.Find(above->attr->parent())) {
    if (above == moved) return EINVAL;
    if (above->fid == Fid(above->attr->parent())) break;
  }
  if (replaced != moved) {
    if (replaced) {
      const bool other = replaced->attr->type() == FTDirectory;
      if (directory != other) return other ? EISDIR : ENOTDIR;
      if (!replaced->entries.empty()) return ENOTEMPTY;
      c->tree.Remove(c->tree.Unlink(to, request.dstname()));
    }
    c->tree.Unlink(from, request.srcname());
    c->tree.Link(to, request.dstname(), moved);
    Stamp(moved->attr->mutable_ctime());
  }
  *reply.mutable_postsrcparentattr() = *from->attr;
  *reply.mutable_postdstparentattr() = *to->attr;
  return 0;
}

int WalkPath(StandInCluster* c, const PathWalkPlusRequest& request, PathWalkPlusResponse& reply,
             Call& call) {
  Node* node;
  reply.set_pstatus(WalkAbortedOnError);
  if (const int err = c->Reach(call, request.parent(), false, &node)) return err;
  const uint32_t cid = node->fid.cid;
  int left = request.pathcomponents_size();
  for (const std::string& name : request.pathcomponents()) {
    if (node->attr->type() != FTDirectory) return ENOTDIR;
    if (!Granted(*node, request.creds(), kLookupAccess)) return EACCES;
    node = c->tree.Child(*node, name);
    if (!node) return ENOENT;
    PathWalkComponentResult* result = reply.add_presult();
    node->fid.Put(result->mutable_node());
    *result->mutable_attr() = *node->attr;
    --left;
    const int type = node->attr->type();
    const bool bucket = type == FTDirectory && node->attr->subtype() == FSTDirS3Bucket;
    reply.set_pstatus(type == FTSymlink                     ? WalkAbortedAtSymlink
                      : type == FTVolLink                   ? WalkAbortedAtVolLink
                      : bucket && request.abortats3bucket() ? WalkAbortedAtS3Bucket
                      : left > 0 && node->fid.cid != cid    ? WalkAbortedAtContainer
                      : left == 0                           ? WalkDone
                                                            : WalkAbortedOnError);
    if (reply.pstatus() != WalkAbortedOnError) return 0;
  }
  return EINVAL;
}

int ListDirectory(StandInCluster* c, const ReaddirRequest& request, ReaddirResponse& reply,
                  Call& call) {
  Node* directory;
  if (const int err = c->Reach(call, request.parent(), false, &directory)) return err;
  if (directory->attr->type() != FTDirectory) return ENOTDIR;
  if (!Granted(*directory, request.creds(), kReadAccess)) return EACCES;
  if (request.needrespattrsparent()) *reply.mutable_parentattr() = *directory->attr;
  size_t bytes = 0;
  const auto add = [&](uint64_t cookie, const std::string& name) {
    const bool full = reply.ent_size() > 0 &&
                      (reply.ent_size() >= int(request.dircount()) || bytes >= request.bytecount());
    if (full) return false;
    const Node* node = c->tree.Child(*directory, name);
    ReaddirEnt* entry = reply.add_ent();
    entry->set_cookie(cookie);
    entry->set_name(name);
    node->fid.Put(entry->mutable_node());
    // The type always, or a client could not tell what it is to remove.
    entry->mutable_attr()->set_type(node->attr->type());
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

// The path inside the volume, "" for its root directory.
std::string PathOf(StandInCluster* c, const Node* node) {
  std::string path;
  while (node && node->fid != Fid(node->attr->parent())) {
    path = "/" + node->name + path;
    node = c->tree.Find(node->attr->parent());
  }
  return path;
}

}  // namespace

void ServeNamespace(StandInCluster* c) {
  constexpr int kProgram = FileServerProgramId;

  c->onLocked<GetattrRequest, GetattrResponse>(
      kProgram, GetattrProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), false, &node)) return err;
        *reply.mutable_attr() = *node->attr;
        return 0;
      });

  for (const int procedure : {SetattrProc, SetattrSUProc, UpdateAtimeProc}) {
    c->onLocked<SetattrRequest, SetattrResponse>(
        kProgram, procedure, [c](auto& request, auto& reply, Call& call) {
          Node* node;
          if (const int err = c->Reach(call, request.node(), true, &node)) return err;
          const SetattrMsg& change = request.sattr();
          const uint32_t uid = request.creds().uid();
          const bool owner = uid == 0 || uid == node->attr->uid();
          if (!owner && (change.has_mode() || change.has_uid() || change.has_gid())) return EPERM;
          if (!owner && change.has_size64() && !Granted(*node, request.creds(), kWriteAccess)) {
            return EACCES;
          }
          Apply(change, node);
          *reply.mutable_attr() = *node->attr;
          reply.mutable_attr()->set_atimeupdateneeded(false);
          return 0;
        });
  }

  c->onLocked<PermissionRequest, PermissionResponse>(
      kProgram, PermissionProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.fid(), false, &node)) return err;
        reply.set_access(Granted(*node, request.creds(), request.access()));
        return 0;
      });

  c->onLocked<GetRootRequest, GetRootResponse>(
      kProgram, GetRootProc, [c](auto& request, auto& reply, Call&) {
        const auto container = c->containers.find(request.cid());
        if (container == c->containers.end()) return ENODEV;
        FileTree::Root(c->volumes[container->second.volume].cids[0]).Put(reply.mutable_fid());
        return 0;
      });

  c->onLocked<CreateRequest, CreateResponse>(
      kProgram, CreateProc, [c](auto& request, auto& reply, Call& call) {
        return CreateEntry(c, request, reply, call, [&](Node* parent) {
          return c->tree.Create(*parent, FTRegular, parent->fid.cid);
        });
      });

  for (const int procedure : {MkdirProc, MkdirSUProc, S3CreateBucketDirProc}) {
    c->onLocked<MkdirRequest, MkdirResponse>(
        kProgram, procedure, [c, procedure](auto& request, auto& reply, Call& call) {
          return CreateEntry(c, request, reply, call, [&](Node* parent) {
            uint32_t cid = parent->fid.cid;
            if (c->options().spreadDirectories) {
              const auto& cids = c->volumes[c->containers.at(cid).volume].cids;
              cid = cids[parent->nextSerial % cids.size()];
            }
            Node* made = c->tree.Create(*parent, FTDirectory, cid);
            if (procedure == S3CreateBucketDirProc) made->attr->set_subtype(FSTDirS3Bucket);
            return made;
          });
        });
  }

  c->onLocked<SymlinkRequest, SymlinkResponse>(
      kProgram, SymlinkProc, [c](auto& request, auto& reply, Call& call) {
        return CreateEntry(c, request, reply, call, [&](Node* parent) {
          Node* made = c->tree.Create(*parent, FTSymlink, parent->fid.cid);
          made->target = request.symname();
          made->attr->set_size(made->target.size());
          made->attr->set_iskivosymlink(request.iskivosymlink());
          return made;
        });
      });

  c->onLocked<CreateDevRequest, CreateDevResponse>(
      kProgram, CreateDevProc, [c](auto& request, auto& reply, Call& call) {
        return CreateEntry(c, request, reply, call, [&](Node* parent) {
          Node* made = c->tree.Create(*parent, FTDevice, parent->fid.cid);
          made->attr->set_subtype(request.subtype());
          made->attr->set_majornumber(request.majornumber());
          made->attr->set_minornumber(request.minornumber());
          return made;
        });
      });

  c->onLocked<HardLinkRequest, HardLinkResponse>(
      kProgram, HardLinkProc, [c](auto& request, auto& reply, Call& call) {
        Node* directory;
        if (const int err = c->Reach(call, request.targetdirfid(), true, &directory)) return err;
        Node* node = c->tree.Find(request.sourcefid());
        if (!node) return ESTALE;
        if (!IsName(request.linkname())) return EINVAL;
        if (node->attr->type() == FTDirectory) return EPERM;
        if (!MayChange(*directory, request.creds())) return EACCES;
        if (c->tree.Child(*directory, request.linkname())) return EEXIST;
        c->tree.Link(directory, request.linkname(), node);
        *reply.mutable_postsourceattr() = *node->attr;
        *reply.mutable_posttargetdirattr() = *directory->attr;
        return 0;
      });

  c->onLocked<UnlinkRequest, UnlinkResponse>(
      kProgram, UnlinkProc, [c](auto& request, auto& reply, Call& call) {
        Node *parent, *child;
        if (const int err = FindEntry(c, request, call, &parent, &child)) return err;
        if (child->attr->type() == FTDirectory) return EISDIR;
        c->tree.Remove(c->tree.Unlink(parent, request.name()));
        *reply.mutable_postparentattr() = *parent->attr;
        return 0;
      });

  c->onLocked<RmdirRequest, RmdirResponse>(
      kProgram, RmdirProc, [c](auto& request, auto& reply, Call& call) {
        Node *parent, *child;
        if (const int err = FindEntry(c, request, call, &parent, &child)) return err;
        if (child->attr->type() != FTDirectory) return ENOTDIR;
        if (!child->entries.empty()) return ENOTEMPTY;
        c->tree.Remove(c->tree.Unlink(parent, request.name()));
        *reply.mutable_postparentattr() = *parent->attr;
        return 0;
      });

  c->onLocked<RenameRequest, RenameResponse>(
      kProgram, RenameProc,
      [c](auto& request, auto& reply, Call& call) { return Rename(c, request, reply, call); });

  c->onLocked<ReadlinkRequest, ReadlinkResponse>(
      kProgram, ReadlinkProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), false, &node)) return err;
        if (node->attr->type() != FTSymlink) return EINVAL;
        reply.set_symname(node->target);
        *reply.mutable_attr() = *node->attr;
        return 0;
      });

  c->onLocked<PathWalkPlusRequest, PathWalkPlusResponse>(
      kProgram, PathWalkPlusProc,
      [c](auto& request, auto& reply, Call& call) { return WalkPath(c, request, reply, call); });

  c->onLocked<ReaddirRequest, ReaddirResponse>(kProgram, ReaddirProc,
                                               [c](auto& request, auto& reply, Call& call) {
                                                 return ListDirectory(c, request, reply, call);
                                               });

  c->onLocked<GetPathForFidRequest, GetPathForFidResponse>(
      kProgram, GetPathForFidProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), false, &node)) return err;
        const auto& volume = c->volumes[c->containers.at(node->fid.cid).volume];
        const bool top = node->fid == FileTree::Root(volume.cids[0]) && volume.mount == Fid();
        reply.set_pathname(top ? "/" : PathOf(c, node));
        reply.set_volid(volume.id);
        return 0;
      });

  c->onLocked<SetXAttrRequest, SetXAttrResponse>(
      kProgram, SetXAttrProc, [c](auto& request, auto&, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), true, &node)) return err;
        node->xattrs[request.name()] = request.value();
        if (request.name() == kAces) node->attr->set_hasace(true);
        return 0;
      });

  c->onLocked<GetXAttrRequest, GetXAttrResponse>(
      kProgram, GetXAttrProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), false, &node)) return err;
        const auto found = node->xattrs.find(request.name());
        if (found == node->xattrs.end()) return ENOENT;
        reply.set_value(found->second);
        return 0;
      });

  c->onLocked<ListXAttrRequest, ListXAttrResponse>(
      kProgram, ListXAttrProc, [c](auto& request, auto& reply, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), false, &node)) return err;
        for (const auto& [name, value] : node->xattrs) reply.add_names(name);
        return 0;
      });

  c->onLocked<RemoveXAttrRequest, RemoveXAttrResponse>(
      kProgram, RemoveXAttrProc, [c](auto& request, auto&, Call& call) {
        Node* node;
        if (const int err = c->Reach(call, request.node(), true, &node)) return err;
        if (request.name() == kAces) node->attr->set_hasace(false);
        return node->xattrs.erase(request.name()) ? 0 : ENOENT;
      });

  c->onLocked<ContainerStatRequest, ContainerStatResponse>(
      kProgram, ContainerStatProc, [c](auto& request, auto& reply, Call&) {
        if (!c->containers.contains(request.cid())) return ENODEV;
        reply.set_nblocks(c->tree.CountPages(request.cid()));
        return 0;
      });
}

}  // namespace kivo::fs::standin
