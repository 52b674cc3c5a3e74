/* What a daemon that was compiled against the installed header relies on: the layout of records,
 * and how each entry point tells of refusals and failures. Runs against a cluster. */
#define _POSIX_C_SOURCE 200809L
#include <kivo_daemon.h>
#include <semaphore.h>
#include <sys/wait.h>
#include <unistd.h>

#include "check.h"

/* Checked while compiling: if a field moves in the header, this program no longer builds. */
#define AT(type, member, offset) _Static_assert(offsetof(type, member) == offset, #member)
#define SIZE(type, size) _Static_assert(sizeof(type) == size, #type)
SIZE(FuseFid, 12);
SIZE(FuseCreds, 12);
SIZE(init_params_t, 80);
AT(init_params_t, lib_index, 20);
AT(init_params_t, asyncMode, 50);
AT(init_params_t, numRpcThreads, 56);
SIZE(readdir_resp_t, 80);
AT(readdir_resp_t, cFid, 16);
AT(readdir_resp_t, eod, 40);
SIZE(FuseLockWA, 80);
AT(FuseFileAttr, stbuf, 24);
AT(ReadDirEntry, offset, 264);
AT(pathwalk_resp_t, attr, 32);
#ifdef __x86_64__
/* The size of the part from stbuf on depends on the platform, so the totals are fixed for x86-64
   only. There 168 less the 24 bytes before stbuf leaves 144, the size of struct stat. */
SIZE(FuseFileAttr, 168);
SIZE(ReadDirEntry, 416);
SIZE(pathwalk_resp_t, 200);
#endif

/* STAYS is put into errno before each call, so expecting it means that the call must leave errno
   alone. ANY matches no real errno value and turns the comparison off. */
enum { STAYS = ENOTTY, ANY = -1 }; /* for errno */
/* INSIDE means on the thread that made the call, LATER on another one. */
enum { INSIDE, LATER };            /* where a callback comes */

/* What the last callback brought. It is written before sem_post and read after sem_wait, so the
   semaphore also orders the access between the two threads. */
static struct {
  sem_t came;
  int calls, result, error;
  pthread_t thread;
} heard;

/* errno is saved before anything else can change it, and the semaphore is raised last, because the
   waiting thread reads the record as soon as it wakes. */
static void Hear(void* arg, int result) {
  heard.error = errno;
  CHECK(arg == &heard);
  ++heard.calls;
  heard.result = result;
  heard.thread = pthread_self();
  sem_post(&heard.came);
}
/* The last three arguments of an asynchronous call: the callback, the record it must be handed
   back, and a pointer that is not null but must not be followed. */
#define END Hear, &heard, (void*)1

/* Takes the line from the macros, so that the message names the failed call and not this function. */
static void Expect(int line, long result, int error, long wantedResult, int wantedError) {
  if (result == wantedResult && (wantedError == ANY || error == wantedError)) return;
  fprintf(stderr, "line %d: result %ld, errno %d\n", line, result, error);
  exit(1);
}

/* The cast to long lets numbers, flags and pointers be compared alike, a null handle being 0. The
   result is stored first, since arguments are evaluated in no fixed order and errno must be read
   after the call. The count shows that no callback has come. */
#define GIVES(result, error, call)                   \
  do {                                               \
    errno = STAYS;                                   \
    const long got = (long)(call);                   \
    Expect(__LINE__, got, errno, (result), (error)); \
    CHECK(heard.calls == 0);                         \
  } while (0)

/* Waits for the callback, then requires that exactly one came and counts it off, so that the next
   GIVES finds 0 again. A second callback would show as a count of 2 here or disturb one of the
   next checks. */
#define CALLS(value, code, where, call)                                             \
  do {                                                                              \
    errno = STAYS;                                                                  \
    call;                                                                           \
    CHECK(sem_wait(&heard.came) == 0 && heard.calls-- == 1);                        \
    CHECK((pthread_equal(heard.thread, pthread_self()) ? INSIDE : LATER) == where); \
    Expect(__LINE__, heard.result, heard.error, (value), (code));                   \
  } while (0)

static hdfsFS fs;
static hdfsFile readable, writable;
/* main fills in root and gone. The latter belongs to a directory that was removed again, so most
   calls answer ESTALE for it. far is a fixed value that cannot be linked with root, which gives
   EXDEV. */
