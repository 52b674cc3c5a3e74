// Snapshots, which have no contents, and the lists of what containers hold, in small pages.
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

// With pages this small, a list of three entries already takes two calls.
constexpr int kPage = 2;

// A name is unique within a container. Asking for it again makes nothing new: the reply describes
// the existing snapshot, with its stored verifier and not the request's, and goes out with EEXIST.
int Snap(StandInCluster& c, const SnapVolumeV2Request& request, SnapVolumeResponse& reply) {
  const uint32_t cid = request.rwrootcid();
  const StandInCluster::Volume* volume = c.FindVolume(request.volid(), "");
  if (!volume || volume->cids[0] != cid || request.snapname().empty()) return EINVAL;
  auto found = std::ranges::find_if(c.snapshots, [&](const auto& other) {
    return other.second.cid == cid && other.second.name == request.snapname();
  });
  const bool exists = found != c.snapshots.end();
  if (!exists) {
    // Each new snapshot uses up one stall. With snapshotsToStall at 1 the next one stays in
    // progress and the counter drops to 0, so the one after it does not.
    const bool inProgress = c.snapshotsToStall > 0;
    c.snapshotsToStall -= inProgress;
    const StandInCluster::Snapshot made{cid, request.snapname(), request.verifier(), inProgress};
    // Ids come from a counter and not from the map's size, so the id of a removed snapshot is not
    // given out again.
    found = c.snapshots.emplace(++c.lastSnapshot, made).first;
  }
  diva::SnapshotInfo* info = reply.mutable_snapshotinfo();
  info->set_snapshotid(found->first);
  info->set_snapshotname(found->second.name);
  info->set_verifier(found->second.verifier);
  info->set_snapshotinprogress(found->second.inProgress);
  return exists ? EEXIST : 0;
}

int RemoveSnapshot(StandInCluster& c, const diva::SnapshotRemoveRequest& request,
                   diva::SnapshotRemoveResponse&) {
  return c.snapshots.erase(request.snapshotid()) ? 0 : ENOENT;
}

int ListSnapshots(StandInCluster& c, const GetSnapshotListRequest& request,
                  GetSnapshotListResponse& reply) {
  SnapshotList* list = reply.mutable_snapshotlist();
  list->set_rwtxminvn(1);
  list->set_rwtxmaxvn(c.lastSnapshot);
  // The cookie is the last id listed, and the search starts after it. With snapshots 1, 2 and 3 of
  // one container, the first call lists 1 and 2 and stops at 3 without eod; the second starts at 3
  // and sets eod.
  for (auto i = c.snapshots.upper_bound(request.cookie().endsnapid()); i != c.snapshots.end();
       ++i) {
    if (i->second.cid != request.cid()) continue;
    if (list->snapshotinfo_size() == kPage) return 0;
    SnapCidInfo* info = list->add_snapshotinfo();
    info->set_snapid(i->first);
    info->set_snapcid(i->first);
    reply.mutable_cookie()->set_endsnapid(i->first);
  }
  reply.set_eod(true);
  return 0;
}

int ListInodesLight(StandInCluster& c, const ContainerGetInodesRequest& request,
                    ContainerGetInodesResponse& reply, Call& call) {
  // Registered through onCall, it takes the mutex and checks the container itself. Asking for
  // kChanges means that only the container's first server gives the list.
  std::lock_guard lock(c.mutex);
  const uint32_t cid = request.containerfid().cid();
  if (const int err = c.Reach(call, cid, kChanges)) return err;
  for (const Node* node : c.tree.NodesOf(cid, request.startinum())) {
    // The caller's count can shrink the page but not enlarge it. No cookie is set here, so the
    // caller continues by choosing the next startinum.
    if (reply.inode_size() == std::min<int64_t>(kPage, request.count())) return 0;
    MiniInodeMsg* inode = reply.add_inode();
    inode->set_cinum(node->fid.cinum);
    inode->set_uniq(node->fid.uniq);
    inode->set_itype(node->attr->type());
    inode->set_size(node->attr->size());
  }
  reply.set_eof(true);
  return 0;
}

int ListInodes(StandInCluster& c, const GetInodeAttributesRequest& request,
               GetInodeAttributesResponse& reply) {
  // The cookie names the last inode listed, hence the 1 added to start behind it.
  for (const Node* node : c.tree.NodesOf(request.cid(), request.cookie().inum() + 1)) {
    if (reply.inodelist().inodemetadata_size() == kPage) return 0;
    InodeMetadata* inode = reply.mutable_inodelist()->add_inodemetadata();
    inode->set_inum(node->fid.cinum);
    inode->set_uniq(node->fid.uniq);
    inode->mutable_attributes()->set_size(node->attr->size());
    reply.mutable_cookie()->set_inum(node->fid.cinum);
  }
  reply.set_eod(true);
  return 0;
}

}  // namespace

void ServeSnapshots(StandInCluster* c) {
  c->onContainer(SnapVolumeV2Proc, &SnapVolumeV2Request::rwrootcid, kChanges, Snap);
  c->onContainer(GetSnapshotListProc, &GetSnapshotListRequest::cid, kReads, ListSnapshots);
  c->onContainer(GetInodeAttributesProc, &GetInodeAttributesRequest::cid, kReads, ListInodes);
  c->onCall(ContainerGetInodesProc, ListInodesLight);
  c->onLocked(DivaProgramId, diva::SnapshotRemoveProc, RemoveSnapshot);
}

}  // namespace kivo::fs::standin
