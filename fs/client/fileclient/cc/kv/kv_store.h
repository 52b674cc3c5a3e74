// The client's requests to key-value stores: files whose content is a sorted map, which their file
// server keeps. All wait for it, and return its errors as they are.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class KvList;
class KvStoreKey;
class KvStoreMultiopRequest;
class KvStoreMultiopResponse;
class KvstoreLookupResponse;
class KvstoreScanResponse;
struct KivClntFileAttr;

class KvStore : public Capability<KvStore> {
 public:
  // `fattr` gives the mode and the type of the keys. EEXIST may come without `child`.
  [[nodiscard]] int CreateKvStore(const Fid& parent, const std::string& file,
                                  const KivClntFileAttr& fattr, Fid* child);
  // Sends the request as it is, credentials and all. The reply tells of single mutations.
  [[nodiscard]] int SendKVStoreMultiOpRequest(const Fid& fid, const KvStoreMultiopRequest& req,
                                              KvStoreMultiopResponse* resp);
  [[nodiscard]] int LookupKV(const Fid& fid, const KvStoreKey& key,
                             KvstoreLookupResponse* lookupResp);
  // One batch. Its status ENOSPC says that more follow, and is no error.
  [[nodiscard]] int ScanKVBatch(const Fid& fid, const KvStoreKey& stKey, const KvStoreKey* enKey,
                                KvstoreScanResponse* scanResp);
  // All between two keys, each of which may be null, and `maxKeys` at most unless that is 0. After
  // an error the list has the batches before it. `name` is for log lines.
  [[nodiscard]] int ScanKV(const Fid& kvfid, const char* name, const KvStoreKey* startKey,
                           const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist);
};

}  // namespace kivo::fs
