// Names that go or move. A file that is open here keeps a hidden one until its last close.
#include <list>
#include <mutex>

#include "fs/client/fileclient/cc/daemon/records.h"
#include "fs/proto/common.pb.h"

using namespace kivo::fs;

namespace {

// Hiding a file is a rename as well, so RemoveFile and Rename both choose by this.
ops::Ask WhomToAsk(const Op& op) { return op.waits() ? ops::Ask::kDestination : ops::Ask::kSource; }

// `file` had the name when the kernel last looked. The reference keeps the last close from coming
// between the rename and the mark.
Task<int> RemoveFile(Op& op, Fid parent, const char* name, Fid file) {
  InodeTab& itab = *op.client().itab_;
  // Begun before the file is looked up. It is optional so that it can be aimed at another file
  // below and ended before the reference is released.
  std::optional<InodeTab::Removal> removal(std::in_place, itab, file);
  // Empty if the file is not open here; the name is then simply unlinked, with no lookup before
  // it.
  InodeRef open = itab.Lookup(file);
  int err = 0;
  if (open) {
    // A rename takes whatever has the name by now, also a directory with all that is in it.
    const LookupOptions asked{.start = &parent, .resolveLast = false, .skipCache = true};
    Fid there;
    KivClntFileAttr attr;
    // Asks past the cache and without following a link, since what counts is what bears the name
    // now.
    err = co_await ops::LookupFid(op, name, &there, &attr, nullptr, asked);
    if (err == 0 && attr.fileType == FTDirectory) err = EISDIR;
    // The name has passed to another file. The first reference is let go, and removal and lookup
    // begin again for the file found, which may not be open here: then it is unlinked.
    if (err == 0 && there != file) {
      (void)co_await open.Release(op);  // it keeps its other name
      file = there;
      removal.emplace(itab, file);
      open = itab.Lookup(file);
    }
  }
  if (err != 0) {
    // The kernel hears of it and looks again.
  } else if (open && !itab.IsHiddenElsewhere(file, parent, name)) {
    Fid hiddenIn;
    err = co_await ops::MakeHidden(op, parent, file, name, &hiddenIn, WhomToAsk(op));
  } else {
    Task<int> unlink = ops::Unlink(op, parent, name);
    err = co_await std::move(unlink);
  }
  // Ended while the file is still held, so that the release below comes after the removal is over.
  removal.reset();
  (void)co_await open.Release(op);  // the name is gone, also if the hidden one stays
  co_return err;
}

// How a removal differs by caller. Without `hasFid` no attributes are asked for, and type and
// table are judged by a fresh record.
struct RemovalRules {
  bool hasFid;
  bool recursive;
  bool refusesTables;
};

// Picks the way by the type of the child: RemoveFile for all but directories, and for those Rmdirs
// or Rmdir. The refusal of tables comes before anything is changed.
Task<int> Remove(Op& op, Fid parent, const char* name, Fid child, RemovalRules rules) {
  InodeTab& itab = *op.client().itab_;
  KivClntFileAttr attr;
  if (rules.hasFid) {
    if (int err = co_await LookUpAttr(op, child, &attr)) co_return err;
    // From here on the fid in the answer counts, not the one the caller had.
    child = attr.fid;
  }
  if (rules.refusesTables && attr.fileType == FTKvstore && attr.filesubType == FSTKvTable) {
    co_return AsRefusal(EPERM);
  }
  int err;
  if (attr.fileType != FTDirectory) {
    err = co_await RemoveFile(op, parent, name, child);
  } else if (rules.recursive) {
    err = co_await ops::Rmdirs(op, parent, name);
  } else {
    err = co_await ops::Rmdir(op, parent, name);
  }
  if (err != 0) {
    OP_TRACE(op, Err, "remove: File %s, rpc error, %s(%d) in parent %s", name, STRERROR(err), err,
             parent.Text().c_str());
  } else if (attr.fileType == FTDirectory) {
    // Rename refuses a marked directory as parent, so nothing is moved into or out of one that is
    // gone. Files are dealt with in RemoveFile.
    itab.MarkDelete(child, parent);
  }
  // Done after a failure too, as what is known of the parent may be out of date then.
  itab.Invalidate(parent, /*force=*/false);
  co_return err;
}

// A null `dst` keeps the name and changes only the directory. If either directory has been marked
// for deletion the answer is ENOENT without a request.
Task<int> Rename(Op& op, Fid srcParent, const char* src, Fid dstParent, const char* dst) {
  InodeTab& itab = *op.client().itab_;
  if (itab.IsMarkedForDelete(srcParent) || itab.IsMarkedForDelete(dstParent)) co_return ENOENT;
  if (!dst) dst = src;
  Fid moved;  // or none: the rename tells what is wrong
  // The lookup is for the link itself, not for what it points to, and goes past the cache so that
  // `moved` is what has the name now.
  const LookupOptions itself{.start = &srcParent, .resolveLast = false, .skipCache = true};
  (void)co_await ops::LookupFid(op, src, &moved, nullptr, nullptr, itself);
  const int err = co_await ops::Rename(op, srcParent, dstParent, src, dst, WhomToAsk(op), moved);
  if (err != 0) OP_TRACE(op, Err, "rename: file %s, errno %d", src, err);
  co_return err;
}

// The open files for which mark_delete has come and make_hidden has not. They are held meanwhile,
// or one that is closed in between would keep its hidden name for ever.
class MarkedFiles {
 public:
  // Members are destroyed in reverse order: the reference to the file goes first, while the lease
  // still holds the client.
  struct Mark {
    ClientLease client;
    Fid parent;
    int64_t thread;
    InodeRef file;
  };

