/*
 * Keeps call counters in a shared segment, one row per module and procedure. InitDIVARpcStats
 * points the process at the segment, and the counting functions then add to it as a call is
 * fetched, answered or rejected. Without a segment they count nothing, but RejectCall still
 * rejects the call. CopyRpcSlabInfo writes a snapshot, which is as fresh as its last run.
 */
#include "fs/rpc/rpc_stats.h"

#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

void Count(const RpcBinding& binding, const RpcCallContext& call,
           std::atomic<uint64_t> DIVARpcStat::* counter, uint64_t amount = 1) {
  DIVARpcStats* all = RpcThr::divaRpcStats_;
  const uint16_t procedure = call.getProcedureId();
  if (!all || procedure >= DIVARpcStats::kProcedures) return;
  DIVARpcStat* rows = all->stats[binding.moduleIdx()];
  // Row 0 doubles as the module's total, so procedure 0 must not be added twice: procedure 3
  // raises rows 0 and 3, procedure 0 raises row 0 once.
  rows[0].*counter += amount;
  if (procedure != 0) rows[procedure].*counter += amount;
}

}  // namespace

void RpcThr::InitDIVARpcStats(int64_t addr) {
  divaRpcStats_ = reinterpret_cast<DIVARpcStats*>(addr + DIVARpcStats::kOffset);
}

void RpcThr::CopyRpcSlabInfo() {
  DIVARpcStats* all = divaRpcStats_;
  for (int i = 0; all && i < MAX_RPC_THREADS_PER_INSTANCE; i++) {
    const RpcBindingInstance* module = RpcBindingInstance::Get(i);
    all->slabs[RpcCallCtxSlab][i].activeCount = module ? module->activeCount() : 0;
    all->slabs[RpcCallCtxSlab][i].unitSize = sizeof(RpcCallContext);
    all->slabs[RpcThrWASlab][i].unitSize = sizeof(RpcWorkArea);  // none is pooled
  }
}

void RpcThr::CountFetchedCall(RpcBinding* binding, RpcCallContext* context) {
  Count(*binding, *context, &DIVARpcStat::numRpcs);
}

void RpcThr::CountReply(RpcBinding* binding, RpcCallContext* context, bool replyWithEBusy) {
  if (!divaRpcStats_) return;
  // The clock may read earlier than the arrival. With an arrival at 1000 and a clock at 998 this
  // adds 0, where the unsigned difference would wrap to a huge number.
  const uint64_t now = std::max(GlobalDispatch::CurrentTimeMillis(), context->arrTime());
  Count(*binding, *context, &DIVARpcStat::timeTaken, now - context->arrTime());
  if (replyWithEBusy) Count(*binding, *context, &DIVARpcStat::numRejects);
}

int RpcThr::RejectCall(RpcBinding* binding, RpcCallContext* context) {
  Count(*binding, *context, &DIVARpcStat::numRejects);
  binding->RejectCall(context);
  return 0;
}

}  // namespace kivo::fs
