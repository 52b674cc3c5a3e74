package com.kivo.fs.jni;

/** A cell of a table. */
public class KivoKeyValue {
  public byte[] serializedKeyValue, value, qualifier;
  public int columnOff, columnLen, valueOff, valueLen;
  public boolean firstCell, lastCell, deleteColumn;
  public long timestamp;
}
