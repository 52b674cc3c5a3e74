/* The object store's gateway: seven tables of functions, which a host finds by their names, as a
 * rule with dlsym. docs/object-store.md tells how they go together.
 *
 * Start. In this order: initSecurity, initRpcServer, fsAsyncInit, getFS; then word 0 of the two
 * table-store tables, pelqBraskSetProcAsQuon and pelqConnectionCreate. Nothing ever ends.
 *
 * Callbacks. A function that takes `cb` calls cb(arg, status) exactly once, with 0 or an error
 * number, after it has written its outputs. Outputs, buffers and arrays stay valid until then;
 * strings and records that go in are copied. What the library hands out by pointer is gone when the
 * callback returns. Any callback may come inside the call, and may call the library. Each function
 * is marked with the thread on which it comes otherwise:
 *
 *   [E]  one of fsAsyncInit's threads, which may block: others take the place of those that do.
 *        But with fsAsyncInit(1) they come one at a time, in any order, and none may wait for a
 *        call that is itself marked [E]
 *   [Q]  a queue of the library, which must not block or call what waits
 *   [C]  always inside the call
 */
#ifndef KIVO_GNI_H
#define KIVO_GNI_H

#include <sys/types.h>
#include <sys/uio.h>

#include "pelq.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct {
  uint32_t cid;
  uint32_t cinum;
  uint32_t uniq;
} GniFid;

/* Who asks. More than 16 groups give EINVAL. */
typedef struct {
  uint32_t uid;
  int32_t numGroups;
  uint32_t gids[16];
} GniCreds;

typedef struct {
  union {
    uint8_t ipv6[16]; /* in network order */
    uint32_t ipv4;    /* in host order */
  } address;
  uint32_t family; /* AF_INET or AF_INET6; else it is no address */
  uint8_t flags;
} GniIpAddr;

typedef void (*GniCallbackFunc)(void* arg, int status);
/* Copies the bytes of a reply. It must not block. */
typedef void (*RespCopyCallbackFunc)(int length, uint8_t* bytes, void* arg);

/* ---- Files, buckets and accounts */

/* `itype` is the file's type << 16 | its subtype; times are in milliseconds. The first two members
 * are left alone when the walk has none. */
typedef struct {
  char* trailpath;
  GniFid fid;
  uint32_t itype;
  uint64_t lblocks;
  uint64_t nblocks;
  uint64_t mtime;
  uint64_t fileSize;
} GniPathWalkResultWA;

typedef struct {
  char* path;
} GniGetPathFromFidWA;

/* `fs` is a cluster, from getFS; `fh` an open file. `h` is the former beside a fid, and without one
 * the latter. Every call on a file comes after the writes that were made before it. But what was
 * written to an object can be read only after its sync. */
