/*
 * Answers questions about roles by passing them to functions looked up in a plug-in library. The
 * constructor tries the given path and then the default one; each attempt fills a local Plugin and
 * moves it into plugin_ only when the functions it can't do without were found. Both questions
 * then go through plugin_ with its roleMap, and a null function pointer there means that the
 * answer is false. The destructor hands the roleMap to cleanup.
 */
#include "fs/common/ace/roles_plugin.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/standard_error.h"

namespace kivo::fs {
namespace {

constexpr char kDefaultPlugin[] = "/opt/kivo/server/permissions/libkivo_roles_refimpl.so";

}  // namespace

RoleResolver::RoleResolver(const char* roleLibPath) {
  if (roleLibPath && *roleLibPath) {
    if (LoadRolesParser(roleLibPath) == 0) return;
    PrintError("Error loading roles library: %s, Will try to load default role library instead",
               roleLibPath);
  }
  LoadDefaultLib();
}

RoleResolver::~RoleResolver() {
  // Runs before the members are destroyed, so the library object still exists while its function
  // is called.
  if (plugin_.cleanup) plugin_.cleanup(plugin_.roleMap);
}

void RoleResolver::LoadDefaultLib() {
  if (LoadRolesParser(kDefaultPlugin) == 0) return;
  PrintError(
      "Error loading roles from default library from %s, All roles in permission expressions "
      "will evaluate as false",
      kDefaultPlugin);
}

int RoleResolver::LoadRolesParser(const std::string& libPath) {
  Plugin plugin;
  if (plugin.library.Open(libPath) != 0) {
    PrintError("Cannot open library, error: %s\nLibrary '%s' failed to load",
               plugin.library.error().c_str(), libPath.c_str());
    return EINVAL;
  }
  auto find = [&]<class Function>(const char* name, Function*& function, const char* end = ".") {
    function = plugin.library.Find<Function>(name);
    if (function) return true;
    PrintError(
        "Cannot resolve function '%s()': %s, ignoring.\n"
        "Library '%s' does not export '%s' function%s\n",
        name, plugin.library.error().c_str(), libPath.c_str(), name, end);
    return false;
  };
  void* (*getRoleMapInstance)();
  // Without these two the load fails and plugin_ stays as it was; the two looked up below may come
  // back null, which their callers test.
  if (!find("getRoleMapInstance", getRoleMapInstance) ||
      !find("getSecurityMembership", plugin.getSecurityMembership)) {
    return EINVAL;
  }
  find("validateRolePresence", plugin.validateRolePresence);
  find("cleanup", plugin.cleanup, ", Variables will not be cleaned.");

  plugin.roleMap = getRoleMapInstance();
  // A first question, so that the plug-in reads its roles now.
  const char* role = "admin";
  bool isMember;
  plugin.getSecurityMembership(plugin.roleMap, 0, &role, 1, &isMember);
  plugin_ = std::move(plugin);
  return 0;
}

bool RoleResolver::ValidateRolePresence(const char* role) const {
  return plugin_.validateRolePresence && plugin_.validateRolePresence(plugin_.roleMap, role);
}

void RoleResolver::GetSecurityMembership(uid_t uid, const char** roles, int count,
                                         bool* isMember) const {
  // Filled first, so that the caller gets false for each role when no plug-in is loaded, and for
  // entries that a plug-in leaves unwritten.
  std::fill_n(isMember, count, false);
  if (!plugin_.getSecurityMembership) return;
  plugin_.getSecurityMembership(plugin_.roleMap, uid, roles, count, isMember);
}

}  // namespace kivo::fs
