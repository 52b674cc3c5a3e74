// The client's operations on the contents of files, with a callback. They do what their namesakes
// in data/file_data.h do, in the name of `creds` or else of the calling thread. All that they are
// given stays until the callback, which comes on the file's queue or inside the call.
#pragma once

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/data/data_ops.h"

namespace kivo::fs {

class AsyncData : public Capability<AsyncData> {
 public:
  // These call back with the number of bytes, or a negative error. Unlike YormComms::FileRead, the
  // reads leave the access time alone.
  void FrontEndRead(Inode& inode, uint64_t startOff, std::span<const iovec> buffers, bool* eof,
                    const ReadOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                    void* cbArg, Op* wa);
  void FrontEndRead(const Fid& fid, const std::string& name, uint64_t startOff,
                    std::span<const iovec> buffers, bool* eof, InodeRef* file,
                    const ReadOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                    void* cbArg, Op* wa);
  void WriteBufferedAsync(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                          const WriteOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                          void* cbArg, Op* wa);

  // Always on the file's queue. The error is negative when no server was found.
  void DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                  std::span<const iovec> data, uint64_t offsetInPrimary, bool* releaseShmPages,
                  bool skipAttrUpdate, CallbackFunc cb, void* cbArg, Op* wa);

  void AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff, uint64_t length,
                  const AdviseOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                  void* cbArg, Op* wa);
  // One request for a range of a fid, whose result is the server's.
  void AdviseFid(const Fid& fid, uint64_t offset, uint64_t lenToAdvise, bool needsToBeCached,
                 const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, Op* wa);

  // A read and a write that run on the file's queue while the caller waits, in any process.
  [[nodiscard]] int ReadRPCSyncWrapper(Inode& inode, uint64_t startOff,
                                       std::span<const iovec> buffers, bool* eof,
                                       const ReadOptions& options = {});
  [[nodiscard]] int DoWriteRPCSyncWrapper(Inode& inode, WriteFileRequest* request,
                                          bool allPagesFromShm, std::span<const iovec> data,
                                          uint64_t offsetInPrimary, bool* releaseShmPages,
                                          bool skipAttrUpdate);
};

}  // namespace kivo::fs
