import com.kivo.fs.jni.*;
import java.lang.ref.WeakReference;
import java.util.*;
import java.util.concurrent.ConcurrentHashMap;
import java.util.concurrent.locks.LockSupport;
import java.util.function.BooleanSupplier;

/** Administration, producer and consumer. As a program: every message once, under unrest. */
class Streams extends Checks {
  static final int EINVAL = 22;
  static final String T = "/s:t";
  static final String[] TOPIC = {T};
  static final int[] FIRST = {0};
  static final SkarelJniListener consumer = new SkarelJniListener();

  /** The fields are the topic, the key, the value, and keys and values of headers. */
  record Message(int partition, long time, List<String> fields) {
    Message(int partition, long time, String... fields) { this(partition, time, List.of(fields)); }
  }

  static class Producer extends SkarelJniProducer {
    final long handle;
    final List<Integer> counts = new ArrayList<>();  // of each callback
    long id = 7;
    volatile boolean throwing;
    volatile String refreshed;

    Producer() { this(50, null, true); }
    Producer(long lingerMs, KivoUserInfo user, boolean idempotent) {
      handle = OpenProducer("p", 300000, true, false, idempotent, 1 << 25, lingerMs, 1000, null, user);
    }
    /** Another object with the same handle. */
    Producer(Producer shared, long id) {
      handle = shared.handle;
      this.id = id;
    }

    public synchronized void handleJniCallbacks(int count, long[] offsets, long[] times,
        SkarelProducerResult[] results, int partition, int error) {
      for (int i = 0; i < count && results.length == 400; i++) {
        results[i].offset = offsets[i];
        results[i].timestamp = times[i];
        results[i].partition = partition;
        results[i].error = error;
        results[i].answers++;
      }
      counts.add(count);
      if (throwing) throw new IllegalStateException();
    }

    public void handleJniTopicMetadata(String names, int[] sizes, int[] partitions, int count) { refreshed = names; }

    static SkarelProducerResult[] results(int count) {
      SkarelProducerResult[] results = new SkarelProducerResult[count];
      Arrays.setAll(results, i -> new SkarelProducerResult());
      return results;
    }

    SkarelProducerResult[] send(List<Message> messages) { return send(messages, results(messages.size())); }

    SkarelProducerResult[] send(List<Message> messages, SkarelProducerResult[] results) {
      StringBuilder packed = new StringBuilder();
      int[] ends = messages.stream().flatMap(m -> m.fields.stream()).mapToInt(f -> packed.append(f).length()).toArray();
      equal(0, Send(handle, id, packed.toString().getBytes(), packed.length(), ends,
          messages.stream().mapToInt(m -> m.partition).toArray(), messages.stream().mapToLong(m -> m.time).toArray(),
          messages.stream().mapToInt(m -> (m.fields.size() - 3) / 2).toArray(), results, results.length));
      return results;
    }
  }

  /** Every callback and result of a consumer: the last arguments of each method. */
  static class Events {
    final Map<String, Object[]> last = new ConcurrentHashMap<>();

    void note(String event, Object... arguments) { last.put(event, arguments); }
    Object[] await(String event) {
      eventually(() -> last.containsKey(event));
      return last.remove(event);
    }

    public void onPartitionsAssigned(NativeData feeds) { note("assigned", feeds.long_data, new String(feeds.byte_data)); }
    public void onPartitionsRevoked(NativeData feeds) {}
    public void updatedTopics(NativeData feeds) { note("topics", new String(feeds.byte_data)); }
    public void onComplete(NativeData feeds, long[] offsets, String[] metadata, int error) { note("commit", offsets, metadata, error); }
    public void onJoin(byte[] info) { note("join"); }
    public void onRejoin(byte[] info) {}
    public void SetOffsetAndMetadata(String metadata, long offset) { note("cursor", metadata, offset); }
    public void SetStringArrayElements(String names, int[] sizes, int[] counts, int count) { note("names", names, sizes, counts); }
  }

