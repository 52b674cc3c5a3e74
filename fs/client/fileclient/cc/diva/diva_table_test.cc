/*
 * Drives a DivaTable with made-up bindings, letters cast to pointers, so that a whole order of
 * bindings compares as one short string. A test builds a table, reports failures through MoveOn
 * and reads the choice back through Current, CurrentBut or entries(). The time is an argument of
 * these calls, so marks run out by passing a later number and no test has to wait. Later steps of
 * a test build on the marks and the current entry that earlier ones left.
 */
#include "fs/client/fileclient/cc/diva/diva_table.h"

#include <gtest/gtest.h>

#include <string>

namespace kivo::fs {
namespace {

using enum DivaTable::Failure;

// In milliseconds: the steps of 60'000 and 180'000 below are one and three minutes.
constexpr uint64_t kNow = 1'800'000'000'000;

// Bindings are only compared: letters will do.
RpcBinding* Named(char name) { return reinterpret_cast<RpcBinding*>(static_cast<uintptr_t>(name)); }
// The inverse of Named; the pointer is turned back into its number and not followed.
char NameOf(const RpcBinding* binding) {
  return static_cast<char>(reinterpret_cast<uintptr_t>(binding));
}

// Passed whole to AddDiva, the letters become ports of one DIVA; Table() instead adds them one by
// one.
std::vector<RpcBinding*> Bindings(const std::string& names) {
  std::vector<RpcBinding*> bindings;
  for (char name : names) bindings.push_back(Named(name));
  return bindings;
}

// Each name is a DIVA of one port.
DivaTable Table(const std::string& names) {
  DivaTable table;
  for (RpcBinding* binding : Bindings(names)) table.AddDiva({&binding, 1});
  return table;
}

// Shows the positions in the table, which say nothing of the entry that is current.
std::string Order(const DivaTable& table) {
  std::string names;
  for (const DivaTable::Entry& entry : table.entries()) names += NameOf(entry.binding);
  return names;
}

// The letter serves as the index of the DIVA too, so a test can see that index and binding still
// belong together after a reordering.
std::vector<ListedDiva> List(const std::string& reachable, const std::string& unreachable = "") {
  std::vector<ListedDiva> divas;
  for (char name : reachable)
    divas.push_back({{}, 1, static_cast<uint32_t>(name), true, Named(name)});
  for (char name : unreachable) {
    divas.push_back({{}, 1, static_cast<uint32_t>(name), false, Named(name)});
  }
  return divas;
}

TEST(DivaTable, ARoundLeadsToEachDivaOnce) {
  DivaTable table;
  for (const char* ports : {"ab", "cd", "e"}) table.AddDiva(Bindings(ports));
  // Asks as a request would: what was asked goes into the next call, until nothing is left. One
  // port of a DIVA rules out its others, hence "ace" and not "abcde".
  const auto round = [&] {
    std::string names;
    std::vector<const RpcBinding*> asked;
    while (const RpcBinding* next = table.CurrentBut(asked, kNow)) {
      asked.push_back(next);
      names += NameOf(next);
    }
    return names;
  };
  EXPECT_EQ(round(), "ace");
  // The round now starts at 'c' and wraps past the end to 'a'.
  table.StayWith(Named('c'));
  EXPECT_EQ(round(), "cea");
  // Its other port may do, but those that have not failed come first.
  EXPECT_TRUE(table.MoveOn(Named('c'), false, kRefused, kNow));
  // 'c' has failed, so its DIVA is asked through 'd', but only after 'e' and 'a'.
  EXPECT_EQ(round(), "ead");
}

TEST(DivaTable, GoesOnToTheNextUsableDiva) {
  DivaTable table;
  table.AddDiva(Bindings("ab"));  // two ports of one DIVA
  table.AddDiva(Bindings("c"));
  EXPECT_EQ(table.Current(false), Named('a'));
  EXPECT_TRUE(table.MoveOn(Named('a'), false, kAll, kNow));
  EXPECT_EQ(table.Current(false), Named('c')) << "both ports of a DIVA fail together";
  // A late report about 'a', which is no longer current, must not push the table past 'c'.
  EXPECT_TRUE(table.MoveOn(Named('a'), false, kAll, kNow));
  EXPECT_EQ(table.Current(false), Named('c')) << "another thread had moved on already";

  // The marks on 'a' and 'b' are one minute old and still stand, so nothing usable is left: the
  // result is false, yet the current entry goes on.
  EXPECT_FALSE(table.MoveOn(Named('c'), false, kAll, kNow + 60'000));
  EXPECT_EQ(table.Current(false), Named('a')) << "one of them may be back";
  // The mark on 'c' dates from kNow + 60'000 and has one millisecond to go; at kNow + 180'000 it
  // is over.
  EXPECT_FALSE(table.MoveOn(Named('a'), false, kAll, kNow + 179'999));
  EXPECT_EQ(table.Current(false), Named('b'));
  EXPECT_TRUE(table.MoveOn(Named('b'), false, kAll, kNow + 180'000));
  EXPECT_EQ(table.Current(false), Named('c')) << "the mark lasts two minutes";

  // A request asks each once, though a time-out may be longer than that; so do others beside it.
  table = Table("abc");
  for (uint64_t i : {0, 1, 2}) {
    const char name = static_cast<char>('a' + i);
    // When 'c' fails at kNow + 900'000, the marks on 'a' and 'b' are ten and five minutes old. The
    // request must end all the same, so the last argument stays at kNow, before the first failure.
    const uint64_t now = kNow + (i + 1) * 300'000;
    EXPECT_EQ(table.MoveOn(Named(name), false, kSilent, now, i == 2, kNow), name != 'c') << name;
    // The same report again, as from a second request, has to get the same answer.
    EXPECT_EQ(table.MoveOn(Named(name), false, kSilent, now, i == 2, kNow), name != 'c') << name;
  }

  EXPECT_EQ(DivaTable().Current(true), nullptr);
  EXPECT_FALSE(DivaTable().MoveOn(nullptr, false, kAll, kNow));
}

TEST(DivaTable, TheOtherPortsOfADivaComeLast) {
  const struct {
    DivaTable::Failure failure;
    std::string order;  // in which all are asked
  } kCases[] = {{kRefused, "adbc"}, {kSilent, "adb"}, {kAll, "ad"}};
  // A refusal rules out one port, so 'b' and 'c' still get their turn after 'd'. After silence one
  // more port is tried, and when 'b' is silent too, 'c' is dropped. kAll rules out all three at
  // once.
  for (const auto& c : kCases) {
    DivaTable table;
    table.AddDiva(Bindings("abc"));  // three ports of one DIVA
    table.AddDiva(Bindings("d"));
    std::string order;
    // The time stands still at kNow, so no mark can run out and the loop ends when MoveOn returns
    // false.
    do {
      order += NameOf(table.Current(false));
    } while (table.MoveOn(Named(order.back()), false, c.failure, kNow));
    EXPECT_EQ(order, c.order);
  }
  // The master may be one of those that were passed over.
  DivaTable table;
  table.AddDiva(Bindings("ab"));
  table.AddDiva(Bindings("c"));
  table.AddDiva(Bindings("d"));
  EXPECT_TRUE(table.MoveOn(Named('a'), true, kRefused, kNow));
  EXPECT_TRUE(table.MoveOn(Named('c'), true, kNone, kNow));
  // Even after a full round there is 'b', which was held back when 'a' refused and has not been
  // asked for the master.
  EXPECT_TRUE(table.MoveOn(Named('d'), true, kNone, kNow, /*hasBeenToAll=*/true));
  EXPECT_EQ(table.Current(true), Named('b'));
}

TEST(DivaTable, TheMasterIsLookedForApart) {
  DivaTable table = Table("abc");
  EXPECT_EQ(table.Current(true), Named('a'));
  // kNone says that the DIVA answered but is not the master, so only the search for the master
  // goes on and the other choice stays at 'a'.
  EXPECT_TRUE(table.MoveOn(Named('a'), true, kNone, kNow));
  EXPECT_TRUE(table.MoveOn(Named('b'), true, kNone, kNow));
  EXPECT_EQ(table.Current(true), Named('c'));
  EXPECT_EQ(table.Current(false), Named('a'));
  // One that is not the master is still usable, even as the only one.
  DivaTable single = Table("a");
  EXPECT_TRUE(single.MoveOn(Named('a'), true, kNone, kNow));
  EXPECT_FALSE(single.MoveOn(Named('a'), true, kAll, kNow));
}

TEST(DivaTable, PutsUnreachableOnesLast) {
  DivaTable table = Table("uaxb");
  table.PutLast(Bindings("ux"));
  // The order within a group is not kept: 'a' stood before 'b' and comes out after it, and so do
  // 'u' and 'x'.
  EXPECT_EQ(Order(table), "baxu");
  table = Table("abu");
  table.PutLast(Bindings("u"));
  EXPECT_EQ(Order(table), "bau");
}

TEST(DivaTable, TakesOverAListOfADiva) {
  DivaTable table = Table("abcd");
  table.MoveOn(Named('a'), false, kAll, kNow);
  table.MoveOn(Named('b'), false, kAll, kNow);
  std::vector<ListedDiva> divas = List("abcd", "x");
  table.Replace(&divas, /*shuffle=*/false);
  EXPECT_EQ(Order(table), "dcbax") << "those that failed here are the last reachable ones";
  EXPECT_EQ(table.Current(false), Named('d'));
  // The new table carries no marks over; only its place behind 'd' and 'c' holds 'b' back.
  EXPECT_FALSE(table.entries()[2].IsInvalid(kNow));
  EXPECT_EQ(table.entries()[2].divaIndex, 'b');
  // The caller's list has been reordered like the table, so position 1 is 'c' and position 2 is
  // 'b', which failed.
  EXPECT_TRUE(divas[1].isValid);
  EXPECT_FALSE(divas[2].isValid) << "others are to know";

  // Shuffled, each group stays together, and the one that has just answered stays the first.
  for (int i = 0; i < 20; ++i) {
    // Repeated because the shuffle is random. After the failure of 'a', 'b' is current and must
    // lead, while 'a' ends the eight reachable ones at position 7.
    table = Table("abcdefgh");
    table.MoveOn(Named('a'), false, kAll, kNow);
    divas = List("abcdefgh", "xyz");
    table.Replace(&divas, /*shuffle=*/true);
    EXPECT_EQ(Order(table).front(), 'b');
    EXPECT_EQ(Order(table)[7], 'a');
    EXPECT_EQ(Order(table).find_first_of("xyz"), 8u);
    for (const auto& entry : table.entries()) EXPECT_EQ(entry.divaIndex, NameOf(entry.binding));
  }
  // With nothing reachable the table still keeps the unreachable ones, so there is something to
  // try.
  divas = List("", "xy");
  table.Replace(&divas, false);
  EXPECT_EQ(Order(table), "xy");
}

}  // namespace
}  // namespace kivo::fs
