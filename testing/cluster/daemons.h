// What the location service does for daemons that mount the cluster: it registers them, answers
// their heartbeats, and tells anybody the members of the cluster's group. Only its master does so.
// The requests are on record with the cluster, as all are.
#pragma once

#include <functional>
#include <mutex>
#include <set>

#include "fs/proto/diva.pb.h"

namespace kivo::fs::standin {

class StandInCluster;
struct Call;

class Daemons {
 public:
  struct State {
    int master = 0;  // of the location service's servers; while it is down, the next that runs
    bool supportsPosixClients = true;
    uint32_t intervalMillis = 1000;
    std::set<int64_t> registered;                   // all others are told to register
    std::vector<diva::FileServerCommand> commands;  // go with the next answer
    std::vector<diva::ClusterGroupConf> group;
    std::vector<diva::ExternalNfsServer> referrals;
  };

  explicit Daemons(StandInCluster* cluster);

  void Change(const std::function<void(State&)>& change);
  void Queue(diva::FileServerCommand::FileServerWork work);
  // Lists a cluster as a member of the group.
  void AddMember(StandInCluster& member);

 private:
  bool IsMaster(const Call& call) const;
  template <class Reply>
  void Tell(Reply* reply);

  StandInCluster& cluster_;
  std::mutex mutex_;  // guards the state
  State state_;
};

}  // namespace kivo::fs::standin
