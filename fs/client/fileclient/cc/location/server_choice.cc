// Which server a request goes to, and by which of its ports.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// Shared by the whole process: the position in an entry's server list that requests are sent to,
// or -1 to let the entry choose.
std::atomic<int> g_ServerIndex = -1;

constexpr int kSoftTries = 3;

}  // namespace

void CidCache::SetServerIndex(int index) { g_ServerIndex = index; }
int CidCache::GetServerIndex() { return g_ServerIndex; }

// Each round gets the container's entry and asks it for a server. If it has none to offer, an
// update reports the failed master to the DIVA, and other requests have the entry dropped, unless
// it has a server by now, so that the next round fetches it anew. On a hard mount the rounds go on
// until there is a server, an error that ends them, a stop or the client's close. *server is
// meaningful only with a result of 0.
Task<int> CidCache::ChooseServer(Op& op, uint32_t cid, bool isUpdate, bool forceSoftMount,
                                 FServer** server, int serverIndex, bool isSnapshot) {
  if (cid == 0) {
    KTRACE(Cidcache, Err, "GetBinding failed, req for invalid cid 0");
    co_return EINVAL;
  }
  for (int numTries = 1;; ++numTries) {
    LockedEntry entry;
    const bool canDoWithout = forceSoftMount || (isUpdate && isSnapshot);
    if (int err = co_await AllocateAndFillEntry(op, cid, isUpdate, &entry, canDoWithout)) {
      if (err != ECANCELED) {
        KTRACE(Cidcache, Err, "GetBinding failed, could not allocate entry for cid %u, in cidcache",
               cid);
      }
      co_return err;
    }

    // The caller's index goes before the global one. A request aimed at one server gets no second
    // try: if that server isn't usable, the answer is ENODEV at once.
    if (const int index = serverIndex != -1 ? serverIndex : GetServerIndex(); index != -1) {
      const auto count = static_cast<int>(entry->servers.size());
      if (index < 0 || index >= count) {
        KTRACE(Cidcache, Err, "ServerIndex %d is invalid Number of servers %d", index, count);
        co_return EINVAL;
      }
      *server = entry->servers[index].server;
      if ((*server)->usable()) co_return 0;
      KTRACE(Cidcache, Err, "Server with index: %d is not alive", index);
      co_return ENODEV;
    }

    *server = entry->GetServerIndex(isUpdate);
    if (*server) co_return 0;
    // Taken from the entry, like haveMoved, before it is released; nothing below reads the entry
    // after that, since reports and delays may take long.
    FServer* master = entry->master;
    const bool haveMoved =
        numTries == 1 && std::ranges::any_of(entry->servers, [this](const auto& replica) {
          return !replica.server->valid || servers_->MayHaveMoved(*replica.server);
        });
    entry.Release();
    // The guess that a server has moved counts in the first round only. If it proves wrong, the
    // second round treats the master as failed and waits the usual time.
    const bool masterFailed =
        master && master->valid && !(numTries == 1 && servers_->MayHaveMoved(*master));
    // A caller that forces a soft mount gets the master although the entry didn't offer it, with a
    // result of 0, and finds out for itself.
    if (forceSoftMount && masterFailed) {
      *server = master;
      co_return 0;
    }

    const bool hardMount = hardMount_ && !forceSoftMount;
    if (isUpdate && masterFailed) {
      const int err = co_await ReportNodeFailure(op, cid, BindingOf(*master, cid), master->id,
                                                 /*waits=*/true);
      if (err == ETIME) {  // the user's leave has expired, so the DIVA has not heard of it
        const bool isWorthATry = co_await op.RenewLeave(hardMount);
        if (!isWorthATry) co_return err;
      }
      // A user whose reports the DIVA refuses would wait until somebody else makes one.
      const bool isRefused = err == EACCES || err == EPERM;
      // The client's own user goes on to the delay and another round even when refused; other
      // users get the error.
      if (isRefused && op.uid() != client_.clientUid()) co_return err;
      // Whatever else the DIVA says: the next look at the entry shows it.
      (void)co_await Delay(op, std::chrono::milliseconds(DivaRandomBackoffMillis(100, 500)));
    } else {
      // Unless another thread has learnt better since.
      containers_->Change(
          cid, [=](const CidCacheEntry& known) { return known.GetServerIndex(isUpdate); });
      // Servers that have moved are up: the DIVA knows where.
      const int seconds = haveMoved ? 0 : DivaBackoffSecs((numTries - 1) % 15 + 1, hardMount);
      (void)co_await Delay(op, std::chrono::seconds(seconds));
    }
    // The results of both delays are ignored, so a stop during one of them is noticed here.
    if (op.IsStopped()) co_return ECANCELED;
    // On a soft mount the third try is the last, and its delay has passed by then.
    if (client_.closeInProgress || (!hardMount && numTries == kSoftTries)) co_return ENODEV;
  }
}

// By default the container's number picks the binding, so requests for one container keep to one
// binding; with round robin the server's counter moves on at each call. With key 2050, offset 1
// and 4 bindings it is 2051 % 4 = 3. The server must have at least one binding.
RpcBinding* CidCache::BindingOf(FServer& server, uint32_t cid) const {
  constexpr int kRoundRobin = 3;
  const bool takeTurns = ClientSettings().rpcServerSelectFuncType == kRoundRobin;
  const uint32_t key = takeTurns ? ++server.rrPortIdx : cid;
  return server.bindings[(key + keyOffset_) % server.bindings.size()];
}

