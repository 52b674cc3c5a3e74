import com.kivo.fs.jni.*;
import java.util.*;
import java.util.concurrent.*;

/** Eight threads write and read files while the servers come and go: Soak [ROUNDS] */
class Soak {
  public static void main(String[] arguments) throws Exception {
    System.loadLibrary("KivoClient");
    int rounds = arguments.length > 0 ? Integer.parseInt(arguments[0]) : 40;
    ExecutorService threads = Executors.newFixedThreadPool(8);
    List<Future<?>> ends = new ArrayList<>();
    for (int i = 0; i < 8; i++) ends.add(threads.submit(new Writer(i, rounds)));
    threads.shutdown();
    for (Future<?> end : ends) end.get();
  }

  static class Writer extends Cluster implements Runnable {
    final Random random;
    final String path;
    final int rounds;
    final byte[] expected = new byte[300_000];
    int size;

    Writer(int number, int rounds) {
      random = new Random(number);
      path = "/soak" + number;
      this.rounds = rounds;
    }

    @Override
    public void run() {
      for (int round = 0; round < rounds; round++) {
        long file = kivo.create(client, path, 128, 0644, true, true, false, (short) 0, 128 << 10, false, null, null);
        for (int i = 0; i < 3; i++) {
          byte[] bytes = new byte[1 + random.nextInt(40_000)];
          random.nextBytes(bytes);
          int offset = random.nextInt(expected.length - bytes.length);
          equal(0, write(file, offset, bytes, random.nextBoolean()));
          System.arraycopy(bytes, 0, expected, offset, bytes.length);
          size = Math.max(size, offset + bytes.length);
        }
        if (random.nextBoolean()) {
          equal(0, KivoClient.flushJniBuffers(client, file, 0));
        } else {
          close(file);
          file = open(path);
        }
        check(Arrays.equals(Arrays.copyOf(expected, size), read(file, 0, expected.length)));
        close(file);
        java.util.concurrent.locks.LockSupport.parkNanos(50_000_000);  // so that there is unrest
      }
    }
  }
}
