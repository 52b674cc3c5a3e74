/*
 * Turns a serialized filter message into a test of one row by nesting closures: a comparator
 * yields an ordering, Comparison makes that a test of a value, and Build wraps it into a test of a
 * row. An empty std::function passes up through these layers as the sign of something that cannot
 * be judged, until Parse reports it as EINVAL. The page filter goes another way: it builds no
 * test, but stays a message whose count is raised with each returned row and told to the client.
 * Tests of column values keep a reference to the Visit, so a RowJudge must not outlive the Visit
 * it was parsed with.
 */
#include "testing/cluster/tables/filters.h"

#include <regex>

#include "testing/cluster/tables/documents.h"
#include "testing/cluster/tables/store.h"

namespace kivo::fs::standin {
namespace {

// These are empty for what cannot be judged. A value is null when there is none.
using RowTest = std::function<bool(std::string_view key, const StoredRow* row)>;
using ValueTest = std::function<bool(const std::string_view* value)>;

constexpr char kPageFilter[] = "36affe15";

// The operation's number is the index, so the table must stay in the order of the enum. NO_OP is
// ruled out before it can index. An unordered result meets only the != entry.
bool Holds(CompareOpProto op, std::partial_ordering order) {
  const bool results[] = {order < 0, order <= 0, order == 0, order != 0, order >= 0, order > 0};
  return op != NO_OP && results[op];
}

// For comparators that know equal from different but not less from greater: a mismatch is
// unordered, so that != holds while < and > both fail.
std::partial_ordering Match(bool matches) {
  return matches ? std::partial_ordering::equivalent : std::partial_ordering::unordered;
}

// Parses a message, and has `make` build the test from it.
template <class Message, class Make>
auto From(const std::string& bytes, Make make) -> decltype(make(Message())) {
  Message message;
  if (!message.ParseFromString(bytes)) return {};
  return make(message);
}

using Order = std::function<std::partial_ordering(std::string_view value)>;

// The value stands on the left: an operation of "less" holds when the value sorts before the
// operand. The closures copy the parsed message, so they do not depend on `state` afterwards.
Order OrderOf(const std::string& name, const std::string& state) {
  if (name == "05f39865") {
    return From<BinaryComparatorProto>(state, [](const auto& m) -> Order {
      return [m](std::string_view value) { return value <=> m.comparable(); };
    });
  }
  if (name == "df087157") {
    return From<BinaryPrefixComparatorProto>(state, [](const auto& m) -> Order {
      return [m](std::string_view value) {
        // Against the operand "ab", the value "abc" is cut to "ab" and counts as equal; "a" is
        // compared as it is and sorts before it.
        return value.substr(0, m.comparable().size()) <=> m.comparable();
      };
    });
  }
  if (name == "0f960e99") {
    return From<SubstringComparatorProto>(state, [](const auto& m) -> Order {
      return [m](std::string_view value) { return Match(value.find(m.substr()) != value.npos); };
    });
  }
  if (name != "e2d7ba40") return {};
  return From<RegexStringComparatorProto>(state, [](const auto& m) -> Order {
    // The pattern is compiled once, when the test is built. A malformed one throws there, and is
    // turned into an empty Order so that the filter is refused.
    try {
      return [pattern = std::regex(m.pattern())](std::string_view value) {
        return Match(std::regex_match(value.begin(), value.end(), pattern));
      };
    } catch (const std::regex_error&) {
      return {};
    }
  });
}

ValueTest Comparison(const FilterComparatorProto& message) {
  const CompareOpProto op = message.compareop();
  const ComparatorProto& comparator = message.comparator();
  if (comparator.name() == "8543f5eb") {  // compares with nothing
    return [op](const std::string_view* value) { return Holds(op, Match(!value)); };
  }
  const Order order = OrderOf(comparator.name(), comparator.serializedcomparator());
  if (!order) return {};
  // A missing value fails here whatever the operation, even !=; only the comparator above can
  // accept one.
  return [op, order](const std::string_view* value) { return value && Holds(op, order(*value)); };
}

// Integers of different widths compare by number, so an int8 of 5 equals an int64 of 5. This needs
// the kinds from kInt8 to kInt64 to be contiguous. Other pairs of unlike kinds are unordered and
// meet only !=, and containers and decimals are told equal or different, without an order.
std::partial_ordering Compare(const rows::Field& a, const rows::Field& b) {
  const auto whole = [](const rows::Field& f) {
    return f.kind >= rows::kInt8 && f.kind <= rows::kInt64;
  };
  if (whole(a) && whole(b)) return a.number <=> b.number;
  if (a.kind != b.kind) return Match(false);
  if (a.kind == rows::kFloat || a.kind == rows::kDouble) return a.real() <=> b.real();
  if (a.container() || a.kind == rows::kDecimal) {
    return Match(rows::Plain(rows::Named("", a)) == rows::Plain(rows::Named("", b)));
  }
  return std::tie(a.number, a.bytes) <=> std::tie(b.number, b.bytes);
}

// The operand is the one field of a document. A field that is missing meets no condition.
RowTest Condition(const ConditionFilterProto& message) {
  const ComparatorProto& comparator = message.filtercomparator().comparator();
  BinaryComparatorProto operand;
  rows::Doc given;
  // The test below reads children[0] unchecked, so an operand without exactly one field must be
  // refused here.
  if (comparator.name() != "45a94888" ||
      !operand.ParseFromString(comparator.serializedcomparator()) ||
      !rows::DecodeDoc(operand.comparable(), &given) || given.root.children.size() != 1) {
    return {};
  }
  return [message, given](std::string_view, const StoredRow* row) {
    rows::Doc doc;
    if (!row || !row->contains(message.familyid()) ||
        !rows::DecodeDoc(row->at(message.familyid()).block, &doc)) {
      return false;
    }
    const rows::Field* field = FieldAt(doc.root, message.fieldpath());
    return field &&
           Holds(message.filtercomparator().compareop(), Compare(*field, given.root.children[0]));
  };
}

RowTest ColumnValue(const Visit& visit, const SingleColumnValueFilterProto& message) {
  const ValueTest test = Comparison(message.filtercomparator());
  // Only the newest version is looked at, so a filter that explicitly asks for older ones is
  // refused.
  if (!test || (message.has_latestversiononly() && !message.latestversiononly())) return {};
  const int family = visit.schema->FamilyId(message.columnfamily());
  return [&visit, message, test, family](std::string_view, const StoredRow* row) {
    const auto* cell = Newest(visit, row, family, message.columnqualifier());
    // A missing cell is decided here, before the comparator, so `test` is not handed a null by
    // this filter.
    if (!cell) return !message.filterifmissing();
    const std::string_view value = cell->second;
    return test(&value);
  };
}

RowTest Build(const Visit& visit, const FilterMsg& filter) {
  const std::string& state = filter.serializedstate();
  if (filter.id() == "8cbdcd12") return From<ConditionFilterProto>(state, Condition);
  if (filter.id() == "3d83d73d") {
    return From<SingleColumnValueFilterProto>(state,
                                              [&](const auto& m) { return ColumnValue(visit, m); });
  }
  if (filter.id() == "e560ec58") {
    return From<PrefixFilterProto>(state, [](const auto& m) -> RowTest {
      return [m](std::string_view key, const StoredRow*) { return key.starts_with(m.prefix()); };
    });
  }
  if (filter.id() == "469dbd04") {
    return From<RowFilterProto>(state, [](const auto& m) -> RowTest {
      const ValueTest test = Comparison(m.filtercomparator());
      if (!test) return {};
      return
          [test](std::string_view key, const StoredRow* row) { return test(row ? &key : nullptr); };
    });
  }
  if (filter.id() != "a42ebf64") return {};
  return From<FilterListProto>(state, [&](const auto& m) -> RowTest {
    std::vector<RowTest> tests;
    for (const FilterMsg& child : m.filters()) {
      // One child that cannot be judged makes the whole list so; skipping it would change which
      // rows pass.
      if (!tests.emplace_back(Build(visit, child))) return {};
    }
    const bool any = m.operator_() == FilterListProto::MUST_PASS_ONE;
    return [tests, any](std::string_view key, const StoredRow* row) {
      for (const RowTest& test : tests) {
        // With MUST_PASS_ONE the first test that passes decides, otherwise the first that fails.
        // An empty list thus passes nothing in the first case and everything in the other.
        if (test(key, row) == any) return any;
      }
      return !any;
    };
  });
}

}  // namespace

int RowJudge::Parse(const Visit& visit, const FilterMsg& message) {
  if (message.id().empty()) return 0;
  if (message.id() == kPageFilter) {
    // A page size is demanded because its presence is what full() and TellState go by. The state
    // may already hold a count from earlier requests, which then goes on. Inside a list this
    // filter is refused, since Build does not know its id.
    return page_.ParseFromString(message.serializedstate()) && page_.has_pagesize() ? 0 : EINVAL;
  }
  test_ = Build(visit, message);
  return test_ ? 0 : EINVAL;
}

void RowJudge::TellState(ScanResponse* reply) const {
  if (!page_.has_pagesize()) return;
  reply->mutable_filter()->set_id(kPageFilter);
  reply->mutable_filter()->set_serializedstate(page_.SerializeAsString());
}

}  // namespace kivo::fs::standin
