// Directories and names for the C interface.
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/export.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

namespace {

constexpr char kUnsupported[] =
    "This operation is not supported with libKivoClient. Please link with libhdfs";

// For calls with two paths, which take them as they are.
using PathPairOperation = int (*)(const PathScope&, const std::string&, const std::string&);
int CallOnPair(hdfsFS fs, const char* oldPath, const char* newPath, PathPairOperation operation) {
  const ClientLease* client = GetKivClntFromFS(fs);
  if (!client) return -1;
  if (!oldPath || !*oldPath || !newPath || !*newPath) {
    return Refuse("Either oldPath or newPath is invalid");
  }
  const std::string from = AbsolutePath(oldPath);
  const std::string to = AbsolutePath(newPath);
  if (std::max(from.size(), to.size()) > kMaxPath) return Report(ENAMETOOLONG);
  return Report(operation(*client, from, to));
}

}  // namespace

KIVO_EXPORT int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes,
                                            int mode) {
  const PathCall call(fs, path);
  if (!call) return -1;
  const FCClusterConfParser& settings = *ccp;
  uint64_t nameSize = 0;
  const int err = mkdirs(*call.client, call.path,
                         {.mode = mode,
                          .mask = settings.chunkSizePresentInConf ? ChunkSizeBit : 0,
                          .chunkSize = settings.chunkSize,
                          .nameSizeInBytes = nameSizeInBytes ? &nameSize : nullptr});
  if (nameSizeInBytes) *nameSizeInBytes = static_cast<tSize>(nameSize);
  return Report(err);
}

KIVO_EXPORT int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache) {
  const PathCall call(fs, path);
  if (!call) return -1;
  Located found;
  if (!skipCache) return Report(lookupattr(*call.client, call.path, &found));
  return Report((*call.client)
                    ->LookupFid(call.path, &found.fid, nullptr, nullptr,
                                {.resolveLast = false, .skipCache = true}));
}

KIVO_EXPORT int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath) {
  return CallOnPair(fs, oldPath, newPath, createHardlink);
}

extern "C" {

KIVO_EXPORT int hdfsCreateDirectory2(hdfsFS fs, const char* path, tSize* nameSizeInBytes) {
  return hdfsCreateDirectoryInternal(fs, path, nameSizeInBytes, getModeBits(0777));
}

KIVO_EXPORT int hdfsCreateDirectory(hdfsFS fs, const char* path) {
  return hdfsCreateDirectory2(fs, path, nullptr);
}

KIVO_EXPORT int hdfsDelete(hdfsFS fs, const char* path, int recursive) {
  const PathCall call(fs, path);
  return call ? Report(kivo::fs::remove(*call.client, call.path, recursive != 0)) : -1;
}

KIVO_EXPORT int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  return CallOnPair(fs, oldPath, newPath, [](auto& scope, auto& from, auto& to) {
    return kivo::fs::rename(scope, from, to);
  });
}

KIVO_EXPORT int hdfsExists(hdfsFS fs, const char* path) {
  return hdfsExistsCommon(fs, path, false);
}

KIVO_EXPORT int hdfsExists2(hdfsFS fs, const char* path) {
  return hdfsExistsCommon(fs, path, true);
}

KIVO_EXPORT char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize) {
  if (!GetKivClntFromFS(fs)) return nullptr;
  if (!buffer) {
    Refuse("NULL buffer");
    return nullptr;
  }
  return strncpy(buffer, getWorkingDirectory().c_str(), bufferSize);
}

KIVO_EXPORT int hdfsSetWorkingDirectory(hdfsFS fs, const char* path) {
  if (!GetKivClntFromFS(fs)) return -1;
  if (!path || !*path) return Refuse("NULL or Invalid path");
  return Report(setWorkingDirectory(path));
}

KIVO_EXPORT int hdfsCopy(hdfsFS, const char*, hdfsFS, const char*) {
  return Refuse(kUnsupported, EOPNOTSUPP);
}

KIVO_EXPORT int hdfsMove(hdfsFS, const char*, hdfsFS, const char*) {
  return Refuse(kUnsupported, EOPNOTSUPP);
}

KIVO_EXPORT int hdfsSetReplication(hdfsFS, const char*, int16_t) {
  return Refuse(
      "Kivo-FS does not allow setting replication on a file.         Please use `kivocli volume "
      "modify` to set replication on a volume",
      EOPNOTSUPP);
}

}  // extern "C"
