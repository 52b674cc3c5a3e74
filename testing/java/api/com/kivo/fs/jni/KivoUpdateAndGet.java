package com.kivo.fs.jni;

/** What came of an update. */
public class KivoUpdateAndGet {
  public int status, numSuccess, numFailed;
  public byte opType;
  public boolean conditionSuccess;
}
