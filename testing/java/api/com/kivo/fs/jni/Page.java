package com.kivo.fs.jni;

import java.nio.ByteBuffer;

/** 8 KiB of the library's memory, and the part of a file that is read into it or written from it. */
public class Page {
  public ByteBuffer bbuf;
  public int validStart, validLen;
  public long pageId;
  public boolean isCompressed;

  public native boolean allocateByteBuf(int size, boolean inShm, boolean allocateForRA);
  public native int releaseMemory(ByteBuffer bbuf, boolean inShm, boolean allocatedForRA);
  public native int decompress();
}
