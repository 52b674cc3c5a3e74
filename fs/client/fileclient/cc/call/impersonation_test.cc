/*
 * Checks when a client lets its process act for another user: root must own conf/proxy with mode
 * 0755, and it must hold an entry named after the process's own user. The test changes one
 * condition at a time and moves the fake clock on between questions, since the client keeps its
 * last answer for a while.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

TEST(Impersonation, IsForRootToAllow) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can allow it";
  kivo::testing::TempHome home;
  FakeClock clock;
  const std::string proxy = home.path() / "conf/proxy";
  const std::string entry = proxy + '/' + GetUserName(getuid());

  KivClient without("x");
  EXPECT_TRUE(without.UserValidForOperation(5, "ann"));  // nobody checks

  setenv("KIVO_IMPERSONATION_ENABLED", "", 1);
  KivClient client("x");
  const auto allowed = [&] {
    // The answer is looked up anew only after more than 300 seconds, so 301 is the least that
    // works.
    clock.Advance(std::chrono::seconds(301));
    return client.UserValidForOperation(5, "ann");
  };
  EXPECT_FALSE(allowed());
  std::filesystem::create_directories(proxy);
  chmod(proxy.c_str(), 0755);
  EXPECT_FALSE(allowed());

  std::filesystem::create_directory(entry);
  EXPECT_FALSE(client.UserValidForOperation(5, "ann"));  // as it was a moment ago
  EXPECT_TRUE(allowed());
  EXPECT_FALSE(client.UserValidForOperation(5, nullptr));
  EXPECT_TRUE(client.UserValidForOperation(getuid(), nullptr));

  chmod(proxy.c_str(), 0775);
  EXPECT_FALSE(allowed());
  chmod(proxy.c_str(), 0755);
  EXPECT_EQ(chown(proxy.c_str(), 5, 0), 0);
  EXPECT_FALSE(allowed());
  EXPECT_EQ(chown(proxy.c_str(), 0, 0), 0);
  EXPECT_TRUE(allowed());
  clock.Advance(std::chrono::seconds(301));
  apiCommonSetIdName(getuid(), std::to_string(getuid()));  // nobody tells it now
  EXPECT_TRUE(client.UserValidForOperation(5, "ann"));
  std::filesystem::rename(proxy, proxy + "1");
  // The link leads to the directory that was accepted before, yet it is refused, because lstat
  // looks at the link itself.
  std::filesystem::create_symlink(proxy + "1", proxy);
  EXPECT_FALSE(allowed());
}

}  // namespace
}  // namespace kivo::fs
