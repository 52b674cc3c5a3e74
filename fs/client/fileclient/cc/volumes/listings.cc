// The containers of a volume, and what is in them.
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {

// Writes *size in either case, as 0 after an error. The server counts in blocks, which are turned
// into bytes here.
int Volumes::GetNameContainerSize(const Fid& fid, uint64_t* size) {
  ContainerStatRequest request;
  ContainerStatResponse response;
  request.set_cid(fid.cid);
  const int err =
      CallFileServer(client(), {ContainerStatProc, "ContainerStatProc", fid}, &request, &response,
                     [&] { return "ContainerStatProc cid:" + std::to_string(fid.cid); });
  *size = err == 0 ? response.nblocks() * BlockSize : 0;
  return err;
}

// *eof is true only if the server has no more and everything it sent fitted. With room for 10 and
// an answer of 12 inodes, 10 are handed over and *eof is false, so that the caller comes back for
// the other two.
int Volumes::GetInodesLight(uint32_t cid, uint64_t startInum, uint32_t* count, bool* eof,
                            MiniInodeMsg* inodeMsg) {
  const FsCall call{ContainerGetInodesProc, "ContainerGetInodesProc", {cid, 0, 0}, true};
  ContainerGetInodesRequest request;
  ContainerGetInodesResponse response;
  call.fid.Put(request.mutable_containerfid());
  request.set_startinum(static_cast<uint32_t>(startInum));
  request.set_count(*count);
  request.set_islight(true);
  const auto describe = [&] { return "ContainerGetInodesProc for cid " + std::to_string(cid); };
  if (int err = CallFileServer(client(), call, &request, &response, describe)) {
    KTRACE(Client, Err, " ContainerGetInodesProc failed with err %d for cid %u", err, cid);
    return err;
  }
  *count = CopyBounded(response.inode(), std::span(inodeMsg, *count));
  *eof = response.eof() && static_cast<int>(*count) == response.inode_size();
  return 0;
}

int Volumes::GetInodes(uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie, bool* eof,
                       InodeListMsg* inodeMsg) {
  GetInodeAttributesRequest request;
  GetInodeAttributesResponse response;
  request.set_cid(cid);
  request.set_snapcid(snapCid);
  // A null cookie, or one without an inum, is not sent, which asks for the first page.
  if (cookie && cookie->has_inum()) *request.mutable_cookie() = *cookie;
  const FsCall call{GetInodeAttributesProc, "GetInodeAttributesProc", {cid, 0, 0}};
  int err = CallFileServer(client(), call, &request, &response, [&] {
    return "GetInodeAttributesProc for cid " + std::to_string(cid) + ", snapCid " +
           std::to_string(snapCid);
  });
  // A page that is not the last must bring a cookie that differs from the one sent. Otherwise a
  // caller that loops until *eof would get the same page for ever.
  const bool movesOn = response.cookie().has_inum() && response.cookie().SerializeAsString() !=
                                                           request.cookie().SerializeAsString();
  if (err == 0 && !response.eod() && !movesOn) err = EPROTO;
  if (err != 0) {
    KTRACE(Client, Err, " GetInodeAttributes failed with err %d for cid %u, snapCid %u", err, cid,
           snapCid);
    return err;
  }
  inodeMsg->Clear();
  // Takes the records over without copying them. The message was cleared before, so nothing from
  // an earlier page remains.
  inodeMsg->mutable_inodemetadata()->Swap(response.mutable_inodelist()->mutable_inodemetadata());
  if (cookie) *cookie = response.cookie();
  *eof = response.eod();
  return 0;
}

int Volumes::GetContainerList(int volId, bool needTirnGwInfo, int* cntrs, int* numCntrs,
                              diva::ContainersInfo* allContainers, int* startContainerId,
                              bool* hasMoreContainers) {
  // A page without room could never move on.
  if (*numCntrs < 1) return EINVAL;
  diva::VolumeContainersMapRequest request;
  diva::VolumeContainersMapResponse response;
  request.set_volumeid(volId);
  request.set_startcontainerid(*startContainerId);
  request.set_numcontainers(*numCntrs);
  if (needTirnGwInfo) request.set_needtirngwinfo(true);
  if (int err =
          TIRNGwSendReqToDIVA(diva::VolumeContainersMapProc, request, &response, needTirnGwInfo)) {
    return err;
  }
  // The server may send more than was asked for. What does not fit is left out here and counts as
  // more to come, and the next page starts right after the last container that was taken.
  const int count = std::min(*numCntrs, response.containers_size());
  const bool hasMore = response.hasmorecontainers() || count < response.containers_size();
  int next = *startContainerId;
  // With the ids 2049 and 2053 the next page starts at 2054. The bound keeps the addition from
  // overflowing: a last id of INT_MAX gives INT_MAX again.
  if (count > 0) next = std::min(response.containers(count - 1).containerid(), INT_MAX - 1) + 1;
  // Catches an empty page that promises more, and ids that do not pass the start. It stands before
  // the first output is written, so a refused page leaves the caller's values as they were.
  if (hasMore && next <= *startContainerId) return EPROTO;

  for (int i = 0; i < count; ++i) {
    if (needTirnGwInfo) {
      // The record is swapped into a new, empty element, which saves a copy; `response` is not
      // read for it again.
      allContainers->add_containers()->Swap(response.mutable_containers(i));
    } else {
      cntrs[i] = response.containers(i).containerid();
    }
  }
  *numCntrs = count;
  *startContainerId = next;
  *hasMoreContainers = hasMore;
  return 0;
}

// A cid that is not a snapshot's comes back at once, without a request. Since 0 is returned for
// every failure, *errp tells the reason: that of the credentials or of the request, or ENOENT when
// the answer names no such container.
uint32_t Volumes::GetRWContainerId(uint32_t cid, int* errp) {
  *errp = 0;
  if (!IsSnapCid(cid)) return cid;
  diva::ContainerLookupRequest request;
  diva::ContainerLookupResponse response;
  request.add_containerid(static_cast<int32_t>(cid));
  request.set_ipv6support(true);
  *errp = client().AddCredentials(request.mutable_creds());
  if (*errp == 0) *errp = TIRNGwSendReqToDIVA(diva::ContainerLookupProc, request, &response, false);
  if (*errp != 0) {
    KTRACE(Client, Err, "ContainerLookupProc failed with err %d, cid: %u", *errp, cid);
    return 0;
  }
  if (!response.containers().empty() && response.containers(0).has_rwcontainerid()) {
    return response.containers(0).rwcontainerid();
  }
  *errp = ENOENT;
  return 0;
}

// Waits in the calling thread for the task to end. That keeps `op`, `request` and `response`,
// which the task uses by reference, alive for as long as it needs them.
int Volumes::TIRNGwSendReqToDIVA(uint16_t procedure, const google::protobuf::MessageLite& request,
                                 google::protobuf::MessageLite* response, bool needsMaster) {
  Op op(client());
  return op.Wait(
      client().cidCache_->TIRNGwSendReqToDIVA(op, procedure, request, response, needsMaster));
}

}  // namespace kivo::fs
