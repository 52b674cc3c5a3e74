// Two clusters with a table each, and a connection to the first.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <semaphore>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"
#include "testing/table_calls.h"

namespace kivo::pelq {

using namespace fs;  // NOLINT: for tests
using standin::Fault;
using standin::kTableServers;

class ApiTest : public ::testing::Test {
 protected:
  // The normal pool has one thread and room for four. Buffers wait for a flush.
  ApiTest()
      : home({&cluster, &other}, {{"fs.kivo.pool.threads", "1"},
                                  {"fs.kivo.pool.queue.max_size", "4"},
                                  {"db.kivo.putbuffer.threshold.sec", "1000"},
                                  {"hbase.table.namespace.mappings", "short:/t"}}) {
    const std::string proxy = home.path() + "/conf/proxy";
    std::filesystem::create_directory(proxy);
    std::filesystem::permissions(proxy, std::filesystem::perms(0755));
    std::ofstream(proxy + "/root").close();
    setenv("KIVO_IMPERSONATION_ENABLED", "1", 1);
    EXPECT_EQ(hb_connection_create(nullptr, nullptr, &connection), 0);
    EXPECT_EQ(hb_client_create(connection, &client), 0);
    EXPECT_EQ(hb_admin_create(connection, &admin), 0);
  }
  ~ApiTest() override {
    if (client) Await(hb_client_destroy, client);
    if (admin) Await(hb_admin_destroy, admin);
    if (connection) hb_connection_destroy(connection);
  }

  int Put(std::string_view key, std::string_view value = "v", std::string_view table = "/t") {
    return Mutate(client, NewPut(table, key, CellOf("f", "q", value)));
  }

  // Keeps the pool's thread until it is opened.
  class Gate final : public ClientAsyncHandle {
   public:
    void Close() {
      KivoThreadPool::EnqueuePastLimit(this);
      entered_.acquire();
    }
    void Open() {
      opened_.release();
      entered_.acquire();
    }
    void doWork() override {
      entered_.release();
      opened_.acquire();
      entered_.release();
    }

   private:
    std::counting_semaphore<> entered_{0}, opened_{0};
  };

  standin::StandInCluster cluster;
  standin::StandInCluster other{{.name = "other"}};
  standin::Tables& tables = cluster.tables();
  standin::Fid fid = tables.AddTable("/t", {.families = {"f", "g"}});
  standin::Fid otherFid = other.tables().AddTable("/r");
  standin::KivoHome home;
  Gate gate;
  hb_connection_t connection = nullptr;
  hb_client_t client = nullptr;
  hb_admin_t admin = nullptr;
};

}  // namespace kivo::pelq
