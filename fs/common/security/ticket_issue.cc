// Making tickets: new ones, and new ones from old.

#include <algorithm>
#include <cerrno>
#include <ctime>

#include "fs/common/security/security.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// Stops at UINT64_MAX instead of wrapping. A wrapped sum would be small, and a huge renewal limit
// would turn into an expiry long past.
uint64_t AddTime(uint64_t time, uint64_t duration) {
  return time > UINT64_MAX - duration ? UINT64_MAX : time + duration;
}

// What the sealed ticket and its holder's clear copy have in common.
template <class Message>
void SetTerms(const Key& sessionKey, const TicketTerms& terms, uint64_t expiryTime,
              uint64_t creationTime, const TicketOptionalParams& params, bool canImpersonate,
              Message* message) {
  // Serves both message types because they share these setters. GenerateTicketAndKeyUsingServerKey
  // calls it twice with the same arguments, which keeps the sealed ticket and the clear copy in
  // agreement.
  CredentialsMsg& creds = *message->mutable_usercreds();
  if (terms.userName) creds.set_username(std::string(*terms.userName));
  creds.set_uid(terms.uid);
  // Repeated fields are added to, not replaced, so the message has to come in empty. The callers
  // pass a new Ticket and an output that was just cleared.
  creds.mutable_gids()->Add(terms.gids.begin(), terms.gids.end());
  creds.mutable_rids()->Add(params.rids.begin(), params.rids.end());
  creds.mutable_capabilities()->set_clusteropsmask(params.clusterOpsMask);

  *message->mutable_userkey() = sessionKey;
  message->set_expirytime(expiryTime);
  message->set_creationtimesec(creationTime);
  message->set_maxrenewaldurationsec(terms.maxRenewalTimeSec);
  message->set_lastrenewaltime(terms.lastRenewalTime);
  message->set_isremotetempticket(params.isTempTicket);
  // Written only when true, so the has_ methods answer false for a right that was not given.
  if (canImpersonate) message->set_canuserimpersonate(true);
  // Making tickets depends on impersonation: canUserGenerateTicket without the other right sets
  // neither field.
  if (canImpersonate && params.canUserGenerateTicket) message->set_canusergenerateticket(true);
  if (params.isTenant) message->set_istenant(true);

  // IPv4 addresses are kept as signed numbers with the same bits, so 0xC0A80001 is stored as
  // -1062731775. IPv6 addresses go to a list of their own. An address with both goes into both
  // lists, an empty one into neither.
  for (const IpAddr& ip : params.ips) {
    if (ip.has_ipv4()) message->add_ips(static_cast<int32_t>(ip.ipv4()));
    if (ip.has_ipv6()) ip.toIpAddrMsg(message->add_hostipaddrs());
  }
  message->mutable_impersonateduids()->Add(params.impersonatedUids.begin(),
                                           params.impersonatedUids.end());
  message->mutable_impersonatedgids()->Add(params.impersonatedGids.begin(),
                                           params.impersonatedGids.end());
}

// Finds the key for the new ticket and opens the old one.
int OpenOldTicket(const Security& security, ServerKeyType type, const TicketAndKey& in,
                  const char* with, Key* serverKey, Ticket* old) {
  // This key is for sealing the new ticket and is not passed on to the decryption below. When
  // there is none, the old ticket is not even opened.
  if (int err = security.GetKey(type, serverKey); err != 0) return err;
  const std::string& sealed = in.encryptedticket();
  int err = security.DecryptTicketAwait(sealed.data(), static_cast<int>(sealed.size()), old);
  if (err != 0) {
    SecurityLog(0, "RenewTicketAndKey failed to decrypt incoming ticket%s err %u\n", with, err);
  }
  return err;
}

// A ticket for the user of an old one, with the rights and the addresses of that.
int Reissue(const Security& security, ServerKeyType type, const Key& serverKey, const Ticket& old,
            TicketTerms terms, bool isExternal, TicketAndKey* out) {
  // Reverses what SetTerms did and merges both lists, IPv4 first, so the order between the two
  // kinds is not kept. The cast turns -1062731775 back into 0xC0A80001.
  std::vector<IpAddr> ips;
  for (int32_t ip : old.ips()) ips.emplace_back().CopyFrom(static_cast<uint32_t>(ip));
  for (const IpAddrMsg& ip : old.hostipaddrs()) ips.emplace_back().CopyFrom(ip);
  // The message holds these ids as signed numbers; the conversion gives the unsigned id back, -2
  // becoming 4294967294.
  std::vector<uint32_t> uids(old.impersonateduids().begin(), old.impersonateduids().end());
  std::vector<uint32_t> gids(old.impersonatedgids().begin(), old.impersonatedgids().end());

  // The terms came in by value, so the user can be filled in here. Callers choose groups and
  // times, but the user is the one named in the old ticket.
  terms.userName = old.usercreds().username();
  terms.uid = old.usercreds().uid();
  return security.GenerateTicketAndKeyUsingServerKey(
      type, serverKey, terms,
      {.canUserImpersonate = old.canuserimpersonate(),
       .canUserGenerateTicket = old.canusergenerateticket(),
       .isExternal = isExternal,
       .isTenant = old.istenant(),
       .ips = ips,
       .impersonatedUids = uids,
       .impersonatedGids = gids,
       .clusterOpsMask = old.usercreds().capabilities().clusteropsmask()},
      out);
}

}  // namespace

