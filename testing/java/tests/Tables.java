import static com.kivo.fs.jni.KivoTableTools.*;

import com.kivo.fs.jni.*;
import java.nio.ByteBuffer;
import java.util.*;
import java.util.function.*;

/** The Java side of tables_test.cc. The table /t is binary, /j holds documents. */
class Tables extends Rows {
  static final long t = table("/t"), j = table("/j");
  static final int[] ONE = {1};

  static void mutate(int type, String qualifier, long time, boolean exactly) {
    equal(0, store(t, put(type, "r", with(cell(type, qualifier, "v", time), c -> c.deleteColumn = exactly))));
  }

  static void counts() {
    equal(0, IncrementRPC(client, t, increment("n", 1L << 40), true, null));
    KivoIncrement less = increment("n", -1);
    equal(0, IncrementRPC(client, t, less, true, null));
    equal(new long[] {(1L << 40) - 1}, less.newValues);
    check(less.timestamp > 1L << 32 && GetSchema(client, t, 0) != null);
    equal(null, GetSchema(client, t, 1000));
    equal("g", GetColumnFamilyName(client, t, GetColumnFamilyId(client, t, "g", null), null));
  }

  /** The first family has a block of that length. */
  static void families(int length) {
    Put put = put(WAITING, "key01", cell(0, "a", "1", 7), cell(0, "b", "2", 7), cell(0, "c", "3", 7));
    put.numFamilies = 3;
    put.families = new int[] {1, 2, 3};
    put.cellsPerFamily = new int[] {2, 0, 1};
    equal(0, store(t, put));
    check(GetLastUpdateTime(t) > 0);
    KivoGet get = get("key01");
    equal(0, fetch(t, get));
    equal(new int[][] {{1, 3}, {0, length}}, new int[][] {get.result.cfIds, get.result.familyOffsets});
    equal(new int[] {5, 5 + length}, scanned(t, scan("key", "kez"), row -> row.familyOffsets).get("key01"));
  }

  /** Returns the outcome's status, successes, failures, and whether the condition held. */
  static String change(String how, String key, String record, String condition, boolean direct) {
    ByteBuffer row = buffer(bytes(key), direct), only = condition.isEmpty() ? null : buffer(hex(condition), !direct);
    ByteBuffer[] records = {buffer(hex(record), direct)};
    KivoUpdateAndGet got = with(new KivoUpdateAndGet(), o -> o.conditionSuccess = true);
    equal(0, switch (how) {
      case "put" -> store(j, put(key, records[0]));
      case "update" -> UpdateRecordRPC(client, j, row, records, ONE, null, true, got, null);
      case "mutate" -> CheckAndMutateRPC(client, j, row, records, ONE, null, only, true, got, null);
      default -> CheckAndReplaceOrDeleteRPC(client, j, row, how.equals("delete") ? null : records, ONE, null, only,
          true, how.equals("delete"), got, null);
    });
    return got.status + " " + got.numSuccess + " " + got.numFailed + " " + got.conditionSuccess;
  }

  static void getsPaths() { equal(0, fetch(j, get("doc", "b", "a.c", "a", "a.b"))); }

  // ---- Failures and lifetimes

  /** The server refuses the row "bad". */
  static void losesNoPutUnheard() throws Exception {
    check(store(t, put(WAITING, "bad", "v")) != 0);
    equal(0, FlushPuts(client, t));
    Put async = put(ASYNC, "bad", "v");
    equal(0, send(t, async));
    equal(0, FlushPuts(client, t));
    check(async.status != 0);
    long scanner = GetScanner(client, t, scan("", ""), null);
    Map<Integer, IntSupplier> tellers = Map.of(5, () -> GetRPC(client, t, new KivoGet[] {get("a")}, false, false, null),
        -5, () -> IncrementRPC(client, t, increment("a", 1), false, null), async.status, () -> FlushPuts(client, t));
    for (var teller : tellers.entrySet()) {
      int code = PutOrDeleteRPC(client, t, new KivoPut[] {put(WAITING, "bad", "v")}, false, true, false, null);
      if (code == 5) continue; // it has failed that quickly
      for (int tries = 0; code == 0 && tries < 6000; tries++) {
        Thread.sleep(10);
        code = teller.getValue().getAsInt();
      }
      equal((int) teller.getKey(), code);
      equal(0, teller.getValue().getAsInt());
    }
    equal(0, ScannerClose(client, t, scanner));
  }

