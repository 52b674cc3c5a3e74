/*
 * Gives the object store its direct way to erasure-coded data. CloudLibrary::Load opens the
 * installation's shared library once and publishes its functions through g_library only if every
 * symbol was found. SetUpDirectReads relies on that pointer: it looks up the volume and then its
 * tier at the DIVA, creates an EC client through the library, and opens the volume's map table.
 * Credentials and the table are obtained as the process, not as the user of the op. When direct
 * reading does not apply, it returns 0 and leaves *direct alone, so callers must look at the
 * pointer as well as at the code.
 */
#include "fs/client/fileclient/cc/tier/cloud_library.h"

#include <cerrno>
#include <mutex>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/shared_library.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// Stored once, after the functions are filled in, and never reset: whoever reads a non-null
// pointer sees a complete CloudLibrary and may keep it.
std::atomic<const CloudLibrary*> g_library = nullptr;

// On failure *function is null and two lines are traced. inLog replaces the name in the second
// line only, for a symbol that is exported under another name than the one to be logged.
template <class Function>
bool load_kivo_symbol(SharedLibrary& library, const std::string& path, const char* name,
                      Function** function, const char* inLog = nullptr) {
  *function = library.Find<Function>(name);
  if (*function) return true;
  KTRACE(Cidcache, Err, "symbol %s not found in library %s", name, path.c_str());
  KTRACE(Cidcache, Err, "Failed to load %s symbol from libKivoCloudSdk.so", inLog ? inLog : name);
  return false;
}

bool load_kivo_lib(CloudLibrary* functions) {
  // Allocated and never deleted, so that the function pointers stay valid until the process ends,
  // even while static objects are being destroyed.
  static auto& library = *new SharedLibrary;
  const std::string path = kivo_install_dir() + "/lib/libKivoCloudSdk.so";
  if (library.Open(path) != 0) {
    KTRACE(Cidcache, Err, "Failed to load the library %s, errno %s ", path.c_str(),
           library.error().c_str());
    return false;
  }
  KTRACE(Cidcache, Info, "Loaded the library %s", path.c_str());
  init_ec_client_gtrace_fn* initTracer;
  if (!load_kivo_symbol(library, path, "initECClientGTrace", &initTracer)) return false;
  // g_library is still null here, so the library has its tracer before anyone can create a client.
  // This call has been made even if a lookup below then fails.
  initTracer(GT);
  // Stops at the first missing symbol and may leave *functions half filled; that does no harm, as
  // Load publishes it only on true.
  return load_kivo_symbol(library, path, "createECClient", &functions->createECClient) &&
         load_kivo_symbol(library, path, "deleteECClient", &functions->deleteECClient) &&
         load_kivo_symbol(library, path, "getECObjectLocationInfo",
                          &functions->getObjectLocationInfo, "getObjectLocationInfo");
}

// All users share what is found here, whoever is the first to read.
int AddProcessCredentials(KivClient& client, CredentialsMsg* creds) {
  // The identity of the thread changes back when this function returns, thus before the calling
  // coroutine suspends.
  const ScopedIdentity asProcess(std::nullopt);
  return client.AddCredentials(creds);
}

Task<int> GetVolTieringInfo(Op& op, uint64_t volId,
                            diva::VolumePropertiesLookupResponse* response) {
  diva::VolumePropertiesLookupRequest request;
  request.set_volumeid(volId);
  if (int err = AddProcessCredentials(op.client(), request.mutable_creds())) co_return err;
  co_return co_await op.client().cidCache_->TIRNGwSendReqToDIVA(
      op, diva::VolumePropertiesLookupProc, request, response, /*needsMaster=*/true);
}

Task<int> GetECVolTierProps(Op& op, uint32_t tierId, diva::TierLookupResponse* response) {
  constexpr DivaPolicy kPolicy{.procedure = diva::TierLookupProc,
                               .name = "TierLookup",
                               .anyCanAnswer = true,
                               .maxNotReady = 4,
                               .endsWithEagain = true};
  diva::TierLookupRequest request;
  request.set_tierid(tierId);
  if (int err = AddProcessCredentials(op.client(), request.mutable_creds())) co_return err;
  co_return co_await op.client().cidCache_->divas().Call(op, kPolicy, request, response);
}

