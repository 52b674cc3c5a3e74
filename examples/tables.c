/* Keeps rows in a table, and tells what each step took. */
#include <pelq.h>
#include <semaphore.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

/* Takes a table through its life, from creation over puts, a get, an increment and a scan to its
   deletion, and prints the time of each step. The main thread sends a request and blocks in Wait()
   until a callback has left the outcome in answer and rows and has posted the semaphore. These
   globals have room for one outcome, so only one request that posts may be under way at a time.
   Puts run in parallel because OnPut does not post; a flush waits for them together. The exit
   status is 0 only if the counter and the number of scanned rows are as expected. */
#define TEXT(text) (const byte_t*)(text), strlen(text)

enum { kRows = 100000 };
static const char kTable[] = "/demo_people";

/* The library borrows keys and values until it calls back. */
static char keys[kRows][12], names[kRows][16];

/* Ends a step: says how long it took since the last one, or why it failed. */
static void Done(int err, const char* step) {
  /* Kept between calls. At first before is zero, so one call has to come ahead of the first step
     that is measured. */
  static struct timespec before, now;
  if (err != 0) {
    fprintf(stderr, "%s: error %d\n", step, err);
    exit(1);
  }
  clock_gettime(CLOCK_MONOTONIC, &now);
  double ms = (now.tv_sec - before.tv_sec) * 1e3 + (now.tv_nsec - before.tv_nsec) / 1e6;
  /* A step without a name only sets the starting time. */
  if (*step) printf("%-52s %8.2f ms\n", step, ms);
  before = now;
}

/* Callbacks come on other threads. To wait for one: it notes what came, and posts. */
static sem_t answered;
/* Needs no lock: a callback writes it before the post, and the main thread reads it after the
   wait. */
static int answer;
static hb_result_t rows[100];
static size_t numRows;

/* sem_wait also returns when a signal interrupts it, hence the loop. The answer stays in place
   until the next callback, so callers may read it again after this returns. */
static int Wait(void) {
  while (sem_wait(&answered) != 0) continue;
  return answer;
}
/* Stores first and posts last, as the waiting thread may go on at once. The untyped handle lets it
   serve clients, scanners and the admin alike. */
static void OnEnd(int32_t err, void* handle, void* extra) {
  (void)handle, (void)extra;
  answer = err;
  sem_post(&answered);
}
static void OnRow(int32_t err, hb_client_t client, void* handle, hb_result_t result, void* extra) {
  (void)client;
  /* The result now belongs to the main thread, which destroys it after use. */
  rows[0] = result;
  OnEnd(err, handle, extra);
}
static void OnRows(int32_t err, hb_scanner_t scanner, hb_result_t* results, size_t n, void* extra) {
  /* Copies the handles; ScanSome() destroys the results behind them. A batch of 0 rows leaves
     numRows at 0, which ends the scan. */
  for (numRows = 0; numRows < n; ++numRows) rows[numRows] = results[numRows];
  OnEnd(err, scanner, extra);
}

/* ENOBUFS comes within the send, so on the sender's thread. */
static void OnPut(int32_t err, hb_client_t client, hb_put_t put, hb_result_t none, void* refused) {
  (void)client, (void)none;
  if (err == ENOBUFS) {
    *(bool*)refused = true;
    /* The put is not destroyed here, because PutAll() sends the same one again. */
    return;
  }
  if (err != 0) Done(err, "Put");
  pelq_mutation_destroy(put);
}

static int PutAll(pelq_client_t client) {
  static bool refused;
  for (int i = 0; i < kRows; ++i) {
    /* Padded to six digits so that the order of the bytes is the order of the numbers, which the
       scan's range relies on. With its zero byte a key takes 10 of 12 bytes, and the longest name,
       "Person 99999", takes 13 of 16. */
    sprintf(keys[i], "row%06d", i);
    sprintf(names[i], "Person %d", i);
    pelq_put_t put;
    /* TEXT stands for two arguments, the bytes and their length without the zero byte. */
    pelq_put_create(TEXT(keys[i]), &put);
    pelq_mutation_set_table(put, kTable, strlen(kTable));
    pelq_put_add_column(put, "about", 5, TEXT("name"), TEXT(names[i]));
    do { /* when too much is waiting, let that end and send again */
      /* Cleared before each try, since a refusal sets it before the send returns. The condition
         below flushes only after a refusal, and waits only if the flush was accepted. */
      refused = false;
      pelq_mutation_send(client, put, OnPut, &refused);
    } while (refused && pelq_client_flush(client, OnEnd, NULL) == 0 && Wait() == 0);
  }
  /* OnPut does not post, so the flush's own callback is what Wait() can wait for. */
  pelq_client_flush(client, OnEnd, NULL);
  return Wait();
}