typedef struct {
  GniCallbackFunc cgoCallback; /* not used */
  /* Starts 1 to 32 threads. The first call counts. */
  int (*fsAsyncInit)(int numPoolThreads);
  /* [E] Of the flags count the access mode, O_CREAT and O_EXCL. With `fs` 0 the path tells the
   * cluster. */
  void (*fileOpen)(uint64_t fs, const char* path, int flags, mode_t mode, uint64_t* fh,
                   GniCallbackFunc cb, void* arg);
  /* [Q] Of both, only the first vector counts, and it has less than 2 GiB. */
  void (*fileRead)(uint64_t fh, const struct iovec* iov, int iovcnt, off_t offset,
                   ssize_t* bytesRead, GniCallbackFunc cb, void* arg);
  /* [Q] With `waitForFlush` it calls back when the bytes are in the library's buffers, not yet on a
   * server. Without, the vector begins at a page of getSharedMemPages and ends within it. The page
   * is the library's unless the status is EINVAL, and a failure is that of each sync and of the
   * close until the next write. That fails, too, unless it is of this kind and a sync has told of
   * the failure. Callbacks are held back while more than 128 writes of the file are under way. */
  void (*fileWrite)(uint64_t fh, const struct iovec* iov, int iovcnt, off_t offset,
                    ssize_t* bytesWritten, bool waitForFlush, GniCallbackFunc cb, void* arg);
  /* [E] Sends what was written; if nothing was, it takes 3 seconds at most, whichever server is
   * silent. The handle is gone, whatever the status. */
  void (*fileClose)(uint64_t fh, GniCallbackFunc cb, void* arg);
  /* [E] NULL, "" and "default" are the first cluster. `isQuon` makes this process the object store,
   * with the settings of conf/quon-core-site.xml. */
  void (*getFS)(const char* clusterName, bool isQuon, uint64_t* fs, GniCallbackFunc cb, void* arg);
  /* [Q] A file (type 1) or a future chunk (6) without a name. It stays once a sync confirms it. */
  void (*createDanglingFid)(uint64_t fs, uint32_t cid, const GniFid* parent, int ftype,
                            int fsubtype, int compressType, int64_t chunkIdx, int64_t chunkSize,
                            GniFid* fid, uint64_t* snapId, GniCallbackFunc cb, void* arg);
  /* [Q] Reads and writes are then made for `creds`. The rights that the flags ask for are checked,
   * but not with O_CREAT, nor the object store's for its objects. */
  void (*openFid)(uint64_t fs, const GniFid* fid, int flags, uint64_t* fh, const GniCreds* creds,
                  GniCallbackFunc cb, void* arg);
  /* [Q] */
  void (*statFid)(uint64_t h, const GniFid* fid, uint64_t* lblocks, uint64_t* nblocks,
                  uint64_t* mtime, uint64_t* size, GniCallbackFunc cb, void* arg);
  /* [E] `fid` may be NULL. */
  void (*statFile)(uint64_t fs, const char* path, uint64_t* lblocks, uint64_t* nblocks,
                   uint64_t* mtime, uint64_t* size, uint32_t* itype, GniFid* fid,
                   const GniCreds* creds, GniCallbackFunc cb, void* arg);
  /* [Q] Puts the file on the servers' disks. With something to verify it confirms the file, and
   * then reaches none of its chunks: sync once without, first.
   * When a write without `waitForFlush` has failed, every sync by fid tells so until the file's
   * last handle is closed, and the handle's further writes fail, too, until a sync by it has told.
   */
  void (*syncFileAndConfirm)(uint64_t h, const GniFid* fid, const GniFid* verifyParent,
                             int64_t verifyBlocks, uint64_t* lblocks, uint64_t* nblocks,
                             uint64_t* mtime, uint64_t* size, GniCallbackFunc cb, void* arg);
  /* [E] */
  void (*getPathFromFid)(uint64_t fs, const GniFid* fid, GniGetPathFromFidWA* result,
                         GniCallbackFunc cb, void* arg);
  /* [E] Of a file without a name. */
  void (*deleteFid)(uint64_t fs, const GniFid* fid, uint64_t minSnapId, GniCallbackFunc cb,
                    void* arg);
  /* [E] These four set *error at once, unless they refuse their arguments, to a text that is final
   * in the callback. Their status may also be -1 to -3, of a volume's command. Without `parent` the
   * cluster chooses it; `isStorageOptimizedEC` may be NULL. */
  void (*createBucket)(uint64_t fs, const char* parent, const char* bucket, const char* domain,
                       const char* account, uint32_t accountId, bool worm, uint64_t ownerUid,
                       const bool* isStorageOptimizedEC, char** error, GniCallbackFunc cb,
                       void* arg);
  void (*removeBucket)(uint64_t fs, const char* bucket, const char* domain, char** error,
                       GniCallbackFunc cb, void* arg);
  /* `properties` is an S3AccountProperties. */
  void (*createAccount)(uint64_t fs, const char* domain, const char* account,
                        const void* properties, int length, char** error, GniCallbackFunc cb,
                        void* arg);
  void (*deleteAccount)(uint64_t fs, const char* domain, const char* account, char** error,
                        GniCallbackFunc cb, void* arg);
  /* [Q] A request of the host's own: to a file server of the fid, and to a service of this node. */
  void (*sendRequestToYorm)(uint64_t fs, const GniFid* fid, int program, int procedure,
                            const void* request, int length, RespCopyCallbackFunc copy,
                            void* copyArg, GniCallbackFunc cb, void* arg);
  void (*sendRequestToLocalService)(uint64_t fs, uint16_t port, int program, int procedure,
                                    const void* request, int length, RespCopyCallbackFunc copy,
                                    void* copyArg, GniCallbackFunc cb, void* arg);
  /* [E] The result is filled in also after an error. */
  void (*pathWalk)(uint64_t fs, const char* path, int resolveLast, int isTable, int skipCache,
                   int abortAtS3Bucket, GniPathWalkResultWA* result, const GniCreds* creds,
                   GniCallbackFunc cb, void* arg);
  /* [Q] Has the server fetch a range into its cache, or drop it. */
  void (*adviseFid)(uint64_t fs, const GniFid* fid, uint64_t offset, uint64_t length,
                    bool needsToBeCached, GniCallbackFunc cb, void* arg);
  /* [Q] Makes these the chunks of the file. */
  void (*importFileChunks)(uint64_t fh, const GniFid* fids, int numFids, uint64_t chunkSize,
                           GniCallbackFunc cb, void* arg);
  /* [C] Each hands over a ListInterfaceInfo. */
  void (*getInterfaces)(uint64_t fs, RespCopyCallbackFunc copy, void* copyArg, GniCallbackFunc cb,
                        void* arg);
  void (*getVipInterfaces)(uint64_t fs, RespCopyCallbackFunc copy, void* copyArg,
                           GniCallbackFunc cb, void* arg);
  void (*setRdmaTransport)(uint64_t fs, bool enable);
  /* Forgets the names of a bucket and its tables. */
  void (*invalClntCaches)(uint64_t fs, const char* name, int nameLen, const char* path, int pathLen,
                          const GniFid* bucket, const GniFid* parent);
  /* [Q] The chunks from an index on, 0.0.0 where there is none. `eof` may be NULL. */
  void (*fetchFids)(uint64_t fs, const GniFid* file, uint64_t chunkIdx, uint32_t maxFids,
                    GniFid* fids, bool* eof, GniCallbackFunc cb, void* arg);
} GniFileClientCalls;