  /** The first fetch is refused. */
  static void scansOnAfterAFailure(String filter) {
    equal(0, store(t, put(WAITING, "a", "1"), put(WAITING, "b", "2"), put(WAITING, "c", "3")));
    long scanner = GetScanner(client, t, with(scan("", ""), scan -> scan.filter = hex(filter)), null);
    KivoResult[] rows = results(2);
    equal(-13, ScanNext(client, t, scanner, 2, rows, null));
    equal(0, ScanNext(client, t, scanner, 2, rows, null));
    equal("2", valueOf(rows[0]));
    equal(null, rows[1].bufBytes);
    equal(0, ScannerClose(client, t, scanner));
  }

  static void flushesIntoAFullHeap() throws Exception {
    boolean[] isDone = {false};
    equal(0, FlushPuts(client, t));  // the VM takes some room to find a native
    equal(0, send(t, with(put(ASYNC, "a", "1"), put -> put.onDone = head -> isDone[0] = true)));
    Thread cleaner = FullHeap.fill();
    int flushed = FlushPuts(client, t);
    cleaner.join();
    equal(0, flushed);
    check(isDone[0]);
  }

  static void reusesItsObjects() {
    List<String> heard = Collections.synchronizedList(new ArrayList<>());
    Consumer<KivoPut> note = head -> {
      for (KivoPut put = head; put != null; put = put.next) heard.add(text(put.key, 0, 1));
    };
    Put a = put(ASYNC, "a", "1"), b = put(BUFFERED, "b", "2"), empty = put(ASYNC, "e");
    a.onDone = b.onDone = empty.onDone = note;
    equal(0, send(t, a, b, empty));
    check(heard.contains("e"));
    a.keyvals[0].value[0] = '7';
    Arrays.fill(b.keyvals[0].serializedKeyValue, (byte) 0);
    equal(0, FlushPuts(client, t));
    equal(Map.of("a", "1", "b", "2"), scanned(t));
    equal(0, store(t, a)); // it leads to b no more
    equal(0, store(t, a, a, put(ASYNC, "c", "3"), a));
    equal(List.of("a", "a", "a", "a", "a", "b", "e"), heard.stream().filter(k -> !k.equals("c")).sorted().toList());

    int[] codes = {-1, -1};
    a.onDone = head -> {
      codes[0] = send(t, put(BUFFERED, "d", "4"));
      codes[1] = FlushPuts(client, t);
      throw new IllegalStateException("nobody catches this");
    };
    equal(0, store(t, a));
    equal(new int[] {0, 35}, codes);
    heard.clear();
    for (int i = 0; i < 20; i++) equal(0, store(t, with(put(ASYNC, "b", "5"), put -> put.onDone = note)));
    equal(20, heard.size());
    equal(Map.of("a", "7", "b", "5", "c", "3", "d", "4"), scanned(t));

    Put lock = put(WAITING, "lock", "mine");
    for (int isMine : new int[] {1, 0}) {
      equal(0, CheckAndPutOrDeleteRPC(client, t, lock.key, true, 1, bytes("q"), null, lock, true, null));
      equal(isMine, lock.status);
    }
  }

  static void closesTheTableFirst(String fid) {
    long table = kivo.opentablewithfid(client, fid, null, null);
    equal(0, send(table, put(BUFFERED, "a", "1")));
    long scanner = GetScanner(client, table, scan("", ""), null), loader = GetBulkLoader(client, table, null, null);
    equal(0, BulkLoaderAppend(client, table, loader, new KivoPut[] {put(WAITING, "b", cell(0, "q", "2", 5))}, null));
    close(table);
    equal(-22, ScanNext(client, table, scanner, 1, results(1), null));
    equal(0, ScannerClose(client, table, scanner));
    equal(0, BulkLoaderClose(client, table, loader));
    equal(-22, ScannerClose(client, table, scanner));
    equal(-22, BulkLoaderClose(client, table, loader));
  }

