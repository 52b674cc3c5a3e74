// The operations on the contents of files, as tasks (base/op.h). FileData (file_data.h) has them
// for threads that wait and tells what they do; async/ has them with a callback.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/data/options.h"

namespace kivo::fs {

class AttrMsg;
class Inode;
class InodeRef;
class WriteFileRequest;
enum AdviseFileType : int;
struct WriteOptions;

namespace ops {

// ---- These give a number of bytes, or a negative error

// FileRead sees to the access time first, and also reads what lies in a tier. FrontEndRead ends
// there, with kErrTieredVolume.
Task<int> FileRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                   bool* eof, ReadOptions options);
Task<int> FrontEndRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                       bool* eof, ReadOptions options);
// Of a file that is not open.
Task<int> FrontEndRead(Op& op, Fid fid, std::string name, uint64_t startOff,
                       std::span<const iovec> buffers, bool* eof, InodeRef* file,
                       ReadOptions options);
Task<int> ReadFid(Op& op, FidRead read, std::span<const iovec> buffers);
Task<int> WriteBuffered(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> data,
                        WriteOptions options);

// ---- These give 0 or an error

// For a read up to `last` whose server has no bytes from `from` on. It may know only what was
// written under the fid of a chunk. Or somebody has cut the file, or this client's own bytes have
// come since. If `sureEnd` is set behind `from`, the file goes on up to there: what a server still
// does not have when it is asked again is a hole.
Task<int> FindSureEnd(Op& op, Inode& inode, uint64_t from, uint64_t last, uint64_t* sureEnd);
Task<int> DoWriteRPC(Op& op, Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                     std::span<const iovec> data, uint64_t offsetInPrimary, bool* releaseShmPages,
                     bool skipAttrUpdate = false, bool negatesNoServer = false);
// What a server answers to a piece does not count. Nor, for a thread that waits, a chunk whose fid
// can't be had.
Task<int> AdviseFile(Op& op, const Inode& inode, AdviseFileType type, uint64_t startOff,
                     uint64_t length, AdviseOptions options);
// One piece, sent once.
Task<int> AdvisePiece(Op& op, Fid fid, AdviseFileType type, uint64_t offset, uint64_t length,
                      AdviseOptions options);
// The same, tried again as other requests are.
Task<int> AdviseFid(Op& op, Fid fid, uint64_t offset, uint64_t length, bool needsToBeCached);
Task<int> Close(Op& op, InodeRef inode, bool flush = true);

Task<int> SyncFileAndConfirm(Op& op, Inode& inode, SyncOptions options, AttrMsg* respAttr);
Task<int> SyncFileAndConfirm(Op& op, Fid fid, SyncOptions options, AttrMsg* respAttr);
Task<int> SyncFile(Op& op, const Inode& inode);

// The inode, if any, is for log lines. The bitmap tells of the first 64 fids only.
Task<int> FetchFidsForChunks(Op& op, const Inode* inode, Fid primaryFid, uint64_t chunkIndex,
                             std::span<Fid> fids, uint64_t* bitmap, bool* eof = nullptr);
Task<int> AllocateFid(Op& op, const Inode& inode, uint64_t chunkIndex, Fid* fid);
Task<int> GetFidForIndex(Op& op, const Inode& inode, uint64_t index, Fid* fid);
// Makes the files `fids` the chunks of the file, in their order. Nothing is undone after a failure.
// EPERM when the file does not take the chunk size.
Task<int> ImportFileChunks(Op& op, Inode& inode, std::span<const Fid> fids, uint64_t chunkSize);

Task<int> CreateDangling(Op& op, uint32_t cid, DanglingOptions options, Fid* made);
Task<int> DeleteDangling(Op& op, Fid fid, uint64_t minSnapId);

}  // namespace ops
}  // namespace kivo::fs
