// The file servers of a cluster, as far as this client has met them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kivo::fs {

class RpcBinding;
struct AttachedGateway;

// One file server. The ways to reach it never change: a server that moves to other addresses or
// ports counts as a new one, and what stood for it is no longer valid.
struct FServer {
  int id = 0;
  std::vector<RpcBinding*> bindings;  // at least one

  std::atomic<bool> valid = true;
  std::atomic<uint32_t> markedDownAt = 0;   // in seconds; 0: it is up
  std::atomic<uint32_t> rrPortIdx = 0;      // counts requests, to spread them over the bindings
  std::atomic<uint32_t> unanswered = 0;     // requests since its last answer
  std::atomic<uint32_t> refusalToldAt = 0;  // see CidCache::MayTellOfRefusal; in seconds

  bool usable() const { return valid && markedDownAt == 0; }
};

// Servers are only ever added, so a pointer or an id stays good as long as the table. Any thread
// may use it. Ids start at 1; looking one up takes no lock.
class ServerTable {
 public:
  // Null for an id that no server has.
  FServer* Get(int id) const {
    if (id <= 0 || id >= count_.load(std::memory_order_acquire)) return nullptr;
    return &blocks_[id / kBlock][id % kBlock];
  }

  // The server that is reached by these bindings, or by some of them. With `compare` it must be
  // these and no others, else it counts as a new server. Null when the table is full.
  FServer* AddServer(std::span<RpcBinding* const> bindings, const std::string& hostname,
                     bool compare);

  // Whether the cluster's number for this server was last told with another place. Only a hint:
  // several on one host may share it.
  bool MayHaveMoved(const FServer& server) const;

  // Empty when nobody told it.
  std::string Hostname(const FServer& server) const;

  // The tiering gateway on a server's host, null when none was told. The first one stays.
  std::shared_ptr<const AttachedGateway> Gateway(const FServer& server) const;
  void OfferGateway(const FServer& server, std::shared_ptr<const AttachedGateway> gateway);

 private:
  static constexpr int kBlock = 64;
  static constexpr int kBlocks = 1024;

  mutable std::mutex mutex_;  // guards the maps, and adding
  std::unordered_map<RpcBinding*, FServer*> byBinding_;
  std::unordered_map<uint64_t, const FServer*> lastTold_;  // by the cluster's number for the server
  std::unordered_map<const FServer*, std::string> hostnames_;
  std::unordered_map<const FServer*, std::shared_ptr<const AttachedGateway>> gateways_;

  std::atomic<int> count_ = 1;  // the next id
  std::array<std::unique_ptr<FServer[]>, kBlocks> blocks_;
};

}  // namespace kivo::fs
