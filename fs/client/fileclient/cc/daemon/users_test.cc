// A daemon that serves several users of a secure cluster, by blocking calls and with callbacks.
#include <fcntl.h>

#include <deque>
#include <future>

#include "fs/proto/diva.pb.h"
#include "include/kivo/kivo_daemon.h"
#include "testing/cluster/side_by_side.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;
using standin::SideBySide;

// Turns a twin into a blocking call. The promise can live on the stack because the wait ends only
// after the callback has set it. EIO and -EIO come out the same, and a count such as 1 stays as it
// is.
template <class Starter>
int Await(Starter start) {
  std::promise<int> result;
  const ::CallbackFunc done = [](void* arg, int value) {
    static_cast<std::promise<int>*>(arg)->set_value(value);
  };
  start(done, &result, nullptr);
  return std::abs(result.get_future().get());
}

// A user's own directory, and a file there that stays open.
struct Room {
  // Sets up with blocking calls in both forms. The letter keeps the two rooms of one user apart,
  // "1a" and "1b" for uid 1. With modes 0700 and 0600 the rooms are for their owner, so work done
  // in another user's name should fail.
  Room(hdfsFS fs, FuseFid root, uint32_t uid, bool isAsync) : fs(fs), uid(uid), isAsync(isAsync) {
    FuseFileAttr attr;
    fusePopulateUserInfo(fs, uid, uid, 0);
    const std::string name = std::to_string(uid) + (isAsync ? "a" : "b");
    EXPECT_EQ(mkdir_ll(fs, &root, name.c_str(), 0, 0700, false, &dir, &attr), 0);
    FuseFid fid = {};
    EXPECT_EQ(create_ll(fs, &dir, "log", 0, 0, S_IFREG | 0600, nullptr, nullptr, &fid, nullptr), 0);
    log = open_ll(fs, &fid, O_RDWR, 0, nullptr, nullptr, nullptr, nullptr, 0, false);
    EXPECT_TRUE(log);
  }

  // Gives 0 or an errno in both forms.
  int Work() { return isAsync ? WorkWithCallbacks() : WorkAndWait(); }

  int WorkAndWait() {
    iovec data{&byte, 1};
    FuseFid made;
    FuseFileAttr attr;
    // The user belongs to the thread, so it is named anew each time, whatever thread the work runs
    // on.
    fusePopulateUserInfo(fs, uid, uid, 0);
    // A new number for each work, so that mkdir does not meet a directory made earlier. It is also
    // the offset of the byte: the first work makes "1" and writes at offset 1.
    const std::string name = std::to_string(++works);
    if (mkdir_ll(fs, &dir, name.c_str(), 0, 0700, false, &made, &attr) != 0) return errno;
    if (writev_ll(fs, log, &data, 1, works, 1) != 1) return errno;
    return flush_ll(fs, log, true) == 0 ? 0 : errno;
  }

  // The same work through the twins, under credentials that are fetched and given back each time.
  // After an error the later steps are skipped, but the credentials are still cleared. The flush
  // takes none.
  int WorkWithCallbacks() {
    iovec data{&byte, 1};
    FuseFid made;
    FuseFileAttr attr;
    FuseCreds user{uid, uid, 0};
    void* creds = nullptr;
    int err = Await([&](auto... end) { get_client_creds(fs, &user, &creds, end...); });
    // Nothing to clear here, since a failed request leaves creds null.
    if (err != 0) return err;
    const std::string name = std::to_string(++works);
    err = Await([&](auto... end) {
      mkdir_async_ll(fs, &dir, name.c_str(), 0, 0700, false, &made, &attr, creds, end...);
    });
    if (err == 0) {
      err =
          Await([&](auto... end) { writev_async_ll(fs, log, &data, 1, works, 1, creds, end...); });
      // Success is the count of one byte, so it has to become 0 before the next step looks at err.
      err = err == 1 ? 0 : EIO;
    }
    if (err == 0) {
      err = Await([&](auto... end) { flush_async_ll(fs, log, end...); });
    }
    clear_client_creds(fs, creds);
    return err;
  }

  const hdfsFS fs;
  const uint32_t uid;
  const bool isAsync;
  FuseFid dir = {};
  hdfsFile log;
  char byte = 'x';
  std::atomic<int> works = 0;
};

