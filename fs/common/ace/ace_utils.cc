#include "fs/common/ace/ace_utils.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "fs/common/host_users.h"

namespace kivo::fs {
namespace {

constexpr std::string_view kOperators = "&|!()";
constexpr std::string_view kOperands = "agmrsu";  // what they begin with
constexpr std::string_view kBlanks = " \t\n\v\f\r";
constexpr size_t kMaxRole = 64;

__attribute__((format(printf, 2, 3))) int Fail(int err, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vfprintf(stderr, format, arguments);
  va_end(arguments);
  return err;
}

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

bool IsRole(std::string_view text) {
  const auto isAllowed = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
           c == '_';
  };
  return !text.empty() && text.size() <= kMaxRole &&
         std::all_of(text.begin(), text.end(), isAllowed);
}

// ---- From what people write

struct Unit {
  char kind;  // of operand
  char name;
  uint64_t factor;
};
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
    const int64_t count = strtoll(operand.c_str() + 2, nullptr, 10);
    const uint64_t most = (kind == 's' ? INT64_MAX : kMaxSeconds) / unit.factor;
    if (count < 0 || static_cast<uint64_t>(count) > most) {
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

int PutUserOrGroup(const std::string& operand, std::string* out) {
  const std::string name = operand.substr(2);
  if (IsNumber(name)) {
    if (!IsId(name)) return Fail(EINVAL, "Value out of range exp: %s\n", operand.c_str());
    *out += ' ' + operand;
    return 0;
  }
  HostUser user;
  HostGroup group;
  const bool isUser = operand[0] == 'u';
  if (isUser ? FindHostUser(name.c_str(), &user) : FindHostGroup(name.c_str(), &group)) {
    return Fail(
        ENOENT,
        isUser ? "Failed to resolve uid for user: %s\n" : "Failed to resolve gid for group: %s\n",
        name.c_str());
  }
  *out += (isUser ? " u:" : " g:") + std::to_string(isUser ? user.uid : group.gid);
  return 0;
}

int PutOperand(const std::string& operand, std::string* out) {
  const char* text = operand.c_str();
  if (operand[0] == 'p') return Fail(EINVAL, "Expected 'p' to be by itself. exp: %s\n", text);
  if (kOperands.find(operand[0]) == kOperands.npos) {
    return Fail(EINVAL, "Expected permission to start with one of 'ugrpms' exp: %s\n", text);
  }
  if (operand.size() < 2 || operand[1] != ':') {
    return Fail(EINVAL, "Expected ':' to follow 'urgmas' exp: %s\n", text);
  }
  if (operand.size() == 2) {
    return Fail(EINVAL, "Expected username/groupname/rolename/mtime/atime to follow ':' exp: %s\n",
                text);
  }
  if (operand[0] == 'u' || operand[0] == 'g') return PutUserOrGroup(operand, out);
  if (operand[0] != 'r') return PutAmount(operand, out);
  if (!IsRole(std::string_view(operand).substr(2))) {
    return Fail(EINVAL, "Expected alphanumaric or '-' or '_' only for role names exp: %s\n", text);
  }
  *out += ' ' + operand;
  return 0;
}

// ---- From what files keep

// Whether a token begins there. Blanks between tokens can be missing.
bool IsNextTokenStart(std::string_view ace, size_t at) {
  if (at == ace.size()) return true;
  return ace[at] == ' ' || ace[at] == '&' || ace[at] == '|' || ace[at] == '!' ||
         (at + 1 < ace.size() && ace[at + 1] == ':' && kOperands.find(ace[at]) != kOperands.npos);
}

bool RenderOperand(char kind, std::string_view value, std::string* text) {
  *text = {kind, ':'};
  uint64_t size;
  if (kind == 'r' ? !IsRole(value) : kind == 's' ? !Parse(value, &size) : !IsId(value))
    return false;
  HostUser user;
  HostGroup group;
  uint32_t id = 0;
  if (kind == 'u' && Parse(value, &id) && FindHostUser(id, &user) == 0) {
    *text += user.name;
  } else if (kind == 'g' && Parse(value, &id) && FindHostGroup(id, &group) == 0) {
    *text += group.name;
  } else {
    *text += value;
  }
  return true;
}

}  // namespace

int AceUtils::ToPostFix(std::string_view inFix, std::string* postFix) {
  postFix->clear();
  if (inFix == "p") {  // the public: everybody
    *postFix = inFix;
    return 0;
  }
  std::string text(inFix);
  std::erase_if(text, [](char c) { return kBlanks.find(c) != kBlanks.npos; });
  if (text.empty()) return Fail(EINVAL, "Invalid inFix string\n");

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
      if (int err = PutOperand(text.substr(i, end - i), postFix)) return err;
      expectOper = true;
      i = end;
      continue;
    }
    ++i;
    if (c == '(' || c == '!') {
      if (expectOper) {
        return Fail(EINVAL, "Expected an operator before '%c' index: %d\n", c, index);
      }
      pending += c;
      continue;
    }
    if (!expectOper) {
      return Fail(EINVAL, "Expected expression, operator \" %c \" was given\n", c);
    }
    while (!pending.empty() && pending.back() == '!') put();
    const char before = pending.empty() ? '(' : pending.back();  // at this depth
    if (c != ')') {
      if (before != '(' && before != c) {
        return Fail(EINVAL,
                    "Cannot combine & and | without using parenthesies ( ) index: %d op: %c\n",
                    index, c);
      }
      if (before == c) put();
      pending += c;
      expectOper = false;
      continue;
    }
    if (before != '(') put();
    if (pending.empty()) return Fail(EINVAL, "Mismatched parenthesies index: %d\n", index);
    pending.pop_back();
  }
  const int length = static_cast<int>(text.size());
  if (!expectOper) return Fail(EINVAL, "Expression ended with operator index: %d\n", length);
  while (!pending.empty() && pending.back() != '(') put();
  return pending.empty() ? 0 : Fail(EINVAL, "Mismatched parentheses index: %d\n", length);
}

int AceUtils::ToInfix(std::string_view ace, std::string* infixExpr) {
  if (ace == "p") {
    *infixExpr = ace;
    return 0;
  }
  std::vector<std::string> operands;
  for (size_t i = 0; (i = ace.find_first_not_of(' ', i)) != ace.npos;) {
    const char c = ace[i];
    if (c == '!') {
      if (operands.empty()) return -1;
      operands.back().insert(0, "!");
      ++i;
    } else if (c == '&' || c == '|') {
      if (operands.size() < 2) return -1;
      const std::string right = std::move(operands.back());
      operands.pop_back();
      operands.back() = '(' + operands.back() + ' ' + c + ' ' + right + ')';
      ++i;
    } else {
      if (!IsNextTokenStart(ace, i)) return -1;
      size_t end = i + 2;
      while (!IsNextTokenStart(ace, end)) ++end;
      std::string text;
      if (!RenderOperand(c, ace.substr(i + 2, end - i - 2), &text)) return -1;
      operands.push_back(std::move(text));
      i = end;
    }
  }
  if (operands.size() != 1) return -1;
  *infixExpr = std::move(operands.front());
  return 0;
}

}  // namespace kivo::fs
