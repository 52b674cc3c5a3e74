// Whether the process may act for other users. In a secure cluster its ticket says so; elsewhere
// the administrator of this host does, with an entry in a directory that only root can change.

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kRecheckSeconds = 300;

// Only a directory of root's that nobody else can write to speaks for the administrator.
bool MayTrust(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) {
    KTRACE(Client, Debug, "CheckImpersonation: Unable to stat the directory %s, errno %d",
           path.c_str(), errno);
    return false;
  }
  if (status.st_uid != 0) {
    KTRACE(Client, Err, "CheckImpersonation: The directory %s is not owned by root", path.c_str());
    return false;
  }
  if (S_ISLNK(status.st_mode)) {
    KTRACE(Client, Err, "CheckImpersonation: The directory %s is invalid, it is a symbolic link",
           path.c_str());
    return false;
  }
  const int mode = status.st_mode & 0777;
  if (mode != 0755) {
    KTRACE(Client, Err,
           "CheckImpersonation: The permissions for directory %s are not valid; permissions are "
           "%04o but should be %04o",
           path.c_str(), mode, 0755);
    return false;
  }
  if (access(path.c_str(), R_OK | X_OK) != 0) {
    KTRACE(Client, Debug, "CheckImpersonation: Access to %s is not allowed for this user, rc = %d",
           path.c_str(), errno);
    return false;
  }
  return true;
}

bool IsListed(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) {
    KTRACE(Client, Debug, "CheckImpersonation: Unable to stat the file %s. errno %d", path.c_str(),
           errno);
    return false;
  }
  if (S_ISLNK(status.st_mode)) {
    KTRACE(Client, Err, "CheckImpersonation: The file %s is invalid, it is a symbolic link",
           path.c_str());
    return false;
  }
  return true;
}

// The process's own user is the same for all clients. While no DIVA tells his name, and he has but
// a number, it is still the last one.
std::string LastName(const std::string& name) {
  static std::mutex mutex;  // guards the next
  static auto& last = *new std::string;
  const bool isNumber = name.find_first_not_of("0123456789") == name.npos;
  std::lock_guard lock(mutex);
  if (!isNumber || last.empty()) last = name;
  return last;
}

}  // namespace

void KivClient::CheckImpersonation(const std::string& userName) {
  if (!getenv("KIVO_IMPERSONATION_ENABLED")) {
    KTRACE(Client, Debug,
           "CheckImpersonation: Impersonation is disabled; all attempts at impersonation will use "
           "the process user");
    PerformImpersonationCheck_ = false;
    ImpersonationEnabled_ = false;
    return;
  }
  lastImpersonationCheck_ = NowSecs();
  const std::string directory = InstallPath("/conf/proxy");
  const bool allowed = MayTrust(directory) && IsListed(directory + '/' + LastName(userName));
  if (!allowed) KTRACE(Client, Debug, "Impersonation not allowed for this process");
  SetImpersonation(allowed);
}

void KivClient::SetImpersonation(bool isAllowed) {
  if (isAllowed) hadImpersonation_ = true;
  ImpersonationEnabled_ = isAllowed;
}

bool KivClient::MayImpersonate() {
  if (PerformImpersonationCheck_ && NowSecs() - lastImpersonationCheck_ > kRecheckSeconds) {
    CheckImpersonation(apiCommonGetUserName(clientUid()));
  }
  return ImpersonationEnabled_;
}

bool KivClient::UserValidForOperation(uint32_t userID, const char* userName) {
  if (!PerformImpersonationCheck_) {
    KTRACE(Client, Debug, "UserValidForOperation: Impersonation check not required");
    return true;
  }
  const uint32_t uid = clientUid();
  if (userID == uid) return true;
  if (!userName) {
    KTRACE(Client, Err,
           "User %u is attempting to impersonate user %u but no user name was found for user ID %u",
           uid, userID, userID);
    return false;
  }
  if (MayImpersonate()) return true;
  KTRACE(Client, Err,
         "User %u is attempting to impersonate user %u but impersonation is not enabled for %u.  "
         "Check your configuration to ensure that impersonation is enabled for %u",
         uid, userID, uid, uid);
  return false;
}

}  // namespace kivo::fs
