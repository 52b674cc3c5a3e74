package com.kivo.fs.jni;

/** A row to be read. */
public class KivoGet {
  public KivoRowConstraint rowConstraint;
  public KivoResult result;
  public byte[] key, filter;
  public long arenaAddr;
  public boolean isEncodedResult;
}
