/*
 * Translates between the client's record of a file and what the daemon takes: stat buffers,
 * directory entries, access bits and fids. LookUpAttr and Describe are tasks that may ask the
 * server; the exported C functions only convert what they are given. The way out runs from
 * Describe through fuseConvertToFuseFileAttrs and fuseCreateStatFileInfo to fusePopulateStatMode,
 * and the functions that fill directory entries join it at the stat. Errors are returned as errno
 * values.
 */
#include "fs/client/fileclient/cc/daemon/records.h"

#include <sys/sysmacros.h>
#include <unistd.h>

#include <cstring>

#include "fs/client/fileclient/cc/libhdfs/hdfs_open.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

// A stale fid is returned like any other error but not traced. The size is looked up by the fid in
// the answer, not by the one asked for.
Task<int> LookUpAttr(Op& op, Fid fid, KivClntFileAttr* attr) {
  const int err = co_await ops::GetAttr(op, fid, attr);
  if (err == 0) {
    op.client().GetFileSizeFromCache(attr->fid, &attr->fileSize);
  } else if (err != ESTALE) {
    OP_TRACE(op, Err, "lookupattr failed: rpc error %s(%d) for file %s", STRERROR(err), err,
             fid.Text().c_str());
  }
  co_return err;
}

// A valid record saves the request, and only its size is brought up to date. Otherwise LookUpAttr
// fills `known`, which the caller can go on using.
Task<int> Describe(Op& op, Fid fid, KivClntFileAttr* known, FuseFileAttr* out) {
  if (!out) co_return 0;
  if (known->valid) {
    op.client().GetFileSizeFromCache(fid, &known->fileSize);
  } else if (int err = co_await LookUpAttr(op, fid, known)) {
    co_return err;
  }
  // Must come before the conversion, which judges the fid and gives ENOENT for one out of range.
  known->fid = fid;
  const int err = fuseConvertToFuseFileAttrs(known, out);
  if (err != 0) OP_TRACE(op, Err, "Failed to convert KivClntFileAttr to FuseFileAttr");
  co_return err;
}

// Without a configured size both the mask and the value stay as the caller set them.
void AskForChunkSize(int* mask, uint64_t* chunkSize) {
  const FCClusterConfParser& settings = *ccp;
  if (!settings.chunkSizePresentInConf) return;
  *mask |= ChunkSizeBit;
  *chunkSize = settings.chunkSize;
}

}  // namespace kivo::fs

using namespace kivo::fs;

namespace {

// The longest length that fits the single byte fillFileInfo puts before a name.
constexpr size_t kMaxName = 255;

// Read in both directions: from subtype to mode bits for a stat, and from mode bits to subtype for
// a new device.
constexpr struct {
  FileSubType subtype;
  mode_t bits;
} kDeviceKinds[] = {
    {FSTDevPipe, S_IFIFO}, {FSTDevSocket, S_IFSOCK}, {FSTDevBlock, S_IFBLK}, {FSTDevChar, S_IFCHR}};

// 12999 ms become 12 s and 999,000,000 ns.
timespec ToTimespec(uint64_t millis) {
  return {static_cast<time_t>(millis / 1000), static_cast<long>(millis % 1000 * 1'000'000)};
}

// Rounds down to whole milliseconds, so 12 s and 999,999,999 ns give 12999 and a round trip loses
// the rest.
uint64_t ToMillis(const timespec& time) {
  return static_cast<uint64_t>(time.tv_sec) * 1000 +
         static_cast<uint64_t>(time.tv_nsec) / 1'000'000;
}

// Copies as much of a name as an entry has room for, and a zero. Returns how much.
size_t CopyName(const char* name, char* to) {
  // The target needs room for the length and one byte more, up to 256 bytes in all.
  const size_t length = strnlen(name, kMaxName);
  memcpy(to, name, length);
  to[length] = 0;
  return length;
}

}  // namespace

