// OpenSSL, loaded at run time. Nothing links it: the first call opens the libraries of the host,
// and where there are none every call fails with a fixed result.
//
// Code in namespace kivo::fs includes this header and calls OpenSSL by its ordinary names. The
// shared library exports most of the same functions to the programs that load it.
#pragma once

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/aes.h>
#include <openssl/engine.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>

#include <array>
#include <atomic>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <type_traits>

#include "fs/common/export.h"
#include "fs/common/shared_library.h"

// Names of older releases, which the headers turn into macros or have dropped.
#undef EVP_MD_CTX_create
#undef EVP_MD_CTX_destroy
#undef EVP_MD_CTX_init
#undef SSL_library_init
extern "C" {
EVP_MD_CTX* EVP_MD_CTX_create();
void EVP_MD_CTX_destroy(EVP_MD_CTX*);
void EVP_MD_CTX_init(EVP_MD_CTX*);
int EVP_MD_CTX_cleanup(EVP_MD_CTX*);
void HMAC_CTX_init(HMAC_CTX*);
void HMAC_CTX_cleanup(HMAC_CTX*);
int SSL_library_init();
}

// The OpenSSL functions that are exported too, with the number of their arguments.
// clang-format off
#define OSSL_CRYPTO_FUNCTIONS(F)                                                                   \
  /* Digests and HMAC */                                                                           \
  F(3, EVP_DigestFinal) F(3, EVP_DigestFinal_ex) F(2, EVP_DigestInit) F(3, EVP_DigestInit_ex)      \
  F(3, EVP_DigestUpdate) F(1, EVP_MD_CTX_cleanup) F(0, EVP_MD_CTX_create)                          \
  F(1, EVP_MD_CTX_destroy) F(1, EVP_MD_CTX_free) F(1, EVP_MD_CTX_init) F(0, EVP_MD_CTX_new)        \
  F(1, EVP_MD_get_size) F(0, EVP_sha256) F(0, EVP_sha512) F(1, HMAC_CTX_cleanup)                   \
  F(1, HMAC_CTX_free) F(1, HMAC_CTX_init) F(0, HMAC_CTX_new) F(1, HMAC_CTX_reset)                  \
  F(3, HMAC_Final) F(5, HMAC_Init_ex) F(3, HMAC_Update) F(3, SHA256) F(2, SHA256_Final)            \
  F(1, SHA256_Init) F(3, SHA256_Update)                                                            \
  /* Ciphers */                                                                                    \
  F(3, AES_decrypt) F(4, AES_ecb_encrypt) F(3, AES_encrypt) F(3, AES_set_decrypt_key)              \
  F(3, AES_set_encrypt_key) F(0, EVP_aes_128_cbc) F(0, EVP_aes_128_ctr) F(0, EVP_aes_128_ecb)      \
  F(0, EVP_aes_128_gcm) F(0, EVP_aes_192_cbc) F(0, EVP_aes_192_ctr) F(0, EVP_aes_192_ecb)          \
  F(0, EVP_aes_192_gcm) F(0, EVP_aes_256_cbc) F(0, EVP_aes_256_ctr) F(0, EVP_aes_256_ecb)          \
  F(0, EVP_aes_256_gcm) F(0, EVP_aes_256_xts) F(4, EVP_CIPHER_CTX_ctrl)                            \
  F(1, EVP_CIPHER_CTX_free) F(0, EVP_CIPHER_CTX_new) F(2, EVP_CIPHER_CTX_set_padding)              \
  F(3, EVP_DecryptFinal) F(3, EVP_DecryptFinal_ex) F(4, EVP_DecryptInit)                           \
  F(5, EVP_DecryptInit_ex) F(5, EVP_DecryptUpdate) F(3, EVP_EncryptFinal)                          \
  F(3, EVP_EncryptFinal_ex) F(4, EVP_EncryptInit) F(5, EVP_EncryptInit_ex)                         \
  F(5, EVP_EncryptUpdate)                                                                          \
  /* Key derivation, random bytes, Base64 */                                                       \
  F(3, EVP_DecodeBlock) F(3, EVP_DecodeFinal) F(1, EVP_DecodeInit) F(5, EVP_DecodeUpdate)          \
  F(3, EVP_EncodeBlock) F(8, PKCS5_PBKDF2_HMAC) F(2, RAND_bytes) F(2, RAND_seed)                   \
  /* Certificates and keys */                                                                      \
  F(1, EVP_PKEY_free) F(0, EVP_PKEY_new) F(4, PEM_read_bio_PrivateKey) F(4, PEM_read_bio_X509)     \
  F(4, PEM_read_PrivateKey) F(4, PEM_read_X509) F(2, PEM_write_X509)                               \
  F(4, PEM_X509_INFO_read_bio) F(1, X509_free) F(1, X509_get_issuer_name)                          \
  F(1, X509_get_signature_nid) F(1, X509_get_subject_name) F(1, X509_get_version)                  \
  F(1, X509_getm_notAfter) F(1, X509_getm_notBefore) F(1, X509_INFO_free)                          \
  F(3, X509_NAME_oneline) F(2, X509_STORE_add_cert)                                                \
  /* Streams and errors */                                                                         \
  F(4, BIO_ctrl) F(3, BIO_dump_fp) F(0, BIO_f_base64) F(1, BIO_free) F(1, BIO_free_all)            \
  F(3, BIO_gets) F(1, BIO_new) F(2, BIO_new_mem_buf) F(2, BIO_push) F(3, BIO_read)                 \
  F(0, BIO_s_mem) F(2, BIO_set_flags) F(3, BIO_write) F(2, ERR_error_string) F(0, ERR_get_error)   \
  F(0, ERR_peek_error) F(1, ERR_print_errors_fp)                                                   \
  /* Numbers and curves */                                                                         \
  F(2, BN_add_word) F(3, BN_bin2bn) F(2, BN_bn2bin) F(2, BN_clear_bit) F(2, BN_cmp)                \
  F(2, BN_copy) F(1, BN_free) F(2, BN_is_bit_set) F(2, BN_mask_bits) F(2, BN_mul_word)             \
  F(0, BN_new) F(1, BN_num_bits) F(2, BN_set_bit) F(2, BN_set_word) F(1, BN_zero_ex)               \
  F(3, d2i_ECPKParameters) F(1, EC_POINT_free) F(1, EC_POINT_new) F(5, EC_POINT_oct2point)         \
  F(6, EC_POINT_point2oct) F(2, i2d_ECPKParameters)                                                \
  /* Objects, stacks, engines, start-up */                                                         \
  F(1, ASN1_INTEGER_get) F(2, ASN1_TIME_print) F(3, d2i_ASN1_OBJECT) F(1, ENGINE_by_id)            \
  F(1, ENGINE_init) F(2, ENGINE_set_default) F(2, i2d_ASN1_OBJECT) F(1, OBJ_nid2ln)                \
  F(1, OBJ_nid2obj) F(1, OBJ_obj2nid) F(2, OPENSSL_init_crypto) F(1, OPENSSL_sk_num)               \
  F(2, OPENSSL_sk_pop_free) F(2, OPENSSL_sk_value)

