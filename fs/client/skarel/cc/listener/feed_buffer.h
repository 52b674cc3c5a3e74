// One partition that a consumer reads: how far, and the rows that are fetched ahead.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/skarel/cc/listener/callbacks.h"
#include "fs/client/skarel/cc/open_streams.h"
#include "fs/queues/intrusive_list.h"

namespace kivo::fs {

class ChangelogTag;
class MessageFetcher;
struct ByData;
struct ByState;

// What is not constant is guarded by the consumer's main lock.
class FeedBuffer : public ListNode<ByState>,
                   public ListNode<ByData>,
                   public std::enable_shared_from_this<FeedBuffer> {
 public:
  // Only Partitions::File changes it.
  enum class State {
    kStopped,      // see IsReadable
    kNeedsStart,   // a job reads the cursor, or the end
    kNeedsServer,  // a job finds the tablet and its server
    kActive,       // waits for a place in a call
    kInCall,
    kFull,     // waits for a poll
    kParked,   // waits for the server's notice of new messages
    kResting,  // at its end, but the server did not park it; asks again after a pause
    kFailed,   // begins again after a pause
  };

  FeedBuffer(FeedName name, StreamRef stream, int topicUniq, std::shared_ptr<ChangelogTag> tag);

  bool IsReadable() const { return !paused && !heldForCallback && !leaving; }
  // The user is not told of it before it has its start.
  bool AwaitsStart() const { return !isListed && state == State::kNeedsStart; }
  // Of the next message to hand out, or below it.
  std::optional<int64_t> position() const { return lastRead ? *lastRead + 1 : start; }

  // Takes over how far the consumer had come before it lost the partition for a while.
  void GoOnFrom(const FeedBuffer& lost);
  // For one that starts with its cursor: without any it begins where the lost one did.
  void BeginLike(const FeedBuffer& lost);

  std::string KeyOf(int64_t offset) const;
  // Low enough for the row that holds the offset.
  std::string StartKeyFor(int64_t offset) const;
  // These decode the rows of a reply. A row that fails has its `err`.
  ScanHooks hooks();

  const FeedName name;
  const StreamRef stream;
  const int topicUniq;
  const std::shared_ptr<ChangelogTag> tag;
  const std::string endKey;
  const std::string seqPrefix;  // of all its keys
  const bool isSnapshot;

  // ---- As its topic has it

  // Where "latest" begins without a commit.
  enum class Latest {
    kEnd,    // the end, until the partition is listed
    kSince,  // what was sent since it was asked for
    kZero,   // the first message: the partition is younger than the subscription
  };
  Latest latest = Latest::kEnd;
  int64_t since = 0;         // by the wall clock, in milliseconds
  bool isExplicit = false;   // its commits have no condition
  int64_t assignSeqNum = 0;  // the last assignment that gave it to this consumer
  bool isOvertaken = false;  // somebody has committed under a later one
  bool paused = false;
  bool heldForCallback = false;
  bool isListed = true;  // the consumer's list of partitions has it
  bool leaving = false;

  // ---- Positions

  std::optional<int64_t> start;
  std::optional<int64_t> startBefore;  // of BeginLike
  std::optional<int64_t> lastRead;
  int64_t lastReadOffTS = 0;
  std::optional<int64_t> committed;
  std::string commitMetadata;
  int commitsOnTheirWay = 0;

  // ---- For the next poll, behind the rows

  int error = 0;
  bool isDry = false;       // the last reply was empty, and at the end
  int64_t lastEOFOff = -2;  // what was last read, or -1, when the end was told

  // ---- Fetching

  State state = State::kStopped;
  uint64_t turn = 0;  // counts the changes of state
  std::shared_ptr<Scanner> scanner;
  int64_t memory = 0;  // that the budget holds for the scanner's rows
  TabletRef tablet;
  MessageFetcher* fetcher = nullptr;
  uint64_t activatedAtSeq = 0;
  std::chrono::steady_clock::time_point parkedAt;
  bool reachedEnd = false;  // by a call that left after that
  int emptyReplies = 0;     // in a row, that did not park it
  int failures = 0;         // in a row
  bool needsDirectScan = false;
  bool needsTag = false;                    // a change names a family that the tag lacks
  std::atomic<int64_t> tagReadForRow = -1;  // decoders read it without the lock
};

using FeedRef = std::shared_ptr<FeedBuffer>;

// For a job, a call or a timer. It is void once the partition's state has changed.
struct FeedTicket {
  explicit FeedTicket(FeedBuffer& feed) : feed(feed.shared_from_this()), turn(feed.turn) {}
  bool IsValid() const { return feed->turn == turn; }

  FeedRef feed;
  uint64_t turn;
};

}  // namespace kivo::fs
