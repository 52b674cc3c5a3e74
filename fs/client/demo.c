/* Keeps a file in a cluster: connects, writes it, reads it back. */
#include <fcntl.h>
#include <hdfs.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

/* Goes through the usual round of the HDFS C interface on one thread: connect, open, write, close,
   open again, read, close. It does so first with a short text, then with 32 MiB, for which it
   prints the speed both ways. A call found to have failed ends the program here with status 1. */
static void Fail(const char* what) {
  perror(what);
  exit(1);
}

/* Seconds on a clock that is not set back; only differences between two calls mean anything. */
static double Now(void) {
  struct timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec + time.tv_nsec / 1e9;
}

int main(void) {
  hdfsFS fs = hdfsConnect("default", 0);
  if (!fs) Fail("hdfsConnect");
  printf("Connected to the default cluster.\n");

  const char* path = "/tmp/greeting";
  const char text[] = "hello, cluster\n";
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  if (!file) Fail("hdfsOpenFile");
  /* The close is checked too, as an error in storing the data may show up only there. */
  if (hdfsWrite(fs, file, text, strlen(text)) < 0 || hdfsCloseFile(fs, file)) Fail("hdfsWrite");
  printf("Wrote %s.\n", path);

  char back[100] = "";
  if (!(file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0))) Fail("hdfsOpenFile");
  /* One byte less than the buffer, which is zeroed, so the text always ends in a zero byte. */
  if (hdfsRead(fs, file, back, sizeof back - 1) < 0 || hdfsCloseFile(fs, file)) Fail("hdfsRead");
  printf("Read it back: %s", back);

  enum { kMiB = 1 << 20, kSize = 32 };
  char* buffer = malloc(kMiB);
  memset(buffer, 'x', kMiB);
  double start = Now();
  if (!(file = hdfsOpenFile(fs, "/tmp/large", O_WRONLY, 0, 0, 0))) Fail("hdfsOpenFile");
  for (int i = 0; i < kSize; i++) {
    if (hdfsWrite(fs, file, buffer, kMiB) != kMiB) Fail("hdfsWrite");
  }
  if (hdfsCloseFile(fs, file)) Fail("hdfsCloseFile");
  /* Taken after the close, so that the time includes whatever the close still had to send. */
  double written = Now();
  if (!(file = hdfsOpenFile(fs, "/tmp/large", O_RDONLY, 0, 0, 0))) Fail("hdfsOpenFile");
  long total = 0;
  for (tSize n; (n = hdfsRead(fs, file, buffer, kMiB)) != 0; total += n) {
    if (n < 0) Fail("hdfsRead");
  }
  if (hdfsCloseFile(fs, file)) Fail("hdfsCloseFile");
  double read = Now();
  free(buffer);
  printf("Wrote %d MiB at %.0f MiB/s and read %ld MiB at %.0f MiB/s.\n", kSize,
         kSize / (written - start), total / kMiB, kSize / (read - written));
  return hdfsDisconnect(fs) ? 1 : 0;
}
