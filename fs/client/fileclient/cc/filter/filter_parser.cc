/*
 * Turns the text of a filter expression into a tree of filters, and the tree into the message that
 * requests carry. The text is read once from left to right: finished filters go on one stack,
 * operators and open parentheses on another. An operator is applied to the filters on top once a
 * looser operator, a closing parenthesis or the end of the text shows that its operands are
 * complete. One filter must be left over; it becomes the root, and the serializer keeps it because
 * the message belongs to it.
 */
#include "fs/client/fileclient/cc/filter/filter_parser.h"

#include <iterator>
#include <vector>

#include "fs/client/fileclient/cc/filter/filter.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// What waits for its operands.
struct Operator {
  StringRef word;
  int precedence;  // the smaller binds more tightly
  bool infix;
  const char* noOperand;
};

constexpr Operator kSkip{"SKIP", 1, false, "Incorrect input string - a SKIP wraps a filter"};
constexpr Operator kWhile{"WHILE", 1, false, "Incorrect input string - a WHILE wraps a filter"};
constexpr Operator kAnd{"AND", 2, true,
                        "Incorrect input string - an AND needs two filters - last one"};
constexpr Operator kOr{"OR", 3, true,
                       "Incorrect input string - an OR needs two filters - last one"};
// The largest precedence, so the loop in ReadToken stops here and no operator inside the
// parenthesis takes an operand from outside it.
constexpr Operator kLeftParen{"(", 4, false, "Incorrect Filter String"};

// The operator that stands at `at`, or null. A tab beside it makes it an ordinary word.
const Operator* OperatorAt(StringRef text, size_t at) {
  for (const Operator* op : {&kOr, &kAnd, &kSkip, &kWhile}) {
    const size_t end = at + op->word.size();
    // A word at the very end of the text is no operator. "KeyOnlyFilter() AND" therefore fails at
    // 16, where AND is read as a filter.
    if (end >= text.size() || !text.substr(at).starts_with(op->word)) continue;
    // The start of the text counts as an open parenthesis: SKIP and WHILE may stand there, AND and
    // OR may not.
    const char before = at == 0 ? '(' : text[at - 1];
    if ((before == ' ' || before == ')' || (before == '(' && !op->infix)) &&
        (text[end] == ' ' || text[end] == '(')) {
      return op;
    }
  }
  return nullptr;
}

// Reads one expression by operator precedence, without recursion.
class Parser {
 public:
  FilterPtr Parse(StringRef text) {
    for (size_t at = 0; at < text.size();) {
      const size_t length = ReadToken(text, at);
      if (length == 0) return nullptr;
      at += length;
    }
    while (!operators_.empty()) {
      if (!ApplyTop()) return nullptr;
    }
    if (filters_.empty()) return nullptr;
    FilterPtr root = PopFilter();
    if (filters_.empty()) return root;

    // An operator was forgotten. The last filter alone would let rows pass that are not wanted.
    KTRACE(LibHbaseApi, Err, "Stack still has %zu - ", filters_.size());
    for (size_t count = 0; !filters_.empty(); count++, filters_.pop_back()) {
      KTRACE(LibHbaseApi, Err, " %zu: %s", count, filters_.back()->filterName());
    }
    return nullptr;
  }

 private:
  // Returns the length of what it has read, 0 on failure.
  size_t ReadToken(StringRef text, size_t at) {
    if (text[at] == ' ' || text[at] == '\t') return 1;
    if (text[at] == ')') return CloseParenthesis() ? 1 : 0;
    if (text[at] == '(') {
      operators_.push_back(&kLeftParen);
      return 1;
    }
    if (const Operator* op = OperatorAt(text, at)) {
      // Strictly smaller, so equal operators stay stacked until ApplyTop joins their run. In `a
      // AND b OR c` the OR (3) applies the AND (2) first; in `a OR b AND c` the AND leaves the OR
      // waiting.
      while (!operators_.empty() && operators_.back()->precedence < op->precedence) {
        if (!ApplyTop()) return 0;
      }
      operators_.push_back(op);
      return op->word.size();
    }
    FilterPtr filter = KivoCFilter::extractFilter(text, at);
    if (!filter) {
      KTRACE(LibHbaseApi, Err, "Error extracting filter %zu", at);
      return 0;
    }
    return filters_.emplace_back(std::move(filter))->filterLen();
  }

  bool CloseParenthesis() {
    // Needed before back(), which an empty vector does not allow. The loop below checks again
    // after each operator that it applies.
    if (operators_.empty()) return false;
    while (operators_.back() != &kLeftParen) {
      if (!ApplyTop()) return false;
      if (operators_.empty()) {
        KTRACE(LibHbaseApi, Err, "Mismatched parenthesis");
        return false;
      }
    }
    operators_.pop_back();
    return true;
  }

  // Replaces the operands of the top operator by their filter. A run of AND or of OR makes one
  // list, and a parenthesis that was never closed changes nothing.
  bool ApplyTop() {
    const Operator* op = operators_.back();
    // A run of n infix operators takes n + 1 filters: for `a AND b AND c` the loop pops two ANDs
    // and the count goes 1, 2, 3. SKIP, WHILE and a parenthesis take one.
    size_t operands = op->infix ? 1 : 0;
    do {
      operators_.pop_back();
      operands++;
    } while (op->infix && !operators_.empty() && operators_.back() == op);
    if (filters_.size() < operands) {
      KTRACE(LibHbaseApi, Err, "%s", op->noOperand);
      return false;
    }

    if (op->infix) {
      // The operands lie at the end of the stack in the order of the text, and the list keeps that
      // order.
      std::vector<FilterPtr> list(std::make_move_iterator(filters_.end() - operands),
                                  std::make_move_iterator(filters_.end()));
      filters_.resize(filters_.size() - operands);
      filters_.push_back(std::make_unique<FilterList>(
          op == &kAnd ? FilterList::kAnd : FilterList::kOr, std::move(list)));
    } else if (op == &kSkip) {
      filters_.push_back(std::make_unique<SkipFilter>(PopFilter()));
    } else if (op == &kWhile) {
      filters_.push_back(std::make_unique<WhileFilter>(PopFilter()));
    }
    // Tested after each operator, so a text with a million levels is given up at the first one too
    // many.
    if (filters_.back()->depth() <= FilterSerializer::kMaxDepth) return true;
    KTRACE(LibHbaseApi, Err, "Filter is nested more than %u levels deep",
           FilterSerializer::kMaxDepth);
    return false;
  }

  FilterPtr PopFilter() {
    FilterPtr filter = std::move(filters_.back());
    filters_.pop_back();
    return filter;
  }

  std::vector<const Operator*> operators_;
  std::vector<FilterPtr> filters_;
};

}  // namespace

FilterSerializer::FilterSerializer(const char* parseArray, uint32_t parseArrayLen)
    : text_(parseArray, parseArray ? parseArrayLen : 0) {}

FilterSerializer::~FilterSerializer() = default;

FilterMsg* FilterSerializer::parseFilter() {
  // The tree has to stay in the member, since the message goes with it. A second call would
  // destroy a message already handed out.
  topFilter_ = Parser().Parse(text_);
  message_ = topFilter_ ? topFilter_->getFilterMsg() : nullptr;
  return message_;
}

}  // namespace kivo::fs
