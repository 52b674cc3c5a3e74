package com.kivo.fs.jni;

/** Sends records to topics. Its callbacks come side by side, on the library's threads. */
public abstract class SkarelJniProducer {
  /** The arrays have 400 slots, whatever the count. */
  public abstract void handleJniCallbacks(int count, long[] offsets, long[] timestamps,
      SkarelProducerResult[] results, int partition, int error);
  public abstract void handleJniTopicMetadata(String names, int[] sizes, int[] partitions, int count);

  public native long OpenProducer(String clientid, int rpcTimeoutMs, boolean hardMount,
      boolean parallelFlushersPerPartition, boolean isIdempotent, long bufferMaxSize,
      long bufferMaxMillis, long metadataMaxAgeMillis, String defaultStream, KivoUserInfo user);
  public native String GetDefaultClusterPath(long producer);
  /** `ends` has the end of each record's topic, key and value, and of its headers' keys and values. */
  public native int Send(long producer, long producerId, byte[] packed, int size, int[] ends,
      int[] partitions, long[] timestamps, int[] numHeaders, SkarelProducerResult[] results, int count);
  public native int Flush(long producer);
  public native int GetTopicInfo(long producer, String topic);
  public native void CloseProducer(long producer);
}
