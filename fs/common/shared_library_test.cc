#include "fs/common/shared_library.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

TEST(SharedLibrary, FindsSymbolsAndTellsWhatIsMissing) {
  SharedLibrary library;
  EXPECT_EQ(library.Open("/nowhere/libnothing.so"), ENOENT);
  EXPECT_NE(library.error().find("libnothing.so"), std::string::npos);
  EXPECT_FALSE(library);

  ASSERT_EQ(library.Open("libm.so.6"), 0);
  auto* cosine = library.Find<double(double)>("cos");
  ASSERT_NE(cosine, nullptr);
  EXPECT_EQ(cosine(0), 1);
  EXPECT_EQ(library.Find<void()>("no_such_function"), nullptr);
  EXPECT_NE(library.error().find("no_such_function"), std::string::npos);
}

}  // namespace
}  // namespace kivo::fs
