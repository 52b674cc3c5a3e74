/* Tables of the cluster for C programs. Link with -lKivoClient.
 *
 *   static void stored(int32_t err, hb_client_t client, hb_mutation_t put, hb_result_t result,
 *                      void* extra) {
 *     pelq_mutation_destroy(put);
 *   }
 *   ...
 *   pelq_connection_create(NULL, NULL, &connection, NULL);
 *   pelq_client_create(connection, &client);
 *   pelq_put_create((const byte_t*)"row", 3, &put);
 *   pelq_mutation_set_table(put, "/people", 7);
 *   pelq_put_add_column(put, "family", 6, (const byte_t*)"name", 4, (const byte_t*)"Ada", 3);
 *   pelq_mutation_send(client, put, stored, NULL);
 *   pelq_client_flush(client, flushed, NULL);
 *
 * examples/tables.c is a whole program. Replication is in pelq_repl.h; hb.h has the same calls
 * under the names of the HBase interface.
 *
 * Codes. Calls return 0 or an error number and never set errno. A refused argument, such as a null
 * handle or output, gives EINVAL and a line in the log. A call with a callback returns 0 and
 * reports through the callback, exactly once; only a null callback makes it return EINVAL. ENOBUFS
 * there means that too much is waiting, for threads or for this table's servers: wait for some
 * callbacks and send again. What a server says of a row comes negated (-EINVAL, -EFBIG, -EACCES,
 * -ENOENT), and so does why none is found for it (-EAGAIN, -ENODEV), but both are positive for puts
 * and deletes. ESTALE means that the table is gone; once in its life a handle opens the table anew
 * by itself, later its next send does. A scanner does not: each step gives ESTALE, and a new
 * scanner finds the new table. -EFBIG from a get means that the row does not fit into one reply,
 * which holds 16 MB in all: a scan reads it.
 *
 * Ownership. Whoever creates a handle destroys it, in any order: what still needs a client or a
 * connection keeps it working. Keys, names and values need no terminating zero and are not copied:
 * they stay as they are from the call that takes them until the callback of the handle's last send.
 * A scanner's stay until its first step has called back with 0, its table name and namespace until
 * it is destroyed; the text of a filter only during the call. Results are the caller's to destroy,
 * also when they come with an error. They own all that they show, cells included; an array of
 * results lasts only for the callback.
 *
 * Threads. A refusal, and a flush or a client's destroy with nothing pending, call back inside the
 * call: hold no lock there that the callback takes. All else calls back on the library's threads,
 * side by side. A callback may send, flush and destroy, its own handle too, but must not wait for
 * another callback. Connections, clients and admins may be shared by threads; other handles serve
 * one at a time. From a send to its callback, all calls on that handle give EINVAL. The first send
 * to a table waits while the table is opened; so may one after a long pause, once another table has
 * taken its place, or with a family that the table is not known to have.
 *
 * Order. There is none between sends: wait for the callback, or flush. A put or delete is stored
 * when its callback says 0, and may or may not be after an error. It waits in a buffer for some 3
 * seconds unless it is flushed, so who waits for callbacks flushes first. What waits is lost if the
 * program ends without a flush. An append or increment is never repeated: after an error it has
 * counted once or not at all.
 *
 * Settings. Beside the two files that hdfs.h tells of, conf/dbclient.conf must exist, if empty. A
 * table name that begins with "/" is a path; others are mapped to one by the rules of the site
 * file's hbase.table.namespace.mappings. A namespace only comes back with the results. There also:
 *
 *   fs.kivo.pool.threads             threads that send, and that call back            (10)
 *   fs.kivo.pool.queue.max_size      sends that may wait for them, and operations of
 *                                    one table for its servers; 0 for any number      (10000)
 *   db.kivo.table.threshold.sec      after which a table is opened anew               (3600)
 *   db.kivo.putbuffer.threshold.sec  how long a put may wait in its buffer
 *
 * In the child of a process that has connected and then forked, calls fail with ENOTCONN.
 */
#ifndef KIVO_PELQ_H
#define KIVO_PELQ_H

#include <errno.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

#define PELQ_ERR_NO_SCANNER (-10000) /* a scan could not be set up */
#define PELQ_ANSWER_NO (-10001)      /* of the two calls that ask about a table's state */

typedef uint8_t byte_t;

