/*
 * Seals a ticket with the server's key and opens it again. MakeTicket puts the holder's
 * credentials, a fresh random user key and the times into a Ticket, seals it behind a short clear
 * descriptor, and repeats the same values in the open, since the sealed part can be read only with
 * the server's key. OpenTicket skips the descriptor, unseals the rest and looks at the user key
 * and the expiry.
 */
#include "testing/ticket.h"

#include <cerrno>
#include <ctime>

#include "fs/proto/security.pb.h"
#include "testing/seal.h"

namespace kivo::fs::standin {

TicketAndKey MakeTicket(std::string_view serverKey, uint32_t uid, int64_t lifetime) {
  return MakeTicket(serverKey, {.uid = uid, .lifetime = lifetime});
}

TicketAndKey MakeTicket(std::string_view serverKey, const Holder& holder) {
  Ticket ticket;
  CredentialsMsg* creds = ticket.mutable_usercreds();
  creds->set_uid(holder.uid);
  creds->mutable_gids()->Add(holder.gids.begin(), holder.gids.end());
  if (holder.gids.empty()) creds->add_gids(holder.uid);
  if (!holder.name.empty()) creds->set_username(holder.name);
  if (holder.mayActForOthers) ticket.set_canuserimpersonate(true);
  ticket.mutable_userkey()->set_key(RandomBytes(kKeySize));
  ticket.set_creationtimesec(time(nullptr));
  ticket.set_expirytime(time(nullptr) + holder.lifetime);

  TicketAndKey made;
  made.set_encryptedticket(std::string{2, 8, ServerKey} +
                           Seal(serverKey, ticket.SerializeAsString()));
  *made.mutable_userkey() = ticket.userkey();
  *made.mutable_usercreds() = ticket.usercreds();
  made.set_creationtimesec(ticket.creationtimesec());
  made.set_expirytime(ticket.expirytime());
  if (holder.mayActForOthers) made.set_canuserimpersonate(true);
  return made;
}

int OpenTicket(std::string_view serverKey, std::string_view encrypted, Ticket* ticket) {
  // The first byte tells how many descriptor bytes follow it: MakeTicket writes 2, so the sealed
  // part starts at index 3. Empty input gives 0 and is refused.
  const size_t descriptor = encrypted.empty() ? 0 : 1 + static_cast<uint8_t>(encrypted[0]);
  std::string plain;
  if (descriptor == 0 || descriptor > encrypted.size() ||
      !Unseal(serverKey, encrypted.substr(descriptor), &plain) || !ticket->ParseFromString(plain) ||
      !ticket->has_userkey()) {
    return EACCES;
  }
  return static_cast<int64_t>(ticket->expirytime()) < time(nullptr) ? ETIME : 0;
}

}  // namespace kivo::fs::standin
