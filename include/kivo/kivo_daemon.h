/* For daemons that serve a cluster's files to others: a FUSE daemon, a plug-in of an NFS server.
 * Link with -lKivoClient. As ISO C it needs _POSIX_C_SOURCE 200809L.
 *
 *   init_params_t params = {0};
 *   fuseInit("/var/log/mount.log", &params);
 *   fuseConnectCluster("default", &fs, NULL);
 *   getattrpath_ll(fs, "/", &root, &attr);
 *   fuseRegister(fs, "/mnt", &id, &shutdown, false, 3, home);   and then heartbeats
 *
 *   fusePopulateUserInfo(fs, uid, gid, 0);                      before each request
 *   lookup_ll(fs, &root, "name", &fid, &attr);
 *
 * The cluster knows no locks on files, and an append goes to where this process knows the end: both
 * hold among the programs of one mount only. Two hosts that write one sqlite database damage it.
 *
 * Any thread may call anything. A child that is forked after fuseInit can use nothing: ENOTCONN.
 *
 * Calls give 0, or -1 with errno set, unless they are marked otherwise:
 *   [code]         0 or the error number; errno says nothing
 *   [code, errno]  the same, and errno has it too
 *   *              but -1 and errno for arguments that are refused
 * A null pointer where one is needed is refused with EINVAL. Error numbers from 20020 on are the
 * cluster's own, unknown to the kernel.
 */
#ifndef KIVO_DAEMON_H
#define KIVO_DAEMON_H

#include <pthread.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/stat.h>
#include <sys/types.h>
#include <sys/uio.h>

#include "hdfs.h"

