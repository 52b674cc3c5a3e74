// Tickets of a secure cluster, made and opened with the cluster's server key.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs {

class Ticket;
class TicketAndKey;

namespace standin {

// Whose ticket it is.
struct Holder {
  uint32_t uid = getuid();
  std::vector<uint32_t> gids = {};  // none: the one that is numbered like the user
  std::string name = {};
  bool mayActForOthers = false;
  int64_t lifetime = 86400;  // in seconds; a ticket has expired when it is negative
};
TicketAndKey MakeTicket(std::string_view serverKey, const Holder& holder);

// A ticket for `uid`, valid for `lifetime` seconds; it has expired when that is negative.
TicketAndKey MakeTicket(std::string_view serverKey, uint32_t uid, int64_t lifetime = 3600);

// Returns 0, EACCES for a ticket that another key made or that is damaged, ETIME for an expired
// one.
[[nodiscard]] int OpenTicket(std::string_view serverKey, std::string_view encrypted,
                             Ticket* ticket);

}  // namespace standin
}  // namespace kivo::fs
