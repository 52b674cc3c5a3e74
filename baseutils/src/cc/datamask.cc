/*
 * Keeps the built-in masks in a constant table, finds rows by id or name, and holds the functions
 * the rows point to. The masks for strings work out the length of their result and leave the
 * copying to one helper, which also serves callers who want the length alone. Values of fixed size
 * go straight to outdata, as zeros or as the start of their year. Each mask tests the type before
 * the input pointer, so a type it does not handle gives -1 even when indata is null.
 */
#include "baseutils/src/cc/datamask.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <iterator>
#include <string_view>

#include "fs/common/security/cryptoapi.h"

namespace kivo::fs {
namespace {

constexpr std::array<bool, kFieldTypes> Types(std::initializer_list<FIELDTYPE> types) {
  std::array<bool, kFieldTypes> applies{};
  for (FIELDTYPE type : types) applies[type] = true;
  return applies;
}

constexpr auto kTextTypes = Types({FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY});

// FIELD_TYPE_ARRAY in a row stands for arrays whose elements are masked one by one; the functions
// themselves answer -1 to that type. Lookups return pointers into this array.
constexpr datamask datamasks[] = {
    {1, "kvoddm_redact", "Replaces all alpha chars with X and numeric chars with 0",
     Types({FIELD_TYPE_BOOL, FIELD_TYPE_UTF8, FIELD_TYPE_INT8, FIELD_TYPE_INT16, FIELD_TYPE_INT32,
            FIELD_TYPE_INT64, FIELD_TYPE_FLOAT, FIELD_TYPE_DOUBLE, FIELD_TYPE_DATE, FIELD_TYPE_TIME,
            FIELD_TYPE_TIMESTAMP, FIELD_TYPE_BINARY, FIELD_TYPE_ARRAY}),
     kvoddm_redact},
    {2, "kvoddm_last4", "Show only last 4 characters. Replaces all others with 'x'", kTextTypes,
     kvoddm_last4},
    {3, "kvoddm_first4", "Show only first 4 characters. Replaces all others with 'x'", kTextTypes,
     kvoddm_first4},
    {4, "kvoddm_first6last4", "Show only first 6 and last 4 chars. Replaces others with 'x'",
     kTextTypes, kvoddm_first6last4},
    {5, "kvoddm_email", "Shows first and last 2 chars of username and part of domain", kTextTypes,
     kvoddm_email},
    {6, "kvoddm_hash", "Show the hash of the data", kTextTypes, kvoddm_hash},
    {7, "kvoddm_date",
     "Shows only the year portion of the date and will default everything else to Jan 1 and "
     "00:00:00",
     Types({FIELD_TYPE_DATE, FIELD_TYPE_TIMESTAMP, FIELD_TYPE_ARRAY}), kvoddm_date},
};

template <class Matches>
int FindMask(Matches matches, const datamask** mask) {
  // The first match wins. *mask is written on success alone, so callers must not read it after -1.
  const datamask* found = std::find_if(std::begin(datamasks), std::end(datamasks), matches);
  if (found == std::end(datamasks)) return -1;
  *mask = found;
  return 0;
}

std::string_view TextOf(const void* value) {
  auto text = static_cast<const StringValue*>(value);
  return {reinterpret_cast<const char*>(text->data), text->len};
}

// Gives a string of that length to `write`, which fills it and returns 0 or an error. Without a
// buffer only the length is told.
template <class Write>
int WriteText(size_t length, void* outdata, Write write) {
  auto out = static_cast<StringValue*>(outdata);
  if (out->data) {
    // On entry len is the room, so it is compared before the new length replaces it. An exact fit
    // is enough, as no terminating null is written.
    if (out->len < length) return ENOSPC;
    if (int err = write(reinterpret_cast<char*>(const_cast<uint8_t*>(out->data)))) return err;
  }
  out->len = length;
  return 0;
}

// Shows the first and the last characters of a text that has more, and stars for all others.
int ShowEnds(FIELDTYPE datatype, const void* indata, void* outdata, size_t first, size_t last) {
  if (datatype != FIELD_TYPE_UTF8) return -1;
  if (!indata) return EINVAL;
  std::string_view in = TextOf(indata);
  return WriteText(in.size(), outdata, [&](char* out) {
    std::fill_n(out, in.size(), '*');
    // A text no longer than both ends together would be shown whole, so it stays all stars: with 6
    // and 4, ten bytes show nothing and eleven show ten.
    if (in.size() > first + last) {
      in.copy(out, first);
      in.copy(out + in.size() - last, last, in.size() - last);
    }
    return 0;
  });
}

// The bytes of a number, truth value or time; 0 for all else.
size_t FixedSize(FIELDTYPE datatype) {
  switch (datatype) {
    case FIELD_TYPE_BOOL:
    case FIELD_TYPE_INT8:
      return 1;
    case FIELD_TYPE_INT16:
      return 2;
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_FLOAT:
      return 4;
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_DOUBLE:
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
      return 8;
    default:
      return 0;
  }
}

// Only ASCII tells letters from the rest, whatever the locale. Bytes of other characters hide.
char RedactChar(char c) {
  if (c >= '0' && c <= '9') return '0';
  // The bit is tested because char may be signed. A two-byte UTF-8 letter becomes "xx", which
  // keeps the length in bytes.
  if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80)) return 'x';
  return c > ' ' && c < 0x7f ? '*' : c;
}

