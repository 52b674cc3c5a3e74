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
struct WriteOptions;

namespace ops {

// ---- These give a number of bytes, or a negative error

// FileRead sees to the access time first.
Task<int> FileRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                   bool* eof, ReadOptions options);
Task<int> FrontEndRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                       bool* eof, ReadOptions options);
// Of a file that is not open.
Task<int> FrontEndRead(Op& op, Fid fid, std::string name, uint64_t startOff,
                       std::span<const iovec> buffers, bool* eof, InodeRef* file,
                       ReadOptions options);
Task<int> WriteBuffered(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> data,
                        WriteOptions options);

// ---- These give 0 or an error

Task<int> DoWriteRPC(Op& op, Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                     std::span<const iovec> data, uint64_t offsetInPrimary, bool* releaseShmPages,
                     bool skipAttrUpdate = false, bool negatesNoServer = false);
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

}  // namespace ops
}  // namespace kivo::fs
