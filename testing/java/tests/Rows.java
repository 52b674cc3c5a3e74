import static com.kivo.fs.jni.KivoTableTools.*;
import static java.nio.charset.StandardCharsets.ISO_8859_1;

import com.kivo.fs.jni.*;
import java.nio.ByteBuffer;
import java.nio.ByteOrder;
import java.util.*;
import java.util.function.*;

/** Builds the requests of tables and reads their results. Rows have the column q of family 1. */
class Rows extends Cluster {
  static final int WAITING = 0, ASYNC = 1, BUFFERED = 2, DELETE_ROW = 17;
  static final long LATEST = Long.MAX_VALUE;

  static class Put extends KivoPut {
    Consumer<KivoPut> onDone = head -> {};
    List<Integer> heard; // for an onDone that notes statuses

    @Override
    public void done() { onDone.accept(this); }
  }

  /** Where a value lies in its row. They sort as they are sent: the newest of a column first. */
  record Cell(int family, String qualifier, long time) implements Comparable<Cell> {
    boolean sameColumn(Cell other) { return family == other.family && qualifier.equals(other.qualifier); }

    @Override
    public int compareTo(Cell other) {
      if (sameColumn(other)) return Long.compare(other.time, time);
      return family != other.family ? family - other.family : qualifier.compareTo(other.qualifier);
    }
  }

  static byte[] bytes(String text) { return text == null ? null : text.getBytes(ISO_8859_1); }

  static String text(byte[] bytes, int from, int to) { return new String(bytes, from, to - from, ISO_8859_1); }

  static byte[] hex(String digits) { return HexFormat.of().parseHex(digits); }

  static <T> T with(T object, Consumer<T> change) {
    change.accept(object);
    return object;
  }

  static long table(String path) {
    long table = kivo.opentable(client, path, null, null);
    check(table != 0);
    return table;
  }

  /** Only in the form that a put of this type has. */
  static KivoKeyValue cell(int type, String qualifier, String value, long time) {
    KivoKeyValue cell = new KivoKeyValue();
    cell.firstCell = cell.lastCell = true;
    cell.timestamp = time;
    if (type == ASYNC || type == 24 || type == 28) {
      cell.qualifier = bytes(qualifier);
      cell.value = bytes(value);
      return cell;
    }
    cell.serializedKeyValue = bytes("--" + qualifier + "-" + value + "-");
    cell.columnOff = 2;
    cell.columnLen = qualifier.length();
    cell.valueOff = 3 + cell.columnLen;
    cell.valueLen = value.length();
    return cell;
  }

  static Put put(int type, String key, KivoKeyValue... cells) {
    Put put = new Put();
    put.type = (byte) type;
    put.key = bytes(key);
    put.rowTimeStamp = LATEST;
    put.numFamilies = 1;
    put.families = new int[] {1};
    put.cellsPerFamily = new int[] {put.numCells = cells.length};
    put.keyvals = cells;
    return put;
  }

  static Put put(int type, String key, String value) { return put(type, key, cell(type, "q", value, LATEST)); }

  /** A put of a JSON table. */
  static Put put(String key, ByteBuffer document) {
    Put put = put(WAITING, key);
    put.encBuffers = new ByteBuffer[] {document};
    put.encPositions = new int[] {document.position()};
    put.encLimits = new int[] {document.limit()};
    return put;
  }

  /** One of the heap has foreign bytes all around: array offset 5, position 3. */
  static ByteBuffer buffer(byte[] bytes, boolean direct) {
    if (direct) return ByteBuffer.allocateDirect(bytes.length).put(0, bytes);
    ByteBuffer slice = ByteBuffer.allocate(bytes.length + 10).position(5).slice();
    return slice.put(3, bytes).limit(3 + bytes.length).position(3);
  }

  static int send(long table, KivoPut... puts) { return PutOrDeleteRPC(client, table, puts, false, false, false, null); }

  static int store(long table, KivoPut... puts) { return PutOrDeleteRPC(client, table, puts, true, true, false, null); }

