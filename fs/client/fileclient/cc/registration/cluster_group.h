// Clusters that form one namespace. What the location service tells of them goes into two files of
// the installation: a clusters file with the members and the other local clusters, which the
// cluster table reads from then on, and the members' root certificates.
#pragma once

#include <google/protobuf/repeated_ptr_field.h>

#include <atomic>
#include <string>

namespace kivo::fs {

class DIVANodeIpPorts;
namespace diva {
class ClusterGroupConf;
}
using ClusterGroup = google::protobuf::RepeatedPtrField<diva::ClusterGroupConf>;

inline constexpr char kGlobalClustersFile[] = "/conf/global-kivo-clusters.conf";
inline constexpr char kGlobalTrustStore[] = "/conf/global-ssl-truststore";

// While it is set, no file is written.
inline std::atomic<bool> g_ignoreClusterGroup = false;

// What becomes of a file for which the group has no content.
enum class OldGroupFiles { kKeep, kRemove };

// Any thread may call it; failures are logged. An NFS server also takes the members' tickets.
void UpdateGlobalNsClusters(const ClusterGroup& ccconfs, bool isNfs4Server,
                            OldGroupFiles old = OldGroupFiles::kKeep);

// The hosts as a clusters file lists them, "10.0.0.1:7222;10.0.0.2:7222 10.0.0.3:7222", as many as
// fit into 1023 characters.
std::string GetDivaIpsString(const google::protobuf::RepeatedPtrField<DIVANodeIpPorts>& nodes);

// Appends the first certificate of a PEM text. EINVAL when it has none.
[[nodiscard]] int SaveClusterCerts(const std::string& certBuf, std::string* trustStore);

}  // namespace kivo::fs
