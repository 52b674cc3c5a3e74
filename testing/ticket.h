// Tickets of a secure cluster, made and opened with the cluster's server key.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::fs {

class Ticket;
class TicketAndKey;

namespace standin {

// A ticket for `uid`, valid for `lifetime` seconds; it has expired when that is negative.
TicketAndKey MakeTicket(std::string_view serverKey, uint32_t uid, int64_t lifetime = 3600);

// Returns 0, EACCES for a ticket that another key made or that is damaged, ETIME for an expired
// one.
[[nodiscard]] int OpenTicket(std::string_view serverKey, std::string_view encrypted,
                             Ticket* ticket);

}  // namespace standin
}  // namespace kivo::fs