/* The library's own records, which a daemon only passes on. */
#ifdef __cplusplus
namespace kivo::fs {
class FidMsg;
class KivClient;
struct KivClntFileAttr;
}  // namespace kivo::fs
using kivo::fs::FidMsg;
using kivo::fs::KivClient;
using kivo::fs::KivClntFileAttr;
extern "C" {
#else
typedef struct FidMsg FidMsg;
typedef struct KivClient KivClient;
typedef struct KivClntFileAttr KivClntFileAttr;
#endif

/* ==== Records */

/* Names a file within a cluster. */
typedef struct fuse_fid {
  uint32_t cid;   /* its container */
  uint32_t cinum; /* its number there */
  uint32_t uniq;  /* tells it from earlier files of that number */
} FuseFid;

/* Times hold milliseconds. st_ino is 0xFFFFFFFF for every file. Tables look like symbolic links. */
typedef struct fuse_file_attr {
  bool hasAce; /* it has an access control expression */
  int64_t chunkSize;
  uint32_t compressorType; /* 0 the default, 1 LZF, 2 LZ4, 3 zlib */
  bool canCompress;
  struct stat stbuf;
} FuseFileAttr;

typedef struct read_dir_entry {
  int namelen;
  char filename[256];
  uint64_t offset; /* the cookie with which a listing goes on after this entry */
  struct stat stbuf;
} ReadDirEntry;

/* Members without a comment are the daemon's own. */
typedef struct readdir_resp_ {
  ReadDirEntry* dirents;
  uint32_t numEntries; /* for readdir_async_ll: the room, in entries; 0 stands for 16384 */
  FuseFid* cFid;       /* with needsChildAttrs: get each entry's fid, */
  int* hasAce;         /* and whether it has an access control expression */
  uint64_t* clusterId;
  bool eod; /* set to whether the directory has ended */
  char* buffer;
  uint32_t bufSize;
  char* retbuf;
  size_t bufOff;
} readdir_resp_t;

typedef struct pathwalk_resp_ {
  uint64_t clusterid;
  uint64_t fuse_ino; /* the daemon's own */
  FuseFid fid;
  FuseFileAttr attr;
} pathwalk_resp_t;

typedef struct fuse_creds_s {
  uid_t uid;
  gid_t gid;
  uint32_t clientIp; /* the IPv4 address at which the user sits, or 0 */
} FuseCreds;

/* Which attributes are to be set. */
enum SetAttrBitMask {
  SAUserBit = 1,
  SAGroupBit = 2,
  SAMtimeBit = 4,
  SAAtimeBit = 8,
  SAModeBit = 16,
  SAReplBit = 32, /* changes nothing */
  SACompressBit = 64,
  SAChunkSizeBit = 128,
  SATruncateBit = 256, /* the size */
  SACompressorTypeBit = 512,
  SAServerMtimeBit = 1024, /* to the server's clock, unless SAMtimeBit says otherwise */
  SAServerCtimeBit = 2048,
  SAWireSecureBit = 4096 /* turns encryption on the wire off */
};

/* Rights, as the cluster counts them. */
enum AccessBits {
  AccessZero = 0,
  AccessRead = 1,
  AccessLookup = 2,
  AccessModify = 4,
  AccessExtend = 8,
  AccessDelete = 16,
  AccessExecute = 32,
  AccessFull = 63
};

/* Where attributes come from. Only those of open files are remembered. */
typedef enum fetch_loc_ {
  DEFAULT = 0, /* memory for two seconds, else the server */
  CACHE = 1,   /* memory alone */
  SERVER = 2   /* the server, which does not know of buffered writes */
} fetch_loc_t;

typedef void (*CallbackFunc)(void* arg, int result);

/* A daemon may have the library lock a file while it reads ahead in it. Both kinds of functions get
 * the argument that was given at the open. The first kind returns with the lock. */
typedef void (*FuseLockCbFunc)(uint64_t arg);

typedef enum LockMode { LockModeShared = 1, LockModeExclusive = 2 } LockMode;
typedef struct AsyncWork {
  int err;
  int myQid;
  CallbackFunc cb;
  void* cbArg;
  struct AsyncWork* next;
  struct AsyncWork* anext;
  struct AsyncWork* aprev;
} AsyncWork;
/* Lent to the daemon, for its queue of requests that wait for the lock, until it calls back. */
typedef struct FuseLockWA {
  int qid;
  LockMode mode;
  AsyncWork task;
  CallbackFunc cb;
  void* cbArg;
  struct FuseLockWA* wnext;
} FuseLockWA;
/* The second never blocks, and calls cb(cbArg, 0) on any thread once the lock is held; with an
 * error nothing is read, and nothing unlocked. */
typedef void (*FuseAsyncLockCbFunc)(uint64_t arg, CallbackFunc cb, void* cbArg, FuseLockWA* wa);
typedef void (*FuseAsyncUnlockCbFunc)(uint64_t arg);

/* How an NFS server hears of its referrals. The results are ignored. */
typedef int (*add_referrals_fn)(int, char**, char**);
typedef int (*clear_referrals_fn)(void);

typedef struct init_params_ {
  uint32_t ra_sessions; /* how many files may read ahead at a time */
  uint32_t qelt_shmid;  /* only logged */
  uint64_t chunksize;   /* set to the chunk size that is configured for daemons */
  bool flushInline;     /* all writes are sent before they return */
  bool fastLocalDirectIO;
  bool evenlySpreadData; /* the chunks of a file go to all containers in turn */
  uint32_t lib_index;    /* of this copy of the library in the daemon, 0 to 15 */
  char* ticket_path;     /* these three may be null */
  char* conf_file;       /* the clusters file */
  char* core_site_path;
  bool isNFS4Client;
  bool usePhantomFilesDir; /* files removed while open gather in a directory of their volume */
  bool asyncMode;          /* the calls with a callback will be used */
  int num_async_queues;    /* ignored */
  uint32_t numRpcThreads;  /* 0 stands for 1 */
  add_referrals_fn addReferralsCb; /* these two count with isNFS4Client */
  clear_referrals_fn clearReferralsCb;
} init_params_t;

/* ==== Starting */

/* Before anything else. A later call changes only the settings. */
int fuseInit(const char* logFile, init_params_t* config);
/* By its name, or "default". The handle has no user: see fusePopulateUserInfo. */
int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterid);
/* Up to `num` names of the clusters file, each to be freed. [code, errno] * */
int fuseGetClusters(char** list, int num, int* count);
/* Changes nothing. */
int fuseMarkClient(hdfsFS fs, uint32_t maxRASessions);