  // Left undestroyed on purpose of lifetime: no destructor runs at exit that would release files
  // after their client.
  static MarkedFiles& Get() {
    static auto* files = new MarkedFiles;
    return *files;
  }

  void Add(Mark mark) {
    std::lock_guard lock(mutex_);
    // Newest first, so that the search in Take meets a thread's last mark before its older ones.
    marks_.push_front(std::move(mark));
  }

  // That of a file; or, if it can't be told which is meant, this thread's last in the directory.
  Mark Take(const KivClient& client, const Fid& parent, const Fid* file) {
    // With `file` the thread doesn't matter, and a mark set by another thread is found as well.
    // Without a match the returned mark has no file, which callers must check.
    std::lock_guard lock(mutex_);
    const auto at = std::ranges::find_if(marks_, [&](const Mark& mark) {
      return mark.client.get() == &client && mark.parent == parent &&
             (file ? mark.file->primaryFid_ == *file : mark.thread == GetMyThreadId());
    });
    if (at == marks_.end()) return {};
    // Moved out before the entry is erased, so the reference passes to the caller and is not
    // released under the lock.
    Mark mark = std::move(*at);
    marks_.erase(at);
    return mark;
  }

 private:
  std::mutex mutex_;
  std::list<Mark> marks_;
};

// Second half of mark_delete and make_hidden. The mark is found by the fid that was hidden, if one
// came back, or else by the thread. The reference in it is let go on return, after any unmarking.
int HideMarked(KivClient& client, const Fid& parent, const char* name) {
  Fid hidden;
  const int err = client.MakeHidden(parent, name, &hidden);
  auto mark = MarkedFiles::Get().Take(client, parent, hidden.cid != 0 ? &hidden : nullptr);
  // The marked file had the name no more: it stays.
  if (!mark.file) mark = MarkedFiles::Get().Take(client, parent, nullptr);
  // The file is unmarked if hiding failed or if another file was hidden in its place, as it is
  // then not deleted.
  if (mark.file && (err != 0 || mark.file->primaryFid_ != hidden)) {
    client.itab_->UnmarkDelete(mark.file->primaryFid_);
  }
  return err;
}

}  // namespace

// Both lists use the names `fs`, `pFid` and `name` of the function around them, so its parameters
// must be called that.
#define NAME_NEEDS {{fs, kNoFs}, {name, "name is NULL"}, {pFid, "pFid is NULL"}, IsName(name)}
#define REMOVE_NEEDS {{fs, kNoFs}, {pFid, "parent fid is NULL"}, {IsName(name), "name is NULL"}}

