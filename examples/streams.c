/* Sends messages to a topic, reads half of them in a group, commits, and has a second consumer go
 * on from there. The stream must exist, and the topic must be new:
 *
 *   cluster --stream /s:4 -- streams [/s:demo [COUNT]]
 */
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <streams.h>
#include <string.h>

/* Checks that a consumer goes on where the last one of its group stopped. produce() sends the
   numbers from 0 to count - 1 as raw ints and returns when they are flushed; consume() then runs
   twice, each time with a new consumer in the same group, and adds up the numbers it reads. The
   commit at the end of the first run is what links the two. main() compares the total with the sum
   it expects, and returns 0 only if they are equal. */
static void must(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "%s: %s\n", what, strerror(err));
  exit(1);
}
/* The text of the call itself becomes the message, so a failure names the function and its
   arguments. */
#define MUST(call) must(call, #call)

/* On one of the library's threads. */
static void stored(int32_t err, streams_producer_record_t record, int partition, int64_t offset,
                   void* failure) {
  (void)partition;
  (void)offset;
  /* The error is only noted here, for produce() to report after the flush. A later failure
     replaces an earlier one. */
  if (err != 0) atomic_store((atomic_int*)failure, err);
  streams_producer_record_destroy(record);
}

static void produce(const char* topic, int count) {
  streams_producer_t producer;
  streams_topic_partition_t any;
  atomic_int failure = 0;
  int* numbers = malloc(count * sizeof(int)); /* borrowed until the callbacks */
  if (!numbers) exit(1);
  MUST(streams_producer_create(NULL, &producer));
  MUST(streams_topic_partition_create(topic, -1, &any));
  for (int i = 0; i < count; ++i) {
    streams_producer_record_t record;
    numbers[i] = i;
    /* The record has no key, and its value points into numbers. Each message therefore has its own
       element: the address of i would show a number that changes while records wait. */
    MUST(streams_producer_record_create(any, NULL, 0, &numbers[i], sizeof(int), &record));
    MUST(streams_producer_send(producer, record, stored, &failure));
  }
  /* Comes before failure is read and numbers is freed: until then callbacks may still write the
     one, and records still point into the other. */
  MUST(streams_producer_flush(producer));
  must(atomic_load(&failure), "storing a message");
  MUST(streams_producer_destroy(producer));
  MUST(streams_topic_partition_destroy(any));
  free(numbers);
}

/* Reads so many messages, and returns the sum of their numbers. */
static long long consume(const char* topic, int count) {
  streams_config_t config;
  streams_consumer_t consumer;
  MUST(streams_config_create(&config));
  MUST(streams_config_set(config, "group.id", "demo"));
  /* Applies while the group has no committed position, so to the first consumer; the second starts
     from the commit. */
  MUST(streams_config_set(config, "auto.offset.reset", "earliest"));
  /* The position is to move only with the explicit commit at the end, when all count messages have
     been read. */
  MUST(streams_config_set(config, "enable.auto.commit", "false"));
  MUST(streams_consumer_create(config, &consumer));
  MUST(streams_config_destroy(config));
  MUST(streams_consumer_subscribe_topics(consumer, &topic, 1, NULL, NULL, NULL));

  long long sum = 0;
  while (count > 0) {
    streams_consumer_record_t* records;
    uint32_t polled, size;
    void* value;
    int err, number = 0;
    MUST(streams_consumer_poll(consumer, 1000, &records, &polled));
    /* An empty poll is repeated without limit, so the topic must have at least count messages left
       for this group. */
    if (polled == 0) continue;
    MUST(streams_consumer_record_get_error(records[0], &err));
    must(err, "reading a partition");
    MUST(streams_msg_get_value(records[0], 0, &value, &size));
    /* A value of another size leaves number at 0: the message is counted but adds nothing to the
       sum. */
    if (size == sizeof(number)) memcpy(&number, value, size);
    MUST(streams_consumer_record_destroy(records[0]));
    sum += number;
    --count;
  }
  MUST(streams_consumer_commit_all_sync(consumer));
  MUST(streams_consumer_destroy(consumer));
  return sum;
}

int main(int argc, char** argv) {
  const char* topic = argc > 1 ? argv[1] : "/s:demo";
  const int count = argc > 2 ? atoi(argv[2]) : 100000;
  produce(topic, count);
  printf("Sent %d messages to %s\n", count, topic);
  long long sum = consume(topic, count / 2);
  printf("One consumer has read %d, and committed\n", count / 2);
  /* Not simply count / 2 again, because of odd counts: of 5 messages the first consumer reads 2
     and this one 3. */
  sum += consume(topic, count - count / 2);
  /* The sum of 0 to count - 1: for 5 messages 5 * 4 / 2 = 10. The cast widens before the
     multiplication, as 100000 * 99999 does not fit in a 32-bit int. */
  const int complete = sum == (long long)count * (count - 1) / 2;
  printf("The next has read the rest: the numbers %s\n", complete ? "add up" : "DO NOT add up");
  return !complete;
}
