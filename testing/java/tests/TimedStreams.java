import com.kivo.fs.jni.*;
import java.util.concurrent.atomic.AtomicInteger;

/** The Java side of bench/java_streams_bench.cc. It does what a host would: packs and unpacks. */
class TimedStreams extends SkarelJniProducer {
  static final int PARTITIONS = 8;
  static final byte[] TOPIC = "/s:sent".getBytes();
  static final TimedStreams producer = new TimedStreams();

  final long handle = OpenProducer("p", 300000, true, true, false, 32 << 20, 3000, 300000, null, null);
  final AtomicInteger stored = new AtomicInteger();

  public void handleJniCallbacks(int count, long[] offsets, long[] times, SkarelProducerResult[] results,
      int partition, int error) {
    for (int i = 0; i < count; i++) results[i].offset = offsets[i];
    if (error == 0) stored.addAndGet(count);
  }

  public void handleJniTopicMetadata(String names, int[] sizes, int[] partitions, int count) {}

  /** In calls of 128 KiB. */
  static void produce(int messages, int size) {
    int most = (128 << 10) / size;
    byte[] value = new byte[size], packed = new byte[most * (TOPIC.length + size)];
    int[] ends = new int[3 * most], partitions = new int[most], numHeaders = new int[most];
    long[] times = new long[most];
    for (int sent = 0; sent < messages;) {
      SkarelProducerResult[] results = new SkarelProducerResult[Math.min(most, messages - sent)];
      int at = 0;
      for (int i = 0; i < results.length; i++, sent++) {
        System.arraycopy(TOPIC, 0, packed, at, TOPIC.length);
        ends[3 * i] = ends[3 * i + 1] = at += TOPIC.length;
        System.arraycopy(value, 0, packed, at, size);
        ends[3 * i + 2] = at += size;
        partitions[i] = sent % PARTITIONS;
        times[i] = -1;
        results[i] = new SkarelProducerResult();
      }
      Checks.equal(0, producer.Send(producer.handle, 1, packed, at, ends, partitions, times, numHeaders, results,
          results.length));
    }
    Checks.equal(0, producer.Flush(producer.handle));
    Checks.equal(messages, producer.stored.getAndSet(0));
  }

  static volatile byte[] last;

  /** Each value becomes an array of its own. */
  static void poll(int messages) {
    SkarelJniListener consumer = Streams.consumer;
    long listener = consumer.OpenListener(null, null, 300000, true, false, 1000, null, 300000, 1 << 20, 50 << 20, 1,
        500, "earliest", null, 32 << 20, false, null, 0, -1);
    Checks.equal(0, consumer.SubscribeTopics(listener, new String[] {"/s:stored"}, null));
    NativeData data = new NativeData();
    while (messages > 0) {
      Checks.equal(0, consumer.Poll(listener, 1000, data));
      long[] longs = data.long_data;
      byte[] value = null;
      for (int at = 0; at < longs.length;) {
        long count = longs[at + 6];
        for (at += 7; count > 0; count--, messages--, at += 10 + 4 * longs[at + 9]) {
          value = java.util.Arrays.copyOfRange(data.byte_data, (int) longs[at + 6], (int) (longs[at + 6] + longs[at + 5]));
        }
      }
      last = value;
    }
    Checks.equal(0, messages);
    consumer.CloseListener(listener, 60000);
  }
}
