package com.kivo.kvstore;

/** Key-value stores below the root directory of one container. */
public class KvStoreClient {
  public native long OpenClientWithCid(String cluster, int rootCid, byte[] locData, int divaPort,
      int numRpcThreads, String coreSiteXmlPath);
  public native void CloseClient(long clntPtr);
  public native void setNoDelete(long clntPtr, int cid, boolean val);
  public native void setLogLevel(String logLevel);
  public native byte[] lookup(long clntPtr, String path);
  public native int gettype(long clntPtr, byte[] fid);
  public native int getfiletype(long clntPtr, byte[] fid);
  public native int createdirs(long cptr, String path, int mode);
  public native int create(long cptr, String path, int mode, int keytype);
  public native int remove(long clntPtr, String path);
  public native int rename(long clntPtr, String src, String dst);
}
