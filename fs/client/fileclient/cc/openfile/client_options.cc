#include "fs/client/fileclient/cc/openfile/client_options.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <limits>
#include <span>
#include <variant>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/cluster/site_file.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/words.h"

namespace kivo::fs {

KivClientInitParams& clientInitParams = *new KivClientInitParams;  // in use until the process ends
std::atomic<bool> g_skipCoreSiteXml = false;

namespace {

using Params = KivClientInitParams;

// What a key sets: one kind of row for each kind of value.
struct Switch {  // "true" and "false" in any case; another text changes nothing
  bool Params::* member;
  enum { kOnOnly, kOffOnly, kBoth } takes;
};
template <class Number>
struct Range {  // a number outside changes nothing, one above `cap` counts as that
  using Limits = std::numeric_limits<Number>;

  Number Params::* member;
  int64_t min = Limits::min();
  int64_t max = LLONG_MAX;
  int64_t cap = std::min<uint64_t>(Limits::max(), LLONG_MAX);
  bool Params::* fixed = nullptr;  // if set, the key no longer counts
  const char* capping = nullptr;   // tells the user about the cap
};
struct Text {
  std::string Params::* member;
};
using Rule =
    std::variant<Switch, Range<int>, Range<unsigned>, Range<uint64_t>, Range<uint16_t>, Text>;

struct Row {
  const char* key;
  Rule rule;
};

using Int = Range<int>;
using Unsigned = Range<unsigned>;

const Row kRows[] = {
    {"fs.kivo.aggregate.writes", Switch{&Params::aggregateWrites, Switch::kOffOnly}},
    {"fs.kivo.threads", Int{&Params::numWriters}},
    {"fs.kivo.shmpool.size", Int{&Params::memPoolSize, 1}},
    {"fs.kivo.connect.timeout", Int{&Params::connectTimeout, 1}},
    {"fs.kivo.rpc.timeout",
     Int{.member = &Params::rpcTimeoutSec, .min = 30, .fixed = &Params::rpcTimeoutOverridden}},
    {"fs.kivo.trace", Text{&Params::allTrace}},
    {"fs.kivo.rpc.server.select.func", Int{&Params::rpcServerSelectFuncType, 0, 2}},
    {"fs.kivo.io.remoteonly", Switch{&Params::disableLocalIO, Switch::kOnOnly}},
    {"fs.kivo.readbuffering", Switch{&Params::readBuffering, Switch::kOffOnly}},
    {"fs.kivo.uid.cache.timeout.seconds", Range<uint64_t>{&Params::uidCacheTimeoutSeconds, 0}},
    {"fs.kivo.write.flush.inline", Switch{&Params::flushInline, Switch::kBoth}},
    {"fs.kivo.disable.dirent.cache", Switch{&Params::disableDirentCache, Switch::kBoth}},
    {"fs.kivo.server.resolve.user", Switch{&Params::resolveUserAtServer, Switch::kOnOnly}},
    {"fs.kivo.flush.unaligned", Switch{&Params::flushUnaligned, Switch::kOnOnly}},
    {"fs.kivo.fuseshard.chunksize", Range<uint64_t>{&Params::fuseChunkSize, 1, 268435456}},
    {"fs.kivo.bind.retries", Switch{&Params::bindRetries, Switch::kOnOnly}},
    {"fs.kivo.bailout.on.library.mismatch",
     Switch{&Params::bailOutOnLibMismatch, Switch::kOffOnly}},
    {"fs.kivo.slowops.threshold", Int{&Params::slowOpsThreshold, 1}},
    {"fs.kivo.pool.threads", Int{&Params::numThreadPoolThreads}},
    {"fs.kivo.highpri.pool.threads", Unsigned{&Params::highPriThreadPoolThreads}},
    {"fs.kivo.db.async.work.threads", Unsigned{&Params::dbAsyncWorkThreads}},
    {"fs.kivo.pool.queue.max_size", Int{&Params::maxThreadPoolQueueSize}},
    {"fs.kivo.pool.batch.size", Int{.member = &Params::maxThreadPoolBatchSize,
                                    .cap = 1024,
                                    .capping = "Capping the thread pool batch size to %d\n"}},
    {"db.kivo.putbuffer.threshold.mb", Int{&Params::dbPutThresholdMB}},
    {"db.kivo.putbuffer.threshold.sec", Int{&Params::dbPutThresholdSec}},
    {"db.kivo.tableschema.ttl.millis", Int{&Params::dbTableSchemaTTLMillis}},
    {"db.kivo.tabletmap.ttl.millis", Int{&Params::dbTabletMapTTLMillis}},
    {"db.kivo.tablecache.max_lrusize.mb", Int{&Params::dbTableCacheMaxLruSizeMB}},
    {"db.kivo.tablecache.max_size.mb", Int{&Params::dbTableCacheMaxSizeMB}},
    {"db.kivo.table.threshold.sec", Int{&Params::tableOpenThresholdSec}},
    {"hadoop.spoofed.user.username", Text{&Params::spoofedUser}},
    {"hadoop.spoofed.user.uid", Int{&Params::spoofedUid}},
    {"hadoop.spoofed.user.groupname", Text{&Params::spoofedGroup}},
    {"hadoop.spoofed.user.gid", Int{&Params::spoofedGid}},
    {"fs.kivo.rathreads", Int{&Params::maxRAThreads, 1}},
    {"fs.kivo.java.ra.threads.per.stream", Int{&Params::javaRAThreadsPerStream, 1, LLONG_MAX, 8}},
    {"fs.kivo.sso.tokenpath", Text{&Params::ssoTokenPath}},
    {"fs.kivo.ticket.refresh.interval", Int{&Params::ticketRefreshInterval, 1}},
    {"shuffle.diva.bindings", Switch{&Params::shuffleDivaBindings, Switch::kOffOnly}},
    {"fs.kivo.disable.rdma.transport", Switch{&Params::disableRdmaTransport, Switch::kOffOnly}},
    {"fs.kivo.binding.inactive.threshold", Unsigned{&Params::bindingInactiveThreshold, 1}},
    {"streams.async.subscription.callback.enabled",
     Switch{&Params::asyncSubscriptionCallbackEnabled, Switch::kOnOnly}},
    {"db.kivo.scan.disable.background.fetch",
     Switch{&Params::scanDisableBackgroundFetch, Switch::kOnOnly}},
    {"db.kivo.scan.prefetch.bytes", Range<size_t>{&Params::scanPrefetchBytes, 1}},
    {"fs.kivo.async.rw.slab.max.bufs",
     Range<uint16_t>{.member = &Params::maxRWClientSlabBufs,
                     .min = 1,
                     .capping = "Capping max slots async client slabs for rw to %d\n"}},
};

// Those of dbclient.conf.
const Row kDbClientRows[] = {
    {"fs.kivo.threads", Int{&Params::numWriters}},
    {"fs.kivo.pool.threads", Int{&Params::numThreadPoolThreads}},
    {"fs.kivo.highpri.pool.threads", Unsigned{&Params::highPriThreadPoolThreads}},
    {"fs.kivo.db.async.work.threads", Unsigned{&Params::dbAsyncWorkThreads}},
    {"fs.kivo.pool.queue.max_size", Int{&Params::maxThreadPoolQueueSize}},
    {"fs.kivo.pool.batch.size", Int{&Params::maxThreadPoolBatchSize}},
    {"db.kivo.table.threshold.sec", Int{&Params::tableOpenThresholdSec}},
    {"db.kivo.scan.disable.background.fetch",
     Switch{&Params::scanDisableBackgroundFetch, Switch::kOnOnly}},
    {"db.kivo.scan.prefetch.bytes", Range<size_t>{&Params::scanPrefetchBytes}},
    {"fs.kivo.trace", Text{&Params::allTrace}},
};

int64_t NumberIn(const char* value) { return strtoll(value, nullptr, 10); }

void Apply(const Switch& rule, const char* value, Params* params) {
  const bool on = SameWord(value, "true");
  const bool off = SameWord(value, "false");
  if (rule.takes == Switch::kBoth) {
    params->*rule.member = on;
  } else if (on && rule.takes == Switch::kOnOnly) {
    params->*rule.member = true;
  } else if (off && rule.takes == Switch::kOffOnly) {
    params->*rule.member = false;
  }
}

template <class Number>
void Apply(const Range<Number>& rule, const char* value, Params* params) {
  const int64_t number = NumberIn(value);
  if (number < rule.min || number > rule.max || (rule.fixed && params->*rule.fixed)) return;
  if (number > rule.cap && rule.capping) {
    PrintError(rule.capping, static_cast<int>(rule.cap));
  }
  params->*rule.member = static_cast<Number>(std::min(number, rule.cap));
}

void Apply(const Text& rule, const char* value, Params* params) { params->*rule.member = value; }

bool ApplyRow(std::span<const Row> rows, const char* key, const char* value, Params* params) {
  for (const Row& row : rows) {
    if (!SameWord(key, row.key)) continue;
    std::visit([&](const auto& rule) { Apply(rule, value, params); }, row.rule);
    return true;
  }
  return false;
}

// Keys that have rules of their own.
void ApplySpecial(const std::string& key, const char* value, Params* params,
                  InterfaceOptions* options) {
  const auto is = [&](const char* name) { return SameWord(key, name); };
  if (is("fs.kivo.hardmount")) {
    if (SameWord(value, "false") && !params->hardMountOverridden) params->hardMount = false;
  } else if (is("streams.rpc.timeout.ms")) {
    if (NumberIn(value) >= 30'000) params->rpcTimeoutSec = static_cast<int>(NumberIn(value) / 1000);
  } else if (is("fs.kivo.write.idleflush.timeout")) {
    if (NumberIn(value) >= 1) params->idleFlusherTimeout = static_cast<int>(NumberIn(value));
    if (NumberIn(value) == 0) params->idleFlusherEnabled = false;
  } else if (is("fs.kivo.high.memory.threshold.percent.to.die")) {
    if (NumberIn(value) >= 1 && NumberIn(value) <= 69) {
      params->highMemoryThresholdPercentageToDie = static_cast<unsigned>(NumberIn(value));
    }
  } else if (is("fs.kivo.working.dir")) {
    options->workingDir = value;
  } else if (is("fs.kivo.stale.client.cleanup.interval")) {
    if (NumberIn(value) >= 1) options->staleClientCleanInt = static_cast<int>(NumberIn(value));
  } else if (is("fs.kivo.quon.direct.tiered.data.read")) {
    if (SameWord(value, "false")) params->quonDirectTieredDataRead = false;
    PrintError("Client direct tiered data read is %s\n",
               params->quonDirectTieredDataRead ? "enabled" : "disabled");
  }
}

}  // namespace

int parseOptions(const char* coreSitePath, KivClientInitParams* params, InterfaceOptions* options) {
  std::string path;
  if (int err = GetCoreSiteXmlPath(coreSitePath, &path)) return err;
  // The table of clusters reads the same file, and tells what is wrong with it.
  (void)ReadSiteFile(path, [&](const char* name, const char* value) {
    if (!value) {
      if (SameWord(name, "fs.kivo.high.memory.threshold.percent.to.die")) {
        params->highMemoryThresholdPercentageToDie = 20;
      }
      return;
    }
    if (!ApplyRow(kRows, name, value, params)) ApplySpecial(name, value, params, options);
  });
  if (const char* level = getenv("KIVO_CLIENT_DEBUG_LEVEL")) params->allTrace = level;
  return 0;
}

int getDbClientConf(KivClientInitParams* params) {
  const std::string path = InstallPath("/conf/dbclient.conf");
  std::ifstream file(path);
  if (!file) {
    PrintError(
        "Open dbClientConfFile file %s failed: %s (%d).             Metrics will not be "
        "recorded into DB\n",
        path.c_str(), strerror(errno), errno);
    TellUser("Tables can't be connected to without " + path + ". It may be empty");
    return -1;
  }
  for (std::string line; std::getline(file, line);) {
    std::string_view rest = line;
    const std::string key(NextWord(&rest, '='));
    const std::string value(NextWord(&rest, "=\r"));
    if (!value.empty()) ApplyRow(kDbClientRows, key.c_str(), value.c_str(), params);
  }
  return 0;
}

void SetDBClientOptions(const DBClientOptions& options) {
  std::lock_guard lock(clientInitMutex);
  KivClientInitParams& params = clientInitParams;
  if (options.numThreads != 0) params.OverrideDefaultNumberOfThreads(options.numThreads);
  if (options.dbPutBufferMaxMemMb > 0) {
    params.dbPutThresholdMB = options.dbPutBufferMaxMemMb;
    KivClientInitParams inForce = ClientSettings();  // the process may have started already
    inForce.dbPutThresholdMB = options.dbPutBufferMaxMemMb;
    SetClientSettings(inForce);
  }
  if (options.rpcTimeoutSec != 0) {
    params.rpcTimeoutSec = options.rpcTimeoutSec;
    params.rpcTimeoutOverridden = true;
  }
  if (options.doHardMount) {
    params.hardMount = *options.doHardMount;
    params.hardMountOverridden = true;
  }
  if (options.skipCoreSiteXml) g_skipCoreSiteXml = *options.skipCoreSiteXml;
  if (options.gt)
    (void)InitGT(options.gt, nullptr, kTraceTextLength);  // never fails for a tracer that is there
}

}  // namespace kivo::fs
