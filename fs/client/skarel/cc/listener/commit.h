// A consumer's commits. Each is copied when it is accepted, and they are stored in that order: by a
// thread of the write queue, or by whoever waits for a later one. Whoever stores takes all that are
// accepted by then. Of several for one partition only the last is stored, and answers for all.
#pragma once

#include <condition_variable>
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

  // Returns when all that are accepted by now have been stored, or have failed.
  void WaitForAccepted();
  // Returns when those are stored that were made for a partition before it left and came back, so
  // that its cursor may be read.
  void WaitForThoseOfReturned();

  // For a consumer who closes: the final commit, if commits are automatic, and a wait for all.
  void Finish(Deadline deadline);
  // Returns when all commits are stored and their callbacks have returned, or the time is over.
  void WaitForCallbacks(Deadline deadline);

 private:
  using Lock = std::unique_lock<std::mutex>;

  struct Row {
    FeedRef feed;
    size_t entry;
    int64_t timestamp;
    int64_t assignSeqNum;
    std::optional<int64_t> previous;
  };
  struct Commit {
    std::vector<CommitEntry> entries;
    std::vector<Row> rows;  // of those that the consumer has
    Callback callback;
    bool isAsync = false;
    bool isDone = false;
    int err = 0;
  };
  using CommitRef = std::shared_ptr<Commit>;

  Lock MainLock() const { return Lock(listener_.partitions().mutex()); }
  static void AddRow(Commit* commit, FeedBuffer* feed, CommitEntry entry);
  CommitRef ChooseAll() const;
  [[nodiscard]] int Run(Lock& lock, const CommitRef& commit, bool sync, Callback callback);
  void Accept(const CommitRef& commit);
  void HelpUntilDone(Lock& lock, const Commit& commit);
  void StoreAccepted(Lock& lock);
  [[nodiscard]] int StoreRow(const Commit& commit, const Row& row) const;
  static void Apply(const Commit& commit, const Row& row);
  void ScheduleStoring();
  void Complete(Commit& commit);
  // For a thread that may be in a callback, and so among those that others wait for.
  void StoreElsewhere();

  ListenerImpl& listener_;

  // Guarded by the consumer's main lock.
  Callback autoCommitCb_;
  std::vector<CommitRef> accepted_;
  std::vector<CommitRef> storing_;  // accepted before those; somebody stores them
  int callbacksDue_ = 0;            // of those that nobody waits for
  std::thread::id autoCommitting_;  // until the callback of an automatic commit has returned
  std::condition_variable commitCV_;
};

}  // namespace kivo::fs
