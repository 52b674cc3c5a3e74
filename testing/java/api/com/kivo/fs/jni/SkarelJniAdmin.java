package com.kivo.fs.jni;

/** Makes streams and topics, and asks about them. Byte arrays are serialized messages. */
public class SkarelJniAdmin {
  public native long OpenAdmin(KivoUserInfo user);
  public native void CloseAdmin(long admin);
  public native int CreateStream(long admin, String stream, byte[] descriptor, KivoUserInfo user);
  public native int CreateTopic(long admin, String topic, int partitions, int timestampType);
  public native int CreateTopicWithDefaultFeeds(long admin, String topic, int timestampType);
  public native int EditTopic(long admin, String topic, int partitions, int timestampType);
  public native int DeleteTopic(long admin, String topic);
  public native int CompactTopic(long admin, String topic);
  public native byte[] StatFeedsOnTablet(long admin, String stream, int cid, int cinum, int uniq,
      ErrorValue error, KivoUserInfo user);
  public native byte[] StatTopicFeed(long admin, String topic, int partition, boolean headOnly, ErrorValue error);
  public native byte[] GetTopicMetaEntry(long admin, String topic, ErrorValue error);
}
