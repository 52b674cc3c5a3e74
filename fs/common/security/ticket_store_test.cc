/*
 * Checks replacement and order of tickets, cluster tickets given out as server tickets, the
 * reading of ticket file lines, and the refusal of bad input. TicketOf marks a ticket with a uid,
 * and Clusters turns a whole list into a text such as "c3 b4 a1 ", so that one comparison covers
 * names, order and content. Each test, and each row of the table, has a store of its own, so
 * nothing carries over.
 */
#include "fs/common/security/ticket_store.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "fs/common/security/key_file.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

TicketAndKey TicketOf(uint32_t uid, ServerKeyType type = ServerKey) {
  TicketAndKey ticket;
  ticket.mutable_usercreds()->set_uid(uid);
  // Just the unencrypted prefix of a sealed ticket: length 2, tag 8, kind of key. The store reads
  // the kind and does not decrypt, so nothing has to follow.
  ticket.set_encryptedticket({2, 8, static_cast<char>(type)});
  return ticket;
}

// The clusters that have a ticket of this kind, newest first, each with its user.
std::string Clusters(const TicketAndKeyStore& store, ServerKeyType type) {
  std::string all, cluster;
  TicketAndKey ticket;
  // Stops at the first error, normally the ENOENT one past the oldest entry. An empty list gives
  // an empty text.
  for (int i = 0; store.GetTicketAndKeyEntry(type, i, &cluster, &ticket) == 0; ++i) {
    all += cluster + std::to_string(ticket.usercreds().uid()) + " ";
  }
  return all;
}

}  // namespace

TEST(TicketAndKeyStore, OneTicketForEachClusterAndKind) {
  TicketAndKeyStore store;
  for (const char* cluster : {"a", "b", "c", "b"}) {
    // Static, so it counts on through the passes and b gets 2, then 4.
    static uint32_t uid = 0;
    ASSERT_EQ(store.SetTicketAndKey(ServerKey, cluster, TicketOf(++uid)), 0);
  }
  // The second ticket for b takes the place of the first without moving b ahead of c.
  EXPECT_EQ(Clusters(store, ServerKey), "c3 b4 a1 ");
  EXPECT_EQ(Clusters(store, DivaKey), "");

  // User 99 shows whether a failing lookup writes to its output; it must still be there after the
  // failures below.
  TicketAndKey found = TicketOf(99);
  EXPECT_EQ(store.GetTicketAndKeyForCluster(ServerKey, "B", &found), ENOENT);
  EXPECT_EQ(store.GetTicketAndKeyForCluster(ServerKey, nullptr, &found), ENOENT);
  EXPECT_EQ(store.GetTicketAndKeyForCluster(ServerKeyTypeMax, "b", &found), EINVAL);
  std::string name;
  EXPECT_EQ(store.GetTicketAndKeyEntry(ServerKey, -1, &name, &found), ENOENT);
  EXPECT_EQ(found.usercreds().uid(), 99u);
  EXPECT_EQ(store.GetTicketAndKeyForCluster(ServerKey, "b", &found), 0);
  EXPECT_EQ(found.usercreds().uid(), 4u);
  EXPECT_EQ(store.SetTicketAndKey(ServerKeyTypeMax, "b", found), EINVAL);
  EXPECT_EQ(store.SetTicketAndKey(ServerKey, nullptr, found), EINVAL);
}

TEST(TicketAndKeyStore, ClusterTicketsServeAsServerTickets) {
  TicketAndKeyStore store;
  ASSERT_EQ(store.SetTicketAndKey(ClusterKey, "a", TicketOf(1)), 0);
  ASSERT_EQ(store.SetTicketAndKey(ClusterKey, "b", TicketOf(2)), 0);
  ASSERT_EQ(store.SetTicketAndKey(ServerKey, "b", TicketOf(3)), 0);
  store.UseClusterTicketAsServerTicket();
  // b was in the server list already, so its ticket 3 gives way to 2 in place. a is added behind
  // it and is therefore the newest.
  EXPECT_EQ(Clusters(store, ServerKey), "a1 b2 ");
  EXPECT_EQ(Clusters(store, ClusterKey), "b2 a1 ");
}

TEST(TicketAndKeyStore, LinesOfATicketFile) {
  std::string server = EncodeEntry(TicketOf(1)), utilities = EncodeEntry(TicketOf(2, YormUtilKey));
  // Stored without error, but under its own kind, so its row expects no server tickets.
  std::string diva = EncodeEntry(TicketOf(3, DivaKey));
  // Each row gives the text, the result and the server tickets left afterwards, newest first.
  // Comments, blank lines, carriage returns and words after the ticket are passed over. Where the
  // second line is bad, reading ends there, and only a from the first line stays.
  struct {
    std::string text;
    int result;
    const char* serverTickets;
  } cases[] = {
      {"# all\na " + server + "\n\n  # x\n \t\nb\t" + utilities + "\tspare", 0, "b2 a1 "},
      {"a " + server + "\r\nb " + utilities + "\r\n", 0, "b2 a1 "},
      {"a " + server + "\nb\nc " + server + "\n", EINVAL, "a1 "},
      {"a " + server + "\nb " + server.substr(0, server.size() - 4), EBADF, "a1 "},
      {"a " + server + "\nb short", EBADF, "a1 "},
      {"a " + EncodeEntry(TicketOf(1, ServerKeyTypeMax)), EINVAL, ""},
      {"a " + EncodeEntry(CredentialsMsg()), EINVAL, ""},
      {"a " + diva, 0, ""},
      {"", 0, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    TicketAndKeyStore store;
    EXPECT_EQ(store.SetTicketAndKeyLines("file", c.text), c.result);
    EXPECT_EQ(Clusters(store, ServerKey), c.serverTickets);
    // The utilities' tickets are filed as server tickets, so their own list stays empty in each
    // row.
    EXPECT_EQ(Clusters(store, YormUtilKey), "");
  }
}

TEST(TicketAndKeyStore, RefusesWhatIsNoTicketWithoutShowingIt) {
  TicketAndKeyStore store;
  TicketAndKey large = TicketOf(1);
  // 64 bytes above the limit of 65536, so the size decides before the content does.
  large.mutable_encryptedticket()->resize(65600);
  testing::internal::CaptureStderr();
  EXPECT_EQ(store.SetTicketAndKeyWithEncodedString("a", EncodeEntry(large)), E2BIG);
  EXPECT_EQ(store.SetTicketAndKeyWithEncodedString("a", EncodeEntry(TicketAndKey())), EBADF);
  // With no cluster in front, the ticket itself is taken for the name, with nothing behind it. The
  // message may therefore quote no more than its first 32 characters.
  std::string lone = EncodeEntry(TicketOf(1));
  EXPECT_EQ(store.SetTicketAndKeyLines("file", lone), EINVAL);
  std::string log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("TicketAndKey line too big\n"), std::string::npos);
  EXPECT_NE(log.find("parsing failed clusterName " + lone.substr(0, 32) + "\n"), std::string::npos);
  EXPECT_EQ(Clusters(store, ServerKey), "");
}

}  // namespace kivo::fs
