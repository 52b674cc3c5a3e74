/*
 * Creates a table's state on first use, resets it, and keeps the bytes cached for tables within a
 * bound. Tablet maps and index lists hold a CacheCharge, which raises InodeTab's total while it
 * lives; when the total is too high, InodeTab walks its LRU list and drops them table by table.
 * The locks nest in one order: InodeTab's mutex, then a table's metadata mutex.
 */
#include "fs/client/fileclient/cc/table/table_state.h"

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

TableState::TableState() : schema(std::make_shared<TableSchema>()) {}

TableInode::~TableInode() { delete tableStateIfAny(); }

Inode& TableInode::inode() const { return static_cast<Inode&>(const_cast<TableInode&>(*this)); }

TableState& TableInode::MakeTableState() const {
  // Of threads that race here, one installs its object. For the others the exchange fails and puts
  // the winner's pointer into `other`, and the unique_ptr frees their own.
  auto made = std::make_unique<TableState>();
  TableState* other = nullptr;
  return state_.compare_exchange_strong(other, made.get()) ? *made.release() : *other;
}

void TableInode::ResetTable() {
  ClearTabletCache();
  TableState& state = tableState();
  std::lock_guard lock(state.mutex);
  auto bare = std::make_shared<TableSchema>();
  bare->attr = state.schema->attr;  // rows on their way are still encoded and encrypted by them
  state.Publish(std::move(bare));
  state.DropIndexes();
  state.tabletMap.reset();
}

// ---- What the write path leaves here

int TableInode::check_and_clear_periodic_flush() {
  TableState* state = tableStateIfAny();
  if (!state || state->periodicFlushError.load(std::memory_order_relaxed) == 0) return 0;
  // The exchange hands an error to one caller only, even if several got past the load above.
  const int err = state->periodicFlushError.exchange(0);
  if (err != 0) {
    KTRACE(Tabletcache, Err, "A background flush/put failed for table %s, aborting operation",
           inode().name().c_str());
  }
  return err;
}

void TableInode::set_periodic_flush_failed(int err) { tableState().periodicFlushError = err; }

uint64_t TableInode::lastUpdateTime() const { return tableState().lastUpdateTime; }

void TableInode::setLastUpdateTime(uint64_t time) {
  std::atomic<uint64_t>& last = tableState().lastUpdateTime;
  uint64_t known = last;
  // The time only moves forward, as a failed exchange reloads `known`. With 5 stored and 7 to set,
  // a rival's 9 ends the loop.
  while (known < time && !last.compare_exchange_weak(known, time)) {
  }
}

// ---- The bound on lists of tablets and indexes

CacheCharge::CacheCharge(InodeTab& itab, uint64_t bytes) : itab_(itab), bytes_(bytes) {
  itab_.IncreaseTableCacheSize(bytes_);
}
CacheCharge::~CacheCharge() { itab_.DecreaseTableCacheSize(bytes_); }

// Those of the tables that nobody has used for longest.
void InodeTab::ReleaseTableCaches(uint64_t downTo, size_t maxTables) {
  if (tableCachedInfoSize_ <= downTo) return;
  std::lock_guard lock(itabMtx_);
  for (const Inode* unused : lru_) {
    TableState* state = unused->tableStateIfAny();
    if (!state) continue;
    std::lock_guard metadata(state->mutex);
    if (!state->HoldsCharged()) continue;
    KTRACE(Inode, Debug, "Clearing table cache info for inode %p", unused);
    state->DropIndexes();
    // Readers may still hold the map, and its charge is only given back when the last of them lets
    // go.
    state->tabletMap.reset();
    if (--maxTables == 0 || tableCachedInfoSize_ <= downTo) return;
  }
}

bool InodeTab::TableCacheCheckMax() {
  if (tableCachedInfoSize_ <= TABLE_CACHE_MAX_SIZE()) return false;
  ReleaseTableCaches(0, 1);
  return true;
}

void InodeTab::CheckAndReleaseCacheMemory() {
  ReleaseTableCaches(TABLE_CACHE_MAX_LRU_SIZE(), SIZE_MAX);
}

}  // namespace kivo::fs
