// Requests of bulk loads and of key-value stores.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/common/errors.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

constexpr uint32_t kImportTimeoutSeconds = 300;  // a tablet reads what it takes over

// Sends to the very tablet it is given, with no lookup by key, so the caller has to know the right
// one. A failure is logged and returned unchanged.
int TableClient::SendSegmentImportRequest(const Fid& tablet, ImportSegmentRequest* req,
                                          ImportSegmentResponse* resp) {
  constexpr TableProc kImport{.program = DBServerProgramId,
                              .procedure = ImportSegmentProc,
                              .name = "ImportSegmentProc",
                              .movedIsFinal = true,
                              .timeoutSeconds = kImportTimeoutSeconds};
  const int err = CallTableServer(client(), kImport, tablet, req, resp);
  if (err != 0) {
    KTRACE(Client, Err, "ImportSegmentProc failed with error %s(%d) for fid %s", STRERROR(err), err,
           tablet.Text().c_str());
  }
  return err;
}

// Has the same timeout as the segment import, but leaves the logging of a failure to the caller.
int TableClient::SendBucketImportRequest(const Fid& tablet, ImportBucketRequest* req,
                                         ImportBucketResponse* resp) {
  constexpr TableProc kImport{.program = DBServerProgramId,
                              .procedure = ImportBucketProc,
                              .name = "ImportBucketProc",
                              .movedIsFinal = true,
                              .timeoutSeconds = kImportTimeoutSeconds};
  return CallTableServer(client(), kImport, tablet, req, resp);
}

int TableClient::SendKVStoreMultiOpDBRequest(const Fid& store, KvStoreMultiOpDBRequest* req,
                                             KvStoreMultiOpDBResponse* resp) {
  // Names no timeout, so the 300 seconds of the imports do not apply here and the default of
  // TableProc does.
  constexpr TableProc kMultiOp{FileServerProgramId, KvStoreMultiOpDBProc, "KvStoreMultiOpDBProc"};
  // Clears the field in the caller's own message, so credentials put there beforehand are gone
  // after the call. The two imports above leave their requests untouched in this respect.
  req->clear_creds();
  return CallTableServer(client(), kMultiOp, store, req, resp);
}

}  // namespace kivo::fs
