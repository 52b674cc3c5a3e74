/*
 * Seals and opens texts with AES-256-GCM, both by way of Run, whose two directions differ in when
 * the tag is handled. Seal lays out IV, cipher text and tag in one string, and Unseal takes such a
 * string apart by position. A failure to seal ends the process, while a failure to open is an
 * ordinary result for the caller.
 */
#include "testing/seal.h"

#include <openssl/evp.h>
#include <sys/random.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "testing/openssl.h"

namespace kivo::fs::standin {
namespace {

// Runs one text through the cipher. `tag` is filled when sealing and checked when opening.
bool Run(bool seal, std::string_view key, std::string_view iv, std::string_view in, char* out,
         char* tag) {
  OPENSSL(EVP_CIPHER_CTX_new);
  OPENSSL(EVP_CIPHER_CTX_free);
  OPENSSL(EVP_CIPHER_CTX_ctrl);
  OPENSSL(EVP_aes_256_gcm);
  OPENSSL(EVP_CipherInit_ex);
  OPENSSL(EVP_CipherUpdate);
  OPENSSL(EVP_CipherFinal_ex);
  const auto bytes = [](const char* p) { return reinterpret_cast<const unsigned char*>(p); };
  const auto output = reinterpret_cast<unsigned char*>(out);

  std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new_(),
                                                                     EVP_CIPHER_CTX_free_);
  EVP_CIPHER_CTX* c = context.get();
  int size = 0;
  unsigned char rest[16];
  // The cipher is chosen first without a key, because the IV length must change from GCM's default
  // of 12 to 16 before the IV is read. The tag must be set before the final step when opening, and
  // exists only after it when sealing.
  return EVP_CipherInit_ex_(c, EVP_aes_256_gcm_(), nullptr, nullptr, nullptr, seal) == 1 &&
         EVP_CIPHER_CTX_ctrl_(c, EVP_CTRL_GCM_SET_IVLEN, 16, nullptr) == 1 &&
         EVP_CipherInit_ex_(c, nullptr, nullptr, bytes(key.data()), bytes(iv.data()), seal) == 1 &&
         (in.empty() || EVP_CipherUpdate_(c, output, &size, bytes(in.data()), in.size()) == 1) &&
         (seal || EVP_CIPHER_CTX_ctrl_(c, EVP_CTRL_GCM_SET_TAG, 16, tag) == 1) &&
         EVP_CipherFinal_ex_(c, rest, &size) == 1 &&
         (!seal || EVP_CIPHER_CTX_ctrl_(c, EVP_CTRL_GCM_GET_TAG, 16, tag) == 1);
}

}  // namespace

std::string RandomBytes(size_t size) {
  std::string bytes(size, '\0');
  if (getrandom(bytes.data(), size, 0) != static_cast<ssize_t>(size)) abort();
  return bytes;
}

std::string Seal(std::string_view key, std::string_view plain, std::string_view iv) {
  if (plain.empty()) return {};
  std::string sealed(iv.empty() ? RandomBytes(16) : iv);
  // For 5 bytes of text this gives 37: the IV at 0, the cipher text at 16 and the tag at 21.
  sealed.resize(plain.size() + kSealSize);
  if (key.size() != kKeySize || !Run(true, key, std::string_view(sealed).substr(0, 16), plain,
                                     &sealed[16], &sealed[16 + plain.size()])) {
    fprintf(stderr, "sealing with a key of %zu bytes failed\n", key.size());
    abort();
  }
  return sealed;
}

bool Unseal(std::string_view key, std::string_view sealed, std::string* plain) {
  plain->clear();
  if (sealed.empty()) return true;
  // Run passes bare pointers on, so the lengths have to be checked here.
  if (key.size() != kKeySize || sealed.size() < kSealSize) return false;
  plain->resize(sealed.size() - kSealSize);
  std::string tag(sealed.substr(sealed.size() - 16));
  // The tag is checked last, so after false the contents of plain must not be used.
  return Run(false, key, sealed.substr(0, 16), sealed.substr(16, plain->size()), plain->data(),
             tag.data());
}

}  // namespace kivo::fs::standin
