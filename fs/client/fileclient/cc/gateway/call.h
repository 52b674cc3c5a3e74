// A call of the gateway's host, from its entry to its one callback.
//
//   Start(slabs.fileStatWASlab_, {client, QueueOf(fid)}, {cb, arg},
//         [=](Op& op) -> Task<int> { ... });
//
// What the work captures stays until the callback has returned, so the host may be shown it.
#pragma once

#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/errors.h"
#include "include/kivo/gni.h"

namespace kivo::fs::gateway {

using Slab = AsyncWASlabs::Slab;
inline AsyncWASlabs& slabs = g_asyncWASlabs;

struct Completion {
  void operator()(int status) const { cb(arg, status); }

  CallbackFunc cb;
  void* arg;
};

// Made by `new`. An operation gets Done as its callback, the call as its argument, and op().
class Call {
 public:
  Call(Slab* slab, Completion host) : slab_(slab), op_(AllocateWA(slab)), host_(host) {}
  Call(const Call&) = delete;
  virtual ~Call() { FreeWA(slab_, op_); }

  Op* op() const { return op_; }

  static void Done(void* arg, int result) {
    const std::unique_ptr<Call> call(static_cast<Call*>(arg));
    call->host_(call->Finish(result));
  }

 protected:
  // Writes the outputs, and returns the status.
  virtual int Finish(int result) { return PositiveCode(result); }

 private:
  Slab* const slab_;
  Op* const op_;
  const Completion host_;
};

struct Where {
  KivClient& client;
  uint32_t queue;
  const CredentialsMsg* creds = nullptr;  // null: the calling thread's user
  bool endOnExecutor = false;
  bool keepsSign = false;  // a negative result is the status as it is
};

// Starts work(Op&), a Task<int>.
template <class Work>
void Start(Slab* slab, const Where& where, Completion host, Work work) {
  struct Started : Call {
    Started(Slab* slab, Completion host, Work&& work) : Call(slab, host), work(std::move(work)) {}
    int Finish(int result) override { return keepsSign ? result : PositiveCode(result); }
    Work work;
    bool keepsSign = false;
  };
  auto* call = new Started(slab, host, std::move(work));
  call->keepsSign = where.keepsSign;
  Op& op = *call->op();
  op.Enter(where.client, where.creds);
  op.Start(where.queue, call->work(op), &Call::Done, static_cast<Call*>(call),
           {.endOnExecutor = where.endOnExecutor});
}

// Runs work(), which may block, and then the callback on the executor. For what has no task.
template <class Work>
void RunOnExecutor(Slab* slab, Completion host, Work work, Here here = Here::current()) {
  struct Queued : Call {
    Queued(Slab* slab, Completion host, Work&& work) : Call(slab, host), work(std::move(work)) {}
    int Finish(int) override { return PositiveCode(work()); }
    Work work;
    AsyncTask task;
  };
  auto* call = new Queued(slab, host, std::move(work));
  call->op()->cbarg = host.arg;
  call->op()->dbgInfo.Record(here);
  call->task.Init(&Call::Done, static_cast<Call*>(call));
  AsyncTaskExecutor::SubmitTask(&call->task, 0);
}

// ---- The host's values

template <class Object>
Object* FromHandle(uint64_t handle) {
  return reinterpret_cast<Object*>(handle);  // NOLINT(performance-no-int-to-ptr)
}
inline uint64_t HandleOf(const void* object) { return reinterpret_cast<uint64_t>(object); }

inline KivClient& ClientOf(uint64_t fs) { return *FromHandle<KivClient>(fs); }
inline ClientLease LeaseOf(KivClient& client) { return ClientLease(client.shared_from_this()); }
// The handle of a client, which stays from now on.
uint64_t KeepForGood(KivClient& client);

inline Fid FidOf(const GniFid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
inline GniFid ForHost(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

// Null stays null. EINVAL for too many groups.
[[nodiscard]] int CreateCredentials(const GniCreds* creds,
                                    std::shared_ptr<const CredentialsMsg>* message);

// The client of the cluster that a path names, and the path there.
[[nodiscard]] int GetClientFromPath(const std::string& uri, bool isQuon, ClientLease* client,
                                    std::string* rest = nullptr);

}  // namespace kivo::fs::gateway
