// Finding and loading the PKCS#11 module.
#include <dirent.h>
#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <vector>

#include "fs/common/cluster/install_paths.h"
#include "fs/hsm/src/common/log.h"

// The lines of the search begin with the function's name.
#define SEARCH_LOG(format, text) HSM_LOG(LOG_DEBUG, "%s:" format "\n", __func__, (text).c_str())

namespace {

constexpr char kSource[] = "fs/hsm/src/common/library";

// The handle of the latest dlopen, null if that failed. It is only a note for getP11LibraryPtr and
// owns nothing.
constinit std::atomic<void*> pDynLib = nullptr;

// Sorted, so that every node of a site takes the same module.
std::vector<std::string> Entries(const std::string& path) {
  std::vector<std::string> names;
  DIR* dir = opendir(path.c_str());
  // A directory that is missing or can't be read looks the same as an empty one, so the search
  // just moves on.
  if (!dir) return names;
  while (const dirent* entry = readdir(dir)) {
    const std::string name = entry->d_name;
    if (name != "." && name != "..") names.push_back(name);
  }
  closedir(dir);
  std::ranges::sort(names);
  return names;
}

// 0 for what can't be examined.
mode_t TypeOf(const std::string& path) {
  struct stat status;
  // stat follows links, so a link to a library or directory counts as its target. The file types
  // of S_IFMT are nonzero, which keeps 0 free for failure.
  return stat(path.c_str(), &status) == 0 ? status.st_mode & S_IFMT : 0;
}

// Takes the first entry in sorted order that passes the tests on length, prefix and type. The
// extension is not looked at.
std::string find_vendor_library(const std::string& vendor_version_path) {
  SEARCH_LOG(" Looking for vendor library at %s", vendor_version_path);
  for (const std::string& name : Entries(vendor_version_path)) {
    SEARCH_LOG(" Found entry %s", name);
    const std::string path = vendor_version_path + "/" + name;
    // "lib" and ".so" already make six characters, so "lib.so" is dropped and "liba.so", with
    // seven, goes on.
    if (name.size() <= 6) {
      SEARCH_LOG(" %s is not a real library name", name);
    } else if (!name.starts_with("lib")) {
      SEARCH_LOG(" %s does not start with lib", name);
    } else {
      SEARCH_LOG(" Found file %s", path);
      const mode_t type = TypeOf(path);
      if (type == S_IFREG) {
        SEARCH_LOG(" Found vendor library %s", path);
        return path;
      }
      // Works only as long as HSM_LOG expands to an expression and not to a statement.
      type == 0 ? SEARCH_LOG(" Cannot stat file %s", path) : SEARCH_LOG(" %s is not a file", path);
    }
  }
  HSM_LOG(LOG_DEBUG, "%s: Cannot find vendor library, returning dummy\n", __func__);
  return "";
}

// The first version with a library wins, and names compare as text: of "9.0" and "10.0" the latter
// is tried first, because '1' sorts before '9'.
std::string find_vendor_version_library(const std::string& vendor_path) {
  SEARCH_LOG(" Looking for vendor version library at %s", vendor_path);
  for (const std::string& name : Entries(vendor_path)) {
    SEARCH_LOG(" Found version %s", name);
    const std::string path = vendor_path + "/" + name;
    SEARCH_LOG(" Testing for vendor %s", path);
    if (const mode_t type = TypeOf(path); type != S_IFDIR) {
      if (type != 0) SEARCH_LOG(" %s is not a directory", path);
      continue;
    }
    SEARCH_LOG(" Found version directory %s", path);
    if (std::string module = find_vendor_library(path); !module.empty()) {
      SEARCH_LOG(" Returning vendor library %s", module);
      return module;
    }
  }
  return "";
}

// Walks vendor, then version, then library below the HSM home and returns the first full path
// found. If there is none it falls back to the module in the installation's lib directory, and an
// empty string means that this can't be read either.
std::string find_pkcs11_library() {
  HSM_LOG(LOG_DEBUG, "KIVO_HOME is %s\n", kivo::fs::InstallPath("").c_str());
  const std::string home = kivo::fs::InstallPath("/conf/hsm/pkcs11/");
  HSM_LOG(LOG_DEBUG, "HSM home is %s\n", home.c_str());
  for (const std::string& name : Entries(home)) {
    HSM_LOG(LOG_DEBUG, "Found vendor %s\n", name.c_str());
    const std::string path = home + name;
    SEARCH_LOG(" Testing for vendor %s", path);
    if (const mode_t type = TypeOf(path); type != S_IFDIR) {
      if (type != 0) SEARCH_LOG("%s is not a directory", path);
      continue;
    }
    SEARCH_LOG(" Found vendor version directory %s", path);
    if (std::string module = find_vendor_version_library(path); !module.empty()) {
      SEARCH_LOG(" Found vendor library %s", module);
      return module;
    }
    SEARCH_LOG(" Cannot find vendor library at %s, continuing", path);
  }
  // Also reached when the directory exists but no vendor in it has a library.
  HSM_LOG(LOG_DEBUG, "%s: HSM directory does not exist. Looking for default library\n", __func__);
  const std::string module = kivo::fs::InstallPath("/lib/libKivoPkcs11_kmip.so");
  SEARCH_LOG(" Default library is %s", module);
  if (access(module.c_str(), R_OK) != 0) return "";
  SEARCH_LOG(" Returning default library %s", module);
  return module;
}

// The loader's own text goes with its next call.
const char* LoaderError() {
  // One buffer per thread: the pointer handed out stays valid until the same thread fails again,
  // and callers must not free it. Longer texts are cut to 1023 characters.
  static thread_local char copy[1024];
  const char* text = dlerror();
  snprintf(copy, sizeof copy, "%s", text ? text : "unknown reason");
  return copy;
}

}  // namespace

// The handle is the loader's own, in which tools look up more.
CK_C_GetFunctionList loadLibrary(const char* module, void** moduleHandle, const char** pErrMsg) {
  // Null asks for the search; a given path is used as it stands.
  const std::string path = module ? module : find_pkcs11_library();
  // Leaves *pErrMsg untouched, since the loader has not been called and has no text.
  if (path.empty() || !moduleHandle) return nullptr;
  // RTLD_NOW resolves the module's functions here, so a missing dependency fails the load and not
  // some later call.
  void* handle = dlopen(path.c_str(), RTLD_NOW);
  pDynLib = handle;
  void* entry = handle ? dlsym(handle, "C_GetFunctionList") : nullptr;
  // The text must be fetched before unloadLibrary below, whose dlclose may replace it.
  if (pErrMsg) *pErrMsg = entry ? nullptr : LoaderError();
  if (!entry) {
    unloadLibrary(handle);
    return nullptr;
  }
  *moduleHandle = handle;
  return reinterpret_cast<CK_C_GetFunctionList>(entry);
}

void unloadLibrary(void* moduleHandle) {
  if (!moduleHandle) return;
  dlclose(moduleHandle);
  // Clears the note only if it still holds this handle: after loading A and then B, unloading A
  // leaves B in place. On a mismatch the exchange overwrites moduleHandle, which is just the local
  // copy.
  pDynLib.compare_exchange_strong(moduleHandle, nullptr);
}

void* getP11LibraryPtr() { return pDynLib; }
