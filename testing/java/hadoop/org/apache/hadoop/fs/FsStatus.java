package org.apache.hadoop.fs;

/** Only has to exist. */
public class FsStatus {}
