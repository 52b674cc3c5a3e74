// Where a partition ends, and where its messages of a given time begin.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/client/skarel/cc/listener/message_row.h"
#include "fs/client/skarel/cc/topic_feed.h"
#include "fs/client/skarel/cc/topic_rows.h"
#include "fs/common/errors.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The pauses between two passes: 1, 3, 7 ... milliseconds, up to two minutes and the time left.
class Patience {
 public:
  // A negative timeout puts the end in the past, so the wait is over at once.
  explicit Patience(int timeoutMs) : end_(NowMillis() + timeoutMs) {}

  bool IsOver() const { return Left() <= 0; }
  int NextPause() {
    // Twice the last pause plus one, cut to what is left: with 5 ms to go at the start and instant
    // answers, the pauses are 1, 3 and 1. Once the time is up, the lower bound makes it 0.
    return pause_ = std::clamp<int64_t>(Left(), 0, std::min(2 * pause_ + 1, 120'000));
  }

 private:
  // Negative once the end has passed: the unsigned difference wraps, and reads so as a signed
  // number.
  int64_t Left() const { return end_ - NowMillis(); }

  uint64_t end_;
  int pause_ = 0;
};

bool HasPartition(const SkarelTopicMetaEntry& entry, int id) {
  return id >= 0 && id < entry.feedids_size();
}

// By topic: the places of its partitions in the caller's arrays.
using WantedEnds = std::map<StringRef, std::vector<size_t>>;

// Answers and removes what it can, and returns the code for the stream.
int AskForEnds(const StreamUse& stream, std::span<const SkarelTopicFeed* const> feeds,
               WantedEnds* wanted, int64_t* outOffsets) {
  const std::string name = PrintableName(stream->streamName());
  std::vector<StringRef> topics;
  for (const auto& [topic, places] : *wanted) topics.push_back(topic);
  std::vector<TopicRow> rows;
  // The loop below relies on the order: rows[i] has to answer topics[i].
  int result = stream.client().GetTopicMetaEntries(stream, topics, true, &rows);
  if (result != 0) {
    KTRACE(StreamsClient, Err, "EndOffsetsSync for stream %s hit error %d", name.c_str(), result);
    return result;
  }
  for (size_t i = 0; i < topics.size(); ++i) {
    const auto& [err, entry] = rows[i];
    if (err != 0) {
      KTRACE(StreamsClient, Err, "EndOffsetsSync for stream %s topic %s hit error %d", name.c_str(),
             PrintableName(topics[i]).c_str(), err);
      // A topic with an error stays in `wanted`, so the caller asks for it again. ESTALE is also
      // returned, whichever topic met it, so that StreamUse::Done unlists the stream and the next
      // pass opens it anew.
      if (PositiveCode(err) == ESTALE) result = err;
      continue;
    }
    std::vector<size_t>& places = (*wanted)[topics[i]];
    std::vector<size_t> missing;
    for (const size_t place : places) {
      if (const int id = feeds[place]->topicFeedID(); HasPartition(entry, id)) {
        // The end is one past the largest number: 41 gives 42.
        outOffsets[place] = static_cast<uint64_t>(entry.perfeedmaxseqnum(id)) + 1;
      } else {
        KTRACE(StreamsClient, Err,
               "EndOffsetsSync for stream %s hit error. Topic %s : partition %d doesn't exist.",
               name.c_str(), PrintableName(topics[i]).c_str(), id);
        // Kept for the next pass, as the partition may be added before the time runs out.
        missing.push_back(place);
      }
    }
    places = std::move(missing);
    // A topic without open places has to go, since EndOffsetsSync repeats until `wanted` is empty.
    // `places` refers into the map and must not be used after this.
    if (places.empty()) wanted->erase(topics[i]);
  }
  return result;
}

}  // namespace

// The server skips the rows that are too old.
int FindFirstAtOrAfter(Inode& table, const SkarelTopicFeed& feed, int uniq, int64_t time,
                       std::optional<StoredMessage>* found) {
  const std::string topic(feed.topicName());
  RowConstraint constraint;
  constraint.set_mintimestamp(time);
  Scanner scanner;
  if (int err = scanner.Init(
          table, SkarelKeyFormat::EncodeMsgKey(topic, feed.topicFeedID(), uniq, 0, false),
          SkarelKeyFormat::EncodeMsgKey(topic, feed.topicFeedID(), uniq), constraint,
          {.maxRows = 1})) {
    KTRACE(StreamsClient, Err, "offsetsfortimes: scanner init returned error %d for topic %s", err,
           topic.c_str());
    return err;
  }
  // A row can pass the server's filter and still hold no message that fits; then the next one is
  // read.
  while (true) {
    ScannedRow row;
    int count;
    if (int err = scanner.Next(1, &row, &count)) {
      KTRACE(StreamsClient, Err, "offsetsfortimes: scanner returned error %d for topic %s", err,
             topic.c_str());
      return err;
    }
    // The rows are used up. This is a success with `found` left empty, which OffsetForTime has to
    // resolve.
    if (count == 0) return 0;
    Arena arena;
    if (int err = DecodeMessageRow(&table, &arena, &row)) {
      int64_t first = 0;
      SkarelKeyFormat::DecodeMsgKey(row.key(), nullptr, nullptr, nullptr, nullptr, &first);
      *found = {first, time};
      return err;
    }
    // A server that knows the constraint sends no such row. One that ignores it would have the
    // client walk the partition from its start, so the scan stops here.
    if (row.timestamp < time) {
      KTRACE(StreamsClient, Err,
             "offsetsfortimes: row timestamp %ld input timestamp %ld Server should be upgraded",
             row.timestamp, time);
      return ENOSYS;
    }
    // A row may begin before `time` and end after it, so its messages are looked at one by one. In
    // a row with seq 100, the third message (i = 2) with a delta of 3 has offset 105.
    for (int i = 0; i < row.numMsgs; ++i) {
      if (row.msgTimestamps[i] < time) continue;
      // Ends the search in this row without a match, and the scan goes on with the next.
      if (row.msgTimestamps[i] == INT64_MAX) break;
      *found = {row.seq + i + row.msgOffsetDeltas[i], row.msgTimestamps[i]};
      return 0;
    }
  }
}

// One partition's question, with the places for its answer in the caller's arrays. A copy writes
// to the same places, so OffsetsForTimes can pass one by value.
struct SkarelClient::FeedOffset {
  const SkarelTopicFeed* feed;
  int64_t time;
  int64_t* outOffset;
  int64_t* outTime;  // may be null
  int* outErr;
};

// False when it is worth asking again.
bool SkarelClient::OffsetForTime(FeedOffset* asked) {
  const SkarelTopicFeed& feed = *asked->feed;
  const std::string path = PrintableName(feed.streamName());
  const std::string topic = PrintableName(feed.topicName());
  int& err = *asked->outErr;
  StreamUse stream;
  if ((err = stream.Open(*this, feed.streamName())) != 0) {
    KTRACE(StreamsClient, Err, "open stream on %s failed with error %d", path.c_str(), err);
    // Open gives ENOTCONN in a forked child, where waiting can't help. After other errors the
    // caller tries again.
    return err == ENOTCONN;
  }
  SkarelTopicMetaEntry entry;
  std::optional<StoredMessage> found;
  err = LookupTopicMetaEntry(stream, feed.topicName(), &entry);
  if (err == ENOENT) {
    KTRACE(StreamsClient, Err, "offsetsfortimes: missing entry for topic %s in stream %s",
           topic.c_str(), path.c_str());
    // The topic may be created while there is time left. If it isn't, ENOENT stays in outErr and
    // tells the caller why.
    return false;
  }
  if (err != 0) {
    KTRACE(StreamsClient, Err, "offsetsfortimes: lookup topic %s in stream %s failed with error %d",
           topic.c_str(), path.c_str(), err);
  } else if (!HasPartition(entry, feed.topicFeedID())) {
    KTRACE(StreamsClient, Err,
           "OffsetsForTimes for stream %s hit error. Topic %s : partition %d doesn't exist.",
           path.c_str(), topic.c_str(), feed.topicFeedID());
    err = ENOENT;
    return false;
  } else {
    err = FindFirstAtOrAfter(stream->inode(), feed, entry.topicuniq(), asked->time, &found);
  }
  err = PositiveCode(err);
  // Done has to see the error, to unlist a stale stream before the next pass. Errors other than
  // ESTALE are final here.
  if (stream.Done(err) != 0) return err != ESTALE;

  if (!found) {
    // No message is that late. With a last number of 41 the answer is the end, 42, and INT64_MAX
    // as its time; without one it is offset -1 and no time. Both count as success.
    const std::optional<int64_t> last = LastSeqNumIfConsumed(feed);
    found = last ? StoredMessage{*last + 1, INT64_MAX} : StoredMessage{-1, kSkarelNoTimestamp};
  }
  *asked->outOffset = found->offset;
  if (asked->outTime) *asked->outTime = found->time;
  return true;
}

int SkarelClient::OffsetsForTimes(std::span<const SkarelTopicFeed* const> feeds, int timeoutMs,
                                  const int64_t* times, int64_t* outOffsets, int64_t* outTimes,
                                  int* outErrors) {
  std::vector<FeedOffset> open;
  for (size_t i = 0; i < feeds.size(); ++i) {
    open.push_back(
        {feeds[i], times[i], &outOffsets[i], outTimes ? &outTimes[i] : nullptr, &outErrors[i]});
  }
  // The first pass comes before the time is looked at, so a timeout of 0 still asks once.
  for (Patience patience(timeoutMs);; SleepFor(std::chrono::milliseconds(patience.NextPause()))) {
    // The predicate does the asking. A partition leaves the list when its answer is final, even if
    // that is a failure.
    std::erase_if(open, [&](FeedOffset asked) { return OffsetForTime(&asked); });
    if (open.empty()) break;
    // Partitions that are answered keep their results; for the others outErrors has the error of
    // the last pass.
    if (patience.IsOver()) return ETIME;
  }
  const int* failed = std::find_if(outErrors, outErrors + feeds.size(), std::identity());
  return failed == outErrors + feeds.size() ? 0 : *failed;
}

int SkarelClient::EndOffsetsSync(std::span<const SkarelTopicFeed* const> feeds, int64_t* outOffsets,
                                 int timeoutMs) const {
  // One deadline for the whole call: the streams are asked in turn, and a slow one leaves less
  // time for the rest. The copy made for a stream starts its pauses at 1 ms again.
  const Patience ofCall(timeoutMs);
  // One request covers the wanted topics of a stream. A partition that is listed twice has two
  // places, and both get the answer.
  std::map<StringRef, WantedEnds> byStream;
  for (size_t i = 0; i < feeds.size(); ++i) {
    byStream[feeds[i]->streamName()][feeds[i]->topicName()].push_back(i);
  }
  for (auto& [path, wanted] : byStream) {
    const std::string name = PrintableName(path);
    Patience patience = ofCall;
    for (std::optional<int> last; !wanted.empty();) {
      StreamUse stream;
      // Unlike OffsetsForTimes, this gives up when a stream can't be opened, and doesn't ask the
      // streams after it.
      if (int err = stream.Open(*this, path)) {
        KTRACE(StreamsClient, Err, "EndOffsetsSync: error opening stream %s (%d)", name.c_str(),
               err);
        return err;
      }
      // Checked before the first request too, so a timeout of 0 gives ETIME without asking.
      if (patience.IsOver()) {
        KTRACE(StreamsClient, Err,
               "EndOffsetsSync: Timeoout while processing EndOffsetsSync %s (%d)", name.c_str(),
               ETIME);
        return ETIME;
      }
      // Empty on the first pass, which therefore doesn't wait. Later it can be 0, when the request
      // succeeded but a partition was missing.
      if (last) {
        const int pause = patience.NextPause();
        KTRACE(StreamsClient, Info, "EndOffsetsSync for streams %s hit error %d. Waiting for %d ms",
               name.c_str(), *last, pause);
        SleepFor(std::chrono::milliseconds(pause));
      }
      // An error doesn't end the loop: that takes an empty `wanted`, a failed Open or the
      // deadline.
      last = stream.Done(AskForEnds(stream, feeds, &wanted, outOffsets));
    }
  }
  return 0;
}

}  // namespace kivo::fs
