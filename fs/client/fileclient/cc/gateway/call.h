// A call of the gateway's host, from its entry to its one callback.
//
//   Start(slabs.fileStatWASlab_, {client, QueueOf(fid)}, {cb, arg},
//         [=](Op& op) -> Task<int> { ... });
//
// What the work captures stays until the callback has returned, so the host may be shown it.
#pragma once

#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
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
  bool asIfWaiting = false;  // StartOptions
};

// Starts work(Op&), a Task<int>.
template <class Work>
void Start(Slab* slab, const Where& where, Completion host, Work work) {
  struct Started : Call {
    Started(Slab* slab, Completion host, Work&& work) : Call(slab, host), work(std::move(work)) {}
    Work work;
  };
  auto* call = new Started(slab, host, std::move(work));
  Op& op = *call->op();
  op.Enter(where.client, where.creds);
  op.Start(where.queue, call->work(op), &Call::Done, static_cast<Call*>(call),
           {.endOnExecutor = where.endOnExecutor, .asIfWaiting = where.asIfWaiting});
}

// For what has no task. Runs work(), which may block and returns the status, in the caller's name
// on a thread that `run` finds, and then the callback on the executor. So no other callback has to
// wait for the work.
template <class Work>
void RunAside(void (*run)(const AsyncTask&), Slab* slab, Completion host, Work work, Here here) {
  struct Queued : Call {
    Queued(Slab* slab, Completion host, Work&& work) : Call(slab, host), work(std::move(work)) {}
    int Finish(int status) override { return status; }
    int RunAsCaller() {
      const ScopedIdentity asCaller(caller);
      return work();
    }
    const SavedIdentity caller = SaveThreadLocalUserInfo();
    Work work;
    AsyncTask ending{&Call::Done, static_cast<Call*>(this)};
  };
  auto* call = new Queued(slab, host, std::move(work));
  call->op()->cbarg = host.arg;
  call->op()->dbgInfo.Record(here);
  const auto runAndEnd = [](void* arg, int) {
    auto* queued = static_cast<Queued*>(arg);
    AsyncTaskExecutor::SubmitTask(&queued->ending, queued->RunAsCaller());
  };
  run({runAndEnd, call});
}

// Runs what finds clusters and files, on as many threads as the executor has.
void RunFinder(const AsyncTask& task);
template <class Work>
void Find(Slab* slab, Completion host, Work work, Here here = Here::current()) {
  auto find = [work = std::move(work)]() mutable { return PositiveCode(work()); };
  RunAside(&RunFinder, slab, host, std::move(find), here);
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
