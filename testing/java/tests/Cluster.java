import com.kivo.fs.jni.*;

/** A client of the stand-in cluster, opened when a test first needs it, and short forms of calls. */
class Cluster extends Checks {
  static final int PAGE = 8192, READ_FAILED = Integer.MAX_VALUE;
  static final byte[] LOOPBACK = {127, 0, 0, 1};
  static final KivoClient kivo = new KivoClient();
  static final long client = openClient();

  static long openClient() {
    ErrorValue failure = new ErrorValue();
    long opened = kivo.OpenClient2("standin", null, null, null, "auth", false, new ClientSettings(),
        null, null, false, failure);
    equal(0, failure.error);
    return opened;
  }

  /** The error object after a call. */
  static ErrorValue after(java.util.function.Consumer<ErrorValue> call) {
    ErrorValue failure = new ErrorValue();
    call.accept(failure);
    return failure;
  }

  static int mkdirs(String path, boolean createParent, ErrorValue e, KivoUserInfo user) {
    return kivo.mkdirs(client, path, 0, 0777, true, 0, e, true, createParent, user);
  }

  /** Returns its fid. */
  static String directory(String path) {
    return after(e -> equal(0, mkdirs(path, true, e, null))).fid;
  }

  static long create(String path, boolean append, boolean overwrite, ErrorValue e, KivoUserInfo user) {
    return kivo.create(client, path, 0, 0777, true, append, overwrite, (short) 0, 0, false, e, user);
  }

  static void symlink(String target, String path, ErrorValue e) {
    kivo.createSymlink(client, target, path, false, 0, 0777, 0, e, null);
  }

  static JNIFileStatus status(String path) { return kivo.getattr(client, path, false, null, null, null); }

  /** Pages for a range of a file. */
  static Page[] pages(long offset, int length) {
    Page[] pages = new Page[(int) ((offset % PAGE + length + PAGE - 1) / PAGE)];
    for (int i = 0; i < pages.length; i++) {
      Page page = pages[i] = new Page();
      page.allocateByteBuf(PAGE, true, false);
      page.pageId = offset / PAGE;
      page.validStart = (int) (offset % PAGE);
      page.validLen = Math.min(length, PAGE - page.validStart);
      offset += page.validLen;
      length -= page.validLen;
    }
    return pages;
  }

  static void release(Page[] pages) {
    for (Page page : pages) page.releaseMemory(page.bbuf, true, false);
  }

  static int write(long file, long offset, byte[] bytes, boolean flush) {
    Page[] pages = pages(offset, bytes.length);
    int at = 0;
    for (Page page : pages) {
      page.bbuf.put(page.validStart, bytes, at, page.validLen);
      at += page.validLen;
    }
    int error = KivoClient.writeRPC(client, file, pages, 0, flush, null);
    release(pages);
    return error;
  }

  static int read(long file, Page... pages) {
    return KivoClient.readRPC(client, file, pages, 0, new SecondaryFid(), null, null, null, null, null, null, null);
  }

  /** As many of the bytes as the file has. */
  static byte[] read(long file, long offset, int length) {
    Page[] pages = pages(offset, length);
    int count = read(file, pages);
    check(count != READ_FAILED);
    byte[] bytes = new byte[count < 0 ? ~count : count];
    int at = 0;
    for (Page page : pages) {
      int part = Math.min(page.validLen, bytes.length - at);
      page.bbuf.get(page.validStart, bytes, at, part);
      at += part;
    }
    release(pages);
    return bytes;
  }

  static void close(long file) { equal(0, KivoClient.closeFile(client, file, true)); }

  /** A file of so many zeros. */
  static void file(String path, int size) {
    long file = create(path, false, true, null, null);
    equal(0, write(file, 0, new byte[size], false));
    close(file);
  }

  static long open(String path) { return kivo.open(client, path, 0, null, null).filePtr; }

  static String fidOf(JNIFileStatus file) { return file.cid() + "." + file.cinum() + "." + file.uniq(); }
}
