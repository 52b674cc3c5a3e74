// The attributes that the object store keeps with a bucket's tables.
#include "fs/client/fileclient/cc/tableapi/client.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/gni.h"

namespace kivo::fs {
namespace {

// Does work(Inode&) as the connection's user.
template <class Work>
int32_t OnTable(pelq_client_t handle, const void* tableFid, Refusal refusal, bool forceRefresh,
                Work work) {
  // The refusals cover the handle, the fid and the caller's own pointer, since the lambda and
  // `work` dereference them without a check.
  return Checked(
      {{!handle, "client handle is NULL"}, {!tableFid, "tableFid is NULL"}, refusal}, [&] {
        const KivoDBConnectionHandle& connection =
            *static_cast<KivoDBClientHandle*>(handle)->pelqConn;
        return AsUser(connection.kivoUserInfo, *connection.kivClient, [&] {
          // Copied out of the caller's message; the copy serves both the open and the log line.
          const Fid fid = *static_cast<const FidMsg*>(tableFid);
          InodeRef table;
          const int err = PositiveCode(
              connection.kivClient->OpenTableWithFid(fid, &table, nullptr, forceRefresh));
          // The reference to the open table is a local of this lambda, so `work` must be done with
          // its Inode& when it returns.
          if (err == 0) return work(*table);
          KTRACE(Brask, Err, "OpenTable failed with error %s(%d), fid %s", STRERROR(err), err,
                 fid.Text().c_str());
          return err;
        });
      });
}

// The update has already been tried when this is entered, as its result is the argument. That
// result is returned unchanged, so a schema refresh that fails does not turn a change already made
// into an error.
int Updated(Inode& table, const char* what, int err) {
  if (err == 0) {
    (void)table.UpdateSchema();  // or else at its next refresh
  } else {
    KTRACE(Brask, Err, "Failed to update %s, error %s(%d), fid %s", what, STRERROR(err), err,
           table.primaryFid_.Text().c_str());
  }
  return err;
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

// `attrs` must point at an ObjectStoreTableAttrs, which is filled in place; through a void* the
// compiler cannot check that.
KIVO_EXPORT int32_t pelq_client_get_objectstore_attrs(pelq_client_t client, const void* fid,
                                                      void* attrs, bool forceRefresh) {
  return OnTable(client, fid, {!attrs, "attrs ptr is NULL"}, forceRefresh, [&](Inode& table) {
    table.FillObjectStoreTableAttrs(static_cast<ObjectStoreTableAttrs*>(attrs));
    return 0;
  });
}

KIVO_EXPORT int32_t pelq_client_update_objectstore_attrs(pelq_client_t client, const void* fid,
                                                         const void* attrs) {
  // The request takes just the client and the primary fid from the opened table, so the open does
  // not force a refresh.
  return OnTable(client, fid, {!attrs, "attrs is NULL"}, false, [&](Inode& table) {
    return Updated(
        table, "objectStoreAttrs",
        apiCommonUpdateObjectStoreAttrs(table.client(), table.primaryFid_,
                                        *static_cast<const ObjectStoreTableAttrs*>(attrs)));
  });
}

KIVO_EXPORT int32_t pelq_client_update_s3bucket_vn(pelq_client_t client, const void* fid,
                                                   const void* versions, const void* expected) {
  // `expected` is required just as `versions` is, and one message stands for either being null.
  return OnTable(client, fid, {!versions || !expected, "vnInfo is NULL"}, false, [&](Inode& table) {
    return Updated(table, "s3BucketVn",
                   apiCommonUpdateS3BucketVn(table.client(), table.primaryFid_,
                                             *static_cast<const S3BucketVnInfo*>(versions),
                                             static_cast<const S3BucketVnInfo*>(expected)));
  });
}

}  // extern "C"
