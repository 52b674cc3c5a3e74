import com.kivo.fs.jni.*;
import java.nio.ByteBuffer;
import java.util.List;
import java.util.function.Consumer;

class Data extends Cluster {
  static void readsTellTheEnd() {
    file("/f", 5000);
    long file = open("/f");
    equal(-5001, read(file, pages(0, 2 * PAGE)));
    equal(-1, read(file, pages(5000, 1)));
    equal(5000, read(file, pages(0, 5000)));
    equal(110, read(file, pages(0, 100)[0], pages(4000, 10)[0], null, pages(0, 100)[0]));
    equal(0, KivoClient.adviseFile(client, file, 0, 0, 5000, null));
    InodeAttributes attributes = new InodeAttributes();
    equal(0, write(file, 70 * PAGE, new byte[1], false));
    equal(70 * PAGE + 1, KivoClient.getAttrs(client, file, attributes));
    equal(file, attributes.filePtr);
    equal(70 * PAGE, read(file, pages(0, 70 * PAGE)));  // a hole before what is still buffered
    close(file);
    long next = open("/f");
    closedFilesAreRefused(file);
    close(next);
  }

  /** Also in place of one that is closed while another thread still uses it, or opened since. */
  static void closedFilesAreRefused(long file) {
    equal(READ_FAILED, read(file, pages(0, 1)));
    equal(-22, write(file, 0, new byte[1], false));
    equal(22, KivoClient.flushJniBuffers(client, file, 0));
    equal(22, KivoClient.adviseFile(client, file, 0, 0, 1, null));
    equal(-1, KivoClient.getAttrs(client, file, new InodeAttributes()));
    equal(22, KivoClient.closeFile(client, file, true));
  }

  /** Reads two parts of "/f", which is not open. Returns the count, and whether it stays open. */
  static String readByName(boolean takesHandle) {
    ErrorValue e = takesHandle ? new ErrorValue() : null;
    Page[] pages = {pages(0, 10)[0], pages(100, 10)[0]};
    int count = KivoClient.readRPC(client, 0, pages, 0, null, fidOf(status("/")), null, null, "f", e, null, null);
    boolean isOpen = kivo.truncate(client, "/f", 5000, null, null) == 16;
    if (isOpen) close(e.fileptr);
    return count + " " + isOpen;
  }

  static void pagesGoBackWhereTheyCameFrom() {
    int allowed = KivoClient.getNumRAPages();
    check(allowed > 0);
    Page ahead = new Page(), heap = new Page();
    check(ahead.allocateByteBuf(PAGE, true, true) && !ahead.allocateByteBuf(PAGE, true, true));
    check(!heap.allocateByteBuf(1 << 20, false, false));
    equal(PAGE, heap.bbuf.capacity());
    equal(allowed - 1, KivoClient.getNumAvailRAPages());
    heap.releaseMemory(heap.bbuf, true, true);
    heap.releaseMemory(ByteBuffer.allocateDirect(PAGE), false, false);
    equal(allowed - 1, KivoClient.getNumAvailRAPages());
    for (int twice = 0; twice < 2; twice++) ahead.releaseMemory(ahead.bbuf, false, false);
    equal(allowed, KivoClient.getNumAvailRAPages());
    equal(95, heap.decompress());
  }

  static long openAt(String name, byte[][] ips, int[] ports, long[] counts, ErrorValue e) {
    return kivo.OpenClient2(name, ips, ports, counts, null, false, new ClientSettings(), null, null, false, e);
  }

  static void opensAreCounted(int divaPort) {
    long second = openClient();
    equal(client, second);
    kivo.CloseClient(second);
    directory("/still");

    // Another name for the same cluster, which no file knows: the client is this open's own.
    com.kivo.security.JNISecurity.SetClusterOption("alias", "secure", "false");
    long own = openAt("alias", new byte[][] {LOOPBACK}, new int[] {divaPort}, new long[] {1}, null);
    check(own != 0 && own != client);
    long file = kivo.create(own, "/still/f", 0, 0644, true, false, false, (short) 0, 0, false, null, null);
    for (int twice = 0; twice < 2; twice++) kivo.CloseClient(own);
    equal(0, write(file, 0, "kept".getBytes(), false));
    close(file);

    ErrorValue e = new ErrorValue();
    e.error = 7;
    equal(0, kivo.OpenClient2("standin", null, null, null, null, false, new ClientSettings(), "1", "2", true, e));
    equal(7, e.error);
  }

  static void prepareBadCalls() {
    file("/f", 100);
    directory("/d/e");
  }

