/* An object store's gateway, as far as tests need one. It links nothing of ours.
 *
 *   gateway LIBRARY life PORT   an account from its creation to its end; PORT is this node's index
 *   gateway LIBRARY threads     objects come and go side by side, in the bucket /b
 *   gateway LIBRARY memory COUNT   so many do; tells the resident pages after a tenth, and after
 * all gateway LIBRARY admin       makes and removes what its input says, and tells each status
 *   gateway LIBRARY refused     an upload that the servers refuse
 *   gateway LIBRARY serve PORT TAKEN         answers one call; somebody has the other port
 *   gateway LIBRARY ask PORT SECURE STATUS   makes that call
 */
#include <fcntl.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include "testing/gateway/host.h"

enum { kRegular = 1, kFilelet = 6, kObject = 9, kUncompressed = 31, kChunk = 4 * kPage };
/* kAccount comes back as the 7 in the path that life walks. kProgram must be the same for serve
   and ask, which run as separate processes. */
enum { kRootContainer = 2049, kAccount = 7, kProgram = 600 };

/* The account and bucket calls leave their error text here; make_bucket copies it to last.text,
   where life looks into it. */
static char* error;

/* ---- Objects */

static uint8_t byte_at(unsigned seed, size_t offset) { return seed + offset * 7 + offset / 8191; }

/* ENOMEM means that the pages are lent out at the moment. Other threads' writes give theirs back,
   so waiting a millisecond and asking again gets one in time. */
static uint64_t take_page(void) {
  uint64_t page;
  int given;
  while (CALL(pool->getSharedMemPages, 1, &page, &given) == ENOMEM) usleep(1000);
  return page;
}

/* Asks for 1024 pages at once and expects as many as the pool has, which comes true only when no
   upload still holds one. A pool of more than 1024 pages would fail the check. */
static void check_all_pages_are_back(void) {
  uint64_t base, size, pages[1024];
  int given;
  pool->getSharedMemInfo(&base, &size);
  CHECK(CALL(pool->getSharedMemPages, 1024, pages, &given) == 0 && given == (int)(size / kPage));
  pool->freeSharedMemPages(given, pages);
}

/* Does not wait for the writes. The bytes are those of an object from `first` on. */
static uint64_t start_upload(uint32_t cid, int type, unsigned seed, size_t first, size_t size,
                             GniFid* fid) {
  uint64_t fh, snap;
  /* The chunk index tells where the file will stand in a larger object: a filelet whose bytes
     start at kChunk gets 1, a whole object 0. */
  CHECK(CALL(files->createDanglingFid, fs, cid, NULL, type, kObject, kUncompressed, first / kChunk,
             kChunk, fid, &snap) == 0);
  CHECK(CALL(files->openFid, fs, fid, O_WRONLY, &fh, NULL) == 0);
  /* The offset `at` counts within this file while byte_at counts within the object, so a second
     part is written from 0 with the bytes of kChunk onwards. With size 0 no page is taken and the
     file stays empty, as life needs for the object it stitches. The page is not freed here; it
     goes along with the write. */
  for (size_t at = 0; at < size; at += kPage) {
    const struct iovec page = {POINTER(take_page()), size - at < kPage ? size - at : kPage};
    for (size_t i = 0; i < page.iov_len; ++i)
      ((uint8_t*)page.iov_base)[i] = byte_at(seed, first + at + i);
    ssize_t written;
    CHECK(CALL(files->fileWrite, fh, &page, 1, at, &written, false) == 0);
    CHECK(written == (ssize_t)page.iov_len);
  }
  return fh;
}

/* Syncs twice, by the open handle and then by the fid with its parent, and requires that both
   succeed or both fail. The size is compared only after success, so a caller that expects an error
   can pass any. Returns the first sync's error. */
static int confirm(uint64_t fh, const GniFid* fid, size_t expected) {
  const GniFid parent = {fid->cid, 16, 2};
  uint64_t lblocks, nblocks, mtime, size = 0;
  int err = CALL(files->syncFileAndConfirm, fh, NULL, NULL, 0, &lblocks, &nblocks, &mtime, &size);
  CHECK(err != 0 || size == expected);
  const int second =
      CALL(files->syncFileAndConfirm, fs, fid, &parent, 0, &lblocks, &nblocks, &mtime, &size);
  CHECK((err == 0) == (second == 0));
  return err;
}

/* The close waits for the sync. */
static void sync_and_close(uint64_t fh) {
  Wait synced;
  uint64_t lblocks, nblocks, mtime, size;
  files->syncFileAndConfirm(fh, NULL, NULL, 0, &lblocks, &nblocks, &mtime, &size, done,
                            expect(&synced, NULL, NULL));
  CHECK(CALL(files->fileClose, fh) == 0);
  /* sem_trywait does not block: it succeeds only if the sync's callback ran before the close was
     over. */
  CHECK(sem_trywait(&synced.called) == 0 && synced.status == 0);
}

static GniFid upload(uint32_t cid, unsigned seed, size_t size) {
  GniFid fid;
  const uint64_t fh = start_upload(cid, kRegular, seed, 0, size, &fid);
  CHECK(confirm(fh, &fid, size) == 0);
  sync_and_close(fh);
  return fid;
}