extern "C" {

KIVO_EXPORT void convertToFidMsg(FidMsg* fidmsg, FuseFid fid) {
  if (fidmsg) ToFid(&fid).Put(fidmsg);
}

KIVO_EXPORT void convertToFid(FuseFid* fid, const FidMsg* fidmsg) {
  if (fid && fidmsg) *fid = ToFuseFid(*fidmsg);
}

// Adds the file type to the permission bits. A type without a case here, such as FTTablet, leaves
// the mode as it is, and st_rdev is written for devices alone.
KIVO_EXPORT void fusePopulateStatMode(KivClntFileAttr* fattr, struct stat* stbuf) {
  if (!fattr || !stbuf) return;
  stbuf->st_mode = fattr->mode;
  if (fattr->fileType == FTRegular) stbuf->st_mode |= S_IFREG;
  if (fattr->fileType == FTDirectory) stbuf->st_mode |= S_IFDIR;
  if (fattr->IsLink() || fattr->fileType == FTKvstore) stbuf->st_mode |= S_IFLNK;
  if (fattr->fileType != FTDevice) return;
  for (const auto& kind : kDeviceKinds) {
    if (kind.subtype == fattr->filesubType) stbuf->st_mode |= kind.bits;
  }
  stbuf->st_rdev = makedev(fattr->major, fattr->minor);
}

// Fills the buffer in two parts with the check of the fid between them. On ENOENT size, times and
// owner are already written, but inode number, link count and mode are not.
KIVO_EXPORT int fuseCreateStatFileInfo(KivClntFileAttr* fattr, struct stat* stbuf) {
  if (!fattr || !stbuf) return EINVAL;
  stbuf->st_dev = 0;
  stbuf->st_size = fattr->fileSize;
  stbuf->st_mtim = ToTimespec(fattr->mtime);
  stbuf->st_atim = ToTimespec(fattr->atime);
  stbuf->st_ctim = ToTimespec(fattr->ctime);
  stbuf->st_uid = fattr->uid;
  stbuf->st_gid = fattr->gid;
  stbuf->st_blksize = 128 << 10;
  // Rounds up to units of 512 bytes: 1000 bytes make 2 blocks, an empty file 0.
  stbuf->st_blocks = (fattr->fileSize + 511) / 512;
  if (fattr->fid.cinum == UINT32_MAX || fattr->fid.cid > INT32_MAX) return ENOENT;
  // The same number for every file, so st_ino can't tell two files apart.
  stbuf->st_ino = UINT32_MAX;
  stbuf->st_nlink = fattr->nlink;
  fusePopulateStatMode(fattr, stbuf);
  return 0;
}

// The result is that of the stat, so after ENOENT the other fields are set all the same.
KIVO_EXPORT int fuseConvertToFuseFileAttrs(KivClntFileAttr* fattr, FuseFileAttr* attr) {
  if (!fattr || !attr) return EINVAL;
  attr->hasAce = fattr->hasAce;
  attr->chunkSize = fattr->chunkSize;
  attr->compressorType = fattr->compressorType;
  attr->canCompress = fattr->canCompress;
  return fuseCreateStatFileInfo(fattr, &attr->stbuf);
}

// Copies just the fields whose bits are set; the rest of the record keeps its values. Times are
// cut to milliseconds on the way.
KIVO_EXPORT void fuseConvertToKivClntAttrs(FuseFileAttr* attr, int mask, KivClntFileAttr* fattr) {
  if (!attr || !fattr) return;
  if (mask & SAModeBit) fattr->mode = attr->stbuf.st_mode;
  if (mask & SAUserBit) fattr->uid = attr->stbuf.st_uid;
  if (mask & SAGroupBit) fattr->gid = attr->stbuf.st_gid;
  if (mask & SAAtimeBit) fattr->atime = ToMillis(attr->stbuf.st_atim);
  if (mask & SAMtimeBit) fattr->mtime = ToMillis(attr->stbuf.st_mtim);
  if (mask & SATruncateBit) fattr->fileSize = attr->stbuf.st_size;
  if (mask & SAChunkSizeBit) fattr->chunkSize = attr->chunkSize;
  if (mask & SACompressBit) fattr->canCompress = attr->canCompress;
  if (mask & SACompressorTypeBit) fattr->compressorType = attr->compressorType;
}

// Leaves a record alone if the mode is that of a regular file. Otherwise it becomes a device
// without chunks, its subtype found by the type bits.
KIVO_EXPORT void FillDeviceAttrs(KivClntFileAttr* fattr, dev_t* dev, mode_t mode) {
  if (!fattr || S_ISREG(mode)) return;
  fattr->fileType = FTDevice;
  fattr->chunkSize = 0;
  for (const auto& kind : kDeviceKinds) {
    if (kind.bits == (mode & S_IFMT)) fattr->filesubType = kind.subtype;
  }
  // Pipes and sockets have no device number, so major and minor stay untouched for them.
  if (!dev || !(S_ISCHR(mode) || S_ISBLK(mode))) return;
  fattr->major = gnu_dev_major(*dev);
  fattr->minor = gnu_dev_minor(*dev);
}

// Execute comes on top of the bits for reading and writing: 0x20 alone gives 1 for reading and 32
// for executing, 33 together.
KIVO_EXPORT int fuseGetKivoAccessBits(int flags) {
  constexpr int kOpenToExecute = 0x20;  // the kernel's own
  return getKivoAccessBits(flags) | (flags & kOpenToExecute ? ::AccessExecute : 0);
}

// X_OK means lookup on a directory and execute on a file. All three rights on a file give 1 | 4 |
// 32 = 37.
KIVO_EXPORT int posix2kivo_access(int mask, bool isDirectory) {
  const int execute = isDirectory ? ::AccessLookup : ::AccessExecute;
  return (mask & R_OK ? ::AccessRead : 0) | (mask & W_OK ? ::AccessModify : 0) |
         (mask & X_OK ? execute : 0);
}

// Not the exact reverse of posix2kivo_access: on a directory either execute or lookup yields X_OK,
// on a file lookup alone yields nothing.
KIVO_EXPORT int kivo2posix_access(int allowed, bool isDirectory) {
  const int execute = ::AccessExecute | (isDirectory ? ::AccessLookup : 0);
  return (allowed & ::AccessRead ? R_OK : 0) | (allowed & ::AccessModify ? W_OK : 0) |
         (allowed & execute ? X_OK : 0);
}

// The places need not be aligned.
KIVO_EXPORT int fillFileInfo(KivClient*, const char* name, KivClntFileAttr* fattr,
                             struct stat* statBuf, char** fileName, uint64_t** offsets) {
  if (!name || !fattr || !statBuf || !fileName || !offsets) return EINVAL;
  struct stat stbuf = {};
  // The result is not looked at. The buffer was zeroed first, so an entry with a fid out of range
  // still has defined contents.
  fuseCreateStatFileInfo(fattr, &stbuf);
  memcpy(static_cast<void*>(statBuf), &stbuf, sizeof stbuf);
  const char* slash = strrchr(name, '/');
  // An entry is a length byte, the name and a zero. "dir/abc" is stored as 3, "abc", 0, and the
  // caller's pointer moves on by 5 to the next entry.
  const size_t length = CopyName(slash ? slash + 1 : name, *fileName + 1);
  **fileName = static_cast<char>(length);
  *fileName += length + 2;
  // The caller's offset pointer moves on by one as well, so both stay in step from entry to entry.
  memcpy(static_cast<void*>((*offsets)++), &fattr->offset, sizeof fattr->offset);
  return 0;
}

KIVO_EXPORT int fillFileInfoEntries(const char* name, KivClntFileAttr* fattr, ReadDirEntry* entry) {
  if (!name || !entry) return EINVAL;
  // Unlike fillFileInfo this stops at a failed conversion, before name and offset are written. It
  // also catches a null `fattr`.
  if (int err = fuseCreateStatFileInfo(fattr, &entry->stbuf)) return err;
  const char* slash = strrchr(name, '/');
  entry->namelen = CopyName(slash ? slash : name, entry->filename);
  entry->offset = fattr->offset;
  return 0;
}

}  // extern "C"
