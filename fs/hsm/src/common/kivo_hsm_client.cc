#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <thread>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/unique_fd.h"
#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/token.h"

using namespace kivo::fs::hsm;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/kivo_hsm_client";

// The module, which all clients share.
struct Module {
  int clients = 0;
  void* handle = nullptr;
  CK_FUNCTION_LIST_PTR p11 = nullptr;
  bool ready = false;  // initialised
  bool ours = false;   // and not by the host program, whose sessions would end with C_Finalize
  bool backendChanged = false;
  CK_SLOT_ID slot = 0;
};

std::string PathOf(const StoreConfiguration& store) {
  return kivo::fs::InstallPath(store.getConfigFileName());
}
std::array<std::string, 2> StorePaths() {
  return {PathOf(KMIPConfiguration()), PathOf(FileConfiguration())};
}

// Keeps processes apart. They switch the backend in one settings file, and a module must come up
// while that names its own. And a login writes the token's file anew: a module that comes up
// meanwhile may find no token. They lock the store, which nobody can open but its owner and root:
// no other user can hold them up. Whoever can't have the lock goes on without it.
class StoreLock {
 public:
  StoreLock() {
    for (const std::string& path : StorePaths()) {
      if (!store_) store_.Reset(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    }
    using namespace std::chrono_literals;
    const auto limit = std::chrono::steady_clock::now() + 10s;
    while (store_ && flock(store_.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK &&
           std::chrono::steady_clock::now() < limit) {
      std::this_thread::sleep_for(5ms);
    }
  }
  // To close it is not enough: a child that the program has forked meanwhile has it, too.
  ~StoreLock() { flock(store_.get(), LOCK_UN); }

 private:
  kivo::fs::UniqueFd store_;
};

// Guards g_module, and is held over every call to the module, which is not asked to serve threads.
constinit std::mutex g_moduleMutex;
constinit Module g_module;

void UnloadModule() {
  if (g_module.ours) g_module.p11->C_Finalize(nullptr);
  unloadLibrary(std::exchange(g_module.handle, nullptr));
  g_module.p11 = nullptr;
  g_module.ready = g_module.ours = false;
}

bool StartModule() {
  constexpr char kFunction[] = "initializeHSMifNeeded";
  CK_RV rv = CKR_OK;
  if (!g_module.handle) {
    const char* reason = "no module found";
    const CK_C_GetFunctionList getFunctionList = loadLibrary(nullptr, &g_module.handle, &reason);
    if (!getFunctionList) {
      HSM_LOG_AS(kFunction, LOG_ERR, "Error loading PKCS#11 library: %s", reason);
      return false;
    }
    rv = getFunctionList(&g_module.p11);
    if (rv == CKR_OK && !g_module.p11) rv = CKR_GENERAL_ERROR;
  }
  if (rv == CKR_OK) rv = g_module.p11->C_Initialize(nullptr);
  g_module.ours |= rv == CKR_OK;
  g_module.ready = rv == CKR_OK || rv == CKR_CRYPTOKI_ALREADY_INITIALIZED;
  if (g_module.ready) return true;
  HSM_LOG_AS(kFunction, LOG_ERR, "Error initializing PKCS#11 library: %lu", rv);
  UnloadModule();
  return false;
}

bool SelectSlot(const char* serial) {
  CK_SLOT_ID slot;
  if (findSlot(g_module.p11, nullptr, serial, nullptr, false, slot) == 0) {
    g_module.slot = slot;
    return true;
  }
  HSM_LOG_AS("initStoreConfiguration", LOG_INFO, "Unable to find slot with serial %s", serial);
  return false;
}

bool SelectBackend(const char* backend, const char* serial) {
  if (getConfiguredBackend() == backend) return true;
  if (!g_module.ours) {
    HSM_LOG_AS("initStoreConfiguration", LOG_ERR,
               "Unable to switch the backend to %s: the program uses the PKCS#11 library itself",
               backend);
    return false;
  }
  // A failure may leave the module finalised: the next client sees to that.
  g_module.ready =
      changeConfiguredBackendIfNeeded(g_module.p11, backend, &g_module.backendChanged) == CKR_OK;
  return g_module.ready && SelectSlot(serial);
}

int ReadCoreKek(const StoreConfiguration& config, const char* storeName, Secret* kek) {
  constexpr char kFunction[] = "getKey";
  std::lock_guard lock(g_moduleMutex);
  OwnSession session(g_module.p11);
  if (CK_RV rv = g_module.p11 ? session.Open(g_module.slot) : CKR_CRYPTOKI_NOT_INITIALIZED) {
    HSM_LOG_AS(kFunction, LOG_ERR, "Slot %lu failed to open a session (error:%lx)", g_module.slot,
               rv);
    return EIO;
  }
  const auto logIn = [&] {
    const StoreLock store;
    return session.Login(CKU_USER, Secret(config.getUserPin()));
  };
  // A login is the whole process's. If the host program has made it, it stays.
  if (CK_RV rv = logIn(); rv != CKR_OK && rv != CKR_USER_ALREADY_LOGGED_IN) {
    HSM_LOG_AS(kFunction, LOG_ERR,
               "Unable to log in to token. Store configuration may be corrupted");
    return EPERM;
  }
  const std::string uuid = config.getCoreKekUUID();
  HSM_LOG_AS(kFunction, LOG_INFO, "Obtained core KEK UUID %s from %s store configuration",
             uuid.c_str(), storeName);
  uint32_t length;
  if (CK_RV rv = getKeyMaterialByUUID(g_module.p11, session.handle(), uuid.c_str(), kek->data(),
                                      &length)) {
    HSM_LOG_RV(kFunction, LOG_ERR, rv, "Error obtaining Core KEK from HSM");
    return EIO;
  }
  return 0;
}

std::string EncryptedKey(const StoreConfiguration& config, hsm_key_type type) {
  const bool dare = type == HSM_KEY_TYPE_DARE;
  uint32_t length = dare ? config.getEncryptedDareKeyLength() : config.getEncryptedDIVAKeyLength();
  std::string sealed(length, '\0');  // so there is room, and neither call can fail
  dare ? config.getEncryptedDareKey(sealed.data(), &length)
       : config.getEncryptedDIVAKey(sealed.data(), &length);
  return sealed;
}

// What can't be looked at may be there.
bool Exists(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 || errno != ENOENT;
}

}  // namespace

KivoHSMClient::KivoHSMClient() {
  std::lock_guard lock(g_moduleMutex);
  g_module.clients++;
  _hsm_valid = initializeHSMifNeeded();
  if (_hsm_valid || _hsm_config) return;
  // A store that could not be read may hold the key all the same.
  std::string stores;
  for (const std::string& path : StorePaths()) {
    if (Exists(path)) stores += " " + path;
  }
  _hsm_valid = stores.empty();
  if (_hsm_valid) return;
  HSM_LOG(LOG_ERR, "No key file is read, because a key store exists and can't be read:%s",
          stores.c_str());
}

KivoHSMClient::~KivoHSMClient() {
  std::lock_guard lock(g_moduleMutex);
  if (--g_module.clients == 0) finalizeHSM();
}

bool KivoHSMClient::initializeHSMifNeeded() {
  std::string report;
  const int err = ossl::OsslDyn::init(&report);
  HSM_LOG(err == 0 ? LOG_DEBUG : LOG_ERR, "%s", report.c_str());
  if (err != 0) return false;
  [[maybe_unused]] static const int sslInitialized = ossl::OPENSSL_init_ssl(0, nullptr);
  const StoreLock store;
  return (g_module.ready || StartModule()) && initStoreConfiguration(g_module.p11);
}

bool KivoHSMClient::initStoreConfiguration(CK_FUNCTION_LIST_PTR p11) {
  if (!isTokenInitialized(p11)) {
    HSM_LOG(LOG_DEBUG, "PKCS#11 token is not yet initialized. Skipping store configuration");
    return false;
  }
  char serial[17] = "";
  uint32_t length = sizeof serial;
  if (getTokenSerialForSlot0(p11, serial, &length) != CKR_OK) {
    HSM_LOG(LOG_INFO, "Unable to obtain token serial number");
    return false;
  }
  if (!SelectSlot(serial) || !ReloadSettings(__func__)) return false;

  bool areRead = true;
  for (const hsm_key_src kind : {HSM_KEY_SRC_KMIP, HSM_KEY_SRC_FILE}) {
    const bool kmip = kind == HSM_KEY_SRC_KMIP;
    std::unique_ptr<StoreConfiguration> config;
    if (kmip) {
      config = std::make_unique<KMIPConfiguration>();
    } else {
      config = std::make_unique<FileConfiguration>();
    }
    config->setSerial(serial);
    if (config->readConfigFile() != 0) areRead &= !Exists(PathOf(*config));  // it stays invalid
    if (!_isFeatureEnabledForStoreConfiguration(config.get())) continue;
    // It stays enabled if the switch fails, so that nobody falls back to a key file.
    _hsm_config = std::move(config);
    _hsm_config_type = kind;
    return SelectBackend(kmip ? "kmip" : "file", serial);
  }
  return areRead;
}

bool KivoHSMClient::_isFeatureEnabledForStoreConfiguration(const StoreConfiguration* config) {
  if (config->isValid()) return config->getEnabled();
  HSM_LOG(LOG_INFO, "Invalid or corrupted store configuration");
  return false;
}

void KivoHSMClient::finalizeHSM() {
  UnloadModule();
  if (!std::exchange(g_module.backendChanged, false)) return;
  const StoreLock store;
  RestoreBackend();
}

bool KivoHSMClient::isFeatureEnabled() const { return _hsm_config || !_hsm_valid; }

bool KivoHSMClient::doesDareKeyExist() const {
  return _hsm_config ? _hsm_config->getEncryptedDareKeyLength() != 0 : !_hsm_valid;
}

int KivoHSMClient::getKey(hsm_key_type key_type, void* keyBuffer, uint32_t* keyBufferLen,
                          hsm_key_src* src) {
  if (!isValidKeyType(key_type) || !keyBuffer || !keyBufferLen || *keyBufferLen < kKeySize)
    return EINVAL;
  if (!_hsm_config) return EIO;
  Secret kek(kKeySize);
  if (int err =
          ReadCoreKek(*_hsm_config, _hsm_config_type == HSM_KEY_SRC_KMIP ? "KMIP" : "file", &kek))
    return err;

  const std::string name = getHSMKeyTypeString(key_type),
                    sealed = EncryptedKey(*_hsm_config, key_type);
  if (sealed.empty()) {
    HSM_LOG(LOG_INFO, "%s key not found", name.c_str());
    *keyBufferLen = 0;
    return ENOENT;
  }
  uint32_t length = kKeySize;
  memset(keyBuffer, 0, length);
  if (gcm_decrypt(sealed.data(), sealed.size(), kek.data(), keyBuffer, &length) != 0) {
    HSM_LOG(LOG_ERR, "Unable to decrypt %s key using Core KEK %s", name.c_str(),
            _hsm_config->getCoreKekUUID().c_str());
    return EIO;
  }
  HSM_LOG(LOG_INFO, "Successfully obtained %s key (length %u)", name.c_str(), length);
  *keyBufferLen = length;
  if (src) *src = _hsm_config_type;
  return 0;
}

int KivoHSMClient::getDivaKey(void* keyBuffer, uint32_t* keyBufferLen, hsm_key_src* src) {
  return getKey(HSM_KEY_TYPE_DIVA, keyBuffer, keyBufferLen, src);
}

int KivoHSMClient::getDareKey(void* keyBuffer, uint32_t* keyBufferLen, hsm_key_src* src) {
  return getKey(HSM_KEY_TYPE_DARE, keyBuffer, keyBufferLen, src);
}

std::string KivoHSMClient::getHSMKeyTypeString(hsm_key_type key_type) {
  if (!isValidKeyType(key_type)) return std::to_string(key_type);
  return key_type == HSM_KEY_TYPE_DIVA ? "DIVA" : "DARE";
}

bool KivoHSMClient::isValidKeyType(hsm_key_type key_type) {
  return key_type == HSM_KEY_TYPE_DIVA || key_type == HSM_KEY_TYPE_DARE;
}
