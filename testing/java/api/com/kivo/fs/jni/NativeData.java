package com.kivo.fs.jni;

/** Numbers, and the bytes that they point into. */
public class NativeData {
  public long[] long_data;
  public byte[] byte_data;
}
