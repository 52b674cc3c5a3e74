// The partitions that a consumer reads, and all that brings their messages to a poll.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/listener/deadline.h"
#include "fs/client/skarel/cc/listener/feed_buffer.h"
#include "fs/client/skarel/cc/listener/fetch_budget.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"

namespace kivo::fs {

struct FetcherWorkItem;
struct StoredOffset;

class Partitions {
 public:
  explicit Partitions(ListenerImpl& listener);
  ~Partitions();

  // Holds the consumer's main lock. When it ends, it fills the calls that can leave, unlocks, and
  // does what must not be done under the lock: sending, starting jobs, freeing rows.
  class Change {
   public:
    explicit Change(Partitions& partitions) : partitions_(partitions), lock_(partitions.mutex()) {}
    ~Change() {
      if (partitions_.hasDeferred_) partitions_.Finish(lock_);
    }

   private:
    Partitions& partitions_;
    std::unique_lock<std::mutex> lock_;
  };
  // The same lock, for code that changes no partition's state.
  std::mutex& mutex() const { return listenerMtx_; }

  // ==== With the lock held (partitions.cc)

  // Null for one that the consumer does not have.
  FeedBuffer* Find(const SkarelTopicFeed& name) const;
  template <class Visit>
  void ForEach(Visit visit) const {
    for (const auto& [name, feed] : feeds_) visit(*feed);
  }

  // ==== Inside a Change (partitions.cc)

  // It takes the place of one with the same name.
  void Add(const FeedRef& feed);
  void Remove(FeedBuffer& feed);
  // Drops what is fetched ahead, and goes on from the position if the partition may be read.
  void Restart(FeedBuffer& feed);
  // For the next poll, of a partition that the consumer need not have.
  void AddToFeedWithErrorList(FeedName name, int error);
  // Lets the polls that wait look again.
  void WakePolls();

  // ==== These take the lock

  void SetPaused(FeedList feeds, bool paused);
  // Restarts all, which stops them when the consumer is closing.
  void RestartAll();
  void RemoveAll();
  int64_t memoryInUse() const;

  // ---- poll.cc

  [[nodiscard]] int Poll(ListenerResultSet* resultSet, uint64_t timeoutMs);
  void Wakeup();
  // For messages that a poll has given but the user has not got: the next polls give them again.
  void TakeBack(ListenerResultSet& resultSet);
  // The next poll is the first of a subscription.
  void ExpectFirstPoll() { firstPollPending_ = true; }

  // ---- positions.cc

  [[nodiscard]] int Seek(FeedList feeds, std::span<int64_t> offsets);
  [[nodiscard]] int QueryPosition(const SkarelTopicFeed& name, int64_t* offset);
  [[nodiscard]] int QueryCommitted(const SkarelTopicFeed& name, int64_t* offset,
                                   std::string* metadata);
  // Null for one that the consumer does not have.
  FeedRef Hold(const SkarelTopicFeed& name) const;
  // Returns when each has its start or has failed, or when the time is over.
  void WaitForStarts(std::span<const FeedRef> feeds, Deadline deadline);
  // Whether it would return at once for all.
  bool HaveStarts() const;
  // From now on the user knows of them.
  void SetListed(std::span<const FeedRef> feeds);
  // For a member that may have been expelled: marks the stream's partitions that another has had,
  // and of the topics that were just dealt also those whose cursors can't be read in a few seconds.
  void FindOvertaken(StringRef stream, const std::set<std::string, std::less<>>& dealt);

  // Runs a job that may wait for a server, and holds the consumer until then.
  void RunJob(JobLanes::Lane lane, std::function<void()> job, const JobPlace& place);

 private:
  friend class MessageFetcher;
  using State = FeedBuffer::State;
  using Tickets = std::vector<FeedTicket>;

  // What a Change leaves for its end.
  struct Deferred {
    std::vector<FetcherWorkItem*> calls;
    Tickets needStart;
    Tickets needServer;
    std::set<std::pair<KivClient*, uint32_t>> containersToFind;  // whatever the cache says
    std::vector<std::pair<FeedTicket, std::chrono::milliseconds>> pauses;
    RetiredBuffers usedRows;
    std::vector<std::shared_ptr<void>> garbage;
    bool pumps = false;
    bool wakesPolls = false;
    bool refreshes = false;
  };

