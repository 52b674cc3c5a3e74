// Values: their order, decimals, and casts for indexes.
#include <cmath>

#include "fs/common/rowfmt/for_test.h"
#include "fs/proto/dbserver.pb.h"
#include "testing/comma_locale.h"

namespace kivo::fs {
namespace {

using namespace standin::rows;

Field Dec(std::string_view hex, int32_t scale) {
  // The cast keeps the bits of a negative scale. The bytes are a signed integer, the highest byte
  // first, and the scale moves the decimal point: "E7" with 1 is -25 / 10 = -2.5, and "01" with
  // -20 is 10^20.
  return {.kind = kDecimal, .bytes = Hex(hex), .scale = static_cast<uint32_t>(scale)};
}

TEST(DocValue, OrdersValuesThatAreComparable) {
  // Each row must rise strictly, as its values are all compared with each other. The float 0.1
  // stands after the double because it is rounded up, to about 0.1000000015. The two largest
  // integers would be equal as doubles.
  const std::vector<Field> ascending[] = {
      {Number(kInt8, -1), Number(kInt64, 0), Real(kDouble, 0.1), Real(kFloat, 0.1),
       Number(kInt16, 300), Number(kInt64, INT64_MAX - 1), Number(kInt64, INT64_MAX)},
      {Text(""), Text("ab"), Text("abc"), Text("\xFF")},
      {Number(kDate, -1), Number(kDate, 1)},
      {Number(kBool, 0), Number(kBool, 1)},
      {Dec("FF", INT32_MIN), Dec("FF 00", 0), Dec("FF FF 80", 0), Dec("E7", 1), Dec("FE", 0),
       Dec("", 5), Dec("01", INT32_MAX), Dec("0F", 1), Dec("02", 0), Dec("19", 1),
       Dec("05 6B C7 5E 2D 63 0F FF FF", 0), Dec("01", -20), Dec("05 6B C7 5E 2D 63 10 00 01", 0),
       Dec("01", INT32_MIN)},
  };
  Arena arena;
  for (const std::vector<Field>& values : ascending) {
    for (const Field& a : values) {
      for (const Field& b : values) {
        const DocValue *mine = ToLibrary(a, &arena), *theirs = ToLibrary(b, &arena);
        // Both fields lie in the same vector, so the order of their addresses is the order
        // expected, and a value compared with itself has to give 0.
        EXPECT_EQ(mine->CompareTo(theirs) <=> 0, &a <=> &b) << &a - &values[0] << &b - &values[0];
        EXPECT_EQ(mine->Equals(theirs), &a == &b);
      }
    }
  }
  auto equal = [&](const Field& a, const Field& b) {
    return ToLibrary(a, &arena)->Equals(ToLibrary(b, &arena));
  };
  EXPECT_TRUE(equal(Real(kDouble, NAN), Number(kInt32, 5)));
  // The nine bytes are 0x56BC75E2D63100000, which is 10^20 and so equals 1 with a scale of -20.
  EXPECT_TRUE(equal(Dec("05 6B C7 5E 2D 63 10 00 00", 0), Dec("01", -20)));
  EXPECT_TRUE(equal(Dec("00", 1), Dec("", 7)));
  // The kinds decide here: a decimal and an integer are not equal even when both stand for 5.
  EXPECT_FALSE(equal(Dec("05", 0), Number(kInt32, 5)));
  EXPECT_FALSE(equal(Number(kDate, 5), Number(kTimestamp, 5)));
  EXPECT_FALSE(equal(Map({}), Array({})));
}

TEST(Decimal, PrintsItsIntegerInHexadecimal) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "0x0"},
      {"04 D2", "0x4d2"},
      {"FF 00", "-0x100"},
      {"80 00 00 00 00 00 00 00", "-0x8000000000000000"},
      {"00 FF FF FF FF FF FF FF FF", "0xffffffffffffffff"},
      {"FF 00 00 00 00 00 00 00 00", "-0x10000000000000000"},
  };
  Arena arena;
  for (const auto& [hex, text] : cases) {
    // Each case has a scale of 2, which must not show in the text, since just the integer is
    // printed.
    EXPECT_STREQ(Decimal(ToLibrary(Dec(hex, 2), &arena)->value.v_decimal).AsCStr(), text);
  }
  // The text would be "-0x1f", and its length of 5 is returned even with no buffer to write to.
  EXPECT_EQ(Decimal(int64_t{-31}).SPrint(nullptr, 0), 5);
}

