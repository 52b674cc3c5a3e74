// Where a partition is begun, where it stands, and how it is moved.

#include <future>

#include "fs/client/skarel/cc/listener/commit.h"
#include "fs/client/skarel/cc/listener/cursors.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/topic_rows.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Decides where each partition begins, answers where it stands and what its group has committed,
// and moves it on a seek. A start comes from the group's cursor, an earlier start, the reset
// policy or the partition's end: ChooseStart settles what needs no further request, and StartAtEnd
// does the rest. Both set `feed.start` within a Change and leave it alone if it is there already,
// so background jobs and callers' questions may race. Questions to servers are asked before the
// Change is made, and their answers are checked against the feed's state again inside it.
std::string CursorKeyOf(const ListenerImpl& listener, const FeedBuffer& feed) {
  return CursorKey(*feed.name, feed.topicUniq, listener.config().groupId());
}

// Of partitions of one stream. A consumer without a group has none.
std::vector<StoredOffset> CursorsOf(const ListenerImpl& listener,
                                    std::span<const FeedBuffer* const> feeds) {
  // Both ways out must give one entry per feed in the order of `feeds`, because ReadCursors pairs
  // `cursors[i]` with its ticket `i`.
  if (!listener.IsPartOfListenerGrp()) return std::vector<StoredOffset>(feeds.size());
  // Goes ahead of the read: a cursor fetched while a commit is still under way could be older than
  // that commit.
  listener.committer().WaitForThoseOfReturned(feeds);
  // `feeds` must not be empty and must be of one stream, for the first one's inode and client
  // serve them all.
  const SkarelStreamInfo& stream = *feeds.front()->stream;
  std::optional<ScopedIdentity> identity;
  if (int err = listener.ActAsUser(stream.kivClient(), &identity)) {
    // With isAbsent false, ChooseStart hands this error on. Were it true, a refused identity would
    // look like a group that has not committed yet, and the reset policy would move the partition.
    return std::vector(feeds.size(), StoredOffset{.err = err, .isAbsent = false});
  }
  std::vector<std::string> keys;
  for (const FeedBuffer* feed : feeds) keys.push_back(CursorKeyOf(listener, *feed));
  return FetchCursors(stream.inode(), keys);
}

// The offset that the partition's next message will get.
int FindEnd(const ListenerImpl& listener, const FeedBuffer& feed, int64_t* end) {
  std::optional<ScopedIdentity> identity;
  int64_t last = 0;
  if (int err = listener.ActAsUser(feed.stream->kivClient(), &identity)) return err;
  // `last` is the newest message's offset, so 41 gives an end of 42. On failure `end` keeps the
  // caller's value.
  if (int err = FindLastSeq(feed.stream->inode(), feed.name->topicName(), feed.name->topicFeedID(),
                            feed.topicUniq, &last)) {
    return err;
  }
  *end = last + 1;
  return 0;
}

// Where the messages of the last minute before `time` begin, for clocks differ. Leaves `offset` as
// it is if there are none.
int FindSince(const ListenerImpl& listener, const FeedBuffer& feed, int64_t time, int64_t* offset) {
  constexpr int64_t kMaxClockSkewMs = 60'000;
  std::optional<ScopedIdentity> identity;
  std::optional<StoredMessage> first;
  if (int err = listener.ActAsUser(feed.stream->kivClient(), &identity)) return err;
  // A time of 1'000'000 searches from 940'000, and one of 30'000 from 0 instead of a negative
  // time.
  const int err = FindFirstAtOrAfter(feed.stream->inode(), *feed.name, feed.topicUniq,
                                     std::max<int64_t>(time - kMaxClockSkewMs, 0), &first);
  if (first) {  // a poll tells of a bad row
    *offset = first->offset;
  } else if (err == ENOSYS) {  // the server can't search
    *offset = 0;
  } else {
    // Also the way out when nothing was found without an error: this returns 0 then, and `offset`
    // still has what the caller put there, which for StartAtEnd is the end.
    return err;
  }
  return 0;
}

