import com.kivo.fs.jni.*;
import java.lang.reflect.Method;
import java.util.*;
import java.util.stream.*;

/** The Java side of admin_test.cc, which builds and reads the wire messages. */
class Admin extends Rows {
  static final HexFormat HEX = HexFormat.of();

  static long handle() { return client; }

  /**
   * Calls a native of KivoClient for a user, or with -1 for nobody else. The words are its arguments but for the
   * client, the error object and the user. Gives "error policy trailpath result", the last in hexadecimal digits.
   */
  static String call(String name, int uid, String words) throws ReflectiveOperationException {
    Method method = Stream.of(KivoClient.class.getMethods()).filter(m -> m.getName().equals(name)).findAny().get();
    Iterator<String> given = List.of((client + words).split(" ", -1)).iterator();
    ErrorValue e = new ErrorValue();
    KivoUserInfo user = new KivoUserInfo();
    user.isImpersonated = uid >= 0;
    user.gids = new int[] {user.uid = uid};
    Object result = method.invoke(kivo, Stream.of(method.getParameterTypes())
        .map(type -> type == ErrorValue.class ? e : type == KivoUserInfo.class ? user : parse(type, given.next()))
        .toArray());
    check(!given.hasNext());
    String text = Arrays.deepToString(new Object[] {result});
    byte[] bytes = result instanceof byte[] raw ? raw : bytes(text.substring(1, text.length() - 1));
    return e.error + " " + e.securityPolicyId + " " + e.trailpath + " " + HEX.formatHex(bytes);
  }

  static Object parse(Class<?> type, String word) {
    if (word.equals("null")) return null;
    if (type == long.class) return Long.valueOf(word);
    if (type == int.class) return Integer.valueOf(word);
    if (type == boolean.class) return word.equals("1");
    if (type == String.class) return new String(hex(word));
    if (type == byte[].class) return hex(word);
    Stream<String> items = Stream.of(word.split(",")).filter(item -> !item.isEmpty());
    return type == int[].class ? items.mapToInt(Integer::parseInt).toArray()
        : items.map(item -> parse(byte[].class, item)).toArray(byte[][]::new);
  }

  /** The close sends the puts. Their keys are k100, k101 and so on. */
  static void fill(String path, int rows) {
    long table = table(path);
    KivoPut[] puts = IntStream.range(100, 100 + rows).mapToObj(i -> put(BUFFERED, "k" + i, "v")).toArray(KivoPut[]::new);
    equal(0, KivoTableTools.PutOrDeleteRPC(client, table, puts, false, false, false, null));
    close(table);
  }

  static void masks() {
    KivoDataMask[] all = kivo.getalldatamasks(client, null, null);
    equal("redact last4 first4 first6last4 email hash date",
        Stream.of(all).map(mask -> mask.name().replace("kvoddm_", "")).collect(Collectors.joining(" ")));
    equal(13, all[0].app().length);
    equal(new String[] {"Date", "Timestamp", "Array"}, all[6].app());
    KivoDataMask hash = kivo.getdatamask(client, "kvoddm_hash", null, null);
    equal("6 Show the hash of the data [String, Array]", hash.id() + " " + hash.descr() + " " + List.of(hash.app()));
    equal("kvoddm_first6last4", kivo.getdatamasknamefromid(client, 4, null, null));
    equal(2, after(e -> equal(null, kivo.getdatamask(client, "KVODDM_HASH", e, null))).error);
    equal(2, after(e -> equal(null, kivo.getdatamasknamefromid(client, 8, e, null))).error);
  }

  // ---- For bench/java_admin_bench.cc

  static final KivoUserInfo nobodyElse = new KivoUserInfo();

  static void gettableattr(int times) {
    ErrorValue e = new ErrorValue();
    while (times-- > 0) check(kivo.gettableattr(client, "/t", e, nobodyElse) != null);
  }

  static void getxattr(int times) {
    ErrorValue e = new ErrorValue();
    while (times-- > 0) check(kivo.getxattr(client, "/t", "user.a", e, nobodyElse) != null);
  }
}
