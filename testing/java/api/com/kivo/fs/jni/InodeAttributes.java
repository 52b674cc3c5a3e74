package com.kivo.fs.jni;

/** An open file. */
public class InodeAttributes {
  public int cid, cinum, uniq;
  public long filesize, chunksize, filePtr;
  public boolean compress;

  public InodeAttributes() {}

  public InodeAttributes(
      int cid, int cinum, int uniq, long filesize, long chunksize, boolean compress, long filePtr) {
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    this.filesize = filesize;
    this.chunksize = chunksize;
    this.compress = compress;
    this.filePtr = filePtr;
  }
}
