/* What any host of the gateway does: finds the tables, starts, and waits for callbacks. */
#pragma once

#include <semaphore.h>
#include <string.h>

#include "include/kivo/gni.h"
#include "testing/system/check.h"

enum { kPage = 128 << 10 };

extern GniRpcCalls* rpc;
extern GniFileClientCalls* files;
extern GniProxyCalls* proxy;
extern GniShmemCalls* pool;
extern GniQUONStatsCalls* stats;
extern GniPelqCalls* tables;
extern GniPelqBraskCalls* indexes;
extern const char** cluster_name;
extern uint64_t fs, connection, client, admin;

void load(const char* library);
void connect_to_cluster(void);
void disconnect_from_tables(void);

/* One callback to come. `then` runs inside it. */
typedef struct Wait {
  sem_t called;
  int status;
  void (*then)(struct Wait*);
  const void* from;
  char text[4096]; /* what was copied there */
  size_t length;
} Wait;

Wait* expect(Wait* wait, void (*then)(Wait*), const void* from);
void done(void* wait, int status);
void destroyed(int32_t status, void* handle, void* wait);
void copy_reply(int length, uint8_t* bytes, void* wait);
void copy_text(Wait* wait); /* `from` is a char** */
int await(Wait* wait);

/* The status of an entry, whose last two arguments are left out. */
extern _Thread_local Wait last;
#define CALL(entry, ...) (entry(__VA_ARGS__, done, expect(&last, NULL, NULL)), await(&last))
#define CALL_THEN(then, from, entry, ...) \
  (entry(__VA_ARGS__, done, expect(&last, then, from)), await(&last))

#define BYTES(text) (&(struct iovec){(void*)(text), strlen(text)})
#define POINTER(handle) ((void*)(uintptr_t)(handle))
