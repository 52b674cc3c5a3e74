// A consumer as the servers of its group know it: what it asks them, one stream's requests one
// after the other, and the heartbeats by which it stays a member and hears of changes.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/listener/deadline.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/topic_entry.h"

namespace kivo::fs {

enum SubscriptionWorkItemType : uint32_t {
  SUBSCRIBE_TOPICS,
  UNSUBSCRIBE_TOPICS,
  FULL_DISCOVERY,  // names all of a stream's topics, in the place of what the server knows
};

// A request to the stream's server.
struct SubscrWorkItem {
  SubscriptionWorkItemType type;
  std::vector<TopicRef> topics;
};

// Where the heartbeats of a stream go: to the master of its first tablet.
struct MetaServer {
  std::string streamName;
  StreamRef stream = {};
  Fid tablet = {};
  RpcBinding* binding = nullptr;  // null until it is found
  Asker asker = {};
  bool isLookedFor = false;
  uint64_t epoch = 0;  // counts requests, whose answers outdo those of earlier heartbeats
  // No request is under way, or none whose answer is awaited: another server has taken over.
  std::atomic<bool> owesNothing = true;
};

// One stream.
struct SubscrWorkQueue {
  // A topic that the server knows the member wants.
  struct Announced {
    TopicRef topic;
    std::optional<TopicSubscription> update = {};  // yet to be applied
    std::string applied = {};                      // the last one, as bytes
    bool isApplying = false;                       // that one
    std::optional<int64_t> toAcknowledge = {};
    int topicUniq = 0;  // of the topic that this is about; 0 if it is missing

    // Whether what is yet to be applied may take back what was, which must come again then.
    bool IsInDoubt() const {
      return update && (update->error() != 0 || update->topicuniq() != topicUniq);
    }
  };

  MetaServer server;
  std::deque<SubscrWorkItem> items = {};
  bool isAckDue = false;
  bool isAsking = false;  // a job works off these two
  Fid askedStream = {};   // by its last request; for the job alone

  bool hasUpdates = false;
  bool isLookDue = false;   // at the cursors, before these are applied
  bool isLooking = false;   // a job
  bool isApplying = false;  // a poll or the write queue
  bool hasRevoked = false;  // since the last acknowledgement

  bool hasAsked = false;
  bool mayBeExpelled = false;                   // since it last applied what it was dealt
  bool isBack = false;                          // and since then a discovery had an answer
  std::map<std::string, TopicRef> wanted = {};  // once all items have run
  std::map<std::string, Announced> announced = {};
  int failedDiscoveries = 0;  // in a row
  int beatsUntilDiscovery = 0;

  bool CanApply() const { return hasUpdates && !isLookDue && !isLooking && !isApplying; }
};

class GroupMember {
 public:
  explicit GroupMember(ListenerImpl& listener);

  // A GUID, or the member id of the last join.
  std::string listenerId() const;

  // ==== work_queue.cc. A job for each stream asks its server. What the answers change is applied,
  // with the user's callbacks, by polls, or by the write queue if callbacks are asynchronous.

  void EnqueueSubscriptionWorkItem(SubscriptionWorkItemType type, const std::string& streamName,
                                   std::vector<TopicRef> topics);
  bool HasWorkForPoll() const { return hasWorkForPoll_.load(std::memory_order_relaxed); }
  // False when there is none.
  bool RunWorkItem();
  // Whether a server has yet to answer a request, or the answer to be applied.
  bool IsSubscribing() const;
  // Unsubscribes from all in the background, and waits for that.
  void Leave(Deadline deadline);

  // ==== heartbeat.cc

  [[nodiscard]] int StartHeartbeats();
  void EndHeartbeats() { heartbeater_.LetGo(); }
  JoinGroupResponse Join(const JoinGroupDesc& desc, std::shared_ptr<JoinCallback> callback);

  static constexpr int kMissedHBThreshold = 10;

 private:
  using Lock = std::unique_lock<std::mutex>;
  struct Beat;
  // The heartbeats of one kind to one server.
  struct Pulse {
    bool isOut = false;
    int missedServerHB = 0;
  };

  // ---- work_queue.cc. These have the lock.

  void AddWorkItem(SubscrWorkQueue& queue, SubscrWorkItem item);
  void AddDiscovery(SubscrWorkQueue& queue);
  void Schedule();
  void AskServer(Lock& lock, SubscrWorkQueue& queue);
  void LookForSuccessors(Lock& lock, SubscrWorkQueue& queue);
  void Changed(Lock& lock);
  void WakePolls();  // without it

  // ---- assignment.cc. Those with a lock begin and end with it.

  static void OfferUpdate(SubscrWorkQueue* queue, SubscrWorkQueue::Announced* topic,
                          TopicSubscription update);
  [[nodiscard]] int Ask(SubscrWorkQueue& queue, const SubscrWorkItem& item,
                        SubscriptionResponse* reply);
  void ProcessSubscriptionRequest(SubscrWorkQueue& queue, const SubscrWorkItem& item);
  void ProcessUnsubscription(SubscrWorkQueue& queue, const SubscrWorkItem& item);
  void ApplyUpdates(Lock& lock, SubscrWorkQueue& queue);
  void Acknowledge(Lock& lock, SubscrWorkQueue& queue);

  // ---- heartbeat.cc

  [[nodiscard]] int FindServer(MetaServer* server, int lastErr);
  void Heartbeat();
  static void ForgetContainers(const Beat& beat, int err);
  static void BeatEnded(void* beat, int err);
  // These have the lock.
  void ForgetAnswers(MetaServer* server);
  void LookForServer(MetaServer* server, int lastErr);
  Beat* BeatFor(MetaServer* server, HeartbeatType type, std::map<Pulse*, Beat*>* beats);
  void SubscriberBeatEnded(const Beat& beat, int err);
  void TakeUpdates(SubscrWorkQueue& queue, const SubscriptionResponse& reply);
  void JoinerBeatEnded(const Beat& beat, int err);
  void InvokeJoinCallback();  // without it

  ListenerImpl& listener_;
  JobLanes looks_{"ListenerLookUp", listener_.user()};  // these wait for other jobs
  const std::chrono::milliseconds heartbeatPeriod_;
  std::atomic<bool> hasWorkForPoll_ = false;

  mutable std::mutex mutex_;  // guards what follows; never held over a request or a callback
  std::string listenerId_;
  std::map<std::string, SubscrWorkQueue> queues_;  // by stream; they stay
  int nSubscrWorkItems_ = 0;                       // waiting or under way
  bool isLeaving_ = false;
  std::condition_variable listenerGrpCV_;
  std::map<std::pair<RpcBinding*, HeartbeatType>, Pulse> pulses_;

  std::optional<std::string> joinedGroup_;
  MetaServer joinServer_;
  uint64_t groupGenerationID_ = 0;
  std::shared_ptr<JoinCallback> joinCallback_;
  std::optional<JoinGroupInfo> joinNews_;  // that the callback has yet to hear
  bool isJoinCallbackDue_ = false;

  PeriodicThread heartbeater_;
};

}  // namespace kivo::fs
