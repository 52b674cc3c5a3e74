/* A C program that uses the library as any other would: everything that hdfs.h declares is called
 * at least once, and refuses what it should. */
#include <hdfs.h>
#include <pthread.h>
#include <pwd.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "testing/system/check.h"

/* 20 MiB, or 20971520 bytes. */
enum { kSize = 20 << 20 };

/* Goes through the ways to connect, each paired with a disconnect, then through the arguments that
   must fail. */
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
  char name[] = "default";
  hdfsBuilderSetNameNode(builder, name);
  *name = 0; /* it has been copied */
  hdfsBuilderSetNameNodePort(builder, 0);
  hdfsBuilderSetUserName(builder, "nobody");
  hdfsBuilderSetKerbTicketCachePath(builder, "/nowhere");
  CHECK(hdfsBuilderConfSetStr(builder, "key", "value") == 0);
  CHECK((fs = hdfsBuilderConnect(builder)) != NULL);
  /* The connection does not depend on the builder, which is freed while the connection is still
     open. */
  hdfsFreeBuilder(builder);
  CHECK(hdfsDisconnect(fs) == 0);

  CHECK(hdfsConnect(NULL, 0) == NULL && errno == EINVAL);
  CHECK(hdfsSetTicketAndKeyFile("/nowhere") != 0);
  REFUSED(hdfsDisconnect(NULL), EINVAL);
}

/* Needs both files open, the reader for reading only and the writer for writing only. None of
   these calls may succeed, and main closes both files normally afterwards. */
