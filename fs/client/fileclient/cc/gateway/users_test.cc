// A gateway that serves several users of a secure cluster.
#include <fcntl.h>

#include <deque>
#include <future>

#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/gni.h"
#include "testing/cluster/side_by_side.h"

// Checks that one client serves three users, each with a file of its own, and that a failed write
// is reported where and as often as it should be. Await turns the gateway's asynchronous calls
// into blocking ones, and Shelf builds single operations on it. The users first work side by side;
// then writes are made to fail for one shelf after another. Each shelf keeps one handle open
// throughout, and since a report can use up the error, the order of the syncs, writes and closes
// is part of the test.
extern "C" GniFileClientCalls gniFileClientCalls;

namespace kivo::fs {
namespace {

using standin::SideBySide;

const GniFileClientCalls& calls = gniFileClientCalls;

// Start gets a callback and its argument, which callers pass on as "end...". The promise lives on
// this stack, so the wait must last until the callback has come. Errors of either sign come out
// positive.
template <class Starter>
int Await(Starter start) {
  std::promise<int> result;
  const auto done = [](void* arg, int err) {
    static_cast<std::promise<int>*>(arg)->set_value(err);
  };
  start(done, &result);
  return std::abs(result.get_future().get());
}

// A user's own file, which stays open.
struct Shelf {
  Shelf(uint64_t fs, standin::StandInCluster& cluster, uint32_t uid) : fs(fs), uid(uid) {
    // The lock ends with this block, before Open asks the servers for the file.
    if (const std::lock_guard lock(cluster.mutex); true) {
      standin::Node* root = cluster.Walk("/");
      standin::Node* file = cluster.tree.Create(*root, FTRegular, root->fid.cid);
      file->attr->set_uid(uid);
      file->attr->set_mode(0600);
      cluster.tree.Link(root, std::to_string(uid), file);
      fid = {file->fid.cid, file->fid.cinum, file->fid.uniq};
    }
    EXPECT_EQ(Open(&file), 0);
  }

  int Open(uint64_t* handle) const { return OpenFor(uid, O_RDWR, handle); }
  int OpenFor(uint32_t visitor, int flags, uint64_t* handle) const {
    const GniCreds user{.uid = visitor, .numGroups = 1, .gids = {visitor}};
    // The process itself is named by null credentials. Others bring theirs, which live here until
    // Await returns.
    const GniCreds* const creds = visitor == SideBySide::kProcess ? nullptr : &user;
    return Await([&](auto... end) { calls.openFid(fs, &fid, flags, handle, creds, end...); });
  }

  int Write() {
    char byte = 'x';
    const iovec data{&byte, 1};
    ssize_t count;
    return Await([&](auto... end) {
      // The position moves on by one with each write, including one that fails.
      calls.fileWrite(file, &data, 1, works++, &count, /*waitForFlush=*/true, end...);
    });
  }

  // Calls back before it is done.
  int StartToWrite() {
    // The callback comes before the data is written, so the byte can't be on this stack as in
    // Write; it is in a shared memory page.
    uint64_t page = 0;
    int given;
    const auto none = [](void*, int err) { EXPECT_EQ(err, 0); };
    gniSharedMemoryCalls.getSharedMemPages(1, &page, &given, none, nullptr);
    const iovec data{reinterpret_cast<void*>(page), 1};
    ssize_t count;
    return Await([&](auto... end) {
      calls.fileWrite(file, &data, 1, works++, &count, /*waitForFlush=*/false, end...);
    });
  }

  int Sync() const { return SyncBy(file, nullptr); }
  int SyncByFid() const { return SyncBy(fs, &fid); }
  // Either a file's handle with a null fid, or the client's handle with the fid of the file.
  static int SyncBy(uint64_t handle, const GniFid* named) {
    uint64_t blocks, stored, time, size;
    return Await([&](auto... end) {
      calls.syncFileAndConfirm(handle, named, nullptr, 0, &blocks, &stored, &time, &size, end...);
    });
  }

  int Work() {
    uint64_t again;
    int err = Write();
    if (err == 0) err = Sync();
    if (err == 0) err = Open(&again);
    return err != 0 ? err : Close(again);
  }

  static int Close(uint64_t handle) {
    return Await([&](auto... end) { calls.fileClose(handle, end...); });
  }

  const uint64_t fs;
  const uint32_t uid;
  GniFid fid;
  uint64_t file = 0;
  int works = 0;
};

// They bring their own credentials, which the servers judge.
TEST(GatewayUsers, AreServedInTheirNamesThroughBadDays) {
  setenv("KIVO_CLIENT_ADDITIONAL_SHMEM", "16777216", 1);
  SideBySide people({}, /*refusal=*/0);
  const std::shared_ptr<KivClient> client = OpenTestClient();
  ASSERT_EQ(calls.fsAsyncInit(4), 0);
  // A deque doesn't move its elements as it grows, so the references held by the lambdas below
  // stay valid.
  std::deque<Shelf> shelves;
  for (const uint32_t uid : {SideBySide::kProcess, 1u, 2u}) {
    Shelf& shelf =
        shelves.emplace_back(reinterpret_cast<uint64_t>(client.get()), people.cluster, uid);
    people.Add({uid, [&shelf] { return shelf.Work(); }});
  }
  people.LiveOn();
  for (Shelf& shelf : shelves) {
    const auto lose = [&] {
      people.cluster.Inject(standin::kFileServers, FileWriteMCProc, standin::Fault::Status(EACCES));
      // The write that fails still returns 0; the sync after it is the first to tell.
      EXPECT_EQ(shelf.Write(), 0);
      EXPECT_EQ(shelf.SyncByFid(), EACCES);
    };
    lose();
    // By fid the failure is told once. The open handle has its own record: it goes on failing
    // until a write has been refused and one more sync has told of it.
    EXPECT_EQ(shelf.SyncByFid(), 0);
    EXPECT_EQ(shelf.Sync(), EACCES);
    EXPECT_EQ(shelf.Sync(), EACCES);
    EXPECT_EQ(shelf.Write(), EACCES);
    EXPECT_EQ(shelf.Sync(), EACCES);
    EXPECT_EQ(shelf.Sync(), 0);

    // A write that nobody waits for can't tell of it, so it goes on once a sync has.
    lose();
    EXPECT_EQ(shelf.Sync(), EACCES);
    EXPECT_EQ(shelf.StartToWrite(), 0);
    EXPECT_EQ(shelf.Sync(), 0);

    // The next write is refused at once, and nobody waits for it. It is no visitor's.
    uint64_t visitors;
    ASSERT_EQ(shelf.OpenFor(99, O_CREAT, &visitors), 0);
    lose();
    EXPECT_EQ(shelf.StartToWrite(), 0);
    EXPECT_EQ(shelf.SyncBy(visitors, nullptr), 0);
    EXPECT_EQ(shelf.Close(visitors), 0);
    // The sync in lose() has used up the first report by fid, so this one comes from the write
    // that was refused.
    EXPECT_EQ(shelf.SyncByFid(), EACCES);
    EXPECT_EQ(shelf.Sync(), EACCES);
    // Closing tells of the error, too.
    EXPECT_EQ(shelf.Close(shelf.file), EACCES);
  }
}

}  // namespace
}  // namespace kivo::fs
