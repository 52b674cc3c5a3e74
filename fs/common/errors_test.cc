/*
 * Checks error texts for both signs and for codes at the edges of the table.
 */
#include "fs/common/errors.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <string>

namespace kivo::fs {

TEST(Errors, CodesHaveTexts) {
  struct {
    int code;
    std::string text;
  } cases[] = {
      {0, "Success"},
      {116, "Stale File handle"},
      {-116, "Stale File handle"},
      {20022, "Tiered file"},
      {-20023, "Tiered file"},
      {33001, "BraskErrStart"},
      {33009, "BraskErrMissingInput"},
      {33010, strerror(33010)},
      {-ENOENT, "No such file or directory"},
      {INT_MIN, strerror(INT_MIN)},
  };
  for (const auto& c : cases) EXPECT_EQ(STRERROR(c.code), c.text) << c.code;
}

}  // namespace kivo::fs
