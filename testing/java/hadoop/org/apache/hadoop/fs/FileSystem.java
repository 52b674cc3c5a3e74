package org.apache.hadoop.fs;

/** Is called once by whoever starts a VM. */
public class FileSystem {
  static void loadFileSystems() {}
}
