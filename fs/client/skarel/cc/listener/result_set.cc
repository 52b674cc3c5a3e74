/*
 * Gathers the messages of one poll in a single growing buffer and hands them out as C records or
 * as packed arrays for Java. AddMessage checks the limits, then copies the bytes in; entries keep
 * offsets and sizes, not pointers, because the buffer moves when it grows. Readers turn these
 * ranges into pointers once the filling is over. EncodeCResultSet counts one reference for each
 * record, and the DecRefCount that takes the last one calls Release, which puts a one-message set
 * into a spare place for New to find.
 */
#include "fs/client/skarel/cc/listener/result_set.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/skarel/cc/listener/message_row.h"
#include "fs/common/skarel/layout.h"

namespace kivo::fs {
namespace {

// A consumer that asks for no more than this at least gets about this much at most.
constexpr size_t kSmallPollBytes = 128 << 10;
// Offsets have 31 bits, and names are yet to follow.
constexpr size_t kMaxSetBytes = 0x7800'0000;

// Released sets for one message. Each thread has a place, which it may share with others.
struct alignas(64) Spare {
  std::atomic<OneMessageListenerResultSet*> set = nullptr;
};
// A place keeps at most one set, with a buffer of at most kSmallPollBytes, so these buffers come
// to 2 MiB at most.
Spare g_spares[16];

std::atomic<OneMessageListenerResultSet*>& MySpare() {
  static std::atomic<unsigned> numThreads = 0;
  // The seventeenth thread to come here gets place 0 again, so two threads may use one place at
  // once.
  thread_local const unsigned place = numThreads++ % std::size(g_spares);
  return g_spares[place].set;
}

}  // namespace

// ---- Entries

void ListenerResultSetFeed::set_error(int32_t error) {
  error_ = error;
  ++parent_->totalMsgCount_;
}

StringRef ListenerResultSetFeed::Bytes(uint32_t index, BufferRange MessageInfo::* part) const {
  const MessageInfo* message = Message(index);
  return message ? parent_->bytes(message->*part) : StringRef();
}

int64_t ListenerResultSetFeed::GetMsgOffset(uint32_t index) const {
  const MessageInfo* message = Message(index);
  return message ? message->seq : 0;
}

int64_t ListenerResultSetFeed::GetMsgTimestamp(uint32_t index, int32_t* type) const {
  const MessageInfo* message = Message(index);
  if (type) *type = message ? message->timestampType : CreateTime;
  return message ? message->timestamp : kSkarelNoTimestamp;
}

int64_t ListenerResultSetFeed::GetMsgEnclRowOffset(uint32_t index) const {
  const MessageInfo* message = Message(index);
  return message ? message->enclRowOffset : 0;
}

int32_t ListenerResultSetFeed::GetMsgEnclRowNumMsgs(uint32_t index) const {
  const MessageInfo* message = Message(index);
  return message ? message->enclRowNumMsgs : 0;
}

// ---- Filling

void ListenerResultSet::SetLimits(const SkarelConfig& config) {
  fetchMinBytes_ = static_cast<uint32_t>(config.fetchMinBytes());
  fetchPartitionSize_ = static_cast<uint32_t>(config.fetchMsgMaxBytesPerPartition());
  // The cast turns a negative setting into a huge one, which the cap brings down to 2013265920.
  // That leaves 134217728 bytes of the offset range for what Fits does not count, such as the
  // names EncodeJniResultSet appends.
  fetchSize_ = std::min<size_t>(static_cast<uint32_t>(config.fetchMsgMaxBytes()), kMaxSetBytes);
  fetchMaxMsgs_ = isOneMessage_ ? 1 : config.maxPollRecords();
}

void ListenerResultSet::Clear() {
  curBufOff_ = 0;
  // AddProducer compares new names with the bytes at this range, which the next poll overwrites,
  // so the range must not survive.
  curProducer_ = {};
  headers_.clear();
  numMessages_ = totalMsgCount_ = 0;
  exceededMaxBufSize_ = false;
  onlyFeed_.reset();
  if (!isOneMessage_) feedToMessages_.clear();
  reportable_.clear();
}

ListenerResultSetFeed* ListenerResultSet::LookupOrCreateFeed(const FeedName& feed) {
  if (!isOneMessage_) return &feedToMessages_.try_emplace(feed.get(), this, feed).first->second;
  // An entry with nothing to report gives way to the partition asked for. After that it is
  // returned whatever the partition, and AddMessage refuses because the count has reached 1.
  if (!onlyFeed_ || !onlyFeed_->IsReportable()) onlyFeed_.emplace(this, feed);
  return &*onlyFeed_;
}

BufferRange ListenerResultSet::AddBytesToBuffer(StringRef input) {
  if (input.empty()) return {};
  if (curBufOff_ + input.size() > maxBufSz_) {
    // Room beyond a small poll for names and headers, so that one allocation of 135168 bytes often
    // does; the next step is 270336.
    const size_t atFirst = isOneMessage_ ? 2048 : kSmallPollBytes + 4096;
    maxBufSz_ = std::max({curBufOff_ + input.size(), 2 * maxBufSz_, atFirst});
    auto larger = std::make_unique_for_overwrite<char[]>(maxBufSz_);
    std::copy_n(buf_.get(), curBufOff_, larger.get());
    buf_ = std::move(larger);
  }
  // Growing has freed the old buffer by now, so the input must not lie in this set's own bytes.
  memcpy(buf_.get() + curBufOff_, input.data(), input.size());
  const size_t offset = std::exchange(curBufOff_, curBufOff_ + input.size());
  return {static_cast<int32_t>(offset), static_cast<uint32_t>(input.size())};
}

// A run of messages from one producer shares one copy of its name.
BufferRange ListenerResultSet::AddProducer(StringRef producer) {
  if (producer.empty() || isOneMessage_) return {kSkarelInvalidOffset, 0};
  // Compares with the latest name alone: producers A, B, A store A twice.
  if (bytes(curProducer_) != producer) {
    curProducer_ = AddBytesToBuffer(producer);
    // The closing zero byte is not part of the range's size.
    AddBytesToBuffer({"", 1});
  }
  return curProducer_;
}

bool ListenerResultSet::Fits(size_t dataBytes, size_t headerBytes) const {
  const size_t size = curBufOff_ + dataBytes;
  // With a minimum of 131072 or less, 131071 bytes take one more, and the next byte is refused. An
  // empty buffer skips this test, so a single large message can still pass.
  if (curBufOff_ > 0 && fetchMinBytes_ <= kSmallPollBytes && size > kSmallPollBytes) return false;
  return size + headerBytes <= fetchSize_;
}

int ListenerResultSet::AddMessage(ListenerResultSetFeed* entry, const FetchedMessage& message) {
  std::span<const StreamsRecordHeader> headers;
  if (message.headers && message.headers->numHeaders > 0) {
    headers = {message.headers->headers, static_cast<size_t>(message.headers->numHeaders)};
  }
  size_t headerBytes = 0;
  for (const StreamsRecordHeader& header : headers) {
    headerBytes += size_t{header.hKey.len} + header.hVal.len;
  }
  const size_t dataBytes = message.key.size() + message.value.size();
  const size_t share = entry->numMsgBytes_ + dataBytes + headerBytes;
  // Every check comes before the first copy, so a refused message leaves no bytes behind. A first
  // message that is too large marks the set full but is still taken.
  if (!Fits(dataBytes, headerBytes)) {
    exceededMaxBufSize_ = true;
    if (curBufOff_ > 0) return ENOSPC;
  }
  // Does not mark the set full, since other partitions may still have room. With a share of 10, a
  // message of 11 bytes is taken first and one more byte is refused.
  if (entry->numMsgBytes_ > 0 && share > fetchPartitionSize_) return ENOSPC;
  if (HasExceededFetchMaxMsgs()) return ENOSPC;

  MessageInfo& info = isOneMessage_ ? entry->only_.emplace() : entry->msgList_.emplace_back();
  // The initializers run in order, so the buffer gets key, value, producer and then the headers
  // below. firstHeader is read before those are pushed, and so points at the first of them.
  info = {.key = AddBytesToBuffer(message.key),
          .value = AddBytesToBuffer(message.value),
          .producer = AddProducer(message.producer),
          .seq = message.seq,
          .timestamp = message.timestamp,
          .enclRowOffset = message.enclRowOffset,
          .enclRowNumMsgs = message.enclRowNumMsgs,
          .timestampType = message.timestampType,
          .firstHeader = static_cast<uint32_t>(headers_.size()),
          .numHeaders = static_cast<uint32_t>(headers.size())};
  for (const StreamsRecordHeader& header : headers) {
    headers_.push_back(
        {AddBytesToBuffer(header.hKey.view()), AddBytesToBuffer(header.hVal.view())});
  }
  entry->numMsgBytes_ = share;
  ++numMessages_;
  ++totalMsgCount_;
  return 0;
}

bool ListenerResultSet::ShouldWaitForMoreRows(bool fetchMaxWaitExceeded) const {
  if (full() || (fetchMaxWaitExceeded && numMessages_ > 0)) return false;
  // An empty message counts as one byte here. When the wait has run out with no message, the
  // answer is still true if the minimum is above 0.
  return std::max<size_t>(curBufOff_, numMessages_) < fetchMinBytes_;  // some have no bytes
}

// ---- Reading

int32_t ListenerResultSet::ByteSize(int32_t* outNumMsgs) const {
  int32_t size = 0;
  const auto add = [&](const ListenerResultSetFeed& entry) {
    for (const MessageInfo& message : entry.msgList())
      size += message.key.size + message.value.size;
  };
  if (onlyFeed_) add(*onlyFeed_);
  for (const auto& [name, entry] : feedToMessages_) add(entry);
  if (outNumMsgs) *outNumMsgs = numMessages_;
  return size;
}

std::span<ListenerResultSetFeed*> ListenerResultSet::entries() {
  reportable_.clear();
  if (onlyFeed_ && onlyFeed_->IsReportable()) reportable_.push_back(&*onlyFeed_);
  for (auto& [name, entry] : feedToMessages_) {
    if (entry.IsReportable()) reportable_.push_back(&entry);
  }
  // A cleared vector may still have an array; this gives the caller a null pointer instead.
  if (reportable_.empty()) return {};
  return reportable_;
}

std::span<ListenerResultSetFeed*> ListenerResultSet::EncodeCResultSet() {
  const std::span<ListenerResultSetFeed*> records = entries();
  // Overwrites the count instead of adding to it, so a second call would lose references still
  // held. With no records it stays 0, and the caller must call Release itself.
  refCount_.store(records.size(), std::memory_order_relaxed);
  return records;
}

void ListenerResultSet::DecRefCount() {
  // The order makes what other threads did with their records visible to the one that releases.
  // The set may be gone when this returns.
  if (refCount_.fetch_sub(1, std::memory_order_acq_rel) == 1) Release();
}

ListenerResultSet::JniArrays ListenerResultSet::EncodeJniResultSet() {
  const std::span<ListenerResultSetFeed*> all = entries();
  // 7 numbers for an entry, 10 for a message, 4 for a header. The writes below are not checked
  // against this size, so a new field must change it too.
  std::vector<int64_t> longs(7 * all.size() + size_t{10} * numMessages_ + 4 * headers_.size());
  int64_t* next = longs.data();
  const auto put = [&](BufferRange range) {
    *next++ = range.size;
    *next++ = range.offset;
  };
  for (const ListenerResultSetFeed* entry : all) {
    put(AddBytesToBuffer(entry->feed_->streamName()));
    put(AddBytesToBuffer(entry->feed_->topicName()));
    *next++ = entry->feed_->topicFeedID();
    *next++ = entry->error_;
    *next++ = entry->getMessageCount();
    for (const MessageInfo& message : entry->msgList()) {
      *next++ = message.seq;
      *next++ = message.timestamp;
      *next++ = message.timestampType;
      put(message.key);
      put(message.value);
      put(message.producer);
      *next++ = message.numHeaders;
      for (const MessageHeaderInfo& header : headers(message)) {
        put(header.key);
        put(header.value);
      }
    }
  }
  // The pointer is taken after the last name is appended, as that may have moved the buffer.
  return {std::move(longs), {buf_.get(), curBufOff_}};
}

// ---- The set for one message

OneMessageListenerResultSet::OneMessageListenerResultSet(const SkarelConfig& config)
    : ListenerResultSet(config) {
  isOneMessage_ = true;
}

OneMessageListenerResultSet* OneMessageListenerResultSet::New(const SkarelConfig& config) {
  OneMessageListenerResultSet* set = MySpare().exchange(nullptr, std::memory_order_acquire);
  if (!set) set = new OneMessageListenerResultSet(config);
  // The base constructor set the limits while isOneMessage_ was still false, and a spare set has
  // those of its former config.
  set->SetLimits(config);
  return set;
}

void OneMessageListenerResultSet::Release() {
  if (maxBufSz_ > kSmallPollBytes) return delete this;
  // Must come before the exchange, after which another thread may already own this set.
  Clear();
  // Deletes the set that was in the place before, if there was one.
  delete MySpare().exchange(this, std::memory_order_acq_rel);
}

}  // namespace kivo::fs