typedef void *pelq_connection_t, *hb_connection_t;
typedef void *pelq_client_t, *hb_client_t;
typedef void *pelq_admin_t, *hb_admin_t;
typedef void *pelq_columndesc, *hb_columndesc;
typedef void *pelq_get_t, *hb_get_t;
typedef void *pelq_multiget_t, *hb_multiget_t;
typedef void *pelq_mutation_t, *hb_mutation_t; /* any of the next four */
typedef void *pelq_put_t, *hb_put_t;
typedef void *pelq_delete_t, *hb_delete_t;
typedef void *pelq_increment_t, *hb_increment_t;
typedef void *pelq_append_t, *hb_append_t;
typedef void *pelq_scanner_t, *hb_scanner_t;
typedef void *pelq_result_t, *hb_result_t;

/* One version of one column. Times are milliseconds since the epoch; INT64_MAX in a mutation is the
 * server's time. */
typedef struct hb_cell_type {
  byte_t* row;
  size_t row_len;
  byte_t* family;
  size_t family_len;
  byte_t* qualifier;
  size_t qualifier_len;
  byte_t* value;
  size_t value_len;
  int64_t ts;
  int64_t flags_; /* 0 in results; neither of these two is read */
  void* private_;
} hb_cell_t;

/* ---- Connections and clients */

/* `hosts` is a cluster's name or its "host[:port],...", or NULL for the default one; `dummy` is
 * ignored. With a `user` all is done in his name, if this process may act for others, else in its
 * own; -EACCES when it loses that right. 1 when there is no such cluster, or no
 * conf/dbclient.conf. */
int32_t pelq_connection_create(const char* hosts, const char* dummy, pelq_connection_t* conn_ptr,
                               const char* user);
/* The library's own object for the cluster, for hosts that know it; EINVAL for NULL. */
uint64_t pelq_connection_get_client(pelq_connection_t connection);
/* Sends the puts that are still buffered, and waits for that, but not more than 30 seconds. Those
 * that must not be lost are flushed by the client first. */
int32_t pelq_connection_destroy(pelq_connection_t connection);

typedef void (*hb_client_flush_cb)(int32_t err, hb_client_t client, void* extra);
typedef void (*hb_client_disconnection_cb)(int32_t err, hb_client_t client, void* extra);

int32_t pelq_client_create(pelq_connection_t connection, pelq_client_t* client_ptr);
/* Calls back after the callbacks of all mutations and flushes that the client took before. It gets
 * 0 also when these failed. */
int32_t pelq_client_flush(pelq_client_t client, hb_client_flush_cb cb, void* extra);
/* Flushes, and calls back when all other callbacks of the client have returned. */
int32_t pelq_client_destroy(pelq_client_t client, hb_client_disconnection_cb cb, void* extra);

/* ---- Making and changing tables. These calls wait for the cluster. */

/* A column family. What is not set is the server's choice. The name is copied. */
int32_t pelq_coldesc_create(const byte_t* family, size_t family_len, pelq_columndesc* col_desc);
int32_t pelq_coldesc_set_maxversions(pelq_columndesc col_desc, int32_t max_versions);
int32_t pelq_coldesc_set_minversions(pelq_columndesc col_desc, int32_t min_versions);
int32_t pelq_coldesc_set_ttl(pelq_columndesc col_desc, int32_t seconds);
int32_t pelq_coldesc_set_inmemory(pelq_columndesc col_desc, int32_t in_memory);
int32_t pelq_coldesc_destroy(pelq_columndesc col_desc);

typedef void (*hb_admin_disconnection_cb)(int32_t err, hb_admin_t admin, void* extra);

int32_t pelq_admin_create(pelq_connection_t connection, pelq_admin_t* admin_ptr);
/* Calls back after all replication calls of the admin did. `cb` may be NULL. */
int32_t pelq_admin_destroy(pelq_admin_t admin, hb_admin_disconnection_cb cb, void* extra);

/* A table that exists gets the families that it lacks; EEXIST if it had the last of them, or if
 * something else has the name. Nothing is undone after an error. */
int32_t pelq_admin_table_create(pelq_admin_t admin, const char* name_space, const char* table,
                                const pelq_columndesc families[], size_t num_families);
int32_t pelq_admin_table_add_column_family(pelq_admin_t admin, const char* name_space,
                                           const char* table, pelq_columndesc family);
