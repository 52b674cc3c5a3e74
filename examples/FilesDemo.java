import com.kivo.fs.jni.*;
import java.util.Arrays;

/**
 * Writes a file of several chunks, lists its directory, renames it and reads it back.
 *
 * <pre>
 * cmake --preset dev
 * cmake --build build/dev --target KivoClient kivo_java_api
 * export CLASSPATH=build/dev/jars/kivo_java_api.jar:.
 * javac -d . examples/FilesDemo.java
 * java -Djava.library.path=build/dev/fs/client FilesDemo CLUSTER
 * </pre>
 *
 * CLUSTER is a name of the clusters file.
 */
public class FilesDemo {
  static final int PAGE = 8192, CHUNK = 128 * 1024, CHUNK_SIZE_BIT = 128, SIZE = 3 * CHUNK + 1000;

  public static void main(String[] arguments) {
    System.loadLibrary("KivoClient");
    run(arguments[0]);
  }

  static void run(String cluster) {
    KivoClient kivo = new KivoClient();
    ErrorValue failure = new ErrorValue();
    // Without addresses those of the clusters file count, and without a user the process's own.
    long client = kivo.OpenClient2(cluster, null, null, null, "kivofs://" + cluster, false,
        new ClientSettings(), BuildVersion.VERSION, BuildVersion.ID, true, failure);
    check("open the cluster", failure.error);

    byte[] bytes = new byte[SIZE];
    for (int i = 0; i < SIZE; i++) bytes[i] = (byte) (i % 251);
    Page[] pages = new Page[(SIZE + PAGE - 1) / PAGE];
    for (int i = 0; i < pages.length; i++) {
      Page page = pages[i] = new Page();
      page.allocateByteBuf(PAGE, true, false);
      page.pageId = i;
      page.validLen = Math.min(PAGE, SIZE - i * PAGE);
      page.bbuf.put(0, bytes, i * PAGE, page.validLen);
    }

    long file = kivo.create(client, "/demo/draft", CHUNK_SIZE_BIT, 0755, true, false, true,
        (short) 0, CHUNK, true, failure, null);
    if (file == 0) check("create", failure.error);
    failure = new ErrorValue();  // it also tells of a file that was there already
    check("write", KivoClient.writeRPC(client, file, pages, 0, false, null));
    check("close", KivoClient.closeFile(client, file, true));

    check("rename", kivo.rename(client, "/demo/draft", "/demo/final", failure, null));
    JNIFileStatus[] entries =
        kivo.readdirplus(client, "/demo", false, false, false, null, failure, null);
    check("list", failure.error);
    for (JNIFileStatus entry : entries) {
      System.out.println(entry.path() + ": " + entry.size() + " bytes, of " + entry.owner());
    }

    InodeAttributes opened = kivo.open(client, "/demo/final", 0, failure, null);
    check("open", failure.error);
    for (Page page : pages) {
      page.bbuf.put(0, new byte[PAGE]);
      page.validLen = PAGE;
    }
    // The complement tells that the file has ended. After a failure it is 2147483647.
    int count = ~KivoClient.readRPC(
        client, opened.filePtr, pages, 0, null, null, null, null, null, null, null, null);
    byte[] read = new byte[pages.length * PAGE];
    for (Page page : pages) {
      page.bbuf.get(0, read, (int) page.pageId * PAGE, PAGE);
      page.releaseMemory(page.bbuf, true, false);
      page.bbuf = null;
    }
    check("read", count == SIZE && Arrays.equals(bytes, Arrays.copyOf(read, SIZE)) ? 0 : 5);
    check("close", KivoClient.closeFile(client, opened.filePtr, false));
    kivo.CloseClient(client);
    System.out.println("Read back " + count + " bytes");
  }

  static void check(String what, int error) {
    if (error != 0) throw new IllegalStateException("Could not " + what + ": error " + error);
  }
}