  static Object[] all(Object... values) { return values; }

  static void eventually(BooleanSupplier holds) {
    for (long end = System.nanoTime() + 90_000_000_000L; !holds.getAsBoolean(); LockSupport.parkNanos(5_000_000)) {
      check(System.nanoTime() < end);
    }
  }

  static long open(String group, Object onAutoCommit) { return open(group, onAutoCommit, null); }

  static long open(String group, Object onAutoCommit, KivoUserInfo user) {
    return consumer.OpenListener(null, group, 300000, true, false, 1000, onAutoCommit, 300000, 1 << 20,
        1 << 24, 1, 100, "earliest", "/s", 1 << 25, false, user, 0, -1);
  }

  /** Adds what one poll brings, by partition and offset. Returns how many there are then. */
  static int poll(long listener, Map<List<Long>, Message> read) {
    NativeData data = new NativeData();
    equal(0, consumer.Poll(listener, 50, data));
    java.nio.LongBuffer in = java.nio.LongBuffer.wrap(data.long_data);
    java.util.function.Supplier<String> text = () -> {
      int size = (int) in.get(), at = (int) in.get();
      return size == 0 ? "" : new String(data.byte_data, at, size);
    };
    while (in.hasRemaining()) {
      String topic = text.get() + ":" + text.get();
      long partition = in.get(), error = in.get();
      for (long count = in.get(); count > 0; count--) {
        long offset = in.get(), time = in.get(), type = in.get();
        List<String> fields = new ArrayList<>(List.of(topic, text.get(), text.get()));
        text.get();  // the producer
        for (long more = 2 * in.get(); more > 0; more--) fields.add(text.get());
        equal(null, read.put(List.of(partition, offset), new Message((int) partition, time, fields)));
      }
    }
    return read.size();
  }

  static void administer() {
    SkarelJniAdmin admin = new SkarelJniAdmin();
    long handle = admin.OpenAdmin(null);
    byte[] twoPartitions = {0x0a, 2, 0x10, 2};
    equal(EINVAL, admin.CreateStream(0, "/s", twoPartitions, new KivoUserInfo()));
    equal(EINVAL, admin.CreateStream(handle, "/s", new byte[] {-1}, new KivoUserInfo()));
    KivoUserInfo self = new KivoUserInfo();
    self.userName = System.getProperty("user.name");
    equal(0, admin.CreateStream(handle, "/s", twoPartitions, self));
    equal(0, admin.CreateTopicWithDefaultFeeds(handle, T, 1));
    equal(0, admin.CreateTopic(handle, "/s:u", 1, 1));
    equal(0, admin.EditTopic(handle, T, 3, 1));
    equal(0, admin.DeleteTopic(handle, "/s:u"));
    equal(EINVAL, admin.DeleteTopic(0, T));
    equal(EINVAL, admin.CompactTopic(handle, null));
    ErrorValue failure = new ErrorValue();
    check(admin.GetTopicMetaEntry(handle, T, failure).length > 0 && failure.error == 0);
    check(admin.StatTopicFeed(handle, "/s:u", 0, true, failure) == null && failure.error == 2);
    check(admin.StatTopicFeed(handle, T, 2, false, null) != null);
    admin.CloseAdmin(handle);
  }

  static String statTablet(int cid, int cinum, int uniq) {
    SkarelJniAdmin admin = new SkarelJniAdmin();
    long handle = admin.OpenAdmin(null);
    byte[] stats = admin.StatFeedsOnTablet(handle, "/s", cid, cinum, uniq, null, new KivoUserInfo());
    admin.CloseAdmin(handle);
    return HexFormat.of().formatHex(stats);
  }

