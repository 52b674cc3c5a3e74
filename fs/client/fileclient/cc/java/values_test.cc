#include "fs/client/fileclient/cc/java/values.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/java/pages.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

TEST(JavaValues, FidsAreThreeNumbersThatFit) {
  const std::pair<const char*, Fid> cases[] = {{"2049.16.65536", {2049, 16, 65536}},
                                               {" 7.8.9xyz", {7, 8, 9}},
                                               {"4294967295.0.1", {~0u, 0, 1}},
                                               {"7.8", {}},
                                               {"7.8.", {}},
                                               {"-1.8.9", {}},
                                               {"7.4294967304.9", {}},
                                               {"", {}}};
  for (const auto& [text, expected] : cases) {
    Fid fid;
    EXPECT_EQ(createFidFromStr(text, &fid), expected.cid ? 0 : EINVAL) << text;
    EXPECT_EQ(fid, expected) << text;
    EXPECT_EQ(getFidFromName(std::string("/.kivo::fid::") + text, &fid), expected.cid != 0) << text;
  }
}

TEST(JavaValues, TypesHaveJavasNames) {
  const std::tuple<int, int, std::string> cases[] = {
      {1, 3, "FTRegular FSTRegKeyMap"},     {1, 4, "FTRegular FSTInval"},
      {2, 1, "FTDirectory FSTDirS3Bucket"}, {3, 1, "FTSymLink FSTInval"},
      {5, 10, "FTKvStore FSTKvIndexTable"}, {11, 4, "FTDevice FSTDevChar"},
      {6, 1, "FTInval FSTInval"},           {-1, -1, "FTInval FSTInval"}};
  for (const auto& [number, subType, names] : cases) {
    const auto type = static_cast<FileType>(number);
    EXPECT_EQ(std::string(GetTypeName(type)) + ' ' +
                  GetSubTypeName(type, static_cast<FileSubType>(subType)),
              names);
  }
  uint8_t type;
  EXPECT_EQ(GetCompressionId("zlib", &type), 0);
  EXPECT_EQ(type, 3);
  EXPECT_EQ(GetCompressionId("unknown", &type), -1);
}

TEST(JavaPages, ThoseThatFollowOneAnotherGoTogether) {
  PageRanges pages;
  pages.Add(7 * 8192 + 100, {nullptr, 8092});
  for (int page = 8; page < 27; ++page) pages.Add(page * 8192, {nullptr, 8192});
  pages.Add(1 << 20, {nullptr, 0});
  pages.Add(20000, {nullptr, 100});
  std::vector<std::tuple<uint64_t, size_t, size_t>> groups;
  pages.ForEachGroup(16, [&](uint64_t offset, std::span<const iovec> vectors, size_t length) {
    groups.emplace_back(offset, vectors.size(), length);
    return true;
  });
  EXPECT_EQ(groups,
            (decltype(groups){
                {7 * 8192 + 100, 16, 16 * 8192 - 100}, {23 * 8192, 4, 4 * 8192}, {20000, 1, 100}}));
}

}  // namespace
}  // namespace kivo::fs::java
