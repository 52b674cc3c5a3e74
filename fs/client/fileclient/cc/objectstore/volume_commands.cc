// The object store's volumes: made, mounted and removed by commands, and looked up.
#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {

using namespace objectstore;  // NOLINT: this file is a part of it

namespace {

// The arguments of a command. It has none when one of them would not arrive as it was meant.
class Arguments {
 public:
  Arguments& Word(const char* option, const std::string& value) {
    isSound_ &= IsPlainWord(value);
    return Text(std::string(text_.empty() ? "-" : " -") + option + " " + value);
  }
  Arguments& Path(const char* option, const std::string& path) {
    isSound_ &= ("/" + path + "/").find("/../") == std::string::npos;
    return Word(option, path);
  }
  Arguments& Number(const char* option, int value) { return Word(option, std::to_string(value)); }
  Arguments& Flag(const char* option, bool value) { return Word(option, value ? "true" : "false"); }
  Arguments& Text(const std::string& text) {
    text_ += text;
    return *this;
  }

  [[nodiscard]] int Finish(std::string* args) {
    constexpr size_t kMaxCommand = 5119;
    *args = text_ + " -json";
    if (isSound_ && args->size() <= kMaxCommand) return 0;
    KTRACE(Client, Err, "Not a valid volume command: %s", args->c_str());
    args->clear();
    return EINVAL;
  }

 private:
  std::string text_;
  bool isSound_ = true;
};

int Mount(KivClient& client, const NewVolume& volume, bool* wasOpen, std::string* error) {
  std::string args;
  if (int err = Arguments().Word("name", volume.name).Path("path", volume.path).Finish(&args)) {
    return err;
  }
  std::vector<std::string> output;
  if (int err = client.executeCommand(clustermetrics::VOLUME_MOUNT, args, &output, wasOpen)) {
    Tell(error, "hoststats failed to mount volume");
    KTRACE(Client, Err, "hoststats failed to mount volume, err %d", err);
    return err;
  }
  if (getExecCmdStatus(output) == ExecCmdStatus::Success) return 0;
  return Fail(-1, error, "Volume mount failed in hoststats");
}

// For a volume that may have been made, by this command or an earlier one.
int MountIfThere(KivClient& client, const NewVolume& volume, std::string* error) {
  diva::VolumeLookupRequest request;
  diva::VolumeLookupResponse reply;
  request.set_volumename(volume.name);
  if (int err = client.AddCredentials(request.mutable_creds())) return err;
  const auto lookUp = [&] {
    return StatusFromDiva(client, DivaProgramId, diva::VolumeLookupProc, kMasterDiva, request,
                          &reply);
  };
  if (int err = lookUp()) return Fail(err, error, "Volume lookup failed in client %d", err);
  const diva::VolumeProperties& found = reply.volinfo().volproperties();
  if (!found.mounted()) {
    bool wasOpen = false;
    const int err = Mount(client, volume, &wasOpen, error);
    if (err == 0 || !wasOpen || lookUp() != 0 || !found.mounted()) return err;
  }
  if (!found.has_mountdir() || found.mountdir() == volume.path) return 0;
  return Fail(-1, error, "Volume mount failed in hoststats");
}

}  // namespace

int ObjectStore::FillCreateCommandRequest(const NewVolume& volume,
                                          const diva::AeObjectStoreProperties& wanted,
                                          std::string* args) {
  Arguments line;
  line.Word("name", volume.name).Path("path", volume.path);
  if (wanted.has_minreplication()) line.Number("minreplication", wanted.minreplication());
  if (wanted.has_desiredreplication()) line.Number("replication", wanted.desiredreplication());
  if (wanted.has_labelname()) line.Word("label", wanted.labelname());
  if (wanted.has_metalabelname()) line.Word("nslabel", wanted.metalabelname());
  if (wanted.has_topology()) line.Path("topology", wanted.topology());
  if (wanted.has_dareenabled()) line.Flag("dare", wanted.dareenabled());
  if (wanted.has_numecdatacolumns() && wanted.has_numecparitycolumns()) {
    line.Number("ecscheme", wanted.numecdatacolumns());
    line.Text("+" + std::to_string(wanted.numecparitycolumns()));
    if (wanted.has_numeclocalparitycolumns()) {
      line.Text("+" + std::to_string(wanted.numeclocalparitycolumns()));
    }
    if (wanted.has_ectopology()) line.Path("ectopology", wanted.ectopology());
    if (wanted.has_eclabelname()) line.Word("eclabel", wanted.eclabelname());
    line.Flag("ecenable", true);
  }
  line.Number("objectstoreaccountid", volume.accountId)
      .Text("  -tieringenable true -allows3buckets true")
      .Flag("s3accountsroot", volume.isAccountRoot)
      .Flag("allows3wormbuckets", volume.needsWorm)
      .Flag("inlineec", volume.isInlineEc)
      .Flag("createparent", true);
  if (int err = line.Finish(args)) return err;
  KTRACE(Client, Debug, "Creating volume with arguments %s", args->c_str());
  return 0;
}