static void check_object(const GniFid* fid, unsigned seed, size_t size) {
  uint64_t fh, lblocks, nblocks, mtime, told;
  CHECK(CALL(files->openFid, fs, fid, O_RDONLY, &fh, NULL) == 0);
  CHECK(CALL(files->statFid, fh, NULL, &lblocks, &nblocks, &mtime, &told) == 0 && told == size);
  uint8_t* bytes = malloc(size + 1);
  ssize_t got;
  /* Asks for one byte more than the object should have, so that a longer one shows as a wrong
     count and not as a match of its first bytes. */
  CHECK(CALL(files->fileRead, fh, (&(struct iovec){bytes, size + 1}), 1, 0, &got) == 0);
  CHECK(got == (ssize_t)size);
  for (size_t i = 0; i < size; ++i) CHECK(bytes[i] == byte_at(seed, i));
  free(bytes);
  CHECK(CALL(files->fileClose, fh) == 0);
}

/* ---- Rows */

/* "key=value,value;key=;" */
static void copy_rows(Wait* wait) {
  /* Runs in the request's callback and leaves the rows as text, so that a check is one strcmp: row
     a with the cells new and old becomes "a=new,old;". A row without cells has no '=', which
     find_object uses. */
  const GniPelqResultsWA* record = wait->from;
  for (int i = 0; i < record->numResults; ++i) {
    const PelqResult* row = &record->results[i];
    copy_reply((int)row->keyLen, (uint8_t*)row->key, wait);
    for (size_t c = 0; c < row->cellCount; ++c) {
      copy_reply(1, (uint8_t*)(c == 0 ? "=" : ","), wait);
      copy_reply((int)row->cells[c]->value_len, row->cells[c]->value, wait);
    }
    copy_reply(1, (uint8_t*)";", wait);
  }
}

/* Copies any buffer that wait->from describes; the bucket's attributes are fetched with it as
   well. */
static void copy_version(Wait* wait) {
  const struct iovec* bytes = wait->from;
  copy_reply((int)bytes->iov_len, bytes->iov_base, wait);
}

/* One for each thread, since the workers of threads and memory send requests side by side. */
static _Thread_local GniPelqResultsWA rows;
/* The count is set to 0 first, so rows of an earlier request cannot pass for this one's. Gives -1
   when the call itself is refused, otherwise the status that comes with the callback. */
#define SEND(entry, ...) \
  (rows.numResults = 0,  \
   entry(__VA_ARGS__, expect(&last, copy_rows, &rows), &rows) != 0 ? -1 : await(&last))

/* Serves puts and deletes alike. The version that the index gives ends up in last.text: 10
   characters after a put, none after a delete. The record is on the stack, so the wait must end
   before this returns. */
static int send_to_index(const char* olt, uint64_t mutation) {
  GniBraskPutResultWA record;
  CHECK(tables->pelqPutSetTableName(mutation, BYTES(olt)) == 0);
  expect(&last, copy_version, &record.version);
  CHECK(indexes->pelqBraskPutSend(client, mutation, &record, &last) == 0);
  return await(&last);
}

/* Gives the row's key, with its version. */
static void index_object(const char* olt, const char* name, const GniFid* fid, char key[64]) {
  uint64_t put;
  char value[40];
  /* The longest value has three numbers of 10 digits, two dots and the final zero, 33 bytes in
     all. */
  sprintf(value, "%u.%u.%u", fid->cid, fid->cinum, fid->uniq);
  CHECK(indexes->pelqBraskPutCreate(BYTES(name), &put) == 0);
  CHECK(indexes->pelqBraskPutSetGenVersionId(POINTER(put), true) == 0);
  CHECK(indexes->pelqBraskPutSetMinSnapId(POINTER(put), 1) == 0);
  CHECK(tables->pelqPutAddColumn(put, BYTES("oltdef"), BYTES("where"), BYTES(value)) == 0);
  CHECK(send_to_index(olt, put) == 0 && last.length == 10);
  /* The row's key is the name, "#W" and the version: "report" gives a key of 6 + 2 + 10 = 18
     characters. Only with the version does a later get or delete meet this row, as several may
     have the same name. */
  sprintf(key, "%s#W%.10s", name, last.text);
}

/* Reads the fid back from "key=cid.cinum.uniq;". A deleted row still counts as one result but has
   no cell, hence no '=', and gives false; delete_object ends with that check. */
static bool find_object(const char* olt, const char* key, GniFid* fid) {
  uint64_t get;
  CHECK(tables->pelqGetCreate(BYTES(key), &get) == 0);
  CHECK(tables->pelqGetSetTableName(get, BYTES(olt)) == 0);
  CHECK(SEND(tables->pelqGetSend, client, get) == 0 && rows.numResults == 1);
  const char* value = strchr(last.text, '=');
  return value && sscanf(value, "=%u.%u.%u", &fid->cid, &fid->cinum, &fid->uniq) == 3;
}

