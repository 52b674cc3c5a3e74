package com.kivo.security;

/** A server has refused the ticket. */
public class KivoSecurityAuthException extends SecurityException {
  public KivoSecurityAuthException(String message) { super(message); }
}
