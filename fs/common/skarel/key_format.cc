#include "fs/common/skarel/key_format.h"

#include <charconv>

#include "fs/common/skarel/layout.h"

namespace kivo::fs {
namespace {

constexpr unsigned kFeedWidth = 3;
constexpr unsigned kUniqWidth = 8;
constexpr unsigned kSeqWidth = 16;
constexpr size_t kTopicStart = 6;  // in a message key
constexpr size_t kPlaceholderWidth = 2;
constexpr size_t kMostCountWidth = 8;

const SkarelInternalDefaults& Names() { return skarelInternalDefaults(); }

// So many of a number's last digits.
class Hex {
 public:
  Hex(uint64_t value, unsigned width) : width_(width) {
    for (; width > 0; value >>= 4) digits_[--width] = "0123456789abcdef"[value & 15];
  }
  operator StringRef() const { return {digits_, width_}; }  // NOLINT: it is that text

 private:
  char digits_[kSeqWidth];
  unsigned width_;
};

std::string RowKey(std::initializer_list<StringRef> pieces) {
  size_t size = 1;
  for (const StringRef piece : pieces) size += piece.size();
  std::string key;
  key.reserve(size);
  key += static_cast<char>(Names().rowkeytypestring());
  for (const StringRef piece : pieces) key += piece;
  return key;
}

template <class... Rest>
std::string FeedKey(StringRef topic, int feedId, uint32_t uniq, const Rest&... rest) {
  return RowKey({Names().keyprefixfeedid(), Hex(feedId, kFeedWidth), Names().keyprefixtopicname(),
                 topic, ":", Hex(uniq, kUniqWidth), rest...});
}

template <class... Rest>
std::string TopicKey(StringRef kind, StringRef topic, uint32_t uniq, const Rest&... rest) {
  return RowKey({kind, Names().keyprefixtopicname(), topic, ":", Hex(uniq, kUniqWidth), rest...});
}

// These take from the front of a key.

bool Skip(StringRef* key, StringRef front) {
  if (!key->starts_with(front)) return false;
  key->remove_prefix(front.size());
  return true;
}

bool SkipKind(StringRef* key, StringRef kind) {
  const char type = Names().rowkeytypestring();
  return Skip(key, {&type, 1}) && Skip(key, kind);
}

bool TakeUntil(StringRef* key, StringRef end, StringRef* taken) {
  const size_t at = key->find(end);
  if (at == StringRef::npos) return false;
  if (taken) *taken = key->substr(0, at);
  key->remove_prefix(at + end.size());
  return true;
}

bool TakeTopic(StringRef* key, StringRef* topic) {
  return Skip(key, Names().keyprefixtopicname()) && !key->starts_with(':') &&
         TakeUntil(key, ":", topic);
}

template <class T, class Value>
void Store(T* output, Value value) {
  if (output) *output = static_cast<T>(value);
}

StringRef CountText(StringRef key, StringRef seqPrefix) {
  return key.substr(std::min(key.size(), seqPrefix.size() + kSeqWidth), kMostCountWidth);
}

uint32_t ReadCount(StringRef text) {
  uint32_t count = 0;
  for (int shift = 0; text.size() >= 2; text.remove_prefix(2), shift += 7) {
    const uint32_t byte = (text[1] & 15) << 4 | (text[0] & 15);
    count |= (byte & 0x7f) << shift;
    if (byte < 0x80) break;
  }
  return count;
}

}  // namespace

std::string SkarelKeyFormat::EncodeMsgKey(StringRef topic, int feedId, int topicUniq, int64_t seq,
                                          bool appendByte) {
  return FeedKey(topic, feedId, topicUniq, Hex(seq, kSeqWidth),
                 StringRef("\0\0", appendByte ? kPlaceholderWidth : 0));
}

std::string SkarelKeyFormat::GetNextMsgKey(StringRef key, int incNumSeq) {
  StringRef prefix;
  int64_t seq;
  if (DecodeMsgKey(key, nullptr, nullptr, nullptr, &prefix, &seq) == SKAREL_MSG_KEY_INVALID) {
    return {};
  }
  return RowKey({prefix.substr(1), Hex(static_cast<uint64_t>(seq) + incNumSeq, kSeqWidth)});
}

std::string SkarelKeyFormat::GetInfinityKeyFromSeqPrefix(StringRef seqPrefix) {
  if (!DecodeSeqPrefix(seqPrefix, nullptr, nullptr, nullptr, &seqPrefix)) return {};
  return RowKey({seqPrefix.substr(1), Names().keyseqinfinity()});
}

std::string SkarelKeyFormat::EncodeFeedId(int feedId) {
  return RowKey({Names().keyprefixfeedid(), Hex(feedId, kFeedWidth)});
}

bool SkarelKeyFormat::DecodeHexString(StringRef text, unsigned width, int64_t* value) {
  if (text.size() < width) return false;
  uint64_t number = 0;
  for (const char c : text.substr(0, width)) {
    const bool isDigit = c >= '0' && c <= '9';
    if (!isDigit && (c < 'a' || c > 'f')) return false;
    number = number << 4 | (isDigit ? c - '0' : c - 'a' + 10);
  }
  Store(value, number);
  return true;
}

bool SkarelKeyFormat::DecodeFeedId(StringRef key, int* feedId) {
  int64_t number;
  if (!SkipKind(&key, Names().keyprefixfeedid()) || !DecodeHexString(key, kFeedWidth, &number)) {
    return false;
  }
  Store(feedId, number);
  return true;
}

bool SkarelKeyFormat::DecodeSeqPrefix(StringRef key, StringRef* topic, int* feedId, int* topicUniq,
                                      StringRef* seqPrefix) {
  if (!DecodeFeedId(key, feedId)) return false;
  StringRef rest = key.substr(kTopicStart - 1);
  int64_t uniq;
  if (!TakeTopic(&rest, topic) || !DecodeHexString(rest, kUniqWidth, &uniq)) return false;
  Store(topicUniq, uniq);
  Store(seqPrefix, key.substr(0, key.size() - rest.size() + kUniqWidth));
  return true;
}

SkarelMsgKeyType SkarelKeyFormat::DecodeMsgKey(StringRef key, StringRef* topic, int* feedId,
                                               int* topicUniq, StringRef* seqPrefix, int64_t* seq) {
  StringRef prefix;
  if (!DecodeSeqPrefix(key, topic, feedId, topicUniq, &prefix)) return SKAREL_MSG_KEY_INVALID;
  Store(seqPrefix, prefix);
  int64_t number;
  if (!DecodeHexString(key.substr(prefix.size()), kSeqWidth, &number)) {
    return SKAREL_MSG_KEY_INVALID;
  }
  Store(seq, number);
  return number == kInfinity ? SKAREL_MSG_KEY_INFINITY : SKAREL_MSG_KEY_SEQNUM;
}

// Seven bits to a byte, the lowest first; each byte as two characters, its low half first.
int SkarelKeyFormat::EncodeMsgCount(uint32_t count, char* out) {
  const int width = EncodeGetNumBytes(count);
  for (int i = 0; i < width; i += 2, count >>= 7) {
    const uint32_t byte = (count & 0x7f) | (i + 2 < width ? 0x80 : 0);
    out[i] = '0' + (byte & 15);
    out[i + 1] = '0' + (byte >> 4);
  }
  return width;
}

int SkarelKeyFormat::EncodeGetNumBytes(uint32_t count) {
  return count < 1 << 7 ? 2 : count < 1 << 14 ? 4 : count < 1 << 21 ? 6 : kMostCountWidth;
}

int64_t SkarelKeyFormat::DecodeMsgCount(StringRef key) {
  StringRef prefix;
  if (!DecodeSeqPrefix(key, nullptr, nullptr, nullptr, &prefix)) return 0;
  return ReadCount(CountText(key, prefix));
}

bool SkarelKeyFormat::DecodeSeqPrefixAndMsgCount(StringRef key, StringRef* topic, int* feedId,
                                                 int* topicUniq, StringRef* seqPrefix,
                                                 uint32_t* count) {
  if (!DecodeSeqPrefix(key, topic, feedId, topicUniq, seqPrefix) || !seqPrefix || !count) {
    return false;
  }
  if (const StringRef text = CountText(key, *seqPrefix); !text.empty()) *count = ReadCount(text);
  return true;
}

bool SkarelKeyFormat::VerifyBytesForMsgCountKey(StringRef key) {
  constexpr size_t kFromColon = 1 + kUniqWidth + kSeqWidth + kPlaceholderWidth;
  return key.size() >= kFromColon && key[key.size() - kFromColon] == ':';
}

std::string SkarelKeyFormat::EncodeTopicMetaKey(StringRef topic, bool isRegex) {
  return RowKey({Names().keyprefixtopicmeta(), isRegex ? "(" : "", topic, isRegex ? ")" : ""});
}

std::string SkarelKeyFormat::EncodeTopicLcKey(StringRef topic, int topicUniq) {
  return TopicKey(Names().keyprefixtopiclogcompaction(), topic, topicUniq);
}

std::string SkarelKeyFormat::EncodeTopicAssignKey(StringRef topic, int topicUniq,
                                                  StringRef groupId) {
  return TopicKey(Names().keyassignprefix(), topic, topicUniq, Names().keyprefixgroup(), groupId);
}

std::string SkarelKeyFormat::EncodeListenerCommitOffsetKey(StringRef topic, int topicUniq,
                                                           int feedId, StringRef groupId) {
  return TopicKey(Names().keycursorprefix(), topic, topicUniq, Names().keyprefixfeedid(),
                  Hex(feedId, kFeedWidth), Names().keyprefixgroup(), groupId);
}

std::string SkarelKeyFormat::EncodeIdempotentProducerKey() {
  return RowKey({Names().idempotentproducerkey()});
}

void SkarelKeyFormat::EncodeTopicMetaBoundaries(std::string* start, std::string* end) {
  *start = RowKey({Names().keyprefixtopicmeta()});
  *end = RowKey({Names().keyprefixtopicmetaend()});
}

void SkarelKeyFormat::EncodeTopicLcBoundaries(std::string* start, std::string* end) {
  *start = RowKey({Names().keyprefixtopiclogcompaction()});
  *end = RowKey({Names().keyprefixtopiclogcompactionend()});
}

void SkarelKeyFormat::EncodeTopicAssignBoundaries(std::string* start, std::string* end) {
  *start = RowKey({Names().keyassignprefix()});
  *end = RowKey({Names().keyassignprefixend()});
}

bool SkarelKeyFormat::DecodeTopicMetaKey(StringRef key, StringRef* topic) {
  if (!SkipKind(&key, Names().keyprefixtopicmeta()) || key.empty()) return false;
  Store(topic, key);
  return true;
}

bool SkarelKeyFormat::DecodeTopicLcKey(StringRef key, StringRef* topic, StringRef* uniqText) {
  constexpr size_t kShortest = 13;
  if (key.size() < kShortest || !SkipKind(&key, Names().keyprefixtopiclogcompaction()) ||
      !TakeTopic(&key, topic)) {
    return false;
  }
  Store(uniqText, key);
  return true;
}

bool SkarelKeyFormat::DecodeTopicAssignKey(StringRef key, StringRef* topic, StringRef* uniqText,
                                           StringRef* groupId) {
  constexpr size_t kShortest = 15;
  if (key.size() < kShortest || !SkipKind(&key, Names().keyassignprefix()) ||
      !TakeTopic(&key, topic) || !TakeUntil(&key, Names().keyprefixgroup(), uniqText)) {
    return false;
  }
  Store(groupId, key);
  return true;
}

std::string SkarelKeyFormat::EncodeIndexRowKey(int feedId, StringRef topic, int topicUniq,
                                               StringRef msgKey, int64_t offset, bool isTombstone) {
  return FeedKey(topic, feedId, topicUniq, msgKey, ":", Hex(offset, kSeqWidth),
                 Hex(isTombstone, 1));
}

void SkarelKeyFormat::EncodeIndexRowKeyBoundaries(int feedId, StringRef topic, int topicUniq,
                                                  std::string* start, std::string* end) {
  *start = FeedKey(topic, feedId, topicUniq);
  *end = FeedKey(topic, feedId, topicUniq + 1u);
}

bool SkarelKeyFormat::DecodeIndexMsgKeyAndOffset(StringRef key, StringRef topic, StringRef* msgKey,
                                                 int64_t* offset, bool* isTombstone) {
  constexpr size_t kTail = 1 + kSeqWidth + 1;
  const size_t prefix = kTopicStart + topic.size() + 1 + kUniqWidth;
  if (key.size() < prefix + kTail) return false;
  Store(msgKey, key.substr(prefix, key.size() - prefix - kTail));
  DecodeHexString(key.substr(key.size() - kTail + 1), kSeqWidth, offset);
  int64_t flag = 0;
  DecodeHexString(key.substr(key.size() - 1), 1, &flag);
  Store(isTombstone, flag != 0);
  return true;
}

bool SkarelKeyFormat::DecodeKeyIndexPrefixNoAlloc(StringRef key, StringRef* prefix) {
  const size_t colon = key.find(':', kTopicStart);
  if (colon == StringRef::npos || colon == kTopicStart || key.size() - colon <= kUniqWidth) {
    return false;
  }
  Store(prefix, key.substr(0, colon + 1 + kUniqWidth));
  return true;
}

std::string SkarelKeyFormat::EncodeEventMsgKey(const FidMsg& fid) {
  const auto text = [](int32_t number) { return std::to_string(number); };
  return text(fid.cid()) + '.' + text(fid.cinum()) + '.' + text(fid.uniq());
}

FidMsg SkarelKeyFormat::DecodeEventMsgKey(StringRef text) {
  const auto take = [&] {
    int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    if (!TakeUntil(&text, ".", nullptr)) text = {};
    return static_cast<uint32_t>(number);
  };
  FidMsg fid;
  fid.set_cid(take());
  fid.set_cinum(take());
  fid.set_uniq(take());
  return fid;
}

std::string SkarelKeyFormat::EncodeEventMsgValue(const LogCompactionEventMsgVal& event) {
  return event.SerializeAsString();
}

std::string SkarelKeyFormat::EncodeTopicKeyFromTopicNameAndUniq(StringRef topic, int topicUniq) {
  char digits[kUniqWidth];
  char* end = std::to_chars(digits, std::end(digits), static_cast<uint32_t>(topicUniq), 16).ptr;
  return std::string(topic).append(":").append(digits, end);
}

}  // namespace kivo::fs
