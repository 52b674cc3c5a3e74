// From the rows that are fetched ahead into a result set.

#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/deadline.h"
#include "fs/client/skarel/cc/listener/message_row.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/rowfmt/docvalue.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

using std::chrono::steady_clock;

StringRef ProducerOf(const ScannedRow& row) {
  if (!row.producerJson || row.producerJson->GetType() != FIELD_TYPE_UTF8) return {};
  StringValue name;
  row.producerJson->GetStringValue(&name);
  return name.view();
}

// The deltas account for gaps between the messages of a row: with seq 100, index 2 and a delta of
// 3, the offset is 105 and not 102.
int64_t OffsetOf(const ScannedRow& row, int index) {
  return row.seq + index + row.msgOffsetDeltas[index];
}

// Scans begin somewhat before the position, and what is wrong with the rows there harms nobody.
bool LiesBefore(const ScannedRow& row, int64_t position) {
  // A row with decoded messages is judged by its last one, any other by its key. A key with first
  // 2 and count 3 covers 2 to 4, so position 5 has passed it and position 4 has not.
  if (row.numMsgs > 0) return OffsetOf(row, row.numMsgs - 1) < position;
  int64_t first = 0;
  SkarelKeyFormat::DecodeMsgKey(row.key(), nullptr, nullptr, nullptr, nullptr, &first);
  const int64_t count = SkarelKeyFormat::DecodeMsgCount(row.key());
  return position > first && position - first >= (count > 0 ? count : kSkarelBatchSizeMessages);
}

// Without an error the feed's prefix is enough. With one, the key must also decode as a
// sequence-number key, because LiesBefore may have to read the row's offsets out of it.
bool IsKeyOf(const FeedBuffer& feed, const ScannedRow& row) {
  return row.key().starts_with(feed.seqPrefix) &&
         (row.err == 0 || SkarelKeyFormat::DecodeMsgKey(row.key(), nullptr, nullptr, nullptr,
                                                        nullptr, nullptr) == SKAREL_MSG_KEY_SEQNUM);
}

// Whether the row is used up.
bool AddScannedRow(FeedBuffer& feed, ScannedRow& row, ListenerResultSet* resultSet) {
  // Looked up at the first message that is due, so a row that lies wholly before the position
  // leaves no empty entry in the set.
  ListenerResultSetFeed* entry = nullptr;
  const StringRef producer = ProducerOf(row);
  for (; row.idx < row.numMsgs; ++row.idx) {
    const int i = row.idx;
    const int64_t offset = OffsetOf(row, i);
    if (offset < *feed.position()) continue;
    if (resultSet->full()) return false;
    if (!entry) entry = resultSet->LookupOrCreateFeed(feed.name);
    const FetchedMessage message{.key = row.keyBinaryValues[i].view(),
                                 .value = row.valueBinaryValues[i].view(),
                                 .producer = producer,
                                 .seq = offset,
                                 .timestamp = row.msgTimestamps[i],
                                 .timestampType = row.timestampType,
                                 .headers = &row.headersArray[i],
                                 .enclRowOffset = row.seq,
                                 .enclRowNumMsgs = row.enclRowNumMsgs};
    // After a refusal row.idx and lastRead stand as they were, so the feed's next turn offers this
    // same message again.
    if (resultSet->AddMessage(entry, message) != 0) return false;
    feed.lastRead = offset;
    feed.lastReadOffTS = row.timestamp;
  }
  return true;
}

// An entry has room for one error.
bool Report(const FeedName& name, int error, ListenerResultSet* resultSet) {
  if (resultSet->full()) return false;
  ListenerResultSetFeed* entry = resultSet->LookupOrCreateFeed(name);
  if (entry->error() != 0) return false;
  entry->set_error(error);
  return true;
}

}  // namespace

// ---- One partition's turn

bool Partitions::IsEndDue(const FeedBuffer& feed) const {
  // With lastEOFOff at -2 and nothing read, -2 < -1 makes the end due even in an empty partition.
  // Telling it stores -1, and it falls due again once a message at offset 0 or later has been
  // read.
  return feed.isDry && listener_.config().negativeOffsetOnEof() &&
         feed.lastEOFOff < feed.lastRead.value_or(-1);
}

