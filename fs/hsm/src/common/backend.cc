/*
 * Chooses the backend that the PKCS#11 module works with, through the one Configuration and its
 * settings file, and turns KMIP versions from text to number and back. getConfiguredBackend
 * answers from the settings in memory, while getBackendStoreType reloads them first. A switch sets
 * the alternate backend, stores and reloads the settings, checks the outcome and restarts the
 * module. RestoreBackend turns the alternate off again in the file, without a restart.
 */
#include "fs/hsm/src/common/backend.h"

#include <cerrno>

#include "fs/hsm/src/common/log.h"

namespace {

constexpr char kSource[] = "fs/hsm/src/common/p11utils";
constexpr char kBackend[] = "objectstore.backend";
constexpr char kAltBackend[] = "objectstore.altbackend";
constexpr char kUseAltBackend[] = "objectstore.usealtbackend";

constexpr std::string_view kVersionTexts[] = {"1.0", "1.1", "1.2", "1.3", "1.4"};

}  // namespace

namespace kivo::fs::hsm {

bool ReloadSettings(const char* function) {
  if (Configuration::i()->reload(SimpleConfigLoader::i())) return true;
  HSM_LOG_AS(function, LOG_ERR, "Could not load the kivohsm configuration file");
  return false;
}

void RestoreBackend() {
  std::lock_guard lock(g_settingsMutex);
  // To store settings that were not loaded would empty every line.
  if (!ReloadSettings("finalizeHSM")) return;
  Configuration::i()->setBool(kUseAltBackend, false);
  // Both log their failure, and there is nothing more to do about it.
  Configuration::i()->store(SimpleConfigLoader::i());
  (void)ReloadSettings("finalizeHSM");
}

}  // namespace kivo::fs::hsm

// The alternate backend counts while its switch is on, else the main one; either is "kmip" if the
// settings lack it.
std::string getConfiguredBackend(bool* useAltBackend) {
  const std::string backend = Configuration::i()->getString(kBackend, "kmip");
  const bool useAlt = Configuration::i()->getBool(kUseAltBackend, false);
  if (useAltBackend) *useAltBackend = useAlt;
  return useAlt ? Configuration::i()->getString(kAltBackend, "kmip") : backend;
}

// Names the main backend even while the alternate is in use. An empty text means that the settings
// could not be loaded.
std::string getBackendStoreType() {
  if (!Configuration::i()->reload(SimpleConfigLoader::i())) return "";
  return Configuration::i()->getString(kBackend, "kmip");
}

// Sets *hsm_config_changed when it alters the settings and never clears it, so the caller must
// initialise it. It stays set when a later step fails, which tells the caller that there is
// something to restore.
CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST_PTR p11, std::string newBackend,
                                      bool* hsm_config_changed) {
  if (!p11 || !hsm_config_changed) return CKR_ARGUMENTS_BAD;
  std::unique_lock lock(kivo::fs::hsm::g_settingsMutex);
  bool useAlt;
  const std::string current = getConfiguredBackend(&useAlt);
  if (current == newBackend) return CKR_OK;
  HSM_LOG(LOG_INFO, "Current backend store type is %s. Setting alternate backend to %s",
          current.c_str(), newBackend.c_str());
  Configuration::i()->setBool(kUseAltBackend, true);
  if (!newBackend.empty()) Configuration::i()->setString(kAltBackend, newBackend);
  // An empty newBackend keeps the alternate's name and just turns it on. If it was on already,
  // nothing changes, and the module is not restarted unless the flag came in as true.
  if (!useAlt || !newBackend.empty()) *hsm_config_changed = true;
  if (!*hsm_config_changed) return CKR_OK;

  // What counts is what the module will read. The file may lack the lines, or be read-only.
  Configuration::i()->store(SimpleConfigLoader::i());
  if (!kivo::fs::hsm::ReloadSettings(__func__)) return CKR_GENERAL_ERROR;
  if (!newBackend.empty() && getConfiguredBackend() != newBackend) {
    HSM_LOG(LOG_ERR,
            "Unable to switch the backend to %s: the configuration file must be writable and set "
            "%s and %s",
            newBackend.c_str(), kUseAltBackend, kAltBackend);
    return CKR_GENERAL_ERROR;
  }
  // The settings are stored and checked by now, so other threads may use them while the module
  // restarts.
  lock.unlock();
  // Its result is not looked at: whether the module is usable shows in C_Initialize, whose code is
  // returned.
  p11->C_Finalize(nullptr);
  const CK_RV rv = p11->C_Initialize(nullptr);
  if (rv != CKR_OK) HSM_LOG(LOG_ERR, "Error initializing PKCS#11 library: %lu", rv);
  return rv;
}

std::string getKMIPVersionString(kmip_version v) {
  // A version past the table, such as KMIP_2_0, gives an empty text.
  return std::string(v < std::size(kVersionTexts) ? kVersionTexts[v] : "");
}

int getKMIPVersionEnum(const char* v, kmip_version* version) {
  // A null argument ends the loop before its first round and so gives EINVAL. *version is written
  // on a match and otherwise left alone.
  for (uint32_t i = 0; v && version && i < std::size(kVersionTexts); i++) {
    if (kVersionTexts[i] != v) continue;
    *version = static_cast<kmip_version>(i);
    return 0;
  }
  return EINVAL;
}

// Null passes as valid, unlike in getKMIPVersionEnum, so a version that was not given needs no
// check by the caller.
bool isValidKMIPVersionString(const char* kmipVersion) {
  kmip_version version;
  return !kmipVersion || getKMIPVersionEnum(kmipVersion, &version) == 0;
}
