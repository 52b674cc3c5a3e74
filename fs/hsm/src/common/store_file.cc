// A store's configuration as a file: hexadecimal lines between two markers. The bytes are the
// encrypted PIN and the encrypted records, each behind its length.
#include <cerrno>
#include <vector>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/site_secrets.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"

using namespace kivo::fs::hsm;
using kivo::fs::STRERROR;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/StoreConfiguration";
constexpr char kPasswordFile[] = "/conf/tokens/kvohsm.password";
// Comes out as 80 hexadecimal digits a line: 100 bytes make lines of 80, 80 and 40 digits.
constexpr size_t kBytesPerLine = 40;

// It is in every copy of the library and hides nothing: what protects the file then is its mode.
constexpr char kDefaultPassword[] = "Tm4#rv8Kq2+Zw7&b";

uint8_t* Bytes(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

// The serial goes into the derivation with the password, so reading a file back takes the same
// serial as writing it. The key is resized first because the result is written straight into its
// storage.
int DeriveKey(const std::string& password, const std::string& serial, Secret* key) {
  key->resize(kKeySize);
  return getAESKeyFromPassword(password.data(), password.size(), serial.c_str(), key->data(),
                               kKeySize);
}

int DerivePinKey(const std::string& serial, Secret* key) {
  // The buffer starts as the default password, whose length is also the length a site's password
  // must have. A missing file (ENOENT) leaves the default in use. Other errors stop here, since a
  // silent fallback would give a key that cannot open what the site's password has sealed.
  Secret configurationPassword(kDefaultPassword);
  const int err = kivo::fs::ReadSiteSecret(
      kPasswordFile, {Bytes(configurationPassword), configurationPassword.size()});
  if (err == 0 || err == ENOENT) return DeriveKey(configurationPassword, serial, key);
  HSM_LOG(LOG_ERR, "Cannot use %s, which must hold 16 bytes that only its owner may write: %s",
          kPasswordFile, STRERROR(err));
  return err;
}

// Writes the length, then the encrypted text, and moves on.
int PutEncrypted(const std::string& plain, const Secret& key, uint8_t** out) {
  // The text is encrypted behind a gap of four bytes and the length goes into the gap afterwards,
  // because gcm_encrypt gets the length by address and may change it. On failure `*out` has not
  // moved.
  uint32_t length = gcm_get_encrypted_buffer_length(plain.size());
  if (int err = gcm_encrypt(plain.data(), plain.size(), key.data(), *out + sizeof length, &length))
    return err;
  memcpy(*out, &length, sizeof length);
  *out += sizeof length + length;
  return 0;
}

// Copies bytes, so the source needs no alignment. An input that is too short stays untouched: a
// uint32_t is refused when 3 bytes are left, and the 3 bytes remain.
template <class Fixed>
bool Take(std::string_view* from, Fixed* fixed) {
  if (from->size() < sizeof *fixed) return false;
  from->remove_prefix(from->copy(reinterpret_cast<char*>(fixed), sizeof *fixed));
  return true;
}

// `bytes` becomes a view into the input, not a copy, so the input must outlive it. On false the
// length may already be gone from `from`, so callers give up instead of trying again.
bool TakeWithLength(std::string_view* from, std::string_view* bytes) {
  uint32_t length;
  if (!Take(from, &length) || from->size() < length) return false;
  *bytes = from->substr(0, length);
  from->remove_prefix(length);
  return true;
}

int Corrupted() {
  HSM_LOG_AS("parseFromArray", LOG_ERR, "Corrupted configuration file");
  return EIO;
}

}  // namespace

void StoreConfiguration::setConfigFilePath() {
  _configFilePath = kivo::fs::InstallPath(getConfigFileName());
}

int StoreConfiguration::getStoredConfigurationVersion() const {
  return _configurationHeader.version;
}

// Must equal what the two calls of PutEncrypted write, as writeConfigFile sizes its buffer by it:
// two lengths of four bytes, the sealed PIN and the sealed payload.
int StoreConfiguration::getSerializedLength() const {
  return 2 * sizeof(uint32_t) + gcm_get_encrypted_buffer_length(_userPin.size()) +
         gcm_get_encrypted_buffer_length(getPlaintextConfigLength());
}

