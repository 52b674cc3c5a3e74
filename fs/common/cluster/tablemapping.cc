/*
 * Parses the mapping option into compiled rules and finds a table's path with them. The
 * constructor splits the value, compiles each expression and keeps the usable rules in order;
 * getTablePath then takes the first match, or else the default path.
 */
#include "fs/common/cluster/tablemapping.h"

#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {

KivoTableMappingRules::Rule::Rule(std::string_view glob, std::string_view uri)
    : glob_(glob), uri_(uri) {
  auto pattern = std::make_unique<regex_t>();
  if (regcomp(pattern.get(), glob_.c_str(), REG_EXTENDED | REG_NOSUB) == 0) {
    // The pattern moves to the owner that calls regfree only once it has compiled.
    pattern_.reset(pattern.release());
  } else {
    KTRACE(LibHdfsFCClusterConf, Err, "Error compiling regeular expression for %s", glob_.c_str());
  }
}

bool KivoTableMappingRules::Rule::matches(const std::string& text) const {
  return regexec(pattern_.get(), text.c_str(), 0, nullptr, 0) == 0;
}

void KivoTableMappingRules::Rule::print() const {
  KTRACE(LibHdfsFCClusterConf, Debug, "MappingRule: %s:%s", glob_.c_str(), uri_.c_str());
}

KivoTableMappingRules::KivoTableMappingRules(std::string_view value) {
  for (std::string_view text; !(text = NextWord(&value, ',')).empty();) {
    const std::string_view glob = NextWord(&text, ':');
    const std::string_view uri = NextWord(&text, ':');
    // Exactly two fields are needed: "t:/t:7222" and "t" are both dropped.
    if (uri.empty() || !NextWord(&text, ':').empty()) continue;
    // Compared as text, not compiled; a later "*" replaces an earlier one.
    if (glob == "*") {
      defaultTablePath_ = uri;
    } else if (!IsHidden(std::string(glob))) {
      Rule rule(glob, uri);
      // matches needs a compiled pattern, so only valid rules are stored.
      if (rule.valid()) rules_.push_back(std::move(rule));
    }
  }
}

// Matches the new expression as if it were a table's name: after "a.*", "abc" is hidden, but not
// the other way round.
bool KivoTableMappingRules::IsHidden(const std::string& glob) const {
  bool hidden = false;
  for (const Rule& rule : rules_) {
    if (!rule.matches(glob)) continue;
    hidden = true;
    KTRACE(LibHdfsFCClusterConf, Err, "Duplicate mapping %s found, ignoring. Original rule '%s:%s'",
           glob.c_str(), rule.glob().c_str(), rule.uri().c_str());
  }
  return hidden;
}

std::optional<std::string> KivoTableMappingRules::getTablePath(const std::string& table) const {
  for (const Rule& rule : rules_) {
    if (rule.matches(table)) return rule.uri().ends_with('/') ? rule.uri() + table : rule.uri();
  }
  if (defaultTablePath_.empty()) return std::nullopt;
  return defaultTablePath_ + (defaultTablePath_.ends_with('/') ? "" : "/") + table;
}

void KivoTableMappingRules::dumpAllRules() const {
  for (const Rule& rule : rules_) rule.print();
}

}  // namespace kivo::fs
