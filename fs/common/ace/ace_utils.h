// Access control expressions: who may do something with a file.
//
// People write them with names and units: "u:alice & (g:staff | !r:auditor)". Files keep them with
// numbers, each operator behind its operands: " u:1001 g:50 r:auditor ! | &".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::fs {

class AceTokenList;
struct AceToken;

class AceUtils {
 public:
  // What is wrong goes to standard error. EINVAL for an expression that makes no sense, ENOENT for
  // a user or group whom this host does not know.
  [[nodiscard]] static int ToPostFix(std::string_view inFix, std::string* postFix);
  // Ids without a name stay; times and sizes are in seconds and bytes, without a unit. -1 for what
  // is no stored expression.
  [[nodiscard]] static int ToInfix(std::string_view ace, std::string* infixExpr);

  // On this host. ENOENT, also on standard error, when there is no such name. The id may be null.
  [[nodiscard]] static int GetUserId(const char* userName, uint32_t* uid);
  [[nodiscard]] static int GetGroupId(const char* groupName, uint32_t* gid);

  // A token as people write it, and all of a list one after the other.
  static std::string GetTokenStr(const AceToken& token);
  static std::string GetInfixExprFromTokenList(const AceTokenList& list);
};

}  // namespace kivo::fs
