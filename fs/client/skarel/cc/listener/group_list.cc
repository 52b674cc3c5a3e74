// Lists who holds which partitions, from the rows in which a stream's server keeps that.

#include <set>

#include "fs/client/skarel/cc/listener/deadline.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/topic_scan.h"
#include "fs/common/rowfmt/json_record.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Turns the row's map from partition to holder around, into a list of partitions for each client.
// Holders a, b, a of partitions 0, 1, 2 give a the list {0, 2} and b {1}.
int ReadHolders(JsonRecord* row, AssignInfo* info) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  const std::string family = layout.cffeedassigns() + '.';
  int64_t numFeeds = 0;
  if (!row || row->getLong(family + layout.fassignfeeds(), numFeeds) != 0) return EIO;
  // The count comes from the row, so it is bounded before it drives the loop.
  if (numFeeds < 0 || numFeeds > kSkarelMaxTopicPartitions + 1) return EIO;
  std::map<StringRef, size_t> places;
  for (int id = 0; id < numFeeds; ++id) {
    char digits[16];
    // Hexadecimal with at least three digits: partition 26 is looked up as "01a".
    snprintf(digits, sizeof digits, "%03x", id);
    const StringValue* holder = row->getString(family + layout.keyprefixfeedid() + digits);
    if (!holder) continue;
    const StringRef clientId = ListenerImpl::ExtractClientIdFromListener(holder->view());
    // The size before the insertion is the index that the new client gets in both vectors, which
    // therefore must grow together.
    const auto [place, isNew] = places.emplace(clientId, places.size());
    if (isNew) {
      info->listeners.emplace_back(clientId);
      info->listenerAssignment.emplace_back();
    }
    info->listenerAssignment[place->second].push_back(id);
  }
  return 0;
}

}  // namespace

StringRef ListenerImpl::ExtractClientIdFromListener(StringRef listener) {
  const size_t colon = listener.rfind(':');
  // "x:y:app" gives "app". Without a colon, or with its only one in front, the whole string is the
  // ID.
  return colon == StringRef::npos || colon == 0 ? listener : listener.substr(colon + 1);
}

int ListenerImpl::GetConsumerGroupListFromStream(const char* streamName, const char* groupName,
                                                 int timeoutMs, uint32_t* numGroups,
                                                 std::vector<AssignInfo>* assignments) const {
  const auto held = shared_from_this();
  // A negative timeout becomes a huge unsigned number and is cut to a century, so it means no
  // limit in practice.
  const Deadline deadline = std::chrono::steady_clock::now() + BoundedMillis(int64_t{timeoutMs});
  *numGroups = 0;
  assignments->clear();
  const std::optional<std::string> name = ResolveListedName(config(), streamName);
  // A null streamName is an error only if no name could be resolved for it.
  if (!name && !streamName) {
    KTRACE(StreamsListener, Err, "GetCursorListFromStream failed: stream name cannot be NULL");
  } else if (!name) {
    KTRACE(StreamsListener, Err, "GetCursorListFromStream failed: Input %s is not a Kivo stream",
           streamName);
  }
  if (!name) return EINVAL;

  std::set<std::string> groups;
  RowScan scan{.ofStream = "for stream " + *name,
               .ofScanner = "get consumergr list for stream " + *name};
  SkarelKeyFormat::EncodeTopicAssignBoundaries(&scan.start, &scan.end);
  scan.visit = [&](StringRef key, JsonRecord* row) {
    StringRef topic, group;
    // With no time at all the scan ends at its first row, and the list stays empty.
    if (timeoutMs == 0) return RowScan::kEnough;
    if (!SkarelKeyFormat::DecodeTopicAssignKey(key, &topic, nullptr, &group)) return 0;
    if (groupName && group != groupName) return 0;
    AssignInfo info{*name, std::string(topic), std::string(group)};
    info.err = ReadHolders(row, &info);
    // A row that could not be read still counts its group and is listed with its error. This must
    // come before info is moved away.
    groups.insert(info.groupId);
    assignments->push_back(std::move(info));
    // The clock is looked at after a row was added, so a short timeout still yields the first
    // match that the scan reaches.
    return std::chrono::steady_clock::now() < deadline ? 0 : RowScan::kEnough;
  };
  // After an error the rows found until then stay in the list, and the groups are counted from
  // them.
  const int err = ScanRows(*this, *name, scan);
  *numGroups = groups.size();
  return err;
}

}  // namespace kivo::fs