int32_t pelq_admin_table_modify_column_family(pelq_admin_t admin, const char* name_space,
                                              const char* table, pelq_columndesc family);
/* Both take whatever has the name, also a file or an empty directory. ENOENT when nothing has. */
int32_t pelq_admin_table_exists(pelq_admin_t admin, const char* name_space, const char* table);
int32_t pelq_admin_table_delete(pelq_admin_t admin, const char* name_space, const char* table);
/* The connection opens the table anew at its next use. */
int32_t pelq_admin_table_expire(pelq_admin_t admin, const char* name_space, const char* table);
/* A flag of this process, which hinders nothing. The last gives 0 or PELQ_ANSWER_NO. */
int32_t pelq_admin_table_disable(pelq_admin_t admin, const char* name_space, const char* table);
int32_t pelq_admin_table_enable(pelq_admin_t admin, const char* name_space, const char* table);
int32_t pelq_admin_table_enabled(pelq_admin_t admin, const char* name_space, const char* table);
/* 0 for an object list table of the object store, else PELQ_ANSWER_NO. */
int32_t pelq_admin_table_isolt(pelq_admin_t admin, const char* name_space, const char* table);

/* ---- Changing a row */

/* Appends and increments bring a result with the new values; puts and deletes NULL. */
typedef void (*hb_mutation_cb)(int32_t err, hb_client_t client, hb_mutation_t mutation,
                               hb_result_t result, void* extra);

int32_t pelq_put_create(const byte_t* row, size_t row_len, pelq_put_t* put);
/* Of the whole row, as long as no column is added: by pelq_delete_add_column or its exact form.
 * Those of puts refuse it. */
int32_t pelq_delete_create(const byte_t* row, size_t row_len, pelq_delete_t* del);
int32_t pelq_increment_create(const byte_t* row, size_t row_len, pelq_increment_t* increment);
int32_t pelq_append_create(const byte_t* row, size_t row_len, pelq_append_t* append);
/* For the object store. Kinds: 1 put, 2 append, 3 increment, 4 delete; 5 put and 7 delete in its
 * index. */
int32_t pelq_put_create_common(const byte_t* row, size_t row_len, pelq_put_t* put, int32_t kind);
int32_t pelq_delete_create_common(const byte_t* row, size_t row_len, pelq_delete_t* del,
                                  int32_t kind);

int32_t pelq_mutation_set_table(pelq_mutation_t mutation, const char* table, size_t table_len);
int32_t pelq_mutation_set_namespace(pelq_mutation_t mutation, const char* name_space,
                                    size_t name_space_len);
int32_t pelq_mutation_set_row(pelq_mutation_t mutation, const byte_t* row, size_t row_len);
/* With false a put or delete is sent at once. Appends and increments always are, and may overtake
 * buffered puts of their row. */
int32_t pelq_mutation_set_bufferable(pelq_mutation_t mutation, bool bufferable);
/* Always EOPNOTSUPP. */
int32_t pelq_mutation_set_durability(pelq_mutation_t mutation, bool durability);

/* A qualifier has up to 65,535 bytes. Only the last of these takes an empty one or an empty value;
 * it ignores the cell's row. */
int32_t pelq_put_add_column(pelq_put_t put, const char* family, size_t family_len,
                            const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                            size_t value_len);
int32_t pelq_put_add_ts_column(pelq_put_t put, const byte_t* family, size_t family_len,
                               const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                               size_t value_len, int64_t timestamp);
int32_t pelq_put_add_cell(pelq_put_t put, const hb_cell_t* cell);
/* Deletes a column up to that time, as a part of the put. An empty qualifier is the column without
 * a name, not the family. */
int32_t pelq_put_add_delete_column(pelq_put_t put, const byte_t* family, size_t family_len,
                                   const byte_t* qualifier, size_t qualifier_len,
                                   int64_t timestamp);

/* The versions of a column up to that time. Without a qualifier those of the whole family, of which
 * the delete may then name nothing else. */
int32_t pelq_delete_add_column(pelq_delete_t del, const byte_t* family, size_t family_len,
                               const byte_t* qualifier, size_t qualifier_len, int64_t timestamp);
