#include "fs/common/cluster/tablemapping.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

TEST(TableMapping, FindsTheTablesPath) {
  const struct {
    const char* rules;
    const char* table;
    std::optional<std::string> path;
  } cases[] = {
      {"t.*:/tables/,*:/default", "t1", "/tables/t1"},
      {"t.*:/tables/,*:/default", "x", "/default/x"},
      {"*:/default/", "x", "/default/x"},
      {"t1:/one", "xt1y", "/one"},          // found anywhere in the name
      {"^t1$:/one", "xt1y", std::nullopt},  // unless anchored
      {"abc:/special,a.*:/general", "abc", "/special"},
      {"a.*:/general,abc:/special", "abc", "/general"},
      {",,t::/t/,,", "t", "/t/t"},
      {"t:/t:7222,t", "t", std::nullopt},        // a field too many, and one too few
      {"(:/broken,t[:/broken,t:/t", "t", "/t"},  // expressions that do not compile
      {"", "t", std::nullopt},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(KivoTableMappingRules(c.rules).getTablePath(c.table), c.path) << c.rules;
  }
}

}  // namespace
}  // namespace kivo::fs
