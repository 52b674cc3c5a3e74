// The object store finds erasure-coded data without the gateway: a table of the volume tells in
// which object a VCD lies, and a library of the installation in which files that object does.
#pragma once

#include <cstdint>
#include <memory>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"

namespace kivo::fs {

class GTrace;

// The library fills these in.
struct VcdLocFrag {
  Fid fid;
  uint64_t off = 0;
  int32_t len = 0;
  uint64_t cookie = 0;
};
struct VcdLoc {
  VcdLocFrag frags[2];
  uint8_t numFrags = 0;
  bool isCorrupted = false;
};
static_assert(sizeof(VcdLocFrag) == 40 && sizeof(VcdLoc) == 88);

using init_ec_client_gtrace_fn = void(GTrace* tracer);
using create_ec_client_fn = void*(uint64_t volId, bool wireSecurity, uint8_t numDataColumns,
                                  uint8_t numParityColumns, uint8_t numLocalParityColumns,
                                  uint32_t stripeDepth, uint32_t cgInfoCacheSize,
                                  uint32_t cgBindingCacheSize, KivClient* client);
using delete_ec_client_fn = void(void* ecClient);
using get_object_location_info_fn = int(void* ecClient, const char* key, uint32_t offset,
                                        uint32_t length, VcdLoc* location);

// Its functions may block, and may be called from several threads at once. It is never unloaded.
struct CloudLibrary {
  static void Load();
  // Null unless it was loaded, with all its functions.
  static const CloudLibrary* Get();

  create_ec_client_fn* createECClient;
  delete_ec_client_fn* deleteECClient;
  get_object_location_info_fn* getObjectLocationInfo;
};

// What it takes for one volume.
struct DirectReader {
  std::unique_ptr<void, delete_ec_client_fn*> ecClient{nullptr, nullptr};
  InodeRef vcdMapInode;
};

// For a volume whose tier is erasure-coded. It is no error when *direct stays null: the process is
// not the object store, has no library, or the volume is a mirror.
Task<int> SetUpDirectReads(Op& op, uint64_t volId, std::shared_ptr<const DirectReader>* direct);

}  // namespace kivo::fs