  /** All that the first partition has, once it has so many. */
  static String read(int count) {
    long listener = open(null, null);
    equal(0, consumer.AssignFeeds(listener, TOPIC, FIRST));
    Map<List<Long>, Message> read = new LinkedHashMap<>();
    eventually(() -> poll(listener, read) >= count);
    consumer.CloseListener(listener, 60000);
    return read.values().stream().map(m -> m.time + "" + m.fields).toList().toString();
  }

  static void sendOne(String key, String value, long time) {
    Producer producer = new Producer();
    producer.send(List.of(new Message(0, time, T, key, value, "h", "x")));
    producer.CloseProducer(producer.handle);
  }

  static void actsFor(String name, int uid) {
    KivoUserInfo user = new KivoUserInfo();
    user.isImpersonated = true;
    user.userName = "nobody of that name";
    equal(0L, open("g", null, user));
    user.userName = name;
    Producer producer = new Producer(50, user, true);
    equal(uid, user.uid);
    long listener = open("g", null, user);
    user.uid = 0;  // both have their copy
    producer.send(List.of(new Message(0, -1, T, "", "v")));
    producer.CloseProducer(producer.handle);
    equal(0, consumer.SubscribeTopics(listener, TOPIC, null));
    eventually(() -> poll(listener, new HashMap<>()) == 1);
    equal(0, consumer.CommitAll(listener, false, null));
    consumer.CloseListener(listener, 60000);
  }

  static void twoProducersInOneRow() {
    Producer seven = new Producer(3_600_000, null, false), nine = new Producer(seven, 9);
    Message message = new Message(0, -1, T, "", "v");
    for (Producer producer : List.of(seven, seven, nine, seven)) producer.send(List.of(message));
    equal(0, seven.Flush(seven.handle));
    equal(all(List.of(2, 1), List.of(1)), all(seven.counts, nine.counts));
    seven.CloseProducer(seven.handle);
  }

  /** The server refuses the last of the rows, which have 64 records each. */
  static void oneRefusedRow(int code) {
    Producer producer = new Producer(3_600_000, null, false);
    SkarelProducerResult[] results = producer.send(Collections.nCopies(1000, new Message(0, -1, T, "", "v")));
    producer.CloseProducer(producer.handle);
    equal(List.of(400, 400, 160, 40), producer.counts);
    for (int i = 0; i < results.length; i++) {
      equal(i < 960 ? all(0, results[0].offset + i) : all(code, -1L), all(results[i].error, results[i].offset));
    }
  }

  /** Sends with an idempotent producer for so long, and reads just what was acknowledged. */
  static void prove(int partitions, int seconds) {
    Producer producer = new Producer();
    equal(partitions, producer.GetTopicInfo(producer.handle, T));
    List<Message> sent = new ArrayList<>();
    List<SkarelProducerResult> results = new ArrayList<>();
    long end = System.nanoTime() + seconds * 1_000_000_000L;
    do {
      int from = sent.size();
      for (int i = from; i < from + (seconds == 0 ? 1500 : 40); i++) {
        sent.add(new Message(i % partitions, 5000 + i, T, i % 2 == 0 ? "" : "k", "v" + i, "h", "x" + i));
      }
      results.addAll(List.of(producer.send(sent.subList(from, sent.size()))));
      LockSupport.parkNanos(50_000_000);
    } while (System.nanoTime() < end);
    equal(0, producer.Flush(producer.handle));
    producer.CloseProducer(producer.handle);

    Map<List<Long>, Message> acknowledged = new HashMap<>(), read = new HashMap<>();
    for (int i = 0; i < sent.size(); i++) {
      SkarelProducerResult result = results.get(i);
      equal(all(1, 0, sent.get(i).time), all(result.answers, result.error, result.timestamp));
      check(i < partitions || result.offset == results.get(i - partitions).offset + 1);
      acknowledged.put(List.of((long) result.partition, result.offset), sent.get(i));
    }
    long listener = open("proof", null);
    equal(0, consumer.SubscribeTopics(listener, TOPIC, null));
    eventually(() -> poll(listener, read) >= sent.size());
    check(acknowledged.equals(read));
    for (SkarelProducerResult last : results.subList(sent.size() - partitions, sent.size())) {
      long[] ends = {0};
      equal(0, consumer.EndOffsets(listener, TOPIC, new int[] {last.partition}, ends, 90000));
      equal(last.offset + 1, ends[0]);  // no copy follows
    }
    consumer.CloseListener(listener, 60000);
  }

