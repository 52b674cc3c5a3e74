// Several users of one process, and the process itself, work side by side in a secure cluster: for
// hours in which leaves end, through a new ticket, one that lacks the right to act for others, and
// times when the location service is away. Each is served in its own name, and nobody fails who
// should not.
//
//   SideBySide people;
//   people.Add({SideBySide::kProcess, [&] { return Work(process); }});
//   people.Add({1, [&] { return Work(asDaemon); }});
//   people.LiveOn();
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <set>
#include <thread>
#include <vector>

#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"
#include "testing/seal.h"

namespace kivo::fs::standin {

class SideBySide {
 public:
  static constexpr uint32_t kProcess = 4711;  // whom the ticket names: without any rights of root

  struct Person {
    uint32_t uid;
    std::function<int()> work;  // gives 0, or a positive error
  };

  // Requests of these programs come only from the work of who is at it. `refusal` is what others
  // get while the process may not act for them.
  explicit SideBySide(std::set<int> programs, int refusal = EACCES)
      : programs_(std::move(programs)), refusal_(refusal) {
    cluster.habits.judgeData = 1;
    GiveTicket();
  }

  void Add(Person person) { people_.push_back(std::move(person)); }

  void LiveOn() {
    using std::chrono::minutes;
    Check("at first");
    // A leave lasts an hour; what is known of a user is asked for anew after half of it.
    for (int life = 0; life < 3; ++life) {
      AdvanceClock(minutes(59));
      Check("an hour later");
    }

    GiveTicket({.uid = kProcess, .gids = {kProcess, 99}, .mayActForOthers = true});
    EXPECT_TRUE(Eventually([&] { return HasGroup(99); }));
    Check("with a new ticket");

    GiveTicket({.uid = kProcess, .mayActForOthers = false});
    EXPECT_TRUE(Eventually([&] { return people_.back().work() == refusal_; }));
    Check("without the right to act for others", refusal_);
    GiveTicket();
    EXPECT_TRUE(Eventually([&] { return people_.back().work() == 0; }));
    Check("with the right again");

    AdvanceClock(minutes(31));
    cluster.diva(0).Stop();
    std::jthread mends([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      cluster.diva(0).Start();
    });
    Check("while the location service is away");
  }

  StandInCluster cluster{{.serverKey = RandomBytes(32)}};
  KivoHome home{{&cluster}};

 private:
  void GiveTicket(const Holder& holder = {.uid = kProcess, .mayActForOthers = true}) {
    home.GiveTickets(holder);
    if (!people_.empty()) AdvanceClock(std::chrono::seconds(31));  // when clients look at it
  }

  bool HasGroup(uint32_t gid) {
    cluster.callers().Take();
    EXPECT_EQ(people_.front().work(), 0);
    for (const auto& [caller, times] : cluster.callers().Take()) {
      if (std::ranges::count(caller.gids, gid) != 0) return true;
    }
    return false;
  }

  // One after the other, so that each request has a known sender, and then all at once.
  void Check(const char* when, int ofOthers = 0) {
    SCOPED_TRACE(when);
    const auto expected = [&](const Person& person) {
      return person.uid == kProcess ? 0 : ofOthers;
    };
    for (const Person& person : people_) {
      cluster.callers().Take();
      EXPECT_EQ(person.work(), expected(person)) << person.uid;
      for (const auto& [caller, times] : cluster.callers().Take()) {
        if (!programs_.contains(caller.program)) continue;
        EXPECT_EQ(caller.uid, person.uid) << caller;
        EXPECT_EQ(expected(person), 0) << caller;
      }
    }
    std::vector<std::jthread> threads;
    for (const Person& person : people_) {
      threads.emplace_back([&] {
        for (int i = 0; i < 5; ++i) EXPECT_EQ(person.work(), expected(person)) << person.uid;
      });
    }
  }

  const std::set<int> programs_;
  const int refusal_;
  std::vector<Person> people_;
};

}  // namespace kivo::fs::standin
