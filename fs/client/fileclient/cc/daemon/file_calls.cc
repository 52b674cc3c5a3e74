// The entry points for open files.
#include <climits>

#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/daemon/daemon_file.h"
#include "fs/proto/common.pb.h"

using namespace kivo::fs;

namespace {

constexpr char kNullFs[] = "NULL fs";
constexpr char kNoFile[] = "Invalid file object";

// Looks at `file` before its type because a list of needs is evaluated in full before the call can
// refuse a null handle.
Need Writable(const DaemonFile* file) {
  return {file && file->io_type() & OUTPUT_STREAM,
          "For a write operation, file->type should be OUTPUT_STREAM"};
}

// With a callback only files and symbolic links are opened.
Task<int> OpenFid(Op& op, const ClientLease& client, Fid fid, DaemonFile::OpenOptions how,
                  hdfsFile* handle) {
  *handle = nullptr;
  InodeRef inode;
  if (int err = co_await ops::Open(op, fid, &inode, /*failIfNotRegular=*/!op.waits()))
    co_return err;
  // O_TRUNC with read-only access is refused with EACCES, except for pipes and character devices.
  // This happens before DaemonFile::Open, so the inode is still ours to release.
  if ((how.flags & (O_TRUNC | O_ACCMODE)) == O_TRUNC) {
    const FileSubType kind = inode->fattr(&KivClntFileAttr::filesubType);
    if (inode->fattr(&KivClntFileAttr::fileType) != FTDevice ||
        (kind != FSTDevPipe && kind != FSTDevChar)) {
      (void)co_await inode.Release(op);
      co_return EACCES;
    }
  }
  // From here on the inode belongs to DaemonFile::Open, whether it succeeds or not.
  co_return co_await DaemonFile::Open(op, client, &inode, how, handle);
}

// A file that was opened by path may lie in another cluster than the handle's.
KivClient* ClientOf(const DaemonFile* file) { return file ? &file->client() : nullptr; }

// A call whose op belongs to the file's own client. The file is dereferenced once the needs are
// met, so `needs` must include it.
struct FileCall : Call {
  FileCall(hdfsFS fs, DaemonFile* file, ResultForms forms, Needs needs) : Call(fs, forms, needs) {
    if (*this) op(file->client());
  }
};

}  // namespace

