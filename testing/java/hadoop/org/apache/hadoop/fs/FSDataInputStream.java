package org.apache.hadoop.fs;

import java.nio.ByteBuffer;
import java.util.EnumSet;
import org.apache.hadoop.io.ByteBufferPool;

/** Holds the ten digits. Without a pool it reads only for those who skip checksums. */
public class FSDataInputStream {
  private final ByteBuffer left = ByteBuffer.allocateDirect(10).put("0123456789".getBytes()).flip();
  private int lent;

  public int read(ByteBuffer into) {
    if (!left.hasRemaining()) return -1;
    ByteBuffer next = take(into.remaining());
    return into.put(next).position();
  }

  public ByteBuffer read(ByteBufferPool pool, int most, EnumSet<ReadOption> options) {
    if (pool == null && options.isEmpty()) throw new UnsupportedOperationException();
    if (!left.hasRemaining()) return null;
    lent++;
    if (pool == null) return take(most);
    return ByteBuffer.allocate(1 + most).position(1).put(take(most)).flip().position(1);
  }

  public void releaseBuffer(ByteBuffer buffer) { lent--; }
  public int lent() { return lent; }

  private ByteBuffer take(int most) {
    ByteBuffer next = left.duplicate().limit(left.position() + Math.min(most, left.remaining()));
    left.position(next.limit());
    return next;
  }
}
