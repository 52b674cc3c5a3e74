/* The calls of pelq.h and pelq_repl.h under the names of the HBase interface. Those headers tell
 * what they do: hb_x is pelq_x, unless another name stands above it. Handles of the two may be
 * mixed. */
#ifndef KIVO_HB_H
#define KIVO_HB_H

#include "pelq.h"
#include "pelq_repl.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef enum {
  DURABILITY_USE_DEFAULT = 0,
  DURABILITY_SKIP_WAL = 1,
  DURABILITY_ASYNC_WAL = 2,
  DURABILITY_SYNC_WAL = 3,
  DURABILITY_FSYNC_WAL = 4
} hb_durability_t;

/* ---- Connections */

/* The first two arguments are those of pelq_connection_create. */
int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection_ptr);
int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection_ptr);
int32_t hb_connection_destroy(hb_connection_t connection);

/* ---- Clients */

int32_t hb_client_create(hb_connection_t connection, hb_client_t* client_ptr);
int32_t hb_client_flush(hb_client_t client, hb_client_flush_cb cb, void* extra);
int32_t hb_client_destroy(hb_client_t client, hb_client_disconnection_cb cb, void* extra);

/* ---- Administration */

int32_t hb_admin_create(hb_connection_t connection, hb_admin_t* admin_ptr);
int32_t hb_admin_destroy(hb_admin_t admin, hb_admin_disconnection_cb cb, void* extra);
int32_t hb_admin_table_exists(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_enabled(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_create(hb_admin_t admin, const char* name_space, const char* table,
                              const hb_columndesc families[], size_t num_families);
int32_t hb_admin_table_disable(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_enable(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_delete(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_add_column_family(hb_admin_t admin, const char* name_space,
                                         const char* table, hb_columndesc family);
int32_t hb_admin_table_modify_column_family(hb_admin_t admin, const char* name_space,
                                            const char* table, hb_columndesc family);

/* ---- Column descriptors */

int32_t hb_coldesc_create(const byte_t* family, size_t family_len, hb_columndesc* col_desc);
int32_t hb_coldesc_destroy(hb_columndesc col_desc);
int32_t hb_coldesc_set_maxversions(hb_columndesc col_desc, int32_t max_versions);
int32_t hb_coldesc_set_minversions(hb_columndesc col_desc, int32_t min_versions);
int32_t hb_coldesc_set_ttl(hb_columndesc col_desc, int32_t seconds);
int32_t hb_coldesc_set_inmemory(hb_columndesc col_desc, int32_t in_memory);

/* ---- Single-row gets */

int32_t hb_get_create(const byte_t* row, size_t row_len, hb_get_t* get_ptr);
int32_t hb_get_send(hb_client_t client, hb_get_t get, hb_get_cb cb, void* extra);
int32_t hb_get_set_table(hb_get_t get, const char* table, size_t table_len);
int32_t hb_get_set_namespace(hb_get_t get, const char* name_space, size_t name_space_len);
int32_t hb_get_destroy(hb_get_t get);
int32_t hb_get_set_row(hb_get_t get, const byte_t* row, size_t row_len);
int32_t hb_get_add_column(hb_get_t get, const char* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len);
int32_t hb_get_set_filter(hb_get_t get, const byte_t* filter, int32_t filter_len);
int32_t hb_get_set_num_versions(hb_get_t get, int32_t num_versions);
int32_t hb_get_set_timestamp(hb_get_t get, int64_t ts);
int32_t hb_get_set_timerange(hb_get_t get, int64_t min_ts, int64_t max_ts);

/* ---- Multi-row gets */

int32_t hb_multiget_create(const byte_t* rows[], const size_t row_lens[], uint32_t batch_size,
                           hb_multiget_t* get_ptr);
int32_t hb_multiget_send(hb_client_t client, hb_multiget_t get, hb_multiget_cb cb, void* extra);
int32_t hb_multiget_set_table(hb_multiget_t get, const char* table, size_t table_len);
int32_t hb_multiget_set_namespace(hb_multiget_t get, const char* name_space, size_t name_space_len);
int32_t hb_multiget_destroy(hb_multiget_t get);
int32_t hb_multiget_set_row(hb_multiget_t get, uint32_t index, const byte_t* row, size_t row_len);
int32_t hb_multiget_add_column(hb_multiget_t get, uint32_t index, const char* family,
                               size_t family_len, const byte_t* qualifier, size_t qualifier_len);
int32_t hb_multiget_set_filter(hb_multiget_t get, uint32_t index, const byte_t* filter,
                               int32_t filter_len);
int32_t hb_multiget_set_num_versions(hb_multiget_t get, uint32_t index, int32_t num_versions);
int32_t hb_multiget_set_timestamp(hb_multiget_t get, uint32_t index, int64_t ts);
int32_t hb_multiget_set_timerange(hb_multiget_t get, uint32_t index, int64_t min_ts,
                                  int64_t max_ts);

/* ---- Mutations */

int32_t hb_put_create(const byte_t* row, size_t row_len, hb_put_t* put);
int32_t hb_delete_create(const byte_t* row, size_t row_len, hb_delete_t* del);
int32_t hb_increment_create(const byte_t* row, size_t row_len, hb_increment_t* increment);
int32_t hb_append_create(const byte_t* row, size_t row_len, hb_append_t* append);
int32_t hb_mutation_send(hb_client_t client, hb_mutation_t mutation, hb_mutation_cb cb,
                         void* extra);
int32_t hb_mutation_destroy(hb_mutation_t mutation);
int32_t hb_mutation_set_namespace(hb_mutation_t mutation, const char* name_space,
                                  size_t name_space_len);
int32_t hb_mutation_set_table(hb_mutation_t mutation, const char* table, size_t table_len);
int32_t hb_mutation_set_bufferable(hb_mutation_t mutation, bool bufferable);
int32_t hb_mutation_set_row(hb_mutation_t mutation, const byte_t* row, size_t row_len);
int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability);
int32_t hb_put_add_cell(hb_put_t put, const hb_cell_t* cell);
int32_t hb_put_add_column(hb_put_t put, const char* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                          size_t value_len);
int32_t hb_put_add_ts_column(hb_put_t put, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                             size_t value_len, int64_t timestamp);
int32_t hb_delete_add_column(hb_delete_t del, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, int64_t timestamp);
int32_t hb_delete_add_column_exact(hb_delete_t del, const byte_t* family, size_t family_len,
                                   const byte_t* qualifier, size_t qualifier_len,
                                   int64_t timestamp);
int32_t hb_delete_set_timestamp(hb_delete_t del, int64_t timestamp);
int32_t hb_increment_add_column(hb_increment_t increment, const hb_cell_t* cell, int64_t amount);
int32_t hb_append_add_column(hb_append_t append, const hb_cell_t* cell);

/* ---- Results */

int32_t hb_result_get_key(hb_result_t result, const byte_t** row, size_t* row_len);
int32_t hb_result_get_table(hb_result_t result, const char** table, size_t* table_len);
int32_t hb_result_get_namespace(hb_result_t result, const char** name_space,
                                size_t* name_space_len);
int32_t hb_result_get_cell_count(hb_result_t result, size_t* cell_count);
int32_t hb_result_get_cell(hb_result_t result, const byte_t* family, size_t family_len,
                           const byte_t* qualifier, size_t qualifier_len,
                           const hb_cell_t** cell_ptr);
int32_t hb_result_get_cell_at(hb_result_t result, size_t index, const hb_cell_t** cell_ptr);
int32_t hb_result_get_cells(hb_result_t result, const hb_cell_t*** cells_ptr, size_t* num_cells);
int32_t hb_result_destroy(hb_result_t result);

/* ---- Scanners */

int32_t hb_scanner_create(hb_client_t client, hb_scanner_t* scanner_ptr);
int32_t hb_scanner_next(hb_scanner_t scanner, hb_scanner_cb cb, void* extra);
int32_t hb_scanner_destroy(hb_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra);
int32_t hb_scanner_set_table(hb_scanner_t scanner, const char* table, size_t table_len);
int32_t hb_scanner_set_namespace(hb_scanner_t scanner, const char* name_space,
                                 size_t name_space_len);
int32_t hb_scanner_set_start_row(hb_scanner_t scanner, const byte_t* row, size_t row_len);
int32_t hb_scanner_set_end_row(hb_scanner_t scanner, const byte_t* row, size_t row_len);
int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions);
/* The low 32 bits count. */
int32_t hb_scanner_set_num_max_rows(hb_scanner_t scanner, size_t cache_size);
int32_t hb_scanner_set_filter(hb_scanner_t scanner, const byte_t* filter, int32_t filter_len);
int32_t hb_scanner_add_column(hb_scanner_t scanner, const byte_t* family, size_t family_len,
                              const byte_t* qualifier, size_t qualifier_len);
int32_t hb_scanner_set_timestamp(hb_scanner_t scanner, int64_t ts);
int32_t hb_scanner_set_timerange(hb_scanner_t scanner, int64_t min_ts, int64_t max_ts);

/* ---- Replication */

/* pelq_create_repl */
int32_t hb_create_repl_desc(hb_repl_desc_t* desc);
/* pelq_repl_set_src */
int32_t hb_repl_desc_set_src(hb_repl_desc_t desc, const char* src);
/* pelq_repl_set_dst */
int32_t hb_repl_desc_set_replica(hb_repl_desc_t desc, const char* dst);
/* pelq_repl_add_col */
int32_t hb_repl_desc_add_column(hb_repl_desc_t desc, const char* col, size_t col_size);
/* pelq_repl_remove_col */
int32_t hb_repl_desc_remove_column(hb_repl_desc_t desc, const char* col, size_t col_size);
/* pelq_repl_clear_col */
int32_t hb_repl_desc_clear_columns(hb_repl_desc_t desc);
/* pelq_repl_set_sync */
int32_t hb_repl_desc_set_synchronous(hb_repl_desc_t desc, bool sync);
/* pelq_repl_set_pause */
int32_t hb_repl_desc_set_pause(hb_repl_desc_t desc, bool paused);
/* pelq_repl_set_throttle */
int32_t hb_repl_desc_set_throttle(hb_repl_desc_t desc, bool throttle);
/* pelq_repl_set_encrypt */
int32_t hb_repl_desc_set_encryption(hb_repl_desc_t desc, bool encrypt);
/* pelq_repl_set_cmprs */
int32_t hb_repl_desc_set_compression(hb_repl_desc_t desc, hb_compression_type_t compression);
/* pelq_repl_set_mmaster */
int32_t hb_repl_desc_set_multimaster(hb_repl_desc_t desc, bool multimaster);
int32_t hb_repl_desc_set_use_existing_replica(hb_repl_desc_t desc, bool use_existing);
/* pelq_repl_set_new_replica */
int32_t hb_repl_desc_set_newreplica(hb_repl_desc_t desc, const char* replica);
/* pelq_repl_destory_config */
int32_t hb_repl_desc_destroy(hb_repl_desc_t desc);
/* pelq_repl_get_table */
int32_t hb_repl_desc_get_table(hb_repl_desc_t desc, char** table);
int32_t hb_repl_desc_get_replication_state(hb_repl_desc_t desc, hb_replication_state_t* state);
/* pelq_repl_get_pause */
int32_t hb_repl_desc_get_ispaused(hb_repl_desc_t desc, bool* paused);
/* pelq_repl_get_compress */
int32_t hb_repl_desc_get_compression(hb_repl_desc_t desc, hb_compression_type_t* compression);
/* pelq_repl_get_throttle */
int32_t hb_repl_desc_get_isthrottled(hb_repl_desc_t desc, bool* throttle);
/* pelq_repl_get_columns */
int32_t hb_repl_get_column_list(hb_repl_desc_t desc, hb_repl_column_t** col_list,
                                size_t* col_list_length);
int32_t hb_repl_get_stats(hb_repl_desc_t desc, hb_repl_stats_t* stats);
int32_t hb_repl_desc_get_isencrpted(hb_repl_desc_t desc, bool* encrypt);
int32_t hb_repl_desc_get_issynchronous(hb_repl_desc_t desc, bool* sync);
/* pelq_repl_list_next_desc */
int32_t hb_repl_next_desc(hb_repl_desc_iter_t iter, hb_repl_desc_t* desc);
int32_t hb_admin_repl_add_replica(hb_admin_t admin, hb_repl_desc_t desc, hb_repl_add_replica_cb cb,
                                  void* extra);
int32_t hb_admin_repl_auto_setup(hb_admin_t admin, hb_repl_desc_t desc, hb_repl_auto_setup_cb cb,
                                 void* extra);
int32_t hb_admin_repl_add_upstream(hb_admin_t admin, const char* src, const char* dst,
                                   hb_repl_add_upstream_cb cb, void* extra);
int32_t hb_repl_desc_get_family(hb_repl_column_t col, char** family, size_t* family_len);
int32_t hb_repl_desc_get_qualifier(hb_repl_column_t col, char** qualifier, size_t* qualifier_len);
int32_t hb_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* isuptodate);
/* pelq_repl_stats_get_uuid */
int32_t hb_repl_desc_get_uuid(hb_repl_desc_t desc, char** uuid);
int32_t hb_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* minpendingts);
int32_t hb_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* maxpendingts);
int32_t hb_repl_stats_get_bucketspending(hb_repl_stats_t stats, uint64_t* bucketspending);
int32_t hb_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* bytespending);
int32_t hb_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* putspending);
/* pelq_repl_stats_get_copy_percentage */
int32_t hb_repl_stats_get_copy_table_percentage(hb_repl_stats_t stats, uint8_t* percent);
int32_t hb_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* errorno);
int32_t hb_admin_repl_remove_replica(hb_admin_t admin, const char* src, const char* dst,
                                     hb_repl_remove_replica_cb cb, void* extra);
