/*
 * Keeps the option words of the clusters, one map per option, and answers for missing entries from
 * the defaults in kTable. A word passes from ParseClusterOptions to SetClusterOption, which checks
 * it against the table and stores its text; the typed getters fetch that text through Find and
 * convert it with ToInt. Each dispatcher instance has its own object, so words read in one aren't
 * seen in another. Questions fail until SetParsingDone was called on that object. The mutex guards
 * the maps and isn't held while logging.
 */
#include "fs/common/cluster/cluster_options.h"

#include <cstdlib>
#include <cstring>

#include "fs/common/cpu_queue.h"
#include "fs/common/errors.h"
#include "fs/common/trace/security_log.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

enum OptionKey { Secure, DivaHttpsPort, KerberosEnable, DisableReplayDetection, DivaPrincipal };
enum class ValueType { Bool, Port, Text };

struct Option {
  const char* name;
  ValueType type;
  const char* defaultValue;
  bool canOverride;
};

// The row number is the index into values_, so the rows follow the order of OptionKey and there
// are kOptions of them. IPv6Support has no key there, being reached by name, and is the one option
// whose value may change once stored.
constexpr Option kTable[] = {
    {"secure", ValueType::Bool, "true", false},
    {"divaHttpsPort", ValueType::Port, "7443", false},
    {"kerberosEnable", ValueType::Bool, "false", false},
    {"disableReplayDetection", ValueType::Bool, "false", false},
    {"divaPrincipal", ValueType::Text, "", false},
    {"IPv6Support", ValueType::Bool, "false", true},
};

int FindOption(const char* name) {
  for (int i = 0; i < std::ssize(kTable); ++i) {
    if (SameWord(kTable[i].name, name)) return i;
  }
  return -1;
}

// The number that the text stands for, -1 when it suits no such option.
int ToInt(ValueType type, const char* value) {
  if (type == ValueType::Bool) {
    return SameWord(value, "true") ? 1 : SameWord(value, "false") ? 0 : -1;
  }
  // Reads the leading number and ignores what follows: `8443x` gives 8443, while 70000 and -1 fall
  // outside the range and give -1.
  long number = strtol(value, nullptr, 10);
  return number >= 0 && number <= KivoClusterOptions::MAX_PORT_NO ? static_cast<int>(number) : -1;
}

}  // namespace

int ParseClusterOptions(const char* cluster, const char* word) {
  if (!cluster || !word) {
    SecurityLog(0, "Invalid Option. Either clusterName or Option is NULL\n");
    return EINVAL;
  }
  // Splits at the first equals sign, so `divaPrincipal=a=b` has the value `a=b`.
  const char* equals = strchr(word, '=');
  if (!equals) {
    SecurityLog(0, "Invalid Option: %s for cluster: %s\n", word, cluster);
    return EINVAL;
  }
  return KivoClusterOptions::OfMyInstance().SetClusterOption(
      cluster, std::string(word, equals).c_str(), equals + 1);
}

void SetClusterConfParsingDone() { KivoClusterOptions::OfMyInstance().SetParsingDone(); }

KivoClusterOptions& KivoClusterOptions::OfMyInstance() {
  // Never destroyed: threads of the library outlive main.
  static auto& all = *new std::array<KivoClusterOptions, kMaxInstances>;
  return all[MyCpuQueue().instance];
}

int KivoClusterOptions::SetClusterOption(const char* cluster, const char* name, const char* value) {
  if (!cluster || !name || !value) {
    SecurityLog(0, "Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  // Comes before the checks, so a refused word too marks the options as read.
  SetParsingDone();
  int option = FindOption(name);
  if (option < 0 ||
      (kTable[option].type != ValueType::Text && ToInt(kTable[option].type, value) < 0)) {
    SecurityLog(0, "Invalid Option %s=%s for cluster: %s\n", name, value, cluster);
    return EINVAL;
  }
  std::unique_lock lock(mutex_);
  // Leaves an existing entry alone. With `False` stored, `FALSE` counts as the same and the stored
  // spelling stays, while `true` is refused. A default isn't an entry, so the first valid word for
  // a cluster is accepted even when it differs from the default.
  auto [entry, isNew] = values_[option].try_emplace(cluster, value);
  bool same = SameWord(entry->second, value);
  if (isNew || same || kTable[option].canOverride) {
    if (!same) entry->second = value;
    lock.unlock();
    SecurityLog(2, "Success SetClusterOption, key:%s value:%s cluster:%s\n\n", name, value,
                cluster);
    return 0;
  }
  lock.unlock();
  SecurityLog(0, "Invalid Option, record already found, cannot override %s=%s for cluster: %s\n",
              name, value, cluster);
  return EINVAL;
}

// Returns a copy, since another thread may change the entry once the lock is released.
std::string KivoClusterOptions::Find(int option, std::string_view cluster) const {
  std::lock_guard lock(mutex_);
  auto entry = values_[option].find(cluster);
  return entry == values_[option].end() ? kTable[option].defaultValue : entry->second;
}

int KivoClusterOptions::GetClusterOption(const char* cluster, const char* name,
                                         std::string* value) const {
  if (!cluster || !name) {
    SecurityLog(0, "Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  if (!IsParsingDone()) {
    SecurityLog(0, "Error: GetClusterOption called without parsing Conf file\n");
    return EINVAL;
  }
  int option = FindOption(name);
  if (option < 0) {
    SecurityLog(0, "Invalid Key, cluster:%s, key:%s\n", cluster, name);
    return EINVAL;
  }
  *value = Find(option, cluster);
  return 0;
}

// Gives -1 on failure, which the yes-or-no callers read as false by comparing with 1.
int KivoClusterOptions::GetIntValue(const char* question, const char* cluster, int option) const {
  if (!cluster) {
    SecurityLog(0, "%s Error: clusterName is NULL\n", question);
    return -1;
  }
  if (!IsParsingDone()) {
    SecurityLog(0, "Error: GetIntValue called without parsing Conf file\n");
    return -1;
  }
  return ToInt(kTable[option].type, Find(option, cluster).c_str());
}

bool KivoClusterOptions::IsSecurityEnabled(const char* cluster) const {
  return GetIntValue("IsSecurityEnabled", cluster, Secure) == 1;
}

bool KivoClusterOptions::IsUseKerberoseEnabled(const char* cluster) const {
  return GetIntValue("IsUseKerberoseEnabled", cluster, KerberosEnable) == 1;
}

bool KivoClusterOptions::IsReplayDetectionDisabled(const char* cluster) const {
  return GetIntValue("IsReplayDetectionDisabled", cluster, DisableReplayDetection) == 1;
}

int KivoClusterOptions::GetDivaHttpsPort(const char* cluster) const {
  return GetIntValue("GetDivaHttpsPort", cluster, DivaHttpsPort);
}

int KivoClusterOptions::GetDivaPrincipal(const char* cluster, std::string* principal) const {
  return GetClusterOption(cluster, kTable[DivaPrincipal].name, principal);
}

}  // namespace kivo::fs
