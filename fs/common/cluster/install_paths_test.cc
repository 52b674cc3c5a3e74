/*
 * Follows the search for the Hadoop site file through a temporary installation that gains files
 * step by step. The steps build on each other: a version file, an unreadable site file, the
 * standard one and a newer one. Paths given by the caller come last.
 */
#include "fs/common/cluster/install_paths.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

TEST(InstallPaths, FindsTheSiteFileOfTheInstalledHadoop) {
  const kivo::testing::TempHome home;
  EXPECT_EQ(GetClusterConfFile(), home.path() / "conf/kivo-clusters.conf");

  std::string path;
  EXPECT_EQ(GetCoreSiteXmlPath(nullptr, &path), -1);
  EXPECT_EQ(errno, ENOENT);
  home.Write("hadoop/hadoopversion", "9\n");  // one that is there, and can't be read
  const std::string unread = home.Write("hadoop/hadoop-9/etc/hadoop/core-site.xml", "");
  std::filesystem::remove(unread);
  // A link to itself exists but fails to open with ELOOP.
  std::filesystem::create_symlink(unread, unread);
  EXPECT_EQ(GetCoreSiteXmlPath(nullptr, &path), -1);
  EXPECT_EQ(errno, ELOOP);
  const std::string standard = home.Write("hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml", "<c/>");
  // The blank is dropped, giving 3.4.1, whose site file comes only later, so 3.3.4 serves first.
  home.Write("hadoop/hadoopversion", "3.4 .1\n");
  EXPECT_EQ(GetCoreSiteXmlPath(nullptr, &path), 0);
  EXPECT_EQ(path, standard);
  const std::string newer = home.Write("hadoop/hadoop-3.4.1/etc/hadoop/core-site.xml", "<c/>");
  EXPECT_EQ(GetCoreSiteXmlPath(nullptr, &path), 0);
  EXPECT_EQ(path, newer);

  // A path of the caller's: below the installation, by itself, or nowhere.
  const std::string own = home.Write("own.xml", "<c/>");
  // The full path is not found below the installation and is then taken by itself.
  for (const std::string& given : {std::string("/own.xml"), own}) {
    EXPECT_EQ(GetCoreSiteXmlPath(given.c_str(), &path), 0);
    EXPECT_EQ(path, own);
  }
  EXPECT_EQ(GetCoreSiteXmlPath("/missing.xml", &path), 0);
  EXPECT_EQ(path, "/missing.xml");
}

}  // namespace
}  // namespace kivo::fs
