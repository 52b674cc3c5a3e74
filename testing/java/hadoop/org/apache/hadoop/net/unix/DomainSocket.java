package org.apache.hadoop.net.unix;

/** Has a switch that does nothing here. */
public class DomainSocket {
  public static void disableBindPathValidation() {}
}
