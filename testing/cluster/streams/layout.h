// The keys and documents of a stream's table, written apart from the library's.
#pragma once

#include <span>

#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {

inline constexpr char kMessageFamily[] = "default";
inline constexpr char kTopicFamily[] = "topicMeta";
inline constexpr char kCursorFamily[] = "cursors";
inline constexpr char kAssignmentFamily[] = "partitionAssigns";

inline constexpr std::string_view kTopicKeys = "\x03T";    // then the name
inline constexpr std::string_view kMessageKeys = "\x03p";  // all other keys lie below
inline constexpr int64_t kInfinity = INT64_MAX;            // the number that rows are put under

std::string Hex(uint64_t number, int digits);

// What the keys of all rows of a partition start with.
std::string PrefixOf(const std::string& topic, int uniq, int partition);
inline std::string RowKey(const std::string& prefix, int64_t number) {
  return prefix + Hex(number, 16);
}
std::string CountCharacters(uint32_t count);

struct MessageKey {
  std::string prefix;
  std::string topic;
  int uniq;
  int partition;
  std::optional<int64_t> number;
  std::string_view rest;  // behind the number, or the prefix if there is none
};
// Nothing for a key that does not start with a prefix.
std::optional<MessageKey> ParseMessageKey(std::string_view key);

std::string CursorKey(const std::string& topic, int uniq, int partition, const std::string& group);
std::string AssignmentKey(const std::string& topic, int uniq, const std::string& group);

inline rows::Field Long(std::string name, int64_t number) {
  return rows::Named(std::move(name), rows::Number(rows::kInt64, number));
}
int64_t NumberAt(const rows::Field& map, std::string_view name, int64_t otherwise = 0);
std::string TextAt(const rows::Field& map, std::string_view name);

// The block of a document that was written at once.
std::string BlockOf(rows::Field root, int64_t time);

// What a row has in a family with a path.
std::optional<rows::Field> ReadFamily(const Visit& visit, std::string_view key, const char* family);
void WriteFamily(const Visit& visit, const std::string& key, const std::string& family,
                 rows::Field document);

rows::Field TopicDocument(const SkarelTopicMetaEntry& entry);
SkarelTopicMetaEntry TopicEntry(const rows::Field& document);

std::string MessageRow(std::span<const StreamMessage> messages, int64_t now);
// Appends the messages of the row with the number `first`; none when it is damaged.
void ReadMessages(const std::string& block, int64_t first, std::vector<StreamMessage>* messages);
// How many numbers a row took.
int64_t NumbersOf(const MessageKey& key, const std::string& block);

}  // namespace kivo::fs::standin
