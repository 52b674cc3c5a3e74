/*
 * Converts access control expressions between the form people write and the form files keep.
 * ToPostFix scans the written text once with a stack of waiting operators, and sends each operand
 * through checkExpression, which turns names into numbers and amounts into seconds or bytes. The
 * way back parses the stored text into tokens, has InWrittenOrder move the operators to where
 * people expect them, and renders token by token. Names are looked up on the host in both
 * directions, so the results depend on where the code runs.
 */
#include "fs/common/ace/ace_utils.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <unordered_map>
#include <vector>

#include "fs/common/ace/ace_tokens.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/standard_error.h"

namespace kivo::fs {
namespace {

// Has the parentheses too, unlike AceTokenList::IsOperator, because in written text they also end
// an operand.
constexpr std::string_view kOperators = "&|!()";
constexpr std::string_view kBlanks = " \t\n\v\f\r";

// Hands `err` back so that a refusal is a single return statement. The attribute lets the compiler
// check the arguments against the format.
__attribute__((format(printf, 2, 3))) int Fail(int err, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  VPrintError(format, arguments);
  va_end(arguments);
  return err;
}

// An empty text passes, so callers have to rule it out first.
bool IsNumber(std::string_view text) { return text.find_first_not_of("0123456789") == text.npos; }

template <class Number>
bool Parse(std::string_view text, Number* number) {
  const auto [end, err] = std::from_chars(text.data(), text.data() + text.size(), *number);
  return err == std::errc() && end == text.data() + text.size();
}

// The highest id marks one that is none.
bool IsId(std::string_view text) {
  uint32_t id;
  return Parse(text, &id) && id != UINT32_MAX;
}

// ---- From what people write

struct Unit {
  char kind;  // of operand
  char name;
  uint64_t factor;
};
// Keeps a written time within a signed 32-bit count: 2147483647 / 86400 lets 24855 days through
// and refuses 24856.
constexpr uint64_t kMaxSeconds = INT32_MAX;
constexpr Unit kUnits[] = {
    {'m', 's', 1}, {'m', 'd', 86400},   {'a', 's', 1},       {'a', 'd', 86400},
    {'s', 'b', 1}, {'s', 'k', 1 << 10}, {'s', 'm', 1 << 20}, {'s', 'g', 1 << 30},
};

// A time or a size, which ends with its unit.
int PutAmount(const std::string& operand, std::string* out) {
  const char kind = operand[0];
  for (const Unit& unit : kUnits) {
    if (unit.kind != kind || unit.name != operand.back()) continue;
    // Nothing may be skipped: "s:10mb" is not meant to be 10 bytes.
    std::string_view digits = std::string_view(operand).substr(2, operand.size() - 3);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    if (digits.empty() || !IsNumber(digits)) {
      return Fail(EINVAL, "Expected a number before the unit exp: %s\n", operand.c_str());
    }
    uint64_t count;
    // Dividing the limit, instead of multiplying the count, keeps the check itself from
    // overflowing. For 'g' the limit is 8589934591, so "s:8g" becomes 8589934592 bytes and
    // "s:99999999999g" is refused.
    const uint64_t most = (kind == 's' ? INT64_MAX : kMaxSeconds) / unit.factor;
    if (!Parse(digits, &count) || count > most) {
      return Fail(EINVAL, "Value out of range exp: %s\n", operand.c_str());
    }
    *out += {' ', kind, ':'};
    *out += std::to_string(count * unit.factor);
    return 0;
  }
  return Fail(EINVAL, "Expected %s exp: %s \n",
              kind == 's'   ? "'g' or 'm' or 'k' or 'b' at the end of size"
              : kind == 'm' ? "'d' or 's' at the end of mtime"
                            : "'d' or 's' at the end of atime",
              operand.c_str());
}

int convertToId(const std::string& operand, std::string* out) {
  const std::string name = operand.substr(2);
  // Digits alone are taken as an id without asking the host, so a user whose name is all digits
  // can't be given by name. They are kept as written: "u:0424242" retains its leading zero.
  if (IsNumber(name)) {
    if (!IsId(name)) return Fail(EINVAL, "Value out of range exp: %s\n", operand.c_str());
    *out += ' ' + operand;
    return 0;
  }
  uint32_t id;
  const auto find = operand[0] == 'u' ? AceUtils::GetUserId : AceUtils::GetGroupId;
  if (int err = find(name.c_str(), &id)) return err;
  *out += ' ' + operand.substr(0, 2) + std::to_string(id);
  return 0;
}

int PutRole(const std::string& operand, std::string* out) {
  const auto bad =
      std::find_if_not(operand.begin() + 2, operand.end(), AceTokenList::IsRoleCharacter);
  if (bad != operand.end()) {
    return Fail(EINVAL,
                "Expected alphanumaric or '-' or '_' only for role names char: %c exp: %s\n", *bad,
                operand.c_str());
  }
  if (operand.size() - 2 > AceTokenList::kMaxRole) {  // nobody could read it again
    return Fail(EINVAL, "Role name too long exp: %s\n", operand.c_str());
  }
  *out += ' ' + operand;
  return 0;
}

int checkExpression(const std::string& operand, std::string* out) {
  const char* text = operand.c_str();
  if (operand[0] == 'p') return Fail(EINVAL, "Expected 'p' to be by itself. exp: %s\n", text);
  if (!AceTokenList::IsOperand(operand[0])) {
    return Fail(EINVAL, "Expected permission to start with one of 'ugrpms' exp: %s\n", text);
  }
  if (operand.size() < 2 || operand[1] != ':') {
    return Fail(EINVAL, "Expected ':' to follow 'urgmas' exp: %s\n", text);
  }
  // The functions called below cut off the first two characters, and PutAmount the last one as
  // well, so they rely on at least three.
  if (operand.size() == 2) {
    return Fail(EINVAL, "Expected username/groupname/rolename/mtime/atime to follow ':' exp: %s\n",
                text);
  }
  if (operand[0] == 'u' || operand[0] == 'g') return convertToId(operand, out);
  return operand[0] == 'r' ? PutRole(operand, out) : PutAmount(operand, out);
}

// ---- From what files keep

// Puts each operator where people write it, with parentheses around those that have two operands.
// No recursion: a server may send an expression of any depth.
AceTokenList InWrittenOrder(const std::vector<AceToken>& tokens) {
  // An operator's last operand ends right before it. The first of two ends before that one begins.
  std::vector<size_t> begins(tokens.size());
  // An operator looks only at entries before its own, and the parser's count of operands
  // guarantees that they exist. For " u:1 g:2 ! |" the entries become 0, 1, 1, 0: `!` begins where
  // g:2 does, and `|` steps over that to the operand that ends at 0.
  for (size_t i = 0; i < tokens.size(); ++i) {
    const char type = static_cast<char>(tokens[i].tokenType);
    begins[i] = !AceTokenList::IsOperator(type) ? i
                : type == '!'                   ? begins[i - 1]
                                                : begins[begins[i - 1] - 1];
  }

  enum class Step { kWhole, kOperator, kClose };
  std::vector<std::pair<Step, size_t>> steps = {{Step::kWhole, tokens.size() - 1}};
  AceTokenList written;
  while (!steps.empty()) {
    const auto [step, i] = steps.back();
    steps.pop_back();
    const AceToken::TokenType type = tokens[i].tokenType;
    if (step == Step::kClose) {
      written.Insert({AceToken::CLOSE_BRACKET});
    } else if (step == Step::kWhole && (type == AceToken::AND || type == AceToken::OR)) {
      written.Insert({AceToken::OPEN_BRACKET});
      // The last step pushed is taken first, so these go in backwards. The operator step pushes
      // the second operand when its turn comes, which puts it ahead of the closing parenthesis:
      // u:1 g:2 & is written as ( u:1 & g:2 ).
      steps.insert(steps.end(),
                   {{Step::kClose, i}, {Step::kOperator, i}, {Step::kWhole, begins[i - 1] - 1}});
    } else {
      // A whole `!` comes here too and is followed by its operand. A plain operand begins at its
      // own index, so nothing follows it.
      written.Insert(tokens[i]);
      if (begins[i] != i) steps.emplace_back(Step::kWhole, i - 1);
    }
  }
  return written;
}

}  // namespace

int AceUtils::ToPostFix(std::string_view inFix, std::string* postFix) {
  // The helpers append, so the result has to start empty. After an error it may hold what was
  // converted so far.
  postFix->clear();
  if (inFix == "p") {  // the public: everybody
    *postFix = inFix;
    return 0;
  }
  // A name would end at a zero byte, and be that of somebody else.
  if (inFix.empty() || inFix.find('\0') != inFix.npos)
    return Fail(EINVAL, "Invalid inFix string\n");
  // Blanks go even from inside names: "u: ro ot" becomes "u:root". The indexes in the messages
  // below count characters of this shortened text.
  std::string text(inFix);
  std::erase_if(text, [](char c) { return kBlanks.find(c) != kBlanks.npos; });

  // In "u:1 & (g:2 | !a:3s)" the characters & ( | ! pile up here. The closing parenthesis puts out
  // ! and |, and the end of the text puts out &, which gives " u:1 g:2 a:3 ! | &".
  std::string pending;  // operators and open parentheses
  const auto put = [&] {
    *postFix += {' ', pending.back()};
    pending.pop_back();
  };
  bool expectOper = false;  // after an operand, or what counts as one
  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    const int index = static_cast<int>(i);
    if (kOperators.find(c) == kOperators.npos) {
      if (expectOper) {
        return Fail(EINVAL, "Expected operator and got expression instead index %d\n", index);
      }
      const size_t end = std::min(text.find_first_of(kOperators, i), text.size());
      if (int err = checkExpression(text.substr(i, end - i), postFix)) {
        return Fail(err, "checkExpression failed\n");
      }
      expectOper = true;
      i = end;
      continue;
    }
    ++i;
    if (c == '(' || c == '!') {
      if (expectOper) {
        return Fail(EINVAL,
                    c == '!' ? "Expected 'not' to proceed expression index:%d\n"
                             : "Expected parentheses to follow operator index: %d\n",
                    index);
      }
      // An operand must still come, so expectOper stays false; that also lets `!` and `(` be
      // repeated.
      pending += c;
      continue;
    }
    if (!expectOper && c == ')') {
      return Fail(EINVAL, "Expected expression to proceed end parentheses index: %d\n", index);
    }
    if (!expectOper) {
      return Fail(EINVAL, "Expected expression, operator \" %c \" was given\n", c);
    }
    while (!pending.empty() && pending.back() == '!') put();
    // Each `!` on top has been put out by now, whatever `c` is, so it binds tighter than & and |.
    // An empty stack counts as an open parenthesis, which spares the outermost level a case of its
    // own.
    const char before = pending.empty() ? '(' : pending.back();  // at this depth
    if (c != ')') {
      if (before != '(' && before != c) {
        return Fail(EINVAL,
                    "Cannot combine & and | without using parenthesies ( ) index: %d op: %c\n",
                    index, c);
      }
      // Equal operators group from the left: "u:1 & g:2 & g:3" puts out its first & here and ends
      // as " u:1 g:2 & g:3 &". So no depth ever has more than one & or | waiting.
      if (before == c) put();
      pending += c;
      expectOper = false;
      continue;
    }
    // With one waiting operator at most, a single put uncovers the parenthesis. If the stack is
    // empty instead, as for "u:0)", none was opened.
    if (before != '(') put();
    if (pending.empty()) return Fail(EINVAL, "Mismatched parenthesies index: %d\n", index);
    pending.pop_back();
  }
  const int length = static_cast<int>(text.size());
  // Text of nothing but blanks is refused here as well, since no operand ever set expectOper.
  if (!expectOper) return Fail(EINVAL, "Expression ended with operator index: %d\n", length);
  while (!pending.empty() && pending.back() != '(') put();
  return pending.empty() ? 0 : Fail(EINVAL, "Mismatched parentheses index: %d\n", length);
}