/* Makes the daemon known to the cluster, under *fsId, or under a new one if that is 0. *shutdown is
 * set when the daemon is to stop; clear it first. [code] * */
int fuseRegister(hdfsFS fs, const char* fusemnt, uint64_t* fsId, int* shutdown, bool registerAsNfs,
                 uint32_t hb_interval, char* fuse_home);
/* *reRegister is set when the daemon is to register again, *heartbeatInterval to the milliseconds
 * until the next one if the cluster names them. Never while it registers. [code] * */
int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                  uint32_t* heartbeatInterval);

/* The calling thread's blocking calls are this user's from now on. */
int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp);
/* 1 or 0. */
int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid);

/* In bytes: of the cluster, and of a file's volume. */
int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
int get_diskstatus(hdfsFS fs, uint64_t* cap, uint64_t* used);
int statfs_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used);
/* Of the container that holds the file; UINT64_MAX with errno set. */
uint64_t getNameContainerSize_ll(hdfsFS fs, FuseFid* f);

/* Milliseconds since the epoch. */
uint64_t get_time_of_day(void);
/* A line of up to 508 characters for the library's log. `file` is the daemon's module, 0 to 14;
 * levels go from 0, fatal, to 4, debug. */
void fuseLogging(int file, uint16_t line, uint8_t level, const char* fmt, ...)
    __attribute__((format(printf, 4, 5)));

/* How many pages of 8 KiB all open files together may cache. */
void fuseSetMaxCachedPages(uint64_t val);
/* Takes one of the sessions for reading ahead, if there is one; and gives it back. Opening and
 * closing do that by themselves. */
bool canReadAhead(void);
void closeRASession(void);

extern uint32_t maxRASessions;
extern int curRASessions;
extern pthread_spinlock_t raSessionsLock; /* guards those two */
extern uint64_t maxCachedPages;
extern int g_libIndex;
extern add_referrals_fn addReferralsCb;
extern clear_referrals_fn clearReferralsCb;

/* ==== Names, by fid */

/* Follows no symbolic link. `attr` may be null but for a special file. [code, errno] */
int lookup_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid, FuseFileAttr* attr);
int getattr_by_name_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFileAttr* attr);
int pathwalk(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out);
/* The root directory: the path must be "/". */
int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr);

/* Entries after the cookie `offset`, 0 for the first, "." and ".." among them. `buf` has room for
 * *numEntries records ReadDirEntry, 0 standing for 16384, and *numEntries becomes how many there
 * are: at least one unless the directory has ended. `bufsize` limits the server's reply. Always
 * null; *perr is the result. */
hdfsFileInfo* readdir_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool needSlashKivo,
                         bool showHidden, int* numEntries, int* perr, uint64_t offset,
                         bool needsChildAttrs, char* buf, uint32_t bufsize, readdir_resp_t* resp);

/* A file of `mode` less the bits of `mask`; with `dev` also a pipe, socket or device. It is not
 * opened, and `flags` is ignored. When the name is taken the outputs, which may be null, tell by
 * what; the result is then EEXIST only if `attr` is null. [code, errno] */
int create_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask, mode_t mode,
              uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid, FuseFileAttr* attr);
/* `compress` counts with SACompressBit in `mask`. */
int mkdir_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
             FuseFid* childFid, FuseFileAttr* attr);
/* The outputs may be null. [code, errno] * */
int symlink_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname, int mask,
               FuseFid* childFid, FuseFileAttr* attr);
/* To be freed; null with errno set. That of a table is "kivo::table::" and its fid. */
const char* readlink_ll(hdfsFS fs, FuseFid* f);
/* Gives the file `sFuseFid` a name in the directory `tFuseFid`. */
int link_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
            FuseFileAttr* attr);

/* Removes a name. Given the fid that it leads to, also a directory; and a file that is open here
 * lives on under a hidden name until its last close. With the last argument a table is refused,
 * with EPERM. [code, errno] * */
int remove_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
              bool needToCheckKvstoreTable);
