/*
 * Rejects the calls that a program does not handle: the Java entry goes through the virtual
 * RequestArrived, so one override serves both, and unlisted rejection reasons become ENOSYS.
 */
#include "fs/rpc/rpc_program.h"

#include "fs/common/errors.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

void RpcProgram::RequestArrived(RpcBinding* r, RpcCallContext* ctx) { r->RejectCall(ctx); }

void RpcProgram::JniRequestArrived(void*, RpcBinding* r, RpcCallContext* ctx) {
  RequestArrived(r, ctx);
}

int RpcProgram::CpuQ(uint16_t) const { return cpuQ_; }

int RpcProgram::GetErrorFromReservedProc(uint16_t procedureId) {
  if (procedureId == 3) return kErrInvalidTicket;
  if (procedureId == 4) return kErrAuthenticateAgain;
  return ENOSYS;
}

}  // namespace kivo::fs
