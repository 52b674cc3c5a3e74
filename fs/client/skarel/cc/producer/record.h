// One message on its way from the caller to a stream.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "fs/client/skarel/cc/magic.h"
#include "fs/client/skarel/cc/topic_feed.h"

namespace kivo::fs {

class ProducerRecordBatch;
class ProducerRecordCommon;

// Comes once for each record that was accepted, on a thread of the write queue; the offset is -1
// after an error. It may send, and destroy the record, but neither flush nor close a producer.
using ProducerCallback = void (*)(int32_t err, ProducerRecordCommon* record, int partition,
                                  int64_t offset, void* ctx);

// Whom a record is answered to, and its link in a batch.
struct RecordCallbackCtx {
  ProducerRecordCommon* record_ = nullptr;
  ProducerCallback cb_ = nullptr;
  void* ctx_ = nullptr;
  RecordCallbackCtx* previous_ = nullptr;
};

// What became of the row of one batch.
struct BatchResult {
  const ProducerRecordBatch* batch = nullptr;
  int err = 0;
  int64_t firstOffset = -1;
  int64_t serverTime = -1;  // that the row was given; -1 if the server did not say
};

// It stays, with all that it points to, unchanged from Send until its callback.
class ProducerRecordCommon : public SkarelMagic {
 public:
  ProducerRecordCommon() : SkarelMagic(SKAREL_PRODUCER_RECORD_MAGIC) {}

  // A record has either a handle, or just a name and a partition.
  virtual const SkarelTopicFeed* topicFeed() const { return nullptr; }
  virtual StringRef topicFullName() const = 0;
  virtual int32_t topicFeedID() const = 0;  // -1: by the key, and without one by turns

  virtual int64_t timestamp() const = 0;  // -1: none
  virtual StringRef key() const = 0;
  virtual StringRef value() const = 0;
  virtual int32_t numHeaders() const { return 0; }
  virtual StringRef headerKey(int32_t) const { return {}; }  // never empty
  virtual StringRef headerVal(int32_t) const { return {}; }

  // It retires the id of an idempotent producer.
  virtual bool isProducerExpiryMsg() const { return false; }
  // Such a record needs a callback, and its value is limited by "message.max.bytes".
  virtual bool isFromC() const { return false; }

  // Answers all records of one put, in order. It is called on the first, and all are of its class.
  virtual void DoCallbacks(std::span<const BatchResult> results, int partition) = 0;

  RecordCallbackCtx* cbCtx() { return &cbCtx_; }

 private:
  RecordCallbackCtx cbCtx_;
};

// Borrows the handle and the bytes.
class ProducerRecordC : public ProducerRecordCommon {
 public:
  ProducerRecordC(const SkarelTopicFeed* feed, StringRef key, StringRef value,
                  int64_t timestamp = -1, bool isProducerExpiryMsg = false)
      : feed_(feed),
        key_(key),
        value_(value),
        timestamp_(timestamp),
        isProducerExpiryMsg_(isProducerExpiryMsg) {}

  const SkarelTopicFeed* topicFeed() const override { return feed_; }
  StringRef topicFullName() const override { return feed_ ? feed_->topicFullName() : ""; }
  int32_t topicFeedID() const override { return feed_ ? feed_->topicFeedID() : -1; }
  int64_t timestamp() const override { return timestamp_; }
  StringRef key() const override { return key_; }
  StringRef value() const override { return value_; }
  bool isProducerExpiryMsg() const override { return isProducerExpiryMsg_; }
  bool isFromC() const override { return true; }
  void DoCallbacks(std::span<const BatchResult> results, int partition) override;

  // For the sender to set; false if it was set already. It is clear when the callback comes.
  bool MarkAsInUse() { return !inUse_.exchange(true); }
  void ResetInUse() { inUse_.store(false, std::memory_order_release); }
  bool inUse() const { return inUse_; }

  // Clears the mark and calls back. From then on the record is its owner's.
  virtual void Answer(int32_t err, int partition, int64_t offset);

 private:
  const SkarelTopicFeed* const feed_;
  const StringRef key_;
  const StringRef value_;
  const int64_t timestamp_;
  const bool isProducerExpiryMsg_;
  std::atomic<bool> inUse_ = false;
};

}  // namespace kivo::fs
