import com.kivo.fs.jni.*;

/** The Java side of bench/java_bench.cc. Each method does its calls so many times. */
class Timed extends Cluster {
  static final Page[] pages = pages(0, 64 * PAGE);
  static final long file = create("/java", true, false, null, null);
  static final KivoUserInfo user = new KivoUserInfo();
  static final SecondaryFid hint = new SecondaryFid();

  static void writeRPC(int times) {
    while (times-- > 0) check(KivoClient.writeRPC(client, file, pages, 0, times == 0, user) == 0);
  }

  static void readRPC(int times) {
    while (times-- > 0) {
      check(KivoClient.readRPC(client, file, pages, 0, hint, null, null, null, null, null, null, user) == 64 * PAGE);
    }
  }

  static void sendRequest(int times, int port) {
    long peer = RpcNative.createBindingFor(LOOPBACK, port, "standin", 1);
    byte[] request = new byte[100];
    while (times-- > 0) check(RpcNative.sendRequest(peer, 600, 1, request) != null);
  }

  static int readdirplus(String path) {
    return kivo.readdirplus(client, path, false, false, false, null, null, user).length;
  }

  /** Calls that need no server: with strings, results, and pages. */
  static void smallCalls(int times) {
    ErrorValue e = new ErrorValue();
    for (; times > 0; times -= 5) {
      release(pages(0, 1));
      InodeAttributes opened = kivo.openFidWithParams(client, "2049.999.1", null, null, 0, 0, e, user);
      KivoClient.closeFile(client, opened.filePtr, false);
      KivoClient.getZkConnectString(client, true);
    }
  }
}
