/* A C program that uses the library as any other would: everything that hdfs.h declares is called
 * at least once, and refuses what it should. */
#include <hdfs.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Calls the HDFS C interface on a running cluster and ends with status 1 at the first check that
   fails. main() tries the ways to connect, then writes a 20 MiB file and compares what it reads
   with the copy in memory, along with positions, sizes and statistics. Refuse() borrows the open
   reader and writer for calls that must fail, and at the end the file is overwritten and appended
   to. The order matters, as later checks count on the positions and bytes that earlier steps left. */
#define CHECK(what)                                                              \
  do {                                                                           \
    if (!(what)) {                                                               \
      fprintf(stderr, "line %d: %s failed, errno %d\n", __LINE__, #what, errno); \
      exit(1);                                                                   \
    }                                                                            \
  } while (0)
/* For functions that return -1; those that return a null pointer are checked with CHECK directly.
   errno is cleared first, so that a code left by an earlier call cannot pass for this one's. */
#define REFUSED(what, code) \
  do {                      \
    errno = 0;              \
    CHECK((what) == -1);    \
    CHECK(errno == (code)); \
  } while (0)

enum { kSize = 20 << 20 };

static void Connect(void) {
  hdfsFS fs = hdfsConnectAsUser("DEFAULT", 0, "root");
  CHECK(fs);
  CHECK(hdfsDisconnect(fs) == 0);
  CHECK((fs = hdfsConnectAsUid("default", 0, 0)) != NULL);
  CHECK(hdfsDisconnect(fs) == 0);
  CHECK((fs = hdfsConnectNewInstance("default", 0)) != NULL);
  CHECK(hdfsDisconnect(fs) == 0);
  CHECK((fs = hdfsConnectAsUserNewInstance("default", 0, "root")) != NULL);
  CHECK(hdfsDisconnect(fs) == 0);

  struct hdfsBuilder* builder = hdfsNewBuilder();
  hdfsBuilderSetForceNewInstance(builder);
  hdfsBuilderSetNameNode(builder, "default");
  hdfsBuilderSetNameNodePort(builder, 0);
  hdfsBuilderSetUserName(builder, "nobody");
  /* The path that hdfsSetTicketAndKeyFile() has to refuse below must not keep this builder from
     connecting. */
  hdfsBuilderSetKerbTicketCachePath(builder, "/nowhere");
  CHECK(hdfsBuilderConfSetStr(builder, "key", "value") == 0);
  CHECK((fs = hdfsBuilderConnect(builder)) != NULL);
  hdfsFreeBuilder(builder);
  CHECK(hdfsDisconnect(fs) == 0);

  CHECK(hdfsConnect(NULL, 0) == NULL && errno == EINVAL);
  CHECK(hdfsSetTicketAndKeyFile("/nowhere") != 0);
  REFUSED(hdfsDisconnect(NULL), EINVAL);
}

/* Needs both files open, and the calls must leave them usable: main() closes them afterwards and
   expects that to succeed. */
static void Refuse(hdfsFS fs, hdfsFile reader, hdfsFile writer) {
  char byte = 0;
  CHECK(hdfsOpenFile(NULL, "/a", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "other://a/b", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  /* As a block size, 100000 is not a multiple of 65536, while the 1 << 20 that main() uses is 16
     times that. The next case is a multiple, but negative. */
  CHECK(hdfsOpenFile(fs, "/a", O_WRONLY, 0, 0, 100000) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "/a", O_WRONLY, 0, 0, -65536) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "/missing", O_RDONLY, 0, 0, 0) == NULL && errno == ENOENT);
  CHECK(hdfsOpenFile(fs, "/tmp", O_RDONLY, 0, 0, 0) == NULL && errno == EISDIR);
  /* Each file is used against its direction: the writer cannot read, and the reader can neither
     write nor flush. */
  REFUSED(hdfsRead(fs, writer, &byte, 1), EINVAL);
  REFUSED(hdfsPread(fs, writer, 0, &byte, 1), EINVAL);
  REFUSED(hdfsWrite(fs, reader, &byte, 1), EINVAL);
  REFUSED(hdfsFlush(fs, reader), EINVAL);
  REFUSED(hdfsRead(fs, reader, NULL, 1), EINVAL);
  REFUSED(hdfsRead(fs, reader, &byte, -1), EINVAL);
  REFUSED(hdfsPread(fs, reader, -1, &byte, 1), EINVAL);
  REFUSED(hdfsPwrite(fs, writer, -1, &byte, 1), EINVAL);
  REFUSED(hdfsSeek(fs, reader, -1), EINVAL);
  REFUSED(hdfsTell(fs, NULL), EINVAL);
  REFUSED(hdfsCloseFile(fs, NULL), EINVAL);
}

int main(void) {
  Connect();
  hdfsFS fs = hdfsConnect("default", 0);
  CHECK(fs);

  char* written = malloc(kSize);
  char* read = malloc(kSize);
  /* The product is unsigned, so it may wrap, and its bits 13 to 20 become the byte. The bytes vary
     with their position, so that a misplaced piece shows up in memcmp. */
  for (int i = 0; i < kSize; ++i) written[i] = (char)(i * 2654435761u >> 13);
  hdfsFile writer = hdfsOpenFile(fs, "/tmp/c/program", O_WRONLY, 0, 0, 1 << 20);
  CHECK(writer);
  /* 40 writes of 512 KiB. kSize must stay a multiple of the piece, or the last write would read
     past the buffer. */
  for (int at = 0; at < kSize; at += 1 << 19) {
    CHECK(hdfsWrite(fs, writer, written + at, 1 << 19) == 1 << 19);
  }
  CHECK(hdfsTell(fs, writer) == kSize);
  CHECK(hdfsPwrite(fs, writer, 100, "hello", 5) == 5);
  /* The copy in memory gets the same change as the file, since the comparisons below take it as
     the truth. */
  memcpy(written + 100, "hello", 5);
  /* The writer stays open while the file is read, so the reader depends on this flush and not on a
     close. */
  CHECK(hdfsFlush(fs, writer) == 0);

  /* In odd pieces, so that they cross every kind of border. */
  hdfsFile reader = hdfsOpenFile(fs, "kivofs:///tmp//c/program/", O_RDONLY, 0, 0, 0);
  CHECK(reader);
  CHECK(hdfsAvailable(fs, reader) == kSize);
  int done = 0;
  /* A read may bring less than it was asked for, so done grows by what came. 0 means the end of
     the file, and the check in the body catches -1 before it is added. */
  for (tSize got; (got = hdfsRead(fs, reader, read + done, 77777)) != 0; done += got) {
    CHECK(got > 0);
  }
  CHECK(done == kSize && memcmp(read, written, kSize) == 0);
  CHECK(hdfsSeek(fs, reader, 5000) == 0 && hdfsRead(fs, reader, read, 100) == 100);
  CHECK(memcmp(read, written + 5000, 100) == 0);
  /* Asks for 100 bytes where only 10 are left, so a short count is right and not an error. */
  CHECK(hdfsPread(fs, reader, kSize - 10, read, 100) == 10);
  /* 5000 from the seek and 100 from the read: hdfsPread must not move the position. */
  CHECK(hdfsTell(fs, reader) == 5100);

  struct hdfsReadStatistics* statistics;
  CHECK(hdfsFileGetReadStatistics(reader, &statistics) == 0);
  /* The whole file once, then 100 bytes after the seek and 10 from hdfsPread. Bytes read again
     count again, so this check must come before any further read. */
  CHECK(hdfsReadStatisticsGetRemoteBytesRead(statistics) == kSize + 110);
  hdfsFileFreeReadStatistics(statistics);

  Refuse(fs, reader, writer);
  CHECK(hdfsCloseFile(fs, writer) == 0);
  CHECK(hdfsCloseFile(fs, reader) == 0);

  /* What is there stays only for those who append. */
  tSize nameSize = -1;
  CHECK((writer = hdfsOpenFile2(fs, "/tmp/c/program", O_WRONLY, 0, 0, 0, &nameSize)) != NULL);
  /* Opened without O_APPEND, the file loses its 20 MiB and holds these 4 bytes alone. */
  CHECK(hdfsWrite(fs, writer, "one ", 4) == 4 && hdfsCloseFile(fs, writer) == 0);
  CHECK((writer = hdfsOpenFile(fs, "/tmp/c/program", O_WRONLY | O_APPEND, 0, 0, 0)) != NULL);
  CHECK(hdfsWrite(fs, writer, "two", 3) == 3 && hdfsCloseFile(fs, writer) == 0);
  CHECK((reader = hdfsOpenFile(fs, "/tmp/c/program", O_RDONLY, 0, 0, 0)) != NULL);
  /* 4 bytes from the first writer and 3 from the one that appended. More than 7 would mean that
     old content had survived. */
  CHECK(hdfsRead(fs, reader, read, 100) == 7 && memcmp(read, "one two", 7) == 0);
  CHECK(hdfsCloseFile(fs, reader) == 0);

  CHECK(hdfsDisconnect(fs) == 0);
  return 0;
}