typedef struct {
  GniCallbackFunc cgoCallback; /* not used */
  /* [E] Containers to write into, for this host unless there is an address. The reply is a
   * ContainerAssignResponse. */
  void (*containerAssign)(uint64_t fs, uint32_t volId, bool fetchMetaContainers,
                          const GniIpAddr* clientIp, uint32_t port, uint8_t** reply, int* length,
                          GniCallbackFunc cb, void* arg);
  /* [Q] */
  void (*sendRequestToDiva)(uint64_t fs, int program, int procedure, const void* request,
                            int length, RespCopyCallbackFunc copy, void* copyArg,
                            GniCallbackFunc cb, void* arg);
} GniProxyCalls;

/* Pages of 128 KiB, as many as KIVO_CLIENT_ADDITIONAL_SHMEM has bytes for. */
typedef struct {
  /* [C] May give fewer than are wanted; ENOMEM while there is none. */
  void (*getSharedMemPages)(int wanted, uint64_t* pages, int* given, GniCallbackFunc cb, void* arg);
  void (*freeSharedMemPages)(int count, const uint64_t* pages);
  void (*getSharedMemInfo)(uint64_t* base, uint64_t* size);
} GniShmemCalls;

/* ---- Calls between servers */

/* [Q] Gets each call, which is to be answered with sendReply. */
typedef void (*GniUpCallFunc)(uint32_t moduleIdx, uint64_t binding, uint64_t context, int program,
                              int procedure, uint8_t* message, int length);
/* What sendRequest takes `copy` for when a file or table server (programs 28, 35, 37 and 38) sends
 * bulk data, and for reads and gets even without: it says where the data goes, and does not get the
 * message. Bulk data from any other program gives EPROTO. */
typedef void (*GniVectorsFunc)(void* arg, int length, bool isRdma, int* count, struct iovec** iov);

