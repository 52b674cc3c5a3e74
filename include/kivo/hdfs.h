/* Files of the cluster for C programs. Link with -lKivoClient.
 *
 *   hdfsFS fs = hdfsConnect("default", 0);
 *   hdfsFile file = hdfsOpenFile(fs, "/tmp/greeting", O_WRONLY, 0, 0, 0);
 *   hdfsWrite(fs, file, "hello", 5);
 *   hdfsCloseFile(fs, file);
 *   hdfsDisconnect(fs);
 *
 * Connecting takes two files below the folder that KIVO_HOME names, /opt/kivo without it:
 *
 *   conf/kivo-clusters.conf                        a line for each cluster, the default one first:
 *       my.cluster secure=false 10.0.0.1:7222 10.0.0.2:7222
 *   hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml   the settings; without any:
 *       <configuration/>
 *
 * Calls return -1, or NULL, and set errno when they fail. Handles may be shared by threads. One
 * that has been closed must not be used again: that crashes the program. A relative path begins in
 * the working directory.
 *
 * A process that has connected and then forks keeps its connections; its child has none, and calls
 * there fail with ENOTCONN. So fork first, or have the child execute another program. From the
 * first connection on the process ignores SIGPIPE, unless it has a handler.
 */
#ifndef KIVO_HDFS_H
#define KIVO_HDFS_H

#include <errno.h>
#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <time.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t tSize;   /* of data in one call */
typedef time_t tTime;    /* in seconds */
typedef int64_t tOffset; /* in a file */
typedef uint16_t tPort;

/* A connection to a cluster, in the name of a user. */
typedef struct hdfs_internal* hdfsFS;
/* An open file. */
typedef struct hdfsFile_internal* hdfsFile;

/* ---- Connecting */

/* A cluster by its name, "default" for the first of the clusters file; or, with a port, by one of
 * its hosts. All connections to a cluster share what the library knows of it. */
hdfsFS hdfsConnect(const char* host, tPort port);
/* In the name of another user, if this process may act for others; else in its own. */
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectAsUid(const char* host, tPort port, uint32_t uid);
/* A connection that shares nothing. */
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);

/* Not while another call uses the connection, nor any after it. Once all files are closed it takes
 * a second at most, whichever server is silent. */
int hdfsDisconnect(hdfsFS fs);

/* Takes the user's tickets from a file. Returns 0 or an error number. */
int hdfsSetTicketAndKeyFile(const char* filename);

/* A connection told piece by piece. */
struct hdfsBuilder;
struct hdfsBuilder* hdfsNewBuilder(void);
void hdfsBuilderSetForceNewInstance(struct hdfsBuilder* bld);
void hdfsBuilderSetNameNode(struct hdfsBuilder* bld, const char* nn);
void hdfsBuilderSetNameNodePort(struct hdfsBuilder* bld, tPort port);
/* These three are accepted, and change nothing. */
void hdfsBuilderSetUserName(struct hdfsBuilder* bld, const char* userName);
void hdfsBuilderSetKerbTicketCachePath(struct hdfsBuilder* bld, const char* kerbTicketCachePath);
int hdfsBuilderConfSetStr(struct hdfsBuilder* bld, const char* key, const char* val);
/* The builder stays the caller's, also when this fails. */
hdfsFS hdfsBuilderConnect(struct hdfsBuilder* bld);
void hdfsFreeBuilder(struct hdfsBuilder* bld);

/* ---- Files */

/* Flags: O_RDONLY; O_WRONLY or O_RDWR, which make the file or empty it; with O_APPEND what it holds
 * stays, and writes begin at the end that it has then. So two handles that append at the same
 * time overwrite each other: share one. No other flag counts, not even O_EXCL. A new file comes
 * with the directories above it that are missing. Its mode is 0777 less the site file's
 * dfs.umaskmode, whatever the process's umask. The chunk size is 0 or a multiple of 64 KiB; the
 * other two numbers are accepted, and change nothing. */
hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* Also tells who writes the size of the container that holds the file's name, its low 32 bits. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, tSize* nameSizeInBytes);
/* The handle is gone in any case. -1: not all that was written has reached the cluster. If nothing
 * was, it takes a second at most, whichever server is silent; with RDMA as long as a read may. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
tOffset hdfsTell(hdfsFS fs, hdfsFile file);

/* How many bytes there were: fewer than asked for only at the end of the file, 0 behind it. What
 * another process appends meanwhile is there once this one opens the file again, or asks for its
 * size by hdfsGetPathInfo, whose answer may be five seconds old. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
/* Gives `length`, or -1. Only a flush or the close tells whether the cluster has the bytes. */
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
/* At a position of their own; the file's stays where it is. */
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);

