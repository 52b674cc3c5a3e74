/*
 * Reads a stored expression into tokens in a single pass and checks that it is complete.
 * ParseAceExpr cuts the text at token starts, and ReadValue fills in the value that fits the
 * token's type. No tree is built: a count of waiting operands is enough to tell whether each
 * operator has what it needs.
 */
#include "fs/common/ace/ace_tokens.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace kivo::fs {
namespace {

// The highest number marks one that is none.
template <class Number>
bool Extract(std::string_view text, Number* number) {
  Number read;
  const auto [end, err] = std::from_chars(text.data(), text.data() + text.size(), read);
  if (err != std::errc() || end != text.data() + text.size()) return false;
  if (read == std::numeric_limits<Number>::max()) return false;
  *number = read;
  return true;
}

bool ReadValue(std::string_view value, AceToken* token) {
  if (token->tokenType == AceToken::SIZE) return Extract(value, &token->id64);
  if (Extract(value, &token->id)) return true;
  // Only a role may fall back to a name. One made of digits was already taken as a number above,
  // and leaves `role` empty.
  if (token->tokenType != AceToken::ROLE) return false;
  token->role = value;
  return !value.empty() && value.size() <= AceTokenList::kMaxRole &&
         std::ranges::all_of(value, AceTokenList::IsRoleCharacter);
}

}  // namespace

bool AceTokenList::IsRoleCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
         c == '_';
}

std::optional<AceTokenList> AceTokenList::ParseAceExpr(std::string_view ace) {
  AceTokenList list;
  if (ace == "p") list.Insert({AceToken::PUBLIC});
  if (ace == "p" || ace.empty()) return list;

  // Past the end it reads as a blank, so the last value ends like the others and the look-ahead
  // needs no bounds check.
  const auto at = [&](size_t i) { return i < ace.size() ? ace[i] : ' '; };
  size_t operands = 0;  // that wait for an operator
  for (size_t i = 0; (i = ace.find_first_not_of(' ', i)) != ace.npos;) {
    const char c = ace[i++];
    AceToken token{static_cast<AceToken::TokenType>(c)};
    if (IsOperator(c)) {
      if (operands < (c == '!' ? 1 : 2)) return {};
      // Two operands become one result; `!` replaces its operand by a result, so the count stays.
      operands -= c != '!';
      list.hasOnlyORs_ &= c == '|';
      list.hasOnlyAnds_ &= c == '&';
    } else {
      if (!IsOperand(c) || at(i) != ':') return {};
      const size_t start = ++i;
      while (!IsNextTokenStart(at(i), at(i + 1))) ++i;
      if (!ReadValue(ace.substr(start, i - start), &token)) return {};
      ++operands;
    }
    list.Insert(std::move(token));
  }
  // Anything left over lacks an operator, as in " u:1 u:2", which ends with 2.
  if (operands != 1) return {};
  return list;
}

void AceTokenList::Attach(AceTokenList* list) {
  std::ranges::move(list->tokens_, std::back_inserter(tokens_));
  list->tokens_.clear();
}

}  // namespace kivo::fs