  public static class Quiet {
    public void onPartitionsAssigned(NativeData feeds) {}
    public void onPartitionsRevoked(NativeData feeds) {}
  }

  // As a server loads an application.
  static class Application extends ClassLoader {
    Object makeCallback() throws Exception {
      try (var bytes = Streams.class.getResourceAsStream("Streams$Quiet.class")) {
        byte[] code = bytes.readAllBytes();
        return defineClass(null, code, 0, code.length).getDeclaredConstructor().newInstance();
      }
    }
  }

  static WeakReference<Object> useApplication() throws Exception {
    Application application = new Application();
    long listener = open("g", null);
    equal(0, consumer.SubscribeTopics(listener, TOPIC, application.makeCallback()));
    equal(0, consumer.Poll(listener, 0, new NativeData()));
    consumer.CloseListener(listener, 60000);
    return new WeakReference<>(application);
  }

  static void events() throws Exception {
    List<WeakReference<Object>> held = new ArrayList<>(useCallbacks());
    held.add(useApplication());
    eventually(() -> {
      System.gc();
      return held.stream().allMatch(object -> object.get() == null);
    });
  }

  static List<WeakReference<Object>> useCallbacks() {
    Producer producer = new Producer();
    SkarelProducerResult stored = producer.send(List.of(new Message(0, 5000, T, "", "v")))[0];
    equal(0, producer.Flush(producer.handle));
    eventually(() -> T.equals(producer.refreshed));
    producer.CloseProducer(producer.handle);

    Events events = new Events();
    long listener = open("g", events);
    equal(0, consumer.SubscribeRegex(listener, "/s:t.*", events));
    Map<List<Long>, Message> read = new HashMap<>();
    eventually(() -> poll(listener, read) == 1);
    equal(all(new long[] {2, 0, 1, 2, 0}, "/st"), events.await("assigned"));
    equal(0, consumer.SubscriptionList(listener, events));
    equal(all(T, new int[] {4}, null), events.await("names"));
    equal(0, consumer.GetTopicsFromStream(listener, null, events));
    equal(all(T, new int[] {4}, new int[] {1}), events.await("names"));

    long[] next = {stored.offset + 1}, found = {0}, time = {0};
    equal(0, consumer.Commit(listener, TOPIC, FIRST, next, new String[] {"note"}, false, events));
    equal(all(next, new String[] {"note"}, 0), events.await("commit"));
    equal(0, consumer.QueryCursor(listener, T, 0, events));
    equal(all("note", next[0]), events.await("cursor"));
    equal(0, consumer.EndOffsets(listener, TOPIC, FIRST, found, 60000));
    equal(next, found);
    equal(0, consumer.OffsetsForTimes(listener, TOPIC, FIRST, 60000, new long[] {1}, found, time));
    equal(all(stored.offset, 5000L), all(found[0], time[0]));
    equal(0, consumer.Seek(listener, TOPIC, FIRST, found));
    NativeData data = new NativeData();
    equal(0, consumer.QueryPosition(listener, T, 0, data));
    equal(found, data.long_data);
    equal(0, consumer.Pause(listener, TOPIC, FIRST));
    equal(0, consumer.Paused(listener, data));
    equal(new long[] {2, 0, 1, 2, 0}, data.long_data);
    consumer.Wakeup(listener);
    equal(4, consumer.Poll(listener, 60000, data));
    equal(all(new long[0], "/st"), all(data.long_data, new String(data.byte_data)));

    equal(0, consumer.TopicRefresherList(listener, TOPIC, events));
    equal(all("/st"), events.await("topics"));
    byte[] oneProtocol = {0x0a, 1, 'j', 0x1a, 1, 'p', 0x22, 3, 0x0a, 1, 'x', 0x28, -1, 0x7f, 0x30, 100};
    equal(new byte[] {8, 0}, Arrays.copyOf(consumer.Join(listener, oneProtocol, events), 2));
    events.await("join");
    consumer.CloseListener(listener, 60000);
    return List.of(new WeakReference<>(producer), new WeakReference<>(stored), new WeakReference<>(events));
  }

