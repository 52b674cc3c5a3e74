/*
 * Loads plug-in variants through RoleResolver and compares answers, cleanup output and error
 * messages. Each resolver lives in an inner block, because its destructor must print before
 * standard output is read. The `broken` and `missing` cases fall back to the default library, so
 * they count on none there that grants user 7 the auditor role.
 */
#include "fs/common/ace/roles_plugin.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace kivo::fs {
namespace {

// Built beside this program.
std::string PluginPath(const std::string& name) {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path() /
         ("libroles_" + name + ".so");
}

TEST(RoleResolver, AsksThePlugin) {
  struct {
    const char* plugin;
    bool finds, holds, cleans;
    const char* complaint;
  } cases[] = {
      {"whole", true, true, true, ""},
      {"bare", false, true, false, "does not export 'cleanup' function, Variables"},
      {"broken", false, false, false, "does not export 'getSecurityMembership' function"},
      {"missing", false, false, false, "Cannot open library"},
  };
  for (const auto& c : cases) {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    {
      RoleResolver resolver(PluginPath(c.plugin).c_str());
      EXPECT_EQ(resolver.ValidateRolePresence("auditor"), c.finds) << c.plugin;
      EXPECT_FALSE(resolver.ValidateRolePresence("admin")) << c.plugin;
      const char* roles[] = {"admin", "auditor"};
      // True beforehand, so that a false must have been written by the call.
      bool isMember[] = {true, true};
      resolver.GetSecurityMembership(7, roles, 2, isMember);
      EXPECT_FALSE(isMember[0]) << c.plugin;
      EXPECT_EQ(isMember[1], c.holds) << c.plugin;
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), c.cleans ? "cleaned auditor\n" : "");
    std::string errors = testing::internal::GetCapturedStderr();
    // An empty complaint is found in any text, so the next check is the one that demands silence
    // for `whole`.
    EXPECT_NE(errors.find(c.complaint), std::string::npos) << errors;
    EXPECT_EQ(errors.empty(), *c.complaint == '\0') << errors;
  }
}

}  // namespace
}  // namespace kivo::fs
