package com.kivo.fs.jni;

/** The files of a cluster. */
public class KivoClient {
  // Clients and users
  public native long OpenClient2(String cluster, byte[][] ipaddrs, int[] ports,
      long[] numIpsPerDiva, String auth, boolean dontCache, ClientSettings settings,
      String buildVersion, String patchVersion, boolean bailOutOnLibMismatch,
      ErrorValue errorValue);
  public native void CloseClient(long clntPtr);
  public native void forceLocalResolution(long clntPtr);
  public static native int initSpoofedUser(String spoofedUser, int spoofedUid, String spoofedGroup,
      int spoofedGid);
  public static native void cleanup();
  public static native int getNumRAPages();
  public static native int getNumAvailRAPages();
  public native int GetUserInfo(long clntPtr, KivoUserInfo userInfo);

  // Opening and making files
  public native InodeAttributes open(long clntPtr, String path, int readWrite,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native InodeAttributes openFid(long clntPtr, String pfidname, String filename,
      byte[][] ips, int[] ports, ErrorValue errorValue, KivoUserInfo userInfo);
  public native InodeAttributes openFidWithParams(long clntPtr, String fidname, byte[][] ips,
      int[] ports, long chunkSize, long fileSize, ErrorValue errorValue, KivoUserInfo userInfo);
  public native long create(long clntPtr, String path, int mask, int mode, boolean create,
      boolean append, boolean overwrite, short replication, long blockSize, boolean createParent,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native long createFid(long clntPtr, String pfidname, String filename, int mask, int mode,
      long chunkSize, ErrorValue errorValue, KivoUserInfo userInfo);
  public native long createFid2(long clntPtr, String pfidname, String filename, int mask, int mode,
      long chunkSize, boolean overwrite, ErrorValue errorValue, KivoUserInfo userInfo);

  // Tables, which closeFile closes
  public native long opentable(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native long opentablewithfid(long clntPtr, String indexFid, ErrorValue errorValue,
      KivoUserInfo userInfo);

  // Open files
  public static native int readRPC(long clntPtr, long filePtr, Page[] pages,
      long intendReadTillOffset, SecondaryFid sFid, String pFidStr, byte[][] ips, int[] ports,
      String file, ErrorValue errorValue, InodeAttributes iattr, KivoUserInfo userInfo);
  public static native int writeRPC(long clntPtr, long filePtr, Page[] pages, long flushToPos,
      boolean flushToServer, KivoUserInfo userInfo);
  public static native int flushJniBuffers(long clntPtr, long filePtr, long flushToPos);
  public static native int adviseFile(long clntPtr, long filePtr, int type, long offset, long count,
      KivoUserInfo userInfo);
  public static native long getAttrs(long clntPtr, long filePtr, InodeAttributes inoAttr);
  public static native int closeFile(long clntPtr, long filePtr, boolean doflush);

  // Names
  public native int mkdirs(long clntPtr, String path, int mask, int mode, boolean compress,
      long chunkSize, ErrorValue errorValue, boolean needFid, boolean createParent,
      KivoUserInfo userInfo);
  public native String mkdirsFid(long clntPtr, String pfidname, String dirname, int mask, int mode,
      boolean compress, long chunkSize, ErrorValue errorValue, KivoUserInfo userInfo);
  public native int remove(long clntPtr, String path, boolean recursive, boolean batched,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native int removeFid(long clntPtr, String pfidname, String dirname, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native int rename(long clntPtr, String src, String dst, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native void createHardlink(long clntPtr, String src, String dst, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native void createSymlink(long clntPtr, String target, String src, boolean createParent,
      int mask, int mode, long chunkSize, ErrorValue errorValue, KivoUserInfo userInfo);
  public native String readlink(long clntPtr, String path, ErrorValue errorValue);
  public native int NewFidPath(long clntPtr, String user, int cid, int cinum, int uniq,
      KivoUserInfo userInfo, String path, boolean forceUpdate);
  public native String getPathFromFid(long clntPtr, String user, int cid, int cinum, int uniq,
      KivoUserInfo userInfo, boolean useCache, boolean skipFSCall);

  // Attributes and listings
  public native JNIFileStatus getattr(long clntPtr, String path, boolean needSlashKivo,
      String authority, ErrorValue errorValue, KivoUserInfo userInfo);
  public native int setattr(long clntPtr, String path, int mask, String user, String group,
      long mtime, long atime, int mode, short replication, boolean canCompress,
      String compressionName, long chunkSize, boolean wireSecurityEnabled, boolean audit,
      boolean diskFlushEnabled, ErrorValue errorValue, KivoUserInfo userInfo);
  public native int truncate(long clntPtr, String path, long newsize, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native JNIFileStatus[] readdirplus(long clntPtr, String path, boolean showVols,
      boolean needSlashKivo, boolean showHidden, String authority, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native JNIFileStatus[] readdirlite(long clntPtr, String path, int cid, int cinum, int uniq,
      int count, long cookie, boolean showHidden, String authority, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native int listdirlite(long clntPtr, String path, String authority, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native KivoFileCount fileCount(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);

  // Places
  public native JNIFsStatus getStatus(long clntPtr);
  public native JNIBlockLocation[] getBlockInfo(long clntPtr, String path, long start, long len,
      boolean usePrimaryFid, boolean needDiskBlocks, boolean fullBlockInfo, ErrorValue errorValue);
  public native String getVolName(long clntPtr, int volId, KivoUserInfo userInfo);
  public native String getVolNameCached(long clntPtr, int volId, KivoUserInfo userInfo);
  public static native String getZkConnectString(long clntPtr, boolean cached);
  public static native IPPort[] getGatewayIps(long clntPtr, String file, String dstCluster,
      boolean skipCache, GatewaySource source, ErrorValue errorValue, KivoUserInfo userInfo);
  public static native long[] getFidServers(long clntPtr, int cid);
}