static FuseFid root, gone, far = {2050, 16, 2}, fid;
static FuseFileAttr attr;
static readdir_resp_t resp;
static ReadDirEntry entry;
static char text[8192];
static struct iovec iov = {text, 1};
static void* pointer;
static char* value;
static const char* target;
static hdfsFile file;
static uint64_t size;
static int number;
static bool flag;

/* Calls that lack an argument or get an unusable one. The entry points tell of it in different
   ways, and callers depend on which: lookup_ll returns the error and sets errno, getxattr_ll
   returns it and leaves errno alone, getattr_ll returns -1 and sets errno, and open_ll returns a
   null handle. */
static void BlockingRefusals(void) {
  GIVES(-1, EINVAL, fuseInit(NULL, NULL));
  GIVES(-1, EINVAL, fuseConnectCluster(NULL, (hdfsFS*)&pointer, NULL));
  GIVES(-1, EINVAL, fuseGetClusters(NULL, 1, &number));
  GIVES(-1, EINVAL, fuseMarkClient(NULL, 0));
  GIVES(-1, EINVAL, fusePopulateUserInfo(NULL, 0, 0, 0));
  /* The answer for a missing handle is the same as a plain no, and errno does not tell them apart. */
  GIVES(0, STAYS, fuseIsPartOfGroup(NULL, 0, 0));
  GIVES(-1, EINVAL, fuseGetDiskStatus(NULL, &size, &size));
  GIVES(-1, EINVAL, get_diskstatus(NULL, &size, &size));
  GIVES(-1, EINVAL, statfs_ll(NULL, &root, &size, &size));
  GIVES(-1, EINVAL, getNameContainerSize_ll(NULL, &root));

  GIVES(EINVAL, EINVAL, lookup_ll(NULL, &root, "a", &fid, &attr));
  GIVES(-1, EINVAL, getattr_by_name_ll(NULL, &root, "a", &attr));
  GIVES(-1, EINVAL, pathwalk(fs, "/", 0, NULL));
  GIVES(-1, EINVAL, getattrpath_ll(fs, "//", &fid, &attr));
  /* The error comes only through number, while result and errno look like success. It has to be
     checked before another call reuses the variable. */
  GIVES(0, STAYS, readdir_ll(NULL, &root, 0, 0, 0, &(int){1}, &number, 0, 0, text, 99, &resp));
  CHECK(number == EINVAL);
  GIVES(EINVAL, EINVAL, create_ll(fs, &root, NULL, 0, 0, 0, NULL, NULL, &fid, &attr));
  GIVES(-1, EINVAL, mkdir_ll(fs, &root, "a", 0, 0, 0, NULL, &attr));
  GIVES(-1, EINVAL, symlink_ll(fs, "", &root, "a", 0, &fid, &attr));
  GIVES(0, EINVAL, readlink_ll(fs, NULL));
  GIVES(-1, EXDEV, link_ll(fs, &root, &far, "a", &attr));
  GIVES(-1, EINVAL, remove_ll(fs, &root, "", NULL, 0, 0));
  GIVES(-1, EINVAL, unlink_ll(fs, NULL, "a"));
  GIVES(-1, EINVAL, rmdir_ll(fs, &root, NULL));
  GIVES(EINVAL, EINVAL, rename_ll(fs, &root, "a", NULL, "b"));
  GIVES(-1, EINVAL, mark_delete(fs, &root, &root, NULL));
  GIVES(-1, EINVAL, make_hidden(fs, &root, ""));

  GIVES(-1, EINVAL, getattr_ll(fs, &root, NULL, NULL, DEFAULT));
  GIVES(-1, EINVAL, getattrcache_ll(fs, NULL, &attr));
  GIVES(-1, EINVAL, inode_filetype_ll(fs, NULL, &number));
  GIVES(-1, EINVAL, setattr_ll(fs, &root, 0, NULL, 0, &attr, 0));
  GIVES(-1, EINVAL, access_ll(NULL, &root, 0, 0, &number));
  GIVES(EINVAL, STAYS, getxattr_ll(fs, &root, NULL, &value, &number, 0, false));
  GIVES(EINVAL, STAYS, setxattr_ll(fs, &root, "user.a", NULL, 0));
  GIVES(EINVAL, STAYS, removexattr_ll(fs, NULL, "user.a"));
  GIVES(EINVAL, STAYS, dfs_attr_lookup_ll(fs, &root, &fid, NULL));
  GIVES(EINVAL, STAYS, tier_attr_lookup_ll(NULL, &root, &fid, &attr));
  GIVES(EINVAL, STAYS, special_getattr_ll(fs, &root, fid, NULL));
  GIVES(EINVAL, STAYS, lookupattr(fs, NULL, NULL));
  GIVES(EINVAL, STAYS, getAttrStat(NULL, "/", 0, &attr));

  GIVES(0, EINVAL, open_ll(fs, NULL, 0, 0, NULL, NULL, NULL, NULL, 0, 0));
  GIVES(-1, EINVAL, closefile_ll(NULL, readable, 0));
  GIVES(-1, EINVAL, read_ll(fs, readable, NULL, &number, 0, 1, &flag, &pointer, &number, 0, 0));
  GIVES(-1, EINVAL, writev_ll(fs, readable, &iov, 1, 0, 1));
  GIVES(-1, EINVAL, flush_ll(fs, NULL, 0));
  GIVES(-1, EINVAL, flush_ino_ll(fs, NULL));
  GIVES(0, STAYS, inode_has_pending_bufs(fs, NULL));
  GIVES(0, STAYS, getBlockInfo_ll(fs, &root, 0, 1, 0));
  /* The comma supplies the 0, so errno alone is tested here. */
  GIVES(0, EINVAL, (fuseReadAhead(fs, NULL, 0, 1, 1), 0));

  GIVES(-1, EINVAL, unlink_ll_secondary(fs, &root, NULL));
  GIVES(-1, EINVAL, rename_ll_secondary(fs, NULL, &root));
  GIVES(-1, EINVAL, setattr_ll_secondary(fs, &root, SATruncateBit, NULL));
  GIVES(-1, EINVAL, flush_ll_secondary(fs, NULL, 0));
  GIVES(-1, EINVAL, fuseIncrVersion(NULL, &root, 0));
  GIVES(EINVAL, STAYS, invalidate_inode(fs, NULL, 0));
  GIVES(-1, EINVAL, set_primary_ll(fs, NULL, 0));
  GIVES(-1, EINVAL, fuseSetPrimary(NULL, readable, 0));
  GIVES(0, EINVAL, fuseGetFid(fs, NULL));
  GIVES(-1, EINVAL, fuseUnlinkSecondary(fs, "/a", NULL, 1));
  GIVES(-1, EINVAL, fuseRenameSecondary(fs, "/a", NULL));
  GIVES(-1, EINVAL, fuseTruncateSecondary(fs, "/a", NULL, 0, 1));

  /* The two flags together make 3, which is none of the three access modes. */
  GIVES(0, EINVAL, fuseOpenFile(fs, "/a", O_WRONLY | O_RDWR, 0, 1));
  GIVES(0, EINVAL, fuseCreateFile(fs, "", 0, 0, 0));
  GIVES(-1, EINVAL, fuseCloseFile(fs, NULL));
  /* The same write handle gives EBADF with read_ll in BlockingFailures. */
  GIVES(-1, EINVAL, fuseRead(fs, writable, text, 1, 0, 0, 0));
  GIVES(-1, EINVAL, fuseWrite(fs, writable, NULL, 1, 0));
  GIVES(-1, EINVAL, fuseFlushBuffers(NULL, writable));
  GIVES(-1, EINVAL, fuseGetFileSize(NULL, writable));
  GIVES(-1, EINVAL, fuseSetFileSize(fs, writable, 0, NULL));
  GIVES(-1, EINVAL, fuseGetAttr(fs, "/", NULL));
  GIVES(-1, EINVAL, fuseTruncate(fs, NULL, 0));
  GIVES(-1, EINVAL, fuseChown(NULL, "/", 0, 0));
  GIVES(-1, EINVAL, fuseUtimens(fs, "", NULL));
  GIVES(-1, EINVAL, fuseCreateDirectory(fs, NULL, 0, 0));
  GIVES(-1, EINVAL, fuseCreateSymlink(fs, "", "/a", 0));
  GIVES(-1, EINVAL, fuseCreateDevice(fs, NULL, 0, 0, 0));
  GIVES(-1, EINVAL, fuseRename(NULL, "/a", "/b"));
  GIVES(-1, EINVAL, fuseReadLink(fs, "/a", text, 0));
  GIVES(-1, EINVAL, fuseListDirectory(fs, "/", &number, &size, text, 0));

  GIVES(EINVAL, STAYS, tierop_ll(NULL, &root, "/", "offload"));
  GIVES(-1, EINVAL, fuseRegister(NULL, "/mnt", &size, &number, false, 0, NULL));
  GIVES(-1, EINVAL, fuseHeartbeat(fs, 1, &number, false, NULL));

  /* These only look as if they called back. */
  GIVES(-1, EINVAL, unlink_async_ll(NULL, &root, "a", NULL, END));
  /* Their result comes directly, in the same forms as above. GIVES finds a callback that came
     after all through heard.calls, at the latest in one of the following checks. */
  GIVES(-1, EINVAL, rmdir_async_ll(NULL, &root, "a", NULL, END));
  GIVES(-1, EINVAL, make_hidden_async(NULL, &root, "a", NULL, END));
  GIVES(-1, EINVAL, rename_async_ll_secondary(NULL, &root, &root, NULL, END));
  GIVES(-1, EINVAL, pathwalk_async(NULL, "/", 0, NULL, NULL, END));
  GIVES(-1, EINVAL, get_diskstatus_async(NULL, &size, &size, NULL, END));
  GIVES(0, STAYS, fuseAsyncIsPartOfGroup(NULL, 0, 0, NULL, END));
  GIVES(0, EINVAL, fuseAsyncGetFid(NULL, "/", NULL, END));
  GIVES(EINVAL, STAYS, tierop_async_ll(fs, &root, "/", NULL, NULL, END));
  GIVES(-1, EINVAL, fuseAsyncRegister(fs, NULL, &size, &number, false, 0, NULL, NULL, END));
  GIVES(-1, EINVAL, fuseAsyncHeartbeat(NULL, 1, &number, false, NULL, NULL, END));
}

