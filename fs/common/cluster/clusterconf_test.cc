/*
 * Parses cluster lines, files and texts and compares entries in the one-string form that Text
 * builds. Parsing without kSkip also stores options that outlast the entry, so the lines for c1
 * depend on what was stored before them in the same process. ReadsTheFile needs a process in which
 * c1 has no `secure=true` yet, or its line for c1 would be refused.
 */
#include "fs/common/cluster/clusterconf.h"

#include <gtest/gtest.h>

#include "fs/common/cluster/cluster_options.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// An entry as one text: "c1 name=10.0.0.1+10.0.1.1:7222 =::1:5181".
std::string Text(const ClusterConfEntry* entry) {
  if (entry == nullptr) return "none";
  std::string text = entry->GetClusterName();
  for (const DIVAHost& host : entry->GetDIVAHosts()) {
    text += " " + host.GetHostName();
    char separator = '=';
    for (const IpAddr& ip : host.GetIPs()) {
      text += separator + ip.toString();
      separator = '+';
    }
    text += ":" + std::to_string(host.GetPort());
  }
  return text;
}

TEST(ClusterConf, ReadsLines) {
  const std::string many = [] {
    std::string line = "c1 10.0.0.1";
    for (int i = 2; i <= 17; i++) line += ";10.0.0." + std::to_string(i);
    return line;
  }();
  const struct {
    std::string_view line;
    const char* entry;
  } cases[] = {
      {"c1 secure=true 10.0.0.1:7222;10.0.1.1 10.0.0.2 diva3,10.0.0.3:5181",
       "c1 =10.0.0.1+10.0.1.1:7222 =10.0.0.2:7222 diva3=10.0.0.3:5181"},
      {"  c1   10.0.0.1;10.0.0.2:5181;10.0.0.3:5182;;", "c1 =10.0.0.1+10.0.0.2+10.0.0.3:5182"},
      {"c1 [fe80::1]:5181 ::1 2001:db8:0:0:0:0:0:1:5181",
       "c1 =fe80:0000:0000:0000:0000:0000:0000:0001:5181 =::1:7222 "
       "=2001:0db8:0000:0000:0000:0000:0000:0001:5181"},
      {"c1 localhost:5181 diva,localhost localhost",
       "c1 localhost=127.0.0.1:5181 diva=127.0.0.1:7222 localhost=127.0.0.1:7222"},
      {"c1 diva,nonsense:1:2;10.0.0.2", "c1 =10.0.0.2:7222"},
      {"c1", "none"},
      {"c1 12345 1.2.3:4:5", "none"},
      {"c1\t10.0.0.1", "none"},
      {"c1 10.0.0.1 secure=maybe", "none"},
      {"c1 10.0.0.1 secure=false", "none"},  // the first case said true
      {"", "none"},
  };
  // Each case gets a new entry, but the stored options carry over to the next case. A bad option
  // refuses the line even after a good host, and a tab doesn't separate words, so the name and
  // address joined by one are a single name without hosts.
  for (const auto& c : cases) {
    ClusterConfEntry entry;
    EXPECT_EQ(Text(entry.Parse(c.line) ? &entry : nullptr), c.entry) << c.line;
  }

  ClusterConfEntry entry;
  ASSERT_TRUE(entry.Parse(many));
  EXPECT_EQ(entry.GetDIVAHosts()[0].GetNumIps(), 16);
  std::string hosts = "c1";
  // Two more than kMaxHosts; the surplus is left out without failing the line.
  for (int i = 0; i < 130; i++) hosts += " 10.0.0.1";
  ASSERT_TRUE(entry.Parse(hosts));
  EXPECT_EQ(entry.GetDIVAHosts().size(), 128u);
  ASSERT_TRUE(entry.Parse(hosts, 12));
  EXPECT_EQ(entry.GetDIVAHosts().size(), 12u);
  // The word refused in the cases above passes here, because kSkip keeps it from
  // ParseClusterOptions.
  ASSERT_TRUE(entry.Parse("c1 secure=maybe 10.0.0.1", 12, ClusterConfEntry::Options::kSkip));
}