/* Returns when the cluster has all that was written. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
/* The size of the file, its low 32 bits. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

/* Nothing is counted: all numbers are 0. */
struct hdfsReadStatistics {
  uint64_t totalBytesRead;
  uint64_t totalLocalBytesRead;
  uint64_t totalShortCircuitBytesRead;
  uint64_t totalZeroCopyBytesRead;
};
int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

/* A file that is open for both is open for neither of these. */
int hdfsFileIsOpenForRead(hdfsFile file);
int hdfsFileIsOpenForWrite(hdfsFile file);

/* ---- What a Java VM does. It is the process's own, or is started with CLASSPATH and LIBHDFS_OPTS
 * if the program is linked with libjvm. Without one, errno is 255. Debian's gcc leaves libjvm out
 * unless -Wl,--no-as-needed stands before -ljvm. */

/* Settings of Hadoop's class Configuration. They return 0 or an error number. For a key that is not
 * set the first gives NULL, and the second leaves *val as it is. */
int hdfsConfGetStr(const char* key, char** val);
int hdfsConfGetInt(const char* key, int32_t* val);
void hdfsConfStrFree(char* val);
int hdfsDisableDomainSocketSecurity(void);

/* Reads without a copy are for Java's streams. Files of hdfsOpenFile answer readDirect with EINVAL
 * and hadoopReadZero with EPROTONOSUPPORT, and need no VM for that: use hdfsRead then. */
int hdfsFileUsesDirectRead(hdfsFile file);
void hdfsFileDisableDirectRead(hdfsFile file);
tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length);

struct hadoopRzOptions;
struct hadoopRzOptions* hadoopRzOptionsAlloc(void);
int hadoopRzOptionsSetSkipChecksum(struct hadoopRzOptions* opts, int skip);
/* With a pool, a class like "org/a/Pool", a stream that has to copy may do so. NULL: none. */
int hadoopRzOptionsSetByteBufferPool(struct hadoopRzOptions* opts, const char* className);
void hadoopRzOptionsFree(struct hadoopRzOptions* opts);

/* At the end of the file the buffer has no bytes. */
struct hadoopRzBuffer;
struct hadoopRzBuffer* hadoopReadZero(hdfsFile file, struct hadoopRzOptions* opts,
                                      int32_t maxLength);
int32_t hadoopRzBufferLength(const struct hadoopRzBuffer* buffer);
const void* hadoopRzBufferGet(const struct hadoopRzBuffer* buffer);
void hadoopRzBufferFree(hdfsFile file, struct hadoopRzBuffer* buffer);

/* ---- Directories and names */

/* With those above it that are missing. One that is there already will do. */
int hdfsCreateDirectory(hdfsFS fs, const char* path);
/* Also tells the size of the container that holds the directory's name, its low 32 bits. */
int hdfsCreateDirectory2(hdfsFS fs, const char* path, tSize* nameSizeInBytes);
/* A directory that is not empty goes only with `recursive`. */
int hdfsDelete(hdfsFS fs, const char* path, int recursive);
/* Into `newPath` if that is a directory; in its place if it is a file. No URIs. */
int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* 0 if there is such a path. */
int hdfsExists(hdfsFS fs, const char* path);
/* The same, asked of the servers and not of this process's memory. It follows no path into another
 * cluster: errno is 136 then. */
int hdfsExists2(hdfsFS fs, const char* path);

/* Where relative paths begin, for the whole process. A buffer that is too short is filled without
 * a final 0. */
char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize);
int hdfsSetWorkingDirectory(hdfsFS fs, const char* path);

/* These fail with EOPNOTSUPP. */
int hdfsCopy(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsMove(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsSetReplication(hdfsFS fs, const char* path, int16_t replication);

/* ---- What there is */

typedef enum tObjectKind {
  kObjectKindFile = 'F', /* and all that is no directory */
  kObjectKindDirectory = 'D'
} tObjectKind;

typedef struct hdfsFileInfo {
  tObjectKind mKind;
  char* mName; /* the whole path */
  tTime mLastMod;
  tOffset mSize;
  short mReplication;
  tOffset mBlockSize;
  char* mOwner;
  char* mGroup;
  short mPermissions;
  tTime mLastAccess;
} hdfsFileInfo;

/* An empty directory gives an array of none, not NULL. */
hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries);
/* Of a symbolic link itself. */
hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path);
void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries);

/* The hosts that hold a part of a file: a list for each chunk, all lists ended by NULL. EINVAL when
 * the file ends before it, as an empty one always does. */
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length);
void hdfsFreeHosts(char*** blockHosts);

tOffset hdfsGetDefaultBlockSize(hdfsFS fs);
/* The size for a file that would be made there. */
tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path);
/* Of the cluster, in bytes. When it does not tell, -1 leaves errno as it was. */
tOffset hdfsGetCapacity(hdfsFS fs);
tOffset hdfsGetUsed(hdfsFS fs);

/* ---- Attributes */

