/*
 * Checks the cluster table from outside: tests write a clusters file and a site file into a
 * temporary installation, build a table from them and compare what lookups, defaults and options
 * then say. The fixture holds one table, which Make builds anew in place. Tests of a changing file
 * rewrite it under the same home and let the table read again. DNS answers are put together byte
 * by byte in DnsAnswer and handed to the table directly, so no server takes part. Entries are
 * often compared by pointer, because callers keep them while the table grows.
 */
#include "fs/common/cluster/clustertable.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <thread>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/trace/trace.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

using Names = std::vector<std::string>;

// A missing entry reads as "none", so a failed lookup gives a readable mismatch instead of a null
// dereference.
std::string Name(const ClusterConfEntry* entry) {
  return entry != nullptr ? entry->GetClusterName() : "none";
}

// A text that doesn't parse fails the running test, but the test goes on with the address as it
// is.
IpAddr Ip(const char* text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text, true)) << text;
  return ip;
}

class ClusterTableTest : public ::testing::Test {
 protected:
  // A table read from a clusters file and, when given, the properties of a site file.
  FCClusterConfParser& Make(std::string_view clusters, std::string_view properties = "") {
    home_.Write("conf/kivo-clusters.conf", clusters);
    // The properties go in as raw text, so a test can also pass broken XML.
    home_.Write("site.xml", std::string("<configuration>").append(properties) + "</configuration>");
    // Since emplace destroys the old table and builds the new one in the same place, a reference
    // from an earlier Make names the new table, while entries of the old one are gone.
    return table_.emplace("/site.xml");
  }

  // Asks the options, not the table, and so shows what reading a cluster's line has left there.
  bool IsSecure(const char* cluster) {
    return KivoClusterOptions::OfMyInstance().IsSecurityEnabled(cluster);
  }

  // Declared before the table, so that it is destroyed after it.
  kivo::testing::TempHome home_;
  std::optional<FCClusterConfParser> table_;
};

TEST_F(ClusterTableTest, LooksClustersUp) {
  // A semicolon joins the addresses of one DIVA and a comma puts a name before them: c1 has three
  // DIVAs with two, one and one address. The line with secure=maybe is not taken, so the next one
  // defines c2, and its carriage return must not spoil "false".
  FCClusterConfParser& table = Make(
      "# first\n  # c9 10.0.0.9\nc1 10.0.0.1:7222;10.0.1.1 10.0.0.2 diva3,10.0.0.3:5181\n"
      "c2 secure=maybe 10.0.2.1\nc2 [fe80::1]:7222 secure=false\r\n");
  EXPECT_TRUE(table.initSuccess);
  EXPECT_STREQ(table.GetDefaultClusterName(), "c1");
  EXPECT_FALSE(IsSecure("c2"));

  const struct {
    const char* host;
    uint16_t port;
    const char* cluster;
  } cases[] = {
      {"10.0.0.1", 7222, "c1"},
      {"10.0.1.1", 7222, "c1"},
      {"10.0.0.1", 7223, "none"},
      {"DIVA3", 5181, "c1"},
      {"fe80::1", 7222, "c2"},
      {"127.0.0.1", 7222, "127.0.0.1:7222"},
      {"C2", 0, "c2"},
      {"localhost", 7222, "127.0.0.1:7222"},
      {"c9", 0, "none"},
      {"", 7222, "none"},
      {nullptr, 7222, "none"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Name(table.LookupCluster(c.host, c.port)), c.cluster) << c.host << " " << c.port;
  }
  EXPECT_TRUE(table.ClusterContainsIP("c1", Ip("10.0.1.1"), 7222));
  // Unlike LookupCluster, this call tells C1 from c1.
  EXPECT_FALSE(table.ClusterContainsIP("C1", Ip("10.0.1.1"), 7222));
  // Port 5181 is in use in c1, but on another DIVA: address and port must belong together.
  EXPECT_FALSE(table.ClusterContainsIP("c1", Ip("10.0.1.1"), 5181));

  DivaIpPortInfo info;
  EXPECT_EQ(FCClusterConfParser::GetClusterHostPorts(table.LookupCluster("c1"), &info), 4);
  EXPECT_EQ(info.numDivas, 3);
  EXPECT_EQ(info.numIpsPerDiva[0], 2);
  // The first two DIVAs take 2 + 1 addresses, so those of the third begin at index 3.
  EXPECT_EQ(info.divaIpsIdx[2], &info.divaIps[3]);
  EXPECT_TRUE(info.divaIpsIdx[2]->Equals(Ip("10.0.0.3")));
  EXPECT_EQ(info.divaPort[2], 5181u);
  EXPECT_EQ(FCClusterConfParser::GetClusterHostPorts(nullptr, &info), 0);
}

