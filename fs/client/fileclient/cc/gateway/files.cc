// The host's files: open ones, and those that it knows by their fids.
#include <fcntl.h>

#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/large_page_pool.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/data/data_ops.h"
#include "fs/client/fileclient/cc/gateway/entries.h"
#include "fs/client/fileclient/cc/gateway/file_writes.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::gateway {
namespace {

// It has no cache and no position, and may be read and written however it was opened.
class OpenFile final : public InodePlus {
 public:
  // Without credentials `userCreds` stays null, and operations run as the calling thread's user.
  // Handles to the same file of one client share one FileWrites, so their writes keep a common
  // order.
  OpenFile(ClientLease client, InodeRef inode, std::shared_ptr<const CredentialsMsg> creds = {})
      : InodePlus(std::move(client), std::move(inode), OUTPUT_STREAM, Options{false, 0}),
        userCreds(std::move(creds)),
        writes(FileWrites::Of(*client_, primaryFid_)) {}

  using InodePlus::BeginUse, InodePlus::Use, InodePlus::ReadAt, InodePlus::Write,
      InodePlus::FlushAndTell, InodePlus::primaryFid_, InodePlus::refusals_;

  // Lends a plain pointer to the credentials, so the result is good only while the file exists.
  Where where() const { return {*client_, QueueOf(primaryFid_), userCreds.get()}; }

  const std::shared_ptr<const CredentialsMsg> userCreds;
  const std::shared_ptr<FileWrites> writes;
};

// The handle is the object's address. It must come from Open or OpenFid, and Close takes the
// object back, after which the handle must not be used.
OpenFile& FileOf(uint64_t fh) { return *FromHandle<OpenFile>(fh); }

// Beside a fid the handle is a client's, else an open file's.
struct Target {
  // IfOpen gives null for a fid that nobody has open through the gateway, and then there are no
  // writes to wait for.
  Target(uint64_t handle, const GniFid* named)
      : client(named ? ClientOf(handle) : FileOf(handle).client()),
        fid(named ? FidOf(*named) : FileOf(handle).primaryFid_),
        earlier(named ? FileWrites::IfOpen(client, fid) : FileOf(handle).writes) {}

  Where where() const { return {client, QueueOf(fid)}; }

  // The order of the members matters: `earlier` is looked up with `client` and `fid`, which have
  // to be set before it.
  KivClient& client;
  const Fid fid;
  EarlierWrites earlier;
};

bool IsRange(const iovec* iov, off_t offset) {
  // The length must fit an int, because reads and writes return their count as one, with negative
  // values for errors. A length of 0 passes.
  return iov && iov->iov_len <= INT32_MAX && offset >= 0;
}

// Plain reading has no flag bit of its own, so it is what remains: 0 gives AccessRead, O_WRONLY
// AccessModify, and 0x20 alone just the right to execute. Open passes only the O_ACCMODE bits, so
// O_APPEND and 0x20 count for OpenFid alone.
int AccessBitsFor(int flags) {
  if (flags & O_RDWR) return AccessRead | AccessModify;
  if (flags & (O_WRONLY | O_APPEND)) return AccessModify;
  constexpr int kExecute = 0x20;  // the flag and the right
  return flags & kExecute ? kExecute : AccessRead;
}

// Leaves `inode` empty when the name is taken.
int CreateIfNew(const ClientLease& client, const std::string& path, int mode, Located* parent,
                InodeRef* inode) {
  KivClntFileAttr wanted;
  wanted.mode = mode;
  const int err = MakeInParent(client, path, wanted, parent, [&](const std::string& leaf) {
    return parent->client->Create(parent->fid, leaf, wanted, inode);
  });
  // Any failure clears it, so a caller can tell from `inode` alone whether the file was made here.
  if (err != 0) inode->Reset();
  return err;
}

// A write from the host's call to its end, where it deletes itself. If the host waits, Ended gives
// it the count and the status. If not, WriteFile answers at once, and Ended stores a failure for a
// later call to report.
class WriteCall final : public Call {
 public:
  // Without a count to fill in, the host does not wait, and the bytes are in a page of the pool.
  WriteCall(OpenFile& file, const iovec& data, ssize_t* bytesWritten, Completion host)
      : Call(slabs.asyncWriteProcWASlab_, host),
        file_(file),
        writes_(file.writes),
        data_(data),
        bytesWritten_(bytesWritten),
        host_(host) {
    // Counted and queued in the constructor, on the host's thread, so writes line up in the order
    // of the calls. The count comes first, as EarlierWrites takes a place only when the file is
    // not idle.
    writes_->Begun();
    place_.emplace(writes_->turns);
  }

