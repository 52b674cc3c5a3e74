// One operation of a client: who asks, and how it waits. What has to wait is written once, as a
// task (fs/queues/task.h), and has two entries:
//
//   Task<int> ops::Unlink(Op& op, Fid parent, std::string name);
//
//   int KivClient::Unlink(const Fid& parent, const std::string& name) {
//     Op op(*this);
//     return op.Wait(ops::Unlink(op, parent, name));
//   }
//   void AsyncNames::Unlink(..., const CredentialsMsg* creds, CallbackFunc cb, void* arg, Op* wa) {
//     if (!Enter(wa, client(), creds, cb, arg)) return;
//     wa->Start(QueueOf(parent), ops::Unlink(*wa, parent, name), cb, arg);
//   }
//
// Only the leaves at the end of this file know that there are two forms.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <source_location>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/queues/task.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class CredentialsMsg;
class KivClient;
class SetattrMsg;

// Who asks, for what is kept until later.
struct Asker {
  SavedIdentity user;
  // In its place, a host's own message. Only its leave to act for the user is renewed.
  std::shared_ptr<const CredentialsMsg> given;

  static Asker Of(const CredentialsMsg& creds);
};

struct StartOptions {
  bool postFirst = false;      // nothing runs inside Start
  bool endOnExecutor = false;  // the callback comes on a thread that may block
  bool asIfWaiting = false;    // it stands in for a blocking call: see hasBlockingRules
  // After a request it goes on on the RPC thread, since waking another would take as long as the
  // checksums do. Before steps that take longer it awaits GoAside.
  bool readsAhead = false;
  // Once it is set, the operation sends nothing more and ends with ECANCELED as soon as it can.
  // Only for an operation that merely fetches, and whose caller may leave before its end: one that
  // stores or commits runs to its end. The flag stays until the operation has ended; whoever sets
  // it calls WakeSleepers.
  const std::atomic<bool>* stop = nullptr;
};

class Op : public Driver {
 public:
  // A work area, for Enter. Or an operation that needs no client and acts for the calling thread.
  Op() {}
  // Acts for the calling thread (thread_identity.h), or with these credentials, which are copied.
  explicit Op(KivClient& client, const CredentialsMsg* creds = nullptr) : client_(&client) {
    if (creds) ActAs(*creds);
  }
  Op(KivClient& client, const Asker& asker)
      : client_(&client), actsForThread_(false), asker_(asker) {}

  // Readies a work area for Start: the same, with the thread's identity copied.
  void Enter(KivClient& client, const CredentialsMsg* creds = nullptr);
  void Enter(KivClient& client, const Asker& asker);
  // The same, for the client and the user of another operation.
  void Enter(const Op& parent);

  // Runs the task to its end on the calling thread. EDEADLK on one of the client's queues.
  [[nodiscard]] int Wait(Task<int> task);
  // Runs it here until it first has to wait, then on the queue `home`. cb(arg, result) comes once,
  // there or inside this call, and may free the Op or use it again. The client stays until then.
  void Start(uint32_t home, Task<int> task, CallbackFunc cb, void* arg, StartOptions options = {});
  // Starts it with the rules of a blocking call, and sleeps until its end. EDEADLK as for Wait.
  [[nodiscard]] int StartAndWait(uint32_t home, Task<int> task);
  // The callback for an Op made by `new` whose result nobody wants; its argument is the Op.
  static void Delete(void* op, int);

  // The two forms of a call differ in what they retry, and in some of what they send.
  bool hasBlockingRules() const { return waits() || asIfWaiting_; }
  bool readsAhead() const { return readsAhead_; }
  // StartOptions::stop; for a thread that waits, that of its StopsWith.
  const std::atomic<bool>* stop() const { return stop_; }
  bool IsStopped() const { return stop_ && *stop_; }
  bool hasClient() const { return client_; }
  KivClient& client() const { return *client_; }

  // ---- Who asks (call/credentials.cc)

  // Fills in a request's credentials, and the owner of what it makes, as KivClient::AddCredentials
  // does. EINVAL also for an owner when the given credentials have no group. A started operation
  // never waits here: its user was looked up before its task began.
  [[nodiscard]] int AddCredentials(CredentialsMsg* creds, SetattrMsg* owner = nullptr);
  // Before each try: puts in what is known of the user by now. When that cannot be told, the
  // credentials stay as they are. Costs next to nothing while nothing is new.
  Task<int> RenewCredentials(CredentialsMsg* creds) {
    return !creds || IsUpToDate(*creds) ? Task<int>::Ready(0) : RefillCredentials(creds);
  }
  // A server calls the leave to act for the user expired. Waits for another one, on a hard mount as
  // long as it takes, and tells whether there is one.
  Task<int> RenewLeave();
  Task<int> RenewLeave(bool isHardMount);
  // Awaits fetch(), a Task<int> that takes a turn, fetches what all users share, such as the place
  // of a container, and gives the turn back. Others wait for that, and an answer about the user may
  // take for ever. So he is asked about before; and if a server calls his leave expired, fetch()
  // ends with ETIME, and is awaited again once there is a new one.
  template <class Fetch>
  Task<int> ForAll(Fetch fetch) {
    return RunForAll(fetch);
  }

  // Whose entries of the caches it may use.
  uint32_t uid() const;
  // Whom to name when something is left to be done in the user's name.
  Asker asker() const;
  // Those that it was given; null when it acts for a thread.
  const CredentialsMsg* givenCreds() const { return asker_.given.get(); }
  // From now on it acts with these credentials; or for the user of that name, if there is a name.
  void ActAs(const CredentialsMsg& creds);
  Task<int> ActAsUser(const char* userName);