// An error goes before the end and is cleared only when the set has taken it. kDrained also comes
// back when nothing was due, and PollLockHeld then leaves the feed off hasData_.
Partitions::Turn Partitions::TakeEnd(FeedBuffer& feed, ListenerResultSet* resultSet) {
  if (feed.error != 0) {
    if (!Report(feed.name, feed.error, resultSet)) return Turn::kRefused;
    feed.error = 0;
  } else if (IsEndDue(feed)) {
    const FetchedMessage end{.seq = kSkarelInvalidOffset, .timestampType = NoTimestampType};
    if (resultSet->full()) return Turn::kRefused;
    if (resultSet->AddMessage(resultSet->LookupOrCreateFeed(feed.name), end) != 0) {
      return Turn::kRefused;
    }
    feed.lastEOFOff = feed.lastRead.value_or(-1);
  }
  return Turn::kDrained;
}

// Unless it goes on, the row may be gone.
Partitions::Turn Partitions::TakeRowError(FeedBuffer& feed, ScannedRow& row,
                                          ListenerResultSet* resultSet) {
  if (!IsKeyOf(feed, row)) {  // it has led the scanner astray
    DropRows(feed);
    Fail(feed, EINVAL);
    return TakeEnd(feed, resultSet);
  }
  if (row.err == 0 || LiesBefore(row, *feed.position())) return Turn::kGoesOn;
  if (row.err == EAGAIN) {  // a change of a family that the tag lacks
    feed.tagReadForRow = row.seq;
    feed.needsTag = true;
    Restart(feed);
    return Turn::kDrained;
  }
  if (!Report(feed.name, PositiveCode(row.err), resultSet)) return Turn::kRefused;
  // A row whose first message is refused comes here again with idx still 0; without this it would
  // tell its error a second time.
  row.err = 0;
  return Turn::kGoesOn;
}

// The turn lasts for one reply.
Partitions::Turn Partitions::TakeRows(FeedBuffer& feed, ListenerResultSet* resultSet) {
  if (!feed.scanner) return TakeEnd(feed, resultSet);
  Scanner& scanner = *feed.scanner;
  for (;; scanner.Advance()) {
    // The errors of fetches are those of the jobs that made them.
    ScannedRow* row = nullptr;
    if (scanner.HasMoreRows()) {
      (void)scanner.GetRowFromBuffer(&row);
    } else {
      // Has to be asked before GetRowFromBuffer moves on to the next reply. If the old reply had
      // rows, the turn ends here and the new row waits for the next turn; if there was none, the
      // new reply is used at once.
      const bool hadRows = scanner.NumRowsInCurrentBuffer() > 0;
      int32_t freed = 0;
      (void)scanner.GetRowFromBuffer(&row, &freed, &deferred().usedRows);
      Charge(feed, -freed);
      if (feed.state == State::kFull) File(feed, State::kActive);
      if (!row) return TakeEnd(feed, resultSet);
      if (hadRows) return Turn::kGoesOn;
    }
    if (row->idx == 0) {
      if (const Turn turn = TakeRowError(feed, *row, resultSet); turn != Turn::kGoesOn) return turn;
    }
    if (!AddScannedRow(feed, *row, resultSet)) return Turn::kRefused;
  }
}

// ---- All partitions

void Partitions::PollLockHeld(ListenerResultSet* resultSet) {
  while (!feedWithErrorList_.empty()) {
    const auto& [name, error] = feedWithErrorList_.front();
    if (!Report(name, error, resultSet)) break;
    feedWithErrorList_.pop_front();
  }
  List<FeedBuffer, ByData> haveTheirShare;
  while (!resultSet->full() && !hasData_.empty()) {
    FeedBuffer& feed = *hasData_.front();
    const Turn turn = TakeRows(feed, resultSet);
    if (turn == Turn::kRefused && resultSet->full()) break;  // the next poll begins with it
    // A feed with more rows goes to the back, so partitions alternate reply by reply. One that is
    // refused while the set has room is set aside until the loop is over, since it would be
    // refused again and the loop might never end. A drained one is not put back.
    feed.ListNode<ByData>::Unlink();
    if (turn == Turn::kGoesOn) hasData_.push_back(&feed);
    if (turn == Turn::kRefused) haveTheirShare.push_back(&feed);
  }
  hasData_.append(haveTheirShare);
}

// Whether partitions that a member was dealt have yet to be told, and no longer wait.
bool Partitions::HasArrivalsDue() const {
  const Deadline dueBy = listener_.subscriptions().arrivalsDueBy();
  return dueBy != Deadline::max() && (steady_clock::now() >= dueBy || HaveStarts());
}

