// What a stand-in cluster does for the object store, from the moment this is made: accounts and
// buckets at the location service, the volume commands of its node, and the index of objects.
#pragma once

#include <set>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {

inline constexpr int kAccountServers = 6001;  // their programs
inline constexpr int kIndexServers = 39;
inline constexpr char kTierPath[] = "/var/tier";  // of the one tier's meta volume

// It ends the cluster's servers when it goes. The cluster's mutex guards its members.
class ObjectStores {
 public:
  explicit ObjectStores(StandInCluster* cluster);
  ~ObjectStores();

  struct Account {
    int id;
    bool confirmed = false;
  };
  struct Volume {
    int account;
    bool isRoot;
    bool isInlineEc;
    std::string path;  // empty while it is not mounted
  };
  using Name = std::pair<std::string, std::string>;  // the domain, and the name in it

  StandInCluster& cluster;
  std::map<Name, Account> accounts;
  std::map<Name, S3BucketProperties> buckets;
  std::map<std::string, Volume> volumes;
  std::vector<std::string> commands;  // their arguments, as they came

  diva::AeObjectStoreProperties properties;  // of new volumes
  int volumesInAPage = 2;
  std::string outcome = "OK";  // what a command that worked prints as its status; may be empty
  bool mountsNewVolumes = true;

  int lastAccount = 6;
  uint32_t lastVersion = 0;  // of the index; atomically
};

}  // namespace kivo::fs::standin