static void delete_object(const char* olt, const char* key) {
  GniFid fid;
  uint64_t del;
  CHECK(find_object(olt, key, &fid));
  CHECK(indexes->pelqBraskDeleteCreate(BYTES(key), &del) == 0);
  /* The row goes before the file, so that the index does not name a file that is gone. */
  CHECK(send_to_index(olt, del) == 0 && last.length == 0);
  const int err = CALL(files->deleteFid, fs, &fid, 0);
  CHECK(err == 0 || err == ESTALE); /* after a reply that was lost */
  CHECK(!find_object(olt, key, &fid));
}

static void use_plain_table(void) {
  const GniBytes none = BYTES(""), name = BYTES("/plain"), f = BYTES("f"), q = BYTES("q");
  uint64_t families[2], handle;
  CHECK(tables->pelqColdescCreate(f, &families[0]) == 0);
  CHECK(tables->pelqColdescCreate(BYTES("g"), &families[1]) == 0);
  CHECK(tables->pelqColdescSetMaxVersions(POINTER(families[0]), 3) == 0);
  CHECK(tables->pelqColdescSetMinVersions(POINTER(families[1]), 0) == 0);
  CHECK(tables->pelqColdescSetTTL(POINTER(families[1]), 3600) == 0);
  CHECK(tables->pelqColdescSetInMemory(POINTER(families[1]), 1) == 0);
  /* The count of 1 passes only the family f; g is added by the next call and then modified. */
  CHECK(tables->pelqTableCreate(admin, none, name, families, 1) == 0);
  CHECK(tables->pelqTableAddColumnFamily(admin, none, name, families[1]) == 0);
  CHECK(tables->pelqTableModifyColumnFamily(admin, none, name, families[1]) == 0);
  for (int i = 0; i < 2; ++i) CHECK(tables->pelqColdescDestroy(POINTER(families[i])) == 0);
  /* The same question is asked before and after the table is marked, so the answer has to change
     from PELQ_ANSWER_NO to 0. */
  CHECK(tables->pelqTableIsOLT(admin, none, name) == PELQ_ANSWER_NO);
  CHECK(indexes->pelqBraskTableSetAsOLT(admin, none, name) == 0);
  CHECK(tables->pelqTableIsOLT(admin, none, name) == 0);
  CHECK(tables->pelqTableExpire(admin, none, name) == 0);

  /* Each of the four rows gets "old" at time 10 and "new" at time 20 in f:q; the checks below tell
     by the value which version was read. */
  const GniBytes keys[] = {BYTES("a"), BYTES("b"), BYTES("c"), BYTES("d")};
  for (int i = 0; i < 4; ++i) {
    CHECK(tables->pelqPutCreate(keys[i], &handle) == 0);
    CHECK(tables->pelqPutSetTableName(handle, name) == 0);
    CHECK(tables->pelqPutAddTsColumn(handle, f, q, BYTES("old"), 10) == 0);
    CHECK(tables->pelqPutAddTsColumn(handle, f, q, BYTES("new"), 20) == 0);
    CHECK(tables->pelqPutAddDeleteColumn(handle, BYTES("g"), q) == 0);
    CHECK(tables->pelqPutSetBufferable(POINTER(handle), false) == 0);
    CHECK(SEND(tables->pelqPutSend, client, handle) == 0);
  }
  CHECK(tables->pelqDeleteCreate(keys[1], &handle) == 0);
  CHECK(tables->pelqDeleteSetTable(handle, name) == 0);
  /* Time 15 lies between the two versions: "old" goes from row b and "new" stays. */
  CHECK(tables->pelqDeleteAddColumn(handle, f, q, 15) == 0);
  CHECK(tables->pelqDeleteSetMinSnapId(POINTER(handle), 1) == 0);
  CHECK(SEND(tables->pelqDeleteSend, client, handle) == 0);

  CHECK(tables->pelqGetCreate(keys[0], &handle) == 0);
  CHECK(tables->pelqGetSetTableName(handle, name) == 0);
  CHECK(tables->pelqGetAddColumn(handle, f, q) == 0);
  CHECK(tables->pelqGetSetFilter(handle, BYTES("PrefixFilter('a')")) == 0);
  CHECK(tables->pelqGetSetNumVersions(POINTER(handle), 2) == 0);
  /* The range set next takes the place of this single time, or else only "old" would come back. */
  CHECK(tables->pelqGetSetTimeStamp(POINTER(handle), 10) == 0);
  CHECK(tables->pelqGetSetTimeRange(POINTER(handle), 0, 30) == 0);
  CHECK(SEND(tables->pelqGetSend, client, handle) == 0 && strcmp(last.text, "a=new,old;") == 0);

  /* Each setting names a row by its index. Row a is read at time 10 and gives "old"; b is asked
     for two versions but has only "new" since the delete; c is limited to times below 15 and gives
     "old". */
  CHECK(tables->pelqMultiGetCreate(keys, 3, &handle) == 0);
  CHECK(tables->pelqMultiGetSetTableName(handle, name) == 0);
  CHECK(tables->pelqMultiGetSetTimeStamp(POINTER(handle), 0, 10) == 0);
  CHECK(tables->pelqMultiGetSetNumVersions(POINTER(handle), 1, 2) == 0);
  CHECK(tables->pelqMultiGetAddColumn(handle, 1, f, q) == 0);
  CHECK(tables->pelqMultiGetSetTimeRange(POINTER(handle), 2, 0, 15) == 0);
  CHECK(tables->pelqMultiGetSetFilter(handle, 2, BYTES("PrefixFilter('c')")) == 0);
  CHECK(SEND(tables->pelqMultiGetSend, client, handle) == 0);
  CHECK(strcmp(last.text, "a=old;b=new;c=old;") == 0);

  /* One row comes with each request, from a up to but without d. The range from 15 to 30 replaces
     the single time and leaves only "new", though two versions are asked for. Moving the next key
     to c skips b, and the request after c finds the end. */
  CHECK(tables->pelqScannerCreate(client, &handle) == 0);
  CHECK(tables->pelqScannerSetTable(handle, name) == 0);
  CHECK(tables->pelqScannerSetMaxRows(POINTER(handle), 1) == 0);
  CHECK(tables->pelqScannerSetNumVersions(POINTER(handle), 2) == 0);
  CHECK(tables->pelqScannerSetTimeStamp(POINTER(handle), 10) == 0);
  CHECK(tables->pelqScannerSetTimeRange(POINTER(handle), 15, 30) == 0);
  CHECK(tables->pelqScannerAddFilter(handle, BYTES("PrefixFilter('')")) == 0);
  CHECK(tables->pelqScannerAddColumn(handle, f, q) == 0);
  CHECK(tables->pelqScannerSetStartRowKey(handle, keys[0]) == 0);
  CHECK(tables->pelqScannerSetEndRowKey(handle, keys[3]) == 0);
  CHECK(SEND(tables->pelqScannerNext, handle) == 0 && strcmp(last.text, "a=new;") == 0);
  CHECK(tables->pelqScannerSetNextRowKey(handle, keys[2]) == 0);
  CHECK(SEND(tables->pelqScannerNext, handle) == 0 && strcmp(last.text, "c=new;") == 0);
  CHECK(SEND(tables->pelqScannerNext, handle) == 0 && rows.numResults == 0);
  CHECK(tables->pelqScannerDestroy(POINTER(handle), destroyed, expect(&last, NULL, NULL)) == 0);
  CHECK(await(&last) == 0);

  /* What is refused at once stays the host's. */
  CHECK(tables->pelqPutCreate(&(struct iovec){"key", (1ull << 32) + 3}, &handle) == EINVAL);
  CHECK(tables->pelqPutCreate(keys[0], &handle) == 0);
  CHECK(tables->pelqPutSetDurability(POINTER(handle), true) == EOPNOTSUPP);
  CHECK(indexes->pelqBraskPutSetGenVersionId(POINTER(handle), true) == 0);
  /* Without a callback the send is refused at once and the put stays ours, so it is destroyed
     below. The callback must be back before the next SEND. */
  tables->cgoCallback = NULL;
  CHECK(tables->pelqPutSend(client, handle, NULL, &rows) == EINVAL);
  tables->cgoCallback = done;
  CHECK(tables->pelqPutDestroy(POINTER(handle)) == 0);
  CHECK(tables->pelqDeleteCreate(keys[0], &handle) == 0 &&
        tables->pelqDeleteDestroy(POINTER(handle)) == 0);
  CHECK(tables->pelqGetCreate(keys[0], &handle) == 0 &&
        tables->pelqGetDestroy(POINTER(handle)) == 0);
  CHECK(tables->pelqMultiGetCreate(keys, 1, &handle) == 0);
  CHECK(tables->pelqMultiGetDestroy(POINTER(handle)) == 0);
  /* This EINVAL comes with the callback and not from the call, which would give -1. The get was
     taken over, so no destroy follows. */
  CHECK(tables->pelqGetCreate(keys[0], &handle) == 0 &&
        SEND(tables->pelqGetSend, 0, handle) == EINVAL);

  CHECK(tables->pelqTableDelete(admin, none, name) == 0);
  CHECK(tables->pelqTableExists(admin, none, name) == ENOENT);
}

