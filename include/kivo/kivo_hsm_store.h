// The encrypted file that describes a key store and holds its keys. Part of kivo_hsm.h.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#pragma GCC visibility push(default)

// The plain text of a file is a serialHeader, then records: each a dataHeader and its bytes.
// Numbers are little-endian.
struct serialHeader {
  uint32_t length;
  uint32_t version;
  uint32_t magic;
};

struct dataHeader {
  uint32_t dataLength;
  uint32_t dataType;
};

// What all kinds of store have. The file holds the token's user PIN, encrypted by the site's
// password (conf/tokens/kvohsm.password, 16 bytes, or a default), and the records, encrypted by the
// PIN. Both keys depend on the token's serial number, which is not in the file: set it first.
//
// Nobody may change an object while another thread uses it.
class StoreConfiguration {
 public:
  enum {
    DATA_ENABLE = 4102,
    DATA_CORE_KEK_UUID = 4104,
    DATA_CORE_KEK_CHECKSUM,
    DATA_COMMON_KEK_UUID,
    DATA_COMMON_KEK_CHECKSUM,
    DATA_ENCRYPTED_DIVA_KEY,
    DATA_DIVA_KEY_UUID,
    DATA_DIVA_KEY_CHECKSUM,
    DATA_ENCRYPTED_DARE_KEY,
    DATA_DARE_KEY_UUID,
    DATA_DARE_KEY_CHECKSUM,
  };

  StoreConfiguration();
  virtual ~StoreConfiguration();

  virtual int getPlaintextConfigLength() const;
  virtual int getCurrentConfigurationVersion() const = 0;
  virtual std::string getConfigFileName() const = 0;
  virtual int getNumDataHeader() const;
  virtual uint32_t getMagicNumber() const = 0;
  virtual std::string getBeginEncryptedHeader() const = 0;
  virtual std::string getEndEncryptedHeader() const = 0;

  // Both return 0 or -1. A failed read changes nothing. The old file stays until the new one is on
  // the disk; one that can't be given to the administrator is in place, but the result is -1.
  int readConfigFile();
  int writeConfigFile();
  void setConfigFilePath();

  // The file's content as bytes, getSerializedLength of them. Both return 0 or an errno value.
  int serializeToArray(void* out, int* length);
  int parseFromArray(const void* in, int length);
  int getSerializedLength() const;
  int getStoredConfigurationVersion() const;

  // It is valid when it has both of these.
  bool isValid() const;
  std::string getSerial() const;
  void setSerial(const std::string& serial);
  std::string getUserPin() const;
  void setUserPin(const std::string& userPin);

  bool getEnabled() const;
  void setEnabled(int enabled);
  void setEnabled(const void* bytes, uint32_t length);  // 1 to 4 of them, or nothing changes

  // Identifiers of keys on the token. A null text empties one; no bytes leave it as it is.
  std::string getCoreKekUUID() const;
  void setCoreKekUUID(const char* text);
  void setCoreKekUUID(const void* bytes, uint32_t length);
  std::string getCommonKekUUID() const;
  void setCommonKekUUID(const char* text);
  void setCommonKekUUID(const void* bytes, uint32_t length);
  std::string getDIVAKeyUUID() const;
  void setDivaKeyUUID(const char* text);
  void setDivaKeyUUID(const void* bytes, uint32_t length);
  std::string getDAREKeyUUID() const;
  void setDareKeyUUID(const char* text);
  void setDareKeyUUID(const void* bytes, uint32_t length);

  // The keys, encrypted by gcm_encrypt under the core KEK, and checksums. A getter takes the room
  // in `length` and returns 0 or EINVAL. Setting no bytes removes an item.
  int getEncryptedDIVAKey(void* buffer, uint32_t* length) const;
  void setEncryptedDIVAKey(const void* bytes, uint32_t length);
  uint32_t getEncryptedDIVAKeyLength() const;
  int getEncryptedDareKey(void* buffer, uint32_t* length) const;
  void setEncryptedDareKey(const void* bytes, uint32_t length);
  uint32_t getEncryptedDareKeyLength() const;
  int getCoreKekChecksum(void* buffer, uint32_t* length) const;
  void setCoreKekChecksum(const void* bytes, uint32_t length);
  uint32_t getCoreKekChecksumLength() const;
  int getCommonKekChecksum(void* buffer, uint32_t* length) const;
  void setCommonKekChecksum(const void* bytes, uint32_t length);
  uint32_t getCommonKekChecksumLength() const;
  int getDivaKeyChecksum(void* buffer, uint32_t* length) const;
  void setDivaKeyChecksum(const void* bytes, uint32_t length);
  uint32_t getDivaKeyChecksumLength() const;
  int getDareKeyChecksum(void* buffer, uint32_t* length) const;
  void setDareKeyChecksum(const void* bytes, uint32_t length);
  uint32_t getDareKeyChecksumLength() const;

