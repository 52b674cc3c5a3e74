package com.kivo.fs.jni;

/** Why a call failed. Success leaves it as it was. */
public class ErrorValue {
  public int error, securityPolicyId;
  public long fileptr;
  public String trailpath, fid;
}