extern "C" {

KIVO_EXPORT void fuseSetMaxCachedPages(uint64_t val) {
  KTRACE(LibHdfsApiSupport, Debug, "fuseSetMaxCachedPages val :%lu", val);
  // Sets the limit and frees nothing by itself.
  MaxCachedPages() = val;
}

KIVO_EXPORT hdfsFile open_ll(hdfsFS fs, FuseFid* f, int flags, int, FuseLockCbFunc ralockcb,
                             FuseLockCbFunc raunlockcb, FuseAsyncLockCbFunc ralockacb,
                             FuseAsyncUnlockCbFunc raunlockacb, uint64_t cbarg,
                             bool skipOwnerPermCheck) {
  DaemonFile::OpenOptions how{flags, skipOwnerPermCheck};
  // One pair of callbacks is kept. The asynchronous one is for an NFS server that supplies it;
  // otherwise the plain pair is used and the other ignored.
  if (g_isNfs4Client && ralockacb) {
    how.locks = {.falock = ralockacb, .faunlock = raunlockacb, .fuseCbArg = cbarg};
  } else {
    how.locks = {.FuseLockCb = ralockcb, .FuseUnlockCb = raunlockcb, .fuseCbArg = cbarg};
  }
  // Stays null if the call is refused or the open fails, and that is how the caller learns of it.
  hdfsFile handle = nullptr;
  Call call(fs, kMinusOne, {{fs, kNoFs}, {f, "fid is NULL"}});
  call ? call.Wait(OpenFid(call.op(), call.lease(), ToFid(f), how, &handle)) : call.refusal();
  return handle;
}

KIVO_EXPORT void open_async_ll(hdfsFS fs, FuseFid* f, int flags, int, FuseAsyncLockCbFunc lockCb,
                               FuseAsyncUnlockCbFunc unlockCb, uint64_t racbArg,
                               bool skipOwnerPermCheck, hdfsFile* outHFile, void* creds,
                               CallbackFunc cb, void* cbArg, void*) {
  // outHFile is among the needs because OpenFid clears it before doing anything else. It has to
  // stay valid until the callback, as the handle is stored there.
  AsyncCall call(fs, {creds, cb, cbArg}, {kCode, kCodeAndErrno}, g_asyncWASlabs.openLLWASlab_,
                 {{fs, kNoFs}, {f, "fid is NULL"}, outHFile});
  const DaemonFile::OpenOptions how{
      flags, skipOwnerPermCheck, {.falock = lockCb, .faunlock = unlockCb, .fuseCbArg = racbArg}};
  if (call) call.Start(ToFid(f), OpenFid(call.op(), fs->client, ToFid(f), how, outHFile));
}

KIVO_EXPORT int closefile_ll(hdfsFS fs, hdfsFile file, bool flush) {
  DaemonFile* open = DaemonFile::Of(file);
  FileCall call(
      fs, open, kMinusOne,
      {{fs, kNullFs}, {open, kNoFile}, {!KivoThreadPool::IsOnClientQueue(), nullptr, EDEADLK}});
  // A refused close leaves the handle with the caller.
  if (!call) return call.refusal();
  const int err = call.op().Wait(open->Close(call.op(), flush));
  // Done even if the close failed, so the handle must not be used again and the error cannot be
  // had by a second close.
  delete file;
  return call.Result(err);
}

KIVO_EXPORT int fuseCloseFile(hdfsFS fs, hdfsFile file) { return closefile_ll(fs, file, true); }

KIVO_EXPORT void closefile_async_ll(hdfsFS fs, hdfsFile file, bool flush, void* creds,
                                    CallbackFunc cb, void* cbArg, void*) {
  DaemonFile* open = DaemonFile::Of(file);
  AsyncCall call(fs, {creds, cb, cbArg, ClientOf(open)}, kCode, g_asyncWASlabs.closeLLWASlab_,
                 {{fs, kNullFs}, {open, kNoFile}});
  // StartClose gets the handle along with the task, because the handle has to last through the
  // callback: calls made until then are still answered, with a refusal.
  if (call) call.StartClose(file, open->fid(), open->Close(call.op(), flush));
}

// ---- Reading

#define READ_NEEDS                              \
  {{fs, "read_ll: File client object is NULL"}, \
   {open, "read_ll: File handle is NULL"},      \
   {iov, "read_ll: iovecs is NULL"},            \
   outIovCount && eofp && pageList && pread}

// Every output pointer is required, since the read fills them in without looking. On a count of 0
// `*eofp` becomes true; otherwise it keeps the caller's value.
KIVO_EXPORT tSize read_ll(hdfsFS fs, hdfsFile file, iovec* iov, int* outIovCount, uint64_t offset,
                          uint32_t length, bool* eofp, void* pageList, int* pread, int dora,
                          int skip_cache) {
  DaemonFile* open = DaemonFile::Of(file);
  FileCall call(fs, open, kCountOrMinusOne, READ_NEEDS);
  if (!call) return call.refusal();
  return call.Wait(open->readv(call.op(), offset, length, dora, skip_cache,
                               {iov, outIovCount, static_cast<Page**>(pageList), eofp, pread}));
}

KIVO_EXPORT void read_async_ll(hdfsFS fs, hdfsFile file, iovec* iov, int* outIovCount,
                               uint64_t offset, uint32_t length, bool* eofp, void* pageList,
                               int* pread, int dora, int skip_cache, void* creds, CallbackFunc cb,
                               void* cbArg, void*) {
  DaemonFile* open = DaemonFile::Of(file);
  AsyncCall call(fs, {creds, cb, cbArg, ClientOf(open)}, {kMinusOne, kCountOrNegated},
                 g_asyncWASlabs.readLLWASlab_, READ_NEEDS);
  if (!call) return;
  // Copied, because fid() gives a reference into the file, and the file is kept open only by the
  // use that goes with the task.
  const Fid fid = open->fid();
  call.Start(fid, open->readv(call.op(), offset, length, dora, skip_cache,
                              {iov, outIovCount, static_cast<Page**>(pageList), eofp, pread}));
}

// Needs neither the handle nor the private flag, so pages may be given back after their file was
// closed, with a null handle.
KIVO_EXPORT void release_pages(hdfsFile, void* pageList, int pageCount, int) {
  if (!pageList || pageCount <= 0) return;
  InodePlus::dropPages(std::span(static_cast<Page**>(pageList), pageCount));
}

KIVO_EXPORT tSize fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset,
                           int dora, int skip_cache) {
  DaemonFile* open = DaemonFile::Of(file);
  // The offset is checked here because it turns into an unsigned number further on, and this way
  // to read does not pass through IsRange. The type is tested behind `open &&`, as the whole list
  // is evaluated even for a null handle.
  const Call call(fs, kMinusOne,
                  {{fs, kNullFs},
                   {open, kNoFile},
                   {open && open->io_type() & INPUT_STREAM,
                    "For a read operation, file->type should be INPUT_STREAM"},
                   {buffer, "NULL buffer"},
                   offset >= 0});
  if (!call || length == 0) return call.Result(0);
  // The count must fit the result, so a request for 3 GiB is cut to INT_MAX bytes and the caller
  // has to ask for the rest.
  return open->ReadInto(buffer, offset, std::min<size_t>(length, INT_MAX), dora, skip_cache);
}

