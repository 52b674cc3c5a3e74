// Calls a second of Java's natives for administration, over those of the same calls from C++. Both
// name their file by its path.
#include "bench/compare.h"
#include "bench/linked_natives.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

// Passed to Java as an argument as well, so one timing covers 200 calls on either side.
constexpr int kTimes = 200;

// Members are built in the order of their declaration: the home is given the cluster, and
// hdfsConnect comes after both. The constructor's body runs last, so the table and its attribute
// are added when the client is already connected.
struct World {
  World() {
    cluster.tables().AddTable("/t");
    cluster.Walk("/t")->xattrs["user.a"] = std::string(100, 'v');
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  bench::LinkedVm vm;
  KivClient& client = *hdfsConnect("default", 0)->client;
};

void JavaAdmin(benchmark::State& state, const char* method, void (*call)(KivClient&)) {
  // Both captures come through this function and so share one cluster, one VM and one client.
  static World& world = *new World;  // lives as long as its threads
  const auto native = [&] {
    for (int i = 0; i < kTimes; ++i) call(world.client);
  };
  const auto java = [&] { bench::Check(world.vm.Run(method, kTimes).thrown.empty()); };
  bench::Report(state, {.value = bench::Compare(state, native, java), .atLeast = 0.85});
}

// Two client calls count as one here: the open finds the fid that the request for the schema
// needs.
void GetTableAttr(KivClient& client) {
  InodeRef table;
  GetTableSchemaResponse schema;
  bench::CheckNoError(client.OpenTable("/t", &table));
  bench::CheckNoError(client.GetTableAttr(table->primaryFid_, false, false, &schema));
}
BENCHMARK_CAPTURE(JavaAdmin, gettableattr, "Admin.gettableattr", GetTableAttr)->UseManualTime();

// The attribute read is the one of 100 bytes that World stored, so a missing one ends the run
// through CheckNoError.
void GetAttribute(KivClient& client) {
  Fid fid;
  GetXAttrResponse attribute;
  bench::CheckNoError(client.LookupFid("/t", &fid));
  bench::CheckNoError(client.GetXAttr(fid, "user.a", &attribute));
}
BENCHMARK_CAPTURE(JavaAdmin, getxattr, "Admin.getxattr", GetAttribute)->UseManualTime();

}  // namespace
}  // namespace kivo::fs
