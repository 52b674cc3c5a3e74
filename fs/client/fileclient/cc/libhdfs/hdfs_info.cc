// Listings, and what there is to know of a path, for the C interface.
#include <cstdlib>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/export.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

namespace {

// 268435456 bytes, the answer where no path can be asked.
constexpr tOffset kDefaultBlockSize = 256 << 20;

// The listing of every empty directory: nobody can give it back, for its length is 0.
hdfsFileInfo noEntries;

tOffset BlockSizeOf(const KivClntFileAttr& attr) {
  // A file or directory with a chunk size of 0 counts as having blocks of 1 GiB, which is not the
  // default above.
  return attr.chunkSize != 0 ? static_cast<tOffset>(attr.chunkSize) : 1 << 30;
}

// The three texts are copies from malloc that hdfsFreeFileInfo gives back. Times go from
// milliseconds to whole seconds, rounding down: 1999 becomes 1.
hdfsFileInfo createHdfsFileInfo(const std::string& path, const KivClntFileAttr& attr) {
  return {
      .mKind = attr.fileType == FTDirectory ? kObjectKindDirectory : kObjectKindFile,
      .mName = strdup(path.c_str()),
      .mLastMod = static_cast<tTime>(attr.mtime / 1000),
      .mSize = static_cast<tOffset>(attr.fileSize),
      .mReplication = static_cast<short>(attr.replication),
      .mBlockSize = BlockSizeOf(attr),
      .mOwner = strdup(apiCommonGetUserName(attr.uid).c_str()),
      .mGroup = strdup(apiCommonGetGroupName(attr.gid).c_str()),
      .mPermissions = static_cast<short>(attr.mode),
      .mLastAccess = static_cast<tTime>(attr.atime / 1000),
  };
}

// A member of what the cluster tells of itself, in MiB.
tOffset AskCluster(hdfsFS fs, bool (diva::ClusterInfoResponse::*has)() const,
                   uint64_t (diva::ClusterInfoResponse::*get)() const) {
  // The two member pointers name the same field, one to ask whether it was sent and one to read
  // it. A field that was not sent gives -1 rather than a misleading 0. The shift turns MiB into
  // bytes while the value is still 64 bits wide: 3 becomes 3145728.
  const ClientLease* client = GetKivClntFromFS(fs);
  if (!client) return -1;
  diva::ClusterInfoResponse cluster;
  if (int err = (*client)->cidCache_->divas().getClusterInfo(&cluster, true)) return Report(err);
  return (cluster.*has)() ? static_cast<tOffset>((cluster.*get)() << 20) : -1;
}

}  // namespace

extern "C" {

KIVO_EXPORT hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries) {
  // Set before anything can fail, so that a caller who ignores the null result still loops over
  // nothing.
  if (numEntries) *numEntries = 0;
  const PathCall call(fs, path);
  if (!call) return nullptr;
  std::vector<KivClntFileAttr> entries;
  if (Report(readdirplus(*call.client, call.path, {.cacheFids = true}, &entries))) return nullptr;
  if (numEntries) *numEntries = static_cast<int>(entries.size());
  // An empty directory must not look like a failure, which is null, so it gets the address of a
  // shared object instead.
  if (entries.empty()) return &noEntries;

  // Entries carry bare names, but callers expect whole paths. The test for a slash keeps the root
  // from giving "//a", while "/d" gives "/d/a".
  const std::string directory = call.path.ends_with('/') ? call.path : call.path + '/';
  auto* const list = new hdfsFileInfo[entries.size()];
  std::transform(entries.begin(), entries.end(), list, [&](const KivClntFileAttr& entry) {
    return createHdfsFileInfo(directory + entry.name, entry);
  });
  return list;
}

KIVO_EXPORT hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path) {
  const PathCall call(fs, path);
  Located found;
  if (!call || Report(lookupattr(*call.client, call.path, &found))) return nullptr;
  // An array of one, not a plain new, because hdfsFreeFileInfo ends with delete[]. The caller
  // passes it 1 as the number of entries.
  return new hdfsFileInfo[1]{createHdfsFileInfo(call.path, found.attr)};
}