  void Start(uint64_t offset) {
    const Where where = file_.where();
    op()->Enter(where.client, where.creds);
    op()->Start(where.queue, Run(*op(), offset), &Ended, this);
  }

 private:
  // Nothing is written before the earlier places are given up; this is what keeps writes to one
  // file in order.
  Task<int> Run(Op& op, uint64_t offset) {
    (void)co_await place_->Wait(op);
    (void)co_await GoHome(op);
    if (!bytesWritten_) file_.refusals_->Forget(op.uid(), /*ifTold=*/true);
    co_return co_await file_.Write(op, nullptr, offset, std::span(&data_, 1));
  }

  // `taken` is a count or a negative error: 4096 gives the error 0 and the count 4096, while -28
  // gives the error 28 and the count -1.
  static void Ended(void* arg, int taken) {
    const std::unique_ptr<WriteCall> call(static_cast<WriteCall*>(arg));
    const int err = std::max(0, -taken);
    const uint64_t page = HandleOf(call->data_.iov_base);
    const int unheard = call->bytesWritten_ ? 0 : err;
    // The host has handed the page over, so it goes back to the pool here, once the write no
    // longer reads from it.
    if (!call->bytesWritten_) largePagePool.BulkFree(1, &page);
    if (unheard != 0) call->file_.refusals_->Add(call->op()->uid(), unheard);
    call->writes_->Ended(unheard);
    // A close waits for this place and may then free the file, so nothing below may touch `file_`.
    // The error is recorded before this, so a sync that waited for the place finds it.
    call->place_.reset();
    if (!call->bytesWritten_) return;
    *call->bytesWritten_ = std::max(taken, -1);
    // The host and the status are copied, so Throttle may hold the answer after this call is gone.
    call->writes_->Throttle(call->host_, err);
  }

  OpenFile& file_;  // a close waits for the place
  const std::shared_ptr<FileWrites> writes_;
  std::optional<Turns::Place> place_;
  const iovec data_;
  ssize_t* const bytesWritten_;
  // A copy, since the one in Call is private. Only this one is called: the write ends in Ended and
  // not in Call::Done.
  const Completion host_;
};

struct StatOutputs {
  uint64_t* lblocks;
  uint64_t* nblocks;
  uint64_t* mtime;
  uint64_t* size;
};

// Works in two steps on one operation: SendWrites runs as a task, then AfterWrites sends the sync
// request, which ends in Done and Finish. Parent, options and attributes are members because the
// request gets pointers to them and outlasts the function that starts it.
struct SyncCall final : Call {
  SyncCall(uint64_t handle, const GniFid* fid, StatOutputs outputs, Completion host)
      : Call(slabs.syncConfirmWASlab_, host),
        file(handle, fid),
        use(fid ? nullptr : FileOf(handle).BeginUse()),
        out(outputs) {}

  // Without a use the result is the unheard error of any writer of the file. With one, that error
  // is passed over for what FlushAndTell reports for this open file.
  Task<int> SendWrites(Op& op) {
    const int anybodys = co_await file.earlier.Wait(op);
    if (!use) co_return anybodys;
    auto& open = static_cast<OpenFile&>(*use);
    co_return co_await open.FlushAndTell(op);
  }

  // Gets the SyncCall itself as its argument, while Done expects a pointer to Call, hence the
  // casts. An error from the first step ends the call without a request.
  static void AfterWrites(void* arg, int err) {
    auto& call = *static_cast<SyncCall*>(arg);
    if (err != 0) return Done(static_cast<Call*>(&call), err);
    YormComms::SyncFileAndConfirm(call.file.client, call.use ? &call.use->inode() : nullptr,
                                  call.use ? nullptr : &call.file.fid, call.options, &call.attr,
                                  &Done, static_cast<Call*>(&call), call.op());
  }

  int Finish(int err) override {
    if (err != 0) return PositiveCode(err);
    // Only what the answer contains is written; the host's other outputs keep their values.
    if (attr.has_mtime()) *out.mtime = TimeFromMsg(attr.mtime());
    if (attr.has_lblocks()) *out.lblocks = attr.lblocks();
    if (attr.has_nblocks()) *out.nblocks = attr.nblocks();
    if (attr.has_size()) *out.size = attr.size();
    return 0;
  }

  Target file;
  const OpenFile::Use use;  // without a fid: a close waits for it
  const StatOutputs out;
  Fid parent;
  SyncOptions options;
  AttrMsg attr;
};

}  // namespace