typedef struct {
  /* Sets gni_ClusterName. In a secure cluster it takes the user's ticket, or with `server` the
   * node's; the tickets of callers are those sealed with that ticket's key. */
  int (*initSecurity)(bool server);
  /* Serves the programs on module 0 to 3. EADDRINUSE when that is not at the port asked for. */
  int (*initRpcServer)(const char* processName, uint32_t nameLen, uint32_t port,
                       uint32_t numThreads, const int* programs, uint32_t numPrograms,
                       uint32_t moduleIdx, bool isClient, GniUpCallFunc serve);
  /* 0 without an address, and before module 0 runs. Never freed. */
  uint64_t (*getBinding)(const char* hostName, uint32_t nameLen, const GniIpAddr* ips,
                         uint32_t numIps, uint32_t port, uint32_t srcPort, bool isSecure,
                         uint32_t moduleIdx, uint32_t flags, uint64_t peerId);
  /* These two call back only if they return 0: [Q], and on a thread that may block. */
  int (*sendRequest)(uint64_t binding, int program, int procedure, bool encryptProtobuf,
                     bool hasRdmaPayload, const struct iovec* request, RespCopyCallbackFunc copy,
                     void* copyArg, GniCallbackFunc cb, void* arg);
  int (*sendReply)(uint64_t binding, uint64_t context, const struct iovec* reply,
                   GniCallbackFunc cb, void* arg);
} GniRpcCalls;

typedef struct {
  /* The address of the object store's 34 counters of 64 bits, in the node's statistics. */
  void (*initQUONStats)(uint64_t* address);
} GniQUONStatsCalls;

/* ---- Tables. The words are the calls of pelq.h, which tells what they do.
 *
 * Handles are the same numbers, whichever type they have here. Byte strings are not copied and have
 * less than 2 GiB; the table names of an admin end with a zero.
 *
 * A send ends with one call of its table's word 0, on a thread of the table interface or inside the
 * call, and the library then destroys the put, delete or get. Only when word 0 or the record is
 * NULL does it return EINVAL, and the handle stays the host's. */

typedef struct {
  const byte_t* key;
  size_t keyLen;
  const hb_cell_t** cells;
  size_t cellCount;
} PelqResult;

/* The host's, one for each send under way. A multi-get of which a row fails gives EIO. */
typedef struct {
  PelqResult* results;
  int numResults;
  void* cbarg;
  uint64_t schemaVn;
} GniPelqResultsWA;

typedef struct {
  struct iovec data; /* an ObjectStoreTableAttrs */
} GniAttrsWA;

typedef const struct iovec* GniBytes;