/* Gives the bucket's properties the version "A", if they have none. */
static void* give_first_version(void* olt) {
  /* A thread can only return a pointer, so the status travels as one. */
  return POINTER(tables->pelqUpdateBucketVn(client, olt, "\n\1A", 3, "", 0));
}

static void use_bucket_attributes(GniFid* olt) {
  pthread_t rival;
  void* theirs;
  CHECK(pthread_create(&rival, NULL, give_first_version, olt) == 0);
  void* mine = give_first_version(olt);
  /* Either thread may win. The winner has 0 and the loser 33007, so the sum is the same both ways;
     two winners or two losers would give another. */
  CHECK(pthread_join(rival, &theirs) == 0 && (uintptr_t)mine + (uintptr_t)theirs == 33007);
  CHECK(tables->pelqUpdateBucketVn(client, olt, "\n\1B", 3, "\n\5", 2) == EBADE);
  CHECK(tables->pelqUpdateObjStoreAttrs(client, olt, "\x20\x2a", 2) == 0);
  GniAttrsWA attrs;
  CHECK(tables->pelqGetObjStoreAttrs(client, olt, expect(&last, copy_version, &attrs.data), &attrs,
                                     0) == 0);
  /* Version A is still there after B was refused, next to the attribute that the other call set. */
  CHECK(await(&last) == 0 && strstr(last.text, "\x10\1\x1a\3\n\1A\x20\x2a"));
}

