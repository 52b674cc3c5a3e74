#include "fs/common/shared_library.h"

#include <cerrno>

namespace kivo::fs {

SharedLibrary::~SharedLibrary() {
  if (handle_) dlclose(handle_);
}

int SharedLibrary::Open(const std::string& path, int flags) {
  SharedLibrary loaded;
  loaded.handle_ = dlopen(path.c_str(), flags);
  if (!loaded) {
    const char* reason = dlerror();
    error_ = reason ? reason : "unknown reason";
    return ENOENT;
  }
  *this = std::move(loaded);
  return 0;
}

void* SharedLibrary::FindAddress(const char* name) {
  if (!handle_) return nullptr;
  void* address = dlsym(handle_, name);
  if (!address) {
    const char* reason = dlerror();
    error_ = reason ? reason : "the symbol is null";
  }
  return address;
}

}  // namespace kivo::fs