TEST_F(ClusterTableTest, LeavesOutDivaAddressesWithoutRoom) {
  std::string line = "c1";
  for (int host = 0; host < 13; host++) {
    line += " 10.0.0.1";
    // Sixteen addresses for each of 13 DIVAs make 208, and a DivaIpPortInfo holds 100.
    for (int i = 2; i <= 16; i++) line += ";10.0.0." + std::to_string(i);
  }
  FCClusterConfEntry* entry = Make(line).GetDefaultClusterEntry();
  // The entry itself keeps no more than 12 DIVAs, before the limit on addresses matters.
  EXPECT_EQ(entry->GetDIVAHosts().size(), 12u);
  DivaIpPortInfo info;
  EXPECT_EQ(FCClusterConfParser::GetClusterHostPorts(entry, &info), 100);
  // Six DIVAs fill 6 * 16 = 96 places, which leaves 4 for the seventh.
  EXPECT_EQ(info.numIpsPerDiva[6], 4);
}

// The blanks around the value check in passing that the reader strips them: " 8192 " has to arrive
// as "8192".
std::string Property(const std::string& name, const std::string& value) {
  return "<property><name>" + name + "</name><value> " + value + " </value></property>\n";
}

TEST_F(ClusterTableTest, SiteFileSetsTheClientsOptions) {
  const FCClusterConfParser& table =
      Make("c1 10.0.0.1",
           Property("fs.default.name", "kivofs://10.0.0.7:5181/dir") +
               Property("FS.kivo.block.size", "8192") + Property("dfs.block.size", "4096") +
               Property("dfs.umaskmode", "23") + Property("dfs.umask", "7") +
               Property("fs.kivo.fuseshard.chunksize", "268435457") +
               Property("fs.kivo.disable.namecache", "True") +
               Property("fs.kivo.bailout.on.library.mismatch", "false") +
               Property("fs.kivo.working.dir", "/user/me") + Property("fs.kivo.trace", "warn") +
               Property("hbase.available", "true") +
               "<property><name>hbase.available</name></property><property/>" +
               Property("hbase.table.namespace.mappings", "*:/tables"));
  // The site file's default goes before the first line of the clusters file, which stays known by
  // its name.
  EXPECT_EQ(Name(table_->GetDefaultClusterEntry()), "10.0.0.7:5181");
  EXPECT_NE(table_->LookupCluster("c1"), nullptr);
  EXPECT_TRUE(table.chunkSizePresentInConf);
  // Option names match in any case, and fs.kivo.block.size beats dfs.block.size. The next table
  // has the two in reverse order with the same result.
  EXPECT_EQ(table.chunkSize, 8192u);
  // The size asked for, 268435457, is one more than 2^28 and is not taken; 2097152 holds instead.
  EXPECT_EQ(table.fuseChunkSize, 2097152u);
  // The mode is read as a decimal number, for octal "23" would be 19. The later dfs.umask does not
  // replace it.
  EXPECT_EQ(FCClusterConfParser::globalUmask, 23);
  EXPECT_TRUE(table.disableNameCache);
  EXPECT_FALSE(table.bailOutOnLibMismatch);
  EXPECT_EQ(table.workingDir, "/user/me");
  EXPECT_TRUE(trace::Enabled(Module::Inode, TraceLevel::Warn));
  EXPECT_FALSE(trace::Enabled(Module::Inode, TraceLevel::Info));
  // The second hbase.available has no value and must leave the first one's "true" alone.
  EXPECT_TRUE(table.hbaseAvailable);
  EXPECT_EQ(table.tableMappingRules->getTablePath("t"), "/tables/t");

  // `table` still refers to the fixture's table, so the checks below see the one built here.
  Make("", Property("dfs.block.size", "4096") + Property("fs.kivo.block.size", "8192") +
               Property("hbase.mappingrule.impl", "another") +
               Property("hbase.table.namespace.mappings", "*:/tables"));
  EXPECT_EQ(table.chunkSize, 8192u);
  // When the site file names another implementation of the mapping, its mappings give no rules
  // here.
  EXPECT_FALSE(table.tableMappingRules);
  // With an empty clusters file and no fs.default.name, the local host is the default.
  EXPECT_STREQ(table_->GetDefaultClusterName(), "127.0.0.1:7222");

  Make("c1 10.0.0.1", Property("fs.kivo.block.size", "128m"));  // 128 bytes
  EXPECT_FALSE(table.chunkSizePresentInConf);
}

