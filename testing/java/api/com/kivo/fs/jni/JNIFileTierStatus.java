package com.kivo.fs.jni;

/** What came of a request to tier a file. */
public record JNIFileTierStatus(int status, String gateway, long shaHigh, long shaLow, long uniq,
    String message, int completedFids, int failedFids, int totalFids, int opcode) {}
