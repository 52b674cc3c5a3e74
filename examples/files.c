/* Keeps files in a cluster, and tells what each step took. */
#include <hdfs.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* Runs through calls of the hdfs interface in a fixed order: connect, make a directory, write and
   check a large file, rename, link, list and delete. Each step ends in Done, which prints the time
   since it was last called or, on failure, the reason, and then leaves the program, so no step
   follows a failed one. Writer and reader agree through Fill, which makes the same MiB again from
   its number. */
enum { kMiB = 1 << 20, kFileMiB = 256 };

static double Now(void) {
  struct timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec + time.tv_nsec / 1e9;
}

/* Ends a step: says how long it took since the last one, or why it failed. */
static void Done(int ok, const char* step) {
  static double before;
  if (!ok) {
    /* Reads errno, so Done has to follow the failed call with nothing in between that could change
       it. */
    perror(step);
    exit(1);
  }
  double now = Now();
  if (before > 0) printf("%-52s %8.2f ms\n", step, (now - before) * 1000);
  /* Takes the time again, so that printing isn't charged to the next step. */
  before = Now();
}

static void Progress(const char* what, int mib) {
  if (!isatty(STDOUT_FILENO)) return;
  printf("%s: %d of %d MiB\r", what, mib, kFileMiB);
  fflush(stdout);
}

/* Every MiB of the file is another one. */
static void Fill(uint32_t* words, int mib) {
  /* The multiplier is odd, so different sums give different words modulo 2^32. Word 5 of MiB 0 and
     of MiB 1 come from 5 and 6, so MiBs that changed places are noticed. */
  for (uint32_t i = 0; i < kMiB / 4; ++i) words[i] = (i + mib) * 2654435761u;
}

static void WriteLargeFile(hdfsFS fs, const char* path, uint32_t* buffer) {
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  if (!file) Done(0, "hdfsOpenFile");
  for (int mib = 0; mib < kFileMiB; ++mib) {
    Fill(buffer, mib);
    if (hdfsWrite(fs, file, buffer, kMiB) != kMiB) Done(0, "hdfsWrite");
    if (mib % 16 == 15) Progress("Writing", mib + 1);
  }
  /* An error in storing may show only on closing, so this result counts as much as that of a
     write. */
  if (hdfsCloseFile(fs, file) != 0) Done(0, "hdfsCloseFile");
}

static void CompareLargeFile(hdfsFS fs, const char* path, uint32_t* buffer, uint32_t* expected) {
  hdfsFile file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0);
  if (!file) Done(0, "hdfsOpenFile");
  for (int mib = 0; mib < kFileMiB; ++mib) {
    if (hdfsRead(fs, file, buffer, kMiB) != kMiB) Done(0, "hdfsRead");
    Fill(expected, mib);
    if (memcmp(buffer, expected, kMiB) != 0) {
      fprintf(stderr, "\nMiB %d is not what was written\n", mib);
      exit(1);
    }
    if (mib % 16 == 15) Progress("Reading", mib + 1);
  }
  if (hdfsCloseFile(fs, file) != 0) Done(0, "hdfsCloseFile");
}

int main(void) {
  uint32_t* buffer = malloc(kMiB);
  uint32_t* expected = malloc(kMiB);
  if (!buffer || !expected) return 1;

  /* Starts the clock: before is still 0, so nothing is printed. */
  Done(1, "");
  hdfsFS fs = hdfsConnect("default", 0);
  Done(fs != NULL, "Connect to the default cluster");
  Done(hdfsCreateDirectory(fs, "/demo/files") == 0, "Make the directory /demo/files");
  WriteLargeFile(fs, "/demo/files/large", buffer);
  Done(1, "Write a file of 256 MiB");
  CompareLargeFile(fs, "/demo/files/large", buffer, expected);
  Done(1, "Read it back and compare every byte");
  Done(hdfsRename(fs, "/demo/files/large", "/demo/files/moved") == 0, "Rename it");
  Done(hdfsCreateHardlink(fs, "/demo/files/moved", "/demo/files/linked") == 0, "Link it");
  Done(hdfsChmod(fs, "/demo/files/moved", 0640) == 0, "Change its rights");

  int count;
  hdfsFileInfo* files = hdfsListDirectory(fs, "/demo/files", &count);
  if (!files) Done(0, "hdfsListDirectory");
  for (int i = 0; i < count; ++i) {
    printf("    %c %o %s %s %lld %s\n", files[i].mKind, (unsigned)files[i].mPermissions,
           files[i].mOwner, files[i].mGroup, (long long)files[i].mSize, files[i].mName);
  }
  hdfsFreeFileInfo(files, count);
  Done(1, "List the directory");

  /* The 1 makes it recursive, so anything else under /demo goes too. */
  Done(hdfsDelete(fs, "/demo", 1) == 0, "Remove all");
  Done(hdfsDisconnect(fs) == 0, "Disconnect");
  free(buffer);
  free(expected);
  return 0;
}
