// A consumer's commits. Each is copied when it is accepted. What it says of one stream is stored in
// that order, by a job or by the thread that waits for it, and waits for no other stream's servers.
// Either stores all that is accepted by then. Of several rows for one partition only the last is
// stored, and answers for all.
#pragma once

#include <condition_variable>
#include <map>
#include <thread>
#include <vector>

#include "fs/client/skarel/cc/listener/deadline.h"
#include "fs/client/skarel/cc/listener/partitions.h"

namespace kivo::fs {

class Committer {
 public:
  using Callback = std::shared_ptr<ListenerCommitCallback>;

  Committer(ListenerImpl& listener, Callback autoCommitCb)
      : listener_(listener), autoCommitCb_(std::move(autoCommitCb)) {}

  [[nodiscard]] int CommitFeeds(FeedList feeds, std::span<const int64_t> offsets,
                                std::span<const StringRef> metadatas, bool sync, Callback callback);
  [[nodiscard]] int CommitAll(bool sync, Callback callback);
  void AutoCommit();

  // Returns when all that the stream is to hear by now has been stored, or has failed.
  void WaitForAccepted(StringRef stream);
  // Returns when what was committed for these partitions of one stream before they left and came
  // back is stored, so that their cursors may be read.
  void WaitForThoseOfReturned(std::span<const FeedBuffer* const> feeds);

  // For a consumer that closes: the final commit, if commits are automatic, and a wait for all.
  void Finish(Deadline deadline);
  // Returns when all commits are stored and their callbacks have returned, or the time is over.
  void WaitForCallbacks(Deadline deadline);

 private:
  using Lock = std::unique_lock<std::mutex>;

  struct Commit;
  using CommitRef = std::shared_ptr<Commit>;
  struct Row {
    FeedRef feed;
    size_t entry;
    int64_t timestamp;
    int64_t assignSeqNum;
    std::optional<int64_t> previous;
    CommitRef commit = {};  // once it is accepted
  };
  struct Commit {
    std::vector<CommitEntry> entries;
    std::vector<Row> rows;  // of those that the consumer has, until it is accepted
    Callback callback;
    bool isAsync = false;  // the write queue calls back
    size_t rowsLeft = 0;   // to be stored
    int err = 0;
  };
  // One stream's rows.
  struct Queue {
    std::vector<Row> accepted;
    std::vector<Row> storing;  // accepted before those; somebody stores them
    uint64_t numAccepted = 0;  // ever
    uint64_t numStored() const { return numAccepted - accepted.size() - storing.size(); }
  };

  Lock MainLock() const { return Lock(listener_.partitions().mutex()); }
  static void AddRow(Commit* commit, FeedBuffer* feed, CommitEntry entry);
  CommitRef ChooseAll(bool withThoseOnTheirWay) const;
  [[nodiscard]] int Run(Lock& lock, const CommitRef& commit, bool sync, Callback callback);
  Queue& QueueOf(StringRef stream);
  std::vector<Queue*> Accept(const CommitRef& commit);
  void ScheduleStoring(Queue& queue);
  void HelpUntilStored(Lock& lock, Queue& queue, uint64_t number);
  void StoreAccepted(Lock& lock, Queue& queue);
  [[nodiscard]] int StoreRow(const Row& row) const;
  static void Apply(const Row& row);
  // Has jobs store it. If that takes longer, `late` is called back from the write queue.
  [[nodiscard]] bool IsStoredBy(Lock& lock, const CommitRef& commit, Deadline deadline,
                                const Callback& late);
  void CallBackLater(const CommitRef& commit);
  void Complete(Commit& commit);

  ListenerImpl& listener_;

  // Guarded by the consumer's main lock.
  Callback autoCommitCb_;
  std::map<std::string, Queue, std::less<>> queues_;  // by stream; they stay
  int callbacksDue_ = 0;                              // of those that nobody waits for
  std::thread::id autoCommitting_;  // until the callback of an automatic commit has returned
  std::condition_variable commitCV_;
};

}  // namespace kivo::fs
