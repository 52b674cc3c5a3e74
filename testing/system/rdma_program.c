/* For each line of its input, writes a file in uneven pieces, changes it here and there, compares
 * what it reads with a model, and prints "done". */
#include <hdfs.h>
#include <string.h>

#include "testing/system/check.h"

enum { kSize = 700001, kLongest = 150000 };

static char model[kSize], got[kSize];

/* Stretches that shrink when compressed, and stretches that don't. */
static void Fill(int at, int size) {
  const int same = rand();
  for (int i = at; i < at + size; ++i) model[i] = (char)(i / 20000 % 3 ? same + i / 64 : rand());
}

static int SizeFrom(int at) {
  const int size = 1 + rand() % kLongest;
  return size < kSize - at ? size : kSize - at;
}

static void Round(hdfsFS fs) {
  hdfsFile file = hdfsOpenFile(fs, "/file", O_WRONLY, 0, 0, 0);
  CHECK(file);
  Fill(0, kSize);
  for (int at = 0, size; at < kSize; at += size) {
    size = SizeFrom(at);
    CHECK(hdfsWrite(fs, file, model + at, size) == size);
  }
  for (int i = 0; i < 4; ++i) {
    const int at = rand() % kSize, size = SizeFrom(at);
    Fill(at, size);
    CHECK(hdfsPwrite(fs, file, at, model + at, size) == size);
  }
  CHECK(hdfsCloseFile(fs, file) == 0);

  CHECK((file = hdfsOpenFile(fs, "/file", O_RDONLY, 0, 0, 0)) != NULL);
  for (int i = 0; i < 4; ++i) {
    const int at = rand() % kSize, size = SizeFrom(at);
    CHECK(hdfsPread(fs, file, at, got, size) == size && memcmp(got, model + at, size) == 0);
  }
  for (int at = 0, size; at < kSize; at += size) {
    CHECK((size = hdfsRead(fs, file, got + at, SizeFrom(at))) > 0);
  }
  CHECK(memcmp(got, model, kSize) == 0);
  CHECK(hdfsCloseFile(fs, file) == 0);
}

int main(void) {
  hdfsFS fs = hdfsConnect("default", 0);
  CHECK(fs);
  for (char line[16]; fgets(line, sizeof line, stdin);) {
    Round(fs);
    puts("done");
    fflush(stdout);
  }
  CHECK(hdfsDisconnect(fs) == 0);
  return 0;
}