int ObjectStore::volumeCreate(const std::string& args, const NewVolume& volume,
                              std::string* error) {
  std::vector<std::string> output;
  if (int err = client().executeCommand(clustermetrics::VOLUME_CREATE, args, &output)) {
    Tell(error, "hoststats failed to create volume");
    KTRACE(Client, Err, "Volume create failed in hoststats %d", err);
    return err;
  }
  if (getExecCmdStatus(output) != ExecCmdStatus::Success) {
    if (int err = MountIfThere(client(), volume, error)) return err;
  }
  SleepFor(std::chrono::seconds(2), &client().closeInProgress);  // until its servers serve it
  return 0;
}

int ObjectStore::removeVolume(const std::string& name, std::string* error) {
  std::string args;
  if (int err = Arguments().Word("name", name).Flag("force", true).Finish(&args)) return err;
  std::vector<std::string> output;
  bool wasOpen = false;
  const int err = client().executeCommand(clustermetrics::VOLUME_REMOVE, args, &output, &wasOpen);
  const int outcome = err != 0 ? err : static_cast<int>(getExecCmdStatus(output));
  if (outcome == 0 || (wasOpen && getVolumeProperties(name, error).status() == ENOENT)) return 0;
  if (err == 0) return Fail(outcome, error, "Volume remove failed in hoststats");
  Tell(error, "hoststats failed to remove volume");
  KTRACE(Client, Err, "hoststats failed to remove volume, err %d", err);
  return err;
}

diva::VolumeLookupResponse ObjectStore::getVolumeProperties(const std::string& volumeName,
                                                            std::string* error) {
  diva::VolumeLookupRequest request;
  diva::VolumeLookupResponse reply;
  request.set_volumename(volumeName);
  const char* step = "AddCredentials";
  int err = client().AddCredentials(request.mutable_creds());
  if (err == 0) {
    step = "VolumeLookupProc";
    err = AskDiva(client(), DivaProgramId, diva::VolumeLookupProc, kMasterDiva, request, &reply);
  }
  if (err != 0) {
    reply.set_status(
        Fail(err, error, "%s failed for volumeName %s, err %d", step, volumeName.c_str(), err));
  }
  return reply;
}

diva::TierLookupResponse ObjectStore::getTierProperties(uint32_t tierId, std::string* error) {
  diva::TierLookupRequest request;
  diva::TierLookupResponse reply;
  request.set_tierid(static_cast<int32_t>(tierId));
  const char* step = "AddCredentials";
  int err = client().AddCredentials(request.mutable_creds());
  if (err == 0) {
    step = "TierLookupProc";
    err = AskDiva(client(), DivaProgramId, diva::TierLookupProc, kMasterDiva, request, &reply);
  }
  if (err != 0) {
    reply.set_status(Fail(err, error, "%s failed for tierId %u, err %d", step, tierId, err));
  }
  return reply;
}

std::string ObjectStore::getTierMetaMountPath(uint32_t tierId, std::string* error) {
  const diva::TierLookupResponse tier = getTierProperties(tierId, error);
  if (tier.status() != 0) {
    Fail(0, error, "TierLookupProc failed for tierId %u, err %d", tierId, tier.status());
    return {};
  }
  if (!tier.tierproperties().has_metavolumepath()) {
    Fail(0, error, "Tier %u has no metaVolumePath", tierId);
  }
  return tier.tierproperties().metavolumepath();
}

}  // namespace kivo::fs
