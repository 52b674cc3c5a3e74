/*
 * Checks the limits and roundings of the start, and that settings reach the RPC layer. The tests
 * share process-wide state: the time-out in RpcBinding, environment variables, and the flags by
 * which both halves of the start run once. So a second start with other settings would do nothing
 * here, and the container case runs in a process of its own.
 */
#include "fs/client/fileclient/cc/client/process_init.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <cstdlib>
#include <optional>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

TEST(ProcessInit, RequestTimeouts) {
  const struct {
    int seconds, result, ofOneTry;
  } cases[] = {{300, 0, 99}, {29, -1, 99}, {0, -1, 99}, {30, 0, 9}, {904, 0, 300}, {905, -1, 300}};
  // A refused value must leave the time-out alone, so 29 and 0 still see the 99 of the case
  // before, and 905 the 300 of 904.
  for (const auto& test : cases) {
    errno = 0;
    EXPECT_EQ(SetRpcTimeoutSec(test.seconds), test.result);
    EXPECT_EQ(RpcBinding::timeoutSeconds_, test.ofOneTry);
    EXPECT_EQ(errno, test.seconds < 30 ? EINVAL : 0);
  }
}

TEST(ProcessInit, SizeOfTheSharedMemory) {
  const struct {
    const char *pages, *share, *large;
    ShMemSizes sizes;
  } cases[] = {
      {nullptr, nullptr, nullptr, {3000, 0, 0}},
      {"2559", "101", nullptr, {3000, 0, 0}},
      {"2560", "100", "16777215", {4608, 2560, 2048}},
      {"2561", "50", "16785408", {4610, 1280, 2049}},
      {"x", "-1", nullptr, {3000, 0, 0}},
  };
  const auto set = [](const char* name, const char* value) {
    // Unset for null, or the value of the case before would still count.
    value ? setenv(name, value, 1) : unsetenv(name);
  };
  for (const auto& test : cases) {
    set("KIVO_CLIENT_SHMEM", test.pages);
    set("KIVO_CLIENT_RASHARE", test.share);
    set("KIVO_CLIENT_ADDITIONAL_SHMEM", test.large);
    const ShMemSizes sizes = getEnvShMemVariables(3000);
    EXPECT_EQ(sizes.total, test.sizes.total);
    EXPECT_EQ(sizes.readAhead, test.sizes.readAhead);
    EXPECT_EQ(sizes.largePagePool, test.sizes.largePagePool);
  }
}

TEST(ProcessInit, SettingsReachTheRpcLayer) {
  KivClientInitParams params;
  params.connectTimeout = 500'000;
  params.bindingInactiveThreshold = 1000;
  params.slowOpsThreshold = 7;
  params.ticketRefreshInterval = 0;
  // Chosen before common_init, which must not put its default of 300 seconds over it. A try gets
  // (90 - 2) / 3 = 29 seconds, the cap on connectTimeout.
  EXPECT_EQ(SetRpcTimeoutSec(90), 0);
  ASSERT_EQ(common_init({.numRpcThreads = 0}), 0);
  ASSERT_EQ(hadoop_common_init(params), 0);
  EXPECT_EQ(RpcBinding::connectTimeoutMillis_, 29'000);
  EXPECT_EQ(RpcBinding::inactiveThreshold100Millis_, 7500u);
  EXPECT_EQ(slowOpsTraceThreshold, 7);
  EXPECT_EQ(ClientSettings().connectTimeout, 500'000);
  EXPECT_EQ(ClientSettings().ticketRefreshInterval, 30);
  EXPECT_NE(ReadaheadClientId, 0u);
}

// There a server of the host would find other processes' memory. Nor has the host's group a number.
TEST(ProcessInit, AContainerSharesNoMemoryWithServers) {
  // Runs the binary anew for this test: the start has not happened there yet, and CLONE_NEWUSER is
  // refused to a process with several threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto start = [] {
    if (unshare(CLONE_NEWUSER | CLONE_NEWIPC) != 0) _exit(0);  // not everybody may
    const bool isReady = common_init({.numRpcThreads = 0}) == 0 && hadoop_common_init({}) == 0;
    _exit(isReady && !configuredLocalIO ? 0 : 1);
  };
  EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kivo::fs
