/*
 * Lists a table's tablets page by page from the server, and keeps the full list in the table's
 * state for reuse. ForEachTablet does the paging and checks that each page continues the last.
 * GetFullTabletMap relies on GetTabletMap, which lets one operation fetch while others wait, and
 * copies the wanted range out of the shared list. GetNumTabletsInRange counts straight from the
 * pages and leaves the kept list alone.
 */
#include "fs/client/fileclient/cc/table/tablet_map.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

using MapRef = std::shared_ptr<const PrefetchedTabletMap>;

// Whether the first tablet holds the key, and each of the others starts where the one before ends.
bool LeadsOn(const TabletLookupResponse& page, StringRef key) {
  if (page.desc().empty() || !InRange(page.desc(0).startkey(), page.desc(0).endkey(), key)) {
    return false;
  }
  for (int i = 1; i < page.desc_size(); ++i) {
    const TabletDesc& tablet = page.desc(i);
    const std::string& before = page.desc(i - 1).endkey();
    // The last condition rejects an empty or reversed range, so end keys strictly rise and
    // ForEachTablet moves forward with each page. After [a,f), [f,k) passes, while [g,k) and [f,f)
    // do not.
    if (before.empty() || tablet.startkey() != before ||
        !InRange(before, tablet.endkey(), before)) {
      return false;
    }
  }
  return true;
}

// The end key belongs to the range asked for: with end key m, a tablet [m,t) is not behind it.
bool StartsBehind(StringRef startKey, StringRef endKey) {
  return !endKey.empty() && startKey > endKey;
}

// Replaces *map, unless the server confirms it. EAGAIN while the tablets keep changing.
Task<int> FetchTabletMap(Op& op, Inode& table, MapRef* map) {
  constexpr int kRestarts = 3;
  for (int restarts = 0; restarts <= kRestarts; ++restarts) {
    const auto fetched = std::make_shared<PrefetchedTabletMap>();
    uint64_t bytes = 0;
    bool confirmed = false;
    bool changed = false;
    const auto take = [&](const TabletLookupResponse& page) {
      const auto version = page.has_version() ? std::optional(page.version()) : std::nullopt;
      confirmed = *map && version && version == (*map)->version;
      // The table changed between two pages if the version differs or a start key does not rise.
      // After [f,k) the next page is asked for from k; if that tablet has merged with its
      // neighbour, the page begins with [f,p), and f <= f restarts the listing.
      changed = !fetched->tablets.empty() &&
                (version != fetched->version ||
                 page.desc(0).startkey() <= fetched->tablets.back().startKey);
      if (confirmed || changed) return false;
      fetched->version = version;
      for (const TabletDesc& desc : page.desc()) {
        fetched->tablets.push_back({desc.startkey(), desc.fid()});
        bytes += desc.startkey().size() + desc.fid().ByteSizeLong();
      }
      return true;
    };
    Task<int> listing = ForEachTablet(op, table, {}, take);
    const int err = co_await std::move(listing);
    if (err != 0 || confirmed) co_return err;
    if (changed) continue;
    // Charged only once the list is complete, so listings given up midway do not count.
    fetched->charge.emplace(*table.client().itab_, bytes);
    *map = fetched;
    co_return 0;
  }
  co_return EAGAIN;
}

// The list of all tablets, which one operation fetches while the others wait.
Task<int> GetTabletMap(Op& op, Inode& table, StringRef startKey, MapRef* map) {
  TableState& state = table.tableState();
  std::unique_lock lock(state.mutex);
  while (state.fetchingTabletMap) {
    if (int err = co_await WaitUnlessStopped(op, state.tabletMapFetched, lock)) co_return err;
  }
  *map = state.tabletMap;
  // A null map is fetched whatever the time says. An outdated one stays in *map, because its
  // version lets the server's first page confirm it.
  if (*map && NowMillis() - state.tabletMapTime <= TABLET_MAP_TTL_MILLIS()) co_return 0;
  // Until the flag is cleared below there must be no early return, or the waiting operations would
  // not be woken.
  state.fetchingTabletMap = true;
  lock.unlock();

  InodeTab& itab = *table.client().itab_;
  const std::string fid = table.primaryFid_.Text();
  int err = ENOMEM;
  // TableCacheCheckMax drops one table's lists, yet this call still fails with ENOMEM; a later one
  // may find room.
  if (itab.TableCacheCheckMax()) {
    KTRACE(Inode, Err, "GetFullTabletMap for fid %sTable Cache Info already at maximum",
           fid.c_str());
  } else {
    err = co_await FetchTabletMap(op, table, map);
    if (err != 0) {
      KTRACE(Inode, Err, "GetTabletsRPC failed for startkey = [%s]",
             PrintableKey(startKey).c_str());
    }
  }
  if (err != 0) {
    KTRACE(Inode, Err, "GetFullTabletMap failed for fid %s, error = %d", fid.c_str(), err);
    map->reset();
  }

  lock.lock();
  // After a failure this stores null, so a woken waiter does not inherit the error but fetches for
  // itself.
  state.tabletMap = *map;
  state.tabletMapTime = NowMillis();
  state.fetchingTabletMap = false;
  state.tabletMapFetched.NotifyAll();
  // CheckAndReleaseCacheMemory may lock InodeTab's mutex and then the metadata mutexes of tables,
  // perhaps this one's.
  lock.unlock();
  itab.CheckAndReleaseCacheMemory();
  co_return err;
}

}  // namespace

