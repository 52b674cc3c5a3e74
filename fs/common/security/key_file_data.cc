// The entries of key files and ticket files.
#include <array>
#include <cerrno>
#include <vector>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "fs/common/security/cryptoapi.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/security/site_secrets.h"

namespace kivo::fs {
namespace {

constexpr char kSiteKeyFile[] = "/conf/keyfile.key";

// It is in every copy of the library and hides nothing: what protects the files is who may read
// them.
constexpr KeyFileKey kDefaultKey = [] {
  KeyFileKey key{};
  key.fill('K');
  return key;
}();

}  // namespace

// The secret is written only after all checks have passed, so on an error the caller's bytes stay
// as they were. The file must have exactly the size of the span; a trailing newline already makes
// it EINVAL.
int ReadSiteSecret(std::string_view file, std::span<uint8_t> secret) {
  std::string content;
  struct stat status;
  if (int err = ReadFile(InstallPath(file), &content, &status)) return err;
  if (status.st_mode & (S_IWGRP | S_IWOTH)) return EACCES;  // anybody's secret is none
  if (content.size() != secret.size()) return EINVAL;
  std::copy(content.begin(), content.end(), secret.begin());
  return 0;
}

// The default key stays in the list so that entries written before the site had its own key still
// open. Any failure to read the site key leaves the default alone.
std::vector<KeyFileKey> KeyFileKeysToTry() {
  KeyFileKey siteKey;
  if (ReadSiteSecret(kSiteKeyFile, siteKey) == 0) return {siteKey, kDefaultKey};
  return {kDefaultKey};
}

int DataEncryption::GetEncodedLengthForKeyFileData(int dataLen) {
  // 100 bytes are sealed into 132, which make 44 groups of three and so 176 characters.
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
  // Only a missing file leaves the default key in place. With any other error the site has a key
  // file that cannot be used, and sealing under the default would hide that.
  if (int err = ReadSiteSecret(kSiteKeyFile, key); err != 0 && err != ENOENT) return err;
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
  // As long as the text, which is more than the decoded bytes need, since four characters give at
  // most three.
  std::vector<uint8_t> sealed(textLen);
  size_t sealedLen = 0;
  if (int err = decodeBase64({text, sealed.size()}, sealed, &sealedLen)) return err;
  if (textLen > 0 && sealedLen == 0) return EINVAL;  // hyphens, as before a key of another format
  int err = EIO;
  for (const KeyFileKey& key : KeyFileKeysToTry()) {
    // A wrong key shows as a failed decryption, so the next one is tried over the same output; if
    // none fits, the caller gets the code of the last.
    if ((err = Decrypt(key, sealed.data(), sealedLen, data, dataCapacity, dataLen)) == 0) break;
  }
  return err;
}

}  // namespace kivo::fs
