/* conf_program CODE: asks for a setting from two threads, and expects that code. */
#include <pthread.h>
#include <stdlib.h>
#include <string.h>

#include "hdfs.h"

static int expected;

static void* Ask(void* unused) {
  char* value = NULL;
  if (hdfsConfGetStr("colour", &value) != expected) exit(1);
  if (expected == 0 ? strcmp(value, "green") != 0 : errno != expected) exit(2);
  hdfsConfStrFree(value);
  return unused;
}

int main(int argc, char** argv) {
  pthread_t first;
  expected = argc > 1 ? atoi(argv[1]) : 0;
  /* The VM outlives the thread that has started it. */
  if (pthread_create(&first, NULL, Ask, NULL) != 0 || pthread_join(first, NULL) != 0) return 3;
  Ask(NULL);
  return 0;
}
