package com.kivo.fs.jni;

/** What the command-line tools ask. */
public class KivoCLINative {
  public static native boolean validateRolePresence(String role);
}
