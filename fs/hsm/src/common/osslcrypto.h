// OpenSSL as the key store uses it. Its entry points are global, where OpenSSL's names would mean
// the real functions, which nothing links: so they say ossl::BIO_new.
#pragma once

#include <memory>
#include <string_view>

#include "fs/common/security/ossl_dynlib.h"
#include "fs/hsm/src/common/utils.h"

namespace ossl = kivo::fs;

namespace kivo::fs::hsm {

struct OsslFree {
  void operator()(BIO* stream) const { BIO_free_all(stream); }
  void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
  void operator()(X509* certificate) const { X509_free(certificate); }
};

template <class Object>
using Owned = std::unique_ptr<Object, OsslFree>;

// Without a callback, OpenSSL would ask at the terminal and wait.
inline int RefusePassPhrase(char*, int, int, void*) { return -1; }

// A stream that holds a copy of the bytes. `written` is less than `length` on failure.
Owned<BIO> MemoryStream(const void* bytes, int64_t length, int* written);

// gcm_decrypt into a buffer that takes the right size.
[[nodiscard]] int Decrypt(std::string_view sealed, const void* key, Secret* plain);

}  // namespace kivo::fs::hsm
