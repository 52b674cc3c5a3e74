// The security options of the clusters: the words name=value in their lines of the clusters file.
//
// | name                   | value          | without the word |
// | secure                 | true or false  | true             |
// | divaHttpsPort          | 0 to 65535     | 7443             |
// | kerberosEnable         | true or false  | false            |
// | disableReplayDetection | true or false  | false            |
// | divaPrincipal          | any text       | empty            |
// | IPv6Support            | true or false  | false            |
//
// Names of options and the words true and false ignore case; names of clusters don't.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace kivo::fs {

// Keeps one option word of a cluster's line. EINVAL for a word that is no option, or that
// contradicts an earlier one: the whole line is then to be refused.
[[nodiscard]] int ParseClusterOptions(const char* cluster, const char* word);

// Tells that the clusters file was read, also when it has no option words.
void SetClusterConfParsingDone();

// Any thread may ask at any time.
class KivoClusterOptions {
 public:
  static constexpr int MAX_PORT_NO = 65535;

  // The options that the calling thread's dispatcher instance knows.
  static KivoClusterOptions& OfMyInstance();

  [[nodiscard]] int SetClusterOption(const char* cluster, const char* name, const char* value);
  [[nodiscard]] int GetClusterOption(const char* cluster, const char* name,
                                     std::string* value) const;

  // False without a cluster name and before any clusters file was read; the port is then -1.
  bool IsSecurityEnabled(const char* cluster) const;
  bool IsUseKerberoseEnabled(const char* cluster) const;
  bool IsReplayDetectionDisabled(const char* cluster) const;
  int GetDivaHttpsPort(const char* cluster) const;
  [[nodiscard]] int GetDivaPrincipal(const char* cluster, std::string* principal) const;

  bool IsParsingDone() const { return isParsingDone_; }
  void SetParsingDone() { isParsingDone_ = true; }

 private:
  static constexpr int kOptions = 6;

  std::string Find(int option, std::string_view cluster) const;
  int GetIntValue(const char* question, const char* cluster, int option) const;

  std::atomic<bool> isParsingDone_ = false;
  mutable std::mutex mutex_;                                                      // guards values_
  std::array<std::map<std::string, std::string, std::less<>>, kOptions> values_;  // by cluster
};

}  // namespace kivo::fs