/* Just the version of that time. One delete takes only one of these two kinds. */
int32_t pelq_delete_add_column_exact(pelq_delete_t del, const byte_t* family, size_t family_len,
                                     const byte_t* qualifier, size_t qualifier_len,
                                     int64_t timestamp);
/* Up to which the delete of a whole row goes. */
int32_t pelq_delete_set_timestamp(pelq_delete_t del, int64_t timestamp);
/* For the object store. */
int32_t pelq_delete_set_minsnapid(pelq_delete_t del, uint64_t min_snap_id);

/* The counter of the cell's family and qualifier. In the increment's result its value is an int64_t
 * as this machine has it, maybe not aligned; gets and scans show it most significant byte first. */
int32_t pelq_increment_add_column(pelq_increment_t increment, const hb_cell_t* cell,
                                  int64_t amount);
int32_t pelq_append_add_column(pelq_append_t append, const hb_cell_t* cell);

/* After the callback the mutation may be filled further and sent again. */
int32_t pelq_mutation_send(pelq_client_t client, pelq_mutation_t mutation, hb_mutation_cb cb,
                           void* extra);
int32_t pelq_mutation_destroy(pelq_mutation_t mutation);

/* ---- Reading rows by their keys: the newest version of all columns, unless told otherwise */

/* A row that does not exist is a result without cells. */
typedef void (*hb_get_cb)(int32_t err, hb_client_t client, hb_get_t get, hb_result_t result,
                          void* extra);

int32_t pelq_get_create(const byte_t* row, size_t row_len, pelq_get_t* get_ptr);
int32_t pelq_get_set_table(pelq_get_t get, const char* table, size_t table_len);
int32_t pelq_get_set_namespace(pelq_get_t get, const char* name_space, size_t name_space_len);
int32_t pelq_get_set_row(pelq_get_t get, const byte_t* row, size_t row_len);
/* With a NULL qualifier all of the family, as long as none of its columns is added. */
int32_t pelq_get_add_column(pelq_get_t get, const char* family, size_t family_len,
                            const byte_t* qualifier, size_t qualifier_len);
/* An expression such as "PrefixFilter('a') AND SingleColumnValueFilter('f', 'q', =, 'binary:b')".
 * After an error there is no filter. */
int32_t pelq_get_set_filter(pelq_get_t get, const byte_t* filter, int32_t filter_len);
int32_t pelq_get_set_num_versions(pelq_get_t get, int32_t num_versions);
int32_t pelq_get_set_timestamp(pelq_get_t get, int64_t ts);
/* From min_ts up to, but without, max_ts. */
int32_t pelq_get_set_timerange(pelq_get_t get, int64_t min_ts, int64_t max_ts);
int32_t pelq_get_send(pelq_client_t client, pelq_get_t get, hb_get_cb cb, void* extra);
int32_t pelq_get_destroy(pelq_get_t get);

/* The same for several rows of one table, each named by its index. `results` is NULL after an
 * error, else it has one for each row: NULL where just that row failed. */
typedef void (*hb_multiget_cb)(int32_t err, hb_client_t client, hb_multiget_t get,
                               hb_result_t* results, void* extra);

int32_t pelq_multiget_create(const byte_t* rows[], const size_t row_lens[], uint32_t batch_size,
                             pelq_multiget_t* get_ptr);
/* Returns the number of rows, 0 for NULL. */
int32_t pelq_multiget_get_batch_size(pelq_multiget_t get);
int32_t pelq_multiget_set_table(pelq_multiget_t get, const char* table, size_t table_len);
int32_t pelq_multiget_set_namespace(pelq_multiget_t get, const char* name_space,
                                    size_t name_space_len);
int32_t pelq_multiget_set_row(pelq_multiget_t get, uint32_t index, const byte_t* row,
                              size_t row_len);
int32_t pelq_multiget_add_column(pelq_multiget_t get, uint32_t index, const char* family,
                                 size_t family_len, const byte_t* qualifier, size_t qualifier_len);
int32_t pelq_multiget_set_filter(pelq_multiget_t get, uint32_t index, const byte_t* filter,
                                 int32_t filter_len);
int32_t pelq_multiget_set_num_versions(pelq_multiget_t get, uint32_t index, int32_t num_versions);
int32_t pelq_multiget_set_timestamp(pelq_multiget_t get, uint32_t index, int64_t ts);
int32_t pelq_multiget_set_timerange(pelq_multiget_t get, uint32_t index, int64_t min_ts,
                                    int64_t max_ts);
