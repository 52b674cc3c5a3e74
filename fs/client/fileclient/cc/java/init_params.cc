/*
 * Copies the settings in a Java object into KivClientInitParams. SettingsFields looks the fields
 * up by name when it is constructed and keeps one reader for each, a closure that knows the field
 * and the member it fills. ReadInitParams then runs all readers over the object.
 */
#include "fs/client/fileclient/cc/java/init_params.h"

#include <functional>
#include <vector>

#include "fs/jni/strings.h"

namespace kivo::fs::java {
namespace {

using Params = KivClientInitParams;

// Each field has the name of its member. Numbers of any width are ints. A class of another version
// may lack some, whose defaults then count.
struct SettingsFields : Handles<SettingsFields, Settings> {
  using Handles::Handles;
  using Reader = std::function<void(Env&, Settings, Params*)>;

  // T alone decides how a field is looked up and read: a string as text, a bool as jboolean,
  // anything else as jint with a cast to T.
  template <class T>
  Reader ReaderOf(const char* name, T Params::* member) {
    constexpr bool kIsText = std::is_same_v<T, std::string>;
    using Number = std::conditional_t<std::is_same_v<T, bool>, jboolean, jint>;
    const std::string missing =
        std::string("KivClientInitParams: Unable to get ") + name + " fieldID from Java";
    const Field<std::conditional_t<kIsText, jstring, Number>> field(this, name, missing.c_str());
    if (!field) {
      // Clears the failed lookup, so that the fields after it can still be looked up. The empty
      // reader leaves the member as it is.
      env_->Forgive();
      return [](Env&, Settings, Params*) {};
    }
    // Captures by copy, because the reader is run long after these locals are gone.
    return [=](Env& env, Settings settings, Params* params) {
      if constexpr (kIsText) {
        params->*member = jni::Chars(env, field.Get(env, settings));
      } else {
        params->*member = static_cast<T>(field.Get(env, settings));
      }
    };
  }

// SETTING(hardMount) becomes ReaderOf("hardMount", &Params::hardMount), so a member renamed on one
// side only is no longer filled.
#define SETTING(name) ReaderOf(#name, &Params::name)
  // Built by calls to a member function during construction, which works because the base class
  // with env_ is ready before the members.
  const std::vector<Reader> readers = {
      SETTING(allTrace),
      SETTING(aggregateWrites),
      SETTING(dbPutBufSize),
      SETTING(dbPutThresholdMB),
      SETTING(dbPutThresholdSec),
      SETTING(dbTableSchemaTTLMillis),
      SETTING(dbTabletMapTTLMillis),
      SETTING(dbTableCacheMaxLruSizeMB),
      SETTING(dbTableCacheMaxSizeMB),
      SETTING(disableLocalIO),
      SETTING(rpcServerSelectFuncType),
      SETTING(memPoolSize),
      SETTING(numWriters),
      SETTING(tabletLruLimitKB),
      SETTING(readBuffering),
      SETTING(hardMount),
      SETTING(setSeperateAuditPath),
      SETTING(rpcTimeoutSec),
      SETTING(connectTimeout),
      SETTING(useSingleYormPort),
      SETTING(slowOpsThreshold),
      SETTING(spoofedGid),
      SETTING(spoofedGroup),
      SETTING(spoofedUid),
      SETTING(spoofedUser),
      SETTING(blQueueSizeMB),
      SETTING(blFlags),
      SETTING(numThreadPoolThreads),
      SETTING(maxThreadPoolQueueSize),
      SETTING(maxThreadPoolBatchSize),
      SETTING(highPriThreadPoolThreads),
      SETTING(dbAsyncWorkThreads),
      SETTING(idleFlusherEnabled),
      SETTING(idleFlusherTimeout),
      SETTING(resolveUserAtServer),
      SETTING(flushUnaligned),
      SETTING(bindRetries),
      SETTING(uidCacheTimeoutSeconds),
      SETTING(flushInline),
      SETTING(disableDirentCache),
      SETTING(ticketRefreshInterval),
      SETTING(shuffleDivaBindings),
      SETTING(disableRdmaTransport),
      SETTING(bindingInactiveThreshold),
      SETTING(highMemoryThresholdPercentageToDie),
      SETTING(ssoTokenPath),
      SETTING(asyncSubscriptionCallbackEnabled),
      SETTING(scanPrefetchBytes),
  };
#undef SETTING
};

}  // namespace

KivClientInitParams ReadInitParams(Env& env, Settings settings) {
  Params params;
  // If GetInfo gives null, the result is all defaults.
  if (const SettingsFields* fields = SettingsFields::GetInfo(env, settings)) {
    for (const auto& read : fields->readers) read(env, settings, &params);
  }
  return params;
}

}  // namespace kivo::fs::java
