package com.kivo.fs.jni;

/** Whether the indexes of a table have caught up. */
public class IndexSyncStateTracker {
  public long estimatedWaitMs, jniPtr;
  public boolean haveIndexesSynced;
}