Task<int> ForEachTablet(Op& op, Inode& table, StringRef startKey,
                        std::function<bool(const TabletLookupResponse& page)> take,
                        bool emptyPageEnds) {
  constexpr uint32_t kPage = 50;
  std::string key(startKey);
  TabletLookupResponse page;
  do {
    if (int err = co_await ops::GetTabletsRPC(op, table, key, kPage, &page)) co_return err;
    if (emptyPageEnds && page.desc().empty()) co_return 0;
    if (!LeadsOn(page, key)) co_return EPROTO;
    key = page.desc().rbegin()->endkey();
  } while (take(page) && !key.empty());
  co_return 0;
}

void PrefetchedTabletMap::FillFromCache(StringRef startKey, StringRef endKey,
                                        TabletLookupResponse* resp) const {
  // The first tablet starts at the empty key, as FetchTabletMap lists from there, so the upper
  // bound has a tablet before it. With the starts "", f and k, start key g finds k and steps back
  // to f.
  auto at =
      std::prev(std::ranges::upper_bound(tablets, startKey, std::less<>(), &Tablet::startKey));
  while (at != tablets.end() && !StartsBehind(at->startKey, endKey)) {
    TabletDesc& desc = *resp->add_desc();
    at->fid.Put(desc.mutable_fid());
    desc.set_startkey(at->startKey);
    desc.set_endkey(++at == tablets.end() ? "" : at->startKey);
  }
  resp->set_status(0);
  resp->set_numtotaltablets(tablets.size());
  resp->set_version(version.value_or(0));
}

int TableInode::GetFullTabletMap(StringRef startKey, StringRef endKey, TabletLookupResponse* resp) {
  resp->Clear();
  MapRef map;
  Op op(inode().client());
  const auto get = [&] { return GetTabletMap(op, inode(), startKey, &map); };
  if (int err = op.Wait(op.ForAll(get))) return err;
  map->FillFromCache(startKey, endKey, resp);
  return 0;
}

void TableInode::PopulateTabletStats(TabletLookupResponse* resp) const {
  const uint64_t tablets = resp->numtotaltablets();
  if (tablets == 0) return;
  TableBasicStats stats;
  getStats(&stats);
  for (TabletDesc& desc : *resp->mutable_desc()) {
    // Shares the table's totals evenly over all its tablets, not just those in `resp`: 1000 rows
    // in 4 tablets make 250 each, and remainders are dropped.
    desc.mutable_spaceusage()->set_numrows(stats.numrows() / tablets);
    desc.mutable_spaceusage()->set_numlogicalblocks(stats.size() / (tablets * BlockSize));
  }
}

int TableInode::GetNumTabletsInRange(StringRef startKey, StringRef endKey, int* numRangeTablets) {
  *numRangeTablets = 0;
  const auto count = [&](const TabletLookupResponse& page) {
    for (const TabletDesc& desc : page.desc()) {
      if (StartsBehind(desc.startkey(), endKey)) return false;
      ++*numRangeTablets;
    }
    return true;
  };
  Op op(inode().client());
  return op.Wait(ForEachTablet(op, inode(), startKey, count));
}

void TableInode::ClearPrefetchedTabletMap() {
  std::lock_guard lock(tableState().mutex);
  tableState().tabletMap.reset();
}

}  // namespace kivo::fs
