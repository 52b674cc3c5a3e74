// Tickets that the library makes, opened by an independent codec.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"
#include "testing/ticket.h"

namespace kivo::fs {

class TicketIssue : public ::testing::Test {
 protected:
  // The members below are initialised before this body runs, so the key and the instance can be
  // used. No key is set for ClusterKey, and later tests count on its ENOENT.
  TicketIssue() {
    Key key;
    key.set_key(kServerKey);
    EXPECT_EQ(security_->SetKey(ServerKey, key), 0);
  }

  // Also compares session key and expiry with the clear copy, so each test that opens a ticket
  // checks that both halves agree.
  Ticket Open(const TicketAndKey& made) {
    Ticket ticket;
    EXPECT_EQ(standin::OpenTicket(kServerKey, made.encryptedticket(), &ticket), 0);
    EXPECT_EQ(ticket.userkey().key(), made.userkey().key());
    EXPECT_EQ(ticket.expirytime(), made.expirytime());
    return ticket;
  }

  // A ticket made `age` seconds ago.
  TicketAndKey Make(uint64_t age, uint64_t expiryTime, uint64_t maxRenewal,
                    const TicketOptionalParams& params = {}) {
    TicketAndKey made;
    // The uid must differ from that of the user running the tests: a ticket for the process's own
    // user gets the right to impersonate, and RightsAndLimits expects it absent.
    EXPECT_EQ(security_->GenerateTicketAndKey(ServerKey,
                                              {.userName = "ann",
                                               .uid = 4000000,
                                               .gids = kGids,
                                               .expiryTime = expiryTime,
                                               .maxRenewalTimeSec = maxRenewal,
                                               .creationTime = now_ - age},
                                              params, &made),
              0);
    return made;
  }

