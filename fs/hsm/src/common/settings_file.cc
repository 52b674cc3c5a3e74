/*
 * Reads the settings file into Configuration and writes changed settings back. Both ways go
 * through getConfigPath and ParseLine, and Configuration::getType decides how a value is treated.
 * Storing uses the present file as its pattern: lines whose value still holds are copied as read,
 * and a setting without a line is not added.
 */
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "fs/common/files.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/words.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/utils.h"

using namespace kivo::fs;
using namespace kivo::fs::hsm;

namespace {

constexpr char kSource[] = "fs/hsm/src/common/SimpleConfigLoader";

struct Line {
  bool malformed = false;
  std::string name;  // empty unless the line sets something
  std::string value;
};

std::string trimString(std::string_view text) { return std::string(Trim(text, " \t\n\v\f\r")); }

// "log.level = INFO # note" gives the name log.level and the value INFO. A line that is empty or
// starts with # is no error, but one with only spaces before its end or its # is malformed.
Line ParseLine(std::string_view text) {
  text = text.substr(0, text.find_first_of("#\n\r"));
  if (text.empty()) return {};
  Line line;
  line.name = trimString(NextWord(&text, '='));
  line.value = trimString(NextWord(&text, '='));
  return line.name.empty() || line.value.empty() ? Line{true, "", ""} : line;
}

bool string2bool(std::string stringValue, bool* boolValue) {
  // Setting this bit turns ASCII capitals into small letters, so "TRUE" and "True" pass as well.
  for (char& c : stringValue) c |= 0x20;
  if (stringValue != "true" && stringValue != "false") return false;
  *boolValue = stringValue == "true";
  return true;
}

// `found` stays null if the user has no entry. The directory's name lies in `scratch`, so it is
// returned as a copy.
std::string HomeDirectory() {
  if (const char* home = getenv("HOME"); home && *home) return home;
  passwd entry, *found = nullptr;
  std::string scratch(16384, '\0');
  getpwuid_r(getuid(), &entry, scratch.data(), scratch.size(), &found);
  return found ? found->pw_dir : "";
}

// KIVOHSM_CONF wins without a check that the file can be read. The user's own file counts only if
// it is readable; otherwise the system's is used.
std::string getConfigPath() {
  if (const char* path = getenv("KIVOHSM_CONF")) return path;
  const std::string home = HomeDirectory(), own = home + "/.config/softhsm2/softhsm2.conf";
  return !home.empty() && access(own.c_str(), R_OK) == 0 ? own : "/opt/kivo/conf/kivohsm.conf";
}

// What the line is to say now. Numbers and unknown names are never rewritten.
std::string CurrentValue(const Line& line) {
  Configuration* settings = Configuration::i();
  // Comments and malformed lines have an empty name, which has no type. They get their own empty
  // value back, and so storeConfiguration sees no change in them.
  switch (settings->getType(line.name)) {
    case CONFIG_TYPE_STRING:
      return settings->getString(line.name);
    case CONFIG_TYPE_BOOL:
      return settings->getBool(line.name) ? "true" : "false";
    default:
      return line.value;
  }
}

}  // namespace

SimpleConfigLoader* SimpleConfigLoader::i() {
  static SimpleConfigLoader* const instance = new SimpleConfigLoader;  // threads may outlive main
  return instance;
}

// Only an unreadable file makes this fail; lines that cannot be used are logged and passed over.
bool SimpleConfigLoader::loadConfiguration() {
  const std::string path = getConfigPath();
  std::string text;
  if (ReadFile(path, &text) != 0) {
    HSM_LOG(LOG_ERR, "Could not open the config file: %s", path.c_str());
    return false;
  }
  Configuration* settings = Configuration::i();
  std::string_view rest = text;
  for (size_t number = 1; !rest.empty(); number++) {
    const Line line = ParseLine(NextLine(&rest));
    if (line.malformed) HSM_LOG(LOG_WARNING, "Bad format on line %lu, skip", number);
    if (line.name.empty()) continue;
    switch (settings->getType(line.name)) {
      case CONFIG_TYPE_STRING:
        settings->setString(line.name, line.value);
        break;
      case CONFIG_TYPE_INT:
        // strtol stops at the first character that does not fit: "30s" gives 30, and "abc" gives
        // 0.
        settings->setInt(line.name, static_cast<int>(strtol(line.value.c_str(), nullptr, 10)));
        break;
      case CONFIG_TYPE_BOOL:
        if (bool flag; string2bool(line.value, &flag)) {
          settings->setBool(line.name, flag);
        } else {
          HSM_LOG(LOG_WARNING, "The value %s is not a boolean", line.value.c_str());
        }
        break;
      default:
        HSM_LOG(LOG_WARNING, "The following configuration is not supported: %s = %s",
                line.name.c_str(), line.value.c_str());
    }
  }
  return true;
}

bool SimpleConfigLoader::storeConfiguration() {
  const std::string path = getConfigPath();
  std::string before, after;
  struct stat status;
  if (ReadFile(path, &before, &status) != 0) {
    PrintError("Could not open the config file: %s", path.c_str());
    return false;
  }
  std::string_view rest = before;
  for (size_t number = 1; !rest.empty(); number++) {
    const std::string_view text = NextLine(&rest);
    const Line line = ParseLine(text);
    if (line.malformed) PrintError("Bad format on line %lu, skip", number);
    const std::string current = CurrentValue(line);
    // A rewritten line keeps only name and value, without its indentation or trailing comment. A
    // boolean written as TRUE differs from "true" and is therefore rewritten too.
    after += current == line.value ? std::string(text) : line.name + " = " + current + "\n";
  }
  // Who may not give the file back to its owner keeps it.
  FileOwner owner{status.st_uid, status.st_gid};
  // An unchanged text is not written at all. Otherwise the new file takes over the permission bits
  // of the old one.
  if (after == before || ReplaceFileDurably(path, after, status.st_mode & 0777, &owner) == 0)
    return true;
  PrintError("Error writing to output configuration file %s]n", path.c_str());
  return false;
}