  static void refusesWhatIsNoTable() {
    file("/file", 0);
    equal(22, after(e -> equal(0, kivo.opentable(client, "/file", e, null))).error);
    equal(2, after(e -> equal(0, kivo.opentable(client, "/none", e, null))).error);
    equal(22, after(e -> equal(0, kivo.opentablewithfid(client, "2049.16", e, null))).error);
    long closed = table("/closed");
    close(closed);
    KivoPut[] puts = {put(WAITING, "a", "1")};
    byte[] key = {1};
    byte[][] keys = {key};
    ByteBuffer row = buffer(key, false);
    ByteBuffer[] records = {row};
    KivoUpdateAndGet got = new KivoUpdateAndGet();
    for (long x : new long[] {0, closed, open("/file")}) {
      all(22, send(x, puts), FlushPuts(client, x), BulkLoaderAppend(client, x, 8, puts, null),
          BulkLoaderAppendEncoded(client, x, 8, new EncodedRow[0]),
          after(e -> GetColumnFamilyName(client, x, 1, e)).error, after(e -> GetColumnFamilyId(client, x, "f", e)).error,
          CheckIndexSyncState(new IndexSyncStateTracker(), x), ReleaseJNISyncStateTracker(x));
      all(-22, FreeArena(client, x, 0), AppendRPC(client, x, puts[0], true, true, null), fetch(x, get("a")),
          CheckAndPutOrDeleteRPC(client, x, key, true, 1, key, key, puts[0], true, null),
          CheckAndReplaceOrDeleteRPC(client, x, row, records, ONE, null, null, true, false, got, null),
          CheckAndMutateRPC(client, x, row, records, ONE, null, null, true, got, null),
          UpdateRecordRPC(client, x, row, records, ONE, null, true, got, null),
          UpdateAndGetRPC(client, x, key, true, true, columns("q"), null, puts, true, null),
          ScanNext(client, x, 8, 1, results(1), null), ScannerClose(client, x, 8), BulkLoaderClose(client, x, 8),
          IncrementRPC(client, x, increment("a", 1), true, null));
      all(0, GetScanner(client, x, scan("", ""), null), GetBulkLoader(client, x, null, null), GetLastUpdateTime(x));
      equal(1, CreateJNISyncStateTracker(client, x, new IndexSyncStateTracker(), keys, keys, 0));
      check(GetSchema(client, x, 0) == null && !HasSecondaryIndex(client, x));
    }
  }

  static void all(long expected, long... found) {
    equal(with(new long[found.length], codes -> Arrays.fill(codes, expected)), found);
  }

