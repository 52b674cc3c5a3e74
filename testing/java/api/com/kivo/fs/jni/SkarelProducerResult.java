package com.kivo.fs.jni;

/** Stands for one record from its send to its callback. */
public class SkarelProducerResult {
  public long offset, timestamp;
  public int partition, error, answers;
}
