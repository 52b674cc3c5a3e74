/*
 * Caches tablets by start key, table by table, and asks the server on a miss. Each cached tablet
 * is an entry in one process-wide list, and its table's map points to that entry. Find takes just
 * the table's lock, shared; whatever changes a map takes the list's mutex first and then the
 * table's lock. LookUpAndCache adds what the server told, which displaces the entries it overlaps.
 */
#include "fs/client/fileclient/cc/table/tablet_cache.h"

#include <shared_mutex>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/client/fileclient/cc/table/table_state.h"

namespace kivo::fs {

TabletEntry::TabletEntry(const TabletDesc& desc)
    : KeyRange{desc.startkey(), desc.endkey()}, fid(desc.fid()) {
  if (desc.has_skareltimerange()) {
    skarelTimeRange = DBTimeRange{desc.skareltimerange().mints(), desc.skareltimerange().maxts()};
  }
}

std::string PrintableKey(StringRef key) {
  char text[128];
  return DumpPrintableString(key, text, sizeof text);
}

struct TabletCache::Lru {
  std::mutex mutex;
  std::list<Entry> entries;  // the next to be looked at first
};

TabletCache::Lru& TabletCache::TheLru() {
  // Never deleted, so caches destroyed while the process exits can still lock it and erase their
  // entries.
  static auto* lru = new Lru;
  return *lru;
}

TabletRef TabletCache::Find(StringRef key) const {
  std::shared_lock lock(mutex_);
  const auto found = FindFirstInRange(tabletmap_, key, &RangeOf);
  // When no range holds the key, the search yields the next tablet behind it. With [a,c) and [f,k)
  // cached, key d gives [f,k), and d < f makes it a miss.
  if (found == tabletmap_.end() || key < found->first) return nullptr;
  Entry& entry = *found->second;
  if (!entry.used.load(std::memory_order_relaxed)) entry.used = true;
  return entry.tablet;
}

TabletCache::Map::iterator TabletCache::Erase(Map::iterator at) {
  const auto entry = at->second;
  // The map's key points into the tablet that the list entry refers to, so the map must let go
  // first. Callers hold both locks.
  at = tabletmap_.erase(at);
  TheLru().entries.erase(entry);
  return at;
}

void TabletCache::Add(TabletRef tablet) {
  Lru& lru = TheLru();
  std::lock_guard all(lru.mutex);
  {
    std::lock_guard lock(mutex_);
    // A new [c,h) over cached [a,f), [f,k) and [k,p) drops the first two: the one that holds c,
    // then each that starts before h.
    auto at = FindFirstInRange(tabletmap_, tablet->startKey, &RangeOf);
    while (at != tabletmap_.end() && InRange({}, tablet->endKey, at->first)) at = Erase(at);
    const auto entry = lru.entries.emplace(lru.entries.end(), this, std::move(tablet));
    tabletmap_.emplace_hint(at, entry->tablet->startKey, entry);
  }
  // The tablet evicted may be this table's own, and UpdateLRU takes its owner's lock, so ours must
  // be released by now.
  UpdateLRU();
}

void TabletCache::UpdateLRU() {
  std::list<Entry>& entries = TheLru().entries;
  if (entries.size() < TabletLRUlimit()) return;
  // A used entry at the front loses its flag and goes to the back. The count allows one round at
  // most, as readers can set flags again meanwhile.
  for (size_t left = entries.size(); left > 0 && entries.front().used.exchange(false); --left) {
    entries.splice(entries.end(), entries, entries.begin());
  }
  TabletCache& owner = *entries.front().owner;
  std::lock_guard lock(owner.mutex_);
  owner.Erase(owner.tabletmap_.find(entries.front().tablet->startKey));
}

void TabletCache::Invalidate(const TabletEntry& tablet) {
  std::lock_guard all(TheLru().mutex);
  // The list's mutex is enough for reading the map, since no change happens without it. A tablet
  // looked up anew, with another fid or range, stays.
  const auto at = tabletmap_.find(tablet.startKey);
  if (at == tabletmap_.end() || !TabletEquals(*at->second->tablet, tablet)) return;
  std::lock_guard lock(mutex_);
  Erase(at);
}

void TabletCache::Clear() {
  std::lock_guard all(TheLru().mutex);
  std::lock_guard lock(mutex_);
  while (!tabletmap_.empty()) Erase(tabletmap_.begin());
}

// ---- The inode's

namespace {

bool FindCached(Inode& table, StringRef key, bool isIncrBL, TabletRef* tablet) {
  TabletRef cached = table.CachedTabletEntry(key);
  // An incremental bulk load needs the partition start keys. An entry cached without them counts
  // as a miss, and the new look-up replaces it.
  if (!cached || (isIncrBL && !cached->partitionStartKeys)) return false;
  *tablet = std::move(cached);
  return true;
}

Task<int> LookUpAndCache(Op& op, Inode& table, StringRef key, TabletRef* tablet, bool isIncrBL) {
  const SlowTimer timer;
  const auto found = std::make_shared<TabletEntry>();
  if (int err = co_await ops::LookupTabletRPC(op, table, key, found.get(), isIncrBL)) co_return err;
  table.AddTabletEntry(found);
  if (const long millis = timer.Slow()) {
    KTRACE(Tabletcache, Err, "GetTableEntry for table %s with fid %s, tablet %s took %ld ms",
           table.name().c_str(), table.primaryFid_.Text().c_str(), found->fid.Text().c_str(),
           millis);
  }
  *tablet = found;
  co_return 0;
}

}  // namespace

Task<int> ops::GetTabletEntry(Op& op, Inode& table, StringRef key, TabletRef* tablet,
                              bool isIncrBL) {
  if (FindCached(table, key, isIncrBL, tablet)) return Task<int>::Ready(0);
  return LookUpAndCache(op, table, key, tablet, isIncrBL);
}

int TableInode::GetTabletEntry(StringRef key, TabletRef* tablet, bool isIncrBL) {
  if (FindCached(inode(), key, isIncrBL, tablet)) return 0;
  Op op(inode().client());
  return op.Wait(LookUpAndCache(op, inode(), key, tablet, isIncrBL));
}

TabletRef TableInode::CachedTabletEntry(StringRef key) const {
  return tableState().tablets.Find(key);
}
void TableInode::AddTabletEntry(TabletRef tablet) { tableState().tablets.Add(std::move(tablet)); }
void TableInode::InvalidateTabletEntry(const TabletEntry& tablet) {
  tableState().tablets.Invalidate(tablet);
}
void TableInode::ClearTabletCache() { tableState().tablets.Clear(); }

int TableInode::GetTabletEntrySpaceUsage(const Fid& tablet, SpaceUsage* usage) {
  TabletStatResponse resp;
  if (int err = inode().client().TabletStat(tablet, &resp)) {
    KTRACE(Tabletcache, Err, "GetTabletEntrySpaceUsage for tablet fid %s failed with error %d",
           tablet.Text().c_str(), err);
    return err;
  }
  *usage = resp.usage();
  return 0;
}

}  // namespace kivo::fs