/* Calls that mostly have all they need but name something missing, removed or already there. It
   relies on main having created "file" and removed the directory behind gone. */
static void BlockingFailures(void) {
  /* Names under .invalid are reserved and never resolve. */
  GIVES(-1, ENOENT, fuseConnectCluster("nowhere.invalid", (hdfsFS*)&pointer, NULL));
  GIVES(ENOENT, ENOENT, lookup_ll(fs, &root, "none", &fid, &attr));
  /* Both special names are found although this program creates neither. This one sets errno to 0,
     while the next leaves it as it was. */
  GIVES(0, 0, lookup_ll(fs, &root, ".dfs_attributes", &fid, &attr));
  GIVES(0, STAYS, lookup_ll(fs, &root, ".tier_attributes", &fid, &attr));
  GIVES(ESTALE, ESTALE, create_ll(fs, &gone, "a", 0, 0, 0, NULL, NULL, &fid, &attr));
  GIVES(-1, EEXIST, mkdir_ll(fs, &root, "file", 0, 0, 0, &fid, &attr));
  GIVES(EEXIST, EEXIST, symlink_ll(fs, "a", &root, "file", 0, &fid, &attr));
  GIVES(-1, ESTALE, link_ll(fs, &gone, &root, "a", &attr));
  /* For the same missing name this returns the error itself, while unlink_ll returns -1. */
  GIVES(ENOENT, ENOENT, remove_ll(fs, &root, "none", NULL, 0, 0));
  GIVES(-1, ENOENT, unlink_ll(fs, &root, "none"));
  GIVES(ENOENT, ENOENT, rename_ll(fs, &root, "none", &root, "b"));
  GIVES(-1, ESTALE, getattr_ll(fs, &gone, &attr, NULL, DEFAULT));
  /* With CACHE the stale id gives 0 where DEFAULT gives -1 and ESTALE, and errno comes back as 1. */
  GIVES(0, 1, getattr_ll(fs, &gone, &attr, &number, CACHE));
  GIVES(-1, ESTALE, setattr_ll(fs, &gone, SAModeBit, &attr, 0, NULL, 0));
  GIVES(ESTALE, STAYS, getxattr_ll(fs, &gone, "user.a", &value, &number, 0, false));
  GIVES(ESTALE, STAYS, special_getattr_ll(fs, &gone, fid, &attr));
  GIVES(0, ESTALE, open_ll(fs, &gone, 0, 0, NULL, NULL, NULL, NULL, 0, 0));
  GIVES(-1, EBADF, read_ll(fs, writable, &iov, &number, 0, 1, &flag, &pointer, &number, 0, 0));
  GIVES(ENOENT, ENOENT, fuseRename(fs, "/none", "/b"));
  GIVES(ENOENT, STAYS, fuseRegister(fs, "/mnt", &size, &number, false, 0, "/no/such/home"));
  /* The error is returned at once and no callback comes, although one was given. */
  GIVES(ESTALE, STAYS, tierop_async_ll(fs, &gone, "/gone", "recall", NULL, END));
  GIVES(ENOENT, ENOENT, fuseReadLink(fs, "/none", text, 9));
}

