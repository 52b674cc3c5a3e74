/*
 * Turns a filter's arguments into the protobuf message of its type, driven by one constant table.
 * A caller finds a row by name or by code and calls its build function, an instance of Make: it
 * creates an empty message, lets one Build function check the arguments and fill the fields, and
 * drops the message if that fails. The Build functions share small setters that parse, trace and
 * store. They check the number of arguments before they index any, since the span does not check
 * an index itself.
 */
#include "fs/client/fileclient/cc/filter/filter_catalogue.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/filter/comparators.h"
#include "fs/client/fileclient/cc/filter/filter_arguments.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// The filters tell of a wrong number of arguments in slightly different words, which operators
// search logs for.
enum class Wording { kPlain, kUpper, kUpperLine, kMixedLine };

// Guards the indexing of call.args: the builders stop at once when this is false.
bool HasArgs(const FilterCall& call, int expected, Wording wording) {
  const int found = call.args.size();
  if (found == expected) return true;
  // The order of the Wording values counts here: those from kUpperLine on end with a line break.
  KTRACE(LibHbaseApi, Err, "%sFilter '%s' num args %d invalid, expected %d%s",
         wording == Wording::kPlain       ? ""
         : wording == Wording::kMixedLine ? "Error: "
                                          : "ERROR: ",
         call.name, found, expected, wording >= Wording::kUpperLine ? "\n" : "");
  return false;
}

// Returns false, after a trace.
bool CouldNot(const char* what) {
  KTRACE(LibHbaseApi, Err, "Could not %s", what);
  return false;
}

// These two return their value after a debug trace, so that a field is traced where it is set.
const std::string& Traced(const char* label, const std::string& bytes) {
  // Only the trace is shortened. The whole string is returned, by reference, so it must live until
  // the setter has used it.
  KTRACE(LibHbaseApi, Debug, "%s: %s", label, TraceText(bytes).c_str());
  return bytes;
}

// Flags and 32-bit integers come here too, by conversion, and keep their value when the setter
// narrows them again.
int64_t Traced(const char* label, int64_t number) {
  KTRACE(LibHbaseApi, Debug, "%s: %ld", label, number);
  return number;
}

// In all that follows, an empty argument leaves its field unset.

bool SetComparison(StringRef op, StringRef comparator, FilterComparatorProto* out) {
  // Both parts are optional. mutable_comparator would create an empty sub-message, so it is called
  // only when there is a comparator to put there.
  if (!op.empty() && setCompareOp(out, op) != 0) return false;
  return comparator.empty() || setComparatorProto(out->mutable_comparator(), comparator) == 0;
}

// Reads the first two arguments unchecked: callers must have made sure that there are two.
template <class Proto>
void SetColumn(const FilterCall& call, Proto* out) {
  if (!call.args[0].empty()) out->set_columnfamily(Traced("Family", call.args[0]));
  if (!call.args[1].empty()) out->set_columnqualifier(Traced("Qualifier", call.args[1]));
}

template <class Proto>
bool SetInt(StringRef arg, const char* label, const char* failure, Proto* out,
            void (Proto::*set)(int32_t)) {
  if (arg.empty()) return true;
  // getInt works with unsigned numbers, and the cast below brings the sign back: -1 is read as
  // 4294967295 and stored as -1.
  uint32_t value;
  if (getInt(arg, &value) != 0) return CouldNot(failure);
  (out->*set)(Traced(label, static_cast<int32_t>(value)));
  return true;
}

// A flag can't be empty.
template <class Proto>
bool SetBool(StringRef arg, const char* label, const char* failure, Proto* out,
             void (Proto::*set)(bool)) {
  bool value;
  if (getBool(arg, &value) != 0) return CouldNot(failure);
  (out->*set)(Traced(label, value));
  return true;
}

// Filters that compare

template <class Proto, Wording kWording>
bool BuildCompare(const FilterCall& call, Proto* out) {
  // The count has to come first, as && then stops before args[1] is read. The comparison exists
  // afterwards even if both arguments are empty.
  return HasArgs(call, 2, kWording) &&
         SetComparison(call.args[0], call.args[1], out->mutable_filtercomparator());
}

