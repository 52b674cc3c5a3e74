// The blacklist: users whose tickets are refused when they were made before a given moment.

#include <algorithm>
#include <unordered_map>

#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// By user, in milliseconds. Each RPC queue has a thread and a list of its own, so that the check,
// made for every call that arrives, takes no lock.
thread_local std::unordered_map<uint32_t, uint64_t> t_blacklist;

}  // namespace

void Security::UpdateBlacklistedAe(std::span<const BlacklistedAe> entries, bool reinitBlacklist) {
  if (reinitBlacklist) t_blacklist.clear();
  for (const auto& [uid, time] : entries) {
    uint64_t& kept = t_blacklist[uid];
    kept = std::max(kept, time);
  }
}

void Security::RemoveBlacklistedAe(std::span<const uint32_t> uids) {
  for (uint32_t uid : uids) t_blacklist.erase(uid);
}

bool Security::IsTicketBlacklisted(const Ticket& ticket) {
  if (!ticket.isexternal()) return false;
  auto entry = t_blacklist.find(ticket.usercreds().uid());
  return entry != t_blacklist.end() && entry->second != 0 &&
         entry->second >= ticket.creationtimesec() * 1000;
}

}  // namespace kivo::fs
