#include "fs/client/fileclient/cc/openfile/client_options.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace kivo::fs {
namespace {

class ClientOptions : public testing::Test {
 protected:
  ClientOptions() {
    std::filesystem::create_directories(home_ + "/conf");
    setenv("KIVO_HOME", home_.c_str(), 1);
  }
  ~ClientOptions() override { std::filesystem::remove_all(home_); }

  void Put(const std::string& file, const std::string& text) {
    std::ofstream(home_ + "/conf/" + file) << text;
  }
  // The settings of a site file with these properties, each as "key=value", or "key" without one.
  KivClientInitParams Read(std::initializer_list<std::string> properties) {
    std::string xml = "<configuration>";
    for (const std::string& property : properties) {
      const size_t equals = property.find('=');
      xml += "<property><name>" + property.substr(0, equals) + "</name>";
      if (equals != property.npos) xml += "<value>" + property.substr(equals + 1) + "</value>";
      xml += "</property>";
    }
    Put("site.xml", xml + "</configuration>");
    KivClientInitParams params = clientInitParams;
    EXPECT_EQ(parseOptions("/conf/site.xml", &params, &interface_), 0);
    return params;
  }

  const std::string home_ = testing::TempDir() + "options." + std::to_string(getpid());
  InterfaceOptions interface_;
};

TEST_F(ClientOptions, FollowTheSiteFileWhereItMakesSense) {
  const KivClientInitParams params =
      Read({"FS.kivo.Threads=7", "fs.kivo.hardmount=FALSE", "fs.kivo.rpc.timeout=45",
            "fs.kivo.rpc.timeout=20", "fs.kivo.pool.batch.size=5000", "fs.kivo.io.remoteonly=yes",
            "fs.kivo.java.ra.threads.per.stream=20", "fs.kivo.write.flush.inline",
            "fs.kivo.write.idleflush.timeout=0", "fs.kivo.rpc.server.select.func=3",
            "fs.kivo.high.memory.threshold.percent.to.die", "fs.kivo.working.dir=/there",
            "fs.kivo.stale.client.cleanup.interval=60", "fs.kivo.async.rw.slab.max.bufs=70000",
            "db.kivo.tabletmap.ttl.millis=2592000000", "fs.kivo.db.async.work.threads=-1"});
  EXPECT_EQ(params.numWriters, 7);
  EXPECT_FALSE(params.hardMount);
  EXPECT_EQ(params.rpcTimeoutSec, 45);
  EXPECT_EQ(params.maxThreadPoolBatchSize, 1024);
  EXPECT_FALSE(params.disableLocalIO);
  EXPECT_EQ(params.javaRAThreadsPerStream, 8);
  EXPECT_FALSE(params.flushInline);
  EXPECT_FALSE(params.idleFlusherEnabled);
  EXPECT_EQ(params.idleFlusherTimeout, 3);
  EXPECT_EQ(params.rpcServerSelectFuncType, 0);
  EXPECT_EQ(params.highMemoryThresholdPercentageToDie, 20u);
  EXPECT_EQ(params.maxRWClientSlabBufs, 65535);
  EXPECT_EQ(params.dbTabletMapTTLMillis, INT_MAX);
  EXPECT_EQ(params.dbAsyncWorkThreads, 2u);
  EXPECT_EQ(interface_.workingDir, "/there");
  EXPECT_EQ(interface_.staleClientCleanInt, 60);
}

TEST_F(ClientOptions, OfTheStreamsClientWinOverTheSiteFile) {
  SetDBClientOptions({.dbPutBufferMaxMemMb = 64});
  EXPECT_EQ(ClientSettings().dbPutThresholdMB, 64);
  KivClientInitParams expected;
  expected.dbPutThresholdMB = 64;
  EXPECT_EQ(clientInitParams, expected);
  SetDBClientOptions(
      {.numThreads = 5, .rpcTimeoutSec = 90, .doHardMount = true, .skipCoreSiteXml = true});
  EXPECT_TRUE(g_skipCoreSiteXml);
  KivClientInitParams params = Read({"fs.kivo.rpc.timeout=45", "fs.kivo.hardmount=false"});
  EXPECT_EQ(params.rpcTimeoutSec, 90);
  EXPECT_TRUE(params.hardMount);
  EXPECT_EQ(params.get_numWriters(), 5);
  EXPECT_EQ(Read({"streams.rpc.timeout.ms=60000"}).rpcTimeoutSec, 60);
}

TEST_F(ClientOptions, OfTablesStandInAFileOfTheirOwn) {
  KivClientInitParams params;
  EXPECT_EQ(getDbClientConf(&params), -1);
  Put("dbclient.conf",
      "fs.kivo.pool.threads=16\nFS.KIVO.POOL.THREADS=32\nfs.kivo.threads = 9\nfs.kivo.threads\n"
      "fs.kivo.pool.batch.size=5000\ndb.kivo.scan.disable.background.fetch=TRUE\n"
      "db.kivo.scan.prefetch.bytes=100 or so\nother=1\nfs.kivo.trace=DEBUG");
  EXPECT_EQ(getDbClientConf(&params), 0);
  EXPECT_EQ(params.numThreadPoolThreads, 32);
  EXPECT_EQ(params.numWriters, 0);
  EXPECT_EQ(params.maxThreadPoolBatchSize, 5000);
  EXPECT_TRUE(params.scanDisableBackgroundFetch);
  EXPECT_EQ(params.scanPrefetchBytes, 100u);
  EXPECT_EQ(params.allTrace, "DEBUG");
}

}  // namespace
}  // namespace kivo::fs