int AceUtils::GetUserId(const char* userName, uint32_t* uid) {
  HostUser user;
  // Any failure of the lookup is reported as an unknown name.
  if (FindHostUser(userName, &user) != 0) {
    return Fail(ENOENT, "Failed to resolve uid for user: %s\n", userName);
  }
  if (uid) *uid = user.uid;
  return 0;
}

int AceUtils::GetGroupId(const char* groupName, uint32_t* gid) {
  HostGroup group;
  if (FindHostGroup(groupName, &group) != 0) {
    return Fail(ENOENT, "Failed to resolve gid for group: %s\n", groupName);
  }
  if (gid) *gid = group.gid;
  return 0;
}

int AceUtils::ToInfix(std::string_view ace, std::string* infixExpr) {
  const std::optional<AceTokenList> list = AceTokenList::ParseAceExpr(ace);
  // An empty text parses without error, but InWrittenOrder starts from the last token and needs at
  // least one.
  if (!list || list->tokens().empty()) return -1;
  *infixExpr = GetInfixExprFromTokenList(InWrittenOrder(list->tokens()));
  return 0;
}

std::string AceUtils::GetInfixExprFromTokenList(const AceTokenList& list) {
  std::unordered_map<uint64_t, std::string> names;  // the host is asked once for each
  std::string text;
  for (const AceToken& token : list.tokens()) {
    if (token.tokenType != AceToken::USER && token.tokenType != AceToken::GROUP) {
      text += GetTokenStr(token);
      continue;
    }
    // The type is part of the key because a user and a group can have the same number.
    std::string& name = names[static_cast<uint64_t>(token.tokenType) << 32 | token.id];
    // A rendered token has at least its kind, so an empty string means not asked yet. Ids that
    // have no name are remembered too.
    if (name.empty()) name = GetTokenStr(token);
    text += name;
  }
  return text;
}

std::string AceUtils::GetTokenStr(const AceToken& token) {
  const char type = static_cast<char>(token.tokenType);
  if (type == '&' || type == '|') return {' ', type, ' '};
  // `!`, parentheses and the public `p` stand for themselves, with no blanks around them.
  if (!AceTokenList::IsOperand(type)) return {type};
  const std::string kind = {type, ':'};
  if (HostUser user; type == 'u' && FindHostUser(token.id, &user) == 0) return kind + user.name;
  if (HostGroup group; type == 'g' && FindHostGroup(token.id, &group) == 0)
    return kind + group.name;
  if (!token.role.empty()) return kind + token.role;
  return kind + std::to_string(type == 's' ? token.id64 : token.id);
}

}  // namespace kivo::fs
