/* Event streams of the cluster for C programs. Link with -lKivoClient.
 *
 *   static void stored(int32_t err, streams_producer_record_t record, int partition,
 *                      int64_t offset, void* ctx) {
 *     streams_producer_record_destroy(record);
 *   }
 *   ...
 *   streams_producer_create(NULL, &producer);
 *   streams_topic_partition_create("/apps/s1:orders", -1, &orders);
 *   streams_producer_record_create(orders, "key", 3, "value", 5, &record);
 *   streams_producer_send(producer, record, stored, NULL);
 *   streams_producer_destroy(producer);
 *
 * examples/streams.c is a whole program, and reads too. A topic's full name is the stream's path, a
 * colon, and 1 to 255 letters, digits, '_', '-' or '.'. Streams are made by an administrator.
 *
 * Codes. Calls return 0 or an error number; errno tells nothing. A refused argument, such as a null
 * handle or output, gives EINVAL and a line on standard error, and no callback.
 *
 * Ownership. Whoever creates a handle destroys it, in any order: records outlive their consumer,
 * partitions their producer. A partition that a polled record or a callback shows is only lent.
 * Arrays and names that change hands are malloc's, to be released with free. A producer's record
 * borrows its partition, key and value: they stay as they are until its callback.
 *
 * Threads. Producers, consumers and partitions may be shared by threads, but nothing is destroyed
 * while another call uses it. Sends and asynchronous or automatic commits call back on the
 * library's threads, side by side; rebalances inside a poll or a subscription. A producer's
 * callback may send, and destroy its record; flushing or destroying a producer gives EDEADLK there.
 *
 * Delivery. A message is stored when its callback says 0, and may or may not be after an error.
 * What has not been flushed is lost if the program ends without a producer's flush or destroy. One
 * whose acknowledgement was lost is sent again, so it may be stored twice. A partition's messages
 * keep their order only with parallel flushers off.
 *
 * Settings, beside the two files that hdfs.h tells of, with their defaults:
 *
 *   client.id
 *   streams.rpc.timeout.ms                   300000    30000 to 904000; the first client's counts
 *   fs.kivo.hardmount                        true      the first client's counts
 *   metadata.max.age.ms                      300000    until new partitions are noticed
 *
 *   streams.parallel.flushers.per.partition  true
 *   buffer.memory                            33554432  bytes of unanswered keys and values
 *   streams.buffer.max.time.ms               3000      that a message waits for others
 *   streams.producer.default.stream                    kept, but topics are named in full
 *   message.max.bytes                        1048576   of a value
 *
 *   group.id                                           without one, commits stay in memory
 *   enable.auto.commit                       true
 *   auto.commit.interval.ms                  1000
 *   auto.offset.reset                        latest    or earliest, none: without a commit
 *   max.partition.fetch.bytes                1048576
 *   fetch.max.bytes                          52428800
 *   fetch.min.bytes                          1
 *   max.poll.records                                   a poll of C gives one message in any case
 *   streams.consumer.default.stream                    whose topics and groups are listed
 *   streams.negativeoffset.record.on.eof     false     offset -1001 tells a partition's end
 *
 * The automatic commit covers every message that a poll has returned, also the one that the program
 * is still working on: if it crashes after that commit, nobody gets that message again. A program
 * that must lose none turns enable.auto.commit off and commits itself.
 *
 * With "latest" a consumer gets what is sent after it has subscribed. Without a group.id that goes
 * for topics and partitions that are made later, too, but new topics that match a pattern are read
 * from where they end when it notices them. A group misses nothing from a partition's first commit
 * on. If a server did not answer during the subscription, its partitions begin with the messages
 * whose time is at most a minute before that: some may be older, and those that a producer has
 * dated further back are missed.
 *
 * A member of a group that stops polling keeps its partitions, and their messages wait for it; new
 * members get none of them. With streams.async.subscription.callback.enabled in the cluster's
 * settings it gives them up without a poll.
 */
#ifndef KIVO_STREAMS_H_
#define KIVO_STREAMS_H_

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef void* streams_config_t;
typedef void* streams_topic_partition_t;
typedef void* streams_producer_t;
typedef void* streams_producer_record_t;
typedef void* streams_consumer_t;
typedef void* streams_consumer_record_t;
typedef void* streams_client_t; /* a producer or a consumer */
typedef void* streams_assign_list_t;

/* After an error, whose number may come negated, the offset is -1. */
typedef void (*streams_producer_cb)(int32_t err, streams_producer_record_t record, int partition,
                                    int64_t offset, void* ctx);
/* It may seek and commit, but neither poll, subscribe nor destroy the consumer. */
typedef void (*streams_rebalance_cb)(streams_topic_partition_t* tps, uint32_t count, void* ctx);
typedef void (*streams_commit_cb)(streams_topic_partition_t* tps, int64_t* offsets, uint32_t count,
                                  int32_t err, void* ctx);

/* ---- Settings. Each client takes a copy; a null handle gives it the defaults. */

int32_t streams_config_create(streams_config_t* config);
int32_t streams_config_set(streams_config_t config, const char* param_name, const char* value);
int32_t streams_config_print(streams_config_t config);
int32_t streams_config_destroy(streams_config_t config);

