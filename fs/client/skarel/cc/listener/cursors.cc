/*
 * Reads and writes the offsets that consumer groups commit, in rows whose keys come from
 * CursorKey. FetchCursors gets many rows in one call and turns each into a StoredOffset with its
 * own error, so one bad row does not spoil the others. StoreCursor writes one row, and for a
 * fenced one lets the server compare assignment numbers in the same step as the put. The functions
 * share no state: each call decodes or builds its rows in an arena of its own.
 */
#include "fs/client/skarel/cc/listener/cursors.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/json/jsonops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/errors.h"
#include "fs/common/memory/arena.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// A null row keeps the defaults, ENOMSG and absent. The metadata is copied into a string, so the
// result outlives the arena.
StoredOffset ReadCursor(Arena* arena, JsonRecord* row) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  if (!row) return {};
  JsonValue* family = row->getValue(layout.cfcursors());
  JsonRecord* cursor = family ? JsonRecord::GetJsonRecordfromValue(family, arena) : nullptr;
  if (!cursor || !cursor->getValue(layout.fcursor())) return {.err = EINVAL};
  StoredOffset stored{.err = 0, .isAbsent = false};
  // The field exists but may hold another type than a long. That counts as an unreadable commit,
  // not as an absent one.
  if (cursor->getLong(layout.fcursor(), stored.offset) != 0) stored.err = EINVAL;
  (void)cursor->getLong(layout.fassignseqnum(), stored.assignSeqNum);  // else it stays 0
  if (const StringValue* text = cursor->getString(layout.fmetadata()))
    stored.metadata = text->view();
  return stored;
}

int BuildFence(Inode& stream, const CursorRow& row, FilterMsg* fence) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  int familyId = 0;
  // Looked up before isFenced is tested, so an unfenced write also fails here if the family cannot
  // be resolved.
  if (int err = stream.GetFamilyId(layout.cfcursors(), &familyId)) return err;
  if (!row.isFenced) return 0;
  FilterMsg notLater, absent;
  // The stored number may be at most the writer's: with 7 stored, a commit under 7 or 8 passes and
  // one under 6 is refused.
  SkarelClient::BuildFilterForLongValueMatch(row.mayBeFirst ? &notLater : fence, LESS_OR_EQUAL,
                                             familyId, layout.fassignseqnumwithv(),
                                             row.assignSeqNum);
  if (!row.mayBeFirst) return 0;
  SkarelClient::BuildFilterForDocExistence(&absent, false);
  // A row that does not exist has no number to compare, so its absence is accepted as the
  // alternative.
  SkarelClient::BuildFilterUnion(fence, absent, notLater);
  return 0;
}

}  // namespace

std::string CursorKey(const SkarelTopicFeed& feed, int topicUniq, StringRef groupId) {
  return SkarelKeyFormat::EncodeListenerCommitOffsetKey(feed.topicName(), topicUniq,
                                                        feed.topicFeedID(), groupId);
}

std::vector<StoredOffset> FetchCursors(Inode& stream, std::span<const std::string> keys) {
  Arena arena;
  const std::vector<StringRef> ids(keys.begin(), keys.end());
  const StringRef family[] = {skarelInternalDefaults().cfcursors()};
  std::vector<JsonRecord*> rows(keys.size());
  int* errors = nullptr;
  const int err = jsonGet(&arena, stream, ids, family, &errors, rows.data());
  if (err != 0) {
    KTRACE(StreamsListener, Err, "GET operation on stream %s failed with err %s (%d)",
           stream.name().c_str(), STRERROR(err), err);
  }
  std::vector<StoredOffset> cursors;
  for (size_t i = 0; i < keys.size(); ++i) {
    // Without an array of errors the result of the whole call stands for each key.
    const int failed = errors ? errors[i] : err;
    // A failure of the whole call was traced above, once and not again for each key.
    if (failed != 0 && err == 0) {
      KTRACE(StreamsListener, Err, "GET operation for topic %s failed with err %s (%d)",
             PrintableKey(keys[i]).c_str(), STRERROR(failed), failed);
    }
    cursors.push_back(failed == 0 ? ReadCursor(&arena, rows[i])
                                  : StoredOffset{.err = PositiveCode(failed), .isAbsent = false});
  }
  return cursors;
}

int StoreCursor(Inode& stream, const CursorRow& row) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  FilterMsg fence;
  if (int err = BuildFence(stream, row, &fence)) return PositiveCode(err);

  Arena arena;
  JsonRecord record(row.key, &arena), cursor({}, &arena, /*isRoot=*/false);
  int err = cursor.set(layout.fcursor(), row.offset);
  if (err == 0) err = cursor.set(layout.ftimestamp(), row.timestamp);
  if (err == 0) err = cursor.set(layout.fassignseqnum(), row.assignSeqNum);
  if (err == 0 && row.metadata) err = cursor.set(layout.fmetadata(), StringRef(*row.metadata));
  if (err == 0) err = record.set(layout.cfcursors(), &cursor);
  if (err != 0) return err;

  // Without a fence the filter is null and the put has no condition.
  const FilterMsg* const filters[] = {row.isFenced ? &fence : nullptr};
  JsonRecord* const records[] = {&record};
  int* errors = nullptr;
  bool* executed = nullptr;
  bool wasOpen = false;  // the fence lets the same cursor pass again
  if ((err = jsonCheckAndPut(&arena, stream, filters, records, &errors, &executed,
                             /*isChangelog=*/false, &wasOpen)) != 0) {
    return PositiveCode(err);
  }
  // The call succeeded, but the filter did not match, so nothing was written.
  return executed[0] ? 0 : ECANCELED;
}

}  // namespace kivo::fs
