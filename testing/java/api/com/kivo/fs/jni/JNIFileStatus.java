package com.kivo.fs.jni;

/** The attributes of a file. */
public record JNIFileStatus(long size, boolean isDirectory, boolean isTable, boolean isRegular,
    int replication, long chunkSize, long mtime, long atime, short mode, String owner, String group,
    String authority, String target, String path, boolean canCompress, String compression,
    boolean hasAce, int cid, int cinum, int uniq, String volume, int linkCid, int linkCinum,
    int linkUniq, int linkType, boolean wireSecurity, boolean audit, int nlink, String type,
    String subType, int parentCid, int parentCinum, int parentUniq, int major, int minor,
    long blocks, long ctime, long cookie, boolean diskFlush) {

  /** The few that a light listing tells. */
  public JNIFileStatus(int cid, int cinum, int uniq, String path, String type, boolean isDirectory,
      boolean isRegular, long mtime, long ctime, long cookie, String authority) {
    this(0, isDirectory, false, isRegular, 0, 0, mtime, 0, (short) 0, null, null, authority, null,
        path, false, null, false, cid, cinum, uniq, null, 0, 0, 0, 0, false, false, 0, type, null,
        0, 0, 0, 0, 0, 0, ctime, cookie, false);
  }
}