/* NULL leaves the owner or the group as it is, and so does 0 a time. A time before 1970 or after
 * February 2106 becomes the nearest in between. */
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group);
int hdfsChmod(hdfsFS fs, const char* path, short mode);
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime);
/* Cuts a file that nobody in this process has open. Returns 1. */
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength);

/* Names begin with "user.", "trusted.", "system.", "security." or "raw.". */
int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, char* value,
                 int valueLen);
/* Returns the length of the value; with NULL and 0 only that. ERANGE when it is greater than
 * `size`. */
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size);

/* ---- Who may do what: access control expressions
 *
 * "p" for everybody, or "u:alice & (g:staff | !r:auditor)". There are also the times of the last
 * change and access, as "m:2d" and "a:30s", and the size, as "s:10k". */

typedef struct hdfsFileAces {
  char* readAce;
  char* writeAce;
  char* executeAce;
  char* addChildAce; /* these are for directories */
  char* deleteChildAce;
  char* lookupAce;
  char* readDirAce;
} hdfsFileAces;

/* Sets the expressions that are not NULL. The others go if `isSet`, and stay if not. With
 * `isRecursive` all below a directory gets the same ones. Returns 0 or an error number. */
int hdfsSetAces(hdfsFS fs, const char* path, hdfsFileAces* faces, int isSet, int isRecursive);
/* Points to the expressions, which are put into the buffer. What there is none for stays as it was.
 * Returns 0 or an error number, ERANGE for a buffer with less than 10 bytes more for each. */
int hdfsGetAces(hdfsFS fs, const char* path, void* aceBuf, int bufLen, hdfsFileAces* faces);
int hdfsDeleteAces(hdfsFS fs, const char* path);

/* ---- Names of what is known by its number. The buffers have 4096 bytes. 0, -1 with errno set, or
 * an error number. */

int hdfsGetPathFromFid2(hdfsFS fs, uint32_t c, uint32_t i, uint32_t u, char* path);
/* The numbers as a text: "2049.16.131330". */
int hdfsGetPathFromFidStr(hdfsFS fs, char* fidStr, char* path);
/* Of an index of a table. */
int hdfsGetIndexNameFromFids(hdfsFS fs, uint32_t Tc, uint32_t Ti, uint32_t Tu, uint32_t Ic,
                             uint32_t Ii, uint32_t Iu, char* name);

/* ---- The library and the cluster */

/* How long three tries of a request may take: 30 to 904 seconds; above that, errno stays as it was.
 * Without it 300, or the site file's fs.kivo.rpc.timeout, which the first connection takes. By
 * default a request is tried again without end, so a call to a server that hangs waits until it is
 * back. With the setting fs.kivo.hardmount false, calls fail after a few tries. */
int hdfsSetRpcTimeout(int seconds);
/* How many threads send what was written. Counts before the first connection. Returns the number
 * before. */
int hdfsSetThreads(int threads);

/* The size of the container that holds the name, its low 32 bits; 0 when it cannot be told. */
tSize hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path);
/* To be freed by the caller. */
char* hdfsGetVolumeName(hdfsFS fs, uint32_t volid);

#ifdef __cplusplus
}
#endif

/* ---- Calls whose names are those of C++ in the library. C programs may use them, too. */

#ifdef __cplusplus
#define KIVO_CPP_NAME(name)
#else
#include <stdbool.h>
#define KIVO_CPP_NAME(name) __asm__(name)
#endif

/* Gives a file one more name; into `newPath` if that is a directory. No URIs. */
int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath)
    KIVO_CPP_NAME("_Z18hdfsCreateHardlinkP13hdfs_internalPKcS2_");
int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes, int mode)
    KIVO_CPP_NAME("_Z27hdfsCreateDirectoryInternalP13hdfs_internalPKcPii");
int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache)
    KIVO_CPP_NAME("_Z16hdfsExistsCommonP13hdfs_internalPKcb");
/* -1 leaves an id as it is. */
int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid)
    KIVO_CPP_NAME("_Z10hdfsChown2P13hdfs_internalPKcii");
int hdfsUtimeMillis(hdfsFS fs, const char* path, uint64_t mtime, uint64_t atime)
    KIVO_CPP_NAME("_Z15hdfsUtimeMillisP13hdfs_internalPKcmm");

/* For the host-statistics service: tells that the connection is its own; has the list of the
 * cluster's location servers brought up to date; when that last changed, in seconds. */
void markAsHostStats(hdfsFS fs) KIVO_CPP_NAME("_Z15markAsHostStatsP13hdfs_internal");
int updateDivaInfo(hdfsFS fs) KIVO_CPP_NAME("_Z14updateDivaInfoP13hdfs_internal");
int divaInfoFileModTime(hdfsFS fs) KIVO_CPP_NAME("_Z19divaInfoFileModTimeP13hdfs_internal");

#undef KIVO_CPP_NAME

#endif
