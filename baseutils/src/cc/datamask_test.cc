/*
 * Checks the masks against tables of inputs and expected results, and the lookups against the list
 * of all masks. The string cases go through one helper that plays the whole protocol of a caller:
 * ask for the length, try with too little room, then mask. Numbers and dates are passed to the
 * masks directly, since they need no buffer.
 */
#include "baseutils/src/cc/datamask.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

namespace kivo::fs {
namespace {

// The result points into the caller's text, which must outlive it. Mask also uses it to offer a
// string as the output buffer.
StringValue Value(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size())};
}

// Asks for the length, checks that one byte less does not do, then masks into just that room.
std::string Mask(MaskFunction mask, FIELDTYPE type, std::string_view text) {
  StringValue in = Value(text), out = {};
  EXPECT_EQ(mask(type, &in, &out), 0);
  std::string masked(out.len, '?');
  // An empty result has no smaller room to try, and len is unsigned, so one less than 0 would
  // wrap.
  if (out.len > 0) {
    out = Value(masked);
    out.len--;
    EXPECT_EQ(mask(type, &in, &out), ENOSPC);
  }
  // Neither the request for the length nor the refused attempt may have written to the buffer.
  EXPECT_EQ(masked.find_first_not_of('?'), std::string::npos);
  out = Value(masked);
  EXPECT_EQ(mask(type, &in, &out), 0);
  EXPECT_EQ(out.len, masked.size());
  return masked;
}

TEST(DataMask, Texts) {
  const struct {
    MaskFunction mask;
    std::string_view text, masked;
  } kCases[] = {
      {kvoddm_last4, "1234", "****"},
      {kvoddm_last4, "12345", "*2345"},
      {kvoddm_first4, "1234", "****"},
      {kvoddm_first4, "123456", "1234**"},
      {kvoddm_first6last4, "1234567890", "**********"},
      {kvoddm_first6last4, "12345678901", "123456*8901"},
      {kvoddm_redact, "Ab 1-9_\t\xc3\xa9", "xx 0*0*\txx"},
      {kvoddm_redact, "", ""},
      {kvoddm_email, "hello@mail.example.com", "he*lo@m***********.com"},
      {kvoddm_email, "four@a.org", "****@*.org"},
      {kvoddm_email, "nobody", "x*user@example.com"},
      {kvoddm_email, "a.b@c", "x*user@example.com"},
      {kvoddm_email, "user@.com", "x*user@example.com"},
      {kvoddm_email, "user@example.", "x*user@example.com"},
      {kvoddm_email, "", "x*user@example.com"},
      {kvoddm_hash, "abc", "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Mask(test.mask, FIELD_TYPE_UTF8, test.text), test.masked) << test.text;
  }
  // The length is given because a literal of null characters would end at the first one.
  EXPECT_EQ(Mask(kvoddm_redact, FIELD_TYPE_BINARY, "ab"), std::string(2, '\0'));
}

TEST(DataMask, Numbers) {
  int32_t in = 7, out[2] = {9, 9};
  EXPECT_EQ(kvoddm_redact(FIELD_TYPE_INT32, &in, out), 0);
  EXPECT_EQ(out[0], 0);
  // The second element shows that no more than the four bytes of an INT32 are cleared.
  EXPECT_EQ(out[1], 9);
  EXPECT_EQ(kvoddm_redact(FIELD_TYPE_DECIMAL, &in, out), -1);
  EXPECT_EQ(kvoddm_redact(FIELD_TYPE_ARRAY, &in, out), -1);
  EXPECT_EQ(kvoddm_hash(FIELD_TYPE_INT32, &in, out), -1);
  EXPECT_EQ(kvoddm_last4(FIELD_TYPE_UTF8, nullptr, out), EINVAL);
}

TEST(DataMask, DatesKeepTheirYear) {
  constexpr int64_t kDay = 86400000;
  const struct {
    FIELDTYPE type;
    int64_t in, out;
  } kCases[] = {
      {FIELD_TYPE_DATE, -400, 0},
      {FIELD_TYPE_DATE, 364, 0},                                // 1970-12-31
      {FIELD_TYPE_DATE, 365, 365},                              // 1971-01-01
      {FIELD_TYPE_DATE, 11322, 10957},                          // 2000-12-31, a leap year
      {FIELD_TYPE_DATE, 47846, 47482},                          // 2100-12-31, not one
      {FIELD_TYPE_DATE, 11322 + 146097000, 10957 + 146097000},  // year 402000
      {FIELD_TYPE_TIMESTAMP, 11322 * kDay + 5, 10957 * kDay},
      {FIELD_TYPE_TIMESTAMP, -1, -365 * kDay},       // the end of 1969
      {FIELD_TYPE_TIMESTAMP, INT64_MIN, INT64_MIN},  // its year began before the first moment
  };
  for (const auto& test : kCases) {
    // Starts at 1, which no case expects, so a mask that wrote nothing would fail.
    int64_t out = 1;
    EXPECT_EQ(kvoddm_date(test.type, &test.in, &out), 0);
    EXPECT_EQ(out, test.out) << test.in;
  }
}

TEST(DataMask, Table) {
  const datamask* masks;
  size_t count;
  EXPECT_EQ(getAllDataMasks(&masks, &count), 0);
  // Stops the test here on a wrong count, as the loop below indexes up to masks[6].
  ASSERT_EQ(count, 7u);
  for (int id = 1; id <= 7; id++) {
    const datamask* found = nullptr;
    EXPECT_EQ(getDataMask(id, &found), 0);
    // Pins the order too: id n sits at index n - 1.
    EXPECT_EQ(found, &masks[id - 1]);
    EXPECT_EQ(getDataMask(found->name, &found), 0);
    EXPECT_EQ(found->id, id);
    EXPECT_STREQ(getDataMaskNameFromId(id), found->name);
    EXPECT_TRUE(found->app[FIELD_TYPE_ARRAY]);
  }
  // 0 and 8 lie just outside the ids in use, and the name in capitals shows that case counts.
  EXPECT_FALSE(isValidDataMask(0) || isValidDataMask(8) || isValidDataMask("KVODDM_HASH"));
  EXPECT_TRUE(isValidDataMask("kvoddm_hash"));
}

}  // namespace
}  // namespace kivo::fs