int32_t streams_kivo_build_version_get(char** version);
void streams_kivo_build_version_destroy(char* version);

/* ---- Partitions */

/* With `isRegex` the topic may be a regular expression, and that tells whether it is. */
bool streams_is_full_path_valid(const char* fullPath, bool* isRegex);

/* With -1 a producer chooses: by the key, and without one by turns. */
int32_t streams_topic_partition_create(const char* topic_name, int partition_id,
                                       streams_topic_partition_t* tp);
/* The name is the handle's. It loses the default cluster's prefix once a client has seen it. */
int32_t streams_topic_partition_get_topic_name(streams_topic_partition_t tp, char** topic_name);
int32_t streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id);
int32_t streams_topic_partition_destroy(streams_topic_partition_t tp);

/* The offsets of the first messages, and those that the next ones will get. Both wait for what does
 * not exist yet, and end with ETIME. */
int32_t streams_get_begin_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                  uint32_t tps_size, int64_t* out_offsets, int* out_errors,
                                  int timeout_ms);
int32_t streams_get_end_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                uint32_t tps_size, int64_t* out_offsets, int timeout_ms);

/* ---- Producing */

/* EINVAL when it can't be made; the log tells why. */
int32_t streams_producer_create(streams_config_t config, streams_producer_t* producer);
/* Flushes first. With nothing unanswered it returns within a second, whichever server is silent. */
int32_t streams_producer_destroy(streams_producer_t producer);

/* No key, or no value, is a null pointer with size 0. The time counts milliseconds. */
int32_t streams_producer_record_create(streams_topic_partition_t tp, const void* key,
                                       uint32_t key_size, const void* value, uint32_t value_size,
                                       streams_producer_record_t* pr);
int32_t streams_producer_record_create_v10(streams_topic_partition_t tp, const void* key,
                                           uint32_t key_size, const void* value,
                                           uint32_t value_size, int64_t timestamp,
                                           streams_producer_record_t* pr);
int32_t streams_producer_record_get_key(streams_producer_record_t pr, const void** key,
                                        uint32_t* key_size);
int32_t streams_producer_record_get_value(streams_producer_record_t pr, const void** value,
                                          uint32_t* value_size);
int32_t streams_producer_record_get_topic_partition(streams_producer_record_t pr,
                                                    streams_topic_partition_t* tp);
int32_t streams_producer_record_get_timestamp(streams_producer_record_t pr, int64_t* timestamp);
/* From a send to its callback a record is neither destroyed nor sent again: EINVAL. */
int32_t streams_producer_record_destroy(streams_producer_record_t pr);

/* The callback comes once. When the producer refuses the record it comes inside the call, with
 * partition -1, and the call returns the same code: E2BIG for a value that is too long, ENOMEM for
 * a full buffer without `block`, EPERM for a topic that the stream does not make by itself, EINVAL
 * where the path has no stream. */
int32_t streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                              streams_producer_cb cb, void* cb_ctx);
int32_t streams_producer_send_v10(streams_producer_t producer, streams_producer_record_t record,
                                  streams_producer_cb cb, void* cb_ctx, bool block);
/* Waits for the callbacks of all earlier sends. It returns 0 even when they have failed. */
int32_t streams_producer_flush(streams_producer_t producer);

/* Makes the topic, as a send does. */
int32_t streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                            int* num_partitions);
/* How many partitions have unanswered records. */
int32_t streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* ---- Consuming */

int32_t streams_consumer_create(streams_config_t config, streams_consumer_t* consumer);
/* The callback hears of the automatic commits. */
int32_t streams_consumer_create_v10(streams_config_t config, streams_commit_cb commit_cb,
                                    void* cb_ctx, streams_consumer_t* consumer);
/* Commits if that is automatic, waits for all commits, and leaves the group, for which it waits 3
 * seconds at most. */
int32_t streams_consumer_destroy(streams_consumer_t consumer);

/* Partitions, topics and a pattern exclude each other until streams_consumer_unsubscribe. Topics
 * and patterns ("/stream:pattern") are shared with the group. Callbacks and blacklist may be null.
 * A topic's name that can never match, such as one without a stream, is logged and passed over, and
 * the call returns 0 all the same. In a group the callbacks list what has changed; without one an
 * assignment lists all partitions of the topic. */
int32_t streams_consumer_assign_partitions(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tps, uint32_t tps_size);
int32_t streams_consumer_assign_more_partitions(streams_consumer_t consumer,
                                                const streams_topic_partition_t* tps,
                                                uint32_t tps_size);
int32_t streams_consumer_unassign_partitions(streams_consumer_t consumer,
                                             const streams_topic_partition_t* tps,
                                             uint32_t tps_size);
int32_t streams_consumer_subscribe_topics(streams_consumer_t consumer, const char** topics,
                                          uint32_t topics_size, streams_rebalance_cb assign_cb,
                                          streams_rebalance_cb revoke_cb, void* cb_ctx);
int32_t streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                         const char* topic_blacklist,
                                         streams_rebalance_cb assign_cb,
                                         streams_rebalance_cb revoke_cb, void* cb_ctx);