// The first stored message at `start` or behind it, if there is one. In the calling thread's name.
int FindMessage(FeedBuffer& feed, int64_t start, uint64_t consumerId,
                std::optional<int64_t>* offset) {
  // Bounds the work of one call, since a long run of rows may hold nothing at `start` or behind
  // it.
  constexpr int kMaxRows = 5 * kSkarelBatchSizeMessages + 1;
  Inode& stream = feed.stream->inode();
  Scanner scanner;
  if (int err = scanner.Init(stream, feed.StartKeyFor(start), feed.endKey, {})) {
    KTRACE(StreamsListener, Err, "getFirstUnexpiredRecordOffset: Count not init scanner, error %d",
           err);
    return err;
  }
  scanner.SetConsumerId(consumerId);
  for (int numRows = 0; numRows < kMaxRows; ++numRows) {
    ScannedRow row;
    int count = 0;
    if (int err = scanner.Next(1, &row, &count)) {
      KTRACE(StreamsListener, Err,
             "getFirstUnexpiredRecordOffset: Scanner failed to get a row with error %d", err);
      return PositiveCode(err);
    }
    // The range is exhausted. Success with an empty `offset` tells the caller that no message is
    // stored there, unlike the EAGAIN below.
    if (count == 0) return 0;
    Arena arena;
    (void)feed.hooks().cdcDecoder(&stream, &arena, &row, &feed);  // a poll tells of a bad row
    // A row holds several messages and may begin before `start`. With seq 100 and deltas 0, 0, 3
    // they are at 100, 101 and 105, so a start of 102 finds 105.
    for (int i = 0; i < row.numMsgs && !*offset; ++i) {
      if (const int64_t at = row.seq + i + row.msgOffsetDeltas[i]; at >= start) *offset = at;
    }
    if (*offset) return 0;
  }
  KTRACE(StreamsListener, Err,
         "getFirstUnexpiredRecordOffset: consumed 64 * 5 rows, seq not found");
  // The row limit was reached before the end of the range, so it is not known whether a message
  // exists.
  return EAGAIN;
}

}  // namespace

// ---- The start. The first to find one sets it: a job, a question or a seek.

int Partitions::ChooseStart(FeedBuffer& feed, const StoredOffset& cursor, bool* needsEnd) {
  const AutoResetOffset policy = listener_.config().autoOffsetReset();
  // The order of the cases matters: a cursor beats all else, a failed read stops the choice, an
  // earlier start comes next, and the policy is last.
  Change change(*this);
  *needsEnd = false;
  // Another thread may have set a start, or the user may have sought, while the cursor was being
  // fetched. That start stands, and `needsEnd` remains false so that the caller stops too.
  if (feed.start) return 0;
  if (cursor.err == 0) {
    feed.start = cursor.offset;
    // A commit already noted here stays, since the cursor may have been read before it.
    if (!feed.committed)
      std::tie(feed.committed, feed.commitMetadata) = std::tie(cursor.offset, cursor.metadata);
  } else if (!cursor.isAbsent) {
    // A passing failure must not be taken for a missing cursor, or a group would be reset and skip
    // or repeat messages. `start` remains empty.
    return cursor.err;
  } else if (feed.startBefore && policy != RESET_EARLIEST_OFFSET) {
    // Holds under RESET_NONE as well, so a partition that had a start before does not fail with
    // ENOENT.
    feed.start = feed.startBefore;
  } else if (policy == RESET_NONE) {
    return ENOENT;
  } else if (policy == RESET_LATEST_OFFSET && feed.latest != FeedBuffer::Latest::kZero) {
    *needsEnd = true;
    return 0;
  } else {
    // For the earliest policy, and for a partition marked kZero under the latest one: there even
    // the first message counts as new.
    feed.start = 0;
  }
  Restart(feed);
  return 0;
}