 protected:
  void initializeAndSetConfigurationHeader();
  static void setSerializedData(uint8_t* buffer, int type, uint32_t length, const void* bytes,
                                uint32_t* offset);
  virtual void setAllSerializedData(uint8_t* buffer, uint32_t* offset) const;
  virtual void processPayloadTypes(const uint8_t* buffer, uint32_t offset, dataHeader header);
  virtual bool isNumberRecord(uint32_t type) const;

  // The records by type. What is replaced or destroyed is wiped.
  const std::string& item(uint32_t type) const;
  uint32_t number(uint32_t type) const;
  void setItem(uint32_t type, const void* bytes, size_t length);
  void setText(uint32_t type, const void* bytes, uint32_t length);
  void setNumber(uint32_t type, const void* bytes, uint32_t length);
  int recordsLength(std::span<const uint32_t> types) const;
  void writeRecords(std::span<const uint32_t> types, uint8_t* buffer, uint32_t* offset) const;

 private:
  int parsePayload(const std::string& payload);

  serialHeader _configurationHeader{};
  std::string _configFilePath;
  std::string _serial;
  std::string _userPin;
  std::map<uint32_t, std::string> _items;
};

// A store whose token keeps its keys in local files.
class FileConfiguration : public StoreConfiguration {
 public:
  FileConfiguration();
  ~FileConfiguration() override;

  int getCurrentConfigurationVersion() const override;
  std::string getConfigFileName() const override;
  uint32_t getMagicNumber() const override;
  std::string getBeginEncryptedHeader() const override;
  std::string getEndEncryptedHeader() const override;
};

enum kmip_version : uint32_t { KMIP_1_0, KMIP_1_1, KMIP_1_2, KMIP_1_3, KMIP_1_4, KMIP_2_0 };

// A store whose token keeps its keys on a KMIP server.
class KMIPConfiguration : public StoreConfiguration {
 public:
  enum {
    DATA_IP = 4097,
    DATA_PORT,
    DATA_CACERT,
    DATA_CLIENTCERT,
    DATA_CLIENTKEY,
    DATA_KMIP_VERSION = 4103,
  };

  KMIPConfiguration();
  ~KMIPConfiguration() override;

  int getPlaintextConfigLength() const override;
  int getCurrentConfigurationVersion() const override;
  std::string getConfigFileName() const override;
  int getNumDataHeader() const override;
  uint32_t getMagicNumber() const override;
  std::string getBeginEncryptedHeader() const override;
  std::string getEndEncryptedHeader() const override;

  // In all that follows, setting no bytes changes nothing.

  // The servers' addresses, with commas between them. The current one is the first.
  void setIp(const std::string& list);
  void setIp(const void* bytes, uint32_t length);
  std::string getIp(uint32_t index) const;
  std::string getCurrentIp() const;
  std::string getIpStr() const;
  int getNumIps() const;
  void removeIp();

  // Removing the port or the version brings the default back: 5696, and 1.1.
  void setPort(const std::string& port);
  void setPort(const void* bytes, uint32_t length);
  std::string getPort() const;
  void removePort();
  void setKMIPVersion(kmip_version version);
  void setKMIPVersion(const void* bytes, uint32_t length);
  kmip_version getKMIPVersion() const;
  void removeKMIPVersion();

  // PEM texts. A getter takes the room in `length`, or tells the length for a null buffer, and
  // returns 0 or EINVAL. A file that can't be read or opened gives -1; writing gives ENOENT if
  // nothing is stored, EIO if it falls short.
  void setCaCert(const void* bytes, uint32_t length);
  int setCaCertFromFile(const char* path);
  int writeCaCertToFile(const char* path) const;
  int getCaCert(void* buffer, uint32_t* length) const;
  void removeCaCert();

  void setClientCert(const void* bytes, uint32_t length);
  int setClientCertFromFile(const char* path);
  int writeClientCertToFile(const char* path) const;
  int getClientCert(void* buffer, uint32_t* length) const;
  void removeClientCert();

  void setClientKey(const void* bytes, uint32_t length);
  int setClientKeyFromFile(const char* path);
  int getClientKey(void* buffer, uint32_t* length) const;
  void removeClientKey();

 protected:
  void setAllSerializedData(uint8_t* buffer, uint32_t* offset) const override;
  void processPayloadTypes(const uint8_t* buffer, uint32_t offset, dataHeader header) override;
  bool isNumberRecord(uint32_t type) const override;

 private:
  std::vector<std::string> _ipList;
};

#pragma GCC visibility pop
