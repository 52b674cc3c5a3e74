import java.util.Arrays;
import java.util.Objects;

/** What tests expect. */
class Checks {
  static void check(boolean condition) { equal(true, condition); }

  static void equal(long expected, long found) { equal((Object) expected, (Object) found); }

  static void equal(Object expected, Object found) {
    if (Objects.deepEquals(expected, found)) return;
    throw new AssertionError("expected and found: " + Arrays.deepToString(new Object[] {expected, found}));
  }

  /** Returns the message. */
  static String thrown(Class<? extends Throwable> type, Runnable call) {
    try {
      call.run();
    } catch (Throwable thrown) {
      equal(type, thrown.getClass());
      return thrown.getMessage();
    }
    throw new AssertionError("no " + type);
  }
}
