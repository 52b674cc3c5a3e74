// What one poll returns: an entry for each partition that had messages or an error, and one buffer
// with all their bytes. A set holds nothing of its consumer, so it may outlive that. One thread
// fills it; after that any may read it.
//
//   auto* set = OneMessageListenerResultSet::New(listener.config());
//   int err = listener.Poll(set, timeoutMs);
//   const auto records = set->EncodeCResultSet();
//   if (records.empty()) set->Release();  // else each record's parentResultSet()->DecRefCount()
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "fs/client/skarel/cc/config.h"
#include "fs/client/skarel/cc/listener/callbacks.h"

namespace kivo::fs {

class ListenerResultSet;
struct StreamsRecordHeaders;

// The offset of the record that tells the end of a partition, and of a producer that is not named.
inline constexpr int32_t kSkarelInvalidOffset = -1001;

// A message on its way into a set. All of it is borrowed.
struct FetchedMessage {
  StringRef key = {};
  StringRef value = {};
  StringRef producer = {};
  int64_t seq = 0;
  int64_t timestamp = 0;
  int32_t timestampType = 0;
  const StreamsRecordHeaders* headers = nullptr;
  int64_t enclRowOffset = 0;  // of the stored row that holds it
  int32_t enclRowNumMsgs = 0;
};

// Bytes of a set's buffer. None are at offset 0.
struct BufferRange {
  int32_t offset = 0;
  uint32_t size = 0;
};

struct MessageHeaderInfo {
  BufferRange key;
  BufferRange value;
};

struct MessageInfo {
  BufferRange key;
  BufferRange value;
  BufferRange producer;
  int64_t seq;
  int64_t timestamp;
  int64_t enclRowOffset;
  int32_t enclRowNumMsgs;
  int32_t timestampType;
  uint32_t firstHeader;  // among those of the set
  uint32_t numHeaders;
};

// One partition's part of a poll: the record of the C interface.
class ListenerResultSetFeed final : public SkarelMagic {
 public:
  ListenerResultSetFeed(ListenerResultSet* parent, FeedName feed)
      : SkarelMagic(SKAREL_CONSUMER_RECORD_MAGIC), parent_(parent), feed_(std::move(feed)) {}

  ListenerResultSet* parentResultSet() const { return parent_; }
  const SkarelTopicFeed* topicFeed() const { return feed_.get(); }
  // An errno value, or 0. There may be messages all the same.
  int32_t error() const { return error_; }
  void set_error(int32_t error);  // counts as a message

  uint32_t getMessageCount() const { return msgList().size(); }
  std::span<const MessageInfo> msgList() const {
    return only_ ? std::span(&*only_, 1) : std::span(msgList_);
  }
  size_t numMsgBytes() const { return numMsgBytes_; }  // of keys, values and headers

  // They point into the set. What is empty, or beyond the count, has a null pointer. A zero byte
  // follows the producer's name.
  StringRef GetMsgKey(uint32_t index) const { return Bytes(index, &MessageInfo::key); }
  StringRef GetMsgValue(uint32_t index) const { return Bytes(index, &MessageInfo::value); }
  StringRef GetMsgProducer(uint32_t index) const { return Bytes(index, &MessageInfo::producer); }
  // Beyond the count: 0, and no time of the type CreateTime.
  int64_t GetMsgOffset(uint32_t index) const;
  int64_t GetMsgTimestamp(uint32_t index, int32_t* type = nullptr) const;
  int64_t GetMsgEnclRowOffset(uint32_t index) const;
  int32_t GetMsgEnclRowNumMsgs(uint32_t index) const;

 private:
  friend class ListenerResultSet;

  const MessageInfo* Message(uint32_t index) const {
    return index < getMessageCount() ? &msgList()[index] : nullptr;
  }
  StringRef Bytes(uint32_t index, BufferRange MessageInfo::* part) const;
  bool IsReportable() const { return error_ != 0 || getMessageCount() > 0; }

