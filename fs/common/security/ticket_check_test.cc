// Tickets and impersonation messages made by an independent codec, opened by the library.
#include <gtest/gtest.h>

#include <cerrno>
#include <ctime>

#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

const std::string kServerKey(32, 'k');

// Puts the clear descriptor before the sealed ticket: 2 is its length, 8 the protobuf tag of field
// 1 as a varint, then the kind of key. The sealing key stays the same whatever kind is named, so a
// test can name one that the process lacks.
std::string Seal(const Ticket& ticket, ServerKeyType type = ServerKey) {
  return std::string{2, 8, static_cast<char>(type)} +
         standin::Seal(kServerKey, ticket.SerializeAsString());
}

}  // namespace

// Gives the shared security object the key with which Seal works, and prepares a ticket of user
// 1000 that is valid for an hour. The object outlives each test, so its keys stay set; only the
// ticket is new every time.
class TicketCheck : public ::testing::Test {
 protected:
  TicketCheck() {
    Key key;
    key.set_key(kServerKey);
    EXPECT_EQ(security_->SetKey(ServerKey, key), 0);
    ticket_.mutable_usercreds()->set_uid(1000);
    ticket_.set_creationtimesec(100);
    ticket_.set_expirytime(time(nullptr) + 3600);
  }

  // Returns just the result and drops the opened ticket. A null client leaves the address
  // unchecked.
  int Decrypt(const std::string& sealed, const char* client = nullptr) {
    IpAddr ip;
    if (client) ip.parseString(client, true);
    Ticket opened;
    return security_->DecryptTicket(sealed.data(), static_cast<int>(sealed.size()), &opened,
                                    client ? &ip : nullptr);
  }

  Security* security_ = Security::GetSecurityInstance();
  Ticket ticket_;
};

TEST_F(TicketCheck, OpensWhatOthersMade) {
  TicketAndKey made = standin::MakeTicket(kServerKey, 1000);
  const std::string& sealed = made.encryptedticket();
  Ticket ticket;
  ASSERT_EQ(security_->DecryptTicket(sealed.data(), static_cast<int>(sealed.size()), &ticket), 0);
  EXPECT_EQ(ticket.usercreds().uid(), 1000u);
  EXPECT_EQ(ticket.userkey().key(), made.userkey().key());
}

TEST_F(TicketCheck, RefusesWhatIsNoTicket) {
  std::string good = Seal(ticket_);
  std::string foreign = standin::MakeTicket(std::string(32, 'x'), 1000).encryptedticket();
  std::string damaged = good;
  damaged.back() ^= 1;
  // Sealed with the right key, so it decrypts, but the content is no message: 0x0a starts a field
  // with a length, and 0xff promises another length byte that never comes.
  std::string clear = std::string{2, 8, ServerKey} + standin::Seal(kServerKey, "\x0a\xff");

  EXPECT_EQ(Decrypt(good), 0);
  EXPECT_EQ(Decrypt(foreign), EIO);
  EXPECT_EQ(Decrypt(damaged), EIO);
  EXPECT_EQ(Decrypt(clear), EINVAL);
  // The descriptor takes 3 bytes, and the 31 left after it are too few to hold anything sealed.
  EXPECT_EQ(Decrypt(good.substr(0, 3 + 31)), EINVAL);
  // The first byte promises two descriptor bytes, but one follows.
  EXPECT_EQ(Decrypt(good.substr(0, 2)), EINVAL);
  EXPECT_EQ(Decrypt("\xff" + good), EINVAL);
  EXPECT_EQ(Decrypt(""), EINVAL);
  // ClusterKey is a real kind for which no key was set, hence ENOENT; ServerKeyTypeMax is no kind
  // at all.
  EXPECT_EQ(Decrypt(Seal(ticket_, ClusterKey)), ENOENT);
  EXPECT_EQ(Decrypt(Seal(ticket_, ServerKeyTypeMax)), EINVAL);
}

TEST_F(TicketCheck, Expiry) {
  uint64_t now = time(nullptr);
  ticket_.set_expirytime(now - 1);
  EXPECT_TRUE(Security::IsTicketExpired(ticket_));
  EXPECT_EQ(Decrypt(Seal(ticket_)), ETIME);
  ticket_.set_expirytime(now + 60);
  EXPECT_FALSE(Security::IsTicketExpired(ticket_));

  TicketAndKey held;
  // An expiry that was never set reads as 0, which is long past.
  EXPECT_FALSE(Security::IsTicketAndKeyUsable(held));
  held.set_expirytime(now + 60);
  EXPECT_TRUE(Security::IsTicketAndKeyUsable(held));
}

