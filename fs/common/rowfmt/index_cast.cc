// A field's value as the key of a secondary index. The conversions must agree with the servers',
// oddities included: a fraction of ".5" is 5 ms, and a time with seconds needs a fraction.

#include <clocale>
#include <cstdio>
#include <limits>
#include <optional>
#include <string>

#include "fs/common/local_time.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/dockeyvalue.h"
#include "fs/common/words.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

constexpr const char* kZone = "UTC";
constexpr int64_t secondsInDay = 86400;

// Puts the calling thread into the C locale, whatever the host has chosen.
class InCLocale {
 public:
  // uselocale changes the calling thread alone and returns the locale it had, which the destructor
  // puts back. Under a host locale with a decimal comma, 1.5 would be written as "1,5" and strtod
  // would stop at the point.
  InCLocale() : before_(uselocale(Locale())) {}
  InCLocale(const InCLocale&) = delete;
  InCLocale& operator=(const InCLocale&) = delete;
  ~InCLocale() { uselocale(before_); }

 private:
  static locale_t Locale() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
  }

  locale_t before_;
};

// a * b + c, wrapping.
int64_t Scale(uint64_t a, uint64_t b, uint64_t c = 0) { return static_cast<int64_t>(a * b + c); }

// For text and bytes alone, as it reads v_binary. The copy ends in a zero byte, which strtol,
// strtod and sscanf need.
std::string TextOf(const DocValue& value) { return std::string(value.value.v_binary->view()); }

bool IsWideInteger(const DocValue& v) {
  return v.type == FIELD_TYPE_INT32 || v.type == FIELD_TYPE_INT64;
}

template <class... Args>
std::string Format(const char* format, Args... args) {
  char text[400];  // the largest double has 309 digits before the point
  snprintf(text, sizeof text, format, args...);
  return text;
}

std::optional<std::string> CalendarText(const DocValue& v) {
  const bool isDate = v.type == FIELD_TYPE_DATE;
  time_t seconds = isDate ? Scale(v.value.v_date, secondsInDay) : v.value.v_time / 1000;
  int millis = v.value.v_time % 1000;
  // Division rounds towards zero, so -1 ms gives 0 seconds and -1 millis. The step back makes it
  // 999 ms of the second before: 1969-12-31T23:59:59.999Z.
  if (v.type == FIELD_TYPE_TIMESTAMP && millis < 0) {
    millis += 1000;
    seconds--;
  }
  tm t{};
  if (!kivo_localtime_r(kZone, &seconds, &t)) return {};
  const std::string day = Format("%04u-%02u-%02u", t.tm_year + 1900u, t.tm_mon + 1, t.tm_mday);
  const std::string time = Format("%02u:%02u:%02u.%03i", t.tm_hour, t.tm_min, t.tm_sec, millis);
  return isDate ? day : v.type == FIELD_TYPE_TIME ? time : day + "T" + time + "Z";
}

std::optional<std::string> ToText(const DocValue& v) {
  if (v.IsBytes()) return TextOf(v).c_str();  // up to a zero byte
  if (v.IsInteger()) return std::to_string(v.INT64Value());
  // 1.5 becomes "1.500000" as a float and "1.5000000000000000" as a double.
  if (v.IsNumber()) return Format(v.type == FIELD_TYPE_FLOAT ? "%.6f" : "%.16f", v.DoubleValue());
  if (v.type == FIELD_TYPE_BOOL) return v.BoolValue() ? "true" : "false";
  if (v.type >= FIELD_TYPE_DATE && v.type <= FIELD_TYPE_TIMESTAMP) return CalendarText(v);
  return {};
}

template <class T>
std::optional<T> ToInteger(const DocValue& v) {
  // A cast to a narrower type keeps the low bits: 4294967297 becomes 1 as an INT.
  if (v.IsInteger()) return static_cast<T>(v.INT64Value());
  if (v.type == FIELD_TYPE_BOOL) return v.BoolValue();
  if (v.IsNumber()) {
    constexpr T kMin = std::numeric_limits<T>::min();
    const double real = v.DoubleValue();
    // -kMin is a power of two and exact as a double, while the largest int64_t would be rounded
    // up. Whatever lies outside, NaN included, becomes kMin: 3e9 as an INT gives -2147483648.
    return real >= kMin && real < -static_cast<double>(kMin) ? static_cast<T>(real) : kMin;
  }
  if (!v.IsBytes()) return {};
  const std::string text = TextOf(v);
  char* end;
  const auto number = static_cast<T>(strtol(text.c_str(), &end, 10));
  // The number must reach the end of the text: "12x" gives nothing. An empty text has nothing left
  // over and gives 0.
  return *end ? std::nullopt : std::optional(number);
}

