// One process with table connections for several users of a secure cluster.
#include <deque>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "testing/cluster/side_by_side.h"
#include "testing/cluster/tables/tables.h"
#include "testing/table_calls.h"

namespace kivo::pelq {
namespace {

using fs::standin::SideBySide;

struct Ledger {
  explicit Ledger(const char* user) {
    EXPECT_EQ(hb_connection_create_as_user(nullptr, nullptr, user, &connection), 0);
    EXPECT_EQ(hb_client_create(connection, &client), 0);
  }
  ~Ledger() {
    Await(hb_client_destroy, client);
    hb_connection_destroy(connection);
  }

  int Work() {
    Row row;
    std::vector<Row> rows;
    int err = Mutate(client, NewPut("/t", "a", CellOf("f", "q", "v")));
    if (err == 0) err = Fetch(client, NewGet("/t", "a"), &row);
    if (err == 0) err = ScanAll(NewScanner(client, "/t"), &rows);
    return std::abs(err);
  }

  hb_connection_t connection = nullptr;
  hb_client_t client = nullptr;
};

TEST(ConnectionUsers, AreServedInTheirNamesThroughBadDays) {
  SideBySide people({fs::standin::kTableServers});
  people.cluster.tables().AddTable("/t");
  std::deque<Ledger> ledgers;
  const auto add = [&](uint32_t uid, const char* user) {
    people.Add({uid, [&ledger = ledgers.emplace_back(user)] { return ledger.Work(); }});
  };
  add(SideBySide::kProcess, nullptr);
  add(1, "daemon");
  add(2, "bin");
  // With this no jump of the clock has a table opened in the background, in another user's turn.
  fs::KivClientInitParams settings = fs::ClientSettings();
  settings.tableOpenThresholdSec = 1800;
  fs::SetClientSettings(settings);
  people.LiveOn();
}

}  // namespace
}  // namespace kivo::pelq
