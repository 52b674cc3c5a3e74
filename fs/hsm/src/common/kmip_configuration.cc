/*
 * Holds the settings of a KMIP key store: server addresses, port, protocol version and the PEM
 * texts of the CA certificate, client certificate and client key. Values live as items of the base
 * class StoreConfiguration, keyed by record type, and the address list is also kept split in
 * _ipList. Loading passes a record through processPayloadTypes to the same setters that callers
 * use; saving writes the records of kRecords and then the base's own. The count, the length and
 * the written data must all follow kRecords, or the file would not match its headers.
 */
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "fs/common/files.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/utils.h"

using namespace kivo::fs::hsm;

namespace {

using Kmip = KMIPConfiguration;

constexpr char kSource[] = "fs/hsm/src/common/KMIPConfiguration";

// In the order of the file, before those of all stores.
constexpr uint32_t kRecords[] = {Kmip::DATA_IP,        Kmip::DATA_PORT,
                                 Kmip::DATA_CACERT,    Kmip::DATA_CLIENTCERT,
                                 Kmip::DATA_CLIENTKEY, Kmip::DATA_KMIP_VERSION};

// What the log calls a certificate or key.
struct PemTexts {
  // Used in mid-sentence, whereas subject opens one and shortRead is followed by the two sizes, as
  // in "Error reading client key: expected 1704 bytes, read 0 bytes".
  const char* name;
  const char* subject;
  const char* shortRead;
};

constexpr PemTexts kCaCert{"CA certificate", "CA certificate",
                           "Error reading KMIP CA certificate: Expected"};
constexpr PemTexts kClientCert{"client certificate", "Client certificate", "Expected"};
constexpr PemTexts kClientKey{"client key", "Client key", "Error reading client key: expected"};

// Works in two calls: with a null buffer it only reports the size, with a buffer it also copies.
// On entry *length is then the capacity, on return the size of the PEM text. An item that is not
// set gives 0 and a length of zero.
int GetPem(const char* function, const PemTexts& texts, const std::string& pem, void* buffer,
           uint32_t* length) {
  if (!length) {
    HSM_LOG_AS(function, LOG_ERR, "%s length cannot be NULL", texts.subject);
    return EINVAL;
  }
  if (buffer && *length < pem.size()) {
    HSM_LOG_AS(function, LOG_ERR, "Buffer too small. Expected %zu, actual %u", pem.size(), *length);
    return EINVAL;
  }
  // Clears the whole capacity before copying: 1200 bytes of PEM in a buffer of 4096 leave 2896
  // zeros behind them. A buffer of exactly the PEM's size gets no terminating zero, so callers
  // must go by *length.
  if (buffer) pem.copy(static_cast<char*>(memset(buffer, 0, *length)), pem.size());
  *length = pem.size();
  return 0;
}

bool ReadPem(const char* function, const PemTexts& texts, const char* path, Secret* pem) {
  struct stat status;
  // The size from stat serves only the message about a short read, and the later access call only
  // picks between two messages; neither decides whether the read succeeded.
  if (!path || stat(path, &status) != 0) {
    HSM_LOG_AS(function, LOG_ERR, "KMIP %s file %s does not exist", texts.name, path ? path : "");
  } else if (kivo::fs::ReadFile(path, pem) == 0) {
    return true;
  } else if (access(path, R_OK) != 0) {
    HSM_LOG_AS(function, LOG_ERR, "Unable to open KMIP %s file", texts.name);
  } else {
    HSM_LOG_AS(function, LOG_ERR, "%s %lu bytes, read %lu bytes", texts.shortRead, status.st_size,
               pem->size());
  }
  return false;
}

// Returns 0, ENOENT if there is nothing to write, -1 if the file can't be opened, or EIO. The
// empty check comes before fopen, which would otherwise truncate an existing file for nothing.
int WritePem(const char* function, const PemTexts& texts, const std::string& pem,
             const char* path) {
  if (pem.empty()) return ENOENT;
  FILE* file = path ? fopen(path, "we") : nullptr;
  if (!file) {
    HSM_LOG_AS(function, LOG_ERR, "Unable to open KMIP %s file for writing", texts.name);
    return -1;
  }
  const bool written = fwrite(pem.data(), pem.size(), 1, file) == 1;
  // fclose flushes what fwrite only buffered, so a full disk may show up no earlier than here. It
  // runs first in the condition so that the file is closed even after a failed write.
  if (fclose(file) == 0 && written) return 0;
  HSM_LOG_AS(function, LOG_ERR, "Error writing KMIP %s to file %s", texts.name, path);
  return EIO;
}

// Stops at the first zero byte or at length, whichever comes first, so the input needs no
// terminator: the three bytes 'a', 0, 'b' give "a".
std::string UpToZero(const void* bytes, uint32_t length) {
  const char* text = static_cast<const char*>(bytes);
  return {text, strnlen(text, length)};
}

}  // namespace

// Creates the six records empty, then gives port and version their defaults, which the remove
// methods double as. The address list starts with no entries.
Kmip::KMIPConfiguration() {
  for (const uint32_t type : kRecords) setItem(type, nullptr, 0);
  removePort();
  removeKMIPVersion();
}

Kmip::~KMIPConfiguration() = default;

int Kmip::getCurrentConfigurationVersion() const { return 1; }
std::string Kmip::getConfigFileName() const { return "/conf/tokens/kvohsm.conf"; }
uint32_t Kmip::getMagicNumber() const { return 0x348F2791; }