/* These heed no open file. */
int unlink_ll(hdfsFS fs, FuseFid* pFid, const char* name);
int rmdir_ll(hdfsFS fs, FuseFid* pFid, const char* name);
/* Nor does this, where it replaces one. Without `dstName` the name stays. [code, errno] */
int rename_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
              const char* dstName);
/* remove_ll in two steps: when *canDelete comes out false the file is open, and its name is to be
 * hidden; else to be unlinked. */
int mark_delete(hdfsFS fs, FuseFid* cFid, FuseFid* pFid, bool* canDelete);
int make_hidden(hdfsFS fs, FuseFid* pFid, const char* name);

/* ==== Attributes, by fid. The size of an open file includes its buffered writes. */

/* Fills in a `uniq` of 0. With CACHE it succeeds in any case, and *present tells. */
int getattr_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from);
/* errno is 1 when nothing is remembered. */
int getattrcache_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr);
/* The mode as it is stored, which need not have the bits of a type. */
int inode_filetype_ll(hdfsFS fs, FuseFid* f, int* mode);
/* `mask` is of SetAttrBitMask; `outAttr` may be null. The daemon has checked who may do this. */
int setattr_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr, int16_t replication,
               FuseFileAttr* outAttr, bool perm);
/* Which of R_OK, W_OK and X_OK the user has. */
int access_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess);

/* A value, or with `listxattr` all names, each ended by a zero. *valLen is what it takes. If `size`
 * is not 0, *val gets a buffer to be freed: with the value if it is no longer, with the names that
 * fit. [code] */
int getxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen, size_t size,
                bool listxattr);
int setxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value,
                size_t size);                                  /* [code] */
int removexattr_ll(hdfsFS fs, FuseFid* fid, const char* name); /* [code] */

/* Asks the tier's gateway, and waits for no transfer. `cmd` is "offload", "recall", "tierjobabort"
 * or "tierjobstatus"; `file` the path of `fid`. EEXIST tells that a transfer is queued or under
 * way, ENOENT that there is none. [code] */
int tierop_ll(hdfsFS fs, FuseFid* fid, const char* file, const char* cmd);

/* ==== Special files. In every directory ".dfs_attributes" and ".tier_attributes" can be looked up.
 * Each look-up gives a new fid, whose `uniq` is 0xC0FFEE; the daemon makes up their bytes. [code]
 */

int dfs_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr);
int tier_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr);
int special_getattr_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr);
/* Their size in a directory with these attributes; the digits of a number; the next `cinum`. */
int special_attr_get_size(FuseFileAttr* attr);
int special_get_nr_char_in_number(uint64_t number);
uint32_t dfs_get_inum(void);
uint32_t tier_get_inum(void);
extern uint32_t dfs_inum;
extern uint32_t tier_inum;

/* ==== Open files */

/* Checks no rights. Heeds the access mode and O_TRUNC; with O_DIRECT, O_DSYNC or O_SYNC nothing is
 * cached or buffered. All writes are those of the user who opens. The lock functions may be null;
 * the second pair counts for an NFS server. Null with errno set. */
hdfsFile open_ll(hdfsFS fs, FuseFid* f, int flags, int mode, FuseLockCbFunc ralockcb,
                 FuseLockCbFunc raunlockcb, FuseAsyncLockCbFunc ralockacb,
                 FuseAsyncUnlockCbFunc raunlockacb, uint64_t cbarg, bool skipOwnerPermCheck);
/* Waits for the calls under way, but not for what is read ahead. The handle is gone, also when the
 * flush has failed. */
int closefile_ll(hdfsFS fs, hdfsFile file, bool flush);

/* Lends bytes: gives how many, and sets *eofp if none. `iov` and `pageList`, an array of pointers,
 * have room for ((offset & 8191) + length + 8191) / 8192 entries; *outIovCount of them are filled,
 * the last perhaps with no bytes. `dora` lets the read count for reading ahead. *pread is set to
 * whether it went past the cache. */
tSize read_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
              uint32_t length, bool* eofp, void* pageList, int* pread, int dora, int skip_cache);
