/*
 * Checks the conversions of records through the exported C functions, with literal numbers for
 * modes and rights so that a changed constant shows up. Another test covers how times are limited
 * when put into a message. The last one follows the daemon's log from stderr, before fuseInit, to
 * the file that fuseInit is given.
 */
#include <gtest/gtest.h>
#include <sys/sysmacros.h>

#include <fstream>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/common/trace/gtrace.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/kivo_daemon.h"
#include "testing/cluster/kivo_home.h"

namespace kivo::fs {
namespace {

// One record is used throughout, so the permissions 0644 carry over to the device. FTTablet stands
// for the types that add no bits to the mode.
TEST(Records, TellTypesAndDevices) {
  const std::pair<FileType, mode_t> types[] = {{FTRegular, 0100644},
                                               {FTDirectory, 040644},
                                               {FTVolLink, 0120644},
                                               {FTKvstore, 0120644},
                                               {FTTablet, 0644}};
  KivClntFileAttr attr;
  attr.mode = 0644;
  struct stat stbuf;
  for (const auto& [type, mode] : types) {
    attr.fileType = type;
    ASSERT_EQ(fuseCreateStatFileInfo(&attr, &stbuf), 0);
    EXPECT_EQ(stbuf.st_mode, mode);
  }
  dev_t dev = makedev(8, 0x12345);
  FillDeviceAttrs(&attr, &dev, S_IFBLK);
  EXPECT_EQ(attr.filesubType, 3);
  fusePopulateStatMode(&attr, &stbuf);
  EXPECT_EQ(stbuf.st_mode, S_IFBLK | 0644u);
  EXPECT_EQ(stbuf.st_rdev, dev);
  attr.fid.cinum = 0xffffffff;
  EXPECT_EQ(fuseCreateStatFileInfo(&attr, &stbuf), ENOENT);
}

// Goes to the client's record and back into the same struct. What the mask leaves out is thus
// overwritten by the record's defaults: the uid 7 returns as 0.
TEST(Records, CopyWhatTheMaskSelects) {
  FuseFileAttr given = {};
  given.compressorType = 0x103;
  given.stbuf.st_atim = {12, 999'999'999};
  given.stbuf.st_size = 1000;
  given.stbuf.st_uid = 7;
  KivClntFileAttr attr;
  fuseConvertToKivClntAttrs(&given, SAAtimeBit | SACompressorTypeBit | SATruncateBit, &attr);
  ASSERT_EQ(fuseConvertToFuseFileAttrs(&attr, &given), 0);
  EXPECT_EQ(attr.atime, 12999u);
  EXPECT_EQ(given.stbuf.st_atim.tv_nsec, 999'000'000);
  // Only the low part of 0x103 survives the record.
  EXPECT_EQ(given.compressorType, 3u);
  EXPECT_EQ(given.stbuf.st_uid, 0u);
  EXPECT_EQ(given.stbuf.st_blocks, 2);
  EXPECT_EQ(given.stbuf.st_ino, 0xffffffff);
}

// Seconds are held in 32 bits. A time before the epoch becomes 0, and 2^45 ms, about 35 billion
// seconds, becomes the largest value.
TEST(Records, ATimeThatNoFileCanHaveBecomesTheNearest) {
  FileTimeMsg time;
  PutTime(-1000, &time);
  EXPECT_EQ(time.sec(), 0u);
  PutTime(uint64_t{1} << 45, &time);
  EXPECT_EQ(time.sec(), UINT32_MAX);
}

TEST(Records, TranslateRights) {
  // Reading is 1, writing 4, and the access mode 3 asks for both, hence 5.
  for (auto [flags, bits] : {std::pair{O_RDONLY, 1}, {O_WRONLY, 4}, {3, 5}, {0x20, 33}}) {
    EXPECT_EQ(fuseGetKivoAccessBits(flags), bits);
  }
  EXPECT_EQ(posix2kivo_access(X_OK, true), 2);
  EXPECT_EQ(posix2kivo_access(R_OK | W_OK | X_OK, false), 37);
  // Lookup, which is 2, counts as X_OK on a directory only.
  EXPECT_EQ(kivo2posix_access(2, false), 0);
  EXPECT_EQ(kivo2posix_access(2, true), X_OK);
  EXPECT_EQ(kivo2posix_access(63, false), R_OK | W_OK | X_OK);
}

// Before fuseInit a line goes to stderr at once; afterwards it has to be flushed from the trace
// before the file can be read.
TEST(DaemonLog, NamesTheSourceAndKeeps508Characters) {
  testing::internal::CaptureStderr();
  fuseLogging(7, 42, 3, "early %d", 1);
  EXPECT_TRUE(testing::internal::GetCapturedStderr().ends_with(
      " INFO FuseMain fs/client/fuse/cc/fuse_main:42 early 1\n"));

  const standin::KivoHome home({});
  // The text has 509 characters, so the cut at 508 keeps the "b" and drops the "c".
  const std::string log = home.path() + "/log", text = std::string(507, 'a') + "bc";
  init_params_t params = {};
  // The parameters go in zeroed, and fuseInit fills in the chunk size checked next.
  ASSERT_EQ(fuseInit(log.c_str(), &params), 0);
  EXPECT_EQ(params.chunksize, 2u << 20);
  // Level 4 is above what is logged with these parameters, while level 1 below gets through.
  fuseLogging(0, 1, 4, "too fine");
  fuseLogging(15, 9, 1, "%s", text.c_str());
  GT.load()->Dump();
  GT.load()->GetMyGT()->FlushOutput();
  std::string written;
  std::getline(std::ifstream(log), written, '\0');
  EXPECT_NE(written.find("FuseOps fs/client/fuse/cc/fuse_ops_ll:9"), written.npos) << written;
  EXPECT_NE(written.find(text.substr(0, 508) + '\n'), written.npos);
  EXPECT_EQ(written.find("too fine"), written.npos);
}

}  // namespace
}  // namespace kivo::fs
