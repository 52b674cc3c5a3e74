// The numbers by which servers know the types of filters and comparators, and the envelope that
// carries a filter. All that is needed to build a filter without a text.
#pragma once

#include <cstdint>
#include <string>

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class FilterMsg;

inline constexpr uint32_t kInvalidFilterHash = 0;
inline constexpr uint32_t kAlwaysFalseFilter = 0xd71875e1;
inline constexpr uint32_t kAlwaysTrueFilter = 0x7846fa80;
inline constexpr uint32_t kColumnCountGetFilter = 0x186c38c3;
inline constexpr uint32_t kColumnPaginationFilter = 0x8285f556;
inline constexpr uint32_t kColumnPrefixFilter = 0x9c81c84e;
inline constexpr uint32_t kColumnRangeFilter = 0x1aad36f1;
inline constexpr uint32_t kDependentColumnFilter = 0x1327171f;
inline constexpr uint32_t kFamilyFilter = 0x80e32faa;
inline constexpr uint32_t kFilterList = 0xa42ebf64;
inline constexpr uint32_t kFirstKeyOnlyFilter = 0xf1482e61;
inline constexpr uint32_t kFirstKeyValueMatchingQualifiersFilter = 0x27a7bb52;
inline constexpr uint32_t kFuzzyRowFilter = 0xd5cd0f36;
inline constexpr uint32_t kInclusiveStopFilter = 0xe73dbdb8;
inline constexpr uint32_t kIndexRowFilter = 0x17544506;
inline constexpr uint32_t kKeyOnlyFilter = 0xbe2b7415;
inline constexpr uint32_t kKeySamplingFilter = 0x3427db73;
inline constexpr uint32_t kMultipleColumnPrefixFilter = 0x4705b87e;
inline constexpr uint32_t kPageFilter = 0x36affe15;
inline constexpr uint32_t kPrefixFilter = 0xe560ec58;
inline constexpr uint32_t kQualifierFilter = 0xe56c8254;
inline constexpr uint32_t kRandomRowFilter = 0x69918e01;
inline constexpr uint32_t kRowFilter = 0x469dbd04;
inline constexpr uint32_t kSingleColumnValueExcludeFilter = 0x8f3d668d;
inline constexpr uint32_t kSingleColumnValueFilter = 0x3d83d73d;
inline constexpr uint32_t kSkipFilter = 0xf3df8d05;
inline constexpr uint32_t kTimestampsFilter = 0xf97998a3;
inline constexpr uint32_t kUniquePrefixLenFilter = 0xef8e637c;
inline constexpr uint32_t kValueFilter = 0xac0ecadb;
inline constexpr uint32_t kWhileMatchFilter = 0xa96ebe5a;

inline constexpr uint32_t kBinaryComparator = 0x05f39865;
inline constexpr uint32_t kBinaryPrefixComparator = 0xdf087157;
inline constexpr uint32_t kBitComparator = 0x6d0837d5;
inline constexpr uint32_t kNullComparator = 0x8543f5eb;
inline constexpr uint32_t kRegexStringComparator = 0xe2d7ba40;
inline constexpr uint32_t kSubstringComparator = 0x0f960e99;

// A type code as messages carry it: eight hexadecimal digits.
std::string TypeCodeText(uint32_t code);

// Puts a filter's own message, which is of the type `code`, into its envelope.
void WrapFilter(uint32_t code, const google::protobuf::MessageLite& own, FilterMsg* out);

}  // namespace kivo::fs