/* ---- Files that have names */

static void use_paths(void) {
  uint64_t fh, lblocks, nblocks, mtime, size;
  ssize_t count;
  /* With 0 for the file system the path itself starts with the mount; further down `fs` and
     "/dir/file" name the same file, as the EEXIST shows. */
  CHECK(CALL(files->fileOpen, 0, "/kivo/standin/dir/file", O_CREAT | O_WRONLY, 0600, &fh) == 0);
  CHECK(CALL(files->fileWrite, fh, BYTES("hello"), 1, 0, &count, true) == 0 && count == 5);
  /* The last argument false announces memory from the shared pool, as start_upload passes it. A
     string literal is not from there and is refused. */
  CHECK(CALL(files->fileWrite, fh, BYTES("no page"), 1, 0, &count, false) == EINVAL);
  /* A length cut to 32 bits would be 5 and go through. */
  CHECK(CALL(files->fileWrite, fh, (&(struct iovec){"x", (1ull << 32) + 5}), 1, 0, &count, true) ==
        EINVAL);
  CHECK(CALL(files->fileWrite, fh, BYTES("x"), 1, -1, &count, true) == EINVAL);
  CHECK(CALL(files->fileClose, fh) == 0);
  CHECK(CALL(files->fileOpen, fs, "/dir/file", O_CREAT | O_EXCL, 0600, &fh) == EEXIST);
  CHECK(CALL(files->fileOpen, fs, "/dir/file", O_CREAT | O_TRUNC, 0600, &fh) == 0);
  CHECK(CALL(files->fileClose, fh) == 0);

  GniFid fid;
  uint32_t type;
  GniCreds stranger = {.uid = 4242, .numGroups = 1, .gids = {4242}};
  CHECK(CALL(files->statFile, fs, "/dir/file", &lblocks, &nblocks, &mtime, &size, &type, &fid,
             NULL) == 0);
  /* The file still has its five bytes after the open with O_TRUNC. The file's type stands in the
     upper 16 bits of `type`. */
  CHECK(size == 5 && type >> 16 == kRegular);
  /* The file was made with mode 0600, which leaves another user nothing. */
  CHECK(CALL(files->openFid, fs, &fid, O_RDONLY, &fh, &stranger) == EACCES);
  stranger.numGroups = 17;
  CHECK(CALL(files->openFid, fs, &fid, O_CREAT, &fh, &stranger) == EINVAL);
  GniGetPathFromFidWA found;
  CHECK(CALL_THEN(copy_text, &found.path, files->getPathFromFid, fs, &fid, &found) == 0);
  CHECK(strstr(last.text, "/dir/file"));
  CHECK(CALL(files->adviseFid, fs, &fid, 0, 5, true) == 0);
  CHECK(CALL(files->openFid, fs, (&(GniFid){kRootContainer, 16, 2}), O_RDONLY, &fh, NULL) == 0);
  CHECK(CALL(files->fileClose, fh) == 0);
}

/* Keeps only whether a reply buffer was given, as a length of 1 or 0; its size comes through the
   call's own `length`. */
static void copy_assignment(Wait* wait) {
  const struct iovec* reply = wait->from;
  wait->length = reply->iov_base != NULL;
}

static void pass_requests_on(uint16_t port) {
  const char getattr[] = "\n\7\x08\x81\x10\x10\x10\x18\2"; /* of 2049.16.2 */
  /* The 9 leaves out the zero that ends the literal. */
  CHECK(CALL(files->sendRequestToYorm, fs, (&(GniFid){kRootContainer, 16, 2}), 28, 1, getattr, 9,
             copy_reply, &last) == 0 &&
        last.length > 10);
  /* The service on this port sends the message back, so the reply must be the same text. */
  CHECK(CALL(files->sendRequestToLocalService, fs, port, 39, 99, "ping", 4, copy_reply, &last) ==
        0);
  CHECK(strcmp(last.text, "ping") == 0);
  CHECK(CALL(proxy->sendRequestToDiva, fs, 6001, 3, "\n\1d", 3, copy_reply, &last) == 0);
  CHECK(last.length > 0);
  struct iovec reply = {0};
  int length = 0;
  CHECK(CALL_THEN(copy_assignment, &reply, proxy->containerAssign, fs, 10, false, NULL, 0,
                  (uint8_t**)&reply.iov_base, &length) == 0 &&
        last.length == 1 && length > 0);
  CHECK(CALL(files->getInterfaces, fs, copy_reply, &last) == 0);
  CHECK(CALL(files->getVipInterfaces, fs, copy_reply, &last) == 0);
  files->setRdmaTransport(fs, false);
}

/* ---- The runs */

static int make_bucket(const char* parent, const char* name, bool is_ec) {
  /* The error text is copied to last.text, so a caller can check the status and the text of the
     same call. */
  return CALL_THEN(copy_text, &error, files->createBucket, fs, parent, name, "sales", "acme",
                   kAccount, false, 0, &is_ec, &error);
}

/* Walks through an account's whole life in the order that the steps depend on: account, buckets,
   objects, rows, then the removal in reverse. The refused calls in between must leave nothing
   behind, since the creations and removals around them are expected to succeed. */
