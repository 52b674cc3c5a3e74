// The secondary indexes of a table. What a user is told of them depends on his rights and on how he
// asks, so each answer is kept whole.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Two queries share an answer only when user and both flags agree. `asked` stays out, since it
// differs between askings of the same question.
auto KeyOf(const IndexQuery& query) {
  return std::tuple(query.uid, query.skipFieldsReadPermCheck, query.getCompactInfo);
}

}  // namespace

// Call with `state.mutex` held. The count outlives the entries and marks answers to earlier
// questions as outdated.
void TableState::DropIndexes() {
  indexes.clear();
  ++indexesDropped;
}

bool TableInode::GetCachedIndexInfo(IndexQuery* query, TableReplicaListResponse* listResp) const {
  listResp->Clear();
  listResp->set_status(0);
  TableState& state = tableState();
  std::lock_guard lock(state.mutex);
  // Taken under the same lock as the search, so a drop after a miss is noticed: asked = 0 against
  // one drop since makes UpdateIndexInfoCache discard the answer.
  query->asked = state.indexesDropped;
  const auto found = state.indexes.find(KeyOf(*query));
  if (found == state.indexes.end()) return false;
  listResp->MergeFrom(found->second.answer);
  return true;
}

void TableInode::UpdateIndexInfoCache(const IndexQuery& query,
                                      const TableReplicaListResponse& listResp) {
  constexpr uint64_t kOverhead = 64;
  TableReplicaListResponse answer;
  uint64_t bytes = 0;
  for (const TableReplicaDesc& replica : listResp.replicas()) {
    // If no replica has index information, the empty answer is cached all the same and later
    // counts as a hit.
    if (!replica.has_siinfo()) continue;
    *answer.add_replicas() = replica;
    bytes += replica.ByteSizeLong() + kOverhead;
  }

  InodeTab& itab = *inode().client().itab_;
  const bool isFull = itab.TableCacheCheckMax();
  if (isFull) {
    const std::string fid = inode().primaryFid_.Text();
    KTRACE(Inode, Err, "UpdateIndexInfoCache for fid %sTable Cache Info already at maximum",
           fid.c_str());
    KTRACE(Inode, Err, "Unable to cache index information - error %d for user %u and fid %s",
           ENOMEM, query.uid, fid.c_str());
  }
  {
    TableState& state = tableState();
    std::lock_guard lock(state.mutex);
    // The old answer goes even when the new one cannot be stored. `try_emplace` would otherwise
    // keep it.
    state.indexes.erase(KeyOf(query));
    if (!isFull && query.asked >= state.indexesDropped) {
      state.indexes.try_emplace(KeyOf(query), std::move(answer), itab, bytes);
    }
  }
  // Runs after the table's lock is released, whether or not anything was stored.
  itab.CheckAndReleaseCacheMemory();
}

void TableInode::ClearCachedIndexInfo() {
  std::lock_guard lock(tableState().mutex);
  tableState().DropIndexes();
}

}  // namespace kivo::fs
