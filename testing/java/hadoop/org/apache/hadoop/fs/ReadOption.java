package org.apache.hadoop.fs;

/** Of a read without a copy. */
public enum ReadOption { SKIP_CHECKSUMS }