// The arguments go by position: family, qualifier, drop flag, operator, comparator. To give a
// comparator, a text must give all that come before it; the operator may then be empty, but the
// flag may not.
bool BuildDependentColumn(const FilterCall& call, DependentColumnFilterProto* out) {
  const size_t count = call.args.size();
  if (count < 2 || count > 5) {
    KTRACE(LibHbaseApi, Err, "ERROR: Filter '%s' num args %zu invalid, expected 2 to 5", call.name,
           count);
    return false;
  }
  SetColumn(call, out);
  if (count > 2 && !SetBool(call.args[2], "DropDependentColumn", "retrieve dropDependentColumn",
                            out, &DependentColumnFilterProto::set_dropdependentcolumn)) {
    return false;
  }
  // Created even when there are only two arguments; the last trace reads from it.
  FilterComparatorProto* comparison = out->mutable_filtercomparator();
  if (count > 3 && !SetComparison(call.args[3], "", comparison)) return false;
  // Here an empty comparator is an error.
  if (count > 4 && setComparatorProto(comparison->mutable_comparator(), call.args[4]) != 0)
    return false;
  KTRACE(LibHbaseApi, Debug, " cf=%s qual=%s", out->columnfamily().c_str(),
         out->columnqualifier().c_str());
  KTRACE(LibHbaseApi, Debug, " compOp=%d", comparison->compareop());
  return true;
}

bool BuildSingleColumn(const FilterCall& call, SingleColumnValueFilterProto* out) {
  const size_t count = call.args.size();
  // The two flags come together or not at all, so five arguments are as wrong as three. With four,
  // both fields stay unset.
  if (count != 4 && count != 6) {
    KTRACE(LibHbaseApi, Err, "ERROR: Filter '%s' num args %zu invalid, expected 4 or 6\n",
           call.name, count);
    return false;
  }
  SetColumn(call, out);
  if (!SetComparison(call.args[2], call.args[3], out->mutable_filtercomparator())) return false;
  return count == 4 || (SetBool(call.args[4], "FilterIfMissing", "retrieve filterIfMissing", out,
                                &SingleColumnValueFilterProto::set_filterifmissing) &&
                        SetBool(call.args[5], "LatestVersionOnly", "retrieve latestVersionOnly",
                                out, &SingleColumnValueFilterProto::set_latestversiononly));
}

// Fills the nested message by the same rules. call.name is passed on, so that a trace names the
// filter that was asked for.
bool BuildSingleColumnExclude(const FilterCall& call, SingleColumnValueExcludeFilterProto* out) {
  return BuildSingleColumn(call, out->mutable_singlecolumnvaluefilter());
}

// Filters that choose columns

bool BuildColumnCountGet(const FilterCall& call, ColumnCountGetFilterProto* out) {
  return HasArgs(call, 1, Wording::kUpperLine) &&
         SetInt(call.args[0], "Limit", "retrieve limit", out,
                &ColumnCountGetFilterProto::set_limit);
}

// A bad offset is found only after the limit is set, but that does no harm, as Make then drops the
// message.
bool BuildColumnPagination(const FilterCall& call, ColumnPaginationFilterProto* out) {
  return HasArgs(call, 2, Wording::kMixedLine) &&
         SetInt(call.args[0], "Limit", "retrieve limit", out,
                &ColumnPaginationFilterProto::set_limit) &&
         SetInt(call.args[1], "Offset", "retrieve offset", out,
                &ColumnPaginationFilterProto::set_offset);
}

// Serves the messages that have a prefix field. An empty prefix is accepted.
template <class Proto, Wording kWording>
bool BuildPrefix(const FilterCall& call, Proto* out) {
  if (!HasArgs(call, 1, kWording)) return false;
  if (!call.args[0].empty()) out->set_prefix(Traced("Prefix", call.args[0]));
  return true;
}

// The flag of an empty bound is not looked at.
bool BuildColumnRange(const FilterCall& call, ColumnRangeFilterProto* out) {
  if (!HasArgs(call, 4, Wording::kUpperLine)) return false;
  // For 'b', 'true', '', 'x' only the minimum and its flag are set, and x is never parsed. Two
  // empty bounds give a message without any range, which is no error.
  if (!call.args[0].empty()) {
    out->set_mincolumn(Traced("Min", call.args[0]));
    if (!SetBool(call.args[1], "Min included", "retrieve minInclusive", out,
                 &ColumnRangeFilterProto::set_mincolumninclusive)) {
      return false;
    }
  }
  if (call.args[2].empty()) return true;
  out->set_maxcolumn(Traced("Max", call.args[2]));
  return SetBool(call.args[3], "Max included", "retrieve maxInclusive", out,
                 &ColumnRangeFilterProto::set_maxcolumninclusive);
}

