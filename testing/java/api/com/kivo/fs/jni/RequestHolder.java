package com.kivo.fs.jni;

/** A call that is to be answered. */
public class RequestHolder {
  public long binding, context, seqNum;
  public byte[] peerIp, credsArray;
  public int peerPort, programId, procedureId, bindingEpoch, serverIdx;
  public boolean allowsImpersonation, isCrossClusterCall, isLocal;
}
