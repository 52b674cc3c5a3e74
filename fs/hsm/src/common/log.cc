/*
 * Writes the log of the HSM code and turns log levels and PKCS#11 return codes into names.
 * kivoHSMLog drops messages above the current level, builds the line in memory, opens the log file
 * anew for the message and appends the line with one write. The call that creates the file also
 * hands it to the cluster administrator, and that step logs its own outcome through the same path.
 * The level is a global that setLogLevel changes while other threads may be logging.
 */
#include "fs/hsm/src/common/log.h"

#include <fcntl.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/unique_fd.h"

using kivo::fs::PrintError;
using kivo::fs::UniqueFd;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/log";

// Read both ways: setLogLevel looks up the number of a name and getLogLevelString the name of a
// number. Names match exactly, so "debug" in lower case is unknown.
constexpr std::pair<int, const char*> kLevels[] = {
    {LOG_ERR, "ERROR"}, {LOG_WARNING, "WARNING"}, {LOG_INFO, "INFO"}, {LOG_DEBUG, "DEBUG"}};

// Takes number and text from the same word, so the two can't drift apart.
#define CODE(name) {name, #name}
// clang-format off
constexpr std::pair<CK_ULONG, const char*> p11_return_code_map[] = {
  CODE(CKR_OK), CODE(CKR_CANCEL), CODE(CKR_HOST_MEMORY), CODE(CKR_SLOT_ID_INVALID),
  CODE(CKR_GENERAL_ERROR), CODE(CKR_FUNCTION_FAILED), CODE(CKR_ARGUMENTS_BAD), CODE(CKR_NO_EVENT),
  CODE(CKR_NEED_TO_CREATE_THREADS), CODE(CKR_CANT_LOCK), CODE(CKR_ATTRIBUTE_READ_ONLY),
  CODE(CKR_ATTRIBUTE_SENSITIVE), CODE(CKR_ATTRIBUTE_TYPE_INVALID),
  CODE(CKR_ATTRIBUTE_VALUE_INVALID), CODE(CKR_ACTION_PROHIBITED), CODE(CKR_DATA_INVALID),
  CODE(CKR_DATA_LEN_RANGE), CODE(CKR_DEVICE_ERROR), CODE(CKR_DEVICE_MEMORY),
  CODE(CKR_DEVICE_REMOVED), CODE(CKR_ENCRYPTED_DATA_INVALID), CODE(CKR_ENCRYPTED_DATA_LEN_RANGE),
  CODE(CKR_FUNCTION_CANCELED), CODE(CKR_FUNCTION_NOT_PARALLEL), CODE(CKR_FUNCTION_NOT_SUPPORTED),
  CODE(CKR_KEY_HANDLE_INVALID), CODE(CKR_KEY_SIZE_RANGE), CODE(CKR_KEY_TYPE_INCONSISTENT),
  CODE(CKR_KEY_NOT_NEEDED), CODE(CKR_KEY_CHANGED), CODE(CKR_KEY_NEEDED), CODE(CKR_KEY_INDIGESTIBLE),
  CODE(CKR_KEY_FUNCTION_NOT_PERMITTED), CODE(CKR_KEY_NOT_WRAPPABLE), CODE(CKR_KEY_UNEXTRACTABLE),
  CODE(CKR_MECHANISM_INVALID), CODE(CKR_MECHANISM_PARAM_INVALID), CODE(CKR_OBJECT_HANDLE_INVALID),
  CODE(CKR_OPERATION_ACTIVE), CODE(CKR_OPERATION_NOT_INITIALIZED), CODE(CKR_PIN_INCORRECT),
  CODE(CKR_PIN_INVALID), CODE(CKR_PIN_LEN_RANGE), CODE(CKR_PIN_EXPIRED), CODE(CKR_PIN_LOCKED),
  CODE(CKR_SESSION_CLOSED), CODE(CKR_SESSION_COUNT), CODE(CKR_SESSION_HANDLE_INVALID),
  CODE(CKR_SESSION_PARALLEL_NOT_SUPPORTED), CODE(CKR_SESSION_READ_ONLY), CODE(CKR_SESSION_EXISTS),
  CODE(CKR_SESSION_READ_ONLY_EXISTS), CODE(CKR_SESSION_READ_WRITE_SO_EXISTS),
  CODE(CKR_SIGNATURE_INVALID), CODE(CKR_SIGNATURE_LEN_RANGE), CODE(CKR_TEMPLATE_INCOMPLETE),
  CODE(CKR_TEMPLATE_INCONSISTENT), CODE(CKR_TOKEN_NOT_PRESENT), CODE(CKR_TOKEN_NOT_RECOGNIZED),
  CODE(CKR_TOKEN_WRITE_PROTECTED), CODE(CKR_UNWRAPPING_KEY_HANDLE_INVALID),
  CODE(CKR_UNWRAPPING_KEY_SIZE_RANGE), CODE(CKR_UNWRAPPING_KEY_TYPE_INCONSISTENT),
  CODE(CKR_USER_ALREADY_LOGGED_IN), CODE(CKR_USER_NOT_LOGGED_IN),
  CODE(CKR_USER_PIN_NOT_INITIALIZED), CODE(CKR_USER_TYPE_INVALID),
  CODE(CKR_USER_ANOTHER_ALREADY_LOGGED_IN), CODE(CKR_USER_TOO_MANY_TYPES),
  CODE(CKR_WRAPPED_KEY_INVALID), CODE(CKR_WRAPPED_KEY_LEN_RANGE),
  CODE(CKR_WRAPPING_KEY_HANDLE_INVALID), CODE(CKR_WRAPPING_KEY_SIZE_RANGE),
  CODE(CKR_WRAPPING_KEY_TYPE_INCONSISTENT), CODE(CKR_RANDOM_SEED_NOT_SUPPORTED),
  CODE(CKR_RANDOM_NO_RNG), CODE(CKR_DOMAIN_PARAMS_INVALID), CODE(CKR_BUFFER_TOO_SMALL),
  CODE(CKR_SAVED_STATE_INVALID), CODE(CKR_INFORMATION_SENSITIVE), CODE(CKR_STATE_UNSAVEABLE),
  CODE(CKR_CRYPTOKI_NOT_INITIALIZED), CODE(CKR_CRYPTOKI_ALREADY_INITIALIZED), CODE(CKR_MUTEX_BAD),
  CODE(CKR_MUTEX_NOT_LOCKED), CODE(CKR_NEW_PIN_MODE), CODE(CKR_NEXT_OTP),
  CODE(CKR_EXCEEDED_MAX_ITERATIONS), CODE(CKR_FIPS_SELF_TEST_FAILED), CODE(CKR_LIBRARY_LOAD_FAILED),
  CODE(CKR_PIN_TOO_WEAK), CODE(CKR_PUBLIC_KEY_INVALID), CODE(CKR_FUNCTION_REJECTED),
  CODE(CKR_VENDOR_DEFINED),
};
// clang-format on
#undef CODE

