/*
 * Turns the two texts of a comparison into protobuf fields. An operator is looked up whole in a
 * table. A comparator is cut at its first colon into a type word and a value, and the value is
 * then serialized under the code of that type. The output message is written only once the text
 * has been recognised.
 */
#include "fs/client/fileclient/cc/filter/comparators.h"

#include <cerrno>

#include "fs/client/fileclient/cc/filter/filter_arguments.h"
#include "fs/client/fileclient/cc/filter/filter_catalogue.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// Compared as whole texts, so "<" cannot be taken for "<=" and the order of the rows does not
// matter.
constexpr std::pair<StringRef, CompareOpProto> kOperators[] = {
    {"<", LESS},       {"<=", LESS_OR_EQUAL},    {"=", EQUAL},
    {"!=", NOT_EQUAL}, {">=", GREATER_OR_EQUAL}, {">", GREATER},
};

// A shortened word means the first that begins with it.
constexpr std::pair<StringRef, uint32_t> kTypeWords[] = {
    {"binary", kBinaryComparator},
    {"binaryprefix", kBinaryPrefixComparator},
    {"regexstring", kRegexStringComparator},
    {"substring", kSubstringComparator},
};

}  // namespace

// The messages of all four types have the value as their field 1, so one serves for all.
Comparator::Comparator(uint32_t hashCode, StringRef value) : hashCode_(hashCode) {
  BinaryComparatorProto own;
  own.set_comparable(std::string(value));
  serialized_ = own.SerializeAsString();
}

int setCompareOp(FilterComparatorProto* fcp, StringRef compareOp) {
  for (const auto& [text, op] : kOperators) {
    if (text != compareOp) continue;
    KTRACE(LibHbaseApi, Debug, "CompareOp: %s", CompareOpProto_Name(op).c_str());
    fcp->set_compareop(op);
    return 0;
  }
  // No operator is longer than two characters, so that much is enough for the trace.
  KTRACE(LibHbaseApi, Err, "Invalid compare op: %s", TraceText(compareOp.substr(0, 2)).c_str());
  return EINVAL;
}

int getComparatorTypeValueSeparator(StringRef comparator) {
  // Only the first colon separates: "binary:a:b" has the value "a:b".
  if (const size_t colon = comparator.find(':'); colon != comparator.npos) return colon;
  KTRACE(LibHbaseApi, Err, " %s is not a valid comparator.",
         comparator.empty() ? "(nil)" : std::string(comparator).c_str());
  return -1;
}

int setComparatorProto(ComparatorProto* comp, StringRef comparator) {
  const int separator = getComparatorTypeValueSeparator(comparator);
  if (separator < 0) {
    KTRACE(LibHbaseApi, Err, "No separator found in comparator argument");
    return EINVAL;
  }
  const StringRef value = comparator.substr(separator + 1);
  for (const auto& [word, code] : kTypeWords) {
    // The first row that fits wins, so the order of the table matters: "b" and "binary" mean
    // binary, while "binaryp" means binaryprefix. An empty word, as in ":abc", fits the first row.
    if (!word.starts_with(comparator.substr(0, separator))) continue;
    KTRACE(LibHbaseApi, Debug, "%s: %s", FindFilterKind(code)->name, TraceText(value).c_str());
    const Comparator encoded(code, value);
    comp->set_name(TypeCodeText(encoded.hashCode()));
    comp->set_serializedcomparator(encoded.getSerializedArray(), encoded.getSerializedLen());
    return 0;
  }
  KTRACE(LibHbaseApi, Err, "Invalid comparator format");
  return EINVAL;
}

}  // namespace kivo::fs
