package com.kivo.fs.jni;

/**
 * A cell of a table. Asynchronous puts and deletes read `qualifier` and `value`. Those that wait, or
 * are buffered, read `serializedKeyValue`, in which the offsets and lengths tell the two.
 */
public class KivoKeyValue {
  public byte[] serializedKeyValue, value, qualifier;
  public int columnOff, columnLen, valueOff, valueLen;
  public boolean firstCell, lastCell, deleteColumn;
  public long timestamp;
}