TEST_F(TicketCheck, AddressesOfATicket) {
  ticket_.add_ips(0x0A000005);
  ticket_.add_ips(static_cast<int32_t>(0xC0A80001));
  IpAddr six;
  ASSERT_TRUE(six.parseString("fd00::1", true));
  // An IPv6 address goes into the list of messages, as an entry of ips has room for 32 bits only.
  six.toIpAddrMsg(ticket_.add_hostipaddrs());
  std::string sealed = Seal(ticket_);
  EXPECT_EQ(Decrypt(sealed), 0);
  EXPECT_EQ(Decrypt(sealed, "10.0.0.5"), 0);
  EXPECT_EQ(Decrypt(sealed, "192.168.0.1"), 0);
  EXPECT_EQ(Decrypt(sealed, "fd00::1"), 0);
  EXPECT_EQ(Decrypt(sealed, "fd00::2"), EINVAL);
  // Its first four bytes, read as a number of this machine, are those of 10.0.0.5.
  EXPECT_EQ(Decrypt(sealed, "0500:000a::1"), EINVAL);

  ::testing::internal::CaptureStderr();
  EXPECT_EQ(Decrypt(sealed, "10.0.0.6"), EINVAL);
  EXPECT_EQ(::testing::internal::GetCapturedStderr(),
            "Client IP 10.0.0.6 does not match with the IP's in submitted ticket\n");
}

TEST_F(TicketCheck, Blacklist) {
  // The ticket was made at second 100, which is 100000 in the milliseconds of the blacklist. An
  // entry of 99999 lies before it and spares it, one of 100000 refuses it, and the same entry does
  // nothing to a user who is not external.
  struct {
    uint64_t time;
    bool external;
    int result;
  } cases[] = {{99999, true, 0}, {100000, true, EKEYREVOKED}, {100000, false, 0}};
  for (const auto& c : cases) {
    ticket_.set_isexternal(c.external);
    // Passing true drops the entry of the case before, which would otherwise win if it were later.
    Security::UpdateBlacklistedAe({{{1000, c.time}}}, true);
    EXPECT_EQ(Decrypt(Seal(ticket_)), c.result) << c.time;
  }

  // The later time holds.
  ticket_.set_isexternal(true);
  Security::UpdateBlacklistedAe({{{1000, 5}, {7, 5}}}, false);
  EXPECT_TRUE(Security::IsTicketBlacklisted(ticket_));
  // User 8 is not listed, which must do no harm, and removing 7 must leave 1000 in force.
  Security::RemoveBlacklistedAe({{7, 8}});
  EXPECT_TRUE(Security::IsTicketBlacklisted(ticket_));
  Security::RemoveBlacklistedAe({{1000}});
  EXPECT_FALSE(Security::IsTicketBlacklisted(ticket_));
}

TEST_F(TicketCheck, AFloodOfBadTicketsWritesTwoLines) {
  std::string sealed = Seal(ticket_, DivaKey);
  ::testing::internal::CaptureStderr();
  // The first refusal is written plain and a later line carries the count 101; the others among
  // the 150 leave no line.
  for (int i = 0; i < 150; ++i) EXPECT_EQ(Decrypt(sealed), ENOENT);
  std::string log = ::testing::internal::GetCapturedStderr();
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 2);
  EXPECT_NE(log.find("of type 0 as key is unavailable\n"), std::string::npos);
  EXPECT_NE(log.find("of type 0 as key is unavailable hit 101 times\n"), std::string::npos);
}

TEST_F(TicketCheck, ImpersonationMessages) {
  ImpersonationMsg message, opened;
  message.set_targetuid(2000);
  message.set_expirytime(time(nullptr) + 60);
  // Seals the message as it stands at each call, so a changed expiry takes effect. No descriptor
  // goes before it, since these messages are always opened with ServerKey.
  auto seal = [&] { return standin::Seal(kServerKey, message.SerializeAsString()); };
  EXPECT_EQ(security_->DecryptImpersonationMsg(seal(), &opened), 0);
  EXPECT_EQ(opened.targetuid(), 2000u);

  message.set_expirytime(time(nullptr) - 1);
  EXPECT_EQ(security_->DecryptImpersonationMsg(seal(), &opened), ETIME);
  EXPECT_EQ(security_->DecryptImpersonationMsg("short", &opened), EINVAL);
  // One byte too many at the end counts as sealed data, so decryption fails.
  EXPECT_EQ(security_->DecryptImpersonationMsg(seal() + "x", &opened), EIO);
  EXPECT_EQ(security_->DecryptImpersonationMsg(seal(), nullptr), EINVAL);
}

TEST_F(TicketCheck, TierTokenKeys) {
  Key base, key;
  for (char c = 0; c < 32; ++c) *base.mutable_key() += c;
  // All eight bytes of the time differ, so a change in their order would show in the digest.
  ASSERT_EQ(Security::GetTierTokenKey(base, 0x0102030405060708, &key), 0);
  std::string hex;
  for (uint8_t byte : key.key()) {
    hex += "0123456789abcdef"[byte / 16];
    hex += "0123456789abcdef"[byte % 16];
  }
  EXPECT_EQ(hex, "f8161e6a6caa7e1ab7c6f6c7153d18a6107b88c57d83d4b23644334547a5a27e");
  // Leaves 31 bytes, one fewer than the key needs.
  base.mutable_key()->pop_back();
  EXPECT_EQ(Security::GetTierTokenKey(base, 1, &key), EINVAL);
}

}  // namespace kivo::fs
