#include "fs/client/fileclient/cc/base/client_stats.h"

#include <algorithm>
#include <iterator>

#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/skarelserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using Counter = StatCounter ClientStats::*;

// Calls under way, and calls that have ended.
struct Pair {
  Counter inProgress;
  Counter completed;
};

struct Row {
  uint32_t call;  // program and procedure
  Pair counters;
};

constexpr uint32_t Call(int program, int procedure) { return program << 16 | procedure; }

#define KIVO_COUNTERS(name) {&ClientStats::name##inprogress, &ClientStats::name##completed}

constexpr Pair kAllCalls = {&ClientStats::rpcsinprogress, &ClientStats::totalrpcscompleted};

constexpr Row kPrograms[] = {
    {FileServerProgramId, KIVO_COUNTERS(fsrpcs)},
    {TIRNGatewayServerProgramId, KIVO_COUNTERS(tirngwrpcs)},
};

constexpr int kBraskPutProc = 1;

// Sorted by call.
constexpr Row kProcedures[] = {
    {Call(FileServerProgramId, GetattrProc), KIVO_COUNTERS(getattrrpcs)},
    {Call(FileServerProgramId, SetattrProc), KIVO_COUNTERS(setattrrpcs)},
    {Call(FileServerProgramId, CreateProc), KIVO_COUNTERS(createrpcs)},
    {Call(FileServerProgramId, UnlinkProc), KIVO_COUNTERS(unlinkrpcs)},
    {Call(FileServerProgramId, PathWalkPlusProc), KIVO_COUNTERS(pathwalkrpcs)},
    {Call(FileServerProgramId, FileReadProc), KIVO_COUNTERS(readrpcs)},
    {Call(FileServerProgramId, FileWriteProc), KIVO_COUNTERS(writerpcs)},
    {Call(FileServerProgramId, KvstoreScanProc), KIVO_COUNTERS(kvstorescan)},
    {Call(FileServerProgramId, FileReadMCProc), KIVO_COUNTERS(readrpcs)},
    {Call(FileServerProgramId, FileWriteMCProc), KIVO_COUNTERS(writerpcs)},
    {Call(FileServerProgramId, SetattrSUProc), KIVO_COUNTERS(setattrrpcs)},
    {Call(DBServerProgramId, PutProc), KIVO_COUNTERS(putrpcs)},
    {Call(DBServerProgramId, ScanProc), KIVO_COUNTERS(scanrpcs)},
    {Call(DBServerProgramId, GetProc), KIVO_COUNTERS(getrpcs)},
    {Call(DBServerProgramId, IncrementProc), KIVO_COUNTERS(incrrpcs)},
    {Call(DBServerProgramId, AppendProc), KIVO_COUNTERS(apprpcs)},
    {Call(DBServerProgramId, MultiTabletGetProc), KIVO_COUNTERS(multitabletgetrpcs)},
    {Call(DBServerProgramId, GetTableSchemaProc), KIVO_COUNTERS(schemarpcs)},
    {Call(DBServerProgramId, ColumnFamilyScanProc), KIVO_COUNTERS(cfscanrpcs)},
    {Call(SkarelServerProgramId, MessageFetchProc), KIVO_COUNTERS(messagefetchrpcs)},
    {Call(TIRNGatewayServerProgramId, tirngateway::SlaveGatewayCommandProc),
     KIVO_COUNTERS(newcidtaskrpcs)},
    {Call(TIRNGatewayServerProgramId, tirngateway::SlaveTaskStatusRequestProc),
     KIVO_COUNTERS(cidtaskstatusrpcs)},
    {Call(TIRNGatewayServerProgramId, tirngateway::AllocVouchersRequestProc),
     KIVO_COUNTERS(allocvouchersrpcs)},
    {Call(TIRNGatewayServerProgramId, tirngateway::FreeVouchersRequestProc),
     KIVO_COUNTERS(freevouchersrpcs)},
    {Call(BRASKServerProgramId, kBraskPutProc), KIVO_COUNTERS(braskputrpcs)},
};
#undef KIVO_COUNTERS

constexpr bool Before(const Row& row, uint32_t call) { return row.call < call; }
static_assert(std::ranges::is_sorted(kProcedures, {}, &Row::call));

// Hands over the counters that a call moves.
template <class Change>
void ForEachCounter(uint16_t progId, uint16_t procId, Change change) {
  change(kAllCalls);
  for (const Row& row : kPrograms) {
    if (row.call == progId) change(row.counters);
  }
  const uint32_t call = Call(progId, procId);
  const Row* row = std::lower_bound(std::begin(kProcedures), std::end(kProcedures), call, Before);
  if (row != std::end(kProcedures) && row->call == call) change(row->counters);
}

Stats g_privateStats;

}  // namespace

std::atomic<Stats*> clientStats = &g_privateStats;

void ClientStatsRpcStart(uint16_t progId, uint16_t procId) {
  ClientStats& stats = clientStats.load(std::memory_order_acquire)->client;
  ForEachCounter(progId, procId, [&](const Pair& pair) { (stats.*pair.inProgress)++; });
}

void ClientStatsRpcEnd(uint16_t progId, uint16_t procId) {
  ClientStats& stats = clientStats.load(std::memory_order_acquire)->client;
  ForEachCounter(progId, procId, [&](const Pair& pair) {
    (stats.*pair.inProgress)--;
    (stats.*pair.completed)++;
  });
}

}  // namespace kivo::fs
