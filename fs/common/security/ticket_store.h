// The tickets that this process can present, each with its session key: one for each kind of server
// key and each cluster.
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/security/key_store.h"

namespace kivo::fs {

class TicketAndKey;

// Any thread may call at any time. Names of clusters are compared exactly. EINVAL answers a kind of
// key that does not exist, ENOENT a ticket that is not there; the output is then left alone.
class TicketAndKeyStore {
 public:
  // Takes the place of the ticket that the cluster had.
  [[nodiscard]] int SetTicketAndKey(ServerKeyType type, const char* cluster,
                                    const TicketAndKey& ticket);
  [[nodiscard]] int GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                              TicketAndKey* ticket) const;
  // The ticket at a position; the cluster that came last has position 0.
  [[nodiscard]] int GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster,
                                         TicketAndKey* ticket) const;
  // Gives each cluster ticket out as a server ticket, too.
  void UseClusterTicketAsServerTicket();

  // Stores an encoded ticket under the kind of key that it names. The utilities' tickets count as
  // server tickets. E2BIG or EBADF when it is no ticket.
  [[nodiscard]] int SetTicketAndKeyWithEncodedString(const char* cluster, std::string_view encoded);
  // The same for the lines of a ticket file: the cluster, then its ticket. Stops at a bad line;
  // what stood before it stays stored. `path` is for messages.
  [[nodiscard]] int SetTicketAndKeyLines(const std::string& path, std::string_view text);

 private:
  struct Entry {
    std::string cluster;
    std::shared_ptr<const TicketAndKey> ticket;
  };
  using Entries = std::vector<Entry>;  // newest last

  static void Put(Entries* entries, const Entry& entry);

  mutable std::mutex mutex_;
  std::array<Entries, KeyStore::kKeyTypes> tickets_;
};

}  // namespace kivo::fs