// Takes any number of arguments, even none, and keeps their order. An empty one is added like the
// others, since it is an element of a list here.
bool BuildMatchingQualifiers(const FilterCall& call,
                             FirstKeyValueMatchingQualifiersFilterProto* out) {
  for (const std::string& qualifier : call.args)
    out->add_qualifiers(Traced("Qualifier", qualifier));
  return true;
}

bool BuildMultiplePrefixes(const FilterCall& call, MultipleColumnPrefixFilterProto* out) {
  // Of two that begin alike as far as the shorter goes, the one named first stays first. Servers
  // expect that, but it is no order that a sort could take.
  std::vector<StringRef> rest(call.args.begin(), call.args.end());
  // Each pass takes one prefix out of `rest`. From ab, a, aa the first pass takes aa; then ab and
  // a count as equal and keep their order, which gives aa, ab, a.
  while (!rest.empty()) {
    auto first = rest.begin();
    for (auto it = rest.begin(); it != rest.end(); ++it) {
      // Both sides are cut to the shorter length. The strict comparison keeps the earlier of two
      // equals, and an empty prefix equals all others.
      if (it->substr(0, first->size()) < first->substr(0, it->size())) first = it;
    }
    // The temporary string lives to the end of this statement, long enough for the reference that
    // Traced returns.
    out->add_sortedprefixes(Traced("Qualifier Prefix", std::string(*first)));
    rest.erase(first);
  }
  return true;
}

// Order and duplicates are kept, and no arguments give an empty list. getLong takes only digits,
// so one empty or negative timestamp fails the whole filter.
bool BuildTimestamps(const FilterCall& call, TimestampsFilterProto* out) {
  for (const std::string& arg : call.args) {
    int64_t ts;
    if (getLong(arg, &ts) != 0) return CouldNot("retrieve timestamp");
    out->add_timestamps(Traced("Timestamp", ts));
  }
  return true;
}

// Filters that choose rows

bool BuildNothing(const FilterCall&, google::protobuf::MessageLite*) { return true; }

// `mask` is taken by value because its digits are rewritten in place.
bool AddFuzzyKey(const std::string& key, std::string mask, FuzzyRowFilterProto* out) {
  // Needs its own test, as two empty strings would pass the comparison of lengths below.
  if (key.empty() || mask.empty()) {
    KTRACE(LibHbaseApi, Err, "Unable to read row-key(length: %zu), fuzzy info(length: %zu)",
           key.size(), mask.size());
    return false;
  }
  if (key.size() != mask.size()) {
    KTRACE(
        LibHbaseApi, Err,
        "The length of row-key(length: %zu) and fuzzy info byte array(length: %zu) are not equal",
        key.size(), mask.size());
    return false;
  }
  if (mask.find_first_not_of("01") != mask.npos) {
    KTRACE(LibHbaseApi, Err, "Fuzzy info byte array incorrect, only '0's and '1's allowed");
    return false;
  }
  // Characters become byte values: the mask 0110 turns into the bytes 0, 1, 1, 0. The test above
  // makes sure that nothing else can result.
  for (char& digit : mask) digit -= '0';
  // Added only after all the tests, so that a rejected pair leaves no half-filled element.
  BytesBytesPairProto* pair = out->add_fuzzykeysdata();
  pair->set_first(key);
  pair->set_second(std::move(mask));
  return true;
}

bool BuildFuzzyRow(const FilterCall& call, FuzzyRowFilterProto* out) {
  const size_t count = call.args.size();
  // Zero needs a test of its own because it is even too. Four arguments are two pairs: key, mask,
  // key, mask.
  if (count == 0 || count % 2 != 0) {
    KTRACE(LibHbaseApi, Err,
           "Error: Filter '%s' num args %zu invalid, expected non-zero multiple of 2", call.name,
           count);
    return false;
  }
  for (size_t i = 0; i < count; i += 2) {
    if (!AddFuzzyKey(call.args[i], call.args[i + 1], out)) return false;
  }
  return true;
}