// It is the same cluster as for whoever connects to that host.
TEST_F(ClusterTableTest, TheSiteFileCanNameAHostOfAClusterOfTheFile) {
  // The port decides: c2 lists localhost with 5181, so "localhost" alone, which means port 7222,
  // is a cluster of its own.
  const std::pair<const char*, const char*> hosts[] = {
      {"10.0.0.7:5181", "c2"}, {"localhost:5181", "c2"}, {"localhost", "127.0.0.1:7222"}};
  for (const auto& [host, cluster] : hosts) {
    Make("c1 10.0.0.1\nc2 secure=false 10.0.0.6:5181;10.0.0.7 localhost,10.0.0.8:5181",
         Property("fs.default.name", std::string("kivofs://") + host));
    EXPECT_STREQ(table_->GetDefaultClusterName(), cluster);
    EXPECT_EQ(Name(table_->LookupKivoDBCluster(host)), cluster);
  }
}

TEST_F(ClusterTableTest, TellsAtOnceWhatItCannotRead) {
  ::testing::internal::CaptureStderr();
  Make("# clusters\nc1 10.0.0.1\n\nc2 secure=perhaps 10.0.0.2\nc3 unresolved:1:2",
       Property("dfs.umaskmode", "23") + "\n<property>");
  const std::string told = ::testing::internal::GetCapturedStderr();
  EXPECT_STREQ(table_->GetDefaultClusterName(), "c1");
  // The umask stands before the fault and is still not taken, since the document is parsed whole
  // before any property is handed over.
  EXPECT_FALSE(table_->umaskPresentInConf);
  for (const char* line : {"site.xml are ignored, for it can't be read: XML_ERROR", "Line 4 of ",
                           "Line 5 of ", "no host of the cluster c3 has an address"}) {
    EXPECT_NE(told.find(line), told.npos) << line << "\nin: " << told;
  }
}

TEST_F(ClusterTableTest, NoOtherClusterTakesTheDefaultsPlace) {
  FCClusterConfParser& table = Make("c1 unresolved:1:2\nc2 10.0.0.2\n");
  // The first line names the default even while its hosts have no address. If c2 moved up, callers
  // would silently work on another cluster.
  EXPECT_STREQ(table.GetDefaultClusterName(), "c1");
  EXPECT_EQ(Name(table.GetDefaultClusterEntry()), "none");
  home_.Write("conf/kivo-clusters.conf", "c1 10.0.0.1\nc2 10.0.0.2\n");  // its name resolves again
  // Nothing refreshes the table in between: asking for the default entry is enough to pick up the
  // new file.
  EXPECT_EQ(Name(table.GetDefaultClusterEntry()), "c1");
}