static void Refuse(hdfsFS fs, hdfsFile reader, hdfsFile writer) {
  char byte = 0;
  CHECK(hdfsOpenFile(NULL, "/a", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "other://a/b", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
  /* 100000 is not a multiple of 65536, and -65536 is one but negative. Both block sizes are
     refused, while 0 and 1 << 20 are accepted elsewhere in this program. */
  CHECK(hdfsOpenFile(fs, "/a", O_WRONLY, 0, 0, 100000) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "/a", O_WRONLY, 0, 0, -65536) == NULL && errno == EINVAL);
  CHECK(hdfsOpenFile(fs, "/missing", O_RDONLY, 0, 0, 0) == NULL && errno == ENOENT);
  /* A directory cannot be opened as a file, and the error is EINVAL here, not EISDIR. */
  CHECK(hdfsOpenFile(fs, "/tmp", O_RDONLY, 0, 0, 0) == NULL && errno == EINVAL);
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

/* Creates the file or replaces what it held, since it opens without O_APPEND. The text must go out
   in a single write. */
static void WriteFile(hdfsFS fs, const char* path, const char* text) {
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  CHECK(file);
  CHECK(hdfsWrite(fs, file, text, strlen(text)) == (tSize)strlen(text));
  CHECK(hdfsCloseFile(fs, file) == 0);
}

/* Returns 0 both for a file that cannot be opened and for one with another text. The buffer starts
   as zeros and ends the string for strcmp, so texts must be shorter than 100 bytes. */
static int Holds(hdfsFS fs, const char* path, const char* text) {
  char read[100] = {0};
  hdfsFile file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0);
  if (!file) return 0;
  CHECK(hdfsRead(fs, file, read, sizeof read) >= 0);
  CHECK(hdfsCloseFile(fs, file) == 0);
  return strcmp(read, text) == 0;
}

/* With the user's name in it. Lasts until the next call. */
static const char* Mine(const char* format) {
  static char path[100];
  snprintf(path, sizeof path, format, getpwuid(geteuid())->pw_name);
  return path;
}

/* The steps build on each other: relative names are resolved against the working directory set
   first, and each rename, link or delete expects the files that the steps before it left. */
static void Names(hdfsFS fs) {
  char directory[100];
  tSize nameSize = -1;
  /* The variable is replaced by the user's name, as the comparison with Mine shows. */
  CHECK(hdfsSetWorkingDirectory(fs, "/names/$USERNAME") == 0);
  CHECK(strcmp(hdfsGetWorkingDirectory(fs, directory, sizeof directory), Mine("/names/%s")) == 0);
  /* Double and trailing slashes do not matter, the missing parent is created too, and creating a
     directory that exists succeeds. */
  CHECK(hdfsCreateDirectory(fs, "d//e/") == 0 && hdfsCreateDirectory(fs, "d/e") == 0);
  /* nameSize starts at -1, so a value of 0 or more shows that the call has set it. */
  CHECK(hdfsCreateDirectory2(fs, Mine("/names/%s/d/f"), &nameSize) == 0 && nameSize >= 0);
  CHECK(hdfsCreateDirectoryInternal(fs, "/", NULL, 0700) == 0);
  CHECK(hdfsExists(fs, Mine("kivofs://any/names/%s/d/e")) == 0 && hdfsExists2(fs, "d/f") == 0);
  CHECK(hdfsExistsCommon(fs, "d", true) == 0);
  REFUSED(hdfsExists(fs, "d/missing"), ENOENT);
  REFUSED(hdfsExists2(fs, "d/missing"), ENOENT);

  /* Nothing is lost by a rename that fails, or that changes nothing. */
  WriteFile(fs, "one", "1");
  WriteFile(fs, "two", "2");
  /* Source and target are the same file in two spellings, which must neither fail nor remove it. */
  CHECK(hdfsRename(fs, "one", Mine("/names//%s/one")) == 0 && Holds(fs, "one", "1"));
  REFUSED(hdfsRename(fs, "missing", "one"), ENOENT);
  REFUSED(hdfsRename(fs, "missing", "missing"), ENOENT);
  CHECK(Holds(fs, "one", "1"));
  /* An existing target file is replaced: "two" held "2" and now holds "1". */
  CHECK(hdfsRename(fs, "one", "two") == 0 && Holds(fs, "two", "1"));
  REFUSED(hdfsExists(fs, "one"), ENOENT);
  /* When the target is a directory, the file moves into it under its own name. */
  CHECK(hdfsRename(fs, "two", "d/e/") == 0 && Holds(fs, "d/e/two", "1"));

  CHECK(hdfsCreateHardlink(fs, "d/e/two", "d/f") == 0 && Holds(fs, "d/f/two", "1"));
  /* Unlike a rename, a link does not replace an existing file. */
  REFUSED(hdfsCreateHardlink(fs, "d/e/two", "d/f/two"), EEXIST);
  REFUSED(hdfsCreateHardlink(fs, "d", "g"), EISDIR);

  REFUSED(hdfsDelete(fs, "d", 0), ENOTEMPTY);
  REFUSED(hdfsDelete(fs, "//", 1), EINVAL);
  REFUSED(hdfsDelete(fs, "d/..", 1), EINVAL);
  REFUSED(hdfsDelete(fs, "other://d", 1), EINVAL);
  /* Only one of the two links goes, and the content stays readable through the other. */
  CHECK(hdfsDelete(fs, "d/f/two", 0) == 0 && Holds(fs, "d/e/two", "1"));
  CHECK(hdfsDelete(fs, "d//", 1) == 0);
  REFUSED(hdfsDelete(fs, "d", 1), ENOENT);

  REFUSED(hdfsRename(fs, "", "a"), EINVAL);
  REFUSED(hdfsSetWorkingDirectory(fs, ""), EINVAL);
  CHECK(hdfsGetWorkingDirectory(fs, NULL, 1) == NULL && errno == EINVAL);
  REFUSED(hdfsCopy(fs, "a", fs, "b"), EOPNOTSUPP);
  REFUSED(hdfsMove(fs, "a", fs, "b"), EOPNOTSUPP);
  REFUSED(hdfsSetReplication(fs, "a", 3), EOPNOTSUPP);
}

static void Information(hdfsFS fs) {
  int count = -1;
  CHECK(hdfsCreateDirectory(fs, "/info/a") == 0);
  /* An empty directory gives a list that is not null and a count of 0, so that null can stand for
     an error. */
  hdfsFileInfo* list = hdfsListDirectory(fs, "/info/a", &count);
  CHECK(list && count == 0);
  hdfsFreeFileInfo(list, count);
  WriteFile(fs, "/info/b", "hello");
  list = hdfsListDirectory(fs, "/info", &count);
  CHECK(list && count == 2);
  CHECK(strcmp(list[0].mName, "/info/a") == 0 && list[0].mKind == kObjectKindDirectory);
  CHECK(strcmp(list[1].mName, "/info/b") == 0 && list[1].mKind == kObjectKindFile);
  hdfsFreeFileInfo(list, count);
  /* A failed listing also sets the count, which was 2 from the call before, to 0. */
  CHECK(hdfsListDirectory(fs, "/missing", &count) == NULL && errno == ENOENT && count == 0);

  /* The bits for the file type are accepted along with the mode, and the mode reads back as 0640. */
  CHECK(hdfsChmod(fs, "/info/b", (short)(S_IFREG | 0640)) == 0);
  const char* owner = geteuid() == 0 ? "daemon" : Mine("%s"); /* only root can use another's */
  CHECK(hdfsChown(fs, "/info/b", owner, NULL) == 0);
  /* -1 leaves the owner as it was, and group 0 shows up below as "root". */
  CHECK(hdfsChown2(fs, "/info/b", -1, 0) == 0);
  /* One of the two times may be 0, but both at once are refused further down. */
  CHECK(hdfsUtime(fs, "/info/b", 1234, 0) == 0);
  CHECK(hdfsUtimeMillis(fs, "/info/b", 0, 1999) == 0);
  /* Success is 1 here and not 0. Five bytes cut to four leave "hell". */
  CHECK(hdfsTruncateFile(fs, "/info/b", 4) == 1 && Holds(fs, "/info/b", "hell"));
  /* Sets the times once more after the truncation, so that the values checked below are known. */
  CHECK(hdfsUtime(fs, "/info/b", 1234, 1) == 0);
  hdfsFileInfo* info = hdfsGetPathInfo(fs, "/info/b");
  CHECK(info && strcmp(info->mName, "/info/b") == 0 && info->mSize == 4);
  CHECK(strcmp(info->mOwner, owner) == 0 && strcmp(info->mGroup, "root") == 0);
  CHECK(info->mPermissions == 0640 && info->mLastMod == 1234 && info->mLastAccess == 1);
  hdfsFreeFileInfo(info, 1);

  REFUSED(hdfsChown(fs, "/info/b", "no such user", NULL), EINVAL);
  REFUSED(hdfsChown(fs, "/info/b", NULL, NULL), EINVAL);
  REFUSED(hdfsChmod(fs, "/info/b", -1), EINVAL);
  REFUSED(hdfsUtime(fs, "/info/b", 0, 0), EINVAL);
  /* The file has 4 bytes by now, and truncating cannot make it longer. */
  REFUSED(hdfsTruncateFile(fs, "/info/b", 5), EPERM);
  REFUSED(hdfsTruncateFile(fs, "/info", 0), EISDIR);
  REFUSED(hdfsTruncateFile(NULL, "/info", 0), EBADF);
  hdfsFile open = hdfsOpenFile(fs, "/info/b", O_RDONLY, 0, 0, 0);
  CHECK(open);
  /* An open handle blocks truncation, even if it only reads. */
  REFUSED(hdfsTruncateFile(fs, "/info/b", 0), EBUSY);
  CHECK(hdfsCloseFile(fs, open) == 0);

  char*** hosts = hdfsGetHosts(fs, "/info/b", 0, 100);
  /* The outer list ends with a null pointer, and this small file has a single entry with at least
     one host. */
  CHECK(hosts && hosts[0] && hosts[0][0] && !hosts[1]);
  hdfsFreeHosts(hosts);
  /* Offset 4 is the end of the 4 bytes, so no data starts there. */
  CHECK(hdfsGetHosts(fs, "/info/b", 4, 1) == NULL && errno == EINVAL);
  CHECK(hdfsGetHosts(fs, "/info/b", -1, 1) == NULL && errno == EINVAL);

  CHECK(hdfsGetDefaultBlockSize(fs) == 256 << 20);
  CHECK(hdfsGetDefaultBlockSizeAtPath(fs, "/info/no/such") > 0);
  CHECK(hdfsGetDefaultBlockSizeAtPath(fs, "/nowhere") == 256 << 20);
  CHECK(hdfsGetCapacity(fs) > 0 && hdfsGetUsed(fs) >= 0);
  CHECK(hdfsGetNameContainerSizeBytes(fs, "/info/b") > 0);
  /* A missing path gives 0 here rather than a negative result. */
  CHECK(hdfsGetNameContainerSizeBytes(fs, "/missing") == 0);
  char* volume = hdfsGetVolumeName(fs, 10);
  CHECK(volume && *volume);
  free(volume);
  CHECK(hdfsGetVolumeName(fs, 4711) == NULL);

  /* Four bytes for the value and one that stays zero, because hdfsGetXattr is given room for four
     only and strcmp needs an end. */
  char value[5] = "old";
  CHECK(hdfsSetXattr(fs, "/info/b", "user.color", 10, "blue", 4) == 0);
  /* With no buffer and size 0 the call only tells the length of the value. */
  CHECK(hdfsGetXattr(fs, "/info/b", "user.color", NULL, 0) == 4);
  REFUSED(hdfsGetXattr(fs, "/info/b", "user.color", value, 3), ERANGE);
  CHECK(hdfsGetXattr(fs, "/info/b", "user.color", value, 4) == 4 && !strcmp(value, "blue"));
  REFUSED(hdfsSetXattr(fs, "/info/b", "color", 5, "blue", 4), EINVAL);
  /* sizeof counts the closing zero byte, so the name has 11 bytes instead of 10 and is refused. */
  REFUSED(hdfsSetXattr(fs, "/info/b", "user.color", sizeof "user.color", "blue", 4), EINVAL);
  REFUSED(hdfsSetXattr(fs, "/info/b", "user.color", 10, "blue", -4), EINVAL);
  REFUSED(hdfsGetXattr(fs, "/info/b", NULL, NULL, 0), EINVAL);
}

static void Aces(hdfsFS fs) {
  char buffer[100];
  hdfsFileAces aces = {.readAce = "u:root | g:root", .lookupAce = "p"};
  hdfsFileAces found = {0};
  CHECK(hdfsCreateDirectory(fs, "/aces/below") == 0);
  CHECK(hdfsGetAces(fs, "/aces", buffer, sizeof buffer, &found) == 0 && !found.readAce);
  CHECK(hdfsSetAces(fs, "/aces", &aces, 1, 0) == 0);
  /* Set without the last flag, the rules stay on /aces and do not reach the directory below. */
  CHECK(hdfsGetAces(fs, "/aces/below", buffer, sizeof buffer, &found) == 0 && !found.readAce);

  /* The texts and 10 bytes more for each just fit. */
  CHECK(hdfsGetAces(fs, "/aces", buffer, 17 + 1 + 19, &found) == ERANGE && !found.readAce);
  /* The read rule comes back in parentheses with 17 characters and the lookup rule has 1, so with
     10 more for each, 38 bytes are enough and 37 are not. */
  CHECK(hdfsGetAces(fs, "/aces", buffer, 17 + 1 + 20, &found) == 0);
  CHECK(found.readAce == buffer && strcmp(found.readAce, "(u:root | g:root)") == 0);
  /* The results point into the caller's buffer and are valid only as long as it is. The second
     text starts 5 bytes after the 17 of the first. */
  CHECK(found.lookupAce == buffer + 17 + 5 && strcmp(found.lookupAce, "p") == 0);
  CHECK(!found.writeAce);

  hdfsFileAces more = {.readAce = "r:ops"};
  /* Only the read rule is given. The directory below then has it together with the lookup rule
     "p", which until now only /aces had. */
  CHECK(hdfsSetAces(fs, "/aces", &more, 0, 1) == 0);
  CHECK(hdfsGetAces(fs, "/aces/below", buffer, sizeof buffer, &found) == 0);
  CHECK(strcmp(found.readAce, "r:ops") == 0 && strcmp(found.lookupAce, "p") == 0);

  CHECK(hdfsDeleteAces(fs, "/aces/below") == 0);
  found = (hdfsFileAces){0};
  CHECK(hdfsGetAces(fs, "/aces/below", buffer, sizeof buffer, &found) == 0 && !found.readAce);
  REFUSED(hdfsDeleteAces(fs, "/missing"), ENOENT);
  aces.readAce = "u:root |";
  /* These functions return the error number itself, and errno is set as well. The expression is
     refused because nothing follows its last operator. */
  CHECK(hdfsSetAces(fs, "/aces", &aces, 1, 0) == EINVAL && errno == EINVAL);
  CHECK(hdfsSetAces(fs, "/aces", &found, 1, 0) == EINVAL);
  CHECK(hdfsSetAces(NULL, "/aces", &more, 1, 0) == EBADF);
  CHECK(hdfsGetAces(fs, "/aces", buffer, 0, &found) == EINVAL);
}

static void Fids(hdfsFS fs) {
  char path[4096];
  /* These three numbers name the root directory, and the text form below accepts the same numbers
     with a slash at the end. */
  CHECK(hdfsGetPathFromFid2(fs, 2049, 16, 2, path) == 0 && strcmp(path, "/") == 0);
  CHECK(hdfsGetPathFromFidStr(fs, "2049.16.2/", path) == 0 && strcmp(path, "/") == 0);
  /* A well-formed id that leads to no file is reported as ESTALE, while the text with a number
     missing is EINVAL. */
  CHECK(hdfsGetPathFromFid2(fs, 2049, 16, 3, path) == ESTALE);
  REFUSED(hdfsGetPathFromFidStr(fs, "2049.16", path), EINVAL);
  REFUSED(hdfsGetPathFromFid2(NULL, 2049, 16, 2, path), EBADF);
  CHECK(hdfsGetIndexNameFromFids(fs, 2049, 16, 2, 2049, 17, 2, path) != 0);
}

static void Settings(hdfsFS fs) {
  CHECK(hdfsSetRpcTimeout(60) == 0);
  REFUSED(hdfsSetRpcTimeout(0), EINVAL);
  /* Each call returns the number set before it: first the 4 from the start of main, then 8. The
     second call restores 4. */
  CHECK(hdfsSetThreads(8) == 4 && hdfsSetThreads(4) == 8);
  REFUSED(hdfsSetThreads(0), EINVAL);
  CHECK(updateDivaInfo(fs) == 0 && divaInfoFileModTime(fs) >= 0);
  REFUSED(updateDivaInfo(NULL), EBADF);
  markAsHostStats(fs);
}

/* What the parent's threads hold looks lost in a child: the leak checker asks this. */
static int isChild = 0;
__attribute__((visibility("default"))) int __lsan_is_turned_off(void);
/* LeakSanitizer calls this function by name if the program defines it, and skips its check when
   the result is not 0. The default visibility lets its runtime find it. */
int __lsan_is_turned_off(void) { return isChild; }

/* A child can do nothing, and harms nothing. */
static void Fork(hdfsFS fs) {
  hdfsFile file = hdfsOpenFile(fs, "/tmp/c/parents", O_WRONLY, 0, 0, 0);
  CHECK(file);
  /* The write is still open in the parent when the child is made, so the child inherits a file
     with work under way. */
  CHECK(hdfsWrite(fs, file, "mine", 4) == 4);
  const pid_t child = fork();
  if (child == 0) {
    isChild = 1;
    REFUSED(hdfsWrite(fs, file, "child", 5), ENOTCONN);
    REFUSED(hdfsCloseFile(fs, file), ENOTCONN);
    REFUSED(hdfsExists(fs, "/"), ENOTCONN);
    REFUSED(hdfsDisconnect(fs), ENOTCONN);
    CHECK(hdfsConnect("default", 0) == NULL && errno == ENOTCONN);
    /* Leaves through exit rather than _exit, so the exit handlers run in the child as well and
       must not disturb the parent's file. */
    exit(0);
  }
  int status;
  /* A failed check in the child reaches the parent as a status other than 0. */
  CHECK(waitpid(child, &status, 0) == child && status == 0);
  CHECK(hdfsCloseFile(fs, file) == 0);
  CHECK(Holds(fs, "/tmp/c/parents", "mine"));
}

/* Has no way out but cancellation. It needs /info/b, so Information must have run before. */
static void* ChangeForEver(void* fs) {
  for (;;) CHECK(hdfsChmod(fs, "/info/b", 0640) == 0);
}

/* A thread may be cancelled wherever it is, and ends soon. */
static void Cancel(hdfsFS fs) {
  for (int i = 0; i < 100; ++i) {
    pthread_t thread;
    void* result;
    CHECK(pthread_create(&thread, NULL, ChangeForEver, fs) == 0);
    /* The delay grows from 0 to 9900 microseconds, so that the cancellations strike at different
       points of the call. */
    usleep(i * 100);
    CHECK(pthread_cancel(thread) == 0 && pthread_join(thread, &result) == 0);
    CHECK(result == PTHREAD_CANCELED);
  }
}

/* The hdfsFS opened here is shared by all the steps after Connect, so each also shows that the one
   before left it usable. Cancel relies on a file from Information. */
int main(void) {
  /* Comes before any connection. The result is 0 because no number was set yet, and Settings later
     expects this 4 back. */
  CHECK(hdfsSetThreads(4) == 0);
  Connect();
  hdfsFS fs = hdfsConnect("default", 0);
  CHECK(fs);
  Names(fs);
  Information(fs);
  Aces(fs);
  Fids(fs);
  Settings(fs);
  Cancel(fs);
  Fork(fs);

  char* written = malloc(kSize);
  char* read = malloc(kSize);
  /* The product wraps around in 32 bits and the shift picks bits from its middle, so neighbouring
     bytes differ: byte 0 is 0 and byte 1 is 187. Data put in the wrong place would show in the
     comparison. */
  for (int i = 0; i < kSize; ++i) written[i] = (char)(i * 2654435761u >> 13);
  hdfsFile writer = hdfsOpenFile(fs, "/tmp/c/program", O_WRONLY, 0, 0, 1 << 20);
  CHECK(writer);
  /* Forty writes of 512 KiB each. */
  for (int at = 0; at < kSize; at += 1 << 19) {
    CHECK(hdfsWrite(fs, writer, written + at, 1 << 19) == 1 << 19);
  }
  CHECK(hdfsTell(fs, writer) == kSize);
  /* Changes bytes far behind the current position. The copy in memory gets the same change, or the
     comparison below would fail. */
  CHECK(hdfsPwrite(fs, writer, 100, "hello", 5) == 5);
  memcpy(written + 100, "hello", 5);
  /* The writer stays open while the reader looks at the file, so the data must be flushed before. */
  CHECK(hdfsFlush(fs, writer) == 0);

  /* In odd pieces, so that they cross every kind of border. */
  hdfsFile reader = hdfsOpenFile(fs, "kivofs:///tmp//c/program/", O_RDONLY, 0, 0, 0);
  CHECK(reader);
  CHECK(hdfsAvailable(fs, reader) == kSize);
  int done = 0;
  /* 77777 does not divide the size: after 269 full pieces 49507 bytes are left. A result of 0
     marks the end of the file. */
  for (tSize got; (got = hdfsRead(fs, reader, read + done, 77777)) != 0; done += got) {
    CHECK(got > 0);
  }
  CHECK(done == kSize && memcmp(read, written, kSize) == 0);
  CHECK(hdfsSeek(fs, reader, 5000) == 0 && hdfsRead(fs, reader, read, 100) == 100);
  CHECK(memcmp(read, written + 5000, 100) == 0);
  /* Only 10 bytes are left there, so fewer come back than asked for. The position stays at 5100,
     where the seek and the read of 100 bytes had left it. */
  CHECK(hdfsPread(fs, reader, kSize - 10, read, 100) == 10);
  CHECK(hdfsTell(fs, reader) == 5100);

  struct hdfsReadStatistics* statistics;
  CHECK(hdfsFileGetReadStatistics(reader, &statistics) == 0);
  CHECK(hdfsReadStatisticsGetRemoteBytesRead(statistics) == 0);
  hdfsFileFreeReadStatistics(statistics);

  Refuse(fs, reader, writer);
  CHECK(hdfsCloseFile(fs, writer) == 0);
  CHECK(hdfsCloseFile(fs, reader) == 0);

  /* What is there stays only for those who append. */
  tSize nameSize = -1;
  /* Opening without O_APPEND drops the 20 MiB from before, and the final read finds only the 4 and
     3 bytes written from here on. */
  CHECK((writer = hdfsOpenFile2(fs, "/tmp/c/program", O_WRONLY, 0, 0, 0, &nameSize)) != NULL);
  CHECK(hdfsWrite(fs, writer, "one ", 4) == 4 && hdfsCloseFile(fs, writer) == 0);
  CHECK((writer = hdfsOpenFile(fs, "/tmp/c/program", O_WRONLY | O_APPEND, 0, 0, 0)) != NULL);
  CHECK(hdfsWrite(fs, writer, "two", 3) == 3 && hdfsCloseFile(fs, writer) == 0);
  CHECK((reader = hdfsOpenFile(fs, "/tmp/c/program", O_RDONLY, 0, 0, 0)) != NULL);
  CHECK(hdfsRead(fs, reader, read, 100) == 7 && memcmp(read, "one two", 7) == 0);
  CHECK(hdfsCloseFile(fs, reader) == 0);

  free(written);
  free(read);
  CHECK(hdfsDisconnect(fs) == 0);
  return 0;
}