// Takes no booleans, unlike ToInteger. For text, strtod expects the decimal point of the C locale,
// which CastTo has set by then.
template <class T>
std::optional<T> ToReal(const DocValue& v) {
  if (v.IsInteger()) return static_cast<T>(v.INT64Value());
  if (v.IsNumber()) return static_cast<T>(v.DoubleValue());
  if (!v.IsBytes()) return {};
  const std::string text = TextOf(v);
  char* end;
  const auto number = static_cast<T>(strtod(text.c_str(), &end));
  return *end ? std::nullopt : std::optional(number);
}

// A number is true unless it is zero, but a text has to be one of the words: the number 2 is true,
// the text "2" gives nothing.
std::optional<bool> ToBool(const DocValue& v) {
  if (v.IsNumber()) return v.DoubleValue() != 0;
  if (v.type != FIELD_TYPE_UTF8) return {};
  const std::string text = TextOf(v);
  for (const char* word : {"true", "yes", "on", "y", "t", "1"}) {
    if (SameWord(text.c_str(), word)) return true;
  }
  for (const char* word : {"false", "no", "off", "n", "f", "0"}) {
    if (SameWord(text.c_str(), word)) return false;
  }
  return {};
}

// Seconds since 1970, of a year and a month as they are written.
std::optional<int64_t> SecondsOf(tm t) {
  // tm counts years from 1900 and months from 0. The numbers come from text and may lie near
  // INT_MIN, where a plain subtraction would overflow.
  if (__builtin_sub_overflow(t.tm_year, 1900, &t.tm_year)) return {};
  if (__builtin_sub_overflow(t.tm_mon, 1, &t.tm_mon)) return {};
  const time_t seconds = kivo_mktime(kZone, &t);
  return seconds == -1 ? std::nullopt : std::optional(seconds);
}

std::optional<int64_t> ToDate(const DocValue& v) {
  if (IsWideInteger(v)) return timestamp_to_date(v.INT64Value(), kZone);
  if (v.type == FIELD_TYPE_TIMESTAMP) return timestamp_to_date(v.TimestampValue(), kZone);
  if (v.type != FIELD_TYPE_UTF8) return {};
  tm t{};
  char more;
  // A result of 4 means that something follows the day, which is refused just as an incomplete
  // date is.
  if (sscanf(TextOf(v).c_str(), "%d-%d-%d%c", &t.tm_year, &t.tm_mon, &t.tm_mday, &more) != 3) {
    return {};
  }
  const std::optional<int64_t> seconds = SecondsOf(t);
  // "1970-01-03" gives 172800 seconds and so day 2.
  return seconds ? std::optional(*seconds / secondsInDay) : std::nullopt;
}

std::optional<int64_t> ToTime(const DocValue& v) {
  if (IsWideInteger(v)) return v.INT64Value();
  if (v.type == FIELD_TYPE_DATE) return 0;
  if (v.type == FIELD_TYPE_TIMESTAMP) return timestamp_to_time(v.TimestampValue(), kZone);
  if (v.type != FIELD_TYPE_UTF8) return {};
  int hours, minutes, seconds = 0, fraction = 0;
  char more;
  const int read =
      sscanf(TextOf(v).c_str(), "%d:%d:%d.%d%c", &hours, &minutes, &seconds, &fraction, &more);
  // Two numbers are hours and minutes, four the full form; 3 lacks the fraction and 5 has
  // something behind it. "12:30" gives 45000000 and "01:02:03.5" gives 3723005.
  if (read != 2 && read != 4) return {};
  return static_cast<int32_t>(Scale(Scale(Scale(hours, 60, minutes), 60, seconds), 1000, fraction));
}