// Once the user knows of the partition, what was sent since may lie before its end.
int Partitions::StartAtEnd(FeedBuffer& feed) {
  int64_t start = 0;
  // The end is read before the cursor. The other way round, a first commit made between the two
  // reads would go unseen, and the messages from it up to the end would be skipped.
  if (int err = FindEnd(listener_, feed, &start)) return err;
  if (listener_.IsPartOfListenerGrp()) {
    // An expelled member may just have made the first commit, from which on the group misses
    // nothing.
    const FeedBuffer* const feeds[] = {&feed};
    bool needsEnd;
    const int err = ChooseStart(feed, CursorsOf(listener_, feeds).front(), &needsEnd);
    // Goes on only if there is still neither a cursor nor a start. Otherwise ChooseStart has
    // settled it or failed.
    if (err != 0 || !needsEnd) return err;
  }
  // At most two rounds. The first takes the end if the partition is still marked kEnd; if not, the
  // second searches by time. The loop lets that search, which asks a server, run outside the
  // Change.
  for (bool hasSearched = false;; hasSearched = true) {
    if (hasSearched) {
      if (int err = FindSince(listener_, feed, feed.since, &start)) return err;
    }
    Change change(*this);
    if (feed.start) return 0;
    // Must be checked within the Change, because SetListed may turn kEnd into kSince while the end
    // is being looked up.
    if (!hasSearched && feed.latest != FeedBuffer::Latest::kEnd) continue;
    feed.start = start;
    Restart(feed);
    return 0;
  }
}

// A stream's cursors are with several servers. Each container has its lane, so that a silent one
// holds up no others, and one thread, whatever the number of topics.
void Partitions::ReadCursors(const Tickets& tickets, const CursorUse& use) {
  // Container numbers fill the low 32 bits, so this bit keeps the lanes apart: container 7 gets
  // lane 0x100000007.
  constexpr uint64_t kOfCursors = 1ull << 32;  // not the lanes of RunAtTablet
  // Copies `use` instead of referring to it, since a job may run after ReadCursors has returned.
  const auto read = [this, use](const Tickets& its) {
    // A closing listener gets no answer for these tickets, so a caller must not count on `use`
    // being called for each.
    if (listener_.closing()) return;
    std::vector<const FeedBuffer*> feeds;
    for (const FeedTicket& ticket : its) feeds.push_back(ticket.feed.get());
    const std::vector<StoredOffset> cursors = CursorsOf(listener_, feeds);
    for (size_t i = 0; i < its.size(); ++i) use(its[i], cursors[i]);
  };
  // No server has to be asked without a group, so the tickets are answered at once in this thread.
  if (!listener_.IsPartOfListenerGrp()) return read(tickets);
  const SkarelStreamInfo& stream = *tickets.front().feed->stream;
  std::optional<ScopedIdentity> identity;
  // A refusal is not returned here but passed to `use` for each ticket below, the one way a caller
  // hears of errors.
  const int refused = listener_.ActAsUser(stream.kivClient(), &identity);
  std::map<uint32_t, Tickets> byContainer;
  for (const FeedTicket& ticket : tickets) {
    if (listener_.closing()) return;
    TabletRef tablet;
    int err = refused;
    if (err == 0) {
      err = stream.inode().GetTabletEntry(CursorKeyOf(listener_, *ticket.feed), &tablet);
    }
    if (err == 0) {
      byContainer[tablet->fid.cid].push_back(ticket);
    } else {
      use(ticket, {.err = PositiveCode(err), .isAbsent = false});
    }
  }
  for (auto& [cid, its] : byContainer) {
    // CursorsOf takes on the user's identity again inside the job, because the one above ends with
    // this function.
    RunRead({&stream, kOfCursors | cid}, [read, its = std::move(its)] { read(its); },
            {&stream.kivClient(), cid, JobPlace::kScans});
  }
}

void Partitions::FetchStartOffsets(const Tickets& tickets) {
  ReadCursors(tickets, [this](const FeedTicket& ticket, const StoredOffset& cursor) {
    // ChooseStart writes this before any return, so it can be read after an error too.
    bool needsEnd;
    FailJob(ticket, ChooseStart(*ticket.feed, cursor, &needsEnd));
    if (!needsEnd) return;
    // The end is with the tablet of the partition's last key, not with the cursors' container,
    // hence a second job for it.
    RunAtTablet(ticket, ticket.feed->endKey, [this, ticket] {
      if (!listener_.closing()) FailJob(ticket, StartAtEnd(*ticket.feed));
    });
  });
}

// The blocking counterpart of FetchStartOffsets, which does the same steps in the calling thread.
int Partitions::GetStartOffset(FeedBuffer& feed) {
  const FeedBuffer* const feeds[] = {&feed};
  bool needsEnd;
  if (int err = ChooseStart(feed, CursorsOf(listener_, feeds).front(), &needsEnd)) return err;
  return needsEnd ? StartAtEnd(feed) : 0;
}

