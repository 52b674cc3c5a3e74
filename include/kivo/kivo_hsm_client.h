// The cluster's keys, from a key store that a PKCS#11 token protects. kivo_hsm.h sets one up.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

struct _CK_FUNCTION_LIST;

#pragma GCC visibility push(default)

class StoreConfiguration;

enum hsm_key_type : int32_t { HSM_KEY_TYPE_DIVA = 1, HSM_KEY_TYPE_DARE = 2 };
enum hsm_key_src : int32_t { HSM_KEY_SRC_KMIP = 1, HSM_KEY_SRC_FILE = 2 };

// Made for one request, on any thread. It loads the module and reads the store's configuration as
// it is then; the last client unloads the module. Failures are told in logs/kivohsm.log.
class KivoHSMClient {
 public:
  KivoHSMClient();
  KivoHSMClient(const KivoHSMClient&) = delete;
  KivoHSMClient& operator=(const KivoHSMClient&) = delete;
  ~KivoHSMClient();

  // Whether the site has a store, and has enabled it. Both are also true, and getKey then fails,
  // when there is a store that can't be read: the key may be in it.
  bool isFeatureEnabled() const;
  bool doesDareKeyExist() const;

  // `keyBufferLen` gives the room, 32 bytes or more, and takes the key's length. Returns 0, EINVAL,
  // EPERM if the token refuses the PIN, ENOENT if no such key is stored, or EIO.
  [[nodiscard]] int getKey(hsm_key_type key_type, void* keyBuffer, uint32_t* keyBufferLen,
                           hsm_key_src* src);
  [[nodiscard]] int getDivaKey(void* keyBuffer, uint32_t* keyBufferLen, hsm_key_src* src);
  [[nodiscard]] int getDareKey(void* keyBuffer, uint32_t* keyBufferLen, hsm_key_src* src);

  static std::string getHSMKeyTypeString(hsm_key_type key_type);
  static bool isValidKeyType(hsm_key_type key_type);

 private:
  bool initializeHSMifNeeded();
  bool initStoreConfiguration(_CK_FUNCTION_LIST* p11);
  static bool _isFeatureEnabledForStoreConfiguration(const StoreConfiguration* config);
  static void finalizeHSM();

  std::unique_ptr<StoreConfiguration> _hsm_config;  // null without an enabled store
  hsm_key_src _hsm_config_type = HSM_KEY_SRC_KMIP;
  bool _hsm_valid = false;  // false: whether there is an enabled store is not known
};

#pragma GCC visibility pop
