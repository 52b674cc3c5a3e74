// Who runs a member's work items, and when.

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/common/guid.h"

namespace kivo::fs {
namespace {

std::vector<TopicRef> WantedOf(const SubscrWorkQueue& queue) {
  std::vector<TopicRef> topics;
  for (const auto& [name, topic] : queue.wanted) topics.push_back(topic);
  return topics;
}

bool CanRun(const SubscrWorkQueue& queue) { return !queue.items.empty() && !queue.workInProgress; }

}  // namespace

GroupMember::GroupMember(ListenerImpl& listener)
    : listener_(listener),
      heartbeatPeriod_(ListenerImpl::heartbeatPeriod),
      joinServer_{listener.config().consumerDefaultStreamName()} {
  char guid[MaxGuidStringSize];
  GenerateGuidAsString(guid);
  listenerId_ = guid;
}

std::string GroupMember::listenerId() const {
  Lock lock(mutex_);
  return listenerId_;
}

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
  AddWorkItem(queue, {type, std::move(topics)});
  lock.unlock();
  WakePolls();
}

// What comes again and again does not pile up while nobody polls.
void GroupMember::AddWorkItem(SubscrWorkQueue& queue, SubscrWorkItem item) {
  for (auto waiting = queue.items.rbegin(); waiting != queue.items.rend(); ++waiting) {
    if (waiting->type == item.type &&
        (item.type == FULL_DISCOVERY || waiting->topics == item.topics)) {
      waiting->topics = std::move(item.topics);
      return;
    }
    if (waiting->type != PROCESS_UPDATE && item.type != PROCESS_UPDATE) break;
  }
  ++nSubscrWorkItems_;
  numRequests_ += item.type != PROCESS_UPDATE;
  queue.items.push_back(std::move(item));
  Schedule();
}

void GroupMember::AddDiscovery(SubscrWorkQueue& queue) {
  if (!queue.wanted.empty()) AddWorkItem(queue, {FULL_DISCOVERY, WantedOf(queue)});
}

void GroupMember::Schedule() {
  bool isForPoll = false;
  for (auto& [name, queue] : queues_) {
    if (!CanRun(queue)) continue;
    isForPoll = !listener_.asyncSubscriptionCallbackEnabled() && !isLeaving_;
    if (isForPoll) break;
    queue.workInProgress = true;
    g_WriteQueue.ScheduleAsyncRequest([this, held = listener_.shared_from_this(), its = &queue] {
      Lock lock(mutex_);
      RunFirst(lock, *its);
    });
  }
  hasWorkForPoll_ = isForPoll;
}

bool GroupMember::RunWorkItem() {
  Lock lock(mutex_);
  for (auto& [name, queue] : queues_) {
    if (!CanRun(queue)) continue;
    queue.workInProgress = true;
    Schedule();
    RunFirst(lock, queue);
    return true;
  }
  return false;
}

// Returns without the lock.
void GroupMember::RunFirst(Lock& lock, SubscrWorkQueue& queue) {
  const SubscrWorkItem item = std::move(queue.items.front());
  queue.items.pop_front();
  lock.unlock();
  DoWork(queue, item);
  lock.lock();
  queue.workInProgress = false;
  --nSubscrWorkItems_;
  numRequests_ -= item.type != PROCESS_UPDATE;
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
  return listener_.asyncSubscriptionCallbackEnabled() && numRequests_ > 0;
}

void GroupMember::Leave(Deadline deadline) {
  std::shared_ptr<JoinCallback> released;
  Lock lock(mutex_);
  isLeaving_ = true;
  released.swap(joinCallback_);
  for (auto& [name, queue] : queues_) {
    if (!queue.wanted.empty()) AddWorkItem(queue, {UNSUBSCRIBE_TOPICS, WantedOf(queue)});
    queue.wanted.clear();
  }
  Schedule();
  listenerGrpCV_.wait_until(lock, deadline, [&] { return nSubscrWorkItems_ == 0; });
}

}  // namespace kivo::fs