TEST_F(ClusterTableTest, AClustersFileMayComeLate) {
  home_.Write("site.xml", "<configuration/>");
  ::testing::internal::CaptureStderr();
  // Built without Make, which would write the clusters file.
  FCClusterConfParser table("/site.xml");
  table.ReadClusters();
  const std::string told = ::testing::internal::GetCapturedStderr();
  const std::string line = "No cluster is known: " + table.ConfFile() + " can't be read: No such";
  // Equal first and last positions mean one occurrence, or none at all, which the next check rules
  // out.
  EXPECT_EQ(told.find(line), told.rfind(line)) << "once is enough\n" << told;
  EXPECT_NE(told.find(line), told.npos) << told;
  home_.Write("conf/kivo-clusters.conf", "");  // somebody is just writing it
  table.ReadClusters();
  EXPECT_EQ(table.GetDefaultClusterName(), nullptr);
  const FCClusterConfEntry* named = table.AddCluster("10.0.0.2", 7222);
  EXPECT_EQ(table.LookupCluster("10.0.0.2", 7222), named);

  home_.Write("conf/kivo-clusters.conf", "c1 unresolved:1:2\nc2 10.0.0.2\n");
  EXPECT_EQ(table.RefreshClusters(), 0);
  const FCClusterConfEntry* found = table.LookupCluster("c2");  // it may have a client by now
  std::vector<std::jthread> threads;
  // Four threads read the same file at once, and must agree on one set of entries.
  for (int i = 0; i < 4; ++i) threads.emplace_back([&] { table.ReadClusters(); });
  // Destroying a jthread joins it, so the readings are over before the checks.
  threads.clear();
  EXPECT_STREQ(table.GetDefaultClusterName(), "c1");
  EXPECT_EQ(Name(table.GetDefaultClusterEntry()), "none");
  // The address entered by AddCluster now leads to the entry of the file's c2, and reading again
  // has kept that entry, so pointers to it still hold.
  EXPECT_EQ(table.LookupCluster("10.0.0.2", 7222), found);
}

TEST_F(ClusterTableTest, WithoutFiles) {
  FCClusterConfParser noSiteFile;
  EXPECT_FALSE(noSiteFile.initSuccess);
  EXPECT_EQ(noSiteFile.GetDefaultClusterName(), nullptr);
  FCClusterConfParser noClustersFile("/no/such/file", false, false);
  EXPECT_FALSE(noClustersFile.initSuccess);
  EXPECT_EQ(noClustersFile.RefreshClusters(), -1);
  // The -1 for a file that can't be examined differs from 0 for unchanged and 1 for modified.
  EXPECT_EQ(noClustersFile.isFileModified(), -1);
}