int32_t pelq_multiget_send(pelq_client_t client, pelq_multiget_t get, hb_multiget_cb cb,
                           void* extra);
int32_t pelq_multiget_destroy(pelq_multiget_t get);

/* ---- Reading a range of rows, in the order of their keys. It is set up as a get is, before its
 * first step. */

/* No rows, and 0, at the end. After an error the next step tries again where the scan stood, unless
 * a row could not be read: then all fail. */
typedef void (*hb_scanner_cb)(int32_t err, hb_scanner_t scanner, hb_result_t* results,
                              size_t num_results, void* extra);
typedef void (*hb_scanner_destroy_cb)(int32_t err, hb_scanner_t scanner, void* extra);

int32_t pelq_scanner_create(pelq_client_t client, pelq_scanner_t* scanner_ptr);
int32_t pelq_scanner_set_table(pelq_scanner_t scanner, const char* table, size_t table_len);
int32_t pelq_scanner_set_namespace(pelq_scanner_t scanner, const char* name_space,
                                   size_t name_space_len);
int32_t pelq_scanner_set_start_row(pelq_scanner_t scanner, const byte_t* row, size_t row_len);
/* The first row that is not read, unless it is the start row. */
int32_t pelq_scanner_set_end_row(pelq_scanner_t scanner, const byte_t* row, size_t row_len);
int32_t pelq_scanner_add_column(pelq_scanner_t scanner, const byte_t* family, size_t family_len,
                                const byte_t* qualifier, size_t qualifier_len);
int32_t pelq_scanner_set_filter(pelq_scanner_t scanner, const byte_t* filter, int32_t filter_len);
int32_t pelq_scanner_set_num_versions(pelq_scanner_t scanner, uint32_t num_versions);
int32_t pelq_scanner_set_timestamp(pelq_scanner_t scanner, int64_t ts);
int32_t pelq_scanner_set_timerange(pelq_scanner_t scanner, int64_t min_ts, int64_t max_ts);
/* Of one step, which never brings more than 100; 0 stands for these. */
int32_t pelq_scanner_set_num_max_rows(pelq_scanner_t scanner, uint32_t max_rows);

/* One step at a time. One that its own callback asks for begins when that has returned. */
int32_t pelq_scanner_next(pelq_scanner_t scanner, hb_scanner_cb cb, void* extra);
/* Lets a scan that has begun skip ahead, also during a step. The key is copied. */
int32_t pelq_scanner_set_next_row(pelq_scanner_t scanner, const byte_t* row, size_t row_len);
/* Not during a step. `cb` may be NULL. */
int32_t pelq_scanner_destroy(pelq_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra);

/* ---- Results: one row. Its cells come by family, then by qualifier, the newest first. */

int32_t pelq_result_get_key(pelq_result_t result, const byte_t** row, size_t* row_len);
int32_t pelq_result_get_table(pelq_result_t result, const char** table, size_t* table_len);
int32_t pelq_result_get_namespace(pelq_result_t result, const char** name_space,
                                  size_t* name_space_len);
int32_t pelq_result_get_cell_count(pelq_result_t result, size_t* cell_count);
/* The newest version, or ENOENT. A family that the table is not known to have makes it ask the
 * cluster. */
int32_t pelq_result_get_cell(pelq_result_t result, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len,
                             const hb_cell_t** cell_ptr);
/* ERANGE beyond the last. */
int32_t pelq_result_get_cell_at(pelq_result_t result, size_t index, const hb_cell_t** cell_ptr);
int32_t pelq_result_get_cells(pelq_result_t result, const hb_cell_t*** cells_ptr,
                              size_t* num_cells);
/* NULL but for a put into the object store's index. */
int32_t pelq_result_get_versionid(pelq_result_t result, const byte_t** version,
                                  size_t* version_len);
int32_t pelq_result_get_schemavn(pelq_result_t result, uint64_t* schema_version);
int32_t pelq_result_destroy(pelq_result_t result);

/* ---- The library's log. From the first of these calls on, each line is printed when it comes. */

/* The stream stays open from then on. */
void pelq_log_set_stream(FILE* stream);
/* Of a longer line the first 1,020 characters are written. */
void pelq_log_message(const char* line);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_PELQ_H */