void StoreConfiguration::initializeAndSetConfigurationHeader() {
  _configurationHeader = {0, static_cast<uint32_t>(getCurrentConfigurationVersion()),
                          getMagicNumber()};
}

// The PIN is sealed with a key from the site's or the default password, the payload with a key
// from the PIN, so a reader must open them in this order. `out` must have room for
// getSerializedLength() bytes; `length` may be null.
int StoreConfiguration::serializeToArray(void* out, int* length) {
  // A reader would take a PIN with a zero byte as a shorter one.
  if (!isValid() || _userPin.find('\0') != _userPin.npos) {
    HSM_LOG(LOG_ERR, "Invalid file configuration, cannot serialize");
    return EIO;
  }
  if (!out) return EINVAL;
  uint8_t* next = static_cast<uint8_t*>(out);
  Secret key;
  if (int err = DerivePinKey(_serial, &key)) {
    HSM_LOG(LOG_ERR, "Cannot get user PIN key");
    return err;
  }
  if (int err = PutEncrypted(_userPin, key, &next)) {
    HSM_LOG(LOG_ERR, "Cannot encrypt user PIN");
    return err;
  }

  Secret payload(getPlaintextConfigLength());
  // This resets the length in the header to 0, so the real one, which counts the header too, must
  // be set after it and before the copy. The records follow from `offset`, just behind the header.
  initializeAndSetConfigurationHeader();
  _configurationHeader.length = payload.size();
  uint32_t offset = sizeof _configurationHeader;
  memcpy(payload.data(), &_configurationHeader, offset);
  setAllSerializedData(Bytes(payload), &offset);
  if (int err = DeriveKey(_userPin, _serial, &key)) {
    HSM_LOG(LOG_ERR, "Cannot get payload key");
    return err;
  }
  if (int err = PutEncrypted(payload, key, &next)) {
    HSM_LOG(LOG_ERR, "Cannot encrypt payload, expected %d, got %d",
            gcm_get_encrypted_buffer_length(payload.size()), 0);
    return err;
  }
  if (length) *length = getSerializedLength();
  return 0;
}

int StoreConfiguration::parseFromArray(const void* in, int length) {
  // The minimum is kept as an int so that a negative length compares as too small instead of
  // turning into a huge unsigned one.
  const int minimum = sizeof(serialHeader) + sizeof(dataHeader) * getNumDataHeader();
  if (length < minimum || !in) {
    HSM_LOG(LOG_ERR, "Invalid configuration length, expected minimum %u, obtained %u", minimum,
            length);
    return EINVAL;
  }
  std::string_view rest(static_cast<const char*>(in), length), sealedPin, sealedPayload;
  if (!TakeWithLength(&rest, &sealedPin) || !TakeWithLength(&rest, &sealedPayload))
    return Corrupted();

  Secret key, pin, payload;
  if (int err = DerivePinKey(_serial, &key)) {
    HSM_LOG(LOG_ERR, "Cannot derive AES user pin key");
    return err;
  }
  if (int err = Decrypt(sealedPin, key.data(), &pin)) {
    HSM_LOG(LOG_ERR, "Cannot decrypt user PIN");
    return err;
  }
  if (int err = DeriveKey(pin, _serial, &key)) {
    HSM_LOG(LOG_ERR, "Cannot get payload key");
    return err;
  }
  if (int err = Decrypt(sealedPayload, key.data(), &payload)) {
    HSM_LOG(LOG_ERR, "Decryption of configuration payload failed");
    return err;
  }
  // The PIN is taken over after the records have been accepted, so a refused payload leaves the
  // old PIN in place.
  if (int err = parsePayload(payload)) return err;
  setUserPin(Secret(pin.c_str()));
  return 0;
}

