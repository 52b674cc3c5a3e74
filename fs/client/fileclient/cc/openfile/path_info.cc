#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// Any file may claim to be of any size.
constexpr size_t kMaxBlocks = 1 << 20;

// How much of `left` bytes at `start` lies in one place, and a byte by which to ask for the place.
struct Piece {
  uint64_t length;
  uint64_t where;
};
Piece FirstPiece(const KivClntFileAttr& file, uint64_t start, uint64_t left, bool usePrimaryFid) {
  const bool isWhole =
      file.chunkSize == 0 || (file.fileSize <= ClusterSize && file.dataInPrimaryFid);
  if (isWhole) return {left, start};
  const uint64_t inChunk = std::min(left, file.chunkSize - start % file.chunkSize);
  if (start >= ClusterSize || !file.dataInPrimaryFid) return {inChunk, start};
  // The first 64 KiB lie with the name, the rest of the first chunk does not.
  if (usePrimaryFid) return {std::min(left, ClusterSize - start), start};
  return {inChunk, ClusterSize};
}

int HostsOfRange(KivClient& client, const Inode& inode, uint64_t start, uint64_t left,
                 bool usePrimaryFid, BlockHosts* blocks) {
  std::vector<std::string> primaryHosts;
  std::vector<uint16_t> ports;
  if (int err = client.cidCache_->GetHostsPortsForCid(inode.primaryFid_.cid, &primaryHosts, &ports,
                                                      nullptr, nullptr)) {
    return err;
  }
  const KivClntFileAttr file = inode.fattr();
  if (file.fileType != FTRegular) {
    blocks->push_back(primaryHosts);
    return 0;
  }
  if (start >= file.fileSize) return EINVAL;
  left = std::min(left, file.fileSize - start);
  usePrimaryFid = usePrimaryFid || file.chunkSize <= ClusterSize;
  do {
    if (blocks->size() == kMaxBlocks) return EFBIG;
    const Piece piece = FirstPiece(file, start, left, usePrimaryFid);
    std::vector<std::string> hosts;
    if (int err = client.GetFidMap(inode, piece.where, &hosts, &ports)) return err;
    blocks->push_back(hosts.empty() ? primaryHosts : std::move(hosts));
    start += piece.length;
    left -= piece.length;
  } while (left > 0);
  return 0;
}

}  // namespace

int readdirplus(const ClientLease& client, const std::string& path, const ReaddirOptions& options,
                std::vector<KivClntFileAttr>* entries) {
  Located directory;
  return WithStaleRetry(client, path, &directory, {.needsAttr = false}, [&](const Located& found) {
    entries->clear();
    return found.client->Readdir(found.fid, entries, options);
  });
}

int getBlockInfo(const ClientLease& client, const std::string& path, uint64_t start,
                 uint64_t length, bool usePrimaryFid, BlockHosts* blocks) {
  Located file;
  InodeRef inode;
  int err = FollowClusters(client, path, &file,
                           [&](KivClient& there, const std::string& name, std::string* trail) {
                             return there.Open(name, &inode, false, trail);
                           });
  if (err == 0) err = HostsOfRange(*file.client, *inode, start, length, usePrimaryFid, blocks);
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "getBlockInfo failed for file %s, error %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

uint64_t getNameContainerSize(const ClientLease& client, const std::string& path) {
  Located file;
  uint64_t size = 0;
  const LocateOptions options{.resolveLast = false, .needsAttr = false};
  const int err = WithStaleRetry(client, path, &file, options, [&](const Located& found) {
    return found.client->GetNameContainerSize(found.fid, &size);
  });
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "getNameContainerSize failed for file %s, error %s(%d)",
           path.c_str(), STRERROR(err), err);
  }
  return err == 0 ? size : 0;
}

}  // namespace kivo::fs
