package com.kivo.fs.jni;

import java.nio.ByteBuffer;

/** The rows of a table that KivoClient has opened. Only 0 is success: codes come with either sign. */
public class KivoTableTools {
  // The table
  public static native byte[] GetSchema(long clntPtr, long filePtr, long version);
  public static native long GetLastUpdateTime(long filePtr);
  public static native String GetColumnFamilyName(long clntPtr, long filePtr, int id,
      ErrorValue errorValue);
  public static native int GetColumnFamilyId(long clntPtr, long filePtr, String cfname,
      ErrorValue errorValue);

  // Puts and deletes
  public static native int PutOrDeleteRPC(long clntPtr, long filePtr, KivoPut[] puts,
      boolean shouldBlock, boolean shouldFlush, boolean isRowMut, KivoUserInfo userInfo);
  public static native int FlushPuts(long clntPtr, long filePtr);

  // Changes that depend on what a row holds
  public static native int AppendRPC(long clntPtr, long filePtr, KivoPut put, boolean needResult,
      boolean shouldFlush, KivoUserInfo userInfo);
  public static native int IncrementRPC(long clntPtr, long filePtr, KivoIncrement increment,
      boolean shouldFlush, KivoUserInfo userInfo);
  public static native int CheckAndPutOrDeleteRPC(long clntPtr, long filePtr, byte[] key,
      boolean useCf, int familyid, byte[] column, byte[] value, KivoPut put, boolean shouldFlush,
      KivoUserInfo userInfo);
  public static native int UpdateAndGetRPC(long clntPtr, long filePtr, byte[] key, boolean useCf,
      boolean checkForNonExist, KivoRowConstraint checkConstraint, byte[] filter, KivoPut[] puts,
      boolean shouldFlush, KivoUserInfo userInfo);

  // The same for documents
  public static native int CheckAndReplaceOrDeleteRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] records, int[] familyIds, byte[] rowConstraint, ByteBuffer condition,
      boolean shouldFlush, boolean isDelete, KivoUpdateAndGet outcome, KivoUserInfo userInfo);
  public static native int CheckAndMutateRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] mutations, int[] familyIds, byte[] rowConstraint, ByteBuffer condition,
      boolean shouldFlush, KivoUpdateAndGet outcome, KivoUserInfo userInfo);
  public static native int UpdateRecordRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] mutations, int[] familyIds, byte[] rowConstraint, boolean shouldFlush,
      KivoUpdateAndGet outcome, KivoUserInfo userInfo);

  // Reading
  public static native int GetRPC(long clntPtr, long filePtr, KivoGet[] gets, boolean shouldFlush,
      boolean doMultiGet, KivoUserInfo userInfo);
  public static native int FreeArena(long clntPtr, long filePtr, long arenaPtr);
  public static native long GetScanner(long clntPtr, long filePtr, KivoScan scan,
      KivoUserInfo userInfo);
  public static native int ScanNext(long clntPtr, long filePtr, long scannerPtr, int numRows,
      KivoResult[] results, KivoUserInfo userInfo);
  public static native int ScannerClose(long clntPtr, long filePtr, long scannerPtr);

  // Waiting for indexes
  public static native boolean HasSecondaryIndex(long clntPtr, long filePtr);
  public static native int CreateJNISyncStateTracker(long clntPtr, long filePtr,
      IndexSyncStateTracker tracker, byte[][] startKeys, byte[][] endKeys, long maxTs);
  public static native int CheckIndexSyncState(IndexSyncStateTracker tracker, long jniPtr);
  public static native int ReleaseJNISyncStateTracker(long jniPtr);

  // Bulk loads
  public static native long GetBulkLoader(long clntPtr, long filePtr, byte[] tableUuidForPuts,
      KivoUserInfo userInfo);
  public static native int BulkLoaderAppend(long clntPtr, long filePtr, long bulkLoaderPtr,
      KivoPut[] puts, KivoUserInfo userInfo);
  public static native int BulkLoaderAppendEncoded(long clntPtr, long filePtr, long bulkLoaderPtr,
      EncodedRow[] rows);
  public static native int BulkLoaderClose(long clntPtr, long filePtr, long bulkLoaderPtr);
}