  static void badCalls() {
    String root = fidOf(status("/")), tooLong = "/x".repeat(2100);
    byte[][] two = {LOOPBACK, LOOPBACK};
    List<Consumer<ErrorValue>> refused = List.of(
        e -> equal(null, kivo.open(client, null, 0, e, null)),
        e -> equal(null, kivo.open(0, "/f", 0, e, null)),
        e -> equal(0, create("", false, true, e, null)),
        e -> equal(0, create(tooLong, false, true, e, null)),
        e -> equal(22, mkdirs(null, true, e, null)),
        e -> equal(22, mkdirs(tooLong, true, e, null)),
        e -> equal(-1, kivo.remove(client, null, true, true, e, null)),
        e -> equal(22, kivo.remove(client, "/", true, true, e, null)),
        e -> equal(22, kivo.remove(client, "/d/..", true, true, e, null)),
        e -> equal(22, kivo.removeFid(client, root, "", e, null)),
        e -> equal(22, kivo.removeFid(client, root, "d/e", e, null)),
        e -> equal(22, kivo.removeFid(client, "-1.16.2", null, e, null)),
        e -> equal(22, kivo.rename(client, "/f", "", e, null)),
        e -> equal(22, kivo.truncate(client, "", 0, e, null)),
        e -> equal(22, Names.setMode("/f", 0, -1, e)),
        e -> symlink(null, "/l", e),
        e -> equal(0, kivo.createFid2(client, root, "new/", 0, 0755, 0, true, e, null)),
        e -> equal(null, kivo.openFid(client, root, "f", two, new int[1], e, null)),
        e -> equal(null, kivo.getBlockInfo(client, "/f", -1, 1, false, false, false, e)),
        e -> equal(0, openAt("x", two, new int[1], new long[] {2}, e)),
        e -> equal(0, openAt("x", two, new int[2], new long[] {1, Long.MAX_VALUE}, e)),
        e -> equal(0, openAt("x", new byte[101][], new int[101], new long[] {1}, e)));
    for (int i = 0; i < refused.size(); i++) equal(i + ": 22", i + ": " + after(refused.get(i)).error);
    equal(1, after(e -> equal(-1, kivo.rename(client, null, "/g", e, null))).error);
    equal(0, after(e -> equal(null, kivo.getattr(client, null, false, null, e, null))).error);

    long file = open("/f");
    List<Consumer<Page>> damages = List.of(
        page -> page.validLen = PAGE + 1,
        page -> page.validStart = -1,
        page -> page.validStart = Integer.MAX_VALUE,
        page -> page.pageId = Long.MAX_VALUE,
        page -> page.bbuf = null,
        page -> page.bbuf = ByteBuffer.allocate(PAGE),
        page -> page.bbuf = page.bbuf.slice(0, 100));
    for (Consumer<Page> damage : damages) {
      Page[] pages = pages(0, 20 * PAGE);
      damage.accept(pages[19]);
      equal(READ_FAILED, read(file, pages));
      equal(-22, KivoClient.writeRPC(client, file, pages, 0, true, null));
    }
    equal(-22, KivoClient.writeRPC(client, file, new Page[] {pages(0, 1)[0], null}, 0, true, null));
    equal(-22, KivoClient.writeRPC(client, 0, pages(0, 1), 0, true, null));
    equal(READ_FAILED, read(file, (Page[]) null));
    equal(READ_FAILED, KivoClient.readRPC(client, 0, pages(0, 1), 0, null, "1.2", null, null, "f", null, null, null));

    KivoUserInfo throwing = new KivoUserInfo() {
      @Override public int GetUserID() { throw new IllegalStateException(); }
    };
    thrown(IllegalStateException.class, () -> kivo.remove(client, "/f", false, false, new ErrorValue(), throwing));
    thrown(IllegalStateException.class, () -> KivoClient.writeRPC(client, file, pages(0, 200), 0, true, throwing));
    equal(17, mkdirs("/f", false, null, new KivoUserInfo()));  // not of the class that came first
    close(file);
  }

  static void usersTakeTurns() {
    equal(0, Names.setMode("/", 0, 0777, null));
    for (int turn = 0; turn < 4; turn++) {
      KivoUserInfo user = new KivoUserInfo();
      user.isImpersonated = true;
      user.uid = 5000 + turn % 2;
      user.gids = new int[] {6000 + turn % 2, 7};
      equal(0, mkdirs("/" + turn, false, null, user));
    }
    KivoUserInfo self = new KivoUserInfo();
    self.userName = "any";
    equal(0, kivo.GetUserInfo(client, self));
    equal(1234, self.uid);
    equal(-1, kivo.GetUserInfo(client, new KivoUserInfo()));
    equal(0, mkdirs("/4", false, null, null));
  }

  /** The server refuses the first write, which has been taken by then. */
  static void aRefusalStaysWithItsHandle() {
    long writer = create("/refused", false, false, null, null), other = open("/refused");
    equal(0, write(writer, 0, new byte[] {'a'}, false));
    equal(0, KivoClient.flushJniBuffers(client, other, 0));
    close(other);
    for (int i = 0; i < 2; i++) equal(1, KivoClient.flushJniBuffers(client, writer, 0));
    equal(-1, write(writer, 0, new byte[] {'b'}, true));
    equal(0, write(writer, 0, new byte[] {'c'}, true));
    close(writer);
  }

  static long sizeToAppendTo(String path) {
    long file = create(path, true, false, null, null);
    InodeAttributes found = new InodeAttributes();
    KivoClient.getAttrs(client, file, found);
    close(file);
    return found.filesize;
  }

  static void nobodySpoilsAnothersFile() {
    KivoUserInfo other = new KivoUserInfo();
    other.isImpersonated = true;
    other.uid = 5000;
    other.gids = new int[] {6000};
    long own = create("/own", false, false, null, null);
    equal(0, write(own, 0, new byte[] {'a'}, false));
    equal(0, Names.setMode("/own", 0, 0644, null));
    for (boolean overwrite : new boolean[] {false, true}) {
      equal(13, after(e -> equal(0, create("/own", true, overwrite, e, other))).error);
    }
    equal(0, write(own, 1, new byte[] {'b'}, true));
    close(own);
  }
}