TEST(DaemonUsers, AreServedInTheirNamesThroughBadDays) {
  SideBySide people({});
  init_params_t params = {};
  params.asyncMode = true;
  ASSERT_EQ(fuseInit(nullptr, &params), 0);
  hdfsFS fs;
  ASSERT_EQ(fuseConnectCluster("default", &fs, nullptr), 0);
  FuseFid root;
  FuseFileAttr attr;
  fusePopulateUserInfo(fs, SideBySide::kProcess, SideBySide::kProcess, 0);
  ASSERT_EQ(getattrpath_ll(fs, "/", &root, &attr), 0);
  // A deque does not move its rooms as it grows, and the lambdas below hold references to them. A
  // Room could not be moved anyway, with its atomic member.
  std::deque<Room> rooms;
  // Three users in two forms make six rooms, so each user works through both kinds of call at
  // once.
  for (const bool isAsync : {false, true}) {
    for (const uint32_t uid : {SideBySide::kProcess, 1u, 2u}) {
      people.Add(
          {uid, [&room = rooms.emplace_back(fs, root, uid, isAsync)] { return room.Work(); }});
    }
  }
  people.LiveOn();
  // The logs stayed open through all the work and have to be closed before the disconnect.
  for (const Room& room : rooms) EXPECT_EQ(closefile_ll(fs, room.log, true), 0);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

// With 200 requests waiting for an answer about uid 1, the requests for two other users must still
// be answered within ten seconds.
TEST(DaemonUsers, OneAboutWhomNobodyAnswersHoldsUpNoOther) {
  standin::StandInCluster cluster{{.divas = 2, .serverKey = standin::RandomBytes(32)}};
  standin::KivoHome home{{&cluster}};
  home.GiveTickets({.uid = SideBySide::kProcess, .mayActForOthers = true});
  init_params_t params = {};
  params.asyncMode = true;
  ASSERT_EQ(fuseInit(nullptr, &params), 0);
  hdfsFS fs;
  ASSERT_EQ(fuseConnectCluster("default", &fs, nullptr), 0);
  // Looks into each question and silences only those about uid 1, so the divas keep answering for
  // the others.
  const auto loseQuestion = [](standin::Call& call) {
    diva::ResolveUserRequest request;
    call.delivery.silent = request.ParseFromString(call.request.message) && request.uid() == 1;
  };
  cluster.Inject(DivaProgramId, diva::ResolveUserProc, {0, loseQuestion}, cluster.kAlways);

  // Holds all that a pending request reads or writes, so it has to stay in place until the
  // callback has come.
  struct Caller {
    explicit Caller(uint32_t uid) : user{uid, uid, 0} {}
    // True only if the callback came and brought credentials; an error leaves creds null and
    // counts as no.
    bool HasCreds(std::chrono::milliseconds wait) {
      return result.wait_for(wait) == std::future_status::ready && creds;
    }

    FuseCreds user;
    void* creds = nullptr;
    std::promise<int> end;
    std::future<int> result = end.get_future();
  };
  // A deque again, because the address of each caller is handed to its request while more are
  // added.
  std::deque<Caller> callers;
  const auto name = [&](uint32_t uid) -> Caller& {
    const ::CallbackFunc done = [](void* caller, int err) {
      static_cast<Caller*>(caller)->end.set_value(err);
    };
    Caller& caller = callers.emplace_back(uid);
    get_client_creds(fs, &caller.user, &caller.creds, done, &caller, nullptr);
    return caller;
  };
  for (int i = 0; i < 200; ++i) name(1);
  EXPECT_TRUE(name(2).HasCreds(10s));
  EXPECT_TRUE(name(SideBySide::kProcess).HasCreds(10s));
  // A look without waiting: the first request must still be without credentials.
  EXPECT_FALSE(callers.front().HasCreds(0s));

  cluster.Heal();
  // Each caller must have its answer before it goes away, as the callback writes to it. The clock
  // is moved on a second for every 10 ms of waiting, so that the test need not sit through the
  // retries.
  for (Caller& caller : callers) {
    while (!caller.HasCreds(10ms)) AdvanceClock(1s);
    clear_client_creds(fs, caller.creds);
  }
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

}  // namespace
}  // namespace kivo::fs
