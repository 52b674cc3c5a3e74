// Requests to a cluster's location service (DIVA) for a server key or a ticket, and what is done
// with the answers.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/callback.h"

namespace kivo::fs {

class CredentialsMsg;
class RpcBinding;
enum ServerKeyType : int;

// Asks one node after the other until one answers. Both functions return at once; the work is done
// on the first RPC queue of the calling thread's instance.
class ServerKeyRetriever {
 public:
  // Before a node that is about to take the lead is asked again. Tests don't wait.
  static inline std::atomic<int> MIN_WAITING_TIME_IN_SECS = 3;

  struct Request {
    std::vector<RpcBinding*> divas;
    std::string cluster;  // whose key or ticket it is
    CallbackFunc callback;
    void* arg;
    uint32_t callbackQueue;
  };

  // Makes a server ticket of the key. Keeps the key itself only if it is that of the node's own
  // cluster. Also takes over the cluster's blacklist.
  static void GetAndInstallServerKeyAndTicket(Request request, const CredentialsMsg& creds,
                                              bool isLocalCluster);
  static void GetAndInstallTicket(Request request, const CredentialsMsg& creds, ServerKeyType type);
};

}  // namespace kivo::fs