// An empty key is no error: the message is then made without a stop row.
bool BuildInclusiveStop(const FilterCall& call, InclusiveStopFilterProto* out) {
  if (!HasArgs(call, 1, Wording::kUpper)) return false;
  if (!call.args[0].empty()) out->set_stoprowkey(Traced("Stop row-key", call.args[0]));
  return true;
}

// Without arguments the flag stays unset. HasArgs is reached only with one or more, and lets just
// one pass.
bool BuildKeyOnly(const FilterCall& call, KeyOnlyFilterProto* out) {
  return call.args.empty() ||
         (HasArgs(call, 1, Wording::kPlain) &&
          SetBool(call.args[0], "LenAsVal", "lenAsVal", out, &KeyOnlyFilterProto::set_lenasval));
}

bool BuildPage(const FilterCall& call, PageFilterProto* out) {
  if (!HasArgs(call, 1, Wording::kPlain)) return false;
  // Stands before the return for an empty argument, so that it is set with or without a page size.
  out->set_rowsaccepted(0);
  if (call.args[0].empty()) return true;
  int64_t pageSize;
  // Unlike the limits that SetInt reads, a page size has 64 bits and must be all digits, so -1 is
  // rejected.
  if (getLong(call.args[0], &pageSize) != 0) return CouldNot("retrieve page size");
  out->set_pagesize(Traced("Page Size", pageSize));
  return true;
}

bool BuildRandomRow(const FilterCall& call, RandomRowFilterProto* out) {
  if (!HasArgs(call, 1, Wording::kPlain)) return false;
  if (call.args[0].empty()) return true;
  float chance;
  if (getFloat(call.args[0], &chance) != 0) return CouldNot("retrieve chance");
  // Not passed through Traced, which would convert the float to an int64_t: a chance of 0.5 would
  // be shown and returned as 0.
  KTRACE(LibHbaseApi, Debug, "Chance: %f", chance);
  out->set_chance(chance);
  return true;
}

// getInt reads only the number at the start, so 12ab counts as 12.
bool BuildUniquePrefixLen(const FilterCall& call, UniquePrefixLenFilterProto* out) {
  return HasArgs(call, 1, Wording::kUpper) &&
         SetInt(call.args[0], "uniqueLen", "retrieve uniqueLen", out,
                &UniquePrefixLenFilterProto::set_uniqprefixlen);
}

// Gives a builder the signature that FilterKind::build needs, with the message type and the
// builder fixed at compile time. On failure `own` is destroyed with whatever was already set, so a
// caller never gets a partly filled message.
template <class Proto, auto kBuild>
std::unique_ptr<google::protobuf::MessageLite> Make(const FilterCall& call) {
  auto own = std::make_unique<Proto>();
  if (!kBuild(call, own.get())) return nullptr;
  return own;
}

