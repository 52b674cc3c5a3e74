/* How the C programs check what they get. */
#pragma once

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>

/* The loop makes it one statement, usable before an else. */
#define CHECK(what)                                                              \
  do {                                                                           \
    if (!(what)) {                                                               \
      fprintf(stderr, "line %d: %s failed, errno %d\n", __LINE__, #what, errno); \
      exit(1);                                                                   \
    }                                                                            \
  } while (0)
/* Clearing errno first keeps an older value from passing for the code of this refusal. The
   expression is evaluated once, and only -1 counts as refused. */
#define REFUSED(what, code) \
  do {                      \
    errno = 0;              \
    CHECK((what) == -1);    \
    CHECK(errno == (code)); \
  } while (0)
