package com.kivo.fs.jni;

/** A consumer. Callbacks and results may be of any class that has the methods that they need. */
public class SkarelJniListener {
  public native long OpenListener(String clientId, String groupId, int rpcTimeoutMs, boolean hardMount,
      boolean autoCommit, long autoCommitIntervalMs, Object onAutoCommit, long metadataMaxAgeMs,
      int maxBytesPerPartition, int maxBytes, int minBytes, int maxWaitMs, String autoReset,
      String defaultStream, long bufferMaxSize, boolean negativeOffsetOnEof, KivoUserInfo user,
      int changeFormat, int maxPollRecords);
  public native void CloseListener(long listener, long timeoutMs);

  public native int SubscribeTopics(long listener, String[] topics, Object onRebalance);
  public native int SubscribeRegex(long listener, String regex, Object onRebalance);
  public native int AssignFeeds(long listener, String[] topics, int[] partitions);
  public native int Unsubscribe(long listener);
  public native int Pause(long listener, String[] topics, int[] partitions);
  public native int Resume(long listener, String[] topics, int[] partitions);
  public native int SubscriptionList(long listener, Object names);
  public native int AssignmentList(long listener, NativeData result);
  public native int Paused(long listener, NativeData result);

  public native int Poll(long listener, long timeoutMs, NativeData result);
  public native void Wakeup(long listener);

  public native int Commit(long listener, String[] topics, int[] partitions, long[] offsets,
      String[] metadata, boolean sync, Object onCommit);
  public native int CommitAll(long listener, boolean sync, Object onCommit);
  public native int Seek(long listener, String[] topics, int[] partitions, long[] offsets);
  public native int EndOffsets(long listener, String[] topics, int[] partitions, long[] ends, int timeoutMs);
  public native int OffsetsForTimes(long listener, String[] topics, int[] partitions, int timeoutMs,
      long[] times, long[] foundOffsets, long[] foundTimes);
  public native int QueryCursor(long listener, String topic, int partition, Object cursor);
  public native int QueryPosition(long listener, String topic, int partition, NativeData result);

  public native int GetTopicInfo(long listener, String topic);
  public native int GetTopicsFromStream(long listener, String stream, Object names);
  public native int TopicRefresherRegex(long listener, String regex, Object onUpdate);
  public native int TopicRefresherList(long listener, String[] topics, Object onUpdate);
  public native byte[] Join(long listener, byte[] description, Object onJoin);
}
