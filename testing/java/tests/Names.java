import com.kivo.fs.jni.*;
import com.kivo.security.UnixUserGroupHelper;
import java.util.*;
import java.util.function.Consumer;

class Names extends Cluster {
  static void pathsEndAtTheBorder() {
    file("/here", 1);
    symlink("/kivo/other/x", "/far", null);
    String path = "/far/y/z";
    List<Consumer<ErrorValue>> calls = List.of(
        e -> kivo.open(client, path, 0, e, null),
        e -> create(path, false, true, e, null),
        e -> mkdirs(path, true, e, null),
        e -> symlink("t", path, e),
        e -> kivo.readlink(client, path, e),
        e -> kivo.getattr(client, path, false, null, e, null),
        e -> setMode(path, 0, 0700, e),
        e -> kivo.truncate(client, path, 0, e, null),
        e -> kivo.remove(client, path, true, true, e, null),
        e -> kivo.rename(client, path, "/a", e, null),
        e -> kivo.rename(client, "/here", path + "/new", e, null),  // told without its last name
        e -> kivo.createHardlink(client, "/here", path, e, null),
        e -> kivo.readdirplus(client, path, false, false, false, null, e, null),
        e -> kivo.readdirlite(client, path, 0, 0, 0, 0, 0, false, null, e, null),
        e -> kivo.listdirlite(client, path, null, e, null),
        e -> kivo.getBlockInfo(client, path, 0, 1, false, false, false, e));
    for (int i = 0; i < calls.size(); i++) {
      ErrorValue e = after(calls.get(i));
      equal(i + ": 136 /kivo/other/x/y/z", i + ": " + e.error + " " + e.trailpath);
    }
  }

  static int setMode(String path, int more, int mode, ErrorValue e) {
    return kivo.setattr(client, path, 16 | more, null, null, 0, 0, mode, (short) 0, false, null, 0,
        false, false, false, e, null);
  }

  static void byFids() {
    String top = directory("/top");
    String below = kivo.mkdirsFid(client, top, "a/b/", 0, 0755, true, 0, null, null);
    equal(fidOf(status("/top/a/b")), below);
    long file = kivo.createFid(client, top, "a/c/f", 0, 0755, 0, null, null);
    equal(0, write(file, 0, "text".getBytes(), true));
    close(file);

    // A file on the way is no directory, and nothing is made beside it.
    equal(20, after(e -> kivo.createFid2(client, top, "a/c/f/f", 0, 0755, 0, true, e, null)).error);
    equal(17, after(e -> kivo.mkdirsFid(client, top, "a/c/f", 0, 0755, true, 0, e, null)).error);
    equal(17, after(e -> equal(0, kivo.createFid(client, top, "a/c/f", 0, 0755, 0, e, null))).error);
    JNIFileStatus f = status("/top/a/c/f");
    equal(4, f.size());

    InodeAttributes opened = kivo.openFid(client, fidOf(status("/top/a/c")), "f", null, null, null, null);
    equal(4, opened.filesize);
    close(opened.filePtr);
    opened = kivo.openFidWithParams(client, fidOf(f), null, null, f.chunkSize(), 4, null, null);
    equal("text".getBytes(), read(opened.filePtr, 0, 100));
    equal(16, kivo.truncate(client, "/top/a/c/f", 0, null, null));
    close(opened.filePtr);
    equal(0, after(e -> close(kivo.createFid2(client, top, "a/c/f", 0, 0755, 0, true, e, null))).error);
    equal(0, setMode(fidOf(f), 1024, 0600, null));
    equal(0, status("/top/a/c/f").size());
    equal(0600, status("/top/a/c/f").mode());

    equal(null, kivo.getPathFromFid(client, null, f.cid(), f.cinum(), f.uniq(), null, true, true));
    equal(0, kivo.NewFidPath(client, null, f.cid(), f.cinum(), f.uniq(), null, "/told", false));
    equal("/told", kivo.getPathFromFid(client, null, f.cid(), f.cinum(), f.uniq(), null, true, true));
    equal("/top/a/c/f", kivo.getPathFromFid(client, null, f.cid(), f.cinum(), f.uniq(), null, false, false));

    symlink("a", "/top/link", null);
    equal("a", kivo.readlink(client, "/top/link", null));
    equal(new KivoFileCount(6, 4, 1, 1, 0, 0, 0, 0), kivo.fileCount(client, "/top", null, null));
    JNIFileStatus[] entries = kivo.readdirplus(client, "/.kivo::fid::" + top, false, true, false, null, null, null);
    equal("a auth /kivo/standin//.kivo::fid::" + top + "/link",
        entries[1].target() + " " + entries[1].authority() + " " + entries[1].path());
    equal(20, kivo.removeFid(client, top, "link", null, null));
    check(status("/top/a/b") != null);
    equal(0, kivo.removeFid(client, top, null, null, null));
    equal(1, kivo.fileCount(client, "/top", null, null).total());
  }

