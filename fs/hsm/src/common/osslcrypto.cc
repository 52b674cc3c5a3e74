/*
 * Seals and opens messages with AES-256-GCM, derives keys from passwords, computes SHA-256 and
 * reads PEM items, with OpenSSL underneath. A sealed message is the IV, the text and the tag in
 * one block, 32 bytes longer than the text. The gcm_ functions check pointers and sizes, then call
 * Seal or Open, which name the step that failed; handleErrors logs that name and hands back the
 * error code. Their length arguments go both ways: room on entry, bytes produced after success.
 */
#include "fs/hsm/src/common/osslcrypto.h"

#include <cerrno>
#include <climits>

#include "fs/common/files.h"
#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/leave_no_trace.h"
#include "fs/common/trace/standard_error.h"
#include "fs/hsm/src/common/log.h"

namespace kivo::fs::hsm {
namespace {

constexpr char kSource[] = "fs/hsm/src/common/osslcrypto";
constexpr uint32_t kOverhead = getGCMEncryptedBufLen(0);

// The layout is that of gcmEncrypt, whose threads keep their last key. These keys must not stay
// behind, so each message has a context of its own. Both return null, or the step that failed.

const char* Seal(const uint8_t* plain, int length, const uint8_t* key, uint8_t* sealed) {
  // The IV is written where Open will look for it. It has to be new for each message, because GCM
  // loses its protection when a key meets the same IV twice.
  if (generateRandom({sealed, kCryptoIvSize}) != 0) return "Unable to generate IV";
  // Declared before the context, so that the context is freed while the lock is still held.
  std::shared_lock inUse(OsslDyn::inUse);
  const Owned<EVP_CIPHER_CTX> owned(EVP_CIPHER_CTX_new());
  EVP_CIPHER_CTX* c = owned.get();
  uint8_t* text = sealed + kCryptoIvSize;
  int n;
  if (!c) return "Cannot create SSL context";
  if (EVP_EncryptInit_ex(c, EVP_aes_256_gcm(), nullptr, nullptr, nullptr) != 1)
    return "Cannot initialize encryption";
  // The length is set before the IV is given, because the call that takes the IV reads as many
  // bytes as are set by then.
  if (EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_GCM_SET_IVLEN, kCryptoIvSize, nullptr) != 1)
    return "Cannot set IV for encryption";
  if (EVP_EncryptInit_ex(c, nullptr, nullptr, key, sealed) != 1)
    return "Cannot initialize encryption key and IV";
  // An empty text skips this call, since its pointer may be null. GCM gives one byte out for each
  // byte in, so `n` can be ignored and the tag belongs at text + length.
  if (length > 0 && EVP_EncryptUpdate(c, text, &n, plain, length) != 1) return "Encryption failed";
  if (EVP_EncryptFinal_ex(c, text + length, &n) != 1) return "Encryption cleanup failed";
  if (EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_GCM_GET_TAG, kCryptoTagSize, text + length) != 1)
    return "Failed to obtain AES GCM tag";
  return nullptr;
}

// `sealed` must hold the IV, `length` bytes and the tag; the callers check this. Text reaches
// `plain` before the final call compares the tag, so it counts for nothing until this returns
// null.
const char* Open(const uint8_t* sealed, int length, const uint8_t* key, uint8_t* plain) {
  std::shared_lock inUse(OsslDyn::inUse);
  const Owned<EVP_CIPHER_CTX> owned(EVP_CIPHER_CTX_new());
  EVP_CIPHER_CTX* c = owned.get();
  uint8_t tag[kCryptoTagSize];
  memcpy(tag, sealed + kCryptoIvSize + length, sizeof tag);
  int n;
  if (!c) return "Cannot create SSL context";
  if (EVP_DecryptInit_ex(c, EVP_aes_256_gcm(), nullptr, nullptr, nullptr) != 1)
    return "Cannot initialize decryption";
  if (EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_GCM_SET_IVLEN, kCryptoIvSize, nullptr) != 1)
    return "Cannot set IV for decryption";
  if (EVP_DecryptInit_ex(c, nullptr, nullptr, key, sealed) != 1)
    return "Cannot initialize decryption key and IV";
  if (length > 0 && EVP_DecryptUpdate(c, plain, &n, sealed + kCryptoIvSize, length) != 1)
    return "Decryption failed";
  if (EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_GCM_SET_TAG, sizeof tag, tag) != 1)
    return "Failed to set AES-GCM tag for decryption";
  if (EVP_DecryptFinal_ex(c, tag, &n) != 1) return "Failed to finalize AES-GCM decryption";
  return nullptr;
}

const uint8_t* Bytes(const void* bytes) { return static_cast<const uint8_t*>(bytes); }

