import static com.kivo.fs.jni.KivoTableTools.*;

import com.kivo.fs.jni.*;

/** The Java side of the table cases of bench/java_bench.cc. */
class TimedRows extends Rows {
  static final long table = table("/rows");
  static final KivoPut[] puts = with(new KivoPut[1000], all -> java.util.Arrays.setAll(all,
      i -> with(put(BUFFERED, String.format("k%08d", i), "v".repeat(90)), put -> put.rowTotalBytes = 100)));
  static final KivoResult[] results = results(1000);

  static void puts(int calls) {
    while (calls-- > 0) check(send(table, puts) == 0);
    check(FlushPuts(client, table) == 0);
  }

  static void gets(int times) {
    KivoGet[] one = {get("k00000007")};
    while (times-- > 0) check(GetRPC(client, table, one, false, false, null) == 0);
  }

  static void scans() {
    long scanner = GetScanner(client, table, scan("", ""), null);
    do {
      results[0].bufBytes = null;
      check(ScanNext(client, table, scanner, results.length, results, null) == 0);
    } while (results[0].bufBytes != null);
    check(ScannerClose(client, table, scanner) == 0);
  }
}
