// Requests with a callback to the location service (DIVA), and to the services on its nodes. All
// that an entry is given stays until its one callback.
#pragma once

#include "fs/client/fileclient/cc/base/exchange.h"
#include "fs/client/fileclient/cc/base/work_areas.h"

namespace kivo::fs {

class CidCache;

class DivaCommManager {
 public:
  // Goes from DIVA to DIVA as CallbackDivaPolicy (diva/diva_policy.h) says. Calls back on the queue
  // for the master or that for the others; with 0 when there is a reply, whatever its status.
  static void SendRequestToDiva(CidCache& cidcache, uint16_t progId, uint16_t procId,
                                const google::protobuf::MessageLite* req,
                                google::protobuf::MessageLite* resp, GetStatusFn getStatus,
                                CallbackFunc cb, void* cbArg, DivaSendRequestWA* wa);
  // The same in bytes.
  static void SendRequestToDiva(CidCache& cidcache, uint16_t progId, uint16_t procId,
                                const void* reqBuf, int reqLen, CopyCallbackFunc respCopyCb,
                                void* respCopyCbArg, CallbackFunc cb, void* cbArg,
                                DivaSendRequestWA* wa);
  // Runs cb(cbArg, err) on the calling thread's queue, that much later.
  static void AsyncBackOff(long millis, CallbackFunc cb, void* cbArg, int err,
                           GlobalDispatchWA* gdWa);

  // Has containers of a volume assigned for writing at an address, else at this host's, and takes
  // them into the cache. Calls back on the executor; the reply's bytes last until that returns.
  static void SendContainerAssignReq(KivClient& client, uint32_t volId, bool fetchMetaContainers,
                                     const IpAddr* clientIp, uint32_t port, uint8_t** respPtr,
                                     int* respLen, CallbackFunc cb, void* cbArg,
                                     ContainerAssignWA* wa);

  // The status of a reply in bytes. EPROTO for a malformed one, EPROTONOSUPPORT for a procedure
  // that is not known here.
  static int GetStatus(uint16_t progId, uint16_t procId, int respBufLen, uint8_t* respBuf);
  static int DivaServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf);
  static int DivaS3ServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf);
  static int PolicyServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf);

  // That of a message.
  static int GetContainerAssignProcStatus(google::protobuf::MessageLite* resp);
  static int GetClusterInfoProcStatus(google::protobuf::MessageLite* resp);
  static int GetVolumeLookupProcStatus(google::protobuf::MessageLite* resp);
};

}  // namespace kivo::fs