// `end` is inclusive and may lie far past the end of the file. An rasize of 0, or a file without a
// session, makes this do nothing.
KIVO_EXPORT void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end,
                               uint32_t rasize) {
  DaemonFile* open = DaemonFile::Of(file);
  const Call call(fs, kMinusOne, {fs, open});
  if (call) open->ReadAheadRange(start, end, rasize);
  call.Result(0);
}

// Reports no blocks, whatever it is asked for.
KIVO_EXPORT char*** getBlockInfo_ll(hdfsFS, FuseFid*, long, long, bool) { return nullptr; }

// ---- Writing

#define WRITE_NEEDS \
  {{fs, kNullFs}, {open, kNoFile}, Writable(open), {iov && iovCount > 0, "NULL iovecs"}}

KIVO_EXPORT tSize writev_ll(hdfsFS fs, hdfsFile file, iovec* iov, int iovCount, uint64_t offset,
                            uint32_t length) {
  DaemonFile* open = DaemonFile::Of(file);
  FileCall call(fs, open, kCountOrMinusOne, WRITE_NEEDS);
  if (!call) return call.refusal();
  // The span is made after the needs are met: a negative iovCount would turn into a huge size.
  return call.Wait(open->writev(call.op(), std::span(iov, iovCount), offset, length));
}

// The span only refers to the caller's array, so `iov` and the buffers have to stay in place until
// the callback.
KIVO_EXPORT void writev_async_ll(hdfsFS fs, hdfsFile file, iovec* iov, int iovCount,
                                 uint64_t offset, uint32_t length, void* creds, CallbackFunc cb,
                                 void* cbArg, void*) {
  DaemonFile* open = DaemonFile::Of(file);
  AsyncCall call(fs, {creds, cb, cbArg, ClientOf(open)}, kCountOrMinusOne,
                 g_asyncWASlabs.writevLLWASlab_, WRITE_NEEDS);
  if (!call) return;
  const Fid fid = open->fid();
  call.Start(fid, open->writev(call.op(), std::span(iov, iovCount), offset, length));
}

KIVO_EXPORT tSize fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length,
                            off_t offset) {
  DaemonFile* open = DaemonFile::Of(file);
  // The length is tested before writev narrows it to 32 bits, where 4 GiB + 1 would become 1. A
  // negative offset needs no test: -1 arrives as UINT64_MAX, which IsRange refuses with EINVAL.
  FileCall call(
      fs, open, kCountOrMinusOne,
      {{fs, kNullFs}, {open, kNoFile}, Writable(open), {buffer, "NULL buffer"}, length <= INT_MAX});
  // An iovec has no const form, hence the cast.
  const iovec data{const_cast<void*>(buffer), length};
  return call ? call.Wait(open->writev(call.op(), {&data, 1}, offset, length)) : call.refusal();
}

// ---- Flushing

