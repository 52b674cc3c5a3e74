package com.kivo.security;

/** Encryption, tickets and keys. */
public class JNISecurity {
  public static class MutableErr {
    public int value;

    public void SetValue(int value) { this.value = value; }
  }

  // Options of clusters
  public static native int Initialize();
  public static native boolean IsParsingDone();
  public static native void SetParsingDone();
  public static native int SetClusterOption(String cluster, String key, String value);
  public static native String GetClusterOption(String cluster, String key);
  public static native boolean IsSecurityEnabled(String cluster);
  public static native boolean IsKerberosEnabled(String cluster);
  public static native boolean IsReplayDetectionDisabled(String cluster);
  public static native int GetDivaHttpsPort(String cluster);
  public static native String GetDivaPrincipal(String cluster);

  // Bytes
  public static native long GenerateRandomNumber();
  public static native void GenerateRandomBlock(byte[] block);
  public static native int GetEncryptedSize(int plainTextSize);
  public static native int GetDecryptedSize(int cipherTextSize);
  public static native byte[] Encrypt(byte[] key, byte[] data, MutableErr errobj);
  public static native byte[] Decrypt(byte[] key, byte[] data, MutableErr errobj);
  public static native byte[] GetHash(int hashType, byte[] data);
  public static native byte[] EncodeDataForWritingToKeyFile(byte[] data, MutableErr errobj);
  public static native byte[] DecodeDataFromKeyFile(byte[] text, MutableErr errobj);

  // Tickets
  public static native byte[] GenerateTicketAndKeyInternal(int keyType, String userName, int uid,
      int[] gids, int[] rids, long expiryTime, long maxRenewableTimeSec, boolean isExternal,
      boolean canUserImpersonate, boolean canUserGenerateTicket, boolean isTenant, byte[][] ipaddrs,
      int[] impersonatedUids, int[] impersonatedGids, boolean isTempTicket, long clusterOpsMask,
      MutableErr errobj);
  public static native byte[] GenerateTicketAndKeyUsingServerKeyInternal(int keyType, byte[] key,
      String userName, int uid, int[] gids, long expiryTime, long maxRenewableTimeSec,
      boolean isExternal, long clusterOpsMask, MutableErr errobj);
  public static native byte[] CloneAndGenerateTicket(int keyType, byte[] ticketAndKey,
      long expiryTime, long maxRenewableTimeSec, boolean isExternal, MutableErr errobj);
  public static native byte[] RenewTicketAndKeyInternal(int keyType, byte[] ticketAndKey,
      int[] gids, long expiryTime, MutableErr errobj);
  public static native byte[] DecryptTicketInternal(byte[] encryptedTicket, MutableErr errobj);
  public static native byte[] DecryptTicketInternal2(byte[] encryptedTicket, MutableErr errobj,
      int clientIp);
  public static native byte[] GetTicketAndKeyForClusterInternal(int keyType, String cluster,
      MutableErr errobj);
  public static native int SetTicketAndKeyInternal(int keyType, String cluster,
      byte[] ticketAndKey);
  public static native int UseClusterTicketAsServerTicketInternal();
  public static native int SetTicketAndKeyFileInternal(String ticketFile);
  public static native String GetUserTicketAndKeyFileLocation();

  // Server keys, and users who are refused
  public static native int SetKeyFileInternal(int keyType, String keyFile);
  public static native byte[] GetKeyInternal(int keyType, MutableErr errobj);
  public static native int SetKeyInternal(int keyType, byte[] key);
  public static native boolean IsHSMFeatureEnabled();
  public static native boolean DoesDareKeyExist();
  public static native byte[] GetKeyFromHSMInternal(boolean isDare, MutableErr errobj);
  public static native int PopulateServerKeyAndTicket(long[] bindings, String cluster);
  public static native void BlacklistAndCloseConnections(int[] uids, long[] blacklistTimes,
      boolean reinitBlacklist);
  public static native void RemoveFromBlacklist(int[] uids);
}