  static void throwWhenAssigned() {
    long listener = open("g", null);
    equal(0, consumer.SubscribeTopics(listener, TOPIC, new Events() {
      public void onPartitionsAssigned(NativeData feeds) { throw new IllegalStateException(); }
    }));
    thrown(IllegalStateException.class, () -> consumer.Poll(listener, 60000, new NativeData()));
    eventually(() -> poll(listener, new HashMap<>()) == 1);
    consumer.CloseListener(listener, 60000);
  }

  static void commitAndClose() {
    Events late = new Events();
    long listener = open("g", null);
    equal(0, consumer.AssignFeeds(listener, TOPIC, FIRST));
    equal(0, consumer.Commit(listener, TOPIC, FIRST, new long[] {7}, null, false, late));
    consumer.CloseListener(listener, 0);
    equal(new long[] {7}, late.await("commit")[0]);
    consumer.Wakeup(listener);  // as a shutdown hook may
    equal(EINVAL, consumer.Unsubscribe(listener));
    consumer.CloseListener(listener, 0);
  }

  static void answerIntoAFullHeap() throws Exception {
    Producer producer = new Producer(3_600_000, null, false);
    Events events = new Events();
    long listener = open("g", null);
    long[] next = {7};
    equal(0, consumer.AssignFeeds(listener, TOPIC, FIRST));
    equal(0, consumer.Commit(listener, TOPIC, FIRST, next, null, false, null));
    equal(0, producer.Flush(producer.handle));  // the VM takes some room to find a native
    SkarelProducerResult[] results = producer.send(Collections.nCopies(20_000, new Message(0, -1, T, "", "v")));
    Thread cleaner = FullHeap.fill();
    int committed = consumer.Commit(listener, TOPIC, FIRST, next, null, false, events);
    int flushed = producer.Flush(producer.handle);
    cleaner.join();
    equal(all(0, 0), all(committed, flushed));
    equal(next, events.await("commit")[0]);
    check(Arrays.stream(results).allMatch(result -> result.answers == 1 && result.error == 0));
    consumer.CloseListener(listener, 60000);
    producer.CloseProducer(producer.handle);
  }

  static void badSends() {
    Producer producer = new Producer();
    record Call(long handle, int size, int[] ends, int[] partitions, int headers) {}
    long open = producer.handle;
    int[] ends = {4, 5, 6};
    for (Call call : List.of(new Call(0, 6, ends, FIRST, 0), new Call(open, 7, ends, FIRST, 0),
        new Call(open, -1, ends, FIRST, 0), new Call(open, 5, ends, FIRST, 0), new Call(open, 6, null, FIRST, 0),
        new Call(open, 6, new int[] {4, 3, 6}, FIRST, 0), new Call(open, 6, new int[] {-1, 5, 6}, FIRST, 0),
        new Call(open, 6, ends, new int[0], 0), new Call(open, 6, ends, FIRST, 1), new Call(open, 6, ends, FIRST, -1))) {
      SkarelProducerResult[] results = Producer.results(1);
      equal(EINVAL, producer.Send(call.handle, 7, "/s:tkv".getBytes(), call.size, call.ends, call.partitions,
          new long[] {-1}, new int[] {call.headers}, results, 1));
      equal(all(1, EINVAL, -1L, -1), all(results[0].answers, results[0].error, results[0].offset, results[0].partition));
    }

    // Each record has its own code, though every callback throws.
    producer.throwing = true;
    SkarelProducerResult[] results = Producer.results(4);
    thrown(IllegalStateException.class, () -> producer.send(List.of(new Message(9, -1, T, "", "v"),
        new Message(0, -1, "/s:none", "", "v"), new Message(0, -1, T, "", "v"), new Message(0, -1, T, "", "v")), results));
    equal(0, producer.Flush(open));
    equal(new int[] {EINVAL, 1, 0, 0}, Arrays.stream(results).mapToInt(result -> result.error).toArray());
    check(Arrays.stream(results).allMatch(result -> result.answers == 1));
    equal(EINVAL, producer.Flush(0));
    for (int twice = 0; twice < 2; twice++) producer.CloseProducer(open);
    equal(EINVAL, producer.Flush(open));
    equal(-EINVAL, producer.GetTopicInfo(open, T));
    closesAtTheFirstRefusal();
  }