// One deadline serves all the feeds together. The caller is not told whether it passed, and a
// deadline in the past makes this a mere check.
void Partitions::WaitForStarts(std::span<const FeedRef> feeds, Deadline deadline) {
  std::unique_lock lock(listenerMtx_);
  for (const FeedRef& feed : feeds) {
    MayWaitHere();
    startFound_.wait_until(lock, deadline, [&] { return !feed->AwaitsStart(); });
  }
}

bool Partitions::HaveStarts() const {
  std::lock_guard lock(listenerMtx_);
  return std::ranges::none_of(feeds_, [](const auto& held) { return held.second->AwaitsStart(); });
}

void Partitions::SetListed(std::span<const FeedRef> feeds) {
  std::lock_guard lock(listenerMtx_);
  for (const FeedRef& feed : feeds) {
    feed->isListed = true;
    // A StartAtEnd still under way sees this change and searches from `since`, instead of taking
    // an end that may lie behind messages sent after the user was told.
    if (feed->latest == FeedBuffer::Latest::kEnd) feed->latest = FeedBuffer::Latest::kSince;
  }
}

// Marks the stream's partitions for which the group's cursor has a newer assignment number than
// ours. It waits at most five seconds; what has no answer by then is marked only if its topic is
// in `dealt`. Reassign acts on the mark.
void Partitions::FindOvertaken(StringRef stream, const std::set<std::string, std::less<>>& dealt) {
  const Deadline patience = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  // No value is ever set. The last copy of `use` to go destroys the promise, which makes the
  // future ready; wait_until does not throw for that, while get() would.
  auto jobs = std::make_shared<std::promise<void>>();  // it ends with the last of them
  const std::future<void> end = jobs->get_future();
  const auto unanswered = std::make_shared<std::set<FeedRef>>();  // guarded by the main lock
  Tickets held;
  std::unique_lock lock(listenerMtx_);
  ForEach([&](FeedBuffer& feed) {
    if (feed.name->streamName() != stream) return;
    held.emplace_back(feed);
    unanswered->insert(held.back().feed);
  });
  // Has to be released before the jobs start, for `use` takes the same lock.
  lock.unlock();
  {
    // The promise is moved in and the block ends before the wait. A copy left in this function
    // would keep the future from becoming ready and cost the full five seconds.
    const auto use = [this, unanswered, jobs = std::move(jobs)](const FeedTicket& ticket,
                                                                const StoredOffset& cursor) {
      // A failed read leaves the partition among the unanswered, while a cursor that is surely
      // absent counts as an answer.
      if (cursor.err != 0 && !cursor.isAbsent) return;
      const std::lock_guard mainLock(listenerMtx_);
      // A cursor written under assignment 8 overtakes a partition held under 7; an equal number
      // does not. A mark set earlier stays.
      ticket.feed->isOvertaken |= cursor.assignSeqNum > ticket.feed->assignSeqNum;
      unanswered->erase(ticket.feed);
    };
    RunForEachStream(std::move(held), kCursors,
                     [this, use](const Tickets& its) { ReadCursors(its, use); });
  }
  end.wait_until(patience);
  // Late jobs may still call `use` after the deadline. The lock and the shared set keep that
  // harmless to the loop below.
  lock.lock();
  for (const FeedRef& feed : *unanswered) {
    feed->isOvertaken |= dealt.contains(feed->name->topicName());
  }
}

// ---- Questions

int Partitions::getFirstUnexpiredRecordOffset(FeedBuffer& feed, int64_t start, int64_t* offset) {
  const uint64_t consumerId = listener_.config().clientIdNum();
  std::optional<ScopedIdentity> identity;
  std::optional<int64_t> first;
  if (int err = listener_.ActAsUser(feed.stream->kivClient(), &identity)) return err;
  if (int err = FindMessage(feed, start, consumerId, &first)) return err;
  // With start 10, nothing found and an end of 25, the range is scanned once more, and 25 is the
  // answer if it is still empty. With an end of 10 or less the answer is 10 without a second scan.
  int64_t end = start;
  if (int err = first ? 0 : FindEnd(listener_, feed, &end)) {
    KTRACE(StreamsListener, Err, "getFirstUnexpiredRecordOffset: FindLastSeqNum errored %d", err);
    return err;
  }
  // Those between have expired, unless they have only just come.
  if (int err = end > start ? FindMessage(feed, start, consumerId, &first) : 0) return err;
  *offset = first.value_or(std::max(start, end));
  return 0;
}

