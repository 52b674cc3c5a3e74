// The tables that a connection has open.
#pragma once

#include <atomic>
#include <climits>
#include <condition_variable>
#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/tableapi/user.h"

namespace kivo::fs {

// An open table, with all that it takes to use it. Operations, scanners and results share it, and
// the last closes it. None of its puts is buffered then: each holds it until it has ended.
struct KivoDBTableInode {
  ClientLease kivClient;
  UserRef user;
  Asker writer;      // the same, for the buffers of puts
  uint32_t uid = 0;  // and who that was when the table was opened
  InodeRef inode;
  std::string name;                  // its path
  std::atomic<int64_t> numAway = 0;  // operations that wait for its servers without a thread

  // All in milliseconds. The first use after `renewTime` has it opened once more in the background,
  // so that nobody who uses it steadily ever waits for that.
  std::atomic<uint64_t> lastUse = 0;
  std::atomic<uint64_t> renewTime = 0;
  std::atomic<uint64_t> expireTime = 0;
  std::atomic<const void*> renewal = nullptr;  // the newest, while it runs: the time does not end
  void BeginTime(uint64_t now);

  // Asks the cluster, for its user, if the family is not known.
  [[nodiscard]] int GetFamilyId(StringRef family, int* id) const;
};
using TableRef = std::shared_ptr<KivoDBTableInode>;

// Opens a table for a user, and logs a failure.
[[nodiscard]] int OpenTableAs(const UserRef& user, KivClient& client, const std::string& path,
                              InodeRef* table);

// The path of a table that a caller names. That is the name itself, or lies in *mapped. EINVAL when
// there is none.
[[nodiscard]] int MapTableName(StringRef name, std::string* mapped, StringRef* path);

// Any thread may use it.
class KivoDBTableCache {
 public:
  KivoDBTableCache(ClientLease client, UserRef user)
      : kivClient_(std::move(client)), user_(std::move(user)) {}

  // Opens it if need be, or waits for the thread that does: EDEADLK on a queue of the client. That
  // is at its first use, and at the first after its time is over. A job of the pool does not wait
  // for another thread: it gets kBeingOpened, and runs again once that one has ended.
  static constexpr int kBeingOpened = INT_MIN;
  [[nodiscard]] int getKivoTableInode(StringRef path, TableRef* table,
                                      ClientAsyncHandle* job = nullptr);

  // The next to ask opens the table anew. The first leaves alone one that has taken its place.
  void expireInode(const TableRef& table);
  void expireTable(StringRef path);

  // Lets go of all. Of those that are still in use it has the buffers sent, and waits up to half a
  // minute for them, unless it is called on a queue of the client.
  void shutdown();

 private:
  using Lock = std::unique_lock<std::shared_mutex>;

  TableRef Find(StringRef path) const;
  [[nodiscard]] int Open(const std::string& path, TableRef* table);
  std::vector<TableRef> getOverflowInodes();
  void Expire(StringRef path, const KivoDBTableInode* only);

  const ClientLease kivClient_;
  const UserRef user_;

  std::shared_mutex mutex_;  // guards what follows
  std::map<std::string, TableRef, std::less<>> lookupMap_;
  std::map<std::string, std::vector<ClientAsyncHandle*>, std::less<>> opening_;  // and who waits
  std::condition_variable_any opened_;
};

}  // namespace kivo::fs