// Names, where not empty, and codes must be unique, because Find takes the first match; the order
// of rows matters for nothing else but the listing. A row with a null function can be found but
// not built, so callers have to test the pointer. Rows with BuildNothing accept arguments and
// ignore them.
constexpr FilterKind kCatalogue[] = {
    {"BinaryComparator", kBinaryComparator, nullptr},
    {"BinaryPrefixComparator", kBinaryPrefixComparator, nullptr},
    {"BitComparator", kBitComparator, nullptr},
    {"ColumnCountGetFilter", kColumnCountGetFilter,
     Make<ColumnCountGetFilterProto, BuildColumnCountGet>},
    {"ColumnPaginationFilter", kColumnPaginationFilter,
     Make<ColumnPaginationFilterProto, BuildColumnPagination>},
    {"ColumnPrefixFilter", kColumnPrefixFilter,
     Make<ColumnPrefixFilterProto, BuildPrefix<ColumnPrefixFilterProto, Wording::kUpper>>},
    {"ColumnRangeFilter", kColumnRangeFilter, Make<ColumnRangeFilterProto, BuildColumnRange>},
    {"DependentColumnFilter", kDependentColumnFilter,
     Make<DependentColumnFilterProto, BuildDependentColumn>},
    {"FamilyFilter", kFamilyFilter,
     Make<FamilyFilterProto, BuildCompare<FamilyFilterProto, Wording::kUpper>>},
    {"FilterList", kFilterList, nullptr},
    {"FirstKeyOnlyFilter", kFirstKeyOnlyFilter, Make<FirstKeyOnlyFilterProto, BuildNothing>},
    {"FirstKeyValueMatchingQualifiersFilter", kFirstKeyValueMatchingQualifiersFilter,
     Make<FirstKeyValueMatchingQualifiersFilterProto, BuildMatchingQualifiers>},
    {"FuzzyRowFilter", kFuzzyRowFilter, Make<FuzzyRowFilterProto, BuildFuzzyRow>},
    {"InclusiveStopFilter", kInclusiveStopFilter,
     Make<InclusiveStopFilterProto, BuildInclusiveStop>},
    {"IndexRowFilter", kIndexRowFilter, nullptr},
    {"KeyOnlyFilter", kKeyOnlyFilter, Make<KeyOnlyFilterProto, BuildKeyOnly>},
    {"MultipleColumnPrefixFilter", kMultipleColumnPrefixFilter,
     Make<MultipleColumnPrefixFilterProto, BuildMultiplePrefixes>},
    {"NullComparator", kNullComparator, nullptr},
    {"PageFilter", kPageFilter, Make<PageFilterProto, BuildPage>},
    {"PrefixFilter", kPrefixFilter,
     Make<PrefixFilterProto, BuildPrefix<PrefixFilterProto, Wording::kPlain>>},
    {"QualifierFilter", kQualifierFilter,
     Make<QualifierFilterProto, BuildCompare<QualifierFilterProto, Wording::kPlain>>},
    {"RandomRowFilter", kRandomRowFilter, Make<RandomRowFilterProto, BuildRandomRow>},
    {"RegexStringComparator", kRegexStringComparator, nullptr},
    {"RowFilter", kRowFilter, Make<RowFilterProto, BuildCompare<RowFilterProto, Wording::kPlain>>},
    {"SingleColumnValueExcludeFilter", kSingleColumnValueExcludeFilter,
     Make<SingleColumnValueExcludeFilterProto, BuildSingleColumnExclude>},
    {"SingleColumnValueFilter", kSingleColumnValueFilter,
     Make<SingleColumnValueFilterProto, BuildSingleColumn>},
    {"SkipFilter", kSkipFilter, nullptr},
    {"SubstringComparator", kSubstringComparator, nullptr},
    {"TimestampsFilter", kTimestampsFilter, Make<TimestampsFilterProto, BuildTimestamps>},
    {"UniquePrefixLenFilter", kUniquePrefixLenFilter,
     Make<UniquePrefixLenFilterProto, BuildUniquePrefixLen>},
    {"ValueFilter", kValueFilter,
     Make<ValueFilterProto, BuildCompare<ValueFilterProto, Wording::kUpper>>},
    {"WhileMatchFiter", kWhileMatchFilter, nullptr},  // spelt so for good
    {"", kAlwaysFalseFilter, Make<AlwaysFalseFilterProto, BuildNothing>},
    {"", kAlwaysTrueFilter, Make<AlwaysTrueFilterProto, BuildNothing>},
    {"", kKeySamplingFilter, Make<KeySamplingFilterProto, BuildNothing>},
};

// Searches row by row, comparing `key` with the given member. The result points into the constant
// table, so it stays valid and must not be freed.
template <class Key, class Member>
const FilterKind* Find(Key key, Member member) {
  const FilterKind* kind = std::ranges::find(kCatalogue, key, member);
  return kind == std::end(kCatalogue) ? nullptr : kind;
}

}  // namespace

// Without this test an empty name would match the first row that has none, which is
// kAlwaysFalseFilter.
const FilterKind* FindFilterKind(StringRef name) {
  return name.empty() ? nullptr : Find(name, &FilterKind::name);
}

// The only way to the rows without a name. A code that has no row, such as kInvalidFilterHash,
// gives null.
const FilterKind* FindFilterKind(uint32_t code) { return Find(code, &FilterKind::code); }

// Lookups do not depend on this call. Several threads may make it at once: one writes the list and
// the others wait for it.
void createFilterMap() {
  static std::once_flag once;
  std::call_once(once, [] {
    for (const FilterKind& kind : kCatalogue) {
      if (*kind.name) KTRACE(LibHbaseApi, Debug, " %s:0x%x\n", kind.name, kind.code);
    }
  });
}

}  // namespace kivo::fs
