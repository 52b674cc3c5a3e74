package org.apache.hadoop.hdfs.client;

/** Only has to exist. */
public class HdfsDataInputStream {}
