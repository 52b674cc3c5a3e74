#include "baseutils/src/cc/server_key_retriever.h"

#include <cerrno>
#include <memory>

#include "fs/common/security/security.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {
namespace {

// What a node says in place of an answer.
constexpr int kNotAllowed = EPERM;
constexpr int kBecomingMaster = ESRCH;
constexpr int kNotMaster = EROFS;

bool IsComplete(const Key& key) { return key.key().size() == Security::KeySizeInBytes; }

// One request. Belongs to the first RPC queue from Start until its callback.
template <class Message, class Response>
class Retrieval {
 public:
  using Install = std::function<int(const ServerKeyRetriever::Request&, const Response&)>;

  Retrieval(ServerKeyRetriever::Request request, const char* name, uint16_t procedure,
            Message message, Install install)
      : request_(std::move(request)),
        name_(name),
        procedure_(procedure),
        message_(std::move(message)),
        install_(std::move(install)) {}

  static void Start(std::unique_ptr<Retrieval> retrieval) {
    Retrieval* self = retrieval.release();
    GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rpc, &Ask, self, 0, &self->post_);
  }

 private:
  static void Ask(void* arg, int) { static_cast<Retrieval*>(arg)->Ask(); }

  void Ask() {
    if (current_ == request_.divas.size()) return Finish(kNotMaster);
    auto answered = [](void* arg, int err) { static_cast<Retrieval*>(arg)->Answered(err); };
    // A binding that cannot send answers at once: nothing may follow.
    request_.divas[current_]->SendRequest(DivaProgramId, procedure_, &message_, &response_,
                                          answered, this, &call_);
  }

  void Answered(int err) {
    const std::string diva = request_.divas[current_]->GetPeerSockAddr();
    const int status = response_.status();
    if (err != 0) {
      SecurityLog(1, "RPC to DIVA %s failed with error: %d. Will try the next DIVA..\n\n",
                  diva.c_str(), err);
    } else if (status == 0) {
      return Finish(install_(request_, response_));
    } else if (status == kBecomingMaster || status == kNotMaster) {
      SecurityLog(1, "%s RPC to DIVA %s failed with status: %d. Will try the next DIVA..\n\n",
                  name_, diva.c_str(), status);
    } else if (status == kNotAllowed) {
      SecurityLog(
          0,
          "%s RPC to DIVA %s failed with status: %d. The provided uid %d lacks privileges to "
          "send this RPC.\n\n",
          name_, diva.c_str(), status, message_.creds().uid());
      return Finish(status);
    } else {
      SecurityLog(0, "%s RPC to DIVA %s failed with status: %d. Exiting..\n\n", name_, diva.c_str(),
                  status);
      return Finish(status);
    }

    if (err == 0 && status == kBecomingMaster) {
      GlobalDispatch::AddTimed(ServerKeyRetriever::MIN_WAITING_TIME_IN_SECS * 1000, &Ask, this, 0,
                               &post_);
    } else {
      ++current_;
      Ask();
    }
  }

  void Finish(int result) {
    if (request_.callbackQueue == GlobalDispatch::CpuQ_Rpc) return CallBack(this, result);
    GlobalDispatch::ExecuteAt(request_.callbackQueue, &CallBack, this, result, &post_);
  }

  static void CallBack(void* arg, int result) {
    std::unique_ptr<Retrieval> self(static_cast<Retrieval*>(arg));
    self->request_.callback(self->request_.arg, result);
  }

  const ServerKeyRetriever::Request request_;
  const char* const name_;
  const uint16_t procedure_;
  const Message message_;
  const Install install_;
  Response response_;
  size_t current_ = 0;  // the node that is asked
  RpcWorkArea call_;
  GlobalDispatchWA post_;
};

int InstallServerKeyAndTicket(const std::string& cluster, const CredentialsMsg& creds,
                              bool isLocalCluster, const diva::GetServerKeyResponse& response) {
  std::vector<BlacklistedAe> blacklist;
  for (const auto& user : response.blacklistedaes()) {
    blacklist.push_back({user.id(), user.blacklisttime()});
  }
  if (!blacklist.empty()) RpcBinding::BlacklistUsersAndCloseConnections(blacklist, false);

  const Key& serverKey = response.serverkey();
  if (!IsComplete(serverKey) || (response.has_clusterkey() && !IsComplete(response.clusterkey()))) {
    return EINVAL;
  }
  Security* security = Security::GetSecurityInstance();
  TicketAndKey ticket;
  const std::vector<uint32_t> gids(creds.gids().begin(), creds.gids().end());
  int err = security->GenerateTicketAndKeyUsingServerKey(
      ServerKey, serverKey,
      {.uid = creds.uid(), .gids = gids, .expiryTime = Security::MAX_EXPIRY_TIME}, {}, &ticket);
  if (err == 0 && isLocalCluster) err = security->SetKey(ServerKey, serverKey);
  if (err == 0 && isLocalCluster && response.has_clusterkey()) {
    err = security->SetKey(ClusterKey, response.clusterkey());
  }
  return err ? err : security->SetTicketAndKey(ServerKey, cluster.c_str(), ticket);
}

int InstallTicket(const std::string& cluster, ServerKeyType type, const TicketAndKey& ticket) {
  if (ticket.encryptedticket().empty() || !IsComplete(ticket.userkey())) return EINVAL;
  return Security::GetSecurityInstance()->SetTicketAndKey(type, cluster.c_str(), ticket);
}

}  // namespace

void ServerKeyRetriever::GetAndInstallServerKeyAndTicket(Request request,
                                                         const CredentialsMsg& creds,
                                                         bool isLocalCluster) {
  diva::GetServerKeyRequest message;
  *message.mutable_creds() = creds;
  message.set_sendblacklistinfo(true);
  auto install = [=](const Request& request, const diva::GetServerKeyResponse& response) {
    return InstallServerKeyAndTicket(request.cluster, creds, isLocalCluster, response);
  };
  using KeyRetrieval = Retrieval<diva::GetServerKeyRequest, diva::GetServerKeyResponse>;
  KeyRetrieval::Start(std::make_unique<KeyRetrieval>(std::move(request), "GetServerKeyRequest",
                                                     diva::GetServerKeyProc, message, install));
}

void ServerKeyRetriever::GetAndInstallTicket(Request request, const CredentialsMsg& creds,
                                             ServerKeyType type) {
  diva::GetServerTicketRequest message;
  *message.mutable_creds() = creds;
  message.set_keytype(type);
  message.set_clustername(request.cluster);
  auto install = [=](const Request& request, const diva::GetServerTicketResponse& response) {
    return InstallTicket(request.cluster, type, response.serverticket());
  };
  using TicketRetrieval = Retrieval<diva::GetServerTicketRequest, diva::GetServerTicketResponse>;
  TicketRetrieval::Start(std::make_unique<TicketRetrieval>(
      std::move(request), "GetServerTicketRequest", diva::GetServerTicketProc, message, install));
}

}  // namespace kivo::fs
