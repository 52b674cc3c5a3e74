/*
 * Lists directories, tells which servers hold which bytes of a file, and gives the size of a name
 * container. For the places, the file is opened and its range cut into pieces that each lie in one
 * container; each piece then gets its fid and hosts. Whether masters can be found is remembered
 * from one piece to the next.
 */
#include "fs/client/fileclient/cc/inode/fidmap.h"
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
  // Not always inside the piece: one that starts in the first 64 KiB may be asked for by the byte
  // behind them.
  uint64_t where;
};
// With chunks of 256 MiB, 100 MiB from 200 MiB on give a piece of 56 MiB; the caller comes back
// for the other 44.
Piece FirstPiece(const KivClntFileAttr& file, uint64_t start, uint64_t left, bool usePrimaryFid) {
  // Returning early for a chunk size of 0 also keeps it out of the remainder below.
  const bool isWhole =
      file.chunkSize == 0 || (file.fileSize <= ClusterSize && file.dataInPrimaryFid);
  if (isWhole) return {left, start};
  const uint64_t inChunk = std::min(left, file.chunkSize - start % file.chunkSize);
  if (start >= ClusterSize || !file.dataInPrimaryFid) return {inChunk, start};
  // The first 64 KiB lie with the name, the rest of the first chunk does not.
  if (usePrimaryFid) return {std::min(left, ClusterSize - start), start};
  // Byte 0 would lead to the container of the name, so the whole chunk is placed by its first byte
  // behind the 64 KiB.
  return {inChunk, ClusterSize};
}

// Any copy can be read from: a missing master is no error. It clears *hasMasters, and no other is
// asked for, as each such question would go to the location service.
int FindServers(KivClient& client, uint32_t cid, bool* hasMasters, Block* block) {
  CidCache& cache = *client.cidCache_;
  if (*hasMasters) {
    const int err = cache.GetHostsPortsForCid(cid, &block->hosts, &block->ports, &block->master,
                                              &block->masterPort);
    // Only ENODEV leads to the second question, without a master; any other result is final.
    if (err != ENODEV) return err;
    *hasMasters = false;
  }
  return cache.GetHostsPortsForCid(cid, &block->hosts, &block->ports, nullptr, nullptr);
}

// Completes a block by a byte of it.
int Describe(KivClient& client, const Inode& inode, uint64_t where, bool needDiskBlocks,
             bool* hasMasters, Block* block) {
  // A cid of 0 means that the fid is not known yet. The caller has set it already for blocks that
  // stand for the name.
  if (block->fid.cid == 0) {
    if (int err = client.fidmap_->GetFidForOffset(inode, where, !Fidmap::IsUpdate, &block->fid)) {
      KTRACE(LibHdfsApiSupport, Err, "getBlockInfo failed for file %s, could not get fidmap",
             inode.name().c_str());
      return err;
    }
  }
  if (block->fid.cid != 0) {
    if (int err = FindServers(client, block->fid.cid, hasMasters, block)) return err;
  }
  // No container for this byte, or no hosts for it: the servers of the name are given instead.
  // This path ends here even on success, without asking for disk blocks.
  if (block->hosts.empty()) {
    const int err = FindServers(client, inode.primaryFid_.cid, hasMasters, block);
    if (err != 0)
      KTRACE(LibHdfsApiSupport, Err,
             "getBlockInfo failed for file %s, could not get primary's fidmap",
             inode.name().c_str());
    return err;
  }
  if (!needDiskBlocks) return 0;
  KivClntFileAttr attr;
  if (int err = client.GetAttr(block->fid, &attr)) {  // the place is worth telling all the same
    KTRACE(LibHdfsApiSupport, Err,
           "getBlockInfo: failed for file %s, Error %s( %d), Could not get attributes for fid at "
           "offset%llu",
           inode.name().c_str(), STRERROR(err), err, static_cast<unsigned long long>(where));
  }
  block->diskBlocks = attr.nblocks;
  return 0;
}

