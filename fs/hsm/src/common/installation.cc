// What an installation has before its key store is set up: key files, a name, an administrator.
#include <unistd.h>

#include <cerrno>
#include <fstream>

#include "fs/common/cluster/clusterconf.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/host_users.h"
#include "fs/common/security/site_secrets.h"
#include "fs/proto/security.pb.h"
// After the messages, which use names that the PKCS#11 header defines.
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"

using namespace kivo::fs::hsm;
using kivo::fs::InstallPath;
using kivo::fs::ReadFile;
using kivo::fs::STRERROR;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/p11utils";
constexpr char kDareKeyFile[] = "/conf/dare.master.key";

// Files older than the site's key are still read.
int DecryptKeyFile(const std::string& sealed, Secret* plain) {
  // Stands if there is no key to try. Otherwise the error of the last key tried is returned.
  int err = EIO;
  for (const kivo::fs::KeyFileKey& key : kivo::fs::KeyFileKeysToTry()) {
    if ((err = Decrypt(sealed, key.data(), plain)) == 0) break;
  }
  return err;
}

}  // namespace

// Undoes the layers of the key file in turn: Base64, encryption, message. The buffer must have
// room for kKeySize bytes, as the length is an output and not read. Both outputs are written at
// the very end, so a failure leaves them as they were. A file that is absent or unreadable gives
// -1, other failures an errno value.
int getExistingDIVAKey(void* binaryDIVAKeyBuffer, uint32_t* pBinaryDIVAKeyBufferLen) {
  if (!binaryDIVAKeyBuffer || !pBinaryDIVAKeyBufferLen) return EINVAL;
  const std::string path = InstallPath("/conf/diva.key");
  if (access(path.c_str(), R_OK) != 0) {
    HSM_LOG(LOG_ERR, "DIVA key not found in %s or not accessible. Error: %s", path.c_str(),
            STRERROR(errno));
    return -1;
  }
  HSM_LOG(LOG_INFO, "DIVA key found in %s", path.c_str());
  Secret text, sealed, plain;
  if (int err = ReadFile(path, &text)) {
    HSM_LOG(LOG_ERR, "Unable to read DIVA key in %s. Error: %s", path.c_str(), STRERROR(err));
    HSM_LOG(LOG_ERR, "Error obtaining DIVA key from file, errno=%d. Error: %s", err, STRERROR(err));
    return err;
  }
  // FromBase64 skips no blanks, so a line break at the end of the file must be trimmed. Text that
  // is not Base64 gives EINVAL without a key being tried.
  if (int err = FromBase64(Trim(text.c_str()), &sealed) ? DecryptKeyFile(sealed, &plain) : EINVAL) {
    HSM_LOG(LOG_ERR, "Failed to decrypt DIVA key, status=%d. Error: %s", err, STRERROR(err));
    return err;
  }
  kivo::fs::Key message;
  // The partial parse doesn't insist on required fields, so a message without a key gets this far
  // and is reported by the check below.
  if (!message.ParsePartialFromString(plain)) {
    HSM_LOG(LOG_ERR, "Failed to deserialize DIVA key");
    return EIO;
  }
  if (!message.has_key()) {
    HSM_LOG(LOG_ERR, "DIVA key material not found");
    return EIO;
  }
  const Secret key(std::move(*message.mutable_key()));
  if (key.size() != kKeySize) {
    HSM_LOG(LOG_ERR, "Invalid DIVA key size. Expected %lu, got %lu", kKeySize, key.size());
    return EINVAL;
  }
  *pBinaryDIVAKeyBufferLen = key.copy(static_cast<char*>(binaryDIVAKeyBuffer), kKeySize);
  return 0;
}

