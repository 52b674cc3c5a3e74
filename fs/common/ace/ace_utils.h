// Access control expressions: who may do something with a file.
//
// People write them with names and units: "u:alice & (g:staff | !r:auditor)". Files keep them with
// numbers, each operator behind its operands: " u:1001 g:50 r:auditor ! | &".
#pragma once

#include <string>
#include <string_view>

namespace kivo::fs {

class AceUtils {
 public:
  // What is wrong goes to standard error. EINVAL for an expression that makes no sense, ENOENT for
  // a user or group whom this host does not know.
  [[nodiscard]] static int ToPostFix(std::string_view inFix, std::string* postFix);
  // Ids without a name stay; times and sizes are in seconds and bytes, without a unit. -1 for what
  // is no stored expression.
  [[nodiscard]] static int ToInfix(std::string_view ace, std::string* infixExpr);
};

}  // namespace kivo::fs
