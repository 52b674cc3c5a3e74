// The handles through which a caller makes and changes tables.
#pragma once

#include <mutex>

#include "fs/client/fileclient/cc/tableapi/connection.h"

namespace kivo::fs {

// Any thread may use it. As a job it is its own end.
class KivoDBAdminHandle final : public KivoDBHandle {
 public:
  explicit KivoDBAdminHandle(ConnectionRef connection)
      : KivoDBHandle(PELQ_HANDLE_TYPE::ADMIN), pelqConn(std::move(connection)) {}

  // Has the pool run an operation, which calls ReplEnded after its callback. False when too many
  // wait there.
  [[nodiscard]] bool enqueueRepl(ClientAsyncHandle* op);
  void ReplEnded();

  // Ends the handle after its operations. EINVAL when that is under way.
  [[nodiscard]] int Destroy(hb_admin_disconnection_cb cb, void* context);
  void doWork() override;

  const ConnectionRef pelqConn;

 private:
  std::mutex adminHandleMtx_;  // guards what follows
  int numOutStandingAsyncRequests_ = 0;
  bool destroyed_ = false;
  hb_admin_disconnection_cb disconnectCb_ = nullptr;
  void* userContext_ = nullptr;
};

}  // namespace kivo::fs
