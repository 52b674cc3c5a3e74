import com.kivo.fs.jni.*;

/** Single calls, for tests that compare or disturb them. Each gives its code, or else its result. */
class Steps extends Cluster {
  static int makeDirectory(String path) { return mkdirs(path, false, null, null); }
  static int link(String target, String path) { return after(e -> symlink(target, path, e)).error; }
  static int rename(String from, String to) { return kivo.rename(client, from, to, null, null); }
  static int cut(String path, long size) { return kivo.truncate(client, path, size, null, null); }

  static int remove(String path, boolean recursive) {
    return kivo.remove(client, path, recursive, false, null, null);
  }

  static int put(String path, long offset, String text) {
    ErrorValue e = new ErrorValue();
    long file = create(path, true, false, e, null);
    if (file == 0) return e.error;
    equal(0, write(file, offset, text.getBytes(), false));
    equal(text, new String(read(file, offset, text.length())));
    return KivoClient.closeFile(client, file, true);
  }

  /** Zeros read as dots. */
  static Object get(String path) {
    ErrorValue e = new ErrorValue();
    InodeAttributes file = kivo.open(client, path, 0, e, null);
    if (file == null) return e.error;
    String text = new String(read(file.filePtr, 0, 3 * PAGE)).replace('\0', '.');
    close(file.filePtr);
    return "<" + text + ">";
  }

  static Object list(String path) {
    ErrorValue e = new ErrorValue();
    JNIFileStatus[] entries = kivo.readdirplus(client, path, false, false, false, null, e, null);
    if (entries == null) return e.error;
    java.util.TreeSet<String> names = new java.util.TreeSet<>();
    for (JNIFileStatus entry : entries) names.add(entry.path().substring(path.length() + 1));
    return "<" + String.join("", names) + ">";
  }
}
