package com.kivo.fs.jni;

/** A gateway. */
public class IPPort {
  public byte[][] ips;
  public int port;
}
