// The expected messages are encoded by hand here, field by field.
#include "fs/client/fileclient/cc/filter/filter.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <optional>
#include <random>

#include "fs/client/fileclient/cc/filter/filter_parser.h"
#include "fs/proto/dbfilters.pb.h"
#include "testing/comma_locale.h"

namespace kivo::fs {
namespace {

using namespace std::string_literals;
using std::string;

// Seven bits to a byte, the lowest first, with the top bit set on each byte but the last. 300
// gives 0xAC, from 300 | 128 cut to eight bits, and then 300 >> 7 = 2.
string Varint(uint64_t n) {
  string out;
  for (; n > 127; n >>= 7) out += static_cast<char>(n | 128);
  return out + static_cast<char>(n);
}
// Wire type 0, which adds nothing to the key. A negative number becomes a 64-bit unsigned one and
// so takes ten bytes, as protobuf encodes a negative int32 too.
string Num(int field, int64_t n) { return Varint(field << 3) + Varint(n); }
// Wire type 2, for strings, bytes and nested messages alike: Str(1, "a") is 0A 01 61.
string Str(int field, const string& s) { return Varint(field << 3 | 2) + Varint(s.size()) + s; }
string Msg(const string& id, const string& state) { return Str(1, id) + Str(2, state); }
// A comparator, already wrapped as field 2 of the comparison that holds it.
string Against(const string& id, const string& value) { return Str(2, Msg(id, Str(1, value))); }

// `op` is 1 for AND and 2 for OR. The filters follow in the order of the text, which the parser
// has to keep.
string List(int op, const std::vector<string>& filters) {
  string state = Num(1, op);
  for (const string& filter : filters) state += Str(2, filter);
  return Msg("a42ebf64", state);
}
string Skip(const string& filter) { return Msg("f3df8d05", Str(1, filter)); }
string While(const string& filter) { return Msg("a96ebe5a", Str(1, filter)); }

// The text lies in memory of just its size, which is gone before the message is read.
std::optional<string> Parse(const string& text) {
  // Without a terminator or spare bytes, a memory checker can notice a read just one character too
  // far.
  auto exact = std::make_unique<char[]>(text.size());
  text.copy(exact.get(), text.size());
  FilterSerializer serializer(exact.get(), text.size());
  if (!serializer.parseFilter()) return std::nullopt;
  exact.reset();
  // Called before the message is read, to show that releasing it leaves it usable for the next
  // request.
  serializer.releaseFilterMsg();
  return serializer.getFilterMsg()->SerializeAsString();
}

struct Case {
  string text;
  string expected;
};

// These also serve RandomTree as leaves. So a text here must be a single filter that ends in ')',
// because an operator may be put right behind it.
std::vector<Case> Leaves() {
  const string column = Str(2, "cf") + Str(3, "q");
  // The first number is the compare operator. The cases below show the numbering: < is 0, <= 1, =
  // 2, != 3, >= 4 and > 5.
  const string equalsAbc = Str(1, Num(1, 2) + Against("05f39865", "abc"));
  // Several cases pin down odd input: 4294967295 wraps to -1, `12ab` is read as 12, and a doubled
  // quote inside quotes stands for one. Column prefixes come out sorted by unsigned bytes, a
  // longer one before its own beginning and with duplicates kept. The chance 0.25 is a
  // little-endian float, 0x3E800000, behind the key 0x0D.
  return {
      {"ColumnCountGetFilter(-5)", Msg("186c38c3", Num(1, -5))},
      {"ColumnCountGetFilter(4294967295)", Msg("186c38c3", Num(1, -1))},
      {"ColumnPaginationFilter(10, 12ab)", Msg("8285f556", Num(1, 10) + Num(2, 12))},
      {"ColumnPaginationFilter('', 20)", Msg("8285f556", Num(2, 20))},
      {"ColumnPrefixFilter('c\0\xff')"s, Msg("9c81c84e", Str(1, "c\0\xff"s))},
      {"ColumnRangeFilter('a', true, 'c', False)",
       Msg("1aad36f1", Str(1, "a") + Num(2, 1) + Str(3, "c") + Num(4, 0))},
      {"ColumnRangeFilter('', x, '', y)", Msg("1aad36f1", "")},
      {"DependentColumnFilter('cf','q')", Msg("1327171f", Str(1, "") + column)},
      {"DependentColumnFilter('cf','q',TRUE,=,'bin:abc')",
       Msg("1327171f", equalsAbc + column + Num(4, 1))},
      {"FamilyFilter(<, ':')", Msg("80e32faa", Str(1, Num(1, 0) + Against("05f39865", "")))},
      {"FamilyFilter(>, '')", Msg("80e32faa", Str(1, Num(1, 5)))},
      {"FamilyFilter('', '')", Msg("80e32faa", Str(1, ""))},
      {"QualifierFilter(<=, 'binaryp:a')",
       Msg("e56c8254", Str(1, Num(1, 1) + Against("df087157", "a")))},
      {"RowFilter(!=, 'regexstring:a:b')",
       Msg("469dbd04", Str(1, Num(1, 3) + Against("e2d7ba40", "a:b")))},
      {"ValueFilter(>=, 'substring:AbC')",
       Msg("ac0ecadb", Str(1, Num(1, 4) + Against("0f960e99", "AbC")))},
      {"FirstKeyOnlyFilter(5, 'x')", Msg("f1482e61", "")},
      {"FirstKeyValueMatchingQualifiersFilter('b', '', a'b'c, 1(2)",
       Msg("27a7bb52", Str(1, "b") + Str(1, "") + Str(1, "a'b'c") + Str(1, "1(2"))},
      {"FuzzyRowFilter('abc', '010', 'd', 1)",
       Msg("d5cd0f36",
           Str(1, Str(1, "abc") + Str(2, "\0\1\0"s)) + Str(1, Str(1, "d") + Str(2, "\1")))},
      {"InclusiveStopFilter('ab'c)", Msg("e73dbdb8", Str(1, "ab"))},
      {"KeyOnlyFilter()", Msg("be2b7415", "")},
      {"KeyOnlyFilter(true)", Msg("be2b7415", Num(1, 1))},
      {"MultipleColumnPrefixFilter('\xe9', 'abc', 'ab', 'b', 'a', 'b')",
       Msg("4705b87e", Str(1, "abc") + Str(1, "ab") + Str(1, "a") + Str(1, "b") + Str(1, "b") +
                           Str(1, "\xe9"))},
      {"PageFilter\t(,007,)", Msg("36affe15", Num(1, 7) + Num(2, 0))},
      {"PageFilter('')", Msg("36affe15", Num(2, 0))},
      {"PrefixFilter('''a) OR (b''')", Msg("e560ec58", Str(1, "'a) OR (b'"))},
      {"PrefixFilter ('')", Msg("e560ec58", "")},
      {"RandomRowFilter(0.25)", Msg("69918e01", "\x0d\0\0\x80\x3e"s)},
      {"SingleColumnValueFilter('cf','q',=,'binary:abc',true,false)",
       Msg("3d83d73d", equalsAbc + column + Num(4, 1) + Num(5, 0))},
      {"SingleColumnValueExcludeFilter('cf','q',=,'binary:abc')",
       Msg("8f3d668d", Str(1, equalsAbc + column))},
      {"TimestampsFilter(300, 9223372036854775807, 0)",
       Msg("f97998a3", Str(1, Varint(300) + Varint(INT64_MAX) + Varint(0)))},
      {"UniquePrefixLenFilter(' 7abc')", Msg("ef8e637c", Num(1, 7))},
  };
}

TEST(Filter, EachFilterGivesItsMessage) {
  for (const auto& [text, expected] : Leaves()) EXPECT_EQ(Parse(text), expected) << text;
  EXPECT_EQ(AlwaysTrueFilter().getFilterMsg()->SerializeAsString(), Msg("7846fa80", ""));
  // This filter can be built directly, as above, but the factory gives null for its type.
  EXPECT_EQ(KivoCFilter::createFilter(kAlwaysTrueFilter), nullptr);
}

// RandomRowFilter(0.25) is the case at stake: number parsing that follows the locale would stop at
// the point and read 0.
TEST(Filter, ADecimalCommaChangesNothing) {
  const kivo::testing::CommaLocale locale;
  // If the locale did not take effect, the loop below would pass without testing anything.
  ASSERT_TRUE(locale.works());
  for (const auto& [text, expected] : Leaves()) EXPECT_EQ(Parse(text), expected) << text;
}

// A random tree, printed with the parentheses that it needs under an operator of `outer`
// precedence, and now and then with more.
Case RandomTree(std::mt19937& random, const std::vector<Case>& leaves, int depth, int outer) {
  Case tree;
  // At depth 0 only a leaf is possible, which ends the recursion. Otherwise 0 is a leaf, 1 SKIP or
  // WHILE, 2 AND and 3 OR, as in the parser.
  const int precedence = depth == 0 ? 0 : random() % 4;
  if (precedence == 0) {
    tree = leaves[random() % leaves.size()];
  } else if (precedence == 1) {
    // With an outer precedence of 2 a list below gets parentheses, while SKIP directly below SKIP
    // may stay bare.
    const Case inner = RandomTree(random, leaves, depth - 1, 2);
    tree = random() % 2 ? Case{"SKIP " + inner.text, Skip(inner.expected)}
                        : Case{"WHILE " + inner.text, While(inner.expected)};
  } else {
    std::vector<string> operands;
    for (int count = 2 + random() % 3; count > 0; count--) {
      // Passing the same precedence puts parentheses around an AND below an AND. Without them the
      // parser would join both into one list, and the expected nested list would not match.
      const Case inner = RandomTree(random, leaves, depth - 1, precedence);
      if (!operands.empty()) {
        // Nothing is needed before the operator, as each operand ends in ')'. The tab is followed
        // by a space because an operator with a tab beside it is read as an ordinary word.
        tree.text += random() % 2 ? "" : "\t ";
        tree.text += precedence == 2 ? "AND" : "OR";
        // The space may be dropped only before a parenthesis, which ends the operator's word just
        // as well.
        if (inner.text[0] != '(' || random() % 2) tree.text += ' ';
      }
      tree.text += inner.text;
      operands.push_back(inner.expected);
    }
    tree.expected = List(precedence - 1, operands);
  }
  // The call from a test passes 4, above each precedence here, so a whole tree gets only the
  // superfluous parentheses, about one time in five.
  if (precedence >= outer || random() % 5 == 0) tree.text = "(" + tree.text + ")";
  return tree;
}

TEST(Filter, ExpressionsGiveTheTreeTheyWerePrintedFrom) {
  const std::vector<Case> leaves = Leaves();
  // A fixed seed gives the same 500 trees on each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 500; i++) {
    const Case tree = RandomTree(random, leaves, 4, 4);
    ASSERT_EQ(Parse(tree.text), tree.expected) << tree.text;
  }
  // An unclosed parenthesis is accepted as long as a filter follows it.
  EXPECT_EQ(Parse("(" + leaves[0].text), leaves[0].expected);
}

TEST(Filter, ABadTextGivesNullAndATrace) {
  // It has 15 characters, so a word after one blank begins at 16, the position that some traces
  // below name.
  const string a = "KeyOnlyFilter()";
  // Here `expected` is a part of the trace instead of a message. An empty one says that nothing
  // may be traced at all.
  const Case cases[] = {
      {" \t()", ""},
      {a + ")", ""},
      {"(", "Incorrect Filter String"},
      {a + " AND " + a + ")", "Mismatched parenthesis"},
      {a + " AND ", "an AND needs two filters - last one"},
      {a + " OR ", "an OR needs two filters - last one"},
      {"SKIP ", "a SKIP wraps a filter"},
      {"WHILE ", "a WHILE wraps a filter"},
      {a + " AND", "Error extracting filter 16"},
      {a + "\tAND " + a, "Error extracting filter 16"},
      {"(AND " + a + ")", "Invalid filter name 'AND'"},
      {"SkipFilter(" + a + ")", "Error extracting filter 0"},
      {"Pagefilter(1)", "Invalid filter name 'Pagefilter'"},
      {"PrefixFilter('ab'')", "Invalid filter format"},
      // Each of these would lose a filter, a comparator or a number.
      {a + " PageFilter(1)", " 0: KeyOnlyFilter"},
      {a + " OR (" + a + a + ")", "Stack still has 1 - "},
      {"FirstKeyOnlyFilter AND PageFilter(1)", "Invalid filter format"},
      {"FirstKeyOnlyFilter(a' ') OR PrefixFilter('b')",
       "Error extracting filter : Invalid argument(22)"},
      {"DependentColumnFilter(f, q, true, =, b:x, y)", "num args 6 invalid"},
      {"PageFilter(9223372036854775808)", "Could not retrieve page size"},
      {"ColumnCountGetFilter(abc)", "Could not retrieve limit"},
      {"ColumnPaginationFilter(1, 9999999999)", "Could not retrieve offset"},
      {"RandomRowFilter(x)", "Could not retrieve chance"},
      // Arguments
      {"SKIP PageFilter(1, 2)", "Could not retrieve the inner filter message"},
      {a + " OR PageFilter()", "Filter 'PageFilter' num args 0 invalid, expected 1"},
      {"ColumnPaginationFilter(1)", "Error: Filter 'ColumnPaginationFilter' num args 1 invalid"},
      {"DependentColumnFilter(f)", "num args 1 invalid"},
      {"DependentColumnFilter(f, q, true, =, '')", "(nil) is not a valid comparator."},
      {"SingleColumnValueFilter(f, q, =)", "num args 3 invalid, expected 4 or 6"},
      {"SingleColumnValueFilter(f, q, =, b:, true, 1)", "Could not retrieve latestVersionOnly"},
      {"RowFilter(EQUAL, b:)", "Invalid compare op: EQ"},
      {"RowFilter(=, binaryx:a)", "Invalid comparator format"},
      {"ColumnRangeFilter(a, true, c, '')", "Could not retrieve maxInclusive"},
      {"KeyOnlyFilter(yes)", "Could not lenAsVal"},
      {"TimestampsFilter(1, -1)", "Could not retrieve timestamp"},
      {"TimestampsFilter('')", "Could not retrieve timestamp"},
      {"FuzzyRowFilter(abc)", "expected non-zero multiple of 2"},
      {"FuzzyRowFilter('', '')", "Unable to read row-key(length: 0)"},
      {"FuzzyRowFilter(abc, 01)", "are not equal"},
      {"FuzzyRowFilter(a, 1, abc, 0?1)", "only '0's and '1's allowed"},
  };
  for (const auto& [text, trace] : cases) {
    ::testing::internal::CaptureStdout();
    ::testing::internal::CaptureStderr();
    const bool parsed = Parse(text).has_value();
    const string log = ::testing::internal::GetCapturedStderr();
    // Traces belong on stderr; a library must not write to its host's stdout.
    EXPECT_EQ(::testing::internal::GetCapturedStdout(), "");
    EXPECT_FALSE(parsed) << text;
    EXPECT_TRUE(trace.empty() ? log.empty() : log.find(trace) != log.npos) << text << "\n" << log;
  }
}

TEST(Filter, DamagedTextsAreReadWithinTheirBounds) {
  const std::vector<Case> leaves = Leaves();
  std::mt19937 random(2);
  ::testing::internal::CaptureStderr();
  for (int i = 0; i < 3000; i++) {
    string text = RandomTree(random, leaves, 2, 4).text;
    // The literal has seven characters, counting the zero byte written out at its end, so `% 7`
    // reaches each of them but not the terminator.
    text[random() % text.size()] = "'(), :\0"[random() % 7];
    // Odd rounds parse the whole text with its one changed character, even ones a shorter
    // beginning that may be empty. The result is ignored, since a damaged text can still be a
    // valid expression.
    Parse(i % 2 ? text : text.substr(0, random() % text.size()));
  }
  ::testing::internal::GetCapturedStderr();
}

TEST(Filter, NestingEndsAtALimitThatFitsASmallStack) {
  const auto run = [](void*) -> void* {
    const auto nested = [](const string& level, int count) {
      string text;
      while (count-- > 0) text += level;
      return Parse(text + "KeyOnlyFilter()").has_value();
    };
    // Each repetition adds one level, the second form by way of parentheses that stay open. The
    // checks are EXPECT because ASSERT needs a function that returns void.
    for (const char* level : {"SKIP ", "KeyOnlyFilter() AND ("}) {
      // The limit itself is allowed: 1000 operators above the filter pass, 1001 do not.
      EXPECT_TRUE(nested(level, 1000));
      EXPECT_FALSE(nested(level, 1001));
    }
    // Far more levels than a stack of 1 MiB could take if reading the text were recursive.
    EXPECT_FALSE(nested("WHILE(", 1000000));
    EXPECT_TRUE(nested("KeyOnlyFilter() OR ", 5000));  // wide, not deep
    return nullptr;
  };
  pthread_attr_t small;
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, 1 << 20);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &small, run, nullptr), 0);
  pthread_join(thread, nullptr);
}

}  // namespace
}  // namespace kivo::fs