// Properties that the volume does not carry get defaults: wire security on, 4 data columns, 2
// parity columns and a stripe depth of 4 MB. CloudLibrary::Get() must not be null, which
// SetUpDirectReads has checked.
int GetECClient(KivClient& client, uint64_t volId, const diva::VolumeProperties& volume,
                DirectReader* direct) {
  constexpr uint32_t kCacheSize = 127;
  const CloudLibrary& library = *CloudLibrary::Get();
  // The depth goes over in bytes: 4 << 20 is 4194304.
  void* made = library.createECClient(
      volId, !volume.has_wiresecurityenabled() || volume.wiresecurityenabled(),
      volume.has_numecdatacolumns() ? volume.numecdatacolumns() : 4,
      volume.has_numecparitycolumns() ? volume.numecparitycolumns() : 2,
      volume.numeclocalparitycolumns(),
      static_cast<uint32_t>(volume.has_ecstripedepthmb() ? volume.ecstripedepthmb() : 4) << 20,
      kCacheSize, kCacheSize, &client);
  // The deleter travels with the pointer, so the client goes when its DirectReader does. For a
  // null client the deleter is not called.
  direct->ecClient = {made, library.deleteECClient};
  if (made) return 0;
  KTRACE(Cidcache, Err, "createECClient failed for volume %lu", volId);
  KTRACE(Cidcache, Err, "Error in getting ECClient for volId %lu err (%d)", volId, EIO);
  return EIO;
}

}  // namespace

void CloudLibrary::Load() {
  static std::once_flag once;
  static CloudLibrary functions;
  // Concurrent callers wait for the first one to finish. A failed load counts as done, too, and is
  // not tried again.
  std::call_once(once, [] {
    if (load_kivo_lib(&functions)) {
      g_library = &functions;
      KTRACE(Cidcache, Info,
             "Successfully loaded libKivoCloudSdk and required symbols for direct tiered read");
    } else {
      KTRACE(Cidcache, Info, "Falling back to read using TIRNGateway for EC tiered data");
    }
  });
}

const CloudLibrary* CloudLibrary::Get() { return g_library; }

Task<int> SetUpDirectReads(Op& op, uint64_t volId, std::shared_ptr<const DirectReader>* direct) {
  // These checks are local, so a process that cannot read directly sends no request to the DIVA
  // from here.
  if (!g_isQuon || !ClientSettings().quonDirectTieredDataRead || !CloudLibrary::Get()) co_return 0;
  diva::VolumePropertiesLookupResponse properties;
  if (int err = co_await GetVolTieringInfo(op, volId, &properties)) {
    KTRACE(Cidcache, Err, "Failed to get volume properties for volId: %lu, err: %d", volId, err);
    co_return err;
  }
  const diva::VolumeProperties& volume = properties.volproperties();
  if (volume.ismirrorvol()) co_return 0;

  diva::TierLookupResponse tier;
  const auto failed = [&](int err) {
    KTRACE(Cidcache, Err, "Error in getting VcdMapInode for volId %lu err (%d)", volId, err);
    return PositiveCode(err);
  };
  if (int err = co_await GetECVolTierProps(op, volume.tierprops().tierid(), &tier))
    co_return failed(err);
  // Runs inside Blocking because the library may block. The identity is set within the lambda, so
  // that it applies to the thread that does the work.
  const auto open = [&] {
    const ScopedIdentity asProcess(std::nullopt);
    const auto made = std::make_shared<DirectReader>();
    if (int err = GetECClient(op.client(), volId, volume, made.get())) return err;
    // With the meta volume at /meta and volume 7, this is /meta/7/vmap.db.
    const std::string path =
        tier.tierproperties().metavolumepath() + '/' + std::to_string(volId) + "/vmap.db";
    // *direct is set only after this has succeeded. On failure the last reference to made ends
    // here, which also deletes the EC client.
    if (int err = op.client().OpenTable(path, &made->vcdMapInode)) return failed(err);
    *direct = made;
    return 0;
  };
  co_return co_await Blocking(op, open);
}

}  // namespace kivo::fs