std::optional<int64_t> ToTimestamp(const DocValue& v) {
  if (IsWideInteger(v)) return v.INT64Value();
  if (v.type == FIELD_TYPE_DATE) return Scale(v.DateValue(), secondsInDay * 1000);
  if (!v.IsBytes()) return {};
  tm t{};
  int fraction;
  char zone;
  // The eighth item demands a character after the fraction, such as the Z in
  // "1970-01-01T00:00:01.5Z", which gives 1005. Which character it is makes no difference: the
  // time counts as UTC.
  if (sscanf(TextOf(v).c_str(), "%d-%d-%dT%d:%d:%d.%d%c", &t.tm_year, &t.tm_mon, &t.tm_mday,
             &t.tm_hour, &t.tm_min, &t.tm_sec, &fraction, &zone) != 8) {
    return {};
  }
  const std::optional<int64_t> seconds = SecondsOf(t);
  return seconds ? std::optional(Scale(*seconds, 1000, fraction)) : std::nullopt;
}

// Gives each pair of converter and setter one signature, so that kCasts can hold them as function
// pointers. Without a conversion `to` stays as it was.
template <auto kConvert, auto kSet>
bool Cast(const DocValue& from, DocValue* to) {
  const auto converted = kConvert(from);
  if (converted) (to->*kSet)(*converted);
  return converted.has_value();
}

struct CastRule {
  SIndexInfo::CastType castType;
  FIELDTYPE result;
  bool (*cast)(const DocValue& from, DocValue* to);
};

// STRING is not listed, since it needs a length and an arena; CastTo handles it apart.
constexpr CastRule kCasts[] = {
    {SIndexInfo::INT, FIELD_TYPE_INT32, Cast<ToInteger<int32_t>, &DocValue::SetInt32>},
    {SIndexInfo::LONG, FIELD_TYPE_INT64, Cast<ToInteger<int64_t>, &DocValue::SetInt64>},
    {SIndexInfo::FLOAT, FIELD_TYPE_FLOAT, Cast<ToReal<float>, &DocValue::SetFloat>},
    {SIndexInfo::DOUBLE, FIELD_TYPE_DOUBLE, Cast<ToReal<double>, &DocValue::SetDouble>},
    {SIndexInfo::BOOLEAN, FIELD_TYPE_BOOL, Cast<ToBool, &DocValue::SetBool>},
    {SIndexInfo::DATE, FIELD_TYPE_DATE, Cast<ToDate, &DocValue::SetDate>},
    {SIndexInfo::TIME, FIELD_TYPE_TIME, Cast<ToTime, &DocValue::SetTime>},
    {SIndexInfo::TIMESTAMP, FIELD_TYPE_TIMESTAMP, Cast<ToTimestamp, &DocValue::SetTimestamp>},
};

}  // namespace

// Null means that there is no value or no conversion; a stored null gives a null value instead.
// The result lies in the arena, except that a value which already has the type of its rule is
// returned itself, uncopied.
DocValue* DocKeyValue::CastTo(SIndexInfo::CastType castType, uint32_t castStringLength,
                              Arena* gwArena) const {
  const CastRule* rule = std::ranges::find(kCasts, castType, &CastRule::castType);
  const bool toText = castType == SIndexInfo::STRING;
  if (!value_ || (!toText && rule == std::end(kCasts))) return nullptr;
  DocValue* result = DocValue::Alloc(gwArena);
  result->SetNull();
  if (GetType() == FIELD_TYPE_NULL) return result;

  const InCLocale locale;
  if (!toText) {
    if (GetType() == rule->result) return value_;
    return rule->cast(*value_, result) ? result : nullptr;
  }
  const std::optional<std::string> text = ToText(*value_);
  // The length counts a closing zero: 4 keeps "hel" of "hello", and 1 leaves an empty text. A 0
  // must be refused here, as the subtraction below would wrap to the largest length.
  if (!text || castStringLength == 0) return nullptr;
  const std::string kept = text->substr(0, castStringLength - 1);
  result->SetUtf8(gwArena, {ArenaCopy(gwArena, kept.c_str(), kept.size() + 1), kept.size()});
  return result;
}

}  // namespace kivo::fs
