package com.kivo.fs.jni;

/** The files of a cluster, and its administration. Wire messages travel serialized. */
public class KivoClient {
  // Clients and users
  // The versions are those of BuildVersion: without them the log has an error line.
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
  // The bytes read, their complement at the end of the file, or 2147483647 after a failure.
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

  // Tables and their families
  public native byte[] gettablebasicattrs(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] gettableattr(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native String createtable(long clntPtr, String path, String user, byte[] attr,
      byte[] aces, int mode, byte[][] splitKeys, boolean needServerInfo, int auditValue,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native void modifytableattr(long clntPtr, String path, byte[] attr, byte[] aces,
      boolean genUuid, int securityPolicyOp, ErrorValue errorValue, KivoUserInfo userInfo);
  public native void createcolumnfamily(long clntPtr, String path, String name, byte[] attr,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native void modifycolumnfamily(long clntPtr, String path, String name, byte[] attr,
      int securityPolicyOp, ErrorValue errorValue, KivoUserInfo userInfo);
  public native void deletecolumnfamily(long clntPtr, String path, String name,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] listcolumnfamily(long clntPtr, String path, boolean wantAces,
      boolean useCached, ErrorValue errorValue, KivoUserInfo userInfo);

  // Replicas and upstreams
  public native int addtablereplica(long clntPtr, String path, byte[] desc, byte[] autoSetupInfo,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native void edittablereplica(long clntPtr, String path, String cluster,
      String replicaPath, String topic, boolean allowAllCfs, byte[] desc, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native void removetablereplica(long clntPtr, String path, byte[] desc,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] listtablereplicas(long clntPtr, String path, boolean wantStats,
      boolean skipFieldsReadPermCheck, boolean refreshNow, boolean getSindexes,
      boolean getCompactInfo, ErrorValue errorValue, KivoUserInfo userInfo);
  public native void addtableupstream(long clntPtr, String path, byte[] desc,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native void removetableupstream(long clntPtr, String path, byte[] desc,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] listtableupstreams(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);

  // Tablets
  public native void splittableregion(long clntPtr, String fid, boolean ignoreRegionTooSmallError,
      ErrorValue errorValue);
  public native void packtableregion(long clntPtr, String fid, int comtype, ErrorValue errorValue);
  public native void mergetableregion(long clntPtr, String fid, ErrorValue errorValue);
  public native byte[] tabletstat(long clntPtr, String fid, ErrorValue errorValue);
  public native byte[] gettablets(long clntPtr, String path, byte[] startKey, byte[] endKey,
      boolean needSpaceUsage, boolean prefetchTabletMap, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] gettabletswithfid(long clntPtr, String fid, byte[] startKey, byte[] endKey,
      boolean needSpaceUsage, boolean prefetchTabletMap, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] getscanrangestats(long clntPtr, String path, String indexFid,
      byte[] startKey, byte[] endKey, ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] gettablestats(long clntPtr, String path, String indexFid,
      ErrorValue errorValue, KivoUserInfo userInfo);

  // Key-value stores
  public native byte[] scanKV(long clntPtr, String path, byte[] start, byte[] end, int maxKeys,
      boolean fromFsck, ErrorValue errorValue);
  public native byte[] scankvgivenfid(long clntPtr, byte[] fid, byte[] start, byte[] end,
      ErrorValue errorValue);
  public native byte[] lookupkv(long clntPtr, String path, byte[] key, ErrorValue errorValue);

  // Security policies and data masks. A recursive change stops at the volumes mounted below: each needs
  // a call of its own.
  public native int addsecuritypolicies(long clntPtr, String path, int[] ids, boolean recursive,
      KivoUserInfo userInfo);
  public native int setsecuritypolicies(long clntPtr, String path, int[] ids, boolean recursive,
      KivoUserInfo userInfo);
  public native int removesecuritypolicies(long clntPtr, String path, int[] ids, boolean recursive,
      KivoUserInfo userInfo);
  public native int printsecuritypolicies(long clntPtr, String path, boolean recursive,
      KivoUserInfo userInfo);
  public native int[] getsecuritypolicyids(long clntPtr, String names, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native String getsecuritypolicynames(long clntPtr, int[] ids, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native KivoSecurityPolicy[] getsecuritypolicyinfo(long clntPtr, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native KivoDataMask[] getalldatamasks(long clntPtr, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native KivoDataMask getdatamask(long clntPtr, String name, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native String getdatamasknamefromid(long clntPtr, int id, ErrorValue errorValue,
      KivoUserInfo userInfo);

  // Extended attributes and access control expressions
  public native int setxattr(long clntPtr, String path, String name, byte[] value,
      ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] getxattr(long clntPtr, String path, String name, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] listxattr(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native int removexattr(long clntPtr, String path, String name, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native int setace(long clntPtr, String path, byte[] aces, boolean isSet,
      String hintAcePath, ErrorValue errorValue, KivoUserInfo userInfo);
  public native byte[] getace(long clntPtr, String path, ErrorValue errorValue,
      KivoUserInfo userInfo, int serverIndex);
  public native int delace(long clntPtr, String path, ErrorValue errorValue, KivoUserInfo userInfo);
  public native int getuserpermission(long clntPtr, String path, int accessBits,
      ErrorValue errorValue, KivoUserInfo userInfo);

  // Volumes, containers, tiers and buckets
  public native int createVolLink(long clntPtr, String volume, String link, boolean writeable,
      boolean hidden, KivoUserInfo userInfo);
  public native int deleteVolLink(long clntPtr, String link, KivoUserInfo userInfo);
  public native int mountVolume(long clntPtr, String volume, String path, String user,
      KivoUserInfo userInfo, int mode);
  public native int unmountVolume(long clntPtr, String volume, String path, String user, int pCid,
      int pCinum, int pUniq, KivoUserInfo userInfo);
  public native int createSnapshot(long clntPtr, String volume, int volId, int rootCid,
      String snapshot, boolean mirrorSnapshot, long expirationTime, String user,
      KivoUserInfo userInfo);
  public native int createSnapshotLite(long clntPtr, String volume, int volId, int rootCid,
      String snapshot, boolean mirrorSnapshot, long expirationTime, String user,
      KivoUserInfo userInfo, long clusterOps);
  public native String getServerForCid(long clntPtr, int cid, ErrorValue errorValue);
  public native byte[] getContainerInfo(long clntPtr, int[] cids, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] fetchGNSClusters(long clntPtr);
  public native JNIFileTierStatus tierOp(long clntPtr, int op, String path, boolean verbose,
      boolean blocking, long shaHigh, long shaLow, long uniq, ErrorValue errorValue,
      KivoUserInfo userInfo);
  public native byte[] creates3bucket(long clntPtr, String parent, String bucket,
      ErrorValue errorValue, KivoUserInfo userInfo, String domain, int accountId, boolean worm,
      long ownerUid);
  public native byte[] removes3bucket(long clntPtr, String bucket, ErrorValue errorValue,
      KivoUserInfo userInfo, String domain);
}
