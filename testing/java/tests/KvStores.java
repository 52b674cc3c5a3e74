import com.kivo.kvstore.KvStoreClient;
import java.util.HexFormat;

class KvStores extends Checks {
  static final KvStoreClient kv = new KvStoreClient();

  static String open(String cluster, String rootCid, String server) {
    return "" + kv.OpenClientWithCid(cluster, Integer.parseInt(rootCid), HexFormat.of().parseHex(server), 1, 1, null);
  }

  static void close(String handle) {
    kv.CloseClient(Long.parseLong(handle));
  }

  static String rename(String handle, String from, String to) {
    return "" + kv.rename(Long.parseLong(handle), from, to);
  }

  /** Leaves the store /b/kv. */
  static void use(String handle) {
    long client = Long.parseLong(handle);
    equal(0, kv.create(client, "/a/in/kv", 0755, 2));
    equal(0, kv.create(client, "/top", 0755, 1));
    equal(17, kv.create(client, "/top", 0755, 1));
    equal(0, kv.createdirs(client, "/b", 0755));
    equal(2, kv.gettype(client, kv.lookup(client, "/a/in/kv")));
    equal(5, kv.getfiletype(client, kv.lookup(client, "/top")));
    equal(0, kv.rename(client, "/a/in/kv", "/b"));
    equal(0, kv.remove(client, "/top"));
    equal(true, kv.lookup(client, "/top") == null && kv.lookup(client, "/a/in/kv") == null);

    for (int refused : new int[] {kv.create(client, "name", 0755, 1), kv.create(client, "/x/", 0755, 1),
             kv.create(client, "/x", 0755, 4), kv.createdirs(client, null, 0755), kv.remove(client, "/b"),
             kv.rename(client, "", "/x"), kv.remove(client + 8, "/b/kv")}) {
      equal(22, refused);
    }
    equal(-1, kv.remove(client, null));
    equal(0, kv.gettype(client, new byte[] {-1}));
  }
}
