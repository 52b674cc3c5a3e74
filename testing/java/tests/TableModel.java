import static com.kivo.fs.jni.KivoTableTools.*;

import com.kivo.fs.jni.*;
import java.nio.ByteBuffer;
import java.util.*;
import java.util.concurrent.*;

/**
 * Threads of two users change and read rows, and each remembers what its own must hold. They share
 * /model, where their keys are interleaved, and /j; each has a table /lossyN to itself.
 */
class TableModel extends Rows {
  static final int THREADS = 4, ROWS_OF_EACH = 40, ALL_ROWS = THREADS * ROWS_OF_EACH;
  static final int TIMES = 12; // cells of the families 1 and 2 have one of so many
  static final long SERVERS = 1_000_000; // stands for any time that the server gives, in family 3
  static final Cell COUNTER = new Cell(3, "q0", SERVERS), TEXT = new Cell(3, "q1", SERVERS),
      STAMPED = new Cell(3, "q2", SERVERS);
  // The types of a change, at WAITING, ASYNC and BUFFERED.
  static final int[] OF_ROW = {DELETE_ROW, 18, 19}, OF_CELLS = {20, 24, 25}, OF_VERSION = {20, 28, 25};
  static final long t = table("/model"), j = table("/j");
  static String[] documents, conditions; // at i: one whose field is i, and that it is

  static void run(int seed, int rounds, String someDocuments, String theirConditions) throws Exception {
    documents = someDocuments.split(",");
    conditions = theirConditions.split(",");
    List<Callable<Object>> users = new ArrayList<>();
    for (int i = 0; i < THREADS; i++) {
      TableModel user = new TableModel(i, seed);
      users.add(Executors.callable(() -> user.work(rounds)));
    }
    ExecutorService threads = Executors.newCachedThreadPool();
    List<Future<Object>> ends = threads.invokeAll(users);
    threads.shutdown();
    for (Future<Object> end : ends) end.get();
  }

  final int number;
  final Random random;
  final KivoUserInfo user = new KivoUserInfo();
  final long lossy;
  final Map<String, TreeMap<Cell, String>> rows = new HashMap<>();
  final Map<String, TreeMap<Cell, String>> perhaps = new HashMap<>(); // the other state of a row in doubt
  final Map<String, Integer> numbers = new HashMap<>(); // of the documents
  final List<Put> sent = new ArrayList<>();
  int documentsInDoubt;

  TableModel(int number, int seed) {
    this.number = number;
    random = new Random((long) seed * THREADS + number);
    user.isImpersonated = true;
    user.gids = new int[] {user.uid = 1 + number % 2};
    lossy = table("/lossy" + number);
  }

  void work(int rounds) {
    for (int round = 0; round < rounds; round++) {
      for (int i = below(8); i >= 0; i--) changeRow(anyKey());
      if (below(3) == 0) flush();
      getSome(below(2) == 0 ? 1 : 2 + below(20));
      if (below(3) == 0) scanSome(anySelection(), below(ALL_ROWS), 1 + below(ALL_ROWS));
      changeDocument();
      if (round % 5 == 0) loseAPut(round);
    }
    scanSome(new Selection(Map.of(), TIMES, -LATEST, LATEST), 0, ALL_ROWS);
    flush();
    check(perhaps.size() + documentsInDoubt < ROWS_OF_EACH / 2);
  }

  int below(int limit) { return random.nextInt(limit); }

  boolean maybe() { return random.nextBoolean(); }

  static String keyOf(int row) { return "k" + (1000 + row); }

  String anyKey() { return keyOf(below(ROWS_OF_EACH) * THREADS + number); }

  Cell anyCell() { return new Cell(1 + below(2), "q" + below(4), below(TIMES)); }

  TreeMap<Cell, String> row(String key) { return rows.computeIfAbsent(key, k -> new TreeMap<>()); }

  // ---- Changes

  void changeRow(String key) {
    if (perhaps.containsKey(key)) return;
    TreeMap<Cell, String> after = new TreeMap<>(row(key));
    int error = switch (below(12)) {
      case 0 -> count(key, after);
      case 1 -> append(key, after);
      case 2 -> changeIfEqual(key, after);
      case 3 -> changeIfPresentOrAbsent(key, after);
      default -> putOrDelete(key, after);
    };
    // The first four are not retried when a server stops. It may still be at it, so the row stays in doubt.
    (error == 0 ? rows : perhaps).put(key, after);
  }

