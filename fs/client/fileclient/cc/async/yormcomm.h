// Requests to file servers with a callback, for daemons and the object store. All that an entry is
// given stays until its one callback; without `creds` it acts for the calling thread.
#pragma once

#include "fs/client/fileclient/cc/base/exchange.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/data/data_ops.h"

namespace kivo::fs {

enum FileCompressionType : int;

class YormComms {
 public:
  static uint32_t GetYormCpuQid(uint32_t hash) { return fs::GetYormCpuQid(hash); }

  // ==== Any request (yormcomm.cc). The callback comes on the request's queue, never in the call.

  // To a server of the fid's container, with the usual retries. Calls back with 0 or the reply's
  // status, an error of the transport, or the negated error of finding a server.
  static void SendRequestToYorm(KivClient& client, const Fid& fid, uint16_t progId, uint16_t procId,
                                const google::protobuf::MessageLite* req,
                                google::protobuf::MessageLite* resp, bool isUpdate,
                                uint32_t dispatchQid, bool forceSoftMount, CallbackFunc cb,
                                void* cbArg, YormRequestWA* wa);
  // The same in bytes, on the fid's queue. It is tried as on a hard mount, whatever is asked for.
  static void SendRequestToYorm(KivClient& client, const Fid& fid, uint16_t progId, uint16_t procId,
                                const void* reqBuf, int reqLen, CopyCallbackFunc respCopyCb,
                                void* respCopyCbArg, bool forceSoftMount, CallbackFunc cb,
                                void* cbArg, YormRequestWA* wa);
  // Once, to the monitor or the object index of this host; the reply is the caller's to judge.
  static void SendRequestToLocalService(KivClient& client, uint16_t port, uint16_t progId,
                                        uint16_t procId, const void* reqBuf, int reqLen,
                                        CopyCallbackFunc respCopyCb, void* respCopyCbArg,
                                        CallbackFunc cb, void* cbArg, YormRequestWA* wa);

  // Of requests in bytes: whether one has to go to the master, and the status of its reply. EPROTO
  // for a malformed one, EPROTONOSUPPORT for a procedure that is not known here.
  static bool IsUpdateOp(uint16_t progId, uint16_t procId);
  static bool FileServerIsUpdateOp(uint16_t procId);
  static bool DBServerIsUpdateOp(uint16_t procId);
  static int GetStatus(uint16_t progId, uint16_t procId, int respBufLen, uint8_t* respBuf);
  static int FileServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf);
  static int DBServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf);

  // ==== Files and their chunks (chunks.cc), as in data/data_ops.h. The callback comes on the
  // file's queue, or the one named, or inside the call when nothing was sent.

  // AsyncNames::Open, in the name of the calling thread.
  static void OpenFid(KivClient& client, const Fid& fid, bool failIfNotRegular, InodeRef* inode,
                      CallbackFunc cb, void* cbArg, Op* wa);

  // Calls back with the number of bytes, or a negative error.
  static void FileRead(KivClient& client, Inode& inode, uint64_t startOff,
                       std::span<const iovec> buffers, bool* eof, const ReadOptions& options,
                       const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, FileReadWA* wa);

  // Of the primary fid, else of the inode.
  static void FetchFidsForChunks(KivClient& client, const Inode* inode, const Fid* primaryFid,
                                 uint64_t chunkIndex, std::span<Fid> fids, bool* eof,
                                 uint64_t* bitmap, uint32_t dispatchQid,
                                 const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                 FetchFidsWA* wa);
  static void AllocateFid(KivClient& client, const Inode& inode, uint64_t chunkIndex, Fid* newFid,
                          uint32_t dispatchQid, const CredentialsMsg* creds, CallbackFunc cb,
                          void* cbArg, AllocateFidWA* wa);
  static void GetFidForIndex(KivClient& client, const Inode& inode, uint64_t idx, Fid* fid,
                             CallbackFunc cb, void* cbArg, GetFidForIndexWA* wa);

  // Syncs the file of `fid`, else the inode's, once its writes with a callback are in the buffers.
  // Without an inode, a fid that is no regular file's is synced alone. The attributes are those of
  // all fids together, see SyncOptions::foldAttrs.
  static void SyncFileAndConfirm(KivClient& client, Inode* inode, const Fid* fid,
                                 const SyncOptions& options, AttrMsg* respAttr, CallbackFunc cb,
                                 void* cbArg, SyncFileWA* wa);
  // A regular file or a filelet without a name, which a sync has to confirm.
  static void CreateDangling(KivClient& client, uint32_t cid, const Fid* parent, FileType ftype,
                             FileSubType fsubtype, FileCompressionType compressType,
                             int64_t chunkIdx, int64_t chunkSize, Fid* retFid, uint64_t* retSnapId,
                             CallbackFunc cb, void* cbArg, CreateDanglingWA* wa);
  static void ImportFileChunks(KivClient& client, Inode& inode, std::span<const Fid> fids,
                               uint64_t chunkSize, CallbackFunc cb, void* cbArg,
                               ImportFileChunksWA* wa);
};

}  // namespace kivo::fs