void Open(uint64_t fs, const char* name, int flags, mode_t mode, uint64_t* fh, CallbackFunc cb,
          void* arg) {
  if (!name) return cb(arg, EINVAL);
  // The work runs on another thread, maybe after this function has returned, so it needs its own
  // copy of the name.
  Find(slabs.openWASlab_, {cb, arg}, [=, given = std::string(name)] {
    // Without a file system the name has to say which cluster is meant, and GetClientFromPath
    // leaves the rest of it in `path`.
    ClientLease client = fs != 0 ? LeaseOf(ClientOf(fs)) : ClientLease();
    std::string path = given;
    if (int err = client ? 0 : GetClientFromPath(given, /*isQuon=*/true, &client, &path))
      return err;
    Located found;
    InodeRef inode;
    const auto open = [&](const Located& file) {
      return OpenWithRights(file, AccessBitsFor(flags & O_ACCMODE), &inode);
    };
    const int err = AgainIfRemoved([&](bool* isThere) {
      if (flags & O_CREAT) {
        const int made = CreateIfNew(client, path, static_cast<int>(mode), &found, &inode);
        // A taken name is an error only with O_EXCL. Otherwise `inode` is empty and the existing
        // file is opened below; a file just made has its inode and skips that lookup.
        if (made != 0 && (made != EEXIST || flags & O_EXCL)) return made;
        *isThere = made == EEXIST;
      }
      return inode ? 0 : WithStaleRetry(client, path, &found, {}, open);
    });
    if (err != 0) return err;
    *fh = HandleOf(new OpenFile(found.client, std::move(inode)));
    return 0;
  });
}

void OpenFid(uint64_t fs, const GniFid* named, int flags, uint64_t* fh, const GniCreds* given,
             CallbackFunc cb, void* arg) {
  std::shared_ptr<const CredentialsMsg> creds;
  if (!named || CreateCredentials(given, &creds) != 0) return cb(arg, EINVAL);
  const Fid fid = FidOf(*named);
  // The plain pointer to the credentials stays good because the work captures the shared one, and
  // the work lives until the callback has returned.
  Start(slabs.asyncOpenFidWASlab_, {ClientOf(fs), QueueOf(fid), creds.get()}, {cb, arg},
        [=](Op& op) -> Task<int> {
          InodeRef inode;
          int err = co_await ops::Open(op, fid, &inode);
          if (err != 0) co_return err;
          const FileType type = inode->fattr(&KivClntFileAttr::fileType);
          const bool isObject = g_isQuon && (type == FTRegular || type == FTFilelet) &&
                                inode->fattr(&KivClntFileAttr::filesubType) == FSTRegS3Object;
          if (!isObject && !(flags & O_CREAT)) {
            const int wanted = AccessBitsFor(flags);
            int granted = 0;
            err = co_await ops::GetUserPermission(op, fid, wanted, &granted);
            // Each wanted right must be granted: for O_RDWR, a grant of AccessRead alone gives
            // EACCES.
            if (err == 0 && granted != wanted) err = EACCES;
          }
          // On success the inode moves into the new file, which also keeps the credentials for
          // later calls. On failure the Release below gives back what ops::Open has got.
          if (err == 0) *fh = HandleOf(new OpenFile(LeaseOf(op.client()), std::move(inode), creds));
          (void)co_await inode.Release(op);
          co_return err;
        });
}

void Close(uint64_t fh, CallbackFunc cb, void* arg) {
  std::unique_ptr<OpenFile> file(&FileOf(fh));
  // Read before `file` moves into the work. Only the pointer moves, not the object, so the
  // references in `where` stay good.
  Where where = file->where();
  where.endOnExecutor = true;
  // Takes its place now, behind the writes already made. They use the file until they leave
  // theirs, so it must not be closed earlier.
  EarlierWrites earlier(file->writes);
  Start(slabs.closeWASlab_, where, {cb, arg},
        [file = std::move(file), earlier = std::move(earlier)](Op& op) mutable -> Task<int> {
          (void)co_await earlier.Wait(op);
          // The object is freed with the work, after the host's callback has returned.
          co_return co_await file->closeFile(op);
        });
}

