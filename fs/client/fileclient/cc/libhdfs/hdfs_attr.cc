// Attributes of files, and settings, for the C interface.
#include <cstdlib>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/export.h"
#include "fs/common/trace/standard_error.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

namespace {

// An extended attribute belongs to a link, not to where it leads. Before one is `changed` that
// says who may use a file, the servers are asked which file has the name now.
template <class Operation>
int OnXattr(const PathCall& call, std::string_view changed, Operation operation) {
  // Finds the file, runs the operation on it and turns the error into the result of the C call.
  // `file` is declared out here because the purge needs the client and the path that the lookup
  // filled in. Reads pass an empty `changed`, as they change nothing.
  Located file;
  const bool changesRights = KivClient::GovernsAccess(changed);
  const LocateOptions options{.resolveLast = false, .needsAttr = false, .skipCache = changesRights};
  const int err = WithStaleRetry(*call.client, call.path, &file, options, operation);
  // Purged only after a success, so that the next call by this path does not go on with what was
  // cached before the rights changed.
  if (err == 0 && changesRights) file.client->PurgeFidCacheEntries({&file.path, 1});
  return Report(err);
}

}  // namespace

KIVO_EXPORT int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid) {
  const PathCall call(fs, path);
  if (!call) return -1;
  // An id of -1 means "leave it as it is", so two of them ask for nothing and are refused.
  if (uid == -1 && gid == -1) return Report(EINVAL);
  KivClntFileAttr change;
  change.uid = uid;
  change.gid = gid;
  // The mask decides which fields count. With uid 5 and gid -1 it is UserBit alone, and the -1
  // stored in change.gid is not selected.
  change.mask = (uid == -1 ? 0 : UserBit) | (gid == -1 ? 0 : GroupBit);
  return Report(setattr(*call.client, call.path, change));
}

KIVO_EXPORT int hdfsUtimeMillis(hdfsFS fs, const char* path, uint64_t mtime, uint64_t atime) {
  const PathCall call(fs, path);
  if (!call) return -1;
  // Here 0 is the mark for "leave it as it is", so a time of exactly 0 cannot be set through this
  // call.
  if (mtime == 0 && atime == 0) return Report(EINVAL);
  KivClntFileAttr change;
  change.mtime = mtime;
  change.atime = atime;
  change.mask = (mtime == 0 ? 0 : MtimeBit) | (atime == 0 ? 0 : AtimeBit);
  return Report(setattr(*call.client, call.path, change));
}

KIVO_EXPORT void markAsHostStats(hdfsFS fs) {
  if (const ClientLease* client = ClientOf(fs)) (*client)->MarkAsHostStats();
}

KIVO_EXPORT int updateDivaInfo(hdfsFS fs) {
  const ClientLease* client = ClientOf(fs);
  return client ? Report((*client)->cidCache_->divas().UpdateDivaInfoFile()) : -1;
}

KIVO_EXPORT int divaInfoFileModTime(hdfsFS fs) {
  const ClientLease* client = ClientOf(fs);
  if (!client) return -1;
  return static_cast<int>(UnreachableDivas((*client)->isHostStatsLocal_).DivaInfoFileModTime());
}

extern "C" {

KIVO_EXPORT int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group) {
  const ClientLease* client = GetKivClntFromFS(fs);
  if (!client) return -1;
  // Both start as 4294967295, which the casts below turn back into -1. An id that GetUserCreds
  // does not fill in thus reaches hdfsChown2 as "leave it as it is".
  uint32_t uid = -1;
  uint32_t gid = -1;
  if ((*client)->GetUserCreds(owner, group, &uid, &gid) != 0) return -1;
  return hdfsChown2(fs, path, static_cast<int>(uid), static_cast<int>(gid));
}

KIVO_EXPORT int hdfsChmod(hdfsFS fs, const char* path, short mode) {
  const PathCall call(fs, path);
  if (!call) return -1;
  // This has to come before the masking: -1 & 07777 is 07777, which would grant every permission
  // and set the special bits too.
  if (mode == -1) return Refuse("Invalid mode");
  KivClntFileAttr change;
  // For example, 0100644 from a stat becomes 0644. The sign that such a value takes on in a short
  // does no harm, as only the low twelve bits are kept.
  change.mode = mode & 07777;  // that of a stat also says what kind of file it is
  change.mask = ModeBit;
  return Report(setattr(*call.client, call.path, change));
}

KIVO_EXPORT int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime) {
  // Seconds become milliseconds in 64-bit arithmetic: 1700000000 turns into 1700000000000. A time
  // of 0 stays 0 and so still means "leave it as it is".
  return hdfsUtimeMillis(fs, path, uint64_t{1000} * mtime, uint64_t{1000} * atime);
}

KIVO_EXPORT int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength) {
  if (!ClientOf(fs)) return -1;
  const PathCall call(fs, path);
  if (!call || Report(kivo::fs::truncate(*call.client, call.path, newlength))) return -1;
  errno = 0;
  // Success is 1 here, not 0: in libhdfs 1 says that the truncation is complete, while 0 tells the
  // caller to wait for the recovery of a block.
  return 1;
}

KIVO_EXPORT int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen,
                             char* value, int valueLen) {
  const PathCall call(fs, path);
  if (!call) return -1;
  // Name and value come with their lengths and need no terminator. An empty value is refused like
  // a missing one.
  if (!name || nameLen < 1 || !value || valueLen < 1) {
    return Refuse("NULL name or value or value length");
  }
  const std::string_view changed(name, nameLen);
  // hdfsGetXattr takes its name as a C string, which would end at that byte, so the attribute
  // could be set but not read back.
  if (changed.find('\0') != changed.npos) return Refuse("zero byte in name");  // no call reads it
  return OnXattr(call, changed, [&](const Located& file) {
    return file.client->SetXAttr(file.fid, changed, std::string_view(value, valueLen));
  });
}

KIVO_EXPORT int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val,
                             size_t size) {
  const PathCall call(fs, path);
  if (!call) return -1;
  // A null `val` is allowed with size 0 only: that is how a caller asks for the length of a value
  // before making room for it.
  if (!name || (!val && size != 0)) return Refuse("NULL name or value");
  std::string value;
  if (OnXattr(call, {},
              [&](const Located& file) { return file.client->GetXAttr(file.fid, name, &value); })) {
    return -1;
  }
  // A value that does not fit is not cut short: five bytes for a buffer of four give ERANGE and
  // leave the buffer untouched. No terminator is added, so the caller has to go by the returned
  // length.
  if (val && value.size() > size) return Report(ERANGE);
  if (val) value.copy(val, size);
  return static_cast<int>(value.size());
}

KIVO_EXPORT int hdfsSetRpcTimeout(int seconds) { return SetRpcTimeoutSec(seconds); }

KIVO_EXPORT int hdfsSetThreads(int threads) {
  if (threads < 1) PrintError("number of threads should be greater than 0 \n");
  return setWriterThreads(threads);
}

KIVO_EXPORT tSize hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path) {
  const PathCall call(fs, path);
  return call ? static_cast<tSize>(getNameContainerSize(*call.client, call.path)) : -1;
}

KIVO_EXPORT char* hdfsGetVolumeName(hdfsFS fs, uint32_t volid) {
  const ClientLease* client = ClientOf(fs);
  std::string name;
  if (!client || Report((*client)->GetVolumeName(volid, &name))) return nullptr;
  // The copy comes from malloc and belongs to the caller, who has to free() it.
  return strdup(name.c_str());
}

}  // extern "C"
