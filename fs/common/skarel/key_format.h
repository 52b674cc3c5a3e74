// The row keys of a stream's table. They are stored, so every byte is fixed. Behind a first byte 3:
//
//   message      p PPP t TOPIC : UUUUUUUU SSSSSSSSSSSSSSSS [count]
//   index        p PPP t TOPIC : UUUUUUUU KEY : OOOOOOOOOOOOOOOO F
//   topic        T TOPIC
//   compaction   L t TOPIC : UUUUUUUU
//   assignment   a t TOPIC : UUUUUUUU G GROUP
//   cursor       c t TOPIC : UUUUUUUU p PPP G GROUP
//
// P is the partition ("feed"), U tells topics of one name apart ("uniq"), S and O are offsets: all
// in lower-case hexadecimal digits. A message key up to U is its "sequence prefix".
#pragma once

#include <cstdint>
#include <string>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FidMsg;
class LogCompactionEventMsgVal;

enum SkarelMsgKeyType { SKAREL_MSG_KEY_INFINITY, SKAREL_MSG_KEY_SEQNUM, SKAREL_MSG_KEY_INVALID };

// Decoders take any bytes. What they give are views of the key, and any output may be null.
struct SkarelKeyFormat {
  static constexpr int64_t kInfinity = INT64_MAX;

  // ---- Messages

  // `appendByte` adds two zero bytes, in whose place a server of the new layout stores the count.
  static std::string EncodeMsgKey(StringRef topic, int feedId, int topicUniq, int64_t seq,
                                  bool appendByte);
  // The infinity key: above all messages of the partition, and that under which they are put.
  static std::string EncodeMsgKey(StringRef topic, int feedId, int topicUniq,
                                  bool appendByte = false) {
    return EncodeMsgKey(topic, feedId, topicUniq, kInfinity, appendByte);
  }
  static std::string EncodeMsgKey(StringRef, int, int, int64_t) = delete;  // would be a flag
  // Both are empty for a key or prefix that is none.
  static std::string GetNextMsgKey(StringRef key, int incNumSeq);
  static std::string GetInfinityKeyFromSeqPrefix(StringRef seqPrefix);
  // What all keys of a partition start with, whatever the topic.
  static std::string EncodeFeedId(int feedId);

  static bool DecodeHexString(StringRef text, unsigned width, int64_t* value);
  static bool DecodeFeedId(StringRef key, int* feedId);
  static bool DecodeSeqPrefix(StringRef key, StringRef* topic, int* feedId, int* topicUniq,
                              StringRef* seqPrefix);
  static SkarelMsgKeyType DecodeMsgKey(StringRef key, StringRef* topic, int* feedId, int* topicUniq,
                                       StringRef* seqPrefix, int64_t* seq);

  // ---- The count of a row's messages, below 2^28

  // Writes up to eight characters, and returns how many.
  static int EncodeMsgCount(uint32_t count, char* out);
  static int EncodeGetNumBytes(uint32_t count);
  static int64_t DecodeMsgCount(StringRef key);  // 0 when it has none
  // False without `seqPrefix` or `count`. A key without a count leaves it as it is.
  static bool DecodeSeqPrefixAndMsgCount(StringRef key, StringRef* topic, int* feedId,
                                         int* topicUniq, StringRef* seqPrefix, uint32_t* count);
  // Whether a message key has the room for a count.
  static bool VerifyBytesForMsgCountKey(StringRef key);

  // ---- Topics, groups and producers

  // With `isRegex` a pattern for such keys, of a pattern for names.
  static std::string EncodeTopicMetaKey(StringRef topic, bool isRegex = false);
  static std::string EncodeTopicLcKey(StringRef topic, int topicUniq);
  static std::string EncodeTopicAssignKey(StringRef topic, int topicUniq, StringRef groupId);
  static std::string EncodeListenerCommitOffsetKey(StringRef topic, int topicUniq, int feedId,
                                                   StringRef groupId);
  static std::string EncodeIdempotentProducerKey();

  // The range of all rows of a kind, without its end.
  static void EncodeTopicMetaBoundaries(std::string* start, std::string* end);
  static void EncodeTopicLcBoundaries(std::string* start, std::string* end);
  static void EncodeTopicAssignBoundaries(std::string* start, std::string* end);

  static bool DecodeTopicMetaKey(StringRef key, StringRef* topic);
  static bool DecodeTopicLcKey(StringRef key, StringRef* topic, StringRef* uniqText);
  static bool DecodeTopicAssignKey(StringRef key, StringRef* topic, StringRef* uniqText,
                                   StringRef* groupId);

  // ---- Compaction

  static std::string EncodeIndexRowKey(int feedId, StringRef topic, int topicUniq, StringRef msgKey,
                                       int64_t offset, bool isTombstone);
  static void EncodeIndexRowKeyBoundaries(int feedId, StringRef topic, int topicUniq,
                                          std::string* start, std::string* end);
  // False for a key that is too short. An offset that is no number leaves its output as it is.
  static bool DecodeIndexMsgKeyAndOffset(StringRef key, StringRef topic, StringRef* msgKey,
                                         int64_t* offset, bool* isTombstone);
  // The sequence prefix, without a look at the first six bytes or the digits.
  static bool DecodeKeyIndexPrefixNoAlloc(StringRef key, StringRef* prefix);

  static std::string EncodeEventMsgKey(const FidMsg& fid);
  static FidMsg DecodeEventMsgKey(StringRef text);  // what is missing is 0
  static std::string EncodeEventMsgValue(const LogCompactionEventMsgVal& event);
  static std::string EncodeTopicKeyFromTopicNameAndUniq(StringRef topic, int topicUniq);
};

}  // namespace kivo::fs
