package com.kivo.fs.jni;

import java.nio.ByteBuffer;

/** A row to be written. */
public class KivoPut {
  public KivoKeyValue[] keyvals;
  public byte[] key, tableUuid;
  public int[] families, cellsPerFamily, encPositions, encLimits;
  public int numCells, numFamilies, status;
  public long rowTotalBytes, rowTimeStamp;
  public byte type;
  public KivoPut next;
  public boolean isEncoded;
  public ByteBuffer[] encBuffers;

  /** Of an asynchronous or buffered put: `status` holds for it and for all that `next` leads to. */
  public void done() {}
}