TEST_F(ClusterTableTest, FollowsTheFile) {
  FCClusterConfParser& table = Make("c1 10.0.0.1\n");
  const FCClusterConfEntry* first = table.LookupCluster("c1");
  // The first question after the table is built says modified; asking also notes the file's state,
  // so the second says unchanged.
  EXPECT_EQ(table.isFileModified(), 1);
  EXPECT_EQ(table.isFileModified(), 0);
  const std::string file =
      home_.Write("conf/kivo-clusters.conf", "C1 10.0.0.5\nnone\nc4 10.0.0.4\nc1 10.0.0.1\n");
  // Two writes in quick succession can carry the same time, so the new one is moved an hour ahead
  // to be noticed for certain.
  std::filesystem::last_write_time(
      file, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  EXPECT_EQ(table.isFileModified(), 1);
  EXPECT_EQ(table.RefreshClusters(), 0);
  // A refresh keeps the entry of a cluster it already knows, so callers may hold on to the
  // pointer.
  EXPECT_EQ(table.LookupCluster("c1"), first);
  // C1 and c1 are two clusters in the file, and the address of one must not get into the other.
  EXPECT_FALSE(first->ContainsIP(Ip("10.0.0.5"), 7222));
  EXPECT_NE(table.LookupCluster("c4"), nullptr);

  Names names;
  EXPECT_EQ(table.GetClusters(9, &names), 0);
  // The names come in the order of the file, without "none", whose line has no host.
  EXPECT_EQ(names, (Names{"C1", "c4", "c1"}));
  EXPECT_EQ(table.GetClusters(1, &names), 0);
  // The number is a limit, and the list is replaced, not added to: it held three names before.
  EXPECT_EQ(names, Names{"C1"});

  EXPECT_FALSE(table.SetNewClusterConfFile("/no/such/file"));
  EXPECT_FALSE(table.SetNewClusterConfFile(nullptr));
  EXPECT_TRUE(table.SetNewClusterConfFile(home_.Write("global", "c5 10.0.0.5").c_str()));
  // The new file answers GetClusters, but its clusters don't enter the lookups, which keep those
  // known before.
  EXPECT_EQ(table.LookupCluster("c5"), nullptr);
  EXPECT_EQ(table.GetClusters(9, &names), 0);
  EXPECT_EQ(names, Names{"c5"});
  EXPECT_EQ(table.LookupCluster("c1"), first);
}

TEST_F(ClusterTableTest, AddsSingleHosts) {
  FCClusterConfParser& table = Make("c1 10.0.0.1\n");
  // A port that is absent or 0 becomes 7222, and the scheme may be in capitals. A URI without a
  // host is accepted; another scheme, none, or an open bracket gives EINVAL.
  const struct {
    const char* uri;
    int err;
    const char* cluster;
  } cases[] = {
      {"kivofs://10.0.0.7:5181/dir", 0, "10.0.0.7:5181"},
      {"KIVOFS://10.0.0.8", 0, "10.0.0.8:7222"},
      {"kivofs://10.0.0.9:0", 0, "10.0.0.9:7222"},
      {"kivofs://[fe80::1]:80", 0, "fe80::1:80"},
      {"kivofs:///dir", 0, nullptr},
      {"hdfs://10.0.0.7", EINVAL, nullptr},
      {"10.0.0.7", EINVAL, nullptr},
      {"kivofs://[::", EINVAL, nullptr},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(table.ParseURI(c.uri), c.err) << c.uri;
    EXPECT_TRUE(c.cluster == nullptr || table.LookupCluster(c.cluster) != nullptr) << c.uri;
  }
  EXPECT_EQ(table.AddCluster("", 7222), nullptr);
  // A caller's text never becomes options of a cluster.
  EXPECT_EQ(table.AddCluster("c1 secure=false 10.0.0.6", 7222), nullptr);
  EXPECT_TRUE(IsSecure("c1"));
}

TEST_F(ClusterTableTest, FindsClustersByHostList) {
  FCClusterConfParser& table = Make("c1 10.0.0.1 10.0.0.2:5181 127.0.0.1\nc2 [fe80::1]:7222\n");
  const std::pair<const char*, const char*> known[] = {
      {"10.0.0.9,,10.0.0.2:5181", "c1"}, {"10.0.0.2", "none"}, {"c1", "c1"},
      {"127.0.0.1:7222", "c1"},          {"c2:abc", "c2"},     {"[fe80::1]:7222", "c2"},
      {"fe80::1,10.0.0.1", "c2"},        {",", "none"},        {"", "none"}};
  for (const auto& [hosts, cluster] : known) {
    EXPECT_EQ(Name(table.LookupKivoDBCluster(hosts)), cluster) << hosts;
  }

  const FCClusterConfEntry* added = table.AddKivoDBCluster(",10.0.0.3:5181,,10.0.0.4,fe80::2");
  // A cluster made from a list is named after its first host, with the port.
  EXPECT_EQ(Name(added), "10.0.0.3:5181");
  EXPECT_TRUE(added->ContainsIP(Ip("10.0.0.3"), 5181) && added->ContainsIP(Ip("10.0.0.4"), 7222) &&
              added->ContainsIP(Ip("fe80::2"), 7222));
  EXPECT_EQ(table.LookupKivoDBCluster("10.0.0.4"), added);

  // A list is taken whole or not at all.
  std::string list = "10.0.0.5";
  while (list.size() < 1015) list += ",10.0.0.5";
  // The loop stops at 1016 characters, 113 hosts; seven commas fill up to 1023, the longest list
  // that is taken. One more comma makes it fail below.
  list += std::string(1023 - list.size(), ',');
  EXPECT_EQ(table.AddKivoDBCluster(list.c_str())->GetDIVAHosts().size(), 12u);
  list += ',';
  EXPECT_EQ(table.AddKivoDBCluster(list.c_str()), nullptr);
  EXPECT_EQ(table.LookupKivoDBCluster(list.c_str()), nullptr);
  EXPECT_EQ(table.AddKivoDBCluster(nullptr), nullptr);
}

// A DNS answer with one TXT record for each text, in which "|" separates the record's strings.
std::vector<uint8_t> DnsAnswer(const Names& records) {
  // The length is given because the text contains zero bytes, where a plain C string would end.
  // The number of records and the size of their data go into single bytes, so both must stay below
  // 256.
  std::string answer("\x12\x34\x81\x80\0\1\0", 7);
  answer += static_cast<char>(records.size());
  answer.append("\0\0\0\0\5alias\0\0\x10\0\1", 15);
  for (const std::string& text : records) {
    std::string data;
    // Running up to and including the size gives an empty last string after a final "|", while an
    // empty text gives a record without strings.
    for (size_t at = 0, end; !text.empty() && at <= text.size(); at = end + 1) {
      end = std::min(text.find('|', at), text.size());
      data += static_cast<char>(end - at) + text.substr(at, end - at);
    }
    answer.append("\xc0\x0c\0\x10\0\1\0\0\0\x3c\0", 11);
    answer += static_cast<char>(data.size()) + data;
  }
  return {answer.begin(), answer.end()};
}

TEST_F(ClusterTableTest, DnsAddsUnknownClusters) {
  FCClusterConfParser& table = Make("c1 10.0.0.1\n");
  EXPECT_EQ(table.AddClustersOfDnsAnswer(DnsAnswer({})), 0);
  EXPECT_EQ(table.AddClustersOfDnsAnswer(DnsAnswer(
                {"d1 10.0.1.1:|5181", "", "d2 secure=false 10.0.1.2|", "d3 secure=x ::1"})),
            0);
  EXPECT_EQ(Name(table.LookupCluster("10.0.1.1", 5181)), "d1");
  EXPECT_NE(table.LookupCluster("d2"), nullptr);
  EXPECT_FALSE(IsSecure("d2"));
  EXPECT_EQ(table.LookupCluster("d3"), nullptr);
  EXPECT_EQ(table.LookupCluster("alias"), nullptr);

  std::vector<uint8_t> answer = DnsAnswer({"d4 10.0.1.4|lost"});
  // The last five bytes are the length of "lost" and its four letters.
  answer[answer.size() - 5] = 200;  // the second string claims more than the record has
  EXPECT_EQ(table.AddClustersOfDnsAnswer(answer), 0);
  // The strings before the broken one still count.
  EXPECT_NE(table.LookupCluster("d4"), nullptr);
  answer = DnsAnswer({"d5 10.0.1.5"});
  // Now the record is shorter than it says, which makes the whole answer invalid.
  answer.pop_back();
  EXPECT_EQ(table.AddClustersOfDnsAnswer(answer), -1);
  EXPECT_EQ(table.AddClustersOfDnsAnswer({}), -1);
  // A label of a DNS name has at most 63 bytes.
  EXPECT_EQ(table.LookupClusterInDns(std::string(64, 'x').c_str()), -1);  // no name for DNS
}

TEST_F(ClusterTableTest, DnsWithoutAFreeDescriptorClosesNoneOfTheHosts) {
  FCClusterConfParser& table = Make("c1 10.0.0.1\n");
  // The flags of descriptor 0, or -1 if it is closed, must be the same afterwards: cleaning up
  // after a failed open must not close a descriptor that belongs to the host program.
  const int input = fcntl(0, F_GETFD);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // A soft limit of 0 prevents new descriptors but leaves open ones alone. The hard limit stays,
  // so the old value can be restored.
  const rlimit none = {0, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_EQ(table.LookupClusterInDns("c2"), -1);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_EQ(fcntl(0, F_GETFD), input);
}

TEST_F(ClusterTableTest, DnsNeverWeakensAConfiguredCluster) {
  // c2 has no address, yet its name is configured and has to be protected like that of c1.
  FCClusterConfParser& table = Make("c1 10.0.0.1\nc2 unresolved:1:2\n");
  // The explicit length keeps what follows the zero byte; read as a C string, this name would be
  // c1.
  const std::string hidden("c1\0x secure=false 10.6.6.6", 27);
  EXPECT_EQ(table.AddClustersOfDnsAnswer(
                DnsAnswer({"c1 secure=false 10.6.6.6", "C1 secure=false 10.6.6.6",
                           "  c1 secure=false 10.6.6.6", "c2 secure=false 10.6.6.6", hidden})),
            0);
  EXPECT_TRUE(IsSecure("c1") && IsSecure("C1") && IsSecure("c2"));
  EXPECT_EQ(table.LookupCluster("10.6.6.6", 7222), nullptr);
}

TEST_F(ClusterTableTest, DnsNeverWeakensTheSiteFilesCluster) {
  // DNS offers the default cluster's address under the new name x, and the address must go on
  // leading to the default entry.
  const auto check = [](FCClusterConfParser& table) {
    EXPECT_EQ(table.AddClustersOfDnsAnswer(DnsAnswer({"x secure=false 10.0.0.7"})), 0);
    EXPECT_EQ(table.LookupCluster("10.0.0.7", 7222), table.GetDefaultClusterEntry());
  };
  check(Make("c1 10.0.0.1\n", Property("fs.default.name", "kivofs://10.0.0.7:7222")));
  // Without a clusters file, only the site file knows the host.
  std::filesystem::remove(home_.path() / "conf/kivo-clusters.conf");
  check(table_.emplace("/site.xml"));
  // Two lines claim the site file's host, and the first of them, c1, gets it.
  home_.Write("conf/kivo-clusters.conf", "c1 10.0.0.7\nx 10.0.0.7\n");  // which always wins
  EXPECT_EQ(table_->RefreshClusters(), 0);
  table_->ReadClusters();
  EXPECT_EQ(Name(table_->LookupCluster("10.0.0.7", 7222)), "c1");
}

TEST_F(ClusterTableTest, KeepsClientsUntilItsEnd) {
  // The table never looks into a client, so anything can stand for one.
  auto owner = std::make_shared<int>();
  // Counts the owners without being one.
  const std::weak_ptr<int> alive = owner;
  // Shares ownership of the int but points to it as a client, which holds as long as nobody
  // dereferences it.
  const std::shared_ptr<KivClient> client(owner, reinterpret_cast<KivClient*>(owner.get()));
  owner.reset();

  FCClusterConfEntry* entry = Make("c1 10.0.0.1").GetDefaultClusterEntry();
  EXPECT_EQ(entry->GetClient(), nullptr);
  FCClusterConfParser::SetClient(entry, client);
  // Setting null must not take away the client that is there.
  FCClusterConfParser::SetClient(entry, nullptr);
  FCClusterConfParser::SetKVClient(entry, client);
  EXPECT_EQ(entry->GetClient(), client);
  EXPECT_EQ(entry->GetKVClient(), client);
  // One owner is the test's own `client`, and the entry holds one for each of its two kinds.
  EXPECT_EQ(alive.use_count(), 3);
  table_.reset();
  EXPECT_EQ(alive.use_count(), 1);
}

TEST_F(ClusterTableTest, GrowsWhileOthersRead) {
  FCClusterConfParser& table = Make("c1 10.0.0.1\n");
  std::vector<std::jthread> threads;
  for (int id = 1; id <= 4; id++) {
    // `id` is captured by value, since the loop changes it while the thread runs.
    threads.emplace_back([&table, id] {
      for (int i = 1; i <= 50; i++) {
        // Each thread has its own third number, so the 200 hosts are all different and none is
        // that of c1.
        const std::string host = "10.0." + std::to_string(id) + "." + std::to_string(i);
        const FCClusterConfEntry* added = table.AddCluster(host.c_str(), 7222);
        // The entry must be found under the same pointer while other threads add hosts and
        // refresh.
        EXPECT_EQ(table.LookupCluster(host.c_str(), 7222), added);
        EXPECT_EQ(table.RefreshClusters(), 0);
      }
    });
  }
  threads.clear();
  EXPECT_STREQ(table.GetDefaultClusterName(), "c1");
}

}  // namespace
}  // namespace kivo::fs
