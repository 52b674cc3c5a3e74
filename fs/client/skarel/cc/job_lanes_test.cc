/*
 * Blocks jobs on a semaphore, as if their server never answered, and checks which other jobs still
 * get a thread. Counters tell how many jobs have begun and ended; a test then releases a permit
 * for each blocked job, so that its thread comes free. Counters and semaphores are static, so that
 * a job still running when its test returns refers to none of that test's locals.
 */
#include "fs/client/skarel/cc/job_lanes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/skarel/cc/test_stream.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;

TEST(JobLanes, FewThreadsServeManyAndStuckOnesHoldUpNone) {
  static std::atomic<int> running = 0, most = 0, ended = 0;
  static std::counting_semaphore<> gate(0);
  // Statics keep their values if the test is repeated in one process. `running` is back at 0 by
  // itself, as each job lowers it before it raises `ended`.
  most = ended = 0;
  const auto lanes = std::make_shared<JobLanes>("Lanes");
  const auto run = [&](uint64_t lane, std::function<void()> job) {
    lanes->Run(lanes, {nullptr, lane}, std::move(job), {.cid = static_cast<uint32_t>(lane)});
  };
  for (int i = 0; i < 200; ++i) {
    run(i, [] {
      const int now = ++running;
      // Raises `most` to `now` unless it is as high already. A failed exchange reloads `seen`:
      // with now = 7 and seen = 5, another job's 8 ends the loop and stays.
      for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) continue;
      std::this_thread::sleep_for(100ms);
      --running;
      ++ended;
    });
  }
  EXPECT_TRUE(Eventually([] { return ended == 200; }));
  EXPECT_LT(most, 100);

  // These take a thread each and keep it, so the job on lane 50 ends only if there is a 51st.
  for (int i = 0; i < 50; ++i) run(i, [] { gate.acquire(); });
  run(50, [] { ++ended; });
  EXPECT_TRUE(Eventually([] { return ended == 201; }));
  gate.release(50);
}

class LanesAtAPlace : public test::StreamTest {
 protected:
  LanesAtAPlace() : StreamTest({.servers = 2}) {}
};

TEST_F(LanesAtAPlace, FewRunAtATimeUntilAnotherServerHasItAndNoOthersWait) {
  constexpr int kLanes = 100;
  KivClient& client = *SkarelClient::LookupOrAddCluster("/s");
  const JobPlace place{&client, stream.cid};
  const auto moveTo = [&](int server) {
    cluster.MoveContainer(place.cid, {server});
    // Without this the client could go on with the server it had before.
    client.cidCache_->RemoveEntryForCid(place.cid);
    RpcBinding* binding;
    int id;
    ASSERT_EQ(client.cidCache_->GetBinding(place.cid, true, &binding, &id), 0);
  };
  moveTo(0);

  static std::atomic<int> asked = 0, ended = 0;
  static std::counting_semaphore<> answers(0);
  const auto lanes = std::make_shared<JobLanes>("Lanes");
  const auto ask = [] {
    ++asked;
    answers.acquire();
    ++ended;
  };
  for (int i = 0; i < kLanes; ++i) lanes->Run(lanes, {&client, i}, ask, place);
  // These have no client, another container or another purpose; the users below differ only in
  // identity. None of the five may wait for the blocked lanes.
  const JobPlace others[] = {{}, {&client, place.cid + 1}, {&client, place.cid, JobPlace::kGroup}};
  for (const JobPlace& other : others) lanes->Run(lanes, {&other, 0}, [] { ++ended; }, other);
  const SavedIdentity users[] = {currentUserInfo{.userID = 1}, currentUserInfo{.userName = "bin"}};
  for (const SavedIdentity& user : users) {
    const auto its = std::make_shared<JobLanes>("Lanes", user);
    its->Run(its, {&user, 0}, [] { ++ended; }, place);
  }
  constexpr int kOthers = std::ssize(others) + std::ssize(users);
  EXPECT_TRUE(Eventually([] { return ended == kOthers; }));
  EXPECT_LT(asked, 12);

  // One more may try after a while, in case that those before it wait for something else.
  EXPECT_TRUE(Eventually([&] { return asked > 8; }));
  const int before = asked;
  moveTo(1);
  // The jobs stuck at the old server keep their threads, yet 8 more must begin: after 9 before the
  // move, at least 17.
  EXPECT_TRUE(Eventually([&] { return asked >= before + 8; }));
  EXPECT_LT(asked, 30);
  answers.release(kLanes);
  EXPECT_TRUE(Eventually([&] { return ended == kLanes + kOthers; }));
}