typedef struct {
  GniCallbackFunc cgoCallback; /* the host's to set */
  /* *fs is as that of getFS. */
  int32_t (*pelqConnectionCreate)(const char* hosts, const char* unused, uint64_t* connection,
                                  uint64_t* fs);
  int32_t (*pelqConnectionDestroy)(pelq_connection_t connection);
  int32_t (*pelqAdminCreate)(uint64_t connection, uint64_t* admin);
  int32_t (*pelqAdminDestroy)(pelq_admin_t admin, hb_admin_disconnection_cb cb, void* extra);
  int32_t (*pelqClientCreate)(uint64_t connection, uint64_t* client);
  int32_t (*pelqClientDestroy)(pelq_client_t client, hb_client_disconnection_cb cb, void* extra);

  int32_t (*pelqColdescCreate)(GniBytes family, uint64_t* coldesc);
  int32_t (*pelqColdescDestroy)(pelq_columndesc coldesc);
  int32_t (*pelqColdescSetMaxVersions)(pelq_columndesc coldesc, int32_t versions);
  int32_t (*pelqColdescSetMinVersions)(pelq_columndesc coldesc, int32_t versions);
  int32_t (*pelqColdescSetTTL)(pelq_columndesc coldesc, int32_t seconds);
  int32_t (*pelqColdescSetInMemory)(pelq_columndesc coldesc, int32_t inMemory);

  int32_t (*pelqTableCreate)(uint64_t admin, GniBytes nameSpace, GniBytes table,
                             const uint64_t* coldescs, int count);
  int32_t (*pelqTableExists)(uint64_t admin, GniBytes nameSpace, GniBytes table);
  int32_t (*pelqTableDelete)(uint64_t admin, GniBytes nameSpace, GniBytes table);
  int32_t (*pelqTableExpire)(uint64_t admin, GniBytes nameSpace, GniBytes table);
  int32_t (*pelqTableIsOLT)(uint64_t admin, GniBytes nameSpace, GniBytes table);
  int32_t (*pelqTableAddColumnFamily)(uint64_t admin, GniBytes nameSpace, GniBytes table,
                                      uint64_t coldesc);
  int32_t (*pelqTableModifyColumnFamily)(uint64_t admin, GniBytes nameSpace, GniBytes table,
                                         uint64_t coldesc);

  int32_t (*pelqPutCreate)(GniBytes key, uint64_t* put);
  int32_t (*pelqPutDestroy)(pelq_mutation_t put);
  int32_t (*pelqPutSetTableName)(uint64_t put, GniBytes table);
  int32_t (*pelqPutSetDurability)(pelq_mutation_t put, bool durability);
  int32_t (*pelqPutSetBufferable)(pelq_mutation_t put, bool bufferable);
  int32_t (*pelqPutAddColumn)(uint64_t put, GniBytes family, GniBytes qualifier, GniBytes value);
  int32_t (*pelqPutAddTsColumn)(uint64_t put, GniBytes family, GniBytes qualifier, GniBytes value,
                                int64_t ts);
  int32_t (*pelqPutAddDeleteColumn)(uint64_t put, GniBytes family, GniBytes qualifier);
  int32_t (*pelqPutSend)(uint64_t client, uint64_t put, void* cbarg, GniPelqResultsWA* record);

  int32_t (*pelqGetCreate)(GniBytes key, uint64_t* get);
  int32_t (*pelqGetDestroy)(pelq_get_t get);
  int32_t (*pelqGetSetTableName)(uint64_t get, GniBytes table);
  int32_t (*pelqGetSetFilter)(uint64_t get, GniBytes filter);
  int32_t (*pelqGetSetNumVersions)(pelq_get_t get, int32_t versions);
  int32_t (*pelqGetSetTimeStamp)(pelq_get_t get, int64_t ts);
  int32_t (*pelqGetSetTimeRange)(pelq_get_t get, int64_t minTs, int64_t maxTs);
  int32_t (*pelqGetAddColumn)(uint64_t get, GniBytes family, GniBytes qualifier);
  int32_t (*pelqGetSend)(uint64_t client, uint64_t get, void* cbarg, GniPelqResultsWA* record);

  int32_t (*pelqMultiGetCreate)(const GniBytes* keys, int count, uint64_t* get);
  int32_t (*pelqMultiGetDestroy)(pelq_multiget_t get);
  int32_t (*pelqMultiGetSetTableName)(uint64_t get, GniBytes table);
  int32_t (*pelqMultiGetSetFilter)(uint64_t get, uint32_t index, GniBytes filter);
  int32_t (*pelqMultiGetSetNumVersions)(pelq_multiget_t get, uint32_t index, int32_t versions);
  int32_t (*pelqMultiGetSetTimeStamp)(pelq_multiget_t get, uint32_t index, int64_t ts);
  int32_t (*pelqMultiGetSetTimeRange)(pelq_multiget_t get, uint32_t index, int64_t minTs,
                                      int64_t maxTs);
  int32_t (*pelqMultiGetAddColumn)(uint64_t get, uint32_t index, GniBytes family,
                                   GniBytes qualifier);
  int32_t (*pelqMultiGetSend)(uint64_t client, uint64_t get, void* cbarg, GniPelqResultsWA* record);

  int32_t (*pelqScannerCreate)(uint64_t client, uint64_t* scanner);
  int32_t (*pelqScannerDestroy)(pelq_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra);
  int32_t (*pelqScannerSetTable)(uint64_t scanner, GniBytes table);
  int32_t (*pelqScannerSetMaxRows)(pelq_scanner_t scanner, uint32_t rows);
  int32_t (*pelqScannerSetNumVersions)(pelq_scanner_t scanner, uint32_t versions);
  int32_t (*pelqScannerSetTimeStamp)(pelq_scanner_t scanner, int64_t ts);
  int32_t (*pelqScannerSetTimeRange)(pelq_scanner_t scanner, int64_t minTs, int64_t maxTs);
  int32_t (*pelqScannerAddFilter)(uint64_t scanner, GniBytes filter);
  int32_t (*pelqScannerAddColumn)(uint64_t scanner, GniBytes family, GniBytes qualifier);
  int32_t (*pelqScannerSetStartRowKey)(uint64_t scanner, GniBytes key);
  int32_t (*pelqScannerSetEndRowKey)(uint64_t scanner, GniBytes key);
  int32_t (*pelqScannerSetNextRowKey)(uint64_t scanner, GniBytes key);
  int32_t (*pelqScannerNext)(uint64_t scanner, void* cbarg, GniPelqResultsWA* record);

  int32_t (*pelqDeleteCreate)(GniBytes key, uint64_t* del);
  int32_t (*pelqDeleteDestroy)(pelq_mutation_t del);
  int32_t (*pelqDeleteSetTable)(uint64_t del, GniBytes table);
  int32_t (*pelqDeleteAddColumn)(uint64_t del, GniBytes family, GniBytes qualifier, int64_t ts);
  int32_t (*pelqDeleteSetMinSnapId)(pelq_delete_t del, uint64_t minSnapId);
  int32_t (*pelqDeleteSend)(uint64_t client, uint64_t del, void* cbarg, GniPelqResultsWA* record);

  /* These three wait, see below. Bytes that are no such message give EBADE. The second calls word 0
   * before it returns, with the same status. */
  int32_t (*pelqUpdateObjStoreAttrs)(uint64_t client, const GniFid* table, const void* attrs,
                                     int length);
  int32_t (*pelqGetObjStoreAttrs)(uint64_t client, const GniFid* table, void* cbarg,
                                  GniAttrsWA* record, int forceRefresh);
  int32_t (*pelqUpdateBucketVn)(uint64_t client, const GniFid* table, const void* vnInfo,
                                int length, const void* verifyVnInfo, int verifyLength);
} GniPelqCalls;

