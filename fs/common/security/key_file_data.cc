// The entries of key files and ticket files.
#include <array>
#include <cerrno>
#include <vector>

#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/data_encryption.h"

namespace kivo::fs {
namespace {

// The key under which every program of the system reads and writes these files. It is in every
// copy of the library and hides nothing: what protects the files is who may read them.
constexpr std::array<uint8_t, kCryptoKeySize> kDefaultKeyFileKey = [] {
  std::array<uint8_t, kCryptoKeySize> key;
  key.fill('K');
  return key;
}();

}  // namespace

int DataEncryption::GetEncodedLengthForKeyFileData(int dataLen) {
  return (GetEncryptedSize(dataLen) + 2) / 3 * 4;
}

int DataEncryption::GetDecodedLengthForKeyFileData(const char* text, int textLen) {
  return GetDecryptedSize(getDecodedLength({text, static_cast<size_t>(textLen)}));
}

int DataEncryption::EncodeDataForWritingToKeyFile(const void* data, int dataLen, char* text,
                                                  int textCapacity, int* textLen) {
  if (dataLen < 0) return EINVAL;
  if (textCapacity < GetEncodedLengthForKeyFileData(dataLen)) return ENOSPC;
  if (dataLen == 0) return *textLen = 0;
  std::vector<uint8_t> sealed(GetEncryptedSize(dataLen));
  int sealedLen = 0;
  int err = Encrypt(kDefaultKeyFileKey, data, dataLen, sealed.data(), sealed.size(), &sealedLen);
  if (err != 0) return err;
  size_t written;
  err = encodeBase64(sealed, {text, static_cast<size_t>(textCapacity)}, &written);
  if (err == 0) *textLen = written;
  return err;
}

int DataEncryption::DecodeDataFromKeyFile(const char* text, int textLen, void* data,
                                          int dataCapacity, int* dataLen) {
  if (textLen < 0) return EINVAL;
  if (dataCapacity < GetDecodedLengthForKeyFileData(text, textLen)) return ENOSPC;
  std::vector<uint8_t> sealed(textLen);
  size_t sealedLen = 0;
  int err = decodeBase64({text, sealed.size()}, sealed, &sealedLen);
  if (err != 0) return err;
  return Decrypt(kDefaultKeyFileKey, sealed.data(), sealedLen, data, dataCapacity, dataLen);
}

}  // namespace kivo::fs
