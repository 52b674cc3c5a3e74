/* Files of the cluster for C programs. Link with -lKivoClient.
 *
 *   hdfsFS fs = hdfsConnect("default", 0);
 *   hdfsFile file = hdfsOpenFile(fs, "/tmp/greeting", O_WRONLY, 0, 0, 0);
 *   hdfsWrite(fs, file, "hello", 5);
 *   hdfsCloseFile(fs, file);
 *   hdfsDisconnect(fs);
 *
 * Calls return -1, or NULL, and set errno when they fail. Handles may be shared by threads. A
 * relative path begins in the working directory.
 */
#ifndef KIVO_HDFS_H
#define KIVO_HDFS_H

#include <errno.h>
#include <fcntl.h>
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
/* In the name of another user, if this process may act for him. */
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectAsUid(const char* host, tPort port, uint32_t uid);
/* A connection that shares nothing. */
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);

/* Not while another call uses the connection, nor any after it. */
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
 * stays, and writes go on at its end. The chunk size is 0 or a multiple of 64 KiB; the other two
 * numbers are accepted, and change nothing. */
hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* Also tells the size of the container that holds the file's name. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, tSize* nameSizeInBytes);
/* The file is closed in any case. -1: not all that was written has reached the cluster. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
tOffset hdfsTell(hdfsFS fs, hdfsFile file);

/* How many bytes there were: fewer than asked for only at the end of the file, 0 behind it. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
/* At a position of their own; the file's stays where it is. */
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);

/* Returns when the cluster has all that was written. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
/* The size of the file, its low 32 bits. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

struct hdfsReadStatistics {
  uint64_t totalBytesRead;
  uint64_t totalLocalBytesRead;
  uint64_t totalShortCircuitBytesRead;
  uint64_t totalZeroCopyBytesRead;
};
int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

#ifdef __cplusplus
}
#endif

#endif
