// A process whose ticket file appears, is renewed, damaged and mended while it runs.
#include "fs/common/security/ticket_file.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <fstream>
#include <thread>

#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

// No test in this file hands this key to the library: finding a ticket and reading the user from
// its clear copy needs no decryption.
const std::string kServerKey(32, 'k');

// A ticket file can be built by joining such lines, as each ends with its own newline. The uid is
// the mark by which the tests tell one ticket from the next.
std::string Line(const std::string& cluster, uint32_t uid) {
  return cluster + " " + EncodeEntry(standin::MakeTicket(kServerKey, uid)) + "\n";
}

// The user of the cluster's ticket, or the error.
int UserOf(const char* cluster) {
  // Errors are positive errno values, so negating them keeps them apart from uids: ENOENT comes
  // back as -ENOENT, user 2 as 2. This needs test uids that fit in an int.
  TicketAndKey ticket;
  int err = Security::GetSecurityInstance()->GetTicketAndKeyForCluster(ServerKey, cluster, &ticket);
  return err ? -err : static_cast<int>(ticket.usercreds().uid());
}

}  // namespace

class TicketFileTest : public ::testing::Test {
 protected:
  // Runs after both members below are initialised, so path_ is complete here. The 1 overwrites a
  // value inherited from the environment.
  TicketFileTest() { setenv("KIVO_TICKETFILE_LOCATION", path_.c_str(), 1); }

  kivo::testing::TempHome home_;
  // Must stay below home_, which it reads: members are initialised in order of declaration. Only
  // the name is made, so each test starts without a ticket file.
  std::string path_ = home_.path() / "ticket";
};

TEST_F(TicketFileTest, ARunningProcessFollowsItsFile) {
  Security* security = Security::GetSecurityInstance();
  EXPECT_EQ(UserOf("alpha"), -ENOENT);
  EXPECT_EQ(security->GetTicketUpdatedTime(), -1);

  ASSERT_EQ(ReplaceFile(path_, Line("alpha", 1)), 0);
  // The -ENOENT from before is not remembered; the next lookup finds the file that has appeared
  // since.
  EXPECT_EQ(UserOf("alpha"), 1);
  EXPECT_EQ(UserOf("beta"), -ENOENT);
  EXPECT_GT(security->GetTicketUpdatedTime(), 0);

  // Renewed in place, at once and to the same length.
  home_.Write("ticket", Line("alpha", 2));
  // Neither the length nor the whole seconds of the modification time need differ from the last
  // write, so a check of these alone could miss the change.
  EXPECT_EQ(UserOf("alpha"), 2);

  // Half written, then whole.
  std::string text = Line("beta", 3) + Line("alpha", 4);
  // The cut falls into the last line, alpha's, and leaves beta's whole. Beta's ticket is taken,
  // while alpha keeps user 2 from before: a bad line removes nothing that is stored.
  home_.Write("ticket", text.substr(0, text.size() - 50));
  EXPECT_EQ(UserOf("alpha"), 2);
  EXPECT_EQ(UserOf("beta"), 3);
  home_.Write("ticket", text);
  EXPECT_EQ(UserOf("alpha"), 4);

  unlink(path_.c_str());
  // Deleting the file does not withdraw tickets already read from it.
  EXPECT_EQ(UserOf("alpha"), 4);
}

TEST_F(TicketFileTest, ManyThreadsWhileTheFileIsRenewed) {
  ASSERT_EQ(ReplaceFile(path_, Line("alpha", 1)), 0);
  std::atomic<bool> done = false;
  {
    // The jthreads join when this block ends. The flag lives outside the block, so it outlasts
    // them.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        while (!done) EXPECT_GE(UserOf("alpha"), 1);
      });
    }
    for (int uid = 2; uid <= 50; ++uid) EXPECT_EQ(ReplaceFile(path_, Line("alpha", uid)), 0);
    // Has to be set before the block ends, or the joins would wait for loops that never stop.
    done = true;
  }
  EXPECT_EQ(UserOf("alpha"), 50);
}

