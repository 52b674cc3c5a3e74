#include "fs/client/fileclient/cc/registration/cluster_group.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/kivo_daemon.h"
#include "testing/cluster/daemons.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// In the very form in which PEM_write_X509 writes it, final newline included, so the trust store
// can be compared with it as text.
constexpr char kCertificate[] = R"(-----BEGIN CERTIFICATE-----
MIIBLDCB36ADAgECAhQXb3lH7XaXSYxvwtJBltOSdCQIBzAFBgMrZXAwDDEKMAgG
A1UEAwwBdDAeFw0yNjEyMjYxMzMyMzFaFw0yNjEyMjcxMzMyMzFaMAwxCjAIBgNV
BAMMAXQwKjAFBgMrZXADIQBaocv2JHslKXBFbOFUow95dSqNmZ6elu0A4SbtCUF+
WKNTMFEwHQYDVR0OBBYEFDC/fwX9ChWRumz42X3N8DdImoEcMB8GA1UdIwQYMBaA
FDC/fwX9ChWRumz42X3N8DdImoEcMA8GA1UdEwEB/wQFMAMBAf8wBQYDK2VwA0EA
NG3v4GWoNBB/ltSwZJIba0ibHtvTFZ9MCHp2/sB1QVacJHmdtKEEUwGvqb8HzC6M
ORUcrF+DOa1t+wI2oD+gCw==
-----END CERTIFICATE-----
)";

std::string TextOf(const char* file) {
  std::string text;
  // Tells a file that is missing or unreadable from an empty one.
  return ReadFile(InstallPath(file), &text) == 0 ? text : "none";
}

TEST(ClusterGroup, ListsWholeAddressesOnly) {
  diva::ClusterGroupConf member;
  const auto add = [](IPPort* entry, std::vector<int> hosts) {
    entry->mutable_hosts()->Add(hosts.begin(), hosts.end());
    entry->set_port(7222);
    entry->add_hostipaddrs();  // of no family
  };
  DIVANodeIpPorts* first = member.add_divanodeipports();
  // The external address is added first but expected last, as a node's internal ones are listed
  // before it. The cast is needed because 0xc0a80001 does not fit an int and braces forbid
  // narrowing.
  add(first->add_externalipports(), {static_cast<int>(0xc0a80001)});
  add(first->add_internalipports(), {0x0a000001, 0x0a000002});
  // A node without addresses must not leave a second space in the text.
  member.add_divanodeipports();
  add(member.add_divanodeipports()->add_internalipports(), {0x0a000003});
  EXPECT_EQ(GetDivaIpsString(member.divanodeipports()),
            "10.0.0.1:7222;10.0.0.2:7222;192.168.0.1:7222 10.0.0.3:7222");

  add(member.add_divanodeipports()->add_internalipports(), std::vector(100, 0x0a000004));
  const std::string hosts = GetDivaIpsString(member.divanodeipports());
  // The text so far has 58 characters, and each further address adds 14 with its separator. 58 +
  // 68 * 14 = 1010; one more would make 1024, over the limit of 1023.
  EXPECT_EQ(hosts.size(), 1010u);
  EXPECT_TRUE(hosts.ends_with(";10.0.0.4:7222"));
}