static void life(uint16_t port) {
  CHECK(CALL(files->createAccount, fs, "a b", "acme", "", 0, &error) == EINVAL);
  CHECK(CALL(files->createAccount, fs, "sales", "acme", "\n\5", 2, &error) == EINVAL);
  CHECK(CALL(files->createAccount, fs, "sales", "acme", "\x12\4acme", 6, &error) == 0);
  CHECK(make_bucket(NULL, "home", false) == 0);
  CHECK(make_bucket(NULL, "coded", true) == 0);
  CHECK(make_bucket("/mine", "given", false) == 0);
  CHECK(make_bucket(NULL, "home", false) == EEXIST && strstr(last.text, "[home]: BucketExist"));
  CHECK(make_bucket("/mine", "..", false) == EINVAL);
  CHECK(CALL(files->removeBucket, fs, ".", "sales", &error) == EINVAL);

  const char* olt = "/var/objstore/domains/sales/accounts/7/buckets/home/olt";
  GniPathWalkResultWA bucket = {0}, table = {0};
  /* The first walk stops at the bucket with 40002, gives the bucket's fid and leaves "/olt" as the
     rest of the path. The second, with other flags, goes on to the table itself, whose fid
     use_bucket_attributes needs. */
  CHECK(CALL_THEN(copy_text, &bucket.trailpath, files->pathWalk, fs, olt, 1, 0, 1, 1, &bucket,
                  NULL) == 40002);
  CHECK(strcmp(last.text, "/olt") == 0);
  /* Taking 4 from the length cuts "/olt" off and leaves the bucket's path. */
  files->invalClntCaches(fs, "home", 4, olt, (int)strlen(olt) - 4, &bucket.fid, &bucket.fid);
  CHECK(CALL(files->pathWalk, fs, olt, 1, 1, 0, 0, &table, NULL) == 0);
  const uint32_t cid = bucket.fid.cid;

  /* One of three chunks, one closed right after its last write, one stitched from two parts. */
  const size_t sizes[] = {2 * kChunk + 777, 3 * kPage, kChunk + 1000};
  GniFid objects[3], parts[2], chunks[4];
  objects[0] = upload(cid, 0, sizes[0]);
  CHECK(CALL(files->fileClose, start_upload(cid, kRegular, 1, 0, sizes[1], &objects[1])) == 0);
  for (int i = 0; i < 2; ++i) {
    const uint64_t part =
        start_upload(cid, kFilelet, 2, i * kChunk, i == 0 ? kChunk : 1000, &parts[i]);
    CHECK(CALL(files->fileClose, part) == 0);
  }
  /* An empty file takes the two filelets as its chunks, a full one and one of 1000 bytes, and so
     reaches sizes[2]. Both parts were written with seed 2, this object's index, because the loop
     below checks object i against seed i. */
  const uint64_t whole = start_upload(cid, kRegular, 2, 0, 0, &objects[2]);
  CHECK(CALL(files->importFileChunks, whole, parts, 2, kChunk) == 0);
  CHECK(confirm(whole, &objects[2], sizes[2]) == 0 && CALL(files->fileClose, whole) == 0);
  bool eof;
  /* Four chunks are asked for and two exist: they are the filelets themselves, with their own
     fids, and the entry behind them has cid 0. */
  CHECK(CALL(files->fetchFids, fs, &objects[2], 0, 4, chunks, &eof) == 0 && eof);
  CHECK(memcmp(chunks, parts, sizeof parts) == 0 && chunks[2].cid == 0);

  char keys[3][64];
  for (int i = 0; i < 3; ++i) index_object(olt, "report", &objects[i], keys[i]);
  uint64_t scanner;
  CHECK(tables->pelqScannerCreate(client, &scanner) == 0);
  CHECK(tables->pelqScannerSetTable(scanner, BYTES(olt)) == 0);
  CHECK(SEND(tables->pelqScannerNext, scanner) == 0 && rows.numResults == 3);
  /* All three rows have the same name and differ by version. The last one written must come first
     in the scan. */
  CHECK(strstr(last.text, keys[2]) == last.text);
  CHECK(tables->pelqScannerDestroy(POINTER(scanner), NULL, NULL) == 0);
  for (int i = 0; i < 3; ++i) {
    GniFid fid;
    CHECK(find_object(olt, keys[i], &fid));
    check_object(&fid, i, sizes[i]);
    delete_object(olt, keys[i]);
  }

  use_bucket_attributes(&table.fid);
  use_plain_table();
  use_paths();
  pass_requests_on(port);
  for (const char* const* name = (const char*[]){"home", "coded", "given", NULL}; *name; ++name) {
    CHECK(CALL(files->removeBucket, fs, *name, "sales", &error) == 0);
  }
  CHECK(CALL(files->deleteAccount, fs, "sales", "acme", &error) == 0);
}

/* Each thread has four names of its own, built from its number, so no other thread changes what it
   remembers in `known`. A size of 0 marks a name not used yet. */