typedef struct {
  void* cbarg;
  struct iovec version; /* that the index has made for the row, if it was asked to */
  uint64_t schemaVn;
} GniBraskPutResultWA;

/* The index of a bucket's objects. Its puts and deletes are filled with the words above. */
typedef struct {
  GniCallbackFunc cgoCallback; /* the host's to set */
  /* From now on no put or delete of either table waits in a buffer. */
  void (*pelqBraskSetProcAsQuon)(void);
  int32_t (*pelqBraskTableSetAsOLT)(uint64_t admin, GniBytes nameSpace, GniBytes table);
  int32_t (*pelqBraskPutCreate)(GniBytes key, uint64_t* put);
  int32_t (*pelqBraskPutSetGenVersionId)(pelq_put_t put, bool generate);
  int32_t (*pelqBraskPutSetMinSnapId)(pelq_put_t put, uint64_t minSnapId);
  /* Mind the order of the last two. A put whose reply was lost may leave two versions. */
  int32_t (*pelqBraskPutSend)(uint64_t client, uint64_t put, GniBraskPutResultWA* record,
                              void* cbarg);
  int32_t (*pelqBraskDeleteCreate)(GniBytes key, uint64_t* del);
} GniPelqBraskCalls;

extern GniRpcCalls gniRpcCalls;
extern GniFileClientCalls gniFileClientCalls;
extern GniProxyCalls gniProxyCalls;
extern GniShmemCalls gniSharedMemoryCalls;
extern GniQUONStatsCalls gniQUONStatsCalls;
extern GniPelqCalls gniPelqCalls;
extern GniPelqBraskCalls gniPelqBraskCalls;
extern const char* gni_ClusterName;

/* ---- What the object store adds to pelq.h */

int32_t pelq_put_create_brask(const byte_t* row, size_t row_len, pelq_put_t* put);
int32_t pelq_delete_create_brask(const byte_t* row, size_t row_len, pelq_delete_t* del);
/* The index then appends a version to the row's key. A put that is not the index's ignores it. */
int32_t pelq_put_set_generate_versionid(pelq_put_t put, bool generate);
int32_t pelq_put_set_minsnapid(pelq_put_t put, uint64_t min_snap_id);
int32_t pelq_admin_table_set_as_olt(pelq_admin_t admin, const char* name_space, const char* table);

/* For C++ hosts: `table` is a FidMsg, `attrs` an ObjectStoreTableAttrs, the versions are
 * S3BucketVnInfo. Of the attributes only preparefordeletetimestamp can be updated. The versions
 * are replaced if they still are those expected. */
int32_t pelq_client_get_objectstore_attrs(pelq_client_t client, const void* table, void* attrs,
                                          bool force_refresh);
int32_t pelq_client_update_objectstore_attrs(pelq_client_t client, const void* table,
                                             const void* attrs);
int32_t pelq_client_update_s3bucket_vn(pelq_client_t client, const void* table,
                                       const void* versions, const void* expected);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_GNI_H */
