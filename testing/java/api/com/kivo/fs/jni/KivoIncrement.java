package com.kivo.fs.jni;

/** Counters to be raised. */
public class KivoIncrement {
  public KivoRowConstraint rowConstraint;
  public byte[] key;
  public long[] deltas, newValues;
  public long timestamp;
}
