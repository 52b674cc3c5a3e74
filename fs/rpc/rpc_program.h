// Programs: the services that this process serves to its peers.
#pragma once

#include <cstdint>

namespace kivo::fs {

class RpcBinding;
class RpcCallContext;

// Never served: a reply that carries it is the rejection of a call, with the reason in place of
// the procedure.
inline constexpr uint32_t ReservedProgramId = 1;

// Gets every new call of its program, on the RPC thread: it must not block.
using RpcProgramDispatchFunc = void (*)(RpcBinding* r, RpcCallContext* ctx);

// The base of every program. RpcServer::ExportProgram makes it reachable; from then on it lives as
// long as the process.
class RpcProgram {
 public:
  explicit RpcProgram(uint32_t programId) : programId_(programId) {}
  virtual ~RpcProgram() = default;
  RpcProgram(const RpcProgram&) = delete;
  RpcProgram& operator=(const RpcProgram&) = delete;

  // A new call: the context has the procedure and the request. The program owns the call from here
  // on and ends it with one reply or rejection. Without a handler of its own it rejects.
  virtual void RequestArrived(RpcBinding* r, RpcCallContext* ctx);
  // The same on a thread attached to a Java VM, with its environment.
  virtual void JniRequestArrived(void* env, RpcBinding* r, RpcCallContext* ctx);

  // The dispatcher queue on which the calls of a procedure run: the one it was exported on.
  virtual int CpuQ(uint16_t procedureId) const;

  uint32_t programId() const { return programId_; }
  RpcProgramDispatchFunc dispatchFunc() const { return dispatchFunc_; }

  // The error that a rejection with this reserved procedure means for the caller.
  static int GetErrorFromReservedProc(uint16_t procedureId);

  // Both before the program is exported. With a dispatch function, that one gets the new calls.
  void SetCpuQ(int queue) { cpuQ_ = queue; }
  void SetDispatcher(RpcProgramDispatchFunc dispatch) { dispatchFunc_ = dispatch; }

 private:
  const uint32_t programId_;
  int cpuQ_ = 0;
  RpcProgramDispatchFunc dispatchFunc_ = nullptr;
};

}  // namespace kivo::fs