// Whether `read` finds its kind of item in the file.
template <class Item, class Read>
bool FileHolds(const char* path, const Read& read) {
  Secret text;
  if (!path || ReadFile(path, &text) != 0) return false;
  const LeaveNoTrace leaveNoTrace;
  int written;
  const Owned<BIO> stream = MemoryStream(text.data(), text.size(), &written);
  // An empty file or a failed stream stops here, before `read` is called.
  return written > 0 && Owned<Item>(read(stream.get(), nullptr, RefusePassPhrase, nullptr));
}

}  // namespace

Owned<BIO> MemoryStream(const void* bytes, int64_t length, int* written) {
  Owned<BIO> stream(BIO_new(BIO_s_mem()));
  *written =
      stream && length >= 0 && length <= INT_MAX ? BIO_write(stream.get(), bytes, length) : -1;
  return stream;
}

// 42 sealed bytes make `plain` 10 long. With fewer than 32 it becomes empty, and gcm_decrypt then
// refuses the input.
int Decrypt(std::string_view sealed, const void* key, Secret* plain) {
  uint32_t length = gcm_get_plaintext_buffer_length(sealed.size());
  plain->resize(length);
  return gcm_decrypt(sealed.data(), sealed.size(), key, plain->data(), &length);
}

}  // namespace kivo::fs::hsm

using namespace kivo::fs::hsm;

// Returns `code` unchanged, so that a caller can report and return in one statement. Printing the
// reasons also empties this thread's OpenSSL error queue, so a later failure does not repeat them.
int handleErrors(const char* text, int code) {
  HSM_LOG(LOG_ERR, "%s", text);
  char reasons[4096] = "";
  // The stream gets one byte less than the array, so the last byte stays zero and ends the text.
  // Closing flushes the reasons into the array and must come before the print.
  if (FILE* lines = fmemopen(reasons, sizeof reasons - 1, "w")) {
    ossl::ERR_print_errors_fp(lines);
    fclose(lines);
  }
  kivo::fs::PrintError("%s", reasons);
  return code;
}

// Writes kKeySize bytes even if keyLen offers more. The salt, the 10000 rounds and SHA-512 all
// shape the key: change one, and what was sealed under the old key no longer opens.
int getAESKeyFromPassword(const void* passwd, int passwdLength, const char* salt, void* key,
                          int keyLen) {
  if (keyLen < static_cast<int>(kKeySize) || passwdLength < 0 || !passwd || !salt || !key)
    return EINVAL;
  std::shared_lock inUse(ossl::OsslDyn::inUse);
  const int done = ossl::PKCS5_PBKDF2_HMAC(static_cast<const char*>(passwd), passwdLength,
                                           Bytes(salt), strlen(salt), 10000, ossl::EVP_sha512(),
                                           kKeySize, static_cast<uint8_t*>(key));
  return done == 1 ? 0 : EIO;
}

uint32_t gcm_get_encrypted_buffer_length(uint32_t plaintext_len) {
  return plaintext_len + kOverhead;
}

// For 20 bytes the subtraction wraps, reads as -12 through the signed cast and is raised to 0; 42
// gives 10.
uint32_t gcm_get_plaintext_buffer_length(uint32_t ciphertext_len) {
  return std::max(static_cast<int32_t>(ciphertext_len - kOverhead), 0);
}

int gcm_encrypt(const void* plaintext, uint32_t plaintext_len, const void* key, void* ciphertext,
                uint32_t* ciphertext_len) {
  if ((!plaintext && plaintext_len > 0) || !key || !ciphertext || !ciphertext_len) return EINVAL;
  const uint32_t needed = plaintext_len + kOverhead;
  // Close to UINT32_MAX the sum in `needed` wraps to a small number, so the plaintext length is
  // tested on its own.
  if (plaintext_len > INT_MAX || *ciphertext_len < needed) {
    HSM_LOG(LOG_ERR, "Expected minimum %u, got %u", needed, *ciphertext_len);
    return handleErrors("Ciphertext buffer too small", EINVAL);
  }
  if (const char* step =
          Seal(Bytes(plaintext), plaintext_len, Bytes(key), static_cast<uint8_t*>(ciphertext))) {
    return handleErrors(step, EIO);
  }
  *ciphertext_len = needed;
  return 0;
}

