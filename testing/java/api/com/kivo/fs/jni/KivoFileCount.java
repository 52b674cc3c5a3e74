package com.kivo.fs.jni;

/** What a tree holds. */
public record KivoFileCount(long total, long directories, long files, long symlinks, long vollinks,
    long devices, long kvstores, long size) {}