  const std::string kServerKey = std::string(32, 'k');
  const std::vector<uint32_t> kGids = {5, 6};
  // Read once for each test, so expected times do not move with the clock. Times that the library
  // reads for itself can be later, and are compared with EXPECT_GE.
  const uint64_t now_ = time(nullptr);
  Security* security_ = Security::GetSecurityInstance();
};

TEST_F(TicketIssue, CarriesWhatWasAsked) {
  std::vector<IpAddr> ips(4);  // the last stays empty
  ips[0].CopyFrom(0xC0A80001);
  ASSERT_TRUE(ips[1].parseString("fd00::1", true));
  ips[2].CopyFrom(0x0A000001);
  // 0xFFFFFFFE is beyond a signed 32-bit number; the check below finds the same bits as -2.
  const std::vector<uint32_t> uids = {7, 0xFFFFFFFE}, gids = {9}, rids = {11};
  TicketAndKey made = Make(0, now_ + 100, 0,
                           {.canUserImpersonate = true,
                            .canUserGenerateTicket = true,
                            .isTenant = true,
                            .ips = ips,
                            .impersonatedUids = uids,
                            .impersonatedGids = gids,
                            .rids = rids,
                            .clusterOpsMask = 0x30});
  // The unencrypted prefix, byte by byte: a descriptor of 2 bytes, the protobuf tag 8 for field 1
  // as a varint, and the kind of key as its value.
  EXPECT_EQ(made.encryptedticket().substr(0, 3), std::string({2, 8, ServerKey}));
  // False is left out of the clear copy but written into the sealed ticket, which is checked
  // further down.
  EXPECT_FALSE(made.has_isexternal());
  Ticket ticket = Open(made);
  const CredentialsMsg& creds = ticket.usercreds();
  EXPECT_EQ(creds.username(), "ann");
  EXPECT_EQ(creds.uid(), 4000000u);
  EXPECT_EQ(std::vector<uint32_t>(creds.gids().begin(), creds.gids().end()), kGids);
  EXPECT_EQ(creds.rids(0), 11u);
  EXPECT_EQ(creds.capabilities().clusteropsmask(), 0x30u);
  EXPECT_EQ(ticket.expirytime(), now_ + 100);
  EXPECT_EQ(ticket.creationtimesec(), now_);
  EXPECT_TRUE(ticket.has_isexternal() && !ticket.isexternal());
  EXPECT_TRUE(ticket.canuserimpersonate() && ticket.canusergenerateticket() && ticket.istenant());
  // Of the four addresses, two are IPv4 and land here, one is IPv6 and goes to hostipaddrs, and
  // the empty one leaves no trace.
  ASSERT_EQ(ticket.ips_size(), 2);
  EXPECT_EQ(static_cast<uint32_t>(ticket.ips(0)), 0xC0A80001u);
  ASSERT_EQ(ticket.hostipaddrs_size(), 1);
  EXPECT_EQ(ticket.impersonateduids(1), -2);
  EXPECT_EQ(made.impersonatedgids(0), 9);
}

TEST_F(TicketIssue, RightsAndLimits) {
  // Asks for the right to make tickets without the right to impersonate, and must get neither.
  Ticket plain = Open(Make(0, now_ + 100, 0, {.canUserGenerateTicket = true}));
  EXPECT_FALSE(plain.has_canuserimpersonate() || plain.has_canusergenerateticket());

  // Whoever runs the process can act for others.
  TicketAndKey made;
  // The params stay empty in the call below, so the right can come only from the uid.
  TicketTerms terms{.uid = getuid(), .expiryTime = now_ + 100};
  ASSERT_EQ(security_->GenerateTicketAndKey(ServerKey, terms, {}, &made), 0);
  EXPECT_TRUE(Open(made).canuserimpersonate());
  EXPECT_FALSE(Open(made).usercreds().has_username());

  // Ten hours are asked for, but the limit of one hour decides.
  EXPECT_EQ(Open(Make(0, now_ + 36000, 3600)).expirytime(), now_ + 3600);
  // The sum of creation time and limit stops at UINT64_MAX, so the asked expiry stands. Had it
  // wrapped, the expiry would be now_ - 1.
  EXPECT_EQ(Open(Make(0, now_ + 36000, UINT64_MAX)).expirytime(), now_ + 36000);

  // `made` holds a good ticket at this point; the failing calls below must leave each byte of it
  // alone.
  const std::string before = made.SerializeAsString();
  Key shortKey;
  shortKey.set_key("short");
  EXPECT_EQ(security_->GenerateTicketAndKey(ClusterKey, terms, {}, &made), ENOENT);
  EXPECT_EQ(security_->GenerateTicketAndKey(ServerKeyTypeMax, terms, {}, &made), EINVAL);
  EXPECT_EQ(security_->GenerateTicketAndKey(ServerKey, {.uid = 1}, {}, &made), EINVAL);
  // Type and expiry are good, so the call gets as far as Encrypt, which refuses the short key.
  EXPECT_EQ(security_->GenerateTicketAndKeyUsingServerKey(ServerKey, shortKey, terms, {}, &made),
            EINVAL);
  EXPECT_EQ(made.SerializeAsString(), before);
}

TEST_F(TicketIssue, RenewalKeepsTheLimit) {
  const std::vector<uint32_t> gids = {8};
  // A hundred seconds old, fifty from expiry, and renewable for a day from its creation.
  TicketAndKey old = Make(100, now_ + 50, 86400, {.isExternal = true}), renewed;
  ASSERT_EQ(security_->RenewTicketAndKey(ServerKey, old, gids, now_ + 200000, &renewed), 0);
  Ticket ticket = Open(renewed);
  EXPECT_EQ(ticket.creationtimesec(), now_ - 100);
  EXPECT_EQ(ticket.maxrenewaldurationsec(), 86400u);
  // The caller asked for now_ + 200000; the limit counts from the old creation time and leaves
  // now_ + 86300.
  EXPECT_EQ(ticket.expirytime(), now_ - 100 + 86400);
  EXPECT_GE(ticket.lastrenewaltime(), now_);
  EXPECT_EQ(ticket.usercreds().username(), "ann");
  // The caller's one group replaces the two of the old ticket.
  ASSERT_EQ(ticket.usercreds().gids_size(), 1);
  EXPECT_EQ(ticket.usercreds().gids(0), 8u);
  EXPECT_TRUE(ticket.isexternal());
  // A renewal makes a new session key and does not carry the old one on.
  EXPECT_NE(renewed.userkey().key(), old.userkey().key());

  // Still valid, but made without leave to renew it.
  EXPECT_EQ(
      security_->RenewTicketAndKey(ServerKey, Make(10, now_ + 50, 0), gids, now_ + 200, &renewed),
      ESTALE);
  // Expired five seconds ago with most of its day of renewal left. The error comes from opening
  // the old ticket, before the limit is looked at.
  EXPECT_EQ(security_->RenewTicketAndKey(ServerKey, Make(100, now_ - 5, 86400), gids, now_ + 200,
                                         &renewed),
            ETIME);
  // The old ticket is good, but there is no key of this kind to seal a new one with.
  EXPECT_EQ(security_->RenewTicketAndKey(ClusterKey, old, gids, now_ + 200, &renewed), ENOENT);
}

TEST_F(TicketIssue, AClonedTicketStartsAnew) {
  std::vector<IpAddr> ips(2);
  ips[0].CopyFrom(0x0A000001);
  ASSERT_TRUE(ips[1].parseString("fd00::1", true));
  TicketAndKey old = Make(100, now_ + 50, 200, {.isExternal = true, .ips = ips}), clone;
  // The old ticket could be renewed to now_ + 100 at most. A clone with limit 0 has no cap and
  // gets the full 5000 seconds.
  ASSERT_EQ(security_->CloneTicketAndKey(ServerKey, old, now_ + 5000, 0, false, &clone), 0);
  Ticket ticket = Open(clone);
  EXPECT_GE(ticket.creationtimesec(), now_);
  EXPECT_EQ(ticket.expirytime(), now_ + 5000);
  // Unlike a renewal, a clone keeps the groups of the old ticket.
  EXPECT_EQ(ticket.usercreds().gids_size(), 2);
  EXPECT_FALSE(ticket.isexternal());
  // One address of each kind went in, so both lists have to survive the way through Reissue.
  EXPECT_EQ(ticket.ips_size(), 1);
  EXPECT_EQ(ticket.hostipaddrs_size(), 1);
}

}  // namespace kivo::fs