  static void closesAtTheFirstRefusal() {
    Producer producer = new Producer(3_600_000, null, false) {
      public void handleJniCallbacks(int count, long[] offsets, long[] times, SkarelProducerResult[] results,
          int partition, int error) {
        super.handleJniCallbacks(count, offsets, times, results, partition, error);
        if (error == EINVAL) CloseProducer(handle);
      }
    };
    SkarelProducerResult[] results = producer.send(List.of(new Message(9, -1, T, "", "v"),
        new Message(0, -1, "/s:none", "", "v"), new Message(0, -1, T, "", "v")));
    equal(new int[] {EINVAL, 1, 0}, Arrays.stream(results).mapToInt(result -> result.error).toArray());
    check(Arrays.stream(results).allMatch(result -> result.answers == 1));
  }

  static void badConsumerCalls() {
    long listener = open(null, null);
    long[] one = {0}, none = {};
    for (int code : new int[] {consumer.AssignFeeds(0, TOPIC, FIRST), consumer.AssignFeeds(listener, null, FIRST),
        consumer.AssignFeeds(listener, TOPIC, new int[2]), consumer.AssignFeeds(listener, new String[1], FIRST),
        consumer.Pause(listener, new String[] {"s:t"}, FIRST), consumer.Resume(listener, TOPIC, new int[] {-1}),
        consumer.SubscribeTopics(listener, new String[1], null), consumer.SubscribeTopics(listener, TOPIC, "no methods"),
        consumer.Seek(listener, TOPIC, FIRST, null), consumer.EndOffsets(listener, TOPIC, FIRST, none, 0),
        consumer.Commit(listener, TOPIC, FIRST, one, new String[0], true, null),
        consumer.OffsetsForTimes(listener, TOPIC, FIRST, 0, one, one, none), consumer.Poll(listener, -1, new NativeData()),
        consumer.QueryCursor(listener, T, 0, null), consumer.AssignmentList(listener, null),
        -consumer.GetTopicInfo(listener, null)}) {
      equal(EINVAL, code);
    }
    equal(new byte[] {8, 9}, consumer.Join(listener, new byte[] {-1}, null));
    equal(0, open(null, "no methods"));
    thrown(IllegalStateException.class, () -> consumer.CommitAll(listener, true, new Events() {
      void note(String event, Object... arguments) { throw new IllegalStateException(); }
    }));
    consumer.CloseListener(listener, 60000);
  }

  public static void main(String[] arguments) {
    System.loadLibrary("KivoClient");
    SkarelJniAdmin admin = new SkarelJniAdmin();
    long handle = admin.OpenAdmin(null);
    int made = admin.CreateTopic(handle, T, 8, 2);
    check(made == 0 || made == 17);  // the first reply may have been lost
    for (int twice = 0; twice < 2; twice++) admin.CloseAdmin(handle);
    prove(8, arguments.length > 0 ? Integer.parseInt(arguments[0]) : 5);
  }
}
