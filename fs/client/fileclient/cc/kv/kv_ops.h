// The requests of kv_store.h as tasks. With `soft` they give up after three tries.
#pragma once

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::ops {

// `creds` are the request's, if the operation's go there; else it goes out as it stands.
Task<int> SendKVStoreMultiOpRequest(Op& op, const Fid& fid, const KvStoreMultiopRequest& request,
                                    KvStoreMultiopResponse* response, bool soft,
                                    CredentialsMsg* creds = nullptr);
Task<int> LookupKV(Op& op, Fid fid, KvStoreKey key, KvstoreLookupResponse* response, bool soft);

// The next batch of a scan: appends its entries to the list. ENOSPC when more follow, from the key
// that the request then starts at. EPROTO, and no entries, when the server does not say where they
// do or gets no further. `status`, if any, is that of the reply.
struct ScanOptions {
  bool soft = false;
  bool fromMaster = false;
  bool* foundNoServer = nullptr;
  int* status = nullptr;
};
Task<int> ScanNextBatch(Op& op, KvstoreScanRequest* request, KvList* list, ScanOptions options);

// A request for all of a store, which lacks only credentials.
KvstoreScanRequest ScanRequest(const Fid& fid, const KvStoreKey* start, const KvStoreKey* end,
                               bool fromFsck);

}  // namespace kivo::fs::ops
