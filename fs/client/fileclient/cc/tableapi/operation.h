// The one life of gets and mutations: claimed, prepared, queued, run, perhaps run again, delivered.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/tableapi/client.h"
#include "fs/client/fileclient/cc/tablerows/cells.h"

namespace kivo::fs {

enum class PELQ_OPERATION_TYPE { INVAL_OP, GET, SCAN, MUTATION, REPL };

// Gives each family of a selection its id, and logs a failure.
[[nodiscard]] int populate_family_ids(const KivoDBTableInode& table, KivoCRowConstraint* rc);

// Operations whose callbacks have returned. Their client is told of many at a time, at the latest
// when this goes.
class EndedOperations {
 public:
  EndedOperations() = default;
  EndedOperations(const EndedOperations&) = delete;
  ~EndedOperations() { Tell(); }

  void Add(KivoDBClientHandle* client, const KivoDBClientHandle::Ticket& ticket);

 private:
  void Tell();

  KivoDBClientHandle* client_ = nullptr;
  std::array<KivoDBClientHandle::Ticket, 32> tickets_;
  size_t count_ = 0;
};

// Its caller's, but from a send until just before the callback the library's.
class KivoDBOpHandle : public KivoDBHandle {
 public:
  bool inFlight() const { return inFlight_.load(std::memory_order_acquire); }

  void doWork() final;

  const PELQ_OPERATION_TYPE opType;

 protected:
  explicit KivoDBOpHandle(PELQ_OPERATION_TYPE type)
      : KivoDBHandle(PELQ_HANDLE_TYPE::OP), opType(type) {}

  // Begins a send. EINVAL while another is in flight, which goes on.
  [[nodiscard]] int Claim();
  // Prepares the claimed handle and queues it. After an error it is the caller's again, who has not
  // been called back.
  [[nodiscard]] int Send(KivoDBClientHandle* client, StringRef tableName, void* context);
  // Ends a try, on a thread of either pool. The handle's first ESTALE opens the table anew and runs
  // it again.
  void Finish(int err);
  void Finish(int err, EndedOperations* ended);

  // For Deliver: the handle is its caller's from now on, and must not be touched.
  void Release();
  // For Run of a mutation: a flush need not wait any longer before it has the buffers sent.
  void LeftQueue();
  bool isRetry() const { return isRetry_; }

  // Fits the selections to pelqInode, with PrepareSelection.
  [[nodiscard]] virtual int Prepare() = 0;
  [[nodiscard]] int PrepareSelection(KivoCRowConstraint* rc, std::optional<char> mutationType = {});
  // Starts the prepared handle without the pool, if it can. It leads to one Finish, elsewhere.
  virtual bool StartAtOnce(KivoDBClientHandle::Ticket* /*ticket*/) { return false; }
  // Whether the prepared handle may have to wait for a server by GoAway.
  virtual bool MayGoAway() { return true; }
  // On a thread of the pool, as the connection's user. It leads to one Finish, to RunAgain from
  // anywhere, or to GoAway.
  virtual void Run() = 0;
  void RunAgain();
  // For what waits for a server. False as long as that is best done on this thread. Else what
  // `ask(op)` gives is awaited without one, and then Back comes, maybe before this returns.
  [[nodiscard]] bool GoAway(const std::function<Task<int>(Op&)>& ask);
  // On a thread of the pool, which may still act for another job's user, with the result. It leads
  // to one Finish, or to RunHere.
  virtual void Back(int err) = 0;
  void RunHere();
  // Calls Release, and then the caller.
  virtual void Deliver(int err) = 0;

  KivoDBClientHandle* pelqClient = nullptr;
  TableRef pelqInode;
  void* userContext = nullptr;

 private:
  [[nodiscard]] int prepareForEnqueue(StringRef path, ClientAsyncHandle* job = nullptr);
  [[nodiscard]] int Reopen();
  bool isMutation() const { return opType == PELQ_OPERATION_TYPE::MUTATION; }

  static void CameBack(void* handle, int err);

  KivoDBClientHandle::Ticket ticket_;
  std::unique_ptr<Op> away_;  // of GoAway, until Back
  int awayErr_ = 0;
  std::atomic<bool> inFlight_ = false;
  bool hasRetried_ = false;  // in its whole life
  bool isRetry_ = false;
};

}  // namespace kivo::fs
