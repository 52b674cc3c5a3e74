package com.kivo.fs.jni;

import java.nio.ByteBuffer;

/** A row of a bulk load whose families are encoded already. A null record deletes its family. */
public class EncodedRow {
  public byte[] key;
  public int[] familyIdList;
  public ByteBuffer[] recordList;
  public int nFamilies;
}