/* Each is refused without a handle, and fails for a file that is gone. */
#define BOTH(refused, refusedErrno, failed, failedErrno, name, ...)           \
  do {                                                                        \
    CALLS(refused, refusedErrno, INSIDE, name(NULL, __VA_ARGS__, NULL, END)); \
    CALLS(failed, failedErrno, LATER, name(fs, __VA_ARGS__, NULL, END));      \
  } while (0)

/* BOTH puts the handle in front and the callback behind, so the lines hold only what lies between.
   The result passed to the callback differs as in the blocking calls: ESTALE, -1, or 1 with the
   cause in errno. */
static void Callbacks(void) {
  /* The buffer given to readdir_async_ll below is a single entry. */
  resp.numEntries = 1;
  BOTH(EINVAL, STAYS, ESTALE, ANY, lookup_async_ll, &gone, "a", &fid, &attr);
  /* The root path names nothing stale, so the second half succeeds. Some calls further down also
     report 0, even for gone. */
  BOTH(EINVAL, STAYS, 0, ANY, getattrpath_async_ll, "/", &fid, &attr);
  BOTH(EINVAL, STAYS, ESTALE, ANY, readdir_async_ll, &gone, 0, 0, 0, NULL, &number, 0, 0,
       (char*)&entry, 999, &resp);
  BOTH(EINVAL, EINVAL, ESTALE, ESTALE, create_async_ll, &gone, "a", 0, 0, 0, NULL, NULL, NULL,
       NULL);
  BOTH(EINVAL, STAYS, 1, ESTALE, mkdir_async_ll, &gone, "a", 0, 0, 0, &fid, &attr);
  BOTH(-1, EINVAL, ESTALE, ESTALE, symlink_async_ll, "a", &gone, "a", 0, NULL, NULL);
  BOTH(EINVAL, STAYS, ESTALE, ANY, readlink_async_ll, &gone, &target);
  BOTH(EINVAL, STAYS, ESTALE, ANY, link_async_ll, &gone, &root, "a", NULL);
  BOTH(-1, EINVAL, ESTALE, ANY, remove_async_ll, &root, "a", &gone, 0, 0);
  BOTH(EINVAL, EINVAL, ESTALE, ESTALE, rename_async_ll, &gone, "a", &root, NULL);
  BOTH(-1, EINVAL, -1, ESTALE, getattr_async_ll, &gone, &attr, NULL, DEFAULT);
  BOTH(-1, EINVAL, -1, ESTALE, inode_filetype_async_ll, &gone, &number);
  BOTH(-1, EINVAL, -1, ESTALE, access_async_ll, &gone, R_OK, 0, &number);
  BOTH(EINVAL, EINVAL, 1, ESTALE, setattr_async_ll, &gone, SAModeBit, &attr, 0, &attr, 0);
  BOTH(EINVAL, STAYS, 0, ANY, setattr_async_ll_secondary, &gone, SAModeBit, NULL);
  BOTH(EINVAL, STAYS, 0, ANY, statfs_async_ll, &root, &size, &size);
  BOTH(EINVAL, EINVAL, ESTALE, ANY, special_getattr_async_ll, &gone, fid, &attr);
  BOTH(EINVAL, EINVAL, ESTALE, ANY, special_getattr_async, &gone, fid, &attr);
  BOTH(EINVAL, STAYS, ESTALE, ANY, getxattr_async_ll, &gone, NULL, &value, &number, 0, true);
  BOTH(EINVAL, STAYS, ESTALE, ANY, setxattr_async_ll, &gone, "user.a", "", 0);
  BOTH(EINVAL, STAYS, ESTALE, ANY, removexattr_async_ll, &gone, "user.a");
  /* The id is that of a directory, which cannot be opened as a file. */
  BOTH(EINVAL, STAYS, EINVAL, EINVAL, open_async_ll, &root, 0, 0, NULL, NULL, 0, 0, &file);
  /* Here the error arrives negated, unlike in the other callbacks. */
  BOTH(-1, EINVAL, -EBADF, ANY, read_async_ll, writable, &iov, &number, 0, 1, &flag, &pointer,
       &number, 0, 0);
  BOTH(-1, EINVAL, -1, EINVAL, writev_async_ll, writable, &iov, 1, 0, 2);
  /* The handle is valid, yet the answer comes on the calling thread: the two ids alone decide it. */
  CALLS(EXDEV, STAYS, INSIDE, link_async_ll(fs, &root, &far, "a", NULL, NULL, END));
  CALLS(EINVAL, EINVAL, INSIDE, flush_async_ll(fs, NULL, END));
  CALLS(0, ANY, LATER, flush_async_ll(fs, writable, END));
  CALLS(-1, EINVAL, INSIDE, flush_ino_async_ll(fs, NULL, END));
  CALLS(0, ANY, LATER, flush_ino_async_ll(fs, &gone, END));
  CALLS(EINVAL, STAYS, INSIDE, lookup_attr_async(NULL, NULL, NULL, NULL, END));
  CALLS(EINVAL, STAYS, INSIDE, path_lookupattr(NULL, "/", 0, NULL, NULL, NULL, END));
  /* The one refusal here that comes on another thread. */
  CALLS(-1, EINVAL, LATER, get_client_creds(NULL, &(FuseCreds){0}, &pointer, END));
  /* Must stay last, as its second half closes writable, which the calls above still use. main
     therefore closes only readable. */
  BOTH(EINVAL, STAYS, 0, ANY, closefile_async_ll, writable, true);
}