  static void refusesBadRequests() {
    equal(0, send(t, put(BUFFERED, "before", "1")));
    long loader = GetBulkLoader(client, t, null, null), scanner = GetScanner(client, t, scan("", ""), null);
    List<Consumer<Put>> badPuts = List.of(p -> p.key = null, p -> p.type = 3, p -> p.keyvals = null,
        p -> p.keyvals[0] = null, p -> p.families = null, p -> p.numFamilies = 2, p -> p.numFamilies = -1,
        p -> p.cellsPerFamily[0] = 2, p -> p.cellsPerFamily[0] = -1, p -> p.type = ASYNC,
        p -> p.keyvals[0].serializedKeyValue = null, p -> p.keyvals[0].valueLen = 3, p -> p.keyvals[0].columnLen = -1,
        p -> p.keyvals[0].valueOff = Integer.MAX_VALUE, p -> p.keyvals[0].columnOff = -1,
        p -> p.keyvals[0].firstCell = false, p -> p.keyvals[0].lastCell = false,
        p -> p.keyvals[0] = cell(WAITING, "q".repeat(65536), "", 1));
    for (Consumer<Put> spoil : badPuts) {
      Put bad = with(put(WAITING, "bad", "v"), spoil);
      all(22, send(t, put(BUFFERED, "beside", "v"), bad), BulkLoaderAppend(client, t, loader, new KivoPut[] {bad}, null),
          UpdateAndGetRPC(client, t, bytes("bad"), true, true, columns("q"), null, new KivoPut[] {bad}, false, null));
      equal(-22, CheckAndPutOrDeleteRPC(client, t, bytes("bad"), true, 1, bytes("q"), null, bad, false, null));
    }
    List<Consumer<KivoRowConstraint>> badColumns = List.of(c -> c.families = null, c -> c.numFamilies = 2,
        c -> c.numFamilies = 0, c -> c.numColumns = 2, c -> c.columnsPerFamily[0] = 2, c -> c.columnsPerFamily[0] = -1,
        c -> c.columns = null, c -> c.columns[0] = null);
    for (Consumer<KivoRowConstraint> spoil : badColumns) {
      KivoRowConstraint bad = with(columns("q"), spoil);
      all(-22, fetch(t, with(get("a"), g -> g.rowConstraint = bad)),
          IncrementRPC(client, t, with(increment("a", 1), i -> i.rowConstraint = bad), false, null));
      equal(0, GetScanner(client, t, with(scan("", ""), s -> s.rowConstraint = bad), null));
    }

    byte[] broken = {(byte) 0xff};
    ByteBuffer row = buffer(bytes("a"), false), none = buffer(new byte[0], false);
    ByteBuffer[] records = {row};
    KivoUpdateAndGet got = new KivoUpdateAndGet();
    ToLongFunction<Consumer<EncodedRow>> load = spoil -> BulkLoaderAppendEncoded(client, t, loader,
        new EncodedRow[] {with(encoded("a", row), spoil)});
    Put wide = put(WAITING, "wide", Collections.nCopies(65, cell(0, "q", "", 1)).toArray(KivoKeyValue[]::new));
    wide.families = wide.cellsPerFamily = with(new int[wide.numFamilies = 65], ones -> Arrays.fill(ones, 1));
    all(22, send(t, (KivoPut[]) null), send(t, put(BUFFERED, "beside", "v"), null),
        AppendRPC(client, t, with(put(WAITING, "a", "v"), p -> p.keyvals[0].valueLen = 9), true, false, null),
        send(j, with(put("a", row), p -> p.encLimits[0] = 7)), send(j, with(put("a", row), p -> p.encPositions[0] = -1)),
        send(j, with(put("a", buffer(broken, true)), p -> p.encLimits[0] = 2)), send(j, put("a", row.asReadOnlyBuffer())),
        send(j, with(put("a", row), p -> p.encLimits = null)), send(j, with(put("a", row), p -> p.encBuffers = null)),
        fetch(t, with(get("a"), g -> g.isEncodedResult = true)),
        BulkLoaderAppend(client, t, loader, new KivoPut[] {put(DELETE_ROW, "a")}, null),
        BulkLoaderAppend(client, t, loader, new KivoPut[] {wide}, null), BulkLoaderAppend(client, t, loader, null, null),
        BulkLoaderAppend(client, t, scanner, new KivoPut[] {put(WAITING, "a", "v")}, null),
        load.applyAsLong(r -> r.key = null), load.applyAsLong(r -> r.nFamilies = 2),
        after(e -> GetColumnFamilyId(client, t, null, e)).error,
        CreateJNISyncStateTracker(client, t, new IndexSyncStateTracker(), new byte[1][], new byte[1][], 0));
    all(-22, fetch(t), fetch(t, get("a"), null), fetch(t, get(null)), fetch(t, with(get("a"), g -> g.result = null)),
        fetch(t, with(get("a"), g -> g.filter = broken)), fetch(j, get("a", "x[")),
        fetch(j, with(get("a"), g -> g.rowConstraint.numComponentsOrdinalProjected = 1)),
        AppendRPC(client, t, null, true, false, null), AppendRPC(client, t, put(ASYNC, "a", "v"), true, false, null),
        IncrementRPC(client, t, null, false, null), IncrementRPC(client, t, increment("a", 1, 2), false, null),
        UpdateAndGetRPC(client, t, broken, true, true, columns("q"), broken, new KivoPut[1], false, null),
        UpdateAndGetRPC(client, t, broken, true, true, columns("q"), null, new KivoPut[0], false, null),
        UpdateRecordRPC(client, j, none, records, ONE, null, false, got, null),
        UpdateRecordRPC(client, j, row, records, new int[2], null, false, got, null),
        UpdateRecordRPC(client, j, row, records, ONE, null, false, null, null),
        CheckAndMutateRPC(client, j, row, records, ONE, null, none, false, got, null),
        CheckAndReplaceOrDeleteRPC(client, j, row, null, ONE, null, null, false, false, got, null),
        ScanNext(client, t, scanner, 1, new KivoResult[1], null), ScanNext(client, t, loader, 1, results(1), null),
        load.applyAsLong(r -> r.recordList[0] = none));
    all(-95, AppendRPC(client, j, put(WAITING, "a", "v"), true, false, null),
        IncrementRPC(client, j, increment("a", 1), false, null),
        CheckAndPutOrDeleteRPC(client, j, broken, false, 0, null, null, put(WAITING, "a", "v"), false, null),
        UpdateRecordRPC(client, t, row, records, ONE, null, false, got, null));
    all(0, GetScanner(client, t, null, null), GetScanner(client, t, scan(null, ""), null),
        GetScanner(client, t, with(scan("", ""), s -> s.filter = broken), null));
    all(2, after(e -> GetColumnFamilyName(client, t, 9, e)).error, after(e -> GetColumnFamilyId(client, t, "x", e)).error);
    equal(1, CreateJNISyncStateTracker(client, t, new IndexSyncStateTracker(), new byte[2][0], new byte[3][0], 0));
    thrown(ArrayIndexOutOfBoundsException.class, () -> ScanNext(client, t, scanner, 2, results(1), null));

    all(0, ScannerClose(client, t, scanner), BulkLoaderClose(client, t, loader), send(t, put(BUFFERED, "later", "2")));
    equal(Map.of("before", "1", "later", "2"), scanned(t));
  }

