// Which thread asks a member's servers, and which applies their answers.

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/common/futex.h"
#include "fs/common/guid.h"

namespace kivo::fs {
namespace {

// Runs each stream's subscription queue through three steps: ask its server, look for partitions
// that others took over, apply the updates. Schedule is the hub: under mutex_ it starts whichever
// step is due, with isAsking and isLooking keeping a second job for the same queue from starting.
// Steps finish through Changed, which schedules again, so new work is picked up without a thread
// waiting for it. Updates are applied on the write queue or, without asynchronous callbacks, by a
// caller of RunWorkItem.
std::vector<TopicRef> WantedOf(const SubscrWorkQueue& queue) {
  std::vector<TopicRef> topics;
  for (const auto& [name, topic] : queue.wanted) topics.push_back(topic);
  return topics;
}

}  // namespace

GroupMember::GroupMember(ListenerImpl& listener)
    : listener_(listener),
      heartbeatPeriod_(ListenerImpl::heartbeatPeriod),
      joinServer_{listener.config().consumerDefaultStreamName()} {
  char guid[MaxGuidStringSize];
  GenerateGuidAsString(guid);
  // Holds until Join puts the member id from the server in its place, which is why listenerId()
  // locks and returns a copy.
  listenerId_ = guid;
}

std::string GroupMember::listenerId() const {
  Lock lock(mutex_);
  return listenerId_;
}

// With a and b wanted, a FULL_DISCOVERY for c asks for a, b and c, while another subscribing type
// asks for c alone.
void GroupMember::EnqueueSubscriptionWorkItem(SubscriptionWorkItemType type,
                                              const std::string& streamName,
                                              std::vector<TopicRef> topics) {
  Lock lock(mutex_);
  if (isLeaving_) return;
  SubscrWorkQueue& queue = queues_[streamName];
  if (queue.server.streamName.empty()) queue.server.streamName = streamName;
  for (const TopicRef& topic : topics) {
    if (type == UNSUBSCRIBE_TOPICS) {
      queue.wanted.erase(topic->topicName);
    } else {
      queue.wanted[topic->topicName] = topic;
    }
  }
  if (type == FULL_DISCOVERY) {
    AddDiscovery(queue);
  } else {
    AddWorkItem(queue, {type, std::move(topics)});
  }
  lock.unlock();
  WakePolls();
}

// Requests that say the same do not pile up while a server is silent.
void GroupMember::AddWorkItem(SubscrWorkQueue& queue, SubscrWorkItem item) {
  if (!queue.items.empty()) {
    SubscrWorkItem& last = queue.items.back();
    if (last.type == item.type && (item.type == FULL_DISCOVERY || last.topics == item.topics)) {
      last.topics = std::move(item.topics);
      return;
    }
  }
  ++nSubscrWorkItems_;
  queue.items.push_back(std::move(item));
  Schedule();
}

void GroupMember::AddDiscovery(SubscrWorkQueue& queue) {
  queue.mayBeExpelled = true;
  queue.isBack = false;
  if (!queue.wanted.empty()) AddWorkItem(queue, {FULL_DISCOVERY, WantedOf(queue)});
}

void GroupMember::Schedule() {
  // Gathered over all queues before it is stored, so that a queue with nothing to apply does not
  // hide another that has.
  bool isForPoll = false;
  for (auto& [name, queue] : queues_) {
    if (!queue.isAsking && (!queue.items.empty() || queue.isAckDue)) {
      queue.isAsking = true;
      const auto ask = [this, its = &queue] {
        Lock lock(mutex_);
        AskServer(lock, *its);
      };
      listener_.partitions().RunJob(
          {&queue, 1}, ask,
          SkarelClient::MetaServerPlace(name, queue.server.stream.get(), JobPlace::kGroup));
    }
    if (queue.isLookDue && !queue.isLooking) {
      queue.isLooking = true;
      looks_.Run(listener_.shared_from_this(), {&queue, 0},
                 [this, its = &queue] {
                   Lock lock(mutex_);
                   LookForSuccessors(lock, *its);
                 },
                 {.who = reinterpret_cast<size_t>(&queue)});
    }
    if (!queue.CanApply() || isLeaving_) continue;
    if (!listener_.asyncSubscriptionCallbackEnabled()) {
      isForPoll = true;
      continue;
    }
    queue.isApplying = true;
    g_WriteQueue.ScheduleAsyncRequest([this, held = listener_.shared_from_this(), its = &queue] {
      Lock lock(mutex_);
      // What has come meanwhile may need a look first.
      if (!its->isLookDue && !its->isLooking) ApplyUpdates(lock, *its);
      its->isApplying = false;
      Changed(lock);
    });
  }
  hasWorkForPoll_ = isForPoll;
}

// Applies the updates of one queue at most, on the caller's thread. It must return after Changed,
// which has released the lock that the loop over queues_ needs.
bool GroupMember::RunWorkItem() {
  Lock lock(mutex_);
  for (auto& [name, queue] : queues_) {
    if (!queue.CanApply() || isLeaving_) continue;
    queue.isApplying = true;
    Schedule();
    ApplyUpdates(lock, queue);
    queue.isApplying = false;
    Changed(lock);
    return true;
  }
  return false;
}

// Requests go before acknowledgements. Returns with the lock held: isAsking falls under the same
// lock that found nothing left, so an item added later makes Schedule start a new job.
void GroupMember::AskServer(Lock& lock, SubscrWorkQueue& queue) {
  while (!queue.items.empty() || queue.isAckDue) {
    if (queue.items.empty()) {
      // Cleared first, so that an acknowledgement falling due during the call gets another pass.
      queue.isAckDue = false;
      Acknowledge(lock, queue);
      continue;
    }
    const SubscrWorkItem item = std::move(queue.items.front());
    queue.items.pop_front();
    lock.unlock();
    if (item.type == UNSUBSCRIBE_TOPICS) {
      // Sent even while the listener is closing, when subscription requests are dropped.
      ProcessUnsubscription(queue, item);
    } else if (!listener_.closing()) {
      ProcessSubscriptionRequest(queue, item);
    }
    lock.lock();
    // Counted down only now, so that Leave and IsSubscribing also see the item in progress.
    --nSubscrWorkItems_;
    Changed(lock);
    lock.lock();
  }
  queue.isAsking = false;
}

// A member that was expelled may be dealt partitions that it still holds. Those who had them
// meanwhile have made their last commits by then, but not before. Returns without the lock.
void GroupMember::LookForSuccessors(Lock& lock, SubscrWorkQueue& queue) {
  // A look that falls due while the lock is released below gets another round.
  while (std::exchange(queue.isLookDue, false)) {
    std::set<std::string, std::less<>> dealt;
    for (const auto& [name, topic] : queue.announced) {
      if (topic.update) dealt.insert(name);
    }
    lock.unlock();
    if (!listener_.closing()) listener_.partitions().FindOvertaken(queue.server.streamName, dealt);
    lock.lock();
  }
  queue.isLooking = false;
  Changed(lock);
}

// Returns without the lock.
void GroupMember::Changed(Lock& lock) {
  Schedule();
  listenerGrpCV_.notify_all();
  lock.unlock();
  WakePolls();
}

void GroupMember::WakePolls() {
  Partitions::Change change(listener_.partitions());
  listener_.partitions().WakePolls();
}

bool GroupMember::IsSubscribing() const {
  Lock lock(mutex_);
  return nSubscrWorkItems_ > 0 || std::ranges::any_of(queues_, [](const auto& named) {
           return named.second.hasUpdates || named.second.isApplying;
         });
}

// Waits until no work item is left or the deadline passes, whichever is first; unsubscriptions may
// then still be under way.
void GroupMember::Leave(Deadline deadline) {
  // Declared before the lock and so destroyed after it: if this is the last reference, the
  // callback's destructor runs without the mutex.
  std::shared_ptr<JoinCallback> released;
  Lock lock(mutex_);
  isLeaving_ = true;
  released.swap(joinCallback_);
  for (auto& [name, queue] : queues_) {
    if (!queue.wanted.empty()) AddWorkItem(queue, {UNSUBSCRIBE_TOPICS, WantedOf(queue)});
    // Must follow WantedOf. Once empty, a later AddDiscovery queues no request that would
    // subscribe again.
    queue.wanted.clear();
  }
  Schedule();
  MayWaitHere();
  listenerGrpCV_.wait_until(lock, deadline, [&] { return nSubscrWorkItems_ == 0; });
}

}  // namespace kivo::fs
