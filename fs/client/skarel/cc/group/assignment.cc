// What a member's work items do: ask for topics, take the partitions that he is dealt, and say so.
// A partition is given away by an acknowledgement or an unsubscription, so both come after its
// revocation and after all commits for it.

#include <unistd.h>

#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/commit.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

void GroupMember::DoWork(SubscrWorkQueue& queue, const SubscrWorkItem& item) {
  if (item.type == UNSUBSCRIBE_TOPICS) return ProcessUnsubscription(queue, item);
  if (item.type != PROCESS_UPDATE && !listener_.closing()) ProcessSubscriptionRequest(queue, item);
  if (!listener_.closing()) ProcessUpdateWorkItems(queue);
}

// Numbers only compare within one topic.
void GroupMember::OfferUpdate(SubscrWorkQueue::Announced* topic, const TopicSubscription& update) {
  std::optional<TopicSubscription>& pending = topic->update;
  const bool isOfSameTopic = pending && pending->error() == 0 && update.error() == 0 &&
                             pending->topicuniq() == update.topicuniq();
  const bool isNewTopic = update.newtopic() || (isOfSameTopic && pending->newtopic());
  if (!isOfSameTopic || pending->assignseqnum() < update.assignseqnum()) pending = update;
  pending->set_newtopic(isNewTopic);
}

int GroupMember::Ask(SubscrWorkQueue& queue, const SubscrWorkItem& item,
                     SubscriptionResponse* reply) {
  SubscriptionRequest request;
  request.set_listenerid(listenerId());
  request.set_listenergrpid(listener_.config().groupId());
  request.set_clientid(listener_.config().clientId());
  request.set_clientpid(getpid());
  request.set_fulldiscovery(item.type == FULL_DISCOVERY);
  for (const TopicRef& topic : item.topics) {
    *(item.type == UNSUBSCRIBE_TOPICS ? request.add_unsubscriptiontopics()
                                      : request.add_subscriptiontopics()) = topic->topicName;
  }
  const int err = listener_.SkarelSubscriptionRequest(queue.server.streamName, &request, reply);
  if (err != 0) {
    KTRACE(StreamsListener, Debug,
           "Got a %d error from server, calling full rediscovery for  stream %s", err,
           PrintableName(queue.server.streamName).c_str());
  }
  return PositiveCode(err);
}

void GroupMember::ProcessSubscriptionRequest(SubscrWorkQueue& queue, const SubscrWorkItem& item) {
  SubscriptionResponse reply;
  int err = Ask(queue, item, &reply);
  // Heartbeats go on looking for a server that is not found now.
  if (err == 0) (void)FindServer(&queue.server, 0);

  Lock lock(mutex_);
  if (err == 0 && !queue.server.stream) err = EAGAIN;
  queue.hasAsked = true;
  ++queue.server.epoch;
  if (err != 0 && item.type != FULL_DISCOVERY) return AddDiscovery(queue);
  if (err != 0) {
    queue.failedDiscoveries = std::min(queue.failedDiscoveries + 1, 30);
    queue.beatsUntilDiscovery = queue.failedDiscoveries;
    TopicSubscription gone;
    gone.set_error(err);
    for (auto& [name, topic] : queue.announced) {
      if (MeansNoTopic(err)) OfferUpdate(&topic, gone);
    }
    return;
  }
  if (item.type == FULL_DISCOVERY) queue.failedDiscoveries = queue.beatsUntilDiscovery = 0;
  for (const TopicRef& topic : item.topics) queue.announced[topic->topicName].topic = topic;
  for (const TopicSubscription& update : reply.subscriptions()) {
    if (const auto named = queue.announced.find(update.topic()); named != queue.announced.end()) {
      OfferUpdate(&named->second, update);
    } else {
      KTRACE(StreamsListener, Err, "Server sent an unknown topic %s",
             PrintableName(update.topic()).c_str());
    }
  }
}

// Whatever the answer: a server that has not heard it misses the heartbeats, or gets a discovery.
void GroupMember::ProcessUnsubscription(SubscrWorkQueue& queue, const SubscrWorkItem& item) {
  for (const TopicRef& topic : item.topics) listener_.subscriptions().FinishLeaving(topic);
  listener_.committer().WaitForAccepted();
  Lock lock(mutex_);
  if (!queue.hasAsked) return;
  lock.unlock();
  SubscriptionResponse reply;
  const int err = Ask(queue, item, &reply);
  lock.lock();
  ++queue.server.epoch;
  for (const TopicRef& topic : item.topics) queue.announced.erase(topic->topicName);
  if (err != 0) AddDiscovery(queue);
}

// Only work items add and remove announced topics, so the walk survives the gaps in the lock.
void GroupMember::ProcessUpdateWorkItems(SubscrWorkQueue& queue) {
  SubscriptionUpdateAck ack;
  Lock lock(mutex_);
  for (auto& [name, topic] : queue.announced) {
    if (const auto update = std::exchange(topic.update, std::nullopt)) {
      const StreamRef stream = queue.server.stream;
      lock.unlock();
      const auto inForce = listener_.subscriptions().ApplyUpdate(*topic.topic, stream, *update);
      lock.lock();
      topic.toAcknowledge = inForce;
    }
    if (!topic.toAcknowledge) continue;
    TopicSubscription& acknowledged = *ack.add_topicacks();
    acknowledged.set_topic(name);
    acknowledged.set_assignseqnum(*topic.toAcknowledge);
  }
  ack.set_listenerid(listenerId_);
  ack.set_listenergrpid(listener_.config().groupId());
  lock.unlock();
  if (ack.topicacks().empty() || listener_.closing()) return;

  listener_.committer().WaitForAccepted();
  // After a failure the next heartbeat has it sent again.
  if (listener_.SkarelSubscriptionAck(queue.server.streamName, &ack) != 0) return;
  lock.lock();
  for (auto& [name, topic] : queue.announced) topic.toAcknowledge.reset();
}

}  // namespace kivo::fs
