// Asks a site's plug-in which roles exist and who holds them.
#pragma once

#include <sys/types.h>

#include <string>

#include "fs/common/shared_library.h"

namespace kivo::fs {

// Without a usable plug-in no role exists and nobody holds one. One thread at a time.
class RoleResolver {
 public:
  // Loads the plug-in at that path, or the installation's when the path is null or empty or leads
  // to none.
  explicit RoleResolver(const char* roleLibPath);
  RoleResolver(const RoleResolver&) = delete;
  RoleResolver& operator=(const RoleResolver&) = delete;
  ~RoleResolver();

  bool ValidateRolePresence(const char* role) const;

  // Tells for each of the roles whether the user holds it.
  void GetSecurityMembership(uid_t uid, const char** roles, int count, bool* isMember) const;

 private:
  // The functions of the plug-in. The last two may be missing.
  struct Plugin {
    SharedLibrary library;
    void* roleMap = nullptr;
    void (*getSecurityMembership)(void* roleMap, uid_t uid, const char** roles, int count,
                                  bool* isMember) = nullptr;
    bool (*validateRolePresence)(void* roleMap, const char* role) = nullptr;
    void (*cleanup)(void* roleMap) = nullptr;
  };

  [[nodiscard]] int LoadRolesParser(const std::string& libPath);
  void LoadDefaultLib();

  Plugin plugin_;
};

}  // namespace kivo::fs
