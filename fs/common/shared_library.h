// A shared library loaded at run time: OpenSSL, the RDMA libraries, plug-ins.
#pragma once

#include <dlfcn.h>

#include <string>
#include <utility>

namespace kivo::fs {

// Unloads the library when destroyed; one that must stay for the life of the process belongs in
// an object that is never destroyed.
class SharedLibrary {
 public:
  SharedLibrary() = default;
  SharedLibrary(SharedLibrary&& other) noexcept
      : handle_(std::exchange(other.handle_, nullptr)), error_(std::move(other.error_)) {}
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(error_, other.error_);
    return *this;
  }
  ~SharedLibrary();

  // Loads the library in place of the one held. The flags are those of dlopen. Returns 0, or
  // ENOENT with the loader's reason in error().
  [[nodiscard]] int Open(const std::string& path, int flags = RTLD_LAZY);

  // The function or object of that name, or null with the loader's reason in error().
  template <class Symbol>
  Symbol* Find(const char* name) {
    return reinterpret_cast<Symbol*>(FindAddress(name));
  }

  explicit operator bool() const { return handle_ != nullptr; }
  const std::string& error() const { return error_; }

 private:
  void* FindAddress(const char* name);

  void* handle_ = nullptr;
  std::string error_;
};

}  // namespace kivo::fs
