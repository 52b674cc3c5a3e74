// A read or write may hand its pages of shared memory to a server on this host.
#pragma once

#include <array>
#include <atomic>
#include <cerrno>

#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/common/errors.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

// One for each request. A server may be unable to attach the segment, or find another process's
// under its number, when it runs in a container with its own IPC namespace. Then the request goes
// by TCP, and if that succeeds the server is offered no more pages.
class LocalOffer {
 public:
  bool IsPossible(const RpcBinding& server) const {
    // Once refused, no other port of the server is tried either.
    return configuredLocalIO && server.IsPeerOnSameHost() && !server.IsLateWithLoan() &&
           !refusedBy_ && !IsApart(server);
  }

  // After each try, which has moved `size` bytes if the server is right. Says in `reply` if the
  // request is to go by TCP at once.
  void End(const RpcBinding* server, bool wasLocal, uint64_t size, FsReply* reply) {
    if (reply->err != 0) return;
    const int status = PositiveCode(reply->status);
    if (wasLocal && MayBeOfSegment(status, size)) {
      refusedBy_ = server;
      reply->isRepeated = true;
    } else if (!wasLocal && status == 0 && refusedBy_ == server) {
      for (auto& place : apart_) {
        const RpcBinding* none = nullptr;
        if (place.compare_exchange_strong(none, server) || none == server) break;
      }
    }
  }

 private:
  // If the status has another cause, the try by TCP meets it again.
  static bool MayBeOfSegment(int status, uint64_t size) {
    // Another process's page may have the right checksum: many a page has the same as one of zeros.
    if (status == 0) return size != 0 && !shmem.WasAttachedByOthers();
    return status == EINVAL || status == EACCES || status == EIDRM || status == ENOMEM ||
           status == kErrServerRetry;  // the bytes there are not those of the checksums
  }

  static bool IsApart(const RpcBinding& server) {
    for (const auto& place : apart_) {
      const RpcBinding* known = place.load(std::memory_order_relaxed);
      if (!known) return false;
      if (known == &server) return true;
    }
    return false;
  }

  // The process's servers that can't use the segment. Bindings are never freed.
  static inline std::array<std::atomic<const RpcBinding*>, 64> apart_{};

  const RpcBinding* refusedBy_ = nullptr;
};

}  // namespace kivo::fs
