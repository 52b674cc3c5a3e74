package com.kivo.fs.jni;

/** The room of a cluster, in bytes. */
public record JNIFsStatus(long capacity, long used, long remaining) {}
