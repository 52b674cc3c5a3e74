// Which fids the chunks of a file have, asked of the server that holds the file.
#include <algorithm>

#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

int FileData::FetchFidsForChunks(const Inode& inode, uint64_t chunkIndex, std::span<Fid> fids,
                                 uint64_t* bitmap) {
  GetFidMapRequest request;
  GetFidMapResponse response;
  inode.primaryFid_.Put(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_nchunks(fids.size());
  if (int err = CallFileServer(client(), {GetFidMapProc, "GetFidMapProc", inode.primaryFid_},
                               &request, &response)) {
    KTRACE(Client, Err, "Getfidmap failed for file %s, rpc error %s(%d) for fid %s",
           inode.name().c_str(), STRERROR(err), err, inode.primaryFid_.Text().c_str());
    return err;
  }
  const size_t count = std::min<size_t>(fids.size(), response.fid_size());
  for (size_t i = 0; i < count; ++i) {
    fids[i] = response.fid(i);
    *bitmap |= uint64_t{1} << i;
  }
  for (const SnapMapEntry& entry : response.snapmap()) {
    client().cidCache_->AddSnapMapEntry(entry.snapcid(), entry.rwcid());
  }
  return 0;
}

int FileData::AllocateFid(const Inode& inode, uint64_t chunkIndex, Fid* fid) {
  AllocateFidRequest request;
  AllocateFidResponse response;
  inode.primaryFid_.Put(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_checkpermsforowner(!client().isFuseClient_);
  request.set_evenlyspreaddata(confEvenlySpreadData);
  request.set_ipv6support(true);
  request.set_iptype(client().getIPType());
  int err = CallFileServer(client(), {AllocateFidProc, "AllocateFidProc", inode.primaryFid_, true},
                           &request, &response);
  if (err == 0 && response.fid().cid() == 0) err = EIO;
  if (err != 0) {
    KTRACE(Client, Err, "AllocateFid failed, File %s, error %s(%d), primaryFid %s",
           inode.name().c_str(), STRERROR(err), err, inode.primaryFid_.Text().c_str());
    return err;
  }
  *fid = response.fid();
  if (response.has_cinfo()) {
    client().cidCache_->AddContainerInfo(fid->cid, response.cinfo(), "AllocateFid");
  }
  return 0;
}

int FileData::GetFidMap(const Inode& inode, uint64_t start, std::vector<std::string>* hostnames,
                        std::vector<uint16_t>* ports) {
  Fid fid;
  if (int err = client().fidmap_->GetFidForOffset(inode, start, !Fidmap::IsUpdate, &fid))
    return err;
  if (fid.cid == 0) return 0;
  return client().cidCache_->GetHostsPortsForCid(fid.cid, hostnames, ports, nullptr, nullptr);
}

int FileData::GetIdxFid(const Inode& inode, uint64_t index, Fid* fid) {
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  const bool dataInPrimaryFid = inode.fattr(&KivClntFileAttr::dataInPrimaryFid);
  if (index == 0 && dataInPrimaryFid) {
    *fid = inode.primaryFid_;
    return 0;
  }
  if (chunkSize == 0 && (index > 1 || (index == 1 && dataInPrimaryFid))) return ENOENT;
  *fid = {};
  bool eof = false;
  const int err =
      client().fidmap_->GetFidForOffset(inode, index * chunkSize, false, fid, nullptr, &eof);
  return err == 0 && eof ? ENOENT : err;
}

int FileData::PunchHole(const Fid& fid, uint32_t sClusterIdx, uint32_t eClusterIdx,
                        KivClntFileAttr* attr) {
  if (eClusterIdx < sClusterIdx) return EINVAL;
  PunchHoleRequest request;
  PunchHoleResponse response;
  fid.Put(request.mutable_fid());
  request.set_start(sClusterIdx * ClusterSize);
  request.set_length((uint64_t{eClusterIdx} - sClusterIdx + 1) * ClusterSize);
  request.set_disize(0);
  request.set_tillend(false);
  request.set_updatesize(false);
  if (int err = CallFileServer(client(), {PunchHoleProc, "PunchHoleProc", fid, true}, &request,
                               &response)) {
    return err;
  }
  GetAttrFromMsg(response.attr(), attr);
  return 0;
}

}  // namespace kivo::fs
