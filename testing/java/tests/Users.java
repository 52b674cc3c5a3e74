import com.kivo.fs.jni.*;
import java.util.*;
import java.util.concurrent.ConcurrentHashMap;
import java.util.function.IntSupplier;

/** Users of one process. Each keeps things open, and works with them: 0, or an error. */
class Users extends Rows {
  static final ConcurrentHashMap<String, IntSupplier> users = new ConcurrentHashMap<>();

  /** Without a name it is the process that works. */
  static int work(String kind, String name) {
    return Math.abs(users.computeIfAbsent(name, n -> begin(kind, n)).getAsInt());
  }

  static KivoUserInfo named(String name) {
    return with(new KivoUserInfo(), user -> {
      user.isImpersonated = true;
      user.userName = name;
    });
  }

  static IntSupplier begin(String kind, String name) {
    KivoUserInfo user = name.isEmpty() ? null : named(name);
    if (kind.equals("streams")) return streams(users.size(), user);
    if (user != null) equal(0, kivo.GetUserInfo(client, user));
    return kind.equals("tables") ? tables(name, user) : files("/of-" + name, user);
  }

  static IntSupplier files(String home, KivoUserInfo user) {
    equal(0, directory(home, user));
    long log = create(home + "/log", false, false, null, user);
    int[] works = {0};
    return () -> {
      int error = directory(home + "/" + ++works[0], user);
      if (error != 0) return error;
      Page[] pages = pages(works[0], 1);
      error = KivoClient.writeRPC(client, log, pages, 0, true, user);
      release(pages);
      return error;
    };
  }

  static int directory(String path, KivoUserInfo user) {
    return kivo.mkdirs(client, path, 0, 0700, true, 0, null, true, false, user);
  }

  static long shared;

  /** To a file that all have open. The first to write makes it. */
  static int write(String name) {
    KivoUserInfo user = named(name);
    equal(0, kivo.GetUserInfo(client, user));
    if (shared == 0) shared = create("/shared", false, false, null, user);
    Page[] pages = pages(0, 1);
    int error = KivoClient.writeRPC(client, shared, pages, 0, true, user);
    release(pages);
    return Math.abs(error);
  }

  static IntSupplier tables(String name, KivoUserInfo user) {
    long table = kivo.opentable(client, "/t", null, user);
    return () -> {
      KivoPut[] puts = {put(WAITING, "key" + name, "v")};
      int error = KivoTableTools.PutOrDeleteRPC(client, table, puts, true, true, false, user);
      KivoGet[] gets = {get("key" + name)};
      if (error == 0) error = KivoTableTools.GetRPC(client, table, gets, true, false, user);
      if (error != 0) return error;
      long scanner = KivoTableTools.GetScanner(client, table, scan("", ""), user);
      error = KivoTableTools.ScanNext(client, table, scanner, 1, results(1), user);
      KivoTableTools.ScannerClose(client, table, scanner);
      return error;
    };
  }

  static IntSupplier streams(int partition, KivoUserInfo user) {
    Streams.Producer producer = new Streams.Producer(0, user, false);
    long listener = Streams.open(null, null, user);
    equal(0, Streams.consumer.AssignFeeds(listener, Streams.TOPIC, new int[] {partition}));
    Map<List<Long>, Streams.Message> read = new HashMap<>();
    return () -> {
      int before = read.size();
      var sent = producer.send(List.of(new Streams.Message(partition, -1, Streams.T, "", "v")));
      producer.Flush(producer.handle);
      if (sent[0].error == 0) Streams.eventually(() -> Streams.poll(listener, read) > before);
      return sent[0].error;
    };
  }
}
