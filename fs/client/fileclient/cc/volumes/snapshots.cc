/*
 * Makes snapshots of volumes and lists those of a container. The createSnapshot and
 * createSnapshotLite variants that take a user name obtain credentials and pass them to the one
 * that builds the request, which gives it a verifier and hands it to Snap. Snap sends it, and goes
 * round again only when it finds an unfinished snapshot of its own, which it removes first.
 * GetSnapshotList stands apart and gathers page after page into one list.
 */
#include <set>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

// By the verifier a request that is sent again knows the snapshot that it made before. It is only
// the time: a request that is sent once has made nothing, and somebody else may have the same.
int Snap(KivClient& client, const std::string& volume, SnapVolumeV2Request* request) {
  // The pauses grow by 4 seconds up to 80 and then start over: after 76 comes 76 % 80 + 4 = 80,
  // and after 80 comes 80 % 80 + 4 = 4.
  constexpr int kBackoffStep = 4, kBackoffMax = 80;  // seconds
  // Points into the request, so the snapshot's name must not be changed while this runs.
  const char* const name = request->snapname().c_str();
  const auto describe = [&] { return "SnapVolumeV2Proc volume " + volume + " snapshot " + name; };
  // Lives outside the loop, so the count is not set back between rounds: what an earlier round
  // sent may also have made the snapshot that is found.
  int timesSent = 0;
  const FsCall call{.procedure = SnapVolumeV2Proc,
                    .name = "SnapVolumeV2Proc",
                    .fid = {request->rwrootcid(), 0, 0},
                    .isUpdate = true,
                    .timesSent = &timesSent};
  for (int backoff = kBackoffStep;; backoff = backoff % kBackoffMax + kBackoffStep) {
    SnapVolumeResponse response;
    const int err = CallFileServer(client, call, request, &response, describe);
    const diva::SnapshotInfo& there = response.snapshotinfo();
    const bool isOwn =
        timesSent > 1 && there.has_verifier() && there.verifier() == request->verifier();
    if (err != EEXIST || !isOwn) return err;
    // The snapshot is this call's own and finished; only the answer that said so was missed.
    // EEXIST is therefore a success here.
    if (!there.snapshotinprogress()) return 0;

    KTRACE(Client, Info,
           "createSnapshot volume %s snapshot %s : failed with EEXIST, and verifier matches, but "
           "snapshot create is incomplete. Deleting snapshot and retrying",
           volume.c_str(), name);
    const int removed =
        client.cidCache_->divas().DeleteSnapshot(there.snapshotid(), request->creds());
    // ENOENT will do as well, since the name is then free. After any other error the unfinished
    // snapshot still holds the name, and trying again would only meet it once more.
    if (removed != 0 && removed != ENOENT) {
      KTRACE(
          Client, Err,
          "createSnapshot volume %s snapshot %s : failed with EEXIST, and deletion of incomplete "
          "snapshot failed %d",
          volume.c_str(), name, removed);
      return EEXIST;
    }
    // The pause watches closeInProgress, so that a closing client need not sit out up to 80
    // seconds.
    SleepFor(std::chrono::seconds(backoff), &client.closeInProgress);
    if (client.closeInProgress) return EAGAIN;
  }
}

}  // namespace

int Volumes::createSnapshot(const std::string& vName, int volId, uint32_t rootCid,
                            const std::string& sName, bool mirrorSnapshot, int64_t expirationTime,
                            const CredentialsMsg& userCreds) {
  SnapVolumeV2Request request;
  request.set_snapname(sName);
  request.set_volid(volId);
  request.set_rwrootcid(rootCid);
  request.set_ismirrorsnapshot(mirrorSnapshot);
  if (mirrorSnapshot) request.set_matchfeaturelist(false);
  // The field is left unset for 0, which stands for no expiration.
  if (expirationTime != 0) request.set_expirationtime(expirationTime);
  *request.mutable_creds() = userCreds;
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  // Puts both parts of the time into one number, the seconds above the lower 31 bits: 2 seconds
  // and 5 give 2 * 2147483648 + 5 = 4294967301. The seconds are widened first, as a shift in 32
  // bits would lose most of them. The value is set once, so it stays the same for every sending,
  // which Snap relies on.
  request.set_verifier((uint64_t{sec} << 31) + husec);
  const int err = Snap(client(), vName, &request);
  if (err != 0) {
    KTRACE_FAILURE(err, "Snapshot create failed for Volume %s, snapshot %s, error %d",
                   vName.c_str(), sName.c_str(), err);
  }
  return err;
}

int Volumes::createSnapshot(const std::string& vName, int volId, uint32_t rootCid,
                            const std::string& sName, bool mirrorSnapshot, int64_t expirationTime,
                            const char* username) {
  CredentialsMsg creds;
  if (int err = client().AddCredentials(&creds, username)) return err;
  return createSnapshot(vName, volId, rootCid, sName, mirrorSnapshot, expirationTime, creds);
}

int Volumes::createSnapshotLite(const std::string& vName, int volId, uint32_t rootCid,
                                const std::string& sName, bool mirrorSnapshot,
                                int64_t expirationTime, const char* username, int64_t clusterOps) {
  CredentialsMsg creds;
  // Differs from the call in createSnapshot only in handing over `clusterOps` for the credentials.
  if (int err = client().AddCredentials(&creds, username, nullptr, &clusterOps)) return err;
  return createSnapshot(vName, volId, rootCid, sName, mirrorSnapshot, expirationTime, creds);
}

int Volumes::GetSnapshotList(uint32_t cid, SnapshotList* snapshotList) {
  GetSnapshotListRequest request;
  GetSnapshotListResponse response;
  request.set_cid(cid);
  const FsCall call{GetSnapshotListProc, "GetSnapshotListProc", {cid, 0, 0}};
  const auto describe = [&] { return " GetSnapshotListProc for cid " + std::to_string(cid); };
  // Holds every cookie received so far. Comparing with the last one alone would miss a list that
  // goes from A to B and back to A.
  std::set<std::pair<uint32_t, uint64_t>> cookies;
  do {
    int err = CallFileServer(client(), call, &request, &response, describe);
    const SnapshotListCookie& next = response.cookie();
    if (err == 0 && !response.eod() &&
        !(response.has_cookie() && cookies.emplace(next.endsnapid(), next.snapvn()).second)) {
      err = EPROTO;
    }
    if (err != 0) {
      KTRACE(Client, Err, "GetSnapshotList failed with err %d for cid %u", err, cid);
      return err;
    }
    // Pages are added as they come, so after an error on a later page the list keeps those before
    // it.
    snapshotList->mutable_snapshotinfo()->MergeFrom(response.snapshotlist().snapshotinfo());
    *request.mutable_cookie() = next;
  } while (!response.eod());

  SnapCidInfo* itself = snapshotList->add_snapshotinfo();
  itself->set_snapid(1);
  itself->set_snapcid(cid);
  // These two values are taken from the last page.
  snapshotList->set_rwtxminvn(response.snapshotlist().rwtxminvn());
  snapshotList->set_rwtxmaxvn(response.snapshotlist().rwtxmaxvn());
  return 0;
}

}  // namespace kivo::fs