  // ---- partitions.cc

  Deferred& deferred() {
    hasDeferred_ = true;
    return deferred_;
  }
  void Finish(std::unique_lock<std::mutex>& lock);
  void Pump();
  void File(FeedBuffer& feed, State state);
  void Activate(FeedBuffer& feed);
  // A partition as servers know it. A stream that is read under two names has two of each.
  std::vector<FeedBuffer*> FindNamed(const KivClient& client, const Fid& stream,
                                     StringRef seqPrefix) const;
  void Fail(FeedBuffer& feed, int err);
  void StartPause(const FeedTicket& ticket, std::chrono::milliseconds time);
  void Charge(FeedBuffer& feed, int64_t memory);
  void DropRows(FeedBuffer& feed);
  void AddFeedToHasDataList(FeedBuffer& feed);
  // RunJob for one that reads. A silent server that leads very many containers may take all threads
  // that these have, but neither a commit nor the group waits for them.
  void RunRead(JobLanes::Lane lane, std::function<void()> job, const JobPlace& place);

  // ---- placement.cc

  void RunAtTablet(const FeedTicket& ticket, StringRef key, std::function<void()> job);
  void Place(const FeedTicket& ticket);
  MessageFetcher& LookupAndCreate(KivClient& client, std::span<RpcBinding* const> bindings);
  // Does nothing for a void ticket, or for 0.
  void FailJob(const FeedTicket& ticket, int err);
  enum StreamLane : uint64_t { kCursors, kTablets, kSchema };
  void RunForEachStream(Tickets tickets, StreamLane lane,
                        const std::function<void(const Tickets&)>& job);
  void FindTablets(const Tickets& tickets);

  // ---- positions.cc

  using CursorUse = std::function<void(const FeedTicket&, const StoredOffset&)>;
  void ReadCursors(const Tickets& tickets, const CursorUse& use);
  void FetchStartOffsets(const Tickets& tickets);
  [[nodiscard]] int ChooseStart(FeedBuffer& feed, const StoredOffset& cursor, bool* needsEnd);
  [[nodiscard]] int StartAtEnd(FeedBuffer& feed);
  [[nodiscard]] int GetStartOffset(FeedBuffer& feed);
  [[nodiscard]] int getFirstUnexpiredRecordOffset(FeedBuffer& feed, int64_t start, int64_t* offset);

  // ---- poll.cc

  bool HasArrivalsDue() const;
  enum class Turn { kDrained, kGoesOn, kRefused };
  void PollLockHeld(ListenerResultSet* resultSet);
  Turn TakeRows(FeedBuffer& feed, ListenerResultSet* resultSet);
  Turn TakeEnd(FeedBuffer& feed, ListenerResultSet* resultSet);
  Turn TakeRowError(FeedBuffer& feed, ScannedRow& row, ListenerResultSet* resultSet);
  bool IsEndDue(const FeedBuffer& feed) const;

  ListenerImpl& listener_;
  JobLanes jobs_{"ListenerJob", listener_.user()};
  JobLanes reads_{"ListenerRead", listener_.user()};
  std::atomic<bool> firstPollPending_ = true;

  mutable std::mutex listenerMtx_;  // guards what follows, the fetchers and the feed buffers
  FeedMap<FeedRef> feeds_;
  std::multimap<StringRef, FeedBuffer*> bySeqPrefix_;  // see FindNamed
  std::vector<std::unique_ptr<MessageFetcher>> fetchers_;
  size_t nextFetcher_ = 0;
  FetchBudget budget_;
  uint64_t activationSeq_ = 0;  // of activations and notification calls

  List<FeedBuffer, ByData> hasData_;
  std::deque<std::pair<FeedName, int>> feedWithErrorList_;
  bool wakeup_ = false;
  uint64_t pollEvents_ = 0;
  int waitingPolls_ = 0;
  std::condition_variable listenerFetchDataCv_;
  std::condition_variable startFound_;

  Deferred deferred_;
  bool hasDeferred_ = false;
};

}  // namespace kivo::fs
