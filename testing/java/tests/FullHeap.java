import java.util.concurrent.locks.LockSupport;

/** Java's heap without any room. */
class FullHeap {
  private static volatile Object[] hoard;
  private static volatile boolean isFull;

  /** The thread that it returns makes room again after a second, and ends. */
  static Thread fill() {
    Thread cleaner = new Thread(() -> {
      while (!isFull) LockSupport.parkNanos(1_000_000);
      for (long end = System.nanoTime() + 1_000_000_000; System.nanoTime() < end;) LockSupport.parkNanos(1_000_000);
      hoard = null;
    });
    cleaner.start();
    for (int size = 64 << 20; size > 0;) {
      try {
        hoard = new Object[] {hoard, new byte[size]};
      } catch (OutOfMemoryError full) {
        size /= 8;
      }
    }
    isFull = true;
    return cleaner;
  }
}