void release_pages(hdfsFile file, void* pageList, int pageCount, int pread);
/* Starts to read the bytes from `start` to `end`, inclusive, in units of `rasize`. */
void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t rasize);
/* Gives `length` once the bytes are buffered. A flush tells whether they have arrived. */
tSize writev_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                uint32_t length);

/* Returns when the servers have what was written; or have it on their disks. */
int flush_ll(hdfsFS fs, hdfsFile file, bool do_disk_flush);
int flush_ino_ll(hdfsFS fs, FuseFid* fuseFid);
/* 1 or 0. */
int inode_has_pending_bufs(hdfsFS fs, FuseFid* fid);
/* Always null. */
char*** getBlockInfo_ll(hdfsFS fs, FuseFid* f, long start, long len, bool usePrimaryFid);

/* ==== Where several daemons serve a file, one changes it, and the others tell their library of
 * that. These calls change nothing in the cluster. */

int unlink_ll_secondary(hdfsFS fs, FuseFid* pFid, FuseFid* cFid);
int rename_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid);
/* Of `attr` only the size is read, with SATruncateBit. */
int setattr_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr);
/* Sends what is buffered before `filesize`; what is cached behind it counts no more. [code] * */
int flush_ll_secondary(hdfsFS fs, FuseFid* cFid, uint64_t filesize);
/* What is cached from `offset` on counts no more. */
int fuseIncrVersion(hdfsFS fs, FuseFid* fid, uint64_t offset);
/* Forgets a file's attributes; those of an open one only when forced. [code] */
int invalidate_inode(hdfsFS fs, FuseFid* f, bool forced);
/* With 0, the last close here leaves a hidden file to another daemon. */
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t value);
int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t value);

/* The same by path. `obj` comes from fuseGetFid, and a call that succeeds frees it if asked to. */
void* fuseGetFid(hdfsFS fs, const char* path);
int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* obj, uint8_t free);
int fuseRenameSecondary(hdfsFS fs, const char* src, const char* dst);
int fuseTruncateSecondary(hdfsFS fs, const char* path, void* obj, uint64_t filesize, uint8_t free);

/* ==== By path. What makes a name makes the directories above it, too. */

/* As open_ll, but a file that was there is opened only with the rights for it. */
hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t createFile);
hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode);
int fuseCloseFile(hdfsFS fs, hdfsFile file);
/* How many bytes. */
tSize fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset, int dora,
               int skip_cache);
tSize fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset);
int fuseFlushBuffers(hdfsFS fs, hdfsFile file); /* [code, errno] * */
/* The size as it is known here, UINT64_MAX with errno set. The second lets that grow. */
uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file);
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t filesize, uint64_t* retSize);

int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* ffa);
int fuseTruncate(hdfsFS fs, const char* path, tOffset newSize);
int fuseChown(hdfsFS fs, const char* path, int uid, int gid);
/* Sets the modification time to the server's clock, whatever `tv` says. */
int fuseUtimens(hdfsFS fs, const char* path, const struct timespec* tv);
int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode);
/* `oldPath` is what the link says. */
int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask);
/* These three: [code, errno] * */
int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t dev);
int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath);
int fuseReadLink(hdfsFS fs, const char* path, char* buf, size_t bufsize); /* cut, with a zero */

/* Entries after *cookie. `buf` has three regions of `bufSize` bytes: one of `struct stat`; one of
 * names, each a byte for its length, the name and a zero; and one of cookies, uint64_t. */
int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buf,
                      uint32_t bufSize);

/* ==== With a callback
 *
 * Each does what its namesake does, in the name of `creds`, or of the process if that is null, and
 * calls cb(cbArg, result) once: inside the call when it refuses its arguments, else on one of the
 * library's threads, which must not be blocked. All that is given by pointer stays until then. The
 * last argument is ignored.
 *
 * The result is 0 or the error number, unless a line says what it is "refused / failed"; with -1
 * and 1 errno has the error when the callback begins.
 */

/* Makes `creds` for a user. -1 / the error. They are good until they are cleared, with the groups
 * that he has now: the library renews the cluster's leave to act for him. */