int BlocksOfRange(KivClient& client, const Inode& inode, uint64_t start, uint64_t left,
                  const BlockOptions& options, std::vector<Block>* blocks) {
  // A copy, so that size and layout stay the same for all pieces.
  const KivClntFileAttr file = inode.fattr();
  const bool isRegular = file.fileType == FTRegular;
  // With chunks of at most 64 KiB, the byte at 64 KiB belongs to another chunk, so the first one
  // has to be asked for by its own bytes.
  const bool usePrimaryFid =
      options.usePrimaryFid || (file.chunkSize <= ClusterSize && file.dataInPrimaryFid);
  const bool hasFirstBlock = start == 0 && usePrimaryFid && options.ofEmptyFile;
  if (isRegular && start >= file.fileSize && !hasFirstBlock) return ENODATA;

  bool isNameOnly = start < ClusterSize && !file.dataInPrimaryFid;
  bool hasMasters = true;
  while (blocks->size() < kMaxBlocks) {
    const Piece piece = FirstPiece(file, start, left, usePrimaryFid);
    // Added before it is complete: after an error the last block may lack its fid or hosts.
    Block& block = blocks->emplace_back(Block{start, piece.length});
    block.isNameOnly = isNameOnly;
    if (isNameOnly || !isRegular) block.fid = inode.primaryFid_;
    if (int err = Describe(client, inode, piece.where, options.needDiskBlocks, &hasMasters, &block))
      return err;
    if (!isRegular) return 0;
    // The block for the name takes up no bytes. The next round starts at the same offset, this
    // time for the data.
    if (std::exchange(isNameOnly, false)) continue;
    start += piece.length;
    left -= piece.length;
    // The range is not cut to the file size, so the last block may reach beyond the end. For 300
    // MiB in chunks of 256 MiB, read from 0, the blocks are 256 and 44 MiB; with usePrimaryFid the
    // first splits into 64 KiB and the rest.
    if (left == 0 || start >= file.fileSize) return 0;
  }
  return EFBIG;
}

}  // namespace

int readdirplus(const PathScope& scope, const std::string& path, const ReaddirOptions& options,
                std::vector<KivClntFileAttr>* entries) {
  Located directory;
  int failed = 0;
  const int err =
      WithStaleRetry(scope, path, &directory, {.needsAttr = false}, [&](const Located& found) {
        // A second try must not add to what the first one left.
        entries->clear();
        return failed = found.client->Readdir(found.fid, entries, options);
      });
  // Only an error of Readdir() itself is traced here, not one from finding the path.
  if (err == failed && IsFailure(scope, err)) {
    KTRACE(LibHdfsApiSupport, Err, "readdirplus failed for dir %s, error = %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int getBlockInfo(const PathScope& scope, const std::string& path, uint64_t start, uint64_t length,
                 const BlockOptions& options, std::vector<Block>* blocks) {
  Located file;
  InodeRef inode;
  int err = FollowClusters(scope, path, &file,
                           [&](KivClient& there, const std::string& name, std::string* trail) {
                             return there.Open(name, &inode, false, trail);
                           });
  if (IsFailure(scope, err))
    KTRACE(LibHdfsApiSupport, Err, "getBlockInfo failed, Could not open file %s", path.c_str());
  if (err != 0) return err;
  err = BlocksOfRange(*file.client, *inode, start, length, options, blocks);
  // A start at or behind the end is an ordinary answer, and not traced.
  if (IsFailure(scope, err) && err != ENODATA) {
    KTRACE(LibHdfsApiSupport, Err, "getBlockInfo failed for file %s, error %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

// Gives 0 on failure too, so callers cannot tell an error from an empty container.
uint64_t getNameContainerSize(const PathScope& scope, const std::string& path) {
  Located file;
  uint64_t size = 0;
  const LocateOptions options{.resolveLast = false, .needsAttr = false};
  const int err = WithStaleRetry(scope, path, &file, options, [&](const Located& found) {
    return found.client->GetNameContainerSize(found.fid, &size);
  });
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "getNameContainerSize failed for file %s, error %s(%d)",
           path.c_str(), STRERROR(err), err);
  }
  return err == 0 ? size : 0;
}

}  // namespace kivo::fs
