package com.kivo.fs.jni;

/** Remote procedure calls, made and served. */
public class RpcNative {
  // Starting
  public static native int init(int port, String clusterName);
  public static native int initServer(int serverIdx, int port, String clusterName);
  public static native int initAndExport(int port, String clusterName, int[] programIds);
  public static native int initAndExportServer(String processName, int serverIdx, int port,
      String clusterName, int[] programIds, long ipStatsAddr, int ipStatsMemSize);

  // Calling
  public static native long createBindingFor(byte[] ipaddr, int port, String clusterName,
      int keyType);
  public static native long createBindingOnServerFor(byte[] ipaddr, int port, String clusterName,
      int keyType, int serverIdx);
  public static native long createBindingFor2(byte[] ipaddr, int port, String clusterName,
      int keyType, int flags);
  public static native long createBindingForIps(byte[][] ipaddrs, int port, String clusterName,
      int keyType);
  public static native long createBindingForIps2(byte[][] ipaddrs, int port, String clusterName,
      int keyType, int flags);
  public static native long createBindingForIpsWithSrcPort(byte[][] ipaddrs, int port, int srcPort,
      String clusterName, int keyType);
  public static native long createBindingForIpsWithSrcPort2(byte[][] ipaddrs, int port, int srcPort,
      String clusterName, int keyType, int flags);
  public static native long getIpPortFromBinding(long binding);
  public static native byte[] sendRequest(long binding, int progId, int procId, byte[] req);
  public static native void doNotTimeout(long binding);
  public static native void setAllowImpersonation(long binding);
  public static native void closeBinding(long binding);

  // Serving
  public static native void registerProgramId(int programId, int serverIdx);
  public static native byte[] waitForRequest(RequestHolder holder, int serverIdx);
  public static native void sendReply(long binding, long context, byte[] reply);
  public static native void sendReplyAsync(long binding, long context, byte[] reply,
      boolean replyWithEBusy);
  public static native void rejectCall(long binding, long context);
  public static native byte[] getTicketFromContext(long binding);

  // Statistics
  public static native int initializeRpcQelt(long shmAddr);
  public static native int getIPStatSize();
  public static native void copyRpcSlabInfo();
  public static native void shrinkSlabs();
}
