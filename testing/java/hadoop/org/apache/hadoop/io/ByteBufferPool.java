package org.apache.hadoop.io;

/** With one, a stream reads into the heap. */
public class ByteBufferPool {}