void get_client_creds(hdfsFS fs, FuseCreds* inCreds, void** outCreds, CallbackFunc cb, void* cbArg,
                      void* wa);
void clear_client_creds(hdfsFS fs, void* creds);

void lookup_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc cb, void* cbArg, void* wa);
void getattrpath_async_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr,
                          void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* The room is resp->numEntries; *numEntriesP only tells how many there are. */
void readdir_async_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool needSlashKivo, bool showHidden,
                      int* numEntriesP, int* perr, uint64_t offset, bool needsChildAttrs, char* buf,
                      uint32_t bufsize, readdir_resp_t* resp, void* creds, CallbackFunc cb,
                      void* cbArg, void* wa);
void create_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask,
                     mode_t mode, uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* EINVAL / 1 */
void mkdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
                    FuseFid* childFid, FuseFileAttr* attr, void* creds, CallbackFunc cb,
                    void* cbArg, void* wa);
/* -1 / the error */
void symlink_async_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname,
                      int mask, FuseFid* childFid, FuseFileAttr* attr, void* creds, CallbackFunc cb,
                      void* cbArg, void* wa);
void readlink_async_ll(hdfsFS fs, FuseFid* f, const char** target, void* creds, CallbackFunc cb,
                       void* cbArg, void* wa);
void link_async_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* name,
                   FuseFileAttr* attr, void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* -1, also for a table / the error */
void remove_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
                     bool needToCheckKvstoreTable, void* creds, CallbackFunc cb, void* cbArg,
                     void* wa);
void rename_async_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                     const char* dstName, void* creds, CallbackFunc cb, void* cbArg, void* wa);

/* These three: -1 / -1 */
void getattr_async_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from,
                      void* creds, CallbackFunc cb, void* cbArg, void* wa);
void inode_filetype_async_ll(hdfsFS fs, FuseFid* f, int* mode, void* creds, CallbackFunc cb,
                             void* cbArg, void* wa);
void access_async_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess,
                     void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* It needs `outAttr`. EINVAL / 1 */
void setattr_async_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr,
                      int16_t replication, FuseFileAttr* outAttr, bool perm, void* creds,
                      CallbackFunc cb, void* cbArg, void* wa);
void setattr_async_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr,
                                void* creds, CallbackFunc cb, void* cbArg, void* wa);
void statfs_async_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used, void* creds,
                     CallbackFunc cb, void* cbArg, void* wa);
void special_getattr_async_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr,
                              void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* A list of names always sets *val: to null when `size` is 0. */
void getxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen,
                       size_t size, bool listxattr, void* creds, CallbackFunc cb, void* cbArg,
                       void* wa);
void setxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size,
                       void* creds, CallbackFunc cb, void* cbArg, void* wa);
void removexattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, void* creds, CallbackFunc cb,
                          void* cbArg, void* wa);

/* Only files and symbolic links. */
void open_async_ll(hdfsFS fs, FuseFid* f, int flags, int mode, FuseAsyncLockCbFunc lockCb,
                   FuseAsyncUnlockCbFunc unlockCb, uint64_t racbArg, bool skipOwnerPermCheck,
                   hdfsFile* outHFile, void* creds, CallbackFunc cb, void* cbArg, void* wa);
void closefile_async_ll(hdfsFS fs, hdfsFile file, bool flush, void* creds, CallbackFunc cb,
                        void* cbArg, void* wa);
/* How many bytes; -1 / the error, negative */
void read_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
                   uint32_t length, bool* eofp, void* pageList, int* pread, int dora,
                   int skip_cache, void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* How many bytes; -1 / -1. Without `creds` it writes for the user who opened. */
void writev_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                     uint32_t length, void* creds, CallbackFunc cb, void* cbArg, void* wa);
/* EINVAL / -1 */
void flush_async_ll(hdfsFS fs, hdfsFile file, CallbackFunc cb, void* cbArg, void* wa);
/* -1 / -1 */
void flush_ino_async_ll(hdfsFS fs, FuseFid* fuseFid, CallbackFunc cb, void* cbArg, void* wa);

