// A client of the default cluster, for benchmarks that look into the library.
#pragma once

#include <cstdlib>
#include <memory>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"

namespace kivo::fs::bench {

// Brings up the client library with default settings, reads the host list of the default cluster
// entry and opens a client from both. The options keep a pointer to the local `divas`, so it must
// be filled before GetClient and outlive that call. An error from JavaInit or GetClient ends the
// process, so callers handle none.
inline std::shared_ptr<KivClient> OpenClient() {
  const KivClientInitParams settings;
  if (JavaInit(&settings, 1) != 0) abort();
  FCClusterConfEntry* entry = ccp.load()->GetDefaultClusterEntry();
  DivaIpPortInfo divas;
  FCClusterConfParser::GetClusterHostPorts(entry, &divas);
  const KivClient::OpenOptions options{.clusterName = entry->GetClusterName(),
                                       .divaIpPortInfo = &divas};
  std::shared_ptr<KivClient> client;
  if (KivClient::GetClient(options, &client) != 0) abort();
  return client;
}

}  // namespace kivo::fs::bench
