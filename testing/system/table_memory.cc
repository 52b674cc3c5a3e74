// Tells the process's resident pages after a tenth of its puts, and after all and a scan of them.
// The benchmarks run it, since their own process also holds the server's rows.
//
//   cluster -- table_memory ROWS
#include <fstream>

#include "testing/table_calls.h"

static long ResidentPages() {
  long total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident;
}

int main(int argc, char** argv) {
  using namespace kivo::pelq;  // NOLINT
  const size_t rows = argc > 1 ? atol(argv[1]) : 1'000'000, tenth = rows / 10;
  hb_connection_t connection;
  hb_admin_t admin;
  hb_client_t client;
  hb_columndesc family;
  if (hb_connection_create(nullptr, nullptr, &connection) || hb_admin_create(connection, &admin) ||
      hb_client_create(connection, &client) || hb_coldesc_create(B("f"), 1, &family) ||
      hb_admin_table_create(admin, nullptr, "/t", &family, 1) || PutMany(client, "/t", 0, tenth)) {
    return 1;
  }
  const long before = ResidentPages();
  if (PutMany(client, "/t", tenth, rows - tenth) || CountCells(client, "/t") != rows) return 1;
  printf("%ld %ld\n", before, ResidentPages());
  return 0;
}
