#include "fs/common/errors.h"

#include <gtest/gtest.h>

namespace kivo::fs {

TEST(Errors, ZeroIsSuccess) { EXPECT_STREQ(STRERROR(0), "Success"); }

}  // namespace kivo::fs
