// Trust in a peer that no ticket has shown.
#pragma once

namespace kivo::fs {

class RpcBinding;

// Lets the peer's calls act for other users. Waits for the binding's module.
void AllowImpersonation(RpcBinding& binding);

}  // namespace kivo::fs