  /** Makes a put or a delete, and changes the row as that must. */
  Put anyChange(int form, String key, TreeMap<Cell, String> row) {
    Cell at = anyCell();
    switch (below(10)) {
      case 0 -> {
        long upTo = below(3) == 0 ? LATEST : at.time();
        row.keySet().removeIf(cell -> cell.time() <= upTo);
        return with(put(OF_ROW[form], key), put -> put.rowTimeStamp = upTo);
      }
      case 1 -> {
        row.keySet().removeIf(cell -> cell.family() == at.family() && cell.time() <= at.time());
        return putOf(OF_CELLS[form], key, Map.of(new Cell(at.family(), "", at.time()), ""));
      }
      case 2 -> {
        row.keySet().removeIf(cell -> cell.sameColumn(at) && cell.time() <= at.time());
        return putOf(OF_CELLS[form], key, Map.of(at, ""));
      }
      case 3 -> {
        Map<Cell, String> versions = new HashMap<>(Map.of(at, ""));
        versions.put(new Cell(at.family(), at.qualifier(), below(TIMES)), "");
        row.keySet().removeAll(versions.keySet());
        return with(putOf(OF_VERSION[form], key, versions), put -> {
          for (KivoKeyValue cell : put.keyvals) cell.deleteColumn = true;
        });
      }
      default -> {
        Map<Cell, String> cells = new HashMap<>();
        for (int i = below(5); i >= 0; i--) {
          cells.put(below(10) == 0 ? STAMPED : anyCell(), Character.toString('a' + below(26)).repeat(below(300)));
        }
        row.putAll(cells);
        return putOf(form, key, cells);
      }
    }
  }

  static Put putOf(int type, String key, Map<Cell, String> values) {
    List<Cell> cells = values.keySet().stream().sorted().toList();
    Put put = put(type, key, new KivoKeyValue[cells.size()]);
    put.families = cells.stream().mapToInt(Cell::family).distinct().toArray();
    put.cellsPerFamily = new int[put.numFamilies = put.families.length];
    for (int i = 0; i < cells.size(); i++) {
      Cell at = cells.get(i);
      put.cellsPerFamily[Arrays.binarySearch(put.families, at.family())]++;
      put.keyvals[i] = cell(type, at.qualifier(), values.get(at), at.time() == SERVERS ? LATEST : at.time());
      if (i > 0 && at.sameColumn(cells.get(i - 1))) put.keyvals[i - 1].lastCell = put.keyvals[i].firstCell = false;
    }
    return put;
  }

  /** Mostly the changes stay in a buffer, which may have those of the user's other thread too. */
  int putOrDelete(String key, TreeMap<Cell, String> row) {
    Put[] puts = new Put[1 + below(2)];
    for (int i = 0; i < puts.length; i++) {
      int form = below(3);
      puts[i] = anyChange(form, key, row);
      if (form != WAITING) sent.add(countDone(puts[i]));
    }
    equal(0, PutOrDeleteRPC(client, t, puts, maybe(), below(4) == 0, maybe(), user));
    return 0;
  }

  static Put countDone(Put put) {
    put.heard = new CopyOnWriteArrayList<>();
    put.onDone = head -> {
      for (KivoPut one = head; one != null; one = one.next) ((Put) one).heard.add(head.status);
    };
    return put;
  }

  void flush() {
    equal(0, FlushPuts(client, t));
    for (Put put : sent) equal(List.of(0), put.heard);
  }

  int count(String key, TreeMap<Cell, String> row) {
    long delta = below(2000) - 999;
    long sum = delta + ByteBuffer.wrap(bytes(row.getOrDefault(COUNTER, "\0".repeat(8)))).getLong();
    row.put(COUNTER, text(ByteBuffer.allocate(8).putLong(sum).array(), 0, 8));
    KivoIncrement increment = with(increment(key, delta), i -> i.rowConstraint = Selection.of(COUNTER).constraint());
    int error = IncrementRPC(client, t, increment, true, user);
    if (error == 0) equal(new long[] {sum}, increment.newValues);
    return error;
  }

  int append(String key, TreeMap<Cell, String> row) {
    String more = "+" + below(100), all = row.merge(TEXT, more, String::concat);
    Put put = putOf(WAITING, key, Map.of(TEXT, more));
    boolean needResult = maybe();
    int error = AppendRPC(client, t, put, needResult, true, user);
    if (error != 0) return error;
    equal(needResult ? bytes(all) : null, put.keyvals[0].value);
    equal(needResult, put.rowTimeStamp != LATEST);
    return 0;
  }

