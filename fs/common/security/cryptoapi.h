// The crypto unit of the security layer: the AES-256-GCM engine, random bytes, SHA-256 and
// Base64, all carried out by OpenSSL as the host has it.
//
// Every function returns 0, EINVAL for a wrong size or layout, or EIO for a failed cryptographic
// step, such as a wrong tag or no OpenSSL at all. After a failure, discard the output: it may
// hold partial data. Any thread may call any function at any time.
//
// Most callers want the operations of data_encryption.h, which bring the IV and check the sizes.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>

namespace kivo::fs {

inline constexpr size_t kCryptoKeySize = 32;
inline constexpr size_t kCryptoIvSize = 16;
inline constexpr size_t kCryptoTagSize = 16;
inline constexpr size_t kSha256Size = 32;

using CryptoKey = std::span<const uint8_t, kCryptoKeySize>;
using CryptoIv = std::span<const uint8_t, kCryptoIvSize>;

// A sealed buffer is the IV, the cipher text and the tag; an empty plain text seals to nothing.
// `length` receives the bytes written.
//
// The text may be sealed and opened in place: the plain text then stands exactly where the cipher
// text does, behind the IV.
//
// With `lengthPreserving` the output is the cipher text alone, as long as the plain text.
[[nodiscard]] int gcmEncrypt(std::span<const uint8_t> plain, CryptoKey key, CryptoIv iv,
                             std::span<uint8_t> sealed, size_t* length,
                             bool lengthPreserving = false);
[[nodiscard]] int gcmDecrypt(std::span<const uint8_t> sealed, CryptoKey key,
                             std::span<uint8_t> plain, size_t* length);

// The same over lists of buffers, cut anywhere. The bytes go straight from one list to the other.
// A buffer without a base gives EINVAL.
[[nodiscard]] int gcmEncrypt(std::span<const iovec> plain, CryptoKey key, CryptoIv iv,
                             std::span<const iovec> sealed, size_t* length);
[[nodiscard]] int gcmDecrypt(std::span<const iovec> sealed, CryptoKey key,
                             std::span<const iovec> plain, size_t* length);

constexpr size_t getGCMEncryptedBufLen(size_t plainLength) {
  return plainLength + kCryptoIvSize + kCryptoTagSize;
}

// The bytes of all buffers together. EINVAL when one has no base.
[[nodiscard]] int findTotalLengthIov(std::span<const iovec> iovs, size_t* length);

// Fills the buffer with bytes fit for keys.
[[nodiscard]] int generateRandom(std::span<uint8_t> out);

[[nodiscard]] int sha256(std::span<const uint8_t> in, std::span<uint8_t, kSha256Size> digest);

// Standard Base64 with padding, without line breaks and without a terminating zero.
[[nodiscard]] int encodeBase64(std::span<const uint8_t> in, std::span<char> text, size_t* length);

// Skips white space in the text. `out` needs room for getDecodedLength of the text.
[[nodiscard]] int decodeBase64(std::span<const char> text, std::span<uint8_t> out, size_t* length);

// The bytes a Base64 text without white space decodes to.
size_t getDecodedLength(std::span<const char> text);

// Where every failure of the unit passes: the place to look closer. It shows nothing, since its
// callers report what matters to them.
inline int handleErrorsCrypto(const char* /*reason*/, int code) { return code; }

}  // namespace kivo::fs
