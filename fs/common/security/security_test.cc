/*
 * Checks that threads get the security object of their dispatcher instance, and that the
 * credentials list the groups in a fixed order.
 */
#include "fs/common/security/security.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "fs/common/cpu_queue.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

TEST(Security, OneObjectForEachInstance) {
  std::vector<Security*> found(9);
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < std::ssize(found); ++i) {
      threads.emplace_back([&found, i] {
        // Threads 0, 3 and 6 set no queue and 1, 4 and 7 take instance 0, so these six share one
        // object; 2, 5 and 8 take instance 1 and get another.
        if (i % 3 != 0) SetMyCpuQueue({.instance = i % 3 - 1, .queue = 1});
        found[i] = Security::GetSecurityInstance();
      });
    }
  }
  Security* mine = Security::GetSecurityInstance();
  for (int i = 0; i < std::ssize(found); ++i) {
    EXPECT_EQ(found[i] == mine, i % 3 != 2) << i;
    EXPECT_EQ(found[i], found[i % 3]);
  }
}

TEST(Security, CredentialsOfTheProcess) {
  Security* security = Security::GetSecurityInstance();
  auto gids = [&] {
    CredentialsMsg creds = security->GetCredentials();
    return std::vector<uint32_t>(creds.gids().begin(), creds.gids().end());
  };
  EXPECT_EQ(security->GetCredentials().uid(), getuid());
  EXPECT_EQ(gids()[0], 0u);
  EXPECT_EQ(gids()[1], getegid());
  std::vector<uint32_t> all = gids();
  // The effective group stands second and must not come again among the groups after it.
  EXPECT_EQ(std::count(all.begin() + 2, all.end(), getegid()), 0);

  security->SetAdminGid(4711);
  EXPECT_EQ(gids()[0], 4711u);
  EXPECT_EQ(gids()[1], getegid());
}

}  // namespace kivo::fs
