// Copies a file of the default cluster to the standard output.
#include <fcntl.h>
#include <stdio.h>

#include "hdfs.h"

int main(int argc, char** argv) {
  static char piece[100000];
  hdfsFS fs = hdfsConnect("default", 0);
  hdfsFile file = fs && argc == 2 ? hdfsOpenFile(fs, argv[1], O_RDONLY, 0, 0, 0) : NULL;
  if (!file) return 1;
  tSize got;
  while ((got = hdfsRead(fs, file, piece, sizeof piece)) > 0) fwrite(piece, 1, got, stdout);
  return got != 0 || hdfsCloseFile(fs, file) != 0 || hdfsDisconnect(fs) != 0;
}