// A null `plaintext` with zero room is accepted, for a message that seals an empty text. A missing
// ciphertext sets *plaintext_len to 0; the other errors leave it as it was.
int gcm_decrypt(const void* ciphertext, uint32_t ciphertext_len, const void* key, void* plaintext,
                uint32_t* plaintext_len) {
  if (!key || !plaintext_len || (!plaintext && *plaintext_len > 0)) return EINVAL;
  if (ciphertext_len == 0 || !ciphertext) {
    *plaintext_len = 0;
    return handleErrors("No ciphertext to decrypt", EINVAL);
  }
  const uint32_t length = ciphertext_len - kOverhead;  // huge if IV and tag are not all there
  // 20 bytes wrap to 4294967284, above INT_MAX, and are refused even if the caller claims room for
  // UINT32_MAX.
  if (length > INT_MAX || *plaintext_len < length) {
    char text[100];
    snprintf(text, sizeof text,
             "Plaintext buffer (length=%u) too small. Minimum length is %u bytes", *plaintext_len,
             length);
    return handleErrors(text, EINVAL);
  }
  if (const char* step =
          Open(Bytes(ciphertext), length, Bytes(key), static_cast<uint8_t*>(plaintext))) {
    // Open may have written text that then failed the tag check, and it must not stay with the
    // caller.
    if (length > 0) explicit_bzero(plaintext, length);
    return handleErrors(step, EIO);
  }
  *plaintext_len = length;
  return 0;
}

// outDigestLen is written but not read, so the caller must provide kSha256Size bytes at outDigest
// whatever it holds. Failure is -1, not an errno value.
int computeSHA256Checksum(const void* inData, int inDataLen, void* outDigest,
                          uint32_t* outDigestLen) {
  if (inDataLen < 0 || (!inData && inDataLen > 0) || !outDigest || !outDigestLen) return -1;
  const std::span<uint8_t, ossl::kSha256Size> digest(static_cast<uint8_t*>(outDigest),
                                                     ossl::kSha256Size);
  if (kivo::fs::sha256({Bytes(inData), static_cast<size_t>(inDataLen)}, digest) != 0) return -1;
  *outDigestLen = digest.size();
  return 0;
}

// Unless `len` is 0 the buffer ends up terminated, and it is empty when there is no time to print.
void convert_ASN1TIME_to_string(const ASN1_TIME* time, char* buffer, size_t len) {
  if (len == 0) return;
  buffer[0] = '\0';
  const Owned<BIO> stream(ossl::BIO_new(ossl::BIO_s_mem()));
  if (stream && time && ossl::ASN1_TIME_print(stream.get(), time) == 1) {
    ossl::BIO_gets(stream.get(), buffer, std::min<size_t>(len, INT_MAX));
  }
}

int print_certificate(int indent, const char* cert) {
  const kivo::fs::LeaveNoTrace leaveNoTrace;
  const int length = cert ? strlen(cert) : 0;
  int written;
  const Owned<BIO> stream = MemoryStream(cert, length, &written);
  if (written != length) {
    printf("Expected to write %d, actual %u\n", length, written);
    return -1;
  }
  const Owned<X509> owned(
      ossl::PEM_read_bio_X509(stream.get(), nullptr, RefusePassPhrase, nullptr));
  X509* x509 = owned.get();
  if (!x509) {
    kivo::fs::PrintError("Unable to obtain certificate\n");
    return -1;
  }
  char text[4096] = "";
  ossl::X509_NAME_oneline(ossl::X509_get_subject_name(x509), text, sizeof text);
  printf("%*sSubject: %s\n", indent, "", text);
  ossl::X509_NAME_oneline(ossl::X509_get_issuer_name(x509), text, sizeof text);
  printf("%*sIssuer: %s\n", indent, "", text);
  // X.509 counts versions from zero: a stored 2 is version 3.
  printf("%*sVersion: %ld\n", indent, "", ossl::X509_get_version(x509) + 1);
  const int nid = ossl::X509_get_signature_nid(x509);
  if (const char* name = nid > 0 ? ossl::OBJ_nid2ln(nid) : nullptr) {
    if (strlen(name) > 64)
      kivo::fs::PrintError("public key algorithm name longer than allocated buffer.\n");
    printf("%*sSignature Algorithm: %s\n", indent, "", name);
  } else {
    kivo::fs::PrintError("unable to find specified signature algorithm name.\n");
  }
  printf("%*sValidity:\n", indent, "");
  convert_ASN1TIME_to_string(ossl::X509_getm_notBefore(x509), text, 128);
  printf("%*sNot before: %s\n", indent + 4, "", text);
  convert_ASN1TIME_to_string(ossl::X509_getm_notAfter(x509), text, 128);
  printf("%*sNot after: %s\n\n", indent + 4, "", text);
  return 0;
}

// True means that a certificate can be parsed; its dates and signature are not looked at.
bool is_certificate_valid(const char* path) {
  return FileHolds<X509>(path, ossl::PEM_read_bio_X509);
}

// A key locked with a pass phrase counts as not valid, because RefusePassPhrase answers in place
// of the user.
bool is_privatekey_valid(const char* path) {
  return FileHolds<EVP_PKEY>(path, ossl::PEM_read_bio_PrivateKey);
}