  // Lets the operation do a step for somebody else, such as sending what another user has written.
  // The scope may span awaits. No `stop` ends that step.
  class ActingAs {
   public:
    ActingAs(Op& op, const Asker& asker)
        : op_(op),
          saved_(std::exchange(op.asker_, asker)),
          actedForThread_(std::exchange(op.actsForThread_, false)),
          hadAsked_(std::exchange(op.hasAsked_, false)),
          stop_(std::exchange(op.stop_, nullptr)) {
      op_.filled_ = nullptr;
    }
    ActingAs(const ActingAs&) = delete;
    ~ActingAs() {
      op_.asker_ = std::move(saved_);
      op_.actsForThread_ = actedForThread_;
      op_.hasAsked_ = hadAsked_;
      op_.filled_ = nullptr;
      op_.stop_ = stop_;
    }

   private:
    Op& op_;
    Asker saved_;
    const bool actedForThread_;
    const bool hadAsked_;
    const std::atomic<bool>* const stop_;
  };

  // Lets the calling thread act for the operation's user until the end of the scope.
  class OnThread {
   public:
    explicit OnThread(const Op& op);
    OnThread(const OnThread&) = delete;
    ~OnThread();

   private:
    const bool changed_;
    SavedIdentity saved_;
  };

  // ---- For CWASlab
  void* cbarg = nullptr;
  Op* anext = nullptr;
  Op* aprev = nullptr;

 private:
  void TakeThreadsIdentity();
  currentUserInfo* User();
  const void* Source(const currentUserInfo* user) const;
  bool IsUserKnown();
  bool MayAsk() const { return waits() && !hasAsked_ && !isForAll_; }
  Task<int> LookUpUser();
  Task<int> LookUpUserFirst(Task<int> task);
  bool IsUpToDate(const CredentialsMsg& creds);
  Task<int> RefillCredentials(CredentialsMsg* creds);
  Task<int> RunForAll(std::function<Task<int>()> fetch);
  static void Ended(void* op, int result);

  KivClient* client_ = nullptr;
  bool actsForThread_ = true;  // for the running thread's user; else for:
  Asker asker_;
  bool hasAsked_ = false;  // about the user, who is not asked about again
  bool isForAll_ = false;  // others wait for it: see ForAll
  // The last credentials that it filled in, and after what.
  const CredentialsMsg* filled_ = nullptr;
  const void* filledFrom_ = nullptr;

  AsyncTask callback_;
  bool endsOnExecutor_ = false;
  bool asIfWaiting_ = false;
  bool readsAhead_ = false;
  const std::atomic<bool>* stop_ = nullptr;
};

// The beginning of a callback entry: Op::Enter, or for a null work area cb(arg, EINVAL) and false.
[[nodiscard]] bool Enter(Op* wa, KivClient& client, const CredentialsMsg* creds, CallbackFunc cb,
                         void* arg);
// The same for one that calls back with a number of bytes: -EINVAL.
[[nodiscard]] bool EnterCounting(Op* wa, KivClient& client, const CredentialsMsg* creds,
                                 CallbackFunc cb, void* arg);

// ---- Home queues. Their threads start when one is first named.

// One of the queues for files; the same for the same hash.
uint32_t GetYormCpuQid(uint32_t hash);
inline uint32_t QueueOf(const Fid& fid) { return GetYormCpuQid(fid.cid + fid.cinum); }
uint32_t DivaQueue(bool needsMaster);
// The calling thread's queue, if it serves one.
uint32_t MyQueueOr(uint32_t other);

// ---- The leaves

using Here = std::source_location;

// Goes on on the home queue. Nothing for a thread that waits.
Task<int> GoHome(Op& op);

// For one that reads ahead: goes on on a thread for calculations, so that several decrypt side by
// side.
Task<int> GoAside(Op& op);

// Waits, but not on once `stop` is set, by default once the client closes; nor once the operation's
// own is.
Task<int> Delay(Op& op, std::chrono::milliseconds time, const std::atomic<bool>* stop = nullptr,
                Here here = Here::current());

// One call, as RpcThr::SendRequest.
Task<int> Send(Op& op, RpcBinding* binding, uint16_t programId, uint16_t procedureId,
               const google::protobuf::MessageLite* request,
               google::protobuf::MessageLite* response, RpcCallOptions options = {},
               Here here = Here::current());

// Runs step(), which returns an int, in the user's name on a thread that may block. Only for what
// has no task: files, DNS, user look-ups, tickets.
Task<int> RunBlocking(Op& op, std::function<int()> step, bool othersWait, Here here);
template <class Step>
Task<int> Blocking(Op& op, const Step& step, Here here = Here::current()) {
  return RunBlocking(op, std::cref(step), false, here);
}
// The same for a part of looking up users, containers or the location service itself, for which
// steps of all kinds wait. So it has threads of its own, and itself waits for none of the others.
template <class Step>
Task<int> LookUp(Op& op, const Step& step, Here here = Here::current()) {
  return RunBlocking(op, std::cref(step), true, here);
}

// Awaits each(Op&, i), a Task<int>, for i from 0 to n - 1; `width` of them at a time, or one by one
// for a thread that waits. The first error is the result: no more are begun, all are waited for.
Task<int> RunParallel(Op& op, size_t n, size_t width, std::function<Task<int>(Op&, size_t)> each,
                      Here here);
template <class Each>
Task<int> Parallel(Op& op, size_t n, size_t width, const Each& each, Here here = Here::current()) {
  return RunParallel(op, n, width, std::cref(each), here);
}

}  // namespace kivo::fs
