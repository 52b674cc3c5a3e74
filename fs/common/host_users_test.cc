/*
 * Looks up what the host itself provides, so it needs a user with id 0 and an entry for that
 * user's primary group.
 */
#include "fs/common/host_users.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace kivo::fs {
namespace {

TEST(HostUsers, AreFoundByNameAndId) {
  HostUser user, same;
  ASSERT_EQ(FindHostUser(0u, &user), 0);
  // The name comes from the lookup by id, so nothing here depends on what user 0 is called.
  ASSERT_EQ(FindHostUser(user.name.c_str(), &same), 0);
  EXPECT_EQ(same.uid, 0u);
  EXPECT_EQ(same.gid, user.gid);
  EXPECT_EQ(GroupsOf(user).front(), user.gid);

  HostGroup group, sameGroup;
  ASSERT_EQ(FindHostGroup(user.gid, &group), 0);
  ASSERT_EQ(FindHostGroup(group.name.c_str(), &sameGroup), 0);
  EXPECT_EQ(sameGroup.gid, user.gid);

  EXPECT_EQ(FindHostUser("no such user", &user), ENOENT);
  EXPECT_EQ(FindHostGroup(4'000'000'000u, &group), ENOENT);

  EXPECT_EQ(GroupsOfProcess().size(), static_cast<size_t>(getgroups(0, nullptr)));
}

}  // namespace
}  // namespace kivo::fs