// The folder is the administrator's and the caller may be root, so no link is followed.
UniqueFd OpenLog(const std::string& path, bool* created) {
  // O_APPEND moves each write to the current end, even with several processes at work. O_NONBLOCK
  // keeps the open from hanging if the path is a pipe without a reader.
  constexpr int kFlags = O_WRONLY | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  // O_EXCL makes this succeed only for the one caller that creates the file, which is how *created
  // is known without a race. If the file exists, the second open takes it without creating; should
  // it vanish in between, both fail.
  UniqueFd fd(open(path.c_str(), kFlags | O_CREAT | O_EXCL, 0644));
  *created = static_cast<bool>(fd);
  if (!fd) fd.Reset(open(path.c_str(), kFlags));
  return fd;
}

// Changes the owner through the descriptor, so it applies to the file that was opened even if the
// path now leads elsewhere. The messages go through the log again, where the file now exists and
// created is false, which ends the recursion.
void GiveToAdministrator(int fd, const char* path) {
  uid_t uid;
  gid_t gid;
  if (get_kivo_uid_and_gid(&uid, &gid) != 0) {
    HSM_LOG_AS("kivoHSMLog", LOG_ERR, "Cannot get UID and/or GID of kivo cluster administrator");
  } else if (fchown(fd, uid, gid) != 0) {
    HSM_LOG_AS("kivoHSMLog", LOG_ERR,
               "Unable to set UID and GID of object file %s to kivo user %d:%d. Status: %d", path,
               uid, gid, errno);
  } else {
    HSM_LOG_AS("kivoHSMLog", LOG_INFO,
               "Successfully set object file (%s) ownership to Kivo administrator (%d:%d)", path,
               uid, gid);
  }
}

}  // namespace

