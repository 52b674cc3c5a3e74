// How the library encrypts and decrypts messages, file data and the entries of key files.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>

namespace kivo::fs {

class Key;

// The bytes of a data key: those of a Key message, or any others.
class KeyBytes : public std::span<const uint8_t> {
 public:
  using span::span;
  KeyBytes(const Key& key);  // NOLINT(google-explicit-constructor): a Key serves as its bytes
};

// The data encryption of the Security object, which derives from this class. It keeps no state but
// the IV and the cipher context of each thread, so every operation also works without an object.
//
// The encrypted form is 32 bytes longer than the data: a 16-byte IV, the cipher text, a 16-byte
// tag. Empty data stays empty. The operations return 0 or an error code:
//   EINVAL  no buffer, a key that is not 32 bytes long, encrypted data too short to be any
//   E2BIG   more than 256 MiB of data to encrypt
//   ENOSPC  too little room for the result of an encryption
//   EIO     a failed cryptographic step: damaged data, a wrong key, no OpenSSL
// After an error the output is to be discarded. The length out may be null.
//
// Data may be encrypted and decrypted in place, when the plain bytes stand exactly where the
// encrypted ones do: 16 bytes behind the start of the encrypted form.
class DataEncryption {
 public:
  static constexpr int KeySizeInBytes = 32;

  static constexpr int GetEncryptedSize(int length) { return length ? length + 32 : 0; }
  // Negative for a length between 1 and 31, which no encrypted data has.
  static constexpr int GetDecryptedSize(int length) { return length ? length - 32 : 0; }

  // With `encryptAll` also more than 256 MiB.
  [[nodiscard]] static int Encrypt(KeyBytes key, const void* in, int inLen, void* out,
                                   int outCapacity, int* encryptedLen, bool encryptAll = false);
  [[nodiscard]] static int Decrypt(KeyBytes key, const void* in, int inLen, void* out,
                                   int outCapacity, int* decryptedLen);

  // The same over lists of buffers: the bytes of `in`, one after the other, give one message laid
  // out over `out`. How the two are cut into buffers makes no difference.
  [[nodiscard]] static int Encrypt(KeyBytes key, std::span<const iovec> in,
                                   std::span<const iovec> out, int* encryptedLen);
  [[nodiscard]] static int Decrypt(KeyBytes key, std::span<const iovec> in,
                                   std::span<const iovec> out, int* decryptedLen);

  // The result is as long as the input and carries neither IV nor tag: nothing detects a change.
  // The caller keeps the 16-byte IV and never uses it twice with one key.
  [[nodiscard]] static int LPEncrypt(KeyBytes key, const void* in, int inLen, const uint8_t* iv,
                                     void* out, int outCapacity);
  [[nodiscard]] static int LPDecrypt(KeyBytes key, const void* in, int inLen, const uint8_t* iv,
                                     void* out, int outCapacity);

  // Entries of key files and ticket files: a serialised message, encrypted under the key-file key,
  // as Base64 text of one line. That key is the same for all programs of a site: the 32 bytes of
  // conf/keyfile.key below the installation directory, or a default known to everybody. The first
  // two tell how much room the others need; for a text too short to be an entry the decoded length
  // is negative, which decoding refuses.
  static int GetEncodedLengthForKeyFileData(int dataLen);
  static int GetDecodedLengthForKeyFileData(const char* text, int textLen);
  [[nodiscard]] static int EncodeDataForWritingToKeyFile(const void* data, int dataLen, char* text,
                                                         int textCapacity, int* textLen);
  [[nodiscard]] static int DecodeDataFromKeyFile(const char* text, int textLen, void* data,
                                                 int dataCapacity, int* dataLen);

  // Bytes of the cryptographic random source, which fails only where OpenSSL cannot be loaded:
  // the number is then 0 and the key stays empty.
  static uint64_t GenerateRandomNumber();
  [[nodiscard]] static int GenerateRandomBlock(void* block, int length);
  [[nodiscard]] static int GenerateRandomKey(Key* key);

  // SHA-256, whatever the type. ENOSPC when `out` has less than 32 bytes.
  [[nodiscard]] static int GetHash(int hashType, const void* in, int inLen, void* out,
                                   int outCapacity);
  static constexpr int GetHashLen(int /*hashType*/) { return 32; }
};

// Only decrypting tells, so every buffer passes.
inline bool ValidEncryptedData(const void* /*data*/, int /*length*/) { return true; }

}  // namespace kivo::fs
