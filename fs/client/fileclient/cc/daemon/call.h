// How the entry points for daemons begin and end. Each operation is one task, with two entries:
//
//   Call call(fs, kCodeAndErrno, {{pFid, "pFid is NULL"}});
//   return call ? call.Wait(Lookup(call.op(), ToFid(pFid), ...)) : call.refusal();
//
//   AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.lookupLLWASlab_, {{pFid}});
//   if (call) call.Start(ToFid(pFid), Lookup(call.op(), ToFid(pFid), ...));
#pragma once

#include <cerrno>
#include <initializer_list>
#include <memory>

#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/common/export.h"
#include "include/kivo/kivo_daemon.h"

// A line in the module of the operation's form.
#define OP_TRACE(op, level, ...)                     \
  do {                                               \
    if ((op).waits()) {                              \
      KTRACE(LibHdfsApiSupport, level, __VA_ARGS__); \
    } else {                                         \
      KTRACE(FuseSupportAsync, level, __VA_ARGS__);  \
    }                                                \
  } while (false)

namespace kivo::fs {

inline Fid ToFid(const FuseFid* fid) { return fid ? Fid(fid->cid, fid->cinum, fid->uniq) : Fid(); }
inline FuseFid ToFuseFid(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
inline bool IsName(const char* name) { return name && *name; }

// How an entry point tells of an error.
enum ResultForm : uint8_t {
  kMinusOne,      // and errno
  kOne,           // and errno
  kCode,          // errno stays
  kCodeAndErrno,  // which becomes 0 without an error
  // For tasks that give a number of bytes, or a negative error:
  kCountOrMinusOne,
  kCountOrNegated,
};
struct ResultForms {
  ResultForms(ResultForm both) : refused(both), failed(both) {}  // NOLINT: as most have it
  ResultForms(ResultForm refused, ResultForm failed) : refused(refused), failed(failed) {}

  ResultForm refused;
  ResultForm failed;
};

// What a task gives for an error that is to be told as refusals are.
inline constexpr int kRefusalBit = 1 << 30;
inline int AsRefusal(int err) { return err != 0 ? kRefusalBit | err : 0; }

// What must hold of the arguments; what the log says otherwise, if anything; and the error.
struct Need {
  template <class Condition>
  Need(const Condition& holds, const char* otherwise = nullptr, int err = EINVAL)  // NOLINT
      : holds(static_cast<bool>(holds)), otherwise(otherwise), err(err) {}

  bool holds;
  const char* otherwise;
  int err;
};
using Needs = std::initializer_list<Need>;

inline constexpr char kNoFs[] = "fs object is NULL";

// A call that blocks, for the calling thread's user. It is false when it is refused.
class Call {
 public:
  Call(hdfsFS fs, ResultForms forms, Needs needs = {});
  explicit operator bool() const { return err_ == 0; }
  int refusal() const { return Result(AsRefusal(err_)); }

  const ClientLease& lease() const { return fs_->client; }
  KivClient& client() const { return *fs_->client; }
  Op& op() { return op_ ? *op_ : op(client()); }
  Op& op(KivClient& other) { return op_.emplace(other); }

  // These give the entry point's result, and see to errno.
  int Wait(Task<int> task);
  int Result(int err) const;

 private:
  const int errnoBefore_ = errno;
  const hdfsFS fs_;
  const ResultForms forms_;
  int err_;
  std::optional<Op> op_;
};

// A call with a callback. It is false when it is refused, and has called back then.
class AsyncCall {
 public:
  struct Caller {
    void* creds;  // null: the process's user
    CallbackFunc cb;
    void* cbArg;
    KivClient* client = nullptr;  // if not the handle's
  };
  AsyncCall(hdfsFS fs, Caller caller, ResultForms forms, AsyncWASlabs::Slab* slab, Needs needs);
  AsyncCall(Caller caller, ResultForms forms, Needs needs);
  explicit operator bool() const { return pending_ != nullptr; }

  Op& op() { return *pending_->op; }

  // Runs all of the task on the file's queue, or on another one.
  void Start(const Fid& file, Task<int> task) { StartOn(QueueOf(file), std::move(task)); }
  void StartOn(uint32_t queue, Task<int> task);
  // Begins the task here. The handle is freed only after the daemon's callback, so that calls with
  // it until then can be refused.
  void StartClose(hdfsFile handle, const Fid& file, Task<int> task);

 private:
  struct Pending {
    Caller caller;
    ResultForms forms;
    AsyncWASlabs::Slab* slab;
    Op* op;
    std::unique_ptr<hdfsFile_internal> closed = {};
  };
  void Begin(int err, Pending pending);
  static void Ended(void* pending, int result);

  std::unique_ptr<Pending> pending_;
};

}  // namespace kivo::fs