  // ---- Bulk loads

  static EncodedRow encoded(String key, ByteBuffer record) {
    EncodedRow row = new EncodedRow();
    row.key = bytes(key);
    row.nFamilies = 1;
    row.familyIdList = ONE;
    row.recordList = new ByteBuffer[] {record};
    return row;
  }

  static void loads(int count, String document) {
    Map<String, String> rows = new TreeMap<>();
    KivoPut[] puts = new KivoPut[count];
    EncodedRow[] documents = new EncodedRow[count];
    for (int i = 0; i < count; i++) {
      String key = "k" + (10000 + i);
      rows.put(key, "v" + i);
      puts[i] = put(i % 3, key, cell(i % 3, "q", "v" + i, 1000 + i));
      documents[i] = encoded(key, buffer(hex(document), i % 2 == 0));
    }
    long ofCells = GetBulkLoader(client, t, null, null), ofDocuments = GetBulkLoader(client, j, null, null);
    all(0, BulkLoaderAppend(client, t, ofCells, puts, null), BulkLoaderAppendEncoded(client, j, ofDocuments, documents));
    equal(22, BulkLoaderAppend(client, j, ofDocuments, puts, null));
    all(0, BulkLoaderClose(client, t, ofCells), BulkLoaderClose(client, j, ofDocuments));
    equal(rows, scanned(t));
  }

  /** How many rows have that document. */
  static long documents(String document) {
    return scanned(j, scan("", ""), row -> HexFormat.of().formatHex(row.bufBytes, row.keyLength, row.bufSize))
        .values().stream().filter(document::equals).count();
  }

  // ---- Indexes

  static final IndexSyncStateTracker tracker = new IndexSyncStateTracker();

  static int track() { return CreateJNISyncStateTracker(client, t, tracker, new byte[1][0], new byte[1][0], 1000); }

  static String synced() {
    int error = CheckIndexSyncState(tracker, tracker.jniPtr);
    return error != 0 ? "error " + error : "" + tracker.haveIndexesSynced;
  }

  static int untrack() { return ReleaseJNISyncStateTracker(tracker.jniPtr); }
}
