// A connection of the table interface: a cluster, a user, and the tables that he has open.
#pragma once

#include <atomic>
#include <memory>

#include "fs/client/fileclient/cc/tableapi/handle.h"
#include "fs/client/fileclient/cc/tableapi/table_cache.h"

namespace kivo::fs {

class KivoDBAdminHandle;
class KivoDBClientHandle;

// Shared by the caller, until shutdown, and its clients and admins. Any thread may use it.
class KivoDBConnectionHandle final : public KivoDBHandle {
 public:
  static constexpr int kNoCluster = 1;

  // Also starts the pools.
  [[nodiscard]] static int Create(const char* hosts, const char* user,
                                  KivoDBConnectionHandle** made);
  // The caller's last call. It may be gone afterwards.
  void shutdown();

  // New handles, which end by themselves when they are told to.
  KivoDBClientHandle* getClientHandle();
  KivoDBAdminHandle* getAdminHandle();
  void removeClientHandle() { --numClients_; }
  void removeAdminHandle() { --numAdmins_; }

  // Whether the process may still act for the user.
  [[nodiscard]] int CheckUser() const;

  [[nodiscard]] int getKivoTableInode(StringRef path, TableRef* table,
                                      ClientAsyncHandle* job = nullptr) {
    return kivoTableCache_.getKivoTableInode(path, table, job);
  }
  void expireInode(const TableRef& table) { kivoTableCache_.expireInode(table); }
  void expireTable(StringRef path) { kivoTableCache_.expireTable(path); }

  [[nodiscard]] int isOLT(StringRef path, bool* isOlt);
  // A flag of this process, which lasts while its client remembers the table.
  [[nodiscard]] int isTableEnabled(StringRef path, bool* enabled);
  [[nodiscard]] int setTableEnabled(StringRef path, bool enabled);

  const ClientLease kivClient;
  const UserRef kivoUserInfo;

 private:
  KivoDBConnectionHandle(const ClientLease& client, const UserRef& user);

  template <class Use>
  int WithTable(StringRef path, Use use);

  std::shared_ptr<KivoDBConnectionHandle> self_;  // the caller's share
  KivoDBTableCache kivoTableCache_;
  std::atomic<int> numClients_ = 0;
  std::atomic<int> numAdmins_ = 0;
};

using ConnectionRef = std::shared_ptr<KivoDBConnectionHandle>;

}  // namespace kivo::fs