// Called with null pointers it just answers whether the file can be read, as getExistingDAREKey
// does. The path is handed out if there is a buffer with room for at least one byte.
bool hasExistingDAREKey(char* out_dare_buffer, uint32_t* pDAREKeyPathLen) {
  const std::string path = InstallPath(kDareKeyFile);
  if (access(path.c_str(), R_OK) != 0) return false;
  if (out_dare_buffer && pDAREKeyPathLen && *pDAREKeyPathLen > 0) {
    // Zeros first, and then at most one character less than the room: the path is terminated even
    // where it is cut.
    memset(out_dare_buffer, 0, *pDAREKeyPathLen);
    path.copy(out_dare_buffer, *pDAREKeyPathLen - 1);
    *pDAREKeyPathLen = std::min<size_t>(*pDAREKeyPathLen, path.size());
  }
  return true;
}

// Same contract as getExistingDIVAKey, but the file holds plain hexadecimal digits, and a missing
// file gives ENOENT.
int getExistingDAREKey(void* binaryDareKeyBuffer, uint32_t* pBinaryDareKeyBufferLen) {
  if (!pBinaryDareKeyBufferLen) {
    HSM_LOG(LOG_ERR, "Buffer length pointer cannot be NULL");
    return EINVAL;
  }
  if (!binaryDareKeyBuffer) return EINVAL;
  const std::string path = InstallPath(kDareKeyFile);
  if (!hasExistingDAREKey(nullptr, nullptr)) {
    HSM_LOG(LOG_INFO, "Dare key not found in %s", path.c_str());
    return ENOENT;
  }
  HSM_LOG(LOG_INFO, "Dare key found in %s", path.c_str());
  Secret text, key;
  int err = ReadFile(path, &text);
  // An error from reading is kept. Text with other characters, or with too few or too many digits,
  // becomes EINVAL, so no part of a key gets out.
  if (err == 0 && (!FromHex(Trim(text), &key) || key.size() != kKeySize)) err = EINVAL;
  if (err != 0) {
    HSM_LOG(LOG_ERR, "Error obtaining DARE key from file, errno=%d. Error: %s", err, STRERROR(err));
    return err;
  }
  *pBinaryDareKeyBufferLen = key.copy(static_cast<char*>(binaryDareKeyBuffer), kKeySize);
  return 0;
}

// *cluster_name_len is the room on entry, and on success the length of the name without its
// terminator. A caller that uses the variable again must set it anew.
int get_current_cluster_name(char* cluster_name, size_t* cluster_name_len) {
  if (!cluster_name || !cluster_name_len) return EINVAL;
  const std::string path = kivo::fs::GetClusterConfFile();
  std::ifstream file(path);
  if (!file) {
    HSM_LOG(LOG_ERR, "Cannot open %s for reading. Error: %s", path.c_str(), STRERROR(errno));
    return ENOENT;
  }
  std::string text;
  if (!kivo::fs::GetNextClusterLine(file, &text)) {
    // A missing line sets no errno, so the log names ENODATA.
    HSM_LOG(LOG_ERR, "Cannot read cluster name from %s. Error: %s", path.c_str(),
            STRERROR(ENODATA));
    return EIO;
  }
  // Relies on the line having something other than blanks: for npos, substr would throw.
  const std::string_view line = std::string_view(text).substr(text.find_first_not_of(' '));
  const size_t length = line.find(' ');
  // The name must leave a byte for the terminator and be followed by a blank. "c1 secure=true" has
  // length 2: it fits a room of 3 but not of 2. A name alone on its line is refused.
  if (length >= *cluster_name_len || length == line.npos) {
    HSM_LOG(LOG_ERR, "Invalid format for %s", path.c_str());
    return EIO;
  }
  memset(cluster_name, 0, *cluster_name_len);
  *cluster_name_len = line.copy(cluster_name, length);
  return 0;
}

// The user comes from the daemon's settings and the ids from the host. Neither output is written
// unless both lookups succeed.
int get_kivo_uid_and_gid(uid_t* pUID, gid_t* pGID) {
  if (!pUID || !pGID) return EINVAL;
  std::string name;
  if (int err = kivo::fs::ReadDaemonSetting("kivo.daemon.user", &name)) return err;
  kivo::fs::HostUser user;
  // The setting may have blanks around the name, which no host user would match.
  if (int err = kivo::fs::FindHostUser(trim_whitespace(name).c_str(), &user)) return err;
  *pUID = user.uid;
  *pGID = user.gid;
  return 0;
}