  ListenerResultSet* const parent_;
  const FeedName feed_;
  int32_t error_ = 0;
  size_t numMsgBytes_ = 0;
  std::optional<MessageInfo> only_;  // in a set for one message
  std::vector<MessageInfo> msgList_;
};

class ListenerResultSet {
 public:
  // With the limits of these settings. Made by `new` if it is to end by DecRefCount or Release.
  explicit ListenerResultSet(const SkarelConfig& config) { SetLimits(config); }
  ListenerResultSet(const ListenerResultSet&) = delete;
  virtual ~ListenerResultSet() = default;

  // Readies it for another poll, and keeps its memory.
  void Clear();

  // ==== Filling

  ListenerResultSetFeed* LookupOrCreateFeed(const FeedName& feed);
  // ENOSPC when it does not fit: into the partition's share, or into the set, which is full() then.
  // The first message is not refused for its size.
  [[nodiscard]] int AddMessage(ListenerResultSetFeed* entry, const FetchedMessage& message);
  void SetFull() { exceededMaxBufSize_ = true; }  // ends the poll that fills it
  bool full() const { return exceededMaxBufSize_ || HasExceededFetchMaxMsgs(); }
  bool HasExceededFetchMaxMsgs() const {
    return fetchMaxMsgs_ != -1 && totalMsgCount_ >= fetchMaxMsgs_;
  }
  bool ShouldWaitForMoreRows(bool fetchMaxWaitExceeded) const;

  // ==== Reading

  bool empty() const { return totalMsgCount_ == 0; }  // of messages and errors
  int32_t numMessages() const { return numMessages_; }
  int32_t ByteSize(int32_t* outNumMsgs = nullptr) const;  // of keys and values
  StringRef bytes(BufferRange range) const {
    return range.size > 0 ? StringRef(buf_.get() + range.offset, range.size) : StringRef();
  }
  std::span<const MessageHeaderInfo> headers(const MessageInfo& message) const {
    return std::span(headers_).subspan(message.firstHeader, message.numHeaders);
  }
  // Those that have a message or an error. The array is the set's.
  std::span<ListenerResultSetFeed*> entries();

  // The same, and each of them holds the set from then on. Once for each poll.
  std::span<ListenerResultSetFeed*> EncodeCResultSet();
  void IncRefCount() { refCount_.fetch_add(1, std::memory_order_relaxed); }
  void DecRefCount();  // the last one is Release
  virtual void Release() { delete this; }

  // For each entry: length and offset of the stream's name, the same of the topic's, partition,
  // error, number of messages. Behind it for each message: offset, time, type of time, length and
  // offset of key, value and producer, number of headers. Behind that for each header: length and
  // offset of key and value. Offsets count in the bytes, which are the set's. Once for each poll.
  struct JniArrays {
    std::vector<int64_t> longData;
    StringRef byteData;
  };
  JniArrays EncodeJniResultSet();

 protected:
  void SetLimits(const SkarelConfig& config);

  bool isOneMessage_ = false;
  size_t maxBufSz_ = 0;

 private:
  friend class ListenerResultSetFeed;

  bool Fits(size_t dataBytes, size_t headerBytes) const;
  BufferRange AddBytesToBuffer(StringRef input);
  BufferRange AddProducer(StringRef producer);

  size_t fetchMinBytes_ = 0;
  size_t fetchPartitionSize_ = 0;
  size_t fetchSize_ = 0;
  int32_t fetchMaxMsgs_ = -1;

  std::unique_ptr<char[]> buf_;
  size_t curBufOff_ = 0;
  BufferRange curProducer_;
  std::vector<MessageHeaderInfo> headers_;
  int32_t numMessages_ = 0;
  int32_t totalMsgCount_ = 0;  // and errors
  bool exceededMaxBufSize_ = false;

  std::optional<ListenerResultSetFeed> onlyFeed_;  // in a set for one message
  FeedMap<ListenerResultSetFeed> feedToMessages_;
  std::vector<ListenerResultSetFeed*> reportable_;
  std::atomic<int32_t> refCount_ = 0;
};

// Takes one message or error, without the producer's name. A released set serves a later poll.
class OneMessageListenerResultSet final : public ListenerResultSet {
 public:
  static OneMessageListenerResultSet* New(const SkarelConfig& config);
  void Release() override;

 private:
  explicit OneMessageListenerResultSet(const SkarelConfig& config);
};

}  // namespace kivo::fs
