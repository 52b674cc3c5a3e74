/*
 * Sets the peer's flag on its module; capturing by reference relies on RunOnModule waiting.
 */
#include "fs/rpc/rpc_trust.h"

#include "fs/rpc/rpc_peer.h"

namespace kivo::fs {

void AllowImpersonation(RpcBinding& binding) {
  auto& peer = static_cast<RpcPeer&>(binding);
  RpcThr::RunOnModule(peer.moduleIdx(), [&] { return peer.allowImpersonation_ = true; });
}

}  // namespace kivo::fs
