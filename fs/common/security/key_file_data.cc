// The entries of key files and ticket files.
#include <array>
#include <cerrno>
#include <vector>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/data_encryption.h"

namespace kivo::fs {
namespace {

using KeyFileKey = std::array<uint8_t, kCryptoKeySize>;

// It is in every copy of the library and hides nothing: what protects the files is who may read
// them.
constexpr KeyFileKey kDefaultKey = [] {
  KeyFileKey key{};
  key.fill('K');
  return key;
}();

// The key that a site has put in the place of the default. ENOENT when it has none.
int ReadSiteKey(KeyFileKey* key) {
  std::string content;
  struct stat status;
  if (int err = ReadFile(InstallPath("/conf/keyfile.key"), &content, &status)) return err;
  if (status.st_mode & (S_IWGRP | S_IWOTH)) return EACCES;  // anybody's key is no key
  if (content.size() != key->size()) return EINVAL;
  std::copy(content.begin(), content.end(), key->begin());
  return 0;
}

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
  KeyFileKey key = kDefaultKey;
  if (int err = ReadSiteKey(&key); err != 0 && err != ENOENT) return err;
  std::vector<uint8_t> sealed(GetEncryptedSize(dataLen));
  int sealedLen = 0;
  int err = Encrypt(key, data, dataLen, sealed.data(), sealed.size(), &sealedLen);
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
  if (int err = decodeBase64({text, sealed.size()}, sealed, &sealedLen)) return err;
  if (textLen > 0 && sealedLen == 0) return EINVAL;  // hyphens, as before a key of another format
  auto open = [&](const KeyFileKey& key) {
    return Decrypt(key, sealed.data(), sealedLen, data, dataCapacity, dataLen);
  };
  // Files older than the site's key are still read.
  KeyFileKey siteKey;
  if (ReadSiteKey(&siteKey) == 0 && open(siteKey) == 0) return 0;
  return open(kDefaultKey);
}

}  // namespace kivo::fs