std::string Kmip::getBeginEncryptedHeader() const {
  return "-----BEGIN ENCRYPTED KMIP CONFIGURATION-----";
}

std::string Kmip::getEndEncryptedHeader() const {
  return "-----END ENCRYPTED KMIP CONFIGURATION-----";
}

int Kmip::getNumDataHeader() const {
  return StoreConfiguration::getNumDataHeader() + std::size(kRecords);
}

int Kmip::getPlaintextConfigLength() const {
  return StoreConfiguration::getPlaintextConfigLength() + recordsLength(kRecords);
}

void Kmip::setAllSerializedData(uint8_t* buffer, uint32_t* offset) const {
  writeRecords(kRecords, buffer, offset);
  StoreConfiguration::setAllSerializedData(buffer, offset);
}

bool Kmip::isNumberRecord(uint32_t type) const {
  return type == DATA_KMIP_VERSION || StoreConfiguration::isNumberRecord(type);
}

// The caller must make sure that dataLength bytes follow offset. A record of length zero leaves
// addresses and PEM texts as they were, because their setters ignore it.
void Kmip::processPayloadTypes(const uint8_t* buffer, uint32_t offset, dataHeader header) {
  const uint8_t* bytes = buffer + offset;
  switch (header.dataType) {
    case DATA_IP:
      return setIp(bytes, header.dataLength);
    case DATA_PORT:
      return setPort(bytes, header.dataLength);
    case DATA_CACERT:
      return setCaCert(bytes, header.dataLength);
    case DATA_CLIENTCERT:
      return setClientCert(bytes, header.dataLength);
    case DATA_CLIENTKEY:
      return setClientKey(bytes, header.dataLength);
    case DATA_KMIP_VERSION:
      return setKMIPVersion(bytes, header.dataLength);
    default:
      // The base adds the offset itself, so it gets the buffer and not the advanced pointer.
      return StoreConfiguration::processPayloadTypes(buffer, offset, header);
  }
}

// Empty entries count, also in an empty list.
void Kmip::setIp(const std::string& list) {
  setItem(DATA_IP, list.data(), list.size());
  _ipList.clear();
  for (size_t start = 0, end; start <= list.size(); start = end + 1) {
    end = std::min(list.find(',', start), list.size());
    _ipList.push_back(trim_whitespace(list.substr(start, end - start)));
  }
}

void Kmip::setIp(const void* bytes, uint32_t length) {
  if (bytes && length > 0) setIp(UpToZero(bytes, length));
}

// Not the same as setting an empty list: getNumIps gives 0 afterwards, but 1 after setIp("").
void Kmip::removeIp() {
  setItem(DATA_IP, nullptr, 0);
  _ipList.clear();
}

std::string Kmip::getIp(uint32_t index) const {
  return index < _ipList.size() ? _ipList[index] : "";
}
std::string Kmip::getCurrentIp() const { return getIp(0); }
std::string Kmip::getIpStr() const { return item(DATA_IP); }
int Kmip::getNumIps() const { return _ipList.size(); }

void Kmip::setPort(const std::string& port) { setItem(DATA_PORT, port.data(), port.size()); }
void Kmip::setPort(const void* bytes, uint32_t length) { setText(DATA_PORT, bytes, length); }
std::string Kmip::getPort() const { return item(DATA_PORT); }
// Puts back the port registered for KMIP instead of leaving the record empty.
void Kmip::removePort() { setPort("5696"); }

void Kmip::setKMIPVersion(const void* bytes, uint32_t length) {
  setNumber(DATA_KMIP_VERSION, bytes, length);
}

void Kmip::setKMIPVersion(kmip_version version) { setKMIPVersion(&version, sizeof version); }
kmip_version Kmip::getKMIPVersion() const { return kmip_version{number(DATA_KMIP_VERSION)}; }
void Kmip::removeKMIPVersion() { setKMIPVersion(KMIP_1_1); }

// Defines the five methods of one PEM item; the name also selects the log texts, so CaCert needs a
// kCaCert. An empty value does not clear the item, only the remove method does. __func__ expands
// inside the generated method, so the log shows names such as setCaCertFromFile.
#define PEM_ITEM(name, type)                                      \
  void Kmip::set##name(const void* bytes, uint32_t length) {      \
    if (length > 0) setItem(type, bytes, length);                 \
  }                                                               \
  int Kmip::set##name##FromFile(const char* path) {               \
    Secret pem;                                                   \
    if (!ReadPem(__func__, k##name, path, &pem)) return -1;       \
    set##name(pem.data(), pem.size());                            \
    return 0;                                                     \
  }                                                               \
  int Kmip::get##name(void* buffer, uint32_t* length) const {     \
    return GetPem(__func__, k##name, item(type), buffer, length); \
  }                                                               \
  void Kmip::remove##name() { setItem(type, nullptr, 0); }

PEM_ITEM(CaCert, DATA_CACERT)
PEM_ITEM(ClientCert, DATA_CLIENTCERT)
PEM_ITEM(ClientKey, DATA_CLIENTKEY)

int Kmip::writeCaCertToFile(const char* path) const {
  return WritePem(__func__, kCaCert, item(DATA_CACERT), path);
}

int Kmip::writeClientCertToFile(const char* path) const {
  const std::string& pem = item(DATA_CLIENTCERT);
  const int err = WritePem(__func__, kClientCert, pem, path);
  if (err == 0) HSM_LOG(LOG_ERR, "Wrote %zu bytes to client certificate file %s", pem.size(), path);
  return err;
}
