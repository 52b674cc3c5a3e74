// Puts, deletes, appends and increments in a caller's hands.
#pragma once

#include <atomic>
#include <variant>

#include "fs/client/fileclient/cc/tableapi/operation.h"
#include "fs/client/fileclient/cc/tablerows/put.h"

namespace kivo::fs {

enum class PELQ_MUTATION_TYPE : int32_t {
  INVAL_MUT,
  PUT,
  APPEND,
  INCREMENT,
  DELETEX,
  BRASK_PUT,            // these are of the object store's index
  BRASK_CHECK_AND_PUT,  // no handle is of this kind
  BRASK_DELETEX,
};

class KivoDBMutationHandle final : public KivoDBOpHandle {
 public:
  KivoDBMutationHandle(StringRef row, PELQ_MUTATION_TYPE type);

  [[nodiscard]] int Send(KivoDBClientHandle* client, hb_mutation_cb cb, void* context);

  // Each is null for a handle of the other kind.
  KivoCPut* put() { return std::get_if<Put>(&row_); }
  KivoCIncrement* increment() { return std::get_if<KivoCIncrement>(&row_); }
  KivoCMutation& kivoMut() { return put() ? static_cast<KivoCMutation&>(*put()) : *increment(); }

  bool isDelete() const {
    return mutType == PELQ_MUTATION_TYPE::DELETEX || mutType == PELQ_MUTATION_TYPE::BRASK_DELETEX;
  }
  // Whether it passes through the table's buffers.
  bool isBuffered() const {
    return mutType != PELQ_MUTATION_TYPE::APPEND && mutType != PELQ_MUTATION_TYPE::INCREMENT;
  }

  const PELQ_MUTATION_TYPE mutType;
  bool bufferable = true;
  KivoDBMutationHandle* nextRetired = nullptr;

 private:
  // The first of a buffer's puts is the job that ends them all, off the thread that flushed them.
  class Put final : public KivoCPut, public ClientAsyncHandle {
   public:
    Put(KivoDBMutationHandle* handle, char typeCode, StringRef row)
        : KivoCPut(typeCode, row), handle_(handle) {}

    void callBack(int status) override;
    void doWork() override;

   private:
    KivoDBMutationHandle* const handle_;
    int status_ = 0;
  };

  int Prepare() override;
  bool StartAtOnce(KivoDBClientHandle::Ticket* ticket) override;
  bool MayGoAway() override;
  void Run() override;
  void Back(int err) override;
  void Deliver(int err) override;
  Task<int> Change(Op& op);
  void Buffer();
  bool LetGo();

  std::variant<std::monostate, Put, KivoCIncrement> row_;
  hb_mutation_cb mutCb_ = nullptr;

  // A buffered one ends when both the worker, if it had one, and the flush have let go of it.
  std::atomic<int> holders_ = 0;
  int flushErr_ = 0;
};

}  // namespace kivo::fs
