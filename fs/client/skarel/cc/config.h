// The settings of a producer, a consumer or an administrator of streams.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "fs/client/skarel/cc/magic.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

enum AutoResetOffset : int32_t { RESET_NONE, RESET_LATEST_OFFSET, RESET_EARLIEST_OFFSET };
enum CDCOpenFormatType : int;

// Filled by one thread. Every client takes a copy.
class SkarelConfig : public SkarelMagic {
 public:
  static constexpr int32_t kMinRpcTimoutMs = 30'000;
  static constexpr int32_t kMaxMaxMessageSize = 1'000'000'000;

  SkarelConfig() : SkarelMagic(SKAREL_CONFIG_MAGIC) {}

  // Sets one by its key, such as "client.id". EINVAL changes nothing, and is mostly explained on
  // standard error.
  [[nodiscard]] int32_t SetConfigParam(const char* key, const char* value);
  void Print(FILE* out = stdout) const;

  // Its parsers. Numbers have no sign.
  [[nodiscard]] static int32_t GetBool(const char* value, bool* result);
  [[nodiscard]] static int32_t GetInt32(const char* value, int32_t* result);
  [[nodiscard]] static int32_t GetInt64(const char* value, int64_t* result);

  // ---- For all

  const std::string& clientId() const { return clientId_; }
  uint64_t clientIdNum() const;  // its hash
  void SetClientId(StringRef id) { clientId_ = id; }
  // These two count for the first client of a process.
  int32_t rpcTimeoutMs() const { return rpcTimeoutMs_; }
  void SetRpcTimeoutMs(int32_t millis) { rpcTimeoutMs_ = millis; }
  bool hardMount() const { return hardMount_; }
  void SetHardMount(bool is) { hardMount_ = is; }
  int64_t maxMetadataAgeMillis() const { return metadataMaxAgeMillis_; }
  void SetMetadataMaxAgeMillis(int64_t millis) { metadataMaxAgeMillis_ = millis; }

  // ---- For producers

  // Several puts of a partition may be on their way, and overtake each other.
  bool parallelFlushersPerPartition() const { return parallelFlushersPerPartition_; }
  void SetParallelFlushers(bool is) { parallelFlushersPerPartition_ = is; }
  bool isIdempotentProducer() const { return isIdempotentProducer_; }
  void SetIsIdempotentProducer(bool is) { isIdempotentProducer_ = is; }
  // Counts the keys, values and headers of unanswered records. Each record also takes some hundred
  // bytes that are not counted, so a pool of tiny ones holds far more than this.
  int64_t bufferMaxSize() const { return bufferMaxSize_; }
  void SetBufferMaxSize(int64_t bytes) { bufferMaxSize_ = bytes; }
  int64_t bufferMaxMillis() const { return bufferMaxMillis_; }
  void SetBufferMaxMillis(int64_t millis) { bufferMaxMillis_ = millis; }
  const std::string& producerDefaultStreamName() const { return producerDefaultStreamName_; }
  void SetProducerStream(StringRef path) { producerDefaultStreamName_ = path; }
  int32_t maxMessageSize() const { return maxMessageSize_; }
  void SetMaxMessageSize(int32_t bytes) { maxMessageSize_ = bytes; }

  // ---- For consumers

  const std::string& groupId() const { return groupId_; }
  void SetGroupId(StringRef id) { groupId_ = id; }
  bool autoCommitEnabled() const { return autoCommitEnabled_; }
  void SetAutoCommitEnabled(bool is) { autoCommitEnabled_ = is; }
  int64_t autoCommitIntervalMS() const { return autoCommitIntervalMS_; }
  void SetAutoCommitIntervalMillis(int64_t millis) { autoCommitIntervalMS_ = millis; }
  int32_t fetchMsgMaxBytesPerPartition() const { return fetchMsgMaxBytesPerPartition_; }
  void SetFetchMsgMaxBytesPerPartition(int32_t bytes) { fetchMsgMaxBytesPerPartition_ = bytes; }
  int32_t fetchMsgMaxBytes() const { return fetchMsgMaxBytes_; }
  void SetFetchMsgMaxBytes(int32_t bytes) { fetchMsgMaxBytes_ = bytes; }
  int32_t fetchMinBytes() const { return fetchMinBytes_; }
  void SetFetchMsgMinBytes(int32_t bytes) { fetchMinBytes_ = bytes; }
  int32_t fetchMaxWaitMs() const { return fetchMaxWaitMs_; }
  void SetFetchMaxWaitMs(int32_t millis) { fetchMaxWaitMs_ = millis; }
  // Where a partition without a committed offset is begun: "latest", "earliest" or "none".
  AutoResetOffset autoOffsetReset() const { return autoOffsetReset_; }
  [[nodiscard]] int32_t SetAutoOffsetReset(const char* word);
  const std::string& consumerDefaultStreamName() const { return consumerDefaultStreamName_; }
  void SetConsumerStream(StringRef path) { consumerDefaultStreamName_ = path; }
  // Milliseconds between two looks for subscribed topics that don't exist.
  int64_t unknownTopicsScanInterval() const {
    return metadataMaxAgeMillis_ < 100'000 ? 10'000 : metadataMaxAgeMillis_ / 10;
  }
  bool negativeOffsetOnEof() const { return negativeOffsetOnEof_; }
  void SetNegativeOffsetOnEof(bool is) { negativeOffsetOnEof_ = is; }
  int32_t maxPollRecords() const { return maxPollRecords_; }
  void SetMaxPollRecords(int32_t count) { maxPollRecords_ = count; }
  CDCOpenFormatType cdcOpenFormatType() const { return cdcOFType_; }
  void SetCDCOpenFormatType(int32_t type) { cdcOFType_ = static_cast<CDCOpenFormatType>(type); }

 private:
  struct Setting;

  std::string clientId_;
  int32_t rpcTimeoutMs_ = 300'000;
  bool hardMount_ = true;
  int64_t metadataMaxAgeMillis_ = 300'000;

  bool parallelFlushersPerPartition_ = true;
  bool isIdempotentProducer_ = false;
  int64_t bufferMaxSize_ = 32 << 20;
  int64_t bufferMaxMillis_ = 3000;
  std::string producerDefaultStreamName_;
  int32_t maxMessageSize_ = 1 << 20;

  std::string groupId_;
  bool autoCommitEnabled_ = true;
  int64_t autoCommitIntervalMS_ = 1000;
  int32_t fetchMsgMaxBytesPerPartition_ = 1 << 20;
  int32_t fetchMsgMaxBytes_ = 50 << 20;
  int32_t fetchMinBytes_ = 1;
  int32_t fetchMaxWaitMs_ = 500;
  AutoResetOffset autoOffsetReset_ = RESET_LATEST_OFFSET;
  std::string consumerDefaultStreamName_;
  bool negativeOffsetOnEof_ = false;
  int32_t maxPollRecords_ = -1;
  CDCOpenFormatType cdcOFType_ = {};  // COFT_NONE
};

}  // namespace kivo::fs