int Security::GenerateTicketAndKey(ServerKeyType type, const TicketTerms& terms,
                                   const TicketOptionalParams& params, TicketAndKey* out) const {
  Key serverKey;
  if (int err = GetKey(type, &serverKey); err != 0) return err;
  return GenerateTicketAndKeyUsingServerKey(type, serverKey, terms, params, out);
}

int Security::GenerateTicketAndKeyUsingServerKey(ServerKeyType type, const Key& serverKey,
                                                 const TicketTerms& terms,
                                                 const TicketOptionalParams& params,
                                                 TicketAndKey* out) const {
  // Without a given time the ticket counts from now. RenewTicketAndKey passes the old ticket's
  // time, so a renewal does not start the limit afresh.
  uint64_t creationTime = terms.creationTime.value_or(time(nullptr));
  uint64_t expiryTime = terms.expiryTime;
  if (terms.maxRenewalTimeSec != 0) {
    // The renewal limit also caps the first expiry. Made at 1000 with a limit of 3600, a ticket
    // asked to last until 37000 gets min(37000, 4600) = 4600. A limit of 0 sets no cap.
    expiryTime = std::min(expiryTime, AddTime(creationTime, terms.maxRenewalTimeSec));
  }
  // Tested after the cap. Terms that leave the expiry at 0 are refused here, before a session key
  // is made.
  if (!KeyStore::IsValidType(type) || expiryTime == 0) return EINVAL;
  Key sessionKey;
  if (int err = GenerateRandomKey(&sessionKey); err != 0) return err;
  // A ticket for uid_ gets this right even when the params do not ask for it.
  bool canImpersonate = params.canUserImpersonate || terms.uid == uid_;

  Ticket ticket;
  SetTerms(sessionKey, terms, expiryTime, creationTime, params, canImpersonate, &ticket);
  // The sealed ticket states this field even when false, while the clear copy gets it only when
  // true.
  ticket.set_isexternal(params.isExternal);
  std::string plain = ticket.SerializeAsString();
  TicketDescriptor descriptor;
  descriptor.set_keytype(type);
  std::string sealed = descriptor.SerializeAsString();
  // The descriptor stays unencrypted in front, so the kind of key can be read before anything is
  // decrypted. One byte ahead of it gives its length: a descriptor of 2 bytes makes a prefix of 3.
  sealed.insert(sealed.begin(), static_cast<char>(sealed.size()));

  int plainSize = static_cast<int>(plain.size());
  int sealedSize = GetEncryptedSize(plainSize);
  // Taken before the resize: it marks the end of the prefix, where Encrypt is to write.
  size_t start = sealed.size();
  sealed.resize(start + sealedSize);
  if (int err = Encrypt(serverKey, plain.data(), plainSize, &sealed[start], sealedSize, nullptr);
      err != 0) {
    return err;
  }

  // No error return follows, so a failed call leaves the caller's old content as it was. Clearing
  // is needed because SetTerms adds to lists.
  out->Clear();
  out->set_encryptedticket(std::move(sealed));
  SetTerms(sessionKey, terms, expiryTime, creationTime, params, canImpersonate, out);
  if (params.isExternal) out->set_isexternal(true);
  return 0;
}

int Security::CloneTicketAndKey(ServerKeyType type, const TicketAndKey& in, uint64_t expiryTime,
                                uint64_t maxRenewableTimeSec, bool isExternal,
                                TicketAndKey* out) const {
  Key serverKey;
  Ticket old;
  // The server key is fetched once here and reused by Reissue, which therefore skips
  // GenerateTicketAndKey.
  if (int err = OpenOldTicket(*this, type, in, " with", &serverKey, &old); err != 0) return err;
  // Only a view of the old ticket's groups is passed on; `old` lives until Reissue has returned.
  // With creationTime left unset, the clone counts from now under the limit given by the caller.
  const auto& gids = old.usercreds().gids();
  return Reissue(*this, type, serverKey, old,
                 {.gids = {gids.data(), static_cast<size_t>(gids.size())},
                  .expiryTime = expiryTime,
                  .maxRenewalTimeSec = maxRenewableTimeSec},
                 isExternal, out);
}

int Security::RenewTicketAndKey(ServerKeyType type, const TicketAndKey& in,
                                std::span<const uint32_t> gids, uint64_t expiryTime,
                                TicketAndKey* out) const {
  Key serverKey;
  Ticket old;
  if (int err = OpenOldTicket(*this, type, in, "", &serverKey, &old); err != 0) return err;
  // Read once, so the check and the recorded renewal time agree.
  uint64_t now = time(nullptr);
  // Made at 1000 with a limit of 200, a ticket can be renewed up to and including 1200, and gives
  // ESTALE from 1201. With a limit of 0 this begins one second after it was made.
  if (AddTime(old.creationtimesec(), old.maxrenewaldurationsec()) < now) {
    SecurityLog(
        1, "Can not renew the ticket as the ticket has already crossed the max renewal time\n");
    return ESTALE;
  }
  // Creation time and limit pass unchanged from ticket to ticket, so no chain of renewals gets
  // beyond their sum, whatever expiry is asked for. Only the groups are the caller's.
  return Reissue(*this, type, serverKey, old,
                 {.gids = gids,
                  .expiryTime = expiryTime,
                  .maxRenewalTimeSec = old.maxrenewaldurationsec(),
                  .creationTime = old.creationtimesec(),
                  .lastRenewalTime = now},
                 old.isexternal(), out);
}

}  // namespace kivo::fs