void ReadFile(uint64_t fh, const iovec* iov, int, off_t offset, ssize_t* bytesRead, CallbackFunc cb,
              void* arg) {
  *bytesRead = 0;
  if (!IsRange(iov, offset)) return cb(arg, EINVAL);
  OpenFile* const file = &FileOf(fh);
  // Makes a close wait until the read is done with the file. It is empty when the file can no
  // longer be used, which gives EBADF.
  auto use = file->BeginUse();
  if (!use) return cb(arg, EBADF);
  // The iovec is copied, as the host's may be gone when the read runs. The place among the writes
  // is taken here too, so the read sees writes made before it.
  Start(slabs.asyncReadWASlab_, file->where(), {cb, arg},
        [=, into = *iov, use = std::move(use),
         earlier = EarlierWrites(file->writes)](Op& op) mutable -> Task<int> {
          (void)co_await earlier.Wait(op);
          const int got = co_await file->ReadAt(op, offset, static_cast<uint8_t*>(into.iov_base),
                                                static_cast<tSize>(into.iov_len), 128 << 10);
          (void)co_await GoHome(op);  // the callback never comes inside the call
          // Given up before the callback: what the work captures lives until the callback has
          // returned, and a close that the host awaits in there would wait for this use.
          use.reset();
          *bytesRead = std::max(got, 0);
          // The count goes out through `bytesRead` and only an error through the status: -5 gives
          // 0 bytes and a result of -5, which Finish makes positive.
          co_return std::min(got, 0);
        });
}

void WriteFile(uint64_t fh, const iovec* iov, int, off_t offset, ssize_t* bytesWritten,
               bool waitForFlush, CallbackFunc cb, void* arg) {
  // A write that the host does not wait for must lie within one page lent by the pool, because the
  // page is given back when the write ends.
  if (!IsRange(iov, offset) ||
      (!waitForFlush && (iov->iov_len > LargePagePool::kPageSize ||
                         !largePagePool.IsLent(HandleOf(iov->iov_base))))) {
    *bytesWritten = -1;
    return cb(arg, EINVAL);
  }
  OpenFile& file = FileOf(fh);
  // Held apart from the file: once the write has started, another thread may close the file, and
  // Throttle below must not reach through it.
  const std::shared_ptr<FileWrites> writes = file.writes;
  *bytesWritten = waitForFlush ? 0 : static_cast<ssize_t>(iov->iov_len);
  (new WriteCall(file, *iov, waitForFlush ? bytesWritten : nullptr, {cb, arg}))->Start(offset);
  // Reports success before the write is done. The answer is held back only while too many writes
  // of the file are under way.
  if (!waitForFlush) writes->Throttle({cb, arg}, 0);
}

void SyncFileAndConfirm(uint64_t handle, const GniFid* fid, const GniFid* verifyParent,
                        int64_t verifyBlocks, uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime,
                        uint64_t* size, CallbackFunc cb, void* arg) {
  if (fid && fid->cid == 0) return cb(arg, EINVAL);
  auto* call = new SyncCall(handle, fid, {lblocks, nblocks, mtime, size}, {cb, arg});
  if (verifyParent) call->parent = FidOf(*verifyParent);
  // A parent whose cid is 0 counts as none. With no parent but a `verifyBlocks` of 8, creation is
  // still confirmed, and `verifyParent` is null. The pointer leads into the call, so the parent
  // has to be set first.
  call->options = {.confirmCreate = call->parent.cid != 0 || verifyBlocks != 0,
                   .verifyBlocks = static_cast<uint64_t>(verifyBlocks),
                   .verifyParent = call->parent.cid != 0 ? &call->parent : nullptr};
  Op& op = *call->op();
  op.Enter(call->file.client);
  op.Start(QueueOf(call->file.fid), call->SendWrites(op), &SyncCall::AfterWrites, call);
}

void FidStat(uint64_t handle, const GniFid* fid, uint64_t* lblocks, uint64_t* nblocks,
             uint64_t* mtime, uint64_t* size, CallbackFunc cb, void* arg) {
  // Made on the host's thread, so the stat comes after the writes already made. `where` is taken
  // before the target moves into the work.
  Target target(handle, fid);
  const Where where = target.where();
  Start(slabs.fileStatWASlab_, where, {cb, arg},
        [=, file = std::move(target)](Op& op) mutable -> Task<int> {
          (void)co_await file.earlier.Wait(op);
          KivClntFileAttr attr;
          const int err = co_await ops::GetAttr(op, file.fid, &attr);
          // On failure the host's outputs stay as they were.
          if (err != 0) co_return err;
          *mtime = attr.mtime;
          *lblocks = attr.lblocks;
          *nblocks = attr.nblocks;
          *size = attr.fileSize;
          co_return 0;
        });
}