static void* come_and_go(void* number) {
  enum { kNames = 4, kSteps = 30 };
  struct {
    char key[64];
    unsigned seed;
    size_t size;
  } known[kNames] = {0};
  /* The thread's number is the seed, so each thread makes the same choices in every run. */
  unsigned random = (uintptr_t)number;
  for (int step = 0; step < kSteps + kNames; ++step) {
    /* The last four steps visit each name once: an object that exists is checked and kept, a name
       still unused gets one. So four objects of each thread stay behind. */
    const int i = step < kSteps ? rand_r(&random) % kNames : step - kSteps;
    GniFid fid;
    if (known[i].size > 0) {
      CHECK(find_object("/b/olt", known[i].key, &fid));
      check_object(&fid, known[i].seed, known[i].size);
      /* Half of the visits only read. The others delete and go on to upload a new object under the
         same name. */
      if (step >= kSteps || rand_r(&random) % 2) continue;
      delete_object("/b/olt", known[i].key);
    }
    char name[24];
    sprintf(name, "%d-%d", (int)(uintptr_t)number, i);
    known[i].seed = rand_r(&random);
    /* The 1 keeps the size from being 0, which would mean an unused name. Every fourth step may
       make an object of up to two chunks, the others stay within 5000 bytes. */
    known[i].size = 1 + rand_r(&random) % (step % 4 == 0 ? 2 * kChunk : 5000);
    fid = upload(kRootContainer, known[i].seed, known[i].size);
    index_object("/b/olt", name, &fid, known[i].key);
  }
  return NULL;
}

static void threads(void) {
  pthread_t workers[4];
  for (uintptr_t i = 0; i < 4; ++i)
    CHECK(pthread_create(&workers[i], NULL, come_and_go, POINTER(i)) == 0);
  for (int i = 0; i < 4; ++i) pthread_join(workers[i], NULL);

  /* More writes in flight than are let pass, all to one place: the last one stays. */
  enum { kWrites = 500 };
  /* All 500 writes may be under way at once, so each needs its own Wait, source and count until
     its callback has come. */
  static Wait waits[kWrites];
  static uint32_t numbers[kWrites];
  static ssize_t counts[kWrites];
  uint64_t fh;
  CHECK(CALL(files->fileOpen, fs, "/b/file", O_CREAT | O_RDWR, 0644, &fh) == 0);
  for (int i = 0; i < kWrites; ++i) {
    numbers[i] = i;
    files->fileWrite(fh, &(struct iovec){&numbers[i], 4}, 1, 1 << 20, &counts[i], true, done,
                     expect(&waits[i], NULL, NULL));
  }
  uint32_t kept;
  ssize_t got;
  /* Reads before any write has been waited for, and must still see the last number, 499: the read
     takes its place behind the writes on this handle. */
  CHECK(CALL(files->fileRead, fh, (&(struct iovec){&kept, 4}), 1, 1 << 20, &got) == 0);
  CHECK(got == 4 && kept == kWrites - 1);
  for (int i = 0; i < kWrites; ++i) CHECK(await(&waits[i]) == 0 && counts[i] == 4);
  CHECK(CALL(files->fileClose, fh) == 0);
}

static void* pass_through(void* count) {
  char name[24], key[64];
  /* The address of a local variable differs between threads that run at the same time, which makes
     the name unique without passing a number. */
  sprintf(name, "%p", (void*)name);
  for (uintptr_t i = 0; i < (uintptr_t)count; ++i) {
    const GniFid fid = upload(kRootContainer, i, 1000);
    index_object("/b/olt", name, &fid, key);
    check_object(&fid, i, 1000);
    delete_object("/b/olt", key);
  }
  return NULL;
}

/* Spreads the objects over 16 threads and drops the remainder: 100 objects give 6 to each, 96 in
   all. The threads are joined before the resident pages, the second number in statm, are read. */
static void tell_memory_after(uintptr_t objects) {
  enum { kThreads = 16 };
  pthread_t workers[kThreads];
  for (int i = 0; i < kThreads; ++i)
    CHECK(pthread_create(&workers[i], NULL, pass_through, POINTER(objects / kThreads)) == 0);
  for (int i = 0; i < kThreads; ++i) pthread_join(workers[i], NULL);
  long resident;
  FILE* sizes = fopen("/proc/self/statm", "r");
  CHECK(sizes && fscanf(sizes, "%*d %ld", &resident) == 1 && fclose(sizes) == 0);
  printf("%ld\n", resident);
}

/* A capital makes, a small letter removes: A the account, B its bucket. Its id follows each. */
static void administer(void) {
  /* The status is printed before each read, at first a 0 that answers nothing, so whoever writes
     the input can wait for a line before each order. Only B uses its number, as the account's id,
     but scanf ends the loop if any order lacks one. An unknown letter repeats the last status. */
  bool is_ec = true;
  char what;
  for (int id, status = 0; printf("status %d\n", status) > 0 && fflush(stdout) == 0 &&
                           scanf(" %c %d", &what, &id) == 2;) {
    if (what == 'A') status = CALL(files->createAccount, fs, "sales", "acme", "", 0, &error);
    if (what == 'a') status = CALL(files->deleteAccount, fs, "sales", "acme", &error);
    if (what == 'b') status = CALL(files->removeBucket, fs, "b", "sales", &error);
    if (what != 'B') continue;
    status =
        CALL(files->createBucket, fs, NULL, "b", "sales", "acme", id, false, 0, &is_ec, &error);
  }
}