// How far the day is from January 1 of its year.
int64_t DayOfYear(int64_t day) {
  using namespace std::chrono;
  constexpr int64_t kCycle = 146097;  // the days of 400 years, after which the calendar repeats
  // The remainder of a negative day is negative, so the cycle is added and the remainder taken
  // again. Day -1 becomes 146096, December 31, 2369, which lies 364 days into its year just as
  // December 31, 1969 does. The small number also keeps far years within the range of
  // std::chrono::year.
  sys_days date(days((day % kCycle + kCycle) % kCycle));
  return (date - sys_days(year_month_day(date).year() / January / 1)).count();
}

}  // namespace

int getAllDataMasks(const datamask** masks, size_t* count) {
  *masks = datamasks;
  *count = std::size(datamasks);
  return 0;
}

int getDataMask(const char* name, const datamask** mask) {
  return FindMask([&](const datamask& row) { return strcmp(row.name, name) == 0; }, mask);
}

int getDataMask(int id, const datamask** mask) {
  return FindMask([&](const datamask& row) { return row.id == id; }, mask);
}

bool isValidDataMask(const char* name) {
  const datamask* mask;
  return getDataMask(name, &mask) == 0;
}

bool isValidDataMask(int id) { return getDataMaskNameFromId(id) != nullptr; }

const char* getDataMaskNameFromId(int id) {
  const datamask* mask;
  return getDataMask(id, &mask) == 0 ? mask->name : nullptr;
}

int kvoddm_redact(FIELDTYPE datatype, const void* indata, void* outdata) {
  const size_t size = FixedSize(datatype);
  if (size == 0 && datatype != FIELD_TYPE_UTF8 && datatype != FIELD_TYPE_BINARY) return -1;
  if (!indata) return EINVAL;
  if (size > 0) {
    memset(outdata, 0, size);
    return 0;
  }
  std::string_view in = TextOf(indata);
  return WriteText(in.size(), outdata, [&](char* out) {
    std::ranges::transform(
        in, out, [&](char c) { return datatype == FIELD_TYPE_UTF8 ? RedactChar(c) : '\0'; });
    return 0;
  });
}

int kvoddm_last4(FIELDTYPE datatype, const void* indata, void* outdata) {
  return ShowEnds(datatype, indata, outdata, 0, 4);
}

int kvoddm_first4(FIELDTYPE datatype, const void* indata, void* outdata) {
  return ShowEnds(datatype, indata, outdata, 4, 0);
}

int kvoddm_first6last4(FIELDTYPE datatype, const void* indata, void* outdata) {
  return ShowEnds(datatype, indata, outdata, 6, 4);
}

int kvoddm_email(FIELDTYPE datatype, const void* indata, void* outdata) {
  if (datatype != FIELD_TYPE_UTF8) return -1;
  if (!indata) return EINVAL;
  std::string_view in = TextOf(indata);
  const size_t at = in.find('@'), dot = in.rfind('.');
  std::string masked = "x*user@example.com";
  // The npos tests are needed because npos is the largest size_t and at + 2 would wrap around. The
  // last dot needs a character between it and the at sign and one after it: in "user@.com" at is 4
  // and dot is 5, less than 6, so the fixed address is used.
  if (at != in.npos && dot != in.npos && dot >= at + 2 && dot + 2 <= in.size()) {
    masked.assign(in.size(), '*');
    auto show = [&](size_t from, size_t count) { masked.replace(from, count, in, from, count); };
    show(at, 1);
    show(dot, in.npos);
    // Two pairs would show a name of four whole, so it stays hidden; "hello" becomes "he*lo".
    if (at > 4) show(0, 2), show(at - 2, 2);
    if (dot - at > 2) show(at + 1, 1);
  }
  int err = WriteText(masked.size(), outdata, [&](char* out) {
    masked.copy(out, masked.size());
    return 0;
  });
  // The fixed address can be longer than the input, so a caller with too little room finds the
  // size it needs in len.
  if (err == ENOSPC) static_cast<StringValue*>(outdata)->len = masked.size();
  return err;
}

int kvoddm_hash(FIELDTYPE datatype, const void* indata, void* outdata) {
  if (datatype != FIELD_TYPE_UTF8) return -1;
  if (!indata) return EINVAL;
  auto in = static_cast<const StringValue*>(indata);
  return WriteText(2 * kSha256Size, outdata, [&](char* out) {
    std::array<uint8_t, kSha256Size> digest;
    // The digest is complete before the first digit is written, so a failure leaves the buffer as
    // it was.
    if (int err = sha256({in->data, in->len}, digest)) return err;
    constexpr char kDigits[] = "0123456789ABCDEF";
    for (uint8_t byte : digest) {
      *out++ = kDigits[byte >> 4];
      *out++ = kDigits[byte & 15];
    }
    return 0;
  });
}

int kvoddm_date(FIELDTYPE datatype, const void* indata, void* outdata) {
  if (datatype != FIELD_TYPE_DATE && datatype != FIELD_TYPE_TIMESTAMP) return -1;
  if (!indata) return EINVAL;
  const int64_t in = *static_cast<const int64_t*>(indata);
  int64_t& out = *static_cast<int64_t*>(outdata);
  if (datatype == FIELD_TYPE_DATE) {
    // Dates count days from January 1, 1970. Day 11322 is 365 days into 2000 and gives 10957; days
    // before 1970 give 0.
    out = in > 0 ? in - DayOfYear(in) : 0;
  } else {
    constexpr int64_t kDay = 86400000;
    // Division rounds toward zero, so a negative remainder takes one day off: -1 ms belongs to day
    // -1, not day 0, and its year starts at day -365.
    const int64_t day = in / kDay - (in % kDay < 0);
    // The year of the earliest timestamps starts below what 64 bits hold; those give the lowest
    // value instead of a wrapped one.
    if (__builtin_mul_overflow(day - DayOfYear(day), kDay, &out)) out = INT64_MIN;
  }
  return 0;
}

}  // namespace kivo::fs
