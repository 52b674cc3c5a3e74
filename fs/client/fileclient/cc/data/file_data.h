// The client's operations on the contents of files, for threads that wait.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/data/data_ops.h"
#include "fs/client/fileclient/cc/data/options.h"

namespace kivo::fs {

class AdviseFileRequest;
class AttrMsg;
class Inode;
class InodeRef;
class RpcBinding;
class WriteFileRequest;
enum AdviseFileType : int;
struct WriteOptions;

class FileData : public Capability<FileData> {
 public:
  // Reads a range of a file into the buffers, up to the end of the file as the client knows it.
  // What is still buffered of it is not seen: see Inode::CheckIfReadOverlapsWrite. Returns how many
  // bytes there were, or a negative error; `eof` tells that the file ended before the buffers did.
  [[nodiscard]] int ReadRPC(Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                            bool* eof, const ReadOptions& options = {});
  // The same for a file that is not open: that of a fid, or with a name the one in the directory
  // `fid`. The first answer tells what it is, so that `file` comes with the bytes.
  [[nodiscard]] int ReadRPC(const Fid& fid, const std::string& name, uint64_t startOff,
                            std::span<const iovec> buffers, bool* eof, InodeRef* file,
                            const ReadOptions& options = {});
  // Takes bytes for a place in the file; they reach the servers in the background. Returns how many
  // there were, or a negative error, also that of earlier bytes.
  [[nodiscard]] int WriteBuffered(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                                  const WriteOptions& options);
  // Sends what is buffered and has all servers write it to their disks. Nothing is durable unless
  // it returns 0. What users were refused is for their open files to tell.
  [[nodiscard]] int SyncFileAndConfirm(Inode& inode, const SyncOptions& options = {},
                                       AttrMsg* respAttr = nullptr);
  // The same for one fid, and what its server has already.
  [[nodiscard]] int SyncFileAndConfirm(const Fid& fid, const SyncOptions& options = {},
                                       AttrMsg* respAttr = nullptr);
  // What the servers have already of all of a file.
  [[nodiscard]] int SyncFile(const Inode& inode);
  // Frees whole clusters of a fid, the last one included.
  [[nodiscard]] int PunchHole(const Fid& fid, uint32_t sClusterIdx, uint32_t eClusterIdx,
                              KivClntFileAttr* attr);
  // Tells the servers that a range will be read soon, or no more. Without a length it ends with the
  // file; with `adviseFid` it is one of the file's own fid. The second sends a request as it is.
  [[nodiscard]] int AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff,
                               uint64_t length, bool adviseFid = false);
  [[nodiscard]] int AdviseFidForRanges(uint32_t rwCid, AdviseFileRequest* request);

  // Files without a name. The server deletes one two hours after it was made, unless it is
  // confirmed by then, by this or by a sync.
  [[nodiscard]] int CreateDanglingWithTimeout(uint32_t cid, const DanglingOptions& options,
                                              Fid* made);
  [[nodiscard]] int CreateConfirm(const Fid& fid);
  [[nodiscard]] int DeleteDangling(const Fid& fid, uint64_t minSnapId);

  // The parts of erasure-coded stripes. With `alloc` the server chooses the fids, else it makes
  // those given. Some may fail: the outputs tell how many did not, and why the first of them did.
  [[nodiscard]] int CreateStripelets(uint32_t cid, std::span<Fid> fids, bool alloc, uint32_t* made,
                                     uint32_t* firstFailureStatus);
  [[nodiscard]] int DeleteStripelets(std::span<Fid> fids, uint32_t* deleted,
                                     uint32_t* firstFailureStatus);
  // Stripes, of a tiering gateway.
  [[nodiscard]] int ECAllocStripe(RpcBinding* gateway, uint32_t cgId, std::span<Fid> stripes,
                                  uint32_t* made);
  [[nodiscard]] int ECDeleteStripe(RpcBinding* gateway, uint32_t cgId,
                                   std::span<const Fid> stripes);

  // Lets go of a file. With `flush`, returns when the servers have all that was written, and the
  // error if they have not.
  int Close(InodeRef inode, bool flush = true);
  // Sends what is buffered of a file; the second does not wait for it.
  int FlushBuffers(const Fid& fid);
  int FlushBuffersNoWait(Inode& inode);
  // For a file that is about to be cut, or was cut by somebody else: what is remembered of the
  // bytes behind its new end counts no more. The second also takes over the size.
  int FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize);
  void LocalTruncate(const Fid& fid, uint64_t filesize);

  // Sends the bytes of a write buffer, for a place in the file. They lie in shared memory if
  // `allPagesFromShm`; when `releaseShmPages` is cleared, a server may read them still.
  [[nodiscard]] int DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                               std::span<const iovec> data, uint64_t offsetInPrimary,
                               bool* releaseShmPages);
  // Asks for the fids of up to 64 chunks, and sets a bit for each that the file has. That of a hole
  // has no container.
  [[nodiscard]] int FetchFidsForChunks(const Inode& inode, uint64_t chunkIndex, std::span<Fid> fids,
                                       uint64_t* bitmap);
  // The hosts and ports of the servers that hold a byte of the file. None for a hole.
  [[nodiscard]] int GetFidMap(const Inode& inode, uint64_t start,
                              std::vector<std::string>* hostnames, std::vector<uint16_t>* ports);
  // The fid of a chunk. ENOENT for a chunk that the file does not have.
  [[nodiscard]] int GetIdxFid(const Inode& inode, uint64_t index, Fid* fid);
  // The fid of a chunk that is to be written, made if there is none.
  [[nodiscard]] int AllocateFid(const Inode& inode, uint64_t chunkIndex, Fid* fid);
};

}  // namespace kivo::fs
