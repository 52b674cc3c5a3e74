package com.kivo.fs.jni;

import java.nio.ByteBuffer;

/** A row that was read. */
public class KivoResult {
  public byte[] bufBytes;
  public int bufSize, keyLength;
  public int[] familyOffsets, cfIds;
  public boolean isDelete;
  public ByteBuffer bbuf;
}
