// The record of one call while it runs.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/rpc/dispatch.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

// Whoever starts a call on a dispatcher queue brings the record, usually inside a work area of his
// own, and keeps it untouched until the call's callback has started; then it can serve the next
// call. So starting a call allocates nothing. Code outside the RPC engine only stores it.
class RpcWorkArea {
 public:
  RpcWorkArea() = default;
  RpcWorkArea(const RpcWorkArea&) = delete;
  RpcWorkArea& operator=(const RpcWorkArea&) = delete;
};

}  // namespace kivo::fs