  int changeIfEqual(String key, TreeMap<Cell, String> row) {
    Cell at = anyCell();
    String newest = String.join("", Selection.of(at).from(row).values()); // none counts as empty
    boolean holds = maybe();
    Put put = anyChange(WAITING, key, holds ? row : new TreeMap<>());
    if (holds && put.type == DELETE_ROW) row.clear(); // this request has no place for a time
    int error = CheckAndPutOrDeleteRPC(client, t, put.key, true, at.family(), bytes(at.qualifier()),
        bytes(holds ? newest : newest + "?"), put, true, user);
    if (error == 0) equal(holds ? 1 : 0, put.status);
    return error;
  }

  int changeIfPresentOrAbsent(String key, TreeMap<Cell, String> row) {
    Selection column = Selection.of(anyCell());
    boolean ifAbsent = maybe(), holds = column.from(row).isEmpty() == ifAbsent;
    Put[] puts = {anyChange(WAITING, key, holds ? row : new TreeMap<>())};
    int error = UpdateAndGetRPC(client, t, bytes(key), true, ifAbsent, column.constraint(), null, puts, true, user);
    if (error == 0) equal(holds ? 0 : 1, puts[0].status);
    return error;
  }

  // ---- Reads

  /** No families stand for all, and so do no qualifiers. */
  record Selection(Map<Integer, Set<String>> families, int versions, long minTime, long maxTime) {
    static Selection of(Cell column) {
      return new Selection(Map.of(column.family(), Set.of(column.qualifier())), 1, -LATEST, LATEST);
    }

    TreeMap<Cell, String> from(TreeMap<Cell, String> row) {
      TreeMap<Cell, String> chosen = new TreeMap<>();
      row.forEach((cell, value) -> {
        Set<String> names = families.isEmpty() ? Set.of() : families.get(cell.family());
        if (names == null || !names.isEmpty() && !names.contains(cell.qualifier())) return;
        if (cell.time() < minTime || cell.time() >= maxTime) return;
        Cell newest = new Cell(cell.family(), cell.qualifier(), LATEST);
        if (chosen.tailMap(newest).size() < versions) chosen.put(cell, value);
      });
      return chosen;
    }

    KivoRowConstraint constraint() {
      KivoRowConstraint wanted = new KivoRowConstraint();
      wanted.families = families.keySet().stream().mapToInt(id -> id).toArray();
      wanted.columnsPerFamily = families.values().stream().mapToInt(Set::size).toArray();
      wanted.columns = families.values().stream().flatMap(Set::stream).map(Rows::bytes).toArray(byte[][]::new);
      wanted.numFamilies = wanted.families.length;
      wanted.numColumns = wanted.columns.length;
      wanted.maxVersions = versions;
      wanted.minStamp = minTime;
      wanted.maxStamp = maxTime;
      return wanted;
    }
  }

  Selection anySelection() {
    Map<Integer, Set<String>> families = new TreeMap<>();
    for (int i = below(4); i > 0; i--) {
      Cell at = anyCell();
      Set<String> names = families.computeIfAbsent(below(5) == 0 ? 3 : at.family(), id -> new TreeSet<>());
      if (maybe()) names.add(at.qualifier());
    }
    long minTime = maybe() ? below(TIMES) : -LATEST;
    long maxTime = below(3) == 0 ? Math.max(minTime, 0) + 1 + below(TIMES) : LATEST;
    return new Selection(families, 1 + below(4), minTime, maxTime);
  }

  void compare(String key, Selection selection, Map<Cell, String> cells) {
    Map<Cell, String> found = new TreeMap<>();
    cells.forEach((at, value) ->
        equal(null, found.put(new Cell(at.family(), at.qualifier(), Math.min(at.time(), SERVERS)), value)));
    if (perhaps.containsKey(key) && found.equals(selection.from(perhaps.get(key)))) return;
    equal(List.of(key, selection, selection.from(row(key))), List.of(key, selection, found));
  }

  void getSome(int count) {
    boolean multiTablet = maybe(); // which has one selection for all rows
    String[] keys = new String[count];
    Selection[] selections = new Selection[count];
    KivoGet[] gets = new KivoGet[count];
    for (int i = 0; i < count; i++) {
      selections[i] = multiTablet && i > 0 ? selections[0] : anySelection();
      gets[i] = get(keys[i] = anyKey());
      gets[i].rowConstraint = selections[i].constraint();
    }
    equal(0, GetRPC(client, t, gets, true, multiTablet, user));
    for (int i = 0; i < count; i++) compare(keys[i], selections[i], cellsOf(gets[i].result));
  }

