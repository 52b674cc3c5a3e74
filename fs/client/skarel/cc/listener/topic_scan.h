// Finding a stream's topics, by name and by pattern. All of it waits for servers.
#pragma once

#include <cerrno>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/skarel/cc/client.h"

namespace kivo::fs {

class JsonRecord;
class ListenerImpl;

// "/stream:pattern", and the pattern of topics to leave out. Only servers evaluate them.
struct RegexSubscription {
  // EINVAL unless both are full names. The second may be null or empty, and its stream does
  // not count.
  [[nodiscard]] int ParseAndValidate(StringRef regex, const char* blacklist);

  std::string regexFullPath;
  std::string streamName;
  // For the keys of topic rows. The first is empty for all of them, the second for none.
  std::string regexTopicNameWithPrefix;
  std::string blacklistWithPrefix;
};

// The names that match, in their order. Half a scan is an error, also when the consumer closes.
[[nodiscard]] int FetchTopicsForRegex(const ListenerImpl& listener, const RegexSubscription& regex,
                                      bool withDeleted, std::vector<std::string>* topics);

// Splits a subscriber's full name of a topic. False, with a line in the log, for a bad one.
bool SplitTopicName(StringRef fullName, StringRef* stream, StringRef* topic);

// A row for each name, with a positive error. `stream` stays null if it can't be opened.
struct TopicRows {
  StreamRef stream;
  bool isStreamAbsent = false;
  std::vector<TopicRow> rows;
};
TopicRows LookUpTopics(const SkarelClient& client, StringRef streamName,
                       std::span<const StringRef> topics);

// Whether a failure says that there is no such topic for this user. Others say nothing.
constexpr bool MeansNoTopic(int err) { return err == ENOENT || err == EACCES || err == ESTALE; }
inline bool IsGone(const TopicRow& row) {
  return row.err == 0 ? row.entry.isdeleted() : MeansNoTopic(row.err);
}

// Rows of a stream's table, as documents.
struct RowScan {
  static constexpr int kEnough = -1;

  std::string start = {};
  std::string end = {};
  const FilterMsg* filter = nullptr;
  // For the log: "cannot process " and this, when the stream or the scanner fails to open.
  std::string ofStream;
  std::string ofScanner;
  // The row is null if it can't be decoded. Anything but 0 ends the scan, kEnough with success.
  std::function<int(StringRef key, JsonRecord* row)> visit = {};
  int ifAbsent = EINVAL;  // the result when there is no such stream
};
[[nodiscard]] int ScanRows(const SkarelClient& client, StringRef streamName, const RowScan& scan);

// A name that a listing was given. Null stands for the default stream, and one without a slash at
// its start for a topic there. Nothing when there is no default stream for that.
std::optional<std::string> ResolveListedName(const SkarelConfig& config, const char* name);

}  // namespace kivo::fs
