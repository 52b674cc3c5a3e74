package com.kivo.security;

/** There is no ticket for a server. */
public class KivoSecurityException extends SecurityException {
  public KivoSecurityException(String message) { super(message); }
}
