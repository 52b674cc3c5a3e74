#include "fs/common/security/ossl_dynlib.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/data_encryption.h"

namespace kivo::fs {
namespace {

// Libraries that are not the OpenSSL of today. Each test runs in a process of its own, so that
// nothing has been loaded before.
constexpr std::array<const char*, 2> kMissing = {"libmissing.so.3", "libmissing.so"};

int Init(std::string* report) { return OsslDyn::getInstance()->init(report); }

// Nothing may crash, and each result tells of the failure.
void ExpectFailures() {
  EXPECT_EQ(EVP_sha256(), nullptr);
  EXPECT_EQ(SHA256_Init(nullptr), -1);
  EXPECT_EQ(BIO_ctrl(nullptr, 0, 0, nullptr), -1L);
  EXPECT_EQ(ERR_get_error(), 0ul);
  EXPECT_EQ(EC_POINT_point2oct(nullptr, nullptr, POINT_CONVERSION_COMPRESSED, nullptr, 0, nullptr),
            0u);
  BN_free(nullptr);

  uint8_t bytes[100] = {};
  char text[100];
  std::span<const uint8_t, 32> key(bytes, 32);
  std::span<const uint8_t, 16> iv(bytes, 16);
  size_t length;
  EXPECT_EQ(gcmEncrypt(std::span(bytes, 10), key, iv, bytes, &length), EIO);
  EXPECT_EQ(gcmDecrypt(std::span(bytes, 50), key, bytes, &length), EIO);
  EXPECT_EQ(generateRandom(bytes), EIO);
  EXPECT_EQ(sha256(bytes, std::span(bytes).first<32>()), EIO);
  EXPECT_EQ(encodeBase64(std::span(bytes, 10), text, &length), EIO);
  EXPECT_EQ(decodeBase64(std::span("Zm9v", 4), bytes, &length), EIO);
  EXPECT_EQ(DataEncryption::Encrypt(key, bytes, 10, bytes, 100, nullptr), EIO);
}

TEST(OsslDyn, LoadsWhatTheHostHas) {
  std::string report;
  ASSERT_EQ(Init(&report), 0);
  EXPECT_EQ(report,
            "Loaded libssl dynamically from libssl.so.3\n"
            "Loaded libcrypto dynamically from libcrypto.so.3\n");
  EXPECT_EQ(Init(&report), 0);
  EXPECT_EQ(report, "Dynamic Loading OpenSSL already initialised");
  // A name of an older release, by the function that took its place.
  EVP_MD_CTX* context = EVP_MD_CTX_create();
  EXPECT_EQ(EVP_DigestInit(context, EVP_sha256()), 1);
  EVP_MD_CTX_destroy(context);
  EXPECT_EQ(SSL_library_init(), 1);
  EXPECT_EQ(HMAC_CTX_cleanup.address, nullptr);
  HMAC_CTX_cleanup(nullptr);
  EXPECT_EQ(EVP_MD_CTX_cleanup(nullptr), -1);
}

TEST(OsslDyn, FirstCallsOfManyThreads) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([] { EXPECT_NE(EVP_sha256(), nullptr); });
  }
}

TEST(OsslDyn, Absent) {
  OSSL_SSL_LIBRARY = kMissing;
  std::string report;
  EXPECT_EQ(Init(&report), -1);
  EXPECT_TRUE(report.starts_with("libmissing.so.3: cannot open")) << report;
  EXPECT_TRUE(
      report.ends_with("Cannot load libssl, file not found in common locations, "
                       "Exiting...\nCannot Initialize OpenSSL"))
      << report;

  ::testing::internal::CaptureStderr();
  X509_INFO_free(nullptr);
  EXPECT_EQ(::testing::internal::GetCapturedStderr(), "");
  ::testing::internal::CaptureStderr();
  ExpectFailures();
  EXPECT_NE(::testing::internal::GetCapturedStderr().find("Cannot Initialize OpenSSL"),
            std::string::npos);

  OSSL_SSL_LIBRARY = {"libssl.so.3", "libssl.so"};
  EXPECT_NE(EVP_sha256(), nullptr) << "every call tries again";
}

TEST(OsslDyn, HalfPresent) {
  OSSL_CRYPTO_LIBRARY = kMissing;
  std::string report;
  EXPECT_EQ(Init(&report), -1);
  EXPECT_TRUE(report.starts_with("Loaded libssl dynamically from libssl.so.3\nlibmissing.so.3: "))
      << report;
  EXPECT_EQ(Init(&report), -1);
  EXPECT_TRUE(report.starts_with("libssl is already loaded \nlibmissing.so.3: ")) << report;
  ExpectFailures();
}

// A library that has none of the functions.
TEST(OsslDyn, Stripped) {
  OSSL_SSL_LIBRARY = OSSL_CRYPTO_LIBRARY = {"libmissing.so", "libm.so.6"};
  std::string report;
  EXPECT_EQ(Init(&report), 0);
  ExpectFailures();
  EXPECT_EQ(SSL_library_init(), -1);
}

// The start-up and the digest contexts of release 1.0 serve under the names of today.
TEST(OsslDyn, OldRelease) {
  OSSL_SSL_LIBRARY = OSSL_CRYPTO_LIBRARY = {"libmissing.so", OLD_OPENSSL};
  EXPECT_EQ(OPENSSL_init_ssl(5, nullptr), 10);
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  EXPECT_NE(context, nullptr);
  EVP_MD_CTX_free(context);
}

// What a host does at its exit, after OpenSSL's own end, may still encrypt: a last flush, or a
// thread that runs until the end. Only where the host started OpenSSL itself does that fail.
TEST(OsslDyn, AtExit) {
  static auto encrypt = [] {
    uint8_t key[32] = {}, out[100];
    int err = 0;
    std::thread([&] { err = DataEncryption::Encrypt(key, "abc", 3, out, 100, nullptr); }).join();
    return err;
  };
  auto runAndExit = [](bool hostIsFirst) {
    atexit([] { _exit(encrypt()); });
    SharedLibrary crypto;
    if (hostIsFirst && crypto.Open("libcrypto.so.3") == 0) {
      crypto.Find<decltype(::OPENSSL_init_crypto)>("OPENSSL_init_crypto")(
          OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
    }
    exit(encrypt() == 0 ? 100 : 101);
  };
  EXPECT_EXIT(runAndExit(false), ::testing::ExitedWithCode(0), "");
  EXPECT_EXIT(runAndExit(true), ::testing::ExitedWithCode(EIO), "");
}

}  // namespace
}  // namespace kivo::fs