int32_t hb_admin_repl_remove_upstream(hb_admin_t admin, const char* src, const char* dst,
                                      hb_repl_remove_upstream_cb cb, void* extra);
int32_t hb_admin_repl_pause_replica(hb_admin_t admin, const char* src, const char* dst,
                                    hb_repl_pause_replica_cb cb, void* extra);
int32_t hb_admin_repl_resume_replica(hb_admin_t admin, const char* src, const char* dst,
                                     hb_repl_resume_replica_cb cb, void* extra);
int32_t hb_admin_repl_edit_replica(hb_admin_t admin, hb_repl_desc_t desc,
                                   hb_repl_edit_replica_cb cb, void* extra);
int32_t hb_admin_repl_list_replica(hb_admin_t admin, const char* src, bool refresh,
                                   hb_repl_list_replica_cb cb, void* extra);
int32_t hb_admin_repl_list_upstream(hb_admin_t admin, const char* replica,
                                    hb_repl_list_upstream_cb cb, void* extra);

/* ---- A program's own lines in the library's log */

typedef enum {
  HBASE_LOG_LEVEL_INVALID = 0,
  HBASE_LOG_LEVEL_FATAL = 1,
  HBASE_LOG_LEVEL_ERROR = 2,
  HBASE_LOG_LEVEL_WARN = 3,
  HBASE_LOG_LEVEL_INFO = 4,
  HBASE_LOG_LEVEL_DEBUG = 5,
  HBASE_LOG_LEVEL_TRACE = 6
} HBaseLogLevel;

/* One for the process, INFO at first. It is only kept: the program decides by it what to write. */
HBaseLogLevel hb_log_get_level(void);
void hb_log_set_level(HBaseLogLevel level);
void hb_log_set_stream(FILE* stream);
/* With the time, the level and the place in front; the whole is cut after 1,020 characters. */
void hb_log_message(HBaseLogLevel level, int line, const char* file, const char* function,
                    const char* message);
/* As printf, of up to 4095 characters. The text lasts until the thread's next call. */
const char* hb_format_log_message(const char* format, ...);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_HB_H */
