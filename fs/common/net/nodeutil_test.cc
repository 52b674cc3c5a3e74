/*
 * Checks the helpers against fixed values where the input decides the result, and against the
 * running system where it does not. Log files live in a temporary home, while the tests of memory,
 * interfaces and localhost need /proc, /sys and a working resolver. A node without a network still
 * passes.
 */
#include "fs/common/net/nodeutil.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <climits>
#include <filesystem>
#include <fstream>

#include "fs/common/net/ipaddr.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// The length counts the terminator: 4 leaves room for 345, 1 for no digit.
TEST(NodeUtil, WritesDecimalsThatFit) {
  const struct {
    int64_t value;
    uint64_t length;
    const char* text;
  } cases[] = {{-12345, 16, "-12345"},
               {-12345, 4, "345"},
               {0, 2, "0"},
               {7, 1, ""},
               {LLONG_MIN, 32, "-9223372036854775808"}};
  for (const auto& c : cases) {
    char buffer[32];
    EXPECT_EQ(safe_itoa(c.value, buffer, c.length), strlen(c.text));
    EXPECT_STREQ(buffer, c.text);
  }
  // With length 0 not even a terminator is written, so the null buffer is never touched.
  EXPECT_EQ(safe_itoa(7, nullptr, 0), 0u);
}

TEST(NodeUtil, AddressesAsBytes) {
  for (const char* text : {"10.0.0.1", "fe80::1"}) {
    IpAddr ipaddr;
    ASSERT_TRUE(ipaddr.parseString(text, true));
    const uint32_t length = ipaddr.has_ipv4() ? 4 : 16;
    uint8_t bytes[16];
    EXPECT_FALSE(IpAddrToBytes(ipaddr, bytes, length - 1));
    ASSERT_TRUE(IpAddrToBytes(ipaddr, bytes, length));
    char back[kIpTextSize];
    // The family's value is that of the socket family, so inet_ntop takes it as it is and confirms
    // the network order independently.
    EXPECT_STREQ(inet_ntop(ipaddr.get_ipfamily(), bytes, back, sizeof back), text);

    IpAddr copy;
    copy.set_ipflag(IPNAT);
    ASSERT_TRUE(BytesToIpAddr(bytes, length, &copy));
    EXPECT_TRUE(copy.Equals(ipaddr) && copy.isNAT());
    // Lengths 5 and 17 are refused before a byte is read, so the 16-byte array is enough.
    EXPECT_FALSE(BytesToIpAddr(bytes, length + 1, &copy));
  }
  uint8_t bytes[16];
  EXPECT_FALSE(IpAddrToBytes(IpAddr(), bytes, sizeof bytes));
}

TEST(NodeUtil, ResolvesIpv4Addresses) {
  uint32_t addresses[4] = {};
  unsigned count = 0;
  ASSERT_EQ(GetIpv4AddrByName("localhost", addresses, &count), 0);
  ASSERT_GE(count, 1u);
  EXPECT_EQ(addresses[0], htonl(INADDR_LOOPBACK));
  // No room is no failure: the name resolves, and the count left from before is reset to 0.
  EXPECT_EQ(GetIpv4AddrByName("localhost", {}, &count), 0);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(GetIpv4AddrByName("fe80::1", addresses, &count), -1);
}

TEST(NodeUtil, RollsLogFilesOver) {
  const kivo::testing::TempHome home;
  const std::string log = home.Write("log", "newest");
  home.Write("log.1", "older");
  home.Write("log.2", "oldest");
  // Stretches the log to exactly 1 MB, the smallest size that a limit of 1 rolls over.
  std::filesystem::resize_file(log, 1 << 20);
  FILE* stream = fopen(log.c_str(), "a+");

  EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 2, 3, stream, nullptr), 0);  // not full yet
  EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 1, 1, stream, nullptr), 0);  // nothing to keep
  EXPECT_EQ(std::filesystem::file_size(log), 1u << 20);

  EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 1, 3, stream, nullptr), 0);
  // The same FILE now leads to the new, empty log. The sizes tell the files apart: 4 for "next", 1
  // MB for the former log, 5 for "older"; "oldest" is gone.
  fputs("next", stream);
  fclose(stream);
  EXPECT_EQ(std::filesystem::file_size(log), 4u);
  EXPECT_EQ(std::filesystem::file_size(log + ".1"), 1u << 20);
  EXPECT_EQ(std::filesystem::file_size(log + ".2"), 5u);
  EXPECT_FALSE(std::filesystem::exists(log + ".3"));
  EXPECT_EQ(CheckLogFileRollOver((log + ".3").c_str(), 1, 3, nullptr, nullptr), ENOENT);
}

TEST(NodeUtil, TellsOfThisNode) {
  VMInfo info;
  ASSERT_EQ(GetVMInfo(&info), 0);
  EXPECT_GT(info.vmData, 0u);
  EXPECT_GT(info.vmRSS, 0u);

  std::string mac;
  EXPECT_EQ(GetMacAddress("no-such-device", &mac), ENOENT);
  EXPECT_FALSE(IsConnected("no-such-device"));
  EXPECT_FALSE(IsOperational("no-such-device"));

  // The node may have no network at all; when it has one, the address is a device's.
  std::array<uint8_t, 6> found;
  if (GetOneMacAddress(&found) == 0) {
    // Six pairs of digits, five colons and the terminator.
    char text[18];
    snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", found[0], found[1], found[2],
             found[3], found[4], found[5]);
    bool known = false;
    for (const auto& device : std::filesystem::directory_iterator("/sys/class/net")) {
      known |= GetMacAddress(device.path().filename(), &mac) == 0 && mac == text;
    }
    EXPECT_TRUE(known) << text;
  }
}

}  // namespace
}  // namespace kivo::fs
