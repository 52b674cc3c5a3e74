package com.kivo.fs.jni;

/** From where a server knows its gateways. */
public class GatewaySource {
  public int source;
}
