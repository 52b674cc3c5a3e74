/*
 * Checks that an identity lives exactly as long as its scope. Scopes are nested on one thread that
 * starts without a record. After each inner scope the outer user must be back whole, changes made
 * within the outer scope included.
 */
#include "fs/client/fileclient/cc/base/thread_identity.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

using Groups = std::vector<uint32_t>;

TEST(ThreadIdentity, LastsAsLongAsItsScope) {
  // Copies the record, and may be called only while the thread has one.
  const auto user = [] { return thrdStore.getLocalStore()->userInfo; };
  EXPECT_EQ(thrdStore.getLocalStore(), nullptr);
  {
    ScopedIdentity outer(100, 500);
    EXPECT_EQ(user().userID, 100u);
    EXPECT_EQ(user().egid, 500u);
    SetThreadLocalUserInfo(100, Groups{500, 7}, 500, "leave", 0x0a000001);
    thrdStore.getLocalStore()->userInfo.userName = "ann";
    {
      ScopedIdentity inner(200);
      EXPECT_EQ(user().userID, 200u);
      EXPECT_EQ(user().egid, kNoGroup);
      EXPECT_TRUE(user().groups.empty());
      EXPECT_TRUE(user().encryptedImpersonationMsg.empty());
      EXPECT_TRUE(user().userName.empty());  // a name goes with its user
    }
    EXPECT_EQ(user().userID, 100u);
    EXPECT_EQ(user().groups, (Groups{500, 7}));
    EXPECT_EQ(user().encryptedImpersonationMsg, "leave");
    EXPECT_EQ(user().clientIp, 0x0a000001u);
    EXPECT_EQ(user().userName, "ann");
    {
      ScopedIdentity same(100, 7);
    }
    // The scope had the same user number but group 7, so a comparison of numbers alone would not
    // do.
    EXPECT_EQ(user().egid, 500u);
    {
      ScopedIdentity known(currentUserInfo{.userID = 300, .groups = {9}});
      EXPECT_EQ(user().groups, Groups{9});
      {
        ScopedIdentity same(currentUserInfo{.userID = 300});
      }
      EXPECT_EQ(user().groups, Groups{9});
    }
    EXPECT_EQ(user().userID, 100u);
  }
  // The outermost scope saved no identity, so its end must leave none, not a default one.
  EXPECT_EQ(thrdStore.getLocalStore(), nullptr);
}

}  // namespace
}  // namespace kivo::fs