TEST(IndexCast, ConvertsAsTheServersDoInAnyLocale) {
  const kivo::testing::CommaLocale locale;
  ASSERT_TRUE(locale.works());
  using Is = SIndexInfo;
  const std::optional<Field> none;
  // Source, target type and result, where `none` means that CastTo returns null. Text that is too
  // large for INT wraps, 3000000000 - 2^32 = -1294967296, while the double 3e9 gives INT32_MIN.
  // February 30 runs on to March 2, day 18688. In "12:30:45.5" the 5 counts as 5 milliseconds:
  // 45045000 + 5.
  const std::tuple<Field, Is::CastType, std::optional<Field>> cases[] = {
      {Field{kNull}, Is::DOUBLE, Field{kNull}},
      {Field{kNull}, Is::SHORT, none},
      {Dec("01", 0), Is::STRING, none},
      {Text(""), Is::LONG, Number(kInt64, 0)},
      {Text(" 42"), Is::INT, Number(kInt32, 42)},
      {Text("42 "), Is::INT, none},
      {Text("0x1A"), Is::INT, none},
      {Text("3000000000", kBinary), Is::INT, Number(kInt32, 3000000000 - (int64_t{1} << 32))},
      {Text("99999999999999999999"), Is::LONG, Number(kInt64, INT64_MAX)},
      {Real(kDouble, -2.7), Is::INT, Number(kInt32, -2)},
      {Real(kDouble, 3e9), Is::INT, Number(kInt32, INT32_MIN)},
      {Real(kFloat, NAN), Is::LONG, Number(kInt64, INT64_MIN)},
      {Number(kBool, 1), Is::LONG, Number(kInt64, 1)},
      {Number(kBool, 1), Is::FLOAT, none},
      {Text("0.25"), Is::DOUBLE, Real(kDouble, 0.25)},
      {Text("1e3"), Is::FLOAT, Real(kFloat, 1000)},
      {Real(kDouble, 1e300), Is::FLOAT, Real(kFloat, INFINITY)},
      {Text("Yes"), Is::BOOLEAN, Number(kBool, 1)},
      {Text("OFF"), Is::BOOLEAN, Number(kBool, 0)},
      {Text("2"), Is::BOOLEAN, none},
      {Text("1", kBinary), Is::BOOLEAN, none},
      {Real(kDouble, -0.0), Is::BOOLEAN, Number(kBool, 0)},
      {Real(kDouble, 1.5), Is::STRING, Text("1.5000000000000000")},
      {Real(kFloat, 1.5), Is::STRING, Text("1.500000")},
      {Text(std::string(40, 'x')), Is::STRING, Text(std::string(29, 'x'))},
      {Number(kDate, 0), Is::STRING, Text("1970-01-01")},
      {Number(kDate, int64_t{1} << 45), Is::STRING, none},
      {Number(kTime, 45045123), Is::STRING, Text("12:30:45.123")},
      {Number(kTimestamp, -1), Is::STRING, Text("1969-12-31T23:59:59.999Z")},
      {Text("2021-02-30"), Is::DATE, Number(kDate, 18688)},
      {Text("2021-03-04x"), Is::DATE, none},
      {Text("-2147483648-1-1"), Is::DATE, none},
      {Number(kInt32, 86400000), Is::DATE, Number(kDate, 1)},
      {Number(kInt16, 1), Is::DATE, none},
      {Text("12:30"), Is::TIME, Number(kTime, 45000000)},
      {Text("12:30:45.5"), Is::TIME, Number(kTime, 45045005)},
      {Text("12:30:45"), Is::TIME, none},
      {Text("1000:00"), Is::TIME, Number(kTime, 3600000000 - (int64_t{1} << 32))},
      {Number(kTimestamp, 86400007), Is::TIME, Number(kTime, 7)},
      {Text("1970-01-01T00:00:01.500Z"), Is::TIMESTAMP, Number(kTimestamp, 1500)},
      {Text("1970-01-01T00:00:01.500"), Is::TIMESTAMP, none},
      {Text("1969-12-31T23:59:59.000Z"), Is::TIMESTAMP, none},
      {Number(kDate, 1), Is::TIMESTAMP, Number(kTimestamp, 86400000)},
  };
  Arena arena;
  DocKeyValue* field = DocKeyValue::Alloc(&arena);
  for (const auto& [from, type, expected] : cases) {
    field->SetValue(ToLibrary(from, &arena));
    // The 30 bounds the text of a STRING cast, which may hold 29 characters: the 40 of one case
    // are cut to that.
    const DocValue* cast = field->CastTo(type, 30, &arena);
    EXPECT_TRUE((cast ? ToPlain(*cast) : none) == expected) << Values(from) << " to " << type;
  }
  // The field still holds the date of the last case. A cast to the type it has returns the same
  // object, not a copy, and a size of 0 does not matter, while for STRING it gives null.
  EXPECT_EQ(field->CastTo(Is::DATE, 0, &arena), field->GetValue());
  EXPECT_EQ(field->CastTo(Is::STRING, 0, &arena), nullptr);
}

}  // namespace
}  // namespace kivo::fs
