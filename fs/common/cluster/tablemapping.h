// Finds the path of a table that is named in the short style of the HBase interface.
#pragma once

#include <regex.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs {

// An ordered list of rules "expression:path", separated by commas. The first rule whose expression
// is found in the table's name decides; "*" stands for every table that no rule matches.
//
// Built once, then only read: any thread may ask.
class KivoTableMappingRules {
 public:
  // Takes the value of the client option "hbase.table.namespace.mappings". A rule that cannot be
  // used is dropped, and so is one that an earlier rule hides.
  explicit KivoTableMappingRules(std::string_view value);

  // The path of the table, or nothing when no rule applies. A path that ends with a slash is a
  // directory of tables; any other is the one table of all names that match.
  std::optional<std::string> getTablePath(const std::string& table) const;

  void dumpAllRules() const;

 private:
  class Rule {
   public:
    Rule(std::string_view glob, std::string_view uri);

    bool valid() const { return pattern_ != nullptr; }
    bool matches(const std::string& text) const;
    void print() const;

    const std::string& glob() const { return glob_; }
    const std::string& uri() const { return uri_; }

   private:
    struct FreePattern {
      void operator()(regex_t* pattern) const {
        regfree(pattern);
        delete pattern;
      }
    };

    std::string glob_;
    std::string uri_;
    std::unique_ptr<regex_t, FreePattern> pattern_;
  };

  bool IsHidden(const std::string& glob) const;

  std::vector<Rule> rules_;
  std::string defaultTablePath_;  // empty without a default rule
};

}  // namespace kivo::fs