int Partitions::QueryPosition(const SkarelTopicFeed& name, int64_t* offset) {
  *offset = 0;
  const FeedRef feed = Hold(name);
  if (!feed) {
    KTRACE(StreamsListener, Err, "Positioned queried for a unsubscribed feed");
    return ENOENT;
  }
  std::unique_lock lock(listenerMtx_);
  // Finding a start asks servers, so the lock is let go meanwhile. The position read below counts
  // on a start being set by then.
  if (!feed->start) {
    lock.unlock();
    if (int err = GetStartOffset(*feed)) return err;
    lock.lock();
  }
  const int64_t position = *feed->position();
  const bool hasRead = feed->lastRead.has_value();
  lock.unlock();
  // Before the first read the position may point at messages that have expired, so the first one
  // still stored is looked for.
  if (!hasRead) return getFirstUnexpiredRecordOffset(*feed, position, offset);
  *offset = position;
  return 0;
}

int Partitions::QueryCommitted(const SkarelTopicFeed& name, int64_t* offset,
                               std::string* metadata) {
  *offset = 0;
  std::unique_lock lock(listenerMtx_);
  const FeedBuffer* feed = Find(name);
  // Remembered now, because `feed` is a plain pointer that must not be used once the lock is
  // released.
  const bool isHeld = feed;
  if (feed && feed->committed) {
    *offset = *feed->committed;
    if (metadata) *metadata = feed->commitMetadata;
    return 0;
  }
  lock.unlock();

  StreamUse stream;
  SkarelTopicMetaEntry topic;
  if (int err = stream.Open(listener_, name.streamName())) return err;
  if (int err = listener_.LookupTopicMetaEntry(stream, name.topicName(), &topic)) {
    return stream.Done(PositiveCode(err));
  }
  if (topic.isdeleted()) return ENOENT;
  if (std::ranges::count(topic.feedids(), name.topicFeedID()) == 0) return EINVAL;
  // Without a group there is no cursor to ask for: ENOMSG tells of a held partition without a
  // commit, ENOENT of one that is not held.
  if (!listener_.IsPartOfListenerGrp()) return isHeld ? ENOMSG : ENOENT;
  const std::string key[] = {CursorKey(name, topic.topicuniq(), listener_.config().groupId())};
  const StoredOffset cursor = FetchCursors(stream->inode(), key).front();
  if (cursor.err != 0) return stream.Done(cursor.err);
  *offset = cursor.offset;
  if (metadata) *metadata = cursor.metadata;
  return 0;
}

// ---- Seeking

int Partitions::Seek(FeedList names, std::span<int64_t> offsets) {
  if (names.size() != offsets.size()) return EINVAL;
  std::vector<FeedRef> feeds;
  for (const SkarelTopicFeed* name : names) {
    // All names are resolved before anything is changed, so one unknown partition fails the call
    // and moves none.
    if (feeds.emplace_back(Hold(*name))) continue;
    KTRACE(StreamsListener, Err, "Seek called on unsubscribed partitions");
    return ENOENT;
  }
  int firstErr = 0;
  for (size_t i = 0; i < feeds.size(); ++i) {
    const int err =
        offsets[i] == ListenerImpl::kEnd ? FindEnd(listener_, *feeds[i], &offsets[i]) : 0;
    // One partition whose end can't be found does not stop the others. Its offset stays kEnd, by
    // which the next loop skips it, and the first error is returned.
    if (firstErr == 0) firstErr = err;
  }
  Change change(*this);
  for (size_t i = 0; i < feeds.size(); ++i) {
    if (offsets[i] == ListenerImpl::kEnd) continue;
    FeedBuffer& feed = *feeds[i];
    // Replaces any start, unlike ChooseStart. What was read and committed before belongs to the
    // old position and is forgotten with it.
    feed.start = offsets[i];
    feed.lastRead = feed.committed = std::nullopt;
    feed.commitMetadata.clear();
    feed.lastReadOffTS = 0;
    feed.lastEOFOff = -2;
    // A seek ends a pause, so a caller that wants both must pause afterwards.
    feed.paused = false;
    Restart(feed);
  }
  return firstErr;
}

}  // namespace kivo::fs