KIVO_EXPORT void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries) {
  if (!hdfsInfo) {
    // The shared object is recognised before the count is looked at, since its count is rightly 0.
    // For real listings numEntries has to be the number that was returned: a smaller one leaks
    // texts, a larger one reads past the array.
    Refuse("NULL hdfsInfo");
  } else if (hdfsInfo == &noEntries) {
    errno = EINVAL;  // as for any array of none, but it is no mistake to give it back
  } else if (numEntries < 1) {
    Refuse("numEntries should be greater than 0");
  } else {
    for (int i = 0; i < numEntries; ++i) {
      for (char* text : {hdfsInfo[i].mName, hdfsInfo[i].mOwner, hdfsInfo[i].mGroup}) free(text);
    }
    delete[] hdfsInfo;
  }
}

KIVO_EXPORT char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length) {
  const PathCall call(fs, path);
  if (!call) return nullptr;
  if (start < 0 || length < 0) {
    Refuse(start < 0 ? "start offset cannot be negative" : "length cannot be negative");
    return nullptr;
  }
  std::vector<Block> blocks;
  const int err = getBlockInfo(*call.client, call.path, start, length, {}, &blocks);
  if (Report(err == ENODATA ? EINVAL : err)) return nullptr;
  // A leading block marked isNameOnly is dropped when others follow it, and kept when it is the
  // only one, so the result is not emptied by this.
  if (blocks.size() > 1 && blocks.front().isNameOnly) blocks.erase(blocks.begin());
  // The extra element and the "()" make a null at the end, here and in each list of hosts. Two
  // blocks take three pointers. hdfsFreeHosts gets no counts and relies on these nulls.
  auto*** const result = new char**[blocks.size() + 1]();
  for (size_t i = 0; i < blocks.size(); ++i) {
    result[i] = new char*[blocks[i].hosts.size() + 1]();
    std::transform(blocks[i].hosts.begin(), blocks[i].hosts.end(), result[i],
                   [](const std::string& host) { return strdup(host.c_str()); });
  }
  return result;
}

KIVO_EXPORT void hdfsFreeHosts(char*** blockHosts) {
  if (!blockHosts) {
    Refuse("NULL blockHosts");
    return;
  }
  for (char*** block = blockHosts; *block; ++block) {
    for (char** host = *block; *host; ++host) free(*host);
    delete[] *block;
  }
  delete[] blockHosts;
}

KIVO_EXPORT tOffset hdfsGetDefaultBlockSize(hdfsFS fs) {
  return GetKivClntFromFS(fs) ? kDefaultBlockSize : -1;
}

KIVO_EXPORT tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path) {
  if (!GetKivClntFromFS(fs)) return -1;
  // Checked before the loop, because building a std::string from a null pointer is undefined.
  if (!path) return Refuse("NULL path");
  // The nearest directory there is decides.
  for (std::string above = path; !above.empty();) {
    const PathCall call(fs, above.c_str());
    Located found;
    if (call && lookupattr(*call.client, call.path, &found) == 0) return BlockSizeOf(found.attr);
    // Cuts off the last part: "/a/b/c" is followed by "/a/b", "/a" and then the empty string,
    // which ends the loop with the default. A name without a slash ends it at once. Any failed
    // lookup leads upwards, not only that of a missing name.
    const size_t slash = above.rfind('/');
    above.resize(slash == above.npos ? 0 : slash);
  }
  return kDefaultBlockSize;
}

KIVO_EXPORT tOffset hdfsGetCapacity(hdfsFS fs) {
  return AskCluster(fs, &diva::ClusterInfoResponse::has_clustercapacitysizemb,
                    &diva::ClusterInfoResponse::clustercapacitysizemb);
}

KIVO_EXPORT tOffset hdfsGetUsed(hdfsFS fs) {
  return AskCluster(fs, &diva::ClusterInfoResponse::has_clusteroccupiedsizemb,
                    &diva::ClusterInfoResponse::clusteroccupiedsizemb);
}

}  // extern "C"
