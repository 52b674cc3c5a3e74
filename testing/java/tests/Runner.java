import java.io.PrintWriter;
import java.io.StringWriter;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;

/** Runs the methods that tests in C++ name. */
class Runner {
  /** "Class.method" and its arguments give its result and what it has thrown. */
  static String[] run(String[] words) throws ReflectiveOperationException {
    int dot = words[0].lastIndexOf('.');
    for (Method method : Class.forName(words[0].substring(0, dot)).getDeclaredMethods()) {
      Class<?>[] types = method.getParameterTypes();
      if (!method.getName().equals(words[0].substring(dot + 1))) continue;
      if (types.length != words.length - 1) continue;
      Object[] arguments = new Object[types.length];
      for (int i = 0; i < types.length; i++) arguments[i] = parse(types[i], words[i + 1]);
      try {
        return new String[] {String.valueOf(method.invoke(null, arguments)), ""};
      } catch (InvocationTargetException thrown) {
        StringWriter trace = new StringWriter();
        thrown.getCause().printStackTrace(new PrintWriter(trace));
        return new String[] {"", trace.toString()};
      }
    }
    throw new NoSuchMethodException(words[0]);
  }

  static void load(String library) { System.load(library); }

  /** Those that have attached themselves, and have no name of their own. */
  static long threadsOfNatives() {
    return Thread.getAllStackTraces().keySet().stream()
        .filter(thread -> thread.getName().startsWith("Thread-")).count();
  }

  private static Object parse(Class<?> type, String word) {
    if (type == int.class) return Integer.valueOf(word);
    if (type == long.class) return Long.valueOf(word);
    return type == boolean.class ? Boolean.valueOf(word) : word;
  }
}