TEST_F(LanesAtAPlace, ASilentServerOfManyContainersLeavesOthersAThread) {
  constexpr uint32_t kPlaces = 150;
  constexpr int kLanes = 8;  // at each; together more than there are threads
  KivClient* const client = SkarelClient::LookupOrAddCluster("/s");
  static std::counting_semaphore<> answers(0);
  static std::atomic<int> ended = 0;
  const auto lanes = std::make_shared<JobLanes>("Lanes");
  const auto ask = [] {
    answers.acquire();
    ++ended;
  };
  const std::function<JobPlace(uint32_t)> places[] = {
      [&](uint32_t lane) { return JobPlace{client, stream.cid + lane % kPlaces + 1}; },
      [&](uint32_t lane) {  // of a consumer or a user each
        // One container for all 1200 lanes; `who` alone tells them apart.
        return JobPlace{client, stream.cid + 1, JobPlace::kAny, lane};
      },
      [](uint32_t lane) { return JobPlace{nullptr, lane % kPlaces + 1}; },
  };
  for (const auto& place : places) {
    SCOPED_TRACE(&place - places);
    ended = 0;
    // Lane 0 is left for the job that must be heard, whose place none of these shares.
    for (uint32_t i = 1; i <= kPlaces * kLanes; ++i) lanes->Run(lanes, {client, i}, ask, place(i));
    std::atomic<bool> isHeard = false;
    lanes->Run(lanes, {client, 0}, [&] { isHeard = true; }, {client, stream.cid});
    EXPECT_TRUE(Eventually([&] { return isHeard.load(); }));
    answers.release(kPlaces * kLanes);
    // `isHeard` is a local that the job writes to, so the round must not end before it has run.
    EXPECT_TRUE(Eventually([&] { return isHeard && ended == kPlaces * kLanes; }));
  }
}

// Such as the commits of a stream that come faster than they are stored.
TEST_F(LanesAtAPlace, ThoseThatAlwaysHaveMoreToDoLetOthersHaveTheirTurn) {
  constexpr int kBusy = 30;
  static const JobPlace place{SkarelClient::LookupOrAddCluster("/s"), stream.cid};
  static std::atomic<bool> isOver = false;
  static std::atomic<int> stopped = 0, ended = 0;
  struct Busy {
    void operator()() const {
      std::this_thread::sleep_for(1ms);
      if (isOver) {
        ++stopped;
      } else {
        // The copy joins its own lane before this job returns, so the lane never runs dry until
        // `isOver`.
        lanes->Run(lanes, lane, *this, place);
      }
    }
    std::shared_ptr<JobLanes> lanes;
    JobLanes::Lane lane;
  };
  const auto lanes = std::make_shared<JobLanes>("Lanes");
  for (int i = 0; i < kBusy; ++i) Busy{lanes, {&stopped, i}}();
  for (int i = 0; i < 30; ++i) lanes->Run(lanes, {&ended, i}, [] { ++ended; }, place);
  EXPECT_TRUE(Eventually([] { return ended == 30; }));
  isOver = true;
  EXPECT_TRUE(Eventually([] { return stopped == kBusy; }));
}

}  // namespace
}  // namespace kivo::fs
