/*
 * Keeps one key for each server key type in memory, guarded by a mutex, and fills the slots from a
 * caller's Key, a key file or an HSM. The loading methods all finish in SetKey, the one place that
 * writes a slot. Files are read and decoded before the lock is taken, so slow input does not hold
 * up GetKey.
 */
#include "fs/common/security/key_store.h"

#include <cstring>

#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"
#include "include/kivo/kivo_hsm_client.h"

namespace kivo::fs {

int KeyStore::SetKey(ServerKeyType type, const Key& key) {
  // Must come first, since the type is used as an index into the array.
  if (!IsValidType(type)) return EINVAL;
  std::lock_guard lock(mutex_);
  keys_[type] = key.key();
  return 0;
}

int KeyStore::GetKey(ServerKeyType type, Key* key) const {
  if (!IsValidType(type)) return EINVAL;
  std::lock_guard lock(mutex_);
  // The optional tells a slot that was never set from one that holds an empty key.
  if (!keys_[type]) return ENOENT;
  key->set_key(*keys_[type]);
  return 0;
}

int KeyStore::SetKeyFile(ServerKeyType type, const std::string& path) {
  if (type != DivaKey) return SetKeyFileInternal(type, path);
  KivoHSMClient hsm;
  if (!hsm.isFeatureEnabled()) return SetKeyFileInternal(type, path);

  uint8_t bytes[32];
  uint32_t length = sizeof bytes;
  hsm_key_src source;
  if (hsm.getDivaKey(bytes, &length, &source) != 0) {
    SecurityLog(2, "Failed to obtain key from HSM. Check log for details\n");
    // An HSM that is enabled but fails ends the call; the file is not tried instead.
    return EINVAL;
  }
  Key key;
  key.set_key(bytes, length);
  // Unlike a plain memset, this call is not optimised away although the array is not read again.
  explicit_bzero(bytes, sizeof bytes);
  StampedLog(__LINE__, "Obtained DIVA key from PKCS#11 %s store",
             source == HSM_KEY_SRC_KMIP ? "kmip" : "file");
  return SetKey(type, key);
}

int KeyStore::SetKeyFileInternal(ServerKeyType type, const std::string& path) {
  constexpr int kMaxKeyFileEntrySize = 256;
  std::string text;
  if (int err = ReadFile(path, &text); err != 0) {
    SecurityLog(2, "Failed to open ticket and key file %s, err %s (%u)\n", path.c_str(),
                STRERROR(err), err);
    return err;
  }
  std::string_view rest = text, entry, ignored;
  if (!NextEntry(&rest, &entry, &ignored)) return 0;

  Key key;
  int reason = 0;
  int err = DecodeEntry(entry, kMaxKeyFileEntrySize, &key, &reason);
  if (err == E2BIG) {
    SecurityLog(0, "TicketAndKey file %s line too big\n", path.c_str());
  } else if (err != 0) {
    // A reason of 0 means that decryption worked but the bytes did not parse as a Key.
    SecurityLog(0, "Failed to parse (%s phase) the KeyFile entry for file %s err %u\n",
                reason ? "decode" : "parse protobuf", path.c_str(), reason);
  } else {
    err = SetKey(type, key);
  }
  if (err == 0) StampedLog(__LINE__, "Obtained DIVA key from %s", path.c_str());
  return err;
}

}  // namespace kivo::fs
