package com.kivo.fs.jni;

/** The chunk that a reader has read last. */
public class SecondaryFid {
  public int cid, cinum, uniq;
  public long offset = -1;
}
