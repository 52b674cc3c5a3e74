// What a tool needs to set up a key store: the PKCS#11 module and its keys, the store's
// configuration, the settings and the log. C++20; the PKCS#11 declarations are p11-kit's.
//
// Paths are below KIVO_HOME. Unless told otherwise, a pointer to a length gives the room of its
// buffer and takes the length written, and an int result is 0 or an errno value.
#pragma once

#include <p11-kit-1/p11-kit/pkcs11.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

#include "kivo_hsm_client.h"
#include "kivo_hsm_store.h"

// OpenSSL's ASN1_TIME, BIO and SSL_CTX.
struct asn1_string_st;
struct bio_st;
struct ssl_ctx_st;

#pragma GCC visibility push(default)

// ---- The log, logs/kivohsm.log. Levels are syslog's: LOG_ERR, LOG_WARNING, LOG_INFO, LOG_DEBUG.

extern "C" {
extern int kivoHSMLogLevel;
[[gnu::format(printf, 7, 8)]] void kivoHSMLog(bool printInfo, bool newLine, int loglevel,
                                              const char* functionName, const char* fileName,
                                              int lineNo, const char* format, ...);
bool setLogLevel(const std::string& loglevel);  // ERROR, WARNING, INFO or DEBUG
}
std::string getLogLevelString(int loglevel);
const char* get_p11_error_string(CK_ULONG p11_error_code);

// ---- The settings, which the module reads too

enum { CONFIG_TYPE_UNSUPPORTED, CONFIG_TYPE_STRING, CONFIG_TYPE_INT, CONFIG_TYPE_BOOL };

class ConfigLoader {
 public:
  virtual ~ConfigLoader();
  virtual bool loadConfiguration() = 0;
  virtual bool storeConfiguration() = 0;
};

// One for the process, and any thread may use it.
class Configuration {
 public:
  static Configuration* i();

  int getType(std::string key);
  std::string getString(std::string key, std::string ifEmpty = "");
  int getInt(std::string key, int ifEmpty = 0);
  bool getBool(std::string key, bool ifEmpty = false);
  void setString(std::string key, std::string value);
  void setInt(std::string key, int value);
  void setBool(std::string key, bool value);

  // Without a loader, the one given last. Reloading forgets what was not stored.
  bool reload();
  bool reload(ConfigLoader* inConfigLoader);
  bool store();
  bool store(ConfigLoader* inConfigLoader);

 private:
  Configuration() = default;

  std::map<std::string, std::string> stringConfiguration;
  std::map<std::string, int> integerConfiguration;
  std::map<std::string, bool> booleanConfiguration;
  ConfigLoader* configLoader = nullptr;
};

// The file of lines "name = value": KIVOHSM_CONF, else ~/.config/softhsm2/softhsm2.conf, else
// /opt/kivo/conf/kivohsm.conf. Storing changes the lines that it has, and adds none.
class SimpleConfigLoader : public ConfigLoader {
 public:
  static SimpleConfigLoader* i();

  bool loadConfiguration() override;
  bool storeConfiguration() override;

 private:
  SimpleConfigLoader() = default;
};

// The backend in effect, "kmip" or "file", by the settings as they were loaded last.
std::string getConfiguredBackend(bool* useAltBackend = nullptr);
// The backend that the file names now, whatever the alternate; empty if it can't be read.
std::string getBackendStoreType();
// Makes it the alternate backend and initialises the module anew, which ends all its sessions.
CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST_PTR p11, std::string newBackend,
                                      bool* hsm_config_changed);

// "1.0" to "1.4". A null text is valid: it asks for none.
std::string getKMIPVersionString(kmip_version v);
int getKMIPVersionEnum(const char* v, kmip_version* version);
bool isValidKMIPVersionString(const char* kmipVersion);

// ---- The module and its token

// Without a name: the first conf/hsm/pkcs11/VENDOR/VERSION/lib*, else lib/libKivoPkcs11_kmip.so.
// Null on failure, with the loader's reason, if any, which holds until the thread's next call.
CK_C_GetFunctionList loadLibrary(const char* module, void** moduleHandle, const char** pErrMsg);
void unloadLibrary(void* moduleHandle);
void* getP11LibraryPtr();

