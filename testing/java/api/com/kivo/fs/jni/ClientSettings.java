package com.kivo.fs.jni;

/** The settings of the library. Those of the first open count for the process. */
public class ClientSettings {
  public String allTrace, ssoTokenPath, spoofedUser = "root", spoofedGroup = "root";
  public boolean aggregateWrites = true, readBuffering = true, hardMount = true,
      idleFlusherEnabled = true, shuffleDivaBindings = true, disableRdmaTransport = true;
  public boolean disableLocalIO, setSeperateAuditPath, useSingleYormPort, resolveUserAtServer,
      flushUnaligned, bindRetries, flushInline, disableDirentCache,
      asyncSubscriptionCallbackEnabled;
  public int dbTableSchemaTTLMillis = 10000, dbTabletMapTTLMillis = 3600000,
      dbTableCacheMaxLruSizeMB = 128, dbTableCacheMaxSizeMB = 150, memPoolSize = 2560,
      numThreadPoolThreads = 10, maxThreadPoolQueueSize = 10000, maxThreadPoolBatchSize = 128,
      highPriThreadPoolThreads = 2, dbAsyncWorkThreads = 2, idleFlusherTimeout = 3,
      uidCacheTimeoutSeconds = 1800, ticketRefreshInterval = 30;
  public int dbPutBufSize, dbPutThresholdMB, dbPutThresholdSec, rpcServerSelectFuncType, numWriters,
      tabletLruLimitKB, rpcTimeoutSec, connectTimeout, slowOpsThreshold, spoofedGid, spoofedUid,
      blQueueSizeMB, blFlags, bindingInactiveThreshold, highMemoryThresholdPercentageToDie,
      scanPrefetchBytes;
}
