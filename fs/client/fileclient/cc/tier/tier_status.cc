// Whether a file has data left on the file servers.
#include <algorithm>
#include <cstdio>

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

// Empties the list first, since GetOwnedBlockOffsets appends to it. The rounds of
// completelyOffloaded thus each see the ranges of one answer alone.
int ScanOwned(KivClient& client, const Fid& fid, OwnedBlocksScan* scan,
              std::vector<OwnedBlocks>* blocks) {
  blocks->clear();
  const int err = client.GetOwnedBlockOffsets(fid, scan, blocks);
  if (err != 0) {
    KTRACE(Client, Err, "CompletelyOffloaded: GetOwnedBlockOffsets failed with err %d for fid %s",
           err, fid.Text().c_str());
  }
  return err;
}

// Whether the gateway has any of the ranges' VCDs.
int IsVcdPresent(KivClient& client, const Fid& fid, uint64_t volId,
                 const std::vector<OwnedBlocks>& blocks, bool* isPresent) {
  tirngateway::IsVcdPresentRequest request;
  tirngateway::IsVcdPresentResponse response;
  request.set_volumeid(volId);
  Op op(client);
  if (int err = op.AddCredentials(request.mutable_creds())) {
    KTRACE(Client, Err, "CompletelyOffloaded: In setting creds %d", err);
    return err;
  }
  // One request carries the VCDs of all ranges, so a single one that is present settles the answer
  // for the lot.
  for (const OwnedBlocks& range : blocks) request.mutable_lvcdids()->MergeFrom(range.vcdlist());
  const int err = op.Wait(ops::SendReqToTIRNGw(op, fid, tirngateway::IsVcdPresentProc, request,
                                               &response, {}, request.mutable_creds()));
  // Both branches end in the same err. The status in the response only tells apart a gateway that
  // answered with a failure and a request that did not get through.
  if (err != 0 && response.status() != 0) {
    KTRACE(Client, Err, "Error in response of IsVcdPresentProc for vol %lu err %d", volId, err);
  } else if (err != 0) {
    KTRACE(Client, Err, "Error in sending request to gateway for volid %lu err(%d)", volId, err);
  }
  *isPresent = std::ranges::count(response.ispresent(), true) != 0;
  return err;
}

}  // namespace

// Makes one scan call and appends what it tells to *oBlks. It does not move scan->offset: a caller
// that sees hasMore has to set the next offset itself. On an error the list and the results in the
// scan stay as they were.
int Tiering::GetOwnedBlockOffsets(const Fid& offloadFid, OwnedBlocksScan* scan,
                                  std::vector<OwnedBlocks>* oBlks) {
  constexpr uint64_t kMaxRange = 16 << 20;
  ScanFileClustersRequest request;
  ScanFileClustersResponse response;
  if (scan->userCreds) {
    *request.mutable_creds() = *scan->userCreds;
  } else if (int err = client().AddCredentials(request.mutable_creds())) {
    KTRACE(Client, Err, "GetOwnedBlockOffsets, AddCredentials failed with err: %d", err);
    return err;
  }
  offloadFid.Put(request.mutable_fid());
  request.set_offset(scan->offset);
  request.set_foroffload(scan->forOffload);
  request.set_forrecall(!scan->forOffload);
  request.set_includeallblocks(scan->includeAllBlocks);
  request.set_isfileop(scan->userCreds != nullptr);
  if (int err = CallFileServer(client(), {FileClusterScanProc, "FileClusterScanProc", offloadFid},
                               &request, &response)) {
    KTRACE(Client, Err, "GetOwnedBlockOffsets failed with err %d for fid %s", err,
           offloadFid.Text().c_str());
    return err;
  }
  // Null at the start of each call, so no range is joined to one that an earlier call has left in
  // the list.
  OwnedBlocks* last = nullptr;
  for (const OwnedBlocks& range : response.ownedblocks()) {
    // A range is joined only if it starts where the last one ends and the sum stays within 16 MB.
    // 0+65536 and 65536+65536 become 0+131072; after a gap, or beyond 16777216 bytes, a new entry
    // begins. The sum is taken in 64 bits so that it cannot wrap.
    if (!last || last->offset() + last->len() != range.offset() ||
        uint64_t{last->len()} + range.len() > kMaxRange) {
      last = &oBlks->emplace_back(range);
      continue;
    }
    // MergeFrom appends repeated fields but overwrites single ones with those of the second range.
    // Offset and joined length are therefore worked out before it and set again after it.
    const uint64_t offset = last->offset();
    const uint32_t length = last->len() + range.len();
    last->MergeFrom(range);
    last->set_offset(offset);
    last->set_len(length);
  }
  scan->hasMore = response.hasmore();
  scan->hasVcds = response.hasvcds();
  if (response.has_primaryfid()) scan->primaryFid = response.primaryfid();
  return 0;
}