TEST_F(TicketFileTest, AFileThatSettledIsReadOnce) {
  ASSERT_EQ(ReplaceFile(path_, "alpha damaged\n"), 0);
  usleep(150000);
  ::testing::internal::CaptureStderr();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(UserOf("alpha"), -ENOENT);
  std::string log = ::testing::internal::GetCapturedStderr();
  // Each failed pass over the file logs this name once, so one occurrence after five lookups means
  // one read.
  size_t first = log.find("SetTicketAndKeyWithEncodedString");
  EXPECT_NE(first, std::string::npos);
  EXPECT_EQ(log.find("SetTicketAndKeyWithEncodedString", first + 1), std::string::npos);
}

TEST_F(TicketFileTest, ATicketGivenByHandNeedsNoFile) {
  ASSERT_EQ(ReplaceFile(path_, Line("alpha", 1)), 0);
  Security* security = Security::GetSecurityInstance();
  // The file offers user 1 for the same cluster, yet the lookup below must give 7.
  ASSERT_EQ(security->SetTicketAndKey(ServerKey, "alpha", standin::MakeTicket(kServerKey, 7)), 0);
  EXPECT_EQ(UserOf("alpha"), 7);
}

TEST_F(TicketFileTest, ALoadedFileTakesThePlaceOfTheUsers) {
  ASSERT_EQ(ReplaceFile(path_, Line("alpha", 1)), 0);
  EXPECT_EQ(UserOf("alpha"), 1);

  Security* security = Security::GetSecurityInstance();
  EXPECT_EQ(security->LoadTicketFile(home_.path() / "missing"), ENOENT);
  std::string other = home_.Write("other", Line("alpha", 2));
  ASSERT_EQ(security->LoadTicketFile(other), 0);
  EXPECT_EQ(UserOf("alpha"), 2);
  home_.Write("other", Line("alpha", 3));
  // Arrives without a second LoadTicketFile: the loaded file is now the one that is followed.
  EXPECT_EQ(UserOf("alpha"), 3);

  // A file that is only read is not followed.
  ASSERT_EQ(security->SetTicketAndKeyFile(home_.Write("third", Line("beta", 4))), 0);
  home_.Write("third", Line("beta", 5));
  EXPECT_EQ(UserOf("beta"), 4);
}

TEST_F(TicketFileTest, WhichFileIsTheUsers) {
  EXPECT_EQ(TicketFile::UserPath(), path_);
  // A path set in code goes before the environment variable, which still names path_ here.
  TicketFile::SetUserPath("/somewhere/else");
  EXPECT_EQ(TicketFile::UserPath(), "/somewhere/else");
  TicketFile::SetUserPath("");
  unsetenv("KIVO_TICKETFILE_LOCATION");
  EXPECT_EQ(TicketFile::UserPath(), "/tmp/kivoticket_" + std::to_string(geteuid()));
}

TEST_F(TicketFileTest, AStrangersFileInTmpIsNotTrusted) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root, to make a stranger's file";
  unsetenv("KIVO_TICKETFILE_LOCATION");
  // The pid gives each running test its own uid, and so its own file in /tmp, since the name ends
  // with the uid.
  const uid_t user = 1'000'000'000 + getpid();
  ASSERT_EQ(seteuid(user), 0);
  const std::string path = TicketFile::UserPath();
  ASSERT_EQ(seteuid(0), 0);
  std::ofstream(path) << Line("alpha", 1);

  // The stranger's turn must come first: a ticket once loaded stays, and would hide the -ENOENT.
  // Between the turns only the owner changes, not the content.
  for (auto [owner, result] : {std::pair(user + 1, -ENOENT), {user, 1}}) {
    ASSERT_EQ(chown(path.c_str(), owner, 0), 0);
    ASSERT_EQ(seteuid(user), 0);
    EXPECT_EQ(UserOf("alpha"), result);
    ASSERT_EQ(seteuid(0), 0);
  }
  unlink(path.c_str());
}

}  // namespace kivo::fs