  /** Without names, all. */
  static KivoRowConstraint columns(String... names) {
    KivoRowConstraint wanted = new KivoRowConstraint();
    wanted.maxVersions = 1;
    wanted.minStamp = -LATEST;
    wanted.maxStamp = LATEST;
    if (names.length == 0) return wanted;
    wanted.numFamilies = 1;
    wanted.families = new int[] {1};
    wanted.columnsPerFamily = new int[] {wanted.numColumns = names.length};
    wanted.columns = Arrays.stream(names).map(Rows::bytes).toArray(byte[][]::new);
    return wanted;
  }

  static KivoGet get(String key, String... names) {
    KivoGet get = new KivoGet();
    get.key = bytes(key);
    get.rowConstraint = columns(names);
    get.result = new KivoResult();
    return get;
  }

  static int fetch(long table, KivoGet... gets) { return GetRPC(client, table, gets, true, false, null); }

  static KivoScan scan(String start, String stop) {
    KivoScan scan = new KivoScan();
    scan.startRow = bytes(start);
    scan.stopRow = bytes(stop);
    scan.rowConstraint = columns();
    scan.shouldFlush = true;
    return scan;
  }

  static KivoIncrement increment(String key, long... deltas) {
    KivoIncrement increment = new KivoIncrement();
    increment.key = bytes(key);
    increment.rowConstraint = columns("q");
    increment.deltas = deltas;
    return increment;
  }

  static KivoResult[] results(int count) {
    return with(new KivoResult[count], all -> Arrays.setAll(all, i -> new KivoResult()));
  }

  /** Of a binary row without deletes, whose cells must come in order. */
  static Map<Cell, String> cellsOf(KivoResult row) {
    TreeMap<Cell, String> cells = new TreeMap<>();
    for (int f = 0; f < row.cfIds.length; f++) {
      ByteBuffer block = ByteBuffer.wrap(row.bufBytes).order(ByteOrder.LITTLE_ENDIAN).position(row.familyOffsets[f]);
      block.limit(f + 1 < row.cfIds.length ? row.familyOffsets[f + 1] : row.bufSize);
      equal(0x84, block.get() & 255); // columns follow
      while (block.hasRemaining()) {
        String qualifier = take(block, block.getShort());
        for (int token = 0; token < 0x80; ) { // that bit marks a column's last value
          token = block.get() & 255;
          equal(0x10, token & 0x7e); // a value, with a length of one byte or two
          Cell cell = new Cell(row.cfIds[f], qualifier, block.getLong());
          check(cells.ceilingKey(cell) == null);
          cells.put(cell, take(block, token % 2 == 0 ? block.get() & 255 : block.getShort()));
        }
      }
    }
    return cells;
  }

  static String take(ByteBuffer from, int length) { return text(with(new byte[length], from::get), 0, length); }

  /** The value of a row's one cell; null for no row. */
  static String valueOf(KivoResult row) {
    if (row.cfIds.length == 0) return null;
    Map<Cell, String> cells = cellsOf(row);
    Cell cell = cells.keySet().iterator().next();
    check(cells.size() == 1 && cell.family == 1 && cell.qualifier.equals("q"));
    return cells.get(cell);
  }

  static String valueOf(long table, String key) {
    KivoGet get = get(key);
    equal(0, fetch(table, get));
    return valueOf(get.result);
  }

  static <T> Map<String, T> scanned(long table, KivoScan scan, Function<KivoResult, T> read) {
    return scanned(table, scan, 50, null, read);
  }

  /** The rows must come in order, each once. */
  static <T> TreeMap<String, T> scanned(long table, KivoScan scan, int rowsOfCall, KivoUserInfo user,
      Function<KivoResult, T> read) {
    TreeMap<String, T> rows = new TreeMap<>();
    long scanner = GetScanner(client, table, scan, user);
    for (int before = -1; rows.size() > before; ) {
      before = rows.size();
      KivoResult[] results = results(rowsOfCall);
      equal(0, ScanNext(client, table, scanner, results.length, results, user));
      for (KivoResult row : results) {
        if (row.bufBytes == null) continue;
        String key = text(row.bufBytes, 0, row.keyLength);
        equal(null, rows.ceilingKey(key));
        rows.put(key, read.apply(row));
      }
    }
    equal(0, ScannerClose(client, table, scanner));
    return rows;
  }

  static Map<String, String> scanned(long table) { return scanned(table, scan("", ""), Rows::valueOf); }
}