// The slot of that number; else the one whose token has the serial number, the label or both; or
// with `freeToken` the first that is not initialised. The result is a CK_RV.
int findSlot(CK_FUNCTION_LIST_PTR p11, const char* slot, const char* serial, const char* token,
             bool freeToken, CK_SLOT_ID& slotID);
int findSlot(CK_FUNCTION_LIST_PTR p11, const char* slot, const char* serial, const char* token,
             CK_SLOT_ID& slotID);
int findSlot(CK_FUNCTION_LIST_PTR p11, CK_TOKEN_INFO tokenInfo, CK_SLOT_ID& slotID);

// These two look at the first slot only. A serial number needs 17 bytes; the length stays.
bool isTokenInitialized(CK_FUNCTION_LIST_PTR p11);
CK_RV getTokenSerialForSlot0(CK_FUNCTION_LIST_PTR p11, char* tokenSerial, uint32_t* tokenSerialLen);

int validateSOPIN(CK_FUNCTION_LIST_PTR p11, CK_SLOT_ID slotID, const char* soPIN);
bool isServerActive(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, std::string ipAddress);

// Attributes that the default module understands.
inline constexpr CK_ATTRIBUTE_TYPE CKA_VENDOR_SERVER_ADDRESS = 0x8000534F;
inline constexpr CK_ATTRIBUTE_TYPE CKA_VENDOR_SERVER_ACTIVE = 0x80005350;
inline constexpr CK_ATTRIBUTE_TYPE CKA_VENDOR_REKEY_UUID = 0x80005351;

// ---- AES-256 keys on the token
//
// A key's label is "CLUSTER-NAME", and its UUID is its CKA_ID: 1 to 255 characters. A module that
// makes up none needs `inUUID`. Key material needs a buffer of 32 bytes; its length is only
// written. CKR_ATTRIBUTE_VALUE_INVALID tells of a key that is not found, or has no UUID.

CK_RV getKeyMaterialByUUID(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* UUID,
                           void* keyMaterialBuffer, uint32_t* pKeyMaterialBufferLength);
// The length that this writes counts the terminating zero.
CK_RV getAESKeyNameWithCluster(const char* keyName, const char* clusterName,
                               CK_UTF8CHAR_PTR out_key_name, CK_ULONG_PTR out_key_len);
CK_RV getAESKeyUUIDByName(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                          CK_UTF8CHAR_PTR keyName, CK_ULONG keyNameLength, char* outUUID,
                          uint32_t* pOutUUIDLength);
// A search that failed reads "not found" here, too: make no key on its word.
CK_RV getAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                const char* clusterName, char* outUUID, uint32_t* pOutUUIDLength);

// A new key of that name, or with `inRekeyUUID` and nothing else the successor of a key. For these
// two `outUUID` holds 256 bytes, and its length is only written.
CK_RV generateAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                     const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                     char* outUUID, uint32_t* pOutUUIDLength);
CK_RV importAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                    const char* keyName, const char* clusterName,
                                    const void* inKeyBuffer, const char* inUUID, char* outUUID,
                                    uint32_t* pOutUUIDLength, void* keyMaterialBuffer,
                                    uint32_t* pKeyMaterialBufferLength);
CK_RV generateAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                      const char* keyName, const char* clusterName,
                                      const char* inUUID, const char* inRekeyUUID, char* outUUID,
                                      uint32_t* outUUIDLength, void* keyMaterialBuffer,
                                      uint32_t* pKeyMaterialBufferLength);

// These make a key only if a search has shown that there is none of that name.
CK_RV generateOrGetAESKey(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, const char* keyName,
                          const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                          char* outUUID, uint32_t* pOutUUIDLength);
CK_RV generateOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession,
                                           const char* keyName, const char* clusterName,
                                           const char* inUUID, const char* inRekeyUUID,
                                           char* outUUID, uint32_t* pOutUUIDLength,
                                           void* keyMaterialBuffer,
                                           uint32_t* pKeyMaterialBufferLength);
CK_RV generateOrImportOrGetAESKeyAndGetKeyMaterial(
    CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, bool isDare, const char* keyName,
    const char* clusterName, const char* inUUID, const void* existingKeyBuf, char* outUUID,
    uint32_t* pOutUUIDLength, void* keyMaterialBuffer, uint32_t* pKeyMaterialBufferLength);

