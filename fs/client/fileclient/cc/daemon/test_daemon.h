// For tests that play a daemon, once through the blocking calls and once through their twins.
#pragma once

#include <gtest/gtest.h>

#include <future>
#include <string>
#include <vector>

#include "fs/proto/fileserver.pb.h"
#include "include/kivo/kivo_daemon.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

// Calls name_ll or its twin, and gives the result, or errno in the place of -1.
#define EITHER(name, ...)                                                                          \
  (GetParam() ? Start([&](auto... end) { name##_async_ll(fs, __VA_ARGS__, creds, end...); }).get() \
              : OrErrno(name##_ll(fs, __VA_ARGS__)))

// Fids that agree in cid and cinum but not in uniq are different.
inline bool operator==(const FuseFid& a, const FuseFid& b) {
  return a.cid == b.cid && a.cinum == b.cinum && a.uniq == b.uniq;
}

namespace kivo::fs {

// The parameter tells whether the twins are called.
class DaemonTest : public testing::TestWithParam<bool> {
 protected:
  // ActAs puts each user in the group uid + 1000, so kAnn is in 101'001 and kBob in 101'002.
  static constexpr uint32_t kAnn = 100'001, kBob = 100'002;  // nobody here
  using Uids = std::vector<uint32_t>;

  // Must run on the thread that got the -1, since errno belongs to a thread. Counts pass through,
  // so 5 bytes written stay 5.
  static int OrErrno(int result) { return result == -1 ? errno : result; }
  // Gives start() the last three arguments of a twin.
  template <class Starter>
  static std::future<int> Start(Starter start) {
    // On the heap because the callback may come after Start has returned. The callback takes the
    // promise over and deletes it, so it has to come exactly once.
    auto* promise = new std::promise<int>;
    std::future<int> result = promise->get_future();
    const ::CallbackFunc done = [](void* arg, int value) {
      std::unique_ptr<std::promise<int>>(static_cast<std::promise<int>*>(arg))
          ->set_value(OrErrno(value));
    };
    start(done, promise, nullptr);
    return result;
  }

  // The asyncMode flag is set before fuseInit, which starts the pools for the twins. "/d" is made
  // by a blocking call in both forms, before ActAs changes the user, so it belongs to neither kAnn
  // nor kBob. The twin of getattrpath still gets null credentials here.
  void SetUp() override {
    params.ra_sessions = 2;
    params.asyncMode = GetParam();
    ASSERT_EQ(fuseInit(nullptr, &params), 0);
    ASSERT_EQ(fuseConnectCluster("default", &fs, nullptr), 0);
    ASSERT_EQ(EITHER(getattrpath, "/", &root, &attr), 0);
    ASSERT_EQ(mkdir_ll(fs, &root, "d", 0, 0777, false, &dir, &attr), 0);
    ActAs(kAnn);
  }
  // In the blocking form creds is still null, which clear_client_creds accepts.
  void TearDown() override { clear_client_creds(fs, creds); }

  // For the twins the thread is somebody else, whom no request may name.
  void ActAs(uint32_t uid) {
    // In the callback form the thread is given uid 4711, so a request that bears it took its user
    // from the thread and not from the credentials.
    ASSERT_EQ(fusePopulateUserInfo(fs, GetParam() ? 4711 : uid, uid + 1000, 0), 0);
    if (!GetParam()) return;
    // The old credentials go before the pointer is overwritten, or they would leak when a test
    // changes users.
    clear_client_creds(fs, creds);
    FuseCreds user{uid, uid + 1000, 0};
    ASSERT_EQ(Start([&](auto... end) { get_client_creds(fs, &user, &creds, end...); }).get(), 0);
  }

  // Always a regular file in "/d". It is opened and written only if there are bytes, so without
  // them no handle is ever opened.
  FuseFid Create(const char* name, const std::string& bytes = {}) {
    FuseFid fid = {};
    EXPECT_EQ(EITHER(create, &dir, name, 0, 0, S_IFREG | 0666, nullptr, nullptr, &fid, nullptr), 0);
    if (bytes.empty()) return fid;
    hdfsFile file = Open(fid, O_WRONLY);
    EXPECT_EQ(Write(file, 0, bytes), static_cast<int>(bytes.size()));
    EXPECT_EQ(Close(file), 0);
    return fid;
  }
  // Null with errno set.
  hdfsFile Open(FuseFid fid, int flags) {
    if (!GetParam())
      return open_ll(fs, &fid, flags, 0, nullptr, nullptr, nullptr, nullptr, 0, false);
    hdfsFile file;
    // The twin gives its error to the callback, so it is put into errno here, and tests can look
    // there in both forms.
    errno = Start([&](auto... end) {
              open_async_ll(fs, &fid, flags, 0, nullptr, nullptr, 0, false, &file, creds, end...);
            }).get();
    return file;
  }
  int Close(hdfsFile file) { return EITHER(closefile, file, true); }
  // The bytes are taken by value since an iovec wants a pointer that is not const. They live long
  // enough, as EITHER waits for the twin.
  int Write(hdfsFile file, uint64_t offset, std::string bytes) {
    iovec data{bytes.data(), bytes.size()};
    return EITHER(writev, file, &data, 1, offset, bytes.size());
  }

  // The lengths show how the text was cut into pieces, and isPrivate stays -1 if the call did not
  // set it.
  struct Bytes {
    std::string text = {};
    std::vector<size_t> lengths = {};
    int isPrivate = -1;
    bool eof = false;
  };
  Bytes Read(hdfsFile file, uint64_t offset, uint32_t length, int dora = 0, int skipCache = 0) {
    Bytes got;
    // One piece for every 8192 bytes and two to spare, so a read of 128 << 10 bytes has room for
    // 16 + 2 = 18.
    std::vector<iovec> iov(length / 8192 + 2);
    std::vector<void*> pages(iov.size());
    int count;
    errno = EAGAIN;  // which must not hide the end
    const int result = EITHER(read, file, iov.data(), &count, offset, length, &got.eof,
                              pages.data(), &got.isPrivate, dora, skipCache);
    // The pieces point into pages that are about to be given back, so the text is copied out
    // first.
    for (int i = 0; i < count; ++i) {
      got.text.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
      got.lengths.push_back(iov[i].iov_len);
    }
    // Needs the same count, pages and isPrivate that the read gave.
    release_pages(file, pages.data(), count, got.isPrivate);
    EXPECT_EQ(result, static_cast<int>(got.text.size()));
    return got;
  }

  // The next entries of "/d", with their attributes. Gives how many there are.
  int List(uint64_t cookie, bool showVols, std::vector<ReadDirEntry>* entries,
           readdir_resp_t* resp) {
    // The count goes in as the room in entries and comes out as the number filled in.
    int count = entries->size(), err = -1;
    char* buf = reinterpret_cast<char*>(entries->data());
    if (!GetParam()) {
      readdir_ll(fs, &dir, showVols, false, false, &count, &err, cookie, true, buf, 0, resp);
    } else {
      // The result is dropped because err tells it in both forms, but the wait is needed: the call
      // writes to locals.
      Start([&](auto... end) {
        readdir_async_ll(fs, &dir, showVols, false, false, &count, &err, cookie, true, buf, 0, resp,
                         creds, end...);
      }).get();
    }
    EXPECT_EQ(err, 0);
    return count;
  }
  // The names in a directory, as the servers have them.
  std::vector<std::string> Names(FuseFid directory) {
    // Lists with a blocking call in both forms, and has room for 64 entries, the dot entries
    // included.
    std::vector<ReadDirEntry> entries(64);
    int count = entries.size(), err;
    readdir_resp_t resp = {};
    readdir_ll(fs, &directory, false, false, true, &count, &err, 0, false,
               reinterpret_cast<char*>(entries.data()), 0, &resp);
    std::vector<std::string> names;
    for (int i = 0; i < count; ++i) names.push_back(entries[i].filename);
    // Without the dot entries and sorted, the names can be compared whatever order the listing
    // had.
    std::erase_if(names, [](const std::string& name) { return name == "." || name == ".."; });
    std::ranges::sort(names);
    return names;
  }

  // Gives the uid in the credentials of each recorded request, so that a test can check for whom
  // the daemon asked. The Request type has to be the one that the procedure takes.
  template <class Request>
  Uids Senders(int procedure) {
    Uids uids;
    for (const Request& request : cluster.requests<Request>(standin::kFileServers, procedure)) {
      uids.push_back(request.creds().uid());
    }
    return uids;
  }

  // Declared before home, which takes its address and so has to be destroyed first.
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  init_params_t params = {};
  static inline hdfsFS fs = nullptr;  // a daemon keeps it for good
  // Owned by the fixture: ActAs replaces it, TearDown frees it.
  void* creds = nullptr;
  FuseFid root = {}, dir = {};  // the second is "/d", open to all
  FuseFileAttr attr = {};
};

// Runs every test of the suite twice, with false as "Blocking" and with true as "Callback".
#define IN_BOTH_FORMS(Suite)                         \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), \
                           [](const auto& info) { return info.param ? "Callback" : "Blocking"; })

}  // namespace kivo::fs
