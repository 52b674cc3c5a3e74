/* Replication of tables, for C programs. The rules at the top of pelq.h hold here, too.
 *
 * A table is named by its path: "/kivo/other/t" in the cluster "other", "/t" in the default one.
 * Paths are not copied: they stay until the callback, those of a descriptor while it is used.
 */
#ifndef KIVO_PELQ_REPL_H
#define KIVO_PELQ_REPL_H

#include "pelq.h"

#ifdef __cplusplus
extern "C" {
#endif

#define PELQ_ERR_SOURCE_TABLE (-10020)  /* its path is none, or it cannot be opened */
#define PELQ_ERR_REPLICA_TABLE (-10021) /* the same */
#define PELQ_ERR_NO_SUCH_UPSTREAM (-10022)
#define PELQ_ERR_NO_SUCH_REPLICA (-10023)
#define PELQ_ERR_NEW_REPLICA_TABLE (-10024)
#define PELQ_ERR_NO_SUCH_COLUMN (-10025)
#define PELQ_ERR_REPLICA_EXISTS (-10026)
#define PELQ_ERR_UPSTREAM_EXISTS (-10027)
#define PELQ_ERR_NO_REPLICATION (-10028) /* the server does not offer it */
#define PELQ_ERR_SAME_TABLE (-10029)
#define PELQ_ERR_BULK_LOAD (-10030)   /* the source is being loaded */
#define PELQ_ERR_DESC_IN_USE (-10031) /* by a call that has not called back */
#define PELQ_ERR_MULTIMASTER_WITH_EXISTING (-10034)
#define PELQ_ERR_NO_DIRECT_COPY (-10035) /* the replica may have been added, but is not filled */

typedef void *pelq_repl_desc_t, *hb_repl_desc_t;
typedef void *pelq_repl_desc_iter_t, *hb_repl_desc_iter_t;
typedef void *pelq_repl_column_t, *hb_repl_column_t;
typedef void *pelq_repl_stats_t, *hb_repl_stats_t;

typedef enum { off = 0, lzf = 2, lz4 = 3, zlib = 4 } hb_compression_type_t;
typedef enum { COPY_IN_PROGRESS = 0, REPLICATING = 1 } hb_replication_state_t;

/* ---- Describing a replica. Options that are not set are not sent. */

int32_t pelq_create_repl(pelq_repl_desc_t* desc);
int32_t pelq_repl_set_src(pelq_repl_desc_t desc, const char* src);
int32_t pelq_repl_set_dst(pelq_repl_desc_t desc, const char* dst);
/* The table that takes the replica's place in an edit. */
int32_t pelq_repl_set_new_replica(pelq_repl_desc_t desc, const char* replica);
int32_t pelq_repl_set_sync(pelq_repl_desc_t desc, bool sync);
int32_t pelq_repl_set_pause(pelq_repl_desc_t desc, bool paused);
int32_t pelq_repl_set_throttle(pelq_repl_desc_t desc, bool throttle);
int32_t pelq_repl_set_encrypt(pelq_repl_desc_t desc, bool encrypt);
int32_t pelq_repl_set_cmprs(pelq_repl_desc_t desc, hb_compression_type_t compression);
/* For the automatic set-up, which takes only one of the two. */
int32_t pelq_repl_set_mmaster(pelq_repl_desc_t desc, bool multimaster);
int32_t pelq_repl_desc_set_use_existing_replica(pelq_repl_desc_t desc, bool use_existing);
/* "family" or "family:qualifier", up to col_size or a zero byte; it is copied. Of a family and its
 * columns, what was added last counts. Without any, all columns are replicated. Adding an empty
 * text says so for good, also to an edit. */
int32_t pelq_repl_add_col(pelq_repl_desc_t desc, const char* col, size_t col_size);
int32_t pelq_repl_remove_col(pelq_repl_desc_t desc, const char* col, size_t col_size);
int32_t pelq_repl_clear_col(pelq_repl_desc_t desc);
/* Also for those of a listing. */
int32_t pelq_repl_destory_config(pelq_repl_desc_t desc);

/* ---- Changing replication. A source knows its replicas, a replica its upstreams. */

typedef void (*hb_repl_add_replica_cb)(int32_t err, hb_admin_t admin, hb_repl_desc_t desc,
                                       void* extra);
typedef hb_repl_add_replica_cb hb_repl_auto_setup_cb, hb_repl_edit_replica_cb;
typedef void (*hb_repl_add_upstream_cb)(int32_t err, hb_admin_t admin, const char* src,
                                        const char* dst, void* extra);
typedef hb_repl_add_upstream_cb hb_repl_remove_upstream_cb, hb_repl_remove_replica_cb,
    hb_repl_pause_replica_cb, hb_repl_resume_replica_cb;

int32_t pelq_admin_repl_add_replica(pelq_admin_t admin, pelq_repl_desc_t desc,
                                    hb_repl_add_replica_cb cb, void* extra);
/* Has the servers make the replica, copy the rows and add the upstream. */
int32_t pelq_admin_repl_auto_setup(pelq_admin_t admin, pelq_repl_desc_t desc,
                                   hb_repl_auto_setup_cb cb, void* extra);
int32_t pelq_admin_repl_edit_replica(pelq_admin_t admin, pelq_repl_desc_t desc,
                                     hb_repl_edit_replica_cb cb, void* extra);
int32_t pelq_admin_repl_pause_replica(pelq_admin_t admin, const char* src, const char* dst,
                                      hb_repl_pause_replica_cb cb, void* extra);
int32_t pelq_admin_repl_resume_replica(pelq_admin_t admin, const char* src, const char* dst,
                                       hb_repl_resume_replica_cb cb, void* extra);
int32_t pelq_admin_repl_remove_replica(pelq_admin_t admin, const char* src, const char* dst,
                                       hb_repl_remove_replica_cb cb, void* extra);
int32_t pelq_admin_repl_add_upstream(pelq_admin_t admin, const char* src, const char* dst,
                                     hb_repl_add_upstream_cb cb, void* extra);
int32_t pelq_admin_repl_remove_upstream(pelq_admin_t admin, const char* src, const char* dst,
                                        hb_repl_remove_upstream_cb cb, void* extra);

/* ---- Listings. The iterator lasts for the callback; it may be NULL after an error. */

typedef void (*hb_repl_list_replica_cb)(int32_t err, hb_admin_t admin, const char* src,
                                        hb_repl_desc_iter_t iter, bool refresh, void* extra);
typedef void (*hb_repl_list_upstream_cb)(int32_t err, hb_admin_t admin, const char* replica,
                                         hb_repl_desc_iter_t iter, void* extra);

/* With `refresh` the statistics are gathered anew. */
int32_t pelq_admin_repl_list_replica(pelq_admin_t admin, const char* src, bool refresh,
                                     hb_repl_list_replica_cb cb, void* extra);
int32_t pelq_admin_repl_list_upstream(pelq_admin_t admin, const char* replica,
                                      hb_repl_list_upstream_cb cb, void* extra);
/* A new descriptor, which is the caller's to destroy; NULL after the last. */
int32_t pelq_repl_list_next_desc(pelq_repl_desc_iter_t iter, pelq_repl_desc_t* desc);

/* ---- Reading a descriptor. What these give belongs to it. */

/* Of a listed one "/kivo/cluster/path", else the source. */
int32_t pelq_repl_get_table(pelq_repl_desc_t desc, char** table);
int32_t pelq_repl_stats_get_uuid(pelq_repl_desc_t desc, char** uuid);
int32_t pelq_repl_get_pause(pelq_repl_desc_t desc, bool* paused);
int32_t pelq_repl_desc_get_replication_state(pelq_repl_desc_t desc, hb_replication_state_t* state);
/* The variable stays as it is for an upstream, and for a compression that has no name here. */
int32_t pelq_repl_get_compress(pelq_repl_desc_t desc, hb_compression_type_t* compression);
/* These four give EINVAL for an upstream. */
int32_t pelq_repl_get_throttle(pelq_repl_desc_t desc, bool* throttle);
int32_t pelq_repl_desc_get_issynchronous(pelq_repl_desc_t desc, bool* sync);
int32_t pelq_repl_desc_get_isencrpted(pelq_repl_desc_t desc, bool* encrypt);
int32_t pelq_repl_get_stats(pelq_repl_desc_t desc, hb_repl_stats_t* stats);
/* For a listed replica it may ask the cluster for names. Later calls give the same list. */
int32_t pelq_repl_get_columns(pelq_repl_desc_t desc, hb_repl_column_t** col_list,
                              size_t* col_list_length);
int32_t pelq_repl_desc_get_family(pelq_repl_column_t col, char** family, size_t* family_len);
/* NULL for a whole family. */
int32_t pelq_repl_desc_get_qualifier(pelq_repl_column_t col, char** qualifier,
                                     size_t* qualifier_len);

/* Whether no puts are pending. */
int32_t pelq_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* isuptodate);
int32_t pelq_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* minpendingts);
int32_t pelq_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* maxpendingts);
int32_t pelq_repl_stats_get_bucketspending(hb_repl_stats_t stats, uint64_t* bucketspending);
int32_t pelq_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* bytespending);
int32_t pelq_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* putspending);
int32_t pelq_repl_stats_get_copy_percentage(hb_repl_stats_t stats, uint8_t* percent);
/* The first error that replication met, or 0. */
int32_t pelq_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* errorno);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_PELQ_REPL_H */