Task<int> CidCache::LocateBinding(Op& op, uint32_t cid, bool isUpdate, RpcBinding** binding,
                                  int* serverId, bool forceSoftMount, int serverIndex,
                                  bool isSnapshot) {
  FServer* server;
  const int err =
      co_await ChooseServer(op, cid, isUpdate, forceSoftMount, &server, serverIndex, isSnapshot);
  if (err != 0) co_return err;
  *binding = BindingOf(*server, cid);
  *serverId = server->id;
  co_return 0;
}

// Not a coroutine itself: when the cache knows a server it returns a finished task, and otherwise
// it hands on the task of LocateBinding. The caller's op and output pointers must therefore live
// until the task is done.
Task<int> CidCache::GetBinding(Op& op, uint32_t cid, bool isUpdate, RpcBinding** binding,
                               int* serverId, bool forceSoftMount, int serverIndex) {
  KTRACE(Cidcache, Debug, "GetBinding: for cid %u isUpd %d", cid, isUpdate);
  const uint32_t rwCid = GetRWCid(cid);
  // GetRWCid gives 0 for a container that isn't a snapshot; a snapshot is looked up under the
  // number it gives instead.
  const bool isSnapshot = rwCid != 0;
  if (isSnapshot) cid = rwCid;
  FServer* server = nullptr;
  // The quick look would ignore a chosen index, so requests aimed at one server go through
  // ChooseServer.
  if (serverIndex == -1 && !AreRequestsTargetedToServer()) {
    if (const LockedEntry entry = containers_->Lookup(cid))
      server = entry->GetServerIndex(isUpdate);
  }
  if (!server) {
    return LocateBinding(op, cid, isUpdate, binding, serverId, forceSoftMount, serverIndex,
                         isSnapshot);
  }
  *binding = BindingOf(*server, cid);
  *serverId = server->id;
  return Task<int>::Ready(0);
}

int CidCache::GetBinding(uint32_t cid, bool isUpdate, RpcBinding** binding, int* serverId,
                         bool forceSoftMount) {
  // The operation lives on this stack, which is fine since Wait doesn't return before the task is
  // done.
  Op op(client_);
  return op.Wait(GetBinding(op, cid, isUpdate, binding, serverId, forceSoftMount));
}

// *bindings becomes a view of the server's own list, not a copy. serverId may be null.
int CidCache::GetAllBindings(uint32_t cid, bool isUpdate, std::span<RpcBinding* const>* bindings,
                             int* serverId) {
  FServer* server;
  Op op(client_);
  if (int err = op.Wait(ChooseServer(op, cid, isUpdate, false, &server))) {
    if (cid == 0) {
      KTRACE(Cidcache, Err, "GetAllBindings failed, req for invalid cid 0");
    } else {
      KTRACE(Cidcache, Err,
             "GetAllBindings failed, could not allocate entry for cid %u, in cidcache", cid);
    }
    return err;
  }
  *bindings = server->bindings;
  if (serverId) *serverId = server->id;
  return 0;
}

bool CidCache::IsServerAlive(int serverId) const {
  if (client_.isKvStoreClient_) return true;
  const FServer* server = servers_->Get(serverId);
  return server && server->usable();
}

bool CidCache::MayHaveMoved(int serverId) const {
  const FServer* server = servers_->Get(serverId);
  return server && servers_->MayHaveMoved(*server);
}

// Looks in the cache only; -1 if the container or its master isn't known there.
int CidCache::KnownMaster(uint32_t cid) const {
  const LockedEntry entry = containers_->Lookup(LocatedCid(cid));
  return entry && entry->master ? entry->master->id : -1;
}

uint32_t CidCache::CountUnanswered(int serverId, bool isTold) {
  FServer* server = servers_->Get(serverId);
  if (!server) return 1;
  // isTold starts the count, and without it only a count already running goes on: from 0, false
  // gives 0, true gives 1, and then false gives 2. An unknown server counts as 1.
  return isTold || server->unanswered != 0 ? ++server->unanswered : 0;
}

uint32_t CidCache::Unanswered(int serverId) const {
  const FServer* server = servers_->Get(serverId);
  return server ? server->unanswered.load() : 1;
}

// Ends the count and returns what it had reached. The exchange makes sure that of several threads
// just one gets that number.
uint32_t CidCache::Answered(int serverId) {
  FServer* server = servers_->Get(serverId);
  return server && server->unanswered != 0 ? server->unanswered.exchange(0) : 0;
}

bool CidCache::MayTellOfRefusal(int serverId) {
  FServer* server = servers_->Get(serverId);
  if (!server) return false;
  const uint32_t now = NowSecs();
  uint32_t last = server->refusalToldAt;
  // At most once in 60 seconds for a server: told at 1000, it is refused at 1059 and allowed at
  // 1060. Of threads that come together, the exchange lets one through.
  return (last == 0 || now - last >= 60) &&
         server->refusalToldAt.compare_exchange_strong(last, now);
}

RpcBinding* CidCache::GetBindingAt(int serverId) const {
  const FServer* server = servers_->Get(serverId);
  if (!server) KTRACE(Cidcache, Err, "GetBindingAt called with idx %d", serverId);
  return server ? server->bindings[0] : nullptr;
}

}  // namespace kivo::fs
