/*
 * Checks the file of unreachable DIVAs from both sides: what Write puts at which offset, and what
 * Read makes of content that was altered byte by byte. The fixture points the static directory at
 * a temporary home, and Divas() makes a new object at each call, so results come from the file
 * alone. The damage tests start from one good file and change a single thing, so that a result of
 * 0 DIVAs can be put down to that change.
 */
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// Offsets in the file.
constexpr size_t kSize = 27784;
// Where the DIVAs start within a record: the 257 bytes of the name, rounded up to a multiple of
// eight.
constexpr size_t kInfo = 264;

IpAddr Ip(uint32_t address) {
  IpAddr ip;
  ip.CopyFrom(address);
  return ip;
}

// Copies bytes, so the offset need not be aligned; it must lie inside the string, which does not
// grow.
template <class T>
void Put(std::string* file, size_t offset, T value) {
  memcpy(file->data() + offset, &value, sizeof value);
}
template <class T>
T Get(const std::string& file, size_t offset) {
  T value;
  memcpy(&value, file.data() + offset, sizeof value);
  return value;
}

class UnreachableDivasTest : public ::testing::Test {
 protected:
  // Must come before the first Divas(), whose constructor builds its path from it. home_ is
  // already complete here, as members are set up before the body runs.
  UnreachableDivasTest() { UnreachableDivas::directory = home_.path().c_str(); }

  static UnreachableDivas Divas() { return UnreachableDivas(/*isHostStatsLocal=*/false); }
  std::string Content() const {
    std::string content;
    EXPECT_EQ(ReadFile(Divas().path(), &content), 0);
    return content;
  }
  void SetContent(const std::string& content) const {
    std::ofstream(Divas().path(), std::ios::binary) << content;
  }
  // Gives 0 for a missing or rejected file as well as for a cluster without a record.
  int NumDivas(const std::string& cluster) const {
    DivaIpPortInfo info;
    Divas().Read(cluster, &info);
    return info.numDivas;
  }

  kivo::testing::TempHome home_;
};

