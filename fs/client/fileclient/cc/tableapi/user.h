// The user of a connection, and how a thread comes to act for him.
#pragma once

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/base/thread_identity.h"

namespace kivo::fs {

class KivClient;

struct ConnectionUser {
  SavedIdentity who;  // by name
  bool couldAct;      // the connection's own cluster let the process act for others
};
using UserRef = std::shared_ptr<const ConnectionUser>;  // null: the process's own

// For the pools' threads, on which every job sets its own. Any cluster's client will do.
[[nodiscard]] int ActFor(const UserRef& user, KivClient& client);

// Does the work for the user, and gives the thread its own back.
template <class Work>
[[nodiscard]] int AsUser(const UserRef& user, KivClient& client, Work work) {
  struct Restore {
    ~Restore() { RestoreThreadLocalUserInfo(std::move(saved)); }
    SavedIdentity saved;
  } restore{SaveThreadLocalUserInfo()};
  const int err = ActFor(user, client);
  return err != 0 ? err : work();
}

}  // namespace kivo::fs
