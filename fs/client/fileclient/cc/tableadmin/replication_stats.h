// How the containers' accounts of a table's replication add up.
#pragma once

#include <cstdint>

namespace kivo::fs {

class TableActivity;
class TableReplicaStatus;

// For each replica: sums what is pending, widens its times, and keeps one error of each code. All
// else stays as the first report had it.
void MergeTableActivityReports(const TableActivity& curReport, TableActivity* aggrReport);

// Takes over what only the table's own container knows: how far the first copy is, and its errors.
void AddToAggReplica(TableReplicaStatus* aggReplica, const TableReplicaStatus& nameCtrReplica);

// The first status of a replica in a report; null when it has none.
TableReplicaStatus* FindReplicaStatus(TableActivity* report, uint32_t replicaidx);

// How long before `wanted` a time is: 0 when it is not, and never beyond what 64 bits hold.
inline int64_t TimeBehind(int64_t reached, int64_t wanted) {
  int64_t lag;
  return reached >= wanted ? 0 : __builtin_sub_overflow(wanted, reached, &lag) ? INT64_MAX : lag;
}

}  // namespace kivo::fs
