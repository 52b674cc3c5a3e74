/*
 * Parses the text of a filter into an object, and turns filter objects into nested protobuf
 * messages. extractFilter finds the name and the arguments, and getFilterMsg later has the class's
 * own Build make the message, which the filter then keeps. Operators first get the messages of
 * their operands and move them into their own. An operand is left without its message by that and
 * builds a new one if it is asked again.
 */
#include "fs/client/fileclient/cc/filter/filter.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>

#include "fs/client/fileclient/cc/filter/filter_arguments.h"
#include "fs/client/fileclient/cc/filter/filter_catalogue.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// Moves the message of an operand into that of its operator.
bool TakeMessage(KivoCFilter& inner, FilterMsg* to) {
  FilterMsg* message = inner.getFilterMsg();
  if (!message) {
    KTRACE(LibHbaseApi, Err, "ERROR:Could not retrieve the inner filter message");
    return false;
  }
  // Swapped and not copied, so a deep nesting is not copied again at each level. What remains in
  // the operand is no longer its message, so it must be released.
  to->Swap(message);
  inner.releaseFilterMsg();
  return true;
}

// One more than the deepest operand: depths of 1 and 3 give 4, and an empty list gives 1.
uint32_t DepthAbove(const std::vector<FilterPtr>& filters) {
  uint32_t deepest = 0;
  for (const FilterPtr& filter : filters) deepest = std::max(deepest, filter->depth());
  return deepest + 1;
}

// In "FirstKeyOnlyFilter AND PageFilter(1)" the parentheses are the second filter's, which would
// vanish among the arguments of the first.
bool OpensLate(StringRef list) {
  const size_t open = list.find('(');
  // Only blanks, tabs and commas may stand before the parenthesis: " (1)" passes, " AND
  // PageFilter(1)" does not.
  return open != list.npos && open != list.find_first_not_of(" \t,");
}

}  // namespace

// The code must be in the catalogue, since the result of the search is used without a check;
// createFilter looks it up beforehand.
KivoCFilter::KivoCFilter(uint32_t hashCode, uint32_t depth)
    : kind_(*FindFilterKind(hashCode)), depth_(depth) {}

KivoCFilter::~KivoCFilter() = default;

FilterPtr KivoCFilter::createFilter(uint32_t hashValue) {
  const FilterKind* kind = FindFilterKind(hashValue);
  if (!kind || !*kind->name || !kind->build) return nullptr;
  return std::make_unique<SimpleFilter>(hashValue);
}

// Reads one filter that starts at curIdx. In "PageFilter(1)" at 0 the name ends at 10 and the
// parenthesis closes at 12, so the arguments run from 10 up to 13 and the length is 13.
FilterPtr KivoCFilter::extractFilter(StringRef text, size_t curIdx) {
  createFilterMap();
  const size_t closing = FindClosingParenthesis(text, curIdx);
  const size_t startArgs = text.find_first_of(" \t(", curIdx);
  if (closing == text.npos || startArgs == text.npos || startArgs == 0) {
    KTRACE(LibHbaseApi, Err, "Invalid filter format");
    return nullptr;
  }
  const StringRef name = text.substr(curIdx, startArgs - curIdx);
  const FilterKind* kind = FindFilterKind(name);
  if (!kind) {
    KTRACE(LibHbaseApi, Err, "Invalid filter name '%s'",
           std::string(name.substr(0, MAX_FILTER_NAME_LENGTH)).c_str());
    return nullptr;
  }
  FilterPtr filter = createFilter(kind->code);
  if (!filter) return nullptr;

  const size_t endArgs = closing + 1;
  if (OpensLate(text.substr(startArgs, endArgs - startArgs))) {
    KTRACE(LibHbaseApi, Err, "Invalid filter format");
    return nullptr;
  }
  filter->filterLen_ = endArgs - curIdx;
  KTRACE(LibHbaseApi, Debug, "cur %zu %zu %zu\n", curIdx, startArgs, endArgs);
  // The range includes both parentheses. On an error the half-filled filter is destroyed on
  // return.
  if (int err = getFilterArguments(text, &filter->args_, startArgs, endArgs)) {
    KTRACE(LibHbaseApi, Err, "Error extracting filter : %s(%d)", STRERROR(err), err);
    return nullptr;
  }
  return filter;
}

// The filter owns the message: the pointer holds until releaseFilterMsg or the end of the filter.
// A failed Build keeps nothing, so the next call tries again.
FilterMsg* KivoCFilter::getFilterMsg() { return retFilterMsg_ ? retFilterMsg_.get() : Build(); }

void KivoCFilter::releaseFilterMsg() { retFilterMsg_.reset(); }

FilterMsg* KivoCFilter::serializeProtoBuf(const google::protobuf::MessageLite& own) {
  if (own.ByteSizeLong() > INT_MAX) {  // it would be encoded as nothing, which lets all rows pass
    KTRACE(LibHbaseApi, Err, "Filter '%s' is too large", kind_.name);
    return nullptr;
  }
  retFilterMsg_ = std::make_unique<FilterMsg>();
  WrapFilter(kind_.code, own, retFilterMsg_.get());
  return retFilterMsg_.get();
}

const char* KivoCFilter::filterName() const { return kind_.name; }

void KivoCFilter::print() const {
  printf("Filter: name=%s:%zu, numArgs=%zu, len=%zu\n", kind_.name, strlen(kind_.name),
         args_.size(), filterLen_);
}

// Null from the kind's build function is passed on, which in turn makes an operator around this
// filter fail.
FilterMsg* SimpleFilter::Build() {
  const auto own = kind_.build({kind_.name, args_});
  return own ? serializeProtoBuf(*own) : nullptr;
}

// The base class is set up first, so the depth is taken while filtList still holds the filters
// that are moved away below.
FilterList::FilterList(OpType opType, std::vector<FilterPtr> filtList)
    : KivoCFilter(kFilterList, DepthAbove(filtList)),
      opType_(opType),
      filtList_(std::move(filtList)) {}

FilterMsg* FilterList::Build() {
  FilterListProto own;
  own.set_operator_(opType_ == kAnd ? FilterListProto::MUST_PASS_ALL
                                    : FilterListProto::MUST_PASS_ONE);
  KTRACE(LibHbaseApi, Debug, "FilterList: %zu filters", filtList_.size());
  for (const FilterPtr& inner : filtList_) {
    // One operand without a message fails the whole list, since leaving it out would change which
    // rows pass.
    if (!TakeMessage(*inner, own.add_filters())) return nullptr;
  }
  return serializeProtoBuf(own);
}

template <uint32_t kCode, class Proto>
FilterMsg* WrappingFilter<kCode, Proto>::Build() {
  Proto own;
  return TakeMessage(*inner_, own.mutable_filter()) ? serializeProtoBuf(own) : nullptr;
}

// The template's Build is defined only here, so other source files can link just the kinds named
// below; a new wrapping filter needs its own line.
template class WrappingFilter<kSkipFilter, SkipFilterProto>;
template class WrappingFilter<kWhileMatchFilter, WhileMatchFilterProto>;

}  // namespace kivo::fs
