// A server that pulls and pushes its callers' memory, and the calls to it.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <chrono>
#include <span>
#include <thread>

#include "fs/rpc/rpc_program.h"

namespace kivo::fs::standin {

class Mover final : public RpcProgram {
 public:
  // kPull reads the caller's pieces to the start of the server's memory, one behind the other;
  // kPush writes them from there.
  enum Procedure : uint16_t { kPing = 1, kPull, kPush };
  static constexpr uint32_t kId = 1234;  // its calls open RDMA connections
  static constexpr uint64_t kServerId = 0x5e, kClientId = 0xc1;

  static std::span<char> Memory();  // of this process
  static void RegisterMemory();

  // Both load the transport. The server is module 0; its TCP port is returned.
  static int StartServer(uint16_t rdmaPort, uint16_t port = 0);
  // Starts a module that only connects out, and gives its binding to the server.
  static RpcBinding* StartClient(int module, uint16_t serverPort, uint16_t rdmaPort);

  // The call's error, or that of the server's transfer.
  static int Call(RpcBinding* server, Procedure procedure, std::span<const iovec> pieces = {});
  // Calls until the server can reach this side's memory. False when it does not come to that.
  static bool GetReady(RpcBinding* server);

  static inline std::atomic<RpcBinding*> lastCaller = nullptr;

 private:
  Mover() : RpcProgram(kId) {}
  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override;
};

template <class Condition>
bool ComesTrue(Condition holds) {
  const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  for (; !holds(); std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
    if (std::chrono::steady_clock::now() > limit) return false;
  }
  return true;
}

}  // namespace kivo::fs::standin
