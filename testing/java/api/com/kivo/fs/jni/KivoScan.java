package com.kivo.fs.jni;

/** A range of rows to be read. */
public class KivoScan {
  public KivoRowConstraint rowConstraint;
  public byte[] startRow, stopRow, filter;
  public int batch, caching;
  public boolean shouldFlush, shouldDecompress;
}
