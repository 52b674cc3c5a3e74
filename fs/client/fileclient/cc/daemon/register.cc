// A daemon registers and heartbeats: see registration/.
#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/registration/heartbeat_stats.h"

using namespace kivo::fs;

extern "C" {

// Waits for the registration and returns its result. The unnamed number, which the asynchronous
// form passes as the heartbeat interval, is not used.
KIVO_EXPORT int fuseRegister(hdfsFS fs, const char* fusemnt, uint64_t* fsId, int* shutdown,
                             bool registerAsNfs, uint32_t, char* fuse_home) {
  const Call call(fs, {kMinusOne, kCode}, {fs, fusemnt, fsId, shutdown});
  if (!call) return call.refusal();
  // Statistics are optional: a failure is traced and the registration goes on. They are attached
  // first, before the client registers.
  if (!AttachNodeStats(StatsProcessIdFuse)) {
    KTRACE(FuseAPI, Err, "Create/Attach to stats shared memory failed.");
  }
  return call.Result(
      call.client().RegisterPosixClient(fusemnt, fsId, shutdown, registerAsNfs, fuse_home));
}

KIVO_EXPORT int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                              uint32_t* heartbeatInterval) {
  const Call call(fs, {kMinusOne, kCode}, {fs, heartbeatInterval});
  if (!call) return call.refusal();
  return call.Result(
      call.client().FuseHeartbeat(fsId, reRegister, heartbeatAsNfs, heartbeatInterval));
}

// Runs to its end on the caller's thread. The callback is not called, so the outcome is the return
// value, and `fsId` and `shutdown` are filled in by then.
KIVO_EXPORT int fuseAsyncRegister(hdfsFS fs, const char* fusemnt, uint64_t* fsId, int* shutdown,
                                  bool registerAsNfs, uint32_t hb_interval, char* fuse_home,
                                  FuseCreds*, CallbackFunc, void*, void*) {
  return fuseRegister(fs, fusemnt, fsId, shutdown, registerAsNfs, hb_interval, fuse_home);
}

// Waits like fuseAsyncRegister: the result is returned and the callback left alone.
KIVO_EXPORT int fuseAsyncHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                                   uint32_t* heartbeatInterval, FuseCreds*, CallbackFunc, void*,
                                   void*) {
  return fuseHeartbeat(fs, fsId, reRegister, heartbeatAsNfs, heartbeatInterval);
}

}  // extern "C"
