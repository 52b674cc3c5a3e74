// What the admin program shows of bindings, connections and calls.
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace kivo::fs {

// RpcPeer::Describe first fills in the values of an address without a connection; these then
// replace the socket, the state and the pipe flag.
void RpcConnection::Describe(RpcConnectionInfo* info) const {
  info->set_sock(socket_.get());
  info->set_state(connectState_);
  info->set_connid(myConnId_);
  info->set_writenotifyenabled(!out_.empty());
  info->set_readnotifydisabled(Pauses());
  info->set_vmspliceenabled(out_.pipe().on());
}

void RpcPeer::SetRpcDebugState(std::source_location where) {
  if (lineDbgInfo_.back() == where.line()) return;
  std::shift_left(lineDbgInfo_.begin(), lineDbgInfo_.end(), 1);
  lineDbgInfo_.back() = where.line();
}

// Adds one entry per connection, then one per address that has none. The RDMA numbers are fetched
// once, beforehand, and repeated in each entry, as they belong to the binding.
void RpcPeer::Describe(bool verbose, QueryBindingsResponse* reply) {
  RdmaEPInfo rdma;
  const auto endPointInfo = g_RdmaHelper->RdmaEndPointInfoFunc;
  const bool hasEndPoint = verbose && endPointInfo && endPointInfo(this, &rdma) == 0;
  bool first = true;
  auto add = [&](const IpAddr& ip, const RpcConnection* conn) {
    RpcConnectionInfo* info = reply->add_connections();
    info->set_binding(number_);
    if (ip.has_ipv4()) {
      // The field is signed, so an address whose highest bit is set comes out negative.
      info->set_ip(static_cast<int32_t>(ip.ipv4()));
    } else {
      ip.toIpAddrMsg(info->mutable_hostipaddr());
    }
    info->set_port(port_);
    info->set_sock(-1);
    info->set_state(Contains(blackListed_, ip) ? BlackList : Disconnect);
    info->set_vmspliceenabled(false);
    if (conn) conn->Describe(info);
    // Comes after the connection's own state: a peer reached by RDMA may have no socket
    // connection, and would otherwise be told as disconnected.
    if (rdmaKey_ && connectState_ == Connected) info->set_state(Connected);
    info->set_anon(anon_);
    info->set_onc(isONC_);
    info->set_wkconnection(!anon_);
    if (natIp_.has_ipv4()) {
      info->set_natip(natIp_.ipv4());
    } else if (natIp_.has_address()) {
      natIp_.toIpAddrMsg(info->mutable_natipaddr());
    }
    info->set_sessionkeyserver(sessionKeyServer_);
    info->set_extport(extListenPort_);
    info->set_peerid(peerId_);
    info->set_flags(static_cast<int32_t>(flags()));
    info->set_statidx(statIdx_);
    info->set_allowimpersonation(!secure_ || allowImpersonation_);
    if (!verbose) return;
    info->set_inbytes(inBytes_);
    info->set_outbytes(outBytes_);
    info->set_rdmaport(rdmaPort());
    info->set_rdmaconnecttried(conn && conn->rdmaConnectTried());
    if (hasEndPoint) {
      info->set_rdmaconnections(rdma.connected);
      info->set_rdmainbytes(rdma.inBytes);
      info->set_rdmaoutbytes(rdma.outBytes);
    }
    // What belongs to the binding as a whole stands in its first entry alone.
    if (std::exchange(first, false)) {
      info->set_bindingstate(connectState_);
      info->set_errors(errors_);
      for (uint16_t line : lineDbgInfo_) {
        // Zero marks a place not yet filled.
        if (line) info->add_debuglineinfo(line);
      }
    }
  };
  for (const auto& conn : connections_) add(conn->ip_, conn.get());
  for (const IpAddr& ip : Addresses()) {
    if (!ConnectedTo(ip)) add(ip, nullptr);
  }
}

bool RpcPeer::ConnectedTo(const IpAddr& ip) const {
  return std::ranges::any_of(connections_, [&](const auto& conn) { return conn->ip_.Equals(ip); });
}

void RpcBindingInstance::QueryBindings(const IpAddr& host, bool verbose, bool clearErrors,
                                       QueryBindingsResponse* reply) {
  ForEachPeer([&](RpcPeer* peer) {
    if (host.has_address() && !peer->ConnectedTo(host) && !Contains(peer->Addresses(), host))
      return;
    if (clearErrors && peer->errors_ == 0) return;
    // Marks where this peer's entries begin. When errors are cleared, the first of them is kept,
    // which carries the count in a verbose answer: with 3 entries before and 4 added, 7 shrink to
    // 4.
    const int before = reply->connections_size();
    peer->Describe(verbose, reply);
    if (!clearErrors) return;
    peer->errors_ = 0;
    auto* entries = reply->mutable_connections();  // one tells it
    while (entries->size() > before + 1) entries->RemoveLast();
  });
}

bool RpcBindingInstance::RemoveConnections(const IpAddr& host) {
  bool found = false;
  ForEachPeer([&](RpcPeer* peer) {
    // The lock covers the whole if statement and is released before anything is closed. Anonymous
    // peers get no black list entry.
    if (std::lock_guard lock(wkBindingMtx); !peer->anon_ && Contains(peer->addresses_, host)) {
      found = true;
      if (!Contains(peer->blackListed_, host)) peer->blackListed_.push_back(host);
    }
    if (peer->rdmaKey_ && peer->connectState_ == RpcPeer::Connected &&
        Contains(peer->Addresses(), host)) {
      found = true;
      CloseRdmaOnc(peer);
    }
    // Goes backwards, so that an entry which closing takes out would not shift those still to
    // come. The test comes before the decrement, so the unsigned index stops after 0.
    for (size_t i = peer->connections_.size(); i-- > 0;) {
      if (!peer->connections_[i]->ip_.Equals(host)) continue;
      found = true;
      peer->connections_[i]->CloseConnection(ECONNREFUSED);
    }
  });
  return found;
}

// Skips the first start calls, then lists at most count. Where the walk ends decides on hasmore:
// of 10 calls, start 4 and count 5 leave one over, start 4 and count 6 none.
void RpcBindingInstance::QueryContexts(int start, int count, QueryContextsResponse* reply) {
  RpcCallContext* call = activeContexts_.front();
  for (; call && start > 0; start--) call = activeContexts_.next(call);
  for (; call && reply->contexts_size() < count; call = activeContexts_.next(call)) {
    RpcContextInfo* info = reply->add_contexts();
    info->set_context(call->number_);
    // Numbers stand in for addresses, which are nothing to show to whoever asks.
    info->set_conn(call->conn_ ? call->binding_->number_ << 32 | call->conn_->myConnId_ : 0);
    info->set_sock(call->conn_ ? call->conn_->socket() : -1);
    info->set_lineno(call->position_.line());
    info->set_filename(basename(call->position_.file_name()));
    info->set_state(call->state_);
    info->set_epoch(call->bindingEpoch_);
    info->set_proc(call->procedureId_);
    info->set_arrtime(call->arrTime_);
    call->peerIp_.toIpAddrMsg(info->mutable_peeripaddr());
    info->set_peerport(call->peerPort_);
  }
  reply->set_hasmore(call);
  reply->set_start(reply->contexts_size());
}

}  // namespace kivo::fs