// A plain int, so code that touches it while threads are logging must go through atomic_ref, as
// here. Relaxed order is enough because no other data depends on it.
int kivoHSMLogLevel = LOG_INFO;

void kivoHSMLog(bool printInfo, bool newLine, int loglevel, const char* functionName,
                const char* fileName, int lineNo, const char* format, ...) {
  // Smaller numbers are more severe: with the default LOG_INFO, 6, a LOG_DEBUG message, 7, is
  // dropped and a LOG_ERR, 3, passes.
  if (loglevel > std::atomic_ref(kivoHSMLogLevel).load(std::memory_order_relaxed)) return;
  // Serves twice, first for the prefix and then for the message, so the prefix must be copied to
  // line in between. Each part is cut at 4095 characters.
  char text[4096] = "";
  std::string line;
  if (printInfo) {
    const time_t now = time(nullptr);
    // ctime_r needs 26 bytes: 24 characters, a newline and the zero. The "%.24s" below leaves out
    // the newline.
    char stamp[26] = "";
    ctime_r(&now, stamp);
    snprintf(text, sizeof text, "%.24s %s %s(%d) %s: ", stamp, getLogLevelString(loglevel).c_str(),
             fileName, lineNo, functionName);
    line = text;
  }
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  line.append(text).append(newLine ? "\n" : "");

  const std::string path = kivo::fs::InstallPath("/logs/kivohsm.log");
  bool created;
  const UniqueFd fd = OpenLog(path, &created);
  // The message is lost from the log here, and the notice can't be logged either, as that would
  // fail in the same way.
  if (!fd) {
    PrintError("Unable to open log file %s for writing\n", path.c_str());
    return;
  }
  // In one piece, so that lines don't mix. There is nobody to tell of a failure.
  [[maybe_unused]] const ssize_t written = write(fd.get(), line.data(), line.size());
  // Comes after the write, so that the message which created the file stands before those about
  // its ownership.
  if (created) GiveToAdministrator(fd.get(), path.c_str());
}

bool setLogLevel(const std::string& loglevel) {
  for (const auto& [level, name] : kLevels) {
    if (loglevel != name) continue;
    std::atomic_ref(kivoHSMLogLevel).store(level, std::memory_order_relaxed);
    return true;
  }
  // The level stays as it was. This line gets through at any level of kLevels, since LOG_ERR is
  // the lowest of them.
  HSM_LOG(LOG_ERR, "Unknown value (%s) for log.level in configuration", loglevel.c_str());
  return false;
}

std::string getLogLevelString(int loglevel) {
  for (const auto& [level, name] : kLevels) {
    if (level == loglevel) return name;
  }
  // Levels without an entry can still be logged, such as LOG_NOTICE, 5, which passes at LOG_INFO
  // and gets this text.
  return "UNKNOWN LOG LEVEL";
}

// Returns string literals, which callers must not free. Only exact codes match, so a vendor's own
// code above CKR_VENDOR_DEFINED comes out as unknown.
const char* get_p11_error_string(CK_ULONG p11_error_code) {
  for (const auto& [code, name] : p11_return_code_map) {
    if (code == p11_error_code) return name;
  }
  return "UNKNOWN_PKCS11_ERROR";
}
