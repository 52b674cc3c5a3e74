// Accounts. The location service hears of a change before their volumes are touched, and after.
#include <algorithm>
#include <cstring>
#include <set>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/common/trace/standard_error.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"

namespace kivo::fs {

using namespace objectstore;  // NOLINT: this file is a part of it

namespace {

// It becomes one name of a path in a command.
bool IsDomainValid(const std::string& domain) {
  return IsPlainWord(domain) && domain.find('/') == domain.npos && domain != "." && domain != "..";
}

// In the order in which they are to go.
int ListVolumes(KivClient& client, int accountId, const CredentialsMsg& creds,
                std::vector<std::string>* names) {
  diva::AeLookupVolumeListRequest request;
  request.mutable_key()->set_objectstoreaccountid(accountId);
  *request.mutable_creds() = creds;
  std::set<std::string> seen;
  std::vector<std::string> roots;
  for (int listed = 0;;) {
    diva::AeLookupVolumeListResponse page;
    if (int err = StatusFromDiva(client, DivaProgramId, diva::AeLookupVolumeListProc, kMasterDiva,
                                 request, &page)) {
      return err;
    }
    const size_t before = seen.size();
    for (const diva::VolumeProperties& volume : page.volprops()) {
      if (!seen.insert(volume.volumename()).second) continue;
      (volume.iss3accountsroot() ? roots : *names).push_back(volume.volumename());
    }
    if (!page.hasmore()) break;
    if (seen.size() == before) return EPROTO;  // it would never end
    request.mutable_limiter()->set_start(listed += page.volprops_size());
    request.mutable_limiter()->set_limit(page.volprops_size());
  }
  names->insert(names->end(), roots.begin(), roots.end());
  return 0;
}

}  // namespace

int ObjectStore::createS3Account(const std::string& domain, const std::string& name,
                                 const S3AccountProperties& properties, std::string* error) {
  PrintError("createS3Account, %s::%s", domain.c_str(), name.c_str());
  S3AccountCreateInitRequest request;
  S3AccountCreateInitResponse reply;
  const auto refused = [&](int status, const char* why) {
    Tell(error, "account %s::%s create failed[%d]: %s ", domain.c_str(), name.c_str(), status, why);
    KTRACE(Client, Err, "AccountCreate failed %s err %s", name.c_str(), why);
    return status;
  };
  if (!IsDomainValid(domain)) return refused(EINVAL, "invalid domain name");
  request.set_domainname(domain);
  request.set_accountname(name);
  *request.mutable_accountprops() = properties;
  if (int err = AskDiva(client(), DivaS3ServerProgramId, S3AccountCreateInitProc, kAnyDiva, request,
                        &reply)) {
    return err;
  }
  if (const int status = reply.status()) {
    return refused(status, reply.has_errstring() ? reply.errstring().c_str() : STRERROR(status));
  }
  if (!reply.has_aeprops()) {
    Tell(error, "s3 account create failed, account:%s::%s, unable to get get ae props",
         domain.c_str(), name.c_str());
    KTRACE(Client, Err, "AccountCreate failed %s err no AEProps", name.c_str());
    return EINVAL;
  }
  if (!reply.has_accountid()) return refused(EPROTO, "no account id");

  if (int err = createAccountMetaInfrastructure(domain, name, reply.accountid(), reply.aeprops())) {
    Tell(error, "s3 account create failed in volume/table creation, account:%s:%s, err:%d",
         domain.c_str(), name.c_str(), err);
    KTRACE(Client, Err, "AccountCreate failed %s in volume/table create err %d", name.c_str(), err);
    return err;
  }
  if (int err = confirmS3AccountCreate(domain, name)) {
    Tell(error, "S3 account create failed in confirm stage, account:%s:%s, err:%d", domain.c_str(),
         name.c_str(), err);
    KTRACE(Client, Err, "AccountCreate confir failed %s err %d", name.c_str(), err);
    return err;
  }
  return 0;
}

int ObjectStore::createAccountMetaInfrastructure(const std::string& domain, const std::string& name,
                                                 int accountId,
                                                 const diva::AeObjectStoreProperties& volumes) {
  if (!IsDomainValid(domain)) return EINVAL;
  const KivoClusterS3Defaults& defaults = KivoClusterS3Defaults::default_instance();
  const std::string id = std::to_string(accountId);
  const NewVolume root{
      .name = defaults.accountrootvolprefix() + id,
      .path = defaults.mountpathprefix() + "/domains/" + domain + "/accounts/" + id,
      .accountId = accountId,
      .isAccountRoot = true};
  PrintError("mount path prefix:%s\nvolume name:%s\nvolume path:%s\n",
             defaults.mountpathprefix().c_str(), root.name.c_str(), root.path.c_str());
  std::string command, error;
  if (int err = FillCreateCommandRequest(root, volumes, &command)) return err;
  PrintError("volume command:%s\n", command.c_str());
  if (int err = volumeCreate(command, root, &error)) {
    KTRACE(Client, Err, "Volume create failed %s %d", error.c_str(), err);
    return err;
  }

  const std::string meta = root.path + "/meta";
  PrintError("account:%s::%s meta folder path :%s\n", domain.c_str(), name.c_str(), meta.c_str());
  Fid fid;
  if (int err = client().TraverseAndCreateDirs(meta, "", {.mode = 0644},
                                               /*createIntermediate=*/true, &fid)) {
    KTRACE(Client, Err, "create failed for file %s, mkdir error %d", meta.c_str(), err);
  }
  return createAccountDbTables(accountId, meta);
}

int ObjectStore::confirmS3AccountCreate(const std::string& domain, const std::string& name) {
  S3AccountCreateConfirmRequest request;
  S3AccountCreateConfirmResponse reply;
  request.set_domainname(domain);
  request.set_accountname(name);
  // A server that has not heard of the account yet is asked again; but somebody may have removed
  // it.
  constexpr uint32_t kSeconds = 60;
  const uint32_t start = NowSecs();
  int err;
  for (int numTries = 1;; ++numTries) {
    err = StatusFromDiva(client(), DivaS3ServerProgramId, S3AccountCreateConfirmProc, kAnyDiva,
                         request, &reply);
    if (err != ENOENT || NowSecs() - start >= kSeconds || client().closeInProgress) break;
    DivaBackoff(numTries, client().isHardMount(), &client().closeInProgress);
  }
  if (err != 0) {
    KTRACE(Client, Err, "S3 account create failed, account:%s::%s, err:%d", domain.c_str(),
           name.c_str(), err);
  }
  return err;
}

int ObjectStore::deleteS3Account(const std::string& domain, const std::string& name,
                                 std::string* error) {
  KTRACE(Client, Err, "Delete account request received in client for %s:%s", domain.c_str(),
         name.c_str());
  S3AccountRemoveInitRequest begin;
  S3AccountRemoveInitResponse begun;
  begin.set_domainname(domain);
  begin.set_accountname(name);
  if (int err = client().AddCredentials(begin.mutable_creds())) return err;
  int err = StatusFromDiva(client(), DivaS3ServerProgramId, S3AccountRemoveInitProc, kMasterDiva,
                           begin, &begun);
  if (err == 0 && !begun.has_accountid()) err = EPROTO;
  if (err != 0) {
    return Fail(err, error, "Account remove init failed in client %s(%d)",
                begun.errstring().c_str(), err);
  }

  std::vector<std::string> volumes;
  err = ListVolumes(client(), begun.accountid(), begin.creds(), &volumes);
  if (err != 0) return Fail(err, error, "AeVolume list failed in client (%d)", err);
  for (const std::string& volume : volumes) {
    err = removeVolume(volume, error);
    if (err != 0) return err;
  }

  S3AccountRemoveConfirmRequest end;
  S3AccountRemoveConfirmResponse ended;
  end.set_accountid(begun.accountid());
  // The leave of those from the beginning may have ended while the volumes went.
  if ((err = client().AddCredentials(end.mutable_creds()))) return err;
  err = StatusFromDiva(client(), DivaS3ServerProgramId, S3AccountRemoveConfirmProc, kMasterDiva,
                       end, &ended);
  if (err == 0 || err == ENOENT) return 0;  // or an earlier try has done it
  return Fail(err, error, "Account remove confirm failed in client %s(%d)",
              ended.errstring().c_str(), err);
}

}  // namespace kivo::fs