int Partitions::Poll(ListenerResultSet* resultSet, uint64_t timeoutMs) {
  GroupMember& group = listener_.group();
  Subscriptions& subscriptions = listener_.subscriptions();
  // Such a poll only lets the subscription be made, and waits for that, though not for long.
  constexpr std::chrono::seconds kLongestSubscription(5);
  // The plain load spares later polls the exchange. The first poll uses up the flag whatever its
  // timeout, but merely subscribes if that timeout is 0.
  const bool onlySubscribes = firstPollPending_.load(std::memory_order_relaxed) &&
                              firstPollPending_.exchange(false) && timeoutMs == 0;
  std::optional<Deadline> began;  // when it first had to wait
  while (true) {
    while (group.HasWorkForPoll() || HasArrivalsDue()) {
      // No partition changes hands while the caller has yet to see its messages.
      if (!resultSet->empty()) return 0;
      // The break leaves just the inner loop; the block below turns the wakeup or the close into a
      // return value. The lock is released before the work item runs.
      if (std::lock_guard lock(listenerMtx_); wakeup_ || listener_.closing()) break;
      if (!began) began = steady_clock::now();
      if (!group.RunWorkItem() && HasArrivalsDue()) subscriptions.TellArrivals();
    }

    uint64_t seen;
    {
      Change change(*this);
      if (wakeup_ || listener_.closing()) {
        // Messages go out first and wakeup_ stays set, so it is the next poll that returns EINTR.
        if (!resultSet->empty()) return 0;
        if (std::exchange(wakeup_, false)) return EINTR;
        KTRACE(StreamsListener, Err, "Poll failed as ListenerImpl is marked for close");
        return EINVAL;
      }
      if (!onlySubscribes) PollLockHeld(resultSet);
      // Read within the same Change that took the rows. An event between here and the wait makes
      // pollEvents_ differ, so the wait ends at once instead of missing it.
      seen = pollEvents_;
    }

    const Deadline arrivalsDueBy = subscriptions.arrivalsDueBy();
    const bool isDone = onlySubscribes ? !group.IsSubscribing() && arrivalsDueBy == Deadline::max()
                                       : timeoutMs == 0 || !resultSet->ShouldWaitForMoreRows(false);
    if (isDone) return 0;
    const Deadline now = steady_clock::now();
    if (!began) began = now;
    Deadline until = *began + kLongestSubscription;
    if (!onlySubscribes) {
      // A negative setting would turn into a huge unsigned wait, hence the floor of 0. With a
      // timeout of 5000 and a maximum wait of 500, a poll that has messages ends 500 ms after
      // began, one without after 5000.
      const auto maxWait = static_cast<uint64_t>(std::max(listener_.config().fetchMaxWaitMs(), 0));
      const bool hasMessages = !resultSet->ShouldWaitForMoreRows(true);
      until = *began + BoundedMillis(hasMessages ? std::min(timeoutMs, maxWait) : timeoutMs);
    }
    if (now >= until) return 0;
    std::unique_lock lock(listenerMtx_);
    ++waitingPolls_;
    MayWaitHere();
    listenerFetchDataCv_.wait_until(lock, std::min(until, arrivalsDueBy),
                                    [&] { return pollEvents_ != seen || group.HasWorkForPoll(); });
    --waitingPolls_;
  }
}

// Sets partitions back to the first message that the set holds of them and queues its errors anew,
// so that later polls repeat both.
void Partitions::TakeBack(ListenerResultSet& resultSet) {
  Change change(*this);
  for (const ListenerResultSetFeed* entry : resultSet.entries()) {
    if (entry->error() != 0) {
      AddToFeedWithErrorList(std::make_shared<SkarelTopicFeed>(*entry->topicFeed()),
                             entry->error());
    }
    FeedBuffer* feed = Find(*entry->topicFeed());
    if (!feed || entry->getMessageCount() == 0) continue;
    for (const MessageInfo& message : entry->msgList()) {
      if (message.seq == kSkarelInvalidOffset) continue;  // it tells the partition's end
      feed->start = message.seq;
      feed->lastRead.reset();
      break;
    }
    // -2 is below the -1 that stands for nothing read, so the end falls due again even if the set
    // held nothing else.
    feed->lastEOFOff = -2;
    Restart(*feed);
  }
}

// wakeup_ is a flag and not a count: two calls before one poll make a single EINTR.
void Partitions::Wakeup() {
  Change change(*this);
  wakeup_ = true;
  WakePolls();
}

}  // namespace kivo::fs
