/*
 * Answers registrations, heartbeats and group queries out of one State, which Change, Queue and
 * AddMember alter under the same mutex. The constructor installs handlers that hold a pointer to
 * this object, so it must outlive their use. Each handler locks first and then turns the call away
 * with EROFS unless it reached the master.
 */
#include "testing/cluster/daemons.h"

#include "fs/proto/common.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {

template <class Reply>
void Daemons::Tell(Reply* reply) {
  // The exchange empties the queue, so a command goes out once, with whichever registration or
  // heartbeat is answered first.
  for (const auto& command : std::exchange(state_.commands, {})) {
    *reply->add_fileservercmds() = command;
  }
  reply->mutable_ccconfs()->Add(state_.group.begin(), state_.group.end());
  reply->mutable_extnfsservers()->Add(state_.referrals.begin(), state_.referrals.end());
}

Daemons::Daemons(StandInCluster* cluster) : cluster_(*cluster) {
  cluster->on<diva::FileServerRegisterRequest, diva::FileServerRegisterResponse>(
      DivaProgramId, diva::FileServerRegisterProc, [this](auto& request, auto& reply, Call& call) {
        std::lock_guard lock(mutex_);
        if (!IsMaster(call)) return EROFS;
        if (!request.has_fileserverid() || request.hostname().empty() || !request.has_creds()) {
          return EINVAL;
        }
        state_.registered.insert(request.fileserverid());
        reply.set_isposixclientsupported(state_.supportsPosixClients);
        Tell(&reply);
        return 0;
      });
  cluster->on<diva::FileServerHeartbeatRequest, diva::FileServerHeartbeatResponse>(
      DivaProgramId, diva::FileServerHeartbeatProc, [this](auto& request, auto& reply, Call& call) {
        std::lock_guard lock(mutex_);
        if (!IsMaster(call)) return EROFS;
        if (!state_.registered.contains(request.fileserverid())) {
          // The heartbeat still succeeds; the order to register merely precedes the queued
          // commands.
          reply.add_fileservercmds()->set_work(diva::FileServerCommand::SERVER_REGISTRATION);
        }
        reply.set_heartbeatintervalmillisec(state_.intervalMillis);
        Tell(&reply);
        return 0;
      });
  cluster->on<diva::ClusterGroupListRequest, diva::ClusterGroupListResponse>(
      DivaProgramId, diva::ClusterGroupListProc, [this](auto&, auto& reply, Call& call) {
        std::lock_guard lock(mutex_);
        if (!IsMaster(call)) return EROFS;
        reply.mutable_ccconfs()->Add(state_.group.begin(), state_.group.end());
        return 0;
      });
}

// The servers of the location service have the numbers below 0.
bool Daemons::IsMaster(const Call& call) const {
  const int count = cluster_.options().divas;
  int master = state_.master;
  // Wraps around and gives up after one full turn, so it ends even when no server runs. Of three
  // servers with 2 as master and down, 0 is tried next.
  for (int i = 0; i < count && !cluster_.diva(master).running(); ++i) master = (master + 1) % count;
  // With three servers the calls carry -3, -2 and -1, which become 0, 1 and 2.
  return call.server + count == master;
}

void Daemons::Change(const std::function<void(State&)>& change) {
  std::lock_guard lock(mutex_);
  change(state_);
}

void Daemons::Queue(diva::FileServerCommand::FileServerWork work) {
  std::lock_guard lock(mutex_);
  state_.commands.emplace_back().set_work(work);
}

void Daemons::AddMember(StandInCluster& member) {
  diva::ClusterGroupConf conf;
  conf.set_clustername(member.options().name);
  for (int i = 0; i < member.options().divas; ++i) {
    IPPort* address = conf.add_divanodeipports()->add_internalipports();
    address->add_hosts(0x7f000001);
    address->set_port(member.diva(i).port());
  }
  // Locked only once the entry is complete, so that handlers wait just for the append.
  std::lock_guard lock(mutex_);
  state_.group.push_back(conf);
}

}  // namespace kivo::fs::standin
