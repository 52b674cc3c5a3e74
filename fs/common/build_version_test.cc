/*
 * Checks the shape of both version strings: four dotted numbers, 14 digits and `.GA`, and in the
 * id that same version followed by 40 hexadecimal digits.
 */
#include "fs/common/build_version.h"

#include <gtest/gtest.h>

#include <regex>
#include <string>

TEST(BuildVersion, NamesTheSources) {
  std::string version = getKivoBuildVersion(), id = getKivoBuildVersionId();
  EXPECT_TRUE(std::regex_match(version, std::regex("(\\d+\\.){4}\\d{14}\\.GA"))) << version;
  std::string head = "$Id: kivo-version: " + version + " ";
  ASSERT_EQ(id.substr(0, head.size()), head);
  EXPECT_TRUE(std::regex_match(id.substr(head.size()), std::regex("[0-9a-f]{40} \\$"))) << id;
}
