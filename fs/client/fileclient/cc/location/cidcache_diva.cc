// The location service as the file client knows it.
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {

// Hands over to the constructor that takes single settings. The lambda and `owner` keep referring
// to the client, which therefore has to outlive this object.
DivaAccess::DivaAccess(KivClient& client, std::atomic<bool>& hardMount)
    : DivaAccess({.clusterName = client.clusterName_,
                  .isKvStoreClient = client.isKvStoreClient_,
                  .isHostStatsLocal = client.isHostStatsLocal_,
                  .isHostStats = client.isHostStats_,
                  .addressClass = client.class_,
                  .closing = client.closeInProgress,
                  .hardMount = hardMount,
                  .addCredentials =
                      [&client](CredentialsMsg* creds) { return client.AddCredentials(creds); },
                  .owner = &client}) {}

int CidCache::GetUserCredsFromDIVA(const char* username, const char* groupname, uint32_t* uid,
                                   uint32_t* gid) {
  return divas_->GetUserCredsFromDIVA(username, groupname, uid, gid);
}

Task<int> CidCache::TIRNGwSendReqToDIVA(Op& op, uint16_t procedure,
                                        const google::protobuf::MessageLite& request,
                                        google::protobuf::MessageLite* response, bool needsMaster) {
  // Only the procedure, the need of a master and the messages come from the caller. How often and
  // how long an unready DIVA is put up with is decided here for all tiering requests.
  DivaPolicy policy{.procedure = procedure,
                    .name = "RPC",
                    .needsMaster = needsMaster,
                    .mayBeUnknown = true,
                    .maxNotReady = 3,
                    .endsWithEagain = true};
  // Heartbeats alone get this limit as well; any other procedure keeps the default of the policy.
  if (procedure == diva::FileServerHeartbeatProc) policy.maxNotReadySecs = 1;
  return divas_->Call(op, policy, {.request = &request, .response = response, .isTiering = true});
}

// Whether statistics are local is the client's own setting, not the caller's choice. The cache
// must exist by now, as its DIVA access does the work.
int KivClient::executeCommand(clustermetrics::CommandId command, const std::string& args,
                              std::vector<std::string>* output, bool* wasOpen) {
  return cidCache_->divas().hoststats().executeCommand(command, args, isHostStatsLocal_, output,
                                                       wasOpen);
}

}  // namespace kivo::fs
