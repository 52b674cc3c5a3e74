package org.apache.hadoop.hdfs;

/** Only has to exist. */
public class DistributedFileSystem {}
