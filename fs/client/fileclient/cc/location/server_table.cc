/*
 * Keeps a record for each file server, found by number, by binding or by the id that the RPC layer
 * knows it under. When a server comes back with other bindings its old record is marked invalid
 * and a new one is added, so pointers and numbers handed out earlier still lead to a record. A
 * mutex guards the maps; count_ is published separately, once a record is filled in.
 */
#include "fs/client/fileclient/cc/location/server_table.h"

#include <algorithm>

#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

FServer* ServerTable::AddServer(std::span<RpcBinding* const> bindings, const std::string& hostname,
                                bool compare) {
  std::lock_guard lock(mutex_);
  FServer* server = nullptr;
  for (RpcBinding* binding : bindings) {
    const auto known = byBinding_.find(binding);
    // One shared binding is enough to recognize a server, but invalid records don't count.
    if (known != byBinding_.end() && known->second->valid) {
      server = known->second;
      break;
    }
  }
  // The order of the bindings matters too. Without compare the known record stays as it is, even
  // if the lists differ.
  if (server && compare && !std::ranges::equal(server->bindings, bindings)) {
    for (RpcBinding* binding : bindings) {
      const auto known = byBinding_.find(binding);
      // Several bindings can lead to one record; the exchange lets it be invalidated and logged
      // once.
      if (known == byBinding_.end() || !known->second->valid.exchange(false)) continue;
      KTRACE(Cidcache, Debug, "Invalidate serverIdx %d %s as we got new serverInfo",
             known->second->id, binding->GetPeerSockAddr().c_str());
    }
    server = nullptr;
  }

  if (!server) {
    const int id = count_;
    if (id == kBlock * kBlocks) {
      KTRACE(Cidcache, Err, "No room for another file server after %d", id - 1);
      return nullptr;
    }
    auto& block = blocks_[id / kBlock];
    // Blocks are made when first needed and don't move, so a pointer to a record stays good while
    // the table grows.
    if (!block) block = std::make_unique<FServer[]>(kBlock);
    server = &block[id % kBlock];
    server->id = id;
    server->bindings.assign(bindings.begin(), bindings.end());
    // Stored last and with release order: a thread that reads the new count with acquire order
    // also sees the record filled in.
    count_.store(id + 1, std::memory_order_release);
  }
  for (RpcBinding* binding : bindings) byBinding_[binding] = server;
  // Needs at least one binding. An id of 0 isn't recorded, as it couldn't tell servers apart.
  if (const uint64_t number = bindings.front()->peerId()) lastTold_[number] = server;
  if (!hostname.empty()) hostnames_[server] = hostname;
  return server;
}

bool ServerTable::MayHaveMoved(const FServer& server) const {
  std::lock_guard lock(mutex_);
  const auto told = lastTold_.find(server.bindings.front()->peerId());
  // True if the same id was last told with another record, and that one is usable.
  return told != lastTold_.end() && told->second != &server && told->second->usable();
}

std::string ServerTable::Hostname(const FServer& server) const {
  std::lock_guard lock(mutex_);
  const auto known = hostnames_.find(&server);
  return known == hostnames_.end() ? std::string() : known->second;
}

std::shared_ptr<const AttachedGateway> ServerTable::Gateway(const FServer& server) const {
  std::lock_guard lock(mutex_);
  const auto known = gateways_.find(&server);
  return known == gateways_.end() ? nullptr : known->second;
}

void ServerTable::OfferGateway(const FServer& server,
                               std::shared_ptr<const AttachedGateway> gateway) {
  std::lock_guard lock(mutex_);
  // The first offer stays and later ones are dropped, so Gateway tells which one counts.
  gateways_.try_emplace(&server, std::move(gateway));
}

}  // namespace kivo::fs
