// An access control expression as files keep it, read into its tokens: each operator behind its
// operands.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs {

struct AceToken {
  // Each is the character with which it begins.
  enum TokenType : int32_t {
    USER = 'u',
    GROUP = 'g',
    ROLE = 'r',
    MTIME = 'm',
    ATIME = 'a',
    SIZE = 's',
    AND = '&',
    NOT = '!',
    OR = '|',
    PUBLIC = 'p',
    OPEN_BRACKET = '(',
    CLOSE_BRACKET = ')',
  };

  TokenType tokenType = PUBLIC;
  uint32_t id = 0;        // of a user, group or role; or seconds
  uint64_t id64 = 0;      // a size in bytes
  std::string role = {};  // empty for a role that goes by its number
};

class AceTokenList {
 public:
  static constexpr size_t kMaxRole = 64;

  // Nothing for a text that is no stored expression. An empty one has no tokens.
  static std::optional<AceTokenList> ParseAceExpr(std::string_view ace);
  static bool IsAceExprValid(std::string_view ace) { return ParseAceExpr(ace).has_value(); }

  static bool IsOperator(char c) { return c == '&' || c == '|' || c == '!'; }
  static bool IsOperand(char c) { return std::string_view("agmrsu").find(c) != std::string::npos; }
  static bool IsRoleCharacter(char c);
  // Whether a number or a name ends before `c`: blanks between tokens can be missing.
  static bool IsNextTokenStart(char c, char next) {
    return c == ' ' || IsOperator(c) || (next == ':' && IsOperand(c));
  }

  void Insert(AceToken token) { tokens_.push_back(std::move(token)); }
  void Prepend(AceToken token) { tokens_.insert(tokens_.begin(), std::move(token)); }
  // Moves all tokens of `list` to the end of this one.
  void Attach(AceTokenList* list);
  AceTokenList Duplicate() const { return *this; }

  const std::vector<AceToken>& tokens() const { return tokens_; }
  // Of what was parsed.
  bool hasOnlyORs() const { return hasOnlyORs_; }
  bool hasOnlyAnds() const { return hasOnlyAnds_; }

 private:
  std::vector<AceToken> tokens_;
  bool hasOnlyORs_ = true;
  bool hasOnlyAnds_ = true;
};

}  // namespace kivo::fs