static int ScanSome(pelq_client_t client, size_t* count) {
  pelq_scanner_t scanner;
  pelq_scanner_create(client, &scanner);
  pelq_scanner_set_table(scanner, kTable, strlen(kTable));
  pelq_scanner_set_start_row(scanner, TEXT("row020500"));
  pelq_scanner_set_end_row(scanner, TEXT("row060000"));
  /* The filter cuts the range short. From row020500 up to row060000, only keys up to row029999
     start with row02, which makes 29999 - 20500 + 1 = 9500 rows, the number main() expects. */
  int err = pelq_scanner_set_filter(scanner, TEXT("PrefixFilter('row02')"));
  /* numRows starts at 1 only to enter the loop. Each batch is added after its results are
     destroyed, and an empty batch or an error ends the loop. */
  for (*count = 0, numRows = 1; err == 0 && numRows > 0; *count += numRows) {
    pelq_scanner_next(scanner, OnRows, NULL);
    err = Wait();
    for (size_t i = 0; i < numRows; ++i) pelq_result_destroy(rows[i]);
  }
  pelq_scanner_destroy(scanner, OnEnd, NULL);
  /* Closing the scanner has overwritten answer, which is why the scan's own error was kept in err.
     An error from the closing goes first. */
  return Wait() != 0 ? answer : err;
}

int main(void) {
  sem_init(&answered, 0, 0);
  Done(0, "");
  pelq_connection_t connection;
  pelq_admin_t admin;
  pelq_client_t client;
  Done(pelq_connection_create(NULL, NULL, &connection, NULL), "Connect to the default cluster");
  pelq_admin_create(connection, &admin);
  pelq_client_create(connection, &client);

  pelq_columndesc families[2];
  pelq_coldesc_create(TEXT("about"), &families[0]);
  pelq_coldesc_create(TEXT("counts"), &families[1]);
  Done(pelq_admin_table_create(admin, NULL, kTable, families, 2), "Create a table of two families");
  for (int i = 0; i < 2; ++i) pelq_coldesc_destroy(families[i]);
  Done(PutAll(client), "Put 100,000 rows and flush");

  pelq_get_t get;
  const hb_cell_t* cell = NULL;
  pelq_get_create(TEXT("row004711"), &get);
  pelq_get_set_table(get, kTable, strlen(kTable));
  pelq_get_send(client, get, OnRow, NULL);
  /* The cell is looked up only if the get succeeded; otherwise the step reports the get's error. */
  Done(Wait() ? answer : pelq_result_get_cell(rows[0], TEXT("about"), TEXT("name"), &cell),
       "Get one");
  printf("    row004711 is %.*s\n", (int)cell->value_len, (const char*)cell->value);
  /* The cell was taken from this result, so it is printed before the result goes. */
  pelq_result_destroy(rows[0]);
  pelq_get_destroy(get);

  pelq_increment_t increment;
  const hb_cell_t counter = {.family = (byte_t*)"counts",
                             .family_len = 6,
                             .qualifier = (byte_t*)"visits",
                             .qualifier_len = 6,
                             .ts = INT64_MAX};
  pelq_increment_create(TEXT("row004711"), &increment);
  pelq_mutation_set_table(increment, kTable, strlen(kTable));
  pelq_increment_add_column(increment, &counter, 42);
  pelq_mutation_send(client, increment, OnRow, NULL);
  Done(Wait() ? answer : pelq_result_get_cell_at(rows[0], 0, &cell), "Increment a counter");
  int64_t visits;
  /* Copied instead of cast, because the bytes of a cell need not be aligned for an int64_t. */
  memcpy(&visits, cell->value, sizeof visits);
  printf("    %lld visits\n", (long long)visits);
  pelq_result_destroy(rows[0]);
  pelq_mutation_destroy(increment);

  size_t count;
  Done(ScanSome(client, &count), "Scan a range with a filter");
  printf("    %zu rows\n", count);

  Done(pelq_admin_table_delete(admin, NULL, kTable), "Delete the table");
  /* Client, admin and connection are closed in this order, with a wait after each of the first
     two, since both were made from the connection. */
  pelq_client_destroy(client, OnEnd, NULL);
  Wait();
  pelq_admin_destroy(admin, OnEnd, NULL);
  Done(Wait() ? answer : pelq_connection_destroy(connection), "Disconnect");
  /* The table was new, so one increment by 42 must give exactly 42. */
  return visits == 42 && count == 9500 ? 0 : 1;
}
