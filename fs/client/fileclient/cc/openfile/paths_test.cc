/*
 * Checks path parsing, the working directory, and the names of clusters and tables. The working
 * directory and ccp belong to the process, so the order of steps within a test matters, and what
 * one test sets remains for those that run after it in the same process.
 */
#include "fs/client/fileclient/cc/openfile/paths.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/common/cluster/clustertable.h"

namespace kivo::fs {
namespace {

TEST(Paths, AreTakenOutOfWhatCallersGive) {
  const std::pair<const char*, const char*> kCases[] = {
      {"kivofs://c1host:7222/a/b", "/a/b"}, {"KIVOFS:/a", "/a"}, {"kivofs://host", nullptr},
      {"other://host/a", nullptr},          {"a/b", "a/b"},      {"/a://b", "/a://b"}};
  for (const auto& [uri, path] : kCases) EXPECT_STREQ(parsePath(uri), path) << uri;

  for (const auto& [given, wanted] : {std::pair("//a///b//", "/a/b"), {"/", "/"}, {"//", "/"}}) {
    std::string path = given;
    EXPECT_EQ(normalize(&path), 0);
    EXPECT_EQ(path, wanted);
  }
}

TEST(Paths, BeginInTheWorkingDirectory) {
  const std::string user = apiCommonGetUserName(getuid());
  // Holds only while nothing in the process has set the directory.
  EXPECT_EQ(getWorkingDirectory(), "/user/" + user);
  EXPECT_EQ(setWorkingDirectory("/user/$USERNAME/$USERNAME"), 0);
  EXPECT_EQ(getWorkingDirectory(), "/user/" + user + "/" + user);
  EXPECT_EQ(setWorkingDirectory("/user/u1"), 0);
  EXPECT_EQ(setWorkingDirectory("x"), 0);
  // A refused path leaves the directory as it was, as the joined path below shows.
  EXPECT_EQ(setWorkingDirectory("other://host/x"), EINVAL);
  std::string path;
  EXPECT_EQ(FullPath("a", &path), 0);
  EXPECT_EQ(path, "/user/u1/x/a");
  // "/user/u1/x/" has 11 characters, and 11 + 4090 = 4101 is over kMaxPath, 4095.
  EXPECT_EQ(FullPath(std::string(4090, 'a').c_str(), &path), ENAMETOOLONG);
}

TEST(Paths, NameClustersAndTables) {
  ccp = new FCClusterConfParser("/nowhere", false, false);
  // This cluster becomes the default, which "/Kivo/c1" gets because the prefix, unlike the scheme,
  // is matched by case.
  ccp.load()->ParseAndAddCluster("first 127.0.0.1:7222");
  const std::pair<const char*, const char*> kCases[] = {
      {"/kivo/c1/dir", "c1"}, {"/kivo//c1", "c1"}, {"/kivo/", ""}, {"/Kivo/c1", "first"}};
  for (const auto& [path, cluster] : kCases) EXPECT_EQ(parseClusterName(path), cluster) << path;
  bool named = false;
  parseClusterName("/kivo/c1", &named);
  EXPECT_TRUE(named);
  parseClusterName("/a", &named);
  EXPECT_FALSE(named);

  EXPECT_EQ(getTablePath("/t1"), "/t1");
  EXPECT_EQ(getTablePath("t1"), std::nullopt);
  ccp.load()->tableMappingRules.emplace("t*:/tables/");
  EXPECT_EQ(getTablePath("t1"), "/tables/t1");
  EXPECT_EQ(getModeBits(0777), 0755);
}

}  // namespace
}  // namespace kivo::fs