static void refused(void) {
  GniFid fid;
  uint64_t fh = start_upload(kRootContainer, kRegular, 0, 0, 2 * kChunk, &fid);
  /* The writes were accepted when the upload started; the servers' refusal comes out only here,
     and once more at the close. */
  CHECK(confirm(fh, &fid, 0) == EDQUOT);
  CHECK(CALL(files->fileClose, fh) == EDQUOT);

  /* What is refused at once is told once more. */
  ssize_t written;
  uint64_t lblocks, nblocks, mtime, size;
  CHECK(CALL(files->openFid, fs, &fid, O_WRONLY, &fh, NULL) == 0);
  const struct iovec bytes = {&fid, sizeof fid};
  const int err = CALL(files->fileWrite, fh, &bytes, 1, 2 * kChunk, &written, true);
  CHECK(CALL(files->syncFileAndConfirm, fh, NULL, NULL, 0, &lblocks, &nblocks, &mtime, &size) ==
        EDQUOT);
  /* If the write was accepted, its failure came later and the close tells it too. If the write
     itself failed, the sync has told it and the close gives 0. */
  CHECK(CALL(files->fileClose, fh) == (err == 0 ? EDQUOT : 0));
}

/* Shared because the server's callback gets no pointer of ours: echo fills it and serve waits on
   it. */
static Wait answered;

/* Copies the message before it answers, so the reply is sent from memory that outlives this
   callback. When the reply is out, done wakes serve. */
static void echo(uint32_t module, uint64_t binding, uint64_t context, int program, int procedure,
                 uint8_t* message, int length) {
  CHECK(module == 0 && program == kProgram && procedure == 5);
  copy_reply(length, message, &answered);
  CHECK(rpc->sendReply(binding, context, BYTES(answered.text), done, &answered) == 0);
}

/* Says when it listens, and ends after one answer. */
static void serve(uint16_t port, uint16_t taken) {
  const int program = kProgram;
  /* Must come before the server starts, as a call may arrive from then on. */
  expect(&answered, NULL, NULL);
  CHECK(rpc->initRpcServer("gw", 2, port, 1, &program, 1, 0, false, echo) == 0);
  /* The port is in use, and the call has to say so with either value of the flag that differs
     between these two lines. */
  CHECK(rpc->initRpcServer("gw", 2, taken, 1, &program, 1, 0, false, echo) == EADDRINUSE);
  CHECK(rpc->initRpcServer("gw", 2, taken, 1, &program, 1, 1, false, echo) == EADDRINUSE);
  uint64_t counters;
  stats->initQUONStats(&counters);
  ((uint64_t*)POINTER(counters))[28] = 4711; /* buckets made */
  /* Output into a pipe is held back until flushed, and the other side waits for this line before
     it calls. */
  CHECK(puts("listening") > 0 && fflush(stdout) == 0);
  CHECK(await(&answered) == 0);
}

static void ask(uint16_t port, bool is_secure, int status) {
  /* Port 0 and no programs: this process only makes calls. */
  CHECK(rpc->initRpcServer("gw", 2, 0, 0, NULL, 0, 0, true, NULL) == 0);
  const GniIpAddr addresses[] = {{.family = 0}, {.address.ipv4 = 0x7f000001, .family = AF_INET}};
  const GniBytes request = BYTES("for your eyes only");
  CHECK(rpc->getBinding("", 0, addresses, 1, port, 0, is_secure, 0, 0, 0) == 0);
  CHECK(rpc->sendRequest(0, kProgram, 5, true, false, request, copy_reply, &last, done, &last) ==
        EINVAL);
  const uint64_t peer = rpc->getBinding("", 0, addresses, 2, port, 0, is_secure, 0, 0, 0);
  CHECK(CALL(rpc->sendRequest, peer, kProgram, 5, true, false, request, copy_reply, &last) ==
        status);
  /* A call that fails must leave no reply text. */
  CHECK(strcmp(last.text, status == 0 ? request->iov_base : "") == 0);
}

/* serve and ask need only the RPC part of the library and return before a cluster is looked for.
   The other runs end with the check that the shared pages are back, after their files are closed
   and their threads joined. */
int main(int argc, char** argv) {
  CHECK(argc >= 3);
  load(argv[1]);
  if (strcmp(argv[2], "serve") == 0) {
    serve(atoi(argv[3]), atoi(argv[4]));
    return 0;
  }
  if (strcmp(argv[2], "ask") == 0) {
    ask(atoi(argv[3]), atoi(argv[4]), atoi(argv[5]));
    return 0;
  }
  connect_to_cluster();
  if (strcmp(argv[2], "life") == 0) life(atoi(argv[3]));
  if (strcmp(argv[2], "threads") == 0) threads();
  if (strcmp(argv[2], "admin") == 0) administer();
  if (strcmp(argv[2], "refused") == 0) refused();
  if (strcmp(argv[2], "memory") == 0) {
    /* A tenth of the objects warms the process up and the other nine tenths follow; memory that
       leaks per object shows as a difference between the two printed numbers. */
    tell_memory_after(atoi(argv[3]) / 10);
    tell_memory_after(atoi(argv[3]) / 10 * 9);
  }
  check_all_pages_are_back();
  disconnect_from_tables();
  return 0;
}