TEST(ClusterConf, ReadsTheFile) {
  const kivo::testing::TempHome home;
  // The lines before c1 must all be passed over: comments, blank lines and one with a refused
  // option. The 40000 blanks check that a long line stays whole, and the last line comes without a
  // line feed.
  home.Write("conf/kivo-clusters.conf",
             "# comment\n\n  # another\n   \nbad secure=maybe 10.0.0.9\n"
             "c1 secure=false 10.0.0.1:7222\nlong 10.0.0.2" +
                 std::string(40000, ' ') + "10.0.0.3\nlast [::1]:5181");
  ClusterConfParser parser(nullptr);
  EXPECT_STREQ(parser.GetDefaultClusterName(), "c1");
  // Goes on after the default cluster's line, where the question before left the stream.
  EXPECT_EQ(Text(parser.GetNextEntry()), "long =10.0.0.2:7222 =10.0.0.3:7222");
  EXPECT_EQ(Text(parser.GetNextEntry()), "last =::1:5181");
  EXPECT_EQ(parser.GetNextEntry(), nullptr);
  EXPECT_EQ(Text(parser.FindEntry("C1")), "c1 =10.0.0.1:7222");
  EXPECT_EQ(parser.FindEntry("c2"), nullptr);
  EXPECT_FALSE(KivoClusterOptions::OfMyInstance().IsSecurityEnabled("c1"));
  EXPECT_TRUE(KivoClusterOptions::OfMyInstance().IsSecurityEnabled("last"));

  IpAddr ip;
  ip.CopyFrom(0x0A000001);
  EXPECT_TRUE(parser.ClusterContainsIP("c1", ip, 7222));
  EXPECT_FALSE(parser.ClusterContainsIP("c1", ip, 5181));
  EXPECT_FALSE(parser.ClusterContainsIP("c2", ip, 7222));

  EXPECT_TRUE(parser.SetNewClusterConfFile(home.Write("other", "c2 10.0.0.2").c_str()));
  EXPECT_STREQ(parser.GetDefaultClusterName(), "c2");
  EXPECT_FALSE(parser.SetNewClusterConfFile("/no/such/file"));
  // The failed change has dropped the previous file as well, so c2 is gone.
  EXPECT_EQ(parser.GetDefaultClusterName(), nullptr);
}

TEST(ClusterConf, ReadsText) {
  const std::string text = "c1 10.0.0.1\nc2 10.0.0.2\n";
  ClusterConfParser parser(text.data(), static_cast<int>(text.size()));
  EXPECT_EQ(Text(parser.FindEntry("c2")), "c2 =10.0.0.2:7222");
  EXPECT_EQ(ClusterConfParser(text.data(), 0).GetNextEntry(), nullptr);
  EXPECT_EQ(ClusterConfParser("/no/such/file").FindEntry("c1"), nullptr);

  // No other cluster becomes the default one while its hosts have no address.
  const std::string away = "c1 unresolved:1:2\nc2 10.0.0.2\n";
  // The temporary parser lives until the end of the comparison, so the returned name is still
  // valid there.
  EXPECT_STREQ(
      ClusterConfParser(away.data(), static_cast<int>(away.size())).GetDefaultClusterName(), "c1");
}

TEST(ClusterConf, SmallHelpers) {
  EXPECT_EQ(HashCode("ab"), 3105u);
  uint32_t ip;
  EXPECT_TRUE(ConvertIP("10.1.2.3", &ip));
  EXPECT_EQ(ip, 0x0A010203u);
  EXPECT_FALSE(ConvertIP("10.1.2", &ip));
  // A failed conversion also writes, giving zero instead of keeping the earlier number.
  EXPECT_EQ(ip, 0u);
}

}  // namespace
}  // namespace kivo::fs
