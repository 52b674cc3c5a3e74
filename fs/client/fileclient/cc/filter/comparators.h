// The two arguments of a comparison: an operator such as <=, and a comparator such as binary:abc.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/filter/filter_codes.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ComparatorProto;
class FilterComparatorProto;

// Both return 0, or EINVAL after a trace, with the message as it was.
[[nodiscard]] int setCompareOp(FilterComparatorProto* fcp, StringRef compareOp);
[[nodiscard]] int setComparatorProto(ComparatorProto* comp, StringRef comparator);

// The position of the first colon, or -1 after a trace.
int getComparatorTypeValueSeparator(StringRef comparator);

// A value to compare with, encoded as one of the four types below.
class Comparator {
 public:
  Comparator(uint32_t hashCode, StringRef value);

  uint32_t hashCode() const { return hashCode_; }
  const char* getSerializedArray() const { return serialized_.data(); }
  uint32_t getSerializedLen() const { return serialized_.size(); }

 private:
  uint32_t hashCode_;
  std::string serialized_;
};

template <uint32_t kCode>
struct ComparatorOfType : Comparator {
  explicit ComparatorOfType(StringRef value) : Comparator(kCode, value) {}
};

using BinaryComparator = ComparatorOfType<kBinaryComparator>;
using BinaryPrefixComparator = ComparatorOfType<kBinaryPrefixComparator>;
using RegexStringComparator = ComparatorOfType<kRegexStringComparator>;
using SubstringComparator = ComparatorOfType<kSubstringComparator>;

}  // namespace kivo::fs
