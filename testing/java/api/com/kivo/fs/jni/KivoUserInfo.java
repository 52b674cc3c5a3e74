package com.kivo.fs.jni;

/** For whom a call is made. */
public class KivoUserInfo {
  public String userName, fullUserName;
  public boolean isImpersonated;
  public int uid;
  public int[] gids;
  public byte[] impersonationMsg;

  public boolean IsImpersonatedUser() { return isImpersonated; }
  public int GetUserID() { return uid; }
  public void SetUserID(int uid) { this.uid = uid; }
  public int[] GetGroupIDList() { return gids; }
  public void SetGroupIDList(int[] gids) { this.gids = gids; }
  public byte[] GetEncryptedImpersonationMsg() { return impersonationMsg; }
  public void SetEncryptedImpersonationMsg(byte[] message) { impersonationMsg = message; }
}
