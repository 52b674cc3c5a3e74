import static com.kivo.fs.jni.KivoTableTools.*;

import com.kivo.fs.jni.*;
import java.util.Arrays;
import java.util.concurrent.atomic.AtomicInteger;

/**
 * Puts 100,000 rows into the family f of a table in three ways, then gets and scans them.
 *
 * <p>As FilesDemo, with the arguments CLUSTER TABLE
 */
public class TablesDemo {
  static final int ROWS = 100_000, BATCH = 1000;
  static final byte WAITING = 0, ASYNCHRONOUS = 1, BUFFERED = 2;
  static final AtomicInteger unconfirmed = new AtomicInteger();

  /** One call, on a thread of the library, stands for all puts that went out together. */
  static class Put extends KivoPut {
    @Override
    public void done() {
      if (status != 0) return;
      for (KivoPut put = this; put != null; put = put.next) unconfirmed.decrementAndGet();
    }
  }

  public static void main(String[] arguments) {
    System.loadLibrary("KivoClient");
    run(arguments[0], arguments[1]);
  }

  static void run(String cluster, String path) {
    KivoClient kivo = new KivoClient();
    ErrorValue failure = new ErrorValue();
    long client = kivo.OpenClient2(cluster, null, null, null, "kivofs://" + cluster, false,
        new ClientSettings(), BuildVersion.VERSION, BuildVersion.ID, true, failure);
    check("open the cluster", failure.error);
    long table = kivo.opentable(client, path, failure, null);
    int family = failure.error == 0 ? GetColumnFamilyId(client, table, "f", failure) : 0;
    check("open the table", failure.error);

    for (int first = 0; first < ROWS; first += BATCH) {
      byte type = (byte) (first / BATCH % 3);
      KivoPut[] puts = new KivoPut[BATCH];
      for (int i = 0; i < BATCH; i++) puts[i] = put(type, family, first + i);
      boolean waits = type == WAITING;
      if (!waits) unconfirmed.addAndGet(BATCH);
      check("put", PutOrDeleteRPC(client, table, puts, waits, waits, false, null));
    }
    check("flush", FlushPuts(client, table));
    check("hear of all puts", unconfirmed.get());

    KivoGet[] gets = new KivoGet[100];
    for (int i = 0; i < gets.length; i++) {
      gets[i] = new KivoGet();
      gets[i].key = key(i * 997);
      gets[i].rowConstraint = newestOfAll();
      gets[i].result = new KivoResult();
    }
    check("get", GetRPC(client, table, gets, false, true, null));
    for (int i = 0; i < gets.length; i++) compare(i * 997, gets[i].result);

    KivoScan scan = new KivoScan();
    scan.startRow = scan.stopRow = new byte[0];
    scan.rowConstraint = newestOfAll();
    long scanner = GetScanner(client, table, scan, null);
    KivoResult[] results = new KivoResult[BATCH];
    int count = 0;
    for (int before = -1; count > before; ) {
      before = count;
      Arrays.setAll(results, i -> new KivoResult()); // those beyond the last row stay empty
      check("scan", ScanNext(client, table, scanner, BATCH, results, null));
      for (KivoResult result : results) {
        if (result.bufBytes != null) compare(count++, result);
      }
    }
    check("find all rows", ROWS - count);
    check("close the scanner", ScannerClose(client, table, scanner));
    check("close the table", KivoClient.closeFile(client, table, true));
    kivo.CloseClient(client);
    System.out.println("Put, got and scanned " + count + " rows");
  }

  static byte[] key(int row) { return ("row" + (1_000_000 + row)).getBytes(); }

  static byte[] value(int row) { return ("value " + row).getBytes(); }

  static KivoPut put(byte type, int family, int row) {
    KivoKeyValue cell = new KivoKeyValue();
    cell.firstCell = cell.lastCell = true;
    cell.timestamp = Long.MAX_VALUE; // the server's
    if (type == ASYNCHRONOUS) {
      cell.qualifier = "q".getBytes();
      cell.value = value(row);
    } else {
      cell.serializedKeyValue = ("q" + new String(value(row))).getBytes();
      cell.columnLen = cell.valueOff = 1;
      cell.valueLen = cell.serializedKeyValue.length - 1;
    }
    KivoPut put = new Put();
    put.type = type;
    put.key = key(row);
    put.numFamilies = put.numCells = 1;
    put.families = new int[] {family};
    put.cellsPerFamily = new int[] {1};
    put.keyvals = new KivoKeyValue[] {cell};
    return put;
  }

  static KivoRowConstraint newestOfAll() {
    KivoRowConstraint constraint = new KivoRowConstraint();
    constraint.maxVersions = 1;
    constraint.minStamp = -Long.MAX_VALUE;
    constraint.maxStamp = Long.MAX_VALUE;
    return constraint;
  }

  /** A row of one cell ends in that cell's value. */
  static void compare(int row, KivoResult result) {
    byte[] value = value(row);
    int end = result.bufSize;
    if (!Arrays.equals(value, Arrays.copyOfRange(result.bufBytes, end - value.length, end))) {
      throw new IllegalStateException("Row " + row + " is not as it was put");
    }
  }

  static void check(String step, int error) {
    if (error != 0) throw new IllegalStateException("Could not " + step + ": error " + error);
  }
}