/* In spite of their looks these block, return what their namesakes do, and never call back. In a
 * callback they fail with EDEADLK, as do all calls without one that ask the cluster. */
int unlink_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds, CallbackFunc cb,
                    void* cbArg, void* wa);
int rmdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds, CallbackFunc cb,
                   void* cbArg, void* wa);
int make_hidden_async(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds, CallbackFunc cb,
                      void* cbArg, void* wa);
int rename_async_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid, FuseCreds* creds,
                              CallbackFunc cb, void* cbArg, void* wa);
int pathwalk_async(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out,
                   FuseCreds* creds, CallbackFunc cb, void* cbArg, void* wa);
int tierop_async_ll(hdfsFS fs, FuseFid* fid, const char* file, const char* cmd, FuseCreds* creds,
                    CallbackFunc cb, void* cbArg, void* wa);
int get_diskstatus_async(hdfsFS fs, uint64_t* cap, uint64_t* used, FuseCreds* creds,
                         CallbackFunc cb, void* cbArg, void* wa);
int fuseAsyncRegister(hdfsFS fs, const char* fusemnt, uint64_t* fsId, int* shutdown,
                      bool registerAsNfs, uint32_t hb_interval, char* fuse_home, FuseCreds* creds,
                      CallbackFunc cb, void* cbArg, void* wa);
int fuseAsyncHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                       uint32_t* heartbeatInterval, FuseCreds* creds, CallbackFunc cb, void* cbArg,
                       void* wa);
int fuseAsyncIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid, FuseCreds* creds, CallbackFunc cb,
                           void* cbArg, void* wa);
void* fuseAsyncGetFid(hdfsFS fs, const char* path, FuseCreds* creds, CallbackFunc cb, void* cbArg,
                      void* wa);

/* ==== Conversions */

/* To AccessBits, from the flags of an open and from R_OK, W_OK and X_OK; and back. */
int fuseGetKivoAccessBits(int flags);
int posix2kivo_access(int mask, bool isDirectory);
int kivo2posix_access(int allowed, bool isDirectory);

/* ==== For hosts that are built with the library's own records. Those that can fail: [code] */

void convertToFidMsg(FidMsg* fidmsg, FuseFid fid);
void convertToFid(FuseFid* fid, const FidMsg* fidmsg);
int fuseConvertToFuseFileAttrs(KivClntFileAttr* fattr, FuseFileAttr* attr);
void fuseConvertToKivClntAttrs(FuseFileAttr* attr, int mask, KivClntFileAttr* fattr);
int fuseCreateStatFileInfo(KivClntFileAttr* fattr, struct stat* stbuf);
void fusePopulateStatMode(KivClntFileAttr* fattr, struct stat* stbuf);
void FillDeviceAttrs(KivClntFileAttr* fattr, dev_t* dev, mode_t mode);
int fillFileInfo(KivClient* clnt, const char* name, KivClntFileAttr* fattr, struct stat* statBuf,
                 char** fileName, uint64_t** offsets);
int fillFileInfoEntries(const char* name, KivClntFileAttr* fattr, ReadDirEntry* entry);

int lookupattr(hdfsFS fs, FidMsg* fid, KivClntFileAttr* fattr);
int getAttrStat(KivClient* kivClnt, const char* name, bool needSlashKivo, FuseFileAttr* ffa);
void fuse_readdirplus(KivClient* kivClnt, const char* name, bool showVols, bool needSlashKivo,
                      bool showHidden, int* numEntries, int* perr, bool honorInCookie,
                      uint64_t* inCookie, char* buf, uint32_t bufsize);
void lookup_attr_async(KivClient* client, FidMsg* fid, KivClntFileAttr* fattr, void* creds,
                       CallbackFunc cb, void* cbArg, void* wa);
void path_lookupattr(KivClient* client, const char* name, bool needSlashKivo,
                     KivClntFileAttr* fattr, FidMsg* fid, void* creds, CallbackFunc cb, void* cbArg,
                     void* wa);
void special_getattr_async(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr,
                           void* creds, CallbackFunc cb, void* cbArg, void* wa);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_DAEMON_H */