void ImportFileChunks(uint64_t fh, const GniFid* fids, int numFids, uint64_t chunkSize,
                      CallbackFunc cb, void* arg) {
  if (numFids < 0 || (numFids > 0 && !fids)) return cb(arg, EINVAL);
  OpenFile* const file = &FileOf(fh);
  auto use = file->BeginUse();
  if (!use) return cb(arg, EBADF);
  std::vector<Fid> chunks;
  // Copied now, since the work may run after the host has let go of its array.
  for (const GniFid& fid : std::span(fids, numFids)) chunks.push_back(FidOf(fid));
  Start(slabs.asyncImportFileChunksWASlab_, {file->client(), QueueOf(file->primaryFid_)}, {cb, arg},
        [=, use = std::move(use), chunks = std::move(chunks),
         earlier = EarlierWrites(file->writes)](Op& op) mutable -> Task<int> {
          (void)co_await earlier.Wait(op);
          const int err = co_await ops::ImportFileChunks(op, file->inode(), chunks, chunkSize);
          use.reset();
          co_return err;
        });
}

void FetchFids(uint64_t fs, const GniFid* fid, uint64_t chunkIdx, uint32_t maxFids, GniFid* fids,
               bool* eof, CallbackFunc cb, void* arg) {
  if (!fid) return cb(arg, EINVAL);
  if (eof) *eof = false;
  Target target(fs, fid);
  const Where where = target.where();
  Start(slabs.asyncFetchFidsWASlab_, where, {cb, arg},
        [=, file = std::move(target)](Op& op) mutable -> Task<int> {
          (void)co_await file.earlier.Wait(op);
          std::vector<Fid> found(maxFids);
          uint64_t bitmap = 0;
          const int err = co_await ops::FetchFidsForChunks(op, nullptr, file.fid, chunkIdx, found,
                                                           &bitmap, eof);
          // The host's array needs room for `maxFids` entries: the whole vector is copied, not
          // just the fids that were found. On failure nothing is written to it.
          if (err == 0) std::ranges::transform(found, fids, ForHost);
          co_return err;
        });
}

void CreateDanglingFid(uint64_t fs, uint32_t cid, const GniFid* parent, int ftype, int fsubtype,
                       int compressType, int64_t chunkIdx, int64_t chunkSize, GniFid* fid,
                       uint64_t* snapId, CallbackFunc cb, void* arg) {
  // Checked before the casts to enums below, so that the request gets only known values. The
  // lowest subtype is 1, and FSTMax itself is excluded.
  if (fs == 0 || !FileType_IsValid(ftype) || fsubtype < 1 || fsubtype >= FSTMax ||
      !FileSubType_IsValid(fsubtype) || compressType < FCT_LZ4 ||
      !FileCompressionType_IsValid(compressType)) {
    return cb(arg, EINVAL);
  }
  // The request fills `made` inside the call, and Finish hands it to the host only on success.
  // Until then the host sees the empty fid that is stored below.
  struct Creation final : Call {
    using Call::Call;
    int Finish(int err) override {
      if (err == 0) *out = ForHost(made);
      return PositiveCode(err);
    }
    Fid parent, made;
    GniFid* out = nullptr;
  };
  auto* call = new Creation(slabs.createFidWASlab_, {cb, arg});
  if (parent) call->parent = FidOf(*parent);
  *(call->out = fid) = {};
  YormComms::CreateDangling(ClientOf(fs), cid, call->parent.cid != 0 ? &call->parent : nullptr,
                            FileType{ftype}, FileSubType{fsubtype},
                            FileCompressionType{compressType}, chunkIdx, chunkSize, &call->made,
                            snapId, &Call::Done, static_cast<Call*>(call), call->op());
}

void DeleteDangling(uint64_t fs, const GniFid* fid, uint64_t minSnapId, CallbackFunc cb,
                    void* arg) {
  if (!fid) return cb(arg, EINVAL);
  const Fid file = FidOf(*fid);
  const Where where{
      .client = ClientOf(fs), .queue = QueueOf(file), .endOnExecutor = true, .asIfWaiting = true};
  // The work returns the task of the operation directly. `file` is captured by the work, which
  // stays until the callback has returned, so it outlasts that task.
  Start(slabs.deleteFidWASlab_, where, {cb, arg},
        [=](Op& op) { return ops::DeleteDangling(op, file, minSnapId); });
}

void AdviseFid(uint64_t fs, const GniFid* fid, uint64_t offset, uint64_t length,
               bool needsToBeCached, CallbackFunc cb, void* arg) {
  if (!fid) return cb(arg, EINVAL);
  const Fid file = FidOf(*fid);
  // No Target is made here, so unlike FidStat this does not wait for earlier writes to the file.
  Start(slabs.asyncAdviseFidWASlab_, {ClientOf(fs), QueueOf(file)}, {cb, arg},
        [=](Op& op) { return ops::AdviseFid(op, file, offset, length, needsToBeCached); });
}

}  // namespace kivo::fs::gateway