#define OSSL_SSL_FUNCTIONS(F)                                                                      \
  F(1, BIO_new_ssl_connect) F(1, BIO_ssl_shutdown) F(2, OPENSSL_init_ssl) F(4, SSL_ctrl)           \
  F(1, SSL_CTX_free) F(1, SSL_CTX_get_cert_store) F(1, SSL_CTX_new) F(3, SSL_CTX_set_verify)       \
  F(2, SSL_CTX_use_certificate) F(2, SSL_CTX_use_PrivateKey) F(0, SSL_library_init)                \
  F(1, SSL_pending) F(0, TLS_client_method) F(0, TLSv1_2_client_method)

// Those that only our own code calls.
#define OSSL_INTERNAL_CRYPTO_FUNCTIONS(F) F(1, BIO_next) F(2, BIO_test_flags)
#define OSSL_INTERNAL_SSL_FUNCTIONS(F) F(2, SSL_set1_host)
// clang-format on

// Loads OpenSSL unless that is done. When it fails, writes the reason to standard error and
// returns false; the next call tries again.
extern "C" KIVO_EXPORT bool initOssl();

namespace kivo::fs {

// The file names to try, in this order.
inline std::array<const char*, 2> OSSL_SSL_LIBRARY = {"libssl.so.3", "libssl.so"};
inline std::array<const char*, 2> OSSL_CRYPTO_LIBRARY = {"libcrypto.so.3", "libcrypto.so"};

// The place of one OpenSSL function: its name, and its address once its library is loaded. The
// address stays null when the library has no such function.
struct OsslSlot {
  const char* name;
  std::atomic<void*> address = nullptr;
};

// The binding to the libraries, one per process. Loading takes no lock, since it may run while
// another thread holds the dynamic loader's: threads that load at the same time find the same
// addresses.
class OsslDyn {
 public:
  static std::shared_ptr<OsslDyn> getInstance();

  // Loads both libraries. Returns 0, also when that was done before, or -1. The report tells what
  // was loaded, or why not.
  static int init(std::string* report);
  static bool isInitialised() { return initialised_.load(std::memory_order_acquire); }

  // One library alone. None may be unloaded while a thread uses it.
  static int loadSslLibrary(std::string* report);
  static int loadCryptoLibrary(std::string* report);
  static void unloadSslLibrary();
  static void unloadCryptoLibrary();

  // Finds a function's address. Returns -1 when the library has none that does the same.
  static int linkSym(OsslSlot* slot, SharedLibrary* library);

  // Held shared while random bytes are drawn or cipher contexts made. OpenSSL frees what these use
  // when the process exits, and waits up to a second for them before.
  static inline std::shared_timed_mutex inUse;

 private:
  OsslDyn() = default;

  static inline std::atomic<bool> initialised_ = false;
  static inline std::atomic<bool> ended_ = false;
};

template <class Signature>
class OsslFunction;

// An OpenSSL function, called like the function itself. Where it cannot be called, the result is
// -1 for a signed number, 0 for an unsigned one and null for a pointer.
template <class Result, class... Args>
class OsslFunction<Result(Args...)> : public OsslSlot {
 public:
  constexpr explicit OsslFunction(const char* name) : OsslSlot{name} {}

  Result operator()(Args... args) const {
    if (OsslDyn::isInitialised() || (loads_ && initOssl())) [[likely]] {
      if (auto* function = Bound()) return function(args...);
    }
    if constexpr (std::is_signed_v<Result>) {
      return -1;
    } else {
      return Result();
    }
  }

  // Null until the library is loaded, and when it lacks the function.
  auto Bound() const {
    return reinterpret_cast<Result (*)(Args...)>(address.load(std::memory_order_relaxed));
  }

 private:
  // OpenSSL calls this one back for what it made itself: no reason to load anything.
  bool loads_ = name != std::string_view("X509_INFO_free");
};

#define OSSL_DECLARE(arity, name) inline constinit OsslFunction<decltype(::name)> name{#name};
OSSL_CRYPTO_FUNCTIONS(OSSL_DECLARE)
OSSL_SSL_FUNCTIONS(OSSL_DECLARE)
OSSL_INTERNAL_CRYPTO_FUNCTIONS(OSSL_DECLARE)
OSSL_INTERNAL_SSL_FUNCTIONS(OSSL_DECLARE)
#undef OSSL_DECLARE

}  // namespace kivo::fs
