/*
 * Loads the client library, starts it, and turns its callbacks into plain waits. load() has to
 * come first, since it fills the tables that everything else calls through; connect_to_cluster()
 * then leaves its handles in globals, and disconnect_from_tables() gives back those of the tables.
 * For each asynchronous call, expect() prepares a Wait, done() stores the status and posts, and
 * await() returns it.
 */
#include "testing/gateway/host.h"

#include <dlfcn.h>

GniRpcCalls* rpc;
GniFileClientCalls* files;
GniProxyCalls* proxy;
GniShmemCalls* pool;
GniQUONStatsCalls* stats;
GniPelqCalls* tables;
GniPelqBraskCalls* indexes;
const char** cluster_name;
uint64_t fs, connection, client, admin;
/* One for each thread, so calls made on different threads don't disturb each other's status. */
_Thread_local Wait last;

/* Hosts in other languages count words. */
#define WORD(table, member, index) \
  _Static_assert(offsetof(table, member) == (index) * sizeof(void*), #member)
/* With pointers of 8 bytes this is byte 48. A member inserted before it stops the build instead of
   shifting the calls. */
WORD(GniFileClientCalls, getFS, 6);
WORD(GniFileClientCalls, syncFileAndConfirm, 11);
WORD(GniFileClientCalls, createBucket, 14);
WORD(GniFileClientCalls, pathWalk, 20);
WORD(GniFileClientCalls, fetchFids, 27);
WORD(GniPelqCalls, pelqTableCreate, 13);
WORD(GniPelqCalls, pelqPutCreate, 20);
WORD(GniPelqCalls, pelqGetCreate, 29);
WORD(GniPelqCalls, pelqMultiGetCreate, 38);
WORD(GniPelqCalls, pelqScannerCreate, 47);
WORD(GniPelqCalls, pelqDeleteCreate, 60);
WORD(GniPelqCalls, pelqUpdateBucketVn, 68);
WORD(GniPelqBraskCalls, pelqBraskPutSend, 6);

void load(const char* path) {
  void* library = dlopen(path, RTLD_NOW);
  if (!library) fprintf(stderr, "%s\n", dlerror());
  CHECK(library);
  CHECK(rpc = dlsym(library, "gniRpcCalls"));
  CHECK(files = dlsym(library, "gniFileClientCalls"));
  CHECK(proxy = dlsym(library, "gniProxyCalls"));
  CHECK(pool = dlsym(library, "gniSharedMemoryCalls"));
  CHECK(stats = dlsym(library, "gniQUONStatsCalls"));
  CHECK(tables = dlsym(library, "gniPelqCalls"));
  CHECK(indexes = dlsym(library, "gniPelqBraskCalls"));
  CHECK(cluster_name = dlsym(library, "gni_ClusterName"));
  /* The name is read through its address, after initSecurity() has succeeded. */
  CHECK(rpc->initSecurity(false) == 0 && *cluster_name);
}

void connect_to_cluster(void) {
  CHECK(files->fsAsyncInit(4) == 0);
  CHECK(CALL(files->getFS, "Default", true, &fs) == 0);
  /* Set before the first call through these two tables. */
  tables->cgoCallback = indexes->cgoCallback = done;
  indexes->pelqBraskSetProcAsQuon();
  uint64_t same;
  CHECK(tables->pelqConnectionCreate(NULL, NULL, &connection, &same) == 0 && same == fs);
  CHECK(tables->pelqClientCreate(connection, &client) == 0);
  CHECK(tables->pelqAdminCreate(connection, &admin) == 0);
}

/* Goes in reverse order of creation, and waits for each callback before `last` is used again. */
void disconnect_from_tables(void) {
  CHECK(tables->pelqAdminDestroy(POINTER(admin), destroyed, expect(&last, NULL, NULL)) == 0);
  CHECK(await(&last) == 0);
  CHECK(tables->pelqClientDestroy(POINTER(client), destroyed, expect(&last, NULL, NULL)) == 0);
  CHECK(await(&last) == 0);
  CHECK(tables->pelqConnectionDestroy(POINTER(connection)) == 0);
}

/* Resets the semaphore and the text, so a Wait must not be reused while its callback is still to
   come. */
Wait* expect(Wait* wait, void (*then)(Wait*), const void* from) {
  sem_init(&wait->called, 0, 0);
  wait->then = then;
  wait->from = from;
  wait->text[0] = 0;
  wait->length = 0;
  return wait;
}

void done(void* arg, int status) {
  Wait* wait = arg;
  wait->status = status;
  if (wait->then) wait->then(wait);
  /* Posted last, because the waiter may reuse the Wait at once. */
  sem_post(&wait->called);
}

void destroyed(int32_t status, void* handle, void* wait) {
  (void)handle;
  done(wait, status);
}

void copy_reply(int length, uint8_t* bytes, void* arg) {
  Wait* wait = arg;
  /* Keeps a byte for the terminator: with 4000 bytes held, 95 of a further 200 are taken and the
     rest is dropped. */
  const size_t room = sizeof wait->text - 1 - wait->length;
  const size_t taken = (size_t)length < room ? (size_t)length : room;
  if (taken > 0) memcpy(wait->text + wait->length, bytes, taken);
  wait->text[wait->length += taken] = 0;
}

void copy_text(Wait* wait) {
  char* text = *(char* const*)wait->from;
  if (text) copy_reply((int)strlen(text), (uint8_t*)text, wait);
}

int await(Wait* wait) {
  /* A signal can interrupt sem_wait(), so it is tried again. */
  while (sem_wait(&wait->called) != 0) {
  }
  return wait->status;
}
