// Access to a hardware security module (HSM) that keeps the cluster's keys. This build has none:
// keys come from files and from the location service.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>

namespace kivo::fs {

enum hsm_key_src { HSM_KEY_SRC_KMIP = 1, HSM_KEY_SRC_FILE = 2 };

class KivoHSMClient {
 public:
  bool isFeatureEnabled() const { return false; }
  bool doesDareKeyExist() const { return false; }

  // Both take the room for the key and return its length.
  [[nodiscard]] int getDivaKey(uint8_t*, size_t*, hsm_key_src*) { return EIO; }
  [[nodiscard]] int getDareKey(uint8_t*, size_t*, hsm_key_src*) { return EIO; }
};

}  // namespace kivo::fs