TEST(ClusterGroup, WritesItsFilesAndNothingThatAHostileMemberSlipsIn) {
  const kivo::testing::TempHome home;
  // A stands first and is thus the default cluster. The last line has no newline, and the merge
  // has to add one.
  const std::string local = home.Write(
      "conf/own.conf", "A secure=false 10.0.0.1:7222\n# note\n\n  D  10.0.0.4:1\nE\nF 10.0.0.6:1");
  FCClusterConfParser table(local.c_str(), true, false);
  ccp = &table;
  ClusterGroup group;
  const std::string certificate = kCertificate;
  // B and the first A are to be accepted, though A's root text is no certificate. The second A
  // repeats the default's name. The others break a rule each: a newline in the hosts, an "=", a
  // space in the name, a leading "#", no name, and a line longer than 4095.
  for (const auto& [name, hosts, roots] :
       std::vector<std::array<std::string, 3>>{{"B", "10.0.0.2:7222", certificate + certificate},
                                               {"A", "10.0.0.9:7222", "no certificate"},
                                               {"A", "10.0.0.8:7222", certificate},
                                               {"F", "h:1\nevil 10.6.6.6:1", certificate},
                                               {"G", "secure=false h:1", certificate},
                                               {"H I", "h:1", ""},
                                               {"#J", "h:1", ""},
                                               {"", "h:1", ""},
                                               {"K", std::string(5000, 'h'), ""}}) {
    diva::ClusterGroupConf* member = group.Add();
    member->set_clustername(name);
    member->set_divaips(hosts);
    member->set_rootcacontent(roots);
  }
  home.Write("conf/global-ssl-truststore.tmp", certificate);

  UpdateGlobalNsClusters(group, false);
  // A moves ahead of B as the default, and its local "secure=false" line is gone. F was rejected
  // as a member, so its local line stays.
  EXPECT_EQ(TextOf(kGlobalClustersFile),
            "A secure=true 10.0.0.9:7222\nB secure=true 10.0.0.2:7222\nD  10.0.0.4:1\nE \nF "
            "10.0.0.6:1\n");
  // A single certificate: the first of B's two. Those of the rejected F and G and of the repeated
  // A must not show up.
  EXPECT_EQ(TextOf(kGlobalTrustStore), certificate);
  EXPECT_EQ(table.ConfFile(), InstallPath(kGlobalClustersFile));

  struct stat before, after;
  stat(table.ConfFile().c_str(), &before);
  EXPECT_EQ(before.st_mode & 0777, 0644u);
  // This is B, the only source of the certificate. The next update has none to offer, and by
  // default that keeps the old trust store.
  group[0].clear_rootcacontent();
  UpdateGlobalNsClusters(group, false);
  stat(table.ConfFile().c_str(), &after);
  // Installing puts a new file in place of the old one, so an unchanged inode shows that Install
  // stopped at the comparison.
  EXPECT_EQ(after.st_ino, before.st_ino) << "the same text is not written again";
  EXPECT_EQ(TextOf(kGlobalTrustStore), certificate);

  // There are still members but no certificates, so only the trust store goes.
  UpdateGlobalNsClusters(group, false, OldGroupFiles::kRemove);
  EXPECT_EQ(TextOf(kGlobalTrustStore), "none");
  EXPECT_NE(TextOf(kGlobalClustersFile), "none");
  // With no members left, the table has to return to the local file as well.
  UpdateGlobalNsClusters({}, false, OldGroupFiles::kRemove);
  EXPECT_EQ(TextOf(kGlobalClustersFile), "none");
  EXPECT_EQ(table.ConfFile(), local);
}

class GroupMember : public ::testing::TestWithParam<bool> {};  // whether a daemon connects
INSTANTIATE_TEST_SUITE_P(, GroupMember, ::testing::Bool());

TEST_P(GroupMember, IsReachedThoughNoLocalFileNamesIt) {
  FakeClock clock;
  standin::StandInCluster near({.serverKey = standin::RandomBytes(standin::kKeySize)});
  standin::StandInCluster far(
      {.name = "far", .serverKey = standin::RandomBytes(standin::kKeySize)});
  const standin::KivoHome home({&near, &far});
  const std::string both = TextOf("/conf/kivo-clusters.conf");
  // Leaves just the first of the two lines, so that the other cluster can be learned from the
  // group alone.
  std::ofstream(GetClusterConfFile()) << both.substr(0, both.find('\n') + 1);
  // The far cluster is listed first on purpose: the file must still come out equal to the full
  // one, with the default at the top.
  near.daemons().AddMember(far);
  near.daemons().AddMember(near);

  hdfsFS fs = nullptr;
  if (GetParam()) {
    init_params_t params = {};
    ASSERT_EQ(fuseInit(nullptr, &params), 0);
    ASSERT_EQ(fuseConnectCluster("far", &fs, nullptr), 0);
  } else {
    ASSERT_TRUE(fs = hdfsConnect("far", 0));
  }
  EXPECT_EQ(hdfsCreateDirectory(fs, "/there"), 0);
  // Counted at the far cluster itself, to show that the request did not end up at the near one.
  EXPECT_EQ(far.calls(standin::kFileServers, MkdirSUProc), 1u);
  hdfsDisconnect(fs);
  EXPECT_EQ(TextOf(kGlobalClustersFile), both);

  // A look-up of another cluster does not wait for this one.
  near.diva(0).StopAndWait();
  // With the near service stopped, the call has to come back with EAGAIN instead of trying on, and
  // the file written before must remain.
  EXPECT_EQ(ccp.load()->UpdateClustersFromGNS(), EAGAIN);
  EXPECT_EQ(TextOf(kGlobalClustersFile), both);
}

}  // namespace
}  // namespace kivo::fs
