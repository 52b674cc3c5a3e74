/*
 * Starts the coroutines of `ops` that read, write and advise on the queue that belongs to the
 * file's fid. The callback forms first enter the caller's Op with the client, the credentials and
 * the callback, and only then start the task, which works on that same Op. If entering fails they
 * return at once and start nothing. The forms that wait build an Op on their own stack and block
 * until the task is done, so what they lend to it stays valid.
 */
#include "fs/client/fileclient/cc/async/async_data.h"

#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

void AsyncData::FrontEndRead(Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                             bool* eof, const ReadOptions& options, const CredentialsMsg* creds,
                             CallbackFunc cb, void* cbArg, Op* wa) {
  // The callback is handed over already here, since this method returns void and has no other way
  // to report a refusal. The counting form of Enter goes with a result that is a number of bytes.
  if (!EnterCounting(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_),
            ops::FrontEndRead(*wa, inode, startOff, buffers, eof, options), cb, cbArg);
}

void AsyncData::FrontEndRead(const Fid& fid, const std::string& name, uint64_t startOff,
                             std::span<const iovec> buffers, bool* eof, InodeRef* file,
                             const ReadOptions& options, const CredentialsMsg* creds,
                             CallbackFunc cb, void* cbArg, Op* wa) {
  if (!EnterCounting(wa, client(), creds, cb, cbArg)) return;
  // No inode is at hand yet, so the queue comes from the fid that was passed in.
  wa->Start(QueueOf(fid), ops::FrontEndRead(*wa, fid, name, startOff, buffers, eof, file, options),
            cb, cbArg);
}

void AsyncData::WriteBufferedAsync(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                                   const WriteOptions& options, const CredentialsMsg* creds,
                                   CallbackFunc cb, void* cbArg, Op* wa) {
  if (!EnterCounting(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_), ops::WriteBuffered(*wa, inode, startOff, data, options), cb,
            cbArg);
}

void AsyncData::DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                           std::span<const iovec> data, uint64_t offsetInPrimary,
                           bool* releaseShmPages, bool skipAttrUpdate, CallbackFunc cb, void* cbArg,
                           Op* wa) {
  // The credentials come from the request itself; without them null is passed, which stands for
  // the calling thread. Enter is the form that does not count, because the result is an error and
  // not a number of bytes.
  if (!Enter(wa, client(), request->has_creds() ? &request->creds() : nullptr, cb, cbArg)) return;
  // With postFirst the task does not begin inside this call but on the queue, as the header
  // promises.
  wa->Start(QueueOf(inode.primaryFid_),
            ops::DoWriteRPC(*wa, inode, request, allPagesFromShm, data, offsetInPrimary,
                            releaseShmPages, skipAttrUpdate, /*negatesNoServer=*/true),
            cb, cbArg, {.postFirst = true});
}

void AsyncData::AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff,
                           uint64_t length, const AdviseOptions& options,
                           const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, Op* wa) {
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_),
            ops::AdviseFile(*wa, inode, type, startOff, length, options), cb, cbArg);
}

void AsyncData::AdviseFid(const Fid& fid, uint64_t offset, uint64_t lenToAdvise,
                          bool needsToBeCached, const CredentialsMsg* creds, CallbackFunc cb,
                          void* cbArg, Op* wa) {
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(fid), ops::AdviseFid(*wa, fid, offset, lenToAdvise, needsToBeCached), cb,
            cbArg);
}

int AsyncData::ReadRPCSyncWrapper(Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                                  bool* eof, const ReadOptions& options) {
  // This Op gets no credentials, so the read is in the name of the calling thread. It runs
  // ops::FileRead, not the ops::FrontEndRead of the callback forms.
  Op op(client());
  return SyncWrapper::Count(op, inode.primaryFid_,
                            ops::FileRead(op, inode, startOff, buffers, eof, options),
                            /*onQueue=*/true);
}

int AsyncData::DoWriteRPCSyncWrapper(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                                     std::span<const iovec> data, uint64_t offsetInPrimary,
                                     bool* releaseShmPages, bool skipAttrUpdate) {
  // The same choice of credentials as in DoWriteRPC, so a request is sent in the same name whether
  // or not the caller waits.
  Op op(client(), request->has_creds() ? &request->creds() : nullptr);
  return op.StartAndWait(
      QueueOf(inode.primaryFid_),
      ops::DoWriteRPC(op, inode, request, allPagesFromShm, data, offsetInPrimary, releaseShmPages,
                      skipAttrUpdate, /*negatesNoServer=*/true));
}

}  // namespace kivo::fs
