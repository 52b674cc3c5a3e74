/*
 * Keeps the tickets in one list for each kind of server key, with at most one entry for a cluster
 * in each. Text from a ticket file is cut into entries, each entry is decoded and filed by the
 * kind of key its sealed part names, and all of them end in SetTicketAndKey, where tickets given
 * directly come in as well. One mutex guards the lists but not the tickets: these are never
 * changed once stored, so parsing and copying out are done without the lock.
 */
#include "fs/common/security/ticket_store.h"

#include <algorithm>
#include <cerrno>
#include <ranges>

#include "fs/common/security/key_file.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

// The caller must hold mutex_. A cluster that is already there keeps its place and only changes
// its ticket: a, b, c, b leaves the order a, b, c.
void TicketAndKeyStore::Put(Entries* entries, const Entry& entry) {
  auto same = std::ranges::find(*entries, entry.cluster, &Entry::cluster);
  if (same == entries->end()) {
    entries->push_back(entry);
  } else {
    same->ticket = entry.ticket;
  }
}

int TicketAndKeyStore::SetTicketAndKey(ServerKeyType type, const char* cluster,
                                       const TicketAndKey& ticket) {
  if (!cluster || !KeyStore::IsValidType(type)) return EINVAL;
  SecurityLog(1, "Storing the ticketAndkey for key type %u and clusterName %s\n", type, cluster);
  // The ticket is copied before the lock is taken, so other threads do not wait for it.
  Entry entry{cluster, std::make_shared<TicketAndKey>(ticket)};
  std::lock_guard lock(mutex_);
  Put(&tickets_[type], entry);
  return 0;
}

int TicketAndKeyStore::GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                                 TicketAndKey* ticket) const {
  if (!KeyStore::IsValidType(type)) return EINVAL;
  // Holds the ticket after the lock is released, even if another thread replaces the entry
  // meanwhile. It stays null for a null or unknown cluster.
  std::shared_ptr<const TicketAndKey> found;
  if (cluster) {
    std::lock_guard lock(mutex_);
    auto entry = std::ranges::find(tickets_[type], cluster, &Entry::cluster);
    if (entry != tickets_[type].end()) found = entry->ticket;
  }
  if (!found) return ENOENT;
  *ticket = *found;
  return 0;
}

int TicketAndKeyStore::GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster,
                                            TicketAndKey* ticket) const {
  if (!KeyStore::IsValidType(type)) return EINVAL;
  Entry found;
  {
    std::lock_guard lock(mutex_);
    const Entries& entries = tickets_[type];
    if (index < 0 || index >= std::ssize(entries)) return ENOENT;
    // Counts from the end: with a, b, c stored, index 0 is c and index 2 is a. A cluster added
    // between two calls moves the positions.
    found = entries.rbegin()[index];
  }
  *cluster = std::move(found.cluster);
  *ticket = *found.ticket;
  return 0;
}

void TicketAndKeyStore::UseClusterTicketAsServerTicket() {
  std::lock_guard lock(mutex_);
  // Goes from newest to oldest, so clusters new to the server list end up there in reverse order.
  // Server tickets of the same cluster are replaced; the lists then share the ticket.
  for (const Entry& entry : std::views::reverse(tickets_[ClusterKey])) {
    Put(&tickets_[ServerKey], entry);
  }
}

int TicketAndKeyStore::SetTicketAndKeyWithEncodedString(const char* cluster,
                                                        std::string_view encoded) {
  constexpr int kMaxTicketSize = 65536;
  TicketAndKey ticket;
  int reason = 0;
  if (int err = DecodeEntry(encoded, kMaxTicketSize, &ticket, &reason); err != 0) {
    if (err == E2BIG) {
      SecurityLog(0, "TicketAndKey line too big\n");
    } else if (reason != 0) {
      SecurityLog(0, "Failed to parse (decode phase) the TicketAndKeyLine err: %d\n", reason);
    } else {
      SecurityLog(0, "Failed to parse (parse protobuf phase) the TicketAndKeyLine entry err 0\n");
    }
    return err;
  }
  ServerKeyType type;
  const std::string& sealed = ticket.encryptedticket();
  if (Security::GetTicketKeyType(sealed.data(), static_cast<int>(sealed.size()), &type) != 0) {
    SecurityLog(0, "Failed to parse ticket in the TicketAndKeyLine \n");
    return EBADF;
  }
  // A kind of key outside the range is not caught until SetTicketAndKey, which answers EINVAL.
  return SetTicketAndKey(type == YormUtilKey ? ServerKey : type, cluster, ticket);
}

int TicketAndKeyStore::SetTicketAndKeyLines(const std::string& path, std::string_view text) {
  std::string_view cluster, encoded;
  while (NextEntry(&text, &cluster, &encoded)) {
    if (encoded.empty()) {
      // A lone word may be a ticket whose cluster is missing: show too little of it to be of use.
      SecurityLog(0, "TicketAndKey file %s parsing failed clusterName %.32s\n", path.c_str(),
                  std::string(cluster).c_str());
      return EINVAL;
    }
    // The name is a view into the text with no null at its end, hence the copy, which lives until
    // the call returns.
    int err = SetTicketAndKeyWithEncodedString(std::string(cluster).c_str(), encoded);
    if (err != 0) {
      SecurityLog(0, "Failed to SetTicketAndKeyWithEncodedString err %u\n", err);
      return err;
    }
  }
  return 0;
}

}  // namespace kivo::fs