// Takes all of the records, or none.
int StoreConfiguration::parsePayload(const std::string& payload) {
  std::string_view rest = payload;
  serialHeader head;
  if (!Take(&rest, &head) || head.magic != getMagicNumber()) return Corrupted();
  if (static_cast<int>(head.version) != getCurrentConfigurationVersion()) {
    HSM_LOG_AS("parseFromArray", LOG_ERR, "Corrupted configuration. Expected version %d, found %d",
               getCurrentConfigurationVersion(), head.version);
    return EIO;
  }
  // The first pass checks the bounds of each record and notes where its data begins; the second
  // hands them to processPayloadTypes. A bad last record thus stops the parse before the stored
  // header or a record has been applied.
  std::vector<std::pair<uint32_t, dataHeader>> records;
  while (!rest.empty()) {
    dataHeader header;
    if (!Take(&rest, &header) || header.dataLength > rest.size() ||
        (isNumberRecord(header.dataType) && header.dataLength > sizeof(uint32_t))) {
      return Corrupted();
    }
    // The record's header is already taken, so this is where its data starts: with a payload of
    // 100 bytes and 60 left, the offset is 40.
    records.emplace_back(payload.size() - rest.size(), header);
    rest.remove_prefix(header.dataLength);
  }
  _configurationHeader = head;
  for (const auto& [offset, header] : records) {
    processPayloadTypes(reinterpret_cast<const uint8_t*>(payload.data()), offset, header);
  }
  return 0;
}

int StoreConfiguration::writeConfigFile() {
  setConfigFilePath();
  const char* path = _configFilePath.c_str();
  std::string bytes(getSerializedLength(), '\0');
  if (serializeToArray(bytes.data(), nullptr) != 0) return -1;
  std::string text = getBeginEncryptedHeader() + "\n";
  for (size_t at = 0; at < bytes.size(); at += kBytesPerLine)
    text += ToHex(bytes.substr(at, kBytesPerLine)) + "\n";
  text += getEndEncryptedHeader() + "\n";

  kivo::fs::FileOwner admin;
  const bool hasAdmin = get_kivo_uid_and_gid(&admin.uid, &admin.gid) == 0;
  // The file is written even if the administrator is unknown, and that case returns -1 further
  // down. So -1 does not mean that the old file is still there.
  if (int err = ReplaceFileDurably(path, text, 0600, hasAdmin ? &admin : nullptr)) {
    HSM_LOG(LOG_ERR, "Unable to open configuration file %s for writing", path);
    HSM_LOG(LOG_ERR, "Error: %s", STRERROR(err));
    return -1;
  }
  if (!hasAdmin) {
    HSM_LOG(LOG_ERR, "Cannot get UID and/or GID of kivo cluster administrator");
    return -1;
  }
  HSM_LOG(LOG_INFO, "Obtained kivo UID %d, GID %d", admin.uid, admin.gid);
  if (admin.error != 0) {
    HSM_LOG(LOG_ERR, "Unable to set UID and GID of configuration %s to kivo user %d:%d", path,
            admin.uid, admin.gid);
    return -1;
  }
  HSM_LOG(LOG_INFO, "Successfully set ownership of %s to Kivo administrator (%d:%d)", path,
          admin.uid, admin.gid);
  HSM_LOG(LOG_INFO, "Successfully set permission of configuration %s to 0600", path);
  return 0;
}

int StoreConfiguration::readConfigFile() {
  setConfigFilePath();
  struct stat status;
  if (stat(_configFilePath.c_str(), &status) != 0) return -1;
  std::string text, bytes;
  if (kivo::fs::ReadFile(_configFilePath, &text) != 0) {
    HSM_LOG(LOG_ERR, "Unable to open configuration file");
    return -1;
  }
  std::string_view rest = Trim(text);
  // Empty text passes this test and is refused later by parseFromArray, for which 0 bytes are too
  // few.
  if (!rest.empty() && !NextLine(&rest).starts_with(getBeginEncryptedHeader())) {
    HSM_LOG(LOG_ERR, "Corrupted configuration file");
    return -1;
  }
  const std::string end = getEndEncryptedHeader();
  // Stops at the end marker or at the end of the text, whichever comes first. Data cut short is
  // noticed through the lengths in parseFromArray.
  for (std::string_view line; !rest.empty() && (line = Trim(NextLine(&rest))) != end;) {
    if (FromHex(line, &bytes)) continue;
    HSM_LOG(LOG_ERR, "Unable to convert hex to binary. Configurations may be corrupted");
    return -1;
  }
  if (parseFromArray(bytes.data(), bytes.size()) == 0) return 0;
  HSM_LOG(LOG_ERR, "Error parsing configuration file");
  return -1;
}