int main(void) {
  CHECK(sem_init(&heard.came, 0, 0) == 0);
  /* Before fuseInit there is no configuration to answer from, and the call has to say so instead
     of crashing. */
  GIVES(-1, EIO, fuseGetClusters(&value, 1, &number));
  init_params_t params = {.asyncMode = true, .ra_sessions = 3, .lib_index = 2};
  /* The parameters must show up in the exported variables. The next line checks what those hold
     that were left at zero. */
  CHECK(fuseInit(NULL, &params) == 0 && maxRASessions == 3 && g_libIndex == 2);
  CHECK(maxCachedPages == 1048576 && !addReferralsCb);
  CHECK(fuseGetClusters(&value, 1, &number) == 0 && number == 1);
  CHECK(fuseConnectCluster(value, &fs, NULL) == 0);
  /* The name was allocated by fuseGetClusters and belongs to the caller, who may free it once
     connected. */
  free(value);
  CHECK(getattrpath_ll(fs, "/", &root, &attr) == 0);
  /* Made and removed at once, just to get an id that was valid and no longer is. */
  CHECK(mkdir_ll(fs, &root, "gone", 0, 0777, false, &gone, &attr) == 0);
  CHECK(rmdir_ll(fs, &root, "gone") == 0);
  /* Has to come before the next line, which opens the same file for reading and needs it to exist. */
  CHECK((writable = fuseCreateFile(fs, "/file", O_WRONLY, 0, 0666)));
  CHECK((readable = fuseOpenFile(fs, "/file", O_RDONLY, 0, 0)));

  BlockingRefusals();
  BlockingFailures();
  Callbacks();
  CHECK(fuseCloseFile(fs, readable) == 0);

  /* A child inherits the handle but not the threads of its parent, so calls must fail with
     ENOTCONN instead of waiting for a reply. The callback then comes on the calling thread. */
  if (fork() == 0) {
    GIVES(ENOTCONN, ENOTCONN, lookup_ll(fs, &root, "file", &fid, &attr));
    CALLS(-1, ENOTCONN, INSIDE, getattr_async_ll(fs, &root, &attr, NULL, DEFAULT, NULL, END));
    /* Leaves without running the exit handlers inherited from the parent. */
    _exit(0);
  }
  /* A failed check in the child ends it with 1, which makes the status nonzero. If fork itself
     failed, there is no child and wait returns -1. */
  CHECK(wait(&number) > 0 && number == 0);
  return 0;
}