int32_t streams_consumer_unsubscribe(streams_consumer_t consumer);

/* The caller gets the arrays, and each handle or name in them. An empty one is null. */
int32_t streams_consumer_get_assignment(streams_consumer_t consumer,
                                        streams_topic_partition_t** tps, uint32_t* tps_size);
int32_t streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                          uint32_t* topic_size);
/* Of a stream, or of "/stream:pattern"; null is the default stream. */
int32_t streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                     char*** topic_names, int32_t** num_partitions,
                                     uint32_t* num_topics);
int32_t streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                            uint32_t* num_partitions);

/* Waits so many milliseconds at most, but for the rebalance callbacks that it makes, and gives no
 * record or one, with a message or with its partition's error. The first poll of a subscription
 * waits for that with 0, up to 5 seconds. There may be one whatever the code: destroy it, but never
 * the array. */
int32_t streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                              streams_consumer_record_t** rec_array, uint32_t* records_size);
/* The poll that waits, or else the next one, returns EINTR. */
int32_t streams_consumer_wakeup(streams_consumer_t consumer);
int32_t streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                               uint32_t tps_size);
int32_t streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                uint32_t tps_size);

/* All that these show lasts until the record is destroyed. Empty bytes are a null pointer. */
int32_t streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                    streams_topic_partition_t* tp);
int32_t streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs);
int32_t streams_consumer_record_get_error(streams_consumer_record_t cr, int* error);
int32_t streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, void** key,
                            uint32_t* key_size);
int32_t streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, void** value,
                              uint32_t* value_size);
int32_t streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset);
/* `ts_type` may be null. */
int32_t streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                                  int64_t* timestamp, int* ts_type);
/* Always null: a poll of C does not keep it. */
int32_t streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index, char** producer);
int32_t streams_consumer_record_destroy(streams_consumer_record_t cr);

/* ---- Commits and positions. A cursor is the offset of the next message to read. */

/* ECANCELED when another member has committed the partition since this one took it over. Of one
 * that the consumer does not have, nothing is stored, and no error told. */
int32_t streams_consumer_commit_sync(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tps, const int64_t* cursors,
                                     uint32_t tps_size);
/* With 0 it has taken over both arrays, which must be malloc's, and those of the handles that were
 * the caller's; it frees them after the callback. With an error all stays the caller's. */
int32_t streams_consumer_commit_async(streams_consumer_t consumer,
                                      const streams_topic_partition_t* tp, const int64_t* cursors,
                                      uint32_t tp_size, streams_commit_cb commit_cb, void* cb_ctx);
int32_t streams_consumer_commit_all_sync(streams_consumer_t consumer);
/* The callback may be null. */
int32_t streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                          void* cb_ctx);
/* ENOMSG without a commit. */
int32_t streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                                   int64_t* offset);

/* ENOENT for a partition that the consumer does not have. A seek also ends its pause. */
int32_t streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                                  int64_t* offset);
int32_t streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                              int64_t offset);
int32_t streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tp, uint32_t tp_size);
int32_t streams_consumer_seek_to_end(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tp, uint32_t tp_size);
/* Each partition's first message of that time or later. `out_times` may be null. */
int32_t streams_consumer_get_offsets_for_times(streams_consumer_t consumer,
                                               const streams_topic_partition_t* tps,
                                               uint32_t tps_size, int timeout_ms, int64_t* times,
                                               int64_t* out_offsets, int64_t* out_times,
                                               int* out_errors);

/* ---- Groups */

int32_t streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                                   bool* is_part_of_group);
/* An entry for each topic of a group, or for null of all groups. After an error the list has those
 * found before, or is null. Each that is given ends with streams_assign_info_destroy_all. */
int32_t streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                     const char* group_name, int timeout_ms, uint32_t* num_groups,
                                     uint32_t* assignmentSize, streams_assign_list_t* assignVector);

/* The names are the entry's. */
int32_t streams_assign_info_get_stream(streams_assign_list_t list, int index, const char** stream,
                                       uint32_t* stream_size);
int32_t streams_assign_info_get_topic(streams_assign_list_t list, int index, const char** topic,
                                      uint32_t* topic_size);
int32_t streams_assign_info_get_groupid(streams_assign_list_t list, int index, const char** group,
                                        uint32_t* group_size);
int32_t streams_assign_info_get_error(streams_assign_list_t list, int index, int* error);
int32_t streams_assign_info_get_num_consumers(streams_assign_list_t list, int index,
                                              int* num_consumers);
int32_t streams_assign_info_list_consumers(streams_assign_list_t list, int index, char*** consumers,
                                           int* num_consumers);
/* The partitions of one of them. The caller gets the array. */
int32_t streams_assign_info_get_assignment(streams_assign_list_t list, int index, int consumerIndex,
                                           int** assignments, int* size);
/* The other entries keep their indexes. */
int32_t streams_assign_info_destroy(streams_assign_list_t list, int index);
int32_t streams_assign_info_destroy_all(streams_assign_list_t list);

#ifdef __cplusplus
}
#endif

#endif /* KIVO_STREAMS_H_ */
