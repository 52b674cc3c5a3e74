/*
 * Keeps the settings in memory, in one map for each of the types string, int and bool, and fills
 * or saves them through a ConfigLoader. One mutex guards the maps and the loader pointer. It has
 * to be recursive: reload and store hold it while the loader calls the getters and setters, which
 * lock it again.
 */
#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/log.h"

using kivo::fs::hsm::g_settingsMutex;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/Configuration";

// A loader asks getType, and so this table, which map a name belongs to. The getters and setters
// do not consult it.
constexpr std::pair<std::string_view, int> valid_config[] = {
    {"directories.tokendir", CONFIG_TYPE_STRING},   {"objectstore.backend", CONFIG_TYPE_STRING},
    {"objectstore.altbackend", CONFIG_TYPE_STRING}, {"objectstore.usealtbackend", CONFIG_TYPE_BOOL},
    {"objectstore.type", CONFIG_TYPE_STRING},       {"log.level", CONFIG_TYPE_STRING},
    {"slots.removable", CONFIG_TYPE_BOOL},          {"slots.mechanisms", CONFIG_TYPE_STRING},
    {"token.kmip.retry.interval", CONFIG_TYPE_INT}, {"token.kmip.retry.attempts", CONFIG_TYPE_INT},
    {"token.kmip.read.timeout", CONFIG_TYPE_INT},
};

std::string Text(const std::string& text) { return text; }
std::string Text(int number) { return std::to_string(number); }
std::string Text(bool flag) { return flag ? "true" : "false"; }

// Returns a copy, which stays good after the lock is gone. The default is not stored, so each call
// for a missing key logs the warning again. `function` makes that line carry the getter's name.
template <class Value>
Value Get(const char* function, const std::map<std::string, Value>& settings,
          const std::string& key, const Value& ifEmpty) {
  std::lock_guard lock(g_settingsMutex);
  if (const auto found = settings.find(key); found != settings.end()) return found->second;
  HSM_LOG_AS(function, LOG_WARNING, "Missing %s in configuration. Using default value: %s",
             key.c_str(), Text(ifEmpty).c_str());
  return ifEmpty;
}

template <class Value>
void Set(std::map<std::string, Value>* settings, const std::string& key, const Value& value) {
  std::lock_guard lock(g_settingsMutex);
  (*settings)[key] = value;
}

}  // namespace

ConfigLoader::~ConfigLoader() = default;

Configuration* Configuration::i() {
  static Configuration* const instance = new Configuration;  // threads may outlive main
  return instance;
}

int Configuration::getType(std::string key) {
  for (const auto& [name, type] : valid_config) {
    if (name == key) return type;
  }
  return CONFIG_TYPE_UNSUPPORTED;
}

std::string Configuration::getString(std::string key, std::string ifEmpty) {
  return Get(__func__, stringConfiguration, key, ifEmpty);
}

int Configuration::getInt(std::string key, int ifEmpty) {
  return Get(__func__, integerConfiguration, key, ifEmpty);
}

bool Configuration::getBool(std::string key, bool ifEmpty) {
  return Get(__func__, booleanConfiguration, key, ifEmpty);
}

void Configuration::setString(std::string key, std::string value) {
  Set(&stringConfiguration, key, value);
}

void Configuration::setInt(std::string key, int value) { Set(&integerConfiguration, key, value); }

void Configuration::setBool(std::string key, bool value) { Set(&booleanConfiguration, key, value); }

// Without a loader the old settings stay. With one they are cleared first, so after a failed load
// the getters fall back to their defaults for whatever was not set. Holding the lock throughout
// keeps other threads from seeing the maps half filled.
bool Configuration::reload() {
  std::lock_guard lock(g_settingsMutex);
  if (!configLoader) return false;
  stringConfiguration.clear();
  integerConfiguration.clear();
  booleanConfiguration.clear();
  if (configLoader->loadConfiguration()) return true;
  HSM_LOG(LOG_ERR, "Failed to load the configuration");
  return false;
}

// The pointer is kept even if the load fails, and later calls without an argument use it, so the
// loader must live on.
bool Configuration::reload(ConfigLoader* inConfigLoader) {
  std::lock_guard lock(g_settingsMutex);
  configLoader = inConfigLoader;
  return reload();
}

bool Configuration::store() {
  std::lock_guard lock(g_settingsMutex);
  if (!configLoader) return false;
  if (configLoader->storeConfiguration()) return true;
  HSM_LOG(LOG_ERR, "Failed to store the configuration");
  return false;
}

bool Configuration::store(ConfigLoader* inConfigLoader) {
  std::lock_guard lock(g_settingsMutex);
  configLoader = inConfigLoader;
  return store();
}