extern "C" {

// `cFid` may be null and is therefore not among the needs; Remove then asks for no attributes.
KIVO_EXPORT int remove_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
                          bool needToCheckKvstoreTable) {
  Call call(fs, {kMinusOne, kCodeAndErrno}, REMOVE_NEEDS);
  const RemovalRules rules{cFid != nullptr, recursive, needToCheckKvstoreTable};
  if (!call) return call.refusal();
  return call.Wait(Remove(call.op(), ToFid(pFid), name, ToFid(cFid), rules));
}

// The same removal as remove_ll, but it is started and the outcome goes to the callback.
KIVO_EXPORT void remove_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid,
                                 bool recursive, bool needToCheckKvstoreTable, void* creds,
                                 CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, {kMinusOne, kCode}, g_asyncWASlabs.removeLLWASlab_,
                 REMOVE_NEEDS);
  const RemovalRules rules{cFid != nullptr, recursive, needToCheckKvstoreTable};
  if (call) call.Start(ToFid(pFid), Remove(call.op(), ToFid(pFid), name, ToFid(cFid), rules));
}

// Doesn't pass through RemoveFile. For a file that is open, mark_delete and make_hidden are the
// way to keep it.
KIVO_EXPORT int unlink_ll(hdfsFS fs, FuseFid* pFid, const char* name) {
  const Call call(fs, kMinusOne, NAME_NEEDS);
  return call ? call.Result(call.client().Unlink(ToFid(pFid), name)) : call.refusal();
}

// Waits, returns the result and leaves the callback alone; so do rmdir_async_ll and
// make_hidden_async.
KIVO_EXPORT int unlink_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*,
                                CallbackFunc, void*, void*) {
  return unlink_ll(fs, pFid, name);
}

KIVO_EXPORT int rmdir_ll(hdfsFS fs, FuseFid* pFid, const char* name) {
  const Call call(fs, kMinusOne, NAME_NEEDS);
  return call ? call.Result(call.client().Rmdir(ToFid(pFid), name)) : call.refusal();
}

KIVO_EXPORT int rmdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*, CallbackFunc,
                               void*, void*) {
  return rmdir_ll(fs, pFid, name);
}

// `dstName` is not checked, since null has a meaning in Rename: the old name stays.
KIVO_EXPORT int rename_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                          const char* dstName) {
  Call call(fs, kCodeAndErrno, {srcPFid, srcName, dstPFid});
  if (!call) return call.refusal();
  return call.Wait(Rename(call.op(), ToFid(srcPFid), srcName, ToFid(dstPFid), dstName));
}

KIVO_EXPORT void rename_async_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                                 const char* dstName, void* creds, CallbackFunc cb, void* cbArg,
                                 void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCodeAndErrno, g_asyncWASlabs.renameLLWASlab_,
                 {fs, srcPFid, srcName, dstPFid});
  const Fid from = ToFid(srcPFid);
  if (call) call.Start(from, Rename(call.op(), from, srcName, ToFid(dstPFid), dstName));
}

// Tells the caller which way to go. If the file is not open here `canDelete` is true and nothing
// is kept; if it is, the mark waits for make_hidden.
KIVO_EXPORT int mark_delete(hdfsFS fs, FuseFid* cFid, FuseFid* pFid, bool* canDelete) {
  const Call call(fs, kMinusOne,
                  {{fs, kNoFs}, {cFid, "cFid is NULL"}, {pFid, "pFid is NULL"}, canDelete});
  if (!call) return call.refusal();
  InodeRef file = call.client().itab_->MarkDelete(ToFid(cFid), ToFid(pFid));
  *canDelete = !file;
  // The file is moved into the list, so `canDelete` has to be worked out before this.
  if (file) MarkedFiles::Get().Add({call.lease(), ToFid(pFid), GetMyThreadId(), std::move(file)});
  return call.Result(0);
}

// Comes after mark_delete, and on the same thread, because the mark may have to be found by the
// thread that set it.
KIVO_EXPORT int make_hidden(hdfsFS fs, FuseFid* pFid, const char* name) {
  const Call call(fs, kMinusOne, NAME_NEEDS);
  return call ? call.Result(HideMarked(call.client(), ToFid(pFid), name)) : call.refusal();
}

KIVO_EXPORT int make_hidden_async(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*,
                                  CallbackFunc, void*, void*) {
  return make_hidden(fs, pFid, name);
}

}  // extern "C"