// A fid counts as offloaded when the first scan finds no owned blocks. For a mirror a second pass
// then asks the gateway, page by page, and the first VCD that is present turns the answer to
// false. *hasVcd is set only once a scan has succeeded.
int Tiering::completelyOffloaded(const Fid& fid, bool* offloaded, bool* hasVcd, bool isMirror,
                                 const CredentialsMsg* userCreds) {
  *offloaded = false;
  std::vector<OwnedBlocks> blocks;
  OwnedBlocksScan scan{.userCreds = userCreds};
  if (int err = ScanOwned(client(), fid, &scan, &blocks)) return err;
  *hasVcd = scan.hasVcds;
  *offloaded = blocks.empty();
  if (!isMirror || !*offloaded) return 0;

  // What a mirror has recalled lies with its gateway.
  uint64_t volId;
  if (int err = client().cidCache_->GetVolIdForCid(fid.cid, &volId)) {
    KTRACE(Client, Err, "Error in Getting volId for cid %u err %d", fid.cid, err);
    return err;
  }
  // The same scan is used again, now for recall. Its offset has not been moved yet, so this pass
  // starts at the beginning too.
  scan.forOffload = false;
  do {
    if (int err = ScanOwned(client(), fid, &scan, &blocks)) return err;
    *hasVcd = scan.hasVcds;
    if (blocks.empty()) break;
    const uint64_t next = blocks.back().offset() + blocks.back().len();
    // exchange stores the new offset and returns the old one. If one page ends at 131072 and the
    // next ends there again, 131072 >= 131072 gives EPROTO; without this the loop could go round
    // for ever.
    if (std::exchange(scan.offset, next) >= next) return EPROTO;
    bool isPresent = false;
    if (int err = IsVcdPresent(client(), fid, volId, blocks, &isPresent)) return err;
    *offloaded = !isPresent;
  } while (*offloaded && scan.hasMore);
  return 0;
}

int Tiering::TierStatus(const std::string& name, bool verbose, TierResult* result) {
  *result = {};
  const auto tell = [&](int status, std::string message, int error = 0) {
    printf("%s\n", message.c_str());
    result->message = std::move(message);
    result->error = error;
    return status;
  };
  // Taken once and handed to each scan as userCreds, which also marks the scans as file
  // operations. A failure here prints nothing and leaves the message empty.
  CredentialsMsg creds;
  if ((result->error = client().AddCredentials(&creds)) != 0) {
    KTRACE(Client, Err, "TierStatus, AddCredentials failed with err: %d", result->error);
    return diva::OP_FAIL;
  }
  InodeRef inode;
  if (int err = client().Open(name, &inode)) {
    return tell(diva::OP_FAIL, std::string("TierStatus failed, ") + STRERROR(err), err);
  }
  const KivClntFileAttr attr = inode->fattr();
  if (attr.fileType != FTRegular) {
    return tell(diva::INVALID_FILE, "Tiered status can be determined only for regular files.");
  }
  // With no byte to look at, the loop below would not run and the file would be said to have no
  // local data.
  if (attr.fileSize == 0) return tell(diva::FILE_EMPTY, "File empty.");
  bool isMirror;
  if (int err = client().cidCache_->IsMirror(inode->primaryFid_.cid, &isMirror)) {
    return tell(diva::OP_FAIL, "Unable to get volume properties", err);
  }

  if (verbose) printf("\tFID\tHas Local Data\n");
  bool allOffloaded = true;
  // Goes from chunk to chunk. The first one with local data settles the answer and ends the loop,
  // unless each fid is to be printed.
  for (uint64_t at = 0; at < attr.fileSize && (allOffloaded || verbose);
       at += NextPiece(attr.chunkSize, attr.dataInPrimaryFid, at, attr.fileSize - at).length) {
    Fid fid;
    bool pastEnd;
    if (int err = client().fidmap_->GetFidForOffset(*inode, at, false, &fid, nullptr, &pastEnd)) {
      KTRACE(Client, Err, "TierStatus failed for file %s, could not get fidmap", attr.name.c_str());
      return tell(diva::OP_FAIL, "TierStatus failed for file " + attr.name, err);
    }
    if (pastEnd) break;
    // Such a chunk has no container and so no local data; it leaves the answer as it is.
    if (fid.cid == 0) continue;
    bool offloaded, hasVcd;
    if (int err = completelyOffloaded(fid, &offloaded, &hasVcd, isMirror, &creds)) {
      return tell(diva::OP_FAIL, "Error determining status (" + std::to_string(err) + ')', err);
    }
    if (!hasVcd) return tell(diva::FILE_NOT_TIERED, "File is not on a tiered volume.");
    if (verbose) printf("%s\t\t%s\n", fid.Text().c_str(), offloaded ? "No" : "Yes");
    allOffloaded &= offloaded;
  }
  return allOffloaded ? tell(diva::NO_LOCAL_DATA, "File does not have local data.")
                      : tell(diva::HAS_LOCAL_DATA, "File has local data.");
}

}  // namespace kivo::fs
