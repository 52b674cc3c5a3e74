package org.apache.hadoop.fs.permission;

/** Only has to exist. */
public class FsPermission {}
