// Tells a user which topics a pattern and a list stand for. It subscribes to nothing.
#pragma once

#include <deque>
#include <future>
#include <map>

#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/listener/callback_mutex.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/topic_scan.h"

namespace kivo::fs {

class TopicRefresher {
 public:
  using Callback = std::shared_ptr<TopicRefresherCallback>;

  explicit TopicRefresher(ListenerImpl& listener) : listener_(listener) {}

  [[nodiscard]] int SetRegex(const char* regex, const char* blacklist, Callback callback);
  [[nodiscard]] int SetList(std::span<const StringRef> topics, Callback callback);
  // Waits for a refresh that is under way, and lets go of the callbacks.
  void Close(Deadline deadline);

 private:
  struct Subscriber {
    Callback callback;
    bool isNew = false;       // its callback comes even if nothing has changed
    uint64_t numChanges = 0;  // of what is asked for
    PeriodicThread thread;
  };
  struct Listed {
    bool exists = false;
    int topicUniq = 0;
    int numFeeds = 0;
    bool operator==(const Listed&) const = default;
  };

  struct Question {
    std::vector<std::string> topics;
    std::future<TopicRows> rows;
  };

  using ByStream = std::map<std::string, std::map<std::string, Listed>>;  // and topic

  [[nodiscard]] int Register(Subscriber* who, void (TopicRefresher::*refresh)(), Callback callback,
                             const char* verb, const std::function<int()>& change);
  // Runs a look-up without the lock. False when its result is of no use any more.
  [[nodiscard]] bool LookUp(const Subscriber& who, const std::function<void()>& ask);
  void UpdateRegexTopicSubscriptions();
  void UpdateListTopicSubscriptions();
  std::map<std::string, TopicRows> AskForEachStream(const ByStream& listed);
  void Report(Subscriber* who, const std::deque<SkarelTopicFeed>& topics);

  ListenerImpl& listener_;

  CallbackMutex subscriptionMtxPA_;  // guards what follows; held over the callbacks
  Subscriber ofRegex_;
  std::optional<RegexSubscription> regex_;
  std::vector<std::string> matching_;
  Subscriber ofList_;
  ByStream listed_;

  // The list's thread alone uses these.
  JobLanes lookUps_{"ListenerLookUp", listener_.user()};
  std::map<std::string, Question> asked_;  // by stream
};

}  // namespace kivo::fs