// ---- What the installation has already

// The keys in conf/diva.key (-1 without it) and conf/dare.master.key (ENOENT). Each needs a buffer
// of 32 bytes; the length is only written.
int getExistingDIVAKey(void* binaryDIVAKeyBuffer, uint32_t* pBinaryDIVAKeyBufferLen);
int getExistingDAREKey(void* binaryDareKeyBuffer, uint32_t* pBinaryDareKeyBufferLen);
// Tells the file's path too, unless the arguments are null.
bool hasExistingDAREKey(char* out_dare_buffer, uint32_t* pDAREKeyPathLen);

int get_current_cluster_name(char* cluster_name, size_t* cluster_name_len);
// The administrator, whom conf/daemon.conf names.
int get_kivo_uid_and_gid(uid_t* pUID, gid_t* pGID);

// ---- TLS 1.2 to a KMIP server. Certificates and keys are PEM texts; the result is 0 or -1.

int load_kmip_cert_chain_from_memory(ssl_ctx_st* context, const void* ca_certificate_bytes,
                                     int64_t ca_certificate_bytes_len);
// The caller frees the context with SSL_CTX_free.
int initialize_KMIP_connection(ssl_ctx_st** pCtx, const void* client_certificate_bytes,
                               int64_t client_certificate_bytes_len, const void* client_key_bytes,
                               int64_t client_key_bytes_len, const void* ca_certificate_bytes,
                               int64_t ca_certificate_bytes_len);
// The server's certificate must come from the CA, and name the host unless that is given as an IP
// address. The handshake may take a minute. The caller frees the stream with BIO_free_all.
int connect_to_KMIP_server(ssl_ctx_st* ctx, bio_st** pBio, const char* server_address,
                           const char* server_port);

// ---- Encryption and certificates

// 32 bytes by PBKDF2 with HMAC-SHA-512 and 10,000 rounds.
int getAESKeyFromPassword(const void* passwd, int passwdLength, const char* salt, void* key,
                          int keyLen);

// AES-256-GCM. The encrypted form is 16 bytes of IV, the cipher text and 16 bytes of tag.
int gcm_encrypt(const void* plaintext, uint32_t plaintext_len, const void* key, void* ciphertext,
                uint32_t* ciphertext_len);
int gcm_decrypt(const void* ciphertext, uint32_t ciphertext_len, const void* key, void* plaintext,
                uint32_t* plaintext_len);
uint32_t gcm_get_encrypted_buffer_length(uint32_t plaintext_len);
uint32_t gcm_get_plaintext_buffer_length(uint32_t ciphertext_len);

// Logs the text, prints OpenSSL's errors to standard error, and returns the code.
int handleErrors(const char* text, int code);

// These two return 0 or -1. The first prints to standard output; the second writes 32 bytes.
int print_certificate(int indent, const char* cert);
int computeSHA256Checksum(const void* inData, int inDataLen, void* outDigest,
                          uint32_t* outDigestLen);
void convert_ASN1TIME_to_string(const asn1_string_st* time, char* buffer, size_t len);
// Whether the file holds one as PEM text, without a pass phrase.
bool is_certificate_valid(const char* path);
bool is_privatekey_valid(const char* path);

// ---- Texts

// With `url`, the alphabet ends in "-_" and full stops pad.
std::string base64_encode(const unsigned char* bytes, uint32_t length, bool url = false);
std::string base64_encode(const std::string& bytes, bool url = false);
std::string base64_encode_pem(const std::string& bytes);
std::string base64_encode_mime(const std::string& bytes);
// Either alphabet, padded, on one line. Throws a const char* for anything else.
std::string base64_decode(const std::string& text);

int binaryToHexadecimal(const void* inBinaryBuffer, int inBinaryLength, char* outBuffer,
                        uint32_t* outBufferLength);
int hexadecimalToBinary(const char* inHexBuffer, void* outBuffer, uint32_t* outBufferLength);
// A null buffer asks for the file's size.
int read_file_to_buffer(const char* path_name, void* buffer, int64_t* buflen);
std::string trim_whitespace(const std::string& line);
bool isValidPortNumber(const char* sPortNumber);

#pragma GCC visibility pop
