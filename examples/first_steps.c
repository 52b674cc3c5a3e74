/* A file, a row and a message, as the README shows them. The table and the stream must exist:
 *
 *   cluster --table /people --stream /s:1 -- first_steps
 */
#include <hdfs.h>
#include <pelq.h>
#include <semaphore.h>
#include <stdio.h>
#include <stdlib.h>
#include <streams.h>

/* Runs three steps in turn on the main thread: it writes a file and reads it back, stores one row,
   and sends one message. The outcomes of the row and of the message arrive in callbacks, which
   check the error and destroy what was sent. The semaphore serves the row step alone: it is posted
   when the client has closed, and row() waits for that before it destroys the connection. */
static sem_t done;

/* Takes a condition and not an error code, so callers compare with 0 themselves. A false one ends
   the whole process, also from within a callback. */
static void must(int ok) {
  if (ok) return;
  fprintf(stderr, "failed\n");
  exit(1);
}

/* row() leaves the put to this callback, so that it is destroyed only once its outcome is known. */
static void put_stored(int32_t err, hb_client_t client, hb_put_t put, hb_result_t none, void* arg) {
  (void)client, (void)none, (void)arg;
  must(err == 0);
  printf("The row is stored\n");
  pelq_mutation_destroy(put);
}

static void closed(int32_t err, hb_client_t client, void* arg) {
  (void)client, (void)arg;
  must(err == 0);
  sem_post(&done);
}

static void sent(int32_t err, void* record, int partition, int64_t offset, void* arg) {
  (void)arg;
  must(err == 0);
  printf("The message is in partition %d at offset %lld\n", partition, (long long)offset);
  streams_producer_record_destroy(record);
}

static void file(void) {
  char text[16] = "";
  hdfsFS fs = hdfsConnect("default", 0);
  hdfsFile file = hdfsOpenFile(fs, "/greeting", O_WRONLY, 0, 0, 0);
  must(hdfsWrite(fs, file, "hello", 5) == 5);
  must(hdfsCloseFile(fs, file) == 0); /* the servers have it now */
  file = hdfsOpenFile(fs, "/greeting", O_RDONLY, 0, 0, 0);
  /* Reads at most 15 bytes into the 16 zeroed ones, so a zero byte is left to end the text for
     printf. */
  must(hdfsRead(fs, file, text, sizeof text - 1) == 5);
  printf("The file says %s\n", text);
  hdfsCloseFile(fs, file);
  hdfsDisconnect(fs);
}

static void row(void) {
  pelq_connection_t connection;
  pelq_client_t client;
  pelq_put_t put;
  must(pelq_connection_create(NULL, NULL, &connection, NULL) == 0);
  pelq_client_create(connection, &client);
  pelq_put_create((const byte_t*)"ada", 3, &put);
  pelq_mutation_set_table(put, "/people", 7);
  pelq_put_add_column(put, "f", 1, (const byte_t*)"born", 4, (const byte_t*)"1815", 4);
  pelq_mutation_send(client, put, put_stored, NULL); /* calls back with the outcome */
  pelq_client_destroy(client, closed, NULL);         /* flushes first */
  while (sem_wait(&done) != 0) continue;
  /* Must come after the wait: the client was made from this connection and has to be closed first. */
  pelq_connection_destroy(connection);
}

static void message(void) {
  streams_producer_t producer;
  streams_topic_partition_t orders;
  streams_producer_record_t record;
  must(streams_producer_create(NULL, &producer) == 0);
  streams_topic_partition_create("/s:orders", -1, &orders); /* any partition of the topic */
  streams_producer_record_create(orders, "key", 3, "two teas", 8, &record);
  must(streams_producer_send(producer, record, sent, NULL) == 0); /* calls back with the offset */
  streams_producer_flush(producer);
  streams_producer_destroy(producer);
  streams_topic_partition_destroy(orders);
}

int main(void) {
  sem_init(&done, 0, 0);
  file();
  row();
  message();
  return 0;
}
