/*
 * Tells which gateway and which tier properties a volume has, from a bounded map that is filled by
 * asking the DIVA. A miss leads to Fill, where a volume's id in filling_ lets one operation ask
 * while others that need the same volume wait on filled_ and then look again. mutex_ guards the
 * map and is let go before the DIVA is asked. Entries are shared and constant, so a caller can go
 * on using one that has been dropped or replaced meanwhile.
 */
#include "fs/client/fileclient/cc/tier/vol_cache.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tier/cloud_library.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

constexpr int kMaxTries = 4;  // while the DIVA says "again"

// Without `failed` an entry of any kind will do. With it, a caller whose gateway A has failed is
// content with an entry that names B, since somebody has asked in the meantime, but not with one
// that still names A or names none.
bool WillDo(const VolCache::Entry& entry, RpcBinding* const* failed) {
  return entry && (!failed || (entry->tirnGateway && entry->tirnGateway != *failed));
}

// How direct reads are done is decided once, for a volume that was not `known`.
Task<int> CreateVolumeCacheEntry(Op& op, const VolumeEntry* known, VolumeEntry* entry) {
  constexpr DivaPolicy kPolicy{.procedure = diva::VolumeTierGatewayProc,
                               .name = "VolumeTierGateway",
                               .maxNotReady = 4,
                               .endsWithEagain = true};
  CidCache& cidCache = *op.client().cidCache_;
  diva::VolumeTierGatewayRequest request;
  diva::VolumeTierGatewayResponse response;
  request.set_volumeid(entry->volId);
  request.set_iptype(op.client().getIPType());
  request.set_needectierprops(true);
  if (int err = co_await cidCache.divas().Call(op, kPolicy, request, &response)) co_return err;
  entry->tirnGateway = cidCache.GetNewTirnGatewayBinding(response.gatewayinfo());
  entry->isECTier = response.isectier();
  // From megabytes to bytes: a depth of 4 gives 4194304.
  if (entry->isECTier) entry->ecStripeletSize = response.ecstripedepthmb() << 20;
  // A refresh shares the old entry's reader, even a null one, and so does not repeat the set-up
  // below.
  if (known) entry->direct = known->direct;
  if (known || !entry->isECTier) co_return 0;
  co_return co_await SetUpDirectReads(op, entry->volId, &entry->direct);
}

}  // namespace

void VolCache::InitForVcdReads() { CloudLibrary::Load(); }

VolCache::Entry VolCache::Find(uint64_t volId) {
  const auto found = places_.find(volId);
  if (found == places_.end()) return nullptr;
  found->second.lastUsed = ++numUses_;
  return found->second.entry;
}

// Gives the entry that has had to go, if any.
VolCache::Entry VolCache::Insert(Entry entry) {
  // Read first, because the move on the next line leaves `entry` null.
  const uint64_t volId = entry->volId;
  places_[volId] = {std::move(entry), ++numUses_};
  if (places_.size() <= kMaxEntries) return nullptr;
  // Runs once the map holds 1024 entries, and looks at each of them. The one just put in has the
  // highest lastUsed and so is not the one to go.
  const auto oldest =
      std::ranges::min_element(places_, {}, [](const auto& pair) { return pair.second.lastUsed; });
  return places_.extract(oldest).mapped().entry;
}

VolCache::Entry VolCache::Lookup(uint64_t volId) {
  std::lock_guard lock(mutex_);
  return Find(volId);
}

Task<int> VolCache::Get(Op& op, uint64_t volId, Entry* entry) {
  *entry = Lookup(volId);
  return *entry ? Task<int>::Ready(0) : Fill(op, volId, nullptr, entry);
}

Task<int> VolCache::GetVolumeGatewayBinding(Op& op, uint64_t volId, RpcBinding** binding) {
  Entry entry = Lookup(volId);
  if (!WillDo(entry, binding)) {
    if (int err = co_await Fill(op, volId, binding, &entry)) co_return err;
  }
  *binding = entry->tirnGateway;
  co_return *binding ? 0 : ENODEV;
}

Task<int> VolCache::Fill(Op& op, uint64_t volId, RpcBinding* const* failed, Entry* entry) {
  for (int numTries = 1;; ++numTries) {
    Entry known;
    std::unique_lock lock(mutex_);
    // filled_ is shared by all volumes, so a wake-up may concern another one and the set has to be
    // checked again.
    while (filling_.contains(volId)) {
      if (int err = co_await WaitUnlessStopped(op, filled_, lock)) co_return err;
    }
    // Looked up again after the wait. If the operation waited for has failed there is still
    // nothing suitable, and this one takes its turn at asking.
    known = Find(volId);
    if (WillDo(known, failed)) {
      lock.unlock();
      *entry = std::move(known);
      co_return 0;
    }
    filling_.insert(volId);
    lock.unlock();

    const auto made = std::make_shared<VolumeEntry>();
    made->volId = volId;
    const int err = co_await CreateVolumeCacheEntry(op, known.get(), made.get());

    // The entry goes in and the id comes out of filling_ under one lock, so a woken waiter finds
    // either the entry or a free turn. After an error the old entry, if any, stays.
    lock.lock();
    Entry dropped = err == 0 ? Insert(made) : nullptr;
    filling_.erase(volId);
    filled_.NotifyAll();
    lock.unlock();

    if (dropped && dropped->direct) {  // the library is not for dispatcher queues
      const auto release = [&] {
        dropped.reset();
        return 0;
      };
      (void)co_await Blocking(op, release);
    }
    if (err == 0) {
      *entry = made;
      co_return 0;
    }
    if (err == ECANCELED) co_return err;
    // Four tries with 10 seconds between them make up to 30 seconds of delay. The id is not in
    // filling_ during a delay, so another operation may ask then.
    if (err != EAGAIN || numTries == kMaxTries || op.client().closeInProgress) {
      KTRACE(Cidcache, Err, "Error %d in getting volid %lu to tirngateway mapping", err, volId);
      co_return err;
    }
    KTRACE(Cidcache, Err, "Got Eagain from diva for vol %lu ", volId);
    (void)co_await Delay(op, std::chrono::seconds(10));
  }
}

}  // namespace kivo::fs
