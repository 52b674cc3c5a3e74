// Opening and checking what others present: tickets, and leave to act for another user.

#include <ctime>

#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

uint64_t Now() { return static_cast<uint64_t>(time(nullptr)); }  // in seconds

// Decrypts into a buffer sized from the sealed length, then parses just the bytes that Decrypt
// reports in size. EINVAL tells of a length that cannot be sealed data or of clear text that does
// not parse; other errors come from Decrypt.
int Open(const Key& key, const char* sealed, int length, google::protobuf::MessageLite* message) {
  int size = DataEncryption::GetDecryptedSize(length);
  if (size < 0) return EINVAL;
  std::string plain(size, 0);
  if (int err = DataEncryption::Decrypt(key, sealed, length, plain.data(), size, &size); err != 0) {
    return err;
  }
  return message->ParseFromArray(plain.data(), size) ? 0 : EINVAL;
}

bool IsBoundTo(const Ticket& ticket, const IpAddr& client) {
  if (ticket.ips().empty() && ticket.hostipaddrs().empty()) return true;
  for (int32_t ip : ticket.ips()) {
    if (client.Equals(static_cast<uint32_t>(ip))) return true;
  }
  for (const IpAddrMsg& ip : ticket.hostipaddrs()) {
    if (client.Equals(ip)) return true;
  }
  return false;
}

}  // namespace

// Stricter than IsTicketExpired: in the very second of expirytime the holder no longer presents
// the ticket, while a receiver still accepts it.
bool Security::IsTicketAndKeyUsable(const TicketAndKey& ticket) {
  return Now() < ticket.expirytime();
}

// With an expiry of 1000 and a leeway of 60, the ticket counts as expired from 1061 on.
bool Security::IsTicketExpired(const Ticket& ticket, uint32_t leeway) {
  return Now() - leeway > ticket.expirytime();
}

int Security::GetTicketKeyType(const void* encryptedTicket, int length, ServerKeyType* type) {
  auto bytes = static_cast<const uint8_t*>(encryptedTicket);
  TicketDescriptor descriptor;
  // The first byte counts the descriptor bytes after it and must fit into the rest. The length is
  // tested first, so that nothing is read from an empty ticket.
  if (length < 1 || bytes[0] > length - 1 || !descriptor.ParseFromArray(bytes + 1, bytes[0])) {
    return EINVAL;
  }
  *type = descriptor.keytype();
  return 0;
}

int Security::DecryptTicket(const void* encryptedTicket, int length, Ticket* ticket,
                            const IpAddr* clientIp) const {
  // A flood of bad tickets is not to flood the log.
  static ThrottledLog noKey, notOpened;

  ServerKeyType type;
  if (int err = GetTicketKeyType(encryptedTicket, length, &type); err != 0) return err;
  Key key;
  if (int err = GetKey(type, &key); err != 0) {
    noKey.Write(__LINE__, "Unable to decrypt the ticket of type %d as key is unavailable", type);
    return err;
  }
  auto bytes = static_cast<const char*>(encryptedTicket);
  // The cast keeps a length byte of 128 or more from turning negative where char is signed.
  int descriptorSize = 1 + static_cast<uint8_t>(bytes[0]);
  if (int err = Open(key, bytes + descriptorSize, length - descriptorSize, ticket); err != 0) {
    notOpened.Write(__LINE__, "Unable to decrypt the ticket of type %d", type);
    return err;
  }

  uint32_t uid = ticket->usercreds().uid();
  // The order decides the answer: an expired ticket of a blacklisted user gives ETIME.
  if (IsTicketExpired(*ticket)) {
    SecurityLog(2, "Expired ticket from uid %u\n\n", uid);
    return ETIME;
  }
  if (IsTicketBlacklisted(*ticket)) {
    StampedLog(__LINE__, "Blacklisted ticket from uid %u", uid);
    return EKEYREVOKED;
  }
  // Without clientIp a ticket passes even if it is bound to addresses.
  if (clientIp && !IsBoundTo(*ticket, *clientIp)) {
    SecurityLog(0, "Client IP %s does not match with the IP's in submitted ticket\n",
                clientIp->toString().c_str());
    return EINVAL;
  }
  return 0;
}

int Security::DecryptTicketAwait(const void* encryptedTicket, int length, Ticket* ticket,
                                 const IpAddr* clientIp) const {
  // Capturing by reference is enough, as run returns only after the step is done. While no runner
  // is set, the check uses the blacklist of the calling thread.
  auto check = [&] { return DecryptTicket(encryptedTicket, length, ticket, clientIp); };
  RunOnRpcQueue run = runOnRpcQueue_;
  return run ? run(check) : check();
}

// Finding a key of the right kind is not enough: it must also open the ticket. Expiry, blacklist
// and addresses play no part.
bool Security::HasKeyOf(std::string_view encryptedTicket) const {
  ServerKeyType type;
  Key key;
  Ticket ticket;
  const char* const bytes = encryptedTicket.data();
  const int length = encryptedTicket.size();
  if (GetTicketKeyType(bytes, length, &type) != 0 || GetKey(type, &key) != 0) return false;
  const int descriptorSize = 1 + static_cast<uint8_t>(bytes[0]);
  return Open(key, bytes + descriptorSize, length - descriptorSize, &ticket) == 0;
}

int Security::DecryptImpersonationMsg(std::string_view encrypted, ImpersonationMsg* out) const {
  if (!out) return EINVAL;
  Key key;
  if (int err = GetKey(ServerKey, &key); err != 0) {
    StampedLog(__LINE__, "Unable to decrypt impersonation message as server key  is unavailable");
    return err;
  }
  if (int err = Open(key, encrypted.data(), static_cast<int>(encrypted.size()), out); err != 0) {
    return err;
  }
  if (Now() <= out->expirytime()) return 0;
  if (out->has_targetuid()) {
    StampedLog(__LINE__, "Expired impersonation message from uid %u", out->targetuid());
  }
  return ETIME;
}

int Security::GetTierTokenKey(const Key& base, uint64_t time, Key* out) {
  if (base.key().size() < KeySizeInBytes) return EINVAL;
  std::string input;
  // Appends the time with its lowest byte first, whatever the byte order of the machine:
  // 0x0102030405060708 becomes 08 07 and so on to 01. The key bytes follow, so the order of both
  // parts shapes the digest.
  for (int shift = 0; shift < 64; shift += 8) input += static_cast<char>(time >> shift);
  input.append(base.key(), 0, KeySizeInBytes);
  char digest[KeySizeInBytes];
  int err = GetHash(0, input.data(), static_cast<int>(input.size()), digest, sizeof digest);
  if (err == 0) out->set_key(digest, sizeof digest);
  return err;
}

}  // namespace kivo::fs