TEST_F(UnreachableDivasTest, KeepsTheLayoutOfTheFile) {
  EXPECT_EQ(Divas().path(), home_.path() / ("unreachableDivas." + std::to_string(getuid())));
  EXPECT_EQ(UnreachableDivas(true).path(), home_.path() / "unreachableDivas");
  EXPECT_EQ(NumDivas("c1"), 0);
  EXPECT_EQ(Divas().DivaInfoFileModTime(), 0u);

  DivaIpPortInfo info;
  info.AddDiva(std::vector{Ip(0x0a010203), Ip(0x0a010204)}, 7222);
  info.AddDiva(std::vector{Ip(0x0a010205)}, 5181);
  info.numAdditionalIpPorts = 3;
  ASSERT_EQ(Divas().Write("c1", info), 0);

  const std::string file = Content();
  ASSERT_EQ(file.size(), kSize);
  EXPECT_EQ(Get<uint32_t>(file, 0), 1u);
  EXPECT_STREQ(&file[8], "c1");
  // 8 bytes of header and 264 of name put the first record's DIVAs at 272. From there come 100
  // addresses of 24 bytes, 50 pointers at 2400, 50 counts at 2800, 50 ports at 3000, and the two
  // totals at 3200 and 3204.
  const size_t at = 8 + kInfo;
  // The address 0x0a010203 with its lowest byte first.
  EXPECT_EQ(file.substr(at, 4), "\x03\x02\x01\x0a");
  EXPECT_EQ(Get<uint32_t>(file, at + 16), 2u);  // the family
  EXPECT_EQ(Get<uint64_t>(file, at + 2400), 0u) << "no address of this process";
  EXPECT_EQ(Get<int32_t>(file, at + 2800), 2);
  EXPECT_EQ(Get<uint32_t>(file, at + 3004), 5181u);
  EXPECT_EQ(Get<int32_t>(file, at + 3200), 2);
  EXPECT_EQ(Get<int32_t>(file, at + 3204), 3);
  struct stat status;
  ASSERT_EQ(stat(Divas().path().c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0644u);

  DivaIpPortInfo read;
  Divas().Read("c1", &read);
  EXPECT_EQ(read.numDivas, 2);
  // The first DIVA has addresses 0 and 1, so the second starts at 2, and the pointer leads into
  // the object just read.
  EXPECT_EQ(read.divaIpsIdx[1], &read.divaIps[2]);
  EXPECT_TRUE(read.divaIpsIdx[1]->Equals(0x0a010205));
  EXPECT_EQ(read.divaPort[1], 5181u);
  EXPECT_EQ(read.numAdditionalIpPorts, 3);
}

TEST_F(UnreachableDivasTest, HoldsEightClusters) {
  DivaIpPortInfo info;
  info.AddDiva(std::vector{Ip(1)}, 1);
  for (char name = 'a'; name <= 'h'; ++name) ASSERT_EQ(Divas().Write({name}, info), 0);
  // Writing a known cluster again must not use up a record or move the index.
  ASSERT_EQ(Divas().Write("b", info), 0);
  EXPECT_EQ(Get<int32_t>(Content(), 4), 0);
  // All eight are taken, so this one replaces "a" in record 0 and the index goes on to 1.
  ASSERT_EQ(Divas().Write("ninth", info), 0);
  EXPECT_EQ(Get<uint32_t>(Content(), 0), 8u);
  EXPECT_EQ(Get<int32_t>(Content(), 4), 1);
  EXPECT_EQ(NumDivas("a"), 0) << "the oldest had to go";
  EXPECT_EQ(NumDivas("b"), 1);
  EXPECT_EQ(NumDivas("ninth"), 1);
  EXPECT_NE(Divas().Write(std::string(257, 'x'), info), 0);
}

TEST_F(UnreachableDivasTest, AFileOfSomebodyElseDoesNoHarm) {
  DivaIpPortInfo info;
  info.AddDiva(std::vector{Ip(1)}, 1);
  ASSERT_EQ(Divas().Write("c1", info), 0);
  const std::string good = Content();
  ASSERT_EQ(NumDivas("c1"), 1);

  // Starts from the good content at each call, so changes do not add up.
  const auto numDivasWith = [&](size_t offset, int32_t value) {
    std::string file = good;
    Put(&file, offset, value);
    SetContent(file);
    return NumDivas("c1");
  };
  const size_t at = 8 + kInfo;
  // More clusters than there are records; -1 is read as an unsigned number and is far too large as
  // well.
  EXPECT_EQ(numDivasWith(0, 9), 0);
  EXPECT_EQ(numDivasWith(0, -1), 0);
  // The index may run from 0 to 7 only.
  EXPECT_EQ(numDivasWith(4, 8), 0);
  // One address more than the row of 100 holds.
  EXPECT_EQ(numDivasWith(at + 2800, 101), 0);
  EXPECT_EQ(numDivasWith(at + 2800, -1), 0);
  // The loop stops at the 50 DIVAs that fit, whatever the number says.
  EXPECT_LE(numDivasWith(at + 3200, 1 << 30), 50);
  EXPECT_EQ(numDivasWith(at + 3200, -5), 0);
  // A bad number here costs only itself, and the DIVA is still read. 50 is the smallest one that
  // is too large.
  for (const int additional : {-1, 50, 1 << 30}) {
    EXPECT_EQ(numDivasWith(at + 3204, additional), 1);
    DivaIpPortInfo read;
    Divas().Read("c1", &read);
    EXPECT_EQ(read.numAdditionalIpPorts, 0);
  }
  std::string unended = good;
  // Fills the name and the gap behind it, so no null ends the name within its field.
  memset(&unended[8], 'c', kInfo);
  SetContent(unended);
  EXPECT_EQ(NumDivas("c1"), 0);
  SetContent(good.substr(0, 100));
  EXPECT_EQ(NumDivas("c1"), 0);

  // Good content again, so that from here on only the owner or the kind of file can be the reason
  // for a 0.
  SetContent(good);
  // Only root may give files away, so other users skip this part. 12345 stands for an owner who is
  // neither root nor this process.
  if (getuid() == 0) {
    ASSERT_EQ(chown(Divas().path().c_str(), 12345, 12345), 0);
    EXPECT_EQ(NumDivas("c1"), 0);
    ASSERT_EQ(chown(Divas().path().c_str(), 0, 0), 0);

    // That of the host may be of the installation's owner, too.
    const UnreachableDivas shared(true);
    ASSERT_EQ(shared.Write("c1", info), 0);
    ASSERT_EQ(chown(shared.path().c_str(), 12345, 12345), 0);
    DivaIpPortInfo read;
    shared.Read("c1", &read);
    EXPECT_EQ(read.numDivas, 0);
    // The file is the same as before; it counts now because the installation has the same owner.
    ASSERT_EQ(chown(kivo_install_dir().c_str(), 12345, 12345), 0);
    shared.Read("c1", &read);
    EXPECT_EQ(read.numDivas, 1);
  }
  const std::string moved = Divas().path() + ".moved";
  std::filesystem::rename(Divas().path(), moved);
  // The link leads to a good file, so a 0 can only come from its being a link.
  std::filesystem::create_symlink(moved, Divas().path());
  EXPECT_EQ(NumDivas("c1"), 0) << "links are not followed";
  std::filesystem::remove(Divas().path());
  ASSERT_EQ(mkfifo(Divas().path().c_str(), 0600), 0);
  EXPECT_EQ(NumDivas("c1"), 0) << "must not wait for a writer";
}

}  // namespace
}  // namespace kivo::fs