  void scanSome(Selection selection, int first, int count) {
    String start = keyOf(first), stop = keyOf(first + count);
    KivoScan scan = with(scan(start, stop), s -> s.rowConstraint = selection.constraint());
    TreeMap<String, Map<Cell, String>> seen = scanned(t, scan, 1 + below(150), user, Rows::cellsOf);
    equal(seen.keySet(), seen.subMap(start, stop).keySet());
    for (int i = first; i < Math.min(first + count, ALL_ROWS); i++) {
      if (i % THREADS == number) compare(keyOf(i), selection, seen.getOrDefault(keyOf(i), Map.of()));
    }
  }

  // ---- Documents

  /** Changes one, perhaps under a condition, and reads it. After a failure the thread takes new keys. */
  void changeDocument() {
    String key = below(5) + "-" + number + "-" + documentsInDoubt;
    int next = below(documents.length), guess = below(documents.length), choice = below(5);
    Integer before = numbers.get(key);
    boolean holds = choice < 2 || Objects.equals(before, guess);
    if (holds) numbers.put(key, choice == 4 ? null : next);
    ByteBuffer row = buffer(bytes(key), maybe()), only = buffer(hex(conditions[guess]), maybe());
    ByteBuffer[] records = {buffer(hex(documents[next]), maybe())};
    int[] ids = {1};
    KivoUpdateAndGet got = with(new KivoUpdateAndGet(), o -> o.conditionSuccess = true);
    int error = switch (choice) {
      case 0 -> PutOrDeleteRPC(client, j, new KivoPut[] {put(key, records[0])}, false, false, false, user);
      case 1 -> UpdateRecordRPC(client, j, row, records, ids, null, true, got, user);
      case 2 -> CheckAndMutateRPC(client, j, row, records, ids, null, only, true, got, user);
      default -> CheckAndReplaceOrDeleteRPC(client, j, row, choice == 4 ? null : records, ids, null, only, true,
          choice == 4, got, user);
    };
    if (error == 0) equal(holds, got.conditionSuccess);
    else documentsInDoubt++;
    KivoGet get = get(key);
    equal(0, GetRPC(client, j, new KivoGet[] {get}, true, false, user));
    // The number's eight bytes stand before the end marker.
    Integer found = get.result.bufSize == 0 ? null : (Integer) (int) get.result.bufBytes[get.result.bufSize - 9];
    if (error == 0 || !Objects.equals(before, found)) equal(numbers.get(key), found);
  }

  // ---- Refused rows

  /**
   * The server refuses one of a few puts, and that may take others of its buffer along. Whichever call
   * comes next on a table hears of a waiting put's loss, so no other thread uses this one.
   */
  void loseAPut(int round) {
    Put[] puts = new Put[1 + below(5)];
    KivoGet[] gets = new KivoGet[puts.length];
    int[] errors = new int[puts.length]; // of each put's call
    int refused = below(puts.length), toldUpTo = -1; // the last put before a call that failed
    for (int i = 0; i < puts.length; i++) {
      String key = below(10) + "-" + round + "-" + i + (i == refused ? "bad" : "");
      puts[i] = countDone(put(below(3), key, "v"));
      gets[i] = get(key);
      errors[i] = PutOrDeleteRPC(client, lossy, new KivoPut[] {puts[i]}, maybe(), below(3) == 0, false, user);
      if (errors[i] != 0) toldUpTo = i;
      if (below(4) == 0 && GetRPC(client, lossy, new KivoGet[] {gets[i]}, true, false, user) != 0) toldUpTo = i;
    }
    if (FlushPuts(client, lossy) != 0) {
      toldUpTo = puts.length;
      equal(0, FlushPuts(client, lossy));
    }
    equal(0, GetRPC(client, lossy, gets, true, false, user));
    equal(null, valueOf(gets[refused].result));
    for (int i = 0; i < puts.length; i++) {
      boolean isStored = valueOf(gets[i].result) != null;
      List<Integer> heard = puts[i].heard;
      if (puts[i].type == WAITING) {
        check(heard.isEmpty() && (isStored || i <= toldUpTo));
      } else if (errors[i] == 0 || !heard.isEmpty()) { // a call that fails may not have taken it
        check(heard.size() == 1 && (isStored || heard.get(0) != 0));
      }
    }
  }
}
