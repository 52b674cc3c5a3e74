// What the admin program shows of RDMA servers and their connections.
#include <cerrno>

#include "fs/rpc/rdma/rdma_conn.h"
#include "fs/rpc/rdma/rdma_endpoint.h"
#include "fs/rpc/rpc_admin_wa.h"

namespace kivo::fs {
namespace {

// Has the RDMA thread fill the reply, and comes back to the calling thread's queue.
void Collect(RpcAdminWA* wa, CallbackFunc done, void* arg, RpcWorkArea* rpcWA,
             void (*fill)(const RdmaServer& server, RpcAdminWA* wa)) {
  // Runs on the calling thread. When no server is found, `done` is called right here, without a
  // change of thread.
  const int iid = wa->r->iid(), serverId = wa->r->moduleIdx();
  const RdmaServer* server = RdmaServerHelper::GetRdmaServer(iid, serverId);
  if (!server) {
    RDMA_TRACE(Debug, "rpcadmin: No rdma server found for iid %d serverId %d", iid, serverId);
    return done(arg, ENOENT);
  }
  // MyCpuQueue is evaluated while the lambda is made, so it names the caller's queue and not that
  // of the RDMA thread. Both work areas are captured as pointers and must live until `done` has
  // run.
  server->Post([=, home = MyCpuQueue()] {
    fill(*server, wa);
    GlobalDispatch::ExecuteAt(home.instance, home.queue, done, arg, 0, &rpcWA->globalWA);
  });
}

}  // namespace

void RdmaServerHelper::DumpServerInfo(RpcAdminWA* wa, CallbackFunc done, void* arg,
                                      RpcWorkArea* rpcWA) {
  Collect(wa, done, arg, rpcWA, [](const RdmaServer& server, RpcAdminWA* wa) {
    server.DumpServerInfo(wa->rdmaDumpServerInfoReq.verbose(), &wa->rdmaDumpServerInfoResp);
  });
}

void RdmaServerHelper::ListEndPoint(RpcAdminWA* wa, CallbackFunc done, void* arg,
                                    RpcWorkArea* rpcWA) {
  // The server found first lends only its iid and serverId. The connections of both port types go
  // into one reply, and a type that has no server is left out.
  Collect(wa, done, arg, rpcWA, [](const RdmaServer& any, RpcAdminWA* wa) {
    for (PortType type : {PT_Regular, PT_ONC}) {
      const RdmaServer* server = GetRdmaServerOfType(any.iid, any.serverId, type);
      if (server) server->ListEndPoint(&wa->rdmaListEndPointResp);
    }
  });
}

void RdmaServer::DumpServerInfo(bool verbose, RdmaDumpServerInfoResponse* reply) const {
  reply->set_isserver(isServer);
  reply->set_rdmaport(rdmaPort);
  reply->set_rdmaepoch(rdmaEpoch);
  reply->set_rdmasessionid(rdmaSessionId);
  reply->set_memoryregionstart(reinterpret_cast<uintptr_t>(mr.start.load()));
  reply->set_memoryregionsize(mr.len);
  for (const auto& dev : dev_) {
    RdmaDevInfo* info = reply->add_devinfos();
    info->set_id(dev->devId);
    info->set_ip(dev->ip);
    // A device without a registration is still listed, but without keys; so is every device when
    // the request is not verbose.
    if (const ibv_mr* registered = mr.On(*dev); registered && verbose) {
      info->set_rkey(registered->rkey);
      info->set_lkey(registered->lkey);
    }
  }
  // What follows stays unset in a brief reply, so a reader must not take its absence for a zero.
  if (!verbose) return;
  reply->set_iid(iid);
  reply->set_serverid(serverId);
  reply->set_hostid(hostId);
  reply->set_qid(qid);
  reply->set_bytesrecd(inBytes);
  reply->set_bytessent(outBytes);
  // Counts posts to the adapter and not RPC calls: QueuePair adds one for each part of a chain and
  // one for each receive. A chain posted in two parts counts as two.
  reply->set_callsmade(totalSubmits);
  reply->set_numconnects(numConnects);
  reply->set_numdisconnects(numDisconnects);
  reply->set_evaddrresolved(numAddrResolved);
  reply->set_evrouteresolved(numRouteResolved);
  reply->set_evconnectrequest(numConnectRequest);
  reply->set_evconnectestablished(numConnectEstablished);
}

void RdmaServer::ListEndPoint(RdmaListEndPointResponse* reply) const {
  const auto& all = rdmaListConnHashTable;
  for (RdmaConn* conn = all.front(); conn; conn = all.next(conn)) {
    // A connection whose own session id is 0 is not listed.
    if (conn->myInfo.sessionid() == 0) continue;
    RdmaConnectionInfo* info = reply->add_conninfos();
    // The source is the side that reads and writes: the one that accepted.
    const RdmaConnectInfo& src = conn->sender ? conn->peerInfo : conn->myInfo;
    // With sender set, the peer is the source and this side the destination; otherwise it is the
    // other way round. The session id below is this side's in both cases.
    const RdmaConnectInfo& dst = conn->sender ? conn->myInfo : conn->peerInfo;
    info->set_srcip(src.ipaddr());
    info->set_srcport(src.rdmaport());
    info->set_dstip(dst.ipaddr());
    info->set_dstport(dst.rdmaport());
    info->set_state(conn->state);
    info->set_sessionid(conn->myInfo.sessionid());
    info->set_epoch(0);
    // Numbers stand in for addresses, as in the engine's listings.
    info->set_connection(conn->number);
    info->set_binding(conn->ep->bindingNumber);
    info->set_endpoint(conn->ep->number);
    // Walks the list of waiting transfers, which belongs to the RDMA thread; that is why Collect
    // fills the reply there.
    info->set_waiters(conn->qp.waiters());
    const RdmaSegmentInfo& memory = conn->peerMemInfo;
    // The peer's key, address and session id are set only if it has sent them, so that a missing
    // one does not look like 0.
    if (memory.has_rkey()) info->set_peerrkey(memory.rkey());
    if (memory.has_baseaddr()) info->set_peerbaseaddr(memory.baseaddr());
    if (conn->peerInfo.has_sessionid()) info->set_peersessionid(conn->peerInfo.sessionid());
  }
}

}  // namespace kivo::fs
