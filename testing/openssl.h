// OpenSSL for tests: by a handle of its own, past the library's forwarding functions.
//
//   OPENSSL(SSL_accept);
//   int result = SSL_accept_(ssl);
#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

namespace kivo::fs::standin {

template <class Function>
Function* OpenSslFunction(const char* name) {
  static void* const library = [] {
    for (const char* file : {"libssl.so.3", "libssl.so.1.1", "libssl.so"}) {
      if (void* handle = dlopen(file, RTLD_NOW | RTLD_LOCAL)) return handle;
    }
    fprintf(stderr, "OpenSSL is missing: %s\n", dlerror());
    abort();
  }();
  return reinterpret_cast<Function*>(dlsym(library, name));  // libcrypto's functions, too
}

}  // namespace kivo::fs::standin

#define OPENSSL(name) \
  static const auto name##_ = ::kivo::fs::standin::OpenSslFunction<decltype(name)>(#name)
