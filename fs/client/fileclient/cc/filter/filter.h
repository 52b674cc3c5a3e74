// The nodes of a filter expression's tree. One thread at a time uses a tree.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/filter/filter_codes.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

struct FilterKind;

// A filter of any type, and the message made of it.
class KivoCFilter {
 public:
  virtual ~KivoCFilter();

  // A filter without arguments; null for a type that a text can't name.
  static std::unique_ptr<KivoCFilter> createFilter(uint32_t hashValue);

  // Reads the filter whose name begins at `curIdx`, with its arguments. Null if there is none.
  static std::unique_ptr<KivoCFilter> extractFilter(StringRef text, size_t curIdx);

  // The message, which the filter keeps until releaseFilterMsg. Null, after a trace, if the
  // arguments are of no use.
  FilterMsg* getFilterMsg();
  void releaseFilterMsg();

  const char* filterName() const;
  size_t filterLen() const { return filterLen_; }  // in the text, up to its closing parenthesis
  uint32_t depth() const { return depth_; }        // how many operators lie above its deepest leaf

  // For debugging: one line on standard output.
  void print() const;

 protected:
  explicit KivoCFilter(uint32_t hashCode, uint32_t depth = 0);

  // Gives the filter's own message to serializeProtoBuf, or returns null.
  virtual FilterMsg* Build() = 0;
  FilterMsg* serializeProtoBuf(const google::protobuf::MessageLite& own);

  const FilterKind& kind_;
  std::vector<std::string> args_;

 private:
  std::unique_ptr<FilterMsg> retFilterMsg_;
  size_t filterLen_ = 0;
  uint32_t depth_;
};

using FilterPtr = std::unique_ptr<KivoCFilter>;

// A filter whose message is made of its arguments, as its row of the catalogue says.
class SimpleFilter : public KivoCFilter {
 public:
  explicit SimpleFilter(uint32_t hashCode) : KivoCFilter(hashCode) {}

 private:
  FilterMsg* Build() override;
};

template <uint32_t kCode>
struct FilterOfType : SimpleFilter {
  FilterOfType() : SimpleFilter(kCode) {}
};

using AlwaysFalseFilter = FilterOfType<kAlwaysFalseFilter>;
using AlwaysTrueFilter = FilterOfType<kAlwaysTrueFilter>;
using ColumnCountGetFilter = FilterOfType<kColumnCountGetFilter>;
using ColumnPaginationFilter = FilterOfType<kColumnPaginationFilter>;
using ColumnPrefixFilter = FilterOfType<kColumnPrefixFilter>;
using ColumnRangeFilter = FilterOfType<kColumnRangeFilter>;
using DependentColumnFilter = FilterOfType<kDependentColumnFilter>;
using FamilyFilter = FilterOfType<kFamilyFilter>;
using FirstKeyOnlyFilter = FilterOfType<kFirstKeyOnlyFilter>;
using FirstKeyValueMatchingQualifiersFilter = FilterOfType<kFirstKeyValueMatchingQualifiersFilter>;
using FuzzyRowFilter = FilterOfType<kFuzzyRowFilter>;
using InclusiveStopFilter = FilterOfType<kInclusiveStopFilter>;
using KeyOnlyFilter = FilterOfType<kKeyOnlyFilter>;
using KeySamplingFilter = FilterOfType<kKeySamplingFilter>;
using MultipleColumnPrefixFilter = FilterOfType<kMultipleColumnPrefixFilter>;
using PageFilter = FilterOfType<kPageFilter>;
using PrefixFilter = FilterOfType<kPrefixFilter>;
using QualifierFilter = FilterOfType<kQualifierFilter>;
using RandomRowFilter = FilterOfType<kRandomRowFilter>;
using RowFilter = FilterOfType<kRowFilter>;
using SingleColumnValueExcludeFilter = FilterOfType<kSingleColumnValueExcludeFilter>;
using SingleColumnValueFilter = FilterOfType<kSingleColumnValueFilter>;
using TimestampsFilter = FilterOfType<kTimestampsFilter>;
using UniquePrefixLenFilter = FilterOfType<kUniquePrefixLenFilter>;
using ValueFilter = FilterOfType<kValueFilter>;

// A run of AND, or of OR.
class FilterList : public KivoCFilter {
 public:
  enum OpType : uint32_t { kAnd = 1, kOr = 2 };

  FilterList(OpType opType, std::vector<FilterPtr> filtList);

 private:
  FilterMsg* Build() override;

  OpType opType_;
  std::vector<FilterPtr> filtList_;
};

// An operator in front of one filter.
template <uint32_t kCode, class Proto>
class WrappingFilter : public KivoCFilter {
 public:
  explicit WrappingFilter(FilterPtr inner)
      : KivoCFilter(kCode, inner->depth() + 1), inner_(std::move(inner)) {}

 private:
  FilterMsg* Build() override;

  FilterPtr inner_;
};

class SkipFilterProto;
class WhileMatchFilterProto;
using SkipFilter = WrappingFilter<kSkipFilter, SkipFilterProto>;
using WhileFilter = WrappingFilter<kWhileMatchFilter, WhileMatchFilterProto>;
extern template class WrappingFilter<kSkipFilter, SkipFilterProto>;
extern template class WrappingFilter<kWhileMatchFilter, WhileMatchFilterProto>;

}  // namespace kivo::fs
