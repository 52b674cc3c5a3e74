// Names of files that are known by their numbers, for the C interface.
#include <cstdio>

#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/export.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

namespace {

constexpr size_t kBufferSize = 4096;  // of the caller

void PutText(const std::string& text, char* buffer) {
  buffer[text.copy(buffer, kBufferSize - 1)] = '\0';
}

}  // namespace

extern "C" {

KIVO_EXPORT int hdfsGetPathFromFid2(hdfsFS fs, uint32_t c, uint32_t i, uint32_t u, char* path) {
  const ClientLease* client = ClientOf(fs);
  if (!client) return -1;
  if (!path) return Refuse("NULL buffer");
  std::string found;
  const int err = GetPathFromFid(*client, Fid(c, i, u), &found);
  // The path of a table is there even if the name of its index is not.
  if (!found.empty()) PutText(found, path);
  return err;
}

KIVO_EXPORT int hdfsGetPathFromFidStr(hdfsFS fs, char* fidStr, char* path) {
  unsigned c, i, u;
  if (!fidStr || sscanf(fidStr, "%u.%u.%u", &c, &i, &u) != 3) return Refuse("Invalid fid string");
  return hdfsGetPathFromFid2(fs, c, i, u, path);
}

KIVO_EXPORT int hdfsGetIndexNameFromFids(hdfsFS fs, uint32_t Tc, uint32_t Ti, uint32_t Tu,
                                         uint32_t Ic, uint32_t Ii, uint32_t Iu, char* name) {
  const ClientLease* client = ClientOf(fs);
  if (!client) return -1;
  if (!name) return Refuse("NULL buffer");
  std::string found;
  const int err = GetSiNameFromFids(*client, Fid(Tc, Ti, Tu), Fid(Ic, Ii, Iu), &found);
  if (err == 0) PutText(found, name);
  return err;
}

}  // extern "C"