KIVO_EXPORT int flush_ll(hdfsFS fs, hdfsFile file, bool do_disk_flush) {
  DaemonFile* open = DaemonFile::Of(file);
  // No need for `fs` is listed here, just for the file, whose client the op uses.
  FileCall call(fs, open, kMinusOne, {open});
  return call ? call.Wait(open->Flush(call.op(), do_disk_flush)) : call.refusal();
}

KIVO_EXPORT int fuseFlushBuffers(hdfsFS fs, hdfsFile file) {
  DaemonFile* open = DaemonFile::Of(file);
  FileCall call(fs, open, {kMinusOne, kCodeAndErrno}, {open});
  // A file open for reading alone has nothing to flush, so that counts as success. The same line
  // gives the result of a refused call.
  if (!call || !(open->io_type() & OUTPUT_STREAM)) return call.Result(0);
  return call.Wait(open->Flush(call.op(), /*toDisk=*/false));
}

KIVO_EXPORT void flush_async_ll(hdfsFS fs, hdfsFile file, CallbackFunc cb, void* cbArg, void*) {
  DaemonFile* open = DaemonFile::Of(file);
  // Flushes come without credentials, so the op has none of its own. A flush through the handle
  // here stops at the file servers and asks for no sync to disk.
  AsyncCall call(fs, {nullptr, cb, cbArg, ClientOf(open)}, {kCodeAndErrno, kMinusOne},
                 g_asyncWASlabs.flushLLWASlab_, {fs, open});
  if (!call) return;
  const Fid fid = open->fid();
  call.Start(fid, open->Flush(call.op(), /*toDisk=*/false));
}

KIVO_EXPORT int flush_ino_ll(hdfsFS fs, FuseFid* fuseFid) {
  Call call(fs, kMinusOne, {fs, fuseFid});
  if (!call) return call.refusal();
  // Goes through the client's table of inodes, so no open handle is needed.
  return call.Wait(call.client().itab_->FlushBuffers(call.op(), ToFid(fuseFid)));
}

KIVO_EXPORT void flush_ino_async_ll(hdfsFS fs, FuseFid* fuseFid, CallbackFunc cb, void* cbArg,
                                    void*) {
  AsyncCall call(fs, {nullptr, cb, cbArg}, kMinusOne, g_asyncWASlabs.flushLLWASlab_, {fs, fuseFid});
  if (call) call.Start(ToFid(fuseFid), fs->client->itab_->FlushBuffers(call.op(), ToFid(fuseFid)));
}

KIVO_EXPORT int inode_has_pending_bufs(hdfsFS fs, FuseFid* fid) {
  const ClientLease* client = GetKivClntFromFS(fs);
  // An `fs` without a client gives 0, the same answer as for a file with nothing pending.
  return client && (*client)->itab_->HasPendingBuffers(ToFid(fid));
}

// ---- What is known of the file here

KIVO_EXPORT int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t filesize, uint64_t* retSize) {
  DaemonFile* open = DaemonFile::Of(file);
  const Call call(fs, kMinusOne, {fs, open, retSize});
  if (!call) return call.refusal();
  // The size to return is whatever set_filesize gives back, which need not be the one passed in.
  // For a closed file it is left unwritten, and WithInode has set errno.
  return open->WithInode([&](Inode& inode) { *retSize = inode.set_filesize(filesize); }) ? 0 : -1;
}

// Asks by offering a size of 0, and so relies on set_filesize not lowering the known size for it.
// `size` has no value unless the call succeeded, hence the test before it is read. UINT64_MAX
// stands for failure.
KIVO_EXPORT uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file) {
  uint64_t size;
  return fuseSetFileSize(fs, file, 0, &size) == 0 ? size : UINT64_MAX;
}

KIVO_EXPORT int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t value) {
  DaemonFile* open = DaemonFile::Of(file);
  const Call call(fs, kMinusOne, {fs, open});
  if (!call) return call.refusal();
  // The value is stored in the inode, not in the handle, and only while the file is open; a closed
  // one gives -1.
  return open->WithInode([&](Inode& inode) { inode.primary_ = value; }) ? 0 : -1;
}

KIVO_EXPORT int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t value) {
  return set_primary_ll(fs, file, value);
}

}  // extern "C"
