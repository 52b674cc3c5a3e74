// Clients of stand-in clusters, for the tests of all capabilities.
//
//   StandInCluster cluster;
//   KivoHome home({&cluster});
//   const auto client = OpenTestClient();
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/cluster/install_paths.h"

namespace kivo::fs {

// What a client of that cluster is opened with; by default of the first one.
struct TestClientOptions : KivClient::OpenOptions {
  explicit TestClientOptions(const char* cluster = nullptr,
                             const KivClientInitParams& settings = {}) {
    UnreachableDivas::directory = kivo_install_dir().c_str();
    EXPECT_EQ(JavaInit(&settings, numRpcThreads), 0);
    FCClusterConfParser& table = *ccp.load();
    FCClusterConfEntry* entry =
        cluster ? table.LookupCluster(cluster) : table.GetDefaultClusterEntry();
    clusterName = entry->GetClusterName();
    FCClusterConfParser::GetClusterHostPorts(entry, &divas);
    divaIpPortInfo = &divas;
  }
  TestClientOptions(const TestClientOptions&) = delete;

  DivaIpPortInfo divas;
};

inline std::shared_ptr<KivClient> OpenTestClient(const KivClient::OpenOptions& options) {
  std::shared_ptr<KivClient> client;
  EXPECT_EQ(KivClient::GetClient(options, &client), 0);
  return client;
}
inline std::shared_ptr<KivClient> OpenTestClient() { return OpenTestClient(TestClientOptions()); }

}  // namespace kivo::fs
