// A cluster with a table, a client that has opened it, and a clock that never makes a test wait.
#pragma once

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"

namespace kivo::fs::test {

using standin::Fault;
using standin::kTableServers;
using standin::TableSettings;

class TableTest : public testing::Test {
 protected:
  explicit TableTest(standin::StandInCluster::Options options = {}) : cluster(std::move(options)) {}

  void Open(const standin::Tables::Options& options = {}, const std::string& path = "/t") {
    fid = tables.AddTable(path, options);
    ASSERT_EQ(client->OpenTable(path, &table), 0);
  }

  static void Set(const std::function<void(KivClientInitParams&)>& change) {
    KivClientInitParams settings = ClientSettings();
    change(settings);
    SetClientSettings(settings);
  }
  void AnswerRows(std::function<int(std::string_view key)> status) {
    tables.Configure([&](TableSettings& settings) { settings.rowStatus = status; });
  }

  uint64_t Calls(int procedure) const { return cluster.calls(kTableServers, procedure); }
  template <class Request>
  std::vector<Request> Requests(int procedure) const {
    return cluster.requests<Request>(kTableServers, procedure);
  }
  template <class Reply, class Change>
  void Alter(int procedure, Change change, int times = 1) {
    cluster.Inject(kTableServers, procedure, Fault::Alter<Reply>(change), times);
  }

  std::string Stored(std::string_view key) {
    return tables.Cell(fid, key, 1, "q").value_or("none");
  }
  Fid TabletOf(StringRef key) {
    TabletRef tablet;
    return table->GetTabletEntry(key, &tablet) == 0 ? tablet->fid : Fid();
  }
  // Stores the rows of the first so many keys.
  Rows Fill(int count, size_t valueSize = 10) {
    Rows rows;
    for (int i = 0; i < count; ++i) {
      rows.emplace_back(KeyOf(i), std::string(valueSize, 'a' + i % 26));
      EXPECT_EQ(Put(*table, rows.back().first, rows.back().second), 0);
    }
    EXPECT_EQ(table->FlushPutBuffers(), 0);
    return rows;
  }

  FakeClock clock;
  standin::StandInCluster cluster;
  standin::Tables& tables = cluster.tables();
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client = OpenTestClient();
  standin::Fid fid;
  InodeRef table;
};

}  // namespace kivo::fs::test