  static void hardLinks() {
    file("/f", 3);
    directory("/d");
    for (String to : new String[] {"/g", "/d"}) equal(0, after(e -> kivo.createHardlink(client, "/f", to, e, null)).error);
    equal(fidOf(status("/f")), fidOf(status("/d/f")));
    equal(3, status("/g").nlink());
    equal(17, after(e -> kivo.createHardlink(client, "/f", "/g", e, null)).error);
    equal(20, after(e -> kivo.createHardlink(client, "/f", "/g/h", e, null)).error);
    equal(21, after(e -> kivo.createHardlink(client, "/d", "/e", e, null)).error);
  }

  /** The root has so many entries, among them one whose name a C program has given. */
  static void listsInPages(int count) {
    Set<String> paths = new HashSet<>();
    for (long cookie = 0; paths.size() < count; ) {
      JNIFileStatus[] page = kivo.readdirlite(client, "/", 0, 0, 0, 700, cookie, true, "mine", null, null);
      equal(Math.min(700, count - paths.size()), page.length);
      for (JNIFileStatus entry : page) check(paths.add(entry.path()) && entry.authority().equals("mine"));
      cookie = page[page.length - 1].cookie();
    }
    check(paths.contains("/\ud83d\ude00\ufffd!"));
    equal(0, kivo.listdirlite(client, "/", null, null, null));
  }

  static String blocks(String path, long start, long length, boolean usePrimaryFid) {
    ErrorValue e = new ErrorValue();
    JNIBlockLocation[] blocks = kivo.getBlockInfo(client, path, start, length, usePrimaryFid, true, false, e);
    if (blocks == null) return "null " + e.error;
    StringJoiner text = new StringJoiner(" ");
    for (JNIBlockLocation block : blocks) {
      check(block.hosts().length == 2 && List.of(block.names()).contains(block.master()));
      text.add(block.offset() + "+" + block.length() + (block.cid() == 0 ? "(hole)" : ""));
    }
    return text.toString();
  }

  static void places(int serverPort) {
    int chunk = 256 << 10;
    long file = create("/f", false, false, null, null);
    equal(0, write(file, 0, new byte[100_000], false));
    equal(0, write(file, 2 * chunk, new byte[10], false));
    close(file);
    file("/empty", 0);
    equal("0+262144 262144+262144(hole) 524288+262144", blocks("/f", 0, 1 << 30, false));
    equal("0+65536 65536+196608 262144+1(hole)", blocks("/f", 0, chunk + 1, true));
    equal("262143+1 262144+1(hole)", blocks("/f", chunk - 1, 2, false));
    equal("null 0", blocks("/f", 2 * chunk + 10, 1, false));
    equal("null 0", blocks("/empty", 0, 9, false));
    equal("0+9", blocks("/empty", 0, 9, true));
    equal("null 2", blocks("/none", 0, 1, false));
    equal(status("/").cinum(), kivo.getBlockInfo(client, "/", 0, 9, false, false, true, null)[0].cinum());

    long[] servers = KivoClient.getFidServers(client, status("/").cid());
    check(Arrays.stream(servers).anyMatch(word -> word == (0x7f000001L << 32 | serverPort)));
    equal("127.0.0.1:5181", KivoClient.getZkConnectString(client, false));
    equal("127.0.0.1:5181", KivoClient.getZkConnectString(client, true));
    equal(0L, kivo.getStatus(client).capacity()); // refused
    equal(1L << 40, kivo.getStatus(client).capacity());

    GatewaySource source = new GatewaySource();
    IPPort[] gateways = KivoClient.getGatewayIps(client, "/f", "other", false, source, null, null);
    equal(new Object[] {2, 7002, new byte[][] {LOOPBACK}}, new Object[] {source.source, gateways[1].port, gateways[1].ips});
    equal(2, after(e -> KivoClient.getGatewayIps(client, "/none", null, false, null, e, null)).error);
    equal(2, KivoClient.getGatewayIps(client, "/f", null, false, source, null, null).length);
  }

  static String volume(int id, boolean cached) {
    return cached ? kivo.getVolNameCached(client, id, null) : kivo.getVolName(client, id, null);
  }

  static void usersOfHostAndCluster() {
    UnixUserGroupHelper users = new UnixUserGroupHelper();
    equal("root", users.getUsername(0));
    equal(0, users.getGroups("root")[0]);
    equal(71001, users.getUserId("far"));
    equal("far", users.getUsername(71001));
    equal(new int[] {72001}, users.getGroups("far"));
    equal(72001, users.getGroupId("faraway"));
    equal("faraway", users.getGroupname(72001));
    Class<SecurityException> refused = SecurityException.class;
    equal("Unknown username given", thrown(refused, () -> users.getGroups("lonely")));
    equal("Unknown username", thrown(refused, () -> users.setUID("nobody at all")));
    equal("Missing username", thrown(refused, () -> users.getUserId(null)));
    equal("Unknown groupname", thrown(refused, () -> users.getGroupInfo("faraway")));
    equal("Unknown gid", thrown(refused, () -> users.getGroupname(72002)));
    equal(System.getProperty("user.name"), users.getLoggedinUsername());
    check(!KivoCLINative.validateRolePresence("admin"));
  }
}
