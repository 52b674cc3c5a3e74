package com.kivo.fs.jni;

/** Where a part of a file lies. */
public record JNIBlockLocation(String[] names, String[] hosts, String master, long offset,
    long length, int cid, int cinum, int uniq, long diskBlocks) {}
